/*
 * Draws bitmap records and brush fills on the renderer's canvas. A bitmap is read from the canvas
 * itself, from an already decoded image or from DIB bytes, and then travels as one mutable
 * Transfer through colour changes, mask, effects and edge filling. Those steps build on each
 * other's image and rectangles, so their order matters. At the end a plain copy is left to the
 * canvas, while other raster operations read the canvas back and combine it pixel by pixel. Brush
 * fills share that pixel loop and the brush reader.
 */
import { parseRgbColor } from '../color'
import type { BitmapCommand, CommandOf } from '../command'
import type { PixelImage } from '../dib/rgba-dib'
import type { ImageAttributes } from '../drawing-objects'
import { normalizeRect, type Point, type Rect } from '../geometry'
import { exceedsBitmapLimits } from '../limits'
import { evaluateRop3Byte, ropUsesPattern, ropUsesSource } from '../raster-operation'
import { decodedPixels } from './decoded-images'
import { HALFTONE } from './graphics-state'
import { isHatchPixelSet } from './hatch'
import { applyImageEffect } from './image-effects'
import { clamp, createPixelImage, positiveModulo, toImageData } from './pixels'
import type { MetafileCanvasRenderer } from './renderer'
import { surfaceContext2d } from './surface'

/**
 * Both codes are compared with bits 16 to 23 of a record's rop: 0x00cc0020 gives 0xcc.
 */
const COPY = 0xcc
const NOTHING = 0xaa

/** A bitmap on its way to the canvas: what of it is drawn, and where. */
interface Transfer {
  /**
   * Colour changes and the mask write into these pixels; edge steps put a larger image in their
   * place.
   */
  image: PixelImage
  /**
   * In pixels of the image. It may reach beyond the image until it is cut or the image is
   * extended.
   */
  source: Rect
  destination: Rect
  /**
   * Origin, end of the top side and end of the left side. When set, copyPixels places the image by
   * these and not by the destination.
   */
  points: readonly Point[] | undefined
}

const widthOf = ({ left, right }: Rect): number => right - left
const heightOf = ({ top, bottom }: Rect): number => bottom - top

export function drawBitmap(renderer: MetafileCanvasRenderer, command: BitmapCommand): void {
  const { state, options } = renderer
  const code = (command.rop >>> 16) & 255
  const isMasked = command.maskMode === 'rop4'
  // Style 1 is the hollow brush. An operation that needs the brush but not the source then draws
  // nothing; one that uses both goes on.
  const hasNoBrush = state.brush.kind === 'brush' && state.brush.style === 1
  const isEmpty = code === NOTHING || (hasNoBrush && ropUsesPattern(code) && !ropUsesSource(code))
  // A 'rop4' record goes on even if its first code does nothing, because its second code may still
  // draw where the mask is dark.
  if (command.compatibilityNoop || (isEmpty && !isMasked)) return
  let transfer: Transfer | undefined
  let mask: PixelImage | undefined
  try {
    const read = readSource(renderer, command)
    // With image attributes the source stays uncut, since extend later fills what lies beside the
    // image. Cutting here would leave it nothing to fill.
    transfer = read && (command.imageAttributes ? read : cutToImage(read))
  } catch (error) {
    // Outside strict mode an unreadable bitmap is left out and the rest of the picture can still
    // be drawn.
    if (options.strict) throw error
    return
  }
  if (!transfer) return
  changeColors(renderer, command, transfer.image)
  // The mask comes before the blur, because expandEdges moves the image inside a larger one and
  // mask places would no longer match. If the mask cannot be decoded outside strict mode, the
  // image is drawn without it.
  if (command.maskDib?.length) {
    try {
      mask = renderer.paints.decodeGdiDib(command.maskDib, command.maskBitsOffset, command.maskColorUsage)
      // For 'rop4' the mask chooses between two operations in combinePixels, so it must not hide
      // pixels here.
      if (!isMasked) applyMask(transfer, mask, command.maskOrigin)
    } catch (error) {
      if (options.strict) throw error
    }
  }
  if (command.imageEffect) {
    if (command.imageEffect.kind === 'blur' && command.imageEffect.expandEdge) {
      expandEdges(renderer, transfer, command.imageEffect.radius)
    }
    applyImageEffect(transfer.image, command.imageEffect)
  }
  if (command.imageAttributes) extend(renderer, transfer, command.imageAttributes)

  const part = drawnPart(transfer)
  // Layout bit 1 mirrors the picture from right to left, and bit 8 keeps bitmaps as they are.
  const isMirrored = (state.layoutMode & 1) !== 0 && (state.layoutMode & 8) === 0
  // Two mirrorings cancel out: a flipped bitmap in a mirrored layout is drawn unflipped.
  const flipX = Boolean(command.flipX) !== isMirrored
  const flipY = Boolean(command.flipY)
  // A masked copy also takes the pixel loop, since its second code may differ. Bitmaps placed by
  // points go to copyPixels with any code, as the loop works on upright rectangles.
  const needsRop = (code !== COPY || (isMasked && mask !== undefined)) && !transfer.points
  if (needsRop) {
    combinePixels(renderer, command, transfer, flip(transfer.image, part, flipX, flipY), mask)
  } else copyPixels(renderer, command, transfer, part, flipX, flipY)
}

