/*
 * Turns pens, brushes and paints into fill and stroke settings of the renderer's canvas. Callers
 * ask for a setting, and paint only if the answer is true; the style behind it is a colour, a
 * gradient or a pattern. Both the older brushes and the newer paints end in the same hatch and
 * tile helpers, and share fillWith. Patterns and texture surfaces are kept in caches that live as
 * long as the factory, keyed by object or by colours. Arrowheads rely on the line width that the
 * stroke before them left in the context.
 */
import { type ColorText, parseRgbColor } from '../color'
import { decodeDib } from '../dib/decode-dib'
import type { PixelImage } from '../dib/rgba-dib'
import type {
  ArrowCap,
  PathCap,
  BrushObject,
  LinearGradientPaint,
  MetafilePaint,
  MetafileStroke,
  PatternBrushObject,
  RadialGradientPaint,
  TexturePaint,
  VectorPath,
} from '../drawing-objects'
import { type Point, transformPoint } from '../geometry'
import { MetafileParseError } from '../parse-error'
import { isHatchPixelSet } from './hatch'
import { vectorOutline } from './outline'
import { clamp, createPixelImage, toImageData } from './pixels'
import type { MetafileCanvasRenderer } from './renderer'
import { type MetafileSurface, surfaceContext2d } from './surface'

type Style = string | CanvasGradient | CanvasPattern

const OPAQUE = 2
const TRANSPARENT = 'rgba(0, 0, 0, 0)'

/**
 * Dashes and gaps alternate, so a list of odd length changes roles on its second round: [3, 1, 2]
 * becomes [3, 1, 2, 3, 1, 2].
 */
const twiceIfOdd = (dashes: number[]): number[] => (dashes.length % 2 ? [...dashes, ...dashes] : dashes)

/** Turns pens, brushes and paints into settings of the canvas. Nothing means that nothing is to be painted. */
export class PaintFactory {
  /**
   * Holds one pattern for a brush, with the colours it was made from. When those differ, the new
   * pattern takes the place of the old one.
   */
  private readonly patternCache = new Map<PatternBrushObject, { key: string; pattern: CanvasPattern }>()
  private readonly hatchCache = new Map<string, CanvasPattern>()
  private readonly textureSurfaceCache = new Map<TexturePaint, MetafileSurface>()

  constructor(private readonly renderer: MetafileCanvasRenderer) {}

  /** Sets the stroke to the selected pen. */
  applyPen(): boolean {
    const { state, context } = this.renderer
    const { pen } = state
    const lineStyle = pen.style & 15
    // Style 5 draws no line at all. A pen with a brush of its own takes that brush's style, which
    // may be undefined as well.
    const style = lineStyle === 5 ? undefined : pen.brush ? this.brushStyle(pen.brush) : this.penColor()
    if (style === undefined) return false
    context.strokeStyle = style
    const scale = this.renderer.logicalScale()
    // A canvas line has one width, so the scales of both axes are averaged. A pen of width 3 under
    // scales 2 and 4 becomes 9 pixels wide; a width of 0 still gives a line of one pixel.
    const mean = (scale.width + scale.height) / 2
    const width = Math.max(1, pen.width * mean)
    context.lineWidth = width
    context.miterLimit = state.miterLimit
    const isGeometric = (pen.style & 0x10000) !== 0
    if (isGeometric) {
      const cap = pen.style & 0xf00
      const join = pen.style & 0xf000
      context.lineCap = cap === 0x100 ? 'square' : cap === 0x200 ? 'butt' : 'round'
      context.lineJoin = join === 0x1000 ? 'bevel' : join === 0x2000 ? 'miter' : 'round'
    } else {
      // Here cap and join come from the state and not from the pen's bits. A line style other than
      // 0 gets round caps unless the state asks for square ones.
      const roundCap = state.lineCap === 2 || lineStyle !== 0
      context.lineCap = state.lineCap === 1 ? 'square' : roundCap ? 'round' : 'butt'
      context.lineJoin = state.lineJoin === 1 ? 'bevel' : state.lineJoin === 2 ? 'round' : 'miter'
    }
    context.lineDashOffset = 0
    context.setLineDash(this.penDashes(lineStyle, width, isGeometric ? mean : 1))
    return true
  }

