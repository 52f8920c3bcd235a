import { presetGeometry } from '@/graphics/shapes'
import { widthEstimate } from '@/text/fonts'
import type { Box } from '../placement/scene'
import { lineCount, type MeasureText } from '../placement/text-fit'
import { positionOf, type TreePoint } from './data-tree'
import type { Item } from './items'

export interface ItemParagraph {
  readonly point: TreePoint
  readonly text: string
  /** From 0. */
  readonly level: number
  readonly isBullet: boolean
  /** How many levels with bullets are above it. */
  readonly depth: number
}

/** Details stand in smaller letters below what they belong to. */
const DETAIL_SHARE = 0.78
export const LINE_HEIGHT = 1.15

/** How many digits the numbers have at least that nobody has written, by the names of their layout nodes. */
const NUMBERS: Readonly<Record<string, number>> = { number: 1, number01: 2 }

function textOf(name: string, { node, owner }: TreePoint): string | undefined {
  const digits = NUMBERS[name]
  if (node?.text || !digits || !owner) return node?.text
  return String(positionOf(owner).place).padStart(digits, '0')
}

export function paragraphsOf({ name, shown, algorithm, variables }: Item): ItemParagraph[] {
  const levels = shown.map(({ level }) => level)
  const top = Math.min(...levels)
  const first = Number(algorithm.parameters.stBulletLvl ?? 2)
  const hasBullets = variables.bulletEnabled !== '0' && first > 0
  return shown.flatMap((point, i) => {
    const text = textOf(name, point)
    const level = levels[i]! - top
    const depth = Math.max(0, level + 1 - first)
    return text ? [{ point, text, level, isBullet: hasBullets && level + 1 >= first, depth }] : []
  })
}

/** How large a paragraph's letters are, compared with those of the first level. */
export const paragraphShare = (item: Item, { level }: ItemParagraph): number =>
  level > 0 && item.algorithm.parameters.stBulletLvl !== '1' ? DETAIL_SHARE : 1

const turned = ({ x, y, width, height }: Box): Box => ({
  x: x + (width - height) / 2,
  y: y + (height - width) / 2,
  width: height,
  height: width,
})

export const isQuarter = (rotation: number) => Math.abs(Math.abs(((rotation % 180) + 180) % 180) - 90) < 1

/** The box of a shape that is drawn turned: an upright one of the same middle takes the same room. */
export const drawnBox = (box: Box, rotation: number): Box => (isQuarter(rotation) ? turned(box) : box)

/** Whether the letters turn with their shape. */
export const turnsText = ({ algorithm, shape, turn = 0 }: Item): boolean =>
  algorithm.parameters.autoTxRot === 'grav' && Math.abs((shape?.rotation ?? 0) + turn) > 0.1

export interface TextArea extends Box {
  readonly rotation: number
}

/** What the slanted sides of a level leave to its text. A list needs the same room from its first line to its last. */
function withinSlope({ x, y, width, height }: Box, [top, bottom]: readonly [number, number], isList: boolean): Box {
  const narrow = Math.min(top, bottom)
  const isTip = narrow < 0.3
  const free = isList ? (isTip ? 0.45 : 0.15) : isTip ? 0.38 : 0
  const room = narrow + (1 - narrow) * (isList ? free : isTip ? 0.55 : 0.3)
  return {
    x: x + (width * (1 - room)) / 2,
    y: y + (top < bottom ? height * free : 0),
    width: width * room,
    height: height * (1 - free),
  }
}

type TextRect = NonNullable<ReturnType<typeof presetGeometry>>['textRect']
const textRects = new WeakMap<Box, TextRect | undefined>()

/** The part of a shape that is free for text, found once for each place of it. */
function textRectOf(item: Item, { width, height }: Box): TextRect | undefined {
  const box = item.box!
  if (!textRects.has(box)) {
    textRects.set(box, presetGeometry(item.shape!.type!, width, height, shapeAdjustments(item))?.textRect)
  }
  return textRects.get(box)
}

