/*
 * Turns HTML strings into blocks of a document, fits the result to the room where it is pasted,
 * and copies fragments back into clipboard formats, checking each stage by its result. Import
 * comes first, and the fitting helpers then take its fragment together with a document and the id
 * of a block, since the room depends on the place. The tests of copying start from fragments
 * written by hand and read the HTML or the custom formats that come out. Nothing is shared between
 * tests but the helper that shortens paragraphs to strings, so they can run in any order.
 */
import { expect, test, vi } from 'vitest'
import { OFFICE_DRAWING_MIME_TYPE, OFFICE_TABLE_MIME_TYPE, parseOfficeDrawingPayload } from '@/graphics/payloads'
import { tableColumnBounds, textColumnWidth } from '@/word/layout'
import {
  blockPlainText,
  createBlankDocument,
  createParagraph,
  type DrawingNode,
  type ParagraphBlock,
  type PictureNode,
  type TableBlock,
  type WordBlock,
} from '@/word/model'
import { adoptFragment, keepCopied, withPictureSizes } from './foreign-fragment'
import { importClipboardHtml } from './html-import'
import { importClipboardHtmlArticle, importClipboardHtmlTable } from './html-tables'
import { withFittingTables } from './pasted-tables'
import { objectRoomAt, withFittingObjects } from './text-room'

/** A paragraph in short: its style or marker, then its text with the formats of each run. */
const shown = (html: string) =>
  importClipboardHtml(html).map(({ runs, styleId, list }) => {
    // A bullet shows its own character, or • where the list names none; a numbered item shows
    // format, pattern and number, such as "decimal %1. 3". Without a list this string is made of
    // undefined values, and the next step discards it.
    const sign =
      list?.kind === 'bullet' ? (list.levelText ?? '•') : `${list?.format} ${list?.levelText} ${list?.number}`
    // Two spaces for each level, so the outermost level 0 stands at the margin and a nested item
    // such as "  • c" shows its depth.
    const marker = list && `${'  '.repeat(list.level)}${sign} `
    const text = runs.map((run) => {
      const { bold, italic, color, fontSizePt, highlight } = run.format
      // Formats that are unset drop out and the rest are joined by commas in this fixed order: a
      // red run of 12 points reads "[FF0000,12:b]". Expected strings have to keep the same order.
      const marks = [bold && 'b', italic && 'i', color, fontSizePt, highlight && `on ${highlight}`]
        .filter(Boolean)
        .join()
      // A run without any of these formats stands bare, so an unexpected format shows up as
      // brackets in the comparison.
      return marks ? `[${marks}:${run.text}]` : run.text
    })
    return `${styleId ? `${styleId}: ` : ''}${marker ?? ''}${text.join('')}`
  })

