import { ARROWS } from './arrows'
import { BRACKETS } from './brackets'
import { CALLOUTS } from './callouts'
import { FIGURES } from './figures'
import { FLOW_CHART } from './flow-chart'
import { type Adjustment, type Outline, type PresetGeometry, Sketch } from './sketch'
import { SYMBOLS } from './symbols'

export type { Adjustment, PresetGeometry } from './sketch'

const OUTLINES: ReadonlyMap<string, Outline> = new Map(
  [FIGURES, ARROWS, CALLOUTS, BRACKETS, FLOW_CHART, SYMBOLS].flatMap((table) => Object.entries(table)),
)

/**
 * The outline of a shape that office files know by its name, in a box of that size, with the handles as the file has
 * them. Nothing for an unknown name or an empty box.
 */
export function presetGeometry(
  name: string,
  width: number,
  height: number,
  adjustments: readonly Adjustment[] = [],
): PresetGeometry | undefined {
  const outline = OUTLINES.get(name)
  if (!outline || !(width > 0 && height > 0)) return undefined
  const sketch = new Sketch(width, height, new Map(adjustments.map(({ name: handle, value }) => [handle, value])))
  outline(sketch)
  return sketch.finished()
}
