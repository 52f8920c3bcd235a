/*
 * Carries out the actions on the deck as a whole: layouts and masters, slide size, properties,
 * view, slide show and sections. The actions build changed copies and hand them to the edit, so a
 * value taken from the deck earlier shows the state before the change, and several steps rely on
 * that while others read the deck anew. A changed layout is written first and then passed on to
 * its slides. Sections and the order of slides have to agree, so actions that rearrange sections
 * also move the slides.
 */
import { isEqual } from '@/schema'
import { KernelFailure } from '@/kernels/frame'
import type {
  PptxCustomShow,
  PptxDocument,
  PptxElement,
  PptxLayout,
  PptxLayoutPlaceholder,
  PptxMaster,
  PptxSection,
  PptxSlide,
  PptxSlideShow,
  PptxTextElement,
  PptxTextLevel,
} from '@/presentation/model'
import { isInheritedProjection, paragraphText } from '@/presentation/model'
import type { DeckEdit } from '../edit/deck-edit'
import { plainRunStyle } from '../edit/deck-styles'
import { followingPlace } from '../edit/filled-places'
import { emptyPlaceholder, FOOTERS, layoutFields, ownElements } from '../edit/placeholders'
import { keepReadable, keepTemplatesReadable } from '../edit/readable'
import { scaledElement, scaledText, type Stretch, stretchedElement } from '../edit/scaled'
import { coveringSections, removeSlide } from '../edit/sections'
import { withFields } from '../edit/themed'
import { layoutPlaceholder } from '../read/slide'
import { type ActionTable, styleFields } from './action'
import { plainParagraphs } from './insert'
import { backgroundOf } from './slides'

/** A path that no layout or master has yet. */
function freePath(deck: PptxDocument, folder: string, name: string): string {
  // Layouts and masters are searched together, and ids that don't fit the pattern count as 0. With
  // slideLayout11.xml as the highest, the next is slideLayout12.xml. A path counts as taken only
  // once its part is in the deck.
  const parts = [...(deck.layouts ?? []), ...(deck.masters ?? [])].map(({ id }) =>
    Number(new RegExp(`/${name}(\\d+)\\.xml$`).exec(id)?.[1] ?? 0),
  )
  return `ppt/${folder}/${name}${Math.max(0, ...parts) + 1}.xml`
}

const fileName = (path: string) => path.slice(path.lastIndexOf('/') + 1).replace(/\.xml$/, '')

/**
 * Shape ids start with the file name of their part, so "slideLayout3.7" becomes "slideLayout12.7"
 * in the copy. This relies on a dot in every id.
 */
const renamedShapes = (elements: readonly PptxElement[], path: string): PptxElement[] =>
  elements.map((element) => ({ ...element, id: `${fileName(path)}${element.id.slice(element.id.indexOf('.'))}` }))

/**
 * A copy of a copy still points to the first original in "copyOf", so there is never a chain to
 * follow.
 */
function copiedLayout(layout: PptxLayout, path: string, name: string | undefined): PptxLayout {
  return {
    ...layout,
    id: path,
    path,
    ...(name !== undefined && { name }),
    elements: renamedShapes(layout.elements, path),
    copyOf: layout.copyOf ?? layout.id,
  }
}

function found<T extends { readonly id: string }>(list: readonly T[] | undefined, id: string, kind: string): T {
  const one = list?.find((each) => each.id === id)
  if (!one) throw new KernelFailure('NotFound', `There is no ${kind} "${id}".`)
  return one
}

