import { JOINED_LETTERS } from '@/text/scripts'
import type { CellStyle } from '../model'
import { measureCellText } from './text-measure'

/** Pixels between the edge of a cell and its text. */
export const TEXT_INSET = 3
/** Pixels of one level of indent. */
export const INDENT = 9

/** Column widths count digits in whole pixels; on the screen digits are up to this share wider. */
const MOST_SQUEEZE = 0.06

export type TextAlignment = 'left' | 'center' | 'right' | 'fill' | 'justify' | 'distributed'

export const isWrapping = (style: CellStyle | undefined): boolean =>
  !!style?.wrapText || style?.horizontalAlignment === 'justify' || style?.horizontalAlignment === 'distributed'

/** Numbers stay in one piece, unless their format has lines of its own. */
export const breaksLines = (style: CellStyle | undefined, text: string, isNumber: boolean): boolean =>
  isWrapping(style) && (!isNumber || /[\r\n]/.test(text))

export const isRotated = (style: CellStyle | undefined): boolean => !!style?.textRotation

/** Lines of a text show only where it wraps. */
export const withoutBreaks = (text: string): string => (/[\r\n]/.test(text) ? text.replaceAll(/[\r\n]+/g, '') : text)

export interface FitInput {
  readonly text: string
  readonly isNumber: boolean
  readonly font: string
  /** Pixels of the cell, or of its merged area. */
  readonly width: number
  readonly horizontal: TextAlignment
  readonly style: CellStyle | undefined
  readonly isMerged: boolean
  /** Pixels of the text, where the font doesn't tell. */
  readonly needed?: number
  /** Writes a number of the General format in so many characters. */
  readonly inCharacters?: (count: number) => string
}

export interface FittedText {
  readonly text: string
  /** The text is wider than its cell and may run into empty neighbours. */
  readonly isOverflowing?: boolean
  /** How much smaller the text is drawn, from 0.1. */
  readonly fontScale?: number
  /** Pixels between letters, below 0: the text would fit if its letters were whole pixels wide. */
  readonly spacing?: number
  /** The number had no room. */
  readonly isHashed?: boolean
}

/** How a text meets the width of its cell. */
export function fitCellText({
  text: whole,
  isNumber,
  font,
  width,
  horizontal,
  style,
  isMerged,
  needed: given,
  inCharacters,
}: FitInput): FittedText {
  const wraps = breaksLines(style, whole, isNumber)
  const text = wraps ? whole : withoutBreaks(whole)
  if (!text) return { text }
  const room = Math.max(0, width - 2 * TEXT_INSET - (style?.indent ?? 0) * INDENT)
  const rotated = isRotated(style)
  if (horizontal === 'fill' && !isNumber) {
    const once = measureCellText(text, font)
    return { text: text.repeat(Math.max(1, once ? Math.floor(room / once) : 1)) }
  }
  if (wraps || rotated) return { text }
  const needed = given ?? measureCellText(text, font)
  if (needed <= room) return { text }
  if (style?.shrinkToFit) return { text, fontScale: Math.max(0.1, room / needed) }
  // What would else be cut may come near the edge to which it isn't aligned.
  const spare = TEXT_INSET - 1
  const canComeCloser = !JOINED_LETTERS.test(text)
  if (canComeCloser && needed * (1 - MOST_SQUEEZE) <= room + 2 * spare) {
    return { text, spacing: Math.min(0, (room + spare - needed) / text.length) }
  }
  if (!isNumber) return { text, isOverflowing: !isMerged }
  for (let count = 10; inCharacters && count > 0; count--) {
    const shorter = inCharacters(count)
    if (measureCellText(shorter, font) <= room) return { text: shorter }
  }
  return { text: '#'.repeat(Math.max(1, Math.floor(room / (measureCellText('#', font) || 7)))), isHashed: true }
}

/** A drawn cell of a row, as its neighbours see it. */
export interface SpanInput {
  readonly column: number
  readonly width: number
  readonly text: string
  readonly font: string
  readonly horizontal: TextAlignment
  readonly isOverflowing: boolean
  /** Pixels of the text, where the font doesn't tell. */
  readonly needed?: number
  /** Pixels. */
  readonly indent?: number
  /** It holds a text or a formula. */
  readonly isOccupied: boolean
  /** It lies in a merged area, but isn't its first column. */
  readonly isCovered: boolean
  readonly isCenteredAcross: boolean
}

/** Pixels that a text runs into the neighbours of its cell. */
export interface TextSpan {
  readonly left: number
  readonly right: number
}

export interface OverflowSpans {
  readonly spans: ReadonlyMap<number, TextSpan>
  /** Columns whose right grid line a text runs over. */
  readonly coveredLines: ReadonlySet<number>
}

/**
 * How far the texts of a row run into empty cells. `cells` are in the order of their columns; `isFreeBetween` tells
 * whether the columns between two are hidden and empty.
 */
export function computeOverflowSpans(
  cells: readonly SpanInput[],
  isFreeBetween: (from: number, to: number) => boolean = () => false,
): OverflowSpans {
  const spans = new Map<number, TextSpan>()
  const coveredLines = new Set<number>()
  const isFree = (cell: SpanInput | undefined): cell is SpanInput => !!cell && !cell.isOccupied && !cell.isCovered
  const next = (index: number, step: number) => {
    const cell = cells[index + step]
    const { column } = cells[index]!
    if (!cell || cell.column === column + step) return cell
    return isFreeBetween(Math.min(column, cell.column), Math.max(column, cell.column)) ? cell : undefined
  }
  const walk = (from: number, step: number, needed: number): number => {
    let taken = 0
    let index = from
    for (let cell = next(index, step); taken < needed && isFree(cell); cell = next(index, step)) {
      taken += cell.width
      coveredLines.add(step > 0 ? cell.column - 1 : cell.column)
      index += step
    }
    return taken
  }
  cells.forEach((cell, index) => {
    if (cell.isCenteredAcross && cell.isOccupied) {
      let right = 0
      let place = index
      for (let free = next(place, 1); isFree(free) && free.isCenteredAcross; free = next(place, 1)) {
        right += free.width
        coveredLines.add(free.column - 1)
        place++
      }
      if (right) spans.set(cell.column, { left: 0, right })
    }
    if (!cell.isOverflowing || spans.has(cell.column)) return
    const { horizontal, indent = 0 } = cell
    const needed = cell.needed ?? measureCellText(cell.text, cell.font)
    const overflow = needed + indent - (cell.width - 2 * TEXT_INSET)
    const left = horizontal === 'right' ? overflow : horizontal === 'center' ? overflow / 2 : 0
    const span = { left: left && walk(index, -1, left), right: overflow - left && walk(index, 1, overflow - left) }
    if (span.left || span.right) spans.set(cell.column, span)
  })
  return { spans, coveredLines }
}
