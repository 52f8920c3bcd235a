/*
 * Checks when text keeps its colour as it is carried elsewhere: whether letters stay readable
 * depends on what lies behind them, be it their own fill, a shape that comes along or the ground
 * they arrive on. Elements and marked text have a function each, and both take the colour of that
 * ground as an optional second argument.
 */
import { expect, test } from 'vitest'
import type { PptxElement } from '../../model'
import { elementHtml } from './element-html'
import { legibleMarks, legibleTexts } from './legible-texts'

const box = { x: 10, y: 10, width: 100, height: 40 }
const white = {
  ...box,
  id: 'a',
  type: 'text',
  paragraphs: [{ runs: [{ text: 'Tea', color: '#FFFFFF' }] }],
} as PptxElement
/**
 * It has the same box as the text, so it lies behind all of it when it comes first in the list.
 */
const ground = { ...box, id: 'b', type: 'shape', fill: '#102040' } as PptxElement

test('white letters take the usual colour where nothing dark comes along', () => {
  const colorsOf = (elements: readonly PptxElement[]) =>
    elements.flatMap((one) => (one.type === 'text' ? one.paragraphs[0]!.runs[0]!.color : []))
  expect(colorsOf(legibleTexts([white]))).toEqual([undefined])
  expect(colorsOf(legibleTexts([white], '#102040'))).toEqual(['#FFFFFF'])
  expect(colorsOf(legibleTexts([ground, white]))).toEqual(['#FFFFFF'])
  // The light shape directly behind the letters counts, not the dark ground further down.
  expect(colorsOf(legibleTexts([{ ...ground, fill: '#F4F4F4' } as PptxElement, white], '#102040'))).toEqual([undefined])
  expect(colorsOf(legibleTexts([{ ...white, fill: '#102040' } as PptxElement]))).toEqual(['#FFFFFF'])
  // Letters without a colour have that of their text in the file.
  const inherited = { ...white, defaultRunStyle: { color: '#FFFFFF', fontSize: 20 } } as PptxElement
  // Only the colour goes; the size beside it has to survive.
  expect(legibleTexts([inherited])[0]).toHaveProperty('defaultRunStyle', { fontSize: 20 })
  expect(elementHtml(white)).toBe('<p>Tea</p>')
})

test.each([
  ['dark blue words take the usual colour', { color: '#1F497D', bold: true }, { bold: true }],
  ['so do grey ones', { color: '#595959' }, {}],
  ['so do blue links', { color: '#0563C1', hyperlink: 'https://a.test/' }, { hyperlink: 'https://a.test/' }],
  ['marked words stay dark', { highlight: '#FFFF00' }, { highlight: '#FFFF00', color: '#000000' }],
])('of a page that comes to a dark slide, %s', (_, fields, there) => {
  const marked = { text: 'Dear', marks: [{ start: 0, end: 4, fields }] }
  expect(legibleMarks(marked, '#111827').marks[0]!.fields).toEqual(there)
  // Without a ground, colours stay as they are. The highlighted row brings no colour and is left
  // out here.
  if ('color' in fields) expect(legibleMarks(marked)).toEqual(marked)
})
