import {
  checkAborted,
  checkSize,
  createCanvas,
  decodeImageForCanvas,
  encodeCanvas,
  fillBackground,
  loadImageBlob,
  MAX_PIXELS,
  outputType,
  pictureFailure,
  qualityFor,
} from './picture-canvas'
import type { DecodedPicture, PictureFormat, PictureSize, PictureSource } from './picture-canvas'

/** Cut away from each side, in fractions of the picture. */
export interface CropInsets {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** The longer side of the preview by which people choose how a picture should look. */
export const PREVIEW_SIZE = 640

/**
 * 0 changes nothing. The first four go from -100 to 100, grey and sepia from 0 to 100. The blur is in pixels of the
 * preview: a face that can't be told there can't be told in the photo either.
 */
export interface PictureAdjustments {
  readonly brightness?: number
  readonly contrast?: number
  readonly saturation?: number
  readonly temperature?: number
  readonly blur?: number
  readonly grayscale?: number
  readonly sepia?: number
}

export interface TransformOptions {
  readonly crop?: {
    readonly insets?: Partial<CropInsets>
    /** What is left without a ratio, and what has the ratio lies in it. */
    readonly within?: Partial<CropInsets>
    readonly aspectRatio?: number
    readonly focusX?: number
    readonly focusY?: number
  }
  /** Degrees, clockwise. */
  readonly rotation?: number
  readonly flipHorizontal?: boolean
  readonly flipVertical?: boolean
  readonly adjustments?: PictureAdjustments
  /** Colours the finished pixels in a caller's own way; the scale tells how much smaller they are than the source's. */
  readonly recolor?: (pixels: ImageData, scale: number) => void | Promise<void>
  readonly maxDimension?: number
  /** What source and result may have at most; 40 million. */
  readonly maxPixels?: number
  /** What the source may have, where larger ones can be made smaller. */
  readonly maxSourcePixels?: number
  /** As the source unless given: photos would be several times as large as PNG files. */
  readonly format?: PictureFormat
  /** 0.1 to 1; 0.9 unless given. */
  readonly quality?: number
  readonly background?: string
  readonly signal?: AbortSignal
}

export interface TransformResult extends PictureSize {
  readonly blob: Blob
  readonly mimeType: string
}

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))
const noCrop: CropInsets = { left: 0, top: 0, right: 0, bottom: 0 }

/** The largest part of that shape, with the focus (fractions of the picture) as near its centre as can be. */
export function cropInsetsForAspectRatio(
  size: PictureSize,
  aspectRatio: number,
  focusX = 0.5,
  focusY = 0.5,
): CropInsets {
  checkSize(size, 'Image')
  if (!Number.isFinite(aspectRatio) || aspectRatio <= 0) {
    throw new RangeError('Crop aspect ratio must be a positive finite number')
  }
  const ratio = size.width / size.height
  if (Math.abs(ratio - aspectRatio) < 0.0001) return noCrop
  const kept = ratio > aspectRatio ? aspectRatio / ratio : ratio / aspectRatio
  const before = (focus: number) => clamp(clamp(focus, 0, 1) - kept / 2, 0, 1 - kept)
  if (ratio > aspectRatio) {
    const left = before(focusX)
    return { ...noCrop, left, right: 1 - kept - left }
  }
  const top = before(focusY)
  return { ...noCrop, top, bottom: 1 - kept - top }
}

/** At least a hundredth of each side is left. */
function normalizeInsets(insets: Partial<CropInsets>): CropInsets {
  const pair = (first = 0, second = 0) => {
    const start = clamp(Number.isFinite(first) ? first : 0, 0, 0.99)
    return [start, clamp(Number.isFinite(second) ? second : 0, 0, 0.99 - start)] as const
  }
  const [left, right] = pair(insets.left, insets.right)
  const [top, bottom] = pair(insets.top, insets.bottom)
  return { left, top, right, bottom }
}

function insetsOf(size: PictureSize, crop: NonNullable<TransformOptions['crop']>): CropInsets {
  const { insets, within = noCrop, aspectRatio, focusX, focusY } = crop
  if (insets) return normalizeInsets(insets)
  const { left, top, right, bottom } = normalizeInsets(within)
  const [across, down] = [1 - left - right, 1 - top - bottom]
  const part = { width: size.width * across, height: size.height * down }
  const inner = aspectRatio ? cropInsetsForAspectRatio(part, aspectRatio, focusX, focusY) : noCrop
  return {
    left: left + inner.left * across,
    top: top + inner.top * down,
    right: right + inner.right * across,
    bottom: bottom + inner.bottom * down,
  }
}

