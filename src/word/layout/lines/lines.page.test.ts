/*
 * Plans paragraphs with planParagraph and checks where their lines end, how high they are and how
 * they make way for objects. Expected values are either fixed numbers or the line ends that
 * drawnLineEnds reads from the same text laid out in a real page, so the tests need a browser. The
 * fonts are installed before the first test, because both sides measure letters with them. Small
 * builders make the runs and paragraphs, with ids from one shared counter. Offsets count the
 * paragraph's text, in which a tab, a break or a picture takes one place.
 */
import { beforeAll, expect, test } from 'vitest'
import { FURTHER_LETTERS } from '@/text/fonts'
import { createOpenFontResolver, installOpenFonts } from '@/text/fonts/view'
import type { InlineNode, ParagraphBlock, ParagraphFormat, TextFormat } from '@/word/model'
import { planLineByLine } from '../blocks/line-by-line'
import { withLayoutSettings } from '../settings'
import { createRunMeasurer } from '../measure/run-measurer'
import { floatExclusion, partsBeside } from './exclusions'
import { planParagraph } from './line-planner'

/**
 * Twelve points are 16 pixels, the font size that drawnLineEnds sets for its box. Change one and
 * the other must follow, or the two sides measure different letters.
 */
const base: TextFormat = { fontFamily: 'Arial', fontSizePt: 12 }
/** Comes along, and takes its ideographs from Noto Sans. */
const open: TextFormat = { ...base, fontFamily: 'Arimo' }
const CHINESE = [
  '中文排版的规则，是标点不能出现在一行的开头。所以（例如）要这样断行！',
  '（闭合的括号）在行末可以（省去空白）（其他标点）不行。',
] as const
const KOREAN = '오픈소스 소프트웨어의 사용 정책은 문서로 작성되어야 합니다.'
/**
 * Has no spaces at all, so its lines can end between words only where a dictionary finds them.
 */
const THAI = 'ภาษาไทยเป็นภาษาที่มีระดับเสียงของคำแน่นอนหรือวรรณยุกต์เช่นเดียวกับภาษาจีน'

// Lines are right once the fonts are there, and those that come along are the same everywhere.
beforeAll(async () => {
  const fonts = createOpenFontResolver()
  // Each family is asked for the characters listed here. The numerals and the comma are added for
  // the test of marks, whose letters CHINESE doesn't all contain; new ideographs in a test belong
  // here too.
  const used = { Arimo: 'A', 'Noto Sans SC': `${CHINESE.join('')}一二三四五六七八九十、`, 'Noto Sans KR': KOREAN }
  await Promise.all(
    Object.entries(used).map(([family, characters]) => fonts.resolve({ format: 'docx', family, characters })),
  )
  await installOpenFonts()
  // The text is passed along because the browser loads just those faces of a family whose range
  // covers it, and without it looks for a space alone.
  await document.fonts.load(`16px '${FURTHER_LETTERS}'`, THAI)
})

let ids = 0
/**
 * The format is laid over the base, so a run without one is 12 point Arial.
 */
const run = (text: string, format: TextFormat = {}): InlineNode => ({
  id: `${ids++}`,
  type: 'text',
  text,
  format: { ...base, ...format },
})
const paragraph = (
  children: InlineNode[],
  format: ParagraphFormat = {},
  more: Partial<ParagraphBlock> = {},
): ParagraphBlock => ({
  id: `p${ids++}`,
  type: 'paragraph',
  children,
  format,
  ...more,
})
/**
 * Plans without styles and without objects from paragraphs above; tests that need those call
 * planParagraph themselves.
 */
const plan = (block: ParagraphBlock, width: number, grid?: number) => planParagraph(block, width, [], 'final', grid)

