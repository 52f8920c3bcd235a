/*
 * Builds a fixed-layout table from rows that each describe their own cell edges. layRow first
 * pairs cells with contents and settles their right edges; tableElement then gathers the edges of
 * all rows into one grid, and rowElement expresses each cell as a span of its columns. Edges must
 * be known for the whole table before any row is written, since one row's edge may split another
 * row's cell.
 */
import { type Border, borderElement } from './borders'
import type { Colors } from './look'

export interface CellShape {
  /** Where it ends, in twentieths of a point from the text's edge. */
  readonly right: number
  readonly vertical: 'restart' | 'continue' | undefined
  /** Belongs to the cell before it. */
  readonly isJoined: boolean
  readonly borders: Readonly<Record<string, Border>>
  readonly background: number | undefined
  readonly align: string | undefined
  readonly direction: string | undefined
  readonly isNoWrap: boolean
  /** Where they differ from the table's. */
  readonly margins?: Readonly<Record<string, number>>
}

/** What a row looks like. */
export interface RowShape {
  left: number
  /**
   * Serves as the left and right cell margin unless margins names those sides.
   */
  gap: number
  height: number
  isHeader: boolean
  isKept: boolean
  align: string | undefined
  borders: Readonly<Record<string, Border>>
  margins: Readonly<Record<string, number>>
  cells: readonly CellShape[]
}

export const plainRow = (): RowShape => ({
  left: 0,
  gap: 0,
  height: 0,
  isHeader: false,
  isKept: false,
  align: undefined,
  borders: {},
  margins: {},
  cells: [],
})

export interface TableRow {
  readonly shape: RowShape
  /** What each cell holds. */
  readonly cells: readonly string[]
}

/** Edges nearer than this are one. */
const SAME_EDGE = 15

/**
 * Needs at least one row. The first row decides the borders, margins and alignment of the whole
 * table.
 */
