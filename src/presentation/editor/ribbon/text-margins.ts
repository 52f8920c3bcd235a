import type { PptxPadding } from '../../model'

/** Room between the edge of a box and its text, in pixels. */
export const TEXT_MARGINS = {
  normal: { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 },
  none: { left: 0, top: 0, right: 0, bottom: 0 },
  narrow: { left: 4.8, top: 4.8, right: 4.8, bottom: 4.8 },
  wide: { left: 19.2, top: 9.6, right: 19.2, bottom: 9.6 },
} satisfies Readonly<Record<string, Required<PptxPadding>>>

export type TextMargins = keyof typeof TEXT_MARGINS

const SIDES = ['left', 'top', 'right', 'bottom'] as const

/** The preset that the margins are; nothing for others. A box that says none has the usual ones. */
export function marginPreset(padding: PptxPadding = {}): string | undefined {
  const found = Object.entries(TEXT_MARGINS).find(([, preset]) =>
    SIDES.every((side) => Math.abs((padding[side] ?? TEXT_MARGINS.normal[side]) - preset[side]) < 0.5),
  )
  return found?.[0]
}
