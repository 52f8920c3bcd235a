import type { ActionHandlers } from './context'
import { cellOf } from './context'
import { effectiveStyle, setExtras, writeCell, writeRuns } from './cell-input'

export const cellHandlers: ActionHandlers = {
  'cell.set'({ sheet: reference, address, cell }, context) {
    const sheet = context.edit(reference)
    const { row, column } = cellOf(address)
    keepInheritedStyle()
    writeCell(context, sheet, row, column, cell)
    return 1

    /** A cell that comes into being looks like its row or column. */
    function keepInheritedStyle() {
      const style = effectiveStyle(context, sheet, row, column)
      if (style && !sheet.cells.style(row, column)) sheet.cells.setStyle(row, column, style)
    }
  },

  'cell.richText.set'({ sheet: reference, address, runs }, context) {
    const { row, column } = cellOf(address)
    writeRuns(context, context.edit(reference), row, column, runs)
    return 1
  },

  'hyperlink.set'({ sheet: reference, address, hyperlink }, context) {
    const sheet = context.edit(reference)
    const { row, column } = cellOf(address)
    setExtras(sheet, row, column, { ...sheet.cells.extras(row, column), hyperlink })
    return 1
  },
}
