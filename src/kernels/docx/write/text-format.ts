/*
 * Writes the character formatting of a `TextFormat` as WordprocessingML elements. Each entry of
 * `properties` names the elements it owns; its `of` picks the format values they depend on, and
 * its `write` builds their markup from the same format. The helpers above the table do the
 * conversions that need more than one step: fonts, highlighter names, colours, fills and effects.
 * `textRules` hands the table over together with the element order.
 */
import { EMU_PER_POINT } from '@/ooxml'
import { type EffectColor, type EffectGradient, HIGHLIGHTS, type TextEffects, type TextFormat } from '@/word/model'
import { ground, hex, type Property, type PropertyRules, tag, toggle, units, valueTag } from './property-table'

/**
 * Split at single spaces, so a doubled space would add an empty name. Every element that the table
 * below writes is listed, among others that it doesn't write, such as `w:bdr` and `w:em`.
 */
const ORDER =
  'w:ins w:del w:moveFrom w:moveTo w:rStyle w:rFonts w:b w:bCs w:i w:iCs w:caps w:smallCaps w:strike w:dstrike w:outline w:shadow w:emboss w:imprint w:noProof w:snapToGrid w:vanish w:webHidden w:color w:spacing w:w w:kern w:position w:sz w:szCs w:highlight w:u w:effect w:bdr w:shd w:fitText w:vertAlign w:rtl w:cs w:em w:lang w:eastAsianLayout w:specVanish w:oMath w14:glow w14:shadow w14:reflection w14:textOutline w14:textFill w14:scene3d w14:props3d w14:ligatures w14:numForm w14:numSpacing w14:stylisticSets w14:cntxtAlts w:rPrChange'.split(
    ' ',
  )

const switches: readonly [key: string, ...names: string[]][] = [
  ['allCaps', 'w:caps'],
  ['smallCaps', 'w:smallCaps'],
  ['strikethrough', 'w:strike'],
  ['doubleStrikethrough', 'w:dstrike'],
  ['hidden', 'w:vanish'],
  ['rightToLeft', 'w:rtl'],
]

/** The weight or slope of letters, which text from right to left may have of its own. */
function slanted(
  plain: 'bold' | 'italic',
  complex: '__complexBold' | '__complexItalic',
  ...[name, complexName]: [string, string]
): Property<TextFormat> {
  return {
    names: [name, complexName],
    of: (format) => [format[plain], format[complex]],
    // The complex value falls back to the plain one only when undefined: `bold: true` alone
    // toggles both `w:b` and `w:bCs` on. An explicit `false` keeps `w:bCs` off beside a bold
    // `w:b`, and 'inherit' writes no complex element.
    write({ [plain]: own, [complex]: other = own }) {
      return toggle(name, own) + (other === 'inherit' ? '' : toggle(complexName, other))
    },
  }
}

/**
 * Undefined means either no highlight or a colour without a highlighter name. The `w:shd` entry
 * relies on the second case to take the colour over.
 */
const highlightName = (color: string | undefined) => {
  if (color === undefined) return undefined
  if (color === 'none') return 'none'
  const wanted = hex(color)
  return Object.entries(HIGHLIGHTS).find(([, one]) => one === wanted)?.[0]
}

function fontAttributes({ fontFamily, fontSlots, fontHint }: TextFormat) {
  // Slots replace the family as a whole. A slot missing from `fontSlots` stays undefined and isn't
  // filled from `fontFamily`.
  const slots =
    fontSlots ??
    (fontFamily === undefined ? {} : { ascii: fontFamily, hAnsi: fontFamily, eastAsia: fontFamily, cs: fontFamily })
  return {
    'w:hint': fontHint,
    'w:ascii': slots.ascii,
    'w:hAnsi': slots.hAnsi,
    'w:eastAsia': slots.eastAsia,
    'w:cs': slots.cs,
  }
}

/**
 * Takes a share from 0 to 1, not a percentage: 0.5 becomes 50000.
 */
const percent = (share: number | undefined) => (share === undefined ? undefined : Math.round(share * 100_000))

