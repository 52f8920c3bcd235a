/*
 * Turns marks, which name a stretch of a paragraph in the slide's record, into DOM ranges on the
 * drawn slide and groups them by highlight name for a painter. Two lists feed it: what the search
 * found and what the host points at. A change of either list, of the slide, of its rendering or of
 * the revision schedules a repaint while there are marks to show or to clear. The ranges are then
 * worked out anew from the current state, and a mark that can't be placed is left out.
 */
import { onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import {
  createHighlightPainter,
  findTextRanges,
  HIGHLIGHT_FIND_CURRENT,
  HIGHLIGHT_FIND_MATCH,
  HIGHLIGHT_MARK,
  HIGHLIGHT_MARK_CURRENT,
} from '@/ui/tools'
import { paragraphText, type PptxSlide } from '../../model'
import type { DeckSelection } from '../deck-selection'
import type { StageView } from '../stage/stage-view'

/** A piece of a paragraph that somebody points at. */
export interface TextMark {
  readonly slideId: string
  readonly elementId: string
  /** In a table. */
  readonly row?: number
  readonly column?: number
  readonly paragraphIndex: number
  readonly startOffset: number
  readonly text: string
  /** The one that people are at. */
  readonly active?: boolean
}

/**
 * Escapes the signs that have a meaning in patterns, so "a.b" finds only a real dot. The g flag is
 * needed because matchAll throws without it.
 */
const literal = (text: string) => new RegExp(text.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`), 'g')

/**
 * Gives an empty string for whatever can't be found. A table mark without row or column looks up
 * index -1, which no array has.
 */
function sourceText(slide: PptxSlide, { elementId, row, column, paragraphIndex }: TextMark): string {
  const element = slide.elements.find(({ id }) => id === elementId)
  const paragraphs =
    element?.type === 'text'
      ? element.paragraphs
      : element?.type === 'table'
        ? element.rows[row ?? -1]?.cells[column ?? -1]?.text
        : undefined
  const paragraph = paragraphs?.[paragraphIndex]
  return paragraph ? paragraphText(paragraph) : ''
}

/** Where the mark stands on the drawn slide: the same occurrence of its text there as in the record. */
function rangeOf(slide: PptxSlide, element: Element, mark: TextMark): Range | undefined {
  const { row, column, paragraphIndex, startOffset, text } = mark
  const host = row === undefined ? element : element.querySelector(`td[data-row="${row}"][data-column="${column}"]`)
  const paragraph = host?.querySelector(`[data-paragraph-index="${paragraphIndex}"]`)
  // An empty text would match at every place, so it gets no range.
  if (!paragraph || !text) return undefined
  const pattern = literal(text)
  // Counts the occurrences that start before the mark. For "an" at offset 3 of "banana", matches
  // start at 1 and 3, so one lies before and the second range on the slide is taken.
  const before = Array.from(sourceText(slide, mark).matchAll(pattern)).filter(({ index }) => index < startOffset).length
  return findTextRanges(paragraph, pattern)[before]
}

export interface TextMarks {
  /** What the search has found. */
  readonly found: ShallowRef<readonly TextMark[]>
  /** What the host points at. */
  readonly given: ShallowRef<readonly TextMark[]>
}

/** Paints marks over the texts of the slide on the stage. */
export function useTextMarks(
  selection: DeckSelection,
  view: StageView,
  revision: () => number,
  wanted: () => readonly TextMark[] | undefined,
): TextMarks {
  const found = shallowRef<readonly TextMark[]>([])
  const given = shallowRef<readonly TextMark[]>([])
  watch(wanted, (marks) => (given.value = marks ?? []), { immediate: true })
  const painter = createHighlightPainter(
    [HIGHLIGHT_FIND_MATCH, HIGHLIGHT_FIND_CURRENT, HIGHLIGHT_MARK, HIGHLIGHT_MARK_CURRENT],
    () => {
      const { value: slide } = selection.slide
      const ranges = new Map<string, Range[]>()
      const add = (marks: readonly TextMark[], rest: string, current: string) => {
        for (const mark of marks) {
          // Marks may belong to other slides; only those of the current one whose element is drawn
          // go on.
          const node = slide && mark.slideId === slide.id && view.rendered.value?.elementNode(mark.elementId)
          const range = node && rangeOf(slide, node, mark)
          if (!range) continue
          const name = mark.active ? current : rest
          ranges.set(name, [...(ranges.get(name) ?? []), range])
        }
      }
      add(found.value, HIGHLIGHT_FIND_MATCH, HIGHLIGHT_FIND_CURRENT)
      add(given.value, HIGHLIGHT_MARK, HIGHLIGHT_MARK_CURRENT)
      return ranges
    },
  )
  let wasMarked = false
  // Runs after Vue has updated the DOM, since ranges can only be made from nodes that are already
  // there.
  watch(
    [found, given, selection.slide, view.rendered, revision],
    () => {
      const isMarked = found.value.length > 0 || given.value.length > 0
      // One more paint follows when the last mark goes, or its highlight would stay. With no marks
      // before or now, nothing is scheduled.
      if (wasMarked || isMarked) painter.schedule()
      wasMarked = isMarked
    },
    { flush: 'post', immediate: true },
  )
  onScopeDispose(() => painter.dispose())
  return { found, given }
}
