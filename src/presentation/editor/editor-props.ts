import type { AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { RecoveryStore, VersionAdapter } from '@/core/recovery'
import type { FontResolver } from '@/text/fonts'
import type { EditorLocaleProps, RibbonMode } from '@/ui/base'
import type { ClipboardAdapter, CommentHost } from '@/ui/canvas'
import type { EditorCommandRegistry } from '@/ui/tools'
import type { RibbonTabItem } from '@/ui/ribbon'
import type { PresentationHost } from '../player'
import type { HostMenuSource } from './commands/host-menu'
import type { DeckSource } from './deck-binding'
import type { TextMark } from './text/text-marks'

/** How phones show a deck that is read: all slides below one another, or one at a time. */
export type SlideViewMode = 'all' | 'single'

export interface PptxEditorProps extends EditorLocaleProps {
  /** A file or its address; nothing for a new presentation. */
  source?: DeckSource | null
  fileName?: string
  /** Names the document for recovery and versions; the file name unless given. */
  documentId?: string
  /** Keeps all editors in this browser that show the same document in step. */
  sync?: boolean
  versionAdapter?: VersionAdapter
  /** False switches recovery off; without a store of the host's own, the browser's database is used. */
  recoveryStore?: Pick<RecoveryStore, 'put' | 'get' | 'delete' | 'prune'> | boolean
  /** Keeps a snapshot of unsaved work in the browser. */
  recoveryEnabled?: boolean
  readonly?: boolean
  ribbon?: boolean
  ribbonMode?: RibbonMode
  /** "compact" without a title bar of its own. */
  headerMode?: string
  statusBar?: boolean
  search?: boolean
  /** Whether files can be saved in other formats, and under another name. */
  fileExports?: boolean
  fileSaveAs?: boolean
  /** The tab that the ribbon begins with. */
  defaultRibbonTab?: string
  /** Ribbon tabs of the host's own; their commands stand in the slot `ribbon-tab`. */
  customRibbonTabs?: readonly RibbonTabItem[]
  /** Commands can be found by typing, with Ctrl+Shift+P. */
  commands?: boolean
  /** Shared between editors; each has its own unless given. */
  commandRegistry?: EditorCommandRegistry
  /** The list of slides at the left. */
  leftPanel?: boolean
  leftPanelOpen?: boolean
  /** Panels at the right: how things look, comments, animations and so on. */
  rightPanel?: boolean
  rightPanelOpen?: boolean
  /** Stands in for `rightPanelOpen` at the start. */
  defaultDockOpen?: boolean
  /** False takes away comments and all that is done with them. */
  comments?: boolean
  commentsOpen?: boolean
  /** The slide to show, from 1. */
  slide?: number
  /** Percent. */
  zoom?: number
  notes?: boolean
  slideViewMode?: SlideViewMode
  /** Pieces of text to mark. */
  textMarks?: readonly TextMark[]
  /** Another presentation to be shown beside this one, such as the original of a translation. */
  comparisonSource?: DeckSource | null
  comparisonFileName?: string
  /** Keeps both at the same slide. */
  compareSyncSlide?: boolean
  /** Marks in the presentation beside. */
  translationSourceMarks?: readonly TextMark[]
  /** Turns the phone's screen for a slide show, and back. */
  requestLandscape?: (on: boolean) => Promise<void>
  fontResolver?: FontResolver
  currentUser?: { readonly id: string; readonly name?: string }
  /** Hears of comments that are written here, and knows whom they can mention. */
  commentHost?: CommentHost<'pptx'>
  /** Where pictures are chosen instead of among files; nothing when nobody chose one. */
  imagePicker?: () => Promise<Blob | null | undefined>
  clipboardAdapters?: readonly ClipboardAdapter[]
  /** Entries that the host adds to the menu of the slide. */
  contextMenuItems?: HostMenuSource
  /** Where the audience's window of a slide show comes from. */
  presentationHost?: PresentationHost
  kernelModuleUrl?: string
  /** What the workspace lends connected applications for their answers. */
  aiOptions?: AiResourceOptions
  /** Where content waits that goes from one document into another. */
  aiContentTransfer?: AiContentTransferStore
}
