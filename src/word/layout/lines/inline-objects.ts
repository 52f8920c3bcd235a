import { childrenOf, type InlineNode, isTcField, revisionChildrenForView, type TextFormat } from '@/word/model'
import { equationSize } from '../measure/equation-size'
import { pointsToPx } from '../rules/lengths'
import { isHiddenTextShown } from '../rules/line-metrics'
import { inlineObjectHeight, isBand, isInline, isSkipped, isWrapped, objectExtents } from '../rules/objects'
import { layoutSettings } from '../settings'

/** An object of a paragraph, which is one character of its text. Pixels. */
export interface InlineObject {
  /** Nothing for references to notes, which are measured like letters. */
  readonly width?: number
  /** Above the line on which it stands. */
  readonly height: number
  /** Below that line, of an object that is lowered. */
  readonly depth?: number
  /** It reaches below the line like letters, and `height` holds all of it. */
  readonly isText?: boolean
  /** Text stands above and below, never beside it. */
  readonly isAlone?: boolean
  /** Lines may end beside it. */
  readonly isPicture?: boolean
}

const NO_ROOM: InlineObject = { width: 0, height: 0 }

/** One for each object character, in order. `room` is the width of a line. */
export function inlineObjects(
  nodes: readonly InlineNode[],
  view: string,
  format: TextFormat,
  room: number,
): InlineObject[] {
  return nodes.flatMap((node): InlineObject[] => {
    if (isTcField(node)) return []
    const children = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
    if (children) return inlineObjects(children, view, format, room)
    switch (node.type) {
      case 'text':
      case 'tab':
      case 'break':
        return []
      case 'math': {
        const size = equationSize(node, format, room)
        // The page draws it over the whole line, so that it goes below what stands beside the text.
        if (node.display) return [{ ...size, width: Math.max(size.width, room), isAlone: true }]
        return [size.depth === undefined ? { ...size, isText: true } : { ...size, height: size.height - size.depth }]
      }
      case 'inlinePicture':
      case 'inlineDrawing':
      case 'inlineShape': {
        const isHidden = node.type === 'inlinePicture' && node.runHidden === true && !isHiddenTextShown()
        if (isHidden || isSkipped(node) || isWrapped(node) || isBand(node) || node.wrap === 'none') return [NO_ROOM]
        const height = inlineObjectHeight(node)
        if (!isInline(node)) return [{ width: 0, height, isAlone: true }]
        const { compatibilityMode } = layoutSettings()
        const width = node.type === 'inlineShape' ? (node.widthPx ?? 160) : objectExtents(node, compatibilityMode).width
        const raise = pointsToPx(node.__baselineOffsetPt)
        return [{ width, height: Math.max(0, height + raise), isPicture: true, ...(raise < 0 && { depth: -raise }) }]
      }
      default:
        return [{ height: 0 }]
    }
  })
}
