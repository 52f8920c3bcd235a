/*
 * Checks the layout rules on small hand-built nodes, mostly through tables of inputs and expected
 * values. The fixtures `text` and `paragraph` build the nodes, and an empty style list leaves only
 * direct formats in play. Cases that depend on document settings run inside withLayoutSettings,
 * which puts its settings in force for one callback; the others see the defaults.
 */
import { describe, expect, test } from 'vitest'
import type { InlineNode, ParagraphBlock, ParagraphFormat, TextFormat, TextNode, WordStyle } from '@/word/model'
import { drawnSettings } from '../drawn-settings'
import { layoutSettings, withLayoutSettings } from '../settings'
import { evaluateDateField } from './date-field'
import { lineHeightFactor, isTimesFamily, kerningMode } from './line-metrics'
import { segmentCjkText } from './line-units'
import { objectExtents, turnedReach } from './objects'
import { flattenMeasurePieces, splitAtPageBreaks, splitInlinesAt } from './offset-text'
import { borderLineStyle, sharesBorders } from './paragraph-borders'
import { crossCellContextualSpacing, pairSpacingSuppression } from './spacing'
import { bulletMarkerGlyph, splitSymbolRuns } from './symbols'
import { tabStopAfter } from './tabs'
import { fontRuns, resolveFontSlots } from './text-runs'

/**
 * Shared by the fixtures so that nodes differ in id; the spacing test looks its paragraphs up by
 * theirs.
 */
let ids = 0
const text = (content: string, format: TextFormat = {}): TextNode => ({
  id: `${ids++}`,
  type: 'text',
  text: content,
  format,
})
/**
 * `more` is spread last, so a format given there replaces the empty one.
 */
const paragraph = (children: InlineNode[], more: Partial<ParagraphBlock> = {}): ParagraphBlock => ({
  id: `p${ids++}`,
  type: 'paragraph',
  children,
  format: {},
  ...more,
})
const styles: WordStyle[] = []

test('settings hold for one step, also when it fails, and an inner step has its own', () => {
  const inTables = (settings: object) =>
    withLayoutSettings(settings as never, () => layoutSettings().contextualSpacingInTables)
  expect(inTables({ allowSpaceOfSameStyleInTable: true })).toBe(false)
  expect(inTables({ allowSpaceOfSameStyleInTable: true, compatibilityMode: 15 })).toBe(true)
  // The parse that throws is reached only if the inner step returns true, so this also shows that
  // empty settings allow contextual spacing in tables, whatever the outer step has set.
  expect(() => withLayoutSettings({ defaultTabStopPt: 20 } as never, () => inTables({}) && JSON.parse('x'))).toThrow()
  // The default of 36 is back although the step with 20 ended in an error.
  expect(layoutSettings().defaultTabStop).toBe(36)
})

describe('lines', () => {
  // The columns are the family, the factor that the loaded face reports, and the expected height.
  // For Helvetica a reported 1.3 is taken over but 9 gives 1.2, and Arial stays at 1.1499 against
  // a reported 2. Without a family, or with an unknown one, the height is 1.15.
  test.each([
    [undefined, undefined, 1.15],
    [`'Arial', sans-serif`, 2, 1.1499],
    ['Helvetica', 1.3, 1.3],
    ['Helvetica', 9, 1.2],
    ['Wingdings', 1.25, 1.25],
    ['Wingdings', undefined, 1.1099],
    ['Nobody knows', undefined, 1.15],
  ])('of %s with a loaded face of %s are %s high', (family, loaded, factor) =>
    expect(lineHeightFactor(family, false, false, () => loaded)).toBe(factor),
  )

  // The full-width comma closes and stays with 好; the brackets hold 注 from both sides. ABC stays
  // whole because a break needs CJK on at least one side, and a no-break space binds both
  // neighbours. Two spaces form one unit of their own.
  test.each([
    ['你好，世界', ['你', '好，', '世', '界']],
    ['（注）', ['（注）']],
    ['ABC中文', ['ABC', '中', '文']],
    ['中\u00a0文', ['中\u00a0文']],
    ['a  b', ['a', '  ', 'b']],
  ])('%s breaks between its units', (content, units) => expect(segmentCjkText(content)).toEqual(units))

  test('families and kerning', () => {
    // Kerning starts at 12 points here, so letters of 10 points get none.
    expect([isTimesFamily('TimesNewRomanPSMT'), kerningMode({ fontSizePt: 10 }, { kerningMinPt: 12 })]).toEqual([
      true,
      'none',
    ])
  })
})