function readSource(renderer: MetafileCanvasRenderer, command: BitmapCommand): Transfer | undefined {
  const { limits, document } = renderer
  const { destination, destinationPoints: points, dib } = command
  const source = normalizeRect(command.source)
  const base = { source, destination, points }
  // The source is the canvas itself. Its corners go through the transform of the source, or the
  // current one if none is given. The captured image starts at 0, 0, so the source rectangle is
  // replaced by the full captured size.
  if (command.deviceSource) {
    const world = command.sourceTransform ?? renderer.state.world
    const from = renderer.mapWithWorld({ x: source.left, y: source.top }, world)
    const to = renderer.mapWithWorld({ x: source.right, y: source.bottom }, world)
    const image = capture(renderer, normalizeRect({ left: from.x, top: from.y, right: to.x, bottom: to.y }))
    return image && { ...base, image, source: { left: 0, top: 0, right: image.width, bottom: image.height } }
  }
  const decoded = decodedPixels(command)
  // The pixels are copied because later steps write into the image; without the copy they would
  // change the decoded one.
  if (decoded) {
    return exceedsBitmapLimits(decoded.width, decoded.height, limits)
      ? renderer.refuse('DIB dimensions exceed configured limits', 4)
      : { ...base, image: { ...decoded, pixels: decoded.pixels.slice() } }
  }
  if (dib.length === 0 || (document.format === 'emf' && isForPrinters(dib))) return undefined
  const whole = expandScanBand(command)
  const { bitsOffset, colorUsage, sourceAlpha } = command
  return { ...base, image: renderer.paints.decodeGdiDib(whole, bitsOffset, colorUsage, sourceAlpha) }
}

/**
 * The array may be a slice of a larger buffer, so its byteOffset must be passed on. Without it,
 * reads would begin at the start of the buffer.
 */
const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.length)

/** Cyan, magenta, yellow and black. */
function isForPrinters(dib: Uint8Array): boolean {
  // Compression stands at byte 16 in headers of 40 bytes or more, so 20 bytes must be present
  // before it is read. 11 is plain CMYK, 12 its run-length form.
  return dib.length >= 20 && viewOf(dib).getUint32(0, true) >= 40 && [11, 12].includes(viewOf(dib).getUint32(16, true))
}

