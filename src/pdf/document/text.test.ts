/*
 * Builds pieces of text by hand on a small page and compares what the steps of reading make of
 * them. Some steps take pieces and return pieces: they drop overprint, join marks, turn lines from
 * right to left or move late cells, and are tried by themselves. `groupPdfTextBlocks` turns pieces
 * into blocks, `findInBlocks` searches these, and `boxesOfFound` tells where a match stands, in
 * shares of the page. The cases share only constants and helpers without state, so their order
 * doesn't matter.
 */
import { describe, expect, it } from 'vitest'
import { boxesOfFound, findInBlocks } from '../viewer/pdf-find'
import { mergePdfRedactionRects, pdfClientRectsToBoundingBoxes } from './box'
import { withLateLines } from './late-lines'
import { joinLoneMarks } from './lone-marks'
import { baselineAt, groupPdfTextBlocks, type PdfTextItem, withoutOverprint } from './text-blocks'
import { joinTurnedPieces } from './turned-pieces'

/**
 * The transform turns the y axis over: a piece at 80 from the bottom has its baseline 20 from the
 * top. Expected boxes are shares of 200 by 100, so 36 points from the left are 0.18.
 */
const page = { pageNumber: 2, width: 200, height: 100, transform: [1, 0, 0, -1, 0, 100], fontFamilies: {} }
/**
 * Letters have size 10 and, unless a width is given, take 10 points each. So a piece of three
 * letters at 0 ends at 30, and the next one's place decides how wide the gap is.
 */
const item = (str: string, x: number, y: number, width = 10 * str.length, hasEOL = false): PdfTextItem => ({
  str,
  transform: [10, 0, 0, 10, x, y],
  width,
  height: 10,
  fontName: 'f1',
  hasEOL,
})
const texts = (...items: PdfTextItem[]) => groupPdfTextBlocks(items, page).map(({ text }) => text)

describe('text of a page', () => {
  // A space needs a gap of more than 0.15 of the height: 36 - 30 = 6 exceeds 1.5. Between
  // ideographs it takes more than the whole height, so 4 adds none. The top of the small 2 is 6
  // points below that of the H, within 0.65 of the line's height of 10; its own height of 6 would
  // allow only 3.9.
  it.each([
    ['joins the pieces of a line', [item('Hel', 0, 80), item('lo', 30, 80)], ['Hello']],
    ['puts a space into a gap', [item('One', 0, 80), item('two', 36, 80)], ['One two']],
    ['leaves Chinese together', [item('中', 0, 80), item('文', 14, 80)], ['中文']],
    ['starts anew after a line', [item('A', 0, 80, 10, true), item('B', 20, 80)], ['A', 'B']],
    [
      'keeps small letters below a line in it',
      [item('H', 0, 80), { ...item('2', 10, 78, 4), transform: [6, 0, 0, 6, 10, 78] }, item('O', 14, 80)],
      ['H2O'],
    ],
    ['starts anew on another height', [item('A', 0, 80), item('B', 20, 70)], ['A', 'B']],
  ])('%s', (_name, items, expected) => expect(texts(...items)).toEqual(expected))

  it.each(['\uf0b7', '\u0002'])('tells where found words stand, and what bullets are', (bullet) => {
    const blocks = groupPdfTextBlocks([item(`${bullet} 1`, 0, 80), item('Two', 36, 80)], page)
    const [match] = findInBlocks(blocks, 'TWO')
    // The line has four characters before the word, one of them the space added for the gap.
    expect(match).toMatchObject({ line: '• 1 Two', start: 4, end: 7 })
    // That space belongs to the span's text but not to its box, so the word begins at 36 / 200 and
    // is 30 / 200 wide.
    expect(boxesOfFound(match!)).toMatchObject([{ x: 0.18, width: 0.15 }])
    expect(findInBlocks(blocks, ' ')).toEqual([])
  })

  // A line's end counts as a space between words, as nothing after a hyphen or between ideographs.
  // Without a hyphen, "c" and "at" must not become "cat".
  it.each([
    ['words', 'dangerous cross ', 'site (scripts)', 'Cross Site (', ['cross ', 'site (']],
    ['a divided word', 'the optimi-', 'zation', 'optimization', ['optimi-', 'zation']],
    ['a word with a hyphen', 'a trace-', 'based one', 'trace-based', ['trace-', 'based']],
    ['Chinese', '跨站脚', '本攻击', '脚本', ['脚', '本']],
    ['no other letters', 'the c', 'at', 'cat', undefined],
  ])('finds %s over two lines', (_name, first, second, query, expected) => {
    const blocks = groupPdfTextBlocks([item(first, 0, 80, 90, true), item(second, 0, 68, 90, true)], page)
    const [match] = findInBlocks(blocks, query)
    // The ranges count in the span's text, which keeps the space at its end; the block's own text
    // is trimmed and would lose it from "cross ".
    expect(match?.parts.map(({ block, from, to }) => block.spans[0]!.text.slice(from, to))).toEqual(expected)
    expect(match && boxesOfFound(match).length).toBe(expected?.length)
  })
})

