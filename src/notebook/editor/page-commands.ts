/*
 * Changes what lies on a notebook page: elements are added, replaced, aligned, copied, joined by
 * arrows, or fitted to another page size. Commands that take a `PageDraft` write to it in place,
 * while those that take a `NotebookPage` leave it alone and return new values. Coordinates are
 * page points; where a command depends on how the page is seen, the caller passes the view's
 * rotation or zoom, and the result is turned or divided back into page points.
 */
import { connectedShape } from '../canvas/connected-shape'
import { turnVector } from '../canvas/rotation'
import {
  type Box,
  clamp,
  connectorAnchor,
  connectorArrowPoints,
  type ConnectorSide,
  elementBounds,
  draftPage,
  elementsBounds,
  isConnectableShape,
  isConnector,
  isInfiniteBoard,
  type NotebookElement,
  type NotebookPage,
  nearestConnectorSide,
  newNotebookId,
  type PageDraft,
  type Point,
  pointsBounds,
  rerouteConnectors,
  scaleElementsToBox,
  type Scene,
  type StrokeElement,
  type Tape,
  translateElement,
  unionBoxes,
  visibleElements,
} from '../model'

/** Puts the element on the topmost layer that shows; false when none does. */
export function addToPage(page: PageDraft, element: NotebookElement): boolean {
  // Later layers lie above earlier ones, hence the search from the end. With none visible the page
  // stays as it is, and the caller has to deal with the false.
  const layer = page.layers.findLast(({ visible }) => visible)
  layer?.elements.push(element)
  return !!layer
}

export const elementIdsOf = ({ layers }: NotebookPage): readonly string[] =>
  layers.flatMap(({ elements }) => elements.map(({ id }) => id))

/**
 * Kept pages that come back, with what was written on the present ones since the notebook was opened. `openedIds` are
 * those of the elements that it had then.
 */
export function withWritten(
  kept: readonly NotebookPage[],
  present: readonly NotebookPage[],
  openedIds: ReadonlySet<string>,
): readonly NotebookPage[] {
  // Written means known to neither side. An element from the opening that the kept pages lack was
  // removed there and mustn't return; one that they hold mustn't come twice. With a and b opened,
  // a and c kept, and a, b and d present, only d is added.
  const known = new Set([...openedIds, ...kept.flatMap(elementIdsOf)])
  const written = new Map<string, readonly NotebookElement[]>()
  for (const { id: pageId, layers } of present) {
    const elements = layers.flatMap((layer) => layer.elements.filter(({ id }) => !known.has(id)))
    if (elements.length > 0) written.set(pageId, elements)
  }
  const pages = kept.map((page) => {
    const elements = written.get(page.id)
    if (!elements) return page
    const draft = draftPage(page)
    // Where every layer is hidden, the last one takes the element, so that it isn't lost.
    for (const element of elements) if (!addToPage(draft, element)) draft.layers.at(-1)!.elements.push(element)
    // Only after all elements are in: arrows and the shapes that they lead to may come from
    // different states of the page.
    rerouteConnectors(draft)
    return draft
  })
  const keptIds = new Set(kept.map(({ id }) => id))
  // Pages that the kept work lacks follow after it, whole, but only if something was written on
  // them.
  return [...pages, ...present.filter(({ id }) => written.has(id) && !keptIds.has(id))]
}

/** Replaces elements; nothing in place of one removes it. */
export function changeElements(
  page: PageDraft,
  ids: Iterable<string>,
  change: (element: NotebookElement) => NotebookElement | undefined,
): void {
  // `ids` may be an iterator that runs only once, such as the `keys()` of a Map, yet it is asked
  // for every layer.
  const chosen = new Set(ids)
  for (const layer of page.layers) {
    // An empty list drops the element; a replacement takes its place in the stacking order.
    layer.elements = layer.elements.flatMap((element) => (chosen.has(element.id) ? (change(element) ?? []) : element))
  }
}

/** Tapes and areas of a sheet that lie beyond its edges come back onto it. */
export function keepOnSheet(page: PageDraft): void {
  if (isInfiniteBoard(page)) return
  const { width, height, tapes, scenes } = page
  // A tape's x and y are its middle, so it may still reach over an edge; an area must lie inside
  // with both corners.
  const isInside = (x: number, y: number) => x >= 0 && y >= 0 && x <= width && y <= height
  if (tapes?.some(({ x, y }) => !isInside(x, y))) {
    page.tapes = tapes.map((tape) => ({ ...tape, x: clamp(tape.x, 0, width), y: clamp(tape.y, 0, height) }))
  }
  if (
    scenes?.some((scene) => !isInside(scene.x, scene.y) || !isInside(scene.x + scene.width, scene.y + scene.height))
  ) {
    page.scenes = scenes.map((scene) => ({ ...scene, ...boxOnSheet(page, scene) }))
  }
}