/** Slides take what changed in their layout, as far as they hadn't something else. */
function followLayout(edit: DeckEdit, before: PptxLayout, after: PptxLayout): void {
  // Places match by type and index together; two places without an index match if their types do.
  const same = (one: PptxElement, other: PptxElement) =>
    one.placeholder?.idx === other.placeholder?.idx && one.placeholder?.type === other.placeholder?.type
  for (const slide of edit.deck.slides) {
    // Slides that couldn't be loaded are left as they are.
    if (slide.layoutId !== after.id || slide.loadError) continue
    const { fields, behind } = layoutFields(edit.deck, after, slide)
    const elements = ownElements(slide).map((element): PptxElement => {
      // Text with a box of its own doesn't follow the layout. Other kinds of placeholder go on to
      // the comparison below, as their box alone doesn't tell whether they follow.
      if (!element.placeholder || (element.type === 'text' && !element.sourceTransform?.inherited)) return element
      const old = before.elements.find((one) => same(one, element))
      const next = after.elements.find((one) => same(one, element))
      if (!old || !next) return element
      const { x, y, width, height } = next
      // A change that leaves the place where it was, such as a new name, mustn't touch the
      // element.
      if (x === old.x && y === old.y && width === old.width && height === old.height) return element
      return element.type === 'text'
        ? { ...element, x, y, width, height }
        : followingPlace(element, [old, next], edit.deck, slide)
    })
    // What comes from the layout goes first in the list and so lies behind the slide's own
    // elements.
    edit.updateSlide(slide.id, { ...fields, elements: [...behind, ...elements] })
  }
}

/**
 * Builds a new place for a layout. Its look comes from the master's placeholder of the same role,
 * or else from the master's body; without either it starts as a bare text box in the deck's plain
 * style.
 */
function layoutElement(
  edit: DeckEdit,
  layout: PptxLayout,
  place: Partial<PptxLayoutPlaceholder> & Pick<PptxLayoutPlaceholder, 'phType'>,
  number: number,
): PptxElement {
  const master = edit.deck.masters?.find(({ id }) => id === layout.masterId)
  // A centred title takes the master's ordinary title as its model.
  const role = place.phType === 'ctrTitle' ? 'title' : place.phType
  const model =
    master?.elements.find(({ placeholder }) => placeholder?.type === role) ??
    master?.elements.find(({ placeholder }) => placeholder?.type === 'body')
  const id = `${fileName(layout.id)}.${number}`
  const style = plainRunStyle(edit.deck)
  const base: PptxTextElement =
    model?.type === 'text'
      ? (emptyPlaceholder(model, id, edit.deck) as PptxTextElement)
      : {
          id,
          type: 'text',
          x: 0,
          y: 0,
          width: 0,
          height: 0,
          defaultRunStyle: style,
          paragraphs: [{ runs: [], endRunStyle: style }],
        }
  // The new place gets a box of its own below, so it mustn't carry over the model's record of
  // where its box came from.
  const { sourceTransform: _, ...own } = base
  const { phType: type, idx, orient, size, name, x = 96, y = 96, width = 400, height = 200, prompt } = place
  const [first] = own.paragraphs
  // The prompt takes the end style and the format of the model's first paragraph; the model's own
  // runs are dropped.
  const { runs: __, endRunStyle = style, ...format } = first ?? { runs: [] }
  return {
    ...own,
    name: name ?? `Placeholder ${number}`,
    x,
    y,
    width,
    height,
    placeholder: {
      type,
      ...(idx !== undefined && { idx }),
      ...(orient !== undefined && { orient }),
      ...(size !== undefined && { size }),
      ...(prompt !== undefined && { hasCustomPrompt: true }),
    },
    paragraphs: plainParagraphs(prompt ?? 'Click to edit', endRunStyle, format),
  }
}

/**
 * The empty result for a scale of 1, or for a part without text styles, lets the caller spread it
 * without replacing anything.
 */
function scaledStyles(part: PptxLayout | PptxMaster, scale: number): Pick<PptxMaster, 'textStyles'> {
  const styles = 'textStyles' in part ? part.textStyles : undefined
  if (!styles || scale === 1) return {}
  const levels = (list: readonly PptxTextLevel[]) =>
    list.map(({ paragraph, run }) => {
      // Each level is wrapped as an empty paragraph, so that the scaling of ordinary text does
      // both its paragraph format and its run style. It is taken apart again right after.
      const { runs: _, endRunStyle = run, ...rest } = scaledText({ ...paragraph, runs: [], endRunStyle: run }, scale)
      return { paragraph: rest, run: endRunStyle }
    })
  return { textStyles: { title: levels(styles.title), body: levels(styles.body), other: levels(styles.other) } }
}

