/*
 * Copies the selected elements in several formats at once and turns whatever is pasted back into
 * elements of the page. Copying notes here what was taken and from where, and pasting compares its
 * payload with that note to bring things back to their old place and to keep links between pages.
 * Pasting tries the drawing's own elements first, then Office drawings, tables and images, then
 * picture files, and last the tables, pictures and words of the HTML. Own elements, converted
 * drawings and mixed content end in one function that copies them with new ids and runs all
 * actions together. Reading and converting take time, so the session and page are compared again
 * before anything is added.
 */
import {
  drawingOfImages,
  drawingOfTable,
  OFFICE_DRAWING_MIME_TYPE,
  OFFICE_IMAGES_MIME_TYPE,
  OFFICE_IMAGES_VERSION,
  OFFICE_TABLE_MIME_TYPE,
  parseOfficeDrawingPayload,
  parseOfficeImagesPayload,
  parseOfficeTablePayload,
  serializeOfficeDrawingPayload,
  serializeOfficeImagesPayload,
  TEXT_OBJECTS_MIME_TYPE,
  wayOntoPage,
  wrapClipboardHtml,
} from '@/graphics/payloads'
import { pasteInto, withHandsHeld } from '@/ui/base'
import {
  type ClipboardContent,
  type ClipboardReadResult,
  collectOfficeImages,
  convertMetafileImages,
  hasPasteableContent,
  hasVectorPictures,
  offerPictures,
  readDataTransfer,
  readSystemClipboard,
  textWithObjects,
  withDrawnPictures,
  withLostFormats,
  withSeenPictures,
  writeClipboardContentToTransfer,
  writeSystemClipboard,
} from '@/ui/canvas'
import {
  copiesBeneathShapes,
  isList,
  membersOfList,
  type Point,
  seenBoundsOf,
  shiftElement,
  type VsdxAction,
  type VsdxElement,
  type VsdxImage,
  type VsdxPage,
  withContents,
  withListMembers,
} from '../../model'
import { prepareVsdxCopiedElements, withPortablePictures } from '../../session'
import { uncoveringPlace } from '../commands/free-place'
import type { DiagramEditor } from '../editor-context'
import { textOf } from '../element-text'
import {
  followedLane,
  laneRemovalActions,
  laneWithContents,
  phaseWay,
  placeForLaneCopy,
  rowRemovalActions,
} from '../stage/lanes'
import { growthActions } from '../stage/page-growth'
import { placeForRow } from '../stage/row-moves'
import { elementsFromOfficeDrawing, officeDrawingOf } from './office-drawing'
import {
  belowOneAnother,
  EDGE,
  fittedOn,
  type PageSize,
  picturesOfHtml,
  tablesOfHtml,
  textBoxOf,
  textOfHtml,
} from './pasted-page'
import { emphasizedText } from './pasted-text'
import { toldOutside } from './told-outside'

/**
 * The payload under this type is the JSON list of elements that content() writes; if it holds
 * usable elements, paste looks at no other format.
 */
export const VSDX_ELEMENTS_MIME_TYPE = 'application/x-vornhall-vsdx-elements'

const FRAGMENT = 'data-selkadyne-vsdx-fragment'

/**
 * 'kept' says that the system clipboard didn't take the copy and it is held only here, 'empty'
 * that reading worked but gave nothing to paste; the others pass on the status of a failed read.
 */
export type ClipboardNotice = 'kept' | 'denied' | 'unavailable' | 'failed' | 'empty'

/** Where pasted shapes go: their middle, or their upper left corner. */
export interface PastePlace extends Point {
  /**
   * A box 100 wide asked for at x 300 starts at 250 without this, and at 300 with it.
   */
  readonly isCorner?: boolean
}

export interface DrawingClipboard {
  /** For the events of the page, which reach the clipboard without being asked for a right. False: nothing is selected. */
  copyTo(data: DataTransfer | null): boolean
  pasteFrom(data: DataTransfer | null): Promise<readonly string[]>
  /**
   * For menus and buttons. While a text is being typed, its letters are meant. Shapes land with their middle at the
   * point, if one is given.
   */
  run(command: 'copy' | 'cut' | 'paste', at?: Point): Promise<void>
  /** Deletes what is selected and not locked; after it was copied, with what stands on lanes and containers. */
  remove(isCopied?: boolean): void
  /** What a copy of the selection holds; nothing when nothing is selected. */
  content(): ClipboardContent | undefined
  /** Gives the ids of what was added. */
  paste(found: ClipboardReadResult, at?: PastePlace): Promise<readonly string[]>
  /** Whether it is the text that was pasted last, still as it came: letters that are typed go on with it. */
  isPastedText(element: VsdxElement): boolean
}

