import {
  type DecimalSign,
  decimalSignOf,
  evaluateFormula,
  formulaOf,
  numberOf,
  parseFormula,
  pictureLike,
  writeNumber,
} from '../fields'
import type { ParagraphBlock, TableBlock, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { childrenOf, type FieldNode, type InlineNode, isDeletion, isFormText } from '../records/inline'
import { tableCellGrid, type TableGridEntry } from '../structure'
import { inlinePlainText } from '../text/text'
import { mapNodes, mapParagraphs } from '../text/map-nodes'
import { paragraphsOf, walkBlocks, walkInlineNodes, walkNodes } from '../text/walk'

interface Place {
  readonly cell: TableGridEntry
  readonly grid: readonly TableGridEntry[]
}

type ParagraphPiece = Pick<ParagraphBlock, 'id' | 'children'>

const STEPS: Readonly<Record<string, readonly [down: number, right: number]>> = {
  ABOVE: [-1, 0],
  BELOW: [1, 0],
  LEFT: [0, -1],
  RIGHT: [0, 1],
}

/** What formulas come to: those of tables, and those that name answers of a form by their bookmarks. */
export class TableFormulas {
  /** Where paragraphs stand, by their ids. */
  private readonly places = new Map<string, Place>()
  private readonly results = new Map<string, string | undefined>()
  /** Nodes and blocks to fill in, and whether they still ask. */
  private readonly questions: ReadonlyMap<string, boolean>
  private bookmarks: ReadonlyMap<string, readonly ParagraphPiece[]> | undefined

  constructor(private readonly document: WordDocument) {
    this.questions = new Map(
      document.contentControls.flatMap(({ inlineNodeId, blockIds = [], importedShowingPlaceholder = false }) =>
        (inlineNodeId ? [inlineNodeId] : blockIds).map((id) => [id, importedShowingPlaceholder] as const),
      ),
    )
    walkBlocks(document.blocks, (block) => {
      if (block.type !== 'table') return
      const grid = tableCellGrid(block)
      for (const cell of grid) for (const { id } of cell.cell.blocks) this.places.set(id, { cell, grid })
    })
  }

  /** Nothing for a formula that can't be told, such as one that counts itself. */
  resultOf(field: FieldNode, paragraphId: string | undefined): string | undefined {
    const formula = formulaOf(field)
    const place = this.places.get(paragraphId ?? '')
    // Only layout knows the pages that some count with.
    if (!formula || field.instructionFields?.length) return undefined
    if (this.results.has(field.id)) return this.results.get(field.id)
    this.results.set(field.id, undefined)
    const { expression, picture } = formula
    const shown = inlinePlainText(field.children)
    const decimal = this.decimalSign(place, picture ?? '', shown)
    const named: string[] = []
    const value = evaluateFormula(expression, (reference) => this.numbers(reference, place, decimal, named), decimal)
    const like = [shown, ...named].find((text) => numberOf(text, decimal) !== undefined) ?? ''
    const text = value === undefined ? undefined : writeNumber(value, picture ?? pictureLike(like, decimal), decimal)
    this.results.set(field.id, text)
    return text
  }

  private decimalSign(place: Place | undefined, picture: string, shown: string): DecimalSign {
    const samples = function* (textOf: (cell: TableGridEntry) => string) {
      yield picture
      yield shown
      for (const cell of place?.grid ?? []) yield textOf(cell)
    }
    const plain = ({ cell }: TableGridEntry) =>
      paragraphsOf(cell)
        .map((one) => inlinePlainText(one.children))
        .join(' ')
    return decimalSignOf(samples(plain), this.document.metadata.language)
  }

  /** What a cell says: with the formulas in it as they come out now, without what was struck out or is still asked. */
  private textOf({ cell }: TableGridEntry): string {
    return paragraphsOf(cell)
      .map((paragraph) => this.textIn(paragraph))
      .join(' ')
  }

  private textIn({ id, children }: ParagraphPiece): string {
    if (this.questions.get(id)) return ''
    const visit = (node: InlineNode): string => {
      if (isDeletion(node) || this.questions.get(node.id)) return ''
      const result = node.type === 'field' ? this.resultOf(node, id) : undefined
      return result ?? childrenOf(node)?.map(visit).join('') ?? inlinePlainText([node])
    }
    return children.map(visit).join('')
  }

  /** Nothing where no bookmark has that name, in capitals. */
  private bookmarkText(name: string): string | undefined {
    if (!this.bookmarks) {
      const pieces = new Map<string, ParagraphPiece[]>()
      walkInlineNodes(this.document.blocks, (node, { id }) => {
        if (node.type !== 'bookmark') return
        const key = node.name.toUpperCase()
        pieces.set(key, [...(pieces.get(key) ?? []), { id, children: node.children }])
      })
      this.bookmarks = pieces
    }
    return this.bookmarks
      .get(name)
      ?.map((piece) => this.textIn(piece))
      .join('')
  }

  /** In a form, whoever has no number leaves a field out or says why in words, and doesn't end a list with it. */
  private isAnswer(one: TableGridEntry): boolean {
    return paragraphsOf(one.cell).some((paragraph) => {
      let found = this.questions.has(paragraph.id)
      walkNodes(paragraph.children, (node) => void (found ||= this.questions.has(node.id) || isFormText(node)))
      return found
    })
  }

  private numbers(reference: string, place: Place | undefined, decimal: DecimalSign, named: string[]) {
    const numberOfText = (text: string) => {
      const value = numberOf(text, decimal)
      if (value !== undefined) named.push(text)
      return value
    }
    const marked = place && (STEPS[reference] || cellIndexes(reference)) ? undefined : this.bookmarkText(reference)
    if (marked !== undefined) return [numberOfText(marked) ?? 0]
    if (!place) return undefined
    const { cell, grid } = place
    const numberIn = (one: TableGridEntry) => numberOfText(this.textOf(one))
    const step = STEPS[reference]
    if (step) {
      const [down, right] = step
      const values: number[] = []
      let next: TableGridEntry | undefined = cell
      for (;;) {
        const row: number = down > 0 ? next.rowEndIndex + 1 : next.rowIndex + down
        const column: number = right > 0 ? next.columnEnd + 1 : next.columnStart + right
        next = grid.find(
          (one) =>
            one.rowIndex <= row && row <= one.rowEndIndex && one.columnStart <= column && column <= one.columnEnd,
        )
        if (!next) return values
        const value = numberIn(next)
        // The last rows of a form may not be filled in.
        if (value === undefined && values.length === 0 && this.textOf(next).trim() === '') continue
        if (value === undefined && this.isAnswer(next)) continue
        // They end at a heading or at an empty cell.
        if (value === undefined) return values
        values.push(value)
      }
    }
    const [one, another = one] = reference.split(':').map(cellIndexes)
    if (!one || !another) return undefined
    // Some programs name the last cell first.
    const [first, last] = [Math.min, Math.max].map((end) => ({
      row: end(one.row, another.row),
      column: end(one.column, another.column),
    })) as [CellIndexes, CellIndexes]
    const values: number[] = []
    for (let row = first.row; row <= last.row; row++) {
      const cells = grid
        .filter(({ rowIndex, rowEndIndex }) => rowIndex <= row && row <= rowEndIndex)
        .toSorted((a, b) => a.columnStart - b.columnStart)
      for (const one of cells.slice(first.column, last.column + 1)) {
        const value = one.rowIndex === row ? numberIn(one) : undefined
        if (value !== undefined) values.push(value)
      }
    }
    return values
  }
}

/** A cell's place as formulas count it, from 0. */
export interface CellIndexes {
  readonly column: number
  readonly row: number
}

/** "B3" is the second cell of the third row. */
function cellIndexes(name: string): CellIndexes | undefined {
  const [, letters, row] = /^([A-Z]{1,2})(\d{1,5})$/.exec(name) ?? []
  if (!letters) return undefined
  const column = [...letters].reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0)
  return { column: column - 1, row: Number(row) - 1 }
}