// Sizes come out in points: 16px × 0.75 = 12, while 13px gives 9.75 and is expected as 10. Black
// at an opacity of 0.2 is blended with white: 255 × 0.8 = 204, hence CCCCCC, and a fully
// transparent background leaves no highlight. Word's list markers are read from their text: (h) is
// the eighth letter, and (i) after it counts as letter 9, not as Roman 1, while iv at the third
// level is Roman 4.
test.each<[string, string[]]>([
  ['<p>one\n  two</p>\n<p>three</p>', ['one two', 'three']],
  ['<span>alone</span>', ['alone']],
  ['<div><p>a</p><p>b</p></div>', ['a', 'b']],
  ['<div>before<p>a</p>after</div>', ['before', 'a', 'after']],
  ['<p>a</p><p><br></p><p>b</p>', ['a', '', 'b']],
  ['a<br>b', ['a\nb']],
  ['<h2>Title</h2><blockquote>said</blockquote>', ['Heading2: Title', 'Quote: said']],
  ['<ol start="3"><li>a<li>b<ul><li>c</ul></ol>', ['decimal %1. 3 a', 'decimal %1. 4 b', '  • c']],
  ['<ol type="a"><li><p>a</p><p>more</p></li><li>b</ol>', ['lowerLetter %1. 1 a', 'more', 'lowerLetter %1. 2 b']],
  [
    '<ol><li>a<ol><li style="list-style-type:lower-alpha">b</ol>c</ol>',
    ['decimal %1. 1 a', '  lowerLetter %2. 1 b', 'c'],
  ],
  [
    `<p class=MsoListParagraphCxSpFirst style="mso-list:l0 level1 lfo1"><![if !supportLists]><span
      style="mso-list:Ignore">1.<span style="font:7pt Times">&nbsp;&nbsp; </span></span><![endif]>a</p>
     <p style="mso-list:l0 level2 lfo1"><span style="mso-list:Ignore">(h)&nbsp;</span>b</p>
     <p style="mso-list:l0 level2 lfo1"><span style="mso-list:Ignore">(i)&nbsp;</span>c</p>
     <p style="mso-list:l0 level3 lfo1"><span style="mso-list:Ignore">1.b.iv.&nbsp;</span>d</p>
     <p style="mso-list:l0 level2 lfo1"><span style="mso-list:Ignore">ج)&nbsp;</span>g</p>
     <p style="mso-list:l1 level1 lfo2"><span style="font-family:Wingdings"><span style="mso-list:Ignore">ü </span></span>e</p>
     <p class=MsoListParagraph>2.&nbsp;&nbsp;f</p><p class=MsoListParagraph>not an item</p>`,
    [
      'decimal %1. 1 a',
      '  lowerLetter (%2) 8 b',
      '  lowerLetter (%2) 9 c',
      '    lowerRoman %1.%2.%3. 4 d',
      '  arabicAbjad %2) 3 g',
      '✓ e',
      'decimal %1. 2 f',
      'not an item',
    ],
  ],
  [
    `<div style="margin-left:.25in;text-indent:-.25in"><span style="mso-special-format:bullet;font-family:Arial">•</span>a</div>
     <div style="margin-left:.75in;text-indent:-.25in"><span style='mso-special-format:"numbullet3"'>2.</span>b</div>`,
    ['• a', '  decimal %2. 2 b'],
  ],
  [
    `<p><span style="background-color:rgba(0, 0, 0, 0)">a</span><span style="background-color:rgba(0,0,0,.2)">b</span></p>`,
    ['a[on CCCCCC:b]'],
  ],
  ['<b style="font-weight:normal"><p>plain <i>and</i></p></b>', ['plain [i:and]']],
  ['<p><b>a</b><span style="color:#f00;font-size:16px">b</span></p>', ['[b:a][FF0000,12:b]']],
  ['<p style="font-size:13px">a</p>', ['[10:a]']],
  ['<section style="font-size:16px"><h3>a</h3><p>b</p></section>', ['Heading3: a', '[12:b]']],
  ['<p style="color:black">a<span style="color:red">b</span></p>', ['a[FF0000:b]']],
  ['<pre>a\n  b</pre>', ['a\n  b']],
  ['<script>alert(1)</script><p>a</p>', ['a']],
])('%s', (html, expected) => expect(shown(html)).toEqual(expected))

// A plain quotation leaves the alignment to its style. One that is marked as cited, or has the
// margins that mail programs write, gets an explicit alignment: start becomes left, rtl becomes
// right, and an align attribute on the inner paragraph counts too.
test.each([
  ['<blockquote><p>said</p></blockquote>', undefined],
  ['<blockquote type="cite"><div style="text-align:start">said</div></blockquote>', 'left'],
  ['<blockquote style="margin:0 0 0 0.8ex;text-align:start"><div>said</div></blockquote>', 'left'],
  ['<blockquote type="cite" dir="rtl">said</blockquote>', 'right'],
  ['<blockquote type="cite"><p align="center">said</p></blockquote>', 'center'],
])('a quotation of a mail stands as it did there: %s', (html, alignment) => {
  // Only the first block is compared, so each sample needs its quotation at the start.
  const { styleId, format } = importClipboardHtml(html)[0]!
  expect([styleId, format?.alignment]).toEqual(['Quote', alignment])
})

// The indent of 30 points applies to both paragraphs of the explanation, the bare text and the
// nested one, and ends with the list: the term before it and the paragraph after it have none.
test('explanations of terms stand further in, as on their page', () => {
  const html = '<dl><dt>a</dt><dd>b<p>c</p></dd></dl><p>d</p>'
  expect(importClipboardHtml(html).map(({ format }) => format?.leftIndentPt)).toEqual([undefined, 30, 30, undefined])
})