/** Where the page itself ends the lines of a text. */
function drawnLineEnds(text: string, width: number, css = ''): number[] {
  // The box must be in the document to be laid out. Its white-space keeps spaces and breaks as the
  // planner counts them, and overflow-wrap lets a word wider than the box break between letters.
  const box = document.body.appendChild(document.createElement('p'))
  box.style.cssText = `position: absolute; width: ${width}px; margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; font: 16px Arimo, 'Noto Sans SC', 'Noto Sans KR', '${FURTHER_LETTERS}'; font-kerning: none; ${css}`
  box.textContent = text
  const range = document.createRange()
  const topAt = (index: number) => {
    range.setStart(box.firstChild!, index)
    range.setEnd(box.firstChild!, index + 1)
    return [...range.getClientRects()].at(-1)?.top
  }
  // Array.from steps by code points while the range counts UTF-16 units, so the index fits only
  // texts without surrogate pairs, as those here are.
  const tops = Array.from(text, (_, index) => topAt(index))
  box.remove()
  // A letter that stands more than 2 pixels lower than the one before it begins a line, and its
  // index is the end of the line above. The margin keeps small differences of height within a line
  // from counting. The text's length closes the last line.
  return [...tops.flatMap((top, index) => (index > 0 && top! > tops[index - 1]! + 2 ? [index] : [])), text.length]
}

const english =
  'The quick brown fox jumps over the well-known lazy dog, and then it rests for a while beside the river. '
    .repeat(4)
    .trim()

// Each row pairs a paragraph format with the CSS that does the same on the page: an indent of 24
// points, or keep-all, which breaks Korean at its spaces and not within words. The long German
// word has no place to break and must be cut between letters.
test.each([
  [english, 180, {}, ''],
  [english, 333, {}, ''],
  [english, 250, { firstLineIndentPt: 24 }, 'text-indent: 24pt'],
  ['Donaudampfschifffahrtsgesellschaftskapitän', 90, {}, ''],
  [CHINESE[0], 130, {}, ''],
  [CHINESE[1], 120, {}, ''],
  [KOREAN, 120, {}, 'word-break: keep-all'],
])('%s… at %d pixels breaks where the page does', (text, width, format, css) => {
  // Both settings are compared with space-all, which leaves full-width marks their whole width,
  // since none of these paragraphs is justified.
  for (const [characterSpacingControl, trim] of [
    ['doNotCompress', 'space-all'],
    // Marks that meet share their room in justified lines only.
    ['compressPunctuation', 'space-all'],
  ] as const) {
    const lines = withLayoutSettings(
      { characterSpacingControl },
      () => plan(paragraph([run(text, open)], format), width).lines,
    )
    expect(lines.map(({ end }) => end)).toEqual(drawnLineEnds(text, width, `${css}; text-spacing-trim: ${trim}`))
  }
})

test.each([
  [
    'optional hyphens',
    'Die Donau\u00addampf\u00adschiff\u00adfahrts\u00adgesell\u00adschaft trifft sich all\u00adjähr\u00adlich.',
  ],
  ['places without width', 'first\u200bsecond\u200bthird\u200bfourth\u200bfifth\u200bsixth'],
  [
    'brackets and quotation marks',
    'see § 1302(b)(1)(A)(ii)(3) and [1][2][3][4][5], “so”—“no”—and café-2020 и/или C++-based',
  ],
  ['a dictionary', THAI],
])('lines end at %s where the page ends them', (_, text) => {
  // Several widths move the line ends to different places of the same text, so that more of its
  // possible breaks are tried. The message names the width that fails.
  for (const width of [70, 90, 120, 160, 200]) {
    const ends = plan(paragraph([run(text, open)]), width).lines.map(({ end }) => end)
    expect(ends, `${width} pixels`).toEqual(drawnLineEnds(text, width))
  }
})

test('a word that lacks a hair of its room goes to the next line, as on the page', () => {
  const text = 'than at the chart.'
  // The text lacks a twentieth of a pixel, so “chart.” must move down and the first line ends at
  // 12, behind the space. A planner that rounds in the text's favour would keep all 18 letters on
  // one line.
  const width = createRunMeasurer([{ text, format: open }], open)!.width(0, text.length) - 1 / 20
  const ends = plan(paragraph([run(text, open)]), width).lines.map(({ end }) => end)
  expect(ends).toEqual([12, 18])
  expect(ends).toEqual(drawnLineEnds(text, width))
})

