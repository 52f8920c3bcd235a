import {
  childrenOf,
  type DrawingNode,
  type InlineNode,
  inlineNodeLength,
  isTcField,
  type ObjectPlacement,
  type ParagraphBlock,
  pictureBaselineOffset,
  type PictureNode,
  resolveParagraphFormats,
  revisionChildrenForView,
  type ShapeNode,
  type WordStyle,
} from '@/word/model'
import { layoutSettings } from '../settings'
import { isHiddenTextShown } from './line-metrics'

/** What an object adds on each side, which may be negative, and the box that it takes. Pixels. */
export interface ObjectExtents {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
  readonly width: number
  readonly height: number
}

type Placed = PictureNode | DrawingNode

export const isInline = ({ wrap }: ObjectPlacement): boolean => wrap === undefined || wrap === 'inline'
/** Text flows around it. */
export const isWrapped = ({ wrap }: ObjectPlacement): boolean =>
  wrap === 'square' || wrap === 'tight' || wrap === 'through'
/** Stands behind or before the text and takes no room in its lines. */
export const isSkipped = ({ wrap }: ObjectPlacement): boolean => wrap === 'behindText' || wrap === 'inFrontText'

const positive = (value: number | undefined): number => Math.max(0, value ?? 0)

export function objectExtents(
  node: Placed,
  compatibilityMode: number | undefined,
  width = node.widthPx ?? 240,
  height = node.heightPx ?? 150,
): ObjectExtents {
  const inline = isInline(node)
  const angle = ((((node.type === 'inlinePicture' ? node.rotation : 0) ?? 0) % 180) + 180) % 180
  // A picture on its side takes the box of its sides changed over.
  const turned = inline && (compatibilityMode ?? 0) >= 14 && angle >= 45 && angle < 135 ? (height - width) / 2 : 0
  const effect = (inline && node.type === 'inlineDrawing' && node.effectExtentPx) || {}
  const { left = 0, right = 0, top = 0, bottom = 0 } = effect
  const sides = { left: left + turned, right: right + turned, top: top - turned, bottom: bottom - turned }
  return {
    ...sides,
    width: Math.max(0, width + sides.left + sides.right),
    height: Math.max(0, height + sides.top + sides.bottom),
  }
}

export interface HeightContext {
  readonly spaceBeforePx?: number
  /** What the line has reached already. */
  readonly heightPx?: number
  /** Heights that pictures take on a grid, by id. */
  readonly gridPictureHeights?: ReadonlyMap<string, number>
}

/** How far below the top of its paragraph an object is anchored. */
export const anchoredOffset = ({ verticalPosition: position }: ObjectPlacement): number | undefined =>
  position?.relativeTo === 'paragraph' ? position.offsetPx : undefined

export function inlineObjectHeight(node: InlineNode, context: HeightContext = {}): number {
  if (isTcField(node)) return 0
  if (node.type === 'inlineShape') return positive(node.heightPx)
  if (node.type !== 'inlinePicture' && node.type !== 'inlineDrawing') {
    return (childrenOf(node) ?? []).reduce((most, child) => Math.max(most, inlineObjectHeight(child, context)), 0)
  }
  if (isSkipped(node)) return 0
  const { height } =
    node.type === 'inlinePicture'
      ? objectExtents(node, layoutSettings().compatibilityMode, node.widthPx ?? 0, node.heightPx ?? 0)
      : objectExtents(node, undefined)
  const offset = isInline(node) ? undefined : anchoredOffset(node)
  const { top, bottom } = node.distanceFromTextPx ?? {}
  const distances = offset !== undefined || node.type === 'inlineDrawing' ? positive(top) + positive(bottom) : 0
  if (offset === undefined) return height + distances
  return height + Math.max(context.heightPx ?? 0, offset - (context.spaceBeforePx ?? 0)) + distances
}

/** High pictures leave room below them. */
export interface PictureDescentRule {
  readonly minPictureHeightPx: number
  readonly descentPx: number
}

export function pictureLineHeight(
  node: InlineNode,
  descent: number,
  rule?: PictureDescentRule,
  context: HeightContext = {},
): number {
  const given = context.gridPictureHeights?.get(node.id)
  if (given !== undefined) return given
  const height = inlineObjectHeight(node, context)
  if (node.type !== 'inlinePicture' || !isInline(node) || node.alignment || height <= 0) return height
  const below = Math.max(descent, rule && height > rule.minPictureHeightPx ? rule.descentPx : 0)
  const raised = (pictureBaselineOffset(layoutSettings().sourcePictureFacts, node) * 96) / 72
  if (!raised) return height + below
  const text = Math.max(0, (context.heightPx ?? 0) - descent)
  return Math.max(text, height + raised) + Math.max(below, -raised)
}

