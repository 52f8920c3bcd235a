import type { PptxEffects, PptxElement, PptxGlow, PptxReflection, PptxShadow, PptxThreeD } from '../../model'
import { clamped, px, rounded, setFacts, setStyles } from '../nodes'
import { bevelShadowList, isTurned, paintContour, paintInnerShades } from './relief'
import type { SlideContext } from '../rendering'
import { isFilled } from './shape-layer'

/** How blurred a shadow is in CSS filters, whose radius is a deviation. */
const dropShadow = ({ offsetX, offsetY, blur, color }: PptxShadow) =>
  `drop-shadow(${px(offsetX)} ${px(offsetY)} ${px(blur / 2)} ${color})`

const glowFilter = ({ radius, color }: PptxGlow) =>
  `drop-shadow(0 0 ${px(radius / 3)} ${color}) drop-shadow(0 0 ${px(radius / 4)} ${color})`

export const shadowText = ({ offsetX, offsetY, blur, color }: PptxShadow) =>
  `${px(offsetX)} ${px(offsetY)} ${px(blur)} ${color}`
export const glowText = ({ radius, color }: PptxGlow) => `0 0 ${px(radius)} ${color}, 0 0 ${px(radius / 2)} ${color}`

/** A mirror image below; browsers without it leave it out. */
export function reflectionCss({ distance = 0, startOpacity = 0.5, endOpacity = 0 }: PptxReflection): string {
  const stops = `transparent 40%, rgba(0, 0, 0, ${rounded(endOpacity)}) 45%, rgba(0, 0, 0, ${rounded(startOpacity)})`
  return `below ${px(distance)} linear-gradient(${stops})`
}

/** Edges that fade out, as a mask for rectangular boxes. */
function softEdges(radius: number) {
  const fade = (angle: number) =>
    `linear-gradient(${angle}deg, transparent, #000 ${px(radius)}, #000 calc(100% - ${px(radius)}), transparent)`
  const mask = `${fade(90)}, ${fade(0)}`
  return { 'mask-image': mask, 'mask-composite': 'intersect' }
}

/** Whether what is painted is a body, not only its text or a line. */
const hasOutline = (element: PptxElement): boolean =>
  element.type === 'image' || ((element.type === 'text' || element.type === 'shape') && isFilled(element))

/** The side that a turned body shows. */
function extrusionFilter(threeD: PptxThreeD): string | undefined {
  const { extrusionHeight = 0, extrusionColor = 'rgba(0, 0, 0, 0.24)' } = threeD
  if (!(extrusionHeight > 0) || !isTurned(threeD)) return undefined
  const depth = clamped(1, extrusionHeight, 28)
  return `drop-shadow(${px(0.35 * depth)} ${px(0.45 * depth)} 0 ${extrusionColor})`
}

/**
 * Shadows, glows and the like. They follow what is painted: the shape, or the text of boxes that have neither fill nor
 * line.
 */
export function applyEffects(
  context: SlideContext,
  node: HTMLElement,
  painted: Element | undefined,
  element: PptxElement,
) {
  const { shadow, innerShadow, glow, softEdge, reflection } = element as PptxEffects
  const { threeD } = element
  if (painted) {
    const filters = [threeD && extrusionFilter(threeD), shadow && dropShadow(shadow), glow && glowFilter(glow)]
    if (filters.some(Boolean)) setStyles(painted, { filter: filters.filter(Boolean).join(' ') })
    if (softEdge) setStyles(painted, softEdges(softEdge))
    if (hasOutline(element)) {
      if (threeD?.contourWidth) paintContour(context, painted, element, threeD)
      const shades = [...(threeD ? bevelShadowList(threeD) : []), ...(innerShadow ? [innerShadow] : [])]
      if (shades.length > 0) paintInnerShades(context, painted, element, shades)
    }
  }
  if (reflection) setStyles(node, { '-webkit-box-reflect': reflectionCss(reflection) })
  setFacts(node, {
    innerShadow,
    glow: glow?.color,
    softEdge,
    reflection,
    ...(threeD && {
      threeD: true,
      threeDCamera: threeD.camera,
      threeDLightRig: threeD.lightRig,
      threeDMaterial: threeD.material,
      threeDExtrusionHeight: threeD.extrusionHeight,
      threeDBevelTop: threeD.bevelTop,
    }),
  })
}