/** Puts a band of lines to its place in a bitmap of full height. */
function expandScanBand({ dib, bitsOffset, scanStart, scanCount }: BitmapCommand): Uint8Array {
  if (scanStart === undefined || scanCount === undefined || dib.length < 40) return dib
  const view = viewOf(dib)
  const headerSize = view.getUint32(0, true)
  const width = Math.abs(view.getInt32(4, true))
  const height = Math.abs(view.getInt32(8, true))
  // Only uncompressed lines have a fixed length from which the place of a band can be worked out.
  // Other bitmaps come back unchanged.
  const isPlain = [0, 3, 6, 11].includes(view.getUint32(16, true))
  if (headerSize < 40 || headerSize > dib.length || !width || !height || !isPlain) return dib
  // Lines are padded to four bytes. Width 5 at 24 bits is 120 bits; 151 / 32 rounds down to 4,
  // which makes 16 bytes.
  const rowBytes = 4 * Math.floor((width * view.getUint16(14, true) + 31) / 32)
  const start = bitsOffset ?? headerSize
  const present = dib.length - start
  // Without a limit, a few bytes could ask for any amount of memory.
  if (present >= rowBytes * height || rowBytes * height > 256 * 1024 * 1024) return dib
  // With height 100, start 90 and count 20, first is 90 and at most 10 rows are copied. The last
  // term of rows leaves out an incomplete line. Without these caps, set could run past the end of
  // the new array and throw.
  const first = Math.min(height, scanStart)
  const rows = Math.min(scanCount, height - first, Math.floor(present / rowBytes))
  // A new array holds zeros, so lines outside the band have the value 0. Header and colours keep
  // their place, and so bitsOffset still holds.
  const whole = new Uint8Array(start + rowBytes * height)
  whole.set(dib.subarray(0, start))
  whole.set(dib.subarray(start, start + rows * rowBytes), start + first * rowBytes)
  return whole
}

function capture(renderer: MetafileCanvasRenderer, rect: Rect): PixelImage | undefined {
  const left = Math.floor(rect.left)
  const top = Math.floor(rect.top)
  // A source thinner than a pixel still captures one.
  const width = Math.max(1, Math.round(widthOf(rect)))
  const height = Math.max(1, Math.round(heightOf(rect)))
  // A transform may yield NaN or an infinite size, which isSafeInteger rejects.
  if (!Number.isSafeInteger(width * height) || exceedsBitmapLimits(width, height, renderer.limits)) {
    return renderer.refuse('Device-source capture exceeds configured limits')
  }
  const data = renderer.readPixels({ left, top, right: left + width, bottom: top + height })
  return data && { width, height, pixels: data.data as PixelImage['pixels'] }
}

/** Leaves out what of the source lies beside the image, and the same share of the destination. */
function cutToImage(transfer: Transfer): Transfer | undefined {
  const { source, image, points } = transfer
  const cut: Rect = {
    left: Math.max(0, source.left),
    top: Math.max(0, source.top),
    right: Math.min(image.width, source.right),
    bottom: Math.min(image.height, source.bottom),
  }
  // The source lies wholly beside the image, so there is nothing to draw.
  if (cut.right <= cut.left || cut.bottom <= cut.top) return undefined
  const width = Math.max(1e-12, widthOf(source))
  const height = Math.max(1e-12, heightOf(source))
  // Each value is the share of the source lost on one side. A source from 0 to 200 on an image 100
  // wide loses 0.5 at the right, so a destination from 0 to 50 ends at 25. Without this the
  // remaining half would be stretched over the full width.
  const left = (cut.left - source.left) / width
  const top = (cut.top - source.top) / height
  const right = (source.right - cut.right) / width
  const bottom = (source.bottom - cut.bottom) / height
  if (!left && !top && !right && !bottom) return transfer
  if (points) {
    const at = pointIn(points)
    // The three corners move along the slanted sides by the same shares; the fourth follows from
    // them.
    const moved = [at(left, top), at(1 - right, top), at(left, 1 - bottom)]
    return { image, source: cut, points: moved, destination: boundsOf(moved) }
  }
  const { destination } = transfer
  const [w, h] = [widthOf(destination), heightOf(destination)]
  return {
    image,
    source: cut,
    points,
    destination: {
      left: destination.left + w * left,
      top: destination.top + h * top,
      right: destination.right - w * right,
      bottom: destination.bottom - h * bottom,
    },
  }
}

/** A place in the parallelogram, by the shares of its two sides. */
const pointIn =
  ([origin, across, down]: readonly Point[]) =>
  (u: number, v: number): Point => ({
    x: origin!.x + (across!.x - origin!.x) * u + (down!.x - origin!.x) * v,
    y: origin!.y + (across!.y - origin!.y) * u + (down!.y - origin!.y) * v,
  })

function boundsOf(points: readonly Point[]): Rect {
  const xs = points.map(({ x }) => x)
  const ys = points.map(({ y }) => y)
  return { left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) }
}

