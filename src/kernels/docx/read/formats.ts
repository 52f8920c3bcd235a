/*
 * Translates the formatting elements of runs, paragraphs and styles into the model's format
 * records. Small readers for colours, fonts, line heights, tabs, borders and effects feed two main
 * ones, readTextFormat and readParagraphFormat. What an element does not say is left out, while an
 * explicit "off", "none" or "auto" is kept, so that it can override a style. Style formats are
 * built on the direct text format, with members added for complex scripts.
 */
import { EMU_PER_POINT } from '@/ooxml'
import {
  type EffectColor,
  HIGHLIGHTS,
  type LineHeightRule,
  type ParagraphBorder,
  type ParagraphFormat,
  type TabStop,
  type TextFormat,
} from '@/word/model'
import {
  childOf,
  childrenNamed,
  isOn,
  numberOf,
  shareOf,
  pointsOf,
  switchOf,
  valueOf,
  type XmlElement,
} from '../xml/element'
import { themeColor, themeFont, type WordTheme } from './theme'

/** Only the members that are set. */
export function defined<T extends object>(record: T): T {
  const kept: Record<string, unknown> = {}
  // Just undefined is dropped. False, 0 and an empty string stay, since they are settings that may
  // override a style.
  for (const key in record) if (record[key] !== undefined) kept[key] = record[key]
  return kept as T
}

/** A colour attribute with the theme's colour in its place where one is named. */
export function readColor(
  theme: WordTheme,
  element: XmlElement | undefined,
  names: readonly [value: string, theme: string] = ['w:val', 'w:themeColor'],
): string | undefined {
  const value = element?.attributes[names[0]]
  // Six literal hex digits win even where a theme colour is named beside them. The theme is asked
  // when the value is absent or is something else, such as "auto".
  if (value && /^[0-9a-f]{6}$/i.test(value)) return value.toUpperCase()
  const slot = element?.attributes[names[1]]
  return slot ? themeColor(theme, slot) : undefined
}

/** The fill of a `w:shd` element. Patterns show as their mixture of both colours. */
export function readShading(theme: WordTheme, element: XmlElement | undefined): string | undefined {
  if (!element) return undefined
  const fill = readColor(theme, element, ['w:fill', 'w:themeFill'])
  const pattern = element.attributes['w:val']
  // "solid" counts as 100 percent and "pct25" as 25. Other patterns, such as stripes, count as 0
  // and show the fill alone.
  const percent = pattern === 'solid' ? 100 : Number(/^pct(\d+)$/.exec(pattern ?? '')?.[1] ?? 0)
  if (!percent) return fill
  const front = readColor(theme, element, ['w:color', 'w:themeColor']) ?? '000000'
  // The pattern's colour defaults to black and the ground to white. With "pct25" and no colours,
  // each channel is 0 * 0.25 + 255 * 0.75 = 191.25, rounded to 191, which gives BFBFBF.
  return mix(front, fill ?? 'FFFFFF', percent / 100)
}

/** That of text; "auto" where it says that there is none, whatever its style has. */
function readGround(theme: WordTheme, element: XmlElement | undefined): string | undefined {
  // "auto" is returned only where no colour came out, so a pattern over an automatic fill still
  // gives its mixture.
  return readShading(theme, element) ?? (element?.attributes['w:fill'] === 'auto' ? 'auto' : undefined)
}

function mix(front: string, back: string, share: number): string {
  // Mixes red, green and blue separately. Padding keeps two digits per channel, so that 5 becomes
  // "05" and the result stays six digits long.
  return [0, 2, 4]
    .map((at) => {
      const [a, b] = [front, back].map((hex) => parseInt(hex.slice(at, at + 2), 16)) as [number, number]
      return Math.round(a * share + b * (1 - share))
        .toString(16)
        .toUpperCase()
        .padStart(2, '0')
    })
    .join('')
}

