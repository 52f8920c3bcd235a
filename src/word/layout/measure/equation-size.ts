import { BROKEN_LINE_INDENT, isBreakingSign, type MathAst, type MathNode, renderMathAstMathMl } from '@/text/equations'
import { expandFontFamilyStack } from '@/text/fonts'
import type { EquationNode, TextFormat } from '@/word/model'
import { measurementState, remember } from './measurement-state'
import { probe } from './text-width'

export interface EquationSize {
  readonly width: number
  readonly height: number
  /** How much of the height is below the line on which the letters stand, where a page can tell. */
  readonly depth?: number
  /** Where one that is too long for its line goes on in the next, and how much smaller it is drawn if that isn't enough. */
  readonly lineBreaks?: readonly number[]
  readonly scale?: number
}

const PX_PER_PT = 96 / 72
/** Room above and below an equation, so that it touches no other line nor those of a table. Ems, as in the style sheet. */
const LEADING = { display: 0.085, inText: 0.15 }

/** The room of an equation as the page draws it in a line of so many pixels. A display equation has its line to itself. */
export function equationSize(
  { ast, textFallback, display, fontSizePt: ownSizePt }: EquationNode,
  { fontFamily = 'Times New Roman', fontSizePt = 11 }: TextFormat,
  room = Infinity,
): EquationSize {
  const size = (ownSizePt ?? fontSizePt) * PX_PER_PT
  const estimate = { width: textFallback.length * size * 0.5, height: (ast ? mathLineCount(ast) : 1) * size * 1.2 }
  if (!ast || typeof document === 'undefined' || !document.body) return estimate
  const { equations } = measurementState()
  const measured = <Result>(markup: string, read: (math: Element, foot: number) => Result): Result => {
    const box = document.createElement('span')
    box.style.cssText = 'all: initial; position: absolute; visibility: hidden; white-space: nowrap; line-height: normal'
    box.style.fontFamily = expandFontFamilyStack(fontFamily)
    box.style.fontSize = `${size}px`
    // Made from the equation's tree, in which every text is escaped.
    box.append(new DOMParser().parseFromString(markup, 'text/html').body.firstElementChild ?? '')
    const foot = document.createElement('span')
    foot.style.display = 'inline-block'
    box.append(foot)
    return probe(box, (element) => read(element.firstElementChild ?? element, foot.getBoundingClientRect().bottom))
  }
  const sizeOf = (markup: string): EquationSize =>
    measured(markup, (math, foot) => {
      const { width, height, bottom } = math.getBoundingClientRect()
      if (height === 0) return estimate
      if (display) return { width, height: height + 2 * LEADING.display * size }
      const leading = LEADING.inText * size
      return { width, height: height + 2 * leading, depth: bottom - foot + leading }
    })
  const markup = renderMathAstMathMl(ast)
  const key = JSON.stringify([markup, size, fontFamily, display])
  const whole = equations.get(key) ?? remember(equations, key, sizeOf(markup), MOST)
  if (whole.width <= room + 0.5) return whole
  const fittedKey = `${Math.round(room)} ${key}`
  const known = equations.get(fittedKey)
  if (known) return known
  const lineBreaks = measured(markup, (math) => breaksWithin(math, room, BROKEN_LINE_INDENT * size))
  const broken = lineBreaks.length > 0 ? sizeOf(renderMathAstMathMl(ast, { lineBreaks })) : whole
  const scale = Math.min(1, Math.max(1, Math.floor(room)) / broken.width)
  const fitted = {
    width: broken.width * scale,
    height: broken.height * scale,
    ...(broken.depth !== undefined && { depth: broken.depth * scale }),
    ...(lineBreaks.length > 0 && { lineBreaks }),
    ...(scale < 1 && { scale }),
  }
  return remember(equations, fittedKey, fitted, MOST)
}

const MOST = 256

/** The signs before which the lines of an equation end so that each has room, as the drawn equation counts them. */
function breaksWithin(math: Element, room: number, indent: number): readonly number[] {
  const { left, right } = math.getBoundingClientRect()
  const places: { readonly sign: number; readonly x: number; readonly isInside: boolean }[] = []
  let depth = 0
  let signs = 0
  for (const element of math.querySelectorAll(':scope > mrow > mrow > mo')) {
    const text = element.textContent ?? ''
    if (/[([{]/.test(text)) depth++
    else if (/[)\]}]/.test(text)) depth--
    if (!isBreakingSign(text)) continue
    const sign = signs++
    // A sign behind another one belongs to what follows.
    if (element.previousElementSibling?.localName === 'mo') continue
    places.push({ sign, x: element.getBoundingClientRect().left, isInside: depth > 0 })
  }
  const breaks: number[] = []
  let [start, width] = [left, room]
  while (right - start > width) {
    const ahead = places.filter(({ x }) => x > start + 1)
    const fitting = ahead.filter(({ x }) => x - start <= width)
    const next =
      fitting.findLast(({ x, isInside }) => !isInside && x - start > width / 3) ?? fitting.at(-1) ?? ahead.at(0)
    if (!next) break
    breaks.push(next.sign)
    start = next.x
    width = room - indent
  }
  return breaks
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
