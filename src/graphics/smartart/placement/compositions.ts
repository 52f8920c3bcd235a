import type { DrawingmlDiagramNode } from '../model/diagram-data'
import {
  type Box,
  type DiagramSceneShape,
  divided,
  type DrawingmlDiagramSceneNode,
  fitted,
  type Part,
  partOf,
  type Place,
  stacked,
} from './scene'

/** One item of a diagram: a node with those that tell more about it. */
export interface DiagramItem {
  readonly node: DrawingmlDiagramNode
  readonly details: readonly DrawingmlDiagramNode[]
  readonly index: number
  readonly count: number
}

/** Draws an item into its box. */
export type Composition = (item: DiagramItem, box: Box) => DrawingmlDiagramSceneNode[]

const ROUND = /^(?:ellipse|flowChartConnector)$/

/** Where a text stands clear of the slanted or round sides of its shape. */
const TEXT_PARTS: Readonly<Record<string, Part>> = {
  ellipse: [0.13, 0.14, 0.87, 0.86],
  hexagon: [0.16, 0.08, 0.84, 0.92],
  chevron: [0.28, 0, 0.78, 1],
  rightArrow: [0.04, 0.28, 0.8, 0.72],
}

interface BodyOptions {
  readonly preset?: string
  readonly styleLabel?: string
  readonly rotation?: number
  readonly outline?: readonly Place[]
  readonly textAlign?: 'left' | 'right'
  readonly textAnchor?: 'top' | 'bottom'
  /** The part of the box that holds the text, as shares of its sides. */
  readonly textPart?: Part
}

/** A node with a shape of its own. */
export function placed(
  { node, index }: Pick<DiagramItem, 'node' | 'index'>,
  box: Box,
  {
    preset = 'rect',
    styleLabel = 'node1',
    rotation,
    outline,
    textAlign,
    textAnchor,
    textPart = TEXT_PARTS[preset],
  }: BodyOptions = {},
): DrawingmlDiagramSceneNode {
  const shape: DiagramSceneShape = { ...box, preset, role: 'body', styleLabel }
  const body = { ...shape, ...(rotation && { rotation }), ...(outline && { outline }) }
  const text = textPart && ({ ...partOf(box, ...textPart), preset: 'rect', role: 'text', styleLabel } as const)
  return {
    ...box,
    node,
    shapes: text ? [body, text] : [body],
    colorIndex: index,
    ...(ROUND.test(preset) && { isRound: true }),
    ...(textAlign && { textAlign }),
    ...(textAnchor && { textAnchor }),
  }
}

/** A text without a shape of its own. */
export function bareText(
  { node, index }: Pick<DiagramItem, 'node' | 'index'>,
  box: Box,
  options: Pick<DrawingmlDiagramSceneNode, 'textAlign' | 'textAnchor' | 'isBullet' | 'isDetail'> = {},
): DrawingmlDiagramSceneNode {
  return {
    ...box,
    node,
    shapes: [{ ...box, preset: 'rect', role: 'text', styleLabel: 'revTx' }],
    colorIndex: index,
    ...options,
  }
}

interface DetailOptions {
  readonly styleLabel?: string
  readonly preset?: string
  /** In the middle instead of as points of a list. */
  readonly isCentred?: boolean
}

/** The details share a box from top to bottom; a panel stands behind them when it has a style. */
export function detailTexts(
  item: DiagramItem,
  box: Box,
  { styleLabel, preset = 'rect', isCentred = false }: DetailOptions = {},
): DrawingmlDiagramSceneNode[] {
  const part = TEXT_PARTS[preset] ?? [0.05, 0.03, 0.97, 0.97]
  const area = styleLabel ? partOf(box, ...part) : box
  // Longer texts get more room, so that all can be equally large.
  const weights = item.details.map(({ text = '' }) => 20 + text.length)
  return stacked(area, weights).map((band, i) => {
    const text = bareText({ node: item.details[i]!, index: item.index }, band, {
      isDetail: true,
      ...(!isCentred && { textAlign: 'left', isBullet: true }),
    })
    const panel: DiagramSceneShape[] = i === 0 && styleLabel ? [{ ...box, preset, role: 'decoration', styleLabel }] : []
    return { ...text, shapes: [...panel, ...text.shapes] }
  })
}

/** Everything about an item in one shape: its text, and the details as points below it. */
export const single =
  (options: BodyOptions = {}): Composition =>
  (item, box) => {
    if (item.details.length === 0) return [placed(item, box, options)]
    const { preset = 'rect', styleLabel, textAlign } = options
    const [left, top, right, bottom] = options.textPart ?? TEXT_PARTS[preset] ?? [0, 0, 1, 1]
    const isCentred = styleLabel === 'revTx' && !textAlign
    const head = top + (bottom - top) * Math.max(0.25, 1 / (item.details.length + 1.4))
    const node = placed(item, box, { ...options, textPart: [left, top, right, head] })
    const details = detailTexts(item, partOf(box, left + 0.04, head, right - 0.03, bottom - 0.03), { isCentred })
    // They stand on the item's colour and are written as its text is.
    const onBody = details.map((detail) => ({
      ...detail,
      shapes: detail.shapes.map((shape) => ({ ...shape, styleLabel: options.styleLabel ?? 'node1' })),
    }))
    return [node, ...onBody]
  }

interface HeaderOptions extends BodyOptions {
  /** How much of the box the header takes. */
  readonly share?: number
  readonly side?: 'top' | 'left' | 'bottom'
  readonly gap?: number
  readonly detailStyle?: string
  readonly detailPreset?: string
  /** Each detail gets a shape of its own instead of a line of the common panel; "x" puts them side by side. */
  readonly split?: 'x' | 'y'
}

