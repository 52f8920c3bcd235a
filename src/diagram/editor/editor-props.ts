import type { AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { RecoveryStore, VersionAdapter } from '@/core/recovery'
import type { FontResolver } from '@/text/fonts'
import type { EditorLocaleProps, RibbonMode } from '@/ui/base'
import type { RibbonTabItem } from '@/ui/ribbon'
import type { VsdxStencil } from '../model'
import type { DataProvider } from './editor-context'

export interface VsdxEditorProps extends EditorLocaleProps {
  /** Nothing for a new drawing. */
  source?: Blob | ArrayBuffer | Uint8Array | null
  fileName?: string
  /** Names the document for recovery and versions; the file name unless given. */
  documentId?: string
  /** The page to show after opening; the first one unless given. */
  pageId?: number
  versionAdapter?: VersionAdapter
  /** False switches recovery off; without a store of the host's own, the browser's database is used. */
  recoveryStore?: Pick<RecoveryStore, 'put' | 'get' | 'delete' | 'prune'> | boolean
  /** Keeps a snapshot of unsaved work in the browser. */
  recoveryEnabled?: boolean
  readonly?: boolean
  ribbon?: boolean
  ribbonMode?: RibbonMode
  /** False hides the status bar. */
  chrome?: boolean
  search?: boolean
  /** Pages and shapes beside the drawing. */
  pageNavigation?: boolean
  fontResolver?: FontResolver
  currentUser?: { readonly id: string; readonly name?: string }
  kernelModuleUrl?: string
  /** What the workspace lends connected applications for their answers. */
  aiOptions?: AiResourceOptions
  /** Shows what connected applications read. */
  aiAutoScroll?: boolean
  /** Ribbon tabs of the host's own; their commands stand in the slot `ribbon-tab`. */
  customRibbonTabs?: readonly RibbonTabItem[]
  /** Shapes of the host's own. */
  stencilCatalogs?: readonly VsdxStencil[]
  externalDataProviders?: readonly DataProvider[]
  /** Where connected applications keep what they carry between documents. */
  aiContentTransfer?: AiContentTransferStore
}
