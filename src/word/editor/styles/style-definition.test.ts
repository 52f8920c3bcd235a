/*
 * Pins down how styles and the formats of text are weighed against each other: a style takes over
 * a look, text gives up what its style now says, and a new style leaves out what it inherits. The
 * tests share one small document whose Heading2 stands on Normal, so the expected values depend on
 * what these two say. The functions return new styles or commands, which are compared without an
 * editor.
 */
import { expect, test } from 'vitest'
import {
  createBlankDocument,
  createParagraph,
  type InlineNode,
  type ParagraphBlock,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { yieldToStyle } from '../formatting/paragraph-formatting'
import {
  headingFor,
  leaveToStyle,
  styleDraftOf,
  styleFromSelection,
  styleLikeSelection,
  styleOfDraft,
  withoutInherited,
} from './style-definition'

const normal: WordStyle = {
  id: 'Normal',
  name: 'Normal',
  textFormat: { fontFamily: 'Aptos', fontSizePt: 12 },
  paragraphFormat: { spaceAfterPt: 8 },
}
/**
 * Gets Aptos, 12 pt and the space of 8 pt from Normal. The list, level and letter spacing are
 * there to show that they survive a change of look.
 */
const heading: WordStyle = {
  id: 'Heading2',
  name: 'Heading 2',
  basedOn: 'Normal',
  outlineLevel: 1,
  listId: '3',
  listLevel: 1,
  textFormat: { bold: true, characterSpacingPt: 1 },
  paragraphFormat: { keepWithNext: true, leftIndentPt: 36 },
}
const document = {
  ...createBlankDocument('Test'),
  styles: [normal, heading],
  blocks: [{ ...createParagraph('p1', 'A heading'), styleId: 'Heading2' }, createParagraph('p2', 'Text')],
}

test('a style that matches the selection keeps its list, level and all else that stayed the same', () => {
  // All but the underline equals what Heading2 resolves to, inherited values included, so the
  // underline alone is added and Normal's font and size are not copied.
  const selected = { fontFamily: 'Aptos', fontSizePt: 12, bold: true, underline: 'single', spaceAfterPt: 8 }
  expect(styleLikeSelection(document, 'p1', selected, heading)).toEqual({
    ...heading,
    textFormat: { ...heading.textFormat, underline: 'single' },
  })
})

test('the text that was a style’s model follows the style from then on, but for what it has of its own', () => {
  const [title] = document.blocks as readonly ParagraphBlock[]
  const run = (text: string, format: TextFormat) =>
    ({ ...createParagraph('', text).children[0]!, format }) as InlineNode
  const children = [run('Winter ', { color: '#C00000', bold: true }), run('now', { color: '00FF00' })]
  const style = { ...heading, textFormat: { ...heading.textFormat, color: 'C00000' } }
  // "Winter " covers offsets 0 to 7 and gives up both formats, as '#C00000' and 'C00000' count as
  // one colour. "now" keeps its green and needs no command; the centring stays because the style
  // says nothing about alignment.
  expect(leaveToStyle({ ...title!, children, format: { keepWithNext: true, alignment: 'center' } }, style)).toEqual([
    { type: 'paragraph.format', blockIds: ['p1'], format: { keepWithNext: null } },
    {
      type: 'text.format',
      range: { anchor: { blockId: 'p1', offset: 0 }, focus: { blockId: 'p1', offset: 7 } },
      format: { bold: null, color: null },
    },
  ])
})

test('a paragraph that is given a style gives up what most of its letters have of their own', () => {
  const web = { fontFamily: 'Verdana', fontSizePt: 12, color: '#222222', allCaps: true, shading: '#4F81BD' }
  const run = (text: string, format: TextFormat) =>
    ({ ...createParagraph('', text).children[0]!, format }) as InlineNode
  const children = [run('It opens in ', web), run('May', { ...web, color: '#CC0000', bold: true })]
  const change = (start: number, end: number, format: object) => ({
    type: 'text.format',
    range: { anchor: { blockId: 'p1', offset: start }, focus: { blockId: 'p1', offset: end } },
    format,
  })
  // Twelve of fifteen letters are '#222222', so that colour goes, while the red and bold of the
  // last three stay as deliberate emphasis. Font, size, capitals and shading are shared by all
  // fifteen and go from both runs.
  expect(yieldToStyle({ ...createParagraph('p1', ''), format: { shading: 'DBE5F1' }, children })).toEqual([
    { type: 'paragraph.format', blockIds: ['p1'], format: { shading: null, borderPreset: null } },
    change(0, 12, { fontFamily: null, fontSizePt: null, color: null, allCaps: null, shading: null }),
    change(12, 15, { fontFamily: null, fontSizePt: null, allCaps: null, shading: null }),
  ])
})

test('a new style says only what its base doesn’t', () => {
  const selected = { fontFamily: 'Aptos', fontSizePt: 12, bold: false, color: '#C00000', alignment: 'left' } as const
  const style = styleFromSelection(document, 'p2', selected, { id: 'Warning', name: 'Warning' })
  const own = (basedOn: string) => withoutInherited(document.styles, { ...style, basedOn })
  expect(own('Normal')).toMatchObject({ textFormat: { color: '#C00000' }, paragraphFormat: {} })
  // toMatchObject lets extra keys pass, so the keys are compared as well: font, size and bold must
  // not be repeated from Normal.
  expect(Object.keys(own('Normal').textFormat!)).toEqual(['color'])
  // Heading2 is bold, indented and kept with the next paragraph, so the style must say the
  // opposite aloud, even for values the selection never mentioned.
  expect(own('Heading2')).toMatchObject({
    textFormat: { bold: false, color: '#C00000' },
    paragraphFormat: { keepWithNext: false, leftIndentPt: 0 },
  })
})

test('fonts for Chinese text go into a style and stay when a Latin one is chosen', () => {
  const fontSlots = { ascii: 'Times New Roman', hAnsi: 'Times New Roman', eastAsia: '黑体', cs: 'Aptos' }
  const style = styleLikeSelection(document, 'p1', { fontFamily: 'Times New Roman', fontSlots }, heading)!
  // Aptos for cs is what Heading2 already inherits, so the style is expected to leave that slot
  // out.
  const { cs: _, ...own } = fontSlots
  expect(style.textFormat).toMatchObject({ fontFamily: 'Times New Roman', fontSlots: own })

  const draft = styleDraftOf(document.styles, style, {}, undefined)
  // Draft and opened draft differ in the family alone, so no other text format is rewritten.
  const slotsWith = (fontFamily: string) => styleOfDraft(style, { ...draft, fontFamily }, draft).textFormat?.fontSlots
  expect(slotsWith('Arial')).toMatchObject({ ascii: 'Arial', eastAsia: '黑体' })
  expect(slotsWith('楷体')).toMatchObject({ ascii: '楷体', eastAsia: '楷体' })
})

test('a heading for a document without one stands on the styles that there are, in the letters of the text', () => {
  const plain = headingFor([normal], 1)
  expect(plain).toMatchObject({ id: 'Heading1', name: 'Heading 1', basedOn: 'Normal', textFormat: { fontSizePt: 20 } })
  expect(plain.textFormat).not.toHaveProperty('fontFamily')
  const taken = headingFor([{ id: 'Heading1', name: 'Mine' }], 1)
  // The id belongs to another style, so a free one is made from the name. Normal is missing here,
  // and a basedOn would point to nothing.
  expect(taken.id).not.toBe('Heading1')
  expect(taken).not.toHaveProperty('basedOn')
})
