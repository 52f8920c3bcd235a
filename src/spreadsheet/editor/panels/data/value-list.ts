import type { CellValue } from '../../../session'

/** Values that somebody typed with commas between them; what reads as a number is one. */
export function valueList(text: string): CellValue[] {
  return text
    .split(/[,，;\n]/)
    .map((piece) => piece.trim())
    .filter(Boolean)
    .map((piece) => (Number.isFinite(Number(piece)) ? Number(piece) : piece))
}