function writeColor(color: EffectColor | undefined): string {
  if (!color) return ''
  // Opacity is turned round, because the `w14:alpha` of a colour counts transparency: an opacity
  // of 0.75 is written as 25000.
  const changes = [
    ['lumMod', color.lumMod],
    ['lumOff', color.lumOff],
    ['shade', color.shade],
    ['tint', color.tint],
    ['alpha', color.opacity === undefined ? undefined : 1 - color.opacity],
  ] as const
  const inner = changes.map(([name, value]) => tag(`w14:${name}`, { 'w14:val': percent(value) })).join('')
  const name = color.theme === undefined ? 'w14:srgbClr' : 'w14:schemeClr'
  // A theme colour wins over a plain value, and black stands in when neither gives a colour.
  return `<${name} w14:val="${color.theme ?? hex(color.value) ?? '000000'}">${inner}</${name}>`
}

function writePaint({
  color,
  gradient,
  none,
}: {
  color?: EffectColor
  gradient?: EffectGradient
  none?: boolean
}): string {
  // `none` wins over a gradient, and a gradient over a plain colour. With none of the three the
  // result is empty, so the enclosing element gets no paint.
  if (none) return '<w14:noFill/>'
  if (!gradient) return color ? `<w14:solidFill>${writeColor(color)}</w14:solidFill>` : ''
  // Stop positions are already percentages, hence the factor 1000 rather than `percent`: 50
  // becomes 50000.
  const stops = gradient.stops
    .map((stop) => `<w14:gs w14:pos="${Math.round(stop.positionPercent * 1000)}">${writeColor(stop.color)}</w14:gs>`)
    .join('')
  // Angles count in 60000ths of a degree: 90 degrees become 5400000.
  const angle = Math.round((gradient.angle ?? 0) * 60_000)
  return `<w14:gradFill><w14:gsLst>${stops}</w14:gsLst><w14:lin w14:ang="${angle}" w14:scaled="0"/></w14:gradFill>`
}

function writeEffects(effects: TextEffects | undefined): string {
  if (!effects) return ''
  const { glow, shadow, reflection, outline, fill } = effects
  const emu = (points: number | undefined) => units(points ?? 0, EMU_PER_POINT)
  // One string holds up to five elements, so they must be joined in the sequence that `ORDER`
  // gives them. Missing lengths count as 0, and a shadow without a colour is black. The `w14:stA`
  // of a reflection is opacity as it stands, not turned round as in `writeColor`.
  return (
    (glow ? `<w14:glow w14:rad="${emu(glow.radiusPt)}">${writeColor(glow.color)}</w14:glow>` : '') +
    (shadow
      ? `<w14:shadow w14:blurRad="${emu(shadow.blurPt)}" w14:dist="${emu(shadow.distancePt)}" w14:dir="${Math.round((shadow.angleDeg ?? 0) * 60_000)}" w14:sx="100000" w14:sy="100000" w14:kx="0" w14:ky="0" w14:algn="tl">${writeColor(shadow.color ?? { value: '000000' })}</w14:shadow>`
      : '') +
    (reflection
      ? `<w14:reflection w14:blurRad="${emu(reflection.blurPt)}" w14:stA="${percent(reflection.startOpacity ?? 0.5)}" w14:stPos="0" w14:endA="300" w14:endPos="${Math.round((reflection.endPercent ?? 50) * 1000)}" w14:dist="${emu(reflection.distancePt)}" w14:dir="5400000" w14:fadeDir="5400000" w14:sx="100000" w14:sy="-100000" w14:kx="0" w14:ky="0" w14:algn="bl"/>`
      : '') +
    (outline
      ? `<w14:textOutline w14:w="${emu(outline.widthPt)}" w14:cap="flat" w14:cmpd="sng" w14:algn="ctr">${writePaint(outline)}</w14:textOutline>`
      : '') +
    (fill ? `<w14:textFill>${writePaint(fill)}</w14:textFill>` : '')
  )
}

