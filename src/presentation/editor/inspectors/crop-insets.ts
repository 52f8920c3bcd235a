export interface CropInsets {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** Something of the picture always stays in sight. */
const MOST = 0.95
const MOST_TOGETHER = 0.98

/** One side cut off by another share of the picture. Nothing when nothing is cut off any more. */
export function cropWith(before: CropInsets, side: keyof CropInsets, share: number): CropInsets | null {
  const wanted = { ...before, [side]: share }
  const within = (value: number) => (Number.isFinite(value) ? Math.min(MOST, Math.max(0, value)) : 0)
  const [left, top] = [within(wanted.left), within(wanted.top)]
  const rest = (value: number, opposite: number) => Math.min(within(value), Math.max(0, MOST_TOGETHER - opposite))
  const insets = { left, top, right: rest(wanted.right, left), bottom: rest(wanted.bottom, top) }
  return Object.values(insets).some((value) => value > 0) ? insets : null
}
