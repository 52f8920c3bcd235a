import { EQUATION_ATTRIBUTE, type MathAst, mathWrittenLine, normalizeMathAst, parseMathLinear } from '@/text/equations'

/** Longer ones are no formulas that somebody has written. */
const LONGEST = 20_000

/** What a formula of a web page says, in TeX. */
function texOfMathMl(element: Element): string {
  const parts = [...element.children].filter(({ localName }) => !localName.startsWith('annotation'))
  const tex = parts.map(texOfMathMl)
  const [first = '', second = '', third = ''] = tex
  switch (element.localName) {
    case 'mi':
    case 'mn':
    case 'mo': {
      const sign = element.textContent.trim()
      return sign.replaceAll(/[\\{}_^&%#$]/g, (one) => (one === '\\' ? '\\backslash ' : `\\${one}`))
    }
    case 'mtext':
      return `\\text{${element.textContent.trim().replaceAll(/[\\{}]/g, '')}}`
    case 'msup':
    case 'mover':
      return `{${first}}^{${second}}`
    case 'msub':
    case 'munder':
      return `{${first}}_{${second}}`
    case 'msubsup':
    case 'munderover':
      return `${first}_{${second}}^{${third}}`
    case 'mfrac':
      return `\\frac{${first}}{${second}}`
    case 'msqrt':
      return `\\sqrt{${tex.join('')}}`
    case 'mroot':
      return `\\sqrt[${second}]{${first}}`
    default:
      return tex.join('')
  }
}

/** The equation that an element stands for: one of our editors, or of a web page. */
export function equationOf(element: Element): MathAst | undefined {
  const tex =
    element.localName === 'math'
      ? (element.querySelector('annotation[encoding="application/x-tex" i]')?.textContent ?? texOfMathMl(element))
      : element.getAttribute(EQUATION_ATTRIBUTE)
  if (!tex?.trim() || tex.length > LONGEST) return undefined
  const { root, errors } = parseMathLinear({ text: tex, syntax: 'latex', multiline: 'equationArray' })
  return errors.length > 0 || root.children.length === 0 ? undefined : normalizeMathAst(root)
}

/** Puts lines of text in the place of a page's formulas, for texts that hold none. */
export function writeOutEquations(page: ParentNode): void {
  for (const element of page.querySelectorAll('math')) {
    const equation = equationOf(element)
    element.replaceWith(equation ? mathWrittenLine(equation) : (element.getAttribute('alttext') ?? element.textContent))
  }
}
