import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type HeaderFooterMarkup, type ParagraphBlock } from '@/word/model'
import { regionContent, regionDocument } from './region-content'
import { textBoxDocument } from './text-box-content'

test('a header keeps its empty last line while it is edited', () => {
  const owner = createBlankDocument('Test')
  const lines = ['Harbour', ''].map((text, index) => createParagraph(`p${index}`, text))
  const content: HeaderFooterMarkup[] = regionContent({ blocks: lines, contentControls: [] })
  expect(content.map(({ runs }) => runs.length)).toEqual([1, 0])
  expect(regionContent(regionDocument(content, owner, 600, () => ''))).toEqual(content)
})

test.each([
  ['FILENAME', undefined, 'Harbour.docx'],
  ['SECTION', undefined, '2'],
  ['SECTIONPAGES', '3', '3'],
])('%s in a header says it in programs that show fields as they are stored, too', (fieldType, cachedText, shown) => {
  const stored = cachedText === undefined ? {} : { cachedText }
  const content: HeaderFooterMarkup[] = [{ runs: [{ type: 'field', fieldType, ...stored }] }]
  const typed = regionDocument(content, createBlankDocument('Test'), 600, () => shown)
  expect(regionContent(typed)).toMatchObject([{ runs: [{ fieldType, cachedText: shown }] }])
})

test.each([
  ['middle', 'center'],
  ['top', undefined],
] as const)('text at the %s of a shape begins at side %s', (verticalAlignment, alignment) => {
  const shape = { id: 's', kind: 'shape', x: 0, y: 0, width: 90, height: 60, verticalAlignment } as const
  const [block] = textBoxDocument(shape, createBlankDocument('test'), 90).blocks as ParagraphBlock[]
  expect(block!.format?.alignment).toBe(alignment)
})
