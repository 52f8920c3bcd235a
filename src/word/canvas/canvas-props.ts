import type { PressedText } from './mapping/pressed-text'
import type { MathCaret } from '@/text/equations'
import type { ClipboardAdapter } from '@/ui/canvas'
import type {
  DocxCommand,
  FieldStop,
  PictureNode,
  TextFormat,
  TextRange,
  WordDocument,
  WordPosition,
  WordSelection,
} from '@/word/model'
import type { FontLineMetrics, LayoutPage } from '@/word/layout'
import type { ListMarkers } from './pages/seen-numbers'
import type {
  CellPaintProvider,
  ContentControlPresentationProvider,
  ExtendedChartLayout,
  NonPrintingCharacters,
  RevisionMarkupOptions,
} from '@/word/render'

type PictureReference = Pick<PictureNode, 'src' | 'assetId' | 'relationshipId' | 'partPath'>

export interface TextHighlight {
  readonly blockId: string
  readonly start: number
  readonly end: number
  readonly kind: string
  /** The one that the person is at. */
  readonly active?: boolean
}

/** A place that the host points at. */
export type LocatorTarget = { readonly variant?: string } & (
  | { readonly range: TextRange }
  | { readonly cellId: string }
  | { readonly blockIds: readonly string[] }
)

/** What another person has selected, and the blocks that nobody else can change meanwhile. */
export interface PresenceEntry {
  readonly peer: { readonly participantId: string; readonly name?: string; readonly color?: string }
  readonly range?: TextRange
  readonly collapsed: boolean
  readonly heldBlockIds?: readonly string[]
}

/** Cells that the handles of a table, or the arrow keys, pick. */
export interface TableRange {
  readonly tableId: string
  readonly kind: 'cell' | 'row' | 'column' | 'table'
  readonly anchorCellId?: string
  readonly focusCellId?: string
  readonly anchorIndex?: number
  readonly focusIndex?: number
  readonly additiveObjectIds?: readonly string[]
}

export interface MathSlot {
  readonly mathId: string
  readonly blockId: string
  readonly runId: string
  /** Characters of the run before the place that was pressed. */
  readonly offset: number
}

/** Where somebody types in an equation. */
export interface EquationCaret {
  readonly mathId: string
  readonly caret: MathCaret
}

export type MathOperation =
  | { readonly type: 'insert'; readonly text: string }
  /** Enter goes on behind the equation, below one that has its own line. */
  | { readonly type: 'backspace' | 'deleteForward' | 'leave' | 'enter' }
  /** By a sign, by a line, by a slot, or to the ends of the line. */
  | { readonly type: 'move' | 'moveLine' | 'moveSlot' | 'moveEnd'; readonly delta: 1 | -1 }

export interface WordCanvasProps {
  clipboardAdapters?: readonly ClipboardAdapter[]
  /** Another record after every change. */
  document?: WordDocument
  mode?: 'edit' | 'readonly'
  /** The body can't be changed, while headers, footers and notes may. */
  bodyInputReadonly?: boolean
  selection?: WordSelection | null
  /** The caret is brought into view each time that this rises. */
  caretCalls?: number
  /** What scrolls, where the text is part of a page: the canvas itself if nothing else is named. */
  scroller?: () => HTMLElement | null | undefined
  /** Typed text gets it. */
  typingFormat?: TextFormat
  equationsEnabled?: boolean
  /** Keys go to this equation, which is selected. */
  equationCaret?: EquationCaret | null
  /** What is written goes into the selected object, by `objectText`, and not beside it. */
  objectTakesText?: boolean
  mathViewMode?: 'professional' | 'linear'
  /** One page at a time, however wide the window is. */
  singlePage?: boolean
  /** A factor. */
  zoom?: number
  view?: 'print' | 'web'
  pageLayout?: 'single' | 'multiple'
  /** CSS pixels. */
  webViewportMinHeight?: number
  /** Pages of these blocks are drawn and shown, wherever they are. */
  forceRenderBlockIds?: readonly string[]
  /** Only these blocks are shown, with so many more around each (1 unless given). The others are folded. */
  focusReview?: { readonly blockIds: readonly string[]; readonly contextBlocks?: number }
  /** Also while another page is looked at. */
  drawsFirstPage?: boolean
  renderAllPages?: boolean
  /** First index, and the one after the last. */
  renderPageWindow?: readonly [number, number]
  /** Which side of a comparison this is. */
  contentControlSource?: 'current' | 'original'
  selectedContentControlId?: string | null
  /** The look of content controls and cells, where the host has a say in it. */
  contentControlPresentation?: ContentControlPresentationProvider
  cellPaint?: CellPaintProvider
  cropPictureId?: string | null
  activeGeneratedListId?: string | null
  /** Goes on from the last field of a text, or from its first, in the text around it. Answers whether there is one. */
  leaveFields?: (step: 1 | -1) => boolean
  /** The text stands within that of another document, whose pages its fields name: they say what is stored. */
  isWithinText?: boolean
  renderHeaders?: boolean
  renderFooters?: boolean
  showRuler?: boolean
  showContentControlAppearance?: boolean
  showBookmarks?: boolean
  autoCorrect?: boolean
  /** Objects can be selected by a click although nothing can be changed. */
  readonlyObjectSelection?: boolean
  styleGuideNumbers?: ReadonlyMap<string, number>
  styleGuideColors?: ReadonlyMap<string, string>
  styleSelectedBlockIds?: readonly string[]
  revisionDisplayMode?: 'simple' | 'all' | 'none' | 'original'
  revisionMarkup?: RevisionMarkupOptions
  activeRevisionId?: string | null
  textHighlights?: readonly TextHighlight[]
  locatorHighlights?: readonly LocatorTarget[]
  presence?: readonly PresenceEntry[]
  editingNote?: { readonly kind: 'footnote' | 'endnote'; readonly id: string; readonly pressed?: PressedText } | null
  /** Which characters without a shape are marked; none unless given. */
  nonPrinting?: Readonly<NonPrintingCharacters>
  /** The address of a picture's bytes. Another function once more pictures can be shown. */
  pictureUrl?: (picture: PictureReference, partPath?: string) => string | undefined
  /** What a copy for other editors takes along of the package: without it, charts are written anew and pictures stay. */
  copiedParts?: CopiedParts
  fontLineMetrics?: FontLineMetrics
  /** Numbers lists anew where tracked changes hide items; without it they keep the numbers of the whole document. */
  listMarkers?: ListMarkers
  /** Draws charts of the newer kinds; without it their stored pictures are shown. */
  extendedCharts?: ExtendedChartLayout
}

