/*
 * Holds the state of the dialog for one source and turns its draft into commands for the document.
 * Opening sets the edited source, the options and the draft together, and saving reads them back,
 * so a save goes by the options of the latest opening. Citing a placeholder doesn't use that
 * state: it asks for a tag in a prompt and cites it straight away.
 */
import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import type { CitationSource } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { draftOfSource, emptySource, freeTag, type SourceDraft, sourceOfDraft, suggestSourceTag } from './source-draft'

export interface SourceDialogOptions {
  /** A new source is cited at the caret. */
  readonly cites?: boolean
  /** Takes the source in the document's place. */
  readonly keep?: (source: CitationSource) => void
  /** Hears of the source once it is in the document. */
  readonly saved?: (source: CitationSource) => void
}

/** The dialog that describes one source. */
export interface DocxSourceDialog {
  readonly sourceDialogOpen: Ref<boolean>
  readonly sourceDraft: ShallowRef<SourceDraft>
  /** Nothing for a new source. */
  readonly editedSource: ShallowRef<CitationSource | undefined>
  /** What a source is called when nobody names it. */
  readonly suggestedTag: ComputedRef<string>
  openSourceDialog(source?: CitationSource, options?: SourceDialogOptions): void
  saveSource(): void
  /** Cites a source that is still to be described. */
  citePlaceholder(): Promise<void>
}

/** A tag stands in field codes, where these would end it. */
const isTag = (text: string) => /^[^\s"\\]+$/.test(text.trim())

export function useDocxSourceDialog(editor: DocxEditorController): DocxSourceDialog {
  const sourceDialogOpen = ref(false)
  // A shallow ref notices only a new draft, so a change has to replace the whole object rather
  // than set a field in it.
  const sourceDraft = shallowRef<SourceDraft>(emptySource)
  const editedSource = shallowRef<CitationSource>()
  const taken = () => new Set(editor.citationSources.value.map(({ id }) => id))
  const suggestedTag = computed(() => suggestSourceTag(sourceOfDraft(sourceDraft.value, ''), taken()))
  let options: SourceDialogOptions = {}

  return {
    sourceDialogOpen,
    sourceDraft,
    editedSource,
    suggestedTag,
    openSourceDialog(source, wanted = {}) {
      // With `keep` the source doesn't go into the document, so a read-only surface is no
      // obstacle.
      if (editor.readonlySurface.value && !wanted.keep) return
      editedSource.value = source
      options = wanted
      sourceDraft.value = source ? draftOfSource(source) : emptySource
      sourceDialogOpen.value = true
    },
    saveSource() {
      const { value: edited } = editedSource
      // An edited source keeps its id whatever the tag field says, as citations refer to it. For a
      // new one, blanks, quotes and backslashes are taken out and a number is added if the tag is
      // in use: "Mil 01" becomes "Mil01", or "Mil011" if that is taken. An empty tag gives way to
      // the suggested one.
      const id = edited?.id ?? (freeTag(sourceDraft.value.tag.replace(/[\s"\\]/g, ''), taken()) || suggestedTag.value)
      const source = sourceOfDraft(sourceDraft.value, id, edited)
      const { keep, cites = false, saved } = options
      // `keep` replaces the commands altogether, and `saved` isn't called then.
      if (keep) keep(source)
      else {
        // One batch, with the source ahead of the citation that names it. After an edit, citations
        // and bibliographies are written anew, since their text derives from the source.
        editor.applyChanges([
          { type: 'citation.source.upsert', source },
          ...(cites ? editor.citationCommands(id) : []),
          ...(edited ? [{ type: 'citation.updateAll' as const }, { type: 'bibliography.update' as const }] : []),
        ])
        saved?.(source)
      }
      sourceDialogOpen.value = false
    },
    async citePlaceholder() {
      const { tr } = editor
      const known = taken()
      let number = 1
      // Finds the lowest free number: with Placeholder1 in use, Placeholder2 is offered.
      while (known.has(`Placeholder${number}`)) number++
      const answer = await editor.dialogs.prompt(tr('docx.source.placeholderHint'), {
        title: tr('docx.source.placeholder'),
        value: `Placeholder${number}`,
        required: true,
        confirmLabel: tr('docx.crossReference.insert'),
        validate: (text) => (isTag(text) ? undefined : tr('docx.source.tagInvalid')),
      })
      const id = answer?.trim()
      if (!id) return
      const citation = editor.citationCommands(id)
      // If no citation can be made, the source isn't added either, so no uncited placeholder is
      // left in the document.
      if (citation.length === 0) return
      // A known tag cites the source that has it. Adding it again would replace that source with a
      // bare placeholder.
      editor.applyChanges([
        ...(known.has(id) ? [] : [{ type: 'citation.source.upsert' as const, source: { id, type: 'document' } }]),
        ...citation,
      ])
      editor.focusDocument()
    },
  }
}