describe('fonts', () => {
  test('every slot is filled from the run, then the paragraph', () => {
    const slots = (run: TextFormat, base: TextFormat) => Object.values(resolveFontSlots(run, base))
    expect(slots({ fontFamily: 'Arial' }, {})).toEqual(Array(4).fill('Arial'))
    // The third value is the East Asian slot, the only one the run sets; the paragraph's family
    // fills the others.
    expect(slots({ fontSlots: { eastAsia: 'SimSun' } }, { fontFamily: 'Calibri' })).toEqual([
      'Calibri',
      'Calibri',
      'SimSun',
      'Calibri',
    ])
  })

  test('East Asian letters and symbols are never drawn by a font without them', () => {
    // Both slots name Arial, so another family for 日本 can only come from the replacement rule.
    const slots = { ascii: 'Arial', eastAsia: 'Arial' }
    const families = (language?: string, written = 'a日本') =>
      fontRuns(written, { fontSlots: slots, ...(language && { __eastAsianLanguage: language }) }, {}).map(
        ({ family }) => family,
      )
    expect(families('ja-JP')).toEqual(['Arial', 'MS Mincho'])
    expect(families('zh-CN')).toEqual(['Arial', 'SimSun'])
    // The letters can outweigh the language: under zh-CN, 日本の話 is drawn in MS Mincho throughout,
    // while 优质商品の店铺 still starts in SimSun.
    expect([families('zh-CN', '日本の話'), families('zh-CN', '优质商品の店铺')[0]]).toEqual([['MS Mincho'], 'SimSun'])
    // Gives no language for the run, so the rest of the document decides. Index 1 is the run of
    // 日本, after the one for "a".
    const beside = (others: string, settings = {}) =>
      withLayoutSettings(drawnSettings({ settings, blocks: [paragraph([text(others)])] }), () => families())[1]
    // Kana beside Hangul lead to MS Mincho, Hangul alone to Batang. A language in the document's
    // settings goes before the kana found in its text.
    expect([
      beside('中文'),
      beside('한국 はい'),
      beside('한국'),
      beside('はい', { eastAsianLanguage: 'zh-CN' }),
    ]).toEqual(['SimSun', 'MS Mincho', 'Batang', 'SimSun'])
    const symbols = (fontFamily: string) => fontRuns('❏ ♥', { fontFamily }, {}).map(({ family }) => family)
    // Only ❏ leaves Calibri; the space and ♥ stay in it.
    expect(symbols('Calibri')).toEqual(['Segoe UI Symbol', 'Calibri', 'Calibri'])
    // A set, because only the family matters here and not how many runs there are.
    expect(new Set(symbols('SimSun'))).toEqual(new Set(['SimSun']))
  })

  test('a thick line is one line, lines of several thicknesses are two', () => {
    // `thick` alone is solid since the pattern for double lines wants another letter after it, as
    // in `thickThinSmallGap`.
    expect(['thick', 'thickThinSmallGap', 'thinThickThinLargeGap', 'triple'].map(borderLineStyle)).toEqual([
      'solid',
      'double',
      'double',
      'double',
    ])
  })

  test('paragraphs share a box when borders and edges agree', () => {
    const boxed = (format: ParagraphFormat, side: 'top' | 'left' = 'top') =>
      paragraph([], { format, __paragraphBorders: [{ side, val: 'single' }] })
    const shares = (one: ParagraphBlock, other: ParagraphBlock) => sharesBorders(one, other, styles)
    // A hanging first line moves the box's edge: 36 - 18 = 18, the same as a plain indent of 18.
    expect(shares(boxed({ leftIndentPt: 36, firstLineIndentPt: -18 }), boxed({ leftIndentPt: 18 }))).toBe(true)
    // The page break counts on the lower paragraph, which would start a new page and so a new box.
    expect(shares(boxed({}), boxed({ pageBreakBefore: true }))).toBe(false)
    // The side is part of a border's look, so a left line and a top line don't match.
    expect(shares(boxed({}, 'left'), boxed({}))).toBe(false)
  })
})

