import { escapeXml10Attribute } from '@/ooxml'
import { mathLines } from './line-breaks'
import { isBoldStyle, isItalicStyle, type MathAst, type MathNode, mathSlot, type MathSlotKind } from './math-ast'

export const MATHML_NAMESPACE = 'http://www.w3.org/1998/Math/MathML'

type Attributes = Readonly<Record<string, string | number | boolean | null | undefined>>

export interface MathMlOptions {
  /** More attributes for the element of the whole equation. */
  readonly attributes?: Attributes
  /** More attributes for the element of a run, so that a surface can find the run again. */
  readonly runAttributes?: (run: MathNode, path: readonly string[]) => Attributes
  /** The class of the box that stands for an empty place. */
  readonly placeholderClass?: string
  /** Signs before which lines end, as `mathLines` counts them. */
  readonly lineBreaks?: readonly number[]
  /** Whether the equation stands out: then the lines of an equation array are as large as one line alone. */
  readonly isDisplay?: boolean
}

/** Fails for characters that XML can't hold. */
export function escapeMathXml(value: unknown): string {
  return escapeXml10Attribute(value === undefined || value === null ? '' : String(value))
}

/** An element around content that is already markup. Empty and false attributes are left out. */
export function mathMlTag(name: string, content = '', attributes: Attributes = {}): string {
  const written = Object.entries(attributes)
    .filter(([, value]) => value !== undefined && value !== null && value !== false && value !== '')
    .map(([key, value]) => ` ${key}="${escapeMathXml(value)}"`)
  return `<${name}${written.join('')}>${content}</${name}>`
}

export function renderMathAstMathMl(root: MathAst, given: MathMlOptions = {}): string {
  const options = root.display ? { ...given, isDisplay: true } : given
  const content = options.lineBreaks?.length ? renderBrokenLines(root, options) : renderChildren(root, [], options)
  return mathMlTag('math', mathMlTag('mrow', content), {
    xmlns: MATHML_NAMESPACE,
    display: root.display && 'block',
    displaystyle: root.display && 'true',
    ...options.attributes,
  })
}

/** Lines after the first are indented by so many ems. */
export const BROKEN_LINE_INDENT = 2

function renderBrokenLines(root: MathAst, options: MathMlOptions): string {
  const rows = mathLines(root, options.lineBreaks ?? []).map((nodes, index) => {
    const style = `text-align:left;padding-inline:${index > 0 ? BROKEN_LINE_INDENT : 0}em 0`
    return mathMlTag('mtr', mathMlTag('mtd', renderNodes(nodes, [], options, index > 0), { style }))
  })
  return mathMlTag('mtable', rows.join(''), { displaystyle: root.display && 'true' })
}

const renderChildren = ({ children }: MathNode | MathAst, path: readonly string[], options: MathMlOptions): string =>
  renderNodes(children, path, options)

/** Nodes that stand side by side; those that go on with what stands before them may begin with an operator. */
function renderNodes(
  nodes: readonly MathNode[],
  path: readonly string[],
  options: MathMlOptions,
  goesOn = false,
): string {
  return nodes
    .map((node, index) => {
      const nodePath = [...path, node.id]
      if (node.kind === 'run') {
        const before = nodes.slice(0, index).findLast(isVisible)
        const isBehindTerm = before ? isTerm(before) : goesOn
        return renderRun(node, nodePath, options, isBehindTerm, nodes.slice(index + 1).some(isVisible))
      }
      const isApart = node.kind === 'function' && index > 0 && isFactor(nodes[index - 1]!)
      return (isApart ? THIN_SPACE : '') + renderMathNodeMathMl(node, undefined, nodePath, options)
    })
    .join('')
}

const isVisible = ({ kind, text, props }: MathNode): boolean => kind !== 'run' || !!text?.trim() || !!props?.placeholder
const endsTerm = (text: string): boolean => /[\p{L}\p{M}\p{N})\]}!'′″%°∞|]\s*$/u.test(text)
const isTerm = ({ kind, text, props }: MathNode): boolean =>
  kind !== 'run' || (text ? endsTerm(text) : !!props?.placeholder)

/** Whether it would run into the name of a function behind it: "2 sin x". Operators have room of their own. */
const isFactor = ({ kind, text = '' }: MathNode): boolean =>
  kind === 'run' ? /[\p{L}\p{M}\p{N})\]}!]$/u.test(text) : kind !== 'opaque'

const THIN_SPACE = mathMlTag('mspace', '', { width: '0.167em' })

