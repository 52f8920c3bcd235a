import { expect, test } from 'vitest'
import { OpenXmlPackage, PackageEditor } from '@/ooxml'
import { blockPlainText, captureClipboardFragment, type DrawingNode, type ParagraphBlock } from '@/word/model'
import { body } from '../document.fixture'
import { createPackage } from '../package/new-package'
import { run } from '../document.fixture'
import { WordKernel } from '../word-kernel'

const STORE = '{F3029283-4FF8-4DD2-9F31-395F19ACEE85}'
const CORE = '{6C3C8BC8-F283-45AE-878A-BAB7291924A1}'
const EXTENDED = 'http://schemas.openxmlformats.org/officeDocument/2006/extended-properties'
const coreMappings =
  "xmlns:ns0='http://schemas.openxmlformats.org/package/2006/metadata/core-properties' xmlns:ns1='http://purl.org/dc/elements/1.1/'"

const control = (content: string, xpath: string, kind = '<w:text/>', store = STORE, mappings = '') =>
  `<w:p><w:sdt><w:sdtPr><w:dataBinding w:prefixMappings="${mappings}" w:xpath="${xpath}" w:storeItemID="${store}"/>${kind}</w:sdtPr>` +
  `<w:sdtContent><w:r><w:t>${content}</w:t></w:r></w:sdtContent></w:sdt></w:p>`

const list =
  '<w:dropDownList><w:listItem w:displayText="One" w:value="1"/><w:listItem w:displayText="Two" w:value="2"/></w:dropDownList>'

/** A document with controls bound to a custom part. */
function opened(paragraphs: readonly string[], item: string): WordKernel {
  const editor = new PackageEditor(new OpenXmlPackage(createPackage({ body: body(...paragraphs) })), undefined)
  const add = (path: string, content: string) => editor.add({ path, contentType: 'application/xml', content })
  add('customXml/item1.xml', item)
  const ds = 'http://schemas.openxmlformats.org/officeDocument/2006/customXml'
  add('customXml/itemProps1.xml', `<ds:datastoreItem ds:itemID="${STORE}" xmlns:ds="${ds}"/>`)
  editor.relate('word/document.xml', 'customXml', 'customXml/item1.xml')
  editor.relate('customXml/item1.xml', 'customXmlProps', 'customXml/itemProps1.xml')
  add('docProps/app.xml', `<Properties xmlns="${EXTENDED}"><Company>Old</Company></Properties>`)
  editor.relate(null, 'extended-properties', 'docProps/app.xml')
  const kernel = new WordKernel()
  kernel.open(editor.finish() as Uint8Array<ArrayBuffer>)
  return kernel
}

/** The package that is saved after the texts of the controls have changed. */
function saved(paragraphs: readonly string[], item: string, typed: readonly string[], edit?: (it: WordKernel) => void) {
  const kernel = opened(paragraphs, item)
  for (const [index, text] of typed.entries()) {
    const { id } = kernel.document.contentControls[index]!
    run(kernel, { type: 'contentControl.data.set', id, values: [{ kind: 'text', text }] })
  }
  edit?.(kernel)
  return new OpenXmlPackage(kernel.save())
}

test.each<[name: string, control: string, item: string, typed: string, expected: string]>([
  ['an element', control('old', '/a[1]/b[2]'), '<a><b>x</b><b>old</b></a>', 'A & B', '<a><b>x</b><b>A &amp; B</b></a>'],
  ['an attribute', control('old', '/a[1]/@b'), '<a b="old"/>', 'new', '<a b="new"/>'],
  [
    'an element of a namespace that was missing',
    control('', '/n:a[1]/n:b[1]', '<w:text/>', STORE, "xmlns:n='urn:x'"),
    '<a xmlns="urn:x"/>',
    'new',
    '<a xmlns="urn:x"><b>new</b></a>',
  ],
  ['the value of an entry', control('One', '/a[1]', list), '<a>1</a>', 'Two', '<a>2</a>'],
  [
    'a date as its control keeps it',
    control(
      '4/5/2026',
      '/a[1]',
      '<w:date><w:dateFormat w:val="M/d/yyyy"/><w:storeMappedDataAs w:val="date"/></w:date>',
    ),
    '<a>2026-04-05</a>',
    '12/6/2026',
    '<a>2026-12-06</a>',
  ],
  ['a path that searches stays alone', control('old', '//b'), '<a><b>old</b></a>', 'new', '<a><b>old</b></a>'],
])('text typed in a bound control is written to its source: %s', (_, paragraph, item, typed, expected) => {
  expect(saved([paragraph], item, [typed]).load('customXml/item1.xml')).toBe(expected)
})

