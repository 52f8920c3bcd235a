import { describe, expect, test } from 'vitest'
import type {
  InlineNode,
  ParagraphBlock,
  ParagraphFormat,
  TextFormat,
  TextNode,
  WordDocument,
  WordStyle,
} from '@/word/model'
import { layoutSettings, withLayoutSettings } from '../settings'
import { evaluateDateField } from './date-field'
import { floatPairInset } from './floats'
import { isTextLineContent } from './inline-classes'
import {
  lineHeightFactor,
  registerFontFacts,
  glyphFallbackFamilies,
  glyphFallbackSegments,
  isTimesFamily,
  kerningMode,
} from './line-metrics'
import { segmentCjkText } from './line-units'
import { gridPictureAdvances, objectExtents, pictureLinePlan } from './objects'
import { flattenMeasurePieces, splitAtPageBreaks, splitInlinesAt } from './offset-text'
import { alphanumericHyphenBreaks, eastAsianPreferredBreaks, planPreferredLineEnds } from './preferred-breaks'
import { sharesBorders } from './paragraph-borders'
import { pairSpacingSuppression, spacingSuppressions } from './spacing'
import { bulletLineFitMode, bulletMarkerGlyph, splitSymbolRuns } from './symbols'
import { hangingTabIndex, leadingTabLineSplit, tabStopAfter } from './tabs'
import { paragraphFontSizePt, resolveFontSlots } from './text-runs'

let ids = 0
const text = (content: string, format: TextFormat = {}): TextNode => ({
  id: `${ids++}`,
  type: 'text',
  text: content,
  format,
})
const paragraph = (children: InlineNode[], more: Partial<ParagraphBlock> = {}): ParagraphBlock => ({
  id: `p${ids++}`,
  type: 'paragraph',
  children,
  format: {},
  ...more,
})
const styles: WordStyle[] = []

test('settings hold for one step, also when it fails, and an inner step has its own', () => {
  const factor = (settings: object) =>
    withLayoutSettings(settings as never, () => [
      layoutSettings().punctuationCompression,
      layoutSettings().contextualSpacingInTables,
    ])
  expect(factor({ characterSpacingControl: 'compressPunctuation', compatibilityMode: 14 })).toEqual([0.5, true])
  expect(factor({ characterSpacingControl: 'compressPunctuation', compatibilityMode: 15 })).toEqual([1, true])
  expect(factor({ allowSpaceOfSameStyleInTable: true })).toEqual([1, false])
  expect(() => withLayoutSettings({ defaultTabStopPt: 20 } as never, () => factor({}) && JSON.parse('x'))).toThrow()
  expect(layoutSettings().defaultTabStop).toBe(36)
})

