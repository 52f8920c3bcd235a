import type { AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { FontResolver } from '@/text/fonts'
import type { EditorLocaleProps } from '@/ui/base'
import type { ClipboardAdapter } from '@/ui/canvas'
import type { WorkbookSource } from '../session'

export interface XlsxEditorProps extends EditorLocaleProps {
  /** Nothing for a new workbook. */
  source?: WorkbookSource | null
  fileName?: string
  readonly?: boolean
  /** The least size of a new workbook's sheet. */
  rows?: number
  columns?: number
  /** Percent. */
  zoom?: number
  ribbon?: boolean
  formulaBar?: boolean
  sheetTabs?: boolean
  statusBar?: boolean
  search?: boolean
  /** Lets readers change sizes in their view. */
  allowDimensionResize?: boolean
  /** "compact" without a title bar of its own. */
  headerMode?: string
  fontResolver?: FontResolver
  currentUser?: { readonly id: string; readonly name?: string }
  aiOptions?: AiResourceOptions
  aiContentTransfer?: AiContentTransferStore
  clipboardAdapters?: readonly ClipboardAdapter[]
  kernelModuleUrl?: string
  textAnchorAttributes?: readonly string[]
}
