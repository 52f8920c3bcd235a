import { EQUATION_ATTRIBUTE, type MathAst, mathWrittenLine, normalizeMathAst, parseMathLinear } from '@/text/equations'

/** Longer ones are no formulas that somebody has written. */
const LONGEST = 20_000

/** Signs over and under a letter that belong to it, by the command for them. */
const ACCENTS = {
  overline: '¯‾ˉ―\u0304\u0305',
  hat: '^ˆ\u0302',
  tilde: '~˜\u0303',
  vec: '→\u20d7',
  dot: '˙\u0307',
  ddot: '¨\u0308',
  check: 'ˇ\u030c',
  overbrace: '⏞',
  underline: '_\u0332',
  underbrace: '⏟',
}

/** Operators with limits, such as sums. */
const WITH_LIMITS = /^(?:[∑∏∐∫-∰⋀-⋃⨀-⨆]|lim)$/

/** What a formula of a web page says, in TeX. */
function texOfMathMl(element: Element): string {
  const parts = [...element.children].filter(({ localName }) => !localName.startsWith('annotation'))
  const tex = parts.map(texOfMathMl)
  const [base, sign] = parts.map(({ textContent }) => textContent.trim())
  const [written = '', second = '', third = ''] = tex
  const first = base && WITH_LIMITS.test(base) ? `\\mathop{${base}}` : written
  const accent = sign && Object.entries(ACCENTS).find(([, signs]) => signs.includes(sign))?.[0]
  switch (element.localName) {
    case 'mi':
    case 'mn':
    case 'mo': {
      const letters = element.textContent.trim()
      // A stroke between words of a line, not above and below one.
      if (letters === '/') return '{/}'
      if (/^\p{L}$/u.test(letters) && element.getAttribute('mathvariant') === 'normal') return `\\mathrm{${letters}}`
      return letters.replaceAll(/[\\{}_^&%#$]/g, (one) => (one === '\\' ? '\\backslash ' : `\\${one}`))
    }
    case 'mtext':
      if (!element.textContent.trim()) return element.textContent && '\\ '
      return `\\text{${element.textContent.trim().replaceAll(/[\\{}]/g, '')}}`
    case 'mover':
    case 'munder':
      if (accent) return `\\${accent}{${first}}`
      if (first !== written) return `${first}${element.localName === 'mover' ? '^' : '_'}{${second}}`
      return `\\${element.localName === 'mover' ? 'overset' : 'underset'}{${second}}{${first}}`
    case 'msup':
      return first === written ? `{${first}}^{${second}}` : `${first}^{${second}}`
    case 'msub':
      return first === written ? `{${first}}_{${second}}` : `${first}_{${second}}`
    case 'msubsup':
    case 'munderover':
      return `${first}_{${second}}^{${third}}`
    case 'mfrac':
      return `\\frac{${first}}{${second}}`
    case 'msqrt':
      return `\\sqrt{${tex.join('')}}`
    case 'mroot':
      return `\\sqrt[${second}]{${first}}`
    case 'mtable': {
      const name = element.getAttribute('columnalign')?.startsWith('right left') ? 'aligned' : 'matrix'
      return `\\begin{${name}}${tex.join('\\\\')}\\end{${name}}`
    }
    case 'mtr':
      return tex.join('&')
    default: {
      // Some pages draw the bar over a mean as a line.
      const line = /text-decoration[^:]*:\s*(overline|underline)/.exec(element.getAttribute('style') ?? '')?.[1]
      return line ? `\\${line}{${tex.join('')}}` : tex.join('')
    }
  }
}

/** What pages write in several ways to choose sizes and gaps. */
const plainTex = (tex: string) =>
  tex.replaceAll(/\\[dt]frac(?![a-z])/gi, '\\frac').replaceAll(/\\q?quad(?![a-z])/gi, '\\ ')

function equationOfTex(tex: string | null | undefined): MathAst | undefined {
  if (!tex?.trim() || tex.length > LONGEST) return undefined
  const { root, errors } = parseMathLinear({ text: plainTex(tex), syntax: 'latex', multiline: 'equationArray' })
  return errors.length > 0 || root.children.length === 0 ? undefined : normalizeMathAst(root)
}

/** The equation that an element stands for: one of our editors, or of a web page. */
export function equationOf(element: Element): MathAst | undefined {
  const known = element.getAttribute(EQUATION_ATTRIBUTE)
  // Mails leave empty copies of it where somebody began a new line behind it.
  if (element.localName !== 'math' && !element.textContent!.trim()) return undefined
  if (element.localName !== 'math' || known) return equationOfTex(known)
  const written = element.querySelector('annotation[encoding="application/x-tex" i]')?.textContent
  return equationOfTex(written) ?? equationOfTex(texOfMathMl(element))
}

/** Whether an equation stands on lines of its own: web pages say it by an attribute, our editors by a style. */
export const isDisplayedEquation = (element: Element): boolean =>
  element.getAttribute('display') === 'block' || (element instanceof HTMLElement && element.style.display === 'block')

/** Pages draw formulas by letters, beside the same ones for those who listen. */
function leaveOutDrawnEquations(page: ParentNode): void {
  for (const drawn of page.querySelectorAll('[aria-hidden="true"]')) {
    const formula = drawn.parentElement?.querySelector('math')
    if (!formula || drawn.contains(formula)) continue
    const beside = [...drawn.parentElement!.childNodes].filter((one) => one !== drawn && !one.contains(formula))
    if (beside.every((one) => !one.textContent?.trim())) drawn.remove()
  }
}

/** Encyclopedias show formulas as pictures that say in TeX what they are. Some have them beside, for those who listen. */
export function readPicturedEquations(page: ParentNode): void {
  leaveOutDrawnEquations(page)
  for (const image of page.querySelectorAll('img[alt^="{\\\\displaystyle"], img[alt^="{\\\\textstyle"]')) {
    const written = image.getAttribute('alt')!
    const equation = equationOfTex(written)
    if (!equation) continue
    const formula = image.ownerDocument.createElement('span')
    formula.setAttribute(EQUATION_ATTRIBUTE, written)
    formula.textContent = mathWrittenLine(equation)
    image.replaceWith(...(image.parentElement?.querySelector('math') ? [] : [formula]))
  }
}

/** Puts lines of text in the place of a page's formulas, for texts that hold none. */
export function writeOutEquations(page: ParentNode): void {
  readPicturedEquations(page)
  for (const element of page.querySelectorAll('math')) {
    const equation = equationOf(element)
    element.replaceWith(equation ? mathWrittenLine(equation) : (element.getAttribute('alttext') ?? element.textContent))
  }
}
