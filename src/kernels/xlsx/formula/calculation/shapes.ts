import type { Workbook } from '../../store'
import { Compiler, type CompiledFormula } from '../compile/compile'
import type { WorkbookNames } from '../compile/names'
import type { FunctionTable } from '../functions/definition'
import type { Expression, RelativeArea } from '../syntax/expression'
import { walkExpression } from '../syntax/expression'
import { parseFormula } from '../syntax/parse'
import { prefixText, replaceTokens } from '../syntax/rewrite'
import { scanFormula, SyntaxFault, type Corner, type Token } from '../syntax/token'

/** Cells that a formula reads, as far as its text tells. Without a sheet they lie on the formula's own. */
export interface Precedent {
  readonly sheet: number | undefined
  readonly area: RelativeArea
}

/** What all formulas have in common that differ only in their place: one that was filled down is one shape. */
export class FormulaShape {
  private compiledFormula: CompiledFormula | undefined
  private readonly precedentsBySheet = new Map<number, readonly Precedent[]>()

  constructor(
    readonly expression: Expression,
    /** Whether several values stay several. */
    readonly takesArrays: boolean,
    private readonly names: WorkbookNames,
    private readonly functions: FunctionTable,
  ) {}

  get compiled(): CompiledFormula {
    return (this.compiledFormula ??= Compiler.compile(this.expression, this.names, this.functions, this.takesArrays))
  }

  /** The cells that formulas of this shape on a sheet read. */
  precedents(sheet: number): readonly Precedent[] {
    let known = this.precedentsBySheet.get(sheet)
    if (!known) {
      known = precedentsOf(this.expression, this.names, sheet, new Set())
      this.precedentsBySheet.set(sheet, known)
    }
    return known
  }
}

const fixed = (
  area: Omit<RelativeArea, 'isTopFixed' | 'isLeftFixed' | 'isBottomFixed' | 'isRightFixed'>,
): RelativeArea => ({
  ...area,
  isTopFixed: true,
  isLeftFixed: true,
  isBottomFixed: true,
  isRightFixed: true,
})

function precedentsOf(expression: Expression, names: WorkbookNames, sheet: number, visited: Set<string>): Precedent[] {
  const found: Precedent[] = []
  walkExpression(expression, (one) => {
    if (one.type === 'area') {
      const { span, area } = one
      if (!span) found.push({ sheet: undefined, area })
      else if (span.book !== undefined) return
      else if (span.lastSheet !== undefined) {
        for (const { key } of names.sheetSpan(span.sheet, span.lastSheet)) found.push({ sheet: key, area })
      } else {
        const key = names.sheetKey(span.sheet)
        if (key !== undefined) found.push({ sheet: key, area })
      }
    } else if (one.type === 'table') {
      // The whole table: which part matters little, and the formula's own table has no name here.
      const table = one.part.table ? names.table(one.part.table) : undefined
      const tables = table ? [table] : (names.workbook.sheet(sheet)?.tables ?? []).map((own) => ({ table: own, sheet }))
      for (const { table: record, sheet: key } of tables) {
        const { area, columns } = record
        const column = columns.findIndex((each) => each.name.toLowerCase() === one.part.firstColumn?.toLowerCase())
        const isOne = column >= 0 && one.part.lastColumn === undefined
        const [left, right] = isOne ? [area.left + column, area.left + column] : [area.left, area.right]
        const isThisRow = one.part.rows.includes('thisRow')
        const place = fixed({ ...area, left, right })
        found.push({
          sheet: key,
          area: isThisRow ? { ...place, top: 0, bottom: 0, isTopFixed: false, isBottomFixed: false } : place,
        })
      }
    } else if (one.type === 'name' || one.type === 'call') {
      const own = one.type === 'name' && one.span?.sheet ? names.sheetKey(one.span.sheet) : undefined
      const record = names.name(one.name, own ?? sheet)
      if (!record || visited.has(record.source)) return
      visited.add(record.source)
      try {
        found.push(...precedentsOf(parseFormula(record.source, 0, 0), names, sheet, visited))
      } catch (error) {
        if (!(error instanceof SyntaxFault)) throw error
      }
    }
  })
  return found
}

/** Shapes of the workbook's formulas by their numbers. Made anew when names, tables or sheets change. */
export class FormulaShapes {
  private readonly byNumber: (FormulaShape | null | undefined)[] = []
  private readonly byText = new Map<string, FormulaShape | null>()

  constructor(
    private readonly workbook: Workbook,
    readonly names: WorkbookNames,
    private readonly functions: FunctionTable,
  ) {}

  /** Null for a text that can't be read: such a formula keeps its stored result. */
  get(number: number): FormulaShape | null {
    const known = this.byNumber[number]
    if (known !== undefined) return known
    const { source, row, column, kind } = this.workbook.formulas.get(number)
    const shape = kind === 'dataTable' ? null : this.of(source, row, column, kind !== 'plain')
    while (this.byNumber.length < number) this.byNumber.push(undefined)
    return (this.byNumber[number] = shape)
  }

  of(source: string, row: number, column: number, takesArrays: boolean): FormulaShape | null {
    try {
      const tokens = scanFormula(source)
      const key = (takesArrays ? '{' : '') + relativeText(source, row, column, tokens)
      let shape = this.byText.get(key)
      if (shape === undefined) {
        shape = new FormulaShape(parseFormula(source, row, column, tokens), takesArrays, this.names, this.functions)
        this.byText.set(key, shape)
      }
      return shape
    } catch (error) {
      // The stack's end is that of a formula too deeply nested.
      if (error instanceof SyntaxFault || error instanceof RangeError) return null
      throw error
    }
  }
}

/** The formula with its references counted from the cell: the same text for all cells that it was filled into. */
export function relativeText(source: string, row: number, column: number, tokens?: readonly Token[]): string {
  const side = (at: number | undefined, isFixed: boolean, base: number) =>
    at === undefined ? '' : isFixed ? `$${at}` : String(at - base)
  const relative = (corner: Corner) =>
    `${side(corner.column, corner.isColumnFixed, column)},${side(corner.row, corner.isRowFixed, row)}`
  return replaceTokens(
    source,
    (token) =>
      token.kind === 'reference'
        ? `${prefixText(source, token)}\u0001${relative(token.first)}${token.last ? `:${relative(token.last)}` : ''}`
        : undefined,
    tokens,
  )
}