const FONT_SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const
const THEME_SLOTS = { ascii: 'w:asciiTheme', hAnsi: 'w:hAnsiTheme', eastAsia: 'w:eastAsiaTheme', cs: 'w:cstheme' }

function readFonts(theme: WordTheme, fonts: XmlElement | undefined): TextFormat {
  if (!fonts) return {}
  const slots: Record<string, string> = {}
  for (const slot of FONT_SLOTS) {
    // A theme font goes before a face named for the same slot.
    const face = themeFont(theme, fonts.attributes[THEME_SLOTS[slot]]) ?? fonts.attributes[`w:${slot}`]
    if (face) slots[slot] = face
  }
  // The plain family is the first slot filled, in the order of FONT_SLOTS. With just eastAsia and
  // cs set, it is the one for eastAsia.
  const family = FONT_SLOTS.map((slot) => slots[slot]).find((face) => face !== undefined)
  const hint = fonts.attributes['w:hint']
  return {
    ...(family !== undefined && { fontFamily: family, fontSlots: slots }),
    ...(hint && hint !== 'default' && { fontHint: hint }),
  }
}

/** The text format of a style, which holds for text in both directions. */
export function readStyleTextFormat(theme: WordTheme, element: XmlElement | undefined): TextFormat {
  const format = readTextFormat(theme, element)
  // Sizes are stored in half points, hence the divisor: a value of 28 is 14 points.
  const complexSize = element && pointsOf(valueOf(element, 'w:szCs'), 2)
  const own = (plain: string, complex: string) => {
    const [one, other] = [switchOf(element, plain), switchOf(element, complex)]
    // Equal switches need no member of their own. Where they differ, the complex one is kept, or
    // "inherit" if it is not set. Bold on with no w:bCs gives "inherit"; w:bCs on alone gives
    // true; both on give undefined.
    return one === other ? undefined : (other ?? 'inherit')
  }
  // For text from right to left the plain members already hold the complex values, so repeating
  // them would be of no use.
  const isComplex = format.rightToLeft === true
  return defined<TextFormat>({
    ...format,
    __complexFontSizePt: complexSize === format.fontSizePt ? undefined : complexSize,
    __complexBold: isComplex ? undefined : own('w:b', 'w:bCs'),
    __complexItalic: isComplex ? undefined : own('w:i', 'w:iCs'),
  })
}

/** Direct formatting of a run: `w:rPr` and what stands for it in styles and lists. */
export function readTextFormat(theme: WordTheme, element: XmlElement | undefined): TextFormat {
  if (!element || element.children.length === 0) return {}
  // Runs marked as right-to-left or complex script take their bold, italic and size from the
  // elements with "Cs" in their names.
  const isComplex = switchOf(element, 'w:rtl') || switchOf(element, 'w:cs')
  // There is no fallback between the two: a complex run with w:b alone leaves bold unset. The size
  // below differs, as it falls back from w:szCs to w:sz.
  const either = (plain: string, complex: string) => switchOf(element, isComplex ? complex : plain)
  const size = (name: string) => pointsOf(valueOf(element, name), 2)
  // A value other than the two positions, such as "baseline", sets both members to false and so
  // lifts what a style has raised. No element leaves both unset.
  const align = valueOf(element, 'w:vertAlign')
  const language = childOf(element, 'w:lang')
  const underline = childOf(element, 'w:u')
  // An element without a usable colour becomes "auto" instead of being dropped, so that it can
  // override a coloured style.
  const color = childOf(element, 'w:color')
  // Names not in HIGHLIGHTS are dropped, except "none", which is kept to take a highlight away.
  const highlight = valueOf(element, 'w:highlight')
  return defined<TextFormat>({
    ...readFonts(theme, childOf(element, 'w:rFonts')),
    fontSizePt: (isComplex ? size('w:szCs') : undefined) ?? size('w:sz'),
    bold: either('w:b', 'w:bCs'),
    italic: either('w:i', 'w:iCs'),
    // A colour alone draws no line.
    underline: underline && (underline.attributes['w:val'] ?? 'none'),
    underlineColor: readColor(theme, underline, ['w:color', 'w:themeColor']),
    strikethrough: switchOf(element, 'w:strike'),
    doubleStrikethrough: switchOf(element, 'w:dstrike'),
    allCaps: switchOf(element, 'w:caps'),
    smallCaps: switchOf(element, 'w:smallCaps'),
    hidden: switchOf(element, 'w:vanish'),
    superscript: align === 'superscript' || (align ? false : undefined),
    subscript: align === 'subscript' || (align ? false : undefined),
    rightToLeft: switchOf(element, 'w:rtl'),
    color: color && (readColor(theme, color) ?? 'auto'),
    highlight: highlight && (HIGHLIGHTS[highlight] ?? (highlight === 'none' ? 'none' : undefined)),
    shading: readGround(theme, childOf(element, 'w:shd')),
    baselineOffsetPt: size('w:position'),
    characterSpacingPt: pointsOf(valueOf(element, 'w:spacing')),
    characterScalePercent: numberOf(valueOf(element, 'w:w')?.replace('%', '')),
    kerningMinPt: size('w:kern'),
    language: language?.attributes['w:val'],
    __eastAsianLanguage: language?.attributes['w:eastAsia'],
    characterStyleId: valueOf(element, 'w:rStyle'),
    effects: readEffects(element),
  })
}