/**
 * Events and menus ask for the same list, so that both ways of pasting find the same formats.
 */
export const PASTED_FORMATS = [
  VSDX_ELEMENTS_MIME_TYPE,
  OFFICE_DRAWING_MIME_TYPE,
  OFFICE_TABLE_MIME_TYPE,
  OFFICE_IMAGES_MIME_TYPE,
  TEXT_OBJECTS_MIME_TYPE,
]

const isElement = (value: unknown): value is VsdxElement => {
  const { id, kind, x, y, width, height } = (value ?? {}) as Partial<VsdxElement>
  const isPlaced = [x, y, width, height].every((length) => Number.isFinite(length))
  return typeof id === 'string' && ['shape', 'connector', 'image'].includes(kind ?? '') && isPlaced
}

/**
 * It is all or nothing: one entry that isn't an element, an empty list or broken JSON gives
 * undefined, and paste goes on with the other formats. Callers may therefore rely on a first
 * element.
 */
function ownElements(payload: string | undefined): VsdxElement[] | undefined {
  if (!payload) return undefined
  try {
    const elements: unknown = JSON.parse(payload)
    return Array.isArray(elements) && elements.length && elements.every(isElement) ? elements : undefined
  } catch {
    // Another program's format under the same name.
    return undefined
  }
}

/** Pages are known by numbers, which mean others in another drawing. */
function withoutPageLinks<T extends VsdxElement>(element: T): T {
  const { hyperlink, ...rest } = element
  // The whole hyperlink goes when it leads to a page; one without a page as its target stays, and
  // the element is then handed on as the same object.
  const unlinked = hyperlink?.targetPageId === undefined ? element : (rest as T)
  if (unlinked.kind !== 'shape' || !unlinked.children) return unlinked
  return { ...unlinked, children: unlinked.children.map(withoutPageLinks) }
}

/**
 * Menus read the system clipboard without a paste event, so the letters are packed as such an
 * event would carry them. Images and custom formats are left out, as a field of text takes only
 * letters.
 */
function lettersOf({ plainText, html }: ClipboardReadResult): DataTransfer {
  const data = new DataTransfer()
  data.setData('text/plain', plainText)
  data.setData('text/html', html)
  return data
}

const STEP = 16

/** Where things stood as somebody wanted them. */
interface Home {
  /**
   * The page they were copied from at first. Back on it, placeOwn takes `way` off again and looks
   * for no other free place.
   */
  readonly pageId: number
  /** From there to where they stand now. */
  readonly way: Point
}

/** The place with which all of them lie on the page. */
function keptOn(page: PageSize, elements: readonly VsdxElement[], at: PastePlace): PastePlace {
  const { width = 0, height = 0 } = seenBoundsOf(elements) ?? {}
  const share = at.isCorner ? 0 : 0.5
  // For a side of 800 and a size of 200, a middle may lie from EDGE + 100 to 700 - EDGE. Math.max
  // is applied last, so what is larger than the page keeps its left or upper edge at EDGE and
  // hangs over on the other side.
  const kept = (place: number, size: number, side: number) =>
    Math.max(EDGE + size * share, Math.min(side - EDGE - size * (1 - share), place))
  return { ...at, x: kept(at.x, width, page.width), y: kept(at.y, height, page.height) }
}

type Ports = Pick<
  DiagramEditor,
  | 'session'
  | 'pages'
  | 'page'
  | 'selection'
  | 'isReadOnly'
  | 'run'
  | 'nextIdentity'
  | 'pictures'
  | 'insertTextBox'
  | 'stage'
  | 'view'
>