  private penColor(): ColorText {
    const { pen, palette } = this.renderer.state
    // A palette place without an entry falls back to the pen's own colour.
    return (pen.paletteIndex !== undefined && palette.entries[pen.paletteIndex]) || pen.color
  }

  private penDashes(lineStyle: number, width: number, scale: number): number[] {
    // These lengths are logical units for a geometric pen and pixels for others, as applyPen
    // passes a scale of 1 then. The lower limit of 0.01 keeps zero lengths as tiny dashes.
    const own = this.renderer.state.pen.dashPattern?.map((length) => Math.max(0.01, length * scale))
    // A pattern with nothing above 0.01 would leave no usable dashes, so the line is drawn solid.
    if (own?.length) return own.some((length) => length > 0.01) ? twiceIfOdd(own) : []
    // Built-in patterns count in line widths: style 1 with a width of 2 gives [12, 6]. Styles
    // without a list are solid.
    const pattern = [[], [6, 3], [1, 2], [6, 2, 1, 2], [6, 2, 1, 2, 1, 2]][lineStyle] ?? []
    return pattern.map((length) => length * width)
  }

  /** Sets the fill to the selected brush. */
  applyBrush(): boolean {
    return this.fillWith(this.brushStyle(this.renderer.state.brush))
  }

  private fillWith(style: Style | undefined): boolean {
    if (style === undefined) return false
    this.renderer.context.fillStyle = style
    return true
  }

  /** The brush that the pen or the state holds. */
  brushStyle(brush: BrushObject | PatternBrushObject): Style | undefined {
    const { state } = this.renderer
    if (brush.kind === 'pattern-brush') return this.brushPattern(brush)
    // Style 1 is the hollow brush, for which callers paint nothing. Style 2 goes on to the hatch,
    // and others are filled with the plain colour.
    if (brush.style === 1) return undefined
    const color = (brush.paletteIndex !== undefined && state.palette.entries[brush.paletteIndex]) || brush.color
    if (brush.style !== 2) return color
    // The gaps of a hatch show the background colour in opaque mode, and let the picture through
    // otherwise.
    return this.hatchPattern(brush.hatch, color, state.backgroundMode === OPAQUE ? state.backgroundColor : TRANSPARENT)
  }

  private brushPattern(brush: PatternBrushObject): Style | undefined {
    if (brush.bitmap16Compatibility) return '#000000'
    const { state, options } = this.renderer
    const usesPalette = brush.colorUsage === 1 || brush.colorUsage === 2
    const colors = usesPalette ? state.palette.entries : [state.backgroundColor, state.textColor]
    // Colours belong to the key because the pixels are made from them. When the text colour
    // changes, a monochrome brush with colour usage 0 gets a new key and is decoded again; a brush
    // that carries its own colours keeps its pattern.
    const key = usesPalette || brush.monochrome ? colors.join('|') : ''
    const cached = this.patternCache.get(brush)
    if (cached?.key === key) return cached.pattern
    try {
      const pattern = this.repeat(this.decodeBrush(brush))
      this.patternCache.set(brush, { key, pattern })
      return pattern
    } catch (error) {
      // Without strict the shape loses its fill and the drawing goes on. Nothing is cached then,
      // so the next use tries again.
      if (options.strict) throw error
      return undefined
    }
  }

  /** A bitmap of two colours has those of text and background. */
  decodeBrush({ dib, bitsOffset, colorUsage, monochrome, invertMonochrome }: PatternBrushObject): PixelImage {
    // Its pixels say which of the two, whatever colours stand in its table.
    const image = this.decodeGdiDib(dib, bitsOffset, monochrome ? 0 : colorUsage)
    if (!monochrome) return image
    const { textColor, backgroundColor } = this.renderer.state
    const text = parseRgbColor(textColor)
    const background = parseRgbColor(backgroundColor)
    const { pixels } = image
    for (let index = 0; index < pixels.length; index += 4) {
      // The comparison with 128 comes first, and invertMonochrome then flips its result. A red
      // value of 200 gives the text colour, or the background colour when inverted. Each colour
      // fills four bytes, alpha included.
      pixels.set(pixels[index]! >= 128 !== Boolean(invertMonochrome) ? text : background, index)
    }
    return image
  }

