import { cutPath } from '@/graphics/shapes'
import type { PptxElementBase, PptxGradient, PptxLine, PptxPaint } from '../../model'
import { isPainted, mixedColor } from './colors'
import { dashArray } from './dashes'
import { gradientFillCss, type Size, svgGradient } from './gradients'
import { lineEnd } from './line-ends'
import { classOf, createNode, createSvg, nextSerial, setFacts, setStyles } from '../nodes'
import { type Outline, outlineOf } from './outline'
import { svgPattern } from './patterns'
import { paintPicture } from './picture-fill'
import type { SlideContext } from '../rendering'

type Painted = PptxPaint & PptxElementBase

export interface Stroke {
  readonly color: string
  readonly width: number
  readonly gradient?: PptxGradient
  readonly line: PptxLine
}

/** How the line around or along a shape is drawn; nothing when there is none. */
export function strokeOf({ line = {}, border, borderWidth }: PptxPaint): Stroke | undefined {
  const color = line.color ?? border
  const width = line.width ?? borderWidth ?? 1
  if (!(width > 0) || !(line.gradient || isPainted(color))) return undefined
  return { color: color ?? 'none', width, line, ...(line.gradient && { gradient: line.gradient }) }
}

export const isFilled = ({ fill, fillGradient, fillImage }: PptxPaint): boolean =>
  !!fillGradient || !!fillImage || isPainted(fill)

/** An empty drawing that covers its element and may reach beyond it. */
export function createLayer(context: SlideContext, { width, height }: Size, className: string): SVGElement {
  // Layers are at least a pixel wide and high: what is flatter would be stretched, and the arrows at its ends with it.
  const box = `0 0 ${Math.max(1, width)} ${Math.max(1, height)}`
  const layer = createSvg(context.document, 'svg', {
    class: classOf('layer', className),
    'aria-hidden': 'true',
    ...(width > 0 && height > 0 && { viewBox: box, preserveAspectRatio: 'none' }),
  })
  return layer
}

/** A reference to a gradient, which is put into the layer. */
export function gradientPaint(context: SlideContext, layer: SVGElement, gradient: PptxGradient, size: Size): string {
  const id = `qrn-kit-pptx-gradient-${nextSerial()}`
  layer.append(svgGradient(context.document, id, gradient, size))
  return `url(#${id})`
}

/** What a line looks like, whatever its course. */
export function strokeAttributes(context: SlideContext, layer: SVGElement, stroke: Stroke, size: Size) {
  const { color, width, gradient, line } = stroke
  return {
    stroke: gradient ? gradientPaint(context, layer, gradient, size) : color,
    'stroke-width': width,
    'stroke-linejoin': line.join ?? 'round',
    'stroke-linecap': { rnd: 'round', sq: 'square', flat: 'butt' }[line.cap ?? 'flat'],
    'stroke-miterlimit': line.miterLimit,
    'stroke-dasharray': dashArray(line.dash, width, line.cap),
    'vector-effect': 'non-scaling-stroke',
  }
}

function fillPaint(context: SlideContext, layer: SVGElement, element: Painted): string {
  const { fill, fillGradient, fillImage, fillPattern } = element
  if (fillGradient) return gradientPaint(context, layer, fillGradient, element)
  if (fillImage || !isPainted(fill)) return 'none'
  if (fillPattern?.mean !== fill) return fill
  const id = `qrn-kit-pptx-pattern-${nextSerial()}`
  layer.append(svgPattern(context.document, id, fillPattern))
  return `url(#${id})`
}

/** Some parts of a shape are lighter or darker than its fill. */
function partFill(mode: string | undefined, paint: string): string {
  if (mode === 'none') return 'none'
  if (!mode || mode === 'norm') return paint
  const factor = mode === 'lighten' || mode === 'darken' ? 0.4 : 0.2
  return mixedColor(paint, mode.startsWith('lighten') ? 'white' : 'black', factor)
}

/**
 * Draws fill and line of a shape along its outline, as the first thing in its node. Gives the drawing, or nothing for
 * shapes that have neither.
 */
export function paintShape(
  context: SlideContext,
  node: HTMLElement,
  element: Painted,
): HTMLElement | SVGElement | void {
  const stroke = strokeOf(element)
  setFacts(node, { shapeType: element.shapeType ?? 'rect' })
  if (!stroke && !isFilled(element)) return
  const outline = outlineOf(element)
  const layer = createLayer(context, element, 'shape')
  if (element.flipH || element.flipV) {
    setStyles(layer, { transform: `scale(${element.flipH ? -1 : 1}, ${element.flipV ? -1 : 1})` })
  }
  const paint = fillPaint(context, layer, element)
  const { fillImage } = element
  const line = stroke && strokeAttributes(context, layer, stroke, element)
  const ends = stroke && openEnds(context, layer, outline, stroke)
  for (const { d, fill: mode, stroke: isStroked = true } of outline.paths) {
    const fill = partFill(mode, paint)
    // Where parts of one path lie upon each other is a hole.
    const path = createSvg(context.document, 'path', { d, fill, 'fill-rule': 'evenodd' })
    if (line && isStroked) {
      for (const [name, value] of Object.entries({ ...line, ...ends?.(d, fill !== 'none') })) {
        if (value !== undefined) path.setAttribute(name, String(value))
      }
    }
    layer.append(path)
  }
  node.append(layer)
  if (!fillImage) return layer

  // The picture lies under the line, cut to the outline.
  const picture = createNode(context.document, 'div', 'fill-image')
  setStyles(picture, { 'clip-path': outlineClip(outline) })
  paintPicture(context, picture, fillImage, element, element.fillImageCrop)
  layer.before(picture)
  return layer
}

export const outlineClip = ({ paths }: Outline): string => {
  const filled = paths.filter(({ fill }) => fill !== 'none')
  const shown = filled.length > 0 ? filled : paths
  return `path(${shown.length === 1 ? 'evenodd, ' : ''}"${shown.map(({ d }) => d).join(' ')}")`
}

/** Arrows on arcs and other outlines that aren't closed. Their tips stand where the outline ends. */
function openEnds(context: SlideContext, layer: SVGElement, { paths }: Outline, { color, width, line }: Stroke) {
  if (!(line.headEnd || line.tailEnd) || paths.some(({ d }) => d.endsWith('Z'))) return undefined
  const head = lineEnd(context.document, line.headEnd, color, width, true)
  const tail = lineEnd(context.document, line.tailEnd, color, width, false)
  const ends = [head, tail].filter((one) => one !== undefined)
  layer.append(...ends.map(({ marker }) => marker))
  const references = { 'marker-start': head?.reference, 'marker-end': tail?.reference }
  return (d: string, isFilled: boolean) => {
    const cut = isFilled ? undefined : cutPath(d, head?.shortening ?? 0, tail?.shortening ?? 0)
    if (cut) return { ...references, d: cut }
    for (const { marker, shortening } of ends) if (shortening) marker.setAttribute('refX', '1')
    return references
  }
}

/** The same fill as a CSS background, for boxes that are no shapes. */
export function cssFill({ fill, fillGradient }: Pick<PptxPaint, 'fill' | 'fillGradient'>, size: Size) {
  if (fillGradient) return gradientFillCss(fillGradient, size)
  return isPainted(fill) ? fill : undefined
}
