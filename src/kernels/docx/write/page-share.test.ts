/*
 * Checks drawings whose size and place are given as shares of the page. Each test opens markup
 * made of the same box and section, and compares the pixels in the model with those worked out
 * from the page size. The first one also formats the drawing, saves, reads the saved markup and
 * opens it again, to see which shares outlive a command.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import type { DocxCommand, DrawingNode, ParagraphBlock, WordDocument } from '@/word/model'
import { openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'

/**
 * 15000 by 12000 twentieths of a point are 750 by 600 points, which is 1000 by 800 pixels at 96
 * per inch. Half of that is the 500 by 400 that the tests expect.
 */
const section = '<w:sectPr><w:pgSz w:w="15000" w:h="12000"/></w:sectPr>'
const size = (way: 'H' | 'V', name: string) =>
  `<wp14:sizeRel${way} relativeFrom="page"><wp14:${name}>50%</wp14:${name}></wp14:sizeRel${way}>`
const place = (way: 'H' | 'V') => {
  const at = (content: string) => `<wp:position${way} relativeFrom="page">${content}</wp:position${way}>`
  const share = at(`<wp14:pctPos${way}Offset>45500</wp14:pctPos${way}Offset>`)
  const worked = at('<wp:posOffset>952500</wp:posOffset>')
  return (
    `<mc:AlternateContent><mc:Choice Requires="wp14">${share}</mc:Choice><mc:Fallback>${worked}</mc:Fallback>` +
    '</mc:AlternateContent>'
  )
}
/**
 * The extent is far smaller than half the page, so a size of 500 by 400 can't have come from it.
 */
const box =
  '<w:p><w:r><w:drawing><wp:anchor xmlns:wp14="http://schemas.microsoft.com/office/word/2010/wordprocessingDrawing">' +
  `${place('H')}${place('V')}<wp:extent cx="900000" cy="900000"/><wp:wrapNone/>` +
  '<wp:docPr id="1" name="Box"/><a:graphic>' +
  '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/>' +
  `<wps:spPr/><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic>${size('H', 'pctWidth')}${size('V', 'pctHeight')}` +
  '</wp:anchor></w:drawing></w:r></w:p>'
const drawingOf = ({ blocks }: WordDocument) => (blocks[0] as ParagraphBlock).children[0] as DrawingNode

// The last two columns name the directions whose share is still in the saved markup. Moving the
// box vertically costs it the vertical place, which leaves H; setting a width costs it the
// horizontal size, which leaves V.
test.each<[name: string, format: DocxCommand<'drawing.format'>['format'], sizes: string, places: string]>([
  ['both sizes when only the height changes', { verticalPosition: { relativeTo: 'page', offsetPx: 9 } }, 'HV', 'H'],
  ['its place when somebody sets the width', { widthPx: 300 }, 'V', 'HV'],
])('a drawing keeps what it has as a share of the page: %s', (_, format, sizes, places) => {
  const kernel = openDocument(box + section)
  expect(drawingOf(kernel.document)).toMatchObject({ widthPx: 500, heightPx: 400 })
  run(kernel, { type: 'drawing.format', drawingId: drawingOf(kernel.document).id, format })
  const bytes = kernel.save()
  const text = new OpenXmlPackage(bytes).load('word/document.xml')!
  // Closing tags start with a slash and don't match, so each element counts once, in the order of
  // the markup.
  const ways = (name: string) =>
    [...text.matchAll(new RegExp(`<wp14:${name}(\\w)`, 'g'))].map(([, way]) => way).join('')
  expect([ways('sizeRel'), ways('pctPos')]).toEqual([sizes, places])
  const again = new WordKernel()
  again.open(bytes)
  // The format is spread last, so a width of 300 replaces the 500 expected otherwise.
  expect(drawingOf(again.document)).toMatchObject({ heightPx: 400, widthPx: 500, ...format })
  // A second command and save work on markup that this kernel wrote itself, where the prefix is
  // already declared.
  run(again, { type: 'drawing.format', drawingId: drawingOf(again.document).id, format: { altText: 'Box' } })
  const next = new OpenXmlPackage(again.save()).load('word/document.xml')
  // No tag may declare a name twice.
  expect(next).not.toMatch(/<[^>]*\sxmlns:wp14=[^>]*\sxmlns:wp14=/)
})

test('pages whose size is written with units are as large as others', () => {
  const { document } = openDocument(box + section.replace('"15000"', '"750pt"').replace('"12000"', '"600pt"'))
  expect(drawingOf(document)).toMatchObject({ widthPx: 500, heightPx: 400 })
})

test('a drawing in a header follows the pages of the section that shows it', () => {
  const { document } = openDocument({
    body: '<w:p/>',
    section: section.replace('<w:pgSz', '<w:headerReference w:type="default" r:id="rId4"/><w:pgSz'),
    parts: [
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: 'application/vnd.openxmlformats-officedocument.wordprocessingml.header+xml',
        text: `<w:hdr xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${box}</w:hdr>`,
      },
    ],
  })
  // The header has no page size of its own; 500 by 400 follows from the section in the body that
  // refers to it.
  const [run] = document.sections[0]!.header!.content![0]!.runs
  expect(run).toMatchObject({ node: { widthPx: 500, heightPx: 400 } })
})
