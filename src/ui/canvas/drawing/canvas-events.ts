import type { DrawingElement } from '@/graphics/shapes'
import type { QuickConnectDirection } from './box-styles'

export interface DrawingCanvasProps {
  /** The host's; the canvas never changes them, but reports what the user wants. */
  elements: readonly DrawingElement[]
  /** Canvas units. */
  width: number
  height: number
  /** `pointer` selects and edits, `connector` draws connectors, anything else draws text boxes. */
  tool?: string
  /** Selecting and copying stay possible. */
  readonly?: boolean
  /** A still picture, as in a thumbnail. */
  preview?: boolean
  selectedElementIds?: readonly string[]
  /** `mobile`: fingers tap to edit, and resize in proportion. */
  interactionMode?: 'mobile' | 'desktop'
  snapEnabled?: boolean
  showGuides?: boolean
  showGrid?: boolean
  /** Four buttons around the selected shape that add a connected one. */
  showAutoConnect?: boolean
  /** Where connectors can start at the shape under the pointer. */
  showConnectionPoints?: boolean
  /** The host has something to paste, whatever the system's clipboard says. */
  hasClipboardContent?: boolean
}

export interface NewConnector extends Pick<
  DrawingElement,
  | 'x'
  | 'y'
  | 'width'
  | 'height'
  | 'fromElementId'
  | 'fromConnectionSite'
  | 'fromConnectionPosition'
  | 'toElementId'
  | 'toConnectionSite'
  | 'toConnectionPosition'
> {}

export interface NewBox {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface DrawingCanvasEvents {
  /** An element was pressed; `additive` adds it to the selection, or takes it out. */
  select: [id: string, additive: boolean]
  selectionChange: [ids: string[]]
  updateElement: [element: DrawingElement]
  updateElements: [elements: DrawingElement[]]
  deleteElement: [id: string]
  deleteElements: [ids: string[]]
  copyElements: [elements: DrawingElement[]]
  cutElements: [elements: DrawingElement[]]
  duplicateElements: [elements: DrawingElement[]]
  createTextBlock: [box: NewBox]
  createConnector: [connector: NewConnector]
  quickConnect: [request: { elementId: string; direction: QuickConnectDirection }]
  openMenu: [event: MouseEvent, id: string | undefined]
  /** Elements follow the pointer from now on, or no longer. */
  drag: [isDragging: boolean]
  /** While elements are moved; nothing at the end. */
  movePreview: [elements: DrawingElement[] | undefined]
  /** While a connector is drawn: all elements with it; nothing at the end. */
  renderPreview: [elements: DrawingElement[] | undefined]
  pasteRequest: [data: DataTransfer]
  pasteExternalImages: [files: File[]]
  toolCancel: []
}

/** Sends an event of the canvas to its host. */
export type SendCanvasEvent = <Name extends keyof DrawingCanvasEvents>(
  name: Name,
  ...values: DrawingCanvasEvents[Name]
) => void