// These lines skip `joinLoneMarks`, so the search itself has to see past a mark that stands before
// or after its letter, even with a space in front.
it.each([
  ['naïve', 'a na¨ıve way'],
  ['Größe', 'die Gr ¨oße'],
  ['garçon', 'un garc¸on'],
])('finds %s where the mark is a sign of its own', (word, line) => {
  expect(findInBlocks(groupPdfTextBlocks([item(line, 0, 80)], page), word)).toHaveLength(1)
})

it('shows found headings of a contents list without the dots behind them', () => {
  const blocks = groupPdfTextBlocks([item('3 Harbour walls ................ 12', 0, 80)], page)
  const [{ line, start, end }] = findInBlocks(blocks, 'walls') as [ReturnType<typeof findInBlocks>[number]]
  // Start and end belong to the shortened line, not to the text of the block.
  expect([line, line.slice(start, end)]).toEqual(['3 Harbour walls … 12', 'walls'])
})

it.each([
  ['beside a word', 0.4, 0.24, 0.3],
  ['beside the nearer of two', 0.7, 0.24, 0.28],
  ['in other columns', 0.5, 0.24, undefined],
  ['below them', 0.4, 0.4, undefined],
])('tells where letters stand %s', (_name, x, y, expected) => {
  const blocks = groupPdfTextBlocks([item('Name', 0, 70, 40, true), item('Town', 160, 72)], page)
  expect(baselineAt({ blocks, height: page.height }, { x, y })).toBe(expected)
})

it('reads letters once that are drawn again to make them bold', () => {
  // The copies are moved by about 0.45 points, less than a tenth of the letters' size. "tens" over
  // "ten" leaves only its "s", which begins at 90.4.
  const drawn = [item('Top', 20, 80), item('ten', 60, 80), item('Top', 20.4, 79.8), item('tens', 60.4, 79.8)]
  // This "s" lies on that rest and is emptied too, but still ends the line. The last two words are
  // alike yet 40 points apart, so both stay.
  const again = [item('s', 90, 80, 10, true), item('Top', 20, 60), item('Top', 60, 60)]
  expect(texts(...withoutOverprint([...drawn, ...again]))).toEqual(['Top tens', 'Top Top'])
})

// W and i take 9 + 2.2 = 11.2 points, so "ll" begins at 11.2 / 200 = 0.056; from the right it ends
// the word at 0. In the last case the letters take 11 of 29 points, which leaves 9 for each gap: i
// begins at 4.4 + 9 = 13.4.
it.each<[string, string, string, Partial<PdfTextItem>, number[]]>([
  ['by the widths of its letters', 'Will', 'll', {}, [0.056, 0.022]],
  ['from the right in Arabic', 'Will', 'll', { dir: 'rtl' }, [0, 0.022]],
  ['between gaps that the line has instead of spaces', 'll i ll', 'i', { width: 29 }, [0.067, 0.011]],
])('marks a found word %s', (_name, text, word, more, place) => {
  const widths = new Map([['f1', new Map(Object.entries({ W: 900, i: 220, l: 220 }))]])
  // Widths are thousandths of the size, here 10, hence 0.01. The case with spaces has to give its
  // width, as the map has none for a space and the sum would be NaN.
  const length = more.width ?? 0.01 * [...text].reduce((sum, letter) => sum + widths.get('f1')!.get(letter)!, 0)
  const blocks = groupPdfTextBlocks([{ ...item(text, 0, 80, length), ...more }], page)
  const [box] = boxesOfFound(findInBlocks(blocks, word)[0]!, widths)
  expect([box!.x, box!.width].map((share) => Math.round(share * 1000) / 1000)).toEqual(place)
})