test('marks make room for one more letter', () => {
  const ends = (text: string, format: ParagraphFormat, characterSpacingControl = 'doNotCompress') =>
    withLayoutSettings({ characterSpacingControl }, () => {
      // The column is exactly ten ideographs wide, so the expected ends can be counted by hand.
      const letter = createRunMeasurer([{ text: '一', format: open }], open)!.width(0, 1)
      const { lines, punctuation } = plan(paragraph([run(text, open)], format), letter * 10)
      // Returns the line ends and the offsets of the marks that give up room, not how much each
      // gives.
      return [lines.map(({ end }) => end), [...(punctuation?.keys() ?? [])]]
    })
  const text = '一二三四五六七八九十。一二三、四五、六七八九十一二'
  // A stop hangs over the end of its line; squeezed marks draw a letter into theirs.
  const alignment = 'justify'
  // Ten letters fill the first line and the stop at 10 hangs behind them, so it ends at 11.
  // Without hanging, the stop may not begin a line and takes the letter before it down, which
  // gives 9.
  expect(ends(text, { alignment })).toEqual([[11, 21, 25], [10]])
  expect(ends(text, { alignment, __overflowPunctuation: false })).toEqual([[9, 19, 25], []])
  expect(ends(text, {})).toEqual([[9, 19, 25], []])
  // The second line holds eleven characters, 11 to 21, in room for ten. The commas at 14 and 17
  // make up the missing letter between them.
  expect(ends(text, { alignment }, 'compressPunctuation')).toEqual([
    [11, 22, 25],
    [10, 14, 17],
  ])
  // Without straight edges only stops give way, and only a little.
  const japanese = '一、二、三、四、五、六七（八）九十一二'
  // Eleven characters stand in room for ten, so five commas give up one letter together, about a
  // fifth each. The brackets at 12 and 14 are on the second line, which has room enough, and give
  // nothing.
  expect(ends(japanese, {}, 'compressPunctuation')).toEqual([
    [11, 19],
    [1, 3, 5, 7, 9],
  ])
})

test('tabs without room begin the next line', () => {
  const tabStops = [
    { positionPt: 100, alignment: 'left' as const },
    { positionPt: 225, alignment: 'right' as const },
  ]
  // The group in the pattern keeps the tabs as parts of their own, so each becomes a tab node.
  // Tabs that meet leave empty runs between them, which add nothing to the offsets.
  const ends = (text: string) => {
    const nodes = text
      .split(/(\t)/)
      .map((part) => (part === '\t' ? { id: `${ids++}`, type: 'tab' as const } : run(part)))
    return plan(paragraph(nodes, { tabStops }), 300).lines.map(({ end }) => end)
  }
  expect(ends('A title\t12')).toEqual([10])
  // The number stays with its tab, and tabs behind the last stop go on with the first.
  expect(ends('A title that nearly fills its own whole line\tpage 12')).toEqual([44, 52])
  // The stops lie at 133.3 and 300 pixels, so two tabs fill a line of 300. The fifth tab begins
  // the third line and “end” follows it, up to offset 8.
  expect(ends('\t\t\t\t\tend')).toEqual([2, 4, 8])
})

test.each([
  ['right', { side: 'right', width: 150 }, 0, 450],
  ['left', { side: 'left', width: 150 }, 150, 600],
  // Its stop lies behind the object, where the line goes on.
  ['middle', { side: 'middle', left: 250, width: 100 }, 350, 600],
] as const)('text at a right tab stays on its line beside an object at the %s', (_, place, left, right) => {
  const nodes = [run('Title'), { id: 't', type: 'tab' } as const, run('12')]
  // The stop at 450 points is 600 pixels, the far edge of the column. With the object at the right
  // it lies behind the line's edge at 450, and the text must still stay on the line.
  const entry = paragraph(nodes, { tabStops: [{ positionPt: 450, alignment: 'right' }] })
  const around = [{ top: 0, bottom: 50, ...place }]
  const { lines } = planParagraph(entry, 600, [], 'final', undefined, around, true)
  expect(lines).toMatchObject([{ start: 0, end: 8, tabs: [{ offset: 5, left, right }] }])
})

