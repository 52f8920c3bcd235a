/*
 * Brings theme colours and text effects into CSS. documentProperties writes the theme's colours as
 * custom properties, and documentColorCss refers to them by var(); both build the names with
 * slotOf and property, which must stay the same on both sides for texts to find their colours.
 * textEffectStyle resolves the colours of outline, fill, shadow and glow this way and puts them,
 * with the reflection, into one set of declarations.
 */
import type { EffectColor, EffectGradient, TextEffects, WordDocument } from '@/word/model'
import { type Declarations, px, PX_PER_PT } from '../declarations'

/** Names under which documents know the slots of their theme's colours. */
const ALIASES: Readonly<Record<string, string>> = {
  dark1: 'dk1',
  text1: 'dk1',
  tx1: 'dk1',
  light1: 'lt1',
  background1: 'lt1',
  bg1: 'lt1',
  dark2: 'dk2',
  text2: 'dk2',
  tx2: 'dk2',
  light2: 'lt2',
  background2: 'lt2',
  bg2: 'lt2',
  hyperlink: 'hlink',
  followedHyperlink: 'folHlink',
}

/**
 * Stand in, as the second value of var(), for slots that the document doesn't define. A slot
 * without an entry here is referred to without such a value.
 */
const DEFAULTS: Readonly<Record<string, string>> = {
  dk1: '#000000',
  lt1: '#ffffff',
  dk2: '#44546a',
  lt2: '#e7e6e6',
  accent1: '#4472c4',
  accent2: '#ed7d31',
  accent3: '#a5a5a5',
  accent4: '#ffc000',
  accent5: '#5b9bd5',
  accent6: '#70ad47',
  hlink: '#0563c1',
  folHlink: '#954f72',
}

const slotOf = (name: string): string => ALIASES[name] ?? name
const property = (slot: string): string => `--qrn-kit-docx-${slot}-color`

/** What the element around the pages needs, so that texts find the colours of the document's theme. */
export function documentProperties({
  themeColors,
  settings,
}: Pick<WordDocument, 'themeColors'> & Partial<Pick<WordDocument, 'settings'>>): Declarations {
  // Entries with other characters in the slot's name, or with anything but six hex digits, are
  // skipped. The hash is optional: "dark1" with "4472C4" becomes --qrn-kit-docx-dk1-color with
  // #4472C4. If an alias and its slot are both given, the later one wins.
  const colors = Object.entries(themeColors ?? {}).flatMap(([slot, color]) =>
    /^\w+$/.test(slot) && /^#?[\da-f]{6}$/i.test(color) ? [[property(slotOf(slot)), `#${color.replace('#', '')}`]] : [],
  )
  // East Asian marks that meet share their room only where the document asks for it.
  const isCompressed = settings?.characterSpacingControl?.startsWith('compressPunctuation')
  return { ...Object.fromEntries(colors), 'text-spacing-trim': isCompressed ? undefined : 'space-all' }
}

const mixed = (color: string, share: number, other: string): string =>
  `color-mix(in srgb, ${color} ${Math.round(100 * share)}%, ${other})`

/**
 * Each adjustment wraps the colour made so far, so their order changes the result. With lumMod 0.6
 * and lumOff 0.4, the colour is first mixed at 60% with black, then that mixture at 60% with
 * white. Opacity comes last, so that it thins the finished colour. Undefined means that there is
 * no usable colour, and callers then leave the effect out or use transparent.
 */
export function documentColorCss(color: EffectColor | undefined): string | undefined {
  if (!color) return undefined
  const { lumMod = 1, shade = 1, tint = 1, lumOff = 0, opacity = 1 } = color
  let css = baseColor(color)
  if (css === undefined) return undefined
  if (lumMod < 1) css = mixed(css, lumMod, 'black')
  if (shade < 1) css = mixed(css, shade, 'black')
  if (tint < 1) css = mixed(css, tint, 'white')
  if (lumOff > 0) css = mixed(css, 1 - lumOff, 'white')
  return opacity < 1 ? mixed(css, opacity, 'transparent') : css
}