test('tabs', () => {
  const stops = [{ positionPt: 18, alignment: 'left' as const }]
  expect(tabStopAfter({ tabStops: stops }, 36, 0)).toEqual({
    explicit: true,
    alignment: 'left',
    leader: 'none',
    position: 18,
  })
  // A stop must lie beyond the position: from 18 the stop at 18 no longer counts, and the result
  // is not an explicit one.
  expect(tabStopAfter({ tabStops: stops }, 36, 18).explicit).toBe(false)
})

test('symbol fonts are drawn by letters that are there', () => {
  const wingdings = { fontFamily: 'Wingdings' }
  expect(splitSymbolRuns(text('\uf0fc', wingdings), wingdings)?.map(({ symbol }) => symbol?.text)).toEqual(['✓'])
  // Undefined tells the caller to treat the text as one plain run; textPieces relies on this.
  expect(splitSymbolRuns(text('AB'), { fontFamily: 'Calibri' })).toBeUndefined()
  const bullet = (levelText: string) =>
    paragraph([], { numbering: { id: '1', level: 0, marker: '', format: 'bullet', levelText } })
  expect(bulletMarkerGlyph(bullet('\uf0b7'), 'Symbol')).toMatchObject({ text: '•', shape: 'round' })
  expect(bulletMarkerGlyph(bullet('\uf0a7'), 'Wingdings')).toMatchObject({ text: '▪', shape: 'square' })
  expect(bulletMarkerGlyph(bullet('ab'), 'Symbol')).toBeUndefined()
})

// The date is 5 March 2024, 09:07, as JavaScript counts months from 0. "kept" is the field's
// cached text, expected for pictures with month names and for DATE without a picture. A bare TIME
// and an empty instruction give undefined.
test.each([
  ['DATE \\@ "yyyy-MM-dd" \\* MERGEFORMAT', '2024-03-05'],
  ['DATE \\@ "d/M/yy"', '5/3/24'],
  ['DATE \\@ "MMMM d, yyyy"', 'kept'],
  ['DATE \\l', 'kept'],
  ['TIME \\@ "d.M.yyyy HH:mm"', '5.3.2024 09:07'],
  ['TIME \\@ "h:mm am/pm"', '9:07 AM'],
  ['TIME \\@ "MMMM"', 'kept'],
  ['TIME', undefined],
  ['', undefined],
])('the field %s shows %s', (instruction, shown) =>
  expect(evaluateDateField({ instruction, cachedText: 'kept' }, new Date(2024, 2, 5, 9, 7))).toBe(shown),
)

test('space between like paragraphs is dropped, also in cells', () => {
  const contextual = { contextualSpacing: true, spaceAfterPt: 12, spaceBeforePt: 6 }
  const [one, two, three, four] = [1, 2, 3, 4].map(() => paragraph([], { format: contextual }))
  // Both paragraphs ask for contextual spacing, so the upper loses its space after and the lower
  // its space before.
  expect(pairSpacingSuppression(one!, two!, styles, ({ format }) => format)).toEqual({ after: true, before: true })
  const cell = (id: string, block: ParagraphBlock) => ({ id, blocks: [block] })
  const table = {
    id: 't',
    type: 'table' as const,
    columns: [{}, {}],
    rows: [{ id: 'r', cells: [cell('a', three!), cell('b', four!)] }],
  }
  const found = crossCellContextualSpacing(table, styles)
  // Only the keys are compared: they tell which space was changed in which cell. The left cell's
  // paragraph gives up the space after it, the right one's the space before.
  expect([three, four].map((block) => Object.keys(found.get(block!.id) ?? {}))).toEqual([
    ['spaceAfterPt'],
    ['spaceBeforePt'],
  ])
})

