import { h, type VNode, type VNodeArrayChildren } from 'vue'
import { lineUnits, measuringContext } from '../../layout'
import { px, PX_PER_PT } from '../declarations'

export interface ScaledFont {
  /** As CSS writes fonts, the size in pixels. */
  readonly css: string
  readonly spacingPt: number
  /** Small letters are drawn as capitals. */
  readonly isUppercase: boolean
}

function widthOf(text: string, { css, spacingPt, isUppercase }: ScaledFont): number {
  const context = measuringContext()
  if (!context) return 0
  context.save()
  context.font = css
  context.letterSpacing = `${spacingPt * PX_PER_PT}px`
  const { width } = context.measureText(isUppercase ? text.toLocaleUpperCase() : text)
  context.restore()
  return width
}

/**
 * Text whose letters are wider or narrower than their font has them. Pieces that a line may break between are stretched
 * by themselves; the spacing of letters counts as it is written.
 */
export function characterScaleSpans(
  text: string,
  scale: number,
  font: ScaledFont,
  draw: (part: string, start: number) => VNodeArrayChildren | string,
): VNode[] {
  const inner = { ...font, spacingPt: font.spacingPt / scale }
  let offset = 0
  return lineUnits(text).map((part) => {
    const start = offset
    offset += part.length
    const width = widthOf(part, inner) * scale
    // Spaces must still hang over the end of a line, which a box of their own can't.
    if (part.trim() === '') {
      const style = { letterSpacing: px((width - widthOf(part, { ...font, spacingPt: 0 })) / part.length) }
      return h('span', { key: start, class: 'qrn-kit-docx-word-character-scale__spaces', style }, draw(part, start))
    }
    const glyphs = { transform: `scaleX(${scale})`, letterSpacing: px(inner.spacingPt * PX_PER_PT) }
    return h('span', { key: start, class: 'qrn-kit-docx-word-character-scale', style: { width: px(width) } }, [
      h('span', { class: 'qrn-kit-docx-word-character-scale__glyphs', style: glyphs }, draw(part, start)),
    ])
  })
}
