/*
 * Carries out the actions that change whole slides: adding, copying, pasting, moving and deleting
 * them, giving them a layout, footer, background, transition or notes, and restyling the deck. The
 * methods of the exported table take the shared `DeckEdit`, let helpers build new slide and
 * element values from its current deck, and commit them through its run and update calls. Checks
 * of legible letters come after the commit, because they compare an earlier state of the slide
 * with the one now in the edit. For that reason, code that needs the result of an earlier step
 * reads the slide from the edit again instead of using the object it started with.
 */
import { isEqual } from '@/schema'
import { KernelFailure } from '@/kernels/frame'
import {
  isInheritedProjection,
  type PptxBackground,
  type PptxDocument,
  type PptxElement,
  type PptxFill,
  type PptxLayout,
  type PptxForeignSlide,
  type PptxMaster,
  type PptxNotesSlide,
  type PptxParagraph,
  type PptxPlaceholder,
  type PptxSlide,
  type PptxTableRow,
  type PptxTextElement,
  type PptxTheme,
  themeOfLayout,
  themeOfSlide,
  transitionFault,
} from '@/presentation/model'
import { cssGradient } from '../drawing/fill'
import { withReadableLetters } from '../edit/chart-letters'
import { copiedSlide, relinked } from '../edit/copies'
import { type DeckEdit, GivenIds, highestShapeNumber } from '../edit/deck-edit'
import { plainRunStyle, scopeOfDeck } from '../edit/deck-styles'
import { readChartMarkup } from '../read/chart'
import { inBox } from '../edit/filled-places'
import { movedText } from '../edit/layout-change'
import { groundOf, styleOnGround } from '../edit/legible'
import { noSlide } from '../edit/operations'
import {
  emptyPlaceholder,
  FOOTERS,
  isCaption,
  isEmptyElement,
  layoutFields,
  layoutOf,
  ownElements,
  pairedPlaceholders,
  roleOf,
  sharedArea,
} from '../edit/placeholders'
import { keepPlacesReadable, keepReadable, keepTemplatesReadable, withWantedLetters } from '../edit/readable'
import { coveringSections, removeSlide, sectionsWith } from '../edit/sections'
import { changedTheme, themeOnGrounds } from '../edit/theme-change'
import { retheme, withFields } from '../edit/themed'
import type { ActionTable } from './action'
import { builtInLayouts, LAYOUT_TYPES } from './built-in-layouts'
import { copiedComments } from './comments'
import { foreign, plainParagraphs } from './insert'
import { withFill } from './look'
import { levelStyleIn, rewrittenText, styledRun } from './text'

/**
 * An unknown id fails with the ids and names that the deck does have, so that the caller can
 * choose again. In a deck without layouts the list is empty and is left out of the message.
 */
function deckLayout(edit: DeckEdit, layoutId: string): PptxLayout {
  const layout = edit.deck.layouts?.find(({ id }) => id === layoutId)
  if (layout) return layout
  const known = edit.deck.layouts?.map(({ id, name }) => `${id} (${name})`).join(', ')
  throw new KernelFailure(
    'NotFound',
    `There is no layout "${layoutId}". Use the id of one${known ? `: ${known}` : ''}.`,
  )
}

/** A list whose bullets were typed, as paragraphs for a place that has bullets of its own; indents make levels. */
function typedItems(text = ''): { readonly paragraphs: readonly PptxParagraph[] } | undefined {
  // Blank lines go before matching, so they neither make paragraphs nor spoil the list. A line
  // without a marker and a space after it becomes null here.
  const items = text
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => /^(\s*)[-*•–]\s+(.*)$/.exec(line))
  // A stack of the indents that are open above the current line; its length gives the level.
  // Indents of 0, 2, 4 and 2 spaces give levels 0, 1, 2 and 1: the last line pops 4 and 2, then
  // pushes 2 onto the remaining 0.
  const indents: number[] = []
  const paragraphs = items.flatMap((item) => {
    if (!item) return []
    const indent = item[1]!.length
    while (indents.length && indents.at(-1)! >= indent) indents.pop()
    indents.push(indent)
    // The depth is cut at 9 before 1 is taken off, so levels run from 0 to 8 however deep the text
    // is indented.
    return [{ level: Math.min(indents.length, 9) - 1, runs: [{ text: item[2]! }] }]
  })
  // One line without a marker leaves fewer paragraphs than lines. The whole text then counts as
  // ordinary text, and the caller writes it as it was given, markers included.
  return items.length > 0 && paragraphs.length === items.length ? { paragraphs } : undefined
}

/** A notes page from another presentation: its links to slides there would lead nowhere. */
function foreignNotes(notes: PptxNotesSlide, deck: PptxDocument): PptxNotesSlide {
  const { path: _, masterPath: __, ...page } = notes
  return { ...page, elements: relinked(page.elements, new Map()).map((element) => foreign(element, deck)) }
}

/** Puts a slide into the deck, and into the section of the one before it. */
function insertSlide(edit: DeckEdit, slide: PptxSlide, index: number | undefined): void {
  // An index beyond the end appends. The insert and the search for a section must use the same
  // clamped number.
  const at = Math.min(index ?? edit.deck.slides.length, edit.deck.slides.length)
  // Worked out while the deck still lacks the slide, and written after the insert, so that the
  // sections don't name a slide that isn't there yet.
  const sections = sectionsWith(edit.deck, [slide.id], at)
  edit.run({ type: 'insertSlide', slideId: slide.id, slide, index: at })
  if (sections && sections !== edit.deck.sections) edit.updateDeck({ sections })
}

/**
 * Builds the slide as a value and leaves the deck alone; the caller inserts it. `before` is the
 * slide that will precede it, whose footers are taken up, and is undefined at the start of the
 * deck.
 */
