import { type MathAst, type MathNode, mathSlot, type MathSlotKind } from './math-ast'

const signs = (plain: string, shifted: string): ReadonlyMap<string, string> =>
  new Map(Array.from(plain, (sign, index) => [sign, Array.from(shifted)[index]!]))
const RAISED = signs('0123456789+-−=()n', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿ')
const LOWERED = signs('0123456789+-−=()', '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎')

/** In parentheses unless it is one thing anyway. */
const asOne = (text: string): string =>
  /^(?:[\p{L}\p{N}.,]*|[^()]|\([^()]*\)|\[[^[\]]*\])$/u.test(text) ? text : `(${text})`

/** Letters that stand raised or lowered by themselves; nothing where not all have such a sign. */
function shifted(text: string, signs: ReadonlyMap<string, string>): string | undefined {
  const letters = Array.from(text)
  return letters.every((letter) => signs.has(letter)) ? letters.map((letter) => signs.get(letter)).join('') : undefined
}

const script = (text: string, sign: '^' | '_'): string =>
  shifted(text, sign === '^' ? RAISED : LOWERED) ?? `${sign}${asOne(text)}`

/** Raised and lowered digits for texts that know no such look: without them, 10² would be 102. */
export const writtenScript = (text: string, position: 'superscript' | 'subscript' | undefined): string =>
  (position && shifted(text, position === 'superscript' ? RAISED : LOWERED)) ?? text

/** Signs over letters, by those that stand alone. */
const OVER_LETTERS = signs('˙¨˜', '\u0307\u0308\u0303')

/** Each letter with a sign over or under it. */
const marked = (text: string, sign: string): string =>
  text.replaceAll(/[\p{L}\p{N}]/gu, `$&${OVER_LETTERS.get(sign) ?? sign}`)

/**
 * Letters behind a script that isn't raised or lowered, behind a root or a fraction would be taken for a part of it: a
 * blank or a times sign keeps them apart.
 */
const lineOf = (nodes: readonly MathNode[]): string =>
  nodes.reduce((line, node, index) => {
    const next = nodeLine(node)
    if (!/[\p{L}\p{N}]$/u.test(line) || !/^[\p{L}\p{N}√]/u.test(next)) return line + next
    const isFactor = /^(?:fraction|radical)$/.test(nodes[index - 1]?.kind ?? '')
    return `${line}${isFactor ? '·' : /[_^][\p{L}\p{N}]+$/u.test(line) ? ' ' : ''}${next}`
  }, '')

function nodeLine(node: MathNode): string {
  const { kind, text = '', props = {}, children } = node
  const slot = (name: MathSlotKind) => lineOf(mathSlot(node, name)).trim()
  const scripts = () => script(slot('subArgument'), '_') + script(slot('superArgument'), '^')
  switch (kind) {
    case 'run':
      return text
    case 'fraction':
      return `${asOne(slot('numerator'))}${props.fractionType === 'noBar' ? '¦' : '/'}${asOne(slot('denominator'))}`
    case 'radical':
      return `${props.hideDegree ? '' : script(slot('degree'), '^')}√${asOne(slot('base'))}`
    case 'superscript':
    case 'subscript':
    case 'subSuperscript':
      return asOne(slot('base')) + scripts()
    case 'preSubSuper':
      return scripts() + slot('base')
    case 'limitLower':
    case 'limitUpper':
      return slot('base') + script(slot('limit'), kind === 'limitLower' ? '_' : '^')
    case 'nary':
      return `${String(props.char ?? '∫')}${scripts()} ${slot('base')}`
    case 'function':
      return ` ${slot('functionName')} ${slot('base')}`
    case 'delimiter': {
      const { beginChar = '(', endChar = ')', separatorChar = '|' } = props
      const parts = children.map((part) => lineOf(part.children).trim())
      return `${String(beginChar)}${parts.join(String(separatorChar))}${String(endChar)}`
    }
    case 'matrix':
      return children.map((row) => row.children.map((cell) => lineOf(cell.children)).join(', ')).join('; ')
    case 'equationArray':
      return children.map((line) => lineOf(line.children)).join('\n')
    case 'accent':
      return marked(slot('base'), String(props.char ?? '\u0302'))
    case 'bar':
      return marked(slot('base'), props.position === 'bottom' ? '\u0332' : '\u0305')
    case 'phantom':
      return ''
    default:
      return lineOf(children)
  }
}

/**
 * The equation as people write it among their words, such as "a²+√(x+1)", for texts that hold no formulas. It can't be
 * read back: see `serializeMathLinear`.
 */
export const mathWrittenLine = (root: MathAst): string => lineOf(root.children).replaceAll(/ +/g, ' ').trim()
