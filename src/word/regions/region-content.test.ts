import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type HeaderFooterMarkup } from '@/word/model'
import { regionContent, regionDocument } from './region-content'

test('a header keeps its empty last line while it is edited', () => {
  const owner = createBlankDocument('Test')
  const lines = ['Harbour', ''].map((text, index) => createParagraph(`p${index}`, text))
  const content: HeaderFooterMarkup[] = regionContent({ blocks: lines, contentControls: [] })
  expect(content.map(({ runs }) => runs.length)).toEqual([1, 0])
  expect(regionContent(regionDocument(content, owner, 600, () => ''))).toEqual(content)
})
