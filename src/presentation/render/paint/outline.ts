/*
 * Turns a shape's geometry, custom or preset, into SVG path data and text insets in the pixels of
 * its box. Geometry comes in a coordinate space of its own, so each command is scaled to the box
 * before the path is written. Results are remembered per element object.
 */
import { type CustomGeometryCommand, drawingmlCustomGeometrySvgPath, presetGeometry } from '@/graphics/shapes'
import type { PptxAdjustment, PptxCustomGeometry } from '../../model'

export interface OutlinePath {
  readonly d: string
  /** How the file wants this part of the shape filled: "none", "darken" and so on. */
  readonly fill?: string
  readonly stroke?: boolean
}

export interface Outline {
  readonly paths: readonly OutlinePath[]
  /** Where text stands, in pixels from the edges of the box. */
  readonly textInsets?: { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number }
}

interface Outlined {
  readonly width: number
  readonly height: number
  readonly shapeType?: string
  readonly shapeAdjustments?: readonly PptxAdjustment[]
  readonly customGeometry?: PptxCustomGeometry
}

/**
 * Keyed by the object's identity: an element whose size or geometry changes must be a new object
 * to get a new outline. Weak keys let entries go with their elements.
 */
const known = new WeakMap<object, Outline>()

/** The outline of a shape in its own box, in pixels. Shapes without one are rectangles. */
export function outlineOf(element: Outlined): Outline {
  let outline = known.get(element)
  if (!outline) known.set(element, (outline = evaluate(element)))
  return outline
}

function evaluate({ width, height, shapeType = 'rect', shapeAdjustments, customGeometry }: Outlined): Outline {
  // Custom geometry wins over the preset type. Plain rectangles skip the lookup, and a type
  // without geometry ends up as a rectangle too.
  const geometry =
    customGeometry ?? (shapeType === 'rect' ? undefined : presetGeometry(shapeType, width, height, shapeAdjustments))
  if (!geometry) return rectangle(width, height)
  // A box 200 wide over a space of 100 gives 2. A missing or zero size counts as 1, which avoids
  // dividing by zero.
  const scaleX = width / (geometry.width || 1)
  const scaleY = height / (geometry.height || 1)
  const paths = (geometry.paths ?? [{ commands: geometry.commands }]).map(({ commands, ...look }) => ({
    ...look,
    d: drawingmlCustomGeometrySvgPath(commands.map((command) => scaled(command, scaleX, scaleY))),
  }))
  const { textRect } = geometry
  if (!textRect) return { paths }
  // Sorted because the edges may come swapped, which would turn the insets around.
  const [left, right] = [textRect.left, textRect.right].toSorted((a, b) => a - b) as [number, number]
  const [top, bottom] = [textRect.top, textRect.bottom].toSorted((a, b) => a - b) as [number, number]
  return {
    paths,
    textInsets: {
      left: left * scaleX,
      top: top * scaleY,
      right: width - right * scaleX,
      bottom: height - bottom * scaleY,
    },
  }
}

const rectangle = (width: number, height: number): Outline => ({ paths: [{ d: `M 0 0 H ${width} V ${height} H 0 Z` }] })

function scaled(command: CustomGeometryCommand, byX: number, byY: number): CustomGeometryCommand {
  if (command.type === 'close' || (byX === 1 && byY === 1)) return command
  const entries = Object.entries(command).map(([name, value]) => {
    if (typeof value !== 'number') return [name, value]
    // The key decides the axis: names containing an "x" scale with the width, other numbers with
    // the height.
    return [name, Math.round(value * (name.includes('x') ? byX : byY) * 1000) / 1000]
  })
  return Object.fromEntries(entries) as CustomGeometryCommand
}