/** @param resumeText Gives the keyboard to the text that is being typed, if there is one. */
export function useDrawingClipboard(
  editor: Ports,
  /** Without a notice: something new begins, what was said of the last is over. */
  notify: (notice?: ClipboardNotice) => void,
  resumeText: () => boolean = () => false,
): DrawingClipboard {
  /** What was copied here last, and where that is at home. */
  let own: string | undefined
  let home: Home | undefined
  // Page ids count only within their session, so both are noted, and placeOwn uses the page only
  // if the session is still the same.
  let source: { readonly session: unknown; readonly pageId: number } | undefined
  /** What made way for others when it was pasted, by its ids, as long as it stands there. */
  const strays = new Map<string, Home & { readonly at: Point }>()

  /** The text that was pasted last, by its letters. */
  let pastedText: string | undefined

  // Besides building the formats, this replaces `own`, `source` and `home`, so each call with a
  // selection counts as a new copy. With nothing selected it returns before it touches them.
  function content(): ClipboardContent | undefined {
    const { value: page } = editor.page
    if (!page || !editor.selection.elements.value.length) return undefined
    const elements = withPortablePictures(withContents(page.elements, editor.selection.elements.value))
    const payload = JSON.stringify(elements)
    own = payload
    source = { session: editor.session.value, pageId: page.id }
    const [first] = elements
    const stray = strays.get(first!.id)
    // A stray keeps its old home only while its first element stands exactly where pasting put it.
    // Once that was moved, the new place is its home, with a way of zero.
    home = stray?.at.x === first!.x && stray.at.y === first!.y ? stray : { pageId: page.id, way: { x: 0, y: 0 } }
    const pictures = elements.filter((element): element is VsdxImage => element.kind === 'image' && element.src !== '')
    // Offered only if every copied element is an image with a source; a single shape among them
    // leaves this format out, as it couldn't carry the shape.
    const images =
      pictures.length === elements.length
        ? serializeOfficeImagesPayload({
            kind: 'office-images',
            version: OFFICE_IMAGES_VERSION,
            source: 'vsdx',
            images: pictures.map(({ src, altText, name, width, height }) => ({
              src,
              altText: altText ?? name ?? '',
              widthPx: width,
              heightPx: height,
            })),
          })
        : undefined
    const { plainText, html } = toldOutside(elements)
    return {
      plainText,
      html: wrapClipboardHtml(`<div ${FRAGMENT}="1" style="position:relative">${html}</div>`),
      customFormats: [
        { mime: VSDX_ELEMENTS_MIME_TYPE, payload },
        {
          mime: OFFICE_DRAWING_MIME_TYPE,
          payload: serializeOfficeDrawingPayload(officeDrawingOf(elements, page)),
        },
        ...(images ? [{ mime: OFFICE_IMAGES_MIME_TYPE, payload: images }] : []),
      ],
    }
  }

  function remove(isCopied = false) {
    const { value: page } = editor.page
    // Applied twice below: withContents may bring in locked elements that stand on a chosen
    // container.
    const isFree = ({ locked }: VsdxElement) => !locked
    const chosen = editor.selection.elements.value.filter(isFree)
    if (!page || !chosen.length) return
    const gone = isCopied ? withContents(page.elements, chosen).filter(isFree) : chosen
    const whole = withListMembers(page.elements, gone)
    const elementIds = whole.map(({ id }) => id)
    // Both are worked out from the page as it is before the deletion, because they need the rows
    // and lanes that are about to go. They run after it in the same call.
    const closing = [...rowRemovalActions(page, whole), ...laneRemovalActions(page, whole)]
    editor.run([{ type: 'elements.delete', pageId: page.id, elementIds }, ...closing])
  }

  /** Down and to the right, unless what lies on the page would hang over its edge there and has room on the other side. */
  function wayOfStep(elements: readonly VsdxElement[], step: number): Point {
    const page = editor.page.value!
    const bounds = seenBoundsOf(elements)
    // At 700 with a size of 90 on a side of 800, a step of 16 would end at 806, so it goes to -16
    // instead. At 5 with a size of 790 there is no room before it, and the step stays 16. A step
    // of 0 gives no way at all.
    const along = (start: number, size: number, side: number) =>
      start + size <= side + 1 && start + size + step > side + 1 && start >= step ? -step : step
    if (!bounds) return { x: step, y: step }
    return { x: along(bounds.x, bounds.width, page.width), y: along(bounds.y, bounds.height, page.height) }
  }

  /** Where they were, unless the same stands there already. */
  function freeStep(elements: readonly VsdxElement[]): number {
    const [first] = elements
    // Only the first element is compared, by kind, place and width; less than 1 apart counts as
    // the same.
    const isTaken = (step: number) => {
      const { x, y } = wayOfStep(elements, step)
      return editor.page.value!.elements.some(
        (one) =>
          one.kind === first!.kind &&
          Math.abs(one.x - first!.x - x) < 1 &&
          Math.abs(one.y - first!.y - y) < 1 &&
          Math.abs(one.width - first!.width) < 1,
      )
    }
    let step = 0
    // With copies at the steps 0 and 16 the next one gets 32. It ends because each step tries
    // another place and the page holds a limited number of elements.
    while (isTaken(step)) step += STEP
    return step
  }

  /** Where the pointer asked for what comes from elsewhere; else in the middle, beside what stands there. */
  function placeFor(elements: readonly VsdxElement[], at: PastePlace | undefined): PastePlace {
    // What was pasted right before may have come in only now.
    const page = editor.page.value!
    const middle = keptOn(page, elements, at ?? editor.stage.visibleMiddle())
    // Left undefined for a pointed place, which is then only kept on the page and not moved away
    // from what stands there.
    const bounds = at ? undefined : seenBoundsOf(elements)
    if (!bounds) return middle
    const there = { ...bounds, x: middle.x - bounds.width / 2, y: middle.y - bounds.height / 2 }
    const moved = elements.map((one) => shiftElement(one, there.x - bounds.x, there.y - bounds.y))
    const free = uncoveringPlace(moved, there, page)
    // A free place that would end below the page is refused; they then lie over the middle,
    // stepped away from an equal element there.
    if (free.y + bounds.height <= page.height) return { ...free, isCorner: true }
    const { x, y } = wayOfStep(moved, freeStep(moved))
    return { x: there.x + x, y: there.y + y, isCorner: true }
  }

  /** The middle of the page, or beside it where something stands there. */
  function freeMiddle(box: VsdxElement): Point {
    const page = editor.page.value!
    // A box 220 wide on a page 800 wide starts at 290. One that is too large starts at EDGE
    // instead of left of or above the page.
    const [x, y] = [(page.width - box.width) / 2, (page.height - box.height) / 2].map((side) => Math.max(EDGE, side))
    const there = { x: x!, y: y!, width: box.width, height: box.height }
    const free = uncoveringPlace([{ ...box, ...there }], there, page)
    return free.y + box.height <= page.height ? free : there
  }

  /** Moved by the step, or where the pointer asked for them. `growsPage`: it makes room for them. */
  function place(
    elements: readonly VsdxElement[],
    at: PastePlace | undefined,
    step: number,
    growsPage = false,
    /** Makes room for them. */
    before: readonly VsdxAction[] = [],
    /** The page of this drawing that they were copied from. */
    fromPage?: number,
  ): readonly string[] {
    const { value: page } = editor.page
    if (!page || editor.isReadOnly.value) return []
    const bounds = seenBoundsOf(elements)
    const share = at?.isCorner ? 0 : 0.5
    const phase = phaseWay(page, elements)
    const stepped = wayOfStep(elements, step)
    // A given place wins over the step. Elements at x 100 and 80 wide, asked for with their middle
    // at 300, move by 300 - 100 - 40 = 160. Where phaseWay names a direction, the step goes along
    // that axis alone.
    const way =
      at && bounds
        ? { x: at.x - bounds.x - bounds.width * share, y: at.y - bounds.y - bounds.height * share }
        : phase
          ? { x: phase.isAcross ? step : 0, y: phase.isAcross ? 0 : step }
          : stepped
    const lane = laneWithContents({ elements }, elements)
    const room = lane && placeOfLane(page, shiftElement(lane, way.x, way.y), at)
    // All elements move by the way of the lane, so what stands on it keeps its place within it.
    const [offsetX, offsetY] = room ? [room.x - lane.x, room.y - lane.y] : [way.x, way.y]
    const groups = new Set(editor.pages.value.flatMap((one) => one.elements.flatMap(({ groupId }) => groupId ?? [])))
    // The copies have to come in the order of `elements`: `sources` and `laneId` below pair the
    // two lists by index.
    const copies = prepareVsdxCopiedElements(elements, {
      offsetX,
      offsetY,
      firstZIndex: page.elements.reduce((highest, { zIndex }) => Math.max(highest, zIndex + 1), 0),
      allocateIdentity: ({ kind }) => editor.nextIdentity(kind),
      allocateGroup() {
        // With group-1 and group-3 in the drawing it starts at 3, finds that taken and gives
        // group-4. Each name is noted at once, so that two groups of one paste don't get the same.
        let number = groups.size + 1
        while (groups.has(`group-${number}`)) number++
        groups.add(`group-${number}`)
        return `group-${number}`
      },
    })
    const { id: pageId } = page
    // What makes way by being moved isn't counted as present when copiesBeneathShapes compares the
    // copies with the page.
    const gone = new Set(room?.actions.flatMap((one) => (one.type === 'elements.move' ? one.elementIds : [])))
    const present = page.elements.filter(({ id }) => !gone.has(id))
    // Looked up by id, so each copy finds its original whatever order copiesBeneathShapes gives
    // them in.
    const sources = new Map(copies.map(({ id }, i) => [id, elements[i]!.id]))
    const additions = copiesBeneathShapes(present, copies).map((element): VsdxAction => ({
      type: 'element.add',
      pageId,
      element,
      ...(fromPage !== undefined && { copyOf: { pageId: fromPage, elementId: sources.get(element.id)! } }),
    }))
    // indexOf compares objects, so `lane` must be the very object in `elements`, not a changed
    // copy of it.
    const laneId = room && copies[elements.indexOf(lane!)]!.id
    // The order matters: room is made first, then the copies are added, and only then can the new
    // lane be updated by its id. The page grows here only if no place among lanes was found.
    const done = editor.run([
      ...before,
      ...(room?.actions ?? []),
      ...additions,
      ...(room?.changes
        ? [{ type: 'element.update', pageId, elementId: laneId!, changes: room.changes } as const]
        : []),
      ...(growsPage && !room ? growthActions(page, copies) : []),
    ])
    if (!done || done.noop) return []
    // Members of a copied list are left out of the selection, as the list stands for them, but
    // their ids are still returned.
    const members = new Set(copies.filter(isList).flatMap((list) => membersOfList(copies, list).map(({ id }) => id)))
    editor.selection.select(laneId ? [laneId] : done.createdIds.filter((id) => !members.has(id)))
    return done.createdIds
  }

  /** Among the lanes of the page, for one that is pasted there: right after the chosen one, or where somebody points. */
  function placeOfLane(page: VsdxPage, lane: VsdxElement, at: PastePlace | undefined) {
    // placeOwn hands on places that it worked out itself as corners. Those don't count as
    // pointing, so the chosen lane is still followed.
    const isPointed = at !== undefined && !at.isCorner
    const followed = isPointed ? undefined : followedLane(lane, editor.selection.elements.value)
    return placeForLaneCopy(page, lane, editor.view.autoSizePage.value, followed)
  }

  function placeOwn(
    given: readonly VsdxElement[],
    payload: string,
    at: PastePlace | undefined,
    drawing?: string,
  ): readonly string[] {
    const { value: page } = editor.page
    // Only the very payload that was copied here, in the same session, has a known page. Anything
    // else loses its links to pages and gets no `copyOf`.
    const fromPage = payload === own && source?.session === editor.session.value ? source?.pageId : undefined
    const copied = fromPage === undefined ? given.map(withoutPageLinks) : given
    const [only, another] = copied
    const [chosen, more] = editor.selection.elements.value
    // A row is tried only for a single element without a pointed place and with at most one
    // element chosen.
    const row =
      page && !at && !another && !more ? placeForRow(page, only!, chosen, editor.view.autoSizePage.value) : undefined
    if (row) {
      const { x, y, width, actions } = row
      return place([{ ...only!, width }], { x, y, isCorner: true }, 0, false, actions, fromPage)
    }
    // Another copy of what is here stands beside it.
    const isHere = page?.elements.some(({ id }) => id === copied[0]!.id)
    // Home counts when the original isn't on this page, as after cutting or on another page. With
    // a way of 40, an element copied at 140 is first put back to 100.
    const from = payload === own && !isHere ? home : undefined
    const elements = from ? copied.map((one) => shiftElement(one, -from.way.x, -from.way.y)) : copied
    const step = freeStep(elements)
    // Stays false when the place is taken already: the copy is then just stepped beside the other,
    // without a search for free room.
    const bounds = step === 0 && seenBoundsOf(elements)
    if (at || !bounds || !page)
      return place(elements, at && page && keptOn(page, elements, at), step, false, [], fromPage)
    const { x, y, isTooLarge = false } = wayOntoPage(bounds, page, drawing)
    const there = { ...bounds, x: bounds.x + x, y: bounds.y + y }
    const canGrow = editor.view.autoSizePage.value
    const isBack = page.id === from?.pageId
    const moved = elements.map((one) => shiftElement(one, x, y))
    const lane = laneWithContents({ elements: moved }, moved)
    const isAmongLanes = lane !== undefined && placeOfLane(page, lane, at) !== undefined
    // Back on its own page it returns to where it was. What is too large or belongs among lanes
    // isn't sent to a free place either.
    const free = isBack || isTooLarge || isAmongLanes ? there : uncoveringPlace(moved, there, page)
    // On a page 600 high, a box of 100 that had to go from 450 down to 520 would end at 620. The
    // page grows for it if it may; otherwise the box stays at 450 and covers what is there.
    const isBeyond = free.y + bounds.height > page.height && free.y > there.y
    const corner = isBeyond && !canGrow ? there : free
    const growsPage = (isTooLarge || isBeyond) && canGrow
    const ids = place(elements, { x: corner.x, y: corner.y, isCorner: true }, step, growsPage, [], fromPage)
    const way = { x: corner.x - bounds.x, y: corner.y - bounds.y }
    // Only what had to leave its old place is noted, so that a later cut and paste can bring it
    // back.
    const created = new Set(way.x || way.y ? ids : [])
    for (const one of editor.page.value?.elements ?? [])
      if (from && created.has(one.id)) strays.set(one.id, { pageId: from.pageId, way, at: { x: one.x, y: one.y } })
    return ids
  }

  async function paste(given: ClipboardReadResult, at?: PastePlace): Promise<readonly string[]> {
    const { session, page } = { session: editor.session.value, page: editor.page.value }
    // Asked after the waits below: somebody may have changed to another page or drawing meanwhile,
    // and what was pasted isn't meant for that.
    const isCurrent = () => editor.session.value === session && editor.page.value?.id === page?.id
    if (!page || editor.isReadOnly.value) return []
    const payload = given.custom[VSDX_ELEMENTS_MIME_TYPE]
    const elements = ownElements(payload)
    if (elements) return placeOwn(elements, payload!, at, given.custom[OFFICE_DRAWING_MIME_TYPE])
    const found = hasVectorPictures(given) ? await withDrawnPictures(given) : given
    if (!isCurrent()) return []
    const linked = parseOfficeImagesPayload(found.custom[OFFICE_IMAGES_MIME_TYPE] ?? '')
    const objects = textWithObjects(found)
    const copied = tablesOfHtml(objects?.text.html ?? found.html)
    const [only, another] = copied.tables
    // A table counts as the whole content only if it is the only one and no words, pictures or
    // objects stand around it. Otherwise it becomes one of the parts further down.
    const isTable = only && !another && !objects && !textOfHtml(copied.around).trim() && !/<img\b/i.test(copied.around)
    const table = parseOfficeTablePayload(found.custom[OFFICE_TABLE_MIME_TYPE] ?? '') ?? (isTable ? only : undefined)
    const drawing =
      parseOfficeDrawingPayload(found.custom[OFFICE_DRAWING_MIME_TYPE] ?? '') ??
      (table ? drawingOfTable(table) : drawingOfImages(linked))
    if (drawing) {
      const converted = fittedOn(page, await elementsFromOfficeDrawing(await withSeenPictures(drawing)))
      return isCurrent() ? place(converted, placeFor(converted, at), 0) : []
    }
    const files = linked ? await collectOfficeImages(linked) : await convertMetafileImages(found.images)
    if (!isCurrent()) return []
    if (files.length) return editor.pictures.insert(files, at)
    const { tables, around } = copied
    const pictures = await picturesOfHtml(around)
    const isPart = Boolean(tables.length || pictures.length || objects)
    const textRuns = emphasizedText(around, isPart)
    // The plain text of a copy with tables would repeat the words of their cells, so only the
    // words around them are used then, through `textRuns`.
    const plain = tables.length ? '' : (objects?.text.plainText ?? found.plainText) || textOfHtml(around)
    // "a\r\nb\r\n" becomes "a\nb": line ends are made alike and a single last one is dropped. Runs
    // are joined as they are.
    const text = textRuns?.map((run) => run.text).join('') ?? plain.replaceAll(/\r\n?/g, '\n').replace(/\n$/, '')
    if (!isCurrent()) return []
    pastedText = text
    // At most 399 characters and eight lines. Such a text, if it came alone, goes into a usual
    // text box; a longer one gets a box three quarters as wide as the page.
    const isShort = text.length < 400 && text.split('\n').length < 9
    if (text.trim() && isShort && !isPart) {
      const { x, y } = at ?? freeMiddle(textBoxOf(text, textRuns, 220))
      const id = editor.insertTextBox({ text, ...(textRuns && { textRuns }), x, y })
      return id === undefined ? [] : [id]
    }
    // Each part is a list of elements that stay together. Their order here is the one in which
    // they are handed on to be set below one another: words, tables, objects, pictures.
    const parts = [
      ...(text.trim() ? [[textBoxOf(text, textRuns, isShort ? page.width / 3 : page.width * 0.75)]] : []),
      ...(await Promise.all(tables.map((one) => elementsFromOfficeDrawing(drawingOfTable(one))))),
      ...(objects ? [await elementsFromOfficeDrawing(await withSeenPictures(objects.drawing))] : []),
      ...pictures.map((picture) => [picture]),
    ]
    if (!parts.length || !isCurrent()) return []
    const below = fittedOn(page, belowOneAnother(parts))
    return place(below, placeFor(below, at), 0)
  }

  return {
    copyTo(data) {
      const taken = content()
      if (!taken || !writeClipboardContentToTransfer(data, taken)) return false
      void offerPictures(taken)
      return true
    },
    async pasteFrom(data) {
      notify()
      // Read before the first wait, because a browser lets the data of a paste event be read only
      // while the event is being handled.
      const given = readDataTransfer(data, PASTED_FORMATS)
      return withHandsHeld(async () => paste(await withLostFormats(given, PASTED_FORMATS)))
    },
    async run(command, at) {
      notify()
      // A menu or button may have taken the keyboard, so it goes back to the text first; the
      // browser's own command then copies or cuts the letters.
      const isInText = resumeText()
      if (isInText && command !== 'paste') return void document.execCommand(command)
      if (command === 'paste') {
        const found = await readSystemClipboard(PASTED_FORMATS)
        // Asked again after the wait, as the typing may have ended meanwhile. Without plain text,
        // or without a field, the content is pasted as elements.
        if (isInText && found.plainText && resumeText()) return pasteInto(document.activeElement, lettersOf(found))
        if (hasPasteableContent(found)) {
          await withHandsHeld(() => paste(found, at))
          return
        }
        // The copy is still here when the system's clipboard can't be read.
        const elements = found.readStatus === 'success' ? undefined : ownElements(own)
        // A read that worked but gave nothing usable doesn't bring back the older copy; only a
        // read that failed does.
        if (elements && editor.page.value) placeOwn(elements, own!, at)
        else notify(found.readStatus === 'success' ? 'empty' : found.readStatus)
        return
      }
      const taken = content()
      if (!taken) return
      // Cutting goes on even if this fails, since content() has put the copy into `own` already,
      // and 'kept' tells the person so.
      if (await writeSystemClipboard(taken, command === 'cut')) void offerPictures(taken)
      else notify('kept')
      if (command === 'cut') remove(true)
    },
    remove,
    content,
    paste,
    // Known by its letters alone, not by its id: one changed letter ends it, and an empty element
    // doesn't count.
    isPastedText: (element) => textOf(element) !== '' && textOf(element) === pastedText,
  }
}
