/*
 * Gathers the citations and bibliographies of the open document into a list, and lets the works
 * that other citation managers stored be exported or copied to the browser's list. Two computed
 * scans, one of citation fields and one of generated lists, feed the listings, the carried works
 * and the conversion to text, so all of these follow the analysed document and no copy has to be
 * kept in step. Changes leave through the controller; a read-only surface stops the copy and the
 * conversion but not the export.
 */
import { computed, type ComputedRef } from 'vue'
import { requestFileDelivery } from '@/core/host'
import {
  type CitationExportFormat,
  type CitationSource,
  detectCitationManagerField,
  exportCitationSources,
  findParagraph,
  inlinePlainText,
  isManagedBibliography,
  isSameCitationSource,
  paragraphText,
  scanCitationFields,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { sourceLabel } from './source-draft'

/** A citation or bibliography as the list of references shows it. */
export interface CitationListing {
  readonly id: string
  readonly blockId: string
  readonly isField: boolean
  readonly kind: 'citation' | 'bibliography' | 'managerCitation' | 'managerBibliography'
  readonly kindLabel: string
  readonly preview: string
  /** The works behind it. */
  readonly sourceLabel: string
}

/** Citations as a list, and what can be done with those that other programs wrote. */
export interface DocxForeignCitations {
  readonly citationListings: ComputedRef<readonly CitationListing[]>
  /** Works that other programs' citations carry. */
  readonly carriedSources: ComputedRef<readonly CitationSource[]>
  exportCarriedSources(format: CitationExportFormat): Promise<void>
  copyCarriedSources(): void
  /** Citations and bibliographies of all programs. */
  readonly convertibleCitations: ComputedRef<number>
  convertCitationsToText(): void
}

const EXTENSIONS: Readonly<Record<CitationExportFormat, string>> = { 'csl-json': 'json', ris: 'ris', bibtex: 'bib' }
const collapsed = (text: string) => text.replace(/\s+/g, ' ').trim()

export function useDocxForeignCitations(editor: DocxEditorController): DocxForeignCitations {
  const { tr } = editor
  const scanned = computed(() => scanCitationFields(editor.analyzedDocument.value))
  const bibliographies = computed(() => editor.generatedLists.value.filter(({ kind }) => kind === 'bibliography'))
  const carriedSources = computed(() => {
    const sources: CitationSource[] = []
    for (const { origin, items } of scanned.value) {
      // Word's own sources stay out, as the carried works are those of other managers.
      if (origin.manager === 'word') continue
      for (const item of items ?? []) {
        // The first copy of a work wins: a later one is dropped when its id is known or when it
        // counts as the same source. A field without decoded `items` adds nothing.
        if (!sources.some((known) => known.id === item.id || isSameCitationSource(known, item))) sources.push(item)
      }
    }
    return sources
  })
  // Fields of another role are left out here, because bibliographies are taken from the generated
  // lists.
  const citations = computed(() => scanned.value.filter(({ origin }) => origin.role === 'citation'))

  return {
    carriedSources,
    citationListings: computed(() => {
      const { value: document } = editor.analyzedDocument
      const own: CitationListing[] = []
      const foreign: CitationListing[] = []
      const untitled = tr('docx.citation.untitled')
      for (const { field, blockId, origin, items } of citations.value) {
        const isOwn = origin.manager === 'word'
        // A work without a title shows its id if it is Word's own, and otherwise a label of names,
        // title and year. Missing or empty `items` leave nothing to join, and the listing then
        // says that the citation is undecoded.
        const works = items?.map((item) => item.title || (isOwn ? item.id : sourceLabel(item))).join('; ')
        ;(isOwn ? own : foreign).push({
          id: field.id,
          blockId,
          isField: true,
          kind: isOwn ? 'citation' : 'managerCitation',
          kindLabel: isOwn
            ? tr('docx.citation.citation')
            : tr('docx.citation.managerCitation', { manager: tr(`docx.citation.${origin.manager}`) }),
          preview: collapsed(inlinePlainText(field.children)) || untitled,
          sourceLabel: works || tr('docx.citation.undecoded'),
        })
      }
      for (const { id, instruction, blockIds } of bibliographies.value) {
        const isOwn = !isManagedBibliography(instruction)
        // The translated label needs the name of a manager, so `endnote` fills in where the
        // instruction names none.
        const manager = detectCitationManagerField(instruction)?.manager ?? 'endnote'
        // The first paragraph of the list gives both the place and the preview; if it isn't found,
        // the preview falls back to the untitled text.
        const first = findParagraph(document, blockIds[0]!)
        ;(isOwn ? own : foreign).push({
          id,
          blockId: blockIds[0]!,
          isField: false,
          kind: isOwn ? 'bibliography' : 'managerBibliography',
          kindLabel: isOwn
            ? tr('docx.references.bibliography')
            : tr('docx.citation.managerBibliography', { manager: tr(`docx.citation.${manager}`) }),
          preview: (first && collapsed(paragraphText(first))) || untitled,
          sourceLabel: tr('docx.citation.entries', { count: blockIds.length }),
        })
      }
      // The document's own entries come before the foreign ones, and in both groups citations come
      // before bibliographies.
      return [...own, ...foreign]
    }),
    async exportCarriedSources(format) {
      if (carriedSources.value.length === 0) return
      // Cuts the last extension off: "thesis.v2.docx" becomes "thesis.v2". A name that is empty or
      // nothing but an extension becomes "Document".
      const name = editor.editorFileName.value.replace(/\.[^.]*$/, '') || 'Document'
      const type = format === 'csl-json' ? 'application/json' : 'text/plain'
      const blob = new Blob([exportCitationSources(carriedSources.value, format)], { type })
      try {
        await requestFileDelivery({ blob, fileName: `${name}-references.${EXTENSIONS[format]}`, intent: 'export' })
      } catch (error) {
        // A failed delivery is reported here and the promise still resolves, so a caller doesn't
        // learn of it from a rejection.
        editor.reportFailure(error)
      }
    },
    copyCarriedSources() {
      if (carriedSources.value.length === 0 || editor.readonlySurface.value) return
      // Opening comes first because it reloads the browser's list from storage and clears the
      // import status. The other way round, the message about the added sources would be wiped at
      // once.
      editor.openSourceManager()
      editor.addMasterSources(carriedSources.value)
    },
    convertibleCitations: computed(() => citations.value.length + bibliographies.value.length),
    convertCitationsToText() {
      // Citations and bibliographies are unlinked in one batch of commands. With no ids or on a
      // read-only surface, nothing is sent.
      const ids = [...citations.value.map(({ field }) => field.id), ...bibliographies.value.map(({ id }) => id)]
      if (ids.length && !editor.readonlySurface.value) {
        editor.applyChanges(ids.map((fieldId) => ({ type: 'field.unlink', fieldId })))
      }
    },
  }
}
