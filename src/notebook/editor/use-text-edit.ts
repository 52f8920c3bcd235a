import { computed, shallowRef } from 'vue'
import { isInfiniteBoard, newNotebookId, type NotebookPage, type Point, type TextElement } from '../model'
import { breakLines, letterAt } from '../render'
import { addToPage, changeElements } from './page-commands'
import type { OpenNotebook } from './use-notebook'

interface TextEdit extends Pick<TextElement, 'id' | 'x' | 'y' | 'text' | 'size' | 'color' | 'font'> {
  readonly pageId: string
  readonly isNew: boolean
  /** How wide its lines may get before they leave the sheet, in page points. */
  readonly room: number
  /** Before which letter typing begins. */
  readonly caret: number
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
    // Beside the edge a few letters still stand next to each other.
    const room = isInfiniteBoard(page) ? Infinity : Math.max(page.width - text.x - text.size, text.size * 3)
    edit.value = { ...text, pageId: page.id, isNew: !element, room, caret: letterAt(text, point) }
  }

  /** Writes the text into its page; one that was emptied goes away. */
  function settle() {
    const { value: done } = edit
    if (!done) return
    edit.value = undefined
    const { pageId, isNew, room, caret: _, ...fields } = done
    const page = notebook.notebook.value?.pages.find(({ id }) => id === pageId)
    const hasText = fields.text.trim() !== ''
    if (!page || (isNew && !hasText)) return
    if (isNew && !page.layers.some(({ visible }) => visible)) {
      refuseHidden()
      return
    }
    notebook.commitPage((draft) => {
      if (isNew) addToPage(draft, { ...fields, text: breakLines(fields, room), kind: 'text' })
      else {
        const { id, text, size } = fields
        changeElements(draft, [id], (element) => {
          if (!hasText || element.kind !== 'text') return undefined
          return { ...element, text: text === element.text ? text : breakLines(fields, room), size }
        })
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