/**
 * Run properties that readTextFormat does not read. A new member of the text format that covers
 * one of them calls for a change here too.
 */
const BEYOND_FORMAT: ReadonlySet<string> = new Set(
  'w:outline w:shadow w:emboss w:imprint w:effect w:bdr w:fitText w:em w:eastAsianLayout w:specVanish'.split(' '),
)

/** Whether a run's properties say what no record holds, such as a frame or the name of a theme's colour. */
export const saysMoreThanFormat = ({ children }: XmlElement): boolean =>
  children.some(
    ({ name, attributes }) => BEYOND_FORMAT.has(name) || Object.keys(attributes).some((key) => /theme/i.test(key)),
  )

/** A run's properties for another place: without changes recorded there. Nothing where they need prefixes of their part. */
export function ownRunProperties(xml: string): string | undefined {
  // Works on the text, without parsing. The first pattern is greedy, so it takes the recorded
  // change with all properties inside it; the second takes the empty marks of insertion and
  // deletion.
  const own = xml.replace(/<w:rPrChange\b[\s\S]*<\/w:rPrChange>/, '').replaceAll(/<w:(?:ins|del)\b[^>]*\/>/g, '')
  // Tags with a prefix other than w or w14 would have no declaration elsewhere, so one such tag
  // gives up the whole text.
  return /<(?!\/?w(?:14)?:)/.test(own) ? undefined : own
}

/**
 * Converts lengths from EMU to points: 12700 is 1 point, and text without a number stays
 * undefined.
 */
const emuPoints = (text: string | undefined) => {
  const value = numberOf(text)
  return value === undefined ? undefined : value / EMU_PER_POINT
}

function readEffectColor(holder: XmlElement | undefined): EffectColor | undefined {
  // A literal colour goes before a scheme colour. They end in different members, value and theme,
  // and the theme is not resolved here.
  const color = childOf(holder, 'w14:srgbClr') ?? childOf(holder, 'w14:schemeClr')
  if (!color) return undefined
  const part = (name: string) => shareOf(valueOfW14(color, name))
  // Kept apart because it is turned round below: an alpha of 0.4 becomes an opacity of 0.6, while
  // no alpha leaves the opacity unset.
  const alpha = part('alpha')
  return defined<EffectColor>({
    ...(color.name === 'w14:srgbClr' ? { value: color.attributes['w14:val'] } : { theme: color.attributes['w14:val'] }),
    lumMod: part('lumMod'),
    lumOff: part('lumOff'),
    shade: part('shade'),
    tint: part('tint'),
    // The attribute counts transparency, not opacity.
    opacity: alpha === undefined ? undefined : 1 - alpha,
  })
}