function changeColors(renderer: MetafileCanvasRenderer, command: BitmapCommand, { pixels }: PixelImage): void {
  // The canvas expects colours that are not multiplied by alpha, so this is undone first: 64 at
  // alpha 128 becomes 128. Alpha 0 is handled apart, to avoid dividing by zero.
  if (command.premultipliedAlpha) {
    for (let index = 0; index < pixels.length; index += 4) {
      const alpha = pixels[index + 3]!
      if (alpha === 255) continue
      for (let channel = index; channel < index + 3; channel++) {
        pixels[channel] = alpha === 0 ? 0 : Math.round((255 * pixels[channel]!) / alpha)
      }
    }
  }
  // The match is exact, so it must run before adjustColors shifts the colours.
  if (command.transparentColor) {
    const [red, green, blue] = parseRgbColor(command.transparentColor)
    for (let index = 0; index < pixels.length; index += 4) {
      const isTransparent = pixels[index] === red && pixels[index + 1] === green && pixels[index + 2] === blue
      if (isTransparent) pixels[index + 3] = 0
    }
  }
  const { colorAdjustment, stretchMode } = renderer.state
  if (command.colorAdjustable && colorAdjustment && stretchMode === HALFTONE) adjustColors(pixels, colorAdjustment)
}

/**
 * Bits of the adjustment's flags. Both may be set; the inversion then comes first.
 */
const INVERT = 1
const LOGARITHMIC = 2

/**
 * Changes the pixels in place and leaves alpha alone. The costly power is worked out once for each
 * of the 256 values of a channel; the loop over the pixels then looks the results up and mixes the
 * channels.
 */
function adjustColors(
  pixels: Uint8ClampedArray,
  adjustment: NonNullable<MetafileCanvasRenderer['state']['colorAdjustment']>,
): void {
  const black = clamp(adjustment.referenceBlack / 10_000, 0, 1)
  const white = clamp(adjustment.referenceWhite / 10_000, 0, 1)
  // Keeps the division below from zero or a negative range when white is not above black.
  const range = Math.max(0.0001, white - black)
  const contrast = clamp(adjustment.contrast, -100, 100)
  // Contrast 0 gives the tangent of 45 degrees, a slope of 1, and -100 gives 0, where all levels
  // meet in the middle. 100 would ask for the tangent of 90 degrees, so it has a fixed slope.
  const slope = contrast === 100 ? 100 : Math.tan((contrast / 100 + 1) * (Math.PI / 4))
  const brightness = clamp(adjustment.brightness, -100, 100) / 100
  const colorfulness = 1 + clamp(adjustment.colorfulness, -100, 100) / 100
  const tint = clamp(adjustment.redGreenTint, -100, 100) / 400
  const isPlain =
    black === 0 && white === 1 && !contrast && !brightness && colorfulness === 1 && !tint && !(adjustment.flags & 3)
  const gammas = [adjustment.redGamma, adjustment.greenGamma, adjustment.blueGamma]
  // Settings that change nothing skip the loop over the pixels.
  if (isPlain && gammas.every((gamma) => gamma === 10_000)) return
  const curves = gammas.map((gamma) => {
    // Gamma counts in ten-thousandths, and values outside the range act as 1. A gamma of 20000
    // gives exponent 0.5, so level 0.25 becomes 0.5.
    const exponent = gamma >= 2500 && gamma <= 65_000 ? 10_000 / gamma : 1
    return Float64Array.from({ length: 256 }, (_, value) => {
      const level = clamp((value / 255 - black) / range, 0, 1) ** exponent
      return (level - 0.5) * slope + 0.5 + brightness
    })
  })
  // Tint raises red and lowers green by the same amount, at most 0.25; blue stays.
  const shifts = [tint, -tint, 0]
  for (let index = 0; index < pixels.length; index += 4) {
    const levels = curves.map((curve, channel) => curve[pixels[index + channel]!]!)
    const luminance = 0.2126 * levels[0]! + 0.7152 * levels[1]! + 0.0722 * levels[2]!
    for (let channel = 0; channel < 3; channel++) {
      // Colourfulness scales the distance of a channel from the luminance. At -100 the factor is
      // 0, so before the tint all three channels equal the luminance, which is grey.
      let level = clamp(luminance + (levels[channel]! - luminance) * colorfulness + shifts[channel]!, 0, 1)
      if (adjustment.flags & INVERT) level = 1 - level
      // Keeps 0 and 1 in place and lifts what lies between: 0.5 becomes about 0.74.
      if (adjustment.flags & LOGARITHMIC) level = Math.log10(1 + 9 * level)
      pixels[index + channel] = Math.round(255 * level)
    }
  }
}

