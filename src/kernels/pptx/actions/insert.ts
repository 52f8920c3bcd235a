/*
 * Puts new elements on a slide: made from a request, duplicated, or pasted from this or another
 * deck. Boxes get their place, id and name from newBase, which may let them take over an empty
 * placeholder; lines get theirs from the points or elements they join. Copies go through
 * copiedElements, which settles the new ids before it renames anything, so that connectors, groups
 * and animations can follow. Finished elements enter the slide through the addElement action of
 * the DeckEdit, and steps that depend on them being there, such as players, autoplay and
 * legibility, come afterwards.
 */
import { KernelFailure } from '@/kernels/frame'
import type {
  EditorActions,
  PptxDocument,
  PptxElement,
  PptxElementBase,
  PptxRunStyle,
  PptxShapeElement,
  PptxTableElement,
  PptxTextElement,
} from '@/presentation/model'
import {
  besideOthers,
  gluedEnd,
  isInheritedProjection,
  isPainted,
  nearestSite,
  openPlaces,
  PLAYED_BY_CLICK,
  unusedPlaces,
  withEnds,
} from '@/presentation/model'
import { checkAction } from '../check-action'
import { withSeenParts } from '../edit/chart-letters'
import { type CopyIds, renamedAnimation, renamedElement, type Renaming, shifted, withoutSource } from '../edit/copies'
import { type DeckEdit, GivenIds, highestShapeNumber, shapeNumberOf } from '../edit/deck-edit'
import { plainRunStyle, scopeOfDeck } from '../edit/deck-styles'
import { styleOnGround } from '../edit/legible'
import { freePlaces, isEmptyElement, unusedPlaceholder } from '../edit/placeholders'
import { keepReadable } from '../edit/readable'
import { runsOf, normalizedText } from '../edit/text'
import { retheme, withFields } from '../edit/themed'
import { isAnswer, isStepEffect, startsByItself, withNewAnimations } from '../edit/timeline'
import { ungrouped } from '../edit/stacking'
import { groundAt } from '../edit/words-ground'
import { readChartMarkup } from '../read/chart'
import { builtInTableStyle } from '../read/table-style'
import type { ActionTable } from './action'
import { addPlayers, setAnimations, setAutoplay } from './animations'
import { deleteElements } from './arrange'
import { withFill, withLine } from './look'
import { styledRun } from './text'

/**
 * Whatever is left out is chosen by newBase. The presence of a measure matters as well as its
 * value, since one of them is enough to keep the element out of an open placeholder.
 */
interface BoxRequest {
  readonly id?: string
  readonly x?: number
  readonly y?: number
  readonly width?: number
  readonly height?: number
  readonly placeholderId?: string
}

/**
 * The place and name of something new. An open placeholder for one of `fills` gives it its room, unless the request has
 * a place of its own. Else it stands in the middle of the slide, and not quite on anything that is there.
 */
export function newBase(
  edit: DeckEdit,
  slideId: string,
  request: BoxRequest,
  [usualWidth, usualHeight]: readonly [number, number],
  kind: string,
  fills: readonly string[] = [],
): PptxElementBase {
  const slide = edit.slide(slideId)
  // A width alone already counts as a place of its own here, but a placeholderId in the request is
  // followed in any case.
  const isPlaced = [request.x, request.y, request.width, request.height].some((length) => length !== undefined)
  const [free] = isPlaced ? [] : openPlaces(edit.deck, slide, fills)
  const placeholderId = request.placeholderId ?? free?.id
  if (placeholderId !== undefined) return baseInPlace(edit, slideId, request, placeholderId, kind)
  const { width: slideWidth, height: slideHeight } = edit.deck.slideSize
  const [width, height] = [request.width ?? usualWidth, request.height ?? usualHeight]
  // What is higher than the slide begins at its top.
  const middle = { x: (slideWidth - width) / 2, y: Math.max(0, (slideHeight - height) / 2), width }
  // Only a position switches off the search for a free spot. On a slide of 960 by 720, a box of
  // 360 by 48 starts from x 300 and y 336 and may be moved beside others; with x = 20 given, it
  // stands at 20 and 336 whatever lies there.
  const isFree = request.x === undefined && request.y === undefined
  const { x, y } = isFree
    ? besideOthers(slide.elements, middle)
    : { x: request.x ?? middle.x, y: request.y ?? middle.y }
  // The id comes first because the name repeats its number. An id without a usable number falls
  // back to one above the highest on the slide.
  const id = edit.newElementId(slideId, request.id)
  return { id, x, y, width, height, name: `${kind} ${shapeNumberOf(id) || highestShapeNumber(slide) + 1}` }
}