/** The markup of one node. The context says that it is a cell; the path leads to it from the root. */
export function renderMathNodeMathMl(
  node: MathNode,
  context: 'matrixRow' | undefined,
  path: readonly string[],
  options: MathMlOptions = {},
): string {
  const { props = {} } = node
  const children = () => renderChildren(node, path, options)
  const inside = (kind: MathSlotKind) => {
    const slot = node.children.find((child) => child.kind === kind)
    return slot ? renderChildren(slot, [...path, slot.id], options) : ''
  }
  const row = (kind: MathSlotKind) => mathMlTag('mrow', inside(kind))
  const operator = (character: unknown) => mathMlTag('mo', escapeMathXml(character))
  const each = (context?: 'matrixRow') =>
    node.children.map((child) => renderMathNodeMathMl(child, context, [...path, child.id], options))

  switch (node.kind) {
    case 'run':
      return renderRun(node, path, options)
    case 'opaque':
      return mathMlTag('mtext', escapeMathXml(node.text))
    case 'fraction':
      if (props.fractionType === 'lin') {
        return mathMlTag('mrow', row('numerator') + mathMlTag('mo', '⁄', CLOSE) + row('denominator'))
      }
      return mathMlTag('mfrac', row('numerator') + row('denominator'), {
        linethickness: props.fractionType === 'noBar' && '0',
        bevelled: props.fractionType === 'skw' && 'true',
      })
    case 'radical':
      if (props.hideDegree || !mathSlot(node, 'degree').length) return mathMlTag('msqrt', inside('base'))
      return mathMlTag('mroot', row('base') + row('degree'))
    case 'superscript':
      return mathMlTag('msup', row('base') + row('superArgument'))
    case 'subscript':
      return mathMlTag('msub', row('base') + row('subArgument'))
    case 'subSuperscript':
      return mathMlTag('msubsup', row('base') + row('subArgument') + row('superArgument'))
    case 'preSubSuper':
      return mathMlTag('mmultiscripts', `${row('base')}<mprescripts/>${row('subArgument')}${row('superArgument')}`)
    case 'limitLower':
      return mathMlTag('munder', row('base') + row('limit'))
    case 'limitUpper':
      return mathMlTag('mover', row('base') + row('limit'))
    case 'matrix':
      return mathMlTag('mtable', children())
    case 'matrixRow':
      return mathMlTag('mtr', each('matrixRow').join(''))
    case 'base':
      return context === 'matrixRow' ? mathMlTag('mtd', children()) : children()
    case 'equationArray':
      return renderLines(node, path, options)
    case 'delimiter': {
      const size = node.children.some(isTall) ? {} : PLAIN
      const sign = (character: unknown) => mathMlTag('mo', escapeMathXml(character), character ? size : {})
      const separator = props.separatorChar ? sign(props.separatorChar) : ''
      const content = each().join(separator)
      return mathMlTag('mrow', sign(props.beginChar ?? '(') + content + sign(props.endChar ?? ')'))
    }
    case 'function':
      return mathMlTag('mrow', each().join(THIN_SPACE))
    case 'nary':
      return mathMlTag('mrow', renderNaryOperator(node, operator(props.char ?? '∫'), row) + inside('base'))
    case 'accent':
      return mathMlTag('mover', row('base') + operator(props.char ?? '\u0302'))
    case 'bar':
      return mathMlTag('mrow', children(), {
        style: `text-decoration:${props.position === 'bottom' ? 'underline' : 'overline'}`,
      })
    case 'borderBox':
      return mathMlTag('menclose', children(), { notation: 'box' })
    case 'phantom':
      return mathMlTag(props.showPhantom ? 'mrow' : 'mphantom', children())
    case 'groupChar':
      return mathMlTag(
        props.verticalJustification === 'bot' ? 'mover' : 'munder',
        row('base') + operator(props.char ?? '⏞'),
      )
    default:
      return mathMlTag('mrow', children())
  }
}

/** Signs that may grow get the room of the largest even where they don't. */
const PLAIN = { stretchy: 'false' }
/** Browsers would give a stroke the room of a minus: "m / s". */
const CLOSE = { lspace: '0', rspace: '0' }
const TALL = ['fraction', 'nary', 'matrix', 'equationArray', 'limitLower', 'limitUpper', 'radical', 'groupChar']

/** Whether brackets around it must grow. */
const isTall = ({ kind, children }: MathNode): boolean => TALL.includes(kind) || children.some(isTall)

/** Chromium takes the parts of a formula for blocks, which the first doesn't move. Others don't know the second. */
const ON_THE_RIGHT = 'text-align:right;text-align:-webkit-right'

