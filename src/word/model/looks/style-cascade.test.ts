/*
 * Checks how formats come together, from merged layers through chains of styles to paragraphs,
 * runs and table cells, and what the built-in styles and lists contribute. Most tests build a few
 * small styles by hand, so that each expected value can come from one place only. Others run on
 * the built-in sets and fail when numbers there change. Tables of cases give each case its name,
 * its input and what is expected.
 */
import { describe, expect, it } from 'vitest'
import type { ParagraphBlock, TableBlock } from '../records/block'
import { createBlankDocument, defaultStyles, defaultTableStyles, numberingPresets } from './default-styles'
import type { ParagraphFormat, TextFormat } from '../records/format'
import { mergeFormats } from './merge-formats'
import type { WordStyle } from '../records/style'
import { applyTableStyleDefaults, resolveParagraphFormats, resolveRunTextFormat, resolveStyle } from './style-cascade'
import { conditionalRegionsForCell } from './table-style'
import { nextTabStop } from './tab-stop'
import { createParagraph } from '../text/text'

/**
 * The id serves as the name too, unless `more` gives another.
 */
const style = (id: string, more: Partial<WordStyle> = {}): WordStyle => ({ id, name: id, ...more })
/**
 * The spread is shallow: a `format` in `more` replaces the whole format of the new paragraph.
 */
const paragraph = (more: Partial<ParagraphBlock> = {}): ParagraphBlock => ({ ...createParagraph('p', 'Text'), ...more })
const formatOf = (styles: WordStyle[], more: Partial<ParagraphBlock>) =>
  resolveParagraphFormats(styles, paragraph(more)).paragraphFormat

describe('merging', () => {
  // In the first case the family "A" is spread over all four scripts before "B" takes eastAsia;
  // the family then is that of the first script that has one, "A" again. In the third, each layer
  // deletes the other way to set the height, so only the last one is left.
  it.each<[string, Record<string, unknown>[], object]>([
    [
      'a font for one script keeps the family for the others',
      [{ fontFamily: 'A' }, { fontSlots: { eastAsia: 'B' } }],
      { fontFamily: 'A', fontSlots: { ascii: 'A', hAnsi: 'A', eastAsia: 'B', cs: 'A' } },
    ],
    ['a plain family ends fonts by script', [{ fontSlots: { ascii: 'A' } }, { fontFamily: 'C' }], { fontFamily: 'C' }],
    [
      'line spacing and an exact height exclude each other',
      [{ lineSpacing: 2 }, { __docxStyleLineHeightRule: { rule: 'exact', pt: 12 } }, { lineSpacing: 1 }],
      { lineSpacing: 1 },
    ],
    [
      'null is a value, nothing is none',
      [
        { bold: true, color: 'a' },
        { bold: undefined, color: null },
      ],
      { bold: true, color: null },
    ],
  ])('%s', (_, layers, expected) => {
    expect(mergeFormats(...(layers as TextFormat[]))).toEqual(expected)
  })
})

