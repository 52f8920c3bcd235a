import type { CellPlace, FormulaEngine } from '../calculation'
import { changedAreas, type Scalar, type Workbook, type WorkbookContent } from '../store'

/** Puts values into cells to see what formulas make of them. `end` brings everything back. */
export class Trial {
  /** How often the workbook was calculated. */
  count = 0
  private readonly before: WorkbookContent

  constructor(
    private readonly workbook: Workbook,
    private readonly engine: FormulaEngine,
  ) {
    this.before = workbook.keep()
  }

  /** The results of some cells with other values in their inputs. */
  results(inputs: readonly CellPlace[], values: readonly Scalar[], outputs: readonly CellPlace[]): Scalar[] {
    const { workbook } = this
    this.count++
    inputs.forEach(({ sheet, row, column }, index) => {
      const { cells } = workbook.edit(sheet)
      cells.setFormula(row, column, 0)
      cells.setValue(row, column, values[index]!)
      workbook.dirty.add(sheet, row, column)
    })
    this.engine.calculate()
    return outputs.map(({ sheet, row, column }) => workbook.sheet(sheet)!.cells.value(row, column))
  }

  end(): void {
    const { workbook, before } = this
    const areas = changedAreas(workbook.content, before)
    workbook.restore(before)
    workbook.dirty.take()
    this.engine.follow(areas)
  }
}