test('breaks and lowered pictures count with their own room', () => {
  const lowered = { id: 'f', type: 'inlinePicture', src: '', widthPx: 20, heightPx: 20 } as const
  const heights = (children: InlineNode[], more: Partial<ParagraphBlock> = {}, format: ParagraphFormat = {}) =>
    plan(paragraph(children, format, more), 500).lines.map(({ height }) => Math.round(height * 10) / 10)
  const line: InlineNode = { id: 'b', type: 'break', breakType: 'line' }
  // The break has no size of its own and falls back to 10 points: 13.33 × 1.15 is 15.3, against
  // 18.4 for the 12 point text.
  expect(heights([line, run('text')])).toEqual([15.3, 18.4])
  expect(heights([line, run('text')], { __docxSourceSoftBreakFormats: { b: { fontSizePt: 4 } } })).toEqual([6.1, 18.4])
  expect(heights([run('x'), lowered])).toEqual([23.4])
  // Lowered by 6 points, the picture reaches 12 pixels above the line and 8 below. The letters
  // reach higher, about 15, so the line is 15 + 8 = 23 high.
  expect(heights([run('x'), { ...lowered, __baselineOffsetPt: -6 }])).toEqual([23])
  // Alone in its paragraph, a picture without text beside it leaves the paragraph's empty line below.
  expect(heights([{ ...lowered, wrap: 'topBottom' }])).toEqual([35.3])
  // Double spacing adds one more line of the 10 point paragraph mark, 15.3 pixels, and doesn't
  // double the picture's height.
  expect(heights([lowered])[0]).toBeCloseTo(heights([lowered], {}, { lineSpacing: 2 })[0]! - 15.3)
  // Shapes are no letters: one that lies on a picture leaves its line as it was.
  const shape: InlineNode = { id: 's', type: 'inlineShape', shapeType: 'rectangle', wrap: 'inFrontText' }
  const large = { __paragraphMarkFormat: { fontSizePt: 40 } }
  expect(heights([lowered, shape], large)).toEqual(heights([lowered], large))
})

test('stops of Latin words hang where text follows the rules of an East Asian language', () => {
  const text = 'one two, three'
  // Room for “one two” and one pixel more, which is too little for the comma. It either hangs, and
  // the line ends at 9, or takes “two,” to the next line, and the first ends at 4.
  const width = createRunMeasurer([{ text, format: base }], base)!.width(0, 7) + 1
  const ends = (__eastAsianLanguage: string, format: ParagraphFormat = {}) => {
    const children = [run(text, { __eastAsianLanguage })]
    return plan(paragraph(children, format), width).lines.map(({ end }) => end)
  }
  expect(ends('ja-JP')).toEqual([9, 14])
  expect(ends('en-US')).toEqual([4, 9, 14])
  expect(ends('ja-JP', { __overflowPunctuation: false })).toEqual([4, 9, 14])
})

test('text follows the outline of a tightly wrapped picture', () => {
  const picture = {
    id: 'p',
    type: 'inlinePicture',
    src: '',
    widthPx: 100,
    heightPx: 50,
    wrap: 'tight',
    horizontalPosition: { relativeTo: 'column', offsetPx: 300 },
    distanceFromTextPx: { left: 10 },
    wrapPolygon: [-216, 21_600].flatMap((x) => [0, 21_600].map((y) => ({ x, y }))),
  } as const
  // The outline begins at -216 of 21,600, which is 1 pixel outside a picture 100 wide. With the
  // distance of 10, text must stop at 300 - 1 - 10 = 289, which leaves 91 of 380 taken.
  expect(floatExclusion(picture, 380)).toEqual({ side: 'right', top: 0, bottom: 50, width: 91 })
  // Less than an inch beside it isn't used, also where a page has three columns.
  expect(floatExclusion({ ...picture, horizontalPosition: {} }, 170)).toMatchObject({ side: 'left', width: 170 })
  // Beside a picture of 300 pixels only 80 of 380 are left, less than the 96 of an inch, so the
  // whole column is taken.
  expect(floatExclusion({ ...picture, horizontalPosition: {}, widthPx: 300 }, 380)).toMatchObject({
    side: 'left',
    width: 380,
  })
})

