import { computed, type ComputedRef } from 'vue'
import { type AuthorColors, authorColorsOf, provideAuthorColors } from '@/word/render'
import type { DocxEditorController } from '../editor-context'

export interface DocxAuthorColors {
  /** Of everybody who has changed the document or commented on it since it was opened, and the one beside it. */
  readonly authorColors: ComputedRef<AuthorColors>
}

/** Pages, comments, headers and notes all ask here, so that a person has one colour for as long as a document is open. */
export function useDocxAuthorColors(
  editor: Pick<DocxEditorController, 'snapshot' | 'canvasDocumentKey' | 'comparedOriginal' | 'presentColors'>,
): DocxAuthorColors {
  // The lists stay the same records while somebody types.
  const revisions = computed(() => editor.snapshot.value.document.revisions)
  const comments = computed(() => editor.snapshot.value.document.comments)
  let given: { readonly key: number; readonly colors: AuthorColors } | undefined
  const authorColors = computed(() => {
    const { value: key } = editor.canvasDocumentKey
    const before = given?.key === key ? given.colors : undefined
    const own = authorColorsOf(
      { revisions: revisions.value, comments: comments.value },
      before,
      editor.presentColors.value,
    )
    const beside = editor.comparedOriginal.value?.document
    given = { key, colors: beside ? authorColorsOf(beside, own) : own }
    return given.colors
  })
  provideAuthorColors(authorColors)
  return { authorColors }
}