function newSlide(
  edit: DeckEdit,
  id: string,
  layout: PptxLayout | undefined,
  before: PptxSlide | undefined,
  given: GivenIds,
): PptxSlide {
  // Without a layout it is saved with the one that has nothing, and looks like that from the start.
  const { layouts = [] } = edit.deck
  // `bound` gives the slide its fields and the shapes behind it, while the placeholders further
  // down come from `layout` alone. A slide made without a layout is thus tied to one but starts
  // without placeholders.
  const bound = layout ?? layouts.find(({ type }) => type === 'blank') ?? layouts[0]
  const background = commonBackground(edit.deck)
  if (!bound) return { ...background, id, elements: [] }
  const { fields, behind } = layoutFields(edit.deck, bound, { id })
  // Date, footer and number come along only where the slide before shows them.
  const footer = ({ type }: PptxPlaceholder) => (FOOTERS.has(type) && before ? footerOf(before, type) : undefined)
  // Raised before it is used, and only when the given ids have run out. With slide "s1", one given
  // id "a" and two placeholders, the ids are "a" and "s1.2".
  let number = 1
  const placeholders = (layout?.elements ?? []).flatMap((source): PptxElement[] => {
    const { placeholder } = source
    if (!placeholder) return []
    const shown = footer(placeholder)
    if (FOOTERS.has(placeholder.type) && !shown) return []
    const made = emptyPlaceholder(source, given.take() ?? `${id}.${++number}`, edit.deck)
    // The footer's own words come from the slide before, while place and look come from the new
    // layout.
    return [made.type === 'text' && shown?.type === 'text' ? { ...made, paragraphs: shown.paragraphs } : made]
  })
  // What the layout shows goes first in the list, so that the placeholders lie above it.
  const slide = { ...background, id, elements: [...behind, ...placeholders] }
  return withFields(slide as PptxSlide, fields, undefined)
}

/** The background that all slides of a deck have of their own; pictures belong to their slide. */
function commonBackground({ slides: [first, ...others] }: PptxDocument): PptxBackground {
  const { background, backgroundFill } = first ?? {}
  // A single slide has no common background: `every` is true for an empty list, so the length has
  // to be asked for as well.
  const isCommon = others.length > 0 && others.every((one) => isEqual(one.backgroundFill, backgroundFill))
  const isPainted = backgroundFill?.type === 'solid' || backgroundFill?.type === 'gradient'
  // Pictures fail `isPainted`, and a first slide without a fill of its own does too. In both cases
  // the new slide gets no background fields and shows what it inherits.
  return isCommon && isPainted && background !== undefined ? { background, backgroundFill } : {}
}

/** The background of a slide from a whole fill. */
export function backgroundOf(
  fill: PptxFill | null,
  deck: PptxDocument,
): { [Field in keyof PptxBackground]: PptxBackground[Field] | null } {
  if (!fill) return { background: null, backgroundFill: null }
  // A `resolved` that came with the fill is dropped and worked out again from the colour or
  // gradient under this deck's theme, so that the two can't disagree.
  const { resolved: _, ...given } = fill
  const record = seenFill(withFields({ type: fill.type } as PptxFill, given, deck.theme))
  return { background: record.resolved ?? null, backgroundFill: record }
}

/** The fill with the colour or gradient that is seen of it. */
function seenFill(fill: PptxFill): PptxFill {
  // Where there is neither a gradient nor a colour, as with a picture, `resolved` stays as it was.
  const color = fill.type === 'gradient' && fill.gradient ? cssGradient(fill.gradient) : fill.color
  return { ...fill, ...(color !== undefined && { resolved: color }) }
}

/**
 * Texts that just came with the letters of their layout, on a slide that has a ground of its own, or whose layout has one:
 * letters are those of the master.
 */
function adaptToOwnGround(edit: DeckEdit, slideId: string, isMeant?: (element: PptxElement) => boolean): void {
  const slide = edit.slide(slideId)
  const layout = layoutOf(edit.deck, slide)
  const master = edit.deck.masters?.find(({ id }) => id === layout?.masterId)
  // The slide without its own background is the state to compare with: it stands on the ground
  // that its layout or master gives, for which the letters were made.
  const { background, backgroundFill, ...inheriting } = slide
  // First step, from the master's ground to the layout's. It is needed only if both have one,
  // since otherwise the letters already stand on the ground that they were made for or there is
  // nothing to compare.
  if (layout?.background && master?.background) {
    const { background: inheritedBackground, backgroundFill: inheritedBackgroundFill } = master
    const onMaster = { ...inheriting, inheritedBackground, ...(inheritedBackgroundFill && { inheritedBackgroundFill }) }
    keepReadable(edit, onMaster, { ground: inheriting, isMeant })
  }
  // Second step, from the inherited ground to the slide's own. The elements are read again because
  // the first step may have given them other colours, which would be lost with the old ones.
  if (background !== undefined || backgroundFill)
    keepReadable(edit, { ...inheriting, elements: edit.slide(slideId).elements }, { isMeant })
}

/** As `retheme`, also for what is only told of backgrounds. */
function rethemedSheet<Sheet extends PptxSlide | PptxLayout | PptxMaster>(sheet: Sheet, theme: PptxTheme): Sheet {
  const before: PptxBackground & Partial<PptxSlide> = sheet
  // Notes have the theme of their own master.
  const { notes, notesSlide } = before
  // `retheme` goes through everything on the sheet, so the notes are put back afterwards as they
  // were.
  const next: typeof before = {
    ...retheme(before, theme),
    ...(notes && { notes }),
    ...(notesSlide && { notesSlide }),
  }
  const { backgroundFill, inheritedBackgroundFill } = next
  // A different object tells that the new theme changed the fill. Then the colour seen is worked
  // out again and copied to `background`, as the plain field would otherwise still show the old
  // theme. An untouched fill keeps both fields.
  const own = backgroundFill !== before.backgroundFill && backgroundFill && seenFill(backgroundFill)
  const inherited =
    inheritedBackgroundFill !== before.inheritedBackgroundFill &&
    inheritedBackgroundFill &&
    seenFill(inheritedBackgroundFill)
  return {
    ...(next as Sheet),
    ...(own && { backgroundFill: own, background: own.resolved }),
    ...(inherited && { inheritedBackgroundFill: inherited, inheritedBackground: inherited.resolved }),
  }
}

/**
 * How a slide gets a layout: by its name only, with its places for all that the slide says, or as if nobody had changed
 * how that looks.
 */