/** The item's text as a header, with its details in a panel next to it. */
export const headed =
  ({
    share = 0.3,
    side = 'top',
    gap = 0,
    detailStyle = 'alignAccFollowNode1',
    detailPreset = 'rect',
    split,
    ...body
  }: HeaderOptions = {}): Composition =>
  (item, box) => {
    if (item.details.length === 0 && side !== 'left') return [placed(item, box, body)]
    const ends: Record<string, Part> = { top: [0, 0, 1, share], bottom: [0, 1 - share, 1, 1], left: [0, 0, share, 1] }
    const rest: Record<string, Part> = {
      top: [0, share + gap, 1, 1],
      bottom: [0, 0, 1, 1 - share - gap],
      left: [share + gap, 0, 1, 1],
    }
    const panel = partOf(box, ...rest[side]!)
    const space = ((split === 'x' ? panel.width : panel.height) / Math.max(1, item.details.length)) * 0.08
    const details = split
      ? divided(panel, item.details.length, split, space).map((part, i) => ({
          ...placed({ node: item.details[i]!, index: item.index }, part, {
            preset: detailPreset,
            styleLabel: detailStyle,
          }),
          isDetail: true,
        }))
      : detailTexts(item, panel, { styleLabel: detailStyle, preset: detailPreset })
    const head = partOf(box, ...ends[side]!)
    return [placed(item, body.preset === 'ellipse' ? fitted(head, 1) : head, body), ...details]
  }

interface PictureOptions {
  /** Where the picture stands, and the text, as shares of the box. */
  readonly picture: Part
  readonly text: Part
  readonly picturePreset?: string
  readonly textPreset?: string
  /** "revTx" for text without a shape. */
  readonly textStyle?: string
  readonly textAlign?: 'left' | 'right'
  /** The part of the text's shape that stays clear of the picture. */
  readonly textPart?: Part
  /** Every second item is mirrored. */
  readonly alternates?: boolean
}

/** A circle stays round whatever its place looks like. */
const framed = (box: Box, preset: string) => (preset === 'ellipse' ? fitted(box, 1) : box)

/** A place for a picture, with the text beside, below or over it. */
export const pictured =
  ({
    picture,
    text,
    picturePreset = 'rect',
    textPreset = 'rect',
    textStyle = 'node1',
    textAlign,
    textPart,
    alternates,
  }: PictureOptions): Composition =>
  (item, box) => {
    const isMirrored = alternates && item.index % 2 === 1
    const part = ([left, top, right, bottom]: PictureOptions['text']) =>
      isMirrored ? partOf(box, 1 - right, top, 1 - left, bottom) : partOf(box, left, top, right, bottom)
    const pictureFrame = framed(part(picture), picturePreset)
    const frame: DiagramSceneShape = {
      ...pictureFrame,
      preset: picturePreset,
      role: 'decoration',
      styleLabel: 'fgImgPlace1',
    }
    const area = part(text)
    const [main, ...details] = single({
      preset: textPreset,
      styleLabel: textStyle,
      ...(textAlign && { textAlign }),
      ...(textPart && { textPart }),
    })(item, area)
    return [{ ...main!, shapes: [frame, ...main!.shapes], pictureFrame }, ...details]
  }

type Sign = string | readonly Place[]

export const PLUS: readonly Place[] = [
  [0.38, 0.1],
  [0.62, 0.1],
  [0.62, 0.38],
  [0.9, 0.38],
  [0.9, 0.62],
  [0.62, 0.62],
  [0.62, 0.9],
  [0.38, 0.9],
  [0.38, 0.62],
  [0.1, 0.62],
  [0.1, 0.38],
  [0.38, 0.38],
]

export const MINUS: readonly Place[] = [
  [0.1, 0.38],
  [0.9, 0.38],
  [0.9, 0.62],
  [0.1, 0.62],
]

interface MarkOptions {
  readonly sign: Part
  readonly text: Part
  /** The items take them in turn. */
  readonly signs?: readonly Sign[]
  readonly textAlign?: 'left' | 'right'
}

/** A small sign, such as a dot or an arrow, with the text beside or below it. */
export const marked =
  ({ sign, text, signs = ['ellipse'], textAlign }: MarkOptions): Composition =>
  (item, box) => {
    const shown = signs[item.index % signs.length]!
    const place = partOf(box, ...sign)
    const shape = typeof shown === 'string' ? { preset: shown } : { preset: 'rect', outline: shown }
    const isArrow = typeof shown === 'string' && shown.endsWith('Arrow')
    const mark: DiagramSceneShape = {
      ...(isArrow ? place : fitted(place, 1)),
      ...shape,
      role: 'decoration',
      styleLabel: 'node1',
    }
    const area = partOf(box, ...text)
    const head = item.details.length > 0 ? partOf(area, 0, 0, 1, 0.4) : area
    const main = bareText(item, head, { ...(textAlign && { textAlign }) })
    const details = detailTexts(item, partOf(area, 0, 0.4, 1, 1), { isCentred: !textAlign })
    return [
      { ...main, shapes: [mark, ...main.shapes] },
      ...details.map((detail) => ({ ...detail, textAnchor: 'top' as const })),
    ]
  }

/** A line above an item. */
export const ruled =
  (composition: Composition): Composition =>
  (item, box) => {
    const [first, ...rest] = composition(item, partOf(box, 0, 0.03, 1, 1))
    const line: DiagramSceneShape = { ...box, height: 0, preset: 'line', role: 'decoration', styleLabel: 'node1' }
    return [{ ...first!, shapes: [line, ...first!.shapes] }, ...rest]
  }