/** Where the letters of an item can stand when they are that large, in points. */
export function textArea(item: Item, letters: number): TextArea {
  const { box, shape, values, margins, marginLetters = Infinity, algorithm } = item
  const turn = (shape?.rotation ?? 0) + (item.turn ?? 0)
  const rotates = turnsText(item)
  const frame = rotates ? drawnBox(box!, turn) : box!
  const preset = shape?.type
  const drawn = drawnBox(box!, turn)
  // A conn draws an arrow, and hidden shapes leave their whole box to the text.
  const isPlain = item.slope || !preset || preset === 'rect' || preset === 'conn' || shape.isHidden
  const inner = isPlain ? undefined : textRectOf(item, drawn)
  let area: Box = frame
  if (inner) {
    const { left, top, right, bottom } = inner
    const [w, h] = [drawn.width, drawn.height]
    const sides = ((Math.round(turn / 90) % 4) + 4) % 4
    const around = [left, top, w - right, h - bottom]
    // The sides of an upright text in a turned shape are others than those of the shape.
    const upright = [0, 1, 2, 3].map((side) => around[(side + (rotates ? 0 : 4 - sides) + 4) % 4]!)
    area = {
      x: frame.x + upright[0]!,
      y: frame.y + upright[1]!,
      width: frame.width - upright[0]! - upright[2]!,
      height: frame.height - upright[1]! - upright[3]!,
    }
  } else if (item.slope) area = withinSlope(frame, item.slope, item.shown.length > 1)
  const margin = (side: string) =>
    margins[side] === undefined
      ? (values[side] ?? (algorithm.type === 'tx' ? letters * 0.3 : 0))
      : margins[side] * Math.min(letters, marginLetters)
  const [l, t, r, b] = ['lMarg', 'tMarg', 'rMarg', 'bMarg'].map(margin) as [number, number, number, number]
  const [dx, dy] = [
    Math.min(1, (area.width * 0.8) / Math.max(1, l + r)),
    Math.min(1, (area.height * 0.8) / Math.max(1, t + b)),
  ]
  return {
    x: area.x + l * dx,
    y: area.y + t * dy,
    width: Math.max(1, area.width - (l + r) * dx),
    height: Math.max(1, area.height - (t + b) * dy),
    rotation: rotates ? ((turn % 360) + 360) % 360 : 0,
  }
}

/** Handles of a shape as the outlines of presets know them. */
export function shapeAdjustments({ shape }: Pick<Item, 'shape'>): { readonly name: string; readonly value: number }[] {
  const { type = '', adjustments = [] } = shape ?? {}
  const isOnly = adjustments.length === 1 && !/^(?:round\d|snip|chevronArrow)/.test(type)
  return adjustments.map(({ name, value }) => {
    // Angles are given in degrees, all others as shares.
    const isAngle = /^(?:pie|chord|arc|blockArc)$/.test(type) && name !== '3'
    return {
      name: isOnly && name === '1' ? 'adj' : `adj${name}`,
      value: isAngle ? (((value % 360) + 360) % 360) * 60_000 : value * 100_000,
    }
  })
}

interface TextMeasure {
  readonly measureText?: MeasureText
  readonly fontFamily?: string
  /** Whether words that are too wide take several lines. */
  readonly breaksWords?: boolean
}

/** How many pixels high each paragraph is, or nothing when a word is too wide. */
export function paragraphHeights(
  item: Item,
  paragraphs: readonly ItemParagraph[],
  letters: number,
  width: number,
  { measureText, fontFamily = 'Calibri', breaksWords }: TextMeasure,
): number[] | undefined {
  const heights: number[] = []
  for (const paragraph of paragraphs) {
    const { node } = paragraph.point
    const size = letters * POINTS * paragraphShare(item, paragraph)
    const widthOf = (text: string) =>
      measureText?.(text, size, node?.fontFamily ?? fontFamily, node?.bold) ??
      widthEstimate(text, node?.fontFamily ?? fontFamily, node?.bold) * size
    const room = width - indentOf(paragraph, size)
    const lines = lineCount(paragraph.text, room, widthOf, breaksWords)
    if (lines === undefined) return undefined
    heights.push(lines * size * LINE_HEIGHT)
  }
  return heights
}

const POINTS = 4 / 3

export const indentOf = ({ isBullet, depth }: ItemParagraph, size: number): number =>
  isBullet ? size * (0.75 + 0.5 * depth) : 0

const SMALLEST = 5

/** The largest letters, in points, at which all paragraphs fit their shape. */
export function fittingLetters(
  item: Item,
  paragraphs: readonly ItemParagraph[],
  largest: number,
  smallest: number,
  options: TextMeasure,
): number {
  const fits = (size: number) => {
    const { width, height } = textArea(item, size)
    const heights = paragraphHeights(item, paragraphs, size, width, options)
    return heights !== undefined && heights.reduce((sum, one) => sum + one, 0) <= height
  }
  // A size that people have chosen stays unless the text runs over.
  if (fits(paragraphs[0]!.point.node?.fontSize ? largest * 0.85 : largest)) return largest
  let [low, high] = [Math.min(largest, Math.max(SMALLEST, smallest)), largest]
  for (let round = 0; round < 8; round++) {
    const middle = (low + high) / 2
    if (fits(middle)) low = middle
    else high = middle
  }
  return low
}
