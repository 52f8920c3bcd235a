/*
 * Turns one field of a shape's data into boxes or a circle with colours and lines of text, placed
 * in the same coordinates as the shape. The graphic's type decides between a label, a bar and a
 * round mark.
 */
import type { ShapeDataValue, VsdxShape } from '../model'
import type { TextArea } from './text-layout'
import { availableMeasurer, type TextMeasurer, textStyle } from './text-style'

export const DATA_LETTERS = { fontSizePt: 7.5, fontFamily: 'Calibri' }

/** A box or, where it `isRound`, a circle beside a shape. */
export interface DataGraphicPart extends TextArea {
  readonly isRound?: boolean
  readonly fill?: string
  readonly fillOpacity?: number
  readonly stroke?: string
  /** From the left; in a circle in its middle. */
  readonly lines?: readonly { readonly text: string; readonly color: string }[]
}

/** What is drawn beside a shape for a field of its data, lowest first. The shape's turn isn't in it. */
export function dataGraphicParts(shape: VsdxShape, measurer: TextMeasurer = availableMeasurer()): DataGraphicPart[] {
  const { dataGraphic: graphic, x, y, width, height } = shape
  if (!graphic || graphic.type === 'color') return []
  // The shape's current data comes first; the graphic's own value is used only where the field has
  // none.
  const value = shape.shapeData?.[graphic.fieldName]?.value ?? graphic.value
  if (graphic.type === 'text') {
    const label = graphic.label || graphic.fieldName
    const shown = value === undefined ? '' : String(value)
    const style = textStyle(DATA_LETTERS, 10)
    const widest = Math.max(measurer.width(label, style), measurer.width(shown, style))
    const boxWidth = Math.min(160, Math.max(72, widest + 12))
    // The box is 30 high with a gap of 4, so it needs 34 above the shape. At y 20 it goes below
    // instead.
    const place = { x: x + width / 2 - boxWidth / 2, y: y >= 34 ? y - 34 : y + height + 4, width: boxWidth, height: 30 }
    const lines = [
      { text: label, color: '#595959' },
      { text: shown, color: '#1f1f1f' },
    ]
    return [{ ...place, fill: '#ffffff', fillOpacity: 0.94, stroke: '#4472c4', lines }]
  }
  if (graphic.type === 'bar') {
    const track = { x, y: y + height + 4, width: Math.max(20, width), height: 8 }
    // The outline comes last, or the filled share would cover its edge.
    return [
      { ...track, fill: '#e1e1e1' },
      { ...track, width: track.width * shareOf(value), fill: '#4472c4' },
      { ...track, stroke: '#7f7f7f' },
    ]
  }
  // Any type not handled above gets the mark.
  const isGood = countsAsGood(value)
  const circle = { x: x + width + 1, y: y + 1, width: 14, height: 14, isRound: true }
  return [{ ...circle, fill: isGood ? '#70ad47' : '#c00000', lines: [{ text: isGood ? '✓' : '!', color: '#ffffff' }] }]
}

/** Numbers above 1 are percentages. */
function shareOf(value: ShapeDataValue | undefined): number {
  // '45%', '45' and 0.45 all give 0.45. What can't be read as a number gives an empty bar.
  const number = typeof value === 'string' ? parseFloat(value) / (value.trim().endsWith('%') ? 100 : 1) : Number(value)
  if (!Number.isFinite(number)) return 0
  return Math.min(1, Math.max(0, number > 1 ? number / 100 : number))
}

/**
 * A text is bad only if it is one of these words as a whole: ' No ' is, 'nothing' isn't. A missing
 * value and the number 0 are bad, too.
 */
const countsAsGood = (value: ShapeDataValue | undefined): boolean =>
  typeof value === 'string' ? !/^(|0|no|false|failed?|error|bad|open)$/i.test(value.trim()) : Boolean(value)