type LayoutUse = 'bind' | 'choose' | 'reset'

/**
 * Pairs the slide's elements with the layout's placeholders, fits each element to its partner,
 * adds empty placeholders for places left over, commits, and then checks the letters. With 'bind'
 * it stops after the commit: partners get their link to the layout, nothing is added or dropped,
 * and moved elements stay where they are.
 */
function applyLayout(edit: DeckEdit, slideId: string, layout: PptxLayout, use: LayoutUse, given: GivenIds): void {
  const reconcile = use !== 'bind'
  const slide = edit.slide(slideId)
  const own = ownElements(slide)
  const { fields, behind } = layoutFields(edit.deck, layout, slide)
  // Footers are kept apart because they take part in the pairing but not in the filling of free
  // places below. A new layout therefore binds the footers that a slide has and doesn't add
  // others.
  const places = layout.elements.filter(({ placeholder }) => placeholder && !FOOTERS.has(placeholder.type))
  const footers = layout.elements.filter(({ placeholder }) => placeholder && FOOTERS.has(placeholder.type))
  const pairs = pairedPlaceholders(own, [...places, ...footers], { withCaptions: true })
  const before = layoutOf(edit.deck, slide)?.elements.filter(({ placeholder }) => placeholder) ?? []
  // The places that the elements had in the old layout. `movedText` gets them beside the new ones,
  // so that it can compare the two.
  const left = reconcile ? pairedPlaceholders(own, before, { withCaptions: true }) : new Map<PptxElement, PptxElement>()
  // Filled placeholders that the new layout has no place for. They stay where they are, so content
  // moving into its new place could come to lie over them.
  const staying = own.filter((one) => one.placeholder && !pairs.has(one) && !isEmptyElement(one))
  const title = places.find(({ placeholder }) => roleOf(placeholder!.type) === 'title')
  const isUnderTitle = (element: PptxElement) => title !== undefined && isOver(element, title)
  // Ids made here count on from the highest number on the slide, so that they don't meet one in
  // use.
  let number = highestShapeNumber(slide)
  const kept = own.flatMap((element): PptxElement[] => {
    const place = pairs.get(element)
    if (place && reconcile && !isEmptyElement(element)) {
      // Captions keep their box in any case. With 'choose', content also keeps it where moving
      // would cover something that stays, unless that box lies under the new title, where staying
      // would be no better.
      const isFixed =
        isCaption(element) || (use === 'choose' && wouldCover(staying, element, place) && !isUnderTitle(element))
      if (element.type === 'text' && (isFixed || use === 'choose')) {
        const moved = movedText(withWantedLetters(element), left.get(element), place, edit.deck.theme)
        return [isFixed ? inOwnBox(moved, element) : moved]
      }
      // `inOwnBox` must come first: it removes `sourceTransform`, so that `boundTo` sees no
      // inherited position and leaves the box alone while it sets the placeholder.
      if (isFixed) return [boundTo(inOwnBox(element, element), place)]
    }
    // Reached by empty elements that have a place, by all with a place under 'bind', and by those
    // under 'reset' or without text that need not keep their box.
    if (place) return [reconcile ? inPlace(element, place, edit.deck, slide, layout) : boundTo(element, place)]
    if (!element.placeholder || !reconcile) return [element]
    // An empty placeholder without a place says nothing, so it goes. With 'bind' the line above
    // has already kept it.
    if (isEmptyElement(element)) return []
    // What holds something stays where it is, and takes its place again in a layout that has one.
    const { sourceTransform: _, ...free } = element
    // Without `sourceTransform` the position counts as the element's own, and no longer as one
    // taken from the old layout.
    return [free as PptxElement]
  })
  const theme = themeOfLayout(edit.deck, layout)
  const isOther = layoutOf(edit.deck, slide)?.masterId !== layout.masterId
  // Elements are given another theme only when the master changes. Under the same master the
  // colours and fonts already are those of the theme.
  const dressed = theme && isOther ? kept.map((element) => retheme(element, theme)) : kept
  const taken = new Set(pairs.values())
  const elements = [...dressed]
  for (const [index, place] of places.entries()) {
    if (!reconcile || taken.has(place)) continue
    // In the layout's order, in which Ctrl+Enter and screen readers go from text to text.
    const later = new Set(places.slice(index + 1))
    // Looks for the first element that belongs to a later place and inserts before it. With places
    // title, body and picture, and a slide that has title and picture, the new body lands between
    // them. Ids are compared because the kept elements may be new objects, while `pairs` knows the
    // old ones.
    const next = elements.findIndex(({ id }) => own.some((one) => one.id === id && later.has(pairs.get(one)!)))
    const added = emptyPlaceholder(place, given.take() ?? `${slideId}.${++number}`, edit.deck)
    elements.splice(next === -1 ? elements.length : next, 0, added)
  }
  // Has to come before the checks below, which take the slide from the edit. `slide` still holds
  // the old state, and serves them as the one to compare with.
  edit.updateSlide(slideId, { ...fields, elements: [...behind, ...elements] })
  if (!reconcile) return
  keepReadable(edit, slide)
  adaptToOwnGround(edit, slideId)
  keepPlacesReadable(edit, slideId)
}

/** Whether more than an edge of the first one lies under the other. */
const isOver = (one: PptxElement, other: PptxElement) => sharedArea(one, other) > 0.02 * one.width * one.height

/** Whether content would go over some that the layout has no place for, and that it stood beside. */
function wouldCover(staying: readonly PptxElement[], element: PptxElement, place: PptxElement): boolean {
  // Titles and other roles may move freely; the question is asked of content alone.
  if (roleOf(element.placeholder!.type) !== 'content') return false
  // What already lay under the element before doesn't count, as the move makes nothing worse
  // there.
  return staying.some((one) => isOver(one, place) && !isOver(one, element))
}

/**
 * Returns the element with the box of the second argument, as a position of its own. For text that
 * was just moved into a place, passing the original element undoes the move but keeps the new
 * look.
 */
