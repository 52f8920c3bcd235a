import type { ParagraphBlock } from '../records/block'
import type { ParagraphBorder } from '../records/format'
import type { WordStyle } from '../records/style'
import { paragraphStyleId } from './style-cascade'

const PRESETS: Readonly<Record<string, readonly ParagraphBorder['side'][]>> = {
  box: ['top', 'right', 'bottom', 'left'],
  bottom: ['bottom'],
  'top-bottom': ['top', 'bottom'],
  between: ['between'],
}

/** The lines that a preset of a paragraph stands for. Text keeps more distance from those at its sides. */
export const presetParagraphBorders = (preset: string): readonly ParagraphBorder[] | undefined =>
  PRESETS[preset]?.map((side) => {
    const space = side === 'left' || side === 'right' ? 4 : 1
    return { side, val: 'single', sz: 4, space, color: 'auto' }
  })

/** An empty paragraph as a line across the page. Lines that follow each other would be one box, with one line below it. */
export const lineAcross = {
  format: { borderPreset: 'bottom' },
  __paragraphBorders: ['bottom', 'between'].flatMap((preset) => presetParagraphBorders(preset)!),
} as const satisfies Partial<ParagraphBlock>

/** A paragraph's own borders, else those of the nearest style that has any. */
export function bordersInForce(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
): readonly ParagraphBorder[] | undefined {
  if (paragraph.__paragraphBorders) return paragraph.__paragraphBorders
  if (paragraph.format.borderPreset) return presetParagraphBorders(paragraph.format.borderPreset)
  const visited = new Set<string>()
  let id: string | undefined = paragraphStyleId(paragraph, styles)
  while (id !== undefined && !visited.has(id)) {
    visited.add(id)
    const style = styles.find((one) => one.id === id)
    if (style?.__paragraphBorders) return style.__paragraphBorders
    if (style?.paragraphFormat?.borderPreset) return presetParagraphBorders(style.paragraphFormat.borderPreset)
    id = style?.basedOn
  }
  return undefined
}
