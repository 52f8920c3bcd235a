import { expect, test } from 'vitest'
import { blockPlainText } from '@/word/model'
import { importClipboardHtml } from './html-import'
import { importClipboardHtmlTable } from './html-tables'

/** A paragraph in short: its style or marker, then its text with the formats of each run. */
const shown = (html: string) =>
  importClipboardHtml(html).map(({ runs, styleId, list }) => {
    const marker =
      list && `${'  '.repeat(list.level)}${list.kind === 'bullet' ? '•' : `${list.format}${list.start ?? ''}`} `
    const text = runs.map((run) => {
      const { bold, italic, color, fontSizePt } = run.format
      const marks = [bold && 'b', italic && 'i', color, fontSizePt].filter(Boolean).join()
      return marks ? `[${marks}:${run.text}]` : run.text
    })
    return `${styleId ? `${styleId}: ` : ''}${marker ?? ''}${text.join('')}`
  })

test.each<[string, string[]]>([
  ['<p>one\n  two</p>\n<p>three</p>', ['one two', 'three']],
  ['<span>alone</span>', ['alone']],
  ['<div><p>a</p><p>b</p></div>', ['a', 'b']],
  ['<div>before<p>a</p>after</div>', ['before', 'a', 'after']],
  ['<p>a</p><p><br></p><p>b</p>', ['a', '', 'b']],
  ['a<br>b', ['a\nb']],
  ['<h2>Title</h2><blockquote>said</blockquote>', ['Heading2: Title', 'Quote: said']],
  ['<ol start="3"><li>a</li><li>b<ul><li>c</li></ul></li></ol>', ['decimal3 a', 'decimal b', '  • c']],
  ['<ol type="a"><li><p>a</p><p>more</p></li></ol>', ['lowerLetter a', 'more']],
  ['<b style="font-weight:normal"><p>plain <i>and</i></p></b>', ['plain [i:and]']],
  ['<p><b>a</b><span style="color:#f00;font-size:16px">b</span></p>', ['[b:a][FF0000,12:b]']],
  ['<pre>a\n  b</pre>', ['a\n  b']],
  ['<script>alert(1)</script><p>a</p>', ['a']],
])('%s', (html, expected) => expect(shown(html)).toEqual(expected))

test('tables keep their cells, with paragraphs around them', () => {
  const html = `<table><tr><th colspan="2" style="border:1px dashed #f00">head</th></tr>
    <tr><td bgcolor="#abc"><p>a</p><p>b</p></td><td><table><tr><td>inner</td></tr></table></td></tr></table>`
  const { blocks } = importClipboardHtmlTable(html)!
  expect(blocks.map(({ type }) => type)).toEqual(['paragraph', 'table', 'paragraph'])
  expect(blockPlainText(blocks[1]!)).toBe('head\na\nb\tinner\n')
  const [head, row] = blocks[1]!.type === 'table' ? blocks[1]!.rows : []
  expect(head).toMatchObject({ isHeader: true, cells: [{ columnSpan: 2 }] })
  expect(head!.cells[0]!.borders?.left).toEqual({ style: 'dashed', widthPt: 0.75, color: 'FF0000' })
  expect(row!.cells[0]!.shading).toBe('AABBCC')
  expect(importClipboardHtmlTable('<p>a</p>')).toBeUndefined()
  // Sheets say how wide the text of a column is, without the margins that cells have in documents.
  const sheet = importClipboardHtmlTable('<table><col width="60"><col style="width:100px"><tr><td>a<td>b</table>')!
  expect(sheet.blocks[1]).toMatchObject({ width: '188.8px', columns: [{ width: '74.4px' }, { width: '114.4px' }] })
})

test('pictures whose bytes come along stay in their lines', () => {
  const src = 'data:image/png;base64,AAAA'
  const html = `<p>a<img src="${src}" width="20" height="10" alt="b">c<img src="https://example.com/d.png"></p>`
  const [paragraph] = importClipboardHtmlTable(html)!.blocks
  expect(paragraph).toMatchObject({
    children: [{ text: 'a' }, { type: 'inlinePicture', src, altText: 'b', widthPx: 20, heightPx: 10 }, { text: 'c' }],
  })
  expect(importClipboardHtmlTable('<p>a<img src="file:///b.png"></p>')).toBeUndefined()
})