function inOwnBox<Element extends PptxElement>(element: Element, { x, y, width, height }: PptxElement): Element {
  const { sourceTransform: _, ...free } = element
  return { ...(free as Element), x, y, width, height }
}

/** Without resetting, a placeholder only takes a place that it had from the layout. */
function boundTo(element: PptxElement, place: PptxElement): PptxElement {
  const { x, y, width, height } = place
  const placeholder = place.placeholder!
  // The mark of a custom prompt describes the layout's placeholder, not the element that is bound
  // to it.
  const { hasCustomPrompt: _, ...kept } = placeholder
  const bound = { ...element, placeholder: kept }
  // A box that was inherited follows the new layout. One that somebody set stays, and just the
  // link to the placeholder changes.
  return element.sourceTransform?.inherited ? { ...bound, x, y, width, height } : bound
}

/** What an element is and says, however it looks. */
const IDENTITY = [
  ...(['sourceElementId', 'sourcePath', 'creationId', 'name', 'title', 'description', 'decorative'] as const),
  ...(['hidden', 'tags', 'hyperlink', 'hyperlinkAction', 'hyperlinkTooltip'] as const),
]

/** What letters mean by their look, as in "H₂O" or a price that is struck out. */
const STRESS = ['bold', 'italic', 'underline', 'underlineStyle', 'strike', 'baseline'] as const

/**
 * Spread last over a run that has a link, so it wins over an underline or colour that the run or
 * the layout brings.
 */
const LINK_LOOK = { color: 'theme:hlink', underline: true, underlineStyle: 'solid' }

/**
 * Starts from a fresh placeholder of the layout and puts back what the element is and says, so
 * that own formatting falls away. Pictures, tables and others without text can't be rebuilt like
 * this: they are fitted into the box and get the placeholder.
 */
function inPlace(
  element: PptxElement,
  place: PptxElement,
  deck: PptxDocument,
  slide: PptxSlide,
  layout: PptxLayout,
): PptxElement {
  const fresh = emptyPlaceholder(place, element.id, deck)
  if (element.type !== 'text' || fresh.type !== 'text') {
    return { ...inBox(element, fresh, deck, slide), placeholder: fresh.placeholder! }
  }
  const levels = place.type === 'text' ? place.paragraphs : []
  const [model] = fresh.paragraphs
  const style = model?.endRunStyle ?? fresh.defaultRunStyle ?? {}
  const identity = Object.fromEntries(IDENTITY.flatMap((name) => (name in element ? [[name, element[name]]] : [])))
  return {
    ...fresh,
    ...identity,
    paragraphs: element.paragraphs.map((paragraph) => {
      // Formatting is found by level, in three steps: a paragraph of that level in the layout's
      // prompt, else the style that the deck has for the level, else the first paragraph of the
      // fresh placeholder.
      const own = levels.find((one) => (one.level ?? 0) === (paragraph.level ?? 0))
      // Prompts mostly show the first level only.
      const behind = own ? undefined : levelStyleIn(deck, layout, place, paragraph.level ?? 0)
      // With no runs here, the look below is taken from `endRunStyle`, which holds the letters of
      // this level.
      const level = own ?? (behind ? { ...behind.paragraph, runs: [], endRunStyle: behind.run } : model)
      const { runs: _, endRunStyle: end, anchors: __, ...format }: Partial<PptxParagraph> = level ?? {}
      const look = level?.runs[0] ? { ...level.runs[0] } : { text: '', ...(end ?? style) }
      // The prompt's words and field must not get into the slide; what is left in `plain` is look
      // alone.
      const { text: _text, fieldType: _type, fieldId: _id, math: _math, ...plain } = look
      return {
        ...format,
        ...(paragraph.level !== undefined && { level: paragraph.level }),
        runs: paragraph.runs.map((run) => {
          const { text, fieldType, fieldId, math, language, hyperlink, hyperlinkAction, hyperlinkTooltip } = run
          const stress = Object.fromEntries(STRESS.flatMap((name) => (run[name] ? [[name, run[name]]] : [])))
          const said = { fieldType, fieldId, math, language, hyperlink, hyperlinkAction, hyperlinkTooltip }
          const link = (hyperlink ?? hyperlinkAction) && LINK_LOOK
          // Later fields win: first the layout's look, then what the run means by its stress, then
          // the look of links. A bold word stays bold in a layout with thin letters, but loses a
          // font of its own.
          return withFields({ text, ...plain }, { ...said, ...stress, ...link }, deck.theme)
        }),
        ...(paragraph.runs.length === 0 && { endRunStyle: plain }),
      }
    }),
  }
}

/** Decks without layouts of their own get text elements at the places of a built-in one. */
function applyBuiltIn(edit: DeckEdit, slideId: string, name: string, given: GivenIds): void {
  const places = builtInLayouts(edit.deck)[name]
  if (!places) {
    throw new KernelFailure(
      'NotFound',
      `There is no layout "${name}". Use one of ${Object.keys(builtInLayouts(edit.deck)).join(', ')}.`,
    )
  }
  const slide = edit.slide(slideId)
  // Texts count as old if a built-in layout placed them or if they are placeholders. Text boxes,
  // pictures and the rest are not touched.
  const isOld = (element: PptxElement): element is PptxTextElement =>
    element.type === 'text' && (element.tags?.slideLayout !== undefined || element.placeholder !== undefined)
  const left = slide.elements.filter(isOld)
  let number = highestShapeNumber(slide)
  const placed = places.map(({ role, ...place }): PptxTextElement => {
    // Each match is taken out of `left`, so that two places with the same role get two different
    // texts, in the order of the slide. A text that tells no role counts as a body.
    const index = left.findIndex((one) => (one.placeholder?.type ?? one.tags?.role ?? 'body') === role)
    const [old] = index < 0 ? [] : left.splice(index, 1)
    const tags = { ...old?.tags, slideLayout: name, role }
    // The spread of `place` comes after `old`, so box and look are those of the layout, while id,
    // further tags and words remain the old ones.
    return old
      ? { ...old, ...place, id: old.id, tags, paragraphs: old.paragraphs }
      : { ...place, id: given.take() ?? `${slideId}.${++number}`, tags }
  })
  // Texts that found no place stay if they say something; empty ones disappear with the old
  // layout.
  const filled = left.filter((element) => !isEmptyElement(element))
  const others = slide.elements.filter((element) => !isOld(element))
  edit.updateSlide(slideId, { elements: [...others, ...filled, ...placed] })
}

