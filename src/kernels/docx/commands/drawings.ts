/*
 * Turns drawing commands into changes of the document through the `edit` passed to each handler. A
 * command on elements finds the drawing by its id, works on its list of elements, and goes through
 * `changeElements`, which routes the connectors again, replaces the node and reports which
 * elements differ. Elements are immutable records: those that stay as they are must be handed back
 * as the same objects, since that is how a change is recognised. Their stacking is held in
 * `zIndex`, which adding, arranging and duplicating write afresh from the order of the list. Text
 * in a shape is kept as paragraphs, and a new plain text is compared with the old one line by line
 * so that formats survive.
 */
import {
  type AlignmentMode,
  alignElements,
  type DrawingElement,
  routeConnectorEndpoints,
  selectionBounds,
  translateElements,
} from '@/graphics/shapes'
import type { SmartArtRequest } from '@/graphics/smartart'
import { KernelFailure } from '@/kernels/frame'
import { changesBetween, shortestEditScript } from '@/text/differences'
import {
  childrenOf,
  controlsAfterBoxChange,
  COPY_OFFSET,
  type DrawingNode,
  type InlineNode,
  isBesideText,
  mapInlineNodes,
  mapParagraphs,
  movedBy,
  type ParagraphBlock,
  paragraphText,
  type Patch,
  type RevisionNode,
  type TextFormat,
  type WordDrawingElement,
} from '@/word/model'
import { chartOf, newChart, patchChart } from '../charts/chart-data'
import { bringControls } from '../edit/brought-controls'
import { takeCaptionAlong } from '../edit/boxed-captions'
import { type DocumentEdit, typingFormat } from '../edit/document-edit'
import { insertNodes, isSameFormat, patchFormat, patchTextFormat, removeRange } from '../edit/inline-edit'
import { deleteNode, findNode, replaceNode } from '../edit/inline-nodes'
import { recordChanges } from '../edit/references'
import { moveObject } from '../track/objects'
import { letterFormat, plainTextBlocks } from '../write/shape'
import { copyBlocks } from './copy-blocks'
import { newDiagram, withDiagramInFrame } from './diagrams'
import type { CommandFamily } from './family'
import { keepLinkStyle } from './links'
import { withPastedLists } from './lists'

type Elements = readonly WordDrawingElement[]

const find = (edit: DocumentEdit, id: string) => findNode(edit, id, 'Drawing', 'inlineDrawing')

/** The tracked insertion or deletion that an object belongs to. */
function changeAround(nodes: readonly InlineNode[], id: string): RevisionNode | undefined {
  // Goes down through the nodes, but a change counts only if the object is its direct child. For
  // an object inside some other container within an insertion, the result is undefined.
  for (const node of nodes) {
    const children = childrenOf(node) ?? []
    const isChange = node.type === 'revision' && node.changeType !== 'format'
    const found = isChange && children.some((one) => one.id === id) ? node : changeAround(children, id)
    if (found) return found
  }
  return undefined
}

/** Canvas operations know no text boxes and the like, but give back whole records. */
const onCanvas = (elements: Elements, change: (elements: DrawingElement[]) => DrawingElement[]) =>
  change(elements as unknown as DrawingElement[]) as unknown as WordDrawingElement[]

/** The elements in the order in which they cover each other, the lowest first. */
const stacked = (elements: Elements): WordDrawingElement[] =>
  elements.toSorted((a, b) => (a.zIndex ?? 0) - (b.zIndex ?? 0))

/**
 * An element that already has the right number is returned as the same object, so that
 * `changeElements` does not report it as affected.
 */
const renumbered = (elements: Elements): WordDrawingElement[] =>
  elements.map((element, zIndex) => (element.zIndex === zIndex ? element : { ...element, zIndex }))

/** Changes what is drawn. The format has no marks for that, so it is never tracked. */
function changeElements(edit: DocumentEdit, drawingId: string, change: (elements: Elements) => Elements): void {
  // Must come before the node is replaced, or the replacement would run under tracking.
  edit.isTracked = false
  const found = find(edit, drawingId)
  // Compared by identity below: new and altered records are missing from this set, untouched ones
  // are in it. Elements that were removed are not reported here, so the caller has to add them
  // itself.
  const before = new Set(found.node.elements)
  // Routing comes after the change, so that connectors are laid out against the shapes as they are
  // now and not as they were.
  const elements = onCanvas(change(found.node.elements), routeConnectorEndpoints)
  replaceNode(edit, found, [{ ...found.node, elements }])
  for (const element of elements) if (!before.has(element)) edit.affected.add(element.id)
}

