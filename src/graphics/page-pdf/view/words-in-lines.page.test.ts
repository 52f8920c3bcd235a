/*
 * Lays out real paragraphs in the page and compares the places that wordsInLines works out from
 * measured widths with the boxes that ranges report for the same words, then checks that it gives
 * undefined where such sums would not hold.
 */
import { afterEach, expect, test } from 'vitest'
import { pageFacts } from './element-facts'
import { rangeOf } from './ranges'
import { wordsInLines } from './words-in-lines'

afterEach(() => document.body.replaceChildren())

function paragraph(css: string, text: string): HTMLElement {
  const element = document.createElement('p')
  // The caller's css comes last, so that its width replaces the 260px.
  element.style.cssText = `margin: 0; width: 260px; font: 15px Arimo, Arial, sans-serif; ${css}`
  // Two strings make two text nodes, so the measured one starts partway along the first line.
  element.append('Before: ', text)
  document.body.append(element)
  return element
}
const text = 'The parties are bound by what they have agreed upon, in writing, before the first of March. '.repeat(4)

test.for(['', 'text-align: justify', 'text-align: right; white-space: pre-wrap', 'text-align: justify; zoom: 1.5'])(
  'words stand where the page has them: %s',
  (css) => {
    const element = paragraph(css, text)
    const node = element.lastChild as Text
    // Measured widths are multiplied by this zoom: at 1.5, letters of 15px take the room of
    // 22.5px.
    const facts = { ...pageFacts(element), zoom: Number(element.style.zoom) || 1 }
    const placed = wordsInLines(node, facts)!
    const words = [...text.matchAll(/[^ ]+/g)]
    expect(placed.map((word) => word.text)).toEqual(words.map(([word]) => word))
    for (const [index, word] of words.entries()) {
      const box = rangeOf(node, word.index, word.index + word[0].length).getBoundingClientRect()
      const { left, top, width } = placed[index]!
      expect(Math.max(Math.abs(left - box.left), Math.abs(top - box.top), Math.abs(width - box.width))).toBeLessThan(1)
    }
  },
)

test('words that break, and letters that stand otherwise, are left to be measured one by one', () => {
  // Spacing and direction are refused by style alone; at 30px, words such as "agreed" don't fit on
  // a line.
  const places = ['letter-spacing: 1px', 'direction: rtl', 'width: 30px'].map((css) => {
    const element = paragraph(`overflow-wrap: anywhere; ${css}`, text)
    return wordsInLines(element.lastChild as Text, pageFacts(element))
  })
  expect(places).toEqual([undefined, undefined, undefined])
})
