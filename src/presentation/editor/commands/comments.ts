import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { personInitials } from '@/ui/base'
import { type CommentItem, createCommentThreadOperations } from '@/ui/canvas'
import type { PptxComment } from '../../model'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'

/** What people say about the current slide. */
export interface SlideComments {
  /** Threads in order, each followed by its answers. */
  readonly items: ComputedRef<readonly CommentItem[]>
  /** Where threads stand on the slide. */
  readonly markers: ComputedRef<readonly PptxComment[]>
  readonly activeId: Ref<string | undefined>
  /** New threads stand beside what is selected. */
  add(text: string, parentId?: string): void
  update(id: string, text: string, isDone: boolean): void
  remove(id: string): void
}

const STEP = 28

export function useSlideComments(
  deck: DeckBinding,
  selection: DeckSelection,
  author: () => { readonly id: string; readonly name: string },
): SlideComments {
  const comments = computed(() => selection.slide.value?.comments ?? [])
  const activeId = ref<string>()
  const items = computed(() => {
    const itemOf = ({ id, parentId, text, authorId, authorName, initials, date, done }: PptxComment): CommentItem => ({
      id,
      text,
      done: done === true,
      ...(parentId !== undefined && { parentId }),
      ...(authorId !== undefined && { authorId }),
      ...(authorName !== undefined && { authorName }),
      ...(initials !== undefined && { initials }),
      ...(date !== undefined && { date }),
    })
    const known = new Set(comments.value.map(({ id }) => id))
    const isFirst = ({ parentId }: PptxComment) => parentId === undefined || !known.has(parentId)
    return comments.value
      .filter(isFirst)
      .flatMap((first) => [
        itemOf({ ...first, parentId: undefined }),
        ...comments.value.filter(({ parentId }) => parentId === first.id).map(itemOf),
      ])
  })

  function place() {
    const [element] = selection.elements.value
    const { width = 960 } = deck.document.value?.slideSize ?? {}
    let [x, y] = element ? [Math.min(width - STEP, element.x + element.width), Math.max(0, element.y)] : [8, 8]
    while (comments.value.some((one) => Math.abs(one.x - x) < STEP / 2 && Math.abs(one.y - y) < STEP / 2)) y += STEP
    return { x, y }
  }

  const operations = createCommentThreadOperations<void>({
    read: () => items.value,
    write(change) {
      const slideId = selection.slide.value?.id
      if (slideId === undefined) return
      if (change.type === 'add') {
        const { text, parentId } = change
        const parent = comments.value.find(({ id }) => id === parentId)
        const { name } = author()
        const known = new Set(comments.value.map(({ id }) => id))
        const at = parent ? { x: parent.x, y: parent.y } : place()
        const by = { authorName: name, initials: personInitials(name), date: new Date().toISOString() }
        deck.run([
          { type: 'addSlideComment', slideId, text, ...at, ...by, ...(parentId !== undefined && { parentId }) },
        ])
        activeId.value = comments.value.find(({ id }) => !known.has(id))?.id
      } else if (change.type === 'update') {
        const { id, text, done } = change
        deck.run([{ type: 'updateSlideComment', slideId, commentId: id, patch: { text, done } }])
      } else deck.run([{ type: 'removeSlideComment', slideId, commentId: change.id }])
    },
  })

  return {
    items,
    markers: computed(() => comments.value.filter(({ parentId }) => parentId === undefined)),
    activeId,
    add: (text, parentId) => operations.add(text, parentId),
    update: (id, text, isDone) => operations.update(id, text, isDone),
    remove: (id) => operations.remove(id),
  }
}