/** The signs "&" of the lines don't show: the first one of each line stands under that of the others, and so on. */
function renderLines(array: MathNode, path: readonly string[], options: MathMlOptions): string {
  const lines = array.children.map((line) => splitAtAlignment(line.children))
  const columns = Math.max(...lines.map((cells) => cells.length))
  const rows = lines.map((cells, row) => {
    const linePath = [...path, array.children[row]!.id]
    return cells.map((nodes, column) => {
      // Beside nothing but words, an operator is laid out without its room.
      const room = nodes.some(({ props }) => props?.normalText) ? mathMlTag('mi') : ''
      const content = renderNodes(nodes, linePath, options, column > 0) + room
      if (columns === 1) return mathMlTag('mtd', content)
      if (cells.length === 1) return mathMlTag('mtd', content, { columnspan: columns })
      const style = column % 2 ? 'text-align:left;padding-left:0' : `${ON_THE_RIGHT};padding-right:0`
      return mathMlTag('mtd', content, { style })
    })
  })
  return mathMlTag('mtable', rows.map((cells) => mathMlTag('mtr', cells.join(''))).join(''), {
    displaystyle: options.isDisplay && 'true',
  })
}

function splitAtAlignment(nodes: readonly MathNode[]): MathNode[][] {
  const cells: MathNode[][] = [[]]
  for (const node of nodes) {
    const isMath = node.kind === 'run' && !node.props?.normalText
    const [first, ...others] = isMath && node.text ? node.text.split('&') : [undefined]
    if (first !== '' || !others.length) cells.at(-1)!.push(others.length ? { ...node, text: first } : node)
    for (const text of others) cells.push(text ? [{ ...node, text }] : [])
  }
  return cells
}

function renderNaryOperator(node: MathNode, operator: string, row: (kind: MathSlotKind) => string): string {
  const { hideSubArgument, hideSuperArgument, limitLocation } = node.props ?? {}
  const has = (kind: MathSlotKind) => node.children.some((child) => child.kind === kind)
  const lower = !hideSubArgument && has('subArgument') ? row('subArgument') : ''
  const upper = !hideSuperArgument && has('superArgument') ? row('superArgument') : ''
  const besides = limitLocation === 'subSup'
  if (lower && upper) return mathMlTag(besides ? 'msubsup' : 'munderover', operator + lower + upper)
  if (lower) return mathMlTag(besides ? 'msub' : 'munder', operator + lower)
  if (upper) return mathMlTag(besides ? 'msup' : 'mover', operator + upper)
  return operator
}

/** These either join two terms, with room around them, or belong to one: "a − b", but "−b" and the charge "2+". */
const SIGN = /^[-+−±∓]$/

function renderRun(
  run: MathNode,
  path: readonly string[],
  options: MathMlOptions,
  isBehindTerm = false,
  isBeforeTerm = false,
): string {
  const { text = '', props = {}, style = {} } = run
  const isBold = isBoldStyle(style)
  const attributes = { ...(isBold && { style: 'font-weight:bold' }), ...options.runAttributes?.(run, path) }
  if (props.placeholder && !text) return mathMlTag('mtext', '□', { ...attributes, class: options.placeholderClass })
  if (props.normalText) return mathMlTag('mtext', escapeMathXml(text), attributes)
  const isUpright = props.mathStyle === 'p' || (isBold && !isItalicStyle(style))
  const upright = isUpright ? { mathvariant: 'normal' } : {}
  /** Alone in its row a sign would join terms, at the start of a longer row it would belong to one. */
  const formOf = (sign: string, index: number) => {
    const [before, after] = [text.slice(0, index), text.slice(index + sign.length)]
    const isJoining = (before.trim() ? endsTerm(before) : isBehindTerm) && (!!after.trim() || isBeforeTerm)
    const isTakenAsJoining = !!before || !after
    return isJoining === isTakenAsJoining ? {} : { form: isJoining ? 'infix' : 'prefix' }
  }
  const tokens = Array.from(text.matchAll(/(\d+(?:[.,]\d+)?)|([\p{L}\p{M}])|(\s+)|[^]/gu), (match) => {
    const [token, number, letter, space] = match
    if (number) return mathMlTag('mn', number)
    if (letter) return mathMlTag('mi', escapeMathXml(letter), upright)
    // What people type for it is a hyphen.
    const shown = token === '-' ? '−' : token
    return mathMlTag(space ? 'mtext' : 'mo', escapeMathXml(shown), {
      ...(/[()[\]{}|]/.test(token) && PLAIN),
      // Of an absolute value: it has no more room than a bracket.
      ...(token === '|' && { form: 'prefix' }),
      ...(token === '/' && CLOSE),
      ...(SIGN.test(token) && formOf(token, match.index)),
    })
  })
  return mathMlTag('mrow', tokens.join(''), attributes)
}
