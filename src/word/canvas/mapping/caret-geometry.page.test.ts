import { expect, onTestFinished, test } from 'vitest'
import { caretAt } from '../selection/document-ranges'
import { scrollCaretIntoView } from './caret-geometry'

test.each([
  ['a banner that fits', 300, 0],
  ['the lines above it, of one that is higher than the window', 900, 762],
])('with the caret in the first line comes %s', (_, height, expected) => {
  const paragraph = (id: string, text: string) =>
    `<p class="qrn-kit-docx-word-paragraph" data-word-block-id="${id}" style="margin: 0"><span class="qrn-kit-docx-word-inline--text" data-word-inline-offset-start="0" data-word-inline-offset-end="${text.length}">${text}</span></p>`
  const root = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => root.remove())
  root.style.cssText = 'position: fixed; inset: 0 0 auto; height: 600px; overflow: auto'
  const running = `<div class="qrn-kit-docx-word-page__running">${paragraph('header', '')}</div>`
  root.innerHTML = `<div>${running}<div style="height: ${height}px"></div>${paragraph('first', 'News')}<div style="height: 3000px"></div></div>`
  root.scrollTop = 2000
  scrollCaretIntoView(root, root.firstElementChild!, caretAt({ blockId: 'first', offset: 0 }))
  expect(root.scrollTop).toBeCloseTo(expected, -1)
})

test('a fraction on the lowest line comes into view whole', () => {
  const root = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => root.remove())
  root.style.cssText = 'position: fixed; inset: 0 0 auto; height: 600px; overflow: auto; font: 15px/20px serif'
  const fraction = '<math><mfrac><mi>a</mi><mfrac><mi>b</mi><mi>c</mi></mfrac></mfrac></math>'
  const equation = `<span data-word-node-id="equation" data-word-inline-offset-start="0">${fraction}</span>`
  root.innerHTML = `<div><div style="height: 570px"></div><p style="margin: 0">${equation}</p><div style="height: 900px"></div></div>`
  const place = { blockId: 'line', offset: 0 }
  scrollCaretIntoView(root, root.firstElementChild!, {
    kind: 'object',
    anchor: place,
    focus: { ...place, offset: 1 },
    objectIds: ['equation'],
  })
  expect(root.querySelector('math')!.getBoundingClientRect().bottom).toBeLessThanOrEqual(600)
})
