import { type MathAst, type MathNode, renderMathAstMathMl } from '@/text/equations'
import { expandFontFamilyStack } from '@/text/fonts'
import type { EquationNode, TextFormat } from '@/word/model'
import { measurementState, remember } from './measurement-state'
import { probe } from './text-width'

export interface EquationSize {
  readonly width: number
  readonly height: number
}

const PX_PER_PT = 96 / 72
/** Room between a display equation and the lines around it, in ems. The page's style sheet has it too. */
const DISPLAY_LEADING = 0.17

/** The room of an equation as the page draws it, in pixels. A display equation has its line to itself. */
export function equationSize(
  { ast, textFallback, display }: EquationNode,
  { fontFamily = 'Times New Roman', fontSizePt = 11 }: TextFormat,
): EquationSize {
  const size = fontSizePt * PX_PER_PT
  const estimate = { width: textFallback.length * size * 0.5, height: (ast ? mathLineCount(ast) : 1) * size * 1.2 }
  if (!ast || typeof document === 'undefined' || !document.body) return estimate
  const markup = renderMathAstMathMl(ast)
  const key = JSON.stringify([markup, size, fontFamily, display])
  const { equations } = measurementState()
  const known = equations.get(key)
  if (known) return known
  const box = document.createElement('span')
  box.style.cssText = 'all: initial; position: absolute; visibility: hidden; white-space: nowrap; line-height: normal'
  box.style.fontFamily = expandFontFamilyStack(fontFamily)
  box.style.fontSize = `${size}px`
  // Made from the equation's tree, in which every text is escaped.
  box.append(new DOMParser().parseFromString(markup, 'text/html').body.firstElementChild ?? '')
  const measured = probe(box, (element) => {
    const { width, height } = (element.firstElementChild ?? element).getBoundingClientRect()
    return { width, height: height + (display ? DISPLAY_LEADING * size : 0) }
  })
  return remember(equations, key, measured.height > 0 ? measured : estimate, 256)
}

/** About how many lines of text an equation is high, where no page can tell. */
export function mathLineCount(node: MathAst | MathNode): number {
  const { kind, children, props = {} } = node
  const highest = (nodes: readonly MathNode[]) => Math.max(1, ...nodes.map(mathLineCount))
  const all = (nodes: readonly MathNode[]) => nodes.reduce((sum, one) => sum + mathLineCount(one), 0)
  const slots = (name: string) => children.filter((child) => child.kind === name)
  switch (kind) {
    case 'fraction':
      if (props.fractionType === 'lin' || props.fractionType === 'skw') return highest(children)
      return highest(slots('numerator')) + highest(slots('denominator')) + 0.15
    case 'superscript':
    case 'subscript':
      return highest(slots('base')) + 0.35
    case 'subSuperscript':
    case 'preSubSuper':
      return highest(slots('base')) + 0.7
    case 'nary': {
      const limits = [
        ...(props.hideSubArgument ? [] : slots('subArgument')),
        ...(props.hideSuperArgument ? [] : slots('superArgument')),
      ]
      const body = Math.max(1.4, highest(slots('base')))
      return body + (props.limitLocation === 'subSup' ? 0.35 * limits.length : 0.7 * all(limits))
    }
    case 'limitLower':
    case 'limitUpper':
      return highest(slots('base')) + 0.7 * highest(slots('limit'))
    case 'matrix':
      return all(slots('matrixRow')) + 0.2 * Math.max(0, slots('matrixRow').length - 1)
    case 'equationArray':
      return all(children) + 0.2 * Math.max(0, children.length - 1)
    case 'delimiter':
      return highest(children) + 0.35
    case 'radical':
      return highest(slots('base')) + 0.2
    case 'accent':
    case 'bar':
    case 'groupChar':
      return highest(children) + 0.3
    default:
      return highest(children)
  }
}
