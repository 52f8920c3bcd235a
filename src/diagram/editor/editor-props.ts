import type { SubmittedComment } from '@/ui/canvas'
import type { DocumentEvents, DocumentProps, PanelEvents, PanelProps } from '@/ui/document'
import type { VsdxStencil } from '../model'
import type { VsdxDocument, VsdxSessionChange } from '../session'
import type { DrawingSource } from './drawing-binding'
import type { DataProvider } from './editor-context'
import type { DrawingPlace } from './presence/drawing-coauthoring'

export interface VsdxEditorProps extends DocumentProps, PanelProps {
  /** A file or its address; nothing for a new drawing. */
  source?: DrawingSource | null
  /** The page to show after opening; the first one unless given. */
  pageId?: number
  /** Pages and shapes beside the drawing. */
  pageNavigation?: boolean
  /** Shapes of the host's own. */
  stencilCatalogs?: readonly VsdxStencil[]
  /** What a shared drawing holds beyond its file, for somebody who joins late. */
  collaborationState?: Uint8Array
  externalDataProviders?: readonly DataProvider[]
}

export interface VsdxEditorEvents extends DocumentEvents, PanelEvents {
  /** The file as it was opened, with pictures of its pages for who wants some. */
  loaded: [document: VsdxDocument]
  change: [change: VsdxSessionChange | undefined]
  selectionChange: [elementIds: readonly string[]]
  collaborationSelectionChange: [place: DrawingPlace | undefined]
  'update:pageId': [id: number]
  'update:viewMode': [mode: 'normal' | 'gallery']
  'update:zoom': [zoom: number]
  commentSubmitted: [submission: SubmittedComment<'vsdx'>]
}
