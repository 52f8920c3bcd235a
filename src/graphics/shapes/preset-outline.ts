import type { CustomGeometryCommand, DrawingmlCustomGeometry } from './custom-geometry'
import { type Adjustment, presetGeometry } from './presets'

/** Files keep whole numbers. */
const UNITS = 100

const inUnits = (command: CustomGeometryCommand): CustomGeometryCommand =>
  Object.fromEntries(
    Object.entries(command).map(([key, value]) => [key, typeof value === 'number' ? Math.round(value * UNITS) : value]),
  ) as unknown as CustomGeometryCommand

/** A preset shape as an outline of its own, for programs that don't know it by name. Nothing for an unknown one. */
export function presetOutline(
  name: string,
  width: number,
  height: number,
  adjustments?: readonly Adjustment[],
): DrawingmlCustomGeometry | undefined {
  const paths = presetGeometry(name, width, height, adjustments)?.paths.map((path) => ({
    ...path,
    commands: path.commands.map(inUnits),
  }))
  if (!paths?.length) return undefined
  return { width: Math.round(width * UNITS), height: Math.round(height * UNITS), commands: paths[0]!.commands, paths }
}
