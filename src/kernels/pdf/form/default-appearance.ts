/*
 * Reads the small program in a DA string that says which font, size and colour a field's text has.
 * A field's own or inherited string comes first, then that of the whole form. The tokens are
 * gathered as operands until an operator uses them, and the last font and colour operators win.
 * Whatever is missing keeps its default: Helv, size 0 and black.
 */
import { isName, type PdfFile, PdfKeyword, PdfLexer, PdfString, type PdfValue } from '@/kernels/pdf-core'
import { type FieldNode, inherited } from './field-node'

export interface DefaultAppearance {
  readonly fontName: string
  /** 0 is as large as fits. */
  readonly size: number
  /** The operators that set the colour. */
  readonly colorOperators: string
  /** "#rrggbb" */
  readonly color: string
}

/**
 * Parts outside 0 to 1 are clamped; 0.5 becomes 127.5, rounds to 128 and is written as 80.
 */
export const hexColor = (rgb: readonly number[]): string =>
  `#${rgb
    .map((part) =>
      Math.round(Math.min(1, Math.max(0, part)) * 255)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`

/** A colour of one, three or four parts as red, green and blue. */
export function toRgb(parts: readonly number[]): [number, number, number] | undefined {
  if (parts.length === 1) return [parts[0]!, parts[0]!, parts[0]!]
  if (parts.length === 3) return [parts[0]!, parts[1]!, parts[2]!]
  if (parts.length !== 4) return undefined
  const [c, m, y, k] = parts as [number, number, number, number]
  // Black darkens what each ink leaves: 0, 1, 1, 0 gives 1, 0, 0, which is red.
  return [(1 - c) * (1 - k), (1 - m) * (1 - k), (1 - y) * (1 - k)]
}

/** How the text of a field looks, as the field or the whole form says. */
export function readDefaultAppearance(file: PdfFile, node: FieldNode): DefaultAppearance {
  const form = file.dict(file.catalog.raw('AcroForm'))
  const own = inherited(file, node, 'DA')
  return parseDefaultAppearance(own instanceof PdfString ? own : file.get(form?.raw('DA')))
}

export function parseDefaultAppearance(value: PdfValue): DefaultAppearance {
  let fontName = 'Helv'
  let size = 0
  let color: readonly number[] = [0]
  let colorOperators = '0 g'
  if (value instanceof PdfString) {
    const lexer = new PdfLexer(value.bytes, 0, value.bytes.length, false)
    let operands: PdfValue[] = []
    for (let token = lexer.next(); token !== undefined; token = lexer.next()) {
      if (!(token instanceof PdfKeyword)) {
        operands.push(token)
        continue
      }
      const numbers = operands.filter((operand): operand is number => typeof operand === 'number')
      if (token.text === 'Tf') {
        const [name] = operands
        if (isName(name)) fontName = name.text
        // In "/Helv 12 Tf" the name is the first operand and 12 the first number. A negative size
        // counts by its amount.
        size = Math.abs(numbers[0] ?? 0)
      } else if (token.text === 'g' || token.text === 'rg' || token.text === 'k') {
        color = numbers
        colorOperators = `${numbers.join(' ')} ${token.text}`
      }
      // Operators not used here clear their operands too, or their numbers would be taken for the
      // next size or colour.
      operands = []
    }
  }
  return { fontName, size, colorOperators, color: hexColor(toRgb(color) ?? [0, 0, 0]) }
}