test('what hangs before the text of a first line stands beside an object, not behind it', () => {
  const numbering = { id: '1', level: 0, format: 'decimal', marker: '1.', suffix: 'tab' as const }
  const indents = { leftIndentPt: 36, firstLineIndentPt: -18 }
  const begins = (width: number, more: Partial<ParagraphBlock> = {}) => {
    const around = [{ side: 'left', top: 0, bottom: 30, width }] as const
    return planParagraph(paragraph([run(english)], indents, more), 300, [], 'final', undefined, around).firstIndentPx
  }
  for (const more of [{}, { numbering }]) {
    // The text stands at 48 pixels and what hangs before it at 24. An object of 20 doesn't reach
    // that, so nothing moves. One of 40 pushes by 16: -24 + 16 = -8. From 48 on the hanging part
    // begins where the other lines do, which gives 0.
    expect([20, 40, 48, 100].map((width) => begins(width, more))).toEqual([undefined, -8, 0, 0])
  }
})

test('an equation on a line of its own stands below what is beside the text, as on the page', () => {
  const equation = (display: boolean): InlineNode => ({ id: 'e', type: 'math', display, textFallback: 'x' })
  const around = [{ side: 'right', top: 0, bottom: 120, width: 200 }] as const
  const heightOf = (display: boolean) =>
    planParagraph(paragraph([equation(display)]), 500, [], 'final', undefined, around).height
  // A plan's height counts the gap above a line that had to move down, so more than 120 means that
  // the equation went below the object.
  expect(heightOf(true)).toBeGreaterThan(120)
  expect(heightOf(false)).toBeLessThan(60)
})

test('a line that has no room beside an object begins below it, whatever the fractions of their heights', () => {
  const broken = [run('a'), { id: 'b', type: 'break', breakType: 'line' } as const, run('b')]
  const text = paragraph(broken, {}, { lineHeightRule: { rule: 'exact', pt: 12.075 } })
  for (let sevenths = 700; sevenths < 800; sevenths++) {
    const bottom = sevenths / 7
    // The object takes the whole column. The first line ends at 16.1, above it; the second would
    // reach into it and must begin at its bottom. Sevenths have no exact binary value, so a search
    // that stops a hair above the bottom would show.
    const around = [{ side: 'left', top: 17, bottom, width: 200 }] as const
    const { height } = planParagraph(text, 200, [], 'final', undefined, around)
    expect(height).toBeCloseTo(bottom + 16.1)
  }
})

test('a line is as wide as the page draws it where an object ends with the line above', () => {
  const text = paragraph([run(english)], {}, { lineHeightRule: { rule: 'exact', pt: 11.5 } })
  const narrow = (bottom: number) => {
    const around = [{ side: 'right', top: 0, bottom, width: 300 }] as const
    const { lines } = planParagraph(text, 600, [], 'final', undefined, around)
    // The object leaves half of the column, where fewer than 60 letters fit. The index of the
    // first longer line is therefore the number of narrow lines.
    return lines.findIndex(({ start, end }) => end - start > 60)
  }
  // Three lines, a hair more or less, and a third of a pixel more.
  expect([45.9997, 46, 46.0003, 46.3333].map(narrow)).toEqual([3, 3, 3, 4])
})

test('line breaks, tabs and lists take their room', () => {
  const broken = paragraph([run('a'), { id: 'b', type: 'break', breakType: 'line' }, run('b')])
  expect(plan(broken, 200).lines.map(({ start, end }) => [start, end])).toEqual([
    [0, 2],
    [2, 3],
  ])
  const tabbed = [run('a'), { id: 't', type: 'tab' } as const, run('word')]
  const count = (positionPt: number) =>
    plan(paragraph(tabbed, { tabStops: [{ positionPt, alignment: 'left' }] }), 150).lines.length
  // The stops lie at 80 and 133.3 pixels of 150. Behind the second, less than 17 are left, too few
  // for “word”, which goes to a second line.
  expect([count(60), count(100)]).toEqual([1, 2])
  const numbering = { id: '1', level: 0, format: 'decimal', marker: '1.', suffix: 'tab' as const }
  const indents = { leftIndentPt: 36, firstLineIndentPt: -18 }
  const [plain, listed] = [
    plan(paragraph([run(english)], indents), 220),
    plan(paragraph([run(english)], indents, { numbering }), 220),
  ]
  // The marker stands in the hanging indent and its text begins behind it, while the plain
  // paragraph fills that indent with text, so the listed first line can't hold more.
  expect(listed.lines[0]!.end).toBeLessThanOrEqual(plain.lines[0]!.end)
})

