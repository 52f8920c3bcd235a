/*
 * Builds one editor as a single object that many parts fill and read. The object starts empty;
 * core members come first, then the parts, then the frame around the document, and only after that
 * is the first file opened. Changes go through the write dispatch to the session controller, whose
 * events come back to `followEvent`, which updates fonts, statistics and the caret and tells the
 * host. Many closures name constants that are declared further down, which works because they run
 * only after the set-up has passed those lines.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { failureText, fetchedAhead, personInitials, provideEditorTexts, type TextKey } from '@/ui/base'
import { useEditorDialogs } from '@/ui/controls'
import type { HistoryTarget } from '@/ui/tools'
import { type DocumentEmit, useDocumentFrame } from '@/ui/document'
import {
  type DocxCommand,
  paragraphsOf,
  stableStringify,
  tracksChanges,
  withTextChange,
  type WordPosition,
} from '@/word/model'
import { useDocxFonts } from '@/word/fonts'
import { WordEditorController, type WordEditorEvent, type WordTransaction } from '@/word/session'
import type { DocxEditorController } from './editor-context'
import type { DocxEditorEmit, DocxEditorProps } from './editor-props'
import { useDocxCitations } from './citations/citations'
import { useDocxContentControls } from './controls/content-controls'
import { useDocxControlPresentation } from './controls/control-presentation'
import { useDocxEqualValues } from './controls/equal-values'
import { useDocxDrawings } from './drawings/drawings'
import { useDocxEquations } from './equations/equations'
import { useDocxMenuCatalogs } from './formatting/menu-catalogs'
import { useDocxParagraphDialog } from './formatting/paragraph-dialog'
import {
  revisionsViewOf,
  type SelectionFormat,
  shownFormat,
  useDocxParagraphFormatting,
} from './formatting/paragraph-formatting'
import { useDocxTextEffects } from './formatting/text-effects'
import { isCollapsed, useDocxTextFormatting } from './formatting/text-formatting'
import { useDocxDocumentInfo } from './info/document-info'
import { useDocxCheckBoxes } from './insert/check-boxes'
import { useDocxClipboard } from './insert/clipboard'
import { useDocxEmbeddedObjects } from './insert/embedded-objects'
import { useDocxInsertText } from './insert/insert-text'
import { useDocxIssues } from './issues/issues'
import { useDocxLists } from './lists/lists'
import { useDocxDocumentState } from './loading/document-events'
import { useDocxOpening } from './loading/document-opening'
import { useDocxFind } from './navigation/find'
import { useDocxLocators } from './navigation/locators'
import { useDocxNavigation } from './navigation/outline'
import { useDocxReveal } from './navigation/reveal'
import { useDocxAutoSave } from './output/auto-save'
import { useDocxPrinting } from './output/printing'
import { useDocxOutput } from './output/save'
import { useDocxPictures } from './pictures/pictures'
import { useDocxAuthorities } from './references/authorities'
import { useDocxGeneratedLists } from './references/generated-lists'
import { useDocxNoteSettings } from './references/note-settings'
import { useDocxReferences } from './references/references'
import { useDocxRegions } from './regions/regions'
import { useDocxReviewRounds } from './review-rounds/rounds'
import { useDocxAuthorColors } from './review/author-colors'
import { useDocxComments } from './review/comments'
import { useDocxZones } from './zones/zones'
import { useDocxCompare } from './review/compare'
import { useDocxRevisions } from './review/revisions'
import { useDocxSuggestionConflicts } from './review/suggestion-conflict'
import { useDocxTracking } from './review/tracking'
import { useDocxSections } from './sections/sections'
import { useDocxSelection } from './selection/selection'
import { useDocxSideBySide } from './side-by-side/side-by-side'
import { useDocxPanels } from './shell/dock-panels'
import { useDocxStatusItems } from './shell/status-items'
import { useDocxDocumentStatistics } from './stage/document-statistics'
import { useDocxHiddenText } from './stage/hidden-text'
import { useDocxReadingMode } from './stage/reading-mode'
import { useDocxViews } from './stage/view-modes'
import { MAX_ZOOM, MIN_ZOOM, useDocxZoom } from './stage/zoom'
import { useDocxStyles } from './styles/styles'
import { useDocxTables } from './tables/tables'
import { docxTexts } from './texts'
import { createLockedEditReporter } from './writing/locked-edit'
import { textTargetOf } from './writing/text-target'
import { asError, useDocxWriteDispatch, type WriteDispatch } from './writing/write-dispatch'

/** A new reference shows its page at once, and other programs show what is stored. */
const makesReference = ({ type }: DocxCommand) => type === 'reference.insert' || type === 'reference.edit'

/**
 * Stands in for a missing or empty file name, and is also what the frame gets as the name of a
 * nameless document.
 */