describe('lines', () => {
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

  test.each([
    ['你好，世界', ['你', '好，', '世', '界']],
    ['（注）', ['（注）']],
    ['ABC中文', ['ABC', '中', '文']],
    ['中\u00a0文', ['中\u00a0文']],
    ['a  b', ['a', '  ', 'b']],
  ])('%s breaks between its units', (content, units) => expect(segmentCjkText(content)).toEqual(units))

  test('faces borrow ideographs from others', () => {
    const provider = () => 1
    registerFontFacts(provider, {
      glyphFallbacks: new Map([['["arial","",400,false]', new Map([[0x4e2d, 'SimSun']])]]),
    })
    const families = glyphFallbackFamilies(provider, 'Arial', undefined)!
    expect(glyphFallbackSegments('a中文', families)).toEqual([
      { start: 0, end: 1 },
      { start: 1, end: 2, metricFamily: 'SimSun' },
      { start: 2, end: 3 },
    ])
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
    expect(slots({ fontSlots: { eastAsia: 'SimSun' } }, { fontFamily: 'Calibri' })).toEqual([
      'Calibri',
      'Calibri',
      'SimSun',
      'Calibri',
    ])
  })

  test('characters are counted by the first text that is seen, else by the mark', () => {
    const hidden = [text('a', { hidden: true, fontSizePt: 8 })]
    expect(paragraphFontSizePt(paragraph([...hidden, text('b', { fontSizePt: 14 })]), styles, {})).toBe(14)
    expect(paragraphFontSizePt(paragraph(hidden, { __paragraphMarkFormat: { fontSizePt: 9 } }), styles, {})).toBe(9)
  })

  test('paragraphs share a box when borders and edges agree', () => {
    const boxed = (format: ParagraphFormat, side: 'top' | 'left' = 'top') =>
      paragraph([], { format, __paragraphBorders: [{ side, val: 'single' }] })
    const shares = (one: ParagraphBlock, other: ParagraphBlock) => sharesBorders(one, other, styles)
    expect(shares(boxed({ leftIndentPt: 36, firstLineIndentPt: -18 }), boxed({ leftIndentPt: 18 }))).toBe(true)
    expect(shares(boxed({}), boxed({ pageBreakBefore: true }))).toBe(false)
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
  expect(tabStopAfter({ tabStops: stops }, 36, 18).explicit).toBe(false)
  const hanging = { alignment: 'justify', leftIndentPt: 18, firstLineIndentPt: -18, tabStops: stops }
  expect(['1.\tText', '1.\tA\tB', '1.\t '].map((one) => hangingTabIndex(hanging, one))).toEqual([
    2,
    undefined,
    undefined,
  ])

  const tab = { kind: 'tab' as const }
  const split = (right: number, leader?: string) =>
    leadingTabLineSplit(
      {
        format: {},
        textFormat: {},
        runs: [tab, tab, tab, tab, tab, { kind: 'text', text: 'x' }],
        tabStops: [
          { positionPt: 200, alignment: 'left' },
          { positionPt: right, alignment: 'right', ...(leader && { leader }) },
        ],
      },
      432,
    )
  expect([split(432), split(431.9), split(432, 'dot')]).toEqual([
    { blankLineCount: 2, firstRunOnLastLine: 4 },
    undefined,
    undefined,
  ])
})

test('symbol fonts are drawn by letters that are there', () => {
  const wingdings = { fontFamily: 'Wingdings' }
  expect(splitSymbolRuns(text('\uf0fc', wingdings), wingdings)?.map(({ symbol }) => symbol?.text)).toEqual(['✓'])
  expect(splitSymbolRuns(text('AB'), { fontFamily: 'Calibri' })).toBeUndefined()
  const bullet = (levelText: string) =>
    paragraph([], { numbering: { id: '1', level: 0, marker: '', format: 'bullet', levelText } })
  expect(bulletMarkerGlyph(bullet('\uf0b7'), 'Symbol')).toMatchObject({ text: '•', shape: 'round' })
  expect(bulletMarkerGlyph(bullet('\uf0a7'), 'Wingdings')).toMatchObject({ text: '▪', shape: 'square' })
  expect(bulletMarkerGlyph(bullet('ab'), 'Symbol')).toBeUndefined()
  expect(['Plain', 'اب'].map((one) => bulletLineFitMode(paragraph([text(one)]), false, false))).toEqual([
    'single',
    undefined,
  ])
})

test.each([
  ['DATE \\@ "yyyy-MM-dd" \\* MERGEFORMAT', '2024-03-05'],
  ['DATE \\@ "d/M/yy"', '5/3/24'],
  ['DATE \\@ "MMMM d, yyyy"', 'kept'],
  ['DATE \\l', 'kept'],
  ['', undefined],
])('the field %s shows %s', (instruction, shown) =>
  expect(evaluateDateField({ instruction, cachedText: 'kept' }, new Date(2024, 2, 5))).toBe(shown),
)

test('space between like paragraphs is dropped, also in cells', () => {
  const contextual = { contextualSpacing: true, spaceAfterPt: 12, spaceBeforePt: 6 }
  const [one, two, three, four] = [1, 2, 3, 4].map(() => paragraph([], { format: contextual }))
  expect(pairSpacingSuppression(one!, two!, styles, ({ format }) => format)).toEqual({ after: true, before: true })
  const cell = (id: string, block: ParagraphBlock) => ({ id, blocks: [block] })
  const table = {
    id: 't',
    type: 'table' as const,
    columns: [{}, {}],
    rows: [{ id: 'r', cells: [cell('a', three!), cell('b', four!)] }],
  }
  const found = (settings: object) => {
    const map = spacingSuppressions({ blocks: [one, two, table], styles: [], settings } as unknown as WordDocument)
    return [one, two, three, four].map((block) => Object.keys(map.get(block!.id) ?? {}))
  }
  expect(found({})).toEqual([['spaceAfterPt'], ['spaceBeforePt'], ['spaceAfterPt'], ['spaceBeforePt']])
  expect(found({ allowSpaceOfSameStyleInTable: true })).toEqual([['spaceAfterPt'], ['spaceBeforePt'], [], []])
})

describe('inline content', () => {
  const lineBreak: InlineNode = { id: 'b', type: 'break', breakType: 'line' }

  test('is cut at page breaks and offsets, links with it', () => {
    const link: InlineNode = {
      id: 'l',
      type: 'hyperlink',
      children: [text('ab'), { ...lineBreak, breakType: 'page' }, text('cd')],
    }
    const split = splitAtPageBreaks(paragraph([link]), 'final')!
    expect([
      split.breaks,
      split.parts.map((part) =>
        flattenMeasurePieces(part, 'final', styles)
          .map((piece) => piece.text)
          .join(''),
      ),
    ]).toEqual([['page'], ['ab', 'cd']])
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
    const label = () => flattenMeasurePieces([note], 'final', styles)[0]!.noteLabel
    expect(withLayoutSettings(undefined, label, { endnoteLabels: new Map([['7', 'iii']]) })).toBe('iii')
    expect(label()).toBe('\ufffc')
  })

  test('a line of text must not end in a break', () => {
    expect([isTextLineContent([text('a'), lineBreak], false), isTextLineContent([text('a'), lineBreak], true)]).toEqual(
      [false, true],
    )
    expect(isTextLineContent([text('a'), lineBreak, text('b')], false)).toBe(true)
  })
})

describe('objects', () => {
  const picture = (widthPx: number, heightPx: number, more = {}) =>
    ({ id: `i${ids++}`, type: 'inlinePicture', src: 'data:', widthPx, heightPx, ...more }) as const

  test('a picture on its side takes the box that it fills', () => {
    const turned = picture(200, 100, { rotation: 90 })
    expect([14, 12].map((mode) => [objectExtents(turned, mode).width, objectExtents(turned, mode).height])).toEqual([
      [100, 200],
      [200, 100],
    ])
  })

  test.each([
    [100 + 1 / 128, [{ end: 2, height: 50 }]],
    [
      100 + 1 / 32,
      [
        { end: 1, height: 50 },
        { end: 2, height: 40 },
      ],
    ],
  ])('two pictures, the second %d wide, stand on their lines', (width, lines) => {
    const block = paragraph([picture(100, 50), picture(width, 40)])
    expect(pictureLinePlan(block, 200, styles, 'final', '\ufffc\ufffc')).toEqual(lines)
  })

  test('pictures take whole steps of a grid', () => {
    const high = picture(10, 30)
    expect([...gridPictureAdvances(paragraph([high]), 20, 15).values()]).toEqual([40])
    expect(gridPictureAdvances(paragraph([picture(10, 20)]), 20, 15).size).toBe(0)
  })

  test('a table stands beside one that floats, if both fit', () => {
    const position = { horizontalAnchor: 'margin', verticalAnchor: 'text', x: 0, y: 0 }
    const table = (width: string, more = {}) => ({
      id: 't',
      type: 'table' as const,
      rows: [],
      width,
      style: { float: 'left' },
      position: { ...position, ...more },
    })
    const inset = (width: string) => floatPairInset(table(width), table('150px', { xSpec: 'center' }), 500)
    expect([inset('200px'), inset('360px')]).toEqual([{ rightInset: 150 }, undefined])
  })
})

describe('lines that prefer to end at words', () => {
  const times = { fontSlots: { eastAsia: 'Times New Roman' } }
  const formats = { paragraphFormat: {}, textFormat: {} }
  const ends = (content: string) =>
    alphanumericHyphenBreaks(paragraph([text(content, times)]), styles, formats, content, 'final')?.map(
      ({ end }) => end,
    )

  test('have spaces and hyphens to choose from', () => {
    expect(ends('12-ab 中文 word')).toEqual([3, 6, 9])
    expect(ends('ab-cd 中文')).toEqual([6])
    expect(
      alphanumericHyphenBreaks(
        paragraph([text('a 中 b')]),
        styles,
        { ...formats, textFormat: { fontFamily: 'SimSun' } },
        'a 中 b',
        'final',
      ),
    ).toBeUndefined()
    const cell = '12 （中文'
    expect(eastAsianPreferredBreaks(paragraph([text(cell, times)]), styles, {}, {}, cell, 'final', true)).toEqual([
      { end: 3, fit: 2 },
    ])
  })

  test('take the last one that fits, or strictly the first', () => {
    const candidates = [4, 8].map((end) => ({ end, fit: end - 1 }))
    const fits = (room: number) => (start: number, fit: number) => fit - start <= room
    expect(planPreferredLineEnds(12, candidates, fits(8), () => 12)).toEqual({ lineEnds: [8, 12], preferred: [8] })
    expect(planPreferredLineEnds(12, candidates, fits(8), () => 12, true)).toEqual({
      lineEnds: [4, 8, 12],
      preferred: [4, 8],
    })
    expect(planPreferredLineEnds(6, candidates, fits(8), () => 6)).toBeUndefined()
  })
})
