/*
 * Measures a selection over three adjacent runs in a drawn paragraph. The rectangles' widths must
 * add up to the line's drawn width, so a run that came back both as element and as letters would
 * fail it.
 */
import { expect, onTestFinished, test } from 'vitest'
import { rangeRectsByPage } from './page-boxes'

test('what somebody has selected is marked once, also where words have a look of their own', () => {
  const host = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => host.remove())
  const run = (text: string, start: number) =>
    `<span class="qrn-kit-docx-word-inline--text" data-word-inline-offset-start="${start}" data-word-inline-offset-end="${start + text.length}">${text}</span>`
  const line = `<p class="qrn-kit-docx-word-paragraph" data-word-block-id="line">${run('one ', 0)}${run('two ', 4)}${run('three', 8)}</p>`
  host.innerHTML = `<div class="qrn-kit-docx-word-page">${line}</div>`
  // Offset 13 is the paragraph's end: "three" starts at 8 and has 5 letters.
  const [start, end] = [0, 13].map((offset) => ({ blockId: 'line', offset }))
  const rects = [...rangeRectsByPage(host, { anchor: start!, focus: end! }).values()].flat()
  const width = host.querySelector('p')!.lastElementChild!.getBoundingClientRect().right - rects[0]!.left
  expect(rects.reduce((sum, rect) => sum + rect.width, 0)).toBeCloseTo(width, 0)
})
