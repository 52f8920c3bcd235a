/*
 * Checks how readPastedHtml turns markup into one text with marks, list items, alignments,
 * equations and pictures, and how markedRanges and plainParagraphs split such a result by
 * paragraph. Positions count characters of the resulting text, where a line feed ends a paragraph
 * and a vertical tab breaks a line, so each separator takes up one place.
 */
import { expect, test } from 'vitest'
import { paragraphsHtml } from '../commands/element-html'
import { markedRanges, plainParagraphs, readPastedHtml } from './pasted-text'

// A heading that makes up the whole text loses its own look under isPlain, so "Title of all" is
// bold at 9-12 only; with a paragraph after it, the heading stays bold at 0-5.
test.each<[html: string, text: string, marks: string]>([
  ['<p>One <b>two</b></p><p>three</p>', 'One two\nthree', '4-7 bold'],
  ['<b style="font-weight:normal"><p>plain</p></b>', 'plain', ''],
  ['One <strong style="font-weight:bolder">two</strong>', 'One two', '4-7 bold'],
  ['<h1>Title of <b>all</b></h1>', 'Title of all', '9-12 bold'],
  ['<h1>Title</h1><p>text</p>', 'Title\ntext', '0-5 bold'],
  ['<ul>\n <li>a</li>\n <li><i>b</i></li>\n</ul>', 'a\nb', '2-3 italic'],
  ['a<br>b <a href="https://x.example/">c</a><a href="javascript:x">d</a>', 'a\vb cd', '4-5 hyperlink'],
  ['<ul><li>a</li><li><br></li></ul><p>b<br></p><p>c</p>', 'a\n\nb\nc', ''],
  ['<style>p{}</style><span style="text-decoration:underline">u</span>', 'u', '0-1 underline'],
  ['H<sub>2</sub>O<span style="vertical-align:super">a</span>', 'H2Oa', '1-2 baseline,3-4 baseline'],
])('%s', (html, text, marks) => {
  const read = readPastedHtml(html, { isPlain: true })
  expect(read.text).toBe(text)
  expect(read.marks.map(({ start, end, fields }) => `${start}-${end} ${Object.keys(fields).join()}`).join()).toBe(marks)
})

// 16px times 0.75 gives 12 points. The h2 has no size and no sized text around it, so it gets 36 -
// 3 * 2 = 30, and its black is dropped because no highlight lies behind it. A size on an inner
// span wins over the one derived from the heading's class.
test.each<[html: string, fields: object]>([
  [
    '<span style="font:16px \'Open Sans\',serif;color:red;background-color:#ff0">a</span>',
    { fontFamily: 'Open Sans', fontSize: 12, color: '#FF0000', highlight: '#FFFF00' },
  ],
  ['<h2 style="font-family:inherit;color:black">a</h2>', { bold: true, fontSize: 30 }],
  ['<p class="MsoHeading5"><span style="font-size:14pt">a</span></p>', { fontSize: 14 }],
])('a text of its own keeps its look: %s', (html, fields) => {
  expect(readPastedHtml(html).marks).toEqual([{ start: 0, end: 1, fields }])
})

test('paragraphs keep their alignment, and what follows a picture in the middle has its own', () => {
  // The item holds no text, so its paragraph never ends: index 3 passes on to "d", and the
  // centring and bullet noted for it must be taken back.
  const picture = '<ul><li style="text-align:center"><img></li></ul>'
  const html = `<p>a</p><div style="text-align:right"><p>b</p><p style="text-align:center">c</p></div>${picture}<p>d</p>`
  expect(readPastedHtml(html).listItems).toBeUndefined()
  expect(readPastedHtml(html).alignments).toEqual([
    { paragraphIndex: 1, align: 'right' },
    { paragraphIndex: 2, align: 'center' },
  ])
})

test('empty lines of mails are empty', () => {
  // A block with nothing but a no-break blank becomes an empty line, while the same character
  // between words is kept.
  expect(readPastedHtml('<p>Dear Ann,</p><p><o:p>&nbsp;</o:p></p><p>we\u00A0need</p>').text).toBe(
    'Dear Ann,\n\nwe\u00A0need',
  )
})

test('equations stand in the text, pictures beside it', () => {
  const dot = 'data:image/png;base64,AA=='
  // Only pictures with their bytes in a data address are taken, so the second one is left out.
  const html = `<p>a</p><p>So <span data-vornhall-equation="\\frac{1}{2}">1/2</span> is</p><p><img src="${dot}" width="20" height="10"><img src="https://a.test/"></p>`
  const read = readPastedHtml(html)
  expect(read.text).toBe('a\nSo 1/2 is')
  expect(read.pictures).toEqual([{ src: dot, description: '', size: { width: 20, height: 10 } }])
  // The equation starts at 5, after "a", the line feed and "So ", and its three characters are cut
  // out of the line as a run of their own.
  const runs = plainParagraphs(read)[1]!.runs.map(({ text, math }) => [text, math !== undefined])
  expect(runs).toEqual([
    ['So ', false],
    ['1/2', true],
    [' is', false],
  ])
})