// With 5 points a letter, "cup" begins 20 points along the line and is 15 long. Downwards from a
// baseline at 40 that is 60 to 75. Across the line, a box reaches 10 points above the baseline and
// 1.5 below it.
it.each([
  ['downwards', [0, -10, 10, 0], [0.2425, 0.6, 0.0575, 0.15]],
  ['upwards', [0, 10, -10, 0], [0.2, 0.05, 0.0575, 0.15]],
  ['upside down', [-10, 0, 0, -10], [0.075, 0.385, 0.075, 0.115]],
])('marks a word of a line that runs %s', (_name, [a, b, c, d], place) => {
  const turned = { ...item('Tea cup', 50, 60, 35), transform: [a!, b!, c!, d!, 50, 60] }
  const widths = new Map([['f1', new Map(Array.from('Teacup ', (letter) => [letter, 500]))]])
  const [box] = boxesOfFound(findInBlocks(groupPdfTextBlocks([turned], page), 'cup')[0]!, widths)
  const shares = [box!.x, box!.y, box!.width, box!.height]
  expect(shares.map((share) => Math.round(share * 10_000) / 10_000)).toEqual(place)
})

it('joins boxes that overlap, and leaves out slivers', () => {
  const row = { y: 0, height: 0.1 }
  expect(
    mergePdfRedactionRects([
      { x: 0, width: 0.3, ...row },
      { x: 0.2, width: 0.3, ...row },
    ]),
  ).toEqual([{ x: 0, width: 0.5, ...row }])
  const rectangle = (left: number, top: number, right: number, bottom: number) => ({ left, top, right, bottom })
  const sheet = { ...rectangle(100, 100, 300, 200), width: 200, height: 100 }
  // The first rectangle begins left of the sheet and is cut there: 100 of 200 points remain. The
  // second is only 1 high and is dropped.
  expect(pdfClientRectsToBoundingBoxes([rectangle(50, 150, 200, 160), rectangle(100, 100, 300, 101)], sheet)).toEqual([
    { x: 0, y: 0.5, width: 0.5, height: 0.1 },
  ])
})

it.each([
  ['na¨ıve', 'naïve'],
  ['Universit¨at, ¨Ubung', 'Universität, Übung'],
  ['garc¸on', 'garçon'],
  ['استحم \u0651 قبل', 'استحم\u0651 قبل'],
  ['geht´s', 'geht´s'],
  ['die Gr ¨oße', 'die Gr ¨oße'],
  ['/˜anna', '/˜anna'],
])('reads %s as %s', (written, read) => expect(joinLoneMarks([item(written, 0, 80)])[0]!.str).toBe(read))

// "caf´" is 40 wide, so its mark covers 30 to 40, where the "e" begins. After "d´" the "e" begins
// only where the mark ends.
it.each([
  ['over the next letter', 'caf´', 30, 'café'],
  ['beside the next letter', 'd´', 20, 'd´e'],
])('a mark that is drawn %s', (_, before, end, read) => {
  const pieces = joinLoneMarks([item(before, 0, 80), item('e', end, 80)])
  expect(pieces.map(({ str }) => str).join('')).toBe(read)
})

