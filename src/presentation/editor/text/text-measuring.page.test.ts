/*
 * Measures a box of two columns with a growing number of one-word paragraphs, and checks that a
 * smaller font is suggested exactly when the text overflows.
 */
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { PartCache } from '../../render'
import { createTextMeasurer } from './text-measuring'

// Lines are shared between the columns: ten make five in each and still fit the height of 140,
// while sixteen make eight in each and don't.
test.each([
  { lines: 6, overflowsY: false },
  { lines: 10, overflowsY: false },
  { lines: 16, overflowsY: true },
])('$lines lines in two columns shrink only where they need more than their box', ({ lines, overflowsY }) => {
  const deck = Deck.create()
  const slide = deck.model.slides[0]!
  const title = deck.element('text')
  const paragraphs = Array.from({ length: lines }, () => ({ runs: [{ text: 'Pier', fontSize: 15 }] }))
  const box = {
    ...title,
    x: 0,
    y: 0,
    width: 300,
    height: 140,
    paragraphs,
    columns: 2,
    autoFit: { type: 'normal' },
  } as const
  const parts = new PartCache({} as never, { date: new Date() })
  const measured = createTextMeasurer(() => parts)(deck.model, slide, box)!
  expect(measured.overflowsY).toBe(overflowsY)
  expect(measured.suggestedFontScale < 100).toBe(overflowsY)
  expect(measured.suggestedFontScale).toBeGreaterThan(50)
})