const valueOfW14 = (element: XmlElement, name: string) => childOf(element, `w14:${name}`)?.attributes['w14:val']

/**
 * Reads the paint of a text fill or an outline. No holder gives undefined, but one without known
 * paint gives an empty record, which still counts as an effect.
 */
function readPaint(holder: XmlElement | undefined) {
  if (!holder) return undefined
  const gradient = childOf(holder, 'w14:gradFill')
  // Positions are thousandths of a percent, so 50000 is 50. A stop without a readable colour stays
  // with an empty one, which keeps the number and order of stops.
  const stops = childrenNamed(childOf(gradient, 'w14:gsLst'), 'w14:gs').map((stop) => ({
    positionPercent: (numberOf(stop.attributes['w14:pos']) ?? 0) / 1000,
    color: readEffectColor(stop) ?? {},
  }))
  // Angles are counted in 60000ths of a degree: 5400000 is 90.
  const angle = numberOf(childOf(gradient, 'w14:lin')?.attributes['w14:ang'])
  return defined({
    none: childOf(holder, 'w14:noFill') ? true : undefined,
    color: readEffectColor(childOf(holder, 'w14:solidFill')),
    gradient: gradient && { ...(angle !== undefined && { angle: angle / 60_000 }), stops },
  })
}

function readEffects(element: XmlElement): TextFormat['effects'] {
  // Runs without any w14 child leave at once, before the lookups below.
  if (!element.children.some((child) => child.name.startsWith('w14:'))) return undefined
  const outline = childOf(element, 'w14:textOutline')
  const glow = childOf(element, 'w14:glow')
  const shadow = childOf(element, 'w14:shadow')
  const reflection = childOf(element, 'w14:reflection')
  // Absent numbers are treated by their use. A glow's radius, a shadow's angle and a reflection's
  // end become 0, widths and blurs stay undefined, and a reflection's distance of 0 is dropped
  // like an absent one.
  const effects = defined({
    fill: readPaint(childOf(element, 'w14:textFill')),
    outline: outline && { ...readPaint(outline), widthPt: emuPoints(outline.attributes['w14:w']) },
    glow: glow && { radiusPt: emuPoints(glow.attributes['w14:rad']) ?? 0, color: readEffectColor(glow) },
    shadow:
      shadow &&
      defined({
        blurPt: emuPoints(shadow.attributes['w14:blurRad']),
        distancePt: emuPoints(shadow.attributes['w14:dist']),
        angleDeg: (numberOf(shadow.attributes['w14:dir']) ?? 0) / 60_000,
        color: readEffectColor(shadow),
      }),
    reflection:
      reflection &&
      defined({
        blurPt: emuPoints(reflection.attributes['w14:blurRad']),
        distancePt: emuPoints(reflection.attributes['w14:dist']) || undefined,
        startOpacity: shareOf(reflection.attributes['w14:stA']),
        endPercent: (numberOf(reflection.attributes['w14:endPos']) ?? 0) / 1000,
      }),
  })
  // Other w14 children, such as ligatures, pass the check at the top but fill nothing, so no empty
  // record is returned.
  return Object.keys(effects).length > 0 ? effects : undefined
}

/**
 * Names of alignments that differ from the model's. Values without an entry, such as "center", are
 * used as they are.
 */
const ALIGNMENTS: Readonly<Record<string, string>> = { start: 'left', end: 'right', both: 'justify' }

/** The stricter dialect names sides by where lines begin and end. */
export const SIDES_OF_LINE: Readonly<Record<string, string>> = { start: 'left', end: 'right' }