it.each<[string, [string, number, number][], string[]]>([
  [
    'words that a justified line parts',
    [
      ['הנמל', 0, 40],
      [' ', 40, 30],
      ['ספינות', 70, 60],
    ],
    ['ספינות הנמל'],
  ],
  [
    'a lengthened word',
    [
      ['تى', 0, 20],
      ['جيل ح', 21, 50],
    ],
    ['جيل حتى'],
  ],
  [
    'a word in brackets at the end of a line',
    [
      ['.', 0, 4],
      ['(', 4, 4],
      ['الميناء', 8, 50],
    ],
    ['الميناء).'],
  ],
  [
    'cells',
    [
      ['הנמל', 0, 40],
      ['ספינות', 70, 60],
    ],
    ['הנמל', 'ספינות'],
  ],
  [
    'lines drawn from the right',
    [
      ['ספינות', 70, 60],
      ['הנמל', 0, 40],
    ],
    ['ספינות', 'הנמל'],
  ],
  [
    'other words',
    [
      ['Tea ', 0, 40],
      ['time', 40, 40],
    ],
    ['Tea ', 'time'],
  ],
])('reads %s drawn from the left', (_, drawn, read) => {
  // Spaces, brackets and full stops count as left to right here, so they reach the code as signs
  // between or beside the turned words.
  const dirOf = (text: string) => (/^[ -z]/.test(text) ? 'ltr' : 'rtl')
  const joined = joinTurnedPieces(drawn.map(([text, x, width]) => ({ ...item(text, x, 80, width), dir: dirOf(text) })))
  expect(joined.map(({ str }) => str)).toEqual(read)
  // A joined piece reaches from 0 to the end of the last one drawn, as 70 + 60 = 130. Otherwise
  // the first piece keeps its width.
  expect(joined[0]!.width).toBe(joined.length < drawn.length ? drawn.at(-1)![1] + drawn.at(-1)![2] : drawn[0]![2])
})

// The vowel comes before its letter, followed by a space without width that must not part the
// word. Brackets change sides as the order is reversed. The first piece read spans the space at 38
// to the end of the last letter at 54, so it is 16 wide.
it('reads letters that a browser draws one by one from the left, with names in pieces of their own', () => {
  const line = (
    [
      ['(', 0, 4],
      ['\u064F', 4, 0],
      [' ', 4, 0],
      ['ب', 4, 6],
      [') ', 10, 8],
      ['Tea', 18, 20],
      [' ', 38, 4],
      ['د', 42, 6],
      ['ق', 48, 6],
    ] as const
  ).map(([str, x, width]) => ({ ...item(str, x, 80, width), dir: /[بدق]/.test(str) ? 'rtl' : 'ltr' }))
  const read = joinTurnedPieces(line).map(({ str, transform, width }) => [str, transform[4], width])
  expect(read).toEqual([
    ['قد ', 38, 16],
    ['Tea', 18, 20],
    [' (بُ)', 0, 18],
  ])
})

// The cell is a line by itself and has no direction of its own: whether the rest of the page runs
// from the right decides if its two hours change places.
it('reads hours in the cells of an Arabic page from the right', () => {
  const read = (word: string) =>
    joinTurnedPieces([{ ...item(word, 100, 80), dir: 'rtl', hasEOL: true }, item('20:00–8:00', 0, 80)]).at(-1)!.str
  expect([read('السبت'), read('Sat')]).toEqual(['8:00–20:00', '20:00–8:00'])
})

// Words with Latin letters outnumber the others, so only the stretch between the first and last
// Arabic letter is reversed.
it('reads Arabic letters in an English line from the right, and the line from the left', () => {
  const letter = (str: string, x: number) => ({ ...item(str, x, 80), dir: 'rtl' })
  const line = [item('It says', 0, 80), letter('د', 70), letter('ق', 80), item(' (may)', 90, 80)]
  expect(joinTurnedPieces(line).map(({ str }) => str)).toEqual(['It says', 'قد', ' (may)'])
})

it('reads cells that are drawn after their table where they stand, and columns of text one after the other', () => {
  const read = (...items: PdfTextItem[]) => withLateLines(items).map(({ str }) => str)
  // Passing `undefined` keeps the default width of 10 points a letter.
  const end = (str: string, x: number, y: number) => item(str, x, y, undefined, true)
  const head = [item('Measure', 0, 90), end('Cost', 100, 90)]
  const rows = [end('84,200', 100, 64), item('Pump', 0, 50), end('61,900', 100, 50)]
  // "windows" stands at the height of "84,200" and "New" above it, so both move in before that
  // number.
  expect(read(...head, ...rows, end('New', 0, 76), end('windows', 0, 64), item('After', 0, 10))).toEqual([
    'Measure',
    'Cost',
    'New',
    'windows',
    '84,200',
    'Pump',
    '61,900',
    'After',
  ])
  const columns = [
    end('A title over both columns', 0, 90),
    end('One', 0, 70),
    end('two', 0, 50),
    item('three', 100, 70),
  ]
  // "three" is as high as "One" but belongs to a second column, so it must not move up beside it.
  expect(read(...columns)).toEqual(columns.map(({ str }) => str))
})