// The paragraph's colour reaches the plain text but not the link, whose run therefore stands bare
// in the short form. A colour on the link element itself is kept.
test('links have the colour of links, unless they have one of their own', () => {
  const html =
    '<p style="color:rgb(1,2,3)">a<a href="https://a.b">b</a><a href="https://a.b" style="color:red">c</a></p>'
  expect(shown(html)).toEqual(['[010203:a]b[FF0000:c]'])
})

// The last of 3000 paragraphs is compared, since a text that was cut off anywhere would end with
// another number.
test('long texts come whole', () => {
  const html = Array.from({ length: 3000 }, (_, index) => `<p>${index}</p>`).join('')
  expect(shown(html).at(-1)).toBe('2999')
})

// The table is the second block, because the import puts a paragraph before it.
test.each([
  ['says so', '<table dir="rtl"><td>Name<td>9</table>', 'rtl'],
  ['is written in Arabic', '<table><td>الاسم<td>Ida</table>', 'rtl'],
  ['translates words', '<table><td>اسم<td>surname</table>', undefined],
])('the first column of a table stands at the right where the page %s', (_, html, direction) => {
  expect(importClipboardHtmlTable(html)!.blocks[1]).toMatchObject({
    type: 'table',
    style: direction ? { direction } : {},
  })
})

// The number has no Arabic letter of its own, so its direction can only come from the table around
// it.
test('numbers run from the right like the Arabic words of their table', () => {
  const table = importClipboardHtmlTable('<table><td>الاسم<td>18.000</table>')!.blocks[1]!
  const cells = table.type === 'table' ? table.rows[0]!.cells : []
  for (const { blocks } of cells) expect(blocks).toMatchObject([{ format: { rightToLeft: true } }])
  // If no table came, the list of cells would be empty and the loop above would check nothing; the
  // count makes that fail.
  expect(cells).toHaveLength(2)
})