/** Left free beside what comes from a board, where there is room. */
const MARGIN = 36

/** Makes the page a sheet of that size. What showed before and lies beyond its edges moves onto it, smaller if it must. */
export function makeSheet(page: PageDraft, width: number, height: number): void {
  const content = elementsBounds(page.layers.flatMap(({ elements }) => elements))
  // Measured before the page gets its new size, since both checks read the old one. On a board
  // everything counts, on a sheet only what lay within its edges.
  const written = content && (isInfiniteBoard(page) ? content : partOnSheet(page, content))
  Object.assign(page, { infinite: false, width, height })
  if (!written) return
  const isLarge = written.width > width || written.height > height
  // One scale for both directions keeps proportions; it is 1 when both sides fit.
  const scale = isLarge ? Math.min((width - 2 * MARGIN) / written.width, (height - 2 * MARGIN) / written.height) : 1
  // Keeps the corner, because `shrinkContent` scales around it.
  const placed = { ...written, width: written.width * scale, height: written.height * scale }
  if (isLarge) shrinkContent(page, written, scale)
  // The way to go in one direction: none if the content fits where it is, otherwise to the margin,
  // or to the middle if less than two margins are free. In a room of 600, a size of 100 at 700
  // goes by -664 to 36, and a size of 560 starts at 20.
  const within = (start: number, size: number, room: number) =>
    !isLarge && start >= 0 && start + size <= room ? 0 : Math.max(0, Math.min(MARGIN, (room - size) / 2)) - start
  const [dx, dy] = [within(placed.x, placed.width, width), within(placed.y, placed.height, height)]
  if (!dx && !dy) return
  const move = <Item extends Point>(item: Item): Item => ({ ...item, x: item.x + dx, y: item.y + dy })
  // Photo, tapes and areas below take the same step, so that they stay where they were beside the
  // ink.
  for (const layer of page.layers) layer.elements = layer.elements.map((element) => translateElement(element, dx, dy))
  if (page.background) page.background = move(page.background)
  if (page.tapes) page.tapes = page.tapes.map(move)
  if (page.scenes) page.scenes = page.scenes.map(move)
}

/** Ink may run off a sheet. */
function partOnSheet({ width, height }: PageDraft, box: Box): Box | undefined {
  const [left, top] = [Math.max(0, box.x), Math.max(0, box.y)]
  const part = { width: Math.min(width, box.x + box.width) - left, height: Math.min(height, box.y + box.height) - top }
  // Boxes that merely touch the sheet's edge count as nothing on it.
  return part.width > 0 && part.height > 0 ? { x: left, y: top, ...part } : undefined
}

/** All that lies on the page, ink and its width too, as in a smaller picture of it. */
function shrinkContent(page: PageDraft, from: Box, scale: number): void {
  // The corner of `from` stays put and distances from it shrink. This suits tapes, too, whose x
  // and y are a middle. `least` stops sizes from vanishing.
  const smaller = <Item extends Box>(item: Item, least: number): Item => ({
    ...item,
    x: from.x + (item.x - from.x) * scale,
    y: from.y + (item.y - from.y) * scale,
    width: Math.max(least, item.width * scale),
    height: Math.max(least, item.height * scale),
  })
  const to = { ...from, width: from.width * scale, height: from.height * scale }
  const ink = (width: number) => Math.max(0.1, width * scale)
  for (const layer of page.layers) {
    layer.elements = scaleElementsToBox(layer.elements, from, to).map((element) => {
      if (element.kind !== 'stroke') return element
      // Points without a width of their own stay without one and go on using the stroke's.
      const points = element.points.map((point) =>
        point.width === undefined ? point : { ...point, width: ink(point.width) },
      )
      return { ...element, width: ink(element.width), points }
    })
  }
  if (page.background) page.background = smaller(page.background, 1)
  if (page.tapes) page.tapes = page.tapes.map((tape) => smaller(tape, 4))
  if (page.scenes) page.scenes = page.scenes.map((scene) => smaller(scene, 1))
}

export function boxOnSheet(page: Pick<NotebookPage, 'width' | 'height'>, box: Box): Box {
  // Stops 1 short of the far edge, so that a width of 1 still fits. On a page 600 wide, a box at
  // 700 ends up at 599 with width 1; one at -50 with width 100 moves to 0 and keeps its width.
  const [x, y] = [clamp(box.x, 0, page.width - 1), clamp(box.y, 0, page.height - 1)]
  return { x, y, width: clamp(box.width, 1, page.width - x), height: clamp(box.height, 1, page.height - y) }
}

