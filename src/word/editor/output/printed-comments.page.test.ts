/*
 * Checks printComments against measured boxes, so it needs a browser that really lays out text.
 * Each test builds one page, hands it over with its threads, and reads back the layer, the moved
 * places or the pages at the end. Layers and added pages hang in the body, which is why it is
 * emptied after each test.
 */
import { afterEach, expect, test } from 'vitest'
import type { WordComment } from '@/word/model'
import { printComments } from './printed-comments'

const words = {
  title: 'Comments',
  resolved: 'resolved',
  nameOf: ({ author }: { readonly author: string }) => author,
  dateOf: () => '',
  excerptOf: () => '',
}
const options = { balloonMargin: 'right', balloonWidthIn: 3.7, showConnectingLines: true } as const
const comment = (id: string, text: string): WordComment => ({ id, author: 'Ann', text })

/** A letter page on which the given comments stand. */
function pageWith(...ids: readonly string[]): HTMLElement {
  const anchors = ids.map((id) => `<span data-comment-id="${id}">word</span>`).join(' ')
  // The slot has to be there: layers are appended to the page's parent, and pages at the end go
  // behind it.
  document.body.innerHTML =
    '<div class="qrn-kit-docx-word-page-slot"><div class="qrn-kit-docx-word-page" style="width:816px;height:1056px">' +
    `<div class="qrn-kit-docx-word-page__content" style="padding:96px">${anchors}</div></div></div>`
  return document.querySelector('.qrn-kit-docx-word-page')!
}
afterEach(() => void (document.body.innerHTML = ''))

test('comments stand beside a smaller page, below each other', () => {
  const page = pageWith('a', 'b')
  const printed = printComments([page], [comment('a', 'One'), comment('b', 'Two')], options, words)
  expect(printed.pages).toEqual([])
  // The right margin of 96 gives way to a gap of 24 and balloons of 3.7 × 96 = 355.2, so the scale
  // is 816 / 1099.2, about 0.742.
  const scale = 816 / (816 - 96 + 24 + 3.7 * 96)
  const { x, top } = printed.moved(page, { x: 100, top: 0 })
  expect(x).toBeCloseTo(100 * scale)
  // In points the page is 792 high; half of the height that scaling frees, about 102, lies above
  // it.
  expect(top).toBeCloseTo((792 * (1 - scale)) / 2)
  const [first, second] = [...printed.layerOf(page)!.querySelectorAll('.qrn-kit-docx-comment-print-balloon')]
  expect([first!.textContent, second!.textContent]).toEqual(['Ann: One', 'Ann: Two'])
  expect(second!.getBoundingClientRect().top).toBeGreaterThan(first!.getBoundingClientRect().bottom)
})

test('comments on the same words stay in their order, whichever holds the other', () => {
  const page = pageWith('b', 'a')
  const [outer, inner] = page.querySelectorAll('[data-comment-id]')
  // With one anchor filling the other, both have the same box, so only the order of the comment
  // list can decide.
  outer!.replaceChildren(inner!)
  const printed = printComments([page], [comment('a', 'One?'), comment('b', 'Two.')], options, words)
  expect(printed.layerOf(page)!.textContent).toBe('Ann: One?Ann: Two.')
})

test('the line to a comment begins where its text ends, not at the end of a longer line above', () => {
  const page = pageWith('a')
  const [anchor] = page.querySelectorAll('[data-comment-id]')
  anchor!.innerHTML = 'a long line of text<br>short'
  const printed = printComments([page], [comment('a', 'One')], options, words)
  const end = [...anchor!.getClientRects()].at(-1)!.right - page.getBoundingClientRect().left
  const { x } = printed.moved(page, { x: end * 0.75, top: 0 })
  // The line is drawn in pixels, while moved gives points.
  expect(Number(printed.layerOf(page)!.querySelector('line')!.getAttribute('x1')) * 0.75).toBeCloseTo(x)
})

test('a comment too long for the margin goes on over pages at the end, without losing a word', () => {
  const text = Array.from({ length: 3000 }, (_, index) => `w${index}`).join(' ')
  const page = pageWith('a')
  const printed = printComments([page], [comment('a', text)], options, words)
  // No balloon was placed on any page, so the layers are removed and the page keeps its size.
  expect(printed.layerOf(page)).toBeUndefined()
  expect(printed.pages.length).toBeGreaterThan(1)
  const written = printed.pages.map((one) => one.textContent).join('')
  // Title and name are written once, ahead of the text, and splitting repeats neither.
  expect(written.replace(/^Comments\s*Ann\s*/, '')).toBe(text)
})
