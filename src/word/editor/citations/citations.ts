import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import {
  type CitationCluster,
  citationOrder,
  type CitationSource,
  type DocxCommand,
  findCitationStyle,
  findInlineNode,
  findParagraph,
  formatBibliographyEntry,
  formatCitationCluster,
  isSameCitationSource,
  parseCitationField,
} from '@/word/model'
import { parseCitationSources } from '../../session'
import type { DocxEditorController } from '../editor-context'
import { readMasterSources, writeMasterSources } from './master-list'
import { draftOfSource, emptySource, type SourceDraft, sourceOfDraft, suggestSourceTag } from './source-draft'

export type BibliographyGallery = 'bibliography' | 'references' | 'worksCited'

/** The citation that its dialog changes. */
export interface CitationDraft {
  readonly pages: string
  readonly suppressAuthor: boolean
  readonly suppressYear: boolean
  readonly suppressTitle: boolean
}

/** Works that the text cites, and the lists of them. */
export interface DocxCitations {
  readonly citationSources: ComputedRef<readonly CitationSource[]>
  readonly citationStyleId: ComputedRef<string>
  /** The caret stands where a citation can go. */
  readonly canCite: ComputedRef<boolean>
  cite(sourceId: string): void
  selectCitationStyle(styleId: string): void
  insertBibliography(gallery: BibliographyGallery): void
  updateCitations(): void

  readonly sourceDialogOpen: Ref<boolean>
  readonly sourceDraft: ShallowRef<SourceDraft>
  /** Nothing for a new source. */
  readonly editedSource: ShallowRef<CitationSource | undefined>
  /** A new source is cited at the caret once it is saved. */
  openSourceDialog(source?: CitationSource, inMasterList?: boolean): void
  saveSource(): void

  readonly citationDialogOpen: Ref<boolean>
  readonly citationDraft: ShallowRef<CitationDraft>
  /** Does nothing for other fields. */
  openCitationDialog(fieldId: string): void
  saveCitation(): void
  isCitation(fieldId: string): boolean

  readonly sourceManagerOpen: Ref<boolean>
  /** Sources of all documents of this browser. */
  readonly masterSources: ShallowRef<readonly CitationSource[]>
  readonly citedSourceIds: ComputedRef<ReadonlySet<string>>
  openSourceManager(): void
  /** To the other list. */
  copySource(source: CitationSource, to: 'master' | 'document'): void
  removeSource(source: CitationSource, from: 'master' | 'document'): void
  /** How many came in, and how many were there already; nothing when the file holds no sources. */
  importSources(file: Blob): Promise<{ readonly added: number; readonly skipped: number } | undefined>
  previewSource(source: CitationSource): {
    readonly citation: string
    readonly entry: readonly { readonly text: string; readonly italic?: boolean }[]
  }
}

const replaced = (list: readonly CitationSource[], source: CitationSource) =>
  list.some(({ id }) => id === source.id) ? list.map((one) => (one.id === source.id ? source : one)) : [...list, source]

