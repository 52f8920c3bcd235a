import {
  documentDefaults,
  type DocumentEvents,
  type DocumentProps,
  panelDefaults,
  type PanelEvents,
  type PanelProps,
} from '@/ui/document'
import type { ClipboardAdapter, CommentHost } from '@/ui/canvas'
import type { WorkbookSelection, WorkbookSource, WorkbookState } from '../session'
import type { OpenableWorkbook } from './workbook-binding'
import type { ContextMenuSource } from './commands/menus'
import type { TextMark } from './compare/text-marks'
import type { GridParticipant } from './grid/presence'

export interface XlsxEditorProps extends DocumentProps, PanelProps {
  /** A file, its address, a workbook record or an open session; nothing for a new workbook. */
  source?: OpenableWorkbook | null
  /** What a shared workbook holds beyond its file, for somebody who joins late. It can be changed once it is joined. */
  collaborationState?: Uint8Array
  /** Entries that the host adds to context menus. */
  contextMenuItems?: ContextMenuSource
  /** False leaves the commands for files to the host. */
  showWorkbookSection?: boolean
  /** The least size of a new workbook's sheet. */
  rows?: number
  columns?: number
  /** Cells show their formulas in place of the results. */
  showFormulas?: boolean
  /** Percent. */
  zoom?: number
  formulaBar?: boolean
  sheetTabs?: boolean
  /** Lets readers change sizes in their view. */
  allowDimensionResize?: boolean
  /** Hears of comments that are written here, and knows whom they can mention. */
  commentHost?: CommentHost<'xlsx'>
  clipboardAdapters?: readonly ClipboardAdapter[]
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

/** What is there unless a host says otherwise, in the editor and its viewers alike. */
export const shownByDefault = {
  ...documentDefaults,
  ...panelDefaults,
  formulaBar: true,
  sheetTabs: true,
  showWorkbookSection: true,
} as const

export interface XlsxEditorEvents extends DocumentEvents, PanelEvents {
  loaded: [workbook: WorkbookState]
  change: [workbook: WorkbookState]
  selectionChange: [selection: WorkbookSelection]
  'update:zoom': [zoom: number]
  /** Where others in a shared workbook should see this person. */
  collaborationSelectionChange: [place: GridParticipant['selection']]
}