/**
 * What fills an empty placeholder, or one of the layout that the slide no longer has, is one itself and follows the layout.
 * Places for text only give up their room: no program expects anything else there.
 */
function baseInPlace(
  edit: DeckEdit,
  slideId: string,
  { id: given, ...request }: BoxRequest,
  placeholderId: string,
  kind: string,
): PptxElementBase {
  // The id may mean a place of the layout that has no element on the slide, or an element that is
  // there. The layout is asked first, and edit.element only if it doesn't have it.
  const unused = unusedPlaces(edit.deck, edit.slide(slideId)).find((one) => one.id === placeholderId)
  const place = unused ?? edit.element(slideId, placeholderId)
  // A place from the layout has no content to lose, so only an element on the slide has to prove
  // empty.
  if (!place.placeholder || (!unused && !isEmptyElement(place))) {
    throw new KernelFailure('InvalidAction', `The element "${placeholderId}" is no empty placeholder.`)
  }
  // Each measure is taken from the place on its own, so a request with only a width keeps the
  // place's x, y and height.
  const { x = place.x, y = place.y, width = place.width, height = place.height } = request
  const id = edit.newElementId(slideId, given)
  const name = `${kind} ${shapeNumberOf(id) || highestShapeNumber(edit.slide(slideId)) + 1}`
  // The old placeholder goes only after the new id and name are settled, so its number still
  // counts for them. An unused place has no element to delete.
  if (!unused) deleteElements(edit, slideId, [placeholderId])
  const { hasCustomPrompt: _, ...placeholder } = place.placeholder
  return { id, x, y, width, height, name, ...(placeholder.type !== 'body' && { placeholder }) }
}

const add = (edit: DeckEdit, slideId: string, element: PptxElement) =>
  edit.run({ type: 'addElement', slideId, element })

/** Paragraphs of plain text in one style. */
export const plainParagraphs = (text: string, style: PptxRunStyle, format: object = {}) =>
  normalizedText(text)
    .split('\n')
    .map((line) => {
      // Without runs there is nothing to carry the style, so an empty line keeps it as
      // endRunStyle. "a", an empty line and "b" make three paragraphs, and the middle one still
      // has its font and size.
      const runs = runsOf(line, style)
      return { ...format, runs, ...(runs.length === 0 && { endRunStyle: style }) }
    })

/**
 * Names that the rule in shapeKind would get differently or that are common: "roundRect" would
 * become "Round Rect" by the rule.
 */
const SHAPE_KINDS: Readonly<Record<string, string>> = {
  rect: 'Rectangle',
  ellipse: 'Ellipse',
  triangle: 'Triangle',
  roundRect: 'Rounded Rectangle',
}

/**
 * A space goes before each run of capitals or digits, so "flowChartProcess" becomes "Flow Chart
 * Process" and "star5" becomes "Star 5". The trim removes the space that a leading capital or
 * digit would leave.
 */
const shapeKind = (shapeType: string) =>
  SHAPE_KINDS[shapeType] ??
  shapeType
    .replaceAll(/([A-Z0-9]+)/g, ' $1')
    .replace(/^./, (first) => first.toUpperCase())
    .trim()