  private surfaceOf(image: PixelImage): MetafileSurface {
    const surface = this.renderer.createSurface(image.width, image.height)
    surfaceContext2d(surface).putImageData(toImageData(image), 0, 0)
    return surface
  }

  private repeat(image: PixelImage): CanvasPattern {
    return this.renderer.context.createPattern(this.surfaceOf(image), 'repeat')!
  }

  private hatchPattern(style: number, foreground: ColorText, background: ColorText): CanvasPattern {
    // The colours are part of the key, so a hatch in another colour becomes a pattern of its own.
    const key = [style, foreground, background].join('|')
    const cached = this.hatchCache.get(key)
    if (cached) return cached
    const image = createPixelImage(8, 8)
    const colors = [parseRgbColor(background), parseRgbColor(foreground)]
    for (let index = 0; index < 64; index++) {
      // The remainder gives the column and the shift the row: index 19 is column 3 of row 2.
      image.pixels.set(colors[isHatchPixelSet(style, index % 8, index >> 3) ? 1 : 0]!, index * 4)
    }
    const pattern = this.repeat(image)
    this.hatchCache.set(key, pattern)
    return pattern
  }

  applyPaint(paint: MetafilePaint): boolean {
    return this.fillWith(this.paintStyle(paint))
  }

  paintStyle(paint: MetafilePaint): Style | undefined {
    switch (paint.kind) {
      case 'solid':
        return paint.color
      case 'hatch':
        return this.hatchPattern(paint.hatch, paint.foreground, paint.background)
      case 'texture':
        return this.texturePattern(paint)
      case 'linear-gradient':
        return this.linearGradient(paint)
      case 'radial-gradient':
        return this.radialGradient(paint)
      default:
        return undefined
    }
  }

  /** Painted pixel by pixel: a canvas gradient doesn't repeat. */
  private linearGradient({ rect, matrix, wrapMode, startColor, endColor }: LinearGradientPaint): CanvasPattern {
    const { renderer } = this
    // Both ends lie on the top edge of the rectangle and go through the paint's matrix before the
    // renderer's mapping, so the gradient turns with both.
    const place = (x: number): Point => {
      const point = { x, y: rect.top }
      return renderer.map(matrix ? transformPoint(matrix, point) : point)
    }
    const from = place(rect.left)
    const to = place(rect.right)
    const [dx, dy] = [to.x - from.x, to.y - from.y]
    // This is the squared length of the axis, as the projection below needs it. The lower limit
    // avoids a division by zero where both ends fall on the same point.
    const length = Math.max(1e-12, dx * dx + dy * dy)
    const colors = gradientColors(startColor, endColor)
    const { width, height } = renderer
    const image = createPixelImage(width, height)
    // Shares the buffer of the image, so one word writes a whole pixel. gradientColors fills its
    // words through bytes too, which keeps the channel order right on any machine.
    const words = new Uint32Array(image.pixels.buffer)
    const last = colors.length - 1
    for (let y = 0, index = 0; y < height; y++) {
      // t is the place of the pixel's middle along the axis, 0 at the start and 1 at the end. For
      // an axis from (0, 0) to (100, 0), the first pixel has 0.005 and each next one 0.01 more.
      let t = ((0.5 - from.x) * dx + (y + 0.5 - from.y) * dy) / length
      const step = dx / length
      for (let x = 0; x < width; x++, t += step) words[index++] = colors[Math.round(wrap(t, wrapMode) * last)]!
    }
    // The tile is as large as the canvas and starts at its corner, so canvas pixels and image
    // pixels coincide.
    return renderer.context.createPattern(this.surfaceOf(image), 'no-repeat')!
  }

