/*
 * Reads one theme and answers which fill, line, text colour and shadow a shape's choice of styles
 * gives. The constructor parses the whole source once, and later calls only read from the result.
 * Most answers go the same way: `style` picks an XML element from the numbered lists, `baseColor`
 * finds the colour the shape has chosen, and `color` resolves the element's colour with that base
 * in place of the theme's placeholder. `standingOut` is a separate step on a finished colour. The
 * theme keeps its colours without "#", while each `ThemeColor` carries one.
 */
import { changeColor, drawingColorOf, hexOfChannels, opaque } from '@/graphics/colour'
import { readXmlElement, type XmlElement, xmlChild, xmlChildren, XmlScanner, xmlShare } from '@/ooxml'
import type { VsdxTheme } from '@/diagram/model'

/** Six hexadecimal digits behind "#", and how opaque. */
export interface ThemeColor {
  readonly color: string
  readonly opacity: number
}

export interface ThemeFill {
  /**
   * Undefined if the style asks for no fill, or if its colour can't be resolved.
   */
  readonly color: ThemeColor | undefined
  readonly gradient?: {
    readonly angle: number
    readonly stops: readonly (ThemeColor & { readonly position: number })[]
  }
}

export interface ThemeLine {
  readonly color: ThemeColor | undefined
  /** Inches. */
  readonly width: number
  /**
   * The theme's own word for the pattern, undefined if the style names none.
   */
  readonly dash: string | undefined
}

export interface ThemeShadow extends ThemeColor {
  /** Inches and degrees clockwise. */
  readonly distance: number
  readonly blur: number
  readonly angle: number
}

/** Which of a theme's styles a shape wears, as its cells say. */
export interface ThemeChoice {
  readonly colorIndex: number
  /**
   * Numbers below 100 count from 1, and 0 is taken as 1; from 100 on they point into the variant's
   * styles.
   */
  readonly styleIndex: number
  readonly variationColor: number
  readonly variationStyle: number
  readonly isConnector: boolean
}

/**
 * The order matters: a `colorIndex` from 0 to 7 is a place in this list, so 2 means "accent1".
 */