describe('inline content', () => {
  const lineBreak: InlineNode = { id: 'b', type: 'break', breakType: 'line' }

  test('is cut at page breaks and offsets, links with it', () => {
    const link: InlineNode = {
      id: 'l',
      type: 'hyperlink',
      children: [text('ab'), { ...lineBreak, breakType: 'page' }, text('cd')],
    }
    // The break stands inside the link, so the link has to be cut as well. The parts read "ab" and
    // "cd" because a page break adds no text to its piece.
    const split = splitAtPageBreaks(paragraph([link]), 'final')!
    expect([
      split.breaks,
      split.parts.map((part) =>
        flattenMeasurePieces(part, 'final', styles)
          .map((piece) => piece.text)
          .join(''),
      ),
    ]).toEqual([['page'], ['ab', 'cd']])
    // The markup view runs the splitting code of this module, where the final view would hand over
    // to splitInlines. Offset 1 falls inside "ab", so the link and its first text are both cut.
    const [left, right] = splitInlinesAt([link], 1, 'markup')
    expect(
      [left, right].map((half) =>
        flattenMeasurePieces(half, 'markup', styles)
          .map((piece) => piece.text)
          .join(''),
      ),
    ).toEqual(['a', 'bcd'])
  })

  test('endnotes are measured by their labels', () => {
    const note: InlineNode = { id: 'n', type: 'endnoteReference', endnoteId: '7' }
    const label = () => flattenMeasurePieces([note], 'final', styles)[0]!.label
    // The labels go in as the third argument, apart from the document's settings. Outside that
    // step no label is known, and the object character stands in.
    expect(withLayoutSettings(undefined, label, { endnoteLabels: new Map([['7', 'iii']]) })).toBe('iii')
    expect(label()).toBe('\ufffc')
  })
})

describe('objects', () => {
  const picture = (widthPx: number, heightPx: number, more = {}) =>
    ({ id: `i${ids++}`, type: 'inlinePicture', src: 'data:', widthPx, heightPx, ...more }) as const

  test('a picture on its side takes the box that it fills', () => {
    const turned = picture(200, 100, { rotation: 90 })
    // In mode 14 each side changes by (100 - 200) / 2 = -50: the width is 200 - 100 = 100 and the
    // height 100 + 100 = 200. Mode 12 is below the limit and keeps the box upright.
    expect([14, 12].map((mode) => [objectExtents(turned, mode).width, objectExtents(turned, mode).height])).toEqual([
      [100, 200],
      [200, 100],
    ])
  })

  test('a turned picture and the one turned shape of a drawing reach beyond their boxes alike', () => {
    const shape = { id: 'shape', kind: 'shape', x: 0, y: 0, width: 200, height: 100, rotation: 90 } as const
    const drawing = {
      id: 'd',
      type: 'inlineDrawing',
      name: '',
      widthPx: 200,
      heightPx: 100,
      elements: [shape],
    } as const
    const nodes = [picture(200, 100, { rotation: 90 }), drawing as unknown as InlineNode]
    // At 90 degrees x is (100 - 200) / 2 = -50 and y is (200 - 100) / 2 = 50. Rounding is needed
    // because the cosine of a right angle isn't exactly 0 in floating point.
    const reaches = nodes.map(turnedReach).map(({ x, y }) => [Math.round(x), Math.round(y)])
    expect(reaches).toEqual([
      [-50, 50],
      [-50, 50],
    ])
  })
})
