/*
 * Turns a gradient and a path into the operators that paint the one inside the other. The stops
 * are evened out first, then become a PDF function, which a shading refers to, and the shading
 * gets a name in the page's resources by which the operators call it. If some stops aren't opaque,
 * function and shading are built a second time in grey, as a soft mask. These objects enter the
 * document at once, while the operators are handed back for the caller to place among its own.
 */
import {
  clip,
  clipEvenOdd,
  concatTransformationMatrix,
  drawSvgPath,
  endPath,
  type PDFContext,
  type PDFDict,
  PDFName,
  PDFOperator,
  PDFOperatorNames as Operator,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
  setGraphicsState,
} from '@cantoo/pdf-lib'
import { colorOf } from './pdf-export'
import type { GradientPaint, GradientStop } from '../plan'

/** Far beyond every page, in the coordinates of any gradient. */
const FAR = 1_000_000

const channels = (hex: string): number[] => [1, 3, 5].map((start) => parseInt(hex.slice(start, start + 2), 16) / 255)

/** Offsets that rise from 0 to 1, as the format wants them. */
function spread(stops: readonly GradientStop[]): GradientStop[] {
  const sorted = stops
    .map((stop) => ({ ...stop, offset: Math.min(1, Math.max(0, stop.offset)) }))
    .toSorted((a, b) => a.offset - b.offset)
  // At least one stop must be there, as both ends are read unchecked. They are taken before the
  // gaps are filled: a lone stop at 0.3 becomes three of one colour, at 0, 0.3 and 1.
  const [first, last] = [sorted[0]!, sorted.at(-1)!]
  if (first.offset > 0) sorted.unshift({ ...first, offset: 0 })
  if (last.offset < 1 || sorted.length === 1) sorted.push({ ...last, offset: 1 })
  let before = 0
  return sorted.map((stop, index) => {
    // Equal offsets mean a hard edge, so the later one moves on by a hair: 0.5 and 0.5 become 0.5
    // and 0.5001. The cap keeps the result inside the domain.
    if (index > 0) before = stop.offset > before ? stop.offset : Math.min(1, before + 0.0001)
    return { ...stop, offset: before }
  })
}

function colorFunction(stops: readonly GradientStop[], valueOf: (stop: GradientStop) => number[], context: PDFContext) {
  const parts = stops.slice(1).map((stop, index) =>
    context.obj({
      FunctionType: 2,
      Domain: [0, 1],
      C0: valueOf(stops[index]!),
      C1: valueOf(stop),
      N: 1,
    }),
  )
  if (parts.length === 1) return parts[0]!
  // Stops at 0, 0.5 and 1 give two functions, Bounds [0.5] and Encode [0, 1, 0, 1]: every part
  // runs through the full domain of its own function.
  return context.obj({
    FunctionType: 3,
    Domain: [0, 1],
    Functions: parts,
    Bounds: stops.slice(1, -1).map(({ offset }) => offset),
    Encode: parts.flatMap(() => [0, 1]),
  })
}

function shadingOf({ kind, coordinates }: GradientPaint, space: string, colors: PDFDict, context: PDFContext) {
  return context.register(
    context.obj({
      ShadingType: kind === 'linear' ? 2 : 3,
      ColorSpace: space,
      Coords: [...coordinates],
      Function: colors,
      Extend: [true, true],
    }),
  )
}

function entryOf(page: PDFPage, kind: string, prefix: string, value: ReturnType<PDFContext['register']>): PDFName {
  const resources = page.node.normalizedEntries().Resources
  const group = PDFName.of(kind)
  let entries = resources.lookup(group) as PDFDict | undefined
  if (!entries) resources.set(group, (entries = page.doc.context.obj({})))
  // Counting yields a free name as long as nothing is taken out of the group.
  const name = PDFName.of(`${prefix}${entries.keys().length + 1}`)
  entries.set(name, value)
  return name
}

/** Where the gradient lets through what is behind it, a second gradient says how much. */
function maskOf(gradient: GradientPaint, stops: readonly GradientStop[], page: PDFPage): PDFOperator[] {
  if (stops.every(({ opacity }) => opacity === 1)) return []
  const { context } = page.doc
  const amounts = colorFunction(stops, ({ opacity }) => [opacity], context)
  const form = context.stream('/Mask sh', {
    Type: 'XObject',
    Subtype: 'Form',
    BBox: [-FAR, -FAR, FAR, FAR],
    Group: { Type: 'Group', S: 'Transparency', CS: 'DeviceGray' },
    Resources: { Shading: { Mask: shadingOf(gradient, 'DeviceGray', amounts, context) } },
  })
  const mask = context.obj({ Type: 'Mask', S: 'Luminosity', G: context.register(form) })
  const state = context.register(context.obj({ Type: 'ExtGState', SMask: mask }))
  return [setGraphicsState(entryOf(page, 'ExtGState', 'Veil', state))]
}

/** The library gives outlines only together with how they are painted. */
export const outlineOf = (path: string): PDFOperator[] =>
  drawSvgPath(path, { x: 0, y: 0, scale: 1, color: colorOf('#000000'), borderColor: undefined, borderWidth: 0 }).filter(
    (operator) => /(?:^|\s)(?:m|l|c|v|y|h|re)$/.test(operator.toString()),
  )

/** Fills a path, whose coordinates are those in force. */
export function gradientOperators(
  gradient: GradientPaint,
  path: string,
  isEvenOdd: boolean,
  page: PDFPage,
): PDFOperator[] {
  const { context } = page.doc
  const stops = spread(gradient.stops)
  const colors = colorFunction(stops, ({ color }) => channels(color), context)
  const name = entryOf(page, 'Shading', 'QrnShading', shadingOf(gradient, 'DeviceRGB', colors, context))
  // The order matters: the path clips in the coordinates in force, and the matrix of the gradient
  // comes after it. A soft mask lies in the coordinates valid when its state is set, so it has to
  // follow that matrix to cover the same place as the colours.
  return [
    pushGraphicsState(),
    ...outlineOf(path),
    isEvenOdd ? clipEvenOdd() : clip(),
    endPath(),
    concatTransformationMatrix(...gradient.transform),
    ...maskOf(gradient, stops, page),
    PDFOperator.of(Operator.ShadingFill, [name]),
    popGraphicsState(),
  ]
}