export const insertActions: ActionTable = {
  addTextBox(edit, action) {
    const { slideId, text = '', fontFamily, fontSize, color } = action
    // Empty or zero values count as not given, so they can't override the deck's plain style.
    const fields = { ...(fontFamily && { fontFamily }), ...(fontSize && { fontSize }), ...(color && { color }) }
    const base = newBase(edit, slideId, action, [360, 48], 'TextBox')
    // The ground depends on where the box ends up, so the base has to be known before the style is
    // chosen.
    const ground = groundAt(edit.deck, edit.slide(slideId), base)
    // The colour that suits the ground is set first and the request's fields over it, so a colour
    // asked for wins even if it is harder to read.
    const style = styledRun(styleOnGround(plainRunStyle(edit.deck), ground, edit.deck.theme), fields, edit.deck)
    add(edit, slideId, {
      ...base,
      type: 'text',
      isTextBox: true,
      padding: { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 },
      verticalAlign: 't',
      autoFit: { type: 'shape' },
      defaultRunStyle: style,
      paragraphs: plainParagraphs(text, style),
    })
  },

  addShape(edit, action) {
    const { slideId, shapeType, text = '', fill, border, borderWidth } = action
    // The shape type is held to the same check as in updateShapeType, before an id is taken or a
    // placeholder is deleted.
    checkAction({ type: 'updateShapeType', shapeType })
    const style = styledRun(plainRunStyle(edit.deck), { color: 'theme:lt1' }, edit.deck)
    // A plain rectangle is stored without a shapeType.
    const base: PptxTextElement = {
      ...newBase(edit, slideId, action, [192, 128], shapeKind(shapeType)),
      type: 'text',
      ...(shapeType !== 'rect' && { shapeType }),
      padding: { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 },
      verticalAlign: 'ctr',
      defaultRunStyle: style,
      paragraphs: plainParagraphs(text, style, { align: 'ctr' }),
    }
    const painted = withFill(base, { type: 'solid', color: fill ?? 'theme:accent1' }, edit.deck)
    const line = { color: border ?? 'theme:accent1+shade50', width: borderWidth ?? 1.3333333333333333 }
    add(edit, slideId, withLine(painted, line, edit.deck))
  },

  addImage(edit, action) {
    const { slideId, src, sourcePath, sourceMode = 'embed', name, description } = action
    // One of the two is enough. If both are given, src is used and the path isn't recorded. The
    // check stands before newBase because that may already delete a placeholder.
    if (src === undefined && sourcePath === undefined) {
      throw new KernelFailure('InvalidAction', 'A picture needs its content: give it as "src".')
    }
    const base = newBase(edit, slideId, action, [360, 270], 'Picture')
    add(edit, slideId, {
      ...base,
      type: 'image',
      locks: { noChangeAspect: true },
      ...(name && { name }),
      ...(description && { description }),
      ...(src !== undefined && { src }),
      ...(src === undefined && sourcePath !== undefined && { mediaPath: sourcePath }),
      sourceMode,
    })
  },

  addMedia(edit, action) {
    const { slideId, kind, src, mediaType, posterSrc, name } = action
    const size = kind === 'audio' ? ([64, 64] as const) : ([480, 270] as const)
    // A data URL names its own type: "data:video/mp4;base64,…" gives "video/mp4". For other
    // sources without a mediaType the field is left out.
    const type = mediaType ?? /^data:([^;,]*)/.exec(src)?.[1]
    add(edit, slideId, {
      ...newBase(edit, slideId, action, size, kind === 'audio' ? 'Audio' : 'Video'),
      type: 'media',
      kind,
      src,
      sourceMode: /^https?:/i.test(src) ? 'link' : 'embed',
      locks: { noChangeAspect: true },
      hyperlinkAction: PLAYED_BY_CLICK,
      ...(type && { mediaType: type }),
      ...(posterSrc !== undefined && { posterSrc }),
      ...(name && { name }),
    })
    // Players are added for what is on the slide, so this has to follow the add.
    addPlayers(edit, slideId)
  },

  addLine(edit, action) {
    const { slideId, x1, y1, x2, y2, color, width, connectorType = 'straight', startAnchor, endAnchor } = action
    const id = edit.newElementId(slideId, action.id)
    // An end without an anchor stays at its point. With one, an explicit connectionIndex wins,
    // then the side, then the site nearest to the point. The side "top" is index 0, which is why
    // the choice uses ?? and not ||.
    const endOf = (at: { x: number; y: number }, anchor: typeof startAnchor) => {
      if (!anchor) return at
      const target = edit.element(slideId, anchor.elementId)
      const side = anchor.side && { top: 0, right: 1, bottom: 2, left: 3 }[anchor.side]
      return gluedEnd(target, anchor.connectionIndex ?? side ?? nearestSite(target, at))
    }
    const [start, end] = [endOf({ x: x1, y: y1 }, startAnchor), endOf({ x: x2, y: y2 }, endAnchor)]
    // The box starts at zero because a line's extent follows from its two ends, which are handed
    // to withEnds next.
    const bare: PptxShapeElement = {
      id,
      type: 'shape',
      shapeType: 'line',
      sourceShapeOwner: 'cxnSp',
      name: `Connector ${shapeNumberOf(id) || highestShapeNumber(edit.slide(slideId)) + 1}`,
      x: 0,
      y: 0,
      width: 0,
      height: 0,
    }
    const line = withLine(
      withEnds(bare, start, end, connectorType, edit.slide(slideId).elements),
      { color: color ?? 'theme:accent1', width: width ?? 1.3333333333333333 },
      edit.deck,
    )
    add(edit, slideId, line)
  },

  duplicateElements(edit, action) {
    const { slideId, elementIds, offsetX = 16, offsetY = 16 } = action
    const chosen = new Set(edit.elements(slideId, elementIds).map(({ id }) => id))
    // Filtering the slide's own list puts the originals in stacking order, whatever the order of
    // elementIds, so the copies overlap each other as the originals do.
    const originals = edit.slide(slideId).elements.filter(({ id }) => chosen.has(id))
    const { copies } = copiedElements(edit, slideId, originals, action)
    // In front of the front-most original, and of its group.
    const { elements } = edit.slide(slideId)
    const group = elements.findLast(({ id }) => chosen.has(id))?.tags?.editorGroupId
    const isBehind = ({ id, tags }: PptxElement) =>
      chosen.has(id) || (group !== undefined && tags?.editorGroupId === group)
    // If A and C of A, B, C, D are chosen and C is grouped with D, the last match is D at 3. The
    // copies then go to 4 and 5, outside the old group instead of between its members.
    let index = elements.findLastIndex(isBehind) + 1
    for (const copy of copies) {
      edit.run({ type: 'addElement', slideId, element: shifted(copy, offsetX, offsetY), index: index++ })
    }
    keepAutoplay(edit, slideId, copies)
  },

  pasteElements(edit, action) {
    const { slideId, elements, animations = [], offsetX = 0, offsetY = 0, fromThisDeck, keepLegible } = action
    // Inherited projections are left out.
    const own = elements.filter((element) => !isInheritedProjection(element))
    const slide = edit.slide(slideId)
    // The places are looked up by element object, so they must be asked for with the members of
    // own and not with the altered objects made from them below.
    const places = freePlaces(edit.deck, slide, own)
    const { theme, masters = [] } = edit.deck
    const pasted = own.map((element) => {
      // The placeholder an element came with is never kept just as it was. It takes the one of the
      // free place found for it, or, within this deck, one that unusedPlaceholder still allows.
      const { sourceTransform: _, placeholder: __, ...rest } = element
      const { hasCustomPrompt: ___, ...placeholder } =
        places.get(element)?.place.placeholder ?? ((fromThisDeck && unusedPlaceholder(slide, element)) || { type: '' })
      const free = { ...rest, ...(placeholder.type && { placeholder }) } as PptxElement
      // Elements of this deck already fit its styles and package, so only those from elsewhere are
      // stripped of their ties and given a chart record.
      const here = fromThisDeck
        ? free
        : withChartRecord(foreign(free, edit.deck), groundAt(edit.deck, slide, free), edit)
      // Slides of another master have other colours and fonts under the same names.
      return theme && masters.length > 1 ? retheme(here, theme) : here
    })
    const { copies, renaming } = copiedElements(edit, slideId, pasted, action)
    const empty = [...places.values()].flatMap((one) => one.empty?.id ?? [])
    // The filled placeholders go before the copies arrive, but after the copies have their ids, so
    // the numbers of the deleted ones aren't handed out again here.
    if (empty.length > 0) deleteElements(edit, slideId, empty)
    for (const copy of copies) add(edit, slideId, shifted(copy, offsetX, offsetY))
    if (keepLegible) {
      const added = new Set(copies.map(({ id }) => id))
      // Words of this deck on a ground of their own stand there as they did.
      const isMeant = (one: PptxElement) =>
        added.has(one.id) && !(fromThisDeck && (one.type === 'text' || one.type === 'shape') && isPainted(one))
      keepReadable(edit, edit.slide(slideId), { isNew: true, isMeant })
    }
    const old = edit.slide(slideId).animations ?? []
    // Renaming points the animations at the copies instead of the elements they were taken from.
    // Entries that are neither a step nor an answer are dropped; autoplay is restored from the
    // elements' own flags below.
    const added = animations
      .filter((one) => isStepEffect(one) || isAnswer(one))
      .map((one) => renamedAnimation(one, renaming))
    if (added.length > 0) setAnimations(edit, slideId, withNewAnimations(old, added))
    // This has to follow the animations, as a start that came along must not be added a second
    // time.
    keepAutoplay(edit, slideId, copies)
  },
}

