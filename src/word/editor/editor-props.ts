import type { EditorServices } from '@/core/artifacts'
import type { DocumentSource } from '@/core/host'
import type { DocumentVersion } from '@/core/recovery'
import {
  documentDefaults,
  type DocumentEvents,
  type DocumentProps,
  panelDefaults,
  type PanelEvents,
  type PanelProps,
} from '@/ui/document'
import type { ClipboardAdapter, CommentHost } from '@/ui/canvas'
import type { StatusBarItem } from '@/ui/shell'
import type { WordAiHostOptions } from '@/word/ai'
import type { DescribedDiff } from '@/word/compare'
import type { ReviewPolicy, WordComment, WordSelection } from '@/word/model'
import type { CellPaintProvider } from '@/word/render'
import type {
  AppliedBindings,
  BindingDataProvider,
  LoadOptions,
  PackageSecurity,
  WordEditorSnapshot,
  WordTransaction,
} from '@/word/session'
import type { HostCitationProcessors } from './citations/host-processor'
import type {
  ContentControlClick,
  ContentControlPresentationOptions,
  ControlPresentationFailure,
  ControlViewChange,
} from './controls/control-presentation'
import type { PointerHit } from './host/pointer-hits'
import type { HostMenu, HostMenuItem, HostSelectionItem, MenuContext, SelectionPlace } from './host/menu-target'
import type { SpellcheckProvider } from './issues/proofing'
import type { CommentCollaborationAdapter } from './review/comment-collaboration'
import type { CommentSubmission } from './review/comment-notification'
import type { CommentThreadAdmission } from './review/comment-operations'
import type { CommentPermissionHook } from './review/comment-permissions'
import type { OutlineHeading } from './navigation/outline'
import type { DockPanelId, HostDockPanel } from './shell/dock-panels'
import type { ComparisonProps } from './side-by-side/comparison-props'
import type { TranslationUnit } from './side-by-side/translation-units'
import type { HostZoneConfig } from './zones/zone-config'
import type { LockedEdit } from './writing/locked-edit'

/** A text is the address of a file. */
export type DocxSource = DocumentSource

/** Who edits: the author of comments and tracked changes. */
export interface DocxUser {
  readonly id?: string
  readonly name?: string
  readonly initials?: string
}

