/*
 * Checks that lines copied from a grid keep their height where the grid differs. Each case runs
 * the round trip of copy and paste: gridOfCopied measures in the source, and offGrid turns those
 * heights into line height rules for the destination.
 */
import { expect, test } from 'vitest'
import { type ClipboardFragment, createBlankDocument, createParagraph, type WordDocument } from '@/word/model'
import { gridOfCopied, offGrid } from './line-grid'

const on = (docGridLinePitch: number): WordDocument => ({
  ...createBlankDocument('Steps'),
  styles: [],
  sections: [{ id: 's', docGridLinePitch }],
  blocks: [createParagraph('a'), createParagraph('b')],
})
const box = {
  id: 'box',
  type: 'inlineShape',
  wrap: 'none',
  verticalPosition: { relativeTo: 'paragraph', offsetPx: 3 },
} as const

// Columns are the pitch copied from, the pitch pasted into, whether a box floats beside the text,
// and the height expected in points. A pitch of 24 px gives 24 / (96 / 72) = 18 pt; at 9 px a line
// takes two steps, so 18 px or 13.5 pt.
test.each([
  ['stay as far apart without the grid', 24, 0, true, 18],
  ['take the height of the same grid', 24, 24, true, undefined],
  ['are as high as their letters without boxes beside them', 24, 0, false, undefined],
  ['take as many steps as they did', 9, 0, true, 13.5],
] as const)('lines copied from a grid %s', (_, from, to, hasBox, expected) => {
  const source = on(from)
  const [first, second] = source.blocks
  // One box in the first paragraph is enough for heights to be recorded for both, so the second
  // can be checked.
  const blocks = [{ ...createParagraph(first!.id), children: hasBox ? [box] : [] }, second!]
  const fragment: ClipboardFragment = { version: 1, blocks }
  const grid = gridOfCopied(source, fragment)
  const pasted = offGrid({ ...fragment, ...(grid && { grid }) }, on(to), 'a')
  expect(pasted.blocks[1]).toMatchObject(expected ? { lineHeightRule: { rule: 'atLeast', pt: expected } } : second!)
  expect(pasted).not.toHaveProperty('grid')
})
