/*
 * Compares the anchor of each drawing with the one it had when the sheet was read, and rewrites
 * the corners of those controls that moved. The drawing for older programs is written through the
 * editor here, but the sheet's text is only returned, so the caller has to store it.
 */
import { EMU_PER_PIXEL, type PackageEditor } from '@/ooxml'
import { boxesText } from '../package/damaged-part'
import type { SheetSource } from '../package/read/sheet-reader'
import type { Sheet } from '../store'
import type { SheetGeometry } from './sheet-geometry'

/**
 * Form controls have their place three times: as a drawing, in the sheet, and in the drawing for older programs. Brings
 * the latter two up to date with the first, and gives the sheet's text.
 */
export function moveControls(
  editor: PackageEditor,
  { path, text, sheet: before }: SheetSource,
  sheet: Sheet,
  geometry: SheetGeometry,
): string {
  if (!/<(?:[\w.-]+:)?control\b/.test(text)) return text
  const old = new Map(before.settings.drawings.map((drawing) => [drawing.id, drawing]))
  const boxes = editor.relatedPart(path, 'vmlDrawing')
  const boxText = boxesText(editor, boxes) ?? ''
  let nextText = text
  let nextBoxes = boxText
  for (const { id, anchor } of sheet.settings.drawings) {
    // The last number of the id is the control's shape number: drawing-2-1025 gives 1025. Drawings
    // with other ids, and those that weren't there before, are passed over.
    const number = /^drawing-\d+-(\d+)$/.exec(id)?.[1]
    const last = old.get(id)
    if (!number || !last || JSON.stringify(last.anchor) === JSON.stringify(anchor)) continue
    const from = { row: anchor.row, column: anchor.column, x: anchor.offsetX ?? 0, y: anchor.offsetY ?? 0 }
    const to = geometry.end(anchor)
    const control = new RegExp(`<((?:[\\w.-]+:)?)control\\b[^>]*\\sshapeId="${number}"[\\s\\S]*?</\\1control>`, 'g')
    nextText = nextText.replace(control, (element) => place(place(element, 'from', from), 'to', to))
    // The character after the number ends it, so that 102 doesn't match shape 1025.
    const shape = new RegExp(`<v:shape\\b[^>]*\\sid=["']?_x0000_s${number}["'\\s>][\\s\\S]*?</v:shape>`)
    // Here each corner is column, x, row, y in whole pixels: row 4, column 1, x 10.4, y 3 gives 1,
    // 10, 4, 3.
    const corners = [from, to].flatMap(({ row, column, x, y }) => [column, Math.round(x), row, Math.round(y)])
    nextBoxes = nextBoxes.replace(shape, (element) =>
      element.replace(/(<x:Anchor>)[^<]*/, (_, start) => start + corners.join(', ')),
    )
  }
  if (boxes && nextBoxes !== boxText) editor.write(boxes, nextBoxes)
  return nextText
}

function place(element: string, name: 'from' | 'to', point: ReturnType<SheetGeometry['end']>): string {
  const emu = (pixels: number) => Math.round(pixels * EMU_PER_PIXEL)
  const parts = { col: point.column, colOff: emu(point.x), row: point.row, rowOff: emu(point.y) }
  // The bracket right behind each name keeps `col` from matching `colOff`. An element without this
  // corner comes back unchanged.
  return element.replace(new RegExp(`<((?:[\\w.-]+:)?)${name}>[\\s\\S]*?</\\1${name}>`), (corner) =>
    Object.entries(parts).reduce(
      (text, [part, value]) =>
        text.replace(new RegExp(`(<(?:[\\w.-]+:)?${part}>)[^<]*`), (_, start) => start + String(value)),
      corner,
    ),
  )
}
