import {
  connectorMiddle,
  VSDX_TEXT_MARGINS,
  type VsdxConnector,
  type VsdxElement,
  type VsdxTextMargins,
  WIDEST_LABEL,
  widestLabel,
} from '../model'
import { layOutText, layOutVerticalText, type TextArea } from './text-layout'
import { availableMeasurer, type TextMeasurer } from './text-style'

export interface TextBounds {
  /** Where the text may stand, with its margins. */
  readonly box: TextArea
  readonly margins: VsdxTextMargins
  readonly lineCount: number
  /** Where its lines stand. */
  readonly content: TextArea
  /** How far the lines reach beyond the box inside its margins. */
  readonly overflowX: number
  readonly overflowY: number
  /** How the lines are turned within the element, if they are. */
  readonly turn?: { readonly degrees: number; readonly x: number; readonly y: number }
}

export const LABEL_MARGINS = { left: 5, right: 5, top: 2, bottom: 2 }
export const LABEL_SIZE = 12

/** How wide a label without a width of its own gets before its lines break, with its margins. Words stay whole. */
export function labelRoom(connector: VsdxConnector, measurer: TextMeasurer): number {
  const room = widestLabel(connector)
  if (room >= WIDEST_LABEL || !connector.text) return room
  const { left, right } = { ...LABEL_MARGINS, ...connector.textMargins }
  const most = { x: 0, y: 0, width: WIDEST_LABEL - left - right, height: 0 }
  const words = connector.text.split(/\s+/).map((text) => {
    return layOutText({ ...connector, text, textRuns: undefined }, most, measurer, LABEL_SIZE).box.width
  })
  return Math.max(room, Math.ceil(Math.max(...words)) + left + right)
}

/** The place that an element's text takes, as it is drawn; nothing without a text. */
export function vsdxTextBounds(element: VsdxElement): TextBounds | undefined {
  if (element.kind === 'image' || !element.text) return undefined
  const isLabel = element.kind === 'connector'
  const margins = { ...(isLabel ? LABEL_MARGINS : VSDX_TEXT_MARGINS), ...element.textMargins }
  const place = isLabel
    ? labelBox(element)
    : { x: element.x, y: element.y, width: element.width, height: element.height }
  const isBoxed = !isLabel || element.textBox?.height !== undefined
  const inner = {
    x: place.x + margins.left,
    // Labels without a height of their own grow from their middle.
    y: place.y + (isBoxed ? margins.top : (margins.top - margins.bottom) / 2),
    width: Math.max(1, place.width - margins.left - margins.right),
    height: Math.max(0, place.height - margins.top - margins.bottom),
  }
  const layOut = element.textDirection === 'vertical' ? layOutVerticalText : layOutText
  const { box: content, pieces } = layOut(element, inner, availableMeasurer(), isLabel ? LABEL_SIZE : 13)
  const degrees = (isLabel ? element.textBox?.rotation : element.textRotation) ?? 0
  // Labels turn about their place, whatever their margins.
  const about = isLabel ? place : { ...inner, height: place.height - margins.top - margins.bottom }
  return {
    box: place,
    content,
    margins,
    lineCount: new Set(pieces.map(({ x, baseline }) => (element.textDirection === 'vertical' ? x : baseline))).size,
    overflowX: Math.max(0, content.width - inner.width),
    overflowY: isBoxed ? Math.max(0, content.height - inner.height) : 0,
    ...(degrees && { turn: { degrees, x: about.x + about.width / 2, y: about.y + about.height / 2 } }),
  }
}

function labelBox(connector: VsdxConnector): TextArea {
  const { x, y } = connector.textBox ?? connectorMiddle(connector)
  const { width = labelRoom(connector, availableMeasurer()), height = 0 } = connector.textBox ?? {}
  return { x: x - width / 2, y: y - height / 2, width, height }
}
