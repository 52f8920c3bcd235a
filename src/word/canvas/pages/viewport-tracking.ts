import { nextTick, onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { fragmentOf } from '../mapping/dom-positions'
import type { VisiblePages } from './render-window'
import { placeOfSelection } from '../selection/table-range'

export interface ViewportTracking {
  readonly visible: Readonly<ShallowRef<VisiblePages>>
  /** Looks again which pages and which block are in view. */
  trackViewport(): void
  /**
   * The same after pages were drawn, which may be higher or lower than their places were. Pages that were in view before
   * still count: drawing them in turn could go on for ever.
   */
  trackDrawnPages(): void
  /** Reports the page of the caret while it is in view, else the one that is being read. */
  reportPage(): void
}

/** So far below the upper edge a page counts as the one being read. */
const READING_LINE = 12
/** The same for a block: a heading that was just brought into view does. */
const BLOCK_LINE = 80

/** The first element that ends below a line; they stand below one another, or in rows. */
function firstEndingBelow(elements: HTMLCollection, line: number): number {
  let [low, high] = [0, elements.length - 1]
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if (elements[middle]!.getBoundingClientRect().bottom > line) high = middle
    else low = middle + 1
  }
  return low
}

/** So many pages more than those in view may count. */
const MOST_KEPT = 8

export function useViewportTracking(
  { props, root, host, emit }: CanvasPorts,
  pageCount: () => number,
): ViewportTracking {
  const visible = shallowRef<VisiblePages>({ first: 0, last: 0 })
  let frame = 0
  let later = 0
  /** The page at the reading line. */
  let read = 0
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    cancelAnimationFrame(later)
  })

  function caretPage(): number | undefined {
    const { document, selection, mode } = props
    const isShown = mode !== 'readonly' && selection && document
    const [pages, position] = [host(), isShown ? placeOfSelection(document, selection) : undefined]
    const paragraph = pages && position && fragmentOf(pages, position)
    if (!paragraph) return undefined
    const { first, last } = visible.value
    for (let index = first; index <= last; index++) if (pages.children[index]?.contains(paragraph)) return index
    return undefined
  }
  function reportPage() {
    emit('pageChange', (caretPage() ?? read) + 1, pageCount())
  }

  /** Reports the first block that ends below a line, however near to it the next one begins, if it is in the window. */
  function reportBlock(pages: HTMLCollection, line: number, bottom: number) {
    const at = firstEndingBelow(pages, line)
    // Below a page's last line, the next page is read.
    const blocks = [pages[at], pages[at + 1]].flatMap((page) => [
      ...(page?.querySelectorAll(`.${classes.pageContent} .${classes.block}[${marks.blockId}]`) ?? []),
    ])
    let found: Element | undefined
    for (const block of blocks) {
      // In a table, it is the first one of its row.
      const isCloser = !found || found.contains(block)
      if (isCloser && block.getBoundingClientRect().bottom > line) found = block
    }
    const isUnseen = found && found.getBoundingClientRect().top >= bottom
    const read = (isUnseen && blocks[blocks.indexOf(found!) - 1]) || found || blocks.at(-1)
    const id = read?.getAttribute(marks.blockId)
    if (id) emit('viewportBlockChange', id)
  }

  /** With the pages of before. Where these are far away, the next frame looks again. */
  function joined({ first, last }: VisiblePages): VisiblePages {
    const { value: before } = visible
    const both = { first: Math.min(first, before.first), last: Math.max(last, before.last) }
    if (both.last - both.first - (last - first) <= MOST_KEPT) return both
    cancelAnimationFrame(later)
    later = requestAnimationFrame(() => track(false))
    return before
  }

  function track(keepsPages: boolean) {
    const slots = host()?.children
    const box = root()?.getBoundingClientRect()
    if (!slots?.length || !box) return
    const first = firstEndingBelow(slots, box.top)
    let last = first
    while (last + 1 < slots.length && slots[last + 1]!.getBoundingClientRect().top < box.bottom) last++
    const next = keepsPages ? joined({ first, last }) : { first, last }
    if (next.first !== visible.value.first || next.last !== visible.value.last) visible.value = next

    const line = box.top + READING_LINE
    const distance = (index: number) => Math.abs(slots[index]!.getBoundingClientRect().top - line)
    const current = first < last && distance(first + 1) <= distance(first) ? first + 1 : first
    read = current
    reportPage()
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      void nextTick(() => {
        const pages = host()?.children
        if (pages?.length) reportBlock(pages, box.top + BLOCK_LINE, box.bottom)
      })
    })
  }
  return { visible, trackViewport: () => track(false), trackDrawnPages: () => track(true), reportPage }
}