  private radialGradient(paint: RadialGradientPaint): CanvasGradient {
    const { renderer } = this
    const place = (point: Point): Point => renderer.map(paint.matrix ? transformPoint(paint.matrix, point) : point)
    const center = place(paint.center)
    // The radius is the mapped distance to the point right of the centre, and at least one pixel.
    const edge = place({ x: paint.center.x + paint.radius, y: paint.center.y })
    const radius = Math.max(1, Math.hypot(edge.x - center.x, edge.y - center.y))
    const gradient = renderer.context.createRadialGradient(center.x, center.y, 0, center.x, center.y, radius)
    const ends = [
      { offset: 0, color: paint.startColor },
      { offset: 1, color: paint.endColor },
    ]
    for (const { offset, color } of paint.stops?.length ? paint.stops : ends) {
      // addColorStop throws for an offset outside 0 to 1.
      gradient.addColorStop(clamp(offset, 0, 1), color)
    }
    return gradient
  }

  private texturePattern(paint: TexturePaint): CanvasPattern | undefined {
    const { renderer } = this
    try {
      // The surface depends on the paint alone and can be kept. The pattern is made anew at each
      // use because its transform follows the current mapping.
      let surface = this.textureSurfaceCache.get(paint)
      if (!surface) {
        surface = this.mirroredTexture(paint)
        this.textureSurfaceCache.set(paint, surface)
      }
      const pattern = renderer.context.createPattern(surface, paint.wrapMode === 4 ? 'no-repeat' : 'repeat')!
      const scale = renderer.logicalScale()
      const origin = renderer.map({ x: 0, y: 0 })
      const { m11, m12, m21, m22, dx, dy } = paint.matrix ?? { m11: 1, m12: 0, m21: 0, m22: 1, dx: 0, dy: 0 }
      const { width: x, height: y } = scale
      // Applies the paint's matrix first, then the logical scale, then the mapped origin. With dx
      // 10, a horizontal scale of 2 and the origin at 5, the texture starts at 25.
      pattern.setTransform(new DOMMatrix([m11 * x, m12 * y, m21 * x, m22 * y, origin.x + dx * x, origin.y + dy * y]))
      return pattern
    } catch (error) {
      if (renderer.options.strict) throw error
      return undefined
    }
  }

  /** The image, with its mirror images beside it where the texture turns over at each edge. */
  private mirroredTexture({ dib, wrapMode }: TexturePaint): MetafileSurface {
    const image = this.surfaceOf(decodeDib(dib, this.renderer.limits))
    const flipsX = wrapMode === 1 || wrapMode === 3
    const flipsY = wrapMode === 2 || wrapMode === 3
    if (!flipsX && !flipsY) return image
    const { width, height } = image
    const surface = this.renderer.createSurface(flipsX ? width * 2 : width, flipsY ? height * 2 : height)
    const context = surfaceContext2d(surface)
    for (const x of flipsX ? [1, -1] : [1]) {
      for (const y of flipsY ? [1, -1] : [1]) {
        // A scale of -1 draws leftwards or upwards from the origin, so the origin moves to the far
        // edge of the doubled surface. An image 4 wide fills columns 0 to 4 and, mirrored, 8 back
        // to 4. The repeated tile then joins without a seam.
        context.setTransform(x, 0, 0, y, x < 0 ? width * 2 : 0, y < 0 ? height * 2 : 0)
        context.drawImage(image, 0, 0)
      }
    }
    return surface
  }

