import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import { blockText, type DrawingNode, type ParagraphBlock, type PictureNode } from '@/word/model'
import { openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'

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

test.each([
  ['the pages after it', '', '</w:p><w:p>'],
  ['the pages that end with it', '<w:pPr>SECTION</w:pPr>', '</w:p><w:p>'],
])('a size in shares of the page follows %s', (_, properties, next) => {
  const section = '<w:sectPr><w:pgSz w:w="15000" w:h="12000"/><w:pgMar w:top="1500" w:bottom="1500"/></w:sectPr>'
  const share = (way: string, of: string, name: string, value: number) =>
    `<wp14:sizeRel${way} relativeFrom="${of}"><wp14:${name}>${value}</wp14:${name}></wp14:sizeRel${way}>`
  const { document } = openDocument(
    `<w:p>${properties.replace('SECTION', section)}<w:r><w:drawing><wp:anchor xmlns:wp14="http://schemas.microsoft.com/office/word/2010/wordprocessingDrawing">` +
      '<wp:extent cx="900000" cy="900000"/><wp:wrapNone/><wp:docPr id="1" name="Box"/><a:graphic>' +
      '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/>' +
      '<wps:spPr/><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic>' +
      `${share('H', 'page', 'pctWidth', 50_000)}${share('V', 'margin', 'pctHeight', 100_000)}</wp:anchor></w:drawing></w:r>` +
      `${next}${properties ? '' : `<w:pPr>${section}</w:pPr>`}</w:p>`,
  )
  const [drawing] = (document.blocks[0] as ParagraphBlock).children as [DrawingNode]
  expect(drawing).toMatchObject({ widthPx: 500, heightPx: 600 })
  expect(drawing.elements[0]).toMatchObject({ width: 500, height: 600 })
})

test('an embedded object is taken from the branch that draws it, as strict documents have two', () => {
  const object = (picture: string) => `<w:object>${picture}</w:object>`
  const { document } = openDocument(
    `<w:p><w:r><mc:AlternateContent><mc:Choice Requires="v">${object('<v:shape style="width:75pt;height:30pt"/>')}</mc:Choice>` +
      `<mc:Fallback>${object('<w:drawing/>')}</mc:Fallback></mc:AlternateContent></w:r></w:p>`,
  )
  expect((document.blocks[0] as ParagraphBlock).children).toMatchObject([{ widthPx: 100, heightPx: 40 }])
})

test('in older drawings a mirrored line runs the other way, and text stands where its box says', () => {
  const box = '<v:textbox><w:txbxContent><w:p><w:r><w:t>A</w:t></w:r></w:p></w:txbxContent></v:textbox>'
  const { document } = openDocument(
    '<w:p><w:r><w:pict><v:group style="width:90pt;height:90pt" coordsize="90,90">' +
      '<v:line style="flip:x" from="0,10" to="90,10"><v:stroke endarrow="block"/></v:line>' +
      `<v:rect style="width:90;height:30;v-text-anchor:bottom">${box}</v:rect><v:rect style="width:90;height:30">${box}</v:rect>` +
      '<v:shape o:spt="34" adj="21600" style="left:0;top:0;width:60;height:30;flip:y"/></v:group></w:pict></w:r></w:p>',
  )
  const [drawing] = (document.blocks[0] as ParagraphBlock).children as [DrawingNode]
  expect(drawing.elements).toMatchObject([
    { x: 120, width: -120, endArrow: 'triangle' },
    { verticalAlignment: 'bottom' },
    { verticalAlignment: 'top' },
    {
      x: 0,
      y: 40,
      width: 80,
      height: -40,
      routePoints: [
        { x: 80, y: 40 },
        { x: 80, y: 0 },
      ],
    },
  ])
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

// Strict documents have another prefix.
test.each(['wps', 'wp'])('text that an empty shape "%s:wsp" is given later has the colour of its style', (prefix) => {
  const style = `<${prefix}:style><a:fontRef idx="minor"><a:srgbClr val="FFFFFF"/></a:fontRef></${prefix}:style>`
  const kernel = openDocument(
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
      `<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><${prefix}:wsp><${prefix}:cNvSpPr/>` +
      `<${prefix}:spPr/>${style}<${prefix}:bodyPr/></${prefix}:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`,
  )
  const drawingOf = ({ document }: WordKernel) => (document.blocks[0] as ParagraphBlock).children[0] as DrawingNode
  const { id: drawingId, elements } = drawingOf(kernel)
  expect(elements[0]!.textFormat).toEqual({ color: '#FFFFFF' })
  run(kernel, { type: 'drawing.element.update', drawingId, elementId: elements[0]!.id, changes: { text: 'Open day' } })
  const again = new WordKernel()
  again.open(kernel.save())
  expect(drawingOf(again).elements[0]).toMatchObject({ text: 'Open day', textFormat: { color: '#FFFFFF' } })
})

test('lines of a text box that get another text keep their own looks, and the others all', () => {
  const line = (text: string, look: string) => `<w:p><w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r></w:p>`
  const kernel = openDocument(
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
      '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/><wps:spPr/>' +
      `<wps:txbx><w:txbxContent>${line('Signs', '<w:b/>')}${line('Fever', '<w:i/>')}${line('Cough', '<w:strike/>')}` +
      '</w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>',
  )
  const boxOf = () => ((kernel.document.blocks[0] as ParagraphBlock).children[0] as DrawingNode).elements[0]!
  const { id: drawingId } = (kernel.document.blocks[0] as ParagraphBlock).children[0]!
  const text = 'Signs\nHigh fever\nCough\nRash'
  run(kernel, { type: 'drawing.element.update', drawingId, elementId: boxOf().id, changes: { text } })
  const looks = boxOf().textBlocks!.map((block) => (block as ParagraphBlock).children[0])
  expect(looks).toMatchObject([
    { text: 'Signs', format: { bold: true } },
    { text: 'High fever', format: { italic: true } },
    { text: 'Cough', format: { strikethrough: true } },
    { text: 'Rash', format: { strikethrough: true } },
  ])
  expect(looks[1]).not.toHaveProperty('format.bold')
})

test('lines of one paragraph in a text box stay in it when the text changes', () => {
  const runs =
    '<w:r><w:rPr><w:b/></w:rPr><w:t>Signs</w:t><w:br/></w:r><w:r><w:t>Fever</w:t><w:br/><w:t>Cough</w:t></w:r>'
  const kernel = openDocument(
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
      '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/><wps:spPr/>' +
      `<wps:txbx><w:txbxContent><w:p>${runs}</w:p></w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData>` +
      '</a:graphic></wp:inline></w:drawing></w:r></w:p>',
  )
  const boxOf = () => ((kernel.document.blocks[0] as ParagraphBlock).children[0] as DrawingNode).elements[0]!
  const { id: drawingId } = (kernel.document.blocks[0] as ParagraphBlock).children[0]!
  const text = 'Signs\nHigh fever\nCough\nRash'
  run(kernel, { type: 'drawing.element.update', drawingId, elementId: boxOf().id, changes: { text } })
  const { textBlocks } = boxOf()
  expect(textBlocks!.map(blockText)).toEqual([text])
  const bold = (textBlocks![0] as ParagraphBlock).children.filter((one) => one.type === 'text' && one.format?.bold)
  expect(bold).toMatchObject([{ text: 'Signs' }])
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

test('a connector bends where the file says, also after its colour has changed', () => {
  const kernel = openDocument(
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="1905000" cy="952500"/><wp:docPr id="1" name="Line"/><a:graphic>' +
      '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvCnPr/><wps:spPr>' +
      '<a:xfrm rot="16200000" flipH="1"><a:off x="0" y="0"/><a:ext cx="1905000" cy="952500"/></a:xfrm>' +
      '<a:prstGeom prst="bentConnector3"><a:avLst><a:gd name="adj1" fmla="val 25000"/></a:avLst></a:prstGeom>' +
      '</wps:spPr><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>',
  )
  const drawingIn = ({ document }: Pick<typeof kernel, 'document'>) =>
    (document.blocks[0] as ParagraphBlock).children[0] as DrawingNode
  const line = { x: 50, y: -50, width: 100, height: 200 }
  const route = [
    { x: 50, y: 0 },
    { x: 150, y: 0 },
  ]
  const { id: drawingId, elements } = drawingIn(kernel)
  expect(elements[0]).toMatchObject({ ...line, routePoints: route })
  run(kernel, {
    type: 'drawing.element.update',
    drawingId,
    elementId: elements[0]!.id,
    changes: { stroke: '#FF0000' },
  })
  const text = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  expect(text).toContain('<a:gd name="adj1" fmla="val 25000"/>')
  expect(text).toContain('<a:xfrm rot="5400000" flipV="1"><a:off x="0" y="0"/><a:ext cx="1905000" cy="952500"/>')
})

test('shapes and pictures seen in a mirror stay so, also after something else of them has changed', () => {
  const graphic = (content: string) =>
    `<w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic><a:graphicData>${content}</a:graphicData></a:graphic></wp:inline></w:drawing></w:r>`
  const mirrored = '<a:xfrm flipH="1"><a:off x="0" y="0"/><a:ext cx="900000" cy="900000"/></a:xfrm>'
  const kernel = openDocument(
    `<w:p>${graphic(`<wps:wsp><wps:cNvSpPr/><wps:spPr>${mirrored}<a:prstGeom prst="rightArrow"/></wps:spPr><wps:bodyPr/></wps:wsp>`)}` +
      `${graphic(`<pic:pic><pic:blipFill><a:blip/></pic:blipFill><pic:spPr>${mirrored}</pic:spPr></pic:pic>`)}</w:p>`,
  )
  const nodesOf = ({ document }: WordKernel) =>
    (document.blocks[0] as ParagraphBlock).children as readonly [DrawingNode, PictureNode]
  const [drawing, picture] = nodesOf(kernel)
  const elementId = drawing.elements[0]!.id
  run(kernel, [
    { type: 'drawing.element.update', drawingId: drawing.id, elementId, changes: { fill: '#FF0000' } },
    { type: 'picture.format', pictureId: picture.id, format: { widthPx: 50 } },
  ])
  const again = new WordKernel()
  again.open(kernel.save())
  for (const [{ elements }, photo] of [nodesOf(kernel), nodesOf(again)]) {
    expect([elements[0]!.flipH, photo.flipH]).toEqual([true, true])
  }
})

test('a picture in a group has the outline that cuts it', () => {
  const frame = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="900000" cy="900000"/></a:xfrm><a:prstGeom prst="ellipse"/>'
  const { document } = openDocument(
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Group"/><a:graphic>' +
      '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingGroup"><wpg:wgp><wpg:grpSpPr/>' +
      `<pic:pic><pic:blipFill><a:blip r:embed="rId9"/></pic:blipFill><pic:spPr>${frame}</pic:spPr></pic:pic>` +
      '</wpg:wgp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>',
  )
  const [drawing] = (document.blocks[0] as ParagraphBlock).children as [DrawingNode]
  expect(drawing.elements).toMatchObject([{ kind: 'image', shapeType: 'ellipse' }])
})

test('linked text boxes know the text that they share, and where they stand in its order', () => {
  const box = (text: string) =>
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
    '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/>' +
    `<wps:spPr/>${text}<wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`
  const first = '<wps:txbx id="7"><w:txbxContent><w:p/></w:txbxContent></wps:txbx>'
  const { document } = openDocument(`${box(first)}${box('<wps:linkedTxbx id="7" seq="2"/>')}`)
  const elements = (document.blocks as ParagraphBlock[]).map(
    ({ children }) => (children[0] as DrawingNode).elements[0]!,
  )
  expect(elements.map(({ textChain }) => textChain)).toEqual([
    { name: '7', part: 0 },
    { name: '7', part: 2 },
  ])
})
