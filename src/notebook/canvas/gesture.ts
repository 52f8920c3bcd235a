import {
  type Box,
  type ConnectorSide,
  elementBounds,
  elementsBounds,
  getBrushPlugin,
  growBox,
  type Guide,
  isConnectableShape,
  isConnector,
  type NotebookElement,
  type NotebookPage,
  newNotebookId,
  type PathEraser,
  type Point,
  pointInRect,
  strokeHitTest,
  type StrokeElement,
  type StrokePoint,
  type StrokeShape,
  tapeCorners,
  visibleElements,
} from '../model'
import type { NoteCanvasSettings } from './canvas-props'
import type { SimulatedPressure } from './simulated-pressure'

export type DrawingKind = 'pen' | 'highlighter' | StrokeShape
export type Corner = 'nw' | 'ne' | 'sw' | 'se'

/** What one pointer is doing to the page, until it lifts. Points are page points. */
export interface Gesture {
  readonly pointer: number
  readonly pointerType: string
  readonly kind: DrawingKind | 'eraser' | 'lasso' | 'move' | 'resize' | 'connect'
  origin: Point
  last: Point
  points: StrokePoint[]
  readonly erased: Set<string>
  guides: readonly Guide[]
  stroke?: StrokeElement
  eraser?: PathEraser
  simulated?: SimulatedPressure
  /** A move that has left the small area in which it counts as a press. */
  hasLeft?: boolean
  /** A move that began beside the selected elements, within their frame. As a press it drops them. */
  readonly isBetween?: boolean
  /** What was selected before. */
  readonly selected?: readonly string[]
  readonly corner?: Corner
  box?: Box
  readonly source?: { readonly id: string; readonly side: ConnectorSide }
  target?: string | undefined
}

/** The topmost element under the point. Shapes, texts and pictures count with all that lies inside them. */
export function elementAt(page: NotebookPage, point: Point, tolerance: number): NotebookElement | undefined {
  return visibleElements(page).findLast((element) =>
    element.kind !== 'stroke' || isConnectableShape(element)
      ? pointInRect(point, elementBounds(element))
      : strokeHitTest(element, point, tolerance),
  )
}

/** The topmost shape to which an arrow can go there, or else one whose edge the point misses by no more than `reach`. */
export function shapeAt(page: NotebookPage, point: Point, reach: number, except: string): StrokeElement | undefined {
  const shapes = visibleElements(page).filter(
    (element): element is StrokeElement => isConnectableShape(element) && element.id !== except,
  )
  const within = (margin: number) =>
    shapes.findLast((shape) => pointInRect(point, growBox(elementBounds(shape), margin)))
  return within(0) ?? within(reach)
}

export const selectedElements = ({ page, selected }: Pick<NoteCanvasSettings, 'page' | 'selected'>) => {
  if (!selected.length) return []
  const ids = new Set(selected)
  return visibleElements(page).filter(({ id }) => ids.has(id))
}

export const selectionBox = (settings: Pick<NoteCanvasSettings, 'page' | 'selected'>): Box | undefined =>
  elementsBounds(selectedElements(settings))

/** Arrows that a moved selection takes along. */
export function followingConnectors({
  page,
  selected,
}: Pick<NoteCanvasSettings, 'page' | 'selected'>): StrokeElement[] {
  const ids = new Set(selected)
  return visibleElements(page).filter(
    (element): element is StrokeElement =>
      isConnector(element) && [element.connector!.from, element.connector!.to].some((end) => ids.has(end.elementId)),
  )
}

export const eraserWidthOf = ({ tool, width, eraserWidth }: Readonly<NoteCanvasSettings>) =>
  tool === 'eraser' ? width : eraserWidth

export function newStroke(
  settings: Readonly<NoteCanvasSettings>,
  kind: DrawingKind,
  pointerType: string,
  points: readonly StrokePoint[],
): StrokeElement {
  const { page, color, width, penStyle, brushSettings } = settings
  const isPen = kind === 'pen'
  const brush = getBrushPlugin(penStyle)
  const opacity = isPen ? settings.inkOpacity : kind === 'highlighter' ? settings.highlighterOpacity : 1
  return {
    id: newNotebookId(),
    kind: 'stroke',
    tool: kind === 'highlighter' ? 'highlighter' : 'pen',
    color,
    width,
    opacity,
    pressure: isPen && settings.pressure && brush?.supportsPressure !== false && pointerType !== 'mouse',
    ...(isPen && {
      penStyle,
      brushVersion: brush?.version ?? 1,
      brushSeed: crypto.getRandomValues(new Uint32Array(1))[0]!,
      ...(Object.keys(brushSettings).length > 0 && { brushSettings: { ...brushSettings } }),
    }),
    ...(!isPen && kind !== 'highlighter' && { shape: kind }),
    ...(page.tapes?.length && { cutouts: page.tapes.map(tapeCorners) }),
    points,
  }
}