/** Numbers of slides from other decks may be texts of their own, which count as well. */
const isSlideNumber = (element: PptxElement): boolean =>
  element.type === 'text' &&
  element.paragraphs.length === 1 &&
  element.paragraphs[0]!.runs.length > 0 &&
  element.paragraphs[0]!.runs.every(({ fieldType }) => fieldType === 'slidenum')

/**
 * A real placeholder goes before a loose text with the number. For the date and the footer there
 * is no such second search.
 */
const footerOf = (slide: PptxSlide, type: string) =>
  ownElements(slide).find(({ placeholder }) => placeholder?.type === type) ??
  (type === 'sldNum' ? ownElements(slide).find(isSlideNumber) : undefined)

/** A footer element where the layout has it, else along the bottom edge. */
function newFooter(edit: DeckEdit, slide: PptxSlide, type: string, id: string): PptxTextElement {
  const source = layoutOf(edit.deck, slide)?.elements.find(({ placeholder }) => placeholder?.type === type)
  if (source?.type === 'text') return emptyPlaceholder(source, id, edit.deck) as PptxTextElement
  const { width, height } = edit.deck.slideSize
  // The three columns are 0.3 of the width each and lie side by side between margins of 0.05. On a
  // slide 1280 wide, the number runs from 832 to 1216.
  const column = { dt: 0.05, ftr: 0.35, sldNum: 0.65 }[type] ?? 0.35
  const usual = styledRun(plainRunStyle(edit.deck), { fontSize: 12 }, edit.deck)
  // The usual colour may be made for a band of the master that this layout doesn't have.
  const style = styleOnGround(usual, groundOf(slide), edit.deck.theme)
  return {
    id,
    type: 'text',
    name: { dt: 'Date Placeholder', ftr: 'Footer Placeholder', sldNum: 'Slide Number Placeholder' }[type]!,
    placeholder: { type },
    x: width * column,
    y: height * 0.92,
    width: width * 0.3,
    height: height * 0.06,
    padding: { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 },
    verticalAlign: 'ctr',
    defaultRunStyle: style,
    paragraphs: [
      {
        runs: [],
        endRunStyle: style,
        ...(type === 'sldNum' && { align: 'r' }),
        ...(type === 'ftr' && { align: 'ctr' }),
      },
    ],
  }
}

/** Charts know their colours only by their markup. */
function rethemedChart(element: PptxElement, deck: PptxDocument, edit: DeckEdit): PptxElement {
  if (element.type !== 'chart' || !element.chart) return element
  const { chartXml, chartPath } = element
  // Markup held by the element goes before the part in the file, as it may be newer. If neither
  // can be read, the chart stays as it is.
  const source = chartXml ?? (chartPath === undefined ? undefined : edit.loadPart?.(chartPath))
  if (source === undefined) return element
  // Taken from the old reading and put back over the new one, so that the chart keeps its link to
  // the data.
  const { externalData } = element.chart
  const chart = readChartMarkup(source, scopeOfDeck(deck), deck.theme)
  return { ...element, chart: externalData ? { ...chart, externalData } : chart }
}

/**
 * The planner finds a method by the action's type. For an action with a `slideId`, it first sets
 * the theme of `edit.deck` to that of the slide's master, or of the wanted layout's, so
 * `edit.deck.theme` is the right one here. Errors reach its caller with the index of the action.
 */
