/*
 * Holds the state of two dialogs that change the citations of a document. Opening one parses the
 * citation out of its field and copies what can be changed into refs, and saving builds a new
 * cluster from those refs and sends it to the editor as a change. Both dialogs share one record of
 * the citation being edited, so a save goes to whatever was opened last.
 */
import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import {
  type CitationCluster,
  type CitationItem,
  citationOrder,
  findInlineNode,
  parseCitationField,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'

/** A citation whose first source the short dialog changes. */
export interface CitationDraft {
  /**
   * Empty too when the source has a locator of another kind than pages.
   */
  readonly pages: string
  readonly suppressAuthor: boolean
  readonly suppressYear: boolean
  readonly suppressTitle: boolean
}

/** The dialogs of one citation: a short one, and one that cites several sources at once. */
export interface DocxCitationDialogs {
  isCitation(fieldId: string): boolean
  /** The first source that a citation names. */
  citedSourceOf(fieldId: string): string | undefined
  readonly citationDialogOpen: Ref<boolean>
  readonly citationDraft: ShallowRef<CitationDraft>
  /** The citation that a dialog changes; nothing for a new one. */
  readonly editedCitationId: Ref<string | undefined>
  /** Does nothing for other fields. */
  openCitationDialog(fieldId: string): void
  saveCitation(): void

  readonly citationBuilderOpen: Ref<boolean>
  readonly citationItems: ShallowRef<readonly CitationItem[]>
  /**
   * Without a field, or with one that holds no citation, it starts a new citation, which needs a
   * place to go.
   */
  openCitationBuilder(fieldId?: string): void
  /** Fails with what the host's processor says, and leaves the dialog open. */
  saveBuiltCitation(): Promise<void>
}

export function useDocxCitationDialogs(editor: DocxEditorController): DocxCitationDialogs {
  const citationDialogOpen = ref(false)
  const citationDraft = shallowRef<CitationDraft>({
    pages: '',
    suppressAuthor: false,
    suppressYear: false,
    suppressTitle: false,
  })
  const citationBuilderOpen = ref(false)
  const citationItems = shallowRef<readonly CitationItem[]>([])
  const editedCitationId = ref<string>()
  // The cluster as it was parsed on opening; saving copies from it what the dialogs don't show.
  // Undefined means that the builder inserts a new citation.
  let edited: { readonly fieldId: string; readonly cluster: CitationCluster } | undefined

  // Undefined for an unknown id, for a node that isn't a field and for a field whose instruction
  // is no citation.
  const clusterOf = (fieldId: string) => {
    const node = findInlineNode(editor.snapshot.value.document, fieldId)?.node
    return node?.type === 'field' ? parseCitationField(node.instruction) : undefined
  }

  return {
    isCitation: (fieldId) => clusterOf(fieldId) !== undefined,
    citedSourceOf: (fieldId) => clusterOf(fieldId)?.items[0]?.sourceId,
    citationDialogOpen,
    citationDraft,
    editedCitationId,
    openCitationDialog(fieldId) {
      const cluster = clusterOf(fieldId)
      const [item] = cluster?.items ?? []
      // A cluster without items stops here, so saving can rely on a first item.
      if (!cluster || !item || editor.readonlySurface.value) return
      edited = { fieldId, cluster }
      editedCitationId.value = fieldId
      citationDraft.value = {
        pages: item.label === undefined || item.label === 'page' ? (item.locator ?? '') : '',
        suppressAuthor: item.suppressAuthor === true,
        suppressYear: item.suppressYear === true,
        suppressTitle: item.suppressTitle === true,
      }
      citationDialogOpen.value = true
    },
    saveCitation() {
      if (!edited) return
      const { fieldId, cluster } = edited
      const { pages, ...flags } = citationDraft.value
      // The flags are taken out of the rest, otherwise one that was switched off would come back
      // from the old item.
      const { locator, label, suppressAuthor: _a, suppressYear: _y, suppressTitle: _t, ...rest } = cluster.items[0]!
      const isPage = label === undefined || label === 'page'
      // Typed pages win: ' 12-14 ' is stored as locator '12-14' with label 'page'. With the field
      // left empty, a page locator is dropped, but locator '3' with label 'chapter' stays. Flags
      // are only written when they are on.
      const item = {
        ...rest,
        ...(pages.trim() ? { locator: pages.trim(), label: 'page' } : isPage ? {} : { locator, label }),
        ...Object.fromEntries(Object.entries(flags).filter(([, isOn]) => isOn)),
      }
      editor.applyChange({
        type: 'citation.edit',
        fieldId,
        cluster: { ...cluster, items: [item, ...cluster.items.slice(1)] },
      })
      citationDialogOpen.value = false
      editor.focusDocument()
    },

    citationBuilderOpen,
    citationItems,
    openCitationBuilder(fieldId) {
      if (editor.readonlySurface.value || editor.props.references === false) return
      const cluster = fieldId === undefined ? undefined : clusterOf(fieldId)
      if (!cluster && !editor.canCite.value) return
      // Also clears what an earlier dialog left, so that a new citation doesn't overwrite an old
      // one.
      edited = cluster && { fieldId: fieldId!, cluster }
      editedCitationId.value = edited?.fieldId
      citationItems.value = cluster?.items ?? []
      citationDialogOpen.value = false
      citationBuilderOpen.value = true
    },
    async saveBuiltCitation() {
      const { value: items } = citationItems
      // Read before the wait below, so a new citation goes where the caret was on saving.
      const at = editor.citationPlace.value
      if (items.length === 0 || (!edited && !at)) return
      const isCurrent = editor.captureDocumentOperation()
      const cluster = { id: edited?.cluster.id ?? `citation-cluster-${Date.now().toString(36)}`, items }
      const processor = editor.citationProcessor()
      const library = editor.snapshot.value.document.citationLibrary
      // Sources that the text cites already keep their order and new ones follow: A, B in the text
      // and B, C in the dialog give A, B, C.
      const order = new Set([...citationOrder(editor.snapshot.value.document), ...items.map((item) => item.sourceId)])
      const renderedText =
        processor && library && (await processor.formatCluster(cluster, { library, citationOrder: [...order] }))
      // The answer no longer counts; nothing is written and the builder stays open.
      if (!isCurrent()) return
      const written = { cluster, ...(renderedText !== undefined && { renderedText }) }
      if (edited) editor.applyChange({ type: 'citation.edit', fieldId: edited.fieldId, ...written })
      else editor.applyChange({ type: 'citation.insert', at: at!, ...written })
      citationBuilderOpen.value = false
      editor.focusDocument()
    },
  }
}
