import type { VsdxTextFormat } from '@/diagram/model'
import type { ShapeSheet } from '../sheet/sheet'
import type { PlainStyle } from '../write/element-writer'
import type { DrawingFile } from './drawing'
import { pageContext } from './page'
import { readText } from './text'

export function plainStyleOf({ styles }: DrawingFile): PlainStyle | undefined {
  // Programs drop a text's own formats where its style is the first one.
  return styles.has('0') ? { look: '0', text: styles.has('3') ? '3' : '0' } : undefined
}

/** How the text of a new shape looks that says nothing itself. It will look so in the file, too. */
export function plainTextFormat(drawing: DrawingFile): VsdxTextFormat | undefined {
  const style = plainStyleOf(drawing)
  const sheet = drawing.pages[0]?.sheet
  if (!style || !sheet) return undefined
  const shape: ShapeSheet = {
    id: 0,
    attributes: { LineStyle: style.look, FillStyle: style.look, TextStyle: style.text },
    cells: new Map(),
    sections: new Map(),
    shapes: [],
    text: undefined,
    foreign: undefined,
    start: 0,
    end: 0,
  }
  const context = drawing.contextOf(sheet, '', [])
  const cells = drawing.cellsOf(shape, undefined, context)
  return readText(cells, pageContext(drawing, sheet, [], context).paints).textFormat
}
