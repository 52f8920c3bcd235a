/*
 * Lays out small documents in the live page and checks where `scrollCaretIntoView` leaves the
 * scroll position, which depends on measured boxes. The caret cases start far below the first
 * line, the others go through `showObject`. Each root is fixed to the top of the viewport, so its
 * visible part spans 0 to 600.
 */
import { expect, onTestFinished, test } from 'vitest'
import { caretAt } from '../selection/document-ranges'
import { scrollCaretIntoView } from './caret-geometry'

// From 2000, a line at 900 needs -1108, and 130 more for the lines above: 762. At 300 the same sum
// gives 162, less than the room above the caret, so it becomes 0.
test.each([
  ['a banner that fits', 300, 0],
  ['the lines above it, of one that is higher than the window', 900, 762],
])('with the caret in the first line comes %s', (_, height, expected) => {
  const paragraph = (id: string, text: string) =>
    `<p class="qrn-kit-docx-word-paragraph" data-word-block-id="${id}" style="margin: 0"><span class="qrn-kit-docx-word-inline--text" data-word-inline-offset-start="0" data-word-inline-offset-end="${text.length}">${text}</span></p>`
  const root = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => root.remove())
  root.style.cssText = 'position: fixed; inset: 0 0 auto; height: 600px; overflow: auto'
  // This paragraph stands before the first one of the text and must be skipped, or the banner
  // would stop at 162.
  const running = `<div class="qrn-kit-docx-word-page__running">${paragraph('header', '')}</div>`
  root.innerHTML = `<div>${running}<div style="height: ${height}px"></div>${paragraph('first', 'News')}<div style="height: 3000px"></div></div>`
  root.scrollTop = 2000
  scrollCaretIntoView(root, root.firstElementChild!, caretAt({ blockId: 'first', offset: 0 }))
  expect(root.scrollTop).toBeCloseTo(expected, -1)
})

/** A window of 600 pixels with a chosen object, scrolled to `scrollTop` and then as far as the object needs. */
function showObject(object: string, above: number, scrollTop: number): HTMLElement {
  const root = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => root.remove())
  root.style.cssText = 'position: fixed; inset: 0 0 auto; height: 600px; overflow: auto; font: 15px/20px serif'
  const chosen = `<span data-word-node-id="chosen" data-word-inline-offset-start="0">${object}</span>`
  root.innerHTML = `<div><div style="height: ${above}px"></div><p style="margin: 0">${chosen}</p><div style="height: 3000px"></div></div>`
  // As a block the span encloses the photo. Round an equation it stays inline, so `math` itself
  // must be measured.
  root.querySelector<HTMLElement>('span')!.style.display = object.startsWith('<math') ? '' : 'block'
  root.scrollTop = scrollTop
  // No element has this block id: the object is found by `objectIds` alone.
  const place = { blockId: 'line', offset: 0 }
  scrollCaretIntoView(root, root.firstElementChild!, {
    kind: 'object',
    anchor: place,
    focus: { ...place, offset: 1 },
    objectIds: ['chosen'],
  })
  return root
}

test('a fraction on the lowest line comes into view whole', () => {
  const fraction = '<math><mfrac><mi>a</mi><mfrac><mi>b</mi><mi>c</mi></mfrac></mfrac></math>'
  const root = showObject(fraction, 570, 0)
  expect(root.querySelector('math')!.getBoundingClientRect().bottom).toBeLessThanOrEqual(600)
})

// The photo spans 1000 to 1900. At 980 and 1300 it fills over half the window, so nothing moves.
// From 100 its lower end counts: 1900 - 592 = 1308, within the tolerance of nearly 16.
test.each([
  ['stays where its upper end is seen', 980, 980],
  ['stays where its lower end is seen', 1300, 1300],
  ['comes into view from below', 100, 1312],
])('a photo that is higher than the window %s', (_, scrollTop, expected) => {
  const photo = '<span style="display: block; height: 900px"></span>'
  expect(showObject(photo, 1000, scrollTop).scrollTop).toBeCloseTo(expected, -1.5)
})
