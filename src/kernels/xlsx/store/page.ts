import type { CellExtras } from './extras'

/** Rows of one page. */
export const PAGE_ROWS = 256

/** What a cell holds. */
export const EMPTY = 0
/** `numbers` has the value. */
export const NUMBER = 1
/** `numbers` has the text's number in the workbook's text table. */
export const TEXT = 2
/** `numbers` has 1 or 0. */
export const BOOLEAN = 3
/** `numbers` has the error's code. */
export const ERROR = 4
/** `texts` has the text: results of formulas, which come and go too often for the text table. */
export const OWN_TEXT = 5

export type CellKind = typeof EMPTY | typeof NUMBER | typeof TEXT | typeof BOOLEAN | typeof ERROR | typeof OWN_TEXT

/**
 * Up to 256 cells of one column, one below the other, in typed arrays. The arrays may be shorter: cells beyond are
 * empty. Values of constants and results of formulas stand in the same place.
 *
 * Pages are shared by the live workbook, its history and its checkpoints: only the grid whose number `owner` bears may
 * change one.
 */
export interface CellPage {
  readonly owner: number
  readonly kinds: Uint8Array
  readonly numbers: Float64Array
  /** Index of the cell's format plus one; 0 for a cell without a format of its own. */
  styles: Uint32Array | undefined
  /** Above 0: the number of the cell's formula. Below 0: the cell is filled by array number −n of the sheet. */
  formulas: Int32Array | undefined
  texts: (string | undefined)[] | undefined
  extras: Map<number, CellExtras> | undefined
}

export function createPage(owner: number, length: number): CellPage {
  return {
    owner,
    kinds: new Uint8Array(length),
    numbers: new Float64Array(length),
    styles: undefined,
    formulas: undefined,
    texts: undefined,
    extras: undefined,
  }
}

/** A page's content for another owner, with room for at least that many cells. */
export function copyPage(page: CellPage, owner: number, length = page.kinds.length): CellPage {
  const grown = <T extends Uint8Array | Uint32Array | Int32Array | Float64Array>(array: T): T => {
    if (array.length >= length) return array.slice() as T
    const copy = new (array.constructor as new (size: number) => T)(length)
    copy.set(array)
    return copy
  }
  return {
    owner,
    kinds: grown(page.kinds),
    numbers: grown(page.numbers),
    styles: page.styles && grown(page.styles),
    formulas: page.formulas && grown(page.formulas),
    texts: page.texts?.slice(),
    extras: page.extras && new Map(page.extras),
  }
}

/** Pages start small, so that a few cells in each of thousands of columns cost little. */
export function pageLength(row: number): number {
  return row < 8 ? 8 : row < 32 ? 32 : PAGE_ROWS
}