export type ArrangeMode = 'left' | 'center' | 'top' | 'horizontal' | 'vertical'

/** Aligns two elements and more, or spreads three and more evenly, as the page lies on the turned view. */
export function arrangeElements(page: PageDraft, ids: readonly string[], mode: ArrangeMode, rotation = 0): void {
  const chosen = new Set(ids)
  // Arrows and elements on hidden layers neither count towards the common box nor move, even if
  // their ids are given.
  const elements = visibleElements(page)
    .filter((element) => chosen.has(element.id) && !isConnector(element))
    .map((element) => {
      const { x, y, width, height } = elementBounds(element)
      const corners = [
        { x, y },
        { x: x + width, y: y + height },
      ]
      // Turning may swap which corner is the upper left one, so the box is built anew from both.
      return { id: element.id, box: pointsBounds(corners.map((corner) => turnVector(corner, rotation))) }
    })
  const union = unionBoxes(elements.map(({ box }) => box))
  const isSpreading = mode === 'horizontal' || mode === 'vertical'
  // Spreading moves what lies between the outer ones, which takes a third element.
  if (!union || elements.length < (isSpreading ? 3 : 2)) return
  const ways = new Map<string, Point>()
  if (isSpreading) {
    const [start, size] = mode === 'horizontal' ? (['x', 'width'] as const) : (['y', 'height'] as const)
    const sorted = elements.toSorted((a, b) => a.box[start] - b.box[start])
    const filled = sorted.reduce((sum, { box }) => sum + box[size], 0)
    // Spaces become equal, not distances between middles. Widths 10, 20 and 10 at 0, 15 and 90
    // fill 40 of 100, so the gap is 30 and the places are 0, 40 and 90. It is negative where the
    // elements need more than there is, and they overlap evenly.
    const gap = (union[size] - filled) / (sorted.length - 1)
    let at = union[start]
    for (const { id, box } of sorted) {
      ways.set(id, { x: 0, y: 0, [start]: at - box[start] })
      at += box[size] + gap
    }
  } else {
    for (const { id, box } of elements) {
      const x = mode === 'left' ? union.x - box.x : union.x + union.width / 2 - box.x - box.width / 2
      ways.set(id, mode === 'top' ? { x: 0, y: union.y - box.y } : { x, y: 0 })
    }
  }
  changeElements(page, ways.keys(), (element) => {
    // The ways were found as the page is seen; turned back, they fit the page's own coordinates.
    const { x, y } = turnVector(ways.get(element.id)!, -rotation)
    return translateElement(element, x, y)
  })
}

/** Copies whose arrows lead to the copied shapes where these were copied too. */
function copyElements(elements: readonly NotebookElement[], ids: ReadonlyMap<string, string>): NotebookElement[] {
  return elements.map((element) => {
    const copy = { ...element, id: ids.get(element.id)! }
    if (copy.kind !== 'stroke' || !copy.connector) return copy
    const { from, to } = copy.connector
    // An end whose shape wasn't copied goes on leading to the original.
    const renew = (end: typeof from) => ({ ...end, elementId: ids.get(end.elementId) ?? end.elementId })
    return { ...copy, connector: { from: renew(from), to: renew(to) } }
  })
}

/** Gives the ids of the copies. */
export function duplicateElements(page: PageDraft, selected: readonly string[]): string[] {
  const chosen = new Set(selected)
  // All ids are there before the first layer is copied, as an arrow may lead to a shape on another
  // layer.
  const ids = new Map(selected.map((id) => [id, newNotebookId()]))
  for (const layer of page.layers) {
    const copies = copyElements(
      layer.elements.filter(({ id }) => chosen.has(id)),
      ids,
    )
    // Copies join the layer of their originals, above everything on it, and are shifted so that
    // they don't hide them.
    layer.elements.push(...copies.map((element) => translateElement(element, 12, 12)))
  }
  return [...ids.values()]
}

export function duplicatePage(page: NotebookPage): NotebookPage {
  const renew = <Item extends { readonly id: string }>(item: Item): Item => ({ ...item, id: newNotebookId() })
  // One map for the whole page, so that arrows between layers lead to the copied shapes.
  const ids = new Map(page.layers.flatMap(({ elements }) => elements.map(({ id }) => [id, newNotebookId()] as const)))
  return {
    ...renew(page),
    ...(page.background && { background: renew(page.background) }),
    ...(page.tapes && { tapes: page.tapes.map(renew) }),
    ...(page.scenes && { scenes: page.scenes.map(renew) }),
    layers: page.layers.map((layer) => ({ ...renew(layer), elements: copyElements(layer.elements, ids) })),
  }
}

