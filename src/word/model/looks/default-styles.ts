/*
 * Builds what a new document holds, with its paragraph styles, table styles and lists, and the
 * presets of the list picker. createBlankDocument puts the parts together; styles and lists are
 * built anew with each call, so a caller may change its own. What a paragraph style leaves out
 * comes from Normal by way of basedOn. Lists all start in builtInNumberingDefinition, and the
 * presets then replace single values of each level.
 */
import { NEW_THEME_COLORS } from '@/graphics/colour'
import type { WordDocument } from '../records/document'
import type { CssDeclarations, ParagraphFormat, TextFormat } from '../records/format'
import type { NumberingDefinition, NumberingLevel, TableStyleRegion, WordStyle, WordTableStyle } from '../records/style'
import { createParagraph } from '../text/text'

/**
 * The same names stand as plain text in defaultStyles, and createNewDocument looks them up there
 * to put Chinese fonts in their place. A name changed here has to change in both.
 */
export const NEW_THEME_FONTS = { major: 'Aptos Display', minor: 'Aptos' } as const

/** What a new document starts with. */
export function createBlankDocument(documentName: string): WordDocument {
  // These come out unmodified, like the presets of the picker. Only the copies that go into the
  // document are marked as modified.
  const numbering = [
    builtInNumberingDefinition('100', 'bullet', 'Standard bullets'),
    builtInNumberingDefinition('101', 'numbering', 'Standard numbering'),
    builtInNumberingDefinition('102', 'multilevel', 'Outline numbering'),
  ]
  // createNewDocument spreads this record and replaces its first section, some settings and the
  // text format of the style with the id Normal, so one section and that style have to be there.
  return {
    id: 'word-document',
    type: 'document',
    revision: 0,
    blocks: [createParagraph('word-paragraph-0')],
    sections: [{ id: 'word-section-0' }],
    themeColors: NEW_THEME_COLORS,
    themeFonts: NEW_THEME_FONTS,
    styles: defaultStyles(),
    numberingDefinitions: numbering.map((definition) => ({ ...definition, modified: true })),
    tableStyles: defaultTableStyles(),
    contentControls: [],
    comments: [],
    revisions: [],
    trackChanges: false,
    footnotes: [],
    endnotes: [],
    settings: { defaultTabStopPt: 36, compatibilityMode: 15 },
    metadata: { documentName, createdAt: Date.now(), importWarnings: [] },
  }
}

/**
 * Without "#", as the text formats here keep colours. The CSS of the table styles puts the sign
 * before it.
 */
const ACCENT = '156082'

/**
 * Heading 4, for example, sets 4 and 2 points of space itself but takes its line spacing, 278 /
 * 240 or about 1.16, from Normal. Title sets 1 so as not to inherit that.
 */
export function defaultStyles(): WordStyle[] {
  const heading = (spaceBeforePt: number, spaceAfterPt: number): ParagraphFormat => ({
    keepWithNext: true,
    keepLinesTogether: true,
    spaceBeforePt,
    spaceAfterPt,
  })
  // Every style gets a family and a size of its own here, so another font in Normal alone doesn't
  // reach the headings. `more` is spread last and could overrule both.
  const font = (fontSizePt: number, more: TextFormat = {}, fontFamily = 'Aptos'): TextFormat => ({
    fontFamily,
    fontSizePt,
    ...more,
  })
  const display = (fontSizePt: number, more?: TextFormat) => font(fontSizePt, more, 'Aptos Display')
  const accent = { color: ACCENT }
  // The id drops only the first space: "Heading 1" becomes Heading1, but a name with two spaces
  // would keep one. Normal gets no basedOn, which ends the chain. Without `followed`, as for
  // Normal and Quote, there is no nextStyleId.
  const style = (
    name: string,
    paragraphFormat: ParagraphFormat,
    textFormat: TextFormat,
    followed = true,
  ): WordStyle => ({
    id: name.replace(' ', ''),
    name,
    builtIn: true,
    quickStyle: true,
    ...(name !== 'Normal' && { basedOn: 'Normal' }),
    ...(followed && { nextStyleId: 'Normal' }),
    paragraphFormat,
    textFormat,
  })
  // The keys marked in Normal give way to the paragraphDefaults of a table style: with those
  // below, the 8 points after a paragraph become 0 in a table.
  return [
    {
      ...style('Normal', { spaceAfterPt: 8, lineSpacing: 278 / 240 }, font(12, { kerningMinPt: 1 }), false),
      // In tables their styles decide.
      __docxTableDefaultKeys: ['spaceAfterPt', 'lineSpacing'],
    },
    style('Title', { spaceAfterPt: 4, lineSpacing: 1 }, display(28)),
    style('Subtitle', { spaceAfterPt: 8 }, font(14, { color: '000000' })),
    style('Heading 1', heading(18, 4), display(20, accent)),
    style('Heading 2', heading(8, 4), display(16, accent)),
    style('Heading 3', heading(8, 4), font(14, accent)),
    style('Heading 4', heading(4, 2), font(12, { ...accent, italic: true })),
    style('Heading 5', heading(4, 2), font(12, accent)),
    style('Heading 6', heading(2, 0), font(12, { color: '000000', italic: true })),
    style(
      'Quote',
      { alignment: 'center', spaceBeforePt: 8, spaceAfterPt: 8 },
      font(12, { italic: true, color: '000000' }),
      false,
    ),
  ]
}

