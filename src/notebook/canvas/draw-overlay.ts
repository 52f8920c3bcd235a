/*
 * Paints one frame of what floats over the page, working everything out again from the settings
 * and the current gesture, so nothing is kept between calls. The order sets what covers what: live
 * ink first, then the preview of a connected shape or the lasso, the selection with its
 * connectors, the guides, and the eraser's ring on top. Sizes are divided by the zoom, so the
 * context must already be scaled to page points. A moved or resized selection comes either as new
 * elements or, when large, as the old ones with a transform, and the later steps depend on which.
 */
import {
  type Box,
  connectorPoints,
  elementBounds,
  elementsBounds,
  growBox,
  type Guide,
  type NotebookElement,
  type Point,
  scaleElementsToBox,
  translateElement,
  visibleElements,
} from '../model'
import { drawNotebookStroke, InkCache, type PagePainter } from '../render'
import type { NoteCanvasSettings } from './canvas-props'
import { eraserWidthOf, followingConnectors, type Gesture, selectedElements, selectionBox } from './gesture'
import type { InkInput } from './ink-input'
import { connectedShape } from './connected-shape'

const SELECTION = '#4f46e5'
const GUIDE = '#8b5cf6'

/** A larger selection is shown by its ink as it is and one frame, so that it follows at once. */
const MANY = 60

/**
 * With a transform, the elements still have their old coordinates and must be drawn through it;
 * without one, they already lie where they should be shown.
 */
interface MovedSelection {
  readonly elements: readonly NotebookElement[]
  /** Where the gesture puts things that aren't made anew for it: offset and scale. */
  readonly transform?: readonly [a: number, b: number, c: number, d: number, e: number, f: number]
}

/** The selection as the gesture would leave it. */
function movedSelection(settings: Readonly<NoteCanvasSettings>, gesture?: Gesture): MovedSelection {
  const elements = selectedElements(settings)
  if (gesture?.kind === 'move' && gesture.hasLeft) {
    const { origin, last } = gesture
    const [dx, dy] = [last.x - origin.x, last.y - origin.y]
    if (elements.length > MANY) return { elements, transform: [1, 0, 0, 1, dx, dy] }
    return { elements: elements.map((element) => translateElement(element, dx, dy)) }
  }
  if (gesture?.kind === 'resize' && gesture.box) {
    const [from, to] = [selectionBox(settings)!, gesture.box]
    if (elements.length <= MANY) return { elements: scaleElementsToBox(elements, from, to) }
    // The floor of 1 keeps a flat selection, such as a level line of height 0, from dividing by
    // zero.
    const [fx, fy] = [to.width / Math.max(1, from.width), to.height / Math.max(1, from.height)]
    // The offset makes up for scaling about the page's origin: from x 10, width 100 to x 20, width
    // 200 gives fx 2 and offset 0, so the edges 10 and 110 land on 20 and 220.
    return { elements, transform: [fx, 0, 0, fy, to.x - from.x * fx, to.y - from.y * fy] }
  }
  return { elements }
}