function baseColor({ theme, value }: EffectColor): string | undefined {
  // A theme that is a string names the slot itself; any other true theme means that value names
  // it. Otherwise value is read as hex digits, with or without a hash.
  const slot = typeof theme === 'string' ? theme : theme ? value : undefined
  if (slot !== undefined) {
    const name = slotOf(slot)
    // The name becomes part of a custom property, so only word characters may pass.
    if (!/^\w+$/.test(name)) return undefined
    return DEFAULTS[name] ? `var(${property(name)}, ${DEFAULTS[name]})` : `var(${property(name)})`
  }
  const digits = value?.replace(/^#/, '') ?? ''
  return /^[\da-f]{3,8}$/i.test(digits) ? `#${digits}` : undefined
}

const twoDecimals = (value: number): number => Math.round(value * 100) / 100

function gradientCss({ angle, stops }: EffectGradient): string {
  // CSS counts gradient angles clockwise from upwards, these count from rightwards: 0 becomes
  // 90deg, left to right, and 90 becomes 180deg, downwards. Without an angle the gradient also
  // runs downwards.
  const direction = angle === undefined ? 180 : twoDecimals(angle + 90)
  const list = stops.map(
    ({ color, positionPercent }) => `${documentColorCss(color) ?? 'transparent'} ${positionPercent}%`,
  )
  return `linear-gradient(${direction}deg, ${list.join(', ')})`
}

/** Outline, fill, shadow, glow and reflection of a text; nothing when there are none. */
export function textEffectStyle(effects: TextEffects | undefined): Declarations | undefined {
  if (!effects) return undefined
  const { outline, fill, shadow, glow, reflection } = effects
  const style: Record<string, string> = {}
  const outlineColor = documentColorCss(outline?.color)
  if (outlineColor && (outline?.widthPt ?? 0) > 0) {
    style['-webkit-text-stroke'] = `${px(outline!.widthPt! * PX_PER_PT)} ${outlineColor}`
    // The stroke is painted first and the fill over it, so the inner half of the outline doesn't
    // eat into the letters.
    style['paint-order'] = 'stroke fill'
  }
  const fillColor = documentColorCss(fill?.color)
  if (fillColor) {
    style.color = fillColor
    style['-webkit-text-fill-color'] = fillColor
  } else if (fill?.gradient?.stops.length) {
    // The gradient is a background cut to the shape of the letters. It shows only because the
    // letters' own fill is made transparent.
    style['background-image'] = gradientCss(fill.gradient)
    style['background-clip'] = 'text'
    style['-webkit-background-clip'] = 'text'
    style['-webkit-text-fill-color'] = 'transparent'
  } else if (fill?.none) style['-webkit-text-fill-color'] = 'transparent'

  const shadows: string[] = []
  const shadowColor = documentColorCss(shadow?.color)
  if (shadow && shadowColor) {
    const distance = (shadow.distancePt ?? 0) * PX_PER_PT
    const angle = ((shadow.angleDeg ?? 0) * Math.PI) / 180
    // Since y grows downwards in CSS, the angle turns clockwise from the right: 4 pixels at 45
    // degrees give 2.83 and 2.83. Rounding also removes the tiny remainders that cos and sin leave
    // at right angles.
    const [x, y] = [distance * Math.cos(angle), distance * Math.sin(angle)].map(twoDecimals)
    shadows.push(`${x}px ${y}px ${px((shadow.blurPt ?? 0) * PX_PER_PT)} ${shadowColor}`)
  }
  const glowColor = documentColorCss(glow?.color)
  // A glow is a shadow without an offset. It joins the same list because text-shadow is a single
  // property, and being later in the list it lies beneath the shadow.
  if (glow && glowColor && glow.radiusPt > 0) shadows.push(`0 0 ${px(glow.radiusPt * PX_PER_PT)} ${glowColor}`)
  if (shadows.length > 0) style['text-shadow'] = shadows.join(', ')

  if (reflection) {
    // By default the mask is transparent down to 50% and rises to half opacity at 100%. An
    // endPercent of 30 keeps it transparent down to 70%, so less of the text is reflected.
    const { endPercent = 50, startOpacity = 0.5, distancePt = 0 } = reflection
    // The mask lies on the text before it is turned over: it is strongest at the foot.
    const mask = `transparent ${100 - endPercent}%, rgba(255, 255, 255, ${startOpacity}) 100%`
    // Letters are turned over at their own foot, not at that of their line.
    style['-webkit-box-reflect'] = `below calc(${px(distancePt * PX_PER_PT)} - 0.5em) linear-gradient(${mask})`
    style.display = 'inline-block'
  }
  return Object.keys(style).length > 0 ? style : undefined
}
