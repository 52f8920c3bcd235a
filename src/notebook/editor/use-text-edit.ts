import { computed, shallowRef } from 'vue'
import { newNotebookId, type NotebookPage, type Point, type TextElement } from '../model'
import { addToPage, changeElements } from './page-commands'
import type { OpenNotebook } from './use-notebook'

interface TextEdit extends Pick<TextElement, 'id' | 'x' | 'y' | 'text' | 'size' | 'color' | 'font'> {
  readonly pageId: string
  readonly isNew: boolean
}

/** The text that is being typed on the page. It becomes part of the notebook when typing ends. */
export function useTextEdit(notebook: OpenNotebook, refuseHidden: () => void) {
  const edit = shallowRef<TextEdit>()

  function open(point: Point, element: TextElement | undefined, color: string) {
    settle()
    const { value: page } = notebook.page
    if (!page) return
    const { x, y } = point
    const text = element ?? { id: newNotebookId(), x, y, text: '', size: 16, color }
    edit.value = { ...text, pageId: page.id, isNew: !element }
  }

  /** Writes the text into its page; one that was emptied goes away. */
  function settle() {
    const { value: done } = edit
    if (!done) return
    edit.value = undefined
    const { pageId, isNew, ...fields } = done
    const page = notebook.notebook.value?.pages.find(({ id }) => id === pageId)
    const hasText = fields.text.trim() !== ''
    if (!page || (isNew && !hasText)) return
    if (isNew && !page.layers.some(({ visible }) => visible)) {
      refuseHidden()
      return
    }
    notebook.commitPage((draft) => {
      if (isNew) addToPage(draft, { ...fields, kind: 'text' })
      else {
        const { id, text, size } = fields
        changeElements(draft, [id], (element) =>
          hasText && element.kind === 'text' ? { ...element, text, size } : undefined,
        )
      }
    }, page)
  }

  /** The page without the text that stands in the field above it. */
  const shownPage = computed((): NotebookPage | undefined => {
    const { value: page } = notebook.page
    const { value: current } = edit
    if (!page || !current || current.isNew || current.pageId !== page.id) return page
    const layers = page.layers.map((layer) => ({
      ...layer,
      elements: layer.elements.filter(({ id }) => id !== current.id),
    }))
    return { ...page, layers }
  })

  return { edit, open, settle, drop: () => (edit.value = undefined), shownPage }
}