export interface Connection {
  readonly sourceId: string
  readonly side: ConnectorSide
  /**
   * Used only when `targetId` names no shape that can be connected.
   */
  readonly end: Point
  readonly targetId?: string | undefined
}

/** Draws an arrow to the target, or to a new shape where it ended on empty paper. Gives the target's id. */
export function connectShapes(page: PageDraft, { sourceId, side, end, targetId }: Connection): string | undefined {
  const elements = page.layers.flatMap((layer) => layer.elements)
  const source = elements.find(({ id }) => id === sourceId)
  // Checked before anything is added: `addToPage` would put neither shape nor arrow anywhere
  // without a visible layer, and its answer isn't looked at below.
  if (!isConnectableShape(source) || targetId === sourceId || !page.layers.some(({ visible }) => visible))
    return undefined
  const known = elements.find(({ id }) => id === targetId)
  const target = isConnectableShape(known) ? known : connectedShape(source, side, end)
  if (target !== known) addToPage(page, target)
  const start = connectorAnchor(source, side)
  // The side is chosen by where the arrow starts, not by where it was let go.
  const targetSide = nearestConnectorSide(target, start)
  const connector: StrokeElement = {
    id: newNotebookId(),
    kind: 'stroke',
    tool: 'pen',
    width: source.width,
    color: source.color,
    pressure: false,
    opacity: 1,
    connector: { from: { elementId: sourceId, side }, to: { elementId: target.id, side: targetSide } },
    points: connectorArrowPoints(start, connectorAnchor(target, targetSide)),
  }
  // Added after a new target, so that the arrow lies above it.
  addToPage(page, connector)
  return target.id
}

/** One strip across the middle of what shows, or four round its edge. */
export function newTapes(page: NotebookPage, view: Box, zoom: number, isFrame: boolean, bottomRoom: number): Tape[] {
  // `x` and `y` are the strip's middle, around which `angle` turns it; `width` is its length.
  const tape = (x: number, y: number, width: number, height: number, angle = 0): Tape => ({
    id: newNotebookId(),
    x,
    y,
    width: clamp(width, 24, 5000),
    height,
    angle,
  })
  const isBoard = isInfiniteBoard(page)
  if (!isFrame) {
    // Sizes on the screen are divided by the zoom to become page points. With a view of 1000 by
    // 800 at zoom 1 and 120 kept free below, the room is 680, the strip lies 56 + 204 = 260 below
    // the view's top and is 700 long.
    const room = Math.max(100 / zoom, view.height - bottomRoom / zoom)
    const y = view.y + 56 / zoom + 0.3 * room
    const width = Math.max(80, Math.min(5000, 0.7 * view.width, 1.25 * room))
    // On a sheet the strip goes no lower than the foot, even if the view shows more below it.
    return [tape(view.x + view.width / 2, isBoard ? y : Math.min(page.height, y), width, 24)]
  }
  const frame = isBoard ? view : { x: 0, y: 0, width: page.width, height: page.height }
  const inset = 0.09 * Math.min(frame.width, frame.height)
  const [middle, center] = [frame.x + frame.width / 2, frame.y + frame.height / 2]
  // The extra 18 is the strips' thickness, half of it at each end, so that they meet in full
  // corners. A frame of 600 by 800 has an inset of 54 and strips of 510 and 710.
  const [across, down] = [frame.width - 2 * inset + 18, frame.height - 2 * inset + 18]
  return [
    tape(middle, frame.y + inset, across, 18),
    tape(middle, frame.y + frame.height - inset, across, 18),
    tape(frame.x + inset, center, down, 18, 90),
    tape(frame.x + frame.width - inset, center, down, 18, 90),
  ]
}

/** Puts one item of a list in another place. */
export function movedItem<Item>(list: readonly Item[], from: number, to: number): Item[] {
  const next = [...list]
  const [item] = next.splice(from, 1)
  // `to` counts in the list without the item: moving 0 to 2 in a, b, c gives b, c, a.
  next.splice(to, 0, item!)
  return next
}

/**
 * A board has no edges to trim an area to, so there only a least size of 1 is kept.
 */
export const sceneOf = (page: NotebookPage, name: string, box: Box): Scene => ({
  id: newNotebookId(),
  name,
  ...(isInfiniteBoard(page)
    ? { x: box.x, y: box.y, width: Math.max(1, box.width), height: Math.max(1, box.height) }
    : boxOnSheet(page, box)),
})
