/*
 * Checks that the content of headers, footers and shapes keeps its meaning when it becomes an
 * editable document. Header content goes through `regionDocument` and back through
 * `regionContent`; for shapes, the blocks themselves are looked at.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type HeaderFooterMarkup, type ParagraphBlock } from '@/word/model'
import { regionContent, regionDocument } from './region-content'
import { blocksWithoutFill, textBoxDocument } from './text-box-content'

// Only a paragraph that `regionDocument` added behind a last table may be dropped on the way back.
// It is known by the end of its id, so an empty line that somebody wrote, here `p1`, has to stay.
test('a header keeps its empty last line while it is edited', () => {
  const owner = createBlankDocument('Test')
  const lines = ['Harbour', ''].map((text, index) => createParagraph(`p${index}`, text))
  const content: HeaderFooterMarkup[] = regionContent({ blocks: lines, contentControls: [] })
  expect(content.map(({ runs }) => runs.length)).toEqual([1, 0])
  expect(regionContent(regionDocument(content, owner, 600, () => ''))).toEqual(content)
})

// Without a stored text, the field takes what the preview says, and reading the document back
// stores that as `cachedText`. A text that is already stored goes before the preview.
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
  // The shape has no text of its own, so the one block is the paragraph that is made for typing.
  const [block] = textBoxDocument(shape, createBlankDocument('test'), 90).blocks as ParagraphBlock[]
  expect(block!.format?.alignment).toBe(alignment)
})

test('words are seen that are typed into a shape without fill whose style has white ones, or that lose their fill', () => {
  const shape = { id: 's', kind: 'shape', x: 0, y: 0, width: 90, height: 60, textFormat: { color: '#FFFFFF' } } as const
  const colorOn = (fill: string) => {
    const [block] = textBoxDocument({ ...shape, fill }, createBlankDocument('test'), 90).blocks as ParagraphBlock[]
    return block!.__paragraphMarkFormat?.color
  }
  // On the dark fill no colour is set on the paragraph mark, and the white of `textFormat` holds.
  // Without fill the mark says `auto`.
  expect([colorOn('none'), colorOn('#203864')]).toEqual(['auto', undefined])

  const crane = { id: 'r', type: 'text', text: 'Crane', format: { color: '#FF0000' } } as const
  const [white, red] = [createParagraph('a', 'Quay'), { ...createParagraph('b'), children: [crane] }]
  // Only the first paragraph relies on the shape's white. The second has its own red, which must
  // outlast the loss of the fill.
  const words = { ...shape, fill: '#203864', textBlocks: [white, red] }
  const colors = blocksWithoutFill(words, [])?.map((block) => (block as ParagraphBlock).children[0])
  expect(colors).toMatchObject([{ format: { color: 'auto' } }, { format: { color: '#FF0000' } }])
})