const properties: readonly Property<TextFormat>[] = [
  {
    names: ['w:rStyle'],
    of: (format) => format.characterStyleId,
    write: (format) => valueTag('w:rStyle', format.characterStyleId),
  },
  {
    names: ['w:rFonts'],
    of: ({ fontFamily, fontSlots, fontHint }) => [fontFamily, fontSlots, fontHint],
    write: (format) => tag('w:rFonts', fontAttributes(format)),
  },
  slanted('bold', '__complexBold', 'w:b', 'w:bCs'),
  slanted('italic', '__complexItalic', 'w:i', 'w:iCs'),
  ...switches.map(([key, ...names]): Property<TextFormat> => ({
    names,
    of: (format) => format[key],
    write: (format) => names.map((name) => toggle(name, format[key])).join(''),
  })),
  {
    names: ['w:color'],
    of: (format) => format.color,
    write: (format) => valueTag('w:color', format.color === 'auto' ? 'auto' : hex(format.color)),
  },
  {
    names: ['w:spacing'],
    of: (format) => format.characterSpacingPt,
    write: (format) => valueTag('w:spacing', units(format.characterSpacingPt)),
  },
  {
    names: ['w:w'],
    of: (format) => format.characterScalePercent,
    write: (format) => valueTag('w:w', format.characterScalePercent),
  },
  {
    names: ['w:kern'],
    of: (format) => format.kerningMinPt,
    write: (format) => valueTag('w:kern', units(format.kerningMinPt, 2)),
  },
  {
    names: ['w:position'],
    of: (format) => format.baselineOffsetPt,
    write: (format) => valueTag('w:position', units(format.baselineOffsetPt, 2)),
  },
  {
    names: ['w:sz', 'w:szCs'],
    of: ({ fontSizePt, __complexFontSizePt }) => [fontSizePt, __complexFontSizePt],
    // Both sizes count half points, so 11 points give 22. Without a complex size, `w:szCs` follows
    // `w:sz`.
    write: ({ fontSizePt, __complexFontSizePt = fontSizePt }) =>
      valueTag('w:sz', units(fontSizePt, 2)) + valueTag('w:szCs', units(__complexFontSizePt, 2)),
  },
  {
    names: ['w:highlight'],
    of: (format) => format.highlight,
    write: (format) => valueTag('w:highlight', highlightName(format.highlight)),
  },
  {
    names: ['w:u'],
    of: ({ underline, underlineColor }) => [underline, underlineColor],
    write: ({ underline, underlineColor }) =>
      tag('w:u', { 'w:val': underline, 'w:color': underline && hex(underlineColor) }),
  },
  {
    names: ['w:shd'],
    // A colour that no highlighter has is a shading.
    of: ({ shading, highlight }) => [shading, highlightName(highlight) === undefined ? highlight : undefined],
    // A real shading colour comes first, then a highlight without a highlighter name. A shading
    // that `hex` gives nothing for is passed on unchanged as the last resort.
    write: ({ shading, highlight }) =>
      ground(hex(shading) ?? (highlightName(highlight) === undefined ? hex(highlight) : undefined) ?? shading),
  },
  {
    names: ['w:vertAlign'],
    of: ({ superscript, subscript }) => [superscript, subscript],
    write({ superscript, subscript }) {
      if (superscript) return valueTag('w:vertAlign', 'superscript')
      if (subscript) return valueTag('w:vertAlign', 'subscript')
      // An explicit `false` must write 'baseline' to override a raised or lowered position from a
      // style; two undefined values write nothing.
      return superscript === false || subscript === false ? valueTag('w:vertAlign', 'baseline') : ''
    },
  },
  {
    names: ['w:lang'],
    of: ({ language, __eastAsianLanguage }) => [language, __eastAsianLanguage],
    write: ({ language, __eastAsianLanguage }) =>
      tag('w:lang', { 'w:val': language, 'w:eastAsia': __eastAsianLanguage }),
  },
  {
    names: ['w14:glow', 'w14:shadow', 'w14:reflection', 'w14:textOutline', 'w14:textFill'],
    // The effects are one value for all five elements, so they are written together.
    of: (format) => format.effects,
    write: (format) => writeEffects(format.effects),
  },
]

export const textRules: PropertyRules<TextFormat> = {
  properties,
  order: ORDER,
  left: ['w:rPrChange', 'w:ins', 'w:del', 'w:moveFrom', 'w:moveTo'],
}
