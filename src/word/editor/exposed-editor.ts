/*
 * Builds the object through which code outside the editor reads and drives it. Many members hand
 * straight on to the controller, while the adapter for AI needs state that is kept here: when a
 * person last changed the document and whether an input method is composing. The adapter is made
 * when `api` is first read and is kept from then on. Options copied at that moment stay as they
 * were, whereas its callbacks look at the editor anew whenever they are called.
 */
import { watch } from 'vue'
import { PERSON_WRITING_PAUSE } from '@/core/ai'
import { createWordAi, type DocxAiAdapter, type WordAiHostOptions } from '@/word/ai'
import { findBlock, type WordDocument } from '@/word/model'
import { exposeDocument, type HostSettings, unlessSomebodyTypes } from '@/ui/document'
import type { DocxCoauthoring } from './coauthoring/use-coauthoring'
import type { DocxEditorController } from './editor-context'
import { documentMembers, viewMembers } from './host/host-members'
import { createTargetRevealer } from './host/reveal-target'
import type { KeyedLocator, LocatorHighlight } from './navigation/document-locator'
import { createPhoneInterface } from './phone-interface'
import { createHostZoneStore } from './zones/zone-store'

/** For page numbers; those of longer documents follow by themselves. */
const LONGEST_WAIT = 10_000