/** Changes some elements, all of which must be there. */
function changeChosen(
  edit: DocumentEdit,
  drawingId: string,
  ids: readonly string[],
  change: (chosen: Elements) => Elements,
): void {
  changeElements(edit, drawingId, (elements) => {
    // Results are matched by id, so `change` has to keep the ids. An element it leaves out stays
    // as it was; removal is not possible this way.
    const changed = new Map(change(chosenOf(elements, ids)).map((element) => [element.id, element]))
    return elements.map((element) => changed.get(element.id) ?? element)
  })
}

function chosenOf(elements: Elements, ids: readonly string[]): WordDrawingElement[] {
  // The ids are checked before anything is changed. The result follows the order of `elements`,
  // not that of `ids`, and an id named twice still gives its element once.
  const missing = ids.find((id) => !elements.some((element) => element.id === id))
  if (missing !== undefined) throw new KernelFailure('NotFound', `Drawing element ${missing} not found.`)
  return elements.filter((element) => ids.includes(element.id))
}

/** A paragraph with another text. Letters that stay keep their formats, new ones look like those around them. */
function rewritten(edit: DocumentEdit, paragraph: ParagraphBlock, text: string): ParagraphBlock {
  // A line feed in the text becomes a line break node inside the paragraph: "a\nb" gives text,
  // break, text. No new paragraph arises here.
  const nodesOf = (written: string, format: TextFormat) =>
    written
      .split('\n')
      .flatMap((line, index): InlineNode[] => [
        ...(index > 0 ? [{ id: edit.ids.next('insert'), type: 'break', breakType: 'line' } as const] : []),
        ...edit.textNodes(line, format),
      ])
  let { children } = paragraph
  // Works from the last change to the first, since every offset refers to the old text. An edit at
  // the front would shift the offsets of those behind it.
  for (const { start, end, text: put } of changesBetween(paragraphText(paragraph), text).toReversed()) {
    // Asked of the untouched paragraph, whose offsets still fit. If letters 4 to 7 are replaced,
    // the format is taken at 5, just behind the first replaced letter; a mere insertion at 4 takes
    // it at 4.
    const format = typingFormat(paragraph, end > start ? start + 1 : start)
    children = insertNodes(removeRange(children, start, end), start, nodesOf(put, format))
  }
  return { ...paragraph, children: children.reduce<InlineNode[]>(joined, []) }
}

/** Letters of one look are one piece. */
function joined(nodes: InlineNode[], node: InlineNode): InlineNode[] {
  // Only plain text on both sides is merged. Text with a `sourceType` stays a node of its own,
  // even if its format equals that of its neighbour.
  const last = nodes.at(-1)
  const isOne = last?.type === 'text' && node.type === 'text' && !last.sourceType && !node.sourceType
  if (!isOne || !isSameFormat(last.format, node.format)) return [...nodes, node]
  return [...nodes.slice(0, -1), { ...last, text: last.text + node.text }]
}

/**
 * Other text in a text box. Lines that it had stay as they are; others look like the one in whose place they come, or like
 * the one above. Where a paragraph has several lines, they stay together.
 */