test.each([
  ['of a document', '<span data-vornhall-equation="x" style="display:block">x</span>', true],
  ['of a page', '<math display="block"><mi>x</mi></math>', true],
  ['in a sentence', '<span data-vornhall-equation="x">x</span>', false],
])('an equation %s keeps its form', (_, html, display) => {
  expect(readPastedHtml(`<p>${html}</p>`).equations?.[0]?.run.math).toMatchObject({ display })
})

test('words that lead to a slide still do so in another text of their deck, and nowhere in others', () => {
  const link = { hyperlink: 'ppt/slides/slide2.xml', hyperlinkAction: 'ppaction://hlinksldjump' }
  const next = { hyperlinkAction: 'ppaction://hlinkshowjump?jump=nextslide' }
  const html = paragraphsHtml([
    { runs: [{ text: 'See ' }, { text: 'boats', ...link }, { text: ' or go on', ...next }] },
  ])
  expect(readPastedHtml(html, { isPlain: true, isOfDeck: true }).marks).toEqual([
    { start: 4, end: 9, fields: link },
    { start: 9, end: 18, fields: next },
  ])
  // Without isOfDeck the deck links are not read, and as nothing else marks these words, no marks
  // remain.
  expect(readPastedHtml(html, { isPlain: true })).toEqual({ text: 'See boats or go on', marks: [] })
})

test('lists keep their kind and level, tasks have a box alone', () => {
  const { text, listItems } = readPastedHtml(
    '<p>x</p><ul><li>a<ol><li>b</li></ol></li><li><input type="checkbox">c</li></ul>',
  )
  expect(text).toBe('x\na\nb\n☐ c')
  // Levels count the lists around an item, less one. The task has no entry, as its box is already
  // in the text.
  expect(listItems).toEqual([
    { paragraphIndex: 1, level: 0, isNumbered: false },
    { paragraphIndex: 2, level: 1, isNumbered: true },
  ])
})

test('lists go on where they began, equations are as large as the words beside them', () => {
  const html =
    '<ol start="3"><li>a</li><li><span style="font-size:12pt">b</span><span data-vornhall-equation="x">x</span></li></ol>'
  const { listItems, marks } = readPastedHtml(html)
  expect(listItems?.map(({ start }) => start)).toEqual([3, 3])
  // The start is the number from which counting goes on, not the item's own: "c" walks back to the
  // value of "b" and gets 9, not 10.
  const jump = readPastedHtml('<ol><li>a</li><li value="9">b</li><li>c</li></ol>')
  expect(jump.listItems?.map(({ start }) => start)).toEqual([undefined, 9, 9])
  expect(marks).toEqual([2, 3].map((start) => ({ start, end: start + 1, fields: { fontSize: 12 } })))
})

test('numbered items of word processors and mails stay numbered', () => {
  const marker = '<span style="mso-list:Ignore">1.<span>&nbsp;&nbsp;</span></span>'
  const written = `<p class="MsoListParagraph" style="mso-list:l0 level2 lfo1">${marker}a</p>`
  const mailed = '<ol><li style="mso-list:l0 level1 lfo1">c</li></ol>'
  const arabic = '<p data-list="level2"><span data-list="ignore">أ. </span>d</p>'
  // Paragraphs take their level from the written "level2", less one, and the bare item from
  // aria-level. The last one is a real list item, so its depth in lists counts instead. The
  // markers leave no text behind.
  const { text, listItems } = readPastedHtml(
    `${arabic}${written}<li style="list-style-type: decimal" aria-level="2">b</li>${mailed}`,
  )
  expect(text).toBe('d\na\nb\nc')
  expect(listItems?.map(({ level, isNumbered }) => [level, isNumbered])).toEqual([
    [1, true],
    [1, true],
    [1, true],
    [0, true],
  ])
})

test('marks over two paragraphs become a range in each', () => {
  const marks = [{ start: 1, end: 5, fields: { bold: true } }]
  // The line feed at 3 belongs to neither range. Only the first line is shifted by the offset 10,
  // so 1-3 becomes 11-13, while 4-5 becomes 0-1 in the next paragraph.
  expect(markedRanges({ text: 'abc\ndef', marks }, { paragraph: 2, offset: 10 })).toEqual([
    {
      fields: { bold: true },
      ranges: [
        { paragraphIndex: 2, startOffset: 11, endOffset: 13 },
        { paragraphIndex: 3, startOffset: 0, endOffset: 1 },
      ],
    },
  ])
})