test('tables keep their cells, with paragraphs around them', () => {
  const html = `<table><tr><th colspan="2" style="border:1px dashed #f00">head</th></tr>
    <tr><td bgcolor="#abc"><p>a</p><p>b</p></td><td><table><tr><td>inner</td></tr></table></td></tr></table>`
  const { blocks } = importClipboardHtmlTable(html)!
  // The source has nothing around the table, so both paragraphs come from the import.
  expect(blocks.map(({ type }) => type)).toEqual(['paragraph', 'table', 'paragraph'])
  expect(blockPlainText(blocks[1]!)).toBe('head\na\nb\tinner\n')
  const [head, row] = blocks[1]!.type === 'table' ? blocks[1]!.rows : []
  expect(head).toMatchObject({ isHeader: true, cells: [{ columnSpan: 2 }] })
  // Pixels become points here as well: 1px is 0.75. The short colour #f00 is written out as
  // FF0000, as #abc becomes AABBCC below.
  expect(head!.cells[0]!.borders?.left).toEqual({ style: 'dashed', widthPt: 0.75, color: 'FF0000' })
  expect(row!.cells[0]!.shading).toBe('AABBCC')
  // Undefined tells the caller that the HTML holds no table, so plain paragraphs have to go
  // another way.
  expect(importClipboardHtmlTable('<p>a</p>')).toBeUndefined()
  const roomy = '<td style="padding: 4px 8px">a</td>'
  const [, table] = importClipboardHtmlTable(`<table><tr>${roomy}${roomy}<td>b</td></tr></table>`)!.blocks
  // The padding belongs to the whole table although the third cell has none: 4px × 0.75 = 3 points
  // above and below.
  expect(table).toMatchObject({ cellPaddingPt: { top: 3, bottom: 3 } })
  // Sheets say how wide the text of a column is, without the margins that cells have in documents.
  const sheet = importClipboardHtmlTable('<table><col width="60"><col style="width:100px"><tr><td>a<td>b</table>')!
  // Each column gets 14.4px for the margins of its cells: 60 + 14.4 = 74.4 and 100 + 14.4 = 114.4,
  // and the table is as wide as their sum, 188.8. A width in percent, as in the next sample, stays
  // as it was written.
  expect(sheet.blocks[1]).toMatchObject({ width: '188.8px', columns: [{ width: '74.4px' }, { width: '114.4px' }] })
  const mail = importClipboardHtmlTable('<table style="width:100%"><tr><td>a<td>b</table>')!
  expect(mail.blocks[1]).toMatchObject({ width: '100%' })
  // Tables without lines get some; beside cells with lines the others keep none.
  expect(sheet.blocks[1]).toMatchObject({ borders: { insideV: { style: 'single' } } })
  expect(blocks[1]).toMatchObject({ borders: { insideV: { style: 'none' } } })
  // Paragraphs in cells get an explicit zero for the space after them, so that the default of the
  // document can't make the rows higher. The empty cell below needs the same, though it has no
  // text to carry a format.
  expect(sheet.blocks[1]).toMatchObject({ rows: [{ cells: [{ blocks: [{ format: { spaceAfterPt: 0 } }] }, {}] }] })
  const empty = importClipboardHtmlTable('<table><tr><td></td></tr></table>')!
  expect(empty.blocks[1]).toMatchObject({ rows: [{ cells: [{ blocks: [{ format: { spaceAfterPt: 0 } }] }] }] })
  // Alone on its line an equation stands in the middle, in a cell where other words do.
  const formula = '<math><mi>a</mi></math>'
  const [line, cell] = importClipboardHtmlTable(`<p>${formula}</p><table><td>${formula}</table>`)!.blocks
  expect(line).toMatchObject({ children: [{ ast: { display: true } }] })
  expect(cell).toMatchObject({ rows: [{ cells: [{ blocks: [{ children: [{ ast: { display: false } }] }] }] }] })
  // Replacing the first closing bracket alone puts the attribute into the opening tag of the
  // formula and leaves its inner elements as they are.
  const apart = formula.replace('>', ' display="block">')
  // Equations set apart split their paragraph: text, equation, equation and text make four blocks,
  // and the space between the two equations makes none. The slice leaves out what follows for the
  // table.
  const sums = importClipboardHtmlTable(`<p>So ${apart} ${apart} holds.</p><table><td>a</table>`)!.blocks.slice(0, 4)
  expect(sums.map((one) => one.type === 'paragraph' && one.children.map(({ type }) => type).join())).toEqual([
    'text',
    'math',
    'math',
    'text',
  ])
})

// Three columns of 400px are far beyond the width of the text, so their proportions say little and
// the words decide instead: the column with a single digit must end up much narrower than the one
// with two words.
test('a sheet that is wider than the text gets columns for its words', () => {
  const cells = ['1', 'Stake holder', ''].map((text) => `<td style="width:400px">${text}</td>`).join('')
  const html = `<table>${'<col width="400">'.repeat(3)}<tr>${cells}</tr></table>`
  const document = createBlankDocument('test')
  const [, table] = withFittingTables(importClipboardHtmlTable(html)!, document, document.blocks[0]!.id).blocks
  const { columns, rows } = table as TableBlock
  const [number, name] = columns!.map(({ width }) => Number.parseFloat(String(width)))
  expect(number).toBeLessThan(40)
  // The bounds are in pixels and the column widths in points, hence the factor 0.75. The words fit
  // on one line if the column is wider than their maximum.
  expect(name).toBeGreaterThan(tableColumnBounds(table as TableBlock, document.styles)[1]!.max * 0.75)
  expect(name).toBeLessThan(120)
  // The cells came with 400px of their own, which would contradict the new widths of the columns
  // if it stayed.
  expect(rows[0]!.cells[0]).not.toHaveProperty('width')
})

// With the margins of 14.4px the columns are 214.4 and 514.4 wide, 728.8 in all. They shrink
// together until they fill the text, so their ratio of about 2.4 has to survive.
test('a sheet that is a little wider than the text keeps its proportions', () => {
  const cells = ['Diesel l', '951'].map((text) => `<td>${text}</td>`).join('')
  const html = `<table><col width="200"><col width="500"><tr>${cells}</tr></table>`
  const document = createBlankDocument('test')
  const [, table] = withFittingTables(importClipboardHtmlTable(html)!, document, document.blocks[0]!.id).blocks
  const { columns } = table as TableBlock
  // Times 4/3 turns points into pixels, the unit of the text width that the sum is compared with.
  const [name = 0, number = 0] = columns!.map(({ width }) => (Number.parseFloat(String(width)) * 4) / 3)
  expect(name + number).toBeCloseTo(textColumnWidth(document.sections[0]!), 0)
  expect(number / name).toBeCloseTo(514.4 / 214.4, 1)
})