export function readTabStops(element: XmlElement | undefined): readonly TabStop[] | undefined {
  if (!element) return undefined
  // An empty element gives an empty list, unlike no element, which gives undefined. The old value
  // "num" becomes "left", and "clear" passes through as an alignment, so the entry that removes an
  // inherited stop is kept.
  return childrenNamed(element, 'w:tab').map(({ attributes }) => {
    const value = attributes['w:val'] ?? 'left'
    const leader = attributes['w:leader']
    return {
      positionPt: pointsOf(attributes['w:pos']) ?? 0,
      alignment: (value === 'num' ? 'left' : (SIDES_OF_LINE[value] ?? value)) as TabStop['alignment'],
      ...(leader && leader !== 'none' && { leader }),
    }
  })
}

/** What `w:spacing` says about the height of lines. */
function readLineHeight(spacing: XmlElement | undefined): { lineSpacing?: number; rule?: LineHeightRule } {
  // Without w:line nothing is returned, even where a rule is named.
  const line = spacing?.attributes['w:line']
  if (line === undefined) return {}
  const rule = spacing!.attributes['w:lineRule'] ?? 'auto'
  const points = pointsOf(line) ?? 0
  // Under "auto" the value counts 240ths of a line. Read as points it is 20 times smaller, so
  // dividing by 12 gives lines: 360 is 18 points and 1.5 lines. Rounding keeps four decimals, so
  // 259 becomes 1.0792.
  if (rule === 'auto') return { lineSpacing: Math.round((points / 12) * 1e4) / 1e4 }
  // Rules other than "exact" are treated as a minimum, and a negative height is used without its
  // sign.
  return { rule: { rule: rule === 'exact' ? 'exact' : 'atLeast', pt: Math.abs(points) } }
}

/**
 * Line height rules and borders stand beside the format and are present only where the element
 * gives them.
 */
export interface ReadParagraphFormat {
  readonly format: ParagraphFormat
  readonly lineHeightRule?: LineHeightRule
  readonly borders?: readonly ParagraphBorder[]
}