/** What the workspace, hosts and connected applications call. */
export function createExposedEditor(
  editor: DocxEditorController,
  {
    settings,
    coauthoring: { connectCollaboration, joinCollaboration, placesOfWriting },
  }: {
    readonly settings: HostSettings
    readonly coauthoring: Pick<DocxCoauthoring, 'connectCollaboration' | 'joinCollaboration' | 'placesOfWriting'>
  },
) {
  const { controller, snapshot, props, emit } = editor
  // The settings are passed as a function, so the current prop is read at each call. Changes go
  // out as an event, and the owner of the prop has to take them over.
  const zones = createHostZoneStore({
    config: () => props.zones,
    update: (next) => emit('update:zones', next),
    document: () => controller.getDocument(),
  })
  // Before the first change the time since it is infinite. Starting from 0 would make the first
  // moments of the page count as writing.
  let lastWritten = -Infinity
  controller.subscribeView(({ type, transaction }) => {
    if (type === 'transaction' && transaction?.source === 'user') lastWritten = performance.now()
  })
  /** An input method's text comes into the document when it is chosen, however long that takes. */
  let isComposing = false
  watch(editor.editorRoot, (root) => {
    root?.addEventListener('compositionstart', () => (isComposing = true))
    // Losing the focus ends it as well; otherwise a composition that was broken off could make
    // `personWrites` report a place for good.
    for (const end of ['compositionend', 'focusout']) root?.addEventListener(end, () => (isComposing = false))
  })
  /** Whether the paragraphs of the selection are still there, as a dialog about it needs them. */
  const chosenBlocks = (document: WordDocument) => {
    // The selection is the current one, but its paragraphs are looked up in the document passed
    // in. If that one lacks the focus paragraph, the answer is [true, false].
    const { selection } = controller.getSnapshot()
    return selection && [selection.anchor, selection.focus].map(({ blockId }) => !!findBlock(document, blockId))
  }
  // Some of these hold a boolean, but `equationDialog` holds an object. The empty one for a new
  // equation is truthy too, so it counts as open.
  const hasDialogAboutIt = () =>
    [
      editor.linkDialogOpen,
      editor.paragraphDialogOpen,
      editor.textEffectsOpen,
      editor.captionDialogOpen,
      editor.crossReferenceOpen,
      editor.noteDialogOpen,
      editor.indexEntryOpen,
      editor.contentsEntryOpen,
      editor.citationDialogOpen,
      editor.equationDialog,
    ].some(({ value }) => value)
  let ai: DocxAiAdapter | undefined
  const openAi = () => {
    const { aiOptions, aiContentTransfer, permissions, resolveAiResource, limits, resourceMemoryBudgetBytes } = props
    const { maxAiInsertedTextLength } = limits ?? {}
    const contentTransfer = aiOptions?.contentTransfer ?? aiContentTransfer
    // `aiOptions` is spread last, so its entries win over those from the single props. Props that
    // aren't set leave their key out instead of setting it to undefined.
    const resourceOptions: WordAiHostOptions = {
      ...(permissions?.aiAction && { permission: permissions.aiAction }),
      ...(resolveAiResource && { resolveResource: resolveAiResource }),
      ...(maxAiInsertedTextLength !== undefined && { maxInsertedTextLength: maxAiInsertedTextLength }),
      ...(resourceMemoryBudgetBytes !== undefined && { resourceMemoryBudgetBytes }),
      ...aiOptions,
    }
    return (ai ??= editor.frame.showReads(
      createWordAi({
        controller,
        isReadOnly: () => editor.readonlySurface.value,
        reveal: aiOptions?.reveal ?? unlessSomebodyTypes(createTargetRevealer(editor)),
        // While somebody composes or has written a moment ago, the answer is the focus of the
        // selection; otherwise nothing. Composing has no time limit, since no transaction may come
        // until the text is chosen.
        personWrites: () =>
          isComposing || performance.now() - lastWritten < PERSON_WRITING_PAUSE
            ? controller.getSnapshot().selection?.focus
            : undefined,
        othersWrite: placesOfWriting,
        personHolds: (document) =>
          editor.openText(document) ?? (hasDialogAboutIt() ? chosenBlocks(document) : undefined),
        // Whichever is done first ends the waiting. The timer doesn't stop the numbering, which
        // goes on by itself.
        numberLists: (listIds, made) =>
          Promise.race([
            editor.numberGeneratedLists(listIds, made),
            new Promise((done) => setTimeout(done, LONGEST_WAIT)),
          ]),
        fontLineMetrics: () => editor.fontLineMetrics.value,
        async renderFigurePng(figure, size) {
          // Loaded when a figure is first drawn, so that opening the editor doesn't wait for it.
          const { drawFigure } = await import('./output/drawn-figures')
          return drawFigure(editor, figure, size)
        },
        resourceOptions,
        zones() {
          // Off if the settings say so, or if there are no settings and `zoneMode` isn't true.
          // Zones in `aiOptions` go before the store made here, which needs the `zones` prop.
          if (props.zones?.enabled === false || (!props.zones && props.zoneMode !== true)) return undefined
          return props.aiOptions?.zones ?? (props.zones && zones)
        },
        ...(contentTransfer && { contentTransfer }),
      }),
      (place: KeyedLocator, highlights: readonly LocatorHighlight[] | undefined) =>
        place.paraId !== undefined && void editor.scrollToLocator(place, highlights),
    ))
  }
  return {
    ...documentMembers(editor),
    ...viewMembers(editor),
    ...exposeDocument(editor.frame, {
      document: editor.opening,
      files: editor.files,
      settings,
      print: () => editor.print(),
    }),
    connectCollaboration,
    joinCollaboration,
    getSnapshot: () => snapshot.value,
    getDocument: () => snapshot.value.document,
    getSelection: () => snapshot.value.selection,
    exportPdf: editor.exportPdf,
    /** Under another name. */
    saveAs: (fileName?: string) => editor.files.deliver('docx', 'save-as', fileName),
    dispatch: editor.applyChange,
    dispatchMany: editor.applyChanges,
    applyTextFormat: editor.applyTextFormat,
    applyParagraphFormat: editor.applyParagraphFormat,
    revealBlock: editor.revealBlock,
    applyContentControlData: editor.fillContentControls,
    setSelection: editor.setEditorSelection,
    ...editor.commentHost,
    focusComment: editor.focusComment,
    refreshCommentCollaboration: editor.refreshCommentCollaboration,
    openLeftPanel: () => editor.setLeftPanelOpen(true),
    closeLeftPanel: () => editor.setLeftPanelOpen(false),
    openRightPanel: () => editor.setRightPanelOpen(true),
    closeRightPanel: editor.closeDock,
    openCommentsPanel: () => editor.showDock('comments'),
    // Closes the dock only while the comments are shown in it; another tab stays open.
    closeCommentsPanel: () => editor.activeDockTab.value === 'comments' && editor.closeDock(),
    getZoom: () => editor.localZoom.value,
    setZoom: editor.setManualZoom,
    setView: editor.setView,
    focus: editor.focusDocument,
    /** Draws the first page for the start page's picture, wherever somebody reads; the answer ends that. */
    drawForPicture(): () => void {
      editor.isPictured.value = true
      // The caller has to call this when the picture is done, or the editor stays in that state.
      return () => (editor.isPictured.value = false)
    },
    ...createPhoneInterface(editor),
    // Getters, so that the value at the time of reading is answered and not the one from when this
    // object was made.
    get fileName() {
      return editor.editorFileName.value
    },
    /** The editor's element. */
    get host() {
      return editor.editorRoot.value
    },
    get api() {
      return openAi()
    },
    // Looks at the variable and not at `api`, which would make an adapter just to close it.
    closeAi: () => ai?.close(),
  }
}

export type ExposedDocxEditor = ReturnType<typeof createExposedEditor>