test('pictures of a page keep their proportions and fit where they are pasted', async () => {
  // A drawn canvas gives a real image of 900 × 600, whose size can be read after loading. The
  // ratio is 1.5, which the tests below see as 15.
  const picture = Object.assign(window.document.createElement('canvas'), { width: 900, height: 600 }).toDataURL()
  const html = ['width="300"', 'style="width:100%"'].map((size) => `<p><img src="${picture}" ${size}></p>`).join('')
  const document = createBlankDocument('test')
  const inColumns = { ...document, sections: [{ ...document.sections[0]!, columnCount: 2 }] }
  const sizes = async (at: typeof document) => {
    // The room is taken at the first block, where the paste would go; it is smaller when the
    // section has two columns.
    const room = objectRoomAt(at, at.blocks[0]!.id)
    const { blocks } = await withPictureSizes(importClipboardHtmlArticle(html)!, room)
    return blocks
      .flatMap((block) => (block.type === 'paragraph' ? block.children : []))
      .map((node) => {
        const { widthPx = 0, heightPx = 0 } = node as PictureNode
        // Ten times the ratio, rounded, leaves whole numbers that can be compared exactly in spite
        // of fractions in the sizes.
        return [Math.round(widthPx), Math.round((widthPx / heightPx) * 10)]
      })
  }
  const [whole, column] = [document, inColumns].map(({ sections }) => Math.round(textColumnWidth(sections[0]!)))
  // A width of 300 fits into the text and stays, while 100% takes the whole width of the text.
  expect(await sizes(document)).toEqual([
    [300, 15],
    [whole, 15],
  ])
  // In two columns 300 is too wide as well, so both pictures end at the width of a column with
  // their ratio unchanged.
  expect(await sizes(inColumns)).toEqual([
    [column, 15],
    [column, 15],
  ])
})

test('in a table, other columns give way to what is pasted, and charts fit into cells and text boxes', () => {
  const html = `<table>${'<col width="200">'.repeat(3)}<tr><td>a</td><td>b</td><td>c</td></tr></table>`
  const document = createBlankDocument('test')
  const [, table] = withFittingTables(importClipboardHtmlTable(html)!, document, document.blocks[0]!.id).blocks
  const blocks = [table!, ...document.blocks]
  // The paragraph in the middle cell is the place of the paste, with a column on each side that
  // can give way.
  const { id } = (table as TableBlock).rows[0]!.cells[1]!.blocks[0]!
  const whole = textColumnWidth(document.sections[0]!)
  // While the table adjusts itself, the column can take more than 80 percent of the text; with
  // fixed columns, as below, it keeps less than a third.
  expect(objectRoomAt({ ...document, blocks }, id)).toBeGreaterThan(whole * 0.8)
  const fixed = { ...(table as TableBlock), autoFit: 'fixed' } as const
  const narrow = { ...document, blocks: [fixed, ...document.blocks] }
  expect(objectRoomAt(narrow, id)).toBeLessThan(whole / 3)
  const chart = { id: 'chart', type: 'inlineDrawing', elements: [], widthPx: 600, heightPx: 300 } as const
  const copied = { ...createParagraph('copy'), children: [{ ...chart, advancedObject: { kind: 'chart' } as const }] }
  // The page is narrow but very high, so that only the width can limit the chart.
  const sections = [{ ...document.sections[0]!, pageSize: { width: 360, height: 20_000 } }]
  for (const [text, at, isInBox] of [
    [narrow, id, false],
    [{ ...document, sections }, document.blocks[0]!.id, true],
  ] as const) {
    const [pasted] = withFittingObjects({ version: 1, blocks: [copied] }, text, at, isInBox).blocks
    const { widthPx, heightPx } = (pasted as ParagraphBlock).children[0] as DrawingNode
    // The chart must have shrunk from 600, be exactly as wide as the room at its place, and keep
    // its ratio of 600 / 300 = 2.
    expect([widthPx! < 600, widthPx, widthPx! / heightPx!]).toEqual([true, objectRoomAt(text, at), 2])
  }
})