function withText(edit: DocumentEdit, element: WordDrawingElement, text: string): WordDrawingElement {
  const old = (element.textBlocks ?? []).filter((block): block is ParagraphBlock => block.type === 'paragraph')
  // One entry per visible line. A paragraph "a\nb" gives two entries that share the paragraph,
  // both with `hasMore`, and only the first with `isFirst`.
  const lines = old.flatMap((paragraph) => {
    const texts = paragraphText(paragraph).split('\n')
    return texts.map((line, index) => ({ line, paragraph, isFirst: index === 0, hasMore: texts.length > 1 }))
  })
  const [first] = lines
  // Without a paragraph there is no format to keep, so just the plain text is stored.
  if (!first) return { ...element, text }
  let above = first
  const written: { readonly paragraph: ParagraphBlock; readonly texts: string[] }[] = []
  // Adds the line to the paragraph written last, or opens another one. It goes on only if both
  // lines come from the same paragraph of several lines, and the line is either new or was not the
  // first there. Under a paragraph of a single line, a new line therefore becomes its own
  // paragraph.
  const write = (line: string, place: typeof first, isNew: boolean) => {
    const last = written.at(-1)
    const goesOn = last?.paragraph === place.paragraph && place.hasMore && (isNew || !place.isFirst)
    if (goesOn) last.texts.push(line)
    else written.push({ paragraph: place.paragraph, texts: [line] })
    above = place
  }
  // Deleted and inserted lines are collected until a line that stays, then paired in order. With
  // A, B, C turned into A, X, Y, C, the line X takes the place of B; Y finds no place left and
  // follows the one above, which is again that of B.
  const gone: (typeof first)[] = []
  const made: string[] = []
  const writeMade = () => {
    for (const line of made.splice(0)) {
      const place = gone.shift()
      write(line, place ?? above, place === undefined)
    }
    // Deleted lines that found no successor are dropped here. If they stayed in the list, lines
    // inserted further down would take their look from the wrong place.
    gone.length = 0
  }
  // Counts the old lines. Deleted and kept lines move it on, inserted ones do not, as they have no
  // counterpart among the old lines.
  let at = 0
  const texts = lines.map(({ line }) => line)
  for (const { kind, text: line } of shortestEditScript(texts, text.split('\n'))) {
    if (kind === 'insert') made.push(line)
    else if (kind === 'delete') gone.push(lines[at++]!)
    else {
      writeMade()
      write(line, lines[at++]!, false)
    }
  }
  // Writes what was inserted after the last kept line; the loop itself writes such lines only when
  // a kept one follows.
  writeMade()
  // The first use of an old paragraph keeps its id and its letters. Each further use starts from
  // an empty copy with a new id, so that no two paragraphs share one.
  const taken = new Set<ParagraphBlock>()
  const textBlocks = written.map((one) => {
    const { paragraph } = one
    if (!taken.has(paragraph)) {
      taken.add(paragraph)
      return rewritten(edit, paragraph, one.texts.join('\n'))
    }
    const blank = {
      ...paragraph,
      id: edit.ids.paragraph(),
      children: [],
      __paragraphMarkFormat: typingFormat(paragraph, 1),
    }
    return rewritten(edit, blank, one.texts.join('\n'))
  })
  return { ...element, text, textBlocks }
}

/** What a change says of a text as a whole holds for all of its paragraphs. */
function withTextLook(element: WordDrawingElement, changes: Patch<WordDrawingElement>): WordDrawingElement {
  const { textFormat, textAlignment: alignment } = changes
  // Without text blocks the look stays on the element alone, where the patch has already put it.
  if (!element.textBlocks?.length || (!textFormat && !alignment)) return element
  const letters = textFormat ? letterFormat(textFormat as NonNullable<WordDrawingElement['textFormat']>) : {}
  const aligned = mapParagraphs(element.textBlocks, (paragraph) =>
    alignment ? { ...paragraph, format: { ...paragraph.format, alignment } } : paragraph,
  )
  // The format is merged into that of each piece of text, so properties that the change does not
  // name, such as one bold word, remain.
  const textBlocks = mapInlineNodes(aligned, (node) =>
    node.type === 'text' ? { ...node, format: patchTextFormat(node.format, letters) } : node,
  )
  return { ...element, textBlocks }
}

