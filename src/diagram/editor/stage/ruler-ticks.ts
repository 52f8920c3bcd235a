export interface RulerTick {
  /** Screen pixels from the ruler's start. */
  readonly position: number
  readonly size: 'major' | 'half' | 'minor'
  /** Whole units. */
  readonly label?: string
}

const MOST_TICKS = 2000
/** Room for a label, in pixels of the screen. */
const LABEL = 34

/** The next of 1, 2, 5, 10, 20 … that is no smaller. */
export function niceRulerStep(least: number): number {
  const power = 10 ** Math.floor(Math.log10(Math.max(least, 0.0001)))
  const share = least / power
  return power * (share <= 1 ? 1 : share <= 2 ? 2 : share <= 5 ? 5 : 10)
}

const isWhole = (value: number) => Math.abs(value - Math.round(value)) < 0.0001

/**
 * The marks for a length in page pixels, in inches, or another unit of so many pixels, and their parts as far as they can be told
 * apart. Those that lie outside of the window, given in screen pixels from the ruler's start, are left out.
 */
export function createRulerTicks(
  length: number,
  zoom: number,
  [from, to]: readonly [from: number, to: number] = [0, Infinity],
  unitPx = 96,
): RulerTick[] {
  const unit = unitPx * zoom
  const units = length / unitPx
  const labelStep = Math.max(1, niceRulerStep(LABEL / Math.max(unit, 1)))
  const fine = unit >= 64 ? 8 : unit >= 32 ? 4 : unit >= 16 ? 2 : 1
  const parts = units * fine > MOST_TICKS ? 1 : fine
  const count = Math.min(MOST_TICKS, Math.floor(units * parts + 0.0001) + 1)
  const first = Math.max(0, Math.floor((from * parts) / unit))
  const last = Math.min(count - 1, Math.ceil((to * parts) / unit))
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => {
    const place = (first + index) / parts
    const isLabelled = isWhole(place) && isWhole(Math.round(place) / labelStep)
    return {
      position: place * unit,
      size: isWhole(place) ? 'major' : isWhole(2 * place) ? 'half' : 'minor',
      ...(isLabelled && { label: String(Math.round(place)) }),
    }
  })
}
