/*
 * Ties outline and search to whichever view is on the screen. Headings come from the structure as
 * it was read last; the active one is worked out from the caret, or in the preview from the scroll
 * position. Jumps go the other way: a place in the source becomes a selection, a scrolled line or
 * a match in the rendered text, depending on the mode. The find source's callbacks edit, reveal
 * and highlight through these same paths.
 */
import { computed, nextTick, onBeforeUnmount, shallowRef, watch } from 'vue'
import { useFindReplace } from '@/ui/tools'
import { createFindHighlighter, previewTextSelector, revealRenderedMatch } from '../find/find-highlighter'
import { createMarkdownFindSource, type MarkdownMatch, withMarks } from '../find/find-source'
import { countLineBreaks, findRanges, lineOffset, type MarkdownAction, type SourceRange } from '../model'
import type { MarkdownEditing } from './use-editing'
import type { MarkdownDocumentState } from './use-markdown-document'
import type { MarkdownPanes } from './use-panes'

/** A heading so many lines below the upper edge is read already. */
const belowEdge = 2

/** Outline, search, and bringing places of the source into view, whatever shows them. */
export function useNavigation(
  state: MarkdownDocumentState,
  panes: MarkdownPanes,
  { select }: MarkdownEditing,
  isReadonly: () => boolean,
) {
  const { session, document, selection, structure } = state
  const { sourceEditor, preview, wordView, mode, showsSource, showsWord } = panes

  const headings = computed(() => structure.value?.structure.headings ?? [])
  /** Where the caret of the page is in the source. */
  const pageCaret = shallowRef<number>()
  function followPage() {
    pageCaret.value = wordView.value?.sourceOffset()
  }
  // Pasted text before the caret comes into the source after the caret has moved.
  watch(structure, followPage)
  /** What is read in the preview, which has no caret. */
  const readLine = shallowRef(belowEdge)
  /** Where the preview stands since a heading was chosen: the last ones don't reach its upper edge. */
  let restsAt: number | undefined
  function followPreview() {
    const shown = mode.value === 'preview' ? preview.value : undefined
    // While the preview still rests where goToHeading left it, the chosen heading stays active.
    // The first scroll away from there ends that.
    if (!shown || shown.$el.scrollTop === restsAt) return
    restsAt = undefined
    readLine.value = shown.getTopLine() + belowEdge
  }
  // After rendering, since the preview's template ref is filled only then.
  watch(mode, followPreview, { flush: 'post' })
  const activeHeading = computed(() => {
    if (mode.value === 'preview') return headings.value.findLast(({ line }) => line <= readLine.value)?.id
    const caret = (showsWord.value ? pageCaret.value : undefined) ?? selection.value.start
    const section = structure.value?.structure.sections.findLast(({ start }) => start <= caret)
    if (!section) return undefined
    const caretLine = section.line + countLineBreaks(structure.value!.source.slice(section.start, caret))
    return headings.value.findLast(({ line }) => line <= caretLine)?.id
  })
  function goToHeading(id: string) {
    if (showsWord.value) {
      const index = headings.value.findIndex((heading) => heading.id === id)
      wordView.value?.revealHeading(id, index)
      return
    }
    // The id must be one of the current headings; an unknown one throws here.
    const { line } = headings.value.find((heading) => heading.id === id)!
    if (!showsSource.value) {
      preview.value?.scrollToHeading(id)
      restsAt = preview.value?.$el.scrollTop
      readLine.value = line
      return
    }
    // Comes before the selection moves: in split mode followScroll ignores the pane that doesn't
    // lead, so the preview would not follow the source if it had been touched last.
    panes.leadBySource()
    const offset = lineOffset(session.getDocument().content, line)
    select({ start: offset, end: offset }, true)
  }

  /** Scrolls there; people keep what they have selected. */
  function showPlace({ start }: SourceRange) {
    if (showsWord.value) return void wordView.value?.revealPlace(start)
    const line = 1 + countLineBreaks(session.getDocument().content, start)
    sourceEditor.value?.scrollToLine(line)
    preview.value?.scrollToLine(line)
  }

  async function revealRange(range: SourceRange, query = '', matchIndex = 0) {
    select({ ...range, direction: 'forward' }, true)
    if (showsSource.value) return
    // The rendered views are searched only after Vue has brought them up to date.
    await nextTick()
    if (showsWord.value) return revealOnPage(range, query)
    const section = preview.value?.sectionAt(range.start)
    if (!section) return
    const { content } = session.getDocument()
    revealRenderedMatch({
      content,
      match: range,
      matchIndex,
      query: query || content.slice(range.start, range.end),
      root: section.element,
      selector: previewTextSelector,
    })
  }

  async function revealOnPage(range: SourceRange, query: string) {
    // Where something was replaced, the page is drawn anew, at the caret.
    await wordView.value?.ready()
    const piece = await wordView.value?.revealPlace(range.start)
    const wanted = query || session.getDocument().content.slice(range.start, range.end).trim()
    if (!piece || !wanted) return
    // Counts only from the start of the drawn piece. Two matches before the range give 2, the
    // zero-based index of the third.
    const before = findRanges(session.getDocument().content.slice(piece.start, range.start), wanted, { asRead: true })
    wordView.value?.showFound(piece.id, wanted, before.length)
  }

  let matches: readonly MarkdownMatch[] = []
  // The view is chosen anew at each painting, so a refresh is enough after a change of mode. The
  // source comes first: in split mode matches are painted there and not in the preview.
  const highlighter = createFindHighlighter(() => {
    const view = sourceEditor.value
    if (showsSource.value && view) return { kind: 'source', textRange: (range) => view.textRange(range) }
    const page = wordView.value?.rootElement()
    if (page) {
      const blockAt = (offset: number) => wordView.value?.blockAt(offset)
      return { kind: 'rendered', root: page, selector: '.qrn-kit-docx-word-paragraph', blockAt }
    }
    const root = preview.value?.root
    const blockAt = (offset: number) => preview.value?.sectionAt(offset)
    return root ? { kind: 'rendered', root, selector: previewTextSelector, blockAt } : undefined
  })
  // The callbacks reveal and highlight read find, which is declared further down, so they must not
  // run before useFindReplace has returned.
  const findSource = createMarkdownFindSource({
    document: () => document.value,
    showsSource: () => showsSource.value,
    replace(ranges, text) {
      // On the page, signs are only signs.
      const typed = showsWord.value ? wordView.value?.spellTyped(document.value.content, ranges, text) : undefined
      // Deleting on the page goes through withMarks to get the range; other replacements keep it
      // as found. A spelling made for the page wins over the plain text, range by range.
      const actions = ranges.map((range, index): MarkdownAction => ({
        type: 'replaceText',
        range: showsWord.value && !text ? withMarks(document.value.content, range) : range,
        text: typed?.[index] ?? text,
      }))
      // Last range first, so that an edit doesn't shift those still to come. With "ab" at 0 and 10
      // replaced by "abc", the second would otherwise stand at 11. One call keeps them all one
      // undoable step.
      state.apply(actions.toReversed())
    },
    readFrom() {
      const line = panes.topLine()
      // No top line means that neither source nor preview is there, so the search starts at the
      // page's caret, or at 0 without one.
      if (line === undefined) return wordView.value?.sourceOffset() ?? 0
      return lineOffset(document.value.content, Math.floor(line))
    },
    reveal({ anchor }) {
      // Only matches of the same section count: the others may not be drawn.
      const section = preview.value?.sectionAt(anchor.start)
      const before = section ? document.value.content.slice(section.start, anchor.start) : ''
      return revealRange(
        anchor,
        find.query.value,
        findRanges(before, find.query.value, { asRead: !showsSource.value }).length,
      )
    },
    highlight(found, activeId) {
      matches = found
      highlighter.setFromMatches(find.query.value, found, activeId)
    },
  })
  const find = useFindReplace(shallowRef(findSource), { readonly: isReadonly })
  // Both changes can replace the drawn elements, so the ranges are built again once the new ones
  // stand in the page.
  watch([mode, structure], () => highlighter.refresh(), { flush: 'post' })
  onBeforeUnmount(() => highlighter.dispose())

  return {
    headings,
    activeHeading,
    followPage,
    followPreview,
    goToHeading,
    revealRange,
    showPlace,
    find,
    /** The source draws other lines with the next frame. */
    markAfterScroll: () => matches.length && requestAnimationFrame(() => highlighter.refresh()),
  }
}