export function defaultTableStyles(): WordTableStyle[] {
  const grid = (color: string): CssDeclarations =>
    Object.fromEntries(['top', 'right', 'bottom', 'left'].map((side) => [`border-${side}`, `0.5pt solid #${color}`]))
  const band = (type: string, color: string): TableStyleRegion => ({
    type,
    cellCss: { 'background-color': `#${color}` },
  })
  const header = (fill: string): TableStyleRegion => ({
    ...band('firstRow', fill),
    textCss: { color: '#FFFFFF', 'font-weight': '700' },
  })
  // `cellCss` is spread after the padding and could replace it. `banded` adds only the sizes of
  // the bands; what they look like has to come in `regions`.
  const style = (
    id: string,
    name: string,
    cellCss: CssDeclarations,
    regions: readonly TableStyleRegion[] = [],
    banded = false,
  ): WordTableStyle => ({
    id,
    name,
    builtIn: true,
    quickStyle: true,
    tableCss: {},
    cellCss: { 'padding-left': '5.4pt', 'padding-right': '5.4pt', ...cellCss },
    paragraphDefaults: { spaceAfterPt: 0, lineSpacing: 1 },
    ...(banded && { bandSizes: { rows: 1, columns: 1 } }),
    ...(regions.length > 0 && { regions }),
  })
  const underlined: TableStyleRegion = {
    type: 'firstRow',
    cellCss: { 'border-bottom': '1.5pt solid #104862' },
    textCss: { color: '#104862', 'font-weight': '700' },
  }
  const below = { 'border-bottom': `0.5pt solid #${ACCENT}` }
  const strong = { 'font-weight': '700' }
  /** What total row, first and last column, and banded columns look like. */
  const options = (line: string, tint: string): TableStyleRegion[] => [
    band('band1Vertical', tint),
    { type: 'firstColumn', cellCss: {}, textCss: strong },
    { type: 'lastColumn', cellCss: {}, textCss: strong },
    { type: 'lastRow', cellCss: { 'border-top': `1.5pt solid #${line}` }, textCss: strong },
  ]
  // Rows and columns share one tint, and ACCENT goes to the line above the last row.
  const bands = [band('band1Horizontal', 'D0DFE6'), ...options(ACCENT, 'D0DFE6')]
  // Medium Shading 1 Accent 1 is the only one with a look for the second row band, and the tests
  // of the table regions count on it.
  return [
    style('TableNormal', 'No Style, Table Grid', grid('BFBFBF')),
    style('TableGrid', 'Table Grid', grid('7F7F7F')),
    style('LightShadingAccent1', 'Light Shading Accent 1', {}, [header(ACCENT), ...bands], true),
    {
      ...style('LightListAccent1', 'Light List Accent 1', below, [underlined, ...options('104862', 'D0DFE6')]),
      tableCss: below,
    },
    style(
      'MediumShading1Accent1',
      'Medium Shading 1 Accent 1',
      {},
      [header('104862'), ...bands, band('band2Horizontal', 'FFFFFF')],
      true,
    ),
    style('MediumGrid1Accent1', 'Medium Grid 1 Accent 1', grid(ACCENT), [header(ACCENT), ...bands], true),
    style(
      'LightShading',
      'Light Shading',
      {},
      [header('7F7F7F'), band('band1Horizontal', 'F2F2F2'), ...options('7F7F7F', 'F2F2F2')],
      true,
    ),
  ]
}

type NumberingKind = NumberingDefinition['kind']
type NumberingSource = NonNullable<NumberingDefinition['source']>

/**
 * Levels count from 0, but the placeholders in their texts from 1: level 0 is "%1".
 */
const LEVELS = [0, 1, 2, 3, 4, 5, 6, 7, 8]

/** Room for one more number, "10." at most, before the text, which would begin at the next tab stop without it. */
const WIDER_MARKER = 16

/**
 * Reads stepFormat and BULLETS, constants that are set further down, so a call while the module is
 * still loading above them would throw.
 */