describe('styles', () => {
  // Space, size, italics and colour are the heading's own; line spacing and kerning can come only
  // from Normal.
  it('inherit down to the built-in headings', () => {
    expect(resolveStyle(defaultStyles(), 'Heading4')).toMatchObject({
      paragraphFormat: { spaceBeforePt: 4, spaceAfterPt: 2, lineSpacing: 278 / 240, keepWithNext: true },
      textFormat: { fontFamily: 'Aptos', fontSizePt: 12, italic: true, color: '156082', kerningMinPt: 1 },
    })
  })

  it('hold for new paragraphs also where "Normal" has the name of another language', () => {
    // Body stands first, so taking just the first style would fail. Neither a missing id nor an
    // unknown one leads to a style, and both end at the one named "Normal".
    const styles = [style('Body'), style('Standard', { name: 'Normal', textFormat: { fontFamily: 'Arial' } })]
    for (const styleId of [undefined, 'gone'])
      expect(resolveParagraphFormats(styles, paragraph({ styleId })).textFormat.fontFamily).toBe('Arial')
  })

  it('end where a chain bites its own tail, or leads nowhere', () => {
    const styles = [
      style('A', { basedOn: 'B', textFormat: { bold: true } }),
      style('B', { basedOn: 'A', textFormat: { italic: true } }),
      style('C', { basedOn: 'gone', textFormat: { bold: true } }),
    ]
    // Each style of the circle counts once: B lies below, and A goes over it.
    expect(resolveStyle(styles, 'A')?.textFormat).toEqual({ italic: true, bold: true })
    expect(resolveStyle(styles, 'C')?.textFormat).toEqual({ bold: true })
    expect(resolveStyle(styles, 'gone')).toBeUndefined()
  })

  it('clear inherited tab stops by their place', () => {
    // The stop at 72.01 clears the one at 72, so places needn't match exactly. It isn't kept
    // itself, and the others come out in ascending order.
    const stop = (positionPt: number, alignment: 'left' | 'clear' = 'left') => ({ positionPt, alignment })
    const styles = [
      style('A', { paragraphFormat: { tabStops: [stop(72), stop(144)] } }),
      style('B', { basedOn: 'A', paragraphFormat: { tabStops: [stop(72.01, 'clear'), stop(36)] } }),
    ]
    expect(resolveStyle(styles, 'B')?.paragraphFormat?.tabStops).toEqual([stop(36), stop(144)])
  })

  it('give runs their character style, but never unhide', () => {
    const styles = [
      style('Secret', { type: 'character', textFormat: { hidden: true } }),
      style('Seen', { type: 'character', basedOn: 'Secret', textFormat: { hidden: false, bold: true } }),
      style('Para', { textFormat: { italic: true } }),
    ]
    // Seen sets `hidden` to false, yet the true of Secret below it stays, while its bold counts as
    // usual. The size of 9 comes through because neither style sets one.
    expect(resolveRunTextFormat(styles, { characterStyleId: 'Seen' }, { fontSizePt: 9 })).toMatchObject({
      hidden: true,
      bold: true,
      fontSizePt: 9,
    })
    // Para isn't of the type "character", so its italics don't reach the run and only the id is
    // left.
    expect(resolveRunTextFormat(styles, { characterStyleId: 'Para' })).toEqual({ characterStyleId: 'Para' })
  })

  it('yield to a table only what they have from the document', () => {
    // The table offers 0 for both, but only spaceAfterPt is marked as a default, so 8 becomes 0
    // and 6 stays. Normal in defaultStyles marks its keys in the same way.
    const own = { spaceAfterPt: 8, spaceBeforePt: 6 }
    const resolved = style('A', { paragraphFormat: own, __docxTableDefaultKeys: ['spaceAfterPt'] })
    expect(applyTableStyleDefaults<ParagraphFormat>(resolved, own, { spaceAfterPt: 0, spaceBeforePt: 0 })).toEqual({
      spaceAfterPt: 0,
      spaceBeforePt: 6,
    })
  })
})

