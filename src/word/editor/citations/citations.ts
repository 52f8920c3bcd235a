/*
 * Puts together what the editor offers for citations: the caret's place for them, the style in
 * use, and the commands that insert or update citations and bibliographies. Where the host has a
 * processor for the style, its wording goes into the commands; otherwise the update commands go
 * out without any. Choosing a style, inserting a bibliography and updating all pass through one
 * gate, so that only one of them runs at a time. The dialogs come from their own composables and
 * are spread into the same result.
 */
import { computed, type ComputedRef } from 'vue'
import {
  citationOrder,
  type CitationSource,
  type DocxCommand,
  findCitationStyle,
  findParagraph,
  type WordPosition,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { type DocxCitationDialogs, useDocxCitationDialogs } from './citation-dialog'
import { type DocxForeignCitations, useDocxForeignCitations } from './foreign-citations'
import { hostCitationCommands, type HostCitationProcessor, processorOf } from './host-processor'
import { type DocxSourceDialog, useDocxSourceDialog } from './source-dialog'
import { type DocxSourceManager, useDocxSourceManager } from './source-manager'

/**
 * Also part of the key for the title: 'worksCited' looks up 'docx.references.worksCitedTitle'.
 */
export type BibliographyGallery = 'bibliography' | 'references' | 'worksCited'

/** Works that the text cites, and the lists of them. */
export interface DocxCitations extends DocxSourceDialog, DocxSourceManager, DocxCitationDialogs, DocxForeignCitations {
  readonly citationSources: ComputedRef<readonly CitationSource[]>
  readonly citationStyleId: ComputedRef<string>
  /** Where a citation can go: the caret, outside of lists that are made of the text. */
  readonly citationPlace: ComputedRef<WordPosition | undefined>
  readonly canCite: ComputedRef<boolean>
  /** Cites one source at the caret; none where that can't be done. */
  citationCommands(sourceId: string): readonly DocxCommand[]
  cite(sourceId: string): void
  /** The host's, for the document's style unless another one is named. */
  citationProcessor(styleId?: string): HostCitationProcessor | undefined
  selectCitationStyle(styleId: string): Promise<void>
  /** Without a title unless a gallery is named. */
  insertBibliography(gallery?: BibliographyGallery): Promise<void>
  updateCitations(): Promise<void>
}

export function useDocxCitations(editor: DocxEditorController): DocxCitations {
  const library = () => editor.snapshot.value.document.citationLibrary
  const citationSources = computed(() => (library()?.sources ?? []) as readonly CitationSource[])
  // Falls back to 'apa' without a library and for a style that isn't known.
  const citationStyleId = computed(() => findCitationStyle(library()?.styleId ?? '')?.id ?? 'apa')
  // A selection without a kind counts as text, and of a range only the focus end matters.
  const citationPlace = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (!selection || (selection.kind ?? 'text') !== 'text') return undefined
    const paragraph = findParagraph(document, selection.focus.blockId)
    return paragraph && !paragraph.generatedList ? selection.focus : undefined
  })
  const citationCommands = (sourceId: string): readonly DocxCommand[] =>
    citationPlace.value
      ? [
          {
            type: 'citation.insert',
            at: citationPlace.value,
            cluster: { id: `citation-${sourceId}`, items: [{ sourceId }] },
          },
        ]
      : []
  // Takes the style id as the document has it, not the checked one above, so a host can serve a
  // style that findCitationStyle doesn't know.
  const citationProcessor = (styleId = library()?.styleId ?? 'apa') =>
    processorOf(editor.props.citationProcessor, styleId)

  let isBusy = false
  /** Nothing happens while the host still words an earlier request. */
  async function once(run: () => Promise<void>) {
    if (isBusy || editor.readonlySurface.value) return
    isBusy = true
    try {
      await run()
    } catch (error) {
      // Failures end here: the promise that the caller gets still resolves.
      editor.reportFailure(error)
    } finally {
      // Released after a failure as well, or no later request would run.
      isBusy = false
    }
  }
  // Not wrapped in once here, because selectCitationStyle calls it while isBusy is set and it
  // would then return without doing anything.
  const updateCitations = async () => {
    const { document } = editor.snapshot.value
    const processor = citationProcessor()
    // The host's commands need a library to work from; without one, or without a processor,
    // citations are updated first and then the bibliography.
    const commands: readonly DocxCommand[] =
      processor && document.citationLibrary
        ? await hostCitationCommands(processor, document, {
            library: document.citationLibrary,
            citationOrder: citationOrder(document),
          })
        : [{ type: 'citation.updateAll' }, { type: 'bibliography.update' }]
    editor.applyChanges(commands)
  }

  return {
    citationSources,
    citationStyleId,
    citationPlace,
    canCite: computed(() => citationPlace.value !== undefined),
    citationCommands,
    cite(sourceId) {
      const commands = citationCommands(sourceId)
      if (commands.length) editor.applyChanges(commands)
    },
    citationProcessor,
    selectCitationStyle: (styleId) =>
      once(async () => {
        // Without a processor for the new style, the updates go along with the style in one call.
        // With one, the style goes alone and the wording follows below.
        const isChosen = editor.applyChanges([
          { type: 'citation.style.set', styleId },
          ...(citationProcessor(styleId) ? [] : [{ type: 'citation.updateAll' }, { type: 'bibliography.update' }]),
        ] as DocxCommand[])
        // Has to come after the style is set, since updateCitations picks its processor by the
        // style in the snapshot. A style that wasn't applied updates nothing.
        if (isChosen && citationProcessor(styleId)) await updateCitations()
      }),
    insertBibliography: (gallery) =>
      once(async () => {
        // Taken before the wait, so that entries worded for an outdated document are dropped
        // below.
        const isCurrent = editor.captureDocumentOperation()
        const { document } = editor.snapshot.value
        const processor = document.citationLibrary && citationProcessor()
        // Undefined without a library or processor; the command then carries no rendered entries.
        const renderedEntries = await processor?.formatBibliography({
          library: document.citationLibrary!,
          citationOrder: citationOrder(document),
        })
        // Read only after the wait, so the list goes to where the caret is by then.
        const at = citationPlace.value
        if (!at || !isCurrent()) return
        // When a block id is handed in, the list goes to the start of that block instead of the
        // caret.
        editor.insertGeneratedList(({ afterBlockId }) => ({
          type: 'bibliography.insert',
          at: afterBlockId === undefined ? at : { blockId: afterBlockId, offset: 0 },
          ...(gallery && { gallery, title: editor.tr(`docx.references.${gallery}Title`) }),
          ...(renderedEntries && { renderedEntries }),
        }))
      }),
    updateCitations: () => once(updateCitations),

    ...useDocxSourceDialog(editor),
    ...useDocxSourceManager(editor),
    ...useDocxCitationDialogs(editor),
    ...useDocxForeignCitations(editor),
  }
}