/** A chart that came from another editor says what it shows by its markup alone. */
function withChartRecord(element: PptxElement, ground: string | undefined, edit: DeckEdit): PptxElement {
  // A chart that already has its record keeps it, and one without markup has nothing to read it
  // from.
  if (element.type !== 'chart' || element.chart || element.chartXml === undefined) return element
  const chart = readChartMarkup(element.chartXml, scopeOfDeck(edit.deck), edit.deck.theme)
  return withSeenParts({ ...element, chart }, ground, edit)
}

/** Copies leave the timeline behind, unless it came along. */
function keepAutoplay(edit: DeckEdit, slideId: string, copies: readonly PptxElement[]): void {
  const started = new Set(
    edit.slide(slideId).animations?.flatMap((one) => (startsByItself(one) ? [one.targetElementId] : [])),
  )
  // A copied film still says autoplay, while the entry that starts it names the original's id.
  // Copies without an entry of their own get one here.
  for (const copy of copies) {
    if (copy.type === 'media' && copy.autoplay && !started.has(copy.id)) setAutoplay(edit, slideId, copy.id, true)
  }
  addPlayers(edit, slideId)
}

/** Places in a package count for nothing beside content that came along. */
export function foreign({ inheritedHidden, ...given }: PptxElement, deck: PptxDocument): PptxElement {
  // The group that hid it stays behind.
  const element = (inheritedHidden ? { ...given, hidden: true } : given) as PptxElement
  // The paths are dropped only when the content itself is present as a data URL. Otherwise they
  // stay, since they may be all that leads to the content.
  const hasData = 'src' in element && typeof element.src === 'string' && element.src.startsWith('data:')
  const own = hasData ? withFields(element, { relId: null, sourcePath: null, mediaPath: null }, undefined) : element
  const here = own.type === 'table' ? withKnownStyle(own, deck) : own
  return here.sourceElementId === undefined ? here : withFields(here, { sourceElementId: null }, undefined)
}

