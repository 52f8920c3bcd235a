/*
 * Tests both directions of conversion: embedded pages, web archives, documents and Markdown coming
 * in, and pages, plain text and Markdown going out. Most tests build a small package from raw
 * WordprocessingML with openDocument, run a command or call an exporter, and compare the result
 * with a short string. Where the saved file matters, a second WordKernel opens what the first one
 * saved, so that the check covers the package and not just the model in memory.
 */
import { expect, test } from 'vitest'
import {
  blocksToHtml,
  blocksToMarkdown,
  createParagraph,
  type ParagraphBlock,
  type TableBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { body, ids, openDocument, outline, run, texts } from '../document.fixture'
import { createPackage } from '../package/new-package'
import { WordKernel } from '../word-kernel'
import { documentAsHtml, documentAsText } from './export'
import { cleanHtml } from './html-clean'

/**
 * The body finds the part by the relationship id rId4. The empty paragraph after it stays behind
 * the converted blocks, which is why a test below cuts off the last block.
 */
const chunk = (text: string, type = 'text/html') => ({
  body: '<w:altChunk r:id="rId4"/><w:p/>',
  parts: [{ path: 'word/chunk.htm', kind: 'aFChunk', type, text }],
})

/**
 * Writes a block as one short string: the list marker first, then a bar for centred text, then the
 * runs, with bold in asterisks and links as their target in angle brackets. A centred paragraph
 * "four" gives "|four".
 */
const describe = (block: WordBlock): string => {
  if (block.type !== 'paragraph') return outline([block])
  const { numbering, format, children } = block
  const runs = children.map((node) => {
    if (node.type === 'text') return node.format.bold ? `*${node.text}*` : node.text
    return node.type === 'hyperlink' ? `<${node.url ?? node.anchor}>` : node.type
  })
  return `${numbering ? `${numbering.marker} ` : ''}${format.alignment === 'center' ? '|' : ''}${runs.join('')}`
}

// The cases cover unclosed tags, line breaks in the source that count as a space, a nested list
// after which the outer one goes on with 2, a script link that keeps its text but not its target,
// entities, a cell spanning two rows, and line breaks inside pre. A table is followed by an empty
// paragraph, hence the '' after its cells.
test.each<[string, string[]]>([
  ['<p>One <b>two</b>\n  three<p align=center>four</p>', ['One *two* three', '|four']],
  ['<ol><li>a<ul><li>b</ul><li>c</ol>d', ['1. a', '◦ b', '2. c', 'd']],
  ['<a href="https://x.example">x</a> <a href="javascript:x">y</a>&auml;&#8364;', ['<https://x.example> yä€']],
  ['<table><tr><td rowspan=2>a<td>b<tr><td>c</table>', ['a\tb\nc', '']],
  ['<script>x</script><pre>a\n b</pre>', ['a' + 'break' + ' b']],
])('embedded page %s becomes text', (html, expected) => {
  const kernel = openDocument(chunk(`<html>${html}</html>`))
  run(kernel, { type: 'altChunk.convert', blockId: kernel.document.blocks[0]!.id })
  expect(kernel.document.blocks.slice(0, -1).map(describe)).toEqual(expected)
  // The part must be gone from the saved package too, not just from the blocks.
  const again = new WordKernel()
  again.open(kernel.save())
  expect(again.package.entries.has('word/chunk.htm')).toBe(false)
})

test('text of an embedded page keeps the look of the page', () => {
  const page = '<p>One</p><table><tr><th style="width: 300px">a</th><th>b</th></tr></table><table width="50%"></table>'
  const kernel = openDocument(chunk(page))
  run(kernel, { type: 'altChunk.convert', blockId: kernel.document.blocks[0]!.id })
  const [text, table] = kernel.document.blocks
  // The page names no font or size, so these are the values that browsers commonly start with: 16
  // pixels are 12 points. The paragraph margins of 12 points are one line of that size.
  const format = { fontFamily: 'Times New Roman', fontSizePt: 12 }
  expect(text).toMatchObject({ format: { spaceBeforePt: 12, spaceAfterPt: 12 }, children: [{ format }] })
  const centred = { blocks: [{ format: { alignment: 'center' } }] }
  // 300 pixels at 96 to the inch are 225 points. Both cells are centred because they are th cells.
  expect(table).toMatchObject({ rows: [{ cells: [{ ...centred, width: '225pt' }, centred] }] })
  // The width of 50% stands on the second table of the page and must not reach the first.
  expect(table).not.toHaveProperty('width')
})

// The expected values are, in order, the style of the table's top line, the colour of the first
// cell's top line, and the cell padding in points. A padding of 0.75 points is one pixel.
test.each<[string, string, unknown[]]>([
  ['that a page sets out with', '<td>a', ['none', undefined, 0.75]],
  ['of a sheet', '<td style="mso-ignore:padding;border:none">a', ['single', undefined, { left: 3, right: 3 }]],
  ['with a line of their own', '<td style="border:none;border-top:0.5pt solid #ff0000">a', ['none', 'FF0000', 0.75]],
])('cells %s have the lines and the room that they had there', (_, cell, expected) => {
  const kernel = openDocument(chunk(`<table border="0"><tr>${cell}</td></tr></table>`))
  run(kernel, { type: 'altChunk.convert', blockId: kernel.document.blocks[0]!.id })
  const { borders, borderPreset, rows, cellPaddingPt } = kernel.document.blocks[0] as TableBlock
  expect([borders?.top?.style, rows[0]!.cells[0]!.borders?.top?.color, cellPaddingPt]).toEqual(expected)
  // A preset would hide the cells' own lines.
  expect(borderPreset).toBeUndefined()
})

test('a web archive shows its page with its pictures, and becomes text', () => {
  // The page lies at C:/a/page.htm, so its picture a/b.png must be matched with the part at
  // C:/a/a/b.png. In the quoted-printable text =C3=BC is ü, the = at the end of a line joins it
  // with the next, and =C3=9F is ß, which gives "Grüße" only if the bytes are joined before they
  // are decoded.
  const archive = [
    'MIME-Version: 1.0',
    'Content-Type: multipart/related;\r\n\tboundary="=_next"; type="text/html"',
    '',
    'Read by a browser.',
    '--=_next',
    'Content-Type: text/html; charset="utf-8"',
    'Content-Transfer-Encoding: quoted-printable',
    'Content-Location: file:///C:/a/page.htm',
    '',
    '<html><body><p>Gr=C3=BC=\r\n=C3=9Fe</p><p><img src=3D"a/b.png"></p></body></html>',
    '--=_next',
    'Content-Type: image/png',
    'Content-Transfer-Encoding: base64',
    'Content-Location: file:///C:/a/a/b.png',
    '',
    'iVBORw==',
    '--=_next--',
  ].join('\r\n')
  // The part is still named chunk.htm, so it is the content type that makes it an archive.
  const kernel = openDocument(chunk(archive, 'message/rfc822'))
  const [block] = kernel.document.blocks
  // The preview is there as soon as the document is open, before any command has run.
  expect(block).toMatchObject({
    altChunk: { html: expect.stringMatching(/Grüße.*src="data:image\/png;base64,iVBORw=="/) },
  })
  run(kernel, { type: 'altChunk.convert', blockId: block!.id })
  expect(texts(kernel)[0]).toBe('Grüße')
})

test('previews hold nothing that runs or fetches', () => {
  // The script link is written with &#115; for its s, so it is recognised only after entities are
  // decoded. Elements that are dropped take their content with them, while the link keeps its text
  // and the remote picture stays as an img without a source.
  const page =
    '<p onclick="a()" style="color:red">t<img src="http://x/y.png"><img src="data:image/png;base64,AA==" alt="&quot;"></p>' +
    '<style>@import "x"</style><svg><script>1</script></svg><a href="java&#115;cript:1">l</a><iframe src=x>'
  expect(cleanHtml(page)).toBe(
    '<p style="color:red">t<img><img src="data:image/png;base64,AA==" alt="&quot;"></p><a>l</a>',
  )
})

test('a document is assembled with the styles of its parts', () => {
  // Sizes are in half points: 20 is 10 points and 40 is 20 points. Both documents call their style
  // Own, so the inserted paragraph would shrink to 10 points if it were simply tied to the style
  // that is there already.
  const styles = (size: number) =>
    `<w:style w:type="paragraph" w:styleId="Own"><w:name w:val="Own"/><w:rPr><w:sz w:val="${size}"/></w:rPr></w:style>`
  const text = (content: string) => `<w:p><w:pPr><w:pStyle w:val="Own"/></w:pPr><w:r><w:t>${content}</w:t></w:r></w:p>`
  const kernel = openDocument({ body: body(text('One'), 'end'), styles: styles(20) })
  // The document has to be prepared before the insertion, which takes nothing but the place to
  // insert at.
  kernel.prepareAssembly(createPackage({ body: text('Two'), styles: styles(40) }))
  kernel.operations.insertPreparedAssemblyDocx!({ anchors: [{ blockId: ids(kernel)[0]! }] })
  const again = new WordKernel()
  again.open(kernel.save())
  expect(texts(again)).toEqual(['One', 'Two', 'end'])
  // The size is looked up through the style that each paragraph names after saving, so the ids may
  // change as long as the look doesn't.
  const sizes = (again.document.blocks as ParagraphBlock[]).map(
    ({ styleId }) => again.document.styles.find((style) => style.id === styleId)?.textFormat?.fontSizePt,
  )
  expect(sizes.slice(0, 2)).toEqual([10, 20])
})

test('Markdown becomes a whole Word document, its diagrams pictures', () => {
  const kernel = new WordKernel()
  const code = {
    ...createParagraph('c'),
    sourceType: 'markdown:code-block' as const,
    sourcePath: 'mermaid',
    children: [{ id: 't', type: 'text' as const, text: 'graph', format: {} }],
  }
  // The source ends in a line break that the code block doesn't have, and the two must still be
  // matched. The picture comes in at half its pixels: 1248 by 100 becomes 624 by 50.
  const diagram = { source: 'graph\n', language: 'mermaid', src: 'data:,', title: 'G', widthPx: 1248, heightPx: 100 }
  const project = (projection: unknown) =>
    kernel.operations.markdownProjectionToWord!({ projection, options: { renderedDiagrams: [diagram] } }) as {
      document: WordDocument
    }
  const { document } = project({ format: 'quarnel-markdown-projection', version: 1, document: { blocks: [code] } })
  expect(document.blocks).toMatchObject([{ children: [{ altText: 'G', widthPx: 624, heightPx: 50 }] }])
  // The projection brings only blocks, so the styles and the one section have to be added on the
  // way.
  expect([document.styles.length > 5, document.sections.length]).toEqual([true, 1])
  expect(() => project({ format: 'other' })).toThrow(/no Markdown document/)
})

test('documents leave as pages, texts and Markdown', () => {
  const list =
    '<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>item</w:t></w:r></w:p>'
  const numbering =
    '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1)"/></w:lvl></w:abstractNum>' +
    '<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>'
  const kernel = openDocument({ body: body('A &lt; b', list, list), numbering })
  // Offset 1 is right after the "A", which is where each format below has its reference.
  run(kernel, { type: 'footnote.add', at: { blockId: ids(kernel)[0]!, offset: 1 }, text: 'Note' })
  const written = (format: 'html' | 'text' | 'markdown') => {
    const { bytes } = kernel.operations.export!({ format }) as { bytes: number[] }
    return new TextDecoder().decode(Uint8Array.from(bytes))
  }
  // The text keeps the document's own marker "1)", while Markdown writes "1." and escapes the <
  // sign.
  expect(written('text')).toBe('A[1] < b\n1)\titem\n2)\titem\n\n[1] Note\n')
  expect(written('markdown')).toBe('A[^1] \\< b\n\n1. item\n2. item\n\n[^1]: Note\n')
  // The page carries the marker as a quoted list-style-type, and its quotes are escaped within the
  // attribute.
  expect(written('html')).toMatch(/<ol><li style="list-style-type:&quot;1\) &quot;">.*item.*<\/li><li/)
})

test('white words in a coloured box can be read on the page', () => {
  // White words would vanish on a white page, so the fill of the shape has to come along as a
  // background.
  const words = (text: string) => `<w:p><w:r><w:rPr><w:color w:val="FFFFFF"/></w:rPr><w:t>${text}</w:t></w:r></w:p>`
  const ground = '<a:solidFill><a:srgbClr val="7A4A2A"/></a:solidFill>'
  const kernel = openDocument(
    '<w:p><w:r><w:drawing><wp:inline><wp:extent cx="952500" cy="952500"/><wp:docPr id="1" name="Box"/><a:graphic><a:graphicData ' +
      `uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/><wps:spPr>${ground}</wps:spPr>` +
      `<wps:txbx><w:txbxContent>${words('Rain')}${words('Gauge')}</w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData>` +
      '</a:graphic></wp:inline></w:drawing></w:r></w:p>',
  )
  const page = documentAsHtml(kernel.document)
  // The two paragraphs of the box are spans parted by one <br>. The break after the last of them
  // is cut off, so the spans close right before </p>.
  expect(page).toMatch(
    /<span style="display:inline-block;[^"]*background-color:#7a4a2a"><span[^>]*>.*#FFFFFF.*Rain.*<br>.*Gauge(?:<\/span>)+<\/p>/i,
  )
})

