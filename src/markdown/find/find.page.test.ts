/*
 * Checks in a real document how found and changed words are shown. One part paints matches through
 * the CSS highlight registry, one selects a match in rendered text, and one wraps changed words in
 * spans. Expected positions are offsets into the joined text of elements, not into single text
 * nodes.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { markPreviewWordChanges, markTextRanges } from '../diff/mark-ranges'
import { createFindHighlighter, revealRenderedMatch } from './find-highlighter'

// Highlights and the selection belong to the document that the tests share, so its body is emptied
// after each of them.
afterEach(() => document.body.replaceChildren())

function page(html: string): HTMLElement {
  const root = document.body.appendChild(document.createElement('div'))
  root.innerHTML = html
  return root
}

it('paints the matches, the current one apart, and takes only its own away', async () => {
  // The first match isn't drawn, as in a long text.
  const root = page('<ul><li><p>one two</p><ul><li>TWO</li></ul></li></ul>')
  // The drawn block begins at source offset 6: the match at 0 to 3 lies before it, those at 6 and
  // 11 are `two` and `TWO`.
  const blockAt = () => ({ element: root, start: 6 })
  const highlighter = () => createFindHighlighter(() => ({ kind: 'rendered', root, selector: 'li, p', blockAt }))
  const [first, second] = [highlighter(), highlighter()]
  const results = [
    { id: 'hidden', anchor: { start: 0, end: 3 } },
    { id: 'a', anchor: { start: 6, end: 9 } },
    { id: 'b', anchor: { start: 11, end: 14 } },
  ]
  first.setFromMatches('Two', results, 'b')
  second.set('one', [{ start: 0, end: 3, active: false }])
  const painted = (name: string) => [...(CSS.highlights.get(`qrn-kit-ui-find-${name}`) ?? [])].map(String)
  // Both highlighters paint into the same named highlights, and not at once, hence the wait.
  // Disposing of the first must leave the `one` of the second.
  await vi.waitFor(() => expect([painted('current'), painted('match')]).toEqual([['TWO'], ['two', 'one']]))
  first.dispose()
  expect([painted('current'), painted('match')]).toEqual([[], ['one']])
  second.dispose()
})

it('shows the match that the source has there, or the first', () => {
  const root = page('<p>a cat</p><p>a Cat, a cat</p>')
  const reveal = (matchIndex: number) => {
    revealRenderedMatch({ content: 'cat', match: { start: 0, end: 3 }, matchIndex, query: '', root, selector: 'p' })
    const { anchorNode, anchorOffset } = getSelection()!
    return `${[...root.children].indexOf(anchorNode!.parentElement!)}:${anchorOffset}`
  }
  // Match 2 is the third `cat`, at offset 9 of the second paragraph. There is no match 9, so the
  // first is shown.
  expect([0, 2, 9].map(reveal)).toEqual(['0:2', '1:9', '0:2'])
})

it('marks changed words across elements', () => {
  const block = page('<p>one <b>two three</b> four</p>').firstElementChild!
  // The text reads `one two three four`. The range from 8 to 18 leaves the bold element at 13, so
  // it takes two spans.
  markTextRanges(
    block,
    [
      { start: 0, end: 3 },
      { start: 8, end: 18 },
    ],
    'x',
  )
  expect(block.innerHTML).toBe(
    '<span class="x">one</span> <b>two <span class="x">three</span></b><span class="x"> four</span>',
  )
  const [before, after] = ['delete', 'insert'].map((kind) =>
    page(`<p class="qrn-kit-ui-markdown-diff__preview-change--${kind}">the ${kind} cat</p>`),
  )
  markPreviewWordChanges(before!, after!)
  expect(after!.innerHTML).toBe(
    '<p class="qrn-kit-ui-markdown-diff__preview-inline-block--insert">the <span class="qrn-kit-ui-markdown-diff__preview-inline--insert">insert</span> cat</p>',
  )
})