/**
 * The limit is three times 128, so a pixel is set when its channels average at least 128.
 */
const isSet = ({ width, pixels }: PixelImage, x: number, y: number): boolean => {
  const index = (y * width + x) * 4
  return pixels[index]! + pixels[index + 1]! + pixels[index + 2]! >= 384
}

/** Dark pixels of the mask hide those of the image. */
function applyMask({ image, source }: Transfer, mask: PixelImage, origin: Point = { x: 0, y: 0 }): void {
  // The mask origin belongs to the corner of the source, not of the image. With source.left 10 and
  // origin 0, image column 10 reads mask column 0. A mask smaller than the image repeats.
  const left = Math.trunc(origin.x) - Math.trunc(source.left)
  const top = Math.trunc(origin.y) - Math.trunc(source.top)
  for (let y = 0; y < image.height; y++) {
    const maskY = positiveModulo(y + top, mask.height)
    for (let x = 0; x < image.width; x++) {
      if (!isSet(mask, positiveModulo(x + left, mask.width), maskY)) image.pixels[(y * image.width + x) * 4 + 3] = 0
    }
  }
}

/** Makes room around the image, so that a blur can run out. */
function expandEdges(renderer: MetafileCanvasRenderer, transfer: Transfer, radius: number): void {
  const { image, source, points, destination } = transfer
  const edge = clamp(Math.ceil(radius), 0, 255)
  const width = image.width + 2 * edge
  const height = image.height + 2 * edge
  // If refuse returns, the transfer is unchanged and the caller blurs the image at its old size.
  if (exceedsBitmapLimits(width, height, renderer.limits)) {
    return renderer.refuse('Expanded blur bitmap exceeds configured limits')
  }
  const larger = createPixelImage(width, height)
  for (let y = 0; y < image.height; y++) {
    const row = image.pixels.subarray(y * image.width * 4, (y + 1) * image.width * 4)
    larger.pixels.set(row, ((y + edge) * width + edge) * 4)
  }
  // The edge as a share of the source, so that the destination grows at the same scale. Edge 5 on
  // a source 100 wide gives 0.05, and a destination 200 wide gains 10 on each side.
  const fx = edge / Math.max(1, widthOf(source))
  const fy = edge / Math.max(1, heightOf(source))
  transfer.image = larger
  // The old pixels moved right and down by one edge. Keeping left and top therefore takes in the
  // new edge on that side, and the far sides need twice the edge.
  transfer.source = { ...source, right: source.right + 2 * edge, bottom: source.bottom + 2 * edge }
  if (points) {
    const at = pointIn(points)
    // Shares below 0 and above 1 lie outside the old parallelogram, which widens it on all sides.
    transfer.points = [at(-fx, -fy), at(1 + fx, -fy), at(-fx, 1 + fy)]
    transfer.destination = boundsOf(transfer.points)
    return
  }
  const [w, h] = [widthOf(destination) * fx, heightOf(destination) * fy]
  transfer.destination = {
    left: destination.left - w,
    top: destination.top - h,
    right: destination.right + w,
    bottom: destination.bottom + h,
  }
}