export function builtInNumberingDefinition(
  id: string,
  kind: NumberingKind,
  name: string,
  source: NumberingSource = 'builtIn',
): NumberingDefinition {
  return {
    id,
    abstractId: id,
    name,
    kind,
    multiLevelType: kind === 'multilevel' ? 'multiLevel' : 'hybridMultilevel',
    levels: LEVELS.map((level): NumberingLevel => {
      // Level 2 of a multilevel list has its text at 108 points and hangs by 18 + 32 = 50, so its
      // marker starts at 58. In other lists it hangs by 18 and starts at 90. The tab stop equals
      // the left indent, which lines up the first line with those below it.
      const leftIndentPt = 36 * (level + 1)
      return {
        level,
        start: 1,
        format: kind === 'bullet' ? 'bullet' : kind === 'numbering' ? stepFormat(level) : 'decimal',
        levelText: builtInLevelText(kind, level),
        suffix: 'tab',
        alignment: 'left',
        leftIndentPt,
        hangingIndentPt: kind === 'multilevel' ? 18 + WIDER_MARKER * level : 18,
        tabStopPt: leftIndentPt,
        ...(kind === 'bullet' && { markerFontFamily: 'Symbol' }),
      }
    }),
    source,
    builtIn: source === 'builtIn',
    modified: false,
  }
}

/** Steps within steps are told apart: 1, a, i. */
const stepFormat = (level: number): string => ['decimal', 'lowerLetter', 'lowerRoman'][level % 3]!

/** Points within points are told apart, too. */
const BULLETS = '•◦▪'

/**
 * A placeholder such as "%2" stands for the number of the second level. Multilevel texts repeat
 * the levels above: level 2 gives "%1.%2.%3.".
 */
function builtInLevelText(kind: NumberingKind, level: number): string {
  // Level 3 starts again with the first bullet. The index counts UTF-16 units, so a marker that
  // takes two of them would be cut in half; the same holds for the markers of the presets.
  if (kind === 'bullet') return BULLETS[level % BULLETS.length]!
  if (kind === 'numbering') return `%${level + 1}.`
  return `${LEVELS.slice(0, level + 1)
    .map((one) => `%${one + 1}`)
    .join('.')}.`
}

/** The lists that the list picker offers beside those of the document. */
export function numberingPresets(): NumberingDefinition[] {
  // What `change` returns wins over the built-in level, and the rest, such as the left indent,
  // stays. The prefix keeps these ids apart from "100" to "102".
  const preset = (
    id: string,
    name: string,
    kind: NumberingKind,
    change: (level: number) => Partial<NumberingLevel> = () => ({}),
  ): NumberingDefinition => {
    const definition = builtInNumberingDefinition(`preset-${id}`, kind, name)
    return { ...definition, levels: definition.levels.map((level) => ({ ...level, ...change(level.level) })) }
  }
  // A single marker serves all nine levels, since any level % 1 is 0; three markers take turns.
  const bullet = (id: string, name: string, markers: string) =>
    preset(`bullet-${id}`, name, 'bullet', (level) => ({
      levelText: markers[level % markers.length],
      markerFontFamily: 'Aptos',
    }))
  // "decimal" takes turns by level with letters and Roman numerals, so level 1 of "Appendix #" is
  // "Appendix %2" in lower-case letters. Other formats hold for all levels.
  const number = (id: string, name: string, format: string, pattern: string) =>
    preset(`number-${id}`, name, 'numbering', (level) => ({
      format: format === 'decimal' ? stepFormat(level) : format,
      levelText: pattern.replace('#', `%${level + 1}`),
    }))
  // A test finds a preset by its place in this list. The last two set the hanging indent back to
  // 18, because their markers show one number or sign and don't grow with the level.
  return [
    bullet('filled', 'Filled circle', BULLETS),
    bullet('hollow', 'Hollow circle', '○'),
    bullet('square', 'Square', '▪'),
    bullet('diamond', 'Diamond', '◆'),
    bullet('arrow', 'Arrow', '➜'),
    bullet('dash', 'Dash', '–'),
    bullet('check', 'Check mark', '✓'),
    number('decimal-dot', '1. 2. 3.', 'decimal', '#.'),
    number('decimal-paren', '1) 2) 3)', 'decimal', '#)'),
    number('decimal-wrap', '(1) (2) (3)', 'decimal', '(#)'),
    number('lower-letter', 'a. b. c.', 'lowerLetter', '#.'),
    number('upper-letter', 'A. B. C.', 'upperLetter', '#.'),
    number('lower-roman', 'i. ii. iii.', 'lowerRoman', '#.'),
    number('upper-roman', 'I. II. III.', 'upperRoman', '#.'),
    number('appendix', 'Appendix 1', 'decimal', 'Appendix #'),
    number('article', 'Article I.', 'upperRoman', 'Article #.'),
    preset('multilevel-decimal', '1 · 1.1 · 1.1.1', 'multilevel'),
    preset('multilevel-mixed', '1 · a · i', 'multilevel', (level) => ({
      format: stepFormat(level),
      levelText: `%${level + 1})`,
      hangingIndentPt: 18,
    })),
    preset('multilevel-symbols', 'Diamond · Arrow · Square', 'multilevel', (level) => ({
      format: 'bullet',
      levelText: '◆➜▪'[level % 3],
      hangingIndentPt: 18,
      markerFontFamily: 'Aptos',
    })),
  ]
}