const hint = '<w:showingPlcHdr/><w:text/>'
test.each<[name: string, control: string, item: string, shown: string]>([
  ['another text', control('old', '/a[1]/b[1]'), '<a><b>R &amp; D</b></a>', 'R & D'],
  ['a text in place of a hint', control('Type here', '/a[1]', hint), '<a>Ann</a>', 'Ann'],
  ['an entry of a list', control('One', '/a[1]', list), '<a>2</a>', 'Two'],
  ['nothing yet', control('Type here', '/a[1]', hint), '<a/>', 'Type here'],
  ['a whole document', control('old', '/a[1]', ''), '<a>&lt;pkg:package/&gt;</a>', 'old'],
])('a bound control shows what its source says: %s', (_, paragraph, item, shown) => {
  const kernel = opened([paragraph, '<w:p/>'], item)
  const [first, second] = kernel.document.blocks
  expect(blockPlainText(first!)).toBe(shown)
  run(kernel, { type: 'text.insert', at: { blockId: second!.id, offset: 0 }, text: 'beside' })
  expect(new OpenXmlPackage(kernel.save()).load('customXml/item1.xml')).toBe(item)
})

test('new paragraphs and tables stand beside a control round one text, also in the file', () => {
  const block = `<w:sdt><w:sdtPr><w:text/></w:sdtPr><w:sdtContent>${body('Ann')}</w:sdtContent></w:sdt>`
  const kernel = opened([block, '<w:p/>'], '<a/>')
  const { id } = kernel.document.blocks[0]!
  run(kernel, [
    { type: 'paragraph.insert', after: id, text: 'below' },
    { type: 'paragraph.insert', before: id, text: 'above' },
    { type: 'table.insert', at: { blockId: id, offset: 1 }, rows: 1, columns: 1 },
  ])
  const again = new WordKernel()
  again.open(kernel.save())
  for (const { document } of [kernel, again]) {
    expect(document.blocks.map((one) => one.type[0])).toEqual(['p', 'p', 't', 'p', 'p'])
    expect(document.contentControls.map(({ blockIds }) => blockIds)).toEqual([[document.blocks[1]!.id]])
  }
})

test('a note in a bound control is no part of its value', () => {
  const file = saved([control('old', '/a[1]')], '<a>old</a>', ['new'], (kernel) => {
    run(kernel, { type: 'footnote.add', at: { blockId: kernel.document.blocks[0]!.id, offset: 1 }, text: 'Why?' })
  })
  expect(file.load('customXml/item1.xml')).toBe('<a>new</a>')
})

test('what is typed in a copy of a bound control is its value', () => {
  const file = saved([control('old', '/a[1]'), '<w:p/>'], '<a>old</a>', [], (kernel) => {
    const [{ id }, { id: after }] = kernel.document.blocks as [ParagraphBlock, ParagraphBlock]
    const range = { anchor: { blockId: id, offset: 0 }, focus: { blockId: after, offset: 0 } }
    const fragment = captureClipboardFragment(kernel.document, range as never)!
    run(kernel, { type: 'fragment.insert', at: { blockId: after, offset: 0 }, fragment })
    run(kernel, {
      type: 'text.insert',
      at: { blockId: kernel.document.contentControls.at(-1)!.blockIds![0]!, offset: 1 },
      text: '-',
    })
  })
  expect(file.load('customXml/item1.xml')).toBe('<a>o-ld</a>')
})

test('titles and companies on cover pages become those of the document', () => {
  const title = control('Old', '/ns0:coreProperties[1]/ns1:title[1]', '<w:text/>', CORE, coreMappings)
  const store = '{6668398D-A668-4E3E-A5EB-62B293D839F1}'
  const company = control('Old', '/n:Properties[1]/n:Company[1]', '<w:text/>', store, `xmlns:n='${EXTENDED}'`)
  const titleOf = (file: OpenXmlPackage) => file.load(file.relatedPart(null, 'core-properties')!)
  const file = saved([title, company], '<a/>', ['Report', 'Harbour'])
  expect(titleOf(file)).toContain('<dc:title>Report</dc:title>')
  expect(file.load('docProps/app.xml')).toContain('<Company>Harbour</Company>')
  // And the other way round.
  const renamed = saved([title, company], '<a/>', ['Report'], (kernel) => {
    run(kernel, { type: 'document.title.set', title: 'Survey' })
    expect(kernel.document.blocks.map(blockPlainText)).toEqual(['Survey', 'Old'])
  })
  expect(titleOf(renamed)).toContain('<dc:title>Survey</dc:title>')
})

test('what is typed over a question in a text box is text, also where it is bound, and the next box still finds this one', () => {
  const box =
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="2000000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
    '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/><wps:spPr/>' +
    `<wps:txbx id="3"><w:txbxContent>${control('Title?', '/a[1]', hint)}</w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp>` +
    '</a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>'
  const file = saved([box], '<a/>', [], (kernel) => {
    const { id: drawingId, elements } = (kernel.document.blocks[0] as ParagraphBlock).children[0] as DrawingNode
    const { id: elementId, textBlocks } = elements[0]!
    const typed = JSON.parse(JSON.stringify(textBlocks).replaceAll('Title?', 'Spring')) as typeof textBlocks
    const changes = { text: 'Spring', textBlocks: typed! }
    run(kernel, { type: 'drawing.element.update', drawingId, elementId, changes })
  })
  expect(file.load('word/document.xml')).not.toContain('showingPlcHdr')
  expect(file.load('word/document.xml')).toContain('<wps:txbx id="3">')
  expect(file.load('customXml/item1.xml')).toBe('<a>Spring</a>')
})