export interface DocxEditorProps
  extends Omit<DocumentProps, 'aiOptions' | 'permissions' | 'resolveAiResource'>, PanelProps, ComparisonProps {
  /** The first of `source`, `modelValue` and `src` that is given is shown; without one, a new document. */
  source?: DocxSource | null
  /** Follows the saved file by `update:modelValue`. */
  modelValue?: DocxSource | null
  src?: DocxSource | null
  /** Keeps zoom and place when a further source loads. */
  preserveViewOnReload?: boolean
  autoConvertAltChunks?: boolean
  /** Attributes of paragraphs that other programs anchor things to. */
  paragraphAnchorAttributes?: readonly string[]
  /** What the document itself is called, where that isn't the file's name. */
  documentName?: string
  /** Asked for the names of authors whom the document only numbers. */
  resolveAuthorNames?: LoadOptions['resolveAuthorNames']
  /** Seals every saved and exported document under the host's rules. */
  packageSecurity?: PackageSecurity
  /** "readonly" refuses edits until `setMode` allows them. */
  mode?: 'edit' | 'readonly'
  /** Switches tracking on in documents that don't track changes. */
  trackChanges?: boolean
  currentUser?: DocxUser

  /** Ids of the ribbon tabs to offer; all unless given. */
  ribbonTabs?: readonly string[]
  /** Entries that the host adds to context menus. */
  contextMenuItems?: HostMenu<HostMenuItem>
  /** What the host offers to do with a selection, beside it. */
  selectionMenu?: HostMenu<HostSelectionItem, MenuContext & { readonly place: SelectionPlace }>
  leftPanel?: boolean
  rightPanel?: boolean
  /** Panels to offer beside the outline; all unless given. */
  dockPanels?: readonly DockPanelId[]
  /** Panels of the host, whose content stands in the slot "dock-panel". */
  customDockPanels?: readonly HostDockPanel[]
  /** The side on which panels stand, by their ids; "right" unless given. */
  objectPanelPlacement?: Readonly<Record<string, 'left' | 'right'>>
  /** False takes the outline away; the left side is there for other panels then. */
  showOutline?: boolean
  showStylePanel?: boolean
  /** False takes away the commands for the measures of pages. */
  showPageSetup?: boolean
  /** False takes away the panel of content controls. */
  contentControls?: boolean
  /** Where `rightPanelOpen` doesn't say it. */
  defaultDockOpen?: boolean
  contentControlsOpen?: boolean
  /** What the status bar says of saving, where the host knows better; null says nothing. */
  saveStatus?: { readonly label: string; readonly tone?: StatusBarItem['tone'] } | null
  /** CSS pixels. */
  navigationWidth?: number
  inspectorWidth?: number

  /** How the document opens: as pages, as one long text, or to be read. */
  layout?: 'reading' | 'print' | 'web'
  view?: 'print' | 'web'
  pageLayout?: 'single' | 'multiple'
  /** A factor. */
  zoom?: number
  /** False keeps that zoom where a page is wider than the window. */
  autoFit?: boolean
  /** Room that a fitted page keeps at each side. CSS pixels. */
  fitGutter?: number
  singlePage?: boolean
  webViewportMinHeight?: number
  showRuler?: boolean
  renderHeaders?: boolean
  renderFooters?: boolean
  autoCorrect?: boolean
  clipboardAdapters?: readonly ClipboardAdapter[]
  /** Pages of these blocks are drawn although nobody sees them. */
  forceRenderBlockIds?: readonly string[]
  /** Paints blocks as zones of a kind, such as "zone-edit", are painted. Blocks with one key belong together. */
  blockDecorations?: ReadonlyMap<string, { readonly kind: string; readonly zoneKey?: string }>
  showBookmarks?: boolean
  /** People are asked unless given. */
  showHiddenText?: boolean
  /** Marks what content controls protect from changes. */
  showLockMarks?: boolean
  contentControlPresentation?: ContentControlPresentationOptions
  /** What the host paints over the cells of tables. */
  cellPresentation?: CellPaintProvider
  /** False shows the text as if all tracked changes were accepted. */
  showChanges?: boolean
  showComments?: boolean
  showContentControlAppearance?: boolean
  /** False leaves the frames of content controls out of what readers may switch. */
  showContentControlAppearanceAction?: boolean
  equations?: boolean
  references?: boolean
  /** Words citations and bibliographies in place of the built-in styles. */
  citationProcessor?: HostCitationProcessors | null
  /** Fills the content controls that are bound to data. */
  contentControlDataProvider?: BindingDataProvider

  /** The host's own way to choose a picture; nothing when none was chosen. */
  imagePicker?: (() => Promise<File | Blob | null | undefined>) | null

  /** The editors of files inside of a document; without them such files open beside it. */
  embeddedEditors?: EditorServices['loadEditor']

  /** Shown beside the document: an older one to compare with, or the text that it translates. */
  comparisonSource?: DocxSource | null
  comparisonDocumentName?: string
  /** "review" unless given. */
  comparisonMode?: 'review' | 'translation'
  translationUnits?: readonly TranslationUnit[]

  /** Finds mistakes of spelling and grammar, which stand in the panel "Check". */
  spellcheckProvider?: SpellcheckProvider

  /** Parts of the document and what may be done there; all else may only be read. */
  zones?: HostZoneConfig
  /** The same in the words of the document's own policy, unless there are zones. */
  reviewPolicy?: ReviewPolicy | null
  /** Headings, tables and pictures can be made zones. */
  zoneMode?: boolean

  /** False takes away comments and all that is done with them. */
  comments?: boolean
  /** Offers no comments to readers of a document without any. */
  autoHideEmptyComments?: boolean
  /** Whom comments can mention, and who hears of new ones. */
  commentHost?: Pick<CommentHost<'docx'>, 'mentions'> & {
    readonly commentSubmitted?: (submission: CommentSubmission) => unknown
  }
  /** People, assignments and notifications around comments. */
  commentCollaboration?: CommentCollaborationAdapter
  /** What may be done with a comment; everything unless it says no. */
  commentActions?: CommentPermissionHook
  /** Asked before a thread is added. */
  commentThreadAdmission?: CommentThreadAdmission
  /** Whether threads stand beside the pages as cards, for all or for each. */
  commentThreadCards?: boolean | ((thread: WordComment) => boolean)

  autoSave?: boolean
  /** When to ask about what the list of issues has; never by default. */
  issuePreflight?: 'off' | 'save' | 'save-and-export'
  /** Milliseconds after the last change. */
  autoSaveDelay?: number
  /** What the host lends to connected applications; its members take precedence over the three below. */
  aiOptions?: WordAiHostOptions
  /** `aiAction` is asked for each change of a connected application before any is made. */
  permissions?: { readonly aiAction?: WordAiHostOptions['permission'] }
  /** Reads files for connected applications, by paths that only the host understands. */
  resolveAiResource?: WordAiHostOptions['resolveResource']
  /** `maxAiInsertedTextLength`: UTF-16 units that one call of a connected application may bring. */
  limits?: { readonly maxAiInsertedTextLength?: number }
  /** What one file may take that connected applications read or write, or that is sent to others who edit the document. */
  resourceMemoryBudgetBytes?: number
}

