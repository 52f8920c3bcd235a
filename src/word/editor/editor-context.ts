import { type ComputedRef, inject, type InjectionKey, provide, type Ref, type ShallowRef } from 'vue'
import type { EditorI18nHolder, TextKey } from '@/ui/base'
import type { useEditorDialogs } from '@/ui/controls'
import type { StatusBarItem } from '@/ui/shell'
import type { HistoryTarget } from '@/ui/tools'
import type { DocumentFrameState, NoticeTone } from '@/ui/document'
import type { PersistenceWorkspace } from '@/ui/versions'
import type { DocxFonts } from '@/word/fonts'
import type { WordDocument } from '@/word/model'
import type { WordEditorController, WordEditorSnapshot } from '@/word/session'
import type { DocxEditorEmit, DocxEditorProps, DocxUser } from './editor-props'
import type { DocxCitations } from './citations/citations'
import type { DocxContentControls } from './controls/content-controls'
import type { DocxControlPresentation } from './controls/control-presentation'
import type { DocxEqualValues } from './controls/equal-values'
import type { DocxDrawings } from './drawings/drawings'
import type { DocxEquations } from './equations/equations'
import type { MenuCatalogs } from './formatting/menu-catalogs'
import type { ParagraphDialog } from './formatting/paragraph-dialog'
import type { ParagraphFormatting, SelectionFormat } from './formatting/paragraph-formatting'
import type { DocxTextEffects } from './formatting/text-effects'
import type { TextFormatting } from './formatting/text-formatting'
import type { DocxDocumentInfo } from './info/document-info'
import type { DocxCheckBoxes } from './insert/check-boxes'
import type { DocxClipboard } from './insert/clipboard'
import type { DocxEmbeddedObjects } from './insert/embedded-objects'
import type { InsertText } from './insert/insert-text'
import type { DocxIssues } from './issues/issues'
import type { DocxLists } from './lists/lists'
import type { DocumentOpening } from './loading/document-opening'
import type { DocxFind } from './navigation/find'
import type { DocxLocators } from './navigation/locators'
import type { DocxNavigation } from './navigation/outline'
import type { Reveal } from './navigation/reveal'
import type { DocxPrinting } from './output/printing'
import type { DocumentOutput } from './output/save'
import type { DocxPictures } from './pictures/pictures'
import type { DocxAuthorities } from './references/authorities'
import type { DocxGeneratedLists } from './references/generated-lists'
import type { DocxNoteSettings } from './references/note-settings'
import type { DocxReferences } from './references/references'
import type { DocxRegions } from './regions/regions'
import type { DocxReviewRounds } from './review-rounds/rounds'
import type { DocxAuthorColors } from './review/author-colors'
import type { DocxComments } from './review/comments'
import type { DocxZones } from './zones/zones'
import type { DocxCompare } from './review/compare'
import type { DocxRevisions } from './review/revisions'
import type { DocxSuggestionConflicts } from './review/suggestion-conflict'
import type { DocxTracking } from './review/tracking'
import type { DocxSections } from './sections/sections'
import type { SelectionActions } from './selection/selection'
import type { DocxSideBySide } from './side-by-side/side-by-side'
import type { DocxPanels } from './shell/dock-panels'
import type { DocumentStatisticsState } from './stage/document-statistics'
import type { HiddenTextChoice } from './stage/hidden-text'
import type { DocxReadingMode } from './stage/reading-mode'
import type { DocxViews } from './stage/view-modes'
import type { DocxZoom } from './stage/zoom'
import type { DocxStyles } from './styles/styles'
import type { DocxTables } from './tables/tables'
import type { WriteDispatch } from './writing/write-dispatch'