// The spanning header makes three columns out of two cells, and each of the three needs a width
// although the page gives none. The table itself stays without a width.
test('columns without widths get those that they are shown with', () => {
  const html =
    '<table><tr><th>Station</th><th colspan="2">Mondays</th></tr><tr><td>a</td><td>b</td><td>c</td></tr></table>'
  const document = createBlankDocument('test')
  const [, table] = withFittingTables(importClipboardHtmlTable(html)!, document, document.blocks[0]!.id).blocks
  const { columns, width } = table as TableBlock
  expect(columns!.map((column) => Number.parseFloat(String(column.width)) > 20)).toEqual([true, true, true])
  expect(width).toBeUndefined()
})

// Six columns of 90px and twenty of 15px are too wide together. Shrinking all of them by one
// factor could break the long words, so each column has to keep at least the minimum of its
// content.
test('the words of a wide plan stay whole beside its narrow days', () => {
  const days = Array.from({ length: 20 }, (_, day) => day + 1)
  const cells = [...Array<string>(6).fill('Stakeholders'), ...days].map((text) => `<td>${text}</td>`).join('')
  const columns = '<col width="90">'.repeat(6) + '<col width="15">'.repeat(20)
  const document = createBlankDocument('test')
  const fragment = importClipboardHtmlTable(`<table>${columns}<tr>${cells}</tr></table>`)!
  const [, table] = withFittingTables(fragment, document, document.blocks[0]!.id).blocks as [unknown, TableBlock]
  // The minimum widths are in pixels, so the widths in points are multiplied by 4/3 below; half a
  // pixel is left for rounding.
  const needed = tableColumnBounds(table, document.styles).map(({ min }) => min)
  for (const [index, { width }] of table.columns!.entries()) {
    expect((Number.parseFloat(String(width)) * 4) / 3).toBeGreaterThan(needed[index]! - 0.5)
  }
})

// The caption becomes a paragraph before the table, the font of the table reaches the text in its
// cell, and 0041 keeps its zeros because it stays text.
test('what pages say by their elements alone comes along', () => {
  const html = `<table style="font-family:Georgia"><caption>Lines</caption><tr><td>0041</td></tr></table>
    <p dir="rtl">2024 م</p><p>مرحبا</p><pre>x</pre><img src="https://example.com/line.gif" alt="">`
  const [caption, table, ...paragraphs] = importClipboardHtmlTable(html)!.blocks
  expect(blockPlainText(caption!)).toBe('Lines')
  const cell = table!.type === 'table' ? table!.rows[0]!.cells[0]! : undefined
  expect(cell).toMatchObject({ blocks: [{ children: [{ text: '0041', format: { fontFamily: 'Georgia' } }] }] })
  // The list has to match in length too, so the picture without bytes or a description must leave
  // no paragraph behind. The first paragraph takes its direction from the attribute, the second
  // from its letters alone.
  expect(paragraphs).toMatchObject([
    { format: { rightToLeft: true } },
    { format: { rightToLeft: true } },
    { children: [{ text: 'x', format: { fontFamily: 'Courier New' } }] },
  ])
})

// The rules stand inside comment marks and still count. The class wins over the general rule for
// cells, 700 against 400, the later background wins over the earlier one, and a style on the cell
// itself wins over its class.
test('cells of spreadsheets look as their style sheet says', () => {
  const html = `<head><style><!--table {mso-displayed-decimal-separator:"\\.";} td {color:black; font-weight:400;}
    .xl65 {background:yellow; background:#FFFF00; font-weight:700; text-align:center; border:.5pt solid windowtext;}
    --></style></head><table><tr><td class=xl65>Sum</td><td class=xl65 style="font-weight:400">12</td></tr></table>`
  const [, table] = importClipboardHtmlTable(html)!.blocks
  const [sum, number] = table!.type === 'table' ? table!.rows[0]!.cells : []
  expect(sum).toMatchObject({
    shading: 'FFFF00',
    borders: { top: { style: 'single' } },
    blocks: [{ format: { alignment: 'center' }, children: [{ text: 'Sum', format: { bold: true } }] }],
  })
  expect(number).toMatchObject({ blocks: [{ children: [{ text: '12' }] }] })
  // The second cell shares the class but sets its weight back to 400, so bold must not come
  // through from the style sheet.
  expect(number!.blocks[0]).not.toMatchObject({ children: [{ format: { bold: true } }] })
})

