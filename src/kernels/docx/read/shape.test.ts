import { expect, test } from 'vitest'
import type { DrawingNode, ParagraphBlock } from '@/word/model'
import { openDocument } from '../document.fixture'

test('a line that states a colour only is as thin as a pixel', () => {
  const line = '<a:ln><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln>'
  const { document } = openDocument(
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
      '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/>' +
      `<wps:spPr>${line}</wps:spPr><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`,
  )
  const [drawing] = (document.blocks[0] as ParagraphBlock).children as [DrawingNode]
  expect(drawing.elements[0]).toMatchObject({ stroke: '#FF0000', strokeWidth: 1 })
})