  applyStroke(stroke: MetafileStroke): boolean {
    const { context, state } = this.renderer
    const style = this.paintStyle(stroke.paint)
    if (style === undefined) return false
    const scale = this.renderer.logicalScale()
    const width = Math.max(1, (Math.abs(stroke.width) * (scale.width + scale.height)) / 2)
    // A line on the canvas has the same cap at both ends; the start cap wins where both are given.
    const cap = stroke.startCap ?? stroke.endCap
    context.strokeStyle = style
    context.lineWidth = width
    context.lineCap = cap === 2 ? 'round' : cap === 1 ? 'square' : 'butt'
    context.lineJoin = stroke.join === 2 ? 'round' : stroke.join === 1 ? 'bevel' : 'miter'
    context.miterLimit = stroke.miterLimit ?? state.miterLimit
    const named = [[], [3, 1], [1, 1], [3, 1, 1, 1], [3, 1, 1, 1, 1, 1]][stroke.dashStyle ?? 0] ?? []
    // Unlike the lengths of a pen, these count in line widths whether they are named or the
    // stroke's own. Style 1 with a width of 2 gives [6, 2].
    const dashes = stroke.dashPattern?.length ? twiceIfOdd([...stroke.dashPattern]) : named
    context.setLineDash(dashes.map((length) => length * width))
    context.lineDashOffset = (stroke.dashOffset ?? 0) * width
    return true
  }

  /** Draws the arrowheads of a path that has just been stroked. */
  drawVectorCaps({ points }: VectorPath, stroke: MetafileStroke): void {
    const { customStartCap, customEndCap } = stroke
    if (points.length < 2 || !(customStartCap || customEndCap)) return
    // Negative indices count from the end, so -1 is the last point and -2 its neighbour. The
    // neighbour gives the direction in which the cap points.
    const place = (index: number): Point => this.renderer.map(points.at(index)!)
    if (customStartCap) this.drawCap(place(0), place(1), customStartCap, stroke)
    if (customEndCap) this.drawCap(place(-1), place(-2), customEndCap, stroke)
  }

  private drawCap(tip: Point, from: Point, cap: ArrowCap | PathCap, stroke: MetafileStroke): void {
    const distance = Math.hypot(tip.x - from.x, tip.y - from.y)
    // Two equal points give no direction, and dividing by their distance would yield NaN.
    if (distance === 0) return
    const { context } = this.renderer
    const direction = { x: (tip.x - from.x) / distance, y: (tip.y - from.y) / distance }
    // The width is the one that applyStroke has set, in pixels. Caps have to be drawn before
    // anything else changes it.
    const unit = context.lineWidth * cap.widthScale
    // The path of a cap has its y axis along the line and its x axis across it. For a line going
    // right, the cap's point (0, -2) lies two units left of the tip.
    const outline =
      cap.kind === 'arrow'
        ? arrowOutline(tip, direction, cap, unit)
        : vectorOutline(cap.path, ({ x, y }) => ({
            x: tip.x + (direction.x * y - direction.y * x) * unit,
            y: tip.y + (direction.y * y + direction.x * x) * unit,
          }))
    if (cap.filled && this.applyPaint(stroke.paint)) context.fill(outline)
    // A filled path cap is complete here. An arrow is outlined as well, which makes it larger by
    // half a line width.
    if (cap.kind === 'path' && cap.filled) return
    // The dashes of the line itself must not break up the outline of its cap.
    context.setLineDash([])
    context.stroke(outline)
  }
  /** Reads a bitmap whose colours may be places in the selected palette. */
  decodeGdiDib(dib: Uint8Array, bitsOffset?: number, colorUsage = 0, sourceAlpha = false): PixelImage {
    const { limits, state } = this.renderer
    // Other usages mean that the bitmap brings its own colours, so it needs no rebuilding.
    if (colorUsage !== 1 && colorUsage !== 2) return decodeDib(dib, limits, bitsOffset, sourceAlpha)
    // The fields read below reach up to byte 36, within the 40 bytes demanded here.
    if (dib.length < 40) throw new MetafileParseError('Palette-indexed DIB header is truncated', 0)
    const view = new DataView(dib.buffer, dib.byteOffset, dib.length)
    const headerSize = view.getUint32(0, true)
    const bitCount = view.getUint16(14, true)
    if (headerSize < 40 || headerSize > dib.length || bitCount > 8) {
      throw new MetafileParseError('Invalid palette-indexed DIB', 0)
    }
    // A count of 0 means the full table: 16 colours for 4 bits.
    const count = view.getUint32(32, true) || 2 ** bitCount
    // Usage 1 stores a 16-bit palette place for each colour. Usage 2 stores no table, and the
    // pixel values themselves are the places.
    const tableBytes = colorUsage === 1 ? count * 2 : 0
    const bits = bitsOffset ?? headerSize + tableBytes
    if (count > 256 || headerSize + tableBytes > bits || bits > dib.length) {
      throw new MetafileParseError('Palette-indexed DIB color table is truncated', headerSize)
    }
    const tableEnd = headerSize + count * 4
    // The bitmap is rebuilt with a table of four-byte colours in front of its pixels. A header of
    // 40 bytes with 16 places has its pixels at 72 by default; in the copy they start at 40 + 64 =
    // 104.
    const colored = new Uint8Array(tableEnd + dib.length - bits)
    colored.set(dib.subarray(0, headerSize))
    // The header now states the count outright, so it agrees with the new table even where it held
    // 0.
    new DataView(colored.buffer).setUint32(32, count, true)
    for (let index = 0; index < count; index++) {
      const place = colorUsage === 1 ? view.getUint16(headerSize + index * 2, true) : index
      // A place beyond the palette becomes black. The table wants blue first, hence the changed
      // order below.
      const [red, green, blue] = parseRgbColor(state.palette.entries[place] ?? 'rgb(0, 0, 0)')
      colored.set([blue, green, red, 0], headerSize + index * 4)
    }
    colored.set(dib.subarray(bits), tableEnd)
    return decodeDib(colored, limits, tableEnd, sourceAlpha)
  }
}