/**
 * Charts and tables always have a box of their own, also where it is the one of their placeholder. Numbers and footers,
 * which some programs leave without the number of their place, are there only once.
 */
const fills = ({ placeholder, x, y, width, height }: PptxElement, places: readonly PptxElement[] = []): boolean =>
  placeholder !== undefined &&
  places.some(
    (one) =>
      one.placeholder?.type === placeholder.type &&
      (one.placeholder.idx === placeholder.idx || FOOTERS.has(placeholder.type)) &&
      Math.abs(one.x - x) + Math.abs(one.y - y) + Math.abs(one.width - width) + Math.abs(one.height - height) < 1,
  )

/** Pictures behind slides are stretched with them, and titles stand on their bands; those of title pages on no band. */
const isTitleOnPicture = (
  { placeholder }: PptxElement,
  { backgroundFill, inheritedBackgroundFill }: PptxSlide,
): boolean => {
  const { type, image } = backgroundFill ?? inheritedBackgroundFill ?? {}
  return type === 'image' && !image?.tile && placeholder?.type === 'title'
}

/**
 * The boxes stand twice in a part, in its elements and in its list of placeholders, and both have
 * to be stretched alike. Width and height have separate factors here, while text sizes use the
 * single scale.
 */
function stretchedTemplate<T extends PptxLayout | PptxMaster>(part: T, stretch: Stretch): T {
  const { across, down, scale } = stretch
  const elements = part.elements.map((element) => stretchedElement(element, stretch))
  const placeholders = part.placeholders?.map((place) => ({
    ...place,
    x: place.x * across,
    y: place.y * down,
    width: place.width * across,
    height: place.height * down,
  }))
  return { ...part, elements, ...(placeholders && { placeholders }), ...scaledStyles(part, scale) }
}

/**
 * Makes an id from a number without chance: 10 gives {0000000A-0000-4000-8000-00000000000A}. The
 * shift keeps the number within 32 unsigned bits, so there are at most eight digits.
 */
const GUID = (seed: number) => {
  const digits = (seed >>> 0).toString(16).padStart(8, '0').toUpperCase()
  return `{${digits}-0000-4000-8000-${digits.padStart(12, '0')}}`
}

/** An id that no section has; the same deck always gives the same. */
function newSectionId(sections: readonly PptxSection[]): string {
  // Starts one past the count and goes on while the id is taken, which happens after a section in
  // the middle was deleted.
  let number = sections.length + 1
  while (sections.some(({ id }) => id === GUID(number))) number++
  return GUID(number)
}

/** A show whose slides are no longer named shows all of them: other programs can't open a file that leads nowhere. */
function showWithoutItsSlides({ slideShow, customShows = [] }: PptxDocument): PptxSlideShow | undefined {
  // Undefined means that the settings can stay as they are.
  if (slideShow?.showSlides !== 'customShow') return undefined
  const { customShowId, customShowName: _, ...rest } = slideShow
  return customShows.some(({ id }) => id === customShowId) ? undefined : { ...rest, showSlides: 'all' }
}

function setSections(edit: DeckEdit, sections: readonly PptxSection[]): void {
  // Null takes the place of an empty list when no section is left.
  edit.updateDeck({ sections: sections.length > 0 ? coveringSections(edit.deck, sections) : null })
}

/** Puts the slides into the order in which the sections list them. */
function orderBySections(edit: DeckEdit, sections: readonly PptxSection[]): void {
  // The sections have to list every slide of the deck, or the positions counted here don't fit.
  const order = sections.flatMap(({ slideIds }) => slideIds)
  for (const [index, slideId] of order.entries()) {
    // Everything before this position is already right, so a move only brings a slide forward. For
    // slides A, B, C and the order C, A, B, a single move of C to 0 is enough. The deck is read
    // anew each time, because every move shifts the others.
    if (edit.deck.slides[index]?.id !== slideId) edit.run({ type: 'moveSlide', slideId, index })
  }
  // Written after the moves, so that this list is the one that stands, whatever the moves did to
  // the sections.
  edit.updateDeck({ sections })
}

