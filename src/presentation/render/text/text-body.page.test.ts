/*
 * Paints text into elements that stand in the page and measures where the browser puts the words.
 * One table checks on which side an unbroken line leaves its box, the other that lines in columns
 * leave it at the bottom and not at the side.
 */
import { expect, test } from 'vitest'
import type { PptxParagraph } from '../../model'
import type { SlideContext } from '../rendering'
import '../slide.css'
import { settleTexts } from './settling'
import { paintText } from './text-body'

test.each([
  { align: 'l', before: 0 },
  { align: 'ctr', before: 0.5 },
  { align: 'r', before: 1 },
  { align: 'l', anchorCenter: true, before: 0.5 },
] as const)('an unbroken line wider than its box hangs over as it is aligned: %o', ({ before, align, ...look }) => {
  const node = document.body.appendChild(document.createElement('div'))
  node.style.cssText = 'position: absolute; left: 300px; width: 60px; height: 40px'
  const paragraphs: PptxParagraph[] = [{ align, runs: [{ text: 'Harbour master', fontSize: 18 }] }]
  const box = { id: 'a', type: 'text', x: 300, y: 0, width: 60, height: 40, wrap: 'none', paragraphs, ...look } as const
  // Without side padding the text area is as wide as the box, 60 pixels, which the share below
  // counts on.
  paintText({ document } as SlideContext, node, { ...box, padding: { left: 0, right: 0 } })
  const { left, width } = node.querySelector('p > span')!.getBoundingClientRect()
  expect(width).toBeGreaterThan(90)
  expect((300 - left) / (width - 60)).toBeCloseTo(before, 1)
  node.remove()
})

test.each([
  { lines: 3, isOver: false },
  { lines: 12, isOver: true },
])('$lines lines in two columns stay between the sides of their box', ({ lines, isOver }) => {
  const node = document.body.appendChild(document.createElement('div'))
  node.className = 'qrn-kit-pptx-slide'
  node.style.cssText = 'position: absolute; left: 0; top: 0; width: 300px; height: 80px'
  const paragraphs: PptxParagraph[] = Array.from({ length: lines }, () => ({ runs: [{ text: 'Pier', fontSize: 15 }] }))
  const box = { id: 'a', type: 'text', x: 0, y: 0, width: 300, height: 80, paragraphs, columns: 2 } as const
  paintText({ document } as SlideContext, node, box)
  // Columns are measured here, so the node must already be in the page and painted.
  settleTexts(node)
  const words = Array.from(node.querySelectorAll('p > span'), (one) => one.getBoundingClientRect())
  expect(Math.max(...words.map(({ right }) => right))).toBeLessThan(300)
  expect(Math.max(...words.map(({ bottom }) => bottom)) > 85).toBe(isOver)
  node.remove()
})
