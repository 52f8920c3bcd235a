/*
 * Turns the name of a border preset into table borders, one look for the four outer edges and one
 * for the lines between cells.
 */
import type { TableBlock } from '../records/block'

const LINE = { style: 'single', widthPt: 0.5, color: '000000' }
const NO_LINE = { style: 'none' }
const PRESETS: Readonly<Record<string, readonly [outer: typeof NO_LINE, inner: typeof NO_LINE]>> = {
  all: [LINE, LINE],
  outside: [LINE, NO_LINE],
  inside: [NO_LINE, LINE],
  none: [NO_LINE, NO_LINE],
}

/** The lines that a preset stands for. */
export function presetBorders(preset: string): TableBlock['borders'] {
  // A name without an entry gives undefined, not empty borders.
  const [outer, inner] = PRESETS[preset] ?? []
  return outer && inner && { top: outer, left: outer, bottom: outer, right: outer, insideH: inner, insideV: inner }
}
