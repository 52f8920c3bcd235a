/*
 * Describes, with ranges and short texts, the formats of letters and paragraphs that an AI caller
 * can give. Small pieces go into larger ones: colours into paint, paint into the effects, and the
 * effects and font slots into the fields of text. The constants are built from top to bottom when
 * the module loads, so a piece has to stand above whatever uses it. Both exported format maps hold
 * bare fields and not a finished record, which leaves the wrapping to their users. Where fieldsOf
 * is given a type of the model, the map is written against that type.
 */
import type { AiSchemaRecord } from '@/core/ai'
import {
  type EffectColor,
  type FontSlots,
  HIGHLIGHTS,
  type LineHeightRule,
  type ParagraphFormat,
  type TextEffects,
  type TextFormat,
} from '@/word/model'
import {
  fieldsOf,
  flag,
  hexColor,
  languageTag,
  listOf,
  MOST_POINTS,
  name,
  number,
  oneOf,
  points,
  record,
  shared,
  text,
  whole,
} from './schemas'

/**
 * A fraction, not a percentage: half opacity is 0.5 here, while a gradient stop halfway along has
 * a positionPercent of 50.
 */
const share = (description: string) => number(description, 0, 1)

/**
 * Without "as const" the spread into oneOf would pass plain strings, and the single names would be
 * lost to the type.
 */
const THEME = ['accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6', 'tx1', 'bg1', 'tx2', 'bg2'] as const
/**
 * Carries just a name and a description; the fields are in effectColorDefinition, so the places
 * that use a colour needn't repeat them.
 */
const effectColor = shared('effectColor', 'Colour.')
/**
 * lumMod is a factor and may go above 1, up to 10, and lumOff is added and may be negative, so
 * neither of them can use share.
 */
export const effectColorDefinition = record(
  fieldsOf<EffectColor>()(
    {
      value: hexColor('Six hexadecimal digits.'),
      theme: oneOf('A colour of the theme, in the place of value.', ...THEME),
      opacity: share('1 covers what is behind it.'),
      lumMod: number('Factor of its lightness.', 0, 10),
      lumOff: number('Added to its lightness.', -1, 1),
      shade: share('How much of it stays beside black.'),
      tint: share('How much of it stays beside white.'),
    },
    {},
  ),
)
/**
 * Kept as bare fields because fill takes them as they are, while outline spreads them beside its
 * own width. A gradient needs its stops, at least two of them, but can go without an angle.
 */
const paint = {
  color: effectColor,
  gradient: record(
    {
      angle: number('Degrees.', 0, 360),
      stops: listOf(
        record({ positionPercent: number('Place.', 0, 100), color: effectColor }, ['positionPercent', 'color']),
        'Colours along the way.',
        2,
      ),
    },
    ['stops'],
    'In the place of one colour.',
  ),
  none: flag('No colour at all.'),
}
/**
 * Spread into both shadow and reflection. The 0 is the lower bound: neither length can be
 * negative.
 */
const distances = { blurPt: points('Softness', 0), distancePt: points('Distance', 0) }
/**
 * Glow alone insists on a field, its radius; the other effects may come with any part of their
 * fields.
 */
const effects = fieldsOf<TextEffects>()(
  {
    fill: record(paint, [], 'Inside of the letters.'),
    outline: record({ widthPt: points('Width', 0), ...paint }, [], 'Line round the letters.'),
    glow: record({ radiusPt: points('Width', 0), color: effectColor }, ['radiusPt'], 'Glow.'),
    shadow: record({ ...distances, angleDeg: number('Degrees.', 0, 360), color: effectColor }, [], 'Shadow.'),
    reflection: record(
      { ...distances, startOpacity: share('Where it begins.'), endPercent: number('How much is seen.', 0, 100) },
      [],
      'Reflection.',
    ),
  },
  {},
)

/**
 * Bare fields again; textFormatFields makes the record of them and adds the description.
 */
const fontSlots = fieldsOf<FontSlots>()(
  {
    ascii: name('Latin letters.'),
    hAnsi: name('Other Western letters.'),
    eastAsia: name('East Asian letters.'),
    cs: name('Arabic, Hebrew, Thai and the like.'),
  },
  {},
)

/**
 * The pattern for highlight is put together from the keys of HIGHLIGHTS, so a new colour there is
 * accepted here without a change. The keys go in unescaped and must therefore hold no signs that
 * mean something in a regular expression. The anchors make the whole text count: "FFFF00" and
 * "none" match, "#FFFF00" doesn't. Points without a second argument may be negative, which
 * baselineOffsetPt needs for lowered letters. fontHint gets a reason instead of a schema, as
 * callers aren't offered it.
 */
