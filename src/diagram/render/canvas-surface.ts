/*
 * Paints paths, texts and pictures of a page on one canvas context that the methods share. A
 * path's data becomes a `Path2D` through a cache, its fill a canvas style through `fillStyle`, and
 * a shadow is painted by `cast` before the thing that casts it. Since the context keeps its state
 * between calls, each step sets what it needs and puts back what a later one relies on, above all
 * an alpha of 1 and a line without dashes.
 */
import type { Matrix } from '../model'
import type { PageSurface, PatternFill, PathPaint, PlacedPicture, PlacedText } from './surface'
import { shadowLook } from './surface'
import { applyTextStyle } from './text-style'

type Context = CanvasRenderingContext2D

export interface DecodedPicture {
  readonly image: CanvasImageSource
  readonly width: number
  readonly height: number
}

/**
 * Shared by the surfaces of the whole module, with the path data as key. An outline from here must
 * not be changed: `path` adds it to a new `Path2D` when it has to be placed.
 */
const outlines = new Map<string, Path2D>()
const MOST_OUTLINES = 4000

function outlineOf(d: string): Path2D {
  let outline = outlines.get(d)
  if (!outline) {
    // Emptied as a whole before one more is added, so it never holds more than `MOST_OUTLINES`. An
    // outline in use stays valid, as its user still holds it.
    if (outlines.size >= MOST_OUTLINES) outlines.clear()
    outlines.set(d, (outline = new Path2D(d)))
  }
  return outline
}

/** Hatches have opacities of their own. */
const fillAlpha = (fill: NonNullable<PathPaint['fill']>, opacity: number) =>
  typeof fill === 'string' || fill.kind === 'gradient' ? opacity : 1

/** Far enough outside any canvas for a shape whose shadow alone is to be seen. */
const ASIDE = 100_000

/**
 * Paints on a canvas whose transform brings the page's units onto it. `scale` is how many pixels a unit takes;
 * `pictures` are those that could be read.
 */
export class CanvasSurface implements PageSurface {
  constructor(
    private readonly context: Context,
    private readonly scale: number,
    private readonly pictures: ReadonlyMap<string, DecodedPicture>,
  ) {}

  group({ matrix }: { readonly matrix?: Matrix }, draw: () => void): void {
    // Without a matrix nothing is saved, so what `draw` changes in the context's state remains
    // afterwards.
    if (!matrix) return draw()
    this.context.save()
    this.context.transform(...matrix)
    draw()
    this.context.restore()
  }

  path(d: string, { fill, fillOpacity = 1, stroke, shadow }: PathPaint, place?: Matrix): void {
    const { context } = this
    const isShifted = place && place[0] === 1 && place[1] === 0 && place[2] === 0 && place[3] === 1
    // The quick way is for a mere shift. Gradients and hatches are left out because their
    // coordinates would move along with the context, and shadows because `cast` has to paint
    // first.
    if (isShifted && !shadow && typeof fill !== 'object') {
      // Shapes of one kind share their outline.
      const [, , , , x, y] = place
      context.translate(x, y)
      this.draw(outlineOf(d), { fill, fillOpacity, stroke })
      context.translate(-x, -y)
      return
    }
    const path = place ? new Path2D() : outlineOf(d)
    // The matrix goes into the path, not into the context. A place that enlarges the outline thus
    // leaves line width and dashes alone, and a gradient's points still count in the coordinates
    // outside the place.
    if (place) path.addPath(outlineOf(d), new DOMMatrix([...place]))
    if (shadow) {
      this.cast(shadow, () => {
        // A filled shape casts its shadow by its fill alone, others by their line. Opacities are
        // multiplied into the one `cast` has set: a shadow of 0.5 under a fill of 0.5 comes out at
        // 0.25.
        if (fill) {
          context.globalAlpha *= fillAlpha(fill, fillOpacity)
          context.fillStyle = this.fillStyle(fill)
          context.fill(path)
        } else if (stroke) {
          context.globalAlpha *= stroke.opacity
          context.lineWidth = stroke.width
          context.stroke(path)
        }
      })
    }
    this.draw(path, { fill, fillOpacity, stroke })
  }

