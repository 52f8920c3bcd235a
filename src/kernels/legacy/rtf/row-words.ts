/*
 * Collects the control words of table rows into a shape that the reader hands over when a row
 * ends. Words for a cell gather in a draft until cellx adds it to the row and starts an empty one,
 * so they must come before their cellx. Border words only choose a side here; the shared BorderBox
 * gets a callback that stores the finished border. The answer of change tells the caller whether
 * the word was taken.
 */
import { type CellShape, plainRow } from '../document/tables'
import type { BorderBox } from './border-words'

type CellDraft = { -readonly [Name in keyof CellShape]?: CellShape[Name] }

const SIDES: Readonly<Record<string, string>> = {
  t: 'top',
  l: 'left',
  b: 'bottom',
  r: 'right',
  h: 'insideH',
  v: 'insideV',
}
/** Word processors have written the left margin of a cell as its upper one since these words came, and the other way round. */
const CELL_SIDES: Readonly<Record<string, string>> = { ...SIDES, t: 'left', l: 'top' }
const ALIGNS: Readonly<Record<string, string>> = { clvertalc: 'center', clvertalb: 'bottom' }
const DIRECTIONS: Readonly<Record<string, string>> = {
  cltxbtlr: 'btLr',
  cltxtbrl: 'tbRl',
  cltxtbrlv: 'tbRlV',
  cltxlrtbv: 'lrTbV',
}

/** Reads the control words of rows and cells. Each cell's words end with the place where it ends. */
export class RowWords {
  /**
   * It stays after a row has ended, so a following row without its own trowd has the same shape.
   */
  shape = plainRow()
  private cell: CellDraft = {}

  constructor(private readonly borders: BorderBox) {}

  change(word: string, value = 0): boolean {
    const { shape, cell } = this
    const border = /^(tr|cl)brdr([tlbrhv])$/.exec(word)
    if (border) {
      // The callback holds on to the row or cell that is current now: clbrdrt sets the top border
      // of this draft. Copying the other borders keeps the sides set before.
      const owner = border[1] === 'tr' ? shape : cell
      const side = SIDES[border[2]!]!
      this.borders.begin((one) => (owner.borders = { ...owner.borders, [side]: one }))
      return true
    }
    // Without a match, owner is undefined and both padding branches are passed over.
    const [, owner, side = ''] = /^(trpadd|clpad)([tlbr])$/.exec(word) ?? []
    if (owner === 'trpadd') shape.margins = { ...shape.margins, [SIDES[side]!]: value }
    else if (owner === 'clpad') cell.margins = { ...cell.margins, [CELL_SIDES[side]!]: value }
    else if (ALIGNS[word]) cell.align = ALIGNS[word]
    else if (DIRECTIONS[word]) cell.direction = DIRECTIONS[word]
    else {
      switch (word) {
        case 'trowd':
          this.shape = plainRow()
          this.cell = {}
          break
        case 'cellx': {
          const {
            vertical,
            isJoined = false,
            borders = {},
            background,
            align,
            direction,
            isNoWrap = false,
            margins,
          } = cell
          // The value is the right edge and not a width: cellx2000 followed by cellx5000 describes
          // a second cell from 2000 to 5000.
          const one = {
            right: value,
            vertical,
            isJoined,
            borders,
            background,
            align,
            direction,
            isNoWrap,
            ...(margins && { margins }),
          }
          // Cells past the thousandth are dropped, which bounds the copying of the list. The draft
          // is still cleared, so their words don't pile up.
          if (shape.cells.length < 1000) shape.cells = [...shape.cells, one]
          this.cell = {}
          break
        }
        case 'trleft':
          shape.left = value
          break
        case 'trgaph':
          shape.gap = value
          break
        case 'trrh':
          shape.height = value
          break
        case 'trhdr':
          shape.isHeader = true
          break
        case 'trkeep':
          shape.isKept = true
          break
        case 'trqc':
          shape.align = 'center'
          break
        case 'trqr':
          shape.align = 'right'
          break
        case 'clvmgf':
          cell.vertical = 'restart'
          break
        case 'clvmrg':
          cell.vertical = 'continue'
          break
        case 'clmrg':
          cell.isJoined = true
          break
        case 'clcbpat':
          cell.background = value
          break
        case 'clNoWrap':
          cell.isNoWrap = true
          break
        default:
          // Table words without a case here still count as taken, so the reader doesn't offer them
          // to the borders or the section. Others answer false and go on.
          return /^(tr|cl|ts|tbl)[a-zA-Z]/.test(word)
      }
    }
    return true
  }
}
