import type { PptxEffects, PptxElementBase, PptxGlow, PptxReflection, PptxShadow } from '../model'
import { px, rounded, setFacts, setStyles } from './nodes'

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

/**
 * Shadows, glows and the like. They follow what is painted: the shape, or the text of boxes that have neither fill nor
 * line.
 */
export function applyEffects(node: HTMLElement, painted: Element | undefined, element: PptxEffects & PptxElementBase) {
  const { shadow, innerShadow, glow, softEdge, reflection, threeD } = element
  if (painted) {
    const filters = [shadow && dropShadow(shadow), glow && glowFilter(glow)].filter(Boolean)
    if (filters.length > 0) setStyles(painted, { filter: filters.join(' ') })
    if (softEdge) setStyles(painted, softEdges(softEdge))
    if (innerShadow) setStyles(painted, { 'box-shadow': `inset ${shadowText(innerShadow)}` })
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