/** What every part of the editor builds on. */
export interface DocxEditorCore {
  readonly props: Readonly<DocxEditorProps>
  readonly emit: DocxEditorEmit
  readonly i18n: EditorI18nHolder
  tr(key: TextKey, parameters?: Readonly<Record<string, unknown>>): string
  /** How much of a list is shown. */
  countOf(shown: number, all: number): string
  readonly dialogs: ReturnType<typeof useEditorDialogs>
  /** Holds the document; changes go through the write dispatch. */
  readonly controller: WordEditorController
  /** The document, its selection and history at this moment. */
  readonly snapshot: Readonly<ShallowRef<WordEditorSnapshot>>
  /** The document as outline and lists were last made from it: a little behind while somebody types. */
  readonly analyzedDocument: Readonly<ShallowRef<WordDocument>>
  /** What the selected text and paragraphs have in common, with what waits to be typed. */
  readonly selectionFormat: ComputedRef<SelectionFormat>
  readonly editorRoot: ShallowRef<HTMLElement | undefined>
  readonly editorFileName: ComputedRef<string>
  /** Nothing can be changed. */
  readonly readonlySurface: ComputedRef<boolean>
  /** Text and looks can't be changed, though comments may be. */
  readonly isTextProtected: ComputedRef<boolean>
  /** Counts canvases: each document gets a fresh one, unless the view is kept. */
  readonly canvasDocumentKey: Readonly<Ref<number>>
  readonly statusItems: ComputedRef<readonly StatusBarItem[]>
  /** Current page and number of pages; 0 until they are laid out. */
  /** How often a change by a command or an undo has moved the caret: the pages then show it. */
  readonly caretCalls: ShallowRef<number>
  readonly pageStatus: ShallowRef<{ readonly current: number; readonly total: number }>
  /** The start page's picture is being taken. */
  readonly isPictured: ShallowRef<boolean>
  readonly historyTarget: HistoryTarget
  /** What all editors have around their document. */
  readonly frame: DocumentFrameState
  readonly persistence: PersistenceWorkspace
  /** The address of a picture's bytes. Another function once more pictures can be shown. */
  readonly pictureUrl: ShallowRef<WordEditorController['pictureUrl']>
  /** Line heights of the document's fonts. Another function once more of them have arrived. */
  readonly fontLineMetrics: DocxFonts['fontLineMetrics']
  /** Finds the document's fonts for exported files. */
  readonly exportFontResolver: DocxFonts['exportFontResolver']
  readonly resolveFonts: DocxFonts['resolveFonts']
  /** Families that the document names. */
  readonly documentFontFamilies: DocxFonts['documentFontFamilies']
  /** Under whom changes and comments are recorded. */
  readonly reviewUser: ComputedRef<Required<DocxUser>>
  /** Something typed waits for others to pause: it isn't in the document yet. */
  readonly isTypingKeptOut: ShallowRef<boolean>
  /** The name by which the others of a shared document know this person. */
  readonly sharedName: ShallowRef<string | undefined>
  /** By name, of all who work in a shared document now. */
  readonly presentColors: ShallowRef<ReadonlyMap<string, string>>
  /** Whether others are at work in a block of a shared document. */
  readonly isBlockTaken: ShallowRef<(id: string) => boolean>
  /** A new comment waits for others to pause where it belongs. */
  readonly isCommentWaiting: ShallowRef<boolean>
  /** An edit met a locked content control. */
  reportLockedEdit(contentControlId: string): void
  isDisposed(): boolean
  /** Gives the keyboard back to the text. */
  focusDocument(): void
  /** The same once a dialog has closed, unless another one stays open. */
  returnFocus(): void
  /** Says something at the edge of the pages. */
  /** Asks before a document with open issues leaves, when the host wants that. Answers whether it may. */
  confirmOutput(action: 'save' | 'export'): Promise<boolean>
  showClipboardStatus(message: string, tone?: NoticeTone): void
  /** Tells the person and the host; aborts are no failures. */
  reportFailure(reason: unknown): void
  /** Answers a test that stays true while this document is open. */
  captureDocumentOperation(): () => boolean
  newFile(): Promise<void>
  readonly shortcutHelpOpen: Ref<boolean>
  /** Goes to the field in which one types what to find. */
  find(): void
}

/** The state and the actions of one editor. Each part owns its members, and reads the others when it runs. */
export interface DocxEditorController
  extends
    DocxEditorCore,
    WriteDispatch,
    DocumentOpening,
    DocumentOutput,
    SelectionActions,
    ParagraphFormatting,
    ParagraphDialog,
    TextFormatting,
    DocxTextEffects,
    MenuCatalogs,
    DocxLists,
    DocxSections,
    InsertText,
    DocxCheckBoxes,
    DocxClipboard,
    DocxEmbeddedObjects,
    DocxTables,
    DocxPictures,
    DocxReferences,
    DocxCitations,
    DocxContentControls,
    DocxControlPresentation,
    DocxEqualValues,
    DocxGeneratedLists,
    DocxAuthorities,
    DocxNoteSettings,
    DocxRegions,
    DocxPrinting,
    DocxRevisions,
    DocxAuthorColors,
    DocxTracking,
    DocxComments,
    DocxZones,
    DocxCompare,
    DocxSideBySide,
    DocxReviewRounds,
    DocxSuggestionConflicts,
    DocxDocumentInfo,
    DocxIssues,
    DocxEquations,
    DocxDrawings,
    Reveal,
    DocxLocators,
    DocxNavigation,
    DocxFind,
    DocxPanels,
    DocxViews,
    DocxReadingMode,
    HiddenTextChoice,
    DocxZoom,
    DocumentStatisticsState {
  readonly styles: DocxStyles
}

export interface DocxEditorContext {
  readonly controller: DocxEditorController
  readonly emit: DocxEditorEmit
  readonly props: Readonly<DocxEditorProps>
}

const editorKey: InjectionKey<DocxEditorContext> = Symbol('quarnel-docx-editor-view')

export const provideDocxEditor = (context: DocxEditorContext): void => provide(editorKey, context)

/** Fails with the name of the component that stands outside of the editor. */
export function useDocxEditor(component: string): DocxEditorController {
  const context = inject(editorKey, undefined)
  if (!context) throw new Error(`${component} must be rendered inside DocxEditor`)
  return context.controller
}
