/*
 * Works out the colour that a DrawingML element says. `drawingColorOf` finds the base colour, then
 * folds the child elements over it one by one with `changeColor`, and `hexOfChannels` or
 * `cssOfChannels` writes the result. Between these steps a colour is a `Channels` value that is
 * never changed in place: each change gives a new one or the same. Channels stay fractions until
 * they are written, so that several changes don't add up rounding errors.
 */
import { type XmlElement, xmlNumber, xmlShare } from '@/ooxml'

/** Red, green and blue from 0 to 255, and the opacity. */
export interface Channels {
  /**
   * Not always whole numbers, and some changes can lead out of the range. Whoever writes a colour
   * has to clamp and round, as the two functions below do.
   */
  readonly rgb: readonly [number, number, number]
  /**
   * 1 is opaque. Changes of the opacity don't clamp it, so it can lie outside 0 to 1 until the
   * colour is written.
   */
  readonly alpha: number
  /** After changes of hue, saturation or lightness: black and greys keep what the next such change needs. */
  readonly hsl?: Hsl
}

/** A colour such as `a:schemeClr` with its changes; prefixes don't matter. */
export type ColorElement = Pick<XmlElement, 'name' | 'attributes'> & { readonly children: readonly ColorElement[] }

const hexChannels = (hex: string): [number, number, number] | undefined => {
  const digits = hex.replace(/^#/, '')
  // Short forms such as "FFF" and eight digits with an opacity aren't taken; a "#" in front is.
  if (!/^[\da-f]{6}$/i.test(digits)) return undefined
  const value = parseInt(digits, 16)
  // "4472C4" gives 68, 114 and 196.
  return [value >> 16, (value >> 8) & 255, value & 255]
}

/** Black for what isn't six hexadecimal digits. */
export const opaque = (hex: string): Channels => ({ rgb: hexChannels(hex) ?? [0, 0, 0], alpha: 1 })

/** "RRGGBB", without the opacity. */
export function hexOfChannels({ rgb }: Channels): string {
  // Clamped before the shifts below, because a channel over 255 would spill into the one next to
  // it.
  const [red, green, blue] = rgb.map((channel) => Math.round(Math.min(255, Math.max(0, channel))))
  // Leading zeros get lost in `toString`: pure blue would be "ff" without the padding.
  return ((red! << 16) | (green! << 8) | blue!).toString(16).padStart(6, '0').toUpperCase()
}

/** Opaque colours are "#RRGGBB", others "rgba(r, g, b, a)". */
export function cssOfChannels(color: Channels): string {
  // Also for an opacity above 1, which `alphaOff` can lead to.
  if (color.alpha >= 1) return `#${hexOfChannels(color)}`
  const channels = color.rgb.map((channel) => Math.round(Math.min(255, Math.max(0, channel))))
  return `rgba(${channels.join(', ')}, ${Math.round(Math.max(0, color.alpha) * 1000) / 1000})`
}

type Hsl = readonly [hue: number, saturation: number, lightness: number]

/** Hue in degrees, the others 0 to 1. */
export function hslOf([red, green, blue]: Channels['rgb']): Hsl {
  const [r, g, b] = [red / 255, green / 255, blue / 255]
  const [high, low] = [Math.max(r, g, b), Math.min(r, g, b)]
  const lightness = (high + low) / 2
  const reach = high - low
  // Greys, black and white have no hue, and going on would divide by zero. Their hue and
  // saturation come out as 0, which is why `Channels` can carry `hsl` along.
  if (reach === 0) return [0, 0, lightness]
  // The divisor isn't 0 for channels from 0 to 255: lightness is 0 or 1 only for black and white,
  // which have left above. For 4472C4, a reach of 0.502 and a lightness of 0.518 give a saturation
  // of about 0.52.
  const saturation = reach / (1 - Math.abs(2 * lightness - 1))
  const hue = high === r ? (g - b) / reach : high === g ? (b - r) / reach + 2 : (r - g) / reach + 4
  // When red is highest and blue exceeds green the hue comes out negative; adding 360 brings -30
  // to 330.
  return [(hue * 60 + 360) % 360, saturation, lightness]
}

const share = (part: number): number => Math.min(1, Math.max(0, part))

function rgbOf([hue, saturation, lightness]: Hsl): Channels['rgb'] {
  const [s, l] = [share(saturation), share(lightness)]
  // Changes may leave any hue, also a negative one, and `%` keeps the sign in JavaScript. The
  // second step makes -30 into 330.
  const turned = ((hue % 360) + 360) % 360
  // The three channels follow the same curve, shifted along the circle of 12 steps of 30 degrees.
  // Pure red, with hue 0, saturation 1 and lightness 0.5, has k = 0, 8 and 4, which gives 255, 0
  // and 0.
  const channel = (offset: number) => {
    const k = (offset + turned / 30) % 12
    return (l - s * Math.min(l, 1 - l) * Math.max(-1, Math.min(k - 3, 9 - k, 1))) * 255
  }
  return [channel(0), channel(8), channel(4)]
}

/**
 * From an sRGB channel to the share of light it stands for, by the standard curve. Clamping first
 * keeps the power from getting a negative base.
 */
const linear = (channel: number): number => {
  const light = share(channel / 255)
  return light <= 0.04045 ? light / 12.92 : ((light + 0.055) / 1.055) ** 2.4
}
/**
 * The way back from `linear`, to a channel from 0 to 255.
 */
const gamma = (light: number): number => 255 * (light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055)

/** Applies one change of a DrawingML colour; the amount is a share (degrees for hues). Unknown ones change nothing. */
export function changeColor(color: Channels, transform: string, amount: number): Channels {
  const { rgb, alpha } = color
  // Tints and shades mix light, not numbers: black with 75 % tint is #898989.
  const mixed = (light: number): Channels => ({
    rgb: rgb.map((channel) => gamma(linear(channel) * amount + light * (1 - amount))) as [number, number, number],
    alpha,
  })
  // Starts from the kept `hsl` if there is one. Black with a new hue is still black in `rgb`, so
  // the hue would be gone before a later `lumOff` makes it visible. Saturation and lightness are
  // clamped after each step, while the hue may run on, as `rgbOf` wraps it.
  const inHsl = (change: (hsl: Hsl) => Hsl): Channels => {
    const [hue, saturation, lightness] = change(color.hsl ?? hslOf(rgb))
    const hsl: Hsl = [hue, share(saturation), share(lightness)]
    return { rgb: rgbOf(hsl), alpha, hsl }
  }
  switch (transform) {
    case 'tint':
      // Mixes with white, and `shade` with black. The amount is the share of the colour that
      // stays, so 1 changes nothing. The result has no `hsl`, and a later change in HSL starts
      // from the new channels.
      return mixed(1)
    case 'shade':
      return mixed(0)
    case 'satMod':
      return inHsl(([h, s, l]) => [h, s * amount, l])
    case 'satOff':
      return inHsl(([h, s, l]) => [h, s + amount, l])
    case 'sat':
      return inHsl(([h, , l]) => [h, amount, l])
    case 'lumMod':
      return inHsl(([h, s, l]) => [h, s, l * amount])
    case 'lumOff':
      return inHsl(([h, s, l]) => [h, s, l + amount])
    case 'lum':
      return inHsl(([h, s]) => [h, s, amount])
    case 'hueMod':
      return inHsl(([h, s, l]) => [h * amount, s, l])
    case 'hueOff':
      return inHsl(([h, s, l]) => [h + amount, s, l])
    case 'hue':
      return inHsl(([, s, l]) => [amount, s, l])
    case 'comp':
      return inHsl(([h, s, l]) => [h + 180, s, l])
    case 'inv':
      return { rgb: rgb.map((channel) => 255 - channel) as [number, number, number], alpha }
    case 'gray': {
      // The weights add up to 1, so a grey stays as it is and white stays 255.
      const grey = 0.299 * rgb[0] + 0.587 * rgb[1] + 0.114 * rgb[2]
      return { rgb: [grey, grey, grey], alpha }
    }
    case 'alpha':
      // The spread keeps `hsl`, so a change of opacity between two changes of hue or lightness
      // doesn't lose what the second one needs.
      return { ...color, alpha: amount }
    case 'alphaMod':
      return { ...color, alpha: alpha * amount }
    case 'alphaOff':
      return { ...color, alpha: alpha + amount }
    default:
      return color
  }
}

/**
 * A name without a prefix stays whole, as `indexOf` gives -1 and the slice then starts at 0.
 */
const localName = (name: string): string => name.slice(name.indexOf(':') + 1)

/** The amount of a change as `changeColor` takes it. */
export const colorChangeAmount = ({ name, attributes }: ColorElement): number =>
  /^hue(?:Off)?$/.test(localName(name)) ? (xmlNumber(attributes.val) ?? 0) / 60_000 : (xmlShare(attributes.val) ?? 1)

const KINDS: ReadonlySet<string> = new Set(['srgbClr', 'schemeClr', 'sysClr', 'prstClr', 'scrgbClr', 'hslClr'])

export const isDrawingColor = ({ name }: Pick<ColorElement, 'name'>): boolean => KINDS.has(localName(name))

/** The colour that an element says, with its changes in their order. `schemeColor` gives those of the theme. */
export function drawingColorOf(
  element: ColorElement,
  schemeColor: (name: string) => Channels | string | undefined,
): Channels | undefined {
  let color = baseColor(element, schemeColor)
  // Without a base colour there is nothing to change, and undefined is returned. The order
  // matters: accent1 with lightness 0.518, times 40 % plus 60 %, comes to 0.81, while the offset
  // first would be cut off at 1 and end at 0.4.
  for (const change of color ? element.children : []) {
    color = changeColor(color!, localName(change.name), colorChangeAmount(change))
  }
  return color
}

function baseColor(
  { name, attributes }: ColorElement,
  schemeColor: (name: string) => Channels | string | undefined,
): Channels | undefined {
  const { val = '', lastClr, r, g, b, hue, sat, lum } = attributes
  switch (localName(name)) {
    case 'schemeClr': {
      const found = schemeColor(val)
      // A theme may give digits or a finished colour; the latter keeps its opacity and `hsl`. An
      // unknown name stays undefined.
      return typeof found === 'string' ? opaque(found) : found
    }
    case 'srgbClr':
      return opaque(val)
    case 'sysClr':
      // The colour that the file last saw comes first. Without it, names that start with "window"
      // are white, except for "windowText", and others are black.
      return opaque(lastClr ?? (val.startsWith('window') && val !== 'windowText' ? 'FFFFFF' : '000000'))
    case 'prstClr':
      return opaque(presetColor(val) ?? '000000')
    case 'scrgbClr': {
      // These channels are shares of light, so they need `gamma`: 50 % becomes about 188, not 128.
      // A missing one counts as 0.
      const channel = (text: string | undefined) => gamma(Math.min(1, Math.max(0, xmlShare(text) ?? 0)))
      return { rgb: [channel(r), channel(g), channel(b)], alpha: 1 }
    }
    case 'hslClr':
      return { rgb: rgbOf([(xmlNumber(hue) ?? 0) / 60_000, xmlShare(sat) ?? 0, xmlShare(lum) ?? 0]), alpha: 1 }
    default:
      return undefined
  }
}

/**
 * The text is cut into pairs of name and digits, so the space at the end of each line is needed;
 * without it the last digits would run into the next name. Keys are in small letters because
 * `presetColor` looks names up that way, and it turns the digits back into capitals.
 */
const NAMED = new Map(
  (
    'aliceBlue F0F8FF antiqueWhite FAEBD7 aqua 00FFFF aquamarine 7FFFD4 azure F0FFFF beige F5F5DC bisque FFE4C4 ' +
    'black 000000 blanchedAlmond FFEBCD blue 0000FF blueViolet 8A2BE2 brown A52A2A burlyWood DEB887 cadetBlue 5F9EA0 ' +
    'chartreuse 7FFF00 chocolate D2691E coral FF7F50 cornflowerBlue 6495ED cornsilk FFF8DC crimson DC143C cyan 00FFFF ' +
    'darkBlue 00008B darkCyan 008B8B darkGoldenrod B8860B darkGray A9A9A9 darkGreen 006400 darkKhaki BDB76B ' +
    'darkMagenta 8B008B darkOliveGreen 556B2F darkOrange FF8C00 darkOrchid 9932CC darkRed 8B0000 darkSalmon E9967A ' +
    'darkSeaGreen 8FBC8F darkSlateBlue 483D8B darkSlateGray 2F4F4F darkTurquoise 00CED1 darkViolet 9400D3 ' +
    'deepPink FF1493 deepSkyBlue 00BFFF dimGray 696969 dodgerBlue 1E90FF firebrick B22222 floralWhite FFFAF0 ' +
    'forestGreen 228B22 fuchsia FF00FF gainsboro DCDCDC ghostWhite F8F8FF gold FFD700 goldenrod DAA520 gray 808080 ' +
    'green 008000 greenYellow ADFF2F honeydew F0FFF0 hotPink FF69B4 indianRed CD5C5C indigo 4B0082 ivory FFFFF0 ' +
    'khaki F0E68C lavender E6E6FA lavenderBlush FFF0F5 lawnGreen 7CFC00 lemonChiffon FFFACD lightBlue ADD8E6 ' +
    'lightCoral F08080 lightCyan E0FFFF lightGoldenrodYellow FAFAD2 lightGray D3D3D3 lightGreen 90EE90 ' +
    'lightPink FFB6C1 lightSalmon FFA07A lightSeaGreen 20B2AA lightSkyBlue 87CEFA lightSlateGray 778899 ' +
    'lightSteelBlue B0C4DE lightYellow FFFFE0 lime 00FF00 limeGreen 32CD32 linen FAF0E6 magenta FF00FF maroon 800000 ' +
    'mediumAquamarine 66CDAA mediumBlue 0000CD mediumOrchid BA55D3 mediumPurple 9370DB mediumSeaGreen 3CB371 ' +
    'mediumSlateBlue 7B68EE mediumSpringGreen 00FA9A mediumTurquoise 48D1CC mediumVioletRed C71585 midnightBlue 191970 ' +
    'mintCream F5FFFA mistyRose FFE4E1 moccasin FFE4B5 navajoWhite FFDEAD navy 000080 oldLace FDF5E6 olive 808000 ' +
    'oliveDrab 6B8E23 orange FFA500 orangeRed FF4500 orchid DA70D6 paleGoldenrod EEE8AA paleGreen 98FB98 ' +
    'paleTurquoise AFEEEE paleVioletRed DB7093 papayaWhip FFEFD5 peachPuff FFDAB9 peru CD853F pink FFC0CB plum DDA0DD ' +
    'powderBlue B0E0E6 purple 800080 red FF0000 rosyBrown BC8F8F royalBlue 4169E1 saddleBrown 8B4513 salmon FA8072 ' +
    'sandyBrown F4A460 seaGreen 2E8B57 seaShell FFF5EE sienna A0522D silver C0C0C0 skyBlue 87CEEB slateBlue 6A5ACD ' +
    'slateGray 708090 snow FFFAFA springGreen 00FF7F steelBlue 4682B4 tan D2B48C teal 008080 thistle D8BFD8 ' +
    'tomato FF6347 turquoise 40E0D0 violet EE82EE wheat F5DEB3 white FFFFFF whiteSmoke F5F5F5 yellow FFFF00 ' +
    'yellowGreen 9ACD32'
  )
    .toLowerCase()
    .match(/\S+ \S+/g)!
    .map((pair) => pair.split(' ') as [string, string]),
)

/** In small letters. */
export const COLOR_NAMES: readonly string[] = [...NAMED.keys()]

/** Six digits of a colour that has a name: "darkBlue", or "dkBlue" as files write it too. */
export const presetColor = (name: string): string | undefined =>
  NAMED.get(
    name
      .replace(/^dk(?=[A-Z])/, 'dark')
      .replace(/^lt(?=[A-Z])/, 'light')
      .replace(/^med(?=[A-Z])/, 'medium')
      .toLowerCase()
      .replace('grey', 'gray'),
  )?.toUpperCase()
