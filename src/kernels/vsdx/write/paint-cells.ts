/*
 * Writes the fill, line and shadow of an element into the cells of its shape. The three writers
 * don't depend on each other, but each sets a pattern cell that turns its paint on or off, and
 * stops early when there is nothing to paint, leaving the colour cells as they were. Colours go
 * through `setColor`, and lengths are turned from pixels into inches at 96 to the inch.
 */
import { tag } from '@/ooxml'
import type { VsdxElement, VsdxGradient, VsdxShape } from '@/diagram/model'
import { dashPatternOf, OLDER_ANGLES } from '../read/paint'
import { isNoPaint, parseCssColor } from '../sheet/palette'
import { cellTag, type SheetEditor } from './sheet-editor'

/** A colour and how much shows through it. */
export function setColor(editor: SheetEditor, cell: string, transparency: string, color: string, opacity = 1): void {
  const parsed = parseCssColor(color)
  editor.set(cell, parsed.color)
  // The cell holds the reverse of opacity: a colour with alpha 0.5 at opacity 0.5 gives 0.75.
  editor.set(transparency, 1 - parsed.opacity * opacity)
}

/** The nearest pattern of two colours, for programs that know no other gradients. */
function olderPattern({ angle = 0 }: VsdxGradient): number {
  // The second remainder brings negative angles into range: -50 rounds to -45 and becomes 315,
  // while 350 rounds to 360 and becomes 0.
  const nearest = (((Math.round(angle / 45) * 45) % 360) + 360) % 360
  return Number(Object.keys(OLDER_ANGLES).find((code) => OLDER_ANGLES[Number(code)] === nearest))
}

export function writeFill(editor: SheetEditor, shape: VsdxShape): void {
  const { fill = '#ffffff', fillOpacity, fillGradient, fillPatternCode } = shape
  // Old stops go first, whatever the new fill is, so that they neither outlive a gradient nor
  // stand beside the new ones.
  editor.removeSections('FillGradient')
  editor.set('FillGradientEnabled', fillGradient ? 1 : 0)
  if (isNoPaint(fill) && !fillGradient && fillPatternCode === undefined) {
    editor.set('FillPattern', 0)
    return
  }
  // A gradient wins over a pattern code, and a plain fill is pattern 1.
  editor.set('FillPattern', fillGradient ? olderPattern(fillGradient) : (fillPatternCode ?? 1))
  setColor(editor, 'FillForegnd', 'FillForegndTrans', fillGradient?.stops[0]?.color ?? fill, fillOpacity)
  if (fillGradient)
    setColor(editor, 'FillBkgnd', 'FillBkgndTrans', fillGradient.stops.at(-1)?.color ?? fill, fillOpacity)
  else if (fillPatternCode !== undefined) {
    setColor(editor, 'FillBkgnd', 'FillBkgndTrans', shape.fillBackground ?? '#ffffff', shape.fillBackgroundOpacity)
  }
  if (!fillGradient) return
  editor.set('FillGradientDir', 0)
  // The angle runs the other way round here, in radians: 90 becomes 270 degrees, about 4.71, and
  // the remainder keeps 0 at 0.
  editor.set('FillGradientAngle', (((360 - (fillGradient.angle ?? 0)) % 360) * Math.PI) / 180)
  const rows = fillGradient.stops.map(({ position, color, opacity = 1 }, IX) => {
    const parsed = parseCssColor(color)
    const cells =
      cellTag('GradientStopColor', parsed.color) +
      cellTag('GradientStopColorTrans', 1 - parsed.opacity * opacity) +
      cellTag('GradientStopPosition', position)
    return tag('Row', { IX }, cells)
  })
  editor.addSection(tag('Section', { N: 'FillGradient' }, rows.join('')))
}

const PATTERNS = { solid: 1, dash: 2, dot: 3, dashDot: 4 }
const LINE_CAPS = { round: 0, square: 1, extended: 2 }

export function writeLine(editor: SheetEditor, element: VsdxElement): void {
  const {
    stroke = '#333333',
    strokeWidth = 1,
    strokeOpacity,
    dashPattern = 'solid',
    linePatternCode,
    lineCap,
  } = element
  if (isNoPaint(stroke)) {
    editor.set('LinePattern', 0)
    return
  }
  // Several codes may draw as the same kind of dash, so the file's own code stays as long as it
  // still fits `dashPattern`.
  const agrees = linePatternCode !== undefined && dashPatternOf(linePatternCode) === dashPattern
  editor.set('LinePattern', agrees ? linePatternCode : PATTERNS[dashPattern])
  editor.set('LineWeight', strokeWidth / 96)
  setColor(editor, 'LineColor', 'LineColorTrans', stroke, strokeOpacity)
  editor.set('LineCap', LINE_CAPS[lineCap ?? 'round'])
}

export function writeShadow(editor: SheetEditor, { shadow }: VsdxElement): void {
  editor.set('ShdwPattern', shadow ? 1 : 0)
  if (!shadow) return
  const { angle = 45, distancePx = 3, blurPx = 4, color = '#000000', opacity = 0.35 } = shadow
  const radians = (angle * Math.PI) / 180
  editor.set('ShapeShdwType', 1)
  editor.set('ShapeShdwShow', 2)
  editor.set('ShapeShdwOffsetX', (Math.cos(radians) * distancePx) / 96)
  // Visio's y axis points up, so a shadow that falls downwards has a negative offset: 45 degrees
  // and 3 px give about 0.022 and -0.022 inches.
  editor.set('ShapeShdwOffsetY', (-Math.sin(radians) * distancePx) / 96)
  editor.set('ShapeShdwBlur', blurPx / 96)
  setColor(editor, 'ShdwForegnd', 'ShdwForegndTrans', color, opacity)
}