describe('paragraphs', () => {
  // The indent of 36 shows whether a paragraph's own value replaced the inherited one, and the
  // size of 11 is the measure for indents in characters.
  const styles = [
    style('Normal', { name: 'normal', paragraphFormat: { leftIndentPt: 36 }, textFormat: { fontSizePt: 11 } }),
  ]
  // A value of 100 for lines comes out as 12 points. Two characters are 2 × 11 = 22 points and
  // replace the inherited 36, but 0 characters leave the 18 points set beside them. Automatic
  // spacing gives 14 even where 3 is set.
  it.each<[string, Partial<ParagraphBlock>, Partial<ParagraphFormat>]>([
    ['a character style as theirs counts for nothing', { styleId: 'gone' }, { leftIndentPt: 36 }],
    ['lines before are points', { format: { __spaceBeforeLines: 100 } }, { spaceBeforePt: 12 }],
    ['automatic spacing wins', { format: { autoSpaceAfter: true, spaceAfterPt: 3 } }, { spaceAfterPt: 14 }],
    ['indents in characters follow the normal size', { format: { __leftIndentChars: 2 } }, { leftIndentPt: 22 }],
    ['none of them leave the points', { format: { __leftIndentChars: 0, leftIndentPt: 18 } }, { leftIndentPt: 18 }],
    ['those of the first line follow its text', { format: { __firstLineIndentChars: 2 } }, { firstLineIndentPt: 22 }],
  ])('%s', (_, more, expected) => {
    expect(formatOf(styles, more)).toMatchObject(expected)
  })

  // A level without a list still takes away the 36 points inherited from Normal.
  it('leave the indents of a list that they left', () => {
    expect(formatOf(styles, { format: { listLevel: 0 } }).leftIndentPt).toBeUndefined()
  })

  it('find the next tab stop: own, hanging indent, default', () => {
    const format: ParagraphFormat = {
      tabStops: [{ positionPt: 50, alignment: 'left' }],
      leftIndentPt: 20,
      firstLineIndentPt: -20,
    }
    // From 10, the paragraph's own stop at 50 wins, although the hanging indent at 20 is nearer. A
    // stop at the very place doesn't count: 50 leads to 72 and 72 to 108, both multiples of 36.
    expect([10, 50, 72].map((at) => nextTabStop(format, at, 36).positionPt)).toEqual([50, 72, 108])
    // Without stops of its own, the hanging indent at 20 comes before the default at 36.
    expect(nextTabStop({ ...format, tabStops: [] }, 0, 36).positionPt).toBe(20)
  })
})

describe('table regions', () => {
  // Four rows leave room for a header and for both row bands, and this style has a look for each
  // of them.
  const table = (more: Partial<TableBlock> = {}): TableBlock => ({
    id: 't',
    type: 'table',
    rows: Array.from({ length: 4 }, (_, i) => ({ id: `r${i}`, cells: [] })),
    styleId: 'MediumShading1Accent1',
    ...more,
  })
  const headerRow = { id: 'h', cells: [], isHeader: true }
  // The cell is in the first of three columns, yet no case expects firstColumn or a column band:
  // without styleOptions, only the header row and the row bands are on.
  const regions = (row: number, more?: Partial<TableBlock>) =>
    conditionalRegionsForCell(defaultTableStyles(), table(more), row, {
      columnStart: 0,
      columnEnd: 0,
      columnCount: 3,
    }).map((region) => region.type)

  // Bands are counted after the header, so row 1 is in the first and row 2 in the second; with a
  // band size of 2, both are in the first. Given styleOptions replace the defaults as a whole:
  // naming only headerRow switches the bands off.
  it.each<[string, number, Partial<TableBlock>, string[]]>([
    ['the header row', 0, {}, ['firstRow']],
    ['a second row that is repeated with it', 1, { rows: [headerRow, headerRow] }, ['firstRow']],
    ['the first band after it', 1, {}, ['band1Horizontal']],
    ['the second', 2, {}, ['band2Horizontal']],
    ['wider bands', 2, { rowBandSize: 2 }, ['band1Horizontal']],
    ['bands switched off', 1, { styleOptions: { headerRow: true } }, []],
    ['no style, none marked as default', 0, { styleId: undefined }, []],
  ])('%s', (_, row, more, expected) => {
    expect(regions(row, more)).toEqual(expected)
  })
})

it('starts a document with what the pickers offer', () => {
  const blank = createBlankDocument('Letter')
  // Index 2 is the outline list, and its ninth level is indented by 36 × 9 = 324 points.
  expect(blank.numberingDefinitions[2]!.levels[8]).toMatchObject({
    levelText: '%1.%2.%3.%4.%5.%6.%7.%8.%9.',
    leftIndentPt: 324,
  })
  // Seven bullets, nine numberings and three multilevel lists.
  expect(numberingPresets().map((preset) => preset.id)).toHaveLength(19)
  // Index 9 is the third numbering after the seven bullets, "(#)"; level 1 fills in "%2". A preset
  // added before it moves the index.
  expect(numberingPresets()[9]!.levels[1]!.levelText).toBe('(%2)')
})