  private draw(path: Path2D, { fill, fillOpacity = 1, stroke }: PathPaint): void {
    const { context } = this
    if (fill) {
      context.globalAlpha = fillAlpha(fill, fillOpacity)
      context.fillStyle = this.fillStyle(fill)
      context.fill(path)
    }
    if (stroke) {
      context.globalAlpha = stroke.opacity
      context.strokeStyle = this.known(stroke.color)
      context.lineWidth = stroke.width
      context.lineCap = stroke.cap
      context.lineJoin = stroke.join
      context.setLineDash([...stroke.dash])
      context.stroke(path)
      // `cast` strokes without setting dashes, so those of this line must not stay behind.
      context.setLineDash([])
    }
    // `image` fills the place of an unread picture without setting an alpha, and relies on this
    // one.
    context.globalAlpha = 1
  }

  /** Draws the shadow alone, which is as faint as what casts it: that lies far outside. */
  private cast(shadow: NonNullable<PathPaint['shadow']>, draw: () => void): void {
    const { context, scale } = this
    const { dx, dy, blur, color, opacity } = shadowLook(shadow)
    context.save()
    const { a, b, c, d, e, f } = context.getTransform()
    // The canvas applies shadow offsets in pixels, whatever the transform. So the shape moves
    // `ASIDE` pixels to the left and the offset brings only its shadow back: with dx 3 and a scale
    // of 2 it is 100,006, which puts the shadow 6 pixels to the right.
    context.setTransform(a, b, c, d, e - ASIDE, f)
    context.globalAlpha = opacity
    context.shadowColor = color
    context.shadowBlur = blur * scale
    context.shadowOffsetX = dx * scale + ASIDE
    context.shadowOffsetY = dy * scale
    draw()
    context.restore()
  }

  text({ text, x, baseline, anchor, width, style, isRightToLeft }: PlacedText): void {
    const { context } = this
    applyTextStyle(context, style)
    context.textAlign = anchor === 'middle' ? 'center' : anchor === 'end' ? 'right' : 'left'
    context.textBaseline = 'alphabetic'
    context.direction = isRightToLeft ? 'rtl' : 'ltr'
    context.fillStyle = style.color
    context.globalAlpha = style.opacity
    context.fillText(text, x, baseline)
    // `fillText` follows the anchor by itself, but rectangles need a left edge. With x 100 and a
    // width of 40 the lines begin at 80 for a middle anchor, at 60 for an end and at 100
    // otherwise.
    const left = anchor === 'middle' ? x - width / 2 : anchor === 'end' ? x - width : x
    for (const [top, thickness] of decorationLines(style)) context.fillRect(left, baseline + top, width, thickness)
    context.globalAlpha = 1
  }

  image({ src, x, y, width, height, fit, opacity, shadow }: PlacedPicture): void {
    const { context } = this
    const picture = this.pictures.get(src)
    if (!picture) {
      // A picture that can't be read leaves its place visible.
      context.fillStyle = '#e5e7eb'
      context.fillRect(x, y, width, height)
      return
    }
    context.save()
    if (shadow) {
      this.cast(shadow, () => {
        context.globalAlpha *= opacity
        context.fillRect(x, y, width, height)
      })
    }
    context.globalAlpha = opacity
    // A picture without a size of its own would mean a division by zero below, so it is stretched
    // like one that is to fill its place.
    if (fit === 'fill' || !picture.width || !picture.height) context.drawImage(picture.image, x, y, width, height)
    else {
      const scales = [width / picture.width, height / picture.height]
      // A picture of 200 by 100 in a place of 100 by 100 has the scales 0.5 and 1. Contained, it
      // is drawn 100 by 50 with 25 free above and below; otherwise 200 by 100, with 50 clipped off
      // on either side.
      const scale = fit === 'contain' ? Math.min(...scales) : Math.max(...scales)
      const [drawnWidth, drawnHeight] = [picture.width * scale, picture.height * scale]
      context.beginPath()
      context.rect(x, y, width, height)
      context.clip()
      context.drawImage(
        picture.image,
        x + (width - drawnWidth) / 2,
        y + (height - drawnHeight) / 2,
        drawnWidth,
        drawnHeight,
      )
    }
    context.restore()
  }

