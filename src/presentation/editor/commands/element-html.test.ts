/*
 * Compares whole strings of the HTML that copied slides, elements and paragraphs become, so order,
 * nesting and escaping count as much as the words. Most elements come from one small builder that
 * casts partial objects to the model's types, so they hold only what a case needs.
 */
import { expect, test } from 'vitest'
import { createDrawingmlSmartArt } from '@/graphics/smartart'
import type { PptxElement, PptxParagraph, PptxRun } from '../../model'
import { elementHtml, numberedElements, paragraphsHtml, slideHtml, withoutFurniture } from './element-html'

/**
 * The fields go on both the paragraph and the element, since `bullet` is read from the former and
 * `placeholder` from the latter.
 */
const text = (words: string, fields: object = {}, run: Partial<PptxRun> = {}) =>
  ({
    type: 'text',
    paragraphs: [{ runs: [{ text: words, ...run }], ...fields } as PptxParagraph],
    ...fields,
  }) as unknown as PptxElement

test('a copied slide is a heading with text that any page can show', () => {
  const elements = [
    text('Sum < 3', {}, { bold: true, color: '#FFFFFF', fontSize: 40 }),
    text('3', { bullet: true }, { baseline: 30 }),
    text('Plan', { placeholder: { type: 'title' } }),
    text('7', { placeholder: { type: 'sldNum' } }),
    text(' '),
  ]
  const wordsOf = (element: PptxElement) =>
    (element as unknown as { paragraphs: PptxParagraph[] }).paragraphs[0]!.runs[0]!.text
  // The title comes first though it is third in the input. The white colour and the size of 40 are
  // dropped, while bold and the raised 3 stay.
  expect(slideHtml(elements, wordsOf)).toBe(
    '<h2>Plan</h2><p><span style="font-weight:700">Sum &lt; 3</span></p><ul><li><sup>3</sup></li></ul>',
  )
})

test('a slide that shows only pictures is these elsewhere, not their descriptions', () => {
  const picture = { type: 'image', src: 'data:,', description: 'Pond', x: 0, y: 0, width: 4, height: 3 } as PptxElement
  const wordsOf = (element: PptxElement) => (element.type === 'image' ? 'Pond' : 'words')
  expect(slideHtml([picture], wordsOf)).toContain('<img src="data:,"')
  // Once another element has words, the picture gives way to its own words in a paragraph.
  expect(slideHtml([picture, text('words')], wordsOf)).not.toContain('<img')
})

test('the number of a slide leaves it only by itself', () => {
  const [words, number] = [text('Newts'), text('7', { placeholder: { type: 'sldNum' } })]
  // Alone, the number would leave nothing to copy, so the elements come back as they were.
  expect([[words, number], [number]].map(withoutFurniture)).toEqual([[words], [number]])
  // Here the `fieldType` of the run has its text replaced, not a placeholder.
  const field = text('‹#›', {}, { fieldType: 'slidenum' })
  expect(numberedElements([field], 12).map(elementHtml)).toEqual(['<p>12</p>'])
})

test('empty placeholders say nothing', () => {
  expect([text('', { bullet: true }), text('a', { bullet: true })].map(elementHtml)).toEqual([
    '',
    '<ul><li>a</li></ul>',
  ])
})

test('empty points have no number, and those behind them count on', () => {
  const lines = ['One', '', 'Two', ''].map((line) => ({ runs: [{ text: line }], autoNumber: 'arabicPeriod' }))
  // The second line is dropped because a point follows it. The last has none behind it, so it
  // stays as a plain empty line.
  expect(paragraphsHtml(lines as PptxParagraph[])).toBe('<ol><li>One</li><li>Two</li></ol><p><br></p>')
})

test('a diagram says its entries in their order, each below its heading', () => {
  const items = [
    { id: 'a', text: 'Birds' },
    { id: 'b', text: 'Snipe', parentId: 'a' },
    { id: 'c', text: 'Newts' },
  ]
  const diagram = createDrawingmlSmartArt('x', { layout: 'list1', items }).data
  // Snipe is drawn before its heading, so following the drawn order would fail here.
  const drawn = [text('Snipe'), text('Birds'), text('Newts')]
  const element = { type: 'diagram', diagram, diagramDrawingElements: drawn } as unknown as PptxElement
  const list = '<ul><li>Birds</li><ul><li>Snipe</li></ul><li>Newts</li></ul>'
  expect([elementHtml(element), slideHtml([element], () => 'Snipe Birds')]).toEqual([list, list])
})

test('lists keep their levels', () => {
  const item = (words: string, fields: object) =>
    ({ runs: [{ text: words }], bullet: true, ...fields }) as PptxParagraph
  const list = [
    item('a', {}),
    item('b', { level: 2 }),
    item('c', { level: 2, autoNumber: 'arabicPeriod' }),
    item('d', {}),
  ]
  // Level 2 right after level 0 opens two lists. The outer one is shared by b and c, and only the
  // inner one changes its kind.
  expect(paragraphsHtml([...list, { runs: [{ text: 'e' }] }])).toBe(
    '<ul><li>a</li><ul><ul><li>b</li></ul><ol><li>c</li></ol></ul><li>d</li></ul><p>e</p>',
  )
})