/**
 * The vector (-uy, ux) stands across the line. With the tip at (10, 0), direction (1, 0), length 6
 * and half 2, the corners are (4, 2) and (4, -2). An inset of 2 pulls the middle of the base to
 * (6, 0).
 */
function arrowOutline(tip: Point, { x: ux, y: uy }: Point, cap: ArrowCap, unit: number): Path2D {
  const length = cap.height * unit
  const half = (cap.width * unit) / 2
  const inset = clamp(cap.middleInset * unit, 0, length)
  const base = { x: tip.x - ux * length, y: tip.y - uy * length }
  const arrow = new Path2D()
  arrow.moveTo(tip.x, tip.y)
  arrow.lineTo(base.x - uy * half, base.y + ux * half)
  if (inset > 0) arrow.lineTo(base.x + ux * inset, base.y + uy * inset)
  arrow.lineTo(base.x + uy * half, base.y - ux * half)
  arrow.closePath()
  return arrow
}

/**
 * Brings t into 0 to 1. Modes 0 and 2 start over, so 1.25 becomes 0.25; modes 1 and 3 run back, so
 * 1.25 becomes 0.75 and 2.25 becomes 0.25. Other modes hold the end colours.
 */
function wrap(t: number, wrapMode: number): number {
  if (wrapMode === 0 || wrapMode === 2) return t - Math.floor(t)
  if (wrapMode !== 1 && wrapMode !== 3) return clamp(t, 0, 1)
  const u = t - 2 * Math.floor(t / 2)
  return u <= 1 ? u : 2 - u
}

const GRADIENT_STEPS = 1024

/** The colours between two others as pixels, mixed by how much each of them covers. */
function gradientColors(start: ColorText, end: ColorText): Uint32Array {
  const from = parseRgbColor(start)
  const to = parseRgbColor(end)
  const colors = new Uint32Array(GRADIENT_STEPS)
  const pixels = new Uint8ClampedArray(colors.buffer)
  for (let step = 0; step < GRADIENT_STEPS; step++) {
    const t = step / (GRADIENT_STEPS - 1)
    const alpha = Math.round(from[3] * (1 - t) + to[3] * t)
    // Leaves the pixel transparent black and avoids dividing by zero below.
    if (alpha === 0) continue
    for (let channel = 0; channel < 3; channel++) {
      // Weighting by alpha keeps the hidden colour of a transparent end from showing. Midway from
      // transparent red to opaque blue, red stays 0 and blue is about 254 at alpha 128.
      pixels[step * 4 + channel] = (from[channel]! * from[3] * (1 - t) + to[channel]! * to[3] * t) / alpha
    }
    pixels[step * 4 + 3] = alpha
  }
  return colors
}
