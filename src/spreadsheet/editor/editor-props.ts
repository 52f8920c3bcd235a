import type { AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { FontResolver } from '@/text/fonts'
import type { EditorLocaleProps, RibbonMode } from '@/ui/base'
import type { RecoveryStore, VersionAdapter } from '@/core/recovery'
import type { ClipboardAdapter, CommentHost } from '@/ui/canvas'
import type { EditorCommandRegistry } from '@/ui/tools'
import type { RibbonTabItem } from '@/ui/ribbon'
import type { WorkbookSource } from '../session'
import type { ContextMenuSource } from './commands/editor-menus'
import type { TextMark } from './compare/text-marks'
import type { GridParticipant } from './grid/presence'

export interface XlsxEditorProps extends EditorLocaleProps {
  /** Nothing for a new workbook. */
  source?: WorkbookSource | null
  fileName?: string
  /** Names the document for recovery and versions; the file name unless given. */
  documentId?: string
  /** The versions that the host keeps. */
  versionAdapter?: VersionAdapter
  /** False switches recovery off; without a store of the host's own, the browser's database is used. */
  recoveryStore?: Pick<RecoveryStore, 'put' | 'get' | 'delete' | 'prune'> | boolean
  /** Keeps a snapshot of unsaved work in the browser. */
  recoveryEnabled?: boolean
  recoveryDebounceMs?: number
  recoveryMaxAgeMs?: number
  recoveryMaxBytes?: number
  /** Shared between editors; each has its own unless given. */
  commandRegistry?: EditorCommandRegistry
  /** Commands can be found by typing, with Ctrl+Shift+P. */
  commands?: boolean
  readonly?: boolean
  /** Tabs of the host's own, whose content the slot `ribbon-tab` gives. */
  customRibbonTabs?: readonly RibbonTabItem[]
  /** Entries that the host adds to context menus. */
  contextMenuItems?: ContextMenuSource
  /** False leaves the commands for files to the host. */
  showWorkbookSection?: boolean
  /** False leaves out the other file formats. */
  fileExports?: boolean
  fileSaveAs?: boolean
  /** The least size of a new workbook's sheet. */
  rows?: number
  columns?: number
  /** Cells show their formulas in place of the results. */
  showFormulas?: boolean
  /** Percent. */
  zoom?: number
  ribbon?: boolean
  /** "mobile" for commands in a column, in reach of a thumb. */
  ribbonMode?: RibbonMode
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
  /** Hears of comments that are written here, and knows whom they can mention. */
  commentHost?: CommentHost<'xlsx'>
  aiOptions?: AiResourceOptions
  aiContentTransfer?: AiContentTransferStore
  /** Scrolls to the cells that connected applications read and write. */
  aiAutoScroll?: boolean
  clipboardAdapters?: readonly ClipboardAdapter[]
  kernelModuleUrl?: string
  textAnchorAttributes?: readonly string[]
  /** Another workbook to be shown beside this one, such as the one that it was translated from. */
  comparisonSource?: WorkbookSource | null
  /** Scrolls both together. */
  compareSyncScroll?: boolean
  /** Texts to mark in the cells of the other workbook. */
  translationSourceMarks?: readonly TextMark[]
  /** Texts to mark in the cells of this one. */
  textMarks?: readonly TextMark[]
  /** Who works on the same workbook, and what they have selected. */
  collaborationParticipants?: readonly GridParticipant[]
}