/** Crops, turns, flips and colours a picture, in this order, into a new one. */
export async function transformImage(source: PictureSource, options: TransformOptions = {}): Promise<TransformResult> {
  const { signal, format = 'original', maxDimension, maxPixels = MAX_PIXELS, adjustments = {}, recolor } = options
  const input = await loadImageBlob(source, signal)
  const picture = await decodeImageForCanvas(input, signal)
  try {
    const megapixels = maxPixels / 1_000_000
    if (picture.width * picture.height > (options.maxSourcePixels ?? maxPixels)) {
      throw pictureFailure('large', `Image processing is limited to ${megapixels} megapixels.`)
    }
    const { left, top, right, bottom } = insetsOf(picture, options.crop ?? {})
    const x = Math.round(left * picture.width)
    const y = Math.round(top * picture.height)
    const width = Math.max(1, (1 - left - right) * picture.width)
    const height = Math.max(1, (1 - top - bottom) * picture.height)

    const degrees = Number.isFinite(options.rotation) ? options.rotation! % 360 : 0
    const angle = (degrees * Math.PI) / 180
    const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
    const [boxWidth, boxHeight] = [width * cos + height * sin, width * sin + height * cos]
    const longest = Math.max(boxWidth, boxHeight)
    const cap = Number.isFinite(maxDimension) && maxDimension! > 0 ? Math.max(1, Math.floor(maxDimension!)) : longest
    const scale = Math.min(1, cap / longest)
    const size = {
      width: Math.max(1, Math.round(boxWidth * scale)),
      height: Math.max(1, Math.round(boxHeight * scale)),
    }
    if (size.width * size.height > maxPixels) {
      throw pictureFailure('large', `Image processing output is limited to ${megapixels} megapixels.`)
    }

    const canvas = createCanvas(size)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Image processing requires a 2D canvas context.')
    const mimeType = outputType(format, input.type)
    if (!recolor) fillBackground(context, mimeType, options.background)
    context.imageSmoothingQuality = 'high'
    context.save()
    context.translate(size.width / 2, size.height / 2)
    context.scale(options.flipHorizontal ? -1 : 1, options.flipVertical ? -1 : 1)
    context.rotate(angle)
    // Quarter turns fill the result to the pixel; then nothing at its edges is half transparent.
    const isUpright = degrees % 180 === 0
    const target =
      degrees % 90 !== 0
        ? { width: width * scale, height: height * scale }
        : isUpright
          ? size
          : { width: size.height, height: size.width }
    const pixel = scale * Math.max(1, Math.max(picture.width, picture.height) / PREVIEW_SIZE)
    setFilter(context, adjustments, pixel)
    drawSmaller(context, picture, { x, y, width: Math.round(width), height: Math.round(height) }, target)
    context.filter = 'none'
    tint(context, adjustments.temperature ?? 0, target)
    context.restore()
    if (recolor) {
      const pixels = context.getImageData(0, 0, size.width, size.height)
      await recolor(pixels, scale)
      context.putImageData(pixels, 0, 0)
      context.globalCompositeOperation = 'destination-over'
      fillBackground(context, mimeType, options.background)
    }
    const { quality } = qualityFor(mimeType, options.quality, 0.9)
    const blob = await encodeCanvas(canvas, mimeType, quality)
    checkAborted(signal)
    return { blob, mimeType, ...size }
  } finally {
    picture.close()
  }
}

interface PictureArea extends PictureSize {
  readonly x: number
  readonly y: number
}

/** Draws an area around the origin. Much smaller pictures go there by halves, or thin lines would drop out. */
function drawSmaller(
  context: CanvasRenderingContext2D,
  picture: DecodedPicture,
  area: PictureArea,
  target: PictureSize,
): void {
  let source = picture.source
  let { x, y, width, height } = area
  while (width / 2 >= target.width && height / 2 >= target.height && width > 1 && height > 1) {
    const half = { width: Math.ceil(width / 2), height: Math.ceil(height / 2) }
    const canvas = createCanvas(half)
    const step = canvas.getContext('2d')!
    step.imageSmoothingQuality = 'high'
    step.drawImage(source, x, y, width, height, 0, 0, half.width, half.height)
    source = canvas
    ;({ x, y, width, height } = { x: 0, y: 0, ...half })
  }
  context.drawImage(source, x, y, width, height, -target.width / 2, -target.height / 2, target.width, target.height)
}

function setFilter(context: CanvasRenderingContext2D, adjustments: PictureAdjustments, pixel: number) {
  const { brightness = 0, contrast = 0, saturation = 0, blur = 0, grayscale = 0, sepia = 0 } = adjustments
  const factor = (name: string, percent: number) => (percent ? `${name}(${clamp(100 + percent, 0, 200)}%) ` : '')
  const share = (name: string, percent: number) => (percent > 0 ? `${name}(${clamp(percent, 0, 100)}%) ` : '')
  const filter =
    factor('brightness', brightness) +
    factor('contrast', contrast) +
    factor('saturate', saturation) +
    share('grayscale', grayscale) +
    share('sepia', sepia) +
    (blur > 0 ? `blur(${blur * pixel}px)` : '')
  if (!filter) return
  // Older web views would draw the picture unchanged.
  if (!('filter' in context)) throw pictureFailure('colors', 'This browser cannot adjust the colors of images.')
  context.filter = filter.trim()
}

/** A warm or cool wash over what the picture covers. */
function tint(context: CanvasRenderingContext2D, temperature: number, { width, height }: PictureSize) {
  if (!temperature) return
  context.globalCompositeOperation = 'source-atop'
  context.globalAlpha = (clamp(Math.abs(temperature), 0, 100) / 100) * 0.25
  context.fillStyle = temperature > 0 ? '#ff9a2e' : '#2e8bff'
  context.fillRect(-width / 2, -height / 2, width, height)
}
