import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type WordStyle } from '@/word/model'
import { styleFromSelection, styleLikeSelection, withoutInherited } from './style-definition'

const normal: WordStyle = {
  id: 'Normal',
  name: 'Normal',
  textFormat: { fontFamily: 'Aptos', fontSizePt: 12 },
  paragraphFormat: { spaceAfterPt: 8 },
}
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
  const selected = { fontFamily: 'Aptos', fontSizePt: 12, bold: true, underline: 'single', spaceAfterPt: 8 }
  expect(styleLikeSelection(document, 'p1', selected, heading)).toEqual({
    ...heading,
    textFormat: { ...heading.textFormat, underline: 'single' },
  })
})

test('a new style says only what its base doesn’t', () => {
  const selected = { fontFamily: 'Aptos', fontSizePt: 12, bold: false, color: '#C00000', alignment: 'left' } as const
  const style = styleFromSelection(document, 'p2', selected, { id: 'Warning', name: 'Warning' })
  const own = (basedOn: string) => withoutInherited(document.styles, { ...style, basedOn })
  expect(own('Normal')).toMatchObject({ textFormat: { color: '#C00000' }, paragraphFormat: {} })
  expect(Object.keys(own('Normal').textFormat!)).toEqual(['color'])
  expect(own('Heading2')).toMatchObject({
    textFormat: { bold: false, color: '#C00000' },
    paragraphFormat: { keepWithNext: false, leftIndentPt: 0 },
  })
})
