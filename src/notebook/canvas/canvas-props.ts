import type {
  Box,
  BrushParameters,
  ConnectorSide,
  ImageElement,
  NotebookPage,
  Point,
  StrokeElement,
  Tape,
  TextElement,
} from '../model'

export type NoteTool = 'pen' | 'highlighter' | 'eraser' | 'lasso' | 'hand' | 'text' | 'line' | 'rectangle' | 'ellipse'

/** The canvas shows one page and reports what was drawn; its owner changes the page. */
export interface NoteCanvasProps {
  page: NotebookPage
  tool?: NoteTool
  color?: string
  /** Of new strokes; the eraser's size when that is the tool. */
  width?: number
  /** Size of the eraser at a pen's other end, whatever the tool is. */
  eraserWidth?: number
  eraserMode?: 'stroke' | 'path'
  inkOpacity?: number
  highlighterOpacity?: number
  pressure?: boolean
  penStyle?: string
  brushSettings?: BrushParameters
  /** Whether a finger draws; otherwise it moves the view. */
  fingerDraw?: boolean
  editTapes?: boolean
  editBackground?: boolean
  /** Shows the background photo alone, so that colours can be taken from it. */
  backgroundSampling?: boolean
  activeTape?: string | undefined
  readonly?: boolean
  /** Whether holding still opens the quick tools. */
  pencilMenuEnabled?: boolean
  /** Screen pixels for a page point. */
  zoom?: number
  /** Quarter turns. */
  rotation?: number
  snapGrid?: boolean
  alignGuides?: boolean
  /** Ids of selected elements. */
  selected?: readonly string[]
}

export interface NoteCanvasEvents {
  add: [stroke: StrokeElement]
  erase: [ids: readonly string[]]
  erasePath: [strokes: readonly StrokeElement[], removed: readonly string[]]
  select: [ids: readonly string[]]
  move: [dx: number, dy: number]
  resize: [box: Box]
  connect: [sourceId: string, side: ConnectorSide, end: Point, targetId: string | undefined]
  text: [point: Point, element: TextElement | undefined]
  zoom: [zoom: number]
  gesture: [isActive: boolean]
  /** Where the selection's own tools fit, from the viewport's corner. */
  layout: [place: Point]
  backgroundUpdate: [photo: ImageElement]
  tapeUpdate: [id: string, changes: Partial<Tape>]
  tapeSelect: [id: string]
  pencilMenu: [place: Point]
}

export type NoteCanvasSettings = Required<Omit<NoteCanvasProps, 'activeTape'>> & Pick<NoteCanvasProps, 'activeTape'>