  private fillStyle(fill: NonNullable<PathPaint['fill']>): string | CanvasGradient | CanvasPattern {
    if (typeof fill === 'string') return this.known(fill)
    // Where the tile gets no context, the hatch's line colour fills the whole shape.
    if (fill.kind === 'pattern') return this.hatch(fill) ?? fill.color
    const gradient = this.context.createLinearGradient(fill.x1, fill.y1, fill.x2, fill.y2)
    for (const { position, color, opacity } of fill.stops) {
      gradient.addColorStop(position, colorWithOpacity(this.known(color), opacity))
    }
    return gradient
  }

  /** What is no colour is black, as in the file. The canvas would go on with its last one, or refuse a gradient. */
  private known(color: string): string {
    // The canvas ignores a colour it can't read, so the black set just before remains. Reading it
    // back also turns names into digits, 'red' into '#ff0000', which `colorWithOpacity` needs for
    // gradient stops. As this overwrites the fill style, callers set theirs afterwards.
    this.context.fillStyle = '#000000'
    this.context.fillStyle = color
    return this.context.fillStyle
  }

  private hatch({ pattern, color, opacity, background, backgroundOpacity }: PatternFill): CanvasPattern | null {
    // Finer than a unit, so that lines stay sharp when the page is enlarged.
    const detail = Math.min(8, Math.max(1, Math.ceil(this.scale)))
    const { spacing, angles, lineWidth } = pattern
    const tile = this.context.canvas.ownerDocument.createElement('canvas')
    // With a spacing of 5 and a scale of 2.5 the detail is 3 and the tile 15 pixels wide; the
    // pattern's transform below shrinks it to 5 units again.
    tile.width = tile.height = spacing * detail
    const context = tile.getContext('2d')
    if (!context) return null
    context.scale(detail, detail)
    context.globalAlpha = backgroundOpacity
    context.fillStyle = background
    context.fillRect(0, 0, spacing, spacing)
    context.globalAlpha = opacity
    context.strokeStyle = color
    context.lineWidth = lineWidth
    for (const angle of angles) {
      context.save()
      context.translate(spacing / 2, spacing / 2)
      // Angles count against the clock, while the canvas turns with it.
      context.rotate((-angle * Math.PI) / 180)
      context.translate(-spacing / 2, -spacing / 2)
      context.beginPath()
      // Slanted lines come closer together, or the tiles wouldn't join.
      const step = angle % 90 ? spacing * Math.SQRT1_2 : spacing
      // Lines reach well beyond the tile on all sides, so that its corners are still hatched after
      // the turn. At 45 degrees and a spacing of 10 they are 7.07 apart, which makes 10 along the
      // tile's edge.
      for (let line = -3; line <= 3; line++) {
        const y = spacing / 2 + line * step
        context.moveTo(-2 * spacing, y)
        context.lineTo(3 * spacing, y)
      }
      context.stroke()
      context.restore()
    }
    const made = this.context.createPattern(tile, 'repeat')
    made?.setTransform(new DOMMatrix([1 / detail, 0, 0, 1 / detail, 0, 0]))
    return made
  }
}

/** Lines under, through and over a text: their tops from the baseline, and how thick they are. */
export function decorationLines(style: PlacedText['style']): [top: number, thickness: number][] {
  const { size, underline, isStruck, isOverlined } = style
  // At size 16 a line is 1 thick, and the second of a double underline starts 2 below the first,
  // which leaves a gap of 1. Sizes under 12 stay at 0.75.
  const thickness = Math.max(0.75, size / 16)
  const lines: [number, number][] = []
  if (underline !== 'none') lines.push([0.12 * size, thickness])
  if (underline === 'double') lines.push([0.12 * size + 2 * thickness, thickness])
  if (isStruck) lines.push([-0.28 * size, thickness])
  if (isOverlined) lines.push([-0.95 * size, thickness])
  return lines
}

/** A colour with its own opacity. Colours by name stay opaque. */
export function colorWithOpacity(color: string, opacity = 1): string {
  // '#f80' at 0.5 becomes 'rgba(255, 136, 0, 0.5)'. Whatever isn't three or six hex digits comes
  // back as it was.
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(color)?.[1]
  if (!digits || opacity >= 1) return color
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const channels = [0, 2, 4].map((at) => parseInt(full.slice(at, at + 2), 16))
  return `rgba(${channels.join(', ')}, ${Math.max(0, opacity)})`
}
