/*
 * Checks the text copied from selected page layers, and the text of whole pages that aren't drawn.
 * Tests of a selection lay out absolutely positioned spans in a real document, because the code
 * measures their boxes, and select them through the browser. Tests of whole pages build text items
 * with baselines in points, group them with groupPdfTextBlocks and pass them on in an object that
 * has only a page count and getPage. Each layer is removed when its test finishes, so no later
 * selection or measurement meets it.
 */
import { expect, onTestFinished, test } from 'vitest'
import { groupPdfTextBlocks } from '../document/text-blocks'
import { copiedText, textOfPages } from './copied-lines'

test('lines of a page run on, also where the selection ends at the beginning of the next one', () => {
  const layer = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => layer.remove())
  const lines = [
    '\uf0b7 The lofts stand where the wind is least, and are com-',
    'pared each spring with those below.',
    'Next.',
  ]
  layer.innerHTML = lines
    .map((text, row) => `<span style="position:absolute;top:${row * 20}px;width:400px;line-height:18px">${text}</span>`)
    .join('<br>')
  const [first, , last] = layer.querySelectorAll('span')
  const selection = getSelection()!
  // The end is offset 0 of the last span, not of its letters. That span still touches the range,
  // so its letters must be tested by themselves, or "Next." would count as a selected line.
  selection.setBaseAndExtent(first!.firstChild!, 0, last!, 0)
  expect(copiedText(selection, [layer])).toBe(
    '• The lofts stand where the wind is least, and are compared each spring with those below.',
  )
})

// In the first case the pieces lie at 300 to 360, 236 to 296, 233 to 236 and 169 to 229 pixels.
// The gaps of 4 become blanks, while the comma touches the word at its right and gets none.
test.each([
  [
    'תוכנות מאובטחות, הבריאות',
    [
      ['תוכנות', 300],
      ['מאובטחות', 236],
      [',', 233],
      ['הבריאות', 169],
    ],
  ],
  [
    'Author: תוכנות Marta הבריאות',
    [
      ['Author:', 100],
      ['תוכנות', 300],
      ['Marta', 236],
      ['הבריאות', 172],
    ],
  ],
] as const)('text from right to left has the blanks that its page only shows: %s', (read, pieces) => {
  const layer = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => layer.remove())
  layer.innerHTML = pieces
    .map(([text, left]) => {
      const style = `position:absolute;left:${left}px;width:${text === ',' ? 3 : 60}px;height:18px;overflow:hidden`
      return `<span dir="rtl" style="${style}">${text}</span>`
    })
    .join('')
  const selection = getSelection()!
  selection.selectAllChildren(layer)
  expect(copiedText(selection, [layer])).toBe(read)
})

test.each([
  ['', ''],
  ['The opening hours of our museum in three languages', 'Wi-Fi'],
])('a table in Arabic begins with its column at the right, below "%s" too', (above, name) => {
  const layer = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => layer.remove())
  const rows = [
    ['الزيارة', 'السعر', 'المدة'],
    ['بالغ', '12.500', '90'],
    [`${name}طفل`, '0', '60'],
  ]
  // The columns begin at 400, 250 and 100, so cells that follow each other in the document run to
  // the left on the page. Mirrored, their left edges are -450, -300 and -150, which rise again.
  const cell = (text: string, row: number, column: number) =>
    `<span style="position:absolute;top:${row * 20}px;left:${400 - 150 * column}px;width:50px;height:18px">${text}</span>`
  const table = rows.map((cells, row) => cells.map((text, at) => cell(text, row, at)).join('')).join('<br>')
  const title = `<span style="position:absolute;top:-40px;left:50px;width:400px;height:18px">${above}</span><br>`
  layer.innerHTML = (above && title) + table
  getSelection()!.selectAllChildren(layer)
  // Cells are parted by tabs and rows by line breaks, while a title above stays a line without
  // tabs.
  const copied = rows.map((cells) => cells.join('\t')).join('\n')
  expect(copiedText(getSelection()!, [layer])).toBe(above ? `${above}\n${copied}` : copied)
})

