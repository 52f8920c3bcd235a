/*
 * Reads a theme part into a plain record plus the elements of its format lists, and works out what
 * the names of text and background colours mean. `readTheme` works in layers: the colour, font and
 * format schemes each come whole from the part or whole from the theme below. `colorMapOf` and
 * `mappedTheme` go opposite ways, the first from colours back to a map, the second from a map to a
 * record with the mapped names filled in.
 */
import type { PptxTheme, PptxThemeFont } from '@/presentation/model'
import { themeColorDigits } from '@/presentation/model'
import type { SourcePart } from '../read/source-part'
import { childOf, findIn, type XmlElement } from '../xml/element'

/** A theme as shapes refer to it. */
export interface Theme {
  /** To which the pictures of its fills belong. */
  readonly part?: SourcePart
  readonly record: PptxTheme
  readonly fills: readonly XmlElement[]
  readonly lines: readonly XmlElement[]
  readonly effects: readonly XmlElement[]
  readonly backgrounds: readonly XmlElement[]
}

export const NO_THEME: Theme = {
  record: { colors: {} },
  fills: [],
  lines: [],
  effects: [],
  backgrounds: [],
}

function readFont(element: XmlElement | undefined): PptxThemeFont {
  // An empty typeface counts as missing, so that `typefaceIn` goes on to the font for the script
  // of the language.
  const typeface = (name: string) => childOf(element, name)?.attributes.typeface || undefined
  const scripts: Record<string, string> = {}
  for (const { name, attributes } of element?.children ?? []) {
    if (name === 'a:font' && attributes.script && attributes.typeface) scripts[attributes.script] = attributes.typeface
  }
  const [latin, ea, cs] = [typeface('a:latin'), typeface('a:ea'), typeface('a:cs')]
  return {
    ...(latin && { latin }),
    ...(ea && { ea }),
    ...(cs && { cs }),
    ...(Object.keys(scripts).length > 0 && { scripts }),
  }
}

/** Reads a theme part, or the part of one that overrides another. */
export function readTheme(part: SourcePart, below: Theme = NO_THEME): Theme {
  const { root, source = '' } = part
  // A part that overrides a theme can have the schemes directly under its root, which then stands
  // in for `a:themeElements`.
  const elements = childOf(root, 'a:themeElements') ?? root
  const scheme = childOf(elements, 'a:clrScheme')
  const fonts = childOf(elements, 'a:fontScheme')
  const formats = childOf(elements, 'a:fmtScheme')
  const colors: Record<string, string> = {}
  for (const slot of scheme?.children ?? []) {
    const color = childOf(slot, 'a:srgbClr')?.attributes.val ?? systemColor(childOf(slot, 'a:sysClr'))
    // "a:dk1" is stored as "dk1". A value that isn't six hex digits is left out, so readers of
    // `colors` must expect missing slots.
    if (color && /^[\da-f]{6}$/i.test(color)) colors[slot.name.slice(2)] = color.toUpperCase()
  }
  const { name } = root.attributes
  const list = (part: string) => childOf(formats, part)?.children ?? []
  // The part goes with the format scheme, because relationship ids in those fills mean something
  // just in the part that holds them. Schemes aren't mixed: a slot missing from a colour scheme
  // here isn't filled from below.
  return {
    part: formats ? part : below.part,
    record: {
      ...((name ?? below.record.name) && { name: name ?? below.record.name! }),
      colors: scheme ? colors : below.record.colors,
      ...(fonts
        ? { majorFont: readFont(childOf(fonts, 'a:majorFont')), minorFont: readFont(childOf(fonts, 'a:minorFont')) }
        : { majorFont: below.record.majorFont ?? {}, minorFont: below.record.minorFont ?? {} }),
      ...(formats
        ? { formatScheme: source.slice(formats.start, formats.end) }
        : below.record.formatScheme && { formatScheme: below.record.formatScheme }),
    },
    fills: formats ? list('a:fillStyleLst') : below.fills,
    lines: formats ? list('a:lnStyleLst') : below.lines,
    effects: formats ? list('a:effectStyleLst') : below.effects,
    backgrounds: formats ? list('a:bgFillStyleLst') : below.backgrounds,
  }
}

function systemColor(element: XmlElement | undefined): string | undefined {
  if (!element) return undefined
  // The colour that was last in use wins; without it, "window" is white and any other system
  // colour black.
  return element.attributes.lastClr ?? (element.attributes.val === 'window' ? 'FFFFFF' : '000000')
}

/** Which slot each name of the text and background colours means. */
export type ColorMap = Readonly<Record<string, string>>

export const USUAL_COLOR_MAP: ColorMap = {
  bg1: 'lt1',
  tx1: 'dk1',
  bg2: 'lt2',
  tx2: 'dk2',
}

/** The map with which a theme has its colours of text and background, as close to `map` as that goes. */
export function colorMapOf({ colors }: PptxTheme, map: ColorMap = USUAL_COLOR_MAP): ColorMap {
  const digitsOf = (name: string) => colors[name]?.replace('#', '').toUpperCase()
  const slots = Object.values(USUAL_COLOR_MAP)
  const changed = Object.entries(USUAL_COLOR_MAP).flatMap(([name, usual]) => {
    const wanted = digitsOf(name)
    const isRight = wanted === undefined || wanted === digitsOf(map[name] ?? usual)
    // Say `bg1` is 000000, `lt1` FFFFFF and `dk1` 000000. With the usual map `bg1` should equal
    // `lt1` but doesn't, so the first slot with 000000 is taken and `bg1` maps to `dk1`. If no
    // slot has the colour, the entry of `map` stays.
    const slot = isRight ? undefined : slots.find((one) => digitsOf(one) === wanted)
    return slot ? [[name, slot]] : []
  })
  return { ...map, ...Object.fromEntries(changed) }
}

/** The theme record with the names that the colour map adds. */
export function mappedTheme(theme: PptxTheme, map: ColorMap): PptxTheme {
  const mapped: Record<string, string> = { ...theme.colors }
  for (const [name, slot] of Object.entries({ ...USUAL_COLOR_MAP, ...map })) {
    // Reads from `theme`, not from `mapped`, so a map that swaps two slots doesn't depend on the
    // order of its entries. A name that maps to itself is filled in just where it has no colour.
    if (name !== slot || !mapped[name]) mapped[name] = themeColorDigits(theme, slot)
  }
  const { bg1, tx1, bg2, tx2 } = mapped
  return {
    ...theme,
    colors: { ...mapped, background1: bg1!, text1: tx1!, background2: bg2!, text2: tx2! },
  }
}

/** The map that a slide or layout puts over its master's. */
export const overridingColorMap = (root: XmlElement | undefined): ColorMap | undefined =>
  findIn(root, 'p:clrMapOvr', 'a:overrideClrMapping')?.attributes
