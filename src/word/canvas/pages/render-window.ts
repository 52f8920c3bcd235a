/*
 * Works out which page indexes are drawn, and finds the page where a block or a place in it
 * stands. A watcher starts one of two chains of idle steps: one grows a run of pages from the
 * start, the other a set of neighbours around the visible range. Both share one cancel function,
 * so at most one step is pending. The drawn set combines these results with the pages of the
 * selection and of forced blocks.
 */
import { computed, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { findTopLevelBlock, type WordBlock, type WordPosition } from '@/word/model'
import type { LayoutPage } from '@/word/layout'
import type { WordCanvasProps } from '../canvas-props'
import type { CanvasPage } from './endnotes'
import type { PageView } from './page-frame'
import { placeOfSelection } from '../selection/table-range'

/** Pages that the window shows, by index, both included. */
export interface VisiblePages {
  readonly first: number
  readonly last: number
}

const FEW_PAGES = 12
/**
 * One shared set, so that recomputing without a selection gives the same object and dependents
 * aren't triggered.
 */
const NONE: ReadonlySet<number> = new Set()
const PROGRESSIVE_STEP = 3

/**
 * Runs a step when the browser is idle, after 200 ms at the latest, or by a short timer where idle
 * callbacks don't exist. The returned function cancels it.
 */
const later = (step: () => void): (() => void) => {
  if (typeof requestIdleCallback === 'function') {
    const handle = requestIdleCallback(step, { timeout: 200 })
    return () => cancelIdleCallback(handle)
  }
  const timer = setTimeout(step, 16)
  return () => clearTimeout(timer)
}

const holdsBlock = (blocks: readonly WordBlock[], id: string): boolean =>
  blocks.some(
    (block) =>
      block.id === id ||
      (block.type === 'table' && block.rows.some(({ cells }) => cells.some((cell) => holdsBlock(cell.blocks, id)))),
  )

/** The last page that shows some of a block, or the one with a place in it. A note's paragraphs are blocks, too. */
export function pageOfBlock(
  { document }: Pick<WordCanvasProps, 'document'>,
  pages: readonly CanvasPage[],
  { blockId, offset }: { readonly blockId: string; readonly offset?: number },
): LayoutPage | undefined {
  // Blocks inside tables are found through their top-level table. What has no top-level block is
  // looked for among the notes.
  const top = document && findTopLevelBlock(document, blockId)
  if (!top) {
    return pages.find(({ footnotes = [], endnotes = [] }) =>
      [...footnotes, ...endnotes].some(({ block }) => block.id === blockId),
    )
  }
  let found: LayoutPage | undefined
  for (const page of pages) {
    for (const piece of page.blocks) {
      if (piece.id !== top.id) continue
      if (top.id !== blockId && !holdsBlock([piece], blockId)) continue
      found = page
      // End offsets are exclusive: with pieces ending at 120 and 300, offset 120 is on the second
      // page. Offset 300 is below neither end, so the last page found is returned after the loop.
      // Without an offset, or in a table, the first matching piece decides.
      if (offset === undefined || top.type !== 'paragraph' || offset < (piece.__layoutEndOffset ?? Infinity))
        return page
    }
  }
  return found
}

/**
 * Which pages are drawn: those in view, then their neighbours while nothing else happens, and those that somebody needs,
 * such as the ones with the selection.
 */
export function usePageRenderWindow(
  props: Readonly<WordCanvasProps>,
  pages: Readonly<Ref<readonly CanvasPage[]>>,
  view: Readonly<Ref<PageView>>,
  visible: Readonly<Ref<VisiblePages>>,
) {
  let cancel = () => {}
  onScopeDispose(() => cancel())

  const progress = shallowRef(PROGRESSIVE_STEP)
  const drawMore = () => {
    cancel()
    if (!props.renderAllPages || progress.value >= pages.value.length) return
    cancel = later(() => {
      progress.value += PROGRESSIVE_STEP
      drawMore()
    })
  }

  const neighbours = shallowRef<ReadonlySet<number>>(new Set())
  let lastFirst = 0
  const drawNeighbours = () => {
    cancel()
    const { first, last } = visible.value
    // An unchanged first page counts as moving down.
    const direction = first >= lastFirst ? 1 : -1
    lastFirst = first
    const radius = pages.value.length > 50 ? 1 : 2
    // Nearest first, starting on the side of the movement: with pages 5 to 6 visible and radius 2,
    // moving down gives 7, 4, 8, 3, moving up 4, 7, 3, 8.
    const wanted = Array.from({ length: radius }, (_, index) => index + 1).flatMap((distance) =>
      direction > 0 ? [last + distance, first - distance] : [first - distance, last + distance],
    )
    const candidates = wanted.filter((index) => index >= 0 && index < pages.value.length)
    // Neighbours already drawn stay if they are still wanted, the others go at once. Only missing
    // ones wait for idle time, one page a step.
    neighbours.value = new Set(candidates.filter((index) => neighbours.value.has(index)))
    const missing = candidates.filter((index) => !neighbours.value.has(index))
    const next = () => {
      const index = missing.shift()
      if (index === undefined) return
      cancel = later(() => {
        neighbours.value = new Set([...neighbours.value, index])
        next()
      })
    }
    next()
  }

  watch(
    [() => props.renderAllPages, view, visible, () => pages.value.length],
    ([all], before) => {
      // Starts over only when the option is switched on; scrolling or a new page count continues
      // from the progress reached.
      if (all && !before[0]) progress.value = PROGRESSIVE_STEP
      if (all) drawMore()
      else drawNeighbours()
    },
    { immediate: true },
  )

  const selected = computed((): ReadonlySet<number> => {
    if (pages.value.length <= FEW_PAGES || !props.selection) return NONE
    const { anchor, focus, kind } = props.selection
    // Only the ends of a selection count, not the pages between them.
    const text = anchor.blockId === focus.blockId ? [focus] : [anchor, focus]
    const isOfCells = kind === 'table' && props.document
    const places: WordPosition[] = isOfCells ? [placeOfSelection(props.document, props.selection)] : text
    return new Set(places.flatMap((place) => pageOfBlock(props, pages.value, place)?.index ?? []))
  })
  const forced = computed((): ReadonlySet<number> => {
    const ids = props.forceRenderBlockIds ?? []
    return new Set(ids.flatMap((blockId) => pageOfBlock(props, pages.value, { blockId })?.index ?? []))
  })

  const drawn = computed((): ReadonlySet<number> => {
    const { renderAllPages, renderPageWindow } = props
    const all = pages.value
    const set = new Set<number>()
    const add = (from: number, to: number) => {
      // The end is exclusive and both ends are clamped, so a window of 4 to 8 in six pages adds 4
      // and 5.
      for (let index = Math.max(0, from); index < Math.min(to, all.length); index++) set.add(index)
    }
    if (renderPageWindow) add(...renderPageWindow)
    if (renderAllPages) add(0, progress.value)
    // With either option, the visible range, neighbours, selection and forced blocks add nothing.
    if (renderAllPages || renderPageWindow) return set
    if (all.length <= FEW_PAGES) add(0, all.length)
    else {
      add(visible.value.first, visible.value.last + 1)
      // Without pages, what is drawn above would move the text.
      if (props.drawsFirstPage && view.value === 'print') add(0, 1)
      for (const more of [neighbours.value, selected.value, forced.value]) for (const index of more) set.add(index)
    }
    return set
  })
  return { forced, drawn }
}