/** The heights that objects give to their lines, one for each object character of the paragraph's text. */
export function inlineObjectHeights(
  inlines: readonly InlineNode[],
  view: string,
  descent = 0,
  rule?: PictureDescentRule,
  context?: HeightContext,
): number[] {
  return inlines.flatMap((node) => {
    if (isTcField(node)) return []
    const children = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
    if (children) return inlineObjectHeights(children, view, descent, rule, context)
    if (node.type === 'text' || node.type === 'tab' || node.type === 'break') return []
    const isObject = node.type === 'inlinePicture' || node.type === 'inlineShape' || node.type === 'inlineDrawing'
    return [isObject && !isWrapped(node) ? pictureLineHeight(node, descent, rule, context) : 0]
  })
}

export interface PictureLine {
  /** Offset behind the line's last object or break. */
  readonly end: number
  readonly height: number
}

/** The lines of a paragraph that holds objects and line breaks only. */
export function pictureLinePlan(
  paragraph: ParagraphBlock & { readonly __layoutContinuation?: boolean },
  width: number,
  styles: readonly WordStyle[],
  view: string,
  text: string,
  descent = 0,
  rule?: PictureDescentRule,
  { heightPx = 0, gridPictureHeights }: HeightContext = {},
): PictureLine[] | undefined {
  if (!/^[\ufffc\n]+$/.test(text)) return undefined
  const { paragraphFormat: format } = resolveParagraphFormats(styles, paragraph)
  const pixels = (points = 0) => (points * 96) / 72
  const room = Math.max(1, width - pixels(format.leftIndentPt) - pixels(format.rightIndentPt))
  const indent = paragraph.__layoutContinuation ? 0 : pixels(format.firstLineIndentPt)
  const context = {
    heightPx,
    spaceBeforePx: pixels(format.spaceBeforePt),
    ...(gridPictureHeights && { gridPictureHeights }),
  }
  const lines: PictureLine[] = []
  const line = { width: 0, height: 0, count: 0, room: Math.max(1, room - indent) }
  let offset = 0
  let hasSkipped = false
  const close = () => {
    lines.push({ end: offset, height: line.height })
    Object.assign(line, { width: 0, height: 0, count: 0, room })
  }
  /** False for what such a paragraph can't hold. */
  const place = (node: Placed | ShapeNode): boolean => {
    const isUnseen = node.type === 'inlinePicture' && node.runHidden && !isHiddenTextShown()
    if (isUnseen || isSkipped(node)) {
      hasSkipped ||= !isUnseen
      offset++
      return true
    }
    if (isWrapped(node)) return false
    const isShape = node.type === 'inlineShape'
    const objectWidth = isShape ? (node.widthPx ?? 160) : objectExtents(node, layoutSettings().compatibilityMode).width
    const standsAlone = !isShape && (node.wrap === 'topBottom' || !!node.alignment)
    if (line.count > 0 && (standsAlone || line.width + objectWidth > line.room + 1 / 64)) close()
    line.width += objectWidth
    line.height = Math.max(line.height, pictureLineHeight(node, descent, rule, context))
    line.count++
    offset++
    if (standsAlone) close()
    return true
  }
  const walk = (nodes: readonly InlineNode[]): boolean =>
    nodes.every((node) => {
      if (isTcField(node)) return (offset += inlineNodeLength(node)) >= 0
      if (node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape')
        return place(node)
      if (node.type === 'break' && node.breakType === 'line') {
        offset++
        close()
        return true
      }
      const children = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
      return children ? walk(children) : node.type === 'text' && node.text === ''
    })
  if (!walk(paragraph.children)) return undefined
  if (line.count > 0) close()
  if (offset !== text.length || (hasSkipped && !lines.some(({ height }) => height > 0))) return undefined
  const last = lines.at(-1)
  return last ? [...lines.slice(0, -1), { ...last, end: offset }] : undefined
}

const EMU = 9525

/** How many whole steps of a grid pictures take that stand on lines of their own. */
export function gridPictureAdvances(
  { numbering, format, children }: ParagraphBlock,
  pitch: number,
  compatibilityMode: number | undefined,
): Map<string, number> {
  const advances = new Map<string, number>()
  if (numbering || format.listType || pitch <= 0) return advances
  const lines: InlineNode[][] = [[]]
  const walk = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      if (node.type === 'bookmark' || node.type === 'inlineGroup') walk(node.children)
      else if (node.type === 'break' && node.breakType === 'line') lines.push([])
      else if (node.type !== 'text' || node.text) lines.at(-1)!.push(node)
    }
  }
  walk(children)
  for (const [picture, ...rest] of lines) {
    const isAlone =
      rest.length === 0 ||
      ((compatibilityMode ?? 0) >= 15 && rest.every((node) => node.type === 'text' && /^ +$/.test(node.text)))
    if (!isAlone || picture?.type !== 'inlinePicture' || !picture.src) continue
    if (!isInline(picture) || picture.alignment || picture.rotation) continue
    const { height } = objectExtents(picture, compatibilityMode)
    const steps = Math.ceil(Math.round(height * EMU) / Math.round(pitch * EMU))
    if (steps > 1) advances.set(picture.id, steps * pitch)
  }
  return advances
}
