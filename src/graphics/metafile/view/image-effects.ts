/*
 * Applies one effect to an image's own pixel array. applyImageEffect itself handles the effects
 * that need neighbours, tables, areas or a matrix. For the others colorEffect builds a function
 * from the effect's settings, which is then run on each pixel's red, green and blue as fractions
 * of 1, with alpha left alone.
 */
import type { PixelImage } from '../dib/rgba-dib'
import type { MetafileImageEffect } from '../drawing-objects'
import { normalizeRect } from '../geometry'
import { boxBlur, clamp, hslToRgb, positiveModulo, rgbToHsl, type Triple } from './pixels'

/** Changes a pixel's colour; channels run from 0 to 1. */
type ColorEffect = (red: number, green: number, blue: number) => Triple

const each =
  (change: (value: number) => number): ColorEffect =>
  (red, green, blue) => [change(red), change(green), change(blue)]

/** Moves a value towards 1 for a positive percentage and towards 0 for a negative one. */
const shift = (value: number, percent: number): number =>
  percent >= 0 ? value + (1 - value) * (percent / 100) : value * (1 + percent / 100)

/**
 * Indexed by a curve's `adjustment`, so the order matters. The fourth curve changes values above
 * 0.5 alone, the fifth those below. The last two stretch the range from a new white or black
 * point: with q = 51 the last turns 0.2 into 0 and 0.6 into 0.5. Their conditions avoid a division
 * by zero.
 */
const CURVES: readonly ((value: number, intensity: number) => number)[] = [
  (value, q) => value + q / 255,
  (value, q) => value * (1 + q / 255),
  (value, q) => (value - 0.5) * ((100 + q) / 100) ** 2 + 0.5,
  (value, q) => value + (q / 100) * Math.max(0, value - 0.5) * 2 * (1 - value),
  (value, q) => value + (q / 100) * Math.max(0, 0.5 - value) * 2 * value,
  (value, q) => value + (q / 100) * 2 * value * (1 - value),
  (value, q) => (q > 0 ? value / (q / 255) : value),
  (value, q) => (q < 255 ? (value - q / 255) / (1 - q / 255) : 0),
]

function colorEffect(effect: MetafileImageEffect): ColorEffect | undefined {
  switch (effect.kind) {
    case 'brightness-contrast': {
      // A contrast of 0 gives slope 1, 100 gives 4, and -100 gives 0, which flattens all values to
      // 0.5 before brightness is added.
      const slope = ((100 + effect.contrast) / 100) ** 2
      return each((value) => (value - 0.5) * slope + 0.5 + effect.brightness / 255)
    }
    // With 50 percent a channel of 0.5 goes to 0.75, with -50 to 0.25.
    case 'color-balance':
      return (red, green, blue) => [
        shift(red, effect.cyanRed),
        shift(green, effect.magentaGreen),
        shift(blue, effect.yellowBlue),
      ]
    case 'hue-saturation-lightness':
      return (red, green, blue) => {
        const [hue, saturation, lightness] = rgbToHsl(red, green, blue)
        // Hue is a fraction of a turn and wraps: 0.1 less 90 degrees is -0.15, hence 0.85. The
        // other two are clamped because percentages beyond 100 would take them out of range.
        return hslToRgb(
          positiveModulo(hue - effect.hue / 360, 1),
          clamp(shift(saturation, effect.saturation), 0, 1),
          clamp(shift(lightness, effect.lightness), 0, 1),
        )
      }
    case 'levels': {
      const highlight = effect.highlight / 100
      const shadow = effect.shadow / 100
      return each((value) => {
        // Each step works on the result of the one before. With a shadow of 0.5, a value of 0.25
        // becomes 0.125, while 0.5 stays, so the curve has no jump there.
        let changed = highlight < 1 ? value + (1 - value) * Math.max(0, value - highlight) : value
        if (shadow > 0 && changed < shadow) changed = changed ** 2 / shadow
        return changed + (effect.midtone / 100) * 2 * changed * (1 - changed)
      })
    }
    case 'color-curve': {
      const { adjustment, channel, intensity } = effect
      const curve = CURVES[adjustment]!
      // Channel 0 means all three; 1, 2 and 3 stand for red, green and blue.
      const change = (value: number, own: number): number =>
        channel === 0 || channel === own ? curve(value, intensity) : value
      return (red, green, blue) => [change(red, 1), change(green, 2), change(blue, 3)]
    }
    case 'tint': {
      // A hue of 0 gives pure blue here. An amount of 100 then turns every colour into (0.5, 0.5,
      // 1) and -100 into (0, 0, 0.5); smaller amounts mix that with the old colour.
      const tint = hslToRgb(positiveModulo((240 + effect.hue) / 360, 1), 1, 0.5)
      const strength = Math.abs(effect.amount) / 100
      const white = effect.amount >= 0 ? 1 : 0
      const change = (value: number, own: number): number => value * (1 - strength) + 0.5 * (own + white) * strength
      return (red, green, blue) => [change(red, tint[0]), change(green, tint[1]), change(blue, tint[2])]
    }
    default:
      return undefined
  }
}