/** Fills what lies beside the image: with the image again, with its mirror image or with one colour. */
function extend(renderer: MetafileCanvasRenderer, transfer: Transfer, attributes: ImageAttributes): void {
  const { image, source } = transfer
  const isInside = source.left >= 0 && source.top >= 0 && source.right <= image.width && source.bottom <= image.height
  if (isInside) return
  const width = Math.max(1, Math.ceil(widthOf(source)))
  const height = Math.max(1, Math.ceil(heightOf(source)))
  if (exceedsBitmapLimits(width, height, renderer.limits)) {
    return renderer.refuse('Expanded image-attributes bitmap exceeds configured limits')
  }
  const { wrapMode } = attributes
  const clampColor = parseRgbColor(attributes.clampColor)
  // With size 4 and flips, column 5 lies in the second copy at place 1 and reads column 2; column
  // -1 reads column 0. Without flips they read 1 and 3.
  const fold = (value: number, size: number, flips: boolean): number => {
    const place = positiveModulo(value, size)
    return flips && positiveModulo(Math.floor(value / size), 2) === 1 ? size - 1 - place : place
  }
  const extended = createPixelImage(width, height)
  for (let y = 0, to = 0; y < height; y++) {
    // The new image has one pixel for each unit of the source, so this row may be negative or past
    // the image.
    const row = Math.floor(source.top + y)
    for (let x = 0; x < width; x++, to += 4) {
      const column = Math.floor(source.left + x)
      const isOutside = column < 0 || row < 0 || column >= image.width || row >= image.height
      if (wrapMode === 4 && isOutside) {
        extended.pixels.set(clampColor, to)
        continue
      }
      // Modes 1 and 3 mirror every second copy across, modes 2 and 3 every second copy down. Mode
      // 4 gets here only for places inside the image, which fold leaves as they are.
      const fromX = fold(column, image.width, wrapMode === 1 || wrapMode === 3)
      const fromY = fold(row, image.height, wrapMode === 2 || wrapMode === 3)
      const from = (fromY * image.width + fromX) * 4
      extended.pixels.set(image.pixels.subarray(from, from + 4), to)
    }
  }
  transfer.image = extended
  // The destination stays, since the new image covers the same source area, rounded up to whole
  // pixels.
  transfer.source = { left: 0, top: 0, right: width, bottom: height }
}