// There is no table here: a picture with its bytes is enough for the import to return blocks. One
// with a web address becomes a link named after its file.
test('pictures whose bytes come along stay in their lines', () => {
  const src = 'data:image/png;base64,AAAA'
  const html = `<p>a<img src="${src}" width="20" height="10" alt="b">c<img src="https://example.com/d.png"></p>`
  const [paragraph] = importClipboardHtmlTable(html)!.blocks
  expect(paragraph).toMatchObject({
    children: [
      { text: 'a' },
      { type: 'inlinePicture', src, altText: 'b', widthPx: 20, heightPx: 10 },
      { text: 'c' },
      // Those that stay on their server are links there.
      { type: 'hyperlink', url: 'https://example.com/d.png', children: [{ text: 'd.png' }] },
    ],
  })
  // The address of a local file gives neither a picture nor a link, so nothing is left that needs
  // this import and the result is undefined, as for plain text.
  expect(importClipboardHtmlTable('<p>a<img src="file:///b.png"></p>')).toBeUndefined()
})

test('charts of the newer kinds come to other editors as charts, and to other documents as pictures', async () => {
  // Builds one dimension of the chart's data, categories or values, with its points numbered from
  // 0 in the order of the arguments.
  const level = (kind: string, type: string, ...texts: (string | number)[]) =>
    `<cx:${kind}Dim type="${type}"><cx:lvl>${texts.map((text, at) => `<cx:pt idx="${at}">${text}</cx:pt>`).join('')}</cx:lvl></cx:${kind}Dim>`
  const part =
    '<cx:chartSpace xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex"><cx:chartData><cx:data id="0">' +
    `${level('str', 'cat', 'Quay', 'Slipway')}${level('num', 'val', 84, 31)}</cx:data></cx:chartData><cx:chart>` +
    '<cx:plotArea><cx:plotAreaRegion><cx:series layoutId="funnel"><cx:dataId val="0"/></cx:series></cx:plotAreaRegion>' +
    '</cx:plotArea></cx:chart></cx:chartSpace>'
  const extendedChart = { layout: 'funnel', partPath: 'word/charts/chartEx1.xml' }
  const chart = { id: 'c', type: 'inlinePicture', src: '', widthPx: 400, heightPx: 300, extendedChart } as const
  const fragment = { version: 1, blocks: [{ ...createParagraph('p'), children: [chart] }] } as const
  // Stands in for the package of the document: the chart's XML is found only under its own path,
  // and there is no ready picture to fall back on.
  const parts = {
    text: (path: string) => (path === extendedChart.partPath ? part : undefined),
    picture: () => undefined,
  }
  const { formats } = keepCopied(createBlankDocument('Wall'), fragment, {}, () => undefined, parts)
  const drawing = formats.customFormats?.find(({ mime }) => mime === OFFICE_DRAWING_MIME_TYPE)
  // The markup has to arrive unchanged, since another editor rebuilds the chart from it alone.
  expect(parseOfficeDrawingPayload(drawing?.payload)?.charts).toMatchObject([{ width: 400, markup: part }])

  const { blocks } = (await adoptFragment(fragment)).fragment
  const src = expect.stringMatching(/^data:image\/png/)
  expect(blocks).toMatchObject([{ children: [{ type: 'inlinePicture', src, widthPx: 400 }] }])
  // The reference points to a part of the source document, which the receiving one doesn't have,
  // so it must be gone once the picture takes its place.
  expect(JSON.stringify(blocks)).not.toContain('extendedChart')

  // They look there as they did in their own document.
  const scene = vi.fn(() => ({ width: 400, height: 300, graphics: [] }))
  // With a function for the scene the drawing is left to it, and it gets the reference to the
  // chart, the size in pixels and the texts; the result is a PNG picture as before.
  const drawn = await adoptFragment(fragment, { texts: () => [], scene })
  expect(drawn.fragment.blocks).toMatchObject([{ children: [{ type: 'inlinePicture', src }] }])
  expect(scene).toHaveBeenCalledWith(extendedChart, { width: 400, height: 300 }, [])
})