/** For `withDefaults`, of what editor and viewer both take. */
export const docxViewDefaults = {
  ...documentDefaults,
  leftPanelOpen: undefined,
  commentsOpen: undefined,
  source: null,
  modelValue: null,
  src: null,
  leftPanel: true,
  rightPanel: true,
  contentControlsOpen: undefined,
  showHiddenText: undefined,
  saveStatus: undefined,
  navigationWidth: 252,
  zoom: 1,
  webViewportMinHeight: 374,
  autoFit: true,
  showRuler: true,
  showOutline: true,
  showStylePanel: true,
  showPageSetup: true,
  contentControls: true,
  showChanges: true,
  renderHeaders: true,
  renderFooters: true,
  autoCorrect: true,
  showContentControlAppearance: true,
  showContentControlAppearanceAction: true,
  commentThreadCards: true,
  zoneMode: undefined,
  equations: true,
  references: true,
  compareDismissible: true,
} as const

/** For `withDefaults` of the editor. */
export const docxDefaults = {
  ...docxViewDefaults,
  ...panelDefaults,
  defaultDockOpen: undefined,
  inspectorWidth: 304,
  showComments: true,
  compareHighlight: true,
  compareSyncScroll: true,
  compareWordLevel: true,
} as const

export interface DocxEditorEvents extends DocumentEvents, PanelEvents {
  /** A version stands beside the document. */
  versionCompared: [differences: readonly DescribedDiff[], version: DocumentVersion]
  loaded: [snapshot: WordEditorSnapshot]
  change: [transaction: WordTransaction]
  transaction: [transaction: WordTransaction]
  selectionChange: [selection: WordSelection | null]
  /** Another control is worked with, or lies under the pointer, while the host gives controls their look. */
  contentControlViewChange: [change: ControlViewChange]
  contentControlPresentationError: [failure: ControlPresentationFailure]
  /** With a listener, the labels of controls no longer open their panel. */
  clickContentControl: [click: ContentControlClick]
  pointerHit: [hit: PointerHit]
  modeChange: [mode: 'edit' | 'readonly']
  /** Whoever prevents the event's default shows a menu of their own. */
  outlineContextMenu: [press: { readonly item: OutlineHeading; readonly event: MouseEvent }]
  /** An edit met a locked content control. */
  lockedEditRejected: [edit: LockedEdit]
  contentControlDataApplied: [result: AppliedBindings]
  contentControlDataError: [error: unknown]
  saving: []
  saved: [file: Blob]
  saveError: [error: Error]
  translationUnitFocus: [focus: { readonly unit: TranslationUnit; readonly source: 'hover' | 'click' }]
  commentSubmitted: [submission: CommentSubmission]
  /** A host's service for comments failed. The document isn't touched by it. */
  commentCollaborationError: [error: Error]
  /** The pointer came to a comment or its text, or left them. */
  commentHover: [comment: { readonly id: string } | undefined]
  activeCommentChange: [comment: { readonly id: string } | undefined]
  /** The saved file. */
  'update:modelValue': [file: Blob]
  'update:zones': [zones: HostZoneConfig]
  'update:contentControlsOpen': [open: boolean]
  'update:navigationWidth': [pixels: number]
  'update:inspectorWidth': [pixels: number]
  'update:pageLayout': [layout: 'single' | 'multiple']
  'update:showBookmarks': [shown: boolean]
  'update:showLockMarks': [shown: boolean]
  'update:showContentControlAppearance': [shown: boolean]
  'update:compareHighlight': [marked: boolean]
  'update:compareWordLevel': [single: boolean]
  'update:compareContentOnly': [only: boolean]
  'update:compareSyncScroll': [together: boolean]
}

export type DocxEditorEmit = <Event extends keyof DocxEditorEvents>(
  event: Event,
  ...payload: DocxEditorEvents[Event]
) => void
