/** Names of the workbook's records for preset shapes. */
const PRESETS: Readonly<Record<string, string>> = {
  rectangle: 'rect',
  roundedRectangle: 'roundRect',
  rtTriangle: 'rightTriangle',
}

/** A shape of a sheet by the name that shapes have everywhere. */
export const presetShapeName = (shapeType: string): string => PRESETS[shapeType] ?? shapeType