/** Direct formatting of a paragraph: `w:pPr` and what stands for it in styles and lists. */
export function readParagraphFormat(theme: WordTheme, element: XmlElement | undefined): ReadParagraphFormat {
  // An absent and an empty element give the same result, a format without members.
  if (!element || element.children.length === 0) return { format: {} }
  const indent = childOf(element, 'w:ind')?.attributes ?? {}
  const spacing = childOf(element, 'w:spacing')
  const space = spacing?.attributes ?? {}
  const { lineSpacing, rule } = readLineHeight(spacing)
  const alignment = valueOf(element, 'w:jc')
  const rightToLeft = switchOf(element, 'w:bidi')
  // Keeps three states apart: not set, on and off.
  const automatic = (value: string | undefined) => (value === undefined ? undefined : isOn(value))
  // A hanging indent is a negative first line and wins over w:firstLine. A hanging value of 360 is
  // 18 points and gives -18.
  const hanging = pointsOf(indent['w:hanging'])
  // Indents in characters are stored in hundredths, so 150 is 1.5 characters. They are kept beside
  // those in points, not turned into them.
  const characters = (value: string | undefined) => {
    const hundredths = numberOf(value)
    return hundredths === undefined ? undefined : hundredths / 100
  }
  const hangingChars = characters(indent['w:hangingChars'])
  // Borders do not take part in the format below and are returned next to it.
  const borders = readParagraphBorders(childOf(element, 'w:pBdr'))
  // For indents the names "left" and "right" go before "start" and "end" where both are present.
  // Unlike the alignment, they are not swapped for text from right to left.
  const format = defined<ParagraphFormat>({
    alignment: alignment && physicalAlignment(alignment, rightToLeft),
    leftIndentPt: pointsOf(indent['w:left'] ?? indent['w:start']),
    rightIndentPt: pointsOf(indent['w:right'] ?? indent['w:end']),
    firstLineIndentPt: hanging !== undefined ? -hanging : pointsOf(indent['w:firstLine']),
    __leftIndentChars: characters(indent['w:leftChars'] ?? indent['w:startChars']),
    __rightIndentChars: characters(indent['w:rightChars'] ?? indent['w:endChars']),
    __firstLineIndentChars: hangingChars !== undefined ? -hangingChars : characters(indent['w:firstLineChars']),
    spaceBeforePt: pointsOf(space['w:before']),
    spaceAfterPt: pointsOf(space['w:after']),
    __spaceBeforeLines: numberOf(space['w:beforeLines']),
    __spaceAfterLines: numberOf(space['w:afterLines']),
    autoSpaceBefore: automatic(space['w:beforeAutospacing']),
    autoSpaceAfter: automatic(space['w:afterAutospacing']),
    lineSpacing,
    keepWithNext: switchOf(element, 'w:keepNext'),
    keepLinesTogether: switchOf(element, 'w:keepLines'),
    pageBreakBefore: switchOf(element, 'w:pageBreakBefore'),
    widowControl: switchOf(element, 'w:widowControl'),
    contextualSpacing: switchOf(element, 'w:contextualSpacing'),
    suppressLineNumbers: switchOf(element, 'w:suppressLineNumbers'),
    kinsoku: switchOf(element, 'w:kinsoku'),
    rightToLeft,
    autoSpaceDE: switchOf(element, 'w:autoSpaceDE'),
    autoSpaceDN: switchOf(element, 'w:autoSpaceDN'),
    shading: readGround(theme, childOf(element, 'w:shd')),
    tabStops: readTabStops(childOf(element, 'w:tabs')),
    __snapToGrid: switchOf(element, 'w:snapToGrid'),
    __overflowPunctuation: switchOf(element, 'w:overflowPunct'),
    __wordWrap: switchOf(element, 'w:wordWrap'),
    __suppressAutoHyphens: switchOf(element, 'w:suppressAutoHyphens'),
  })
  // The line spacing factor is inside the format, while an exact or minimum height goes out as a
  // rule. readLineHeight gives at most one of them.
  return { format, ...(rule && { lineHeightRule: rule }), ...(borders && { borders }) }
}

/** In text from right to left, "left" and "start" mean the side where lines begin. */
function physicalAlignment(value: string, rightToLeft: boolean | undefined): string {
  const alignment = ALIGNMENTS[value] ?? value
  if (!rightToLeft) return alignment
  // Names are mapped first and sides swapped after, so "start" becomes "left" and then "right" in
  // text from right to left. Centred and justified text is not changed.
  return alignment === 'left' ? 'right' : alignment === 'right' ? 'left' : alignment
}

/**
 * Both spellings of a side lead to the same one. Elements not listed, such as w:bar, are skipped.
 */
const SIDES: Readonly<Record<string, ParagraphBorder['side']>> = {
  'w:top': 'top',
  'w:bottom': 'bottom',
  'w:left': 'left',
  'w:start': 'left',
  'w:right': 'right',
  'w:end': 'right',
  'w:between': 'between',
}

function readParagraphBorders(element: XmlElement | undefined): readonly ParagraphBorder[] | undefined {
  if (!element) return undefined
  // An empty element gives an empty list, so "no borders here" differs from "nothing said". A
  // border without a value counts as "none".
  return element.children.flatMap(({ name, attributes }): ParagraphBorder[] => {
    const side = SIDES[name]
    if (!side) return []
    return [
      defined<ParagraphBorder>({
        side,
        val: attributes['w:val'] ?? 'none',
        sz: numberOf(attributes['w:sz']),
        space: numberOf(attributes['w:space']),
        color: attributes['w:color'],
        themeColor: attributes['w:themeColor'],
        themeTint: attributes['w:themeTint'],
        themeShade: attributes['w:themeShade'],
      }),
    ]
  })
}