const DEFAULT_NAME = 'Document.docx'

const loadDrawnFigures = fetchedAhead(() => import('./output/drawn-figures'))

/**
 * Builds the state and the actions of one editor, within the set-up of its root component. Each part is a function over
 * the whole, which it reads only when it runs, so their order doesn't matter.
 */
export function createDocxEditorController(
  props: Readonly<DocxEditorProps>,
  emit: DocxEditorEmit,
  find: () => void,
): DocxEditorController {
  // Parts receive this object before it is complete. A part may keep the reference and read
  // members later, but what it reads during its own set-up must have been assigned by then.
  const editor = {} as DocxEditorController
  const i18n = provideEditorTexts(docxTexts, props)
  const tr = (key: TextKey, parameters?: Readonly<Record<string, unknown>>) => i18n.value.t(key, parameters)
  const questions = useEditorDialogs(() => ({ locale: i18n.value.locale, theme: 'word' }))
  // The timer lets a closing dialog leave the page first. If another dialog is still there, or the
  // editor is gone, the focus stays where it is.
  const returnFocus = () =>
    void setTimeout(() => isDisposed || document.querySelector('[role="dialog"]') || editor.focusDocument())
  // Each question is wrapped with `finally`, so the keyboard goes back to the text whether the
  // question was answered or failed.
  const dialogs: typeof questions = {
    alert: (...question) => questions.alert(...question).finally(returnFocus),
    confirm: (...question) => questions.confirm(...question).finally(returnFocus),
    prompt: (...question) => questions.prompt(...question).finally(returnFocus),
    choice: (...question) => questions.choice(...question).finally(returnFocus),
    discardChanges: (...question) => questions.discardChanges(...question).finally(returnFocus),
  }
  const editorRoot = shallowRef<HTMLElement>()
  // `||` rather than `??`, so that an empty name gets the default, too.
  const editorFileName = computed(() => props.fileName || DEFAULT_NAME)
  const pageStatus = shallowRef({ current: 0, total: 0 })
  const caretCalls = shallowRef(0)
  // A plain variable, as nothing on screen depends on it; timers and guards read it when they run.
  let isDisposed = false

  // `readonly` wins over `mode`: with both `readonly` and `mode: 'edit'` the result is `readonly`.
  const usualMode = () => (props.readonly ? 'readonly' : (props.mode ?? 'edit'))
  const documentName = () => props.documentName ?? editorFileName.value
  // These options are read once. Later changes of name and mode reach the controller through the
  // watchers near the end; the id has no such watcher.
  const controller = new WordEditorController({
    documentName: documentName(),
    documentId: props.documentId ?? editorFileName.value,
    mode: usualMode(),
    ...(props.packageSecurity && { packageSecurity: props.packageSecurity }),
  })
  // Makes a new function at each call. A shallow ref notices only another value, so assigning the
  // same function again would leave pictures as they were drawn.
  const urlOf = (): WordEditorController['pictureUrl'] => (picture, partPath) =>
    controller.pictureUrl(picture, partPath)
  const pictureUrl = shallowRef(urlOf())
  const isTypingKeptOut = shallowRef(false)
  const sharedName = shallowRef<string>()
  const presentColors = shallowRef<ReadonlyMap<string, string>>(new Map())
  // Until it is replaced, no block counts as taken.
  const isBlockTaken = shallowRef<(id: string) => boolean>(() => false)
  const isCommentWaiting = shallowRef(false)
  // Both callbacks look up their targets late, since `retainingView` doesn't exist on the editor
  // yet.
  const state = useDocxDocumentState({
    controller,
    keepsCanvas: () => editor.retainingView.value,
    onEvent: (event) => followEvent(event),
  })
  const { snapshot } = state
  // Three sources can close the surface: the host's property, the mode of the session and the
  // state of the opening. `documentOpening` is declared below, so this mustn't be evaluated before
  // that line.
  const readonlySurface = computed(
    () => props.readonly === true || snapshot.value.mode === 'readonly' || documentOpening.isClosed.value,
  )
  // Protection counts only while it is enforced and has one of these three modes. With
  // `enforcement` true and mode `comments`, for example, the text is locked although
  // `readonlySurface` may be false.
  const isTextProtected = computed(() => {
    const { enforcement, mode } = snapshot.value.document.documentProtection ?? {}
    return readonlySurface.value || (enforcement === true && ['comments', 'readOnly', 'forms'].includes(mode ?? 'none'))
  })
  const reportError = (error: Error) => emit('error', error)
  // Needs `frame`, which is made near the end of the set-up, so it can't be called while the parts
  // are being built.
  const say = (message: string, tone: 'success' | 'warning' = 'success') => frame.tell(message, tone)

  // The first source that applies wins: an open text region, then selected shapes with text, then
  // the selection in the document. Without a selection the format is empty.
  const selectionFormat = computed((): SelectionFormat => {
    const region = editor.textRegion.value
    if (region?.snapshot.value) return region.format()
    const { document, selection } = snapshot.value
    const ofShapes = selection?.kind === 'object' ? editor.shapeTextFormat.value : undefined
    if (ofShapes) return ofShapes
    const format = selection ? shownFormat(document, selection, revisionsViewOf(editor)) : {}
    // A selection without a `kind` is one of text. Only a caret takes on the format that waits to
    // be typed, so bold chosen before typing shows at once, while a selected range shows just what
    // it contains.
    const isCaret = selection && (selection.kind ?? 'text') === 'text' && isCollapsed(selection)
    return isCaret ? (withTextChange(format, editor.typingTextFormat.value) as SelectionFormat) : format
  })

  const fonts = useDocxFonts({
    document: () => controller.getDocument(),
    resolver: () => props.fontResolver,
    documentId: () => props.documentId,
    embeddedFonts: () => controller.embeddedFonts(),
    onError: reportError,
  })
  /** Typing brings new characters at most, and deletion nothing. */
  const TYPING = ['text.insert', 'text.delete', 'selection.set', 'paragraph.split', 'paragraph.merge']
  // Keeps the fonts in step with the document at the lowest cost. A load and a history step ask
  // for a refresh, since either can bring other content. A transaction does so only if it holds a
  // command outside `TYPING`: an insertion with a paragraph split merely notes the typed text, and
  // one further command of another type brings the refresh.
  function followFonts({ type, transaction }: WordEditorEvent) {
    if (type === 'loaded') void fonts.refreshDocumentFonts(true)
    else if (type === 'history') void fonts.refreshDocumentFonts()
    else if (type === 'transaction' && transaction) {
      const commands = transaction.intents.map(({ command }) => command)
      for (const command of commands) if (command.type === 'text.insert') fonts.noteTypedText(command.text)
      if (commands.some((command) => !TYPING.includes(command.type))) void fonts.refreshDocumentFonts()
    }
  }

  // The name is the first that isn't empty among the document's revision settings, the host's
  // user, the shared name and a translated default. Without an id from the host the name serves as
  // the id. Initials are left out altogether when none can be found.
  const reviewUser = computed(() => {
    const { userName, userInitials } = editor.revisionMarkup.value
    const name = userName.trim() || props.currentUser?.name || sharedName.value || tr('docx.comments.editorUser')
    const initials = userInitials || props.currentUser?.initials || personInitials(name)
    return { id: props.currentUser?.id ?? name, name, ...(initials && { initials }) }
  })
  const lockedEdits = createLockedEditReporter({
    document: () => snapshot.value.document,
    root: () => editorRoot.value,
    emit: (edit) => emit('lockedEditRejected', edit),
  })
  // The person is told by title, else by tag, else by a general word, also when the control can't
  // be found. The reporter then gets the id for the host's event.
  function reportLockedEdit(id: string) {
    const { title, tag } = snapshot.value.document.contentControls.find((control) => control.id === id) ?? {}
    write.tellLocked(title || tag || tr('docx.contentControls.control'))
    lockedEdits.report(id)
  }
  const write: WriteDispatch = useDocxWriteDispatch({
    writePort: {
      // `withReviewRecord` may add commands to the one given. They then go in one transaction with
      // it; if nothing was added, the command is executed as it came.
      dispatchCommand(command, options) {
        const all = editor.withReviewRecord([command])
        return all.length > 1 ? controller.transact(all, options) : controller.execute(command, options)
      },
      dispatchCommands: (commands, options) => controller.transact(editor.withReviewRecord(commands), options),
      dispatchMany: (intents, options) => controller.dispatchSemanticIntents(intents, options),
    },
    // Asked for at the time of use, so that a changed name applies from the next edit on.
    currentUser: () => reviewUser.value,
    i18n,
    dialogs,
    onError: reportError,
    onLockedEdit: reportLockedEdit,
  })

  const documentOpening = useDocxOpening({
    controller,
    isReadOnly: () => readonlySurface.value,
    preservesView: () => props.preserveViewOnReload === true,
    // Put together anew when called, so the host's current properties count. Optional settings are
    // left out rather than passed as undefined.
    loadOptions: () => ({
      documentName: documentName(),
      ...(props.resolveAuthorNames ? { resolveAuthorNames: props.resolveAuthorNames } : {}),
      ...(props.autoConvertAltChunks ? { autoConvertAltChunks: true } : {}),
      ...(props.paragraphAnchorAttributes ? { paragraphAnchorAttributes: props.paragraphAnchorAttributes } : {}),
    }),
    locale: () => i18n.value.locale,
    // The old page count mustn't stand while another document is on its way; 0 means not laid out
    // yet.
    onOpening: () => (pageStatus.value = { current: 0, total: 0 }),
    // Brings the editor into its first state for a loaded document: statistics, view, caret and
    // tracking, and then the news for the host.
    onLoaded(loaded, { isBeside, isAgain }) {
      const { document } = loaded
      editor.refreshStatistics()
      // A view that is kept holds on to its place, zoom and panels; only a fresh one is reset.
      if (!editor.retainingView.value) {
        editor.viewportBlockId.value = undefined
        editor.resetZoom()
        editor.arrangePanelsFor(editor.outline.value.length)
      }
      // A document without a selection gets a caret at its very start. An existing selection
      // stays, and a document without paragraphs gets none.
      const [first] = paragraphsOf(document)
      if (first && !snapshot.value.selection) {
        const start = { blockId: first.id, offset: 0 }
        // The source `system` keeps `followEvent` from treating this as something a person did, so
        // the pages don't follow the caret.
        editor.applyChange({ type: 'selection.set', selection: { anchor: start, focus: start } }, { source: 'system' })
      }
      // Only switches tracking on. A document that tracks already needs no command, and one that
      // can't be changed gets none.
      if (props.trackChanges && !document.trackChanges && !readonlySurface.value) {
        editor.applyChange({ type: 'tracking.set', enabled: true }, { source: 'system' })
      }
      frame.loaded(() => emit('loaded', loaded))
      // Hidden text stays as visible as it was in the same document.
      if (!isBeside && !isAgain) editor.considerHiddenText()
      // The layout wished for by the host applies to a newly opened document. One that is loaded
      // again, or beside, keeps the layout chosen meanwhile.
      if (props.layout === 'reading' && !isBeside && !isAgain) editor.setLayout('reading')
    },
    describeFailure: (error) => failureText(i18n.value, error, 'docx'),
    onError: reportError,
    onProgress: (progress) => emit('progress', progress),
  })
  const { opening } = documentOpening

  /** The pages show where somebody's change left the caret. One that was in view stays there anyway. */
  function followCaret({ commands, beforeSelection, afterSelection, affectedNodeIds }: WordTransaction) {
    // Moving the selection alone is no change to follow. An empty list of commands ends here as
    // well, because `every` is true for it.
    if (!afterSelection || commands.every(({ type }) => type === 'selection.set')) return
    // What was dropped lies under the pointer.
    if (commands.some(({ type }) => type === 'drawing.move')) return
    const { anchor, focus } = afterSelection
    const isHistory = commands.some(({ type }) => type.startsWith('history.'))
    if (anchor.blockId !== focus.blockId) {
      // What reaches over several paragraphs, such as the whole text, has no place of its own. But a step may bring it back
      // where nobody is.
      const placeOf = ({ blockId }: WordPosition) =>
        paragraphsOf(snapshot.value.document).findIndex(({ id }) => id === blockId)
      // Sorted, since a selection may run backwards. With the anchor in paragraph 7 and the focus
      // in paragraph 4, the range is 4 to 7: an undo by someone whose caret was in 5 moves
      // nothing, but from 9 it goes on below. Without a former selection the place is -1.
      const [from, to] = [placeOf(anchor), placeOf(focus)].toSorted((a, b) => a - b)
      const before = beforeSelection ? placeOf(beforeSelection.focus) : -1
      if (!isHistory || (from! <= before && before <= to!)) return
    }
    // Also true without a former selection, which is why the next line may read `beforeSelection`
    // without a check.
    const isElsewhere = beforeSelection?.focus.blockId !== focus.blockId
    // A step that takes back what an application did far away leaves the caret in its line.
    const isMoved = isElsewhere || (!isHistory && beforeSelection.focus.offset !== focus.offset)
    // A break counts even if block and offset are the same as before.
    const isBrokenOff = commands.some(({ type }) => type === 'break.insert' || type === 'section.insert')
    // An equation grows where its caret stands, which leaves the place in the text alone.
    const isInEquation = commands.some(({ type }) => type === 'math.edit')
    // Stays undefined for text and for an object selection without ids. Only a history step goes
    // to the object itself.
    const [objectId] = afterSelection.kind === 'object' ? (afterSelection.objectIds ?? []) : []
    // It may stand far from its place in the text.
    if (isHistory && objectId !== undefined) return void editor.revealInlineObject(objectId, focus.blockId)
    // For a history step within the same block, a changed offset isn't enough: the block must be
    // among those the step affected. The number itself means nothing; its change is the signal.
    if (isMoved || isBrokenOff || isInEquation || (isHistory && affectedNodeIds.includes(focus.blockId)))
      caretCalls.value++
  }

  /** Where the text is seen as it was, one wouldn't see what one writes there. */
  function showOwnChange({ commands }: WordTransaction) {
    // Leaves the view alone unless it shows the original while changes are being tracked. Without
    // tracking, new text isn't a recorded change.
    if (editor.revisionDisplayMode.value !== 'original' || !tracksChanges(snapshot.value.document)) return
    // Commands are told apart by their prefix: `text.insert` switches the view to `all`,
    // `selection.set` and `tracking.set` don't.
    const isOnText = ({ type }: DocxCommand) => !/^(?:selection|comment|revision|tracking)\./.test(type)
    if (commands.some(isOnText)) editor.revisionDisplayMode.value = 'all'
  }

  // Receives each event of the session and spreads it. Several of the checks can apply to one
  // event, so they are separate statements and not a chain.
  function followEvent(event: WordEditorEvent) {
    const { type, transaction } = event
    followFonts(event)
    // A new function makes pictures ask for their addresses again once there are more bytes to
    // show.
    if (type === 'media' || type === 'loaded') pictureUrl.value = urlOf()
    // These events carry no change to count from, so the statistics are refreshed, while a
    // transaction below hands over what it changed.
    if (type === 'history' || type === 'saved') editor.refreshStatistics()
    if (type === 'mode') emit('modeChange', event.snapshot.mode)
    if (type === 'selection') emit('selectionChange', event.snapshot.selection)
    if (type === 'transaction' && transaction) {
      editor.updateStatistics(transaction)
      // Changes by the application or by others neither switch the view nor move the pages away
      // from the reader.
      if (transaction.source === 'user') {
        showOwnChange(transaction)
        followCaret(transaction)
      }
      // This applies to any source. The revision goes along to tell which state of the document
      // the numbering was asked for.
      if (transaction.commands.some(makesReference)) void editor.numberGeneratedLists([], transaction.revision)
    }
    // All three kinds of event count as a change for the frame and for automatic saving, but only
    // a transaction is reported to the host with `change` and `transaction`, both with the same
    // content.
    if (type === 'transaction' || type === 'history' || type === 'embeddedObject') {
      frame.changed(() => {
        if (type !== 'transaction' || !transaction) return
        emit('change', transaction)
        emit('transaction', transaction)
      })
      if (props.autoSave) autoSave.scheduleAutoSave()
    } else frame.notifyHost()
  }

  // Undo and redo share this path, because a text region may be open whose text the step changes,
  // removes or leaves alone. Afterwards the region follows the step or is closed, and the pages go
  // to the caret.
  const history = (type: 'history.undo' | 'history.redo') => {
    const { value: region } = editor.textRegion
    // Compares the open text by its serialized content. Without a region it yields undefined both
    // times, which counts as unchanged, so `followStep` is reached only with a region.
    const textNow = () => region && stableStringify(editor.openText(snapshot.value.document))
    // Pending text has to be in the document before the history is asked, or the step would pass
    // over what was typed last.
    region?.handOver()
    const { canUndo, canRedo } = snapshot.value.history
    // Buttons that don't know it are pressed once more than there are steps.
    if (!(type === 'history.undo' ? canUndo : canRedo)) return
    // Taken after the handover; otherwise the text just handed over would look like the work of
    // the step.
    const before = textNow()
    // Where the person is now, which can differ from where the step was made. It replaces the
    // step's own former selection when the caret is followed.
    const { selection: leftPlace } = snapshot.value
    try {
      const step = editor.applyChange({ type } as DocxCommand)
      const { document, selection } = snapshot.value
      const isGone = region && editor.openText(document) === 'gone'
      const shapeId = editor.editedShape.value?.nodeId
      const isOnShape = shapeId !== undefined && selection?.kind === 'object' && selection.objectIds?.includes(shapeId)
      // The step changed nothing in the open shape text and didn't select that shape either, so it
      // happened somewhere else in the document.
      const isElsewhere = textNow() === before && shapeId !== undefined && !isOnShape
      // The region has to be cleared before `focusDocument` runs, as that would give the keyboard
      // back to an open region.
      if (isGone || isElsewhere) {
        // The person goes on where the step was.
        editor.textRegion.value = undefined
        editor.editedShape.value = undefined
        editor.openNote.value = undefined
        editor.focusDocument()
      } else if (textNow() !== before) region!.followStep()
      // Since the step was made, people may have gone elsewhere.
      if (step && !editor.textRegion.value) followCaret({ ...step, beforeSelection: leftPlace ?? null })
    } catch {
      // The status bar says why.
    }
  }
  // The same object serves the editor's core and the frame, so both take the path above.
  const historyTarget: HistoryTarget = {
    canUndo: () => snapshot.value.history.canUndo,
    canRedo: () => snapshot.value.history.canRedo,
    undo: () => history('history.undo'),
    redo: () => history('history.redo'),
  }

  const core = {
    props,
    emit,
    i18n,
    tr,
    countOf(shown: number, all: number) {
      // Writes both numbers in the way of the current language.
      const number = (value: number) => i18n.value.number(value)
      return tr('docx.dock.shownOf', { count: number(shown), total: number(all) })
    },
    dialogs,
    controller,
    snapshot,
    analyzedDocument: state.analyzedDocument,
    canvasDocumentKey: state.canvasDocumentKey,
    selectionFormat,
    editorRoot,
    editorFileName,
    readonlySurface,
    isTextProtected,
    pageStatus,
    isPictured: shallowRef(false),
    caretCalls,
    historyTarget,
    pictureUrl,
    fontLineMetrics: fonts.fontLineMetrics,
    exportFontResolver: fonts.exportFontResolver,
    documentFontFamilies: fonts.documentFontFamilies,
    resolveFonts: fonts.resolveFonts,
    reportLockedEdit,
    reviewUser,
    isTypingKeptOut,
    sharedName,
    presentColors,
    isBlockTaken,
    isCommentWaiting,
    // A function, because `Object.assign` would copy the value of the moment and later readers
    // would never see it change.
    isDisposed: () => isDisposed,
    // The keyboard goes to the innermost thing being edited: an open text region, then an open
    // drawing, then the document.
    focusDocument() {
      if (editor.textRegion.value) return editor.textRegion.value.focus()
      // While the shapes of a drawing are edited, keys belong to them.
      const place = editor.openDrawing.value
        ? '.qrn-kit-docx-drawing-elements [data-ui-drawing-canvas]'
        : '.qrn-kit-docx-word-canvas__document'
      const surface = editorRoot.value?.querySelector<HTMLElement>(place)
      // Focusing would otherwise scroll the pages. Nothing happens if the surface isn't rendered.
      surface?.focus({ preventScroll: true })
    },
    returnFocus,
    showClipboardStatus: say,
    shortcutHelpOpen: ref(false),
    find,
    reportFailure(reason: unknown) {
      const error = asError(reason)
      // Cancelling shows up either as a name or as a code, and both end here in silence.
      if (error.name === 'AbortError' || error.code === 'Aborted') return
      say(failureText(i18n.value, error, 'docx'), 'warning')
      reportError(error)
    },
    // Keeps the signal of the present opening and compares it later. Work that waits for
    // something, such as an export, can ask the test afterwards and drop its result if another
    // document has been opened or the editor is gone.
    captureDocumentOperation() {
      const signal = opening.signal()
      return () => !isDisposed && opening.signal() === signal
    },
    // Asks only if there are unsaved changes. The editor doesn't empty itself: the host gets the
    // event and supplies the new document.
    async newFile() {
      if (snapshot.value.dirty && !(await dialogs.discardChanges())) return
      emit('newFile')
    },
  }
  // The core has to be in place before the parts below are created, as they are handed this
  // object.
  Object.assign(editor, core)

  const autoSave = useDocxAutoSave({
    isDirty: () => snapshot.value.dirty,
    delay: () => props.autoSaveDelay ?? 1200,
    save: () => output.saveUnattended(),
  })
  // Answers true without a question if the check is off, set for the other action, or finds no
  // issues. With `issuePreflight` as `save`, an export counts 0 issues and goes on. Whoever
  // declines is shown the list of issues.
  async function confirmOutput(action: 'save' | 'export') {
    const { issuePreflight = 'off' } = props
    const isAsked = issuePreflight === 'save-and-export' || issuePreflight === action
    const count = isAsked ? editor.issues.value.length : 0
    if (count === 0) return true
    const goesOn = await dialogs.confirm(tr('docx.output.issues', { count }), {
      confirmLabel: tr(`docx.output.${action}Anyway`),
      cancelLabel: tr('docx.output.showIssues'),
    })
    if (!goesOn) editor.openDock('issues')
    return goesOn
  }
  const output = useDocxOutput({
    controller,
    // Typed text that is still kept out of the document counts as unsaved, although the snapshot
    // doesn't know about it.
    isDirty: () => snapshot.value.dirty || isTypingKeptOut.value,
    fileName: () => editorFileName.value,
    emit,
    exportPdf: async (options) => (await editor.exportPdf(options)).blob,
    // The code for drawing figures is a module of its own that is awaited here, and it gets the
    // whole editor to draw from.
    async drawFigures(page) {
      const { withDrawnFigures } = await loadDrawnFigures()
      return withDrawnFigures(page, editor)
    },
    // Text in an open region must be in the document before the file is written, or it would be
    // missing there.
    commitPendingInput: () => editor.handOverText(),
    renumberBeforeSaving: () => editor.renumberBeforeSaving(),
    confirm: confirmOutput,
    confirmLostReview: () =>
      dialogs.confirm(tr('docx.output.reviewLost'), { confirmLabel: tr('docx.output.saveAnyway') }),
    onDownload: (fileName) => say(tr('docx.output.downloadStarted', { fileName })),
    onSaved(file) {
      frame.saved(file)
      // After a successful save, earlier failed attempts no longer count.
      autoSave.resetAutoSaveAttempts()
    },
    onFailure: (error, hasHostHeard) => frame.failToSave(error, hasHostHeard),
  })

  // These parts take single functions instead of the whole editor. Spreading copies their members,
  // so where two parts had a member of the same name, the later one would win.
  Object.assign(editor, {
    ...write,
    ...documentOpening,
    ...output,
    confirmOutput,
    ...useDocxDocumentStatistics(() => snapshot.value.document),
    ...useDocxMenuCatalogs(tr, () => selectionFormat.value),
    ...useDocxParagraphDialog(
      () => selectionFormat.value,
      (format) => editor.applyParagraphFormat(format),
      () => i18n.value.locale,
    ),
    ...useDocxViews(props, emit, {
      onLayoutChange(isOtherView) {
        // The place is noted before zoom and layout change, since afterwards other blocks may be
        // in view.
        const top = editor.viewportBlockId.value
        const written = snapshot.value.selection?.focus.blockId
        const isWritten = written !== undefined && editor.isBlockSeen(written)
        editor.scheduleAutomaticZoom()
        if (!isOtherView) return
        // If the caret was in sight, its block is shown again; otherwise the block that was at the
        // top returns there. Someone who had scrolled away from the caret thus keeps reading where
        // they were.
        if (isWritten) void editor.revealBlock(written)
        else if (top !== undefined) void editor.revealBlock(top, 'top')
      },
      isReadonly: () => readonlySurface.value,
    }),
    ...useDocxZoom({
      // Zoom is a factor here, so 1 is the full size.
      wantedZoom: () => props.zoom ?? 1,
      view: () => editor.localView.value,
      fits: () => props.autoFit !== false,
      gutter: () => props.fitGutter,
      isShared: () => editor.comparedOriginal.value !== undefined,
      sections: () => snapshot.value.document.sections,
      activeSection: () => editor.activeSection.value,
    }),
    ...useDocxPanels({
      props,
      emit,
      tr,
      isReadonly: () => readonlySurface.value,
      hasComments: () => editor.commentsAvailable.value,
      root: () => editorRoot.value,
      fitPages: () => editor.scheduleAutomaticZoom(),
    }),
  } satisfies Partial<DocxEditorController>)
  // First: what is typed in a note takes the commands of many others.
  Object.assign(editor, useDocxRegions(editor))
  // Made once the regions are on the editor, and shared by the parts for paragraphs, letters,
  // lists and insertions.
  const textTarget = textTargetOf(editor)
  // `satisfies` checks the names and types of these members, but not that the controller is
  // complete: the cast at the start hides a forgotten part.
  Object.assign(editor, {
    styles: useDocxStyles(editor),
    ...useDocxSelection(editor),
    ...useDocxParagraphFormatting(textTarget),
    ...useDocxTextFormatting(textTarget),
    ...useDocxTextEffects(editor),
    ...useDocxLists(textTarget),
    ...useDocxSections(editor),
    ...useDocxInsertText(editor, textTarget),
    ...useDocxCheckBoxes(editor, textTarget),
    ...useDocxClipboard(editor),
    ...useDocxEmbeddedObjects(editor),
    ...useDocxTables(editor),
    ...useDocxPictures(editor, (reading) => frame.readingPictures(reading)),
    ...useDocxReferences(editor, textTarget),
    ...useDocxCitations(editor),
    ...useDocxContentControls(editor, textTarget),
    ...useDocxEqualValues(editor),
    ...useDocxGeneratedLists(editor),
    ...useDocxAuthorities(editor),
    ...useDocxReadingMode(editor),
    ...useDocxNoteSettings(editor),
    ...useDocxPrinting(editor),
    ...useDocxAuthorColors(editor),
    ...useDocxRevisions(editor),
    ...useDocxComments(editor, { user: reviewUser, emit }),
    ...useDocxZones(editor, { emit }),
    ...useDocxCompare(editor),
    ...useDocxSideBySide(editor, { emit }),
    ...useDocxReviewRounds(editor),
    ...useDocxSuggestionConflicts(editor),
    ...useDocxDocumentInfo(editor),
    ...useDocxIssues(editor),
    ...useDocxEquations(editor),
    ...useDocxDrawings(editor),
    ...useDocxHiddenText(editor),
    ...useDocxReveal(editor),
    ...useDocxLocators(editor),
    ...useDocxNavigation(editor),
    ...useDocxFind(editor),
    statusItems: useDocxStatusItems(editor),
  } satisfies Partial<DocxEditorController>)

  Object.assign(editor, useDocxTracking(editor), useDocxControlPresentation(editor))
  // Runs at once, so that the controller knows its author before the first document is opened
  // below.
  watch(reviewUser, (user) => controller.setDefaultActor(user), { immediate: true })

  // Comes after the parts, whose members its options read, and before the watcher that opens the
  // first document, because loading reports to it.
  const frame = useDocumentFrame({
    props,
    emit: emit as DocumentEmit,
    i18n,
    format: 'docx',
    theme: 'word',
    document: opening,
    // Only damaged parts are named. One without a path gives an empty string, so that it still
    // counts.
    mendedParts: () =>
      snapshot.value.repairsApplied?.flatMap(({ code, partPath }) => (code === 'damagedPart' ? [partPath ?? ''] : [])),
    revision: () => snapshot.value.revision,
    history: historyTarget,
    files: output.files,
    nameless: DEFAULT_NAME,
    snapshots: {
      isDirty: () => snapshot.value.dirty,
      exportSnapshot(options) {
        // As with saving, typed text is handed over first, or the snapshot would lack it.
        editor.handOverText()
        return controller.preview(options)
      },
    },
    // There is nothing to search while a document is loading.
    findSource: () => (editor.loading.value ? undefined : editor.findSource),
    versions: {
      isOpen: () => editor.inspectorOpen.value && editor.activeDockTab.value === 'versions',
      toggle: () => editor.toggleDock('versions'),
      compareNewer: () => editor.compareWithNewer(),
      mergeNewer: () => editor.mergeWithNewer(),
    },
    tools: () =>
      editor.leftPanelAvailable.value
        ? [
            {
              id: 'outline',
              icon: 'table-of-contents',
              label: tr('docx.dock.outline'),
              active: editor.navigationOpen.value,
              // The same button opens the outline and closes the panel, depending on what is open.
              run: () => (editor.navigationOpen.value ? editor.setLeftPanelOpen(false) : editor.openOutline()),
            },
          ]
        : [],
    saveStatus: () => props.saveStatus,
    selection: () => snapshot.value.selection,
    requestNew: () => editor.newFile(),
    zoom: {
      // The frame counts in percent and the editor in factors: 1.25 is shown as 125, and 125 is
      // set as 1.25.
      value: () => editor.localZoom.value * 100,
      set: (percent) => editor.setManualZoom(percent / 100),
      range: { min: MIN_ZOOM * 100, max: MAX_ZOOM * 100 },
    },
    views: {
      items: () => [
        { id: 'print', icon: 'page-setup', label: tr('docx.view.printLayout') },
        { id: 'web', icon: 'web-layout', label: tr('docx.view.webLayout') },
        ...(props.readonly ? [] : [{ id: 'reading', icon: 'reading-view' as const, label: tr('docx.view.reading') }]),
      ],
      // Reading mode is kept apart from the local view, so it is asked first.
      value: () => (editor.readingMode.value ? 'reading' : editor.localView.value),
      // The cast only satisfies the type; the id may be any of those listed above.
      select: (id) => editor.setLayout(id as 'print'),
    },
    focusDocument: () => editor.focusDocument(),
    isWrittenAtOnce: true,
  })
  Object.assign(editor, { frame, persistence: frame.kept.workspace } satisfies Partial<DocxEditorController>)

  // These two don't run at once, since the controller was created with the present name and mode.
  watch(documentName, (name) => controller.setDocumentName(name))
  watch(usualMode, (mode) => controller.setMode(mode))
  watch(
    () => [props.source, props.modelValue, props.src] as const,
    ([source, modelValue, src], before) => {
      // After a save the host may pass the written file back as `modelValue`. If that is the only
      // thing that changed, opening it would load the document afresh under the person's hands. On
      // the first run `before` is undefined, so whatever is given gets opened.
      const isOwn = before && source === before[0] && src === before[2] && editor.isOwnSavedFile(modelValue)
      // `source` goes before `modelValue`, and that before `src`. Null becomes undefined, and a
      // document that wasn't given never counts as unsaved.
      const given = source ?? modelValue ?? src ?? undefined
      if (!isOwn) void opening.open(given, { isUnsaved: !!given && props.isUnsaved === true })
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    // Set first, so that pending timers and captured tests already find the editor gone while the
    // rest is released.
    isDisposed = true
    autoSave.retireAutoSave()
    state.releaseDocumentState()
  })
  return editor
}
