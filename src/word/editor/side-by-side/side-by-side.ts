/*
 * Puts a second document beside the open one and keeps what both sides show in step. A source is
 * read into a read-only controller of its own, `show` makes it the compared original, and the
 * differences, their filtered list and the marks are all computed from that and the open document,
 * so they follow each edit. Choosing a difference scrolls the open document directly and the other
 * one through `wantedOriginalBlock`. In translation mode, units given by the host take the place
 * of computed differences. Loading another document ends the comparison and starts again from the
 * host's source.
 */
import {
  computed,
  type ComputedRef,
  onMounted,
  onScopeDispose,
  ref,
  type Ref,
  shallowRef,
  type ShallowRef,
  watch,
} from 'vue'
import { readSourceBytes, resolveDocumentSource } from '@/core/host'
import type { NewerVersion } from '@/ui/versions'
import type { LaidOutDocument, TextHighlight } from '@/word/canvas'
import {
  type CompareDiff,
  type DescribedDiff,
  describeDifferences,
  diffDocuments,
  type DocumentDiff,
  type TextStretch,
} from '@/word/compare'
import { findBlock, paragraphsOf, paragraphText, type WordDocument } from '@/word/model'
import { createWordEditorController, type WordEditorController } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import type { DocxEditorEmit } from '../editor-props'
import type { CompareSide } from '../review/compare'
import { type ComparisonOptions, useComparisonOptions } from './comparison-options'
import { firstRunningDifference, runningDifferences, runningHighlights } from './running-differences'
import { pairUnits, type TranslationSide, type TranslationUnit, useTranslationUnits } from './translation-units'

/** The older document beside the open one. */
export interface ComparedOriginal {
  /**
   * Its identity tells late pictures whether this document is still the one shown.
   */
  readonly document: WordDocument
  readonly name: string
  readonly pictureUrl: WordEditorController['pictureUrl']
  readonly extendedCharts: WordEditorController['extendedCharts']
}

/** "opened": this document as it was when it was opened. */
export type OriginalSource = Exclude<CompareSide, { readonly kind: 'current' }> | { readonly kind: 'opened' }

/**
 * One category, or no restriction.
 */
export type CompareFilter = 'all' | CompareDiff['category']

export interface DocxSideBySide {
  readonly comparisonOptions: ComparisonOptions
  /** Nothing while the open document stands alone. */
  readonly comparedOriginal: Readonly<ShallowRef<ComparedOriginal | undefined>>
  /**
   * Not filtered. In translation mode it holds the pairs of units instead.
   */
  readonly documentDiff: ComputedRef<DocumentDiff | undefined>
  readonly compareFilter: Ref<CompareFilter>
  /**
   * What the filter and the option for content only leave over. Marks, selection and stepping work
   * on this list.
   */
  readonly compareDiffs: ComputedRef<readonly CompareDiff[]>
  /**
   * Empty while none is chosen.
   */
  readonly activeCompareDiffId: Readonly<Ref<string>>
  readonly originalHighlights: ComputedRef<readonly TextHighlight[]>
  readonly currentHighlights: ComputedRef<readonly TextHighlight[]>
  /** Set while the older document should be shown at a block. */
  readonly wantedOriginalBlock: ShallowRef<string | undefined>
  /** The pages of the older document, once they are there. */
  readonly originalLayout: ShallowRef<LaidOutDocument | undefined>
  /** The open document as it was opened. */
  readonly openedDocument: Readonly<ShallowRef<WordDocument | undefined>>
  /**
   * Compares the list of blocks by identity, not by content.
   */
  readonly canCompareWithOpened: ComputedRef<boolean>
  readonly mergeDialogOpen: Ref<boolean>
  /** What the merge dialog is to take in. */
  readonly newerVersion: ShallowRef<NewerVersion | undefined>
  /** After saving has met a newer version: shows it beside the document, or merges it. */
  compareWithNewer(): Promise<void>
  mergeWithNewer(): Promise<void>
  /** Puts an earlier state of this document beside it. */
  showBeside(document: WordDocument, name: string): void
  /** The document as it was opened unless another one is given. */
  openSideBySide(source?: OriginalSource): Promise<void>
  /**
   * Does nothing where the host doesn't let people dismiss the comparison.
   */
  closeSideBySide(): void
  /** Those that are shown, as hosts read them. */
  describeCompareDiffs(): readonly DescribedDiff[]
  /** Brings it into sight, but for the side where somebody has just pointed at it. */
  selectCompareDiff(id: string, pointedAt?: 'original' | 'current'): void
  navigateCompare(step: 1 | -1): void
  /** The two documents are a text and its translation. */
  readonly isTranslation: ComputedRef<boolean>
  /** The pointer is over blocks, or pressed them. No blocks when it left. */
  pointAtUnit(side: TranslationSide, blockIds: ReadonlySet<string>, source: 'hover' | 'click'): void
}

