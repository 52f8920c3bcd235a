/*
 * Translates the colour effects of a picture into SVG filter steps and puts them on an element as
 * CSS. The steps are joined as text in a fixed order, and each works on the result of the one
 * before. They are wrapped in a data address, so that no filter element has to live in the page.
 */
import type { PptxPictureEffects } from '../../model'
import { parseCssColor } from './colors'
import { clamped, rounded, setFacts, setStyles } from '../nodes'

const GREY = '<feColorMatrix type="saturate" values="0"/>'

/** Luminance runs from the first colour to the second. */
function duotone([low, high]: readonly [string, string]): string {
  const [from, to] = [parseCssColor(low), parseCssColor(high)]
  if (!from || !to) return GREY
  // One row of the matrix gives one channel. From 51 to 255 the range is 0.8 and the offset 0.2:
  // black becomes 0.2, white becomes 1.
  const row = (a: number, b: number) => {
    const range = (b - a) / 255
    return [0.299 * range, 0.587 * range, 0.114 * range, 0, a / 255].map(rounded).join(' ')
  }
  const values = [row(from.r, to.r), row(from.g, to.g), row(from.b, to.b), '0 0 0 1 0'].join(' ')
  return `<feColorMatrix type="matrix" values="${values}"/>`
}

function light(brightness: number, contrast: number): string {
  const strength = clamped(-1, contrast - 1, 1)
  const slope = strength >= 0 ? 128 / (128 - 127 * strength) : (128 + 127 * strength) / 128
  const shift = clamped(-1, brightness - 1, 1) / 2
  const middle = 128 / 255
  // Half of the brightness is added before the contrast and half after it. At a brightness of 1
  // the intercept leaves 128 where it is, whatever the slope; at 1.4 with plain contrast it is
  // 0.4.
  const settings = `type="linear" slope="${rounded(slope)}" intercept="${rounded((shift - middle) * slope + middle + shift)}"`
  const channels = ['R', 'G', 'B'].map((channel) => `<feFunc${channel} ${settings}/>`).join('')
  return `<feComponentTransfer>${channels}</feComponentTransfer>`
}

/**
 * The slope is so steep that the change takes one of 255 levels. A threshold of 0.5 gives an
 * intercept of -127, so level 127 turns black and 128 white.
 */
const blackAndWhite = (threshold: number): string =>
  `${GREY}<feComponentTransfer>` +
  ['R', 'G', 'B']
    .map((channel) => `<feFunc${channel} type="linear" slope="255" intercept="${rounded(0.5 - 255 * threshold)}"/>`)
    .join('') +
  '</feComponentTransfer>'

/** What recolours and lights a picture, as the steps of an SVG filter; empty for one that is shown as it is. */
export const recoloringSteps = (effects: PptxPictureEffects = {}): string => {
  const { grayscale, biLevelThreshold, duotone: colors, brightness = 1, contrast = 1 } = effects
  return [
    grayscale ? GREY : '',
    biLevelThreshold === undefined ? '' : blackAndWhite(biLevelThreshold),
    colors ? duotone(colors) : '',
    brightness !== 1 || contrast !== 1 ? light(brightness, contrast) : '',
  ].join('')
}

/**
 * SVG filters reckon in linear light unless told otherwise, which would shift the colours worked
 * out above.
 */
const svgFilter = (steps: string): string => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg"><filter id="f" color-interpolation-filters="sRGB">${steps}</filter></svg>`
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}#f")`
}

/** Recolouring, light and sharpness of a picture as CSS filters. */
export function applyImageEffects(node: HTMLElement, effects: PptxPictureEffects | undefined): void {
  if (!effects) return
  const { grayscale, biLevelThreshold, duotone, brightness, contrast, blur, opacity } = effects
  const steps = recoloringSteps(effects)
  const filters = [steps && svgFilter(steps), blur ? `blur(${blur}px)` : ''].filter(Boolean)
  if (filters.length > 0) setStyles(node, { filter: filters.join(' ') })
  if (opacity !== undefined) setStyles(node, { opacity })
  setFacts(node, {
    imageGrayscale: grayscale,
    imageBiLevelThreshold: biLevelThreshold,
    imageDuotone: duotone,
    imageBrightness: brightness,
    imageContrast: contrast,
    imageBlur: blur,
    imageOpacity: opacity,
  })
}