test.each([
  ['in summer.', '', [10, 11]],
  ['in summer (', ')', [10, 13]],
  ['in summer.', ' and after', [10, 12, 21]],
])('a picture behind “%s” leaves these words on their line', (before, after, ends) => {
  const picture: InlineNode = { id: 'i', type: 'inlinePicture', src: 'data:', widthPx: 180, heightPx: 80 }
  const { lines } = plan(paragraph([run(before), picture, run(after)]), 200)
  // The picture leaves 20 of 200 pixels, so it takes a line of its own. An opening bracket before
  // it and a closing one behind it go with it (offsets 10 to 13), and so does a space that follows
  // (11 to 12).
  expect(lines.map(({ end }) => end)).toEqual(ends)
})

test('lines are as high as their rule, their fonts or the grid ask', () => {
  const height = (format: ParagraphFormat, more: Partial<ParagraphBlock> = {}, grid?: number) =>
    plan(paragraph([run('a')], format, more), 200, grid).height
  const single = 12 * (4 / 3) * 1.1499
  expect(height({})).toBeCloseTo(single, 0)
  for (const lineSpacing of [0.06, 0.5, 2]) expect(height({ lineSpacing })).toBeCloseTo(lineSpacing * single, 0)
  expect(height({}, { lineHeightRule: { rule: 'exact', pt: 9 } })).toBe(12)
  expect(height({}, { lineHeightRule: { rule: 'atLeast', pt: 30 } })).toBe(40)
  // A line of 18.4 pixels doesn't fit one grid step of 15 and takes two, which makes 30. A
  // paragraph that doesn't snap keeps its own height.
  expect([height({}, {}, 15), height({ __snapToGrid: false }, {}, 15)]).toEqual([30, expect.closeTo(single, 0)])
  const picture: InlineNode = { id: 'i', type: 'inlinePicture', src: 'data:', widthPx: 50, heightPx: 80 }
  // It stands on the line, below which letters have room.
  expect(plan(paragraph([run('a'), picture]), 200).height).toBeCloseTo(80 + 0.212 * 12 * (4 / 3))
})

test('lines of a long text with breaks are planned one by one, and end where they would together', () => {
  const texts = [
    'const a = 1',
    '',
    `// ${'a comment that needs more than one line '.repeat(4)}`,
    '\tindented',
    CHINESE[0],
  ]
  // Five texts and a bold run in every fourth line combine differently over twenty lines. Each
  // text is cut in its middle, so that letters of one line come from two runs.
  const children = Array.from({ length: 60 }, (_, index): InlineNode[] => {
    const text = texts[index % texts.length]!
    const isBold = index % 4 === 1
    const cut = text.length >> 1
    const runs = [run(text.slice(0, cut), open), run(text.slice(cut), { ...open, bold: isBold })]
    return [...(text ? runs : []), { id: `break-${ids++}`, type: 'break', breakType: 'line' }]
  }).flat()
  for (const nodes of [children, children.slice(0, -1)]) {
    const block = paragraph(nodes, { firstLineIndentPt: 20, spaceBeforePt: 6 })
    const first = planLineByLine(block, 300, [], 'final', undefined, [300])
    expect(first).toEqual(plan(block, 300))
    // One more letter leaves the plans of all other lines as they were.
    const typed = nodes.with(3, run('another', open))
    expect(planLineByLine({ ...block, children: typed }, 300, [], 'final', undefined, [300])).toEqual(
      plan({ ...block, children: typed }, 300),
    )
  }
  // The result may be undefined instead of a plan, as for these nine nodes with an empty last
  // list, so a caller must have another way to plan.
  expect(planLineByLine(paragraph(children.slice(0, 9)), 300, [], 'final', undefined, [])).toBeUndefined()
})

test('beside an object in the middle, a line ends where one at the right begins', () => {
  const middle = { side: 'middle', top: 0, bottom: 20, left: 300, width: 100 } as const
  // The line's edge at 200 lies before the object's left side at 300, so there is one part up to
  // that edge. With the edge at 600, the object splits the line into 0 to 300 and 400 to 600.
  expect(partsBeside([middle], 0, 20, 0, 200)).toEqual([{ left: 0, width: 200 }])
  expect(partsBeside([middle], 0, 20, 0, 600)).toEqual([
    { left: 0, width: 300 },
    { left: 400, width: 200 },
  ])
})