export const slideActions: ActionTable = {
  createSlide(edit, { id: givenId, index, name, layoutId, newElementIds }) {
    const id = edit.newSlideId(givenId)
    // Clamped already here, as the slide before the new one is needed for its footers. At 0 there
    // is none, and the new slide starts without them.
    const at = Math.min(index ?? edit.deck.slides.length, edit.deck.slides.length)
    const layout = layoutId === undefined ? undefined : deckLayout(edit, layoutId)
    const slide = newSlide(edit, id, layout, edit.deck.slides[at - 1], new GivenIds(newElementIds))
    insertSlide(edit, { ...slide, ...(name && { name }) }, at)
    // Both checks look the slide up by id, so they can't run before the insert.
    adaptToOwnGround(edit, id)
    keepPlacesReadable(edit, id)
  },

  applySlideLayout(edit, { slideId, layout, newElementIds }) {
    const given = new GivenIds(newElementIds)
    const { layouts = [] } = edit.deck
    // The deck's own look goes before the built-in one of that name, best that of the slide's master.
    const named = layouts.filter(({ type }) => type !== undefined && type === LAYOUT_TYPES[layout])
    const masterId = layoutOf(edit.deck, edit.slide(slideId))?.masterId
    const own = named.find((one) => one.masterId === masterId) ?? named[0]
    // An exact id goes first, then the deck's layout of the named type. The built-in layouts serve
    // when the deck offers neither.
    const found = layouts.find(({ id }) => id === layout) ?? own
    if (found) return applyLayout(edit, slideId, found, 'choose', given)
    applyBuiltIn(edit, slideId, layout, given)
  },

  applyDeckLayout(edit, { slideId, layoutId, reconcile = false, newElementIds }) {
    // Without `reconcile` the slide is just tied to the layout; with it, content is put in the
    // layout's places and look.
    applyLayout(edit, slideId, deckLayout(edit, layoutId), reconcile ? 'reset' : 'bind', new GivenIds(newElementIds))
  },

  fillPlaceholder(edit, action) {
    const { slideId, phType, idx, elementId, newElementIds } = action
    const slide = edit.slide(slideId)
    // Used on the slide's elements first and then on the layout's. An element id decides alone;
    // type and number, if given, must both fit. Asking for a title also finds the centred one.
    const fits = ({ id, placeholder, tags }: PptxElement) => {
      if (elementId !== undefined) return id === elementId
      // Built-in layouts have places that are no placeholders of a layout part.
      const type = placeholder?.type ?? (tags?.slideLayout === undefined ? undefined : tags.role)
      return (
        type !== undefined &&
        (idx === undefined || placeholder?.idx === idx) &&
        (phType === undefined || type === phType || (phType === 'title' && type === 'ctrTitle'))
      )
    }
    if (elementId === undefined && idx === undefined && phType === undefined) {
      throw new KernelFailure('InvalidAction', 'Name the placeholder by its type, its number or its element.')
    }
    // A placeholder that exists just in the layout is first added to the slide, empty, and then
    // read back from the edit, so that both cases end in the same update.
    let element = ownElements(slide).find(fits)
    if (!element) {
      const places = layoutOf(edit.deck, slide)?.elements ?? []
      const source = places.find(fits)
      if (!source?.placeholder) {
        const known = [...ownElements(slide), ...places].flatMap(({ placeholder }) =>
          placeholder ? [`${placeholder.type}${placeholder.idx === undefined ? '' : ` (idx ${placeholder.idx})`}`] : [],
        )
        const there = known.length ? ` They have ${[...new Set(known)].join(', ')}.` : ''
        throw new KernelFailure('NotFound', `The slide "${slideId}" and its layout have no such placeholder.${there}`)
      }
      const id = edit.newElementId(slideId, new GivenIds(newElementIds).take())
      edit.run({ type: 'addElement', slideId, element: emptyPlaceholder(source, id, edit.deck) })
      element = edit.element(slideId, id)
    }
    if (element.type !== 'text')
      throw new KernelFailure('InvalidAction', `The placeholder "${element.id}" holds no text.`)
    // Typed markers are taken off only where the place draws bullets itself; otherwise "- one"
    // would show two. In a place without bullets, or when some line has no marker, the text is
    // written as given.
    const items = element.paragraphs[0]?.bullet ? typedItems(action.text) : undefined
    edit.updateElement(slideId, element, rewrittenText(element, items ? { slideId, ...items } : action, edit.deck))
  },

  setSlideFooter(edit, action) {
    const { slideId, footerText, showDateTime, dateTimeText = '', dateTimeType, showSlideNumber } = action
    // Shared by the three calls of `set`, which use ids in the order footer, date, number, and
    // just for elements that have to be added.
    const given = new GivenIds(action.newElementIds)
    const set = (type: string, isShown: boolean, text: string, fieldType?: string) => {
      const old = footerOf(edit.slide(slideId), type)
      if (!isShown) {
        if (old) edit.run({ type: 'removeElement', slideId, elementId: old.id })
        return
      }
      if (!old) {
        const id = edit.newElementId(slideId, given.take())
        edit.run({ type: 'addElement', slideId, element: newFooter(edit, edit.slide(slideId), type, id) })
      }
      // Looked up again, because the element may have been added a moment ago. From here on, old
      // and new ones are treated alike.
      const element = footerOf(edit.slide(slideId), type)!
      if (element.type !== 'text') return
      const [first] = element.paragraphs
      const style = first?.endRunStyle ?? element.defaultRunStyle ?? {}
      // The new words take the look of the first run, or of the paragraph's end if it has none.
      // The old text and field are removed, as they would override or outlive the new ones.
      const { text: _, fieldType: __, fieldId: ___, ...run } = first?.runs[0] ?? { text: '', ...style }
      const { runs: _runs, ...format } = first ?? { runs: [] }
      // A field is one run with its type and the text to show for now. Plain text may become
      // several paragraphs, each with the old format.
      const next = fieldType ? [{ ...format, runs: [{ text, ...run, fieldType }] }] : plainParagraphs(text, run, format)
      edit.updateElement(slideId, element, { ...element, paragraphs: next })
    }
    // Undefined leaves the footer alone, while null and an empty text both remove it.
    if (footerText !== undefined) set('ftr', footerText !== null && footerText !== '', footerText ?? '')
    if (showDateTime !== undefined) set('dt', showDateTime, dateTimeText, dateTimeType)
    if (showSlideNumber !== undefined) {
      const first = edit.deck.properties?.presentation?.firstSlideNumber ?? 1
      // The position from 0 plus the deck's first number: the third slide of a deck that starts at
      // 5 shows 2 + 5 = 7.
      const number = edit.deck.slides.findIndex(({ id }) => id === slideId) + first
      set('sldNum', showSlideNumber, String(number), 'slidenum')
    }
    adaptToOwnGround(edit, slideId, ({ placeholder }) => placeholder !== undefined && FOOTERS.has(placeholder.type))
  },

  duplicateSlide(edit, { slideId, id: givenId, index, name, newElementIds, newGroupIds, newCommentIds }) {
    const original = edit.slide(slideId)
    const id = edit.newSlideId(givenId)
    const ids = { elements: new GivenIds(newElementIds), groups: new GivenIds(newGroupIds) }
    const at = index ?? edit.deck.slides.indexOf(original) + 1
    // What others have written since the ids were given is about the original.
    const known = original.comments?.slice(0, newCommentIds?.length)
    const [comments] = copiedComments(edit, [{ ...(known && { comments: known }) }], new GivenIds(newCommentIds))
    const copy = copiedSlide({ ...original, ...(comments && { comments }) }, id, ids)
    insertSlide(edit, { ...copy, ...(name && { name }) }, at)
  },

  pasteSlides(edit, { slides, index, fromThisDeck, newSlideIds, keepLegible, ...given }) {
    const { newElementIds, newGroupIds, newCommentIds } = given
    const slideIds = new GivenIds(newSlideIds)
    const ids = { elements: new GivenIds(newElementIds), groups: new GivenIds(newGroupIds) }
    const comments = copiedComments(edit, slides, new GivenIds(newCommentIds))
    let at = index ?? edit.deck.slides.length
    const copies = new Map<string, string>()
    // Noted before the loop, so that slides inserted by it don't count as having been there.
    const present = new Set(edit.deck.slides.map((slide) => slide.id))
    for (const [order, slide] of slides.entries()) {
      const id = edit.newSlideId(slideIds.take())
      // What was cut out of this deck is still meant by the links to it, a copy only by those that came along.
      const names = fromThisDeck && present.has(slide.id) ? [] : [slide.id, slide.path]
      for (const name of names) if (name !== undefined) copies.set(name, id)
      const written = comments[order] && { comments: comments[order] }
      // Shapes shown from the old layout are left behind; those of the layout chosen below take
      // their place.
      const copy = copiedSlide({ ...slide, ...written, elements: ownElements(slide) }, id, ids)
      const {
        layoutId,
        layoutPath: _,
        masterPath: __,
        inheritedBackground: ___,
        inheritedBackgroundFill: ____,
        copyOf,
        layoutName,
        layoutType,
        ...rest
      } = copy as PptxForeignSlide
      const layouts = edit.deck.layouts ?? []
      // From the surest match to the weakest: the same id if no layout name came along, then name
      // and type, then type, then one with just a title, then the first.
      const layout =
        layouts.find((one) => one.id === layoutId && !layoutName) ??
        layouts.find((one) => one.name === layoutName && one.type === layoutType) ??
        layouts.find((one) => one.type === layoutType) ??
        layouts.find(({ type }) => type === 'titleOnly') ??
        layouts[0]
      const bound = layout ? layoutFields(edit.deck, layout, rest) : undefined
      const elements = [
        ...(bound?.behind ?? []),
        ...(fromThisDeck ? rest.elements : rest.elements.map((element) => foreign(element, edit.deck))),
      ]
      // The reference to the original means something in its own deck only, so it is put back for
      // slides of this deck and dropped for others.
      const source = fromThisDeck && copyOf !== undefined && { copyOf }
      const notesPage = !fromThisDeck && rest.notesSlide && { notesSlide: foreignNotes(rest.notesSlide, edit.deck) }
      insertSlide(
        edit,
        withFields({ ...rest, ...source, ...notesPage, elements } as PptxSlide, bound?.fields ?? {}, undefined),
        at++,
      )
      if (keepLegible)
        keepReadable(edit, edit.slide(id), { isNew: true, isMeant: ({ type }) => /^(?:text|shape|table)$/.test(type) })
    }
    if (copies.size === 0) return
    // Links are mended after all slides are in, since one may point to a slide that came later.
    // Slides cut from this deck may be linked from anywhere in it; slides from elsewhere can be
    // meant only by those pasted with them.
    for (const id of fromThisDeck ? edit.deck.slides.map((slide) => slide.id) : new Set(copies.values())) {
      const { elements } = edit.slide(id)
      const next = relinked(elements, copies, fromThisDeck)
      // The same array back means that no link changed, and saves an operation.
      if (next !== elements) edit.updateSlide(id, { elements: next })
    }
  },

  deleteSlide(edit, { slideId }) {
    if (!edit.deck.slides.some(({ id }) => id === slideId)) throw noSlide(slideId)
    removeSlide(edit, slideId)
  },

  moveSlide(edit, { slideId, index }) {
    edit.run({ type: 'moveSlide', slideId, index })
    const { sections, slides } = edit.deck
    if (!sections?.length) return
    const at = slides.findIndex(({ id }) => id === slideId)
    // The slide is taken out of its old section before one is sought for the new position, or it
    // could end up in two.
    const without = sections.map((one) => ({ ...one, slideIds: one.slideIds.filter((id) => id !== slideId) }))
    const next = sectionsWith({ ...edit.deck, sections: without }, [slideId], at) ?? without
    edit.updateDeck({ sections: coveringSections(edit.deck, next) })
  },

  updateSlideBackground(edit, { slideId, background, keepLegible }) {
    // Read before the update, as the check needs to know on which ground the letters stood.
    const before = edit.slide(slideId)
    edit.updateSlide(
      slideId,
      backgroundOf(background === null ? null : { type: 'solid', color: background }, edit.deck),
    )
    if (keepLegible) keepReadable(edit, before)
  },

  updateSlideBackgroundFill(edit, { slideId, fill, keepLegible }) {
    const before = edit.slide(slideId)
    edit.updateSlide(slideId, backgroundOf(fill, edit.deck))
    if (keepLegible) keepReadable(edit, before)
  },

  updateSlideMetadata(edit, { slideId, name, showMasterShapes, tags }) {
    const slide = edit.slide(slideId)
    // Defaults are written as null instead of a value: an empty name, and master shapes that are
    // shown. Only hiding them is stored, as false.
    edit.updateSlide(slideId, {
      ...(name !== undefined && { name: name || null }),
      // Who sets some doesn't know those of other programs.
      ...(tags !== undefined && { tags: tags && { ...slide.tags, ...tags } }),
      ...(showMasterShapes !== undefined && { showMasterShapes: showMasterShapes ? null : false }),
    })
    const layout = layoutOf(edit.deck, slide)
    if (showMasterShapes === undefined || !layout) return
    // What shows through from the layout is part of the slide's elements, so it is built anew for
    // the setting and put under the slide's own elements, which are read after the update.
    const { behind } = layoutFields(edit.deck, layout, { id: slideId, showMasterShapes })
    edit.updateSlide(slideId, { elements: [...behind, ...ownElements(edit.slide(slideId))] })
  },

  updateSlideVisibility(edit, { slideId, hidden }) {
    if (!edit.deck.slides.some(({ id }) => id === slideId)) throw noSlide(slideId)
    edit.updateSlide(slideId, { hidden: hidden || null })
  },

  updateSlideTransition(edit, { slideId, transition }) {
    edit.slide(slideId)
    // A null transition skips the test and is passed on as it is.
    const fault = transition && transitionFault(transition)
    if (fault) throw new KernelFailure('InvalidArgument', fault)
    edit.updateSlide(slideId, { transition })
  },

  updateSpeakerNotes(edit, { slideId, text }) {
    const { notes = [], notesSlide } = edit.slide(slideId)
    const style = { fontSize: 12, ...notes[0]?.endRunStyle }
    // A text element made up for `rewrittenText`, which works on such elements. Of the result just
    // the paragraphs are used; id and box never reach the deck.
    const before: PptxTextElement = {
      id: '',
      type: 'text',
      x: 0,
      y: 0,
      width: 0,
      height: 0,
      paragraphs: notes,
      defaultRunStyle: style,
    }
    const { paragraphs } = rewrittenText(before, { slideId, text }, edit.deck)
    if (paragraphs === notes) return
    // The notes page shows the same words in its body placeholder. Both are written in one update,
    // so that they can't say different things.
    const elements = notesSlide?.elements.map((element) =>
      element.placeholder?.type === 'body' && element.type === 'text' ? { ...element, paragraphs } : element,
    )
    edit.updateSlide(slideId, {
      notes: paragraphs,
      ...(notesSlide && { notesSlide: { ...notesSlide, elements: elements! } }),
    })
  },

  // The theme comes first and changes the whole deck, whatever `slideIds` says. Colours, fonts and
  // fills follow as direct formatting on the chosen slides, and so build on the new theme.
  restyleDeck(edit, { theme, slideIds, background, fill, color, fontFamily, keepLegible }) {
    if (theme) {
      const { deck } = edit
      const { theme: usual = { colors: {} } } = deck
      // Changes one theme, the deck's or a master's. The slides that use it are found by comparing
      // objects, and matter only for keeping letters legible on their grounds.
      const changed = (before: PptxTheme) => {
        const slides = deck.slides.filter((slide) => (themeOfSlide(deck, slide) ?? usual) === before)
        const wanted = changedTheme(before, theme, usual)
        return keepLegible ? themeOnGrounds(wanted, before, slides) : wanted
      }
      const next = changed(usual)
      // A master with a theme of its own gets that theme changed; the others follow the deck's.
      const masters = deck.masters?.map((master) => {
        const own = master.theme && changed(master.theme)
        return { ...rethemedSheet(master, own ?? next), ...(own && { theme: own }) }
      })
      const themed = { theme: next, ...(masters && { masters }) }
      // `themed` stands in for the deck here: layouts find the new theme through the new masters,
      // which are not committed yet.
      const layouts = deck.layouts?.map((layout) => rethemedSheet(layout, themeOfLayout(themed, layout) ?? next))
      // Committed before the slides are touched, because their themes are then looked up in the
      // edit's deck.
      edit.updateDeck({ ...themed, ...(layouts && { layouts }) })
      const repainted = keepTemplatesReadable(edit, deck)
      for (const slide of deck.slides) {
        const own = themeOfSlide(edit.deck, slide) ?? next
        const rethemed = rethemedSheet(slide, own)
        const elements = rethemed.elements.map((element): PptxElement => {
          const { sourceTransform } = element
          // An element shown from a layout or master has an id made of the slide's id, one
          // separating character and its own id. Cutting off the first two finds the repainted
          // original, whose look the slide then shows under the old id.
          const shown = isInheritedProjection(element) && repainted.get(element.id.slice(slide.id.length + 1))
          if (shown) return { ...shown, id: element.id, ...(sourceTransform && { sourceTransform }) }
          return rethemedChart(element, { ...edit.deck, theme: own }, edit)
        })
        const changed = { ...rethemed, elements }
        for (const field of Object.keys(changed) as (keyof PptxSlide)[]) {
          // Each changed field is an update of its own, and fields that are still the same object
          // make none.
          if (changed[field] !== slide[field]) edit.updateSlide(slide.id, { [field]: changed[field] })
        }
        if (!slide.loadError) keepReadable(edit, slide, { deckBefore: deck })
      }
    }
    // No list means all slides, while an empty list means none.
    const chosen = slideIds && new Set(slideIds)
    const font = fontFamily === undefined ? {} : { fontFamily }
    const text = { ...(color !== undefined && { color }), ...font }
    // With nothing to set, the same paragraphs come back. Otherwise the end styles change along
    // with the runs, so that text typed later looks like the rest.
    const styled = (paragraphs: readonly PptxParagraph[], style: typeof text): readonly PptxParagraph[] =>
      Object.keys(style).length === 0
        ? paragraphs
        : paragraphs.map((paragraph) => ({
            ...paragraph,
            runs: paragraph.runs.map((run) => styledRun(run, style, edit.deck)),
            ...(paragraph.endRunStyle && { endRunStyle: styledRun(paragraph.endRunStyle, style, edit.deck) }),
          }))
    // Charts get the colour of the texts.
    const isMeant = ({ type }: PptxElement) => type === 'diagram' || (keepLegible === true && type !== 'chart')
    for (const slide of edit.deck.slides) {
      if ((chosen && !chosen.has(slide.id)) || slide.loadError) continue
      if (background !== undefined)
        edit.updateSlide(slide.id, backgroundOf({ type: 'solid', color: background }, edit.deck))
      if (fill === undefined && Object.keys(text).length === 0) continue
      for (const element of ownElements(slide)) {
        if (element.locks?.noSelection) continue
        let next = element
        // Elements without a fill stay without one; the colour replaces fills and doesn't add
        // them.
        if (fill !== undefined && 'fill' in next && next.fill)
          next = withFill(next, { type: 'solid', color: fill }, edit.deck)
        if (next.type === 'text') next = { ...next, paragraphs: styled(next.paragraphs, text) }
        if (next.type === 'table' && Object.keys(text).length > 0) {
          const cells = (row: PptxTableRow) =>
            row.cells.map((cell) => {
              // Letters on a ground of their own keep the colour that was chosen for it.
              const hasGround = cell.fill ?? cell.fillGradient
              // With a chosen red and Arial, a cell with its own fill gets Arial and keeps its
              // colour, and one without gets both.
              return { ...cell, text: styled(cell.text, hasGround ? font : text) }
            })
          next = { ...next, rows: next.rows.map((row) => ({ ...row, cells: cells(row) })) }
        }
        if (next.type === 'chart' && color !== undefined) {
          // The background is read from the edit, as it may have been changed a few lines above,
          // while `slide` still has the old one.
          next = withReadableLetters(next, edit.slide(slide.id).background, edit, color)
        }
        edit.updateElement(slide.id, element, next)
      }
      // Runs after all elements of the slide are updated, and compares with `slide` as it was
      // before this loop touched it.
      keepReadable(edit, slide, { isMeant })
    }
  },
}
