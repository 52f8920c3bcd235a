import { EQUATION_ATTRIBUTE, type MathAst, parseMathLinear } from '@/text/equations'

/** Longer ones are no formulas that somebody has written. */
const LONGEST = 20_000

/** The equation that an element stands for: one of our editors, or of a web page that says it in TeX. */
export function equationOf(element: Element): MathAst | undefined {
  const tex =
    element.localName === 'math'
      ? element.querySelector('annotation[encoding="application/x-tex" i]')?.textContent
      : element.getAttribute(EQUATION_ATTRIBUTE)
  if (!tex?.trim() || tex.length > LONGEST) return undefined
  const { root, errors } = parseMathLinear({ text: tex, syntax: 'latex', multiline: 'equationArray' })
  return errors.length > 0 || root.children.length === 0 ? undefined : root
}
