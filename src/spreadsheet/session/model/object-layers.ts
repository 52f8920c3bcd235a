import type { ChartRecord, DrawingRecord } from './sheet-objects'

export type SheetObject = DrawingRecord | ChartRecord

export const isChart = (object: SheetObject): object is ChartRecord => 'series' in object

/** The objects of a sheet from the back to the front. */
export const fromBack = (charts: readonly ChartRecord[], drawings: readonly DrawingRecord[]): SheetObject[] =>
  [...drawings, ...charts].toSorted(({ layer: one = 0 }, { layer: other = 0 }) => one - other)