const nameOf = ({ column, row }: CellIndexes): string =>
  (column >= 26 ? String.fromCharCode(64 + Math.floor(column / 26)) : '') +
  String.fromCharCode(65 + (column % 26)) +
  (row + 1)

/** The ids of the cells in each row, as formulas count them: merged ones stand in all rows that they cover. */
export function cellsByRow(table: TableBlock): string[][] {
  const rows: TableGridEntry[][] = table.rows.map(() => [])
  for (const entry of tableCellGrid(table))
    for (let row = entry.rowIndex; row <= entry.rowEndIndex; row++) rows[row]?.push(entry)
  return rows.map((row) => row.toSorted((a, b) => a.columnStart - b.columnStart).map(({ cell }) => cell.id))
}

/** Where cells stand. Merged ones count by their first row. */
export function placesOf(rows: readonly (readonly string[])[]): ReadonlyMap<string, CellIndexes> {
  const places = new Map<string, CellIndexes>()
  for (const [row, ids] of rows.entries())
    for (const [column, id] of ids.entries()) if (!places.has(id)) places.set(id, { column, row })
  return places
}

export const isFormula = (node: InlineNode): node is FieldNode =>
  node.type === 'field' && parseFormula(node.instruction) !== undefined

/** Whether a formula counts with more than numbers and cells, as `=Nights*Price` does. */
export function namesBookmarks(field: FieldNode): boolean {
  const names = formulaOf(field)?.expression.match(/[\p{L}_][\p{L}\d_]*(?!\s*\(|[\p{L}\d_])/gu) ?? []
  return names.some((name) => !STEPS[name.toUpperCase()] && !cellIndexes(name.toUpperCase()))
}

export function holdsFormulas(blocks: readonly WordBlock[]): boolean {
  let found = false
  walkInlineNodes(blocks, (node) => (found ||= isFormula(node)))
  return found
}

/**
 * How a reference reads when the cells that it named, by their ids, have other places. Of a range, what is left stays; a
 * single cell that is gone counts as 0. `endOf` may choose another end for the range that was from `first` to `last`.
 */
export function renamedReference(
  reference: string,
  old: readonly (readonly string[])[],
  now: ReadonlyMap<string, CellIndexes>,
  endOf = (_first: CellIndexes, _last: CellIndexes, _start: CellIndexes, end: CellIndexes) => end,
): string {
  const [first, last = first] = reference.toUpperCase().split(':').map(cellIndexes)
  if (!first || !last) return reference
  const cells = old.slice(first.row, last.row + 1).flatMap((row) => row.slice(first.column, last.column + 1))
  const left = cells.flatMap((id) => now.get(id) ?? [])
  if (cells.length === 0) return reference
  if (left.length === 0) return '0'
  const edge = (pick: (a: number, b: number) => number) =>
    left.reduce((one, other) => ({ row: pick(one.row, other.row), column: pick(one.column, other.column) }))
  const [start, end] = [edge(Math.min), edge(Math.max)]
  return reference.includes(':') ? `${nameOf(start)}:${nameOf(endOf(first, last, start, end))}` : nameOf(start)
}

/**
 * A table that has got or lost rows or columns, with formulas that name the same cells as before. What has come
 * between a range and its total counts, too, unless that is another total of it.
 */
export function withSameReferences(before: TableBlock, after: TableBlock): TableBlock {
  if (!holdsFormulas([after])) return after
  const old = cellsByRow(before)
  const [then, now] = [placesOf(old), placesOf(cellsByRow(after))]
  // Tables in cells have names of their own, and what has just come in names the cells of its new place.
  const own = new Map(
    before.rows.flatMap(({ cells }) => cells.flatMap((cell) => cell.blocks.map(({ id }) => [id, cell.id]))),
  )
  const countedByNew = new Set<string>()
  walkInlineNodes(
    paragraphsOf({ blocks: [after] }).filter(({ id }) => !own.has(id)),
    (node) => {
      if (isFormula(node))
        for (const [start] of node.instruction.matchAll(/\b[a-z]{1,2}\d+(?=:)/gi)) countedByNew.add(start.toUpperCase())
    },
  )
  const renamedFor = (cellId: string) => (reference: string) =>
    renamedReference(reference, old, now, (first, last, start, end) => {
      if (countedByNew.has(nameOf(start))) return end
      const [was, is] = [then.get(cellId)!, now.get(cellId)!]
      const isAbove = last.row === was.row - 1
      const isBeside = first.row === was.row && last.row === was.row && last.column === was.column - 1
      return {
        row: isAbove ? Math.max(end.row, is.row - 1) : end.row,
        column: isBeside ? Math.max(end.column, is.column - 1) : end.column,
      }
    })
  const [table] = mapParagraphs([after], (paragraph) => {
    const cellId = own.get(paragraph.id)
    return cellId === undefined ? paragraph : renamedIn(paragraph, renamedFor(cellId))
  })
  return table as TableBlock
}

const REFERENCE = /\b[a-z]{1,2}\d+(?::[a-z]{1,2}\d+)?\b/gi

/** A formula that names other cells. Its switches stay. */
export const withReferences = (instruction: string, renamed: (reference: string) => string): string =>
  instruction.replace(/^[^\\]*/, (expression) => expression.replace(REFERENCE, renamed))

export function countsCell(instruction: string, { row, column }: CellIndexes): boolean {
  let isCounted = false
  withReferences(instruction, (reference) => {
    const [first, last = first] = reference.toUpperCase().split(':').map(cellIndexes)
    if (first && last && first.row <= row && row <= last.row && first.column <= column && column <= last.column)
      isCounted = true
    return reference
  })
  return isCounted
}

export function renamedIn(paragraph: ParagraphBlock, renamed: (reference: string) => string): ParagraphBlock {
  const children = mapNodes(paragraph.children, (node) => {
    if (!isFormula(node)) return node
    const instruction = withReferences(node.instruction, renamed)
    return instruction === node.instruction ? node : { ...node, instruction }
  })
  return children === paragraph.children ? paragraph : { ...paragraph, children }
}

/** The place of the cell that holds a block. */
export function cellIndexesOf(table: TableBlock, blockId: string): CellIndexes | undefined {
  const cell = tableCellGrid(table).find((entry) => entry.cell.blocks.some(({ id }) => id === blockId))?.cell
  const rows = cellsByRow(table)
  const row = cell ? rows.findIndex((ids) => ids.includes(cell.id)) : -1
  return row < 0 ? undefined : { row, column: rows[row]!.indexOf(cell!.id) }
}

/** What a cell holds, with formulas for another place: each cell that they name is the one that `moved` gives for it. */
export function withMovedFormulas(
  blocks: readonly WordBlock[],
  moved: (cell: CellIndexes) => CellIndexes,
): readonly WordBlock[] {
  const renamed = (reference: string) => {
    const cells = reference.toUpperCase().split(':').map(cellIndexes)
    const places = cells.map((cell) => cell && moved(cell))
    // Above the first row and before the first column there is nothing to count.
    if (places.some((place) => place && (place.row < 0 || place.column < 0))) return '0'
    return places.every((place) => place !== undefined) ? places.map(nameOf).join(':') : reference
  }
  return blocks.map((block) => (block.type === 'paragraph' ? renamedIn(block, renamed) : block))
}
