import { escapeHtml } from '@/ooxml'
import {
  EQUATION_ATTRIBUTE,
  type MathAst,
  parseMathLinear,
  plainLatex,
  renderMathAstMathMl,
  serializeMathLinear,
} from '@/text/equations'

export interface ConvertedFormula {
  readonly ast: MathAst
  readonly mathMl: string
  /** The formula as it is written back. */
  readonly source: string
}

/** Nothing when the formula can't be read: half of one would say something else. */
export function convertFormula(source: string, isDisplay: boolean): ConvertedFormula | undefined {
  const { root, errors } = parseMathLinear({ text: plainLatex(source, isDisplay), syntax: 'latex' })
  if (errors.length) return undefined
  const ast = isDisplay ? { ...root, display: true } : root
  const written = serializeMathLinear(root, 'latex')
  // What is copied from the preview says by it more than by its signs: "ΔT/T" isn't Δ times a fraction.
  return { ast, mathMl: renderMathAstMathMl(ast, { attributes: { [EQUATION_ATTRIBUTE]: written } }), source: written }
}

/** A formula that can't be read stays as it was written. */
export function renderMath(source: string, isDisplay: boolean): string {
  const formula = convertFormula(source, isDisplay)
  if (!formula) {
    const sign = isDisplay ? '$$' : '$'
    return escapeHtml(`${sign}${source}${sign}`)
  }
  const attributes = `class="qrn-kit-ui-markdown-math" data-display="${isDisplay}" data-math="${escapeHtml(formula.source)}"`
  return `<span ${attributes}>${formula.mathMl}</span>`
}