const SLOTS = ['dk1', 'lt1', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6']
const VARIANTS = ['accent1', 'accent2', 'accent3', 'accent4', 'accent5']
const EMU_PER_INCH = 914_400

const prefixes = {
  'http://schemas.openxmlformats.org/drawingml/2006/main': 'a',
  'http://schemas.microsoft.com/office/visio/2012/theme': 'vt',
}

/** The bits of "QuickStyleVariation" by which a side must stand out from the theme's background. */
const STANDING_OUT = { text: 2, line: 4, fill: 8 } as const
/** Of lightness, from 0 to 1. */
const LEAST_CONTRAST = 0.1666
/** Lighter backgrounds get darker colours. */
const LIGHTEST_DARK = 0.7292

/**
 * The lightness of HSL: the mean of the strongest and the weakest channel, each from 0 to 255, as
 * a share. #4080C0 gives (192 + 64) / 510, about 0.5.
 */
function lightnessOf(color: string): number {
  const { rgb } = opaque(color)
  return (Math.max(...rgb) + Math.min(...rgb)) / 510
}

interface StyleLists {
  readonly fills: readonly XmlElement[]
  readonly lines: readonly XmlElement[]
  readonly effects: readonly XmlElement[]
  readonly fonts: readonly XmlElement[]
}

/** One theme of a drawing: colours, fonts, and numbered styles that shapes and connectors choose from. */
export class DrawingTheme {
  readonly index: number | undefined
  readonly name: string
  readonly colors: Readonly<Record<string, string>>
  readonly font: string | undefined
  private readonly colorSchemeName: string
  private readonly variantColors: readonly (readonly string[])[]
  private readonly variantStyles: readonly (readonly XmlElement[])[]
  private readonly shapes: StyleLists
  private readonly connectors: StyleLists

  constructor(source: Uint8Array) {
    const xml = new XmlScanner(source, { prefixes })
    // Moves on to the root's start tag, past whatever stands before it.
    while (xml.next() && xml.kind !== 'start');
    const root = readXmlElement(xml)
    const elements = xmlChild(root, 'a:themeElements')
    const scheme = xmlChild(elements, 'a:clrScheme')
    // An extension list has several `a:ext` elements, each with its own content; this finds the
    // first that holds a child of the given name.
    const extension = (parent: XmlElement | undefined, name: string) =>
      xmlChildren(xmlChild(parent, 'a:extLst'), 'a:ext')
        .map((one) => xmlChild(one, name))
        .find((one) => one !== undefined)
    const colors: Record<string, string> = {}
    for (const slot of scheme?.children ?? []) {
      // The slot "a:dk1" is stored as "dk1". Slots without a readable colour are left out, which
      // is why readers of `colors` bring defaults or accept undefined.
      const color = plainColor(slot.children[0])
      if (color) colors[slot.name.slice(2)] = color
    }
    this.colors = colors
    this.name = root.attributes.name ?? ''
    this.colorSchemeName = scheme?.attributes.name ?? this.name
    // Without the extension this is NaN, so the index stays undefined.
    const index = Number(extension(scheme, 'vt:schemeID')?.attributes.schemeEnum)
    this.index = Number.isInteger(index) ? index : undefined
    this.variantColors = xmlChildren(extension(scheme, 'vt:variationClrSchemeLst'), 'vt:variationClrScheme').map(
      (variant) => variant.children.flatMap((one) => plainColor(one.children[0]) ?? []),
    )
    const fonts = xmlChild(xmlChild(elements, 'a:fontScheme'), 'a:minorFont')
    // An empty typeface counts as none.
    this.font = xmlChild(fonts, 'a:latin')?.attributes.typeface || undefined
    const format = xmlChild(elements, 'a:fmtScheme')
    // The extensions of the format stand beside it, those of others inside them.
    const fontStyles = extension(elements, 'vt:fontStylesGroup')
    this.variantStyles = xmlChildren(extension(elements, 'vt:variationStyleSchemeLst'), 'vt:variationStyleScheme').map(
      (one) => one.children,
    )
    this.shapes = listsOf(format, xmlChild(fontStyles, 'vt:fontStyles'))
    this.connectors = listsOf(
      extension(elements, 'vt:fmtConnectorScheme'),
      xmlChild(fontStyles, 'vt:connectorFontStyles'),
    )
  }

  /**
   * Each variant is listed with the theme's dark and light colour in front and at most five of its
   * own behind them, seven in all.
   */
  describe(): VsdxTheme {
    const { dk1 = '000000', lt1 = 'FFFFFF' } = this.colors
    return {
      ...(this.index !== undefined && { index: this.index }),
      name: this.name,
      colorSchemeName: this.colorSchemeName,
      colors: this.colors,
      colorVariants: this.variantColors.map((colors, index) => ({
        index,
        colors: [dk1, lt1, ...colors.slice(0, VARIANTS.length)],
      })),
    }
  }

  /** 0 to 7 are fixed colours, 100 to 106 those of the page's variant. */
  baseColor(choice: ThemeChoice): string | undefined {
    // Numbers outside both ranges give no colour. 102 is the third colour of the variant; a
    // variation that the theme doesn't have falls back to the first, and a missing colour to
    // "accent1".
    const { colorIndex, variationColor } = choice
    if (colorIndex >= 100 && colorIndex <= 106) {
      const variant = this.variantColors[variationColor] ?? this.variantColors[0]
      return variant?.[colorIndex - 100] ?? this.colors.accent1
    }
    return this.colors[SLOTS[colorIndex] ?? '']
  }

  fill(choice: ThemeChoice): ThemeFill {
    const base = this.baseColor(choice)
    const style = this.style('fills', 'fillIdx', choice)
    // A theme without a matching style still fills the shape, with the chosen colour alone.
    if (!style) return { color: base ? { color: `#${base}`, opacity: 1 } : undefined }
    if (style.name === 'a:noFill') return { color: undefined }
    if (style.name !== 'a:gradFill') return { color: this.color(style.children[0], base) }
    // Stops whose colour can't be resolved are left out, so the list may end up empty.
    const stops = xmlChildren(xmlChild(style, 'a:gsLst'), 'a:gs').flatMap((stop) => {
      const color = this.color(stop.children[0], base)
      return color ? [{ ...color, position: xmlShare(stop.attributes.pos) ?? 0 }] : []
    })
    // Angles are written in 60,000ths of a degree; the default of 5,400,000 is 90 degrees.
    const angle = Number(xmlChild(style, 'a:lin')?.attributes.ang ?? 5_400_000) / 60_000
    // A gradient whose stops share one colour is reported as a plain fill. An empty list passes
    // this test too and gives no colour.
    const isPlain = stops.every((stop) => stop.color === stops[0]!.color)
    return isPlain ? { color: stops[0] } : { color: stops[0], gradient: { angle, stops } }
  }

  line(choice: ThemeChoice): ThemeLine | undefined {
    const style = this.style('lines', 'lineIdx', choice)
    const base = this.baseColor(choice)
    if (!style) return base ? { color: { color: `#${base}`, opacity: 1 }, width: 0.01, dash: undefined } : undefined
    // Widths are written in EMU, 914,400 to the inch; the default of 9525 is about 0.01 inch.
    return {
      color: this.color(xmlChild(style, 'a:solidFill')?.children[0], base),
      width: Number(style.attributes.w ?? 9525) / EMU_PER_INCH,
      dash: xmlChild(style, 'a:prstDash')?.attributes.val,
    }
  }

  textColor(choice: ThemeChoice): ThemeColor | undefined {
    const style = this.style('fonts', 'fontIdx', choice)
    return this.color(xmlChild(style, 'vt:color')?.children[0], this.baseColor(choice))
  }

  /** The colour, or another one where the shape's variation wants it to differ from the theme's background. */
  standingOut(color: ThemeColor, side: keyof typeof STANDING_OUT, variation: number): ThemeColor {
    // Each side has its own bit: a variation of 6 is 4 + 2, so lines and texts may change while
    // fills stay as they are.
    if (!(variation & STANDING_OUT[side])) return color
    const behind = lightnessOf(this.colors.lt1 ?? 'FFFFFF')
    if (Math.abs(lightnessOf(color.color) - behind) >= LEAST_CONTRAST) return color
    // On white, lightness 1, a fill goes to 0.8334 and a line or text to 0. On a background of 0.2
    // they go to 0.3666 and 1.
    const isLighter = behind <= LIGHTEST_DARK
    // Fills keep their hue, so that texts on them can still be read.
    const wanted = side === 'fill' ? behind + (isLighter ? LEAST_CONTRAST : -LEAST_CONTRAST) : isLighter ? 1 : 0
    const dark = this.colors.dk1
    // Instead of pure black the theme's own dark colour is used, provided that it is dark enough
    // against the background.
    if (wanted === 0 && dark && lightnessOf(dark) < behind - LEAST_CONTRAST) {
      return { ...color, color: `#${dark.toLowerCase()}` }
    }
    return { ...color, color: `#${hexOfChannels(changeColor(opaque(color.color), 'lum', wanted)).toLowerCase()}` }
  }

  shadow(choice: ThemeChoice): ThemeShadow | undefined {
    const effects = xmlChild(this.style('effects', 'effectIdx', choice), 'a:effectLst')
    const shadow = xmlChild(effects, 'a:outerShdw')
    const color = this.color(shadow?.children[0], this.baseColor(choice))
    if (!shadow || !color) return undefined
    // Missing attributes mean no distance, no blur and angle 0. A `dir` of 2,700,000 becomes 45
    // degrees.
    const { dist = 0, blurRad = 0, dir = 0 } = shadow.attributes
    return {
      ...color,
      distance: Number(dist) / EMU_PER_INCH,
      blur: Number(blurRad) / EMU_PER_INCH,
      angle: Number(dir) / 60_000,
    }
  }

  /** Styles count from 1; those from 100 are what the page's variant makes of them. */
  private style(list: keyof StyleLists, variantName: string, choice: ThemeChoice): XmlElement | undefined {
    const { styleIndex, variationStyle, isConnector } = choice
    // Connectors have lists of their own, but numbers from a variant always point into those of
    // the shapes.
    const lists = isConnector && styleIndex < 100 ? this.connectors : this.shapes
    const variant = this.variantStyles[variationStyle] ?? this.variantStyles[0]
    // With 102, the variant's third style is asked for its attribute, and a `fillIdx` of 3 there
    // leads to the third fill. A missing attribute counts as 1.
    const index =
      styleIndex >= 100 ? Number(variant?.[styleIndex - 100]?.attributes[variantName] ?? 1) : Math.max(1, styleIndex)
    // A theme may lack a list for connectors; then that of the shapes serves.
    return (lists[list].length ? lists : this.shapes)[list][index - 1]
  }

  private color(element: XmlElement | undefined, base: string | undefined): ThemeColor | undefined {
    if (!element) return undefined
    // `phClr` is the placeholder for the shape's chosen colour. The names for text and background
    // are other words for the dark and light slots; any other name is looked up as it is.
    const color = drawingColorOf(element, (slot) =>
      slot === 'phClr' ? base : this.colors[{ tx1: 'dk1', bg1: 'lt1', tx2: 'dk2', bg2: 'lt2' }[slot] ?? slot],
    )
    return color && { color: `#${hexOfChannels(color).toLowerCase()}`, opacity: color.alpha }
  }
}

/**
 * Missing elements give empty lists, not undefined, and `style` relies on that for its fallback.
 */
function listsOf(format: XmlElement | undefined, fonts: XmlElement | undefined): StyleLists {
  const list = (name: string) => xmlChild(format, name)?.children ?? []
  return {
    fills: list('a:fillStyleLst'),
    lines: list('a:lnStyleLst'),
    effects: list('a:effectStyleLst'),
    fonts: fonts?.children ?? [],
  }
}

function plainColor(element: XmlElement | undefined): string | undefined {
  // A system colour has a name in `val`; its digits are in `lastClr`.
  const digits = element?.name === 'a:sysClr' ? element.attributes.lastClr : element?.attributes.val
  return digits && /^[\da-f]{6}$/i.test(digits) ? digits.toUpperCase() : undefined
}

/**
 * Takes channels from 0 to 1 and clamps what lies outside: 1, 0.5 and 0 become "#ff8000".
 */
export function hexColor(channels: readonly number[]): string {
  const byte = (one: number) =>
    Math.round(Math.min(1, Math.max(0, one)) * 255)
      .toString(16)
      .padStart(2, '0')
  return `#${channels.map(byte).join('')}`
}
