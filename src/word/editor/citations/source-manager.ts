/*
 * Manages two lists of sources: the one that the browser keeps and the one in the document.
 * Changes to the browser's list pass through one function that sets the shown list and the stored
 * one together, while changes to the document go out as commands. The list in memory starts empty
 * and is filled from storage on opening, so opening has to come before sources are added or
 * removed.
 */
import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import {
  citationOrder,
  type CitationSource,
  formatBibliographyEntry,
  formatCitationCluster,
  isSameCitationSource,
} from '@/word/model'
import { parseCitationSources } from '../../session'
import type { DocxEditorController } from '../editor-context'
import { readMasterSources, writeMasterSources } from './master-list'
import { suggestSourceTag } from './source-draft'

export interface ImportedSources {
  readonly added: number
  /** Known already. */
  readonly skipped: number
}

/** The sources of the document, and those that this browser keeps for all documents. */
export interface DocxSourceManager {
  readonly sourceManagerOpen: Ref<boolean>
  readonly masterSources: ShallowRef<readonly CitationSource[]>
  readonly citedSourceIds: ComputedRef<ReadonlySet<string>>
  /** What the last import did; empty when there was none. */
  readonly importStatus: Ref<string>
  openSourceManager(): void
  keepMasterSource(source: CitationSource): void
  /** To the other list. */
  copySource(source: CitationSource, to: 'master' | 'document'): void
  removeSource(source: CitationSource, from: 'master' | 'document'): void
  /** Into the browser's list. */
  importSources(file: Blob): Promise<void>
  addMasterSources(sources: readonly CitationSource[]): ImportedSources
  previewSource(source: CitationSource): {
    readonly citation: string
    readonly entry: readonly { readonly text: string; readonly italic?: boolean }[]
  }
}

/**
 * A source with a known id is replaced where it stands, and a new one goes to the end.
 */
const replaced = (list: readonly CitationSource[], source: CitationSource) =>
  list.some(({ id }) => id === source.id) ? list.map((one) => (one.id === source.id ? source : one)) : [...list, source]

export function useDocxSourceManager(editor: DocxEditorController): DocxSourceManager {
  const { tr } = editor
  const sourceManagerOpen = ref(false)
  const importStatus = ref('')
  const masterSources = shallowRef<readonly CitationSource[]>([])
  // Takes a whole new list, as the shallow ref doesn't notice changes inside the old one. If
  // storage refuses the write, the list in memory still holds.
  function keepMaster(sources: readonly CitationSource[]) {
    masterSources.value = sources
    writeMasterSources(sources)
  }
  const keepMasterSource = (source: CitationSource) => keepMaster(replaced(masterSources.value, source))

  function addMasterSources(found: readonly CitationSource[]): ImportedSources {
    // Ids of the document count as taken too. Otherwise an imported source could share an id with
    // another work there and replace it when copied over.
    const taken = new Set([...masterSources.value, ...editor.citationSources.value].map(({ id }) => id))
    const added: CitationSource[] = []
    for (const source of found) {
      // Compares with the browser's list and with what this run has added, so a work that occurs
      // twice in `found` is added once. A work that only the document has is still added.
      if ([...masterSources.value, ...added].some((known) => isSameCitationSource(known, source))) continue
      // The source keeps its own id if that is free; an empty or taken one is replaced by a
      // suggested tag. Adding the result to `taken` keeps the next source from getting the same.
      const id = source.id && !taken.has(source.id) ? source.id : suggestSourceTag(source, taken)
      taken.add(id)
      added.push({ ...source, id })
    }
    if (added.length) keepMaster([...masterSources.value, ...added])
    const result = { added: added.length, skipped: found.length - added.length }
    importStatus.value = tr('docx.sources.imported', result)
    return result
  }

  return {
    sourceManagerOpen,
    masterSources,
    importStatus,
    citedSourceIds: computed(() => new Set(citationOrder(editor.analyzedDocument.value))),
    openSourceManager() {
      // Reads storage again at each opening, which also brings in what another tab has stored
      // meanwhile.
      masterSources.value = readMasterSources()
      importStatus.value = ''
      sourceManagerOpen.value = true
    },
    keepMasterSource,
    copySource(source, to) {
      if (to === 'master') keepMasterSource(source)
      else editor.applyChange({ type: 'citation.source.upsert', source })
    },
    removeSource({ id }, from) {
      if (from === 'master') keepMaster(masterSources.value.filter((source) => source.id !== id))
      else editor.applyChange({ type: 'citation.source.delete', sourceId: id })
    },
    async importSources(file) {
      // This parser comes from the session and returns an object with `items`, unlike the function
      // of the same name in import-sources, which returns the array itself. A file that can't be
      // read or parsed ends in the same message as one without sources.
      const found = await file
        .text()
        .then(parseCitationSources)
        .catch(() => undefined)
      if (found?.items.length) addMasterSources(found.items)
      else importStatus.value = tr('docx.sources.unreadable')
    },
    addMasterSources,
    // The number is fixed at 1, because a preview has no place in the order of citations.
    previewSource: (source) => ({
      citation: formatCitationCluster(editor.citationStyleId.value, [{ source, number: 1 }]),
      entry: formatBibliographyEntry(editor.citationStyleId.value, source),
    }),
  }
}
