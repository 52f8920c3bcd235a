import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import type { DrawingNode, ParagraphBlock } from '@/word/model'
import { openDocument, run } from '../document.fixture'

test('a place in shares of the page is taken from the branch that has it worked out', () => {
  const place = (content: string) => `<wp:positionH relativeFrom="page">${content}</wp:positionH>`
  const { document } = openDocument(
    '<w:p><w:r><w:drawing><wp:anchor><mc:AlternateContent><mc:Choice Requires="wp14">' +
      place('<wp14:pctPosHOffset xmlns:wp14="urn:wp14">45500</wp14:pctPosHOffset>') +
      `</mc:Choice><mc:Fallback>${place('<wp:posOffset>952500</wp:posOffset>')}</mc:Fallback></mc:AlternateContent>` +
      '<wp:extent cx="900000" cy="900000"/><wp:wrapNone/><wp:docPr id="1" name="Box"/><a:graphic>' +
      '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/>' +
      '<wps:spPr/><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r></w:p>',
  )
  const [drawing] = (document.blocks[0] as ParagraphBlock).children as [DrawingNode]
  expect(drawing.horizontalPosition).toEqual({ relativeTo: 'page', offsetPx: 100 })
})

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

test('older programs may leave out a shape, also after only its place has changed', () => {
  const kernel = openDocument(
    '<w:p><w:r><mc:AlternateContent><mc:Choice Requires="wps"><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/>' +
      '<wp:docPr id="1" name="Box"/><a:graphic><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape">' +
      '<wps:wsp><wps:cNvSpPr/><wps:spPr/><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></mc:Choice></mc:AlternateContent></w:r></w:p>',
  )
  const [drawing] = (kernel.document.blocks[0] as ParagraphBlock).children as [DrawingNode]
  run(kernel, { type: 'drawing.format', drawingId: drawing.id, format: { altText: 'A box' } })
  const text = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  expect(text).toContain('descr="A box"')
  expect(text).toContain('<mc:Choice Requires="wps">')
})
