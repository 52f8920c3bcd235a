/** Chosen values by the parameter's id. */
export type BrushParameters = Readonly<Record<string, number>>

/** Coordinates and sizes are page points (1/72 inch), x to the right and y down; angles are degrees clockwise. */
export interface Point {
  readonly x: number
  readonly y: number
}

export interface Box extends Point {
  readonly width: number
  readonly height: number
}

export interface StrokePoint extends Point {
  /** 0 to 1. */
  readonly pressure: number
  /** Overrides every other rule for the width here. */
  readonly width?: number
}

export type StrokeShape = 'line' | 'rectangle' | 'ellipse'

export type ConnectorSide = 'top' | 'right' | 'bottom' | 'left'

export interface ConnectorEnd {
  readonly elementId: string
  readonly side: ConnectorSide
}

/** An arrow between two shapes; its points always follow from them. */
export interface Connector {
  readonly from: ConnectorEnd
  readonly to: ConnectorEnd
}

/** The way of an eraser over a stroke: an ellipse, or a circle without a height, swept along the points. */
export interface Erasure {
  readonly width: number
  readonly height?: number
  readonly points: readonly Point[]
}

export interface StrokeElement {
  readonly id: string
  readonly kind: 'stroke'
  readonly tool: 'pen' | 'highlighter'
  readonly color: string
  readonly width: number
  readonly opacity: number
  /** Whether pressure changes the width. */
  readonly pressure: boolean
  readonly points: readonly StrokePoint[]
  /** Id of a brush. */
  readonly penStyle?: string
  readonly brushSettings?: BrushParameters
  /** The brush's generation when the stroke was drawn: old strokes keep their look. */
  readonly brushVersion?: number
  readonly brushSeed?: number
  readonly shape?: StrokeShape
  readonly connector?: Connector
  /** Areas without ink, of four corners each: the tapes that lay there when the stroke was drawn. */
  readonly cutouts?: readonly (readonly Point[])[]
  readonly erasures?: readonly Erasure[]
}

export interface TextElement {
  readonly id: string
  readonly kind: 'text'
  readonly color: string
  readonly x: number
  readonly y: number
  readonly size: number
  readonly text: string
  readonly font?: string
}

export interface ImageElement extends Box {
  readonly id: string
  readonly kind: 'image'
  /** A data address of a PNG or JPEG picture. */
  readonly src: string
  readonly opacity: number
  /** Turns the frame about its centre. */
  readonly angle?: number
}

/** Elements never change in place: a changed one is another record, and equal records may be shared between states. */
export type NotebookElement = StrokeElement | TextElement | ImageElement

export interface NotebookLayer {
  readonly id: string
  readonly name: string
  readonly visible: boolean
  /** Later ones lie on top. */
  readonly elements: readonly NotebookElement[]
}

/** Masking tape; x and y are its centre. */
export interface Tape extends Box {
  readonly id: string
  readonly angle: number
}

/** A bookmarked area. */
export interface Scene extends Box {
  readonly id: string
  readonly name: string
}

export type Paper = 'plain' | 'ruled' | 'grid' | 'dotted'

export interface NotebookPage {
  readonly id: string
  /** Only false makes a sheet; every other page is a board without edges. */
  readonly infinite?: boolean
  readonly width: number
  readonly height: number
  readonly paper: Paper
  readonly color: string
  readonly bookmarked: boolean
  readonly background?: ImageElement
  readonly tapes?: readonly Tape[]
  readonly scenes?: readonly Scene[]
  /** The lowest first. */
  readonly layers: readonly NotebookLayer[]
}

export interface NotebookDocument {
  readonly format: 'vornhall-notebook'
  readonly version: 1
  readonly title: string
  readonly pages: readonly NotebookPage[]
}

export const NOTEBOOK_LIMITS = {
  /** Of a file, of its unpacked texts, and of exported pictures. */
  bytes: 64 * 2 ** 20,
  pages: 1000,
  /** Points of strokes and of erasures together. */
  points: 2_000_000,
  elements: 100_000,
  tapes: 24,
  scenes: 200,
} as const

export const NOTEBOOK_MIME_TYPE = 'application/vnd.vornix.notebook+zip'

export const newNotebookId = (): string => crypto.randomUUID()

export interface NewPage {
  readonly paper?: Paper
  readonly width?: number
  readonly height?: number
  readonly color?: string
  readonly infinite?: boolean
}

/** An A4 sheet unless stated. */
export function createNotebookPage({
  paper = 'grid',
  width = 595.28,
  height = 841.89,
  color = '#fffdf7',
  infinite = false,
}: NewPage = {}): NotebookPage {
  const layer = { id: newNotebookId(), name: 'Ink', visible: true, elements: [] }
  return { id: newNotebookId(), infinite, width, height, paper, color, bookmarked: false, layers: [layer] }
}

export function createNotebook(title = 'Untitled notebook', infinite = false): NotebookDocument {
  return { format: 'vornhall-notebook', version: 1, title, pages: [createNotebookPage({ infinite })] }
}

export const isInfiniteBoard = (page: NotebookPage): boolean => page.infinite !== false

/** Elements of the layers that show, from bottom to top. */
export const visibleElements = (page: NotebookPage): readonly NotebookElement[] =>
  page.layers.length === 1 && page.layers[0]!.visible
    ? page.layers[0]!.elements
    : page.layers.flatMap(({ visible, elements }) => (visible ? elements : []))

type Writable<T> = { -readonly [Key in keyof T]: T[Key] }

export type LayerDraft = Writable<Omit<NotebookLayer, 'elements'>> & { elements: NotebookElement[] }
export type PageDraft = Writable<Omit<NotebookPage, 'layers'>> & { layers: LayerDraft[] }

/** A copy of the page whose lists and fields may be changed; its elements are shared and stay as they are. */
export const draftPage = (page: NotebookPage): PageDraft => ({
  ...page,
  layers: page.layers.map((layer) => ({ ...layer, elements: [...layer.elements] })),
})