export const deckActions: ActionTable = {
  duplicateSlideLayout(edit, { layoutId, name }) {
    const layouts = edit.deck.layouts ?? []
    const layout = found(layouts, layoutId, 'layout')
    const copy = copiedLayout(
      layout,
      freePath(edit.deck, 'slideLayouts', 'slideLayout'),
      name ?? `1_${layout.name ?? 'Layout'}`,
    )
    // The copy comes right after its original.
    edit.updateDeck({ layouts: layouts.toSpliced(layouts.indexOf(layout) + 1, 0, copy) })
  },

  duplicateSlideMaster(edit, { masterId }) {
    const masters = edit.deck.masters ?? []
    const master = found(masters, masterId, 'master')
    const path = freePath(edit.deck, 'slideMasters', 'slideMaster')
    const copy: PptxMaster = {
      ...master,
      id: path,
      path,
      name: `1_${master.name ?? 'Master'}`,
      elements: renamedShapes(master.elements, path),
      ...((master.theme ?? edit.deck.theme) && { theme: master.theme ?? edit.deck.theme! }),
      copyOf: master.copyOf ?? master.id,
    }
    edit.updateDeck({ masters: masters.toSpliced(masters.indexOf(master) + 1, 0, copy) })
    // The list is taken before the loop adds to the layouts. The free path, however, is looked up
    // anew in each round, so that every copy gets its own number.
    for (const layout of (edit.deck.layouts ?? []).filter((one) => one.masterId === masterId)) {
      const next = copiedLayout(layout, freePath(edit.deck, 'slideLayouts', 'slideLayout'), layout.name)
      // The copied layout has to name the new master, or it would still belong to the old one.
      edit.updateDeck({ layouts: [...edit.deck.layouts!, { ...next, masterId: path, masterPath: path }] })
    }
  },

  // Works in a fixed order: build the new layout, write what changed, adjust the templates if text
  // must stay legible, let the slides follow, and adjust the slides last.
  updateSlideLayout(edit, { layoutId, name, layoutType, background, placeholders, keepLegible }) {
    // The deck from before the change is kept for the comparison of legibility further down.
    const { deck: before } = edit
    const layout = found(before.layouts, layoutId, 'layout')
    let next: PptxLayout = {
      ...layout,
      ...(name !== undefined && { name }),
      ...(layoutType !== undefined && { type: layoutType }),
    }
    // Undefined leaves the background alone, null removes it, and a colour makes it solid.
    if (background !== undefined) {
      next = withFields(
        next,
        backgroundOf(background === null ? null : { type: 'solid', color: background }, edit.deck),
        undefined,
      )
    }
    if (placeholders) {
      // Dropped places count too, so their numbers aren't used again. The first added place gets
      // at least 2.
      let number = Math.max(1, ...layout.elements.map(({ id }) => Number(/(\d+)$/.exec(id)?.[1] ?? 0)))
      const changed = (old: PptxElement, place: (typeof placeholders)[number]): PptxElement => {
        const { x = old.x, y = old.y, width = old.width, height = old.height, name: title = old.name, prompt } = place
        const moved = { ...old, x, y, width, height, ...(title !== undefined && { name: title }) }
        const asks =
          moved.type === 'text' && old.placeholder?.hasCustomPrompt ? moved.paragraphs.map(paragraphText) : []
        // Only a prompt that differs from the present custom one rewrites the text. An empty
        // prompt for a place without a custom one counts as no change.
        if (prompt === undefined || moved.type !== 'text' || prompt === asks.join('\n')) {
          // What stays where it was still takes its place from the master.
          return isEqual(moved, old) ? old : moved
        }
        const [first] = moved.paragraphs
        const { runs, endRunStyle, ...format } = first ?? { runs: [] }
        // The new prompt looks like the first run of the old one, or like the end style of its
        // first paragraph if that has no runs.
        const { text: _, ...style } = runs[0] ?? { text: '', ...endRunStyle }
        return {
          ...moved,
          placeholder: { ...moved.placeholder!, hasCustomPrompt: true },
          paragraphs: plainParagraphs(prompt, style, format),
        }
      }
      const isPlace = ({ placeholder }: PptxElement, { phType, idx }: (typeof placeholders)[number]) =>
        placeholder?.type === phType && placeholder.idx === idx
      // What lies over or under what stays as it was; new places come to the front.
      const kept = layout.elements.flatMap((one) => {
        // A placeholder that the list doesn't name is dropped, so callers have to give all that
        // should stay. Shapes that are no placeholders are kept.
        const place = placeholders.find((wanted) => isPlace(one, wanted))
        return place ? [changed(one, place)] : one.placeholder ? [] : [one]
      })
      const added = placeholders.filter((place) => !layout.elements.some((one) => isPlace(one, place)))
      const elements = [...kept, ...added.map((place) => layoutElement(edit, layout, place, ++number))]
      // The list of placeholders is derived from the elements again, so that the two can't drift
      // apart.
      next = { ...next, elements, placeholders: elements.flatMap(layoutPlaceholder) }
    }
    // Only fields that hold another value or object go into the patch.
    const patch = Object.fromEntries(
      (Object.keys(next) as (keyof PptxLayout)[])
        .filter((field) => next[field] !== layout[field])
        .map((field) => [field, next[field]]),
    )
    // A field that is gone from the new layout has no key to compare, so the removal has to be
    // named here.
    if (background === null) Object.assign(patch, { background: null, backgroundFill: null })
    edit.run({ type: 'updatePresentation', collection: 'layouts', id: layoutId, patch })
    // Taken before the slides follow the layout, so the last step gets each slide as it was until
    // then.
    const { slides } = edit.deck
    if (keepLegible) keepTemplatesReadable(edit, before)
    // The layout is looked up again, because the steps before have replaced it in the deck.
    followLayout(edit, layout, found(edit.deck.layouts, layoutId, 'layout'))
    for (const slide of slides)
      if (keepLegible && slide.layoutId === layoutId && !slide.loadError) keepReadable(edit, slide)
  },

  updateSlideMaster(edit, { masterId, name }) {
    // Called only for its failure when there is no such master.
    found(edit.deck.masters, masterId, 'master')
    edit.run({ type: 'updatePresentation', collection: 'masters', id: masterId, patch: { name } })
  },

  updateSlideSize(edit, { width, height, sizeType, contentMode = 'ensureFit' }) {
    const { slideSize, layouts, masters } = edit.deck
    const ratios = [width / slideSize.width, height / slideSize.height] as const
    // "ensureFit" takes the smaller ratio, so everything stays on the slide, and "maximize" the
    // larger, so the slide is filled. From 960 by 720 to 1280 by 720 the ratios are 1.33 and 1.
    const scale = contentMode === 'none' ? 1 : contentMode === 'maximize' ? Math.max(...ratios) : Math.min(...ratios)
    // The offsets centre the old slide on the new one. In that example a scale of 1 gives a dx of
    // 160, and a scale of 1.33 gives a dy of -120.
    const scaling = { scale, dx: (width - slideSize.width * scale) / 2, dy: (height - slideSize.height * scale) / 2 }
    const stretch = { scale, across: ratios[0], down: ratios[1], slide: slideSize }
    edit.updateDeck({
      slideSize: { width, height, ...(sizeType && { type: sizeType }) },
      ...(masters && { masters: masters.map((one) => stretchedTemplate(one, stretch)) }),
      ...(layouts && { layouts: layouts.map((one) => stretchedTemplate(one, stretch)) }),
    })
    // What the layout places goes with it, the rest keeps its proportions.
    const places = new Map(layouts?.map((layout) => [layout.id, layout.elements]))
    // Elements are compared with the layouts from before the change, because their boxes are still
    // the old ones. Those that fill a place are stretched by both ratios, so that they still match
    // it.
    const fitted = (element: PptxElement, slide: PptxSlide) =>
      isInheritedProjection(element) ||
      element.sourceTransform?.inherited ||
      fills(element, places.get(slide.layoutId ?? '')) ||
      isTitleOnPicture(element, slide)
        ? stretchedElement(element, stretch)
        : scaledElement(element, scaling)
    // Without a scale or an offset the size is the same as before, and the slides need no change.
    if (scale === 1 && !scaling.dx && !scaling.dy) return
    // Comments go with what they stand on.
    const markers = (slide: PptxSlide) => {
      // Markers are kept on the slide: with a scale of 1.33 and an offset of -120, a y of 50 would
      // come to about -53 and becomes 0.
      const place = (at: number, way: number, most: number) => Math.min(most, Math.max(0, at * scale + way))
      const comments = slide.comments?.map((one) => ({
        ...one,
        x: place(one.x, scaling.dx, width),
        y: place(one.y, scaling.dy, height),
      }))
      return comments && { comments }
    }
    for (const slide of edit.deck.slides) {
      if (slide.loadError) continue
      edit.updateSlide(slide.id, { elements: slide.elements.map((one) => fitted(one, slide)), ...markers(slide) })
    }
  },

  updateDocumentProperties(edit, action) {
    const { properties } = edit.deck
    // Given values go over the present ones, and empty or null ones are filtered out next, which
    // is how a property is removed.
    const named = Object.entries({ ...properties?.core, ...(styleFields(action) as Record<string, string | null>) })
    const core = Object.fromEntries(named.filter((entry): entry is [string, string] => !!entry[1]))
    edit.updateDeck({ properties: { ...properties, core } })
  },

  updatePresentationView(edit, { view }) {
    const next = withFields(edit.deck.view ?? {}, view, undefined)
    // The view is held both in the deck and in its properties, and both get the same object.
    edit.updateDeck({ view: next, properties: { ...edit.deck.properties, view: next } })
  },

  updateSlideShow(edit, { settings: given, customShows }) {
    const { deck } = edit
    const known = new Set(deck.slides.map(({ id }) => id))
    if (customShows) {
      // New shows are numbered on from the highest id in the deck, and from 0 if there are none.
      // Ids that aren't numbers count as 0.
      let number = Math.max(-1, ...(deck.customShows ?? []).map(({ id }) => Number(id) || 0))
      const shows = customShows.map((show): PptxCustomShow => {
        if (!show.name.trim()) throw new KernelFailure('InvalidAction', 'A custom show needs a name.')
        const missing = show.slideIds.find((id) => !known.has(id))
        if (missing !== undefined)
          throw new KernelFailure('NotFound', `The custom show names a slide that there isn't: "${missing}".`)
        const { slideRelIds: _, ...rest } = show
        return { ...rest, id: show.id ?? String(++number) }
      })
      edit.updateDeck({ customShows: shows.length > 0 ? shows : null })
    }
    // Without given settings, there is only something to do if the custom show in use is gone. The
    // deck is read again here to see the shows just written.
    const settings = given ?? showWithoutItsSlides(edit.deck)
    if (!settings) return
    const { rangeStart = 1, rangeEnd = deck.slides.length, showSlides } = settings
    // Both ends are counted from 1 and belong to the range; one that is left out means the first
    // or the last slide.
    if (showSlides === 'range' && (rangeStart < 1 || rangeEnd > deck.slides.length || rangeStart > rangeEnd)) {
      throw new KernelFailure('RangeError', `Choose slides from 1 to ${deck.slides.length}.`)
    }
    // Checked against the deck as it is now, so the settings may name a show given in the same
    // action.
    if (showSlides === 'customShow' && !edit.deck.customShows?.some(({ id }) => id === settings.customShowId)) {
      throw new KernelFailure('NotFound', `There is no custom show "${settings.customShowId ?? ''}".`)
    }
    const { properties } = edit.deck
    edit.updateDeck({
      slideShow: settings,
      properties: { ...properties, presentation: { ...properties?.presentation, slideShow: settings } },
    })
  },

  createSection(edit, { id, name, slideIds, index }) {
    const { deck } = edit
    const old = deck.sections ?? []
    const known = new Set(deck.slides.map((slide) => slide.id))
    const missing = slideIds.find((slideId) => !known.has(slideId))
    if (missing !== undefined) throw new KernelFailure('NotFound', `There is no slide "${missing}".`)
    const chosen = new Set(slideIds)
    // The slides are listed in the order of the deck, not in the order in which they were chosen.
    const section = {
      id: id ?? newSectionId(old),
      name,
      slideIds: deck.slides.map((one) => one.id).filter((one) => chosen.has(one)),
    }
    const first = deck.slides.findIndex((slide) => chosen.has(slide.id))
    // The first section takes everything from its first chosen slide on: with C chosen from A to
    // E, it gets C, D and E, and the default section gets A and B.
    if (old.length === 0) {
      // All slides belong to some section once there is one.
      const before = deck.slides.slice(0, Math.max(0, first)).map((slide) => slide.id)
      const after = deck.slides.slice(Math.max(0, first)).map((slide) => slide.id)
      // The new section is passed in so that the default one can't get the same id.
      const usual = { id: newSectionId([section]), name: 'Default Section', slideIds: before }
      return setSections(
        edit,
        before.length > 0 ? [usual, { ...section, slideIds: after }] : [{ ...section, slideIds: after }],
      )
    }
    const without = old.map((one) => ({ ...one, slideIds: one.slideIds.filter((slideId) => !chosen.has(slideId)) }))
    const owner = old.findIndex((one) => one.slideIds.some((slideId) => chosen.has(slideId)))
    // Without an index, the section goes right behind the first one that holds a chosen slide, or
    // to the end if none does.
    const at = Math.min(index ?? (owner < 0 ? old.length : owner + 1), old.length)
    // Slides behind the chosen ones in their old section go along.
    const tail =
      owner >= 0 && at === owner + 1
        ? old[owner]!.slideIds.slice(old[owner]!.slideIds.findIndex((slideId) => chosen.has(slideId)))
        : section.slideIds
    // Chosen slides come first, then the rest of the tail; the set drops repeats. From A, B, C, D,
    // choosing C gives C, D, while choosing B and D gives B, D, C.
    const taken = new Set([...section.slideIds, ...tail])
    const rest = without.map((one) => ({ ...one, slideIds: one.slideIds.filter((slideId) => !taken.has(slideId)) }))
    orderBySections(edit, rest.toSpliced(at, 0, { ...section, slideIds: [...taken] }))
  },

  renameSection(edit, { sectionId, name }) {
    const section = found(edit.deck.sections, sectionId, 'section')
    edit.updateDeck({ sections: edit.deck.sections!.map((one) => (one === section ? { ...one, name } : one)) })
  },

  deleteSection(edit, { sectionId, deleteSlides = false }) {
    const section = found(edit.deck.sections, sectionId, 'section')
    // The position is needed to find the heir and has to be read while the section is still in the
    // list.
    const index = edit.deck.sections!.indexOf(section)
    if (deleteSlides) for (const slideId of section.slideIds) removeSlide(edit, slideId)
    // Compared by id, because removing slides may have replaced the section objects.
    const left = edit.deck.sections!.filter(({ id }) => id !== sectionId)
    // The slides go to the section before, at its end. The first section has none before it, so
    // its slides go to the start of the next one, which keeps the order of the deck.
    const heir = Math.max(0, index - 1)
    const next = deleteSlides
      ? left
      : left.map((one, at) =>
          at === heir
            ? {
                ...one,
                slideIds: index === 0 ? [...section.slideIds, ...one.slideIds] : [...one.slideIds, ...section.slideIds],
              }
            : one,
        )
    setSections(edit, next)
  },

  moveSection(edit, { sectionId, index }) {
    const section = found(edit.deck.sections, sectionId, 'section')
    const others = edit.deck.sections!.filter((one) => one !== section)
    // The index counts among the other sections, and one that is too high means the end.
    orderBySections(edit, others.toSpliced(Math.min(index, others.length), 0, section))
  },

  moveSectionSlides(edit, { sectionId, slideIds, index }) {
    found(edit.deck.sections, sectionId, 'section')
    const moved = new Set(slideIds)
    const next = edit.deck.sections!.map((one) => {
      const left = one.slideIds.filter((id) => !moved.has(id))
      // The index counts in the section without the moved slides: in A, B, C, D, moving A to 1
      // gives B, A, C, D. Without an index they go to the end, in the order given.
      return { ...one, slideIds: one.id === sectionId ? left.toSpliced(index ?? left.length, 0, ...slideIds) : left }
    })
    orderBySections(edit, next)
  },
}