export function useDocxSideBySide(
  editor: DocxEditorController,
  ports: { readonly emit: DocxEditorEmit },
): DocxSideBySide {
  const options = useComparisonOptions(editor.props, ports.emit)
  const comparedOriginal = shallowRef<ComparedOriginal>()
  const opened = shallowRef<WordDocument>()
  const compareFilter = ref<CompareFilter>('all')
  const activeCompareDiffId = ref('')
  const wantedOriginalBlock = shallowRef<string>()
  const originalLayout = shallowRef<LaidOutDocument>()
  // The controller behind a document that was read from a file or version. It is owned here and
  // has to be disposed here.
  let side: WordEditorController | undefined
  // Goes up with each reading and each closing. A reading that finds another number than its own
  // has been overtaken.
  let request = 0
  const isTranslation = computed(() => editor.props.comparisonMode === 'translation')
  const noUnits: readonly TranslationUnit[] = []
  const translated = useTranslationUnits(() => (isTranslation.value && editor.props.translationUnits) || noUnits)

  // The snapshot is kept at loading, before any edit, as the state to compare with later. What
  // stood beside the former document is closed before the host's source is read, because closing
  // also cancels readings that are under way.
  const stopListening = editor.controller.subscribeView(({ type, snapshot }) => {
    if (type !== 'loaded') return
    opened.value = snapshot.document
    close()
    void showHostSource()
  })

  /** What the host wants to see beside the document. */
  async function showHostSource() {
    const { comparisonSource: source, comparisonDocumentName: name } = editor.props
    if (!source) return
    try {
      const bytes = await readSourceBytes(await resolveDocumentSource(source))
      // As a file, the source takes the same way through `readSide` as one that somebody chose,
      // and its name becomes the label.
      const file = new File([bytes as Uint8Array<ArrayBuffer>], name ?? editor.editorFileName.value)
      const original = await readSide({ kind: 'file', file })
      // The host may have set another source during the waiting; the one read here is then
      // dropped.
      if (original && editor.props.comparisonSource === source) show(original)
    } catch (error) {
      editor.reportFailure(error)
    }
  }
  // The editor's other parts are there by then.
  onMounted(() =>
    watch(
      () => editor.props.comparisonSource,
      (source) => {
        // While the document loads, the listener above reads the source as soon as it is there;
        // reading here too would do it twice.
        if (editor.loading.value) return
        close()
        if (source) void showHostSource()
      },
    ),
  )

  function close() {
    // Comes before the early return below, so that a reading is cancelled even when nothing is
    // shown yet.
    request++
    side?.dispose()
    side = undefined
    if (!comparedOriginal.value) return
    // Forgets the remembered panels too; whoever wants to restore them has to take them before.
    comparedOriginal.value = panelsBefore = undefined
    activeCompareDiffId.value = ''
    editor.resetZoom()
  }
  onScopeDispose(() => {
    stopListening()
    close()
  })

  // Reads a file or version into a new read-only controller and makes that the current side. The
  // answer is undefined when a later reading or a closing has overtaken it, and callers then do
  // nothing. A failure is thrown on to the caller, after the new controller is disposed.
  async function readSide(source: Exclude<OriginalSource, { kind: 'opened' }>): Promise<ComparedOriginal | undefined> {
    const current = ++request
    const documentId = editor.props.documentId?.trim() || editor.editorFileName.value
    const version = source.kind === 'version' && editor.persistence.versions.value.find(({ id }) => id === source.id)
    // A version that isn't in the list, or has no label, goes by the name of the open file.
    const name = source.kind === 'file' ? source.file.name : (version && version.label) || editor.editorFileName.value
    const blob =
      source.kind === 'file'
        ? source.file
        : await editor.props.versionAdapter!.load({ documentId, versionId: source.id })
    const controller = createWordEditorController({ documentName: name, mode: 'readonly' })
    try {
      const { document } = await controller.loadView(blob, { documentName: name })
      // Checked after the last wait: from here to the return nothing can come between.
      if (current !== request) {
        controller.dispose()
        return undefined
      }
      // The former side goes only now that the new one has loaded, so a file that can't be read
      // leaves the present comparison as it is.
      side?.dispose()
      side = controller
      const pictureUrl: ComparedOriginal['pictureUrl'] = (picture, part) => controller.pictureUrl(picture, part)
      const shown = { document, name, pictureUrl, extendedCharts: controller.extendedCharts }
      // Converted pictures come later.
      controller.subscribeView(({ type }) => {
        if (type !== 'media' || comparedOriginal.value?.document !== document) return
        // A shallow ref notices only a new object, and the new function tells whoever draws that
        // addresses of pictures have to be asked for again. The document stays the same object, so
        // the check above also lets later pictures through.
        comparedOriginal.value = { ...shown, pictureUrl: (picture, part) => controller.pictureUrl(picture, part) }
      })
      return shown
    } catch (error) {
      controller.dispose()
      throw error
    }
  }

  /** The panels that stood beside the document alone. */
  let panelsBefore: { readonly left: boolean; readonly right: boolean; readonly dockTab: string } | undefined

  function show(original: ComparedOriginal) {
    // Kept from the first comparison on. If a second document replaced it, the compare panel
    // itself would be remembered as the earlier state.
    panelsBefore ??= {
      left: editor.navigationOpen.value,
      right: editor.inspectorOpen.value,
      dockTab: editor.activeDockTab.value,
    }
    comparedOriginal.value = original
    activeCompareDiffId.value = ''
    editor.setLeftPanelOpen(false)
    editor.resetZoom()
    // A translation has no list of differences to show in the dock.
    if (!isTranslation.value) editor.showDock('compare')
  }
  const showBeside = (document: WordDocument, name: string) =>
    show({
      document,
      name,
      // An earlier state of this document gets its pictures from the open editor, so no second
      // controller is needed.
      pictureUrl: (picture, part) => editor.controller.pictureUrl(picture, part),
      extendedCharts: editor.controller.extendedCharts,
    })

  // Undefined while nothing stands beside the document. Otherwise it is computed anew when the
  // original or the analyzed document changes.
  const documentDiff = computed(() => {
    const { value: original } = comparedOriginal
    if (original && isTranslation.value) return pairUnits(editor.props.translationUnits ?? noUnits)
    return original && diffDocuments(original.document, editor.analyzedDocument.value)
  })
  const compareDiffs = computed(() => {
    const { value: filter } = compareFilter
    const skipsFormats = options.compareContentOnly.value
    // Both conditions hold together: with the filter on "formatting" and content only switched on,
    // the list is empty.
    return (documentDiff.value?.differences ?? []).filter(
      ({ category }) => (filter === 'all' || category === filter) && !(skipsFormats && category === 'formatting'),
    )
  })
  /** All text of a block, for differences that aren't single words. */
  const wholeOf = (document: WordDocument | undefined, id: string | undefined): readonly TextStretch[] => {
    // A side on which the block is missing has no id for it and gets no marks.
    const block = document && id !== undefined ? findBlock(document, id) : undefined
    const paragraphs = block ? paragraphsOf({ blocks: [block] }) : []
    return paragraphs.map((one) => ({ blockId: one.id, start: 0, end: paragraphText(one).length }))
  }
  // Computed apart from the main differences, and shared by the marks of both sides and by
  // scrolling.
  const runningDiff = computed(() => {
    const { value: original } = comparedOriginal
    return original && runningDifferences(original.document, editor.analyzedDocument.value)
  })
  /** What differs in headers and footers, and how a side's pages show it. */
  function runningSide(side: 'removed' | 'inserted') {
    const isOriginal = side === 'removed'
    const layout = isOriginal ? originalLayout.value : editor.laidOutDocument.value
    // The pages of the older document arrive later than the document itself; until then there is
    // nothing to mark on its side.
    if (!layout || !runningDiff.value) return undefined
    const fileName = isOriginal ? comparedOriginal.value!.name : editor.editorFileName.value
    // The first three arguments of both functions for running text, which is why callers spread
    // it. The name of the file differs by side, as fields may show it.
    return [runningDiff.value[side], layout, { fileName, locale: editor.i18n.value.locale }] as const
  }
  function runningMarks(side: 'removed' | 'inserted', kind: string): readonly TextHighlight[] {
    const shown = runningSide(side)
    return shown ? runningHighlights(...shown, kind) : []
  }
  /** Shows the first page on which a header or footer differs. Answers whether there is one. */
  function revealRunningDifference({ currentOf, originalOf }: DocumentDiff): boolean {
    const [old, now] = (['removed', 'inserted'] as const).map((side) => {
      const shown = runningSide(side)
      return shown && firstRunningDifference(...shown)
    })
    // If only the older document has the header, its page begins with some block, and the
    // counterpart of that block is where the open document goes.
    const here = now?.blockId ?? (old && currentOf.get(old.blockId))
    if (now) void editor.revealRange(now.range, now.blockId)
    else if (here !== undefined) void editor.revealBlock(here)
    wantedOriginalBlock.value = old?.blockId ?? (here && originalOf.get(here))
    // False when the open document has no block to show, and the caller then goes on with the
    // blocks of the difference itself.
    return here !== undefined
  }
  // Makes the marks of one side. They come from the filtered list, so a difference that is
  // filtered out isn't marked either. Example: a word at 10 to 14 changes in a paragraph of 40
  // characters. By words, 10 to 14 is marked; by paragraphs, 0 to 40. If it is the active one, a
  // second mark over 0 to 40 is added in both cases.
  const highlights = (side: 'removed' | 'inserted', kind: string, units: ComputedRef<readonly TextHighlight[]>) =>
    computed((): readonly TextHighlight[] => {
      if (isTranslation.value) return units.value
      const { value: original } = comparedOriginal
      if (!original || !options.compareHighlight.value) return []
      const document = side === 'removed' ? original.document : editor.analyzedDocument.value
      return compareDiffs.value.flatMap((diff) => {
        // The text that a page begins with is the same.
        if (diff.kind === 'page') return runningMarks(side, kind)
        // Differences of another kind count as text too once they carry stretches of removed or
        // inserted text.
        const isText = diff.kind === 'text' || diff.removed.length + diff.inserted.length > 0
        // Of a table, only the rows that it got or lost.
        const isPart = isText && (options.compareWordLevel.value || diff.kind === 'table')
        const words = isPart ? diff[side] : []
        const blockId = side === 'removed' ? diff.originalBlockId : diff.currentBlockId
        const whole = () => wholeOf(document, blockId)
        const marked = isPart ? words : whole()
        // A style is marked where it is chosen: nobody can tell it from the text that stands for it.
        if (diff.kind === 'style' && diff.id !== activeCompareDiffId.value) return []
        // Other looks and structures are marked without being struck out or underlined.
        const found = marked.map((stretch) => ({ ...stretch, kind: isText ? kind : 'diff-format' }))
        if (diff.id !== activeCompareDiffId.value) return found
        // For a table the active mark keeps to the rows as well, instead of covering the whole
        // table.
        const active = diff.kind === 'table' && isPart ? words : whole()
        return [...found, ...active.map((stretch) => ({ ...stretch, kind: 'diff-active', active: true }))]
      })
    })
  const sourceUnits = translated.highlightsOf('original', () => comparedOriginal.value?.document)
  // Without a compared original the getter gives no document, so a document that stands alone has
  // no unit marks.
  const targetUnits = translated.highlightsOf('current', () => comparedOriginal.value && editor.analyzedDocument.value)

  // Takes all differences, whatever the filter says; `describeCompareDiffs` narrows them down to
  // those shown.
  function describeAll(): readonly DescribedDiff[] {
    const [{ value: found }, { value: original }] = [documentDiff, comparedOriginal]
    return found && original ? describeDifferences(found, original.document, editor.analyzedDocument.value) : []
  }

  function selectCompareDiff(id: string, pointedAt?: 'original' | 'current') {
    const diff = compareDiffs.value.find((one) => one.id === id)
    const { value: found } = documentDiff
    // An id that the filter hides, or that an edit has settled, changes nothing.
    if (!diff || !found) return
    activeCompareDiffId.value = id
    // Differences of pages may lie in a header or footer, which no block id leads to.
    if (diff.kind === 'page' && revealRunningDifference(found)) return
    const { originalBlockId, currentBlockId } = diff
    if (currentBlockId !== undefined && pointedAt !== 'current') void editor.revealBlock(currentBlockId)
    // The other side follows by itself where the block is missing.
    const beside = originalBlockId ?? (currentBlockId && found.originalOf.get(currentBlockId))
    if (pointedAt !== 'original') wantedOriginalBlock.value = beside
    // A removed block has no place in the open document, so that side goes to the nearest block
    // before it that survived.
    if (currentBlockId === undefined && originalBlockId !== undefined) {
      const near = nearestCurrent(found, comparedOriginal.value!.document, originalBlockId)
      if (near !== undefined) void editor.revealBlock(near)
    }
  }

  /** The window that has become narrower goes back to what was read, for some frames. */
  async function revealFirst(id: string) {
    // Thirty frames are half a second at 60 frames a second.
    for (let frame = 0; frame < 30; frame++) await new Promise((resolve) => requestAnimationFrame(resolve))
    // Somebody may have chosen another difference in the meantime, and that choice stays.
    if (activeCompareDiffId.value === id) selectCompareDiff(id)
  }
  // Chooses the first entry under the new filter without scrolling there. This runs before the
  // watcher below, which waits for the page to be updated and then finds its entry already active.
  watch(compareFilter, () => (activeCompareDiffId.value = compareDiffs.value[0]?.id ?? ''))
  watch(
    compareDiffs,
    (list, before) => {
      if (!comparedOriginal.value || isTranslation.value) return
      const isActive = ({ id }: CompareDiff) => id === activeCompareDiffId.value
      if (list.some(isActive)) return
      // Where one was settled, the next one takes its place.
      const next = list[Math.min(Math.max(0, before.findIndex(isActive)), list.length - 1)]
      const isFirst = activeCompareDiffId.value === ''
      activeCompareDiffId.value = next?.id ?? ''
      // Scrolls only when nothing was active before, as after opening. Settling a difference by an
      // edit must not move the page away from where somebody works.
      if (isFirst && next) void revealFirst(next.id)
    },
    { flush: 'post' },
  )

  async function openSideBySide(source: OriginalSource = { kind: 'opened' }): Promise<void> {
    try {
      // Needs no reading, but a document that has been loaded.
      if (source.kind === 'opened') return showBeside(opened.value!, editor.tr('docx.compare.asOpened'))
      const original = await readSide(source)
      if (!original) return
      show(original)
      const version = source.kind === 'version' && editor.persistence.versions.value.find(({ id }) => id === source.id)
      // Comes after `show`, because the description is empty until the original is set. The host
      // gets all differences, not just the filtered ones.
      if (version) ports.emit('versionCompared', describeAll(), version)
    } catch (error) {
      editor.reportFailure(error)
    }
  }
  const mergeDialogOpen = ref(false)
  const newerVersion = shallowRef<NewerVersion>()

  return {
    comparisonOptions: options,
    comparedOriginal,
    documentDiff,
    compareFilter,
    compareDiffs,
    activeCompareDiffId,
    originalHighlights: highlights('removed', 'diff-delete', sourceUnits),
    currentHighlights: highlights('inserted', 'diff-insert', targetUnits),
    wantedOriginalBlock,
    originalLayout,
    canCompareWithOpened: computed(
      () => opened.value !== undefined && opened.value.blocks !== editor.snapshot.value.document.blocks,
    ),
    openedDocument: opened,
    mergeDialogOpen,
    newerVersion,
    async compareWithNewer() {
      // A failure here reaches the caller, while one in `openSideBySide` is reported there and not
      // thrown.
      const { version } = await editor.persistence.readNewerVersion()
      await openSideBySide({ kind: 'version', id: version.id })
    },
    async mergeWithNewer() {
      // Set before the dialog opens, so the dialog finds its version; if reading fails, it stays
      // closed.
      newerVersion.value = await editor.persistence.readNewerVersion()
      mergeDialogOpen.value = true
    },
    showBeside,
    openSideBySide,
    closeSideBySide() {
      if (editor.props.compareDismissible === false || !comparedOriginal.value) return
      // Has to be taken before `close`, which clears it.
      const before = panelsBefore
      close()
      if (!before) return
      // Showing a tab also opens the dock, and in a narrow window closes the left panel. So both
      // panels are put back only after it.
      if (before.dockTab !== 'compare') editor.showDock(before.dockTab)
      editor.setRightPanelOpen(before.right)
      editor.setLeftPanelOpen(before.left)
    },
    isTranslation,
    pointAtUnit(side, blockIds, source) {
      const unit = translated.unitAt(side, blockIds)
      if (source === 'hover') {
        // Reports a unit once when the pointer enters it, not for each block within it. Leaving
        // clears the unit and tells the host nothing.
        if (translated.hoveredUnitId.value === (unit?.id ?? '')) return
        translated.hoveredUnitId.value = unit?.id ?? ''
      } else if (unit) {
        translated.selectedUnitId.value = unit.id
        const [there, here] = [unit.sourceBlockIds[0], unit.targetBlockIds[0]]
        // Only the other side scrolls, to the first block of the unit; the side that was clicked
        // stays where it is.
        if (side === 'current') wantedOriginalBlock.value = there
        else if (here !== undefined) void editor.revealBlock(here)
      }
      if (unit) ports.emit('translationUnitFocus', { unit, source })
    },
    describeCompareDiffs() {
      const shown = new Set(compareDiffs.value.map(({ id }) => id))
      return describeAll().filter(({ id }) => shown.has(id))
    },
    selectCompareDiff,
    navigateCompare(step) {
      const { value: list } = compareDiffs
      if (list.length === 0) return
      const at = list.findIndex(({ id }) => id === activeCompareDiffId.value)
      // Doesn't go round. Of five entries with none active, a step forward starts at 0 and a step
      // back at 4; from 4 a step forward stays at 4.
      const next = at < 0 ? (step > 0 ? 0 : list.length - 1) : Math.min(list.length - 1, Math.max(0, at + step))
      selectCompareDiff(list[next]!.id)
    },
  }
}

/** The block before a removed one that is still there. */
function nearestCurrent({ currentOf }: DocumentDiff, original: WordDocument, blockId: string): string | undefined {
  // Looks only at blocks of the top level. For an id that isn't among them, or for the very first
  // block, the loop doesn't run and the answer is undefined.
  const at = original.blocks.findIndex(({ id }) => id === blockId)
  for (let index = at - 1; index >= 0; index--) {
    // If b and c of a, b, c were removed, the search for c passes b and answers with the
    // counterpart of a.
    const current = currentOf.get(original.blocks[index]!.id)
    if (current !== undefined) return current
  }
  return undefined
}