/** Cells have their whole look with them. Under the name of a style that isn't here, other programs would add theirs. */
function withKnownStyle({ tableStyleId: id, ...table }: PptxTableElement, { tableStyles }: PptxDocument): PptxElement {
  // A style counts as known if the deck has it or it is built in. Otherwise the id is left off and
  // the rest of the table stays as it is.
  const isKnown = id !== undefined && (tableStyles?.[id] !== undefined || builtInTableStyle(id) !== undefined)
  return isKnown ? { ...table, tableStyleId: id } : table
}

/** Copies with new ids; groups among them are renewed, connectors between them kept. */
function copiedElements(
  edit: DeckEdit,
  slideId: string,
  originals: readonly PptxElement[],
  given: Pick<EditorActions['duplicateElements'], 'newElementIds' | 'newGroupIds'>,
): { readonly copies: readonly PptxElement[]; readonly renaming: Renaming } {
  const ids: CopyIds = { elements: new GivenIds(given.newElementIds), groups: new GivenIds(given.newGroupIds) }
  let number = highestShapeNumber(edit.slide(slideId))
  const elements = new Map<string, string>()
  const groups = new Map<string, string>()
  const groupOf = ({ tags }: PptxElement) => tags?.editorGroupId
  const sizes = new Map<string | undefined, number>()
  // Elements without a group are counted under undefined, which isAlone rules out before it looks
  // at the size.
  for (const element of originals) sizes.set(groupOf(element), (sizes.get(groupOf(element)) ?? 0) + 1)
  /** A member that is copied without the others. */
  const isAlone = (one: PptxElement) => groupOf(one) !== undefined && sizes.get(groupOf(one)) === 1
  // Both maps must be complete before the first copy is renamed, because a connector may refer to
  // an element later in the list. With 7 as the highest number on slide "s1", two grouped
  // originals get s1.8 and s1.10, and their group s1.9. Ids given by the caller use up no number.
  for (const element of originals) {
    elements.set(element.id, ids.elements.take() ?? `${slideId}.${++number}`)
    const group = groupOf(element)
    if (group !== undefined && !groups.has(group) && !isAlone(element))
      groups.set(group, ids.groups.take() ?? `${slideId}.${++number}`)
  }
  const renaming = { elements, groups }
  const there = new Set(edit.slide(slideId).elements.map(({ id }) => id))
  const copies = originals.map((element) => {
    // A lone member leaves its group, as a group of one would be pointless. Two members of a group
    // of three do form a new group.
    const copy = renamedElement(withoutSource(isAlone(element) ? ungrouped(element) : element), renaming)
    const { groupPath } = copy
    const group = copy.tags?.editorGroupId
    // Only a copy whose original's id is on this slide needs a name of its own; what comes from
    // elsewhere keeps its name.
    const name = there.has(element.id) ? nameBeside(element, copy.id) : element.name
    return {
      ...copy,
      ...(name !== undefined && { name }),
      // Inner groups keep their numbers below the new outer one; saving makes them unique.
      ...(groupPath && group && { groupPath: [String(shapeNumberOf(group)), ...groupPath.slice(1)] }),
    }
  })
  return { copies, renaming }
}

/** "Rectangle 3" is the third thing on its slide, or the fourth in other programs' files; a copy beside it has its own number. */
function nameBeside({ name, id }: PptxElement, copyId: string): string | undefined {
  const [, kind, number] = /^(\D+ )(\d+)$/.exec(name ?? '') ?? []
  // "Rectangle 3" with shape number 4 is 1 behind, so a copy numbered 9 becomes "Rectangle 8". A
  // name without a final number gives NaN here and stays as it is, as does "Photo 2020" on shape
  // 5, whose number has nothing to do with its id.
  const behind = shapeNumberOf(id) - Number(number)
  return behind === 0 || behind === 1 ? `${kind}${shapeNumberOf(copyId) - behind}` : name
}

/** What stays the same for text that has none of its own. */
export const emptyParagraph = (deck: PptxDocument) => ({ runs: [], endRunStyle: plainRunStyle(deck) })
