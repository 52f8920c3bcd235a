/**
 * "array" fills a fixed range, "dynamic" as many cells as its result has, "dataTable" is a what-if table, whose
 * `source` is its input cells.
 */
export type FormulaKind = 'plain' | 'array' | 'dynamic' | 'dataTable'

export interface Formula {
  /** As files write it: no "=", arguments separated by commas, newer functions with their prefixes. */
  readonly source: string
  /** The cell for which `source` is written; in other cells relative references move along. */
  readonly row: number
  readonly column: number
  readonly kind: FormulaKind
  /** Attributes of the file's formula that are only kept, as XML text. */
  readonly attributes?: string
}

/**
 * The formulas of a workbook by number, from 1. A column that was filled down shares one. Entries stay for the life of
 * the workbook and are shared with its checkpoints; whatever else belongs to a formula, such as its parsed form, can be
 * kept in an array beside this one.
 */
export class FormulaTable {
  private readonly formulas: (Formula | undefined)[] = [undefined]

  /** One more than the last number. */
  get size(): number {
    return this.formulas.length
  }

  get(number: number): Formula {
    return this.formulas[number]!
  }

  add(formula: Formula): number {
    return this.formulas.push(formula) - 1
  }
}