interface Part {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/**
 * Rounds the source to whole pixels inside the image and keeps at least one each way, so that flip
 * and drawImage do not get an empty area. A source from 2.6 to 2.9 on a wide enough image becomes
 * column 3 with width 1.
 */
function drawnPart({ image, source }: Transfer): Part {
  const x = clamp(Math.round(source.left), 0, image.width - 1)
  const y = clamp(Math.round(source.top), 0, image.height - 1)
  return {
    x,
    y,
    width: Math.max(1, Math.min(image.width - x, Math.round(widthOf(source)))),
    height: Math.max(1, Math.min(image.height - y, Math.round(heightOf(source)))),
  }
}

/** The part alone, turned over where the file asks for it. */
function flip({ width, pixels }: PixelImage, part: Part, flipX: boolean, flipY: boolean): PixelImage {
  const flipped = createPixelImage(part.width, part.height)
  // Moves a pixel as one number instead of four bytes. The byteOffset must be a multiple of 4, or
  // the constructor throws.
  const from = new Uint32Array(pixels.buffer, pixels.byteOffset, pixels.length / 4)
  const to = new Uint32Array(flipped.pixels.buffer)
  for (let y = 0, index = 0; y < part.height; y++) {
    // With a part 3 rows high and flipY, the first row written is the third one read.
    const row = (part.y + (flipY ? part.height - 1 - y : y)) * width + part.x
    for (let x = 0; x < part.width; x++) to[index++] = from[row + (flipX ? part.width - 1 - x : x)]!
  }
  return flipped
}

function copyPixels(
  renderer: MetafileCanvasRenderer,
  command: BitmapCommand,
  { image, destination, points }: Transfer,
  part: Part,
  flipX: boolean,
  flipY: boolean,
): void {
  const { context, state } = renderer
  // putImageData ignores transform, clip and opacity, so the pixels go to a surface of their own
  // that drawImage can then place.
  const surface = renderer.createSurface(image.width, image.height)
  surfaceContext2d(surface).putImageData(toImageData(image), 0, 0)
  context.save()
  if (points) {
    // The transform turns the unit square into the parallelogram: 1, 0 lands on the second point
    // and 0, 1 on the third. Everything below therefore draws in a square of side 1, for points
    // and rectangle alike.
    const [origin, across, down] = points.map(renderer.map)
    context.transform(
      across!.x - origin!.x,
      across!.y - origin!.y,
      down!.x - origin!.x,
      down!.y - origin!.y,
      origin!.x,
      origin!.y,
    )
  } else {
    const { left, top, right, bottom } = renderer.mapRect(destination)
    context.translate(left, top)
    // At least one pixel each way, so that a very thin bitmap does not vanish.
    context.scale(Math.max(1, Math.round(right - left)), Math.max(1, Math.round(bottom - top)))
  }
  if (state.compositingMode === 'copy') {
    // This works only inside the square, where the canvas's own 'copy' operation would also clear
    // the rest of the clip.
    context.globalCompositeOperation = 'destination-out'
    context.fillRect(0, 0, 1, 1)
  }
  context.globalCompositeOperation = 'source-over'
  context.globalAlpha = command.opacity ?? 1
  // A flip turns x into 1 - x, so the image is mirrored within its square and does not move.
  context.transform(flipX ? -1 : 1, 0, 0, flipY ? -1 : 1, flipX ? 1 : 0, flipY ? 1 : 0)
  context.drawImage(surface, part.x, part.y, part.width, part.height, 0, 0, 1, 1)
  context.restore()
}

/** The brush at a pixel of the canvas. */
type PatternAt = (x: number, y: number) => ArrayLike<number>

/**
 * Settles the brush once and returns a reader for single pixels, so a tile is not decoded again
 * for each of them.
 */
function patternReader(renderer: MetafileCanvasRenderer): PatternAt {
  const { state, paints } = renderer
  const { brush, brushOrigin } = state
  const background = parseRgbColor(state.backgroundColor)
  if (brush.kind === 'pattern-brush') {
    if (brush.bitmap16Compatibility) return () => [0, 0, 0]
    const tile = ((): PixelImage | undefined => {
      try {
        return paints.decodeBrush(brush)
      } catch (error) {
        if (renderer.options.strict) throw error
        return undefined
      }
    })()
    // Outside strict mode a tile that cannot be decoded gives way to the background colour.
    if (!tile) return () => background
    return (x, y) => {
      // The tile repeats from the brush origin, not from the filled area, so neighbouring fills
      // join without a seam. The modulo must stay positive left of and above the origin.
      const column = positiveModulo(Math.floor(x - brushOrigin.x), tile.width)
      const index = (positiveModulo(Math.floor(y - brushOrigin.y), tile.height) * tile.width + column) * 4
      return tile.pixels.subarray(index, index + 3)
    }
  }
  const color = parseRgbColor(brush.color)
  if (brush.style !== 2) return () => color
  // Mode 1 is the transparent background: the gaps between hatch lines then enter the operation as
  // 0.
  const gap = state.backgroundMode === 1 ? [0, 0, 0] : background
  return (x, y) =>
    isHatchPixelSet(brush.hatch, Math.floor(x - brushOrigin.x), Math.floor(y - brushOrigin.y)) ? color : gap
}

/** Changes the pixels of an area one by one. What the clip hides stays. */
function changePixels(
  renderer: MetafileCanvasRenderer,
  rect: Rect,
  change: (pixels: Uint8ClampedArray, index: number, x: number, y: number) => void,
): void {
  // Rounded outwards and cut to the canvas. The callback gets places on the canvas, not within
  // this area.
  const area: Rect = {
    left: Math.max(0, Math.floor(rect.left)),
    top: Math.max(0, Math.floor(rect.top)),
    right: Math.min(renderer.width, Math.ceil(rect.right)),
    bottom: Math.min(renderer.height, Math.ceil(rect.bottom)),
  }
  const [width, height] = [widthOf(area), heightOf(area)]
  if (width <= 0 || height <= 0) return
  const data = renderer.readPixels(area)
  if (!data) return
  for (let y = 0, index = 0; y < height; y++) {
    for (let x = 0; x < width; x++, index += 4) change(data.data, index, area.left + x, area.top + y)
  }
  // putImageData on the canvas would overwrite what the clip protects, so the result goes back
  // through drawImage, which obeys it.
  const surface = renderer.createSurface(width, height)
  surfaceContext2d(surface).putImageData(data, 0, 0)
  const { context } = renderer
  context.save()
  context.beginPath()
  context.rect(area.left, area.top, width, height)
  context.clip()
  // Replaces colour and alpha instead of blending them. This mode also clears what the image does
  // not cover, hence the clip to the area above.
  context.globalCompositeOperation = 'copy'
  context.drawImage(surface, area.left, area.top)
  context.restore()
}

/** Combines image, brush and picture by the raster operation of the record. */
function combinePixels(
  renderer: MetafileCanvasRenderer,
  command: BitmapCommand,
  { destination }: Transfer,
  image: PixelImage,
  mask: PixelImage | undefined,
): void {
  const rect = renderer.mapRect(destination)
  // Without a decoded mask the first code applies everywhere.
  const isMasked = command.maskMode === 'rop4' && mask !== undefined
  // A 'rop4' record carries two codes: 0xaacc0020 copies where the mask is set and leaves the
  // picture alone elsewhere.
  const foreground = (command.rop >>> 16) & 255
  const background = (command.rop >>> 24) & 255
  const patternAt = patternReader(renderer)
  const opacity = clamp(command.opacity ?? 1, 0, 1)
  const origin = command.maskOrigin ?? { x: 0, y: 0 }
  // Image pixels for each canvas pixel. An image 10 wide on a rectangle 40 wide gives 0.25, so the
  // place 7 from the left reads column 1. The clamp below is needed because the area is rounded
  // outwards.
  const stretchX = image.width / Math.max(1, widthOf(rect))
  const stretchY = image.height / Math.max(1, heightOf(rect))
  changePixels(renderer, rect, (pixels, index, x, y) => {
    const column = clamp(Math.floor((x - rect.left) * stretchX), 0, image.width - 1)
    const row = clamp(Math.floor((y - rect.top) * stretchY), 0, image.height - 1)
    const from = (row * image.width + column) * 4
    const source = image.pixels.subarray(from, from + 4)
    // A fully transparent source pixel draws nothing, unless the operation ignores the source
    // anyway.
    if (!isMasked && source[3] === 0 && ropUsesSource(foreground)) return
    const isForeground =
      !isMasked ||
      isSet(mask, positiveModulo(origin.x + column, mask.width), positiveModulo(origin.y + row, mask.height))
    const code = isForeground ? foreground : background
    if (code === NOTHING) return
    let [red, green, blue] = pixels.subarray(index, index + 3) as unknown as [number, number, number]
    if (pixels[index + 3] === 0) {
      // On a blank canvas pixel, 0 under OR or XOR and 255 under AND would change nothing, so the
      // pixel stays blank instead of turning white. -1 matches no channel. Other sources meet a
      // blank pixel as white.
      const neutral = code === 0xee || code === 0x66 ? 0 : code === 0x88 ? 255 : -1
      if (source[0] === neutral && source[1] === neutral && source[2] === neutral) return
      red = green = blue = 255
    }
    const pattern = patternAt(x, y)
    ;[red, green, blue].forEach((before, channel) => {
      const value = evaluateRop3Byte(code, pattern[channel]!, source[channel]!, before)
      // Opacity mixes the result with what was there: 200 before, value 100 and opacity 0.25 give
      // 175.
      pixels[index + channel] = Math.round(before * (1 - opacity) + value * opacity)
    })
    pixels[index + 3] = 255
  })
}

const PATTERN_COPY = 0xf0

/** Fills a rectangle with the brush, combined with the picture as the record says. */
export function drawPatternBlt(renderer: MetafileCanvasRenderer, { rop, destination }: CommandOf<'pat-blt'>): void {
  const rect = renderer.mapRect(destination)
  const code = (rop >>> 16) & 255
  if (code === NOTHING) return
  // A plain brush fill needs no pixels read back. Nothing is filled when applyBrush reports false.
  if (code === PATTERN_COPY) {
    if (renderer.paints.applyBrush()) renderer.context.fillRect(rect.left, rect.top, widthOf(rect), heightOf(rect))
    return
  }
  const { brush } = renderer.state
  // A hollow brush has no pattern to combine, so the picture stays as it is.
  if (ropUsesPattern(code) && brush.kind === 'brush' && brush.style === 1) return
  const patternAt = patternReader(renderer)
  changePixels(renderer, rect, (pixels, index, x, y) => {
    const pattern = patternAt(x, y)
    const isBlank = pixels[index + 3] === 0
    for (let channel = 0; channel < 3; channel++) {
      // Blank pixels count as white, and the absent source as 0. Under 0x5a, which is pattern XOR
      // picture, a white brush thus turns a blank pixel black.
      const before = isBlank ? 255 : pixels[index + channel]!
      pixels[index + channel] = evaluateRop3Byte(code, pattern[channel]!, 0, before)
    }
    pixels[index + 3] = 255
  })
}