test('close lines of a page that the renderer takes for one keep the blanks between their words', async () => {
  const piece = (str: string, left: number, baseline: number, width: number) => {
    return { str, transform: [15, 0, 0, 15, left, baseline], width, height: 15, fontName: 'f1', hasEOL: false }
  }
  // The baselines 80 and 66 are 14 apart and the letters 15 high, so the two lines overlap by a
  // point. The second begins further right than "MHz" ends, which tells that a new line from right
  // to left begins there.
  const items = [
    piece('نطاق الترددات', 200, 80, 90),
    piece('MHz', 20, 80, 175),
    piece('للطيران', 240, 66, 50),
    piece('RNSS', 195, 66, 40),
    piece('والأنظمة', 130, 66, 60),
  ]
  // The matrix turns the page over: a baseline of 80 lies 20 below the upper edge of a page that
  // is 100 high.
  const page = { pageNumber: 1, width: 300, height: 100, transform: [1, 0, 0, -1, 0, 100], fontFamilies: {} }
  const pdf = { pageCount: 1, getPage: () => Promise.resolve({ ...page, blocks: groupPdfTextBlocks(items, page) }) }
  const text = await textOfPages(pdf as unknown as Parameters<typeof textOfPages>[0])
  // Blanks and line breaks count alike here, so only the order of the words and the room between
  // them are tested.
  expect(text.replaceAll(/\s+/g, ' ')).toBe('نطاق الترددات MHz للطيران RNSS والأنظمة')
})

test('a line that begins with a small number goes on in the next one', async () => {
  const piece = (str: string, left: number, baseline: number, size: number, hasEOL = false) => {
    const transform = [size, 0, 0, size, left, baseline]
    return { str, transform, width: 0.5 * size * str.length, height: size, fontName: 'f1', hasEOL }
  }
  // The number is 3 points wide and ends at 13, one point before the sentence. Its letters are
  // smaller and stand 3 higher, so they mustn't decide the height of the line.
  const items = [
    piece('1', 10, 83, 6),
    piece('If a lens is cloudy in the morning, it', 14, 80, 10, true),
    piece('is clear at noon.', 10, 68, 10),
  ]
  const page = { pageNumber: 1, width: 300, height: 100, transform: [1, 0, 0, -1, 0, 100], fontFamilies: {} }
  const pdf = { pageCount: 1, getPage: () => Promise.resolve({ ...page, blocks: groupPdfTextBlocks(items, page) }) }
  const text = await textOfPages(pdf as unknown as Parameters<typeof textOfPages>[0])
  // A blank after the number is optional, but the two lines have to be joined by one blank and not
  // by a line break.
  expect(text).toMatch(/^1 ?If a lens is cloudy in the morning, it is clear at noon\.$/)
})

test('the text of whole pages keeps lines together whose pieces run to the left or stand lower', async () => {
  const piece = (str: string, left: number, baseline: number, size = 10) => {
    return { str, transform: [size, 0, 0, size, left, baseline], width: 5 * str.length, height: size }
  }
  // With 5 points for each character, the Hebrew piece begins at 200 and "OWASP Top" ends at 195,
  // which leaves room for a blank. "!" ends at 150, just where "OWASP Top" begins, and gets none.
  const items = [
    piece('ברוכים הבאים למסמך', 200, 80),
    piece('OWASP Top', 150, 80),
    piece('!', 145, 80),
    piece('The trace T', 10, 60),
    piece('23', 65, 56, 5),
    piece('ends.', 80, 60),
    piece('6', 190, 10),
  ]
  // Marks "!" and "6" as ends of lines. The lowered "23" isn't marked, and must stay within its
  // sentence.
  const ends = new Set([2, 6])
  const page = { pageNumber: 1, width: 300, height: 100, transform: [1, 0, 0, -1, 0, 100], fontFamilies: {} }
  const blocks = groupPdfTextBlocks(
    items.map((item, index) => ({ ...item, fontName: 'f1', hasEOL: ends.has(index) })),
    page,
  )
  const pdf = { pageCount: 1, getPage: () => Promise.resolve({ ...page, blocks }) }
  expect(await textOfPages(pdf as unknown as Parameters<typeof textOfPages>[0])).toBe(
    'ברוכים הבאים למסמך OWASP Top!\nThe trace T23 ends.\n6',
  )
})
