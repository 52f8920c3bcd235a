/*
 * Runs HTML as browsers, word processors and spreadsheets might copy it through the paste helpers
 * and checks what comes out: runs of emphasized text, tables with measured columns and rows, and
 * elements fitted on a page or set below one another. The last test goes the other way and checks
 * the text and HTML that shapes give to a mail. Each test builds its own input, so none depends on
 * another.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { belowOneAnother, fittedOn, tablesOfHtml } from './pasted-page'
import { emphasizedText } from './pasted-text'
import { toldOutside } from './told-outside'

test.each<[html: string, expected: string | undefined]>([
  ['<h2>One</h2><p>two <i>and</i>\n three</p>', '[bold:One\n]two [italic:and] three'],
  ['<ul><li>a<ul><li>b</li></ul></li><li>c</li></ul><ol><li>d</li><li>e</li></ol>', '• a\n    • b\n• c\n1. d\n2. e'],
  ['<b style="font-weight:normal"><p>x<br>y</p></b><p><u>z</u></p>', 'x\ny\n[underline:z]'],
  [
    // A mail from a word processor.
    '<p>We need</p><p style="mso-list:l0 level1 lfo1"><span style="font-family:Symbol"><span style="mso-list:Ignore">·&nbsp; </span></span>gall</p>' +
      '<p style="mso-list:l0 level2 lfo1"><span style="mso-list:Ignore">c)&nbsp; </span>alum</p>',
    'We need\n• gall\n    c. alum',
  ],
  ['<p>So <span data-vornhall-equation="a^{2}">a²</span></p>', 'So a²'],
  ['<ul><li><p>a</p><ul><li><p>b</p></li></ul></li><li></li><li> <p>c</p></li></ul>', '• a\n    • b\n• \n• c'],
  [
    '<p><span style="font-weight:700">slowly</span>, H<span style="vertical-align:sub">2</span>O',
    '[bold:slowly], H[position:2]O',
  ],
  ['<div><span style="color:red">if</span> (a)</div>', undefined],
  ['<div style="white-space: pre;"><span style="font-weight:bold">if</span> (a)</div>', undefined],
])('%s', (html, expected) => {
  // Only the names of formats that are set are written, so the outright `bold: false` of plain
  // runs stays unseen and `position` doesn't tell a subscript from a superscript. A line break
  // takes the format of the run before it, hence `[bold:One\n]`.
  const shown = emphasizedText(html)?.map(({ text, format = {} }) => {
    const marks = Object.entries(format)
      .flatMap(([name, value]) => (value ? [name] : []))
      .join()
    return marks ? `[${marks}:${text}]` : text
  })
  // `undefined` passes through `?.` here, which keeps "use the plain text instead" apart from an
  // empty text.
  expect(shown?.join('')).toBe(expected)
})

test('columns of a copied table are as wide as their words, and these stand where they did', () => {
  const { tables } = tablesOfHtml(
    '<table><tr><th>Measured</th></tr><tr><td style="text-align:right">7 cm</td></tr></table>',
  )
  const [{ columnWidthsPx, rows }] = tables as [(typeof tables)[0]]
  // Bold letters of 12 points, and the margins of a box.
  expect(columnWidthsPx![0]).toBeGreaterThan(76 + 16)
  expect(rows.map(([cell]) => cell!.format!.horizontalAlign)).toEqual(['center', 'right'])
})

test('a heading over all columns of a copied table stands on one line, and its row is no higher', () => {
  const cells = (text: string) => `<tr>${`<td>${text}</td>`.repeat(4)}</tr>`
  const { tables } = tablesOfHtml(`<table><tr><th colspan=4>Takings of the summer</th></tr>${cells('9')}</table>`)
  // The columns hold only a 9 each, so a heading measured against one of them would wrap and make
  // its row higher than that of the figures.
  const [heading, figures] = tables[0]!.rowHeightsPx!
  expect(heading).toBe(figures)
})

test('cells look as a style sheet says, and words stand where their paragraphs do', () => {
  const { tables } = tablesOfHtml(
    `<style>.a { background: #c6e0b4; font-weight: 700 }</style>
    <table><tr><td class=a>Paid</td><td><p align=right>May</p></td></tr></table>`,
  )
  expect(tables[0]!.rows[0]!.map(({ format }) => format)).toMatchObject([
    { bold: true, fill: expect.stringMatching(/^#c6e0b4$/i) },
    { horizontalAlign: 'right' },
  ])
})

test('lines of a pasted page go on joining their own boxes', () => {
  const box = (sourceShapeId: number, x: number) =>
    ({ id: `s${-sourceShapeId}`, sourceShapeId, kind: 'shape', x, y: 0, width: 40, height: 20 }) as VsdxElement
  const route = { routePoints: [40, 60].map((x) => ({ x, y: 10 })), path: '' }
  const line = { ...box(-3, 40), ...route, kind: 'connector', fromShapeId: -1, toShapeId: -2 } as VsdxElement
  // Both parts bring a box numbered -1. The four results need numbers of their own, and the line
  // must follow the box of its own part, not the one in the first.
  const [text, from, to, joining] = belowOneAnother([[box(-1, 0)], [box(-1, 0), box(-2, 60), line]])
  expect(new Set([text, from, to, joining].map((one) => one!.sourceShapeId)).size).toBe(4)
  const ends = { fromShapeId: from!.sourceShapeId, toShapeId: to!.sourceShapeId }
  expect(joining).toMatchObject({ ...ends, routePoints: [{ y: from!.y + 10 }, { y: from!.y + 10 }] })
})

test('a straight line stays between its boxes when the page asks for smaller ones', () => {
  const line = { kind: 'connector', x: 100, y: 0, width: 0, height: 320, path: 'M 100 0 L 100 320' } as VsdxElement
  // Everything is halved, 320 to 160 and 100 to 50, and the path has to shrink along with the box.
  expect(fittedOn({ width: 400, height: 200 }, [line])).toMatchObject([{ x: 50, height: 160, path: 'M 50 0 L 50 160' }])
})

test('turned shapes take the room in which they are seen', () => {
  // Turned by 90 degrees around its middle at 400, 100, this shape is seen 800 wide and 100 high.
  // Its seen width therefore decides the scale: 800 becomes 400 on a page of 440.
  const turned = { kind: 'shape', x: 350, y: -300, width: 100, height: 800, rotation: 90 } as VsdxElement
  expect(fittedOn({ width: 440, height: 400 }, [turned])).toMatchObject([{ width: 50, height: 400 }])
})

test('a copied table reaches a mail row by row, in letters that can be read there', () => {
  const cell = (text: string, x: number, y: number, color: string) =>
    ({ id: text, kind: 'shape', text, x, y, width: 90, height: 30, textFormat: { color } }) as VsdxElement
  // The cells come in the wrong order on purpose. May and 12 touch at x 90 with equal y and
  // height, so they form one row, which is read after the row at y 0.
  const { plainText, html } = toldOutside([
    cell('May', 0, 30, '#c00000'),
    cell('12', 90, 30, '#000000'),
    cell('Month', 0, 0, '#ffffff'),
    cell('Fee', 90, 0, '#ffffff'),
  ])
  expect(plainText).toBe('Month\nFee\nMay\n12')
  // White is looked for both as hex digits and as `rgb` numbers.
  expect(html).not.toMatch(/fff|255/)
  expect(html).toContain('#c00000')
})