export function tableElement(rows: readonly TableRow[], colors: Colors): string {
  const laid = rows.map(layRow)
  const edges: number[] = []
  for (const edge of laid
    .flatMap(({ left, cells }) => [left, ...cells.map(({ right }) => right)])
    .sort((one, other) => one - other)) {
    // Measured from the last edge that was kept: 0, 2000, 2010 and 4000 become 0, 2000 and 4000,
    // so small deviations between rows make no extra column.
    if (!edges.length || edge - edges.at(-1)! > SAME_EDGE) edges.push(edge)
  }
  const columnOf = (edge: number) => {
    // Finds the last kept edge that isn't beyond the given one. With 0, 2000 and 4000, an edge of
    // 2010 belongs to index 1, and 4000, with nothing after it, to index 2.
    const after = edges.findIndex((one) => one > edge)
    return after < 0 ? edges.length - 1 : Math.max(0, after - 1)
  }
  const { shape } = rows[0]!
  const borders = bordersOf(shape.borders, ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'], colors)
  // Margins of the row come last and so override the gap.
  const margins = { left: shape.gap, right: shape.gap, ...shape.margins }
  const spaces = (['top', 'left', 'bottom', 'right'] as const).flatMap((side) => {
    const space = (margins as Record<string, number>)[side]
    return space === undefined ? [] : [`<w:${side} w:w="${space}" w:type="dxa"/>`]
  })
  const grid = edges.slice(1).map((edge, index) => `<w:gridCol w:w="${edge - edges[index]!}"/>`)
  // The indent counts to the text rather than the border, so the left margin is added: a row at
  // -108 with a margin of 108 gets 0.
  const left = laid[0]!.left
  return (
    `<w:tbl><w:tblPr><w:tblW w:w="${edges.at(-1)! - edges[0]!}" w:type="dxa"/>` +
    `${shape.align ? `<w:jc w:val="${shape.align}"/>` : `<w:tblInd w:w="${left + margins.left}" w:type="dxa"/>`}` +
    `${borders ? `<w:tblBorders>${borders}</w:tblBorders>` : ''}<w:tblLayout w:type="fixed"/>` +
    `<w:tblCellMar>${spaces.join('')}</w:tblCellMar></w:tblPr><w:tblGrid>${grid.join('')}</w:tblGrid>` +
    `${laid.map((row) => rowElement(row, columnOf, colors)).join('')}</w:tbl>`
  )
}

interface LaidRow {
  readonly shape: RowShape
  readonly left: number
  readonly cells: readonly (CellShape & { readonly content: string })[]
}

/** Gives each cell its content; cells that the file doesn't describe get a usual width. */
function layRow({ shape, cells: contents }: TableRow): LaidRow {
  const cells: (CellShape & { content: string })[] = []
  let edge = shape.left
  // A row has at least one cell, because the format doesn't allow an empty one.
  const count = Math.max(shape.cells.length, contents.length, 1)
  for (let index = 0; index < count; index++) {
    const one = shape.cells[index]
    // Each cell is at least 20 wide, more than SAME_EDGE, so its two sides can't fall together in
    // the grid. From an edge of 2000, a right side of 2005 is moved to 2020, and a missing one
    // goes to 3440.
    const right = Math.max(one?.right ?? edge + 1440, edge + SAME_EDGE + 5)
    edge = right
    const content = contents[index] ?? ''
    const before = cells.at(-1)
    // The earlier cell keeps its own look, reaches to the new right side and takes on the content.
    // A joined cell at the start of a row has nothing to join and stands alone.
    if (one?.isJoined && before) cells[cells.length - 1] = { ...before, right, content: before.content + content }
    else cells.push({ ...(one ?? EMPTY_CELL), right, content })
  }
  return { shape, left: shape.left, cells }
}

const EMPTY_CELL: CellShape = {
  right: 0,
  vertical: undefined,
  isJoined: false,
  borders: {},
  background: undefined,
  align: undefined,
  direction: undefined,
  isNoWrap: false,
}

function rowElement({ shape, left, cells }: LaidRow, columnOf: (edge: number) => number, colors: Colors): string {
  const before = columnOf(left)
  let column = before
  let edge = left
  // Column and edge move on with each cell, so cells must be handled from left to right. With grid
  // edges 0, 2000 and 4000, a first cell that ends at 4000 spans two columns.
  const items = cells.map((cell) => {
    const width = cell.right - edge
    edge = cell.right
    const next = columnOf(cell.right)
    const span = Math.max(1, next - column)
    column = next
    const borders = bordersOf(cell.borders, ['top', 'left', 'bottom', 'right'], colors)
    const background = colors.hex(cell.background)
    const { vertical, margins = {} } = cell
    const spaces = ['top', 'left', 'bottom', 'right'].flatMap((side) =>
      margins[side] === undefined ? [] : [`<w:${side} w:w="${margins[side]}" w:type="dxa"/>`],
    )
    // A cell must end with a paragraph, so an empty one, or one that ends with an inner table,
    // gets an empty paragraph added. The properties stand in the schema's order.
    return (
      `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/>${span > 1 ? `<w:gridSpan w:val="${span}"/>` : ''}` +
      `${vertical ? `<w:vMerge w:val="${vertical}"/>` : ''}${borders ? `<w:tcBorders>${borders}</w:tcBorders>` : ''}` +
      `${background ? `<w:shd w:val="clear" w:color="auto" w:fill="${background}"/>` : ''}` +
      `${cell.isNoWrap ? '<w:noWrap/>' : ''}${spaces.length ? `<w:tcMar>${spaces.join('')}</w:tcMar>` : ''}${cell.direction ? `<w:textDirection w:val="${cell.direction}"/>` : ''}` +
      `${cell.align ? `<w:vAlign w:val="${cell.align}"/>` : ''}</w:tcPr>${cell.content.endsWith('</w:p>') ? cell.content : `${cell.content}<w:p/>`}</w:tc>`
    )
  })
  // The sign holds the rule: -400 is exactly 400, 400 is at least that, and 0 leaves the height to
  // the content.
  const { height } = shape
  const facts =
    `${before ? `<w:gridBefore w:val="${before}"/>` : ''}${shape.isKept ? '<w:cantSplit/>' : ''}` +
    `${height ? `<w:trHeight w:val="${Math.abs(height)}" w:hRule="${height < 0 ? 'exact' : 'atLeast'}"/>` : ''}` +
    `${shape.isHeader ? '<w:tblHeader/>' : ''}`
  return `<w:tr>${facts ? `<w:trPr>${facts}</w:trPr>` : ''}${items.join('')}</w:tr>`
}

/**
 * The order of the sides passed in is the order of the output.
 */
const bordersOf = (borders: Readonly<Record<string, Border>>, sides: readonly string[], colors: Colors): string =>
  sides.flatMap((side) => (borders[side] ? [borderElement(side, borders[side]!, colors)] : [])).join('')
