import type { PptxElementBase, PptxPaint, PptxShadow, PptxThreeD } from '../../model'
import { clamped, createSvg, px, setStyles } from '../nodes'
import { outlineOf } from './outline'
import type { SlideContext } from '../rendering'
import { createLayer, outlineClip } from './shape-layer'

export interface InnerShade extends PptxShadow {
  /** Adds to the colour below instead of covering it, and comes from above only. */
  readonly isLight?: boolean
}

/** Only what is turned shows its sides and its back. */
export const isTurned = ({ camera, rotateX, rotateY }: PptxThreeD): boolean => !!(camera || rotateX || rotateY)

/** What falls on the edges of a body that is lit from above, inside its outline. Later ones lie above earlier ones. */
export function bevelShadowList(threeD: PptxThreeD): InnerShade[] {
  const { bevelTop, bevelBottom, material } = threeD
  if (material === 'dkEdge') return [{ offsetX: 0, offsetY: 0, blur: 1, color: 'rgba(0, 0, 0, 0.8)' }]
  const shades: InnerShade[] = []
  if (bevelTop) {
    const { width = bevelTop.height ?? 4, height = width } = bevelTop
    const [offsetY, blur] = [clamped(1, height, 12), clamped(1, width, 16)]
    shades.push({ offsetX: 0, offsetY, blur, color: 'rgba(255, 255, 255, 0.4)', isLight: true })
    shades.push({ offsetX: 0, offsetY: 0, blur: blur * 0.4, color: 'rgba(0, 0, 0, 0.6)' })
  }
  if (bevelBottom && isTurned(threeD)) {
    const { width = bevelBottom.height ?? 4, height = width } = bevelBottom
    const [offsetY, blur] = [-clamped(1, height, 12), clamped(1, width, 16)]
    shades.push({ offsetX: 0, offsetY, blur, color: 'rgba(0, 0, 0, 0.24)' })
  }
  return shades
}

type Body = PptxElementBase & Pick<PptxPaint, 'shapeType' | 'shapeAdjustments' | 'customGeometry'>

/** Shadows that fall into a shape, along its outline. */
export function paintInnerShades(context: SlideContext, painted: Element, body: Body, shades: readonly InnerShade[]) {
  const { width, height } = body
  const outline = outlineOf(body)
  const inside = outline.paths.filter(({ fill }) => fill !== 'none').map(({ d }) => d)
  for (const { offsetX, offsetY, blur, color, isLight } of shades.toReversed()) {
    const [left, right] = isLight ? [0, width] : [-width, 2 * width]
    const outside = createSvg(context.document, 'path', {
      d: [`M ${left} ${-height} H ${right} V ${2 * height} H ${left} Z`, ...inside].join(' '),
      fill: color,
      'fill-rule': 'evenodd',
      transform: `translate(${offsetX} ${offsetY})`,
    })
    setStyles(outside, { filter: `blur(${px(blur / 2)})` })
    const layer = createLayer(context, body, 'relief')
    setStyles(layer, {
      'clip-path': outlineClip(outline),
      transform: mirrored(body),
      'mix-blend-mode': isLight ? 'plus-lighter' : undefined,
    })
    layer.append(outside)
    painted.after(layer)
  }
}

/** The line around a body, outside of its outline. */
export function paintContour(
  context: SlideContext,
  painted: Element,
  body: Body,
  { contourWidth = 0, contourColor }: PptxThreeD,
) {
  const layer = createLayer(context, body, 'contour')
  for (const { d } of outlineOf(body).paths) {
    const stroke = contourColor ?? 'rgba(0, 0, 0, 0.24)'
    layer.append(createSvg(context.document, 'path', { d, fill: 'none', stroke, 'stroke-width': 2 * contourWidth }))
  }
  setStyles(layer, { transform: mirrored(body) })
  painted.before(layer)
}

const mirrored = ({ flipH, flipV }: Body) =>
  flipH || flipV ? `scale(${flipH ? -1 : 1}, ${flipV ? -1 : 1})` : undefined
