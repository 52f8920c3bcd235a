/*
 * Small helpers for numbers, pixel images and colours. Images hold four bytes for each pixel, row
 * by row, and boxBlur leaves its input alone and returns new pixels.
 */
import type { PixelImage } from '../dib/rgba-dib'

export const clamp = (value: number, lowest: number, highest: number): number =>
  Math.min(highest, Math.max(lowest, value))

/**
 * The remainder in JavaScript keeps the sign of the value: -1 % 8 is -1, which the second step
 * turns into 7.
 */
export const positiveModulo = (value: number, modulus: number): number => ((value % modulus) + modulus) % modulus

export const createPixelImage = (width: number, height: number): PixelImage => ({
  width,
  height,
  pixels: new Uint8ClampedArray(width * height * 4),
})

export const toImageData = ({ width, height, pixels }: PixelImage): ImageData => new ImageData(pixels, width, height)

/** Averages each pixel with those around it. */
export function boxBlur(image: PixelImage, radius: number): Uint8ClampedArray<ArrayBuffer> {
  const r = clamp(Math.round(radius), 0, 255)
  const { width, height, pixels } = image
  if (r === 0 || pixels.length === 0) return pixels.slice()
  // Blurring rows and then columns gives the square average with far fewer additions than one pass
  // over the square.
  const across = new Uint8ClampedArray(pixels.length)
  for (let row = 0; row < height; row++) blurLine(pixels, across, row * width * 4, 4, width, r)
  const result = new Uint8ClampedArray(pixels.length)
  for (let column = 0; column < width; column++) blurLine(across, result, column * 4, width * 4, height, r)
  return result
}

function blurLine(
  from: Uint8ClampedArray,
  to: Uint8ClampedArray,
  start: number,
  step: number,
  count: number,
  radius: number,
): void {
  for (let channel = start; channel < start + 4; channel++) {
    const at = (index: number): number => from[channel + clamp(index, 0, count - 1) * step]!
    let sum = 0
    for (let index = -radius; index <= radius; index++) sum += at(index)
    for (let index = 0; index < count; index++) {
      to[channel + index * step] = sum / (2 * radius + 1)
      // The window slides by one: a pixel enters and another leaves, so the cost doesn't grow with
      // the radius. Past the ends the edge pixel counts again, which keeps the divisor constant.
      sum += at(index + radius + 1) - at(index - radius)
    }
  }
}

export type Triple = readonly [number, number, number]

/** All values from 0 to 1. */
export function rgbToHsl(r: number, g: number, b: number): Triple {
  const most = Math.max(r, g, b)
  const least = Math.min(r, g, b)
  const lightness = (most + least) / 2
  const range = most - least
  if (range === 0) return [0, 0, lightness]
  const saturation = lightness > 0.5 ? range / (2 - most - least) : range / (most + least)
  // Hue counts in sixths of the circle. Adding 6 keeps a red that leans to blue from going
  // negative.
  const hue = most === r ? (g - b) / range + (g < b ? 6 : 0) : most === g ? (b - r) / range + 2 : (r - g) / range + 4
  return [hue / 6, saturation, lightness]
}

export function hslToRgb(hue: number, saturation: number, lightness: number): Triple {
  const range = saturation * Math.min(lightness, 1 - lightness)
  const channel = (offset: number): number => {
    const place = (offset + hue * 12) % 12
    return lightness - range * clamp(Math.min(place - 3, 9 - place), -1, 1)
  }
  return [channel(0), channel(8), channel(4)]
}