function patchElement(
  edit: DocumentEdit,
  element: WordDrawingElement,
  changes: Patch<Omit<WordDrawingElement, 'id'>>,
): WordDrawingElement {
  const { fillGradient, ...plain } = element
  // A colour takes the place of a gradient.
  const before = changes.fill === undefined || !fillGradient ? element : plain
  const patched = patchFormat<WordDrawingElement>(before, changes as Patch<WordDrawingElement>)
  // Blocks that come with the change win over a look or a plain text in it. Otherwise the look is
  // applied first and the text afterwards, so that letters written by `withText` take on the new
  // look.
  const next = changes.textBlocks ? patched : withTextLook(patched, changes as Patch<WordDrawingElement>)
  if (typeof changes.text === 'string' && !changes.textBlocks) return withText(edit, next, changes.text)
  if (!changes.textBlocks) return next
  // The blocks may come from elsewhere, so lists, link styles and recorded changes are brought in
  // line with this document before the blocks are stored.
  const textBlocks = withPastedLists(edit, changes.textBlocks)
  keepLinkStyle(edit, textBlocks)
  recordChanges(edit, textBlocks)
  const controls = edit.get('contentControls')
  // Compares the old blocks with the new ones to adjust the content controls. The same list coming
  // back means nothing changed, and then the document is not written to.
  const fitted = controlsAfterBoxChange(controls, element.textBlocks ?? [], textBlocks)
  if (fitted !== controls) edit.set('contentControls', fitted)
  return { ...next, textBlocks }
}

/** Connectors whose shape is gone keep their place and end freely. */
function withoutElements(elements: Elements, gone: ReadonlySet<string>): WordDrawingElement[] {
  // Removes the given elements and cuts each end of a connector separately: if only its start is
  // gone, the link to its target remains. Position and size are not touched.
  return elements.flatMap((element) => {
    if (gone.has(element.id)) return []
    let next = element
    if (gone.has(element.fromElementId ?? '')) {
      const { fromElementId: _, fromConnectionSite: __, fromConnectionPosition: ___, ...rest } = next
      next = rest
    }
    if (gone.has(element.toElementId ?? '')) {
      const { toElementId: _, toConnectionSite: __, toConnectionPosition: ___, ...rest } = next
      next = rest
    }
    return [next]
  })
}

/** Elements under new names. Connectors and groups among them stay together. */
function copyElements(edit: DocumentEdit, elements: Elements): WordDrawingElement[] {
  // All new ids are made before the first element is copied, so that a connector can refer to a
  // shape that comes later in the list.
  const ids = new Map(elements.map(({ id }) => [id, edit.ids.next('element')]))
  const groups = new Map<string, string>()
  // Shapes that connectors refer to but that are not copied themselves. Passing them on as gone
  // frees those ends: with shape A and a connector from A to B copied, the new connector starts at
  // the copy of A and ends freely.
  const others = elements.flatMap(({ fromElementId, toElementId }) =>
    [fromElementId, toElementId].filter((id) => id !== undefined && !ids.has(id)),
  )
  return withoutElements(elements, new Set(others as string[])).map((element) => {
    // The `clientKey` is left behind because `drawing.applyPatch` finds elements by it; a copy
    // with the same key would be ambiguous.
    const { clientKey: _, fromElementId, toElementId, groupId, textBlocks, ...rest } = element
    const from = ids.get(fromElementId ?? '')
    const to = ids.get(toElementId ?? '')
    // One new group per old group, made when its first member is met, so that the copies form a
    // group apart from the originals.
    if (groupId !== undefined && !groups.has(groupId)) groups.set(groupId, edit.ids.next('group'))
    return {
      ...rest,
      id: ids.get(element.id)!,
      ...(from !== undefined && { fromElementId: from }),
      ...(to !== undefined && { toElementId: to }),
      ...(groupId !== undefined && { groupId: groups.get(groupId)! }),
      ...(textBlocks && { textBlocks: copyBlocks(edit, textBlocks) }),
    }
  })
}

/** A new element at the top, under the name that it brings unless that is taken. */
function added(edit: DocumentEdit, elements: Elements, element: WordDrawingElement): WordDrawingElement[] {
  const isFree = Boolean(element.id) && !elements.some((one) => one.id === element.id)
  const named = { ...element, id: isFree ? element.id : edit.ids.next('element') }
  // Its text looks at once as it is saved.
  const isPlain = named.kind === 'shape' && named.text && !named.textBlocks
  // The others are numbered afresh from 0, so with three of them the new one gets 3, whatever
  // `zIndex` it brought.
  return renumbered([
    ...stacked(elements),
    isPlain ? { ...named, textBlocks: copyBlocks(edit, plainTextBlocks(named)) } : named,
  ])
}

/**
 * The lists run from the lowest to the highest element, and the chosen ones keep their order among
 * themselves.
 */