/** What lies above the page: the ink that is being written, the selection, guides and the eraser. */
export function drawCanvasOverlay(
  context: CanvasRenderingContext2D,
  settings: Readonly<NoteCanvasSettings>,
  input: InkInput,
  painter: PagePainter,
): void {
  const { gesture } = input
  const { zoom, page } = settings
  const line = (color: string, width: number, dash: readonly number[] = []) => {
    context.strokeStyle = color
    context.lineWidth = width / zoom
    context.setLineDash(dash.map((length) => length / zoom))
  }
  const live = gesture && input.liveStroke(gesture)
  // Each frame has another record of the stroke, which isn't worth keeping.
  if (live) drawNotebookStroke(context, live, new InkCache(), page)

  if (gesture?.kind === 'connect' && !gesture.target) {
    const source = visibleElements(page).find(({ id }) => id === gesture.source!.id)
    if (
      source?.kind === 'stroke' &&
      Math.hypot(gesture.last.x - gesture.origin.x, gesture.last.y - gesture.origin.y) > 12
    ) {
      context.save()
      context.globalAlpha = 0.28
      const shape = connectedShape(source, gesture.source!.side, gesture.last)
      drawNotebookStroke(context, { ...shape, opacity: 0.28 }, new InkCache(), page)
      context.restore()
    }
  }
  if (gesture?.kind === 'lasso') {
    line(SELECTION, 1.3, [5, 4])
    context.beginPath()
    // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
    for (const { x, y } of gesture.points) context.lineTo(x, y)
    context.closePath()
    context.stroke()
  }

  const { elements: moved, transform } = movedSelection(settings, gesture)
  const isMoving = (gesture?.kind === 'move' && gesture.hasLeft) || (gesture?.kind === 'resize' && !!gesture.box)
  context.save()
  if (transform) context.transform(...transform)
  if (isMoving) for (const element of moved) painter.element(context, element, page)
  line(SELECTION, 1.2, [4, 3])
  // Old bounds are right even for a large selection, as the transform is still in force and
  // carries the frame along.
  const frames = moved.length > MANY ? [elementsBounds(moved)!] : moved.map(elementBounds)
  for (const frame of frames) strokeBox(context, growBox(frame, 3))
  context.restore()
  if (isMoving && !transform) {
    // Moved elements come last, so they replace the page's entries of the same id and connectors
    // reach for the new places. Under a transform they would still hold old places, hence the
    // condition above.
    const byId = new Map([...visibleElements(page), ...moved].map((element) => [element.id, element]))
    for (const connector of followingConnectors(settings)) {
      const points = connectorPoints(connector, (id) => byId.get(id))
      if (points) drawNotebookStroke(context, { ...connector, points }, new InkCache(), page)
    }
  }
  // The restore above can bring back the lasso's dashes, which guides and the eraser's ring must
  // not inherit.
  context.setLineDash([])

  for (const guide of gesture?.guides ?? []) drawGuide(context, guide, zoom)

  // A running gesture outweighs the chosen tool, so the ring also shows when an eraser gesture
  // runs under another tool.
  const isErasing = gesture ? gesture.kind === 'eraser' : settings.tool === 'eraser'
  const eraser = gesture?.last ?? input.hover
  if (isErasing && eraser && !settings.readonly) drawEraser(context, eraser, settings)
}

function strokeBox(context: CanvasRenderingContext2D, { x, y, width, height }: Box): void {
  context.strokeRect(x, y, width, height)
}

function drawGuide(
  context: CanvasRenderingContext2D,
  { axis, position, start, end, label }: Guide,
  zoom: number,
): void {
  // A guide on the x axis fixes an x, so its start and end are y values.
  const isVertical = axis === 'x'
  context.strokeStyle = context.fillStyle = GUIDE
  context.lineWidth = 1 / zoom
  context.beginPath()
  context.moveTo(isVertical ? position : start, isVertical ? start : position)
  context.lineTo(isVertical ? position : end, isVertical ? end : position)
  context.stroke()
  if (!label) return
  context.font = `${11 / zoom}px sans-serif`
  if (isVertical) context.fillText(label, position + 4 / zoom, start + 14 / zoom)
  else context.fillText(label, start + 4, position - 4 / zoom)
}

function drawEraser(context: CanvasRenderingContext2D, { x, y }: Point, settings: Readonly<NoteCanvasSettings>): void {
  const { eraserMode, zoom } = settings
  const width = eraserWidthOf(settings)
  // The wide white ring goes first and the thin dark one over its middle, leaving a light rim on
  // both sides that shows on dark paper.
  for (const [color, thickness] of [
    ['#ffffff', 3],
    ['#505767', 1],
  ] as const) {
    context.strokeStyle = color
    context.lineWidth = thickness / zoom
    context.beginPath()
    // The width is a radius when whole strokes are erased but a diameter otherwise: 20 gives a
    // ring of radius 20 or 10.
    context.arc(x, y, eraserMode === 'stroke' ? width : width / 2, 0, 2 * Math.PI)
    context.stroke()
  }
}
