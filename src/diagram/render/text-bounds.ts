import { connectorMiddle, VSDX_TEXT_MARGINS, type VsdxElement, type VsdxTextMargins, widestLabel } from '../model'
import { layOutText, layOutVerticalText, type TextArea } from './text-layout'
import { availableMeasurer } from './text-style'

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
}

const LABEL_MARGINS = { left: 5, right: 5, top: 2, bottom: 2 }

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
  const { box: content, pieces } = layOut(element, inner, availableMeasurer(), isLabel ? 12 : 13)
  return {
    box: place,
    content,
    margins,
    lineCount: new Set(pieces.map(({ x, baseline }) => (element.textDirection === 'vertical' ? x : baseline))).size,
    overflowX: Math.max(0, content.width - inner.width),
    overflowY: isBoxed ? Math.max(0, content.height - inner.height) : 0,
  }
}

function labelBox(connector: Extract<VsdxElement, { kind: 'connector' }>): TextArea {
  const { x, y } = connector.textBox ?? connectorMiddle(connector)
  const { width = widestLabel(connector), height = 0 } = connector.textBox ?? {}
  return { x: x - width / 2, y: y - height / 2, width, height }
}
