import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import { isEqual } from '@/schema'
import type { OutlineItem } from '@/ui/tools'
import {
  type BookmarkListing,
  collectBookmarkTargets,
  headingLevelOf,
  paragraphsOf,
  paragraphText,
  walkBlocks,
  type WordDocument,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'

export interface OutlineHeading extends OutlineItem {
  readonly blockId: string
}

/** The pane at the left: headings and bookmarks, and where the reader is. */
export interface DocxNavigation {
  readonly outline: ComputedRef<readonly OutlineHeading[]>
  readonly activeOutlineItemId: ComputedRef<string | undefined>
  readonly navigationBookmarks: ComputedRef<readonly BookmarkListing[]>
  /** The block at the top of the window. */
  readonly viewportBlockId: Ref<string | undefined>
  isAboveWindow(blockId: string | undefined): boolean
  /** The heading of the outline whose menu was asked for last. */
  readonly pressedHeading: ShallowRef<{ readonly heading: OutlineHeading; readonly event: MouseEvent } | undefined>
  revealOutlineItemById(id: string): Promise<void>
  revealNavigationBookmark(name: string): Promise<void>
}

export function documentOutline(document: WordDocument): OutlineHeading[] {
  const inLists = (paragraph: { readonly generatedList?: unknown }) => paragraph.generatedList !== undefined
  return paragraphsOf(document).flatMap((paragraph) => {
    const level = inLists(paragraph) ? undefined : headingLevelOf(document, paragraph)
    const text = level === undefined ? '' : paragraphText(paragraph).replaceAll('\uFFFC', '').trim()
    if (level === undefined || !text) return []
    const marker = paragraph.numbering?.marker
    return [
      { id: `outline-${paragraph.id}`, blockId: paragraph.id, level: level - 1, text, ...(marker ? { marker } : {}) },
    ]
  })
}

/** Text that changes under a heading draws no list anew. */
const sameWhileEqual = <List>(last: List | undefined, next: List): List =>
  last !== undefined && isEqual(last, next) ? last : next

export function useDocxNavigation(
  editor: Pick<DocxEditorController, 'snapshot' | 'analyzedDocument' | 'revealBlock' | 'setEditorSelection'>,
): DocxNavigation {
  const outline = computed<readonly OutlineHeading[]>((last) =>
    sameWhileEqual(last, documentOutline(editor.analyzedDocument.value)),
  )
  const viewportBlockId = ref<string>()
  /** While a chosen heading comes into view, it is the active one, whatever passes by. */
  const goal = ref<string>()
  const places = computed(() => {
    const found = new Map<string, number>()
    // Tables count: cells are selected by them.
    walkBlocks(editor.analyzedDocument.value.blocks, ({ id }) => void found.set(id, found.size))
    return found
  })

  /** The block at the top of the window once a heading was shown. While it stays, the caret tells where one is. */
  const shownUnder = ref<string>()

  async function go(blockId: string) {
    goal.value = blockId
    editor.setEditorSelection({ anchor: { blockId, offset: 0 }, focus: { blockId, offset: 0 } })
    try {
      await editor.revealBlock(blockId)
      // The canvas tells what is on top some frames after it was scrolled.
      for (let frame = 0; frame < 3; frame++) await new Promise((resolve) => requestAnimationFrame(resolve))
      shownUnder.value = viewportBlockId.value
    } finally {
      if (goal.value === blockId) goal.value = undefined
    }
  }

  return {
    outline,
    pressedHeading: shallowRef(),
    viewportBlockId,
    isAboveWindow: (blockId) =>
      (places.value.get(blockId ?? '') ?? Infinity) < (places.value.get(viewportBlockId.value ?? '') ?? 0),
    activeOutlineItemId: computed(() => {
      const top = viewportBlockId.value
      const caret = editor.snapshot.value.selection?.anchor.blockId
      const block = goal.value ?? (top === shownUnder.value ? caret : top) ?? top ?? caret
      const place = block === undefined ? undefined : places.value.get(block)
      if (place === undefined) return undefined
      return outline.value.findLast(({ blockId }) => (places.value.get(blockId) ?? Infinity) <= place)?.id
    }),
    navigationBookmarks: computed<readonly BookmarkListing[]>((last) =>
      sameWhileEqual(
        last,
        collectBookmarkTargets(editor.analyzedDocument.value).filter(({ internal }) => !internal),
      ),
    ),
    async revealOutlineItemById(id) {
      const item = outline.value.find((heading) => heading.id === id)
      if (item) await go(item.blockId)
    },
    async revealNavigationBookmark(name) {
      const bookmark = collectBookmarkTargets(editor.snapshot.value.document).find((one) => one.name === name)
      if (bookmark) await go(bookmark.blockId)
    },
  }
}
