/*
 * Works out how much room an element's painting may take, rather too much than too little. One
 * list of edges starts inside out and grows by the box, the outline, the children and the text,
 * each turned as the painter turns it; padding for line and shadow comes last. Children go through
 * the same entry, so their results are kept as well. Results are held by element object: one that
 * is changed in place keeps its old bounds until forgetPaintBounds is called.
 */
import {
  connectorLine,
  type Matrix,
  parsePathData,
  parseSvgTransform,
  pathBounds,
  rotationAbout,
  type ShapeGeometry,
  transformPoint,
  type VsdxElement,
  type VsdxShape,
} from '../model'
import type { PageRectangle } from './page-canvas'
import { shadowLook } from './surface'
import { vsdxTextBounds } from './text-bounds'

let known = new WeakMap<VsdxElement, PageRectangle | null>()

/** For when texts are drawn in other fonts than before. */
export const forgetPaintBounds = (): void => void (known = new WeakMap())

/** The part of the page on which an element paints, its text, shadow and line ends included; nothing when hidden. */
export function vsdxPaintBounds(element: VsdxElement): PageRectangle | undefined {
  // Undefined means not measured yet, null means hidden. Keeping the two apart lets the answer for
  // hidden elements be remembered, too.
  let bounds = known.get(element)
  if (bounds === undefined) known.set(element, (bounds = element.hidden ? null : measured(element)))
  return bounds ?? undefined
}

/** Lines end in heads that grow with their width. */
const AROUND_LINE = 4
const BESIDE_DATA = 170

type Edges = [left: number, top: number, right: number, bottom: number]

function include(edges: Edges, x: number, y: number): void {
  edges[0] = Math.min(edges[0], x)
  edges[1] = Math.min(edges[1], y)
  edges[2] = Math.max(edges[2], x)
  edges[3] = Math.max(edges[3], y)
}

/**
 * All four corners are needed, since after a turn any of them can be the outermost. A box 200 wide
 * and 0 high at 0, 100, turned by 90 about its middle, reaches from 0 to 200 in y at x 100.
 */
function includeBox(edges: Edges, { x, y, width, height }: PageRectangle, matrix?: Matrix): void {
  for (const [cornerX, cornerY] of [
    [x, y],
    [x + width, y],
    [x, y + height],
    [x + width, y + height],
  ] as const) {
    if (!matrix) include(edges, cornerX, cornerY)
    else include(edges, ...(transformPoint(matrix, cornerX, cornerY) as [number, number]))
  }
}

/** In the units of the outline; moved shapes keep the record of theirs. */
const outlines = new WeakMap<ShapeGeometry, PageRectangle | null>()

function outlineBounds(geometry: ShapeGeometry): PageRectangle | null {
  let box = outlines.get(geometry)
  if (box === undefined) {
    const edges: Edges = [Infinity, Infinity, -Infinity, -Infinity]
    for (const { d, transform } of geometry.paths) {
      const found = pathBounds(parsePathData(d))
      if (!found) continue
      const { left, top, right, bottom } = found
      const own = { x: left, y: top, width: right - left, height: bottom - top }
      includeBox(edges, own, transform ? parseSvgTransform(transform) : undefined)
    }
    // If no path had bounds, the edges are still Infinity and -Infinity, and null is kept instead
    // of a box.
    box = edges[0] <= edges[2] ? boxOf(edges) : null
    outlines.set(geometry, box)
  }
  return box
}

const boxOf = ([left, top, right, bottom]: Edges): PageRectangle => ({
  x: left,
  y: top,
  width: right - left,
  height: bottom - top,
})

/** Outlines may reach beyond the box of their shape. */
function drawnBox({ x, y, width, height, geometry, path }: VsdxShape): PageRectangle | undefined {
  if (geometry?.paths.length) {
    const box = outlineBounds(geometry)
    // An outline side of 0 takes the shape's own length, so the factor is 1; the last 1 avoids
    // dividing 0 by 0. An outline 50 wide in a shape 100 wide gives 2.
    const [wide, high] = [width / (geometry.width || width || 1), height / (geometry.height || height || 1)]
    const { minX = 0, minY = 0 } = geometry
    if (!box) return undefined
    return {
      x: x + (box.x - minX) * wide,
      y: y + (box.y - minY) * high,
      width: box.width * wide,
      height: box.height * high,
    }
  }
  const own = path ? pathBounds(parsePathData(path)) : undefined
  return own && { x: x + own.left, y: y + own.top, width: own.right - own.left, height: own.bottom - own.top }
}

function measured(element: VsdxElement): PageRectangle {
  const { x, y, width, height, rotation, shadow, strokeWidth = 1 } = element
  const edges: Edges = [Infinity, Infinity, -Infinity, -Infinity]
  const turned =
    rotation && element.kind !== 'connector' ? rotationAbout(rotation, x + width / 2, y + height / 2) : undefined
  // The box is included first, so the edges are finite even for an element that has nothing else.
  includeBox(edges, element, turned)
  if (element.kind === 'connector') {
    for (const { points } of parsePathData(connectorLine(element))) {
      for (let i = 0; i + 1 < points.length; i += 2) include(edges, points[i]!, points[i + 1]!)
    }
  }
  if (element.kind !== 'image') {
    for (const child of element.children ?? []) {
      // A child's bounds already hold its own turn and lie in the parent's unturned coordinates,
      // so only the parent's turn is still to be applied.
      const box = vsdxPaintBounds(child)
      if (box) includeBox(edges, box, turned)
    }
  }
  if (element.kind === 'shape') {
    const drawn = drawnBox(element)
    if (drawn) includeBox(edges, drawn, turned)
    if (element.dataGraphic) includeBox(edges, grown(element, BESIDE_DATA), turned)
  }
  const text = vsdxTextBounds(element)
  if (text) {
    const { content, turn } = text
    includeBox(edges, grown(content, 8), turned)
    if (turn) {
      // Names may stand far from their shape.
      const letters: Edges = [Infinity, Infinity, -Infinity, -Infinity]
      // The text turns about its own point first and with the shape afterwards, as paintText nests
      // its group in that of the shape.
      includeBox(letters, grown(content, 8), rotationAbout(turn.degrees, turn.x, turn.y))
      includeBox(edges, boxOf(letters), turned)
    }
  }
  // A connector of width 2 gets 6 * 2 + 12 = 24, with AROUND_LINE 28; a shape's line of width 1
  // adds only the outer half, 0.5.
  const line = element.kind === 'connector' ? 6 * Math.max(1, strokeWidth) + 12 : strokeWidth / 2
  let around = AROUND_LINE + line
  if (shadow) {
    const { dx, dy, blur } = shadowLook(shadow)
    // The larger offset counts on all four sides, whichever way the shadow falls. With the
    // defaults of shadowLook that is about 2.1 + 2 * 4 = 10.1.
    around += Math.max(Math.abs(dx), Math.abs(dy)) + 2 * blur
  }
  return grown(boxOf(edges), around)
}

const grown = ({ x, y, width, height }: PageRectangle, by: number): PageRectangle => ({
  x: x - by,
  y: y - by,
  width: width + 2 * by,
  height: height + 2 * by,
})