export function useDocxCitations(
  editor: Pick<
    DocxEditorController,
    'snapshot' | 'analyzedDocument' | 'tr' | 'dispatchLegacyCommand' | 'dispatchLegacyCommands' | 'focusDocument'
  >,
): DocxCitations {
  const library = computed(() => editor.snapshot.value.document.citationLibrary)
  const citationSources = computed(() => (library.value?.sources ?? []) as readonly CitationSource[])
  const citationStyleId = computed(() => findCitationStyle(library.value?.styleId ?? '')?.id ?? 'apa')
  const place = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (!selection || (selection.kind ?? 'text') !== 'text') return undefined
    const paragraph = findParagraph(document, selection.focus.blockId)
    return paragraph && !paragraph.generatedList ? selection.focus : undefined
  })

  const sourceDialogOpen = ref(false)
  const sourceDraft = shallowRef<SourceDraft>(emptySource)
  const editedSource = shallowRef<CitationSource>()
  let isMasterEdit = false
  const sourceManagerOpen = ref(false)
  const masterSources = shallowRef<readonly CitationSource[]>([])
  const citationDialogOpen = ref(false)
  const citationDraft = shallowRef<CitationDraft>({
    pages: '',
    suppressAuthor: false,
    suppressYear: false,
    suppressTitle: false,
  })
  let editedCitation: { readonly fieldId: string; readonly cluster: CitationCluster } | undefined

  const citation = (sourceId: string): readonly DocxCommand[] =>
    place.value
      ? [{ type: 'citation.insert', at: place.value, cluster: { id: `citation-${sourceId}`, items: [{ sourceId }] } }]
      : []
  function keepMaster(sources: readonly CitationSource[]) {
    masterSources.value = sources
    writeMasterSources(sources)
  }
  const clusterOf = (fieldId: string) => {
    const node = findInlineNode(editor.snapshot.value.document, fieldId)?.node
    return node?.type === 'field' ? parseCitationField(node.instruction) : undefined
  }

  return {
    citationSources,
    citationStyleId,
    canCite: computed(() => place.value !== undefined),
    cite(sourceId) {
      const commands = citation(sourceId)
      if (commands.length) editor.dispatchLegacyCommands(commands)
    },
    selectCitationStyle: (styleId) =>
      void editor.dispatchLegacyCommands([
        { type: 'citation.style.set', styleId },
        { type: 'citation.updateAll' },
        { type: 'bibliography.update' },
      ]),
    insertBibliography(gallery) {
      const title = editor.tr(`docx.references.${gallery}Title`)
      if (place.value) editor.dispatchLegacyCommand({ type: 'bibliography.insert', at: place.value, gallery, title })
    },
    updateCitations: () =>
      void editor.dispatchLegacyCommands([{ type: 'citation.updateAll' }, { type: 'bibliography.update' }]),

    sourceDialogOpen,
    sourceDraft,
    editedSource,
    openSourceDialog(source, inMasterList = false) {
      editedSource.value = source
      isMasterEdit = inMasterList
      sourceDraft.value = source ? draftOfSource(source) : emptySource
      sourceDialogOpen.value = true
    },
    saveSource() {
      const { value: edited } = editedSource
      const taken = new Set(citationSources.value.map(({ id }) => id))
      const id = edited?.id ?? suggestSourceTag(sourceOfDraft(sourceDraft.value, ''), taken)
      const source = sourceOfDraft(sourceDraft.value, id, edited)
      if (isMasterEdit) keepMaster(replaced(masterSources.value, source))
      else {
        const isCited = !edited && !sourceManagerOpen.value
        editor.dispatchLegacyCommands([
          { type: 'citation.source.upsert', source },
          ...(isCited ? citation(id) : []),
          ...(edited ? [{ type: 'citation.updateAll' as const }, { type: 'bibliography.update' as const }] : []),
        ])
      }
      sourceDialogOpen.value = false
    },

    citationDialogOpen,
    citationDraft,
    isCitation: (fieldId) => clusterOf(fieldId) !== undefined,
    openCitationDialog(fieldId) {
      const cluster = clusterOf(fieldId)
      const [item] = cluster?.items ?? []
      if (!cluster || !item) return
      editedCitation = { fieldId, cluster }
      citationDraft.value = {
        pages: item.label === undefined || item.label === 'page' ? (item.locator ?? '') : '',
        suppressAuthor: item.suppressAuthor === true,
        suppressYear: item.suppressYear === true,
        suppressTitle: item.suppressTitle === true,
      }
      citationDialogOpen.value = true
    },
    saveCitation() {
      if (!editedCitation) return
      const { fieldId, cluster } = editedCitation
      const { pages, ...flags } = citationDraft.value
      const { locator, label, suppressAuthor: _a, suppressYear: _y, suppressTitle: _t, ...rest } = cluster.items[0]!
      const isPage = label === undefined || label === 'page'
      const item = {
        ...rest,
        ...(pages.trim() ? { locator: pages.trim(), label: 'page' } : isPage ? {} : { locator, label }),
        ...Object.fromEntries(Object.entries(flags).filter(([, isOn]) => isOn)),
      }
      editor.dispatchLegacyCommand({
        type: 'citation.edit',
        fieldId,
        cluster: { ...cluster, items: [item, ...cluster.items.slice(1)] },
      })
      citationDialogOpen.value = false
      editor.focusDocument()
    },

    sourceManagerOpen,
    masterSources,
    citedSourceIds: computed(() => new Set(citationOrder(editor.analyzedDocument.value))),
    openSourceManager() {
      masterSources.value = readMasterSources()
      sourceManagerOpen.value = true
    },
    copySource(source, to) {
      if (to === 'master') keepMaster(replaced(masterSources.value, source))
      else editor.dispatchLegacyCommand({ type: 'citation.source.upsert', source })
    },
    removeSource({ id }, from) {
      if (from === 'master') keepMaster(masterSources.value.filter((source) => source.id !== id))
      else editor.dispatchLegacyCommand({ type: 'citation.source.delete', sourceId: id })
    },
    async importSources(file) {
      const found = (await parseCitationSources(await file.text()))?.items
      if (!found?.length) return undefined
      const taken = new Set([...masterSources.value, ...citationSources.value].map(({ id }) => id))
      const added: CitationSource[] = []
      for (const source of found) {
        if ([...masterSources.value, ...added].some((known) => isSameCitationSource(known, source))) continue
        const id = source.id && !taken.has(source.id) ? source.id : suggestSourceTag(source, taken)
        taken.add(id)
        added.push({ ...source, id })
      }
      if (added.length) keepMaster([...masterSources.value, ...added])
      return { added: added.length, skipped: found.length - added.length }
    },
    previewSource: (source) => ({
      citation: formatCitationCluster(citationStyleId.value, [{ source, number: 1 }]),
      entry: formatBibliographyEntry(citationStyleId.value, source),
    }),
  }
}