const ARRANGEMENTS = {
  bringToFront: (elements: Elements, isChosen: (element: WordDrawingElement) => boolean) => [
    ...elements.filter((element) => !isChosen(element)),
    ...elements.filter(isChosen),
  ],
  sendToBack: (elements: Elements, isChosen: (element: WordDrawingElement) => boolean) => [
    ...elements.filter(isChosen),
    ...elements.filter((element) => !isChosen(element)),
  ],
  // Reversed, the element above becomes the one before, so the same walk serves both directions.
  bringForward: (elements: Elements, isChosen: (element: WordDrawingElement) => boolean) =>
    raised(elements.toReversed(), isChosen).toReversed(),
  sendBackward: (elements: Elements, isChosen: (element: WordDrawingElement) => boolean) => raised(elements, isChosen),
}

/** Each chosen element changes places with the one before it, unless that is chosen too. */
function raised(elements: Elements, isChosen: (element: WordDrawingElement) => boolean): WordDrawingElement[] {
  // Walking from the front moves neighbours together by one step: a, B, C with B and C chosen
  // becomes B, a, C and then B, C, a. At the front nothing moves any more, as B has no one before
  // it and C stands behind a chosen one.
  const next = [...elements]
  for (let index = 1; index < next.length; index++) {
    const [before, element] = [next[index - 1]!, next[index]!]
    if (isChosen(element) && !isChosen(before)) [next[index - 1], next[index]] = [element, before]
  }
  return next
}

/** Places elements by the sides of the whole drawing. */
function alignInCanvas(chosen: Elements, mode: AlignmentMode, { widthPx = 0, heightPx = 0 }: DrawingNode) {
  // Each element is placed on its own, unlike an alignment of the selection. In a drawing 400
  // wide, a box at x 30 with width 100 moves by (400 - 100) / 2 - 30 = 120 for the centre. A mode
  // names one axis; for the other the lookup gives undefined, which counts as 0.
  return chosen.map((element) => {
    const box = selectionBounds([element])!
    const dx = { left: -box.x, center: (widthPx - box.width) / 2 - box.x, right: widthPx - box.width - box.x }[
      mode as string
    ]
    const dy = { top: -box.y, middle: (heightPx - box.height) / 2 - box.y, bottom: heightPx - box.height - box.y }[
      mode as string
    ]
    return onCanvas([element], (elements) => translateElements(elements, dx ?? 0, dy ?? 0))[0]!
  })
}

function copyDrawing(edit: DocumentEdit, node: DrawingNode, dx: number, dy: number): DrawingNode {
  const copy = { ...node, id: edit.ids.next('insert'), elements: copyElements(edit, node.elements) }
  // In the line of text the place follows from the text, so an offset has an effect only on a
  // drawing beside it.
  return isBesideText(node) && (dx !== 0 || dy !== 0) ? movedBy(copy, dx, dy) : copy
}

