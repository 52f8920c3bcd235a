import { nextTick } from 'vue'
import {
  captionBoxOf,
  captureClipboardFragment,
  childrenOf,
  type DocxCommand,
  type DrawingNode,
  findInlineNode,
  findParagraph,
  findTable,
  type InlineNode,
  inlineOffsetOf,
  isBesideText,
  isDeletion,
  isEmptyInlines,
  isStruckOut,
  lineBehindColumns,
  mapInlineNodes,
  type ObjectPlacement,
  type ObjectPosition,
  type ParagraphBlock,
  type PictureNode,
  positionAfterDeletion,
  resolveParagraphFormats,
  takeOutCommands,
  tracksChanges,
  twipsOf,
  type WordDocument,
  type WordDrawingElement,
  type WordPosition,
} from '@/word/model'
import {
  columnsWithWords,
  drawingAsShown,
  type Exclusion,
  heightWithout,
  isContentSized,
  isSkipped,
  type LayoutPage,
  resolveTableGeometry,
  textColumnWidth,
  textFitAfter,
  withoutObjects,
} from '@/word/layout'
import type { ObjectMoveRequest, ObjectResizeRequest, WordRequests } from '@/word/render'
import { scaledBox, wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'

/** A narrow window shows wide objects smaller: on paper they change by the same share. */
export function resizeOnPaper<Request extends Omit<ObjectResizeRequest, 'isAhead'>>(
  request: Request,
  { widthPx, heightPx }: Pick<PictureNode, 'widthPx' | 'heightPx'>,
): Request {
  const { fromWidthPx, fromHeightPx } = request
  if (!widthPx || !heightPx || Math.abs(widthPx - fromWidthPx) < 0.5) return request
  return {
    ...request,
    widthPx: Math.round((request.widthPx * widthPx) / fromWidthPx),
    heightPx: Math.round((request.heightPx * heightPx) / fromHeightPx),
    fromWidthPx: widthPx,
    fromHeightPx: heightPx,
  }
}

/** What a new size makes of a drawing's elements, which grow alike. */
function scaledElements(document: WordDocument, drawing: DrawingNode, request: ObjectResizeRequest) {
  const { widthPx, heightPx, fromWidthPx, fromHeightPx } = request
  const [byX, byY] = [widthPx / Math.max(1, fromWidthPx), heightPx / Math.max(1, fromHeightPx)]
  // Charts and diagrams are drawn anew in their frame.
  return (drawing.advancedObject ? [] : drawing.elements).map((element) => {
    const box = scaledBox(element, byX, byY)
    const textFit = textFitAfter(document, element, { ...element, ...box })
    return { element, changes: { ...box, ...(textFit !== element.textFit && { textFit: textFit ?? null }) } }
  })
}

const drawingOf = (document: WordDocument, { nodeId }: ObjectResizeRequest): DrawingNode | undefined => {
  const node = findInlineNode(document, nodeId)?.node
  return node?.type === 'inlineDrawing' ? node : undefined
}

/** A text box is never lower than its text. Where its upper edge is pulled, that one stops, and the lower one stays. */
export function withRoomForText(document: WordDocument, request: ObjectResizeRequest): ObjectResizeRequest {
  const { widthPx, heightPx, deltaY } = request
  const drawing = deltaY > 0 ? drawingOf(document, request) : undefined
  if (!drawing) return request
  const shown = drawingAsShown(document, drawing)
  const elements = scaledElements(document, shown, request).map(({ element, changes }): WordDrawingElement => {
    const { textFit = element.textFit, ...box } = changes
    return { ...element, ...box, textFit: textFit ?? undefined }
  })
  const needed = drawingAsShown(document, { ...shown, widthPx, heightPx, elements }).heightPx ?? heightPx
  const missing = Math.max(0, needed - heightPx)
  return missing > 0 ? { ...request, heightPx: needed, deltaY: deltaY - missing } : request
}

/** The new size of a drawing, with its elements grown alike. One that is only made wider stays as high as its text needs. */
export function drawingResizeCommands(document: WordDocument, request: ObjectResizeRequest): DocxCommand[] {
  const { nodeId: drawingId, widthPx, heightPx, fromHeightPx } = request
  const drawing = drawingOf(document, request)
  const ownHeight = Math.abs(heightPx - fromHeightPx) < 0.5 ? drawing?.heightPx : undefined
  const shown = drawing && ownHeight === undefined ? drawingAsShown(document, drawing) : drawing
  return [
    { type: 'drawing.format', drawingId, format: { widthPx, heightPx: ownHeight ?? heightPx } },
    ...(shown ? scaledElements(document, shown, request) : []).map(
      ({ element: { id: elementId }, changes }): DocxCommand => ({
        type: 'drawing.element.update',
        drawingId,
        elementId,
        changes,
      }),
    ),
  ]
}

/** Of a column, in points. */
const LEAST_WIDTH = 10

/**
 * A column's new width, for which the next gives way. Its line stops at its longest word. Columns that the page shows
 * wider, for their words, are as wide.
 */
export function columnResizeCommands(
  document: WordDocument,
  tableId: string,
  columnIndex: number,
  widthPt: number,
): DocxCommand[] {
  const { styles } = document
  const resize = (width: number, index: number): DocxCommand => ({
    type: 'table.column.resize',
    tableId,
    columnIndex: index,
    widthPt: width,
  })
  const table = findTable(document, tableId)
  const withWords = (widths: readonly number[]) => {
    const withRoom = widths.map((width) => width + 1000).with(columnIndex, Math.max(LEAST_WIDTH, widthPt))
    return table ? columnsWithWords(table, withRoom, styles)[columnIndex]! : widthPt
  }
  if (table && isContentSized(table)) {
    // The others stay as they are seen: until now their texts have made them so wide.
    const room = textColumnWidth(document.sections[0]!)
    const seen = resolveTableGeometry(table, room, styles).columnWidths.map((px) => Math.round(px * 15) / 20)
    return seen.with(columnIndex, withWords(seen)).map(resize)
  }
  const widths = table?.columns?.map(({ width }) => (twipsOf(width) ?? 0) / 20) ?? []
  if (!table || widths.includes(0)) return [resize(widthPt, columnIndex)]
  const isLast = columnIndex === widths.length - 1
  const own = isLast ? Math.max(LEAST_WIDTH, widthPt) : withWords(widths)
  const rest = widths[columnIndex]! + (widths[columnIndex + 1] ?? 0) - own
  // The table grows where the next column has no more to give.
  if (!isLast && rest < LEAST_WIDTH) return [resize(own, columnIndex)]
  const asked = isLast ? widths.with(columnIndex, own) : widths.with(columnIndex, own).with(columnIndex + 1, rest)
  const shown = columnsWithWords(table, asked, styles)
  const giving = isLast ? columnIndex : columnIndex + 1
  if (shown[giving]! - asked[giving]! < 0.5) return [resize(own, columnIndex)]
  // The last column alone makes the whole table narrower.
  const whole = isLast ? [resize(own, columnIndex)] : []
  return [...whole, ...shown.slice(0, -1).map(resize)]
}

function formatCommand(
  node: InlineNode,
  changes: ObjectPlacement & Pick<PictureNode, 'widthPx' | 'heightPx' | 'crop'>,
): DocxCommand[] {
  const isLifted = '__docxStackHeight' in changes && changes.__docxStackHeight === undefined
  const format = isLifted ? { ...changes, __docxStackHeight: null } : changes
  if (node.type === 'inlinePicture') return [{ type: 'picture.format', pictureId: node.id, format }]
  if (node.type === 'inlineShape') return [{ type: 'shape.format', shapeId: node.id, format }]
  if (node.type === 'inlineDrawing') return [{ type: 'drawing.format', drawingId: node.id, format }]
  return []
}

/** An object goes to another place in the text, and may get another one on the page. */
function moveInText(
  document: WordDocument,
  node: InlineNode,
  blockId: string,
  at: WordPosition,
  placement?: ObjectPlacement,
  isAmongSeveral = false,
): DocxCommand[] {
  const caption = placement && captionBoxOf(findInlineNode(document, node.id)!.paragraph, node.id)
  // Tracked, a picture that only gets another place on its pages would leave a deleted one behind.
  // Of several, the first would shift the places of the next.
  if (node.type === 'inlineDrawing' || caption || (placement && (isAmongSeveral || tracksChanges(document)))) {
    const move = (drawingId: string, to: WordPosition): DocxCommand => ({ type: 'drawing.move', drawingId, at: to })
    const along = caption ? [move(caption.id, { ...at, offset: at.offset + 1 })] : []
    return [...(placement ? formatCommand(node, placement) : []), move(node.id, at), ...along]
  }
  if (node.type === 'math') return [{ type: 'math.move', mathId: node.id, at }]
  const paragraph = findInlineNode(document, node.id)!.paragraph
  const offset = inlineOffsetOf(paragraph.children, node.id) ?? 0
  // The page may end right behind it.
  const range = { anchor: { blockId, offset }, focus: { blockId, offset: offset + 1, breaks: 0 } }
  const target = positionAfterDeletion(document, range, at)
  const fragment = captureClipboardFragment(document, range)
  if (!target || !fragment) return []
  const placed = (one: InlineNode): InlineNode => (one.id === node.id ? ({ ...one, ...placement } as InlineNode) : one)
  const blocks = placement ? mapInlineNodes(fragment.blocks, placed) : fragment.blocks
  return [
    ...takeOutCommands(document, fragment, [{ type: 'text.delete', range }]),
    { type: 'fragment.insert', at: target, fragment: { ...fragment, blocks } },
  ]
}

/** A place that only its side names gets an offset: where the pointer has taken the object. */
function movedPosition(position: ObjectPosition | undefined, delta: number, relativeTo: string, shown: number) {
  if (position?.offsetPx !== undefined) return { ...position, offsetPx: position.offsetPx + delta }
  return { relativeTo, offsetPx: shown }
}

/** Paragraphs that are laid out with an object before one of them gets it. */
const MOST_TRIALS = 6

export interface ObjectRequestPorts extends CanvasPorts {
  readonly write: (commands: readonly DocxCommand[]) => void
  /** Where an object lands that is dropped at a point of the window. */
  readonly dropPosition: (dragged: HTMLElement | undefined, x: number, y: number) => WordPosition | undefined
  /** A page as it would be in another document. */
  readonly previewPage: (document: WordDocument, index: number) => LayoutPage | undefined
}

/** All objects of a kind that aren't struck. */
const shownObjects = (nodes: readonly InlineNode[], type: InlineNode['type']): readonly InlineNode[] =>
  nodes.flatMap((node) =>
    isDeletion(node) ? [] : node.type === type ? [node] : shownObjects(childrenOf(node) ?? [], type),
  )

type Handlers = { readonly [Name in keyof WordRequests]: (request: WordRequests[Name]) => void }

/** What the handles of tables and objects ask for, as commands and events of the canvas. */
export function createObjectRequests({
  props,
  emit,
  host,
  write,
  dropPosition,
  previewPage,
}: ObjectRequestPorts): Handlers {
  const isReadonly = () => props.mode === 'readonly'
  const nodeOf = (id: string) => (props.document && !isReadonly() ? findInlineNode(props.document, id) : undefined)
  const elementOf = (id: string) =>
    host()?.querySelector<HTMLElement>(`[${marks.nodeId}="${CSS.escape(id)}"][${marks.inlineOffsetStart}]`) ?? undefined

  /** With a new size, an object moves because its left or upper edge was pulled; the other direction stays as it is. */
  function moveOnPage(
    node: InlineNode & ObjectPlacement,
    { deltaX: movedX, deltaY: movedY, isAhead = false }: Pick<ObjectMoveRequest, 'deltaX' | 'deltaY' | 'isAhead'>,
    size?: { readonly widthPx?: number; readonly heightPx?: number },
    together: ReadonlySet<string> = new Set(),
  ): DocxCommand[] {
    const element = elementOf(node.id)
    const page = element?.closest<HTMLElement>(`.${classes.page}`)
    const paragraph = element?.closest(`[${marks.blockId}]`)
    if (!element || !page || !paragraph) return []
    const [shown, sheet, text] = [element, page, paragraph].map((one) => one.getBoundingClientRect()) as [
      DOMRect,
      DOMRect,
      DOMRect,
    ]
    const scale = sheet.width / page.offsetWidth || 1
    const asked = isAhead
      ? new DOMRect(shown.x + movedX * scale, shown.y + movedY * scale, shown.width, shown.height)
      : shown
    const under = size ? page : (pageAt(asked) ?? page)
    const target = under === page || holdersFor(under, paragraph).length > 0 ? under : page
    const box = size ? asked : keptOn(target, asked, node, isAhead)
    const [deltaX, deltaY] = [movedX + (box.left - asked.left) / scale, movedY + (box.top - asked.top) / scale]
    if (!size && Math.hypot(deltaX, deltaY) < 0.01) return []
    const [byX, byY] = [deltaX * scale, deltaY * scale]
    const isAbove = box.top < text.top && (!size || deltaY !== 0)
    // Such as a coloured band behind a title.
    const isOnText = isSkipped(node) && box.bottom > text.top
    const inCells = size || isSkipped(node) ? undefined : holderAmongCells(target, paragraph, box)
    if (inCells) {
      const { left, top } = inCells.getBoundingClientRect()
      const indent = Number.parseFloat(getComputedStyle(inCells).marginLeft) || 0
      const above = Number(inCells.getAttribute(marks.spaceAbove))
      // The words of the next cell don't make way for it.
      const { left: start, right: end } = inCells.parentElement!.getBoundingClientRect()
      const x = inCells.closest('td') ? Math.max(start, Math.min(box.left, end - box.width)) : box.left
      const placement = {
        horizontalPosition: { relativeTo: 'column', offsetPx: (x - left) / scale + indent },
        verticalPosition: { relativeTo: 'paragraph', offsetPx: Math.max(0, (box.top - top) / scale + above) },
      }
      const [from, blockId] = [paragraph, inCells].map((one) => one.getAttribute(marks.blockId)!) as [string, string]
      return moveInText(props.document!, node, from, { blockId, offset: 0 }, placement, together.size > 0)
    }
    const staying = target === page ? undefined : stayingOn(target, paragraph, node, together)
    const wanted =
      (size ? undefined : holderBeside(target, paragraph, box, target !== page, staying)) ??
      (isAbove && !isOnText ? holderAbove(page, paragraph, box.top) : undefined)
    const onPaper = target.getBoundingClientRect()
    const pinned = {
      horizontalPosition: { relativeTo: 'page', offsetPx: (box.left - onPaper.left) / scale },
      verticalPosition: { relativeTo: 'page', offsetPx: (box.top - onPaper.top) / scale },
    }
    const holder =
      wanted && !size && !isSkipped(node) && props.view !== 'web'
        ? lastStaying(target, staying ?? holdersFor(target, paragraph), wanted, { ...node, ...pinned }, together)
        : wanted
    const unseen = size || isSkipped(node) ? undefined : unseenLastLine(target)
    const isBelowColumns =
      unseen !== undefined && unseen !== paragraph && box.bottom > unseen.getBoundingClientRect().top
    const before = new DOMRect(asked.x - movedX * scale, asked.y, asked.width, asked.height)
    const isAcross = !size && !isSkipped(node) && flowsAcross(target, holder ?? paragraph, box, before)
    const heightIn = (one: Element) =>
      (box.top - one.getBoundingClientRect().top) / scale + Number(one.getAttribute(marks.spaceAbove))
    let vertical = movedPosition(node.verticalPosition, deltaY, 'paragraph', heightIn(paragraph))
    if (holder && vertical.relativeTo === 'paragraph') {
      vertical = {
        ...vertical,
        offsetPx: heightIn(holder) + (target === page ? riseOf(holder, paragraph, node.id) : 0),
      }
    } else if (isAbove && !isSkipped(node) && vertical.relativeTo === 'paragraph') {
      // Text above makes way for it, and moves its paragraph: it stays where it was put.
      vertical = { relativeTo: 'page', offsetPx: (box.top - sheet.top) / scale }
    }
    const isInLowerMargin =
      props.view !== 'web' && !size && !isSkipped(node) && box.bottom > textArea(target).bottom + 0.5
    if (isInLowerMargin && vertical.relativeTo === 'paragraph') {
      // Its paragraph would go to the next page for it, and take it along.
      vertical = { relativeTo: 'page', offsetPx: (box.top - sheet.top) / scale }
    }
    if (holder && target !== page && vertical.relativeTo !== 'paragraph') {
      vertical = { ...vertical, offsetPx: vertical.offsetPx - (target.getBoundingClientRect().top - sheet.top) / scale }
    }
    const across = movedPosition(node.horizontalPosition, deltaX, 'page', (box.left - sheet.left) / scale)
    const columnLeft = (one: Element) =>
      one.getBoundingClientRect().left / scale - parseFloat(getComputedStyle(one).marginLeft)
    const isFromColumn = (across.relativeTo ?? 'column') === 'column'
    const shift = holder && isFromColumn ? columnLeft(paragraph) - columnLeft(holder) : 0
    const horizontal = shift === 0 ? across : { ...across, offsetPx: across.offsetPx + shift }
    const placement = {
      ...size,
      ...(!size && coversAnother(page, element, box, byX, byY, together) && { __docxStackHeight: undefined }),
      ...((!size || deltaX !== 0 || shift !== 0) && { horizontalPosition: horizontal }),
      ...((!size || deltaY !== 0) && { verticalPosition: vertical }),
      // Text that goes to another page for it, or comes back, takes its paragraph to another place.
      ...((staying || holder !== wanted || isBelowColumns || isAcross) && pinned),
    }
    const inText = props.view !== 'web' && holder && target !== page && !isBelowColumns && !isAcross && !isSkipped(node)
    const besideText = inText ? placeInText(target, holder, { ...node, ...placement }, together) : undefined
    const placed = besideText ? { ...placement, verticalPosition: besideText } : placement
    const at = holder && { blockId: holder.getAttribute(marks.blockId)!, offset: 0 }
    const moved = at
      ? moveInText(props.document!, node, paragraph.getAttribute(marks.blockId)!, at, placed, together.size > 0)
      : []
    return moved.length > 0 ? moved : formatCommand(node, placed)
  }

  /** The document without an object and all that goes with it. */
  function documentWithout({ id }: InlineNode, together: ReadonlySet<string>): WordDocument {
    const document = props.document!
    const caption = captionBoxOf(findInlineNode(document, id)!.paragraph, id)
    const going = new Set([id, ...together, ...(caption ? [caption.id] : [])])
    return { ...document, blocks: withoutObjects(document.blocks, going) }
  }

  const pageIndexOf = (page: Element) => Number(page.getAttribute(marks.pageIndex))
  /** The blocks that begin on a page of a document that may come to be. */
  const beginningOn = (page: Element, document: WordDocument) => {
    const blocks = previewPage(document, pageIndexOf(page))?.blocks ?? []
    return new Set(blocks.flatMap(({ id, __layoutContinuation }) => (__layoutContinuation ? [] : id)))
  }

  /**
   * The paragraphs that still begin on a later page once text has taken the room of an object that goes there. Nothing
   * where the page begins as before.
   */
  function stayingOn(
    target: Element,
    paragraph: Element,
    node: InlineNode & ObjectPlacement,
    together: ReadonlySet<string>,
  ): readonly Element[] | undefined {
    const index = pageIndexOf(target)
    if (isSkipped(node) || index < pageIndexOf(paragraph.closest(`.${classes.page}`)!)) return undefined
    const without = documentWithout(node, together)
    const [now, then] = [props.document!, without].map((one) => previewPage(one, index)?.blocks[0])
    if (now?.id === then?.id && now?.__layoutStartOffset === then?.__layoutStartOffset) return undefined
    const begun = beginningOn(target, without)
    const staying = holdersFor(target, paragraph).filter((one) => begun.has(one.getAttribute(marks.blockId)!))
    return staying.length > 0 ? staying : undefined
  }

  /** Of a paragraph and those before it, the last that stays on its page when an object comes there that belongs to it. */
  function lastStaying(
    page: Element,
    holders: readonly Element[],
    wanted: Element,
    node: InlineNode,
    together: ReadonlySet<string>,
  ): Element {
    const without = documentWithout(node, together)
    const stays = (holder: Element) => {
      const holderId = holder.getAttribute(marks.blockId)!
      return beginningOn(page, withObjectIn(without, holderId, node)).has(holderId)
    }
    const before = holders.slice(0, holders.indexOf(wanted) + 1)
    return before.slice(-MOST_TRIALS).findLast(stays) ?? wanted
  }

  const withObjectIn = (document: WordDocument, holderId: string, node: InlineNode): WordDocument => ({
    ...document,
    blocks: document.blocks.map((block) =>
      block.id === holderId && block.type === 'paragraph' ? { ...block, children: [node, ...block.children] } : block,
    ),
  })

  /**
   * How far below its new paragraph an object stands that has a place on the page, once text has made way for it: with that
   * it goes where its text goes. Nothing where the paragraph would leave the page for it.
   */
  function placeInText(
    page: Element,
    holder: Element,
    node: InlineNode & ObjectPlacement & Pick<PictureNode, 'heightPx'>,
    together: ReadonlySet<string>,
  ): { readonly relativeTo: string; readonly offsetPx: number } | undefined {
    const document = props.document!
    const hasCaption = captionBoxOf(findInlineNode(document, node.id)!.paragraph, node.id) !== undefined
    if (node.verticalPosition?.relativeTo !== 'page' || together.size > 0 || hasCaption) return undefined
    const holderId = holder.getAttribute(marks.blockId)!
    const without = documentWithout(node, together)
    const pieceWith = (one: InlineNode) =>
      previewPage(withObjectIn(without, holderId, one), pageIndexOf(page))?.blocks.find(
        ({ id, __layoutContinuation }) => id === holderId && !__layoutContinuation,
      )
    const { heightPx = 150, distanceFromTextPx: { top = 0, bottom = 0 } = {} } = node
    const roomIn = (piece: ReturnType<typeof pieceWith>, isOwn: (one: Exclusion) => boolean) =>
      piece?.type === 'paragraph' ? piece.__layoutPageExclusions?.find(isOwn) : undefined
    const isWhole = (one: Exclusion) => Math.abs(one.bottom - one.top - heightPx - top - bottom) < 1
    const put = pieceWith(node)
    const room = roomIn(put, isWhole)
    if (!room || put?.type !== 'paragraph') return undefined
    const { spaceBeforePt = 0 } = resolveParagraphFormats(document.styles, put).paragraphFormat
    const placeOf = (one: Exclusion) => ({
      relativeTo: 'paragraph',
      offsetPx: Math.max(0, one.bottom - bottom - heightPx) + (spaceBeforePt * 4) / 3,
    })
    const piece = pieceWith({ ...node, verticalPosition: placeOf(room) } as InlineNode)
    // Above notes it stands higher than it was put. Of what begins above the paragraph, only the rest takes room.
    const isRaised = (one: Exclusion) => Math.abs(one.width - room.width) < 1 && (isWhole(one) || one.top === 0)
    return piece && placeOf(roomIn(piece, isRaised) ?? room)
  }

  /** How far a paragraph below the columns goes up when an object leaves them. */
  function riseOf(holder: Element, paragraph: Element, nodeId: string): number {
    const { blocks } = props.document!
    const [to, from] = [holder, paragraph].map((one) => one.getAttribute(marks.blockId)!) as [string, string]
    const indexOf = (id: string) => blocks.findIndex((block) => block.id === id)
    const isBelow = blocks.slice(indexOf(from), indexOf(to)).some(({ type }) => type === 'sectionBreak')
    if (!isBelow || props.view === 'web') return 0
    const page = paragraph.closest(`.${classes.page}`)!
    const shown = new Set(
      [...page.querySelectorAll(`[${marks.blockId}]`)].map((one) => one.getAttribute(marks.blockId)),
    )
    return heightWithout(props.document!, from, nodeId, ({ id }) => shown.has(id))
  }

  /**
   * What is put onto another object lies above it: without a height of its own it comes to the top. Those that go together
   * keep their order.
   */
  function coversAnother(
    page: Element,
    element: Element,
    box: DOMRect,
    byX: number,
    byY: number,
    together: ReadonlySet<string>,
  ): boolean {
    const others = page.querySelectorAll(`[${marks.nodeId}][${marks.inlineOffsetStart}]`)
    return [...others].some((other) => {
      const id = other.getAttribute(marks.nodeId)!
      const node = other === element || together.has(id) ? undefined : nodeOf(id)?.node
      if (!node || !('wrap' in node) || (node.wrap ?? 'inline') === 'inline') return false
      const { left, right, top, bottom } = other.getBoundingClientRect()
      const covers = (x: number, y: number) =>
        box.left - x < right && box.right - x > left && box.top - y < bottom && box.bottom - y > top
      return covers(0, 0) && !covers(byX, byY)
    })
  }

  /**
   * The new paragraph of an object that was dragged into a cell or out of it, or above its own paragraph there: text in cells
   * flows around what belongs to it and stands beside or above it.
   */
  function holderAmongCells(page: Element, paragraph: Element, { x, y, width, height }: DOMRect): Element | undefined {
    const own = paragraph.closest('td')
    const content = page.querySelector(`.${classes.pageContent}`)
    if (!content || !paragraph.closest(`.${classes.pageContent}`) || paragraph.closest(`[${marks.nodeId}]`))
      return undefined
    const [middle, center] = [x + width / 2, y + height / 2]
    const cell = [...content.querySelectorAll('td')].findLast((one) => {
      const { left, right, top, bottom } = one.getBoundingClientRect()
      return left <= middle && middle <= right && top <= center && center <= bottom
    })
    if (cell === own && y >= paragraph.getBoundingClientRect().top) return undefined
    // What is wider than a cell stands above its table or below it.
    if (!own && (!cell || width > cell.getBoundingClientRect().width)) return undefined
    const lists = new Set(
      props.document!.blocks.flatMap((block) => (block.type === 'paragraph' && block.generatedList ? block.id : [])),
    )
    const holders = [...(cell ?? content).querySelectorAll(`p[${marks.blockId}][${marks.offsetStart}="0"]`)].filter(
      (one) =>
        one.closest('td') === (cell ?? null) &&
        !one.closest(`[${marks.nodeId}]`) &&
        !lists.has(one.getAttribute(marks.blockId)!),
    )
    const holder = lastFrom(holders, y)
    return holder === paragraph ? undefined : holder
  }

  /** Text flows only around objects of its own paragraph and of those above: one that was dragged up gets a new one. */
  function holderAbove(page: Element, paragraph: Element, top: number): Element | undefined {
    const own = paragraph.getBoundingClientRect()
    const above = holdersFor(page, paragraph).filter((one) => {
      const { left, right, top: start } = one.getBoundingClientRect()
      return left < own.right && right > own.left && start < own.top
    })
    return lastFrom(above, top)
  }

  /**
   * Text of more columns than that of its paragraph makes way for an object, or comes back where it was: its paragraph goes
   * elsewhere for that.
   */
  function flowsAcross(page: Element, paragraph: Element, box: DOMRect, before: DOMRect): boolean {
    if (props.view === 'web') return false
    const column = paragraph.getBoundingClientRect()
    const holders = holdersFor(page, paragraph)
    const own = holders.indexOf(paragraph)
    return holders.some((one, index) => {
      const { left, right } = one.getBoundingClientRect()
      const reaches = (place: DOMRect) => place.left < right && place.right > left
      return (right <= column.left || left >= column.right) && (reaches(box) || (index < own && reaches(before)))
    })
  }

  const pages = () => [...(host()?.querySelectorAll(`.${classes.page}`) ?? [])]

  /** The page on which most of an object lies. */
  function pageAt({ left: start, top: above, width, height }: DOMRect): Element | undefined {
    const [x, y] = [start + width / 2, above + height / 2]
    return pages().find((one) => {
      const { left, right, top, bottom } = one.getBoundingClientRect()
      return x >= left && x <= right && y >= top && y <= bottom
    })
  }

  /** Where the text of a page begins and ends, between its margins. */
  function textArea(page: Element): { readonly top: number; readonly bottom: number } {
    const { top, bottom } = page.getBoundingClientRect()
    const content = page.querySelector<HTMLElement>(`.${classes.pageContent}`)
    if (!content) return { top, bottom }
    const scale = (bottom - top) / content.offsetHeight
    const { paddingTop, paddingBottom } = getComputedStyle(content)
    return { top: top + parseFloat(paddingTop) * scale, bottom: bottom - parseFloat(paddingBottom) * scale }
  }

  /**
   * Paper cuts off what reaches over its edge: an object that is let go between pages or beside them comes to lie wholly
   * on its own. Keys take it halfway over the edge.
   */
  function keptOn(page: Element, box: DOMRect, node: ObjectPlacement, isByKeys: boolean): DOMRect {
    const { x, y, width, height } = box
    const { left, top, right, bottom } = page.getBoundingClientRect()
    const between = (place: number, least: number, most: number) => Math.max(least, Math.min(place, most))
    if (isByKeys) {
      const [across, down] = [width / 2, height / 2]
      return new DOMRect(
        between(x, left - across, right - across),
        between(y, top - down, bottom - down),
        width,
        height,
      )
    }
    const reaches = (other: Element) => {
      const one = other.getBoundingClientRect()
      return box.left < one.right && box.right > one.left && box.top < one.bottom && box.bottom > one.top
    }
    const isBeside = x + width / 2 < left || x + width / 2 > right
    const isBetween =
      y + height / 2 < top || y + height / 2 > bottom || pages().some((other) => other !== page && reaches(other))
    const room = isSkipped(node) ? { top, bottom } : textArea(page)
    return new DOMRect(
      isBeside ? between(x, left, right - width) : x,
      isBetween ? between(y, room.top, room.bottom - height) : y,
      width,
      height,
    )
  }

  /** What was dragged into another column or onto another page belongs to the text there, and goes where that goes. */
  function holderBeside(
    page: Element,
    paragraph: Element,
    { left: start, width, top }: DOMRect,
    isOtherPage: boolean,
    staying?: readonly Element[],
  ): Element | undefined {
    const own = paragraph.getBoundingClientRect()
    const middle = start + width / 2
    const { blocks } = props.document!
    const indexOf = (one: Element) => blocks.findIndex(({ id }) => id === one.getAttribute(marks.blockId))
    const sectionEnd = blocks.findIndex(({ type }, index) => type === 'sectionBreak' && index > indexOf(paragraph))
    // Columns would grow for what lies below them, and their text would flow anew.
    const isOfLaterSection = (one: Element) => sectionEnd >= 0 && indexOf(one) > sectionEnd
    const holders = staying ?? holdersFor(page, paragraph)
    if (!isOtherPage) {
      const below = holders.findLast((one) => {
        const { left, right, top: start } = one.getBoundingClientRect()
        return start <= top && left <= middle && right >= middle && right - left > own.width && isOfLaterSection(one)
      })
      if (below) return below
      if (middle >= own.left && middle <= own.right) return undefined
      // Above the columns there is text of the section before.
      const sectionStart = blocks.findLastIndex(
        ({ type }, index) => type === 'sectionBreak' && index < indexOf(paragraph),
      )
      const above = holders.filter((one) => {
        const { left, right } = one.getBoundingClientRect()
        return indexOf(one) < sectionStart && left <= middle && right >= middle
      })
      if (top < (above.at(-1)?.getBoundingClientRect().bottom ?? -Infinity)) return lastFrom(above, top)
    }
    const beside = holders.filter((one) => {
      const { left, right } = one.getBoundingClientRect()
      return left <= middle && right >= middle && (isOtherPage || right <= own.left || left >= own.right)
    })
    return lastFrom(beside.length === 0 && isOtherPage ? holders : beside, top)
  }

  const lastFrom = (holders: readonly Element[], top: number): Element | undefined =>
    holders.findLast((one) => one.getBoundingClientRect().top <= top) ?? holders[0]

  /** The paragraphs that begin on a page, which could take an object of one of them. */
  function holdersFor(page: Element, paragraph: Element): readonly Element[] {
    const document = props.document!
    const ids = new Set(
      document.blocks.flatMap((block) => (block.type === 'paragraph' && !block.generatedList ? block.id : [])),
    )
    if (!ids.has(paragraph.getAttribute(marks.blockId)!)) return []
    const unseen = unseenLastLine(page)
    const holders = [...page.querySelectorAll(`[${marks.blockId}][${marks.offsetStart}="0"]`)].filter((one) => {
      const id = one.getAttribute(marks.blockId)!
      if (!ids.has(id)) return false
      // Its text may begin behind a break, in the next column.
      const begins = host()?.querySelectorAll(`[${marks.blockId}="${CSS.escape(id)}"][${marks.offsetStart}="0"]`)
      return [...(begins ?? [])].at(-1) === one
    })
    if (!unseen) return holders
    // One writes before an empty line at the columns' end, too.
    const end = document.blocks.at(-3)
    const isEmptyEnd = end?.type === 'paragraph' && isEmptyInlines(end.children)
    const seen = holders.filter((one) => one !== unseen && !(isEmptyEnd && one.getAttribute(marks.blockId) === end.id))
    return seen.length > 0 ? seen : holders
  }

  /** What is put below the last columns stays there when somebody writes on in them: it would go along with that line. */
  function unseenLastLine(page: Element): Element | undefined {
    const last = props.view === 'web' ? undefined : lineBehindColumns(props.document!)
    return (last && page.querySelector(`[${marks.blockId}="${CSS.escape(last.id)}"]`)) ?? undefined
  }

  function choose({ id }: InlineNode, { id: blockId, children }: ParagraphBlock, objectIds: readonly string[] = [id]) {
    const offset = inlineOffsetOf(children, id) ?? 0
    const [anchor, focus] = [
      { blockId, offset },
      { blockId, offset: offset + 1 },
    ]
    write([{ type: 'selection.set', selection: { kind: 'object', anchor, focus, objectIds } }])
  }

  /** An object that was put elsewhere in the text, where it may have got another name, stays selected. */
  async function selectMoved({ id, type }: InlineNode, at: WordPosition): Promise<void> {
    await nextTick()
    const { document } = props
    const known = document && findInlineNode(document, id)?.paragraph
    // Tracked, it stays struck where it was.
    const isKnown = known !== undefined && !isStruckOut(known.children, id)
    const paragraph = isKnown ? known : document && findParagraph(document, at.blockId)
    if (!paragraph) return
    const objects = shownObjects(paragraph.children, type)
    const offsetOf = (one: InlineNode) => inlineOffsetOf(paragraph.children, one.id) ?? 0
    // It may have come from further up in the same paragraph.
    const object =
      objects.find((one) => one.id === id) ??
      objects.find((one) => offsetOf(one) === at.offset) ??
      objects.find((one) => offsetOf(one) >= at.offset - 1)
    if (!object) return
    choose(object, paragraph)
  }

  /** The selected objects beside the text go together. A caption follows its picture by itself. */
  function selectedBeside(): readonly NonNullable<ReturnType<typeof nodeOf>>[] {
    const { selection } = props
    const chosen = selection?.kind === 'object' ? (selection.objectIds ?? []) : []
    const found = chosen.flatMap((id) => nodeOf(id) ?? []).filter(({ node }) => isBesideText(node))
    const captions = new Set(found.map(({ node, paragraph }) => captionBoxOf(paragraph, node.id)?.id))
    return found.filter(({ node }) => !captions.has(node.id))
  }

  async function moveTogether(objects: ReturnType<typeof selectedBeside>, request: ObjectMoveRequest): Promise<void> {
    const objectIds = props.selection!.objectIds!
    const together = new Set(objectIds)
    const commands = objects.flatMap(({ node }) =>
      moveOnPage(node as InlineNode & ObjectPlacement, request, undefined, together),
    )
    if (commands.length === 0) return
    write(commands)
    if (!commands.some((command) => 'at' in command)) return
    await nextTick()
    const first = nodeOf(objectIds[0]!)
    if (first) choose(first.node, first.paragraph, objectIds)
  }

  return {
    'word-table-range-select'(request) {
      if (!isReadonly() || request.kind === 'table') emit('tableRangeSelect', request)
    },
    'word-table-resize'({ tableId, ...request }) {
      if (isReadonly() || !props.document) return
      if (request.kind === 'column')
        write(columnResizeCommands(props.document, tableId, request.columnIndex, request.widthPt))
      else write([{ type: 'table.row.resize', tableId, rowId: request.rowId, heightPt: request.heightPt }])
    },
    'word-table-insert'({ tableId, ...request }) {
      if (isReadonly()) return
      if (request.kind === 'insert-row') write([{ type: 'table.row.insert', tableId, afterRowId: request.afterRowId }])
      else write([{ type: 'table.column.insert', tableId, columnIndex: request.columnIndex }])
    },
    'word-object-resize'(shown) {
      const found = nodeOf(shown.nodeId)
      if (!found || !props.document) return
      const { node } = found
      const request = withRoomForText(props.document, resizeOnPaper(shown, node as PictureNode))
      const { widthPx, heightPx, deltaX, deltaY } = request
      const isDrawing = node.type === 'inlineDrawing'
      const commands = isDrawing ? drawingResizeCommands(props.document, request) : []
      const size = isDrawing ? {} : { widthPx, heightPx }
      if (deltaX || deltaY) commands.push(...moveOnPage(node as InlineNode & ObjectPlacement, request, size))
      else if (!isDrawing) commands.push(...formatCommand(node, size))
      write(commands)
      const last = commands.at(-1)
      if (last && 'at' in last) void selectMoved(node, last.at as WordPosition)
    },
    'word-object-move'(request) {
      const found = nodeOf(request.nodeId)
      if (!found || !props.document) return
      const { node, paragraph } = found
      const chosen = selectedBeside()
      if (chosen.length > 1 && chosen.some((one) => one.node.id === node.id)) return void moveTogether(chosen, request)
      let commands: DocxCommand[] = []
      if ((request.wrap ?? 'inline') === 'inline' || node.type === 'math') {
        const at = dropPosition(elementOf(node.id), request.clientX, request.clientY)
        const offset = inlineOffsetOf(paragraph.children, node.id) ?? 0
        const isSamePlace = at?.blockId === paragraph.id && (at.offset === offset || at.offset === offset + 1)
        if (at && !isSamePlace) commands = moveInText(props.document, node, paragraph.id, at)
      } else commands = moveOnPage(node as InlineNode & ObjectPlacement, request)
      const last = commands.at(-1)
      const isSelected = props.selection?.kind === 'object' && props.selection.objectIds?.includes(node.id)
      // Taken back, the step leads to the object rather than to a caret far away.
      if (last && !isSelected) choose(node, paragraph)
      if (last) write(commands)
      if (last && 'at' in last) void selectMoved(node, last.at as WordPosition)
    },
    'word-alt-chunk-convert'({ blockId }) {
      if (!isReadonly()) write([{ type: 'altChunk.convert', blockId }])
    },
    'word-picture-crop'(request) {
      const { node } = nodeOf(request.nodeId) ?? {}
      if (node?.type !== 'inlinePicture') return
      const { crop, widthPx, heightPx, deltaX, deltaY } = resizeOnPaper(request, node)
      const { horizontalPosition: across, verticalPosition: down } = node
      const at = (position: ObjectPosition | undefined, relativeTo: string, delta: number) => ({
        relativeTo,
        ...position,
        offsetPx: (position?.offsetPx ?? 0) + delta,
      })
      const place = {
        ...(deltaX && { horizontalPosition: at(across, 'column', deltaX) }),
        ...(deltaY && { verticalPosition: at(down, 'paragraph', deltaY) }),
      }
      write(formatCommand(node, { crop, widthPx, heightPx, ...place }))
    },
  }
}

/** Listens to an element's requests. Gives the function that ends it. */
export function listenToRequests(element: HTMLElement, handlers: Handlers): () => void {
  const entries = Object.entries(handlers).map(
    ([name, handle]) =>
      [name, (event: Event) => (handle as (detail: unknown) => void)((event as CustomEvent).detail)] as const,
  )
  for (const [name, listener] of entries) element.addEventListener(name, listener)
  return () => {
    for (const [name, listener] of entries) element.removeEventListener(name, listener)
  }
}