function removeRedEyes({ width, height, pixels }: PixelImage, effect: MetafileImageEffect & { kind: 'red-eye' }): void {
  for (const area of effect.areas.map(normalizeRect)) {
    // Edges are rounded outwards and cut to the image, so an area that lies partly outside is
    // still treated.
    const bottom = Math.min(height, Math.ceil(area.bottom))
    const right = Math.min(width, Math.ceil(area.right))
    for (let y = Math.max(0, Math.floor(area.top)); y < bottom; y++) {
      for (let x = Math.max(0, Math.floor(area.left)); x < right; x++) {
        const index = (y * width + x) * 4
        const [red, green, blue] = [pixels[index]!, pixels[index + 1]!, pixels[index + 2]!]
        // Red must clearly exceed both others: (200, 80, 100) gets a red of 90, while greys stay
        // as they are.
        if (red > 1.2 * green && red > 1.2 * blue) pixels[index] = Math.round((green + blue) / 2)
      }
    }
  }
}

/** Changes the pixels in place. */
export function applyImageEffect(image: PixelImage, effect: MetafileImageEffect): void {
  const { pixels } = image
  switch (effect.kind) {
    case 'color-lookup-table': {
      const tables = [effect.red, effect.green, effect.blue, effect.alpha]
      for (let index = 0; index < pixels.length; index++) pixels[index] = tables[index & 3]![pixels[index]!]!
      return
    }
    case 'red-eye':
      return removeRedEyes(image, effect)
    case 'blur':
      return pixels.set(boxBlur(image, effect.radius))
    case 'sharpen': {
      // The blur is taken before any pixel changes. A value of 120 over a blurred 100 becomes 130
      // at an amount of 50.
      const blurred = boxBlur(image, effect.radius)
      for (let index = 0; index < pixels.length; index++) {
        if ((index & 3) === 3) continue
        pixels[index] = pixels[index]! + ((pixels[index]! - blurred[index]!) * effect.amount) / 100
      }
      return
    }
    case 'color-matrix': {
      const { matrix } = effect
      if (matrix.length !== 25) return
      for (let index = 0; index < pixels.length; index += 4) {
        // A copy, since each output needs all four old channels and the loop overwrites them. The
        // added 1 makes the fifth number of each matrix row a constant offset.
        const input = [...Array.from(pixels.subarray(index, index + 4), (value) => value / 255), 1]
        for (let output = 0; output < 4; output++) {
          pixels[index + output] =
            255 * input.reduce((sum, value, channel) => sum + value * matrix[5 * output + channel]!, 0)
        }
      }
      return
    }
    default: {
      // A kind that has a case in neither switch would give undefined here and throw at the first
      // pixel.
      const change = colorEffect(effect)!
      for (let index = 0; index < pixels.length; index += 4) {
        const changed = change(pixels[index]! / 255, pixels[index + 1]! / 255, pixels[index + 2]! / 255)
        for (let channel = 0; channel < 3; channel++) pixels[index + channel] = 255 * changed[channel]!
      }
    }
  }
}