// The run has no bold of its own, only the name of a style that other programs don't know. The
// format has to be written out in the HTML and in the table format alike, inside cells as well as
// in plain paragraphs.
test('other programs get words as their character styles make them', () => {
  const word = { id: 'w', type: 'text', text: 'now', format: { characterStyleId: 'Strong' } } as const
  const blocks = [{ ...createParagraph('p'), children: [word] }]
  const cell = { id: 'c', type: 'tableCell', blocks } as const
  const table = { id: 't', type: 'table', rows: [{ id: 'r', type: 'tableRow', cells: [cell] }] } as const
  const styles = [{ id: 'Strong', name: 'Strong', type: 'character', textFormat: { bold: true } }] as const
  const copy = (copied: readonly WordBlock[]) =>
    keepCopied({ ...createBlankDocument('Rota'), styles }, { version: 1, blocks: copied }, {}, () => undefined).formats
  expect(copy(blocks).html).toContain('<b>now</b>')
  expect(copy([table]).html).toContain('<b>now</b>')
  const cells = copy([table]).customFormats?.find(({ mime }) => mime === OFFICE_TABLE_MIME_TYPE)
  expect(cells?.payload).toContain('"bold":true')
})

// A lone non-breaking space is how pages fill empty cells, so it is dropped, with or without a
// paragraph around it. After a letter it is content and stays.
test('empty cells of pages are empty in documents', () => {
  const html = '<table><tr><td>a</td><td>&nbsp;</td><td>b&nbsp;</td><td><p>&nbsp;</p></td></tr></table>'
  const table = importClipboardHtmlTable(html)!.blocks.find(({ type }) => type === 'table') as TableBlock
  // Joining by a bar would show a second paragraph in a cell, so this also checks that each cell
  // has exactly one.
  expect(table.rows[0]!.cells.map(({ blocks }) => blocks.map(blockPlainText).join('|'))).toEqual([
    'a',
    '',
    'b\u00A0',
    '',
  ])
})

test('a text box that has grown with its text comes to other editors as high as it is shown, its lists to texts', () => {
  const word = (id: string) => ({ id: `${id}w`, type: 'text', text: 'now', format: {} }) as const
  const items = [...'abcdefghi'].map((id) => ({ ...createParagraph(id), children: [word(id)] }))
  const format = { listType: 'bullet' } as const
  // The tenth paragraph is a list item like the others but has no text, which shows how an empty
  // item is treated.
  const textBlocks = [...items, createParagraph('j')].map((paragraph) => ({ ...paragraph, format }))
  // The stored height of 40 is too small for ten lines; as the box resizes to its text, the height
  // that is copied has to be measured.
  const place = { x: 0, y: 0, width: 200, height: 40, zIndex: 0 }
  const box = { id: 'b', kind: 'shape', shapeType: 'textBox', ...place, textBlocks, textFit: 'resize' } as const
  const drawing = { id: 'd', type: 'inlineDrawing', elements: [box] } as const
  const fragment = { version: 1, blocks: [{ ...createParagraph('p'), children: [drawing] }] } as const
  const { customFormats, html } = keepCopied(createBlankDocument('Card'), fragment, {}, () => undefined).formats
  const copied = customFormats?.find(({ mime }) => mime === OFFICE_DRAWING_MIME_TYPE)
  const { height, text } = parseOfficeDrawingPayload(copied?.payload)!.elements[0]!
  // Nine lines of at least 12 each come to 108, far above the stored 40.
  expect(height).toBeGreaterThan(9 * 12)
  // The empty tenth paragraph adds neither a bullet nor a line break of its own after the ninth
  // item.
  expect(text).toBe(`${'• now\n'.repeat(9)}`)
  // Splitting at nine items gives ten pieces, so the empty paragraph isn't an item in the HTML
  // either.
  expect(html!.split('<li>')).toHaveLength(1 + 9)
})
