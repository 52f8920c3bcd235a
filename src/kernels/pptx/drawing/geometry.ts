/*
 * Reads the adjustments of preset outlines and turns custom outlines into drawing commands. Guide
 * formulas are evaluated first into one shared table of values, from which points, arcs and the
 * text rectangle then take their coordinates. A custom outline can have several paths, each with
 * its own coordinate space; all of them are scaled to the space of the first, so that the result
 * has a single width and height.
 */
import {
  arcBetweenPoints,
  boxGuides,
  type CustomGeometryCommand,
  type CustomGeometryPath,
  evaluateGuides,
  guideValue,
  type GuideValues,
} from '@/graphics/shapes'
import type { PptxAdjustment, PptxCustomGeometry } from '@/presentation/model'
import { childOf, childrenNamed, isOn, numberOf, type XmlElement } from '../xml/element'

/** The values that a preset outline is adjusted with. */
export function readAdjustments(geometry: XmlElement | undefined): readonly PptxAdjustment[] | undefined {
  const list = childOf(geometry, 'a:avLst')
  if (!list || list.children.length === 0) return undefined
  // An adjustment is written as a formula such as `val 50000`; the prefix is cut off and 50000
  // remains. Other formulas that aren't plain numbers count as 0 if `numberOf` can't read them.
  return list.children.map(({ attributes }) => ({
    name: attributes.name ?? '',
    value: numberOf(attributes.fmla?.replace(/^\s*val\s+/, '')) ?? 0,
  }))
}

const guidesOf = (geometry: XmlElement, list: string) =>
  (childOf(geometry, list)?.children ?? []).map(({ attributes }) => ({
    name: attributes.name ?? '',
    formula: attributes.fmla ?? '',
  }))

/** An outline of its own; lengths are those of the shape in English metric units. */
export function readCustomGeometry(
  geometry: XmlElement | undefined,
  width: number,
  height: number,
): PptxCustomGeometry | undefined {
  const list = childrenNamed(childOf(geometry, 'a:pathLst'), 'a:path')
  if (!geometry || list.length === 0) return undefined
  // The order matters: guides may refer to the box's built-in values and to the adjustments, so
  // those must be in the table before `a:gdLst` is evaluated.
  const values = boxGuides(width, height)
  evaluateGuides(values, guidesOf(geometry, 'a:avLst'))
  evaluateGuides(values, guidesOf(geometry, 'a:gdLst'))
  const [first] = list
  // A path without a size, or with 0, uses that of the shape; the final 1 keeps the divisions
  // below from failing on a flat shape.
  const [w, h] = [numberOf(first!.attributes.w) || width || 1, numberOf(first!.attributes.h) || height || 1]
  const paths = list.map((path): CustomGeometryPath => {
    // If the first path is 100 wide and this one 200, its x values are multiplied by 0.5.
    const [ownW, ownH] = [numberOf(path.attributes.w) || width || 1, numberOf(path.attributes.h) || height || 1]
    const { fill, stroke, extrusionOk } = path.attributes
    return {
      ...(fill !== undefined && fill !== 'norm' && { fill }),
      ...(stroke !== undefined && !isOn(stroke) && { stroke: false }),
      ...(extrusionOk !== undefined && !isOn(extrusionOk) && { extrusionOk: false }),
      commands: readCommands(path, values, w / ownW, h / ownH),
    }
  })
  const textRect = readTextRect(childOf(geometry, 'a:rect'), values, { width, height }, { width: w, height: h })
  // The first path's commands always stand at the top level. `paths` is added when there are
  // several, or when the one path has a key besides `commands`, such as `fill`, that would be lost
  // otherwise.
  return {
    width: w,
    height: h,
    commands: paths[0]!.commands,
    ...((paths.length > 1 || Object.keys(paths[0]!).length > 1) && { paths, pathCount: paths.length }),
    ...(textRect && { textRect }),
  }
}

interface Size {
  readonly width: number
  readonly height: number
}

/** Where the text stands, in the units of the outline; nothing where it has the whole shape. */
function readTextRect(
  rect: XmlElement | undefined,
  values: GuideValues,
  shape: Size,
  outline: Size,
): PptxCustomGeometry['textRect'] {
  // A shape without width or height would lead to a division by 0 below.
  if (!rect || shape.width === 0 || shape.height === 0) return undefined
  const { l, t, r, b } = rect.attributes
  // Guides are in units of the shape, the result in those of the outline: 50 in a shape 200 wide
  // and an outline 100 wide becomes 25.
  const [left, right] = [l, r].map((at) => (guideValue(values, at) / shape.width) * outline.width) as [number, number]
  const [top, bottom] = [t, b].map((at) => (guideValue(values, at) / shape.height) * outline.height) as [number, number]
  const isWhole = left === 0 && top === 0 && right === outline.width && bottom === outline.height
  return isWhole ? undefined : { left, top, right, bottom }
}

/**
 * Two decimals are enough for output; positions that are calculated on stay unrounded.
 */
const round = (value: number) => Math.round(value * 100) / 100

function readCommands(path: XmlElement, values: GuideValues, sx: number, sy: number): CustomGeometryCommand[] {
  const commands: CustomGeometryCommand[] = []
  // In the path's own coordinates.
  let at = { x: 0, y: 0 }
  // `at` is the pen's position and stays unscaled, because an arc is given by radii and angles
  // from where the pen stands. Scaling happens as each command is pushed.
  for (const command of path.children) {
    if (command.name === 'a:close') {
      commands.push({ type: 'close' })
      continue
    }
    if (command.name === 'a:arcTo') {
      const { wR, hR, stAng, swAng } = command.attributes
      const [rx, ry, start, swing] = [wR, hR, stAng, swAng].map((text) => guideValue(values, text)) as [
        number,
        number,
        number,
        number,
      ]
      // One swing may come back as several arcs, each starting where the last one ended.
      for (const arc of arcBetweenPoints(at, rx, ry, start, swing)) {
        at = arc
        commands.push({
          type: 'arc',
          rx: round(arc.rx * sx),
          ry: round(arc.ry * sy),
          largeArc: arc.largeArc,
          sweep: arc.sweep,
          x: round(arc.x * sx),
          y: round(arc.y * sy),
        })
      }
      continue
    }
    const points = command.children.map(({ attributes: { x, y } }) => ({
      x: guideValue(values, x),
      y: guideValue(values, y),
    }))
    // The last point is where the command ends, the ones before it are control points. A command
    // without points is skipped.
    const last = points.at(-1)
    if (!last) continue
    at = last
    const [x, y] = [round(last.x * sx), round(last.y * sy)]
    const [one, two] = points.map((point) => ({ x: round(point.x * sx), y: round(point.y * sy) }))
    if (command.name === 'a:moveTo') commands.push({ type: 'move', x, y })
    else if (command.name === 'a:lnTo') commands.push({ type: 'line', x, y })
    else if (command.name === 'a:quadBezTo' && points.length === 2) {
      commands.push({ type: 'quad', x1: one!.x, y1: one!.y, x, y })
    } else if (command.name === 'a:cubicBezTo' && points.length === 3) {
      commands.push({ type: 'cubic', x1: one!.x, y1: one!.y, x2: two!.x, y2: two!.y, x, y })
    }
  }
  return commands
}
