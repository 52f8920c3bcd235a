/*
 * Checks how changed texts reach a stored drawing and when its letters shrink. Small builders make
 * diagram data and matching markup, so an expected drawing comes from the same builders as the old
 * one and is compared as a string. The later cases call the splitting into pieces and the estimate
 * of sizes directly, without XML.
 */
import { expect, test } from 'vitest'
import { declaredPrefixes } from '@/ooxml'
import type { DrawingmlDiagramData } from '../model/diagram-data'
import { changedPieces } from '../model/changed-pieces'
import { changeDrawingTexts } from './stored-drawing'
import { shrunkBy } from './stored-shapes'

/**
 * One shape, `s`, shows all nodes in the order of the texts, so each paragraph belongs to the node
 * with its index.
 */
const data = (...texts: string[]): DrawingmlDiagramData => ({
  points: texts,
  nodes: texts.map((text, index) => ({ id: `n${index}`, text })),
  connections: texts.map((_, index) => ({ type: 'presOf', sourceId: `n${index}`, targetId: 's', targetOrder: index })),
})
/**
 * The shape has no `a:ext`, so there is no room to measure against and the sizes stay as they are.
 */
const drawing = (...paragraphs: string[]) =>
  `<dsp:drawing${declaredPrefixes('dsp a')}><dsp:sp modelId="s"><dsp:txBody>${paragraphs.join('')}</dsp:txBody></dsp:sp></dsp:drawing>`
/**
 * Runs get the sizes 100, 200, 300 and so on, which shows in the result which run kept its look.
 */
const paragraph = (...runs: string[]) =>
  `<a:p>${runs.map((text, size) => `<a:r><a:rPr sz="${size + 1}00"/><a:t>${text}</a:t></a:r>`).join('')}</a:p>`

test('a changed text of a diagram changes its paragraph of the stored drawing, whose runs keep their looks', () => {
  const old = drawing(paragraph('One'), paragraph('Two ', 'and ', 'more'))
  expect(changeDrawingTexts(old, data('One', 'Two and more'), data('One', 'Two and less'))).toBe(
    drawing(paragraph('One'), paragraph('Two ', 'and ', 'less')),
  )
  // The shape says `One` where its node says `Else`, so no paragraph can be assigned and there is
  // no drawing at all.
  expect(changeDrawingTexts(old, data('Else', 'Two and more'), data('Else', 'Two'))).toBeUndefined()
  expect(changeDrawingTexts(drawing(paragraph('One')), data('One'), data('قهوة Haraz!'))).toBe(
    drawing(paragraph('قهوة Haraz!').replace('<a:p>', '<a:p><a:pPr rtl="1"/>')),
  )
})

test('letters of shapes of one kind that were as large as one another stay so when one text takes more room', () => {
  // At 9525 EMU per pixel the room is 150 by 50 pixels, for letters of 20 points.
  const shape = (id: string, text: string, size: number) =>
    `<dsp:sp modelId="${id}"><dsp:txBody><a:p><a:r><a:rPr sz="${size}"/><a:t>${text}</a:t></a:r></a:p></dsp:txBody>` +
    '<dsp:txXfrm><a:ext cx="1428750" cy="476250"/></dsp:txXfrm></dsp:sp>'
  const old = `<dsp:drawing${declaredPrefixes('dsp a')}>${shape('s0', 'One', 2000)}${shape('s1', 'Two', 2000)}${shape('s2', 'Top', 2000)}</dsp:drawing>`
  // Without their digits `node0` and `node1` are one kind, and `heading` is another.
  const saying = (...texts: string[]): DrawingmlDiagramData => ({
    points: texts,
    nodes: texts.flatMap((text, index) => [
      { id: `n${index}`, text },
      { id: `s${index}`, type: 'pres', presentationName: index < 2 ? `node${index}` : 'heading' },
    ]),
    connections: texts.map((_, index) => ({ type: 'presOf', sourceId: `n${index}`, targetId: `s${index}` })),
  })
  const text = 'Instructions for harbour masters'
  const drawn = changeDrawingTexts(old, saying('One', 'Two', 'Top'), saying(text, 'Two', 'Top'))!
  const [first, second, top] = Array.from(drawn.matchAll(/sz="(\d+)"/g), ([, size]) => Number(size))
  expect(first).toBeLessThan(2000)
  // `Two` didn't change but shrinks along with the first shape, while the heading keeps its 2000.
  expect([second, top]).toEqual([first, 2000])
})

// The number of pieces stays the same even for an empty text, so each piece can go back into its
// own run.
test.each([
  [['a ', 'link', '.'], 'a long link.', ['a ', 'long link', '.']],
  [['a ', 'link', '.'], 'a link!.', ['a ', 'link!', '.']],
  [['a ', 'link', '.'], 'a other.', ['a ', 'other', '.']],
  [['a ', 'link', '.'], '', ['', '', '']],
  [['Of ', 'Risks', ', not Dangers'], 'Of Chances, not Threats', ['Of ', 'Chances', ', not Threats']],
])('%j becomes %j in its pieces', (pieces, text, changed) => {
  expect(changedPieces(pieces, text)).toEqual(changed)
})

test.each([
  ['a word', 'Verantwortungsbereich', false],
  ['an address', 'https://example.org/responsibilities', true],
])('%s that is wider than its shape breaks or has the letters shrink', (_, text, isKept) => {
  const written = (one: string) => [{ text: one, fontSize: 20 }]
  expect(shrunkBy(written('Team'), written(text), { width: 150, height: 90 }) === 1).toBe(isKept)
})

test('bold letters of a wider font shrink until they fit', () => {
  const heading = { text: 'Risks Added, Risks Merged, Risks Reordered', fontSize: 20, isBold: true }
  const inGeorgia = { ...heading, fontFamily: 'Georgia' }
  // Text, size and weight are equal on both sides, so the font alone makes the difference. A
  // height of 30 has room for one line of 20 × 1.2 = 24, not for two.
  expect(shrunkBy([heading], [inGeorgia], { width: 450, height: 30 })).toBeLessThan(1)
})