export const textFormatFields: Readonly<Record<string, AiSchemaRecord>> = fieldsOf<TextFormat>()(
  {
    fontFamily: name('Font.'),
    fontSlots: record(fontSlots, [], 'Fonts for single scripts, in the place of fontFamily.'),
    fontSizePt: number('Size in points.', 1, 1638),
    bold: flag('Bold.'),
    italic: flag('Italic.'),
    underline: oneOf('Line below.', 'none', 'single', 'double', 'thick', 'dotted', 'dash', 'wave', 'words'),
    underlineColor: hexColor('Its colour.'),
    strikethrough: flag('Line through.'),
    doubleStrikethrough: flag('Two lines through.'),
    allCaps: flag('Capital letters.'),
    smallCaps: flag('Small capitals.'),
    hidden: flag('Hidden text.'),
    superscript: flag('Raised and small.'),
    subscript: flag('Lowered and small.'),
    baselineOffsetPt: points('Raised, or lowered when negative'),
    color: hexColor('Six hexadecimal digits.'),
    highlight: text('Marker colour, such as "yellow" or "lightGray", or six hexadecimal digits.', {
      pattern: `^(?:[0-9a-fA-F]{6}|none|${Object.keys(HIGHLIGHTS).join('|')})$`,
    }),
    shading: hexColor('Background of the letters.'),
    characterSpacingPt: points('Space between letters'),
    characterScalePercent: whole('Width of the letters in percent.', 1, 600),
    kerningMinPt: number('Letters of this size and above are kerned.', 0, 1638),
    rightToLeft: flag('Runs from right to left.'),
    language: languageTag,
    characterStyleId: text('Character style.'),
    effects: record(effects, [], 'Effects of the letters; all of them at once.'),
  },
  { fontHint: 'Follows from the letters.' },
)

/**
 * Adds three fields to the model's paragraph format, so that the map below can be checked against
 * one type that has them all.
 */
type ParagraphFields = ParagraphFormat & {
  readonly styleId?: string
  readonly outlineLevel?: number
  readonly lineHeightRule?: LineHeightRule
}

/**
 * Indents have no lower bound of 0, so a hanging first line can be -18, while the spaces before
 * and after start at 0. Line height has two forms: lineSpacing 1.5 is a multiple, whereas
 * lineHeightRule needs both its kind and its points, such as "exact" with 14. The list of tab
 * stops may be empty, unlike that of gradient stops. Levels count from 0, so 8 is the ninth.
 */
export const paragraphFormatFields: Readonly<Record<string, AiSchemaRecord>> = fieldsOf<ParagraphFields>()(
  {
    styleId: name('Paragraph style; context.get lists them.'),
    alignment: oneOf('Alignment.', 'left', 'center', 'right', 'justify', 'distribute'),
    leftIndentPt: points('Indent on the left'),
    rightIndentPt: points('Indent on the right'),
    firstLineIndentPt: points('Indent of the first line, negative for a hanging one'),
    spaceBeforePt: points('Space before', 0),
    spaceAfterPt: points('Space after', 0),
    autoSpaceBefore: flag('Leaves the space before to the program, as web pages do.'),
    autoSpaceAfter: flag('Leaves the space after to the program.'),
    lineSpacing: number('Multiple of single spacing.', 0.06, 132),
    lineHeightRule: record(
      { rule: oneOf('Kind.', 'exact', 'atLeast'), pt: number('Points.', 0.1, MOST_POINTS) },
      ['rule', 'pt'],
      'A fixed or least height of lines, in place of lineSpacing.',
    ),
    tabStops: listOf(
      record(
        {
          positionPt: points('Place from the left'),
          alignment: oneOf('Kind.', 'left', 'center', 'right', 'decimal', 'bar', 'clear'),
          leader: oneOf('What fills the gap.', 'none', 'dot', 'hyphen', 'underscore', 'heavy', 'middleDot'),
        },
        ['positionPt', 'alignment'],
      ),
      'Tab stops.',
      0,
    ),
    contextualSpacing: flag('No space between paragraphs of the same style.'),
    keepWithNext: flag('Stays on the page of the next paragraph.'),
    keepLinesTogether: flag('Never breaks across pages.'),
    pageBreakBefore: flag('Begins a page.'),
    widowControl: flag('Keeps single lines from standing alone.'),
    suppressLineNumbers: flag('Its lines are not counted.'),
    kinsoku: flag('Keeps certain East Asian signs from beginning or ending a line.'),
    autoSpaceDE: flag('Space between East Asian and Latin letters; on without it.'),
    autoSpaceDN: flag('Space between East Asian letters and digits; on without it.'),
    outlineLevel: whole('Level in the outline, from 0.', 0, 8),
    listType: oneOf(
      'Makes list entries, which join the list right above; null takes them out.',
      'bullet',
      'decimal',
      'multilevel',
    ),
    listLevel: whole('Level in the list, from 0.', 0, 8),
    rightToLeft: flag('Text runs from right to left.'),
    shading: hexColor('Background.'),
    borderPreset: oneOf('Border.', 'none', 'box', 'bottom', 'top-bottom', 'between'),
  },
  {},
)