export const drawingCommands = {
  'drawing.insert'(edit, { id, at, drawing }) {
    const { smartArt, chart, elements = [], ...rest } = drawing
    // Charts and diagrams start with a fixed size, as there are no elements here to measure them
    // by.
    const bounds = chart
      ? { x: 0, y: 0, width: 480, height: 288 }
      : smartArt
        ? { x: 0, y: 0, width: 576, height: 336 }
        : selectionBounds(elements)
    // The frame starts at 0, so its size reaches to the far edge of the elements: one at x 20 with
    // width 100 needs 120. What `rest` brings overrides the wrap and the size, but not the type or
    // the elements set after it.
    const node: DrawingNode = {
      wrap: 'inline',
      widthPx: Math.max(1, bounds ? bounds.x + bounds.width : 160),
      heightPx: Math.max(1, bounds ? bounds.y + bounds.height : 80),
      ...rest,
      id: id ?? edit.ids.next('insert'),
      type: 'inlineDrawing',
      elements: onCanvas(
        elements.reduce<Elements>((all, element) => added(edit, all, element), []),
        routeConnectorEndpoints,
      ),
      ...(chart && { advancedObject: newChart(chart, edit.document) }),
    }
    edit.insertInlines(at, [smartArt ? newDiagram(edit, node, smartArt as SmartArtRequest) : node])
  },
  'drawing.format'(edit, { drawingId, format }) {
    edit.isTracked = false
    const found = find(edit, drawingId)
    const node = patchFormat<DrawingNode>(found.node, format as Patch<DrawingNode>)
    // Both steps get the old node as well as the new one, since they have to tell what the format
    // changed.
    replaceNode(edit, found, [withDiagramInFrame(edit, node, found.node)])
    takeCaptionAlong(edit, found.node, node)
  },
  'drawing.duplicate'(edit, { drawingId, at, offsetX, offsetY }) {
    const { node, paragraph, offset } = find(edit, drawingId)
    // A copy without a target goes right behind the original and is shifted so as not to cover it.
    // With a target the shift is 0, unless the command names one.
    const step = at ? 0 : COPY_OFFSET
    const copy = copyDrawing(edit, node, offsetX ?? step, offsetY ?? step)
    edit.insertInlines(at ?? { blockId: paragraph.id, offset: offset + 1 }, [copy])
  },
  // Pictures and shapes go the same way. What is a tracked insertion or deletion stays one.
  'drawing.move'(edit, { drawingId, at }) {
    const found = findNode(edit, drawingId, 'Drawing', 'inlineDrawing', 'inlinePicture', 'inlineShape')
    const { node, paragraph } = found
    // Looked up before the move, while the object still stands in its old paragraph.
    const change = changeAround(paragraph.children, drawingId)
    // Beside the text, it only gets another place on its pages: a deleted one there would push the text aside, too.
    if (isBesideText(node) || change?.changeType === 'delete') edit.isTracked = false
    // Without tracking, the object would lose its state as inserted or deleted on leaving the
    // change around it. It therefore travels in a copy of that change with its own id, holding
    // this object alone; whatever else the change holds is not taken along.
    const arriving = edit.isTracked || !change ? node : { ...change, id: edit.ids.next('node'), children: [node] }
    moveObject(edit, found, at, arriving, () =>
      node.type === 'inlineDrawing' ? copyDrawing(edit, node, 0, 0) : { ...node, id: edit.ids.next('insert') },
    )
  },
  'drawing.delete': (edit, { drawingId }) => deleteNode(edit, find(edit, drawingId)),

  'drawing.chart.update'(edit, { drawingId, patch, allowCachedSeriesOnly }) {
    edit.isTracked = false
    const found = find(edit, drawingId)
    const chart = chartOf(found.node)
    if (!chart) throw new KernelFailure('NotFound', `Drawing ${drawingId} holds no chart.`)
    // A chart with no `relationshipId` passes too. One that has it needs a workbook for new
    // series, unless the command accepts that only the cached values change; patches without
    // series are not held up.
    const hasWorkbook = chart.relationshipId === undefined || chart.workbookRelationshipId !== undefined
    if (patch.series && !hasWorkbook && !allowCachedSeriesOnly) {
      throw new KernelFailure('NotSupported', 'The chart has no workbook that could be changed with it.')
    }
    const advancedObject = patchChart(chart, patch, edit.document, edit.settings.readPart)
    replaceNode(edit, found, [{ ...found.node, advancedObject }])
  },

  'drawing.canvas.fit'(edit, { drawingId, padding = 0 }) {
    edit.isTracked = false
    const found = find(edit, drawingId)
    const bounds = selectionBounds(found.node.elements)
    // An empty drawing has no bounds and keeps its size.
    if (!bounds) return
    // With bounds at 30, 10 of 100 by 50 and a padding of 5, the elements move by -25 and -5, and
    // the frame becomes 110 by 60.
    const [dx, dy] = [padding - bounds.x, padding - bounds.y]
    const elements = onCanvas(found.node.elements, (all) => translateElements(all, dx, dy))
    const size = { widthPx: bounds.width + 2 * padding, heightPx: bounds.height + 2 * padding }
    replaceNode(edit, found, [{ ...found.node, ...size, elements }])
  },
  'drawing.applyPatch'(edit, { drawingId, upsert = [], deleteKeys = [] }) {
    changeElements(edit, drawingId, (elements) => {
      // Deletions come first, then the upserts in order, each seeing the result of the one before.
      // Two upserts with the same new key thus give one element, added and then patched. An
      // element without a key is added as new.
      const gone = elements.filter(({ clientKey }) => clientKey !== undefined && deleteKeys.includes(clientKey))
      let next = withoutElements(elements, new Set(gone.map((element) => element.id)))
      for (const element of upsert) {
        const at = next.findIndex(({ clientKey }) => clientKey !== undefined && clientKey === element.clientKey)
        // The id is taken out so that a patched element keeps the one it has, to which connectors
        // may refer.
        const { id: _, ...changes } = element
        next = at < 0 ? added(edit, next, element) : next.with(at, patchElement(edit, next[at]!, changes))
      }
      return next
    })
  },

  'drawing.element.add': (edit, { drawingId, element }) =>
    changeElements(edit, drawingId, (elements) => added(edit, elements, element)),
  'drawing.element.update'(edit, { drawingId, elementId, changes, ...text }) {
    // Has to run before the patch, which reads the content controls of the document when it stores
    // new text blocks.
    bringControls(edit, text)
    changeChosen(edit, drawingId, [elementId], ([element]) => [patchElement(edit, element!, changes)])
  },
  'drawing.element.delete'(edit, { drawingId, elementId }) {
    changeElements(edit, drawingId, (elements) => {
      // Called only to refuse an unknown id; without it the deletion would silently do nothing.
      chosenOf(elements, [elementId])
      return withoutElements(elements, new Set([elementId]))
    })
    // `changeElements` reports only elements that are still there.
    edit.affected.add(elementId)
  },
  'drawing.element.setPaint': (edit, { drawingId, elementId, fill, stroke }) =>
    changeChosen(edit, drawingId, [elementId], ([element]) => {
      // Undefined leaves a paint as it is, null turns it into 'none'. Once a fill is given, even
      // null, the gradient goes; otherwise it is put back.
      const { fillGradient, ...rest } = element!
      return [
        {
          ...rest,
          ...(fill === undefined ? fillGradient && { fillGradient } : { fill: fill ?? 'none' }),
          ...(stroke !== undefined && { stroke: stroke ?? 'none' }),
        },
      ]
    }),

  'drawing.elements.align'(edit, { drawingId, elementIds, mode, relativeTo }) {
    const { node } = find(edit, drawingId)
    // Distributing concerns the gaps between elements, so it goes by the selection even if the
    // canvas is asked for.
    const isSpread = mode.startsWith('distribute')
    changeChosen(edit, drawingId, elementIds, (chosen) =>
      relativeTo === 'canvas' && !isSpread
        ? alignInCanvas(chosen, mode as AlignmentMode, node)
        : onCanvas(chosen, (elements) => alignElements(elements, mode as AlignmentMode)),
    )
  },
  'drawing.elements.group'(edit, { drawingId, elementIds, groupId = edit.ids.next('group') }) {
    changeChosen(edit, drawingId, elementIds, (chosen) => chosen.map((element) => ({ ...element, groupId })))
  },
  'drawing.elements.ungroup': (edit, { drawingId, elementIds }) =>
    changeElements(edit, drawingId, (elements) => {
      // One member is enough to dissolve its whole group. Chosen elements without a group put
      // undefined into this set, which is why undefined is ruled out below.
      const groups = new Set(chosenOf(elements, elementIds).map((element) => element.groupId))
      return elements.map((element) => {
        if (element.groupId === undefined || !groups.has(element.groupId)) return element
        const { groupId: _, ...rest } = element
        return rest
      })
    }),
  'drawing.elements.arrange': (edit, { drawingId, elementIds, mode }) =>
    changeElements(edit, drawingId, (elements) => {
      // Holds the records themselves, which works because `stacked` reorders them without copying.
      const chosen = new Set(chosenOf(elements, elementIds))
      return renumbered(ARRANGEMENTS[mode](stacked(elements), (element) => chosen.has(element)))
    }),
  'drawing.elements.duplicate'(edit, command) {
    const { drawingId, elementIds, offsetX = COPY_OFFSET, offsetY = COPY_OFFSET } = command
    changeElements(edit, drawingId, (elements) => {
      // Taken in stacking order, so that the copies cover each other as the originals do, all of
      // them above the existing elements.
      const copies = copyElements(edit, chosenOf(stacked(elements), elementIds))
      return renumbered([...stacked(elements), ...onCanvas(copies, (all) => translateElements(all, offsetX, offsetY))])
    })
  },
} satisfies CommandFamily