test('what was ticked and chosen in an older form leaves with it', () => {
  // There is no result text between the field's start and end, so what is shown can only come from
  // the form data.
  const field = (kind: string, data: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"><w:ffData>${data}</w:ffData></w:fldChar></w:r>` +
    `<w:r><w:instrText> ${kind} </w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>`
  const box = field('FORMCHECKBOX', '<w:checkBox><w:default w:val="1"/></w:checkBox>')
  const entries = ['Cash', 'Voucher'].map((name) => `<w:listEntry w:val="${name}"/>`).join('')
  // The result counts from zero, so 1 is the second entry, Voucher. The box above has only a
  // default, which counts as ticked.
  const list = field('FORMDROPDOWN', `<w:ddList><w:result w:val="1"/>${entries}</w:ddList>`)
  const { document } = openDocument({ body: `<w:p>${box}<w:r><w:t xml:space="preserve"> by </w:t></w:r>${list}</w:p>` })
  expect(documentAsText(document)).toBe('☒ by Voucher\n')
  expect(documentAsHtml(document)).toContain('☒ by Voucher')
  expect(blocksToHtml(document.blocks)).toContain('☒ by Voucher')
  expect(blocksToMarkdown(document.blocks)).toBe('☒ by Voucher')
})

test('Arabic paragraphs, lists and tables of a page run from right to left', () => {
  const list = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>'
  // The first paragraph is plain and the second is a list item, so that direction is checked on a
  // p and on a ul.
  const { document } = openDocument({
    body:
      ['', list]
        .map((more) => `<w:p><w:pPr>${more}<w:bidi/></w:pPr><w:r><w:rPr><w:rtl/></w:rPr><w:t>يوم</w:t></w:r></w:p>`)
        .join('') + '<w:tbl><w:tblPr><w:bidiVisual/></w:tblPr><w:tr><w:tc><w:p/></w:tc></w:tr></w:tbl><w:p/>',
    numbering:
      '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="-"/></w:lvl></w:abstractNum>' +
      '<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>',
  })
  expect(documentAsHtml(document)).toMatch(
    /<p style="[^"]*direction:rtl[^"]*">يوم<\/p><ul dir="rtl"><li><p.*<table[^>]* dir="rtl">/,
  )
})

test('bullets right below a numbered list are a list of their own on a page', () => {
  const item = (list: number, level = 0) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr></w:pPr><w:r><w:t>x</w:t></w:r></w:p>`
  const levels = (format: string) =>
    [0, 1]
      .map((level) => `<w:lvl w:ilvl="${level}"><w:numFmt w:val="${format}"/><w:lvlText w:val="*"/></w:lvl>`)
      .join('')
  // The items are a number, a number one level down, a bullet, a bullet one level down, and again
  // a number one level down.
  const { document } = openDocument({
    body: item(1) + item(1, 1) + item(2) + item(2, 1) + item(1, 1),
    numbering:
      ['decimal', 'bullet']
        .map((format, id) => `<w:abstractNum w:abstractNumId="${id}">${levels(format)}</w:abstractNum>`)
        .join('') + [1, 2].map((id) => `<w:num w:numId="${id}"><w:abstractNumId w:val="${id - 1}"/></w:num>`).join(''),
  })
  // Each match ends at the tag's name, so attributes and closing brackets don't show up in the
  // expected string.
  const tags = documentAsHtml(document)
    .match(/<\/?(?:ol|ul|li)\b/g)!
    .join('')
  // The last item differs in kind from the inner ul only. That list is closed and an ol opened in
  // its place, still inside the item of the outer ul.
  expect(tags).toBe('<ol<li<ol<li</li</ol</li</ol<ul<li<ul<li</li</ul<ol<li</li</ol</li</ul')
})

test('a text has the equations of the document, the marks of its notes, and its columns below each other', () => {
  // Calling p above its declaration works because cell itself is first called on the line for the
  // rows, when p is set.
  const cell = (text: string, more = '') => `<w:tc><w:tcPr>${more}</w:tcPr>${p(text)}</w:tc>`
  const p = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
  const rows = [cell('a', '<w:vMerge w:val="restart"/>') + cell('b'), cell('', '<w:vMerge/>') + cell('c')]
  const equation =
    '<m:oMath><m:f><m:num><m:r><m:t>a</m:t></m:r></m:num><m:den><m:r><m:t>b</m:t></m:r></m:den></m:f></m:oMath>'
  const kernel = openDocument(
    `<w:p>${equation}</w:p><w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl><w:p/>`,
  )
  run(kernel, { type: 'endnote.add', at: { blockId: ids(kernel)[0]!, offset: 1 }, text: 'Note' })
  // The covered cell leaves its column empty, so "c" stands below "b" after a tab. Of the line
  // breaks before the note, one ends the table's last line, one is the empty paragraph and one the
  // blank line before the notes.
  expect(documentAsText(kernel.document)).toBe('a/b[i]\na\tb\n\tc\n\n\n[i] Note\n')
})

test('on a page, numbers of headings look like these, and text runs around the same pictures', () => {
  const { document } = openDocument({
    body: '<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>Head</w:t></w:r></w:p>',
    styles:
      '<w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>',
    numbering:
      '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="Part %1"/></w:lvl></w:abstractNum>' +
      '<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>',
  })
  // The numbering comes from the style alone. The number stands in the heading's text and no list
  // is opened.
  expect(documentAsHtml(document)).toMatch(/<body><h1[^>]*>Part 1 Head<\/h1>/)
  const picture = {
    id: 'p',
    type: 'inlinePicture' as const,
    src: 'data:image/png;base64,AA==',
    wrap: 'square' as const,
    horizontalPosition: { align: 'right' },
  }
  // The model is built by hand here, as only the wrapping and the side of the picture matter.
  const blocks = [{ ...createParagraph('a'), children: [picture] }]
  expect(documentAsHtml({ ...document, blocks })).toContain('style="float:right;clear:right;')
})

test('hidden text stays out of a plain text, as out of the pages', () => {
  const hidden = '<w:r><w:rPr><w:vanish/></w:rPr><w:t>secret</w:t></w:r>'
  const { document } = openDocument({
    body: `<w:p><w:r><w:t>shown</w:t></w:r><w:hyperlink w:anchor="a">${hidden}</w:hyperlink></w:p><w:p>${hidden}</w:p><w:p/><w:p><w:r><w:t>end</w:t></w:r></w:p>`,
  })
  // The paragraph whose text is all hidden leaves no line, while the one that was empty from the
  // start stays as a blank line. The hidden run in the link shows that nested nodes are searched
  // too.
  expect(documentAsText(document)).toBe('shown\n\nend\n')
})

test('a page has the looks that a table has from its style, and headings are as bold as in the document', () => {
  const row = (text: string, header = '') =>
    `<w:tr><w:trPr>${header}</w:trPr><w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc></w:tr>`
  const kernel = openDocument({
    body: `<w:tbl><w:tblPr><w:tblStyle w:val="T"/><w:tblLook w:firstRow="1"/></w:tblPr><w:tblGrid><w:gridCol w:w="900"/></w:tblGrid>${row('head', '<w:tblHeader/>')}${row('cell')}</w:tbl>`,
    styles:
      '<w:style w:type="table" w:styleId="T"><w:name w:val="T"/><w:tblStylePr w:type="firstRow"><w:rPr><w:b/></w:rPr>' +
      '<w:tcPr><w:shd w:val="clear" w:fill="203040"/></w:tcPr></w:tblStylePr></w:style>',
  })
  const page = documentAsHtml(kernel.document)
  // The style states a dark fill but no text colour, so the white must have been chosen to suit
  // the ground.
  expect(page).toMatch(/<th style="color:#ffffff;background-color:#203040;font-weight:700;[^>]*><p[^>]*>head/)
  // The second row has none of the first row's look: its style begins with the alignment.
  expect(page).toMatch(/<td style="vertical-align:top[^>]*><p[^>]*>cell/)
  expect(page).toContain('h6{font-weight:normal}')
})