export interface CopiedParts {
  /** The text of a part. */
  text(path: string): string | undefined
  /** A picture as a data address. */
  picture(picture: PictureReference, partPath?: string): string | undefined
}

export interface HeaderFooterRegion {
  readonly kind: 'header' | 'footer'
  readonly sectionId: string
  readonly pageIndex: number
  /** Which of the section's headers or footers the page shows. */
  readonly variant: 'default' | 'first' | 'even'
}

/** Pages with the document that they were made of. */
export interface LaidOutDocument {
  readonly document: WordDocument
  readonly pages: readonly LayoutPage[]
}

export interface WordCanvasEvents {
  selectionChange: [selection: WordSelection | null]
  /** All commands of one gesture, in order. */
  write: [commands: readonly DocxCommand[]]
  /** The page counts from 1. */
  pageChange: [page: number, count: number]
  layoutChange: [layout: LaidOutDocument]
  viewportBlockChange: [blockId: string]
  paginationSettled: [revision: number]
  objectSelect: [nodeId: string, blockId: string, event: MouseEvent]
  mathEdit: [mathId: string, operation: MathOperation]
  objectText: [text: string]
  mathSlotSelect: [slot: MathSlot]
  /** The innermost one, by its label or by what is in it. */
  contentControlSelect: [contentControlId: string, event: MouseEvent]
  embeddedObjectActivate: [nodeId: string]
  formCheckBoxOptions: [fieldId: string]
  /** The field that comes next stands in a text box. */
  boxFieldSelect: [field: FieldStop]
  lockedEdit: [contentControlId: string]
  hyperlinkNavigate: [bookmark: string]
  tableRangeSelect: [range: TableRange]
  imagePaste: [
    paste: {
      readonly files: readonly File[]
      readonly at?: WordPosition
      readonly drawingId?: string
      /** Their pixels for each one of the page. */
      readonly density?: number
    },
  ]
  contextMenu: [event: MouseEvent]
  commentActivate: [commentId: string]
  headerFooterActivate: [region: HeaderFooterRegion]
  noteActivate: [
    note: {
      readonly kind: 'footnote' | 'endnote'
      readonly id: string
      /** Where its text was pressed. */
      readonly pressed?: PressedText
    },
  ]
  revisionActivate: [revisionId: string]
}

export type WordCanvasEmit = <Event extends keyof WordCanvasEvents>(
  event: Event,
  ...payload: WordCanvasEvents[Event]
) => void

/** What the parts of a canvas work with. Elements are there once it is mounted. */
export interface CanvasPorts {
  readonly props: Readonly<WordCanvasProps>
  readonly emit: WordCanvasEmit
  /** The element that scrolls. */
  root(): HTMLElement | undefined
  /** The element that is edited; it holds the pages. */
  host(): HTMLElement | undefined
}
