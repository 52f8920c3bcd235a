/*
 * Turns a math tree, or one node of it, into linear text by walking it from the top down.
 * `serializeMathLinear` decides how the outermost lines are laid out; below that, sibling nodes
 * are written and glued together by `sequence`, which hands structures to `node`, and that comes
 * back to `sequence` for the contents of slots. The helpers after the class decide where braces,
 * blanks and escaped parentheses are needed, so that neighbouring pieces don't merge when the text
 * is read. The writer holds nothing but the syntax flag, so calls don't depend on earlier ones.
 */
import { accentCommands, functionCommands, gapCommands, integralSigns, naryCommands, symbolCommands } from './commands'
import type { MathSyntax } from './linear-parser'
import { isBoldStyle, isItalicStyle, type MathAst, type MathNode, mathSlot, type MathSlotKind } from './math-ast'

/**
 * The equation as text that `parseMathLinear` reads back as the same formula. What the text can't say is left out: see
 * `mathCompatibility`.
 */
export function serializeMathLinear(node: MathAst | MathNode, syntax: MathSyntax = 'unicodeMath'): string {
  const isLatex = syntax === 'latex'
  const writer = new LinearMathWriter(isLatex)
  if (node.kind !== 'root') return writer.node(node)
  const [only] = node.children
  // Only a root whose sole child is an equation array has several lines. UnicodeMath puts them on
  // lines of their own, LaTeX keeps the array as an `aligned` environment. A single LaTeX line is
  // written without the 'line' place, so its `&` comes out as `\&`.
  const isArray = node.children.length === 1 && only!.kind === 'equationArray'
  const lines = isArray ? only!.children : [node]
  if (isLatex && lines.length > 1) return writer.node(only!)
  return lines.map((line) => writer.sequence(line.children, isLatex ? undefined : 'line')).join('\n')
}

/** An operator has no operand before these. */
const endsOperand = /^\s*[+/=,;:<>]/
const functionNames = new Set(functionCommands)
/**
 * The first name in table order wins where several stand for the same character; undefined where
 * there is none.
 */
const commandFor = (table: Readonly<Record<string, string>>, character: unknown) =>
  Object.keys(table).find((name) => table[name] === character)

/**
 * The caller puts the backslash in front, so white space without a command of its own ends up as
 * `\ `.
 */
const gapName = (character: string): string =>
  character === ' ' ? ' ' : (commandFor(gapCommands, character) ?? commandFor(symbolCommands, character) ?? ' ')

class LinearMathWriter {
  constructor(private readonly isLatex: boolean) {}

  /** @param place In a line the signs that align it stay bare; in parentheses a loose one would end them. */
  sequence(grouped: readonly MathNode[], place?: 'line' | 'parentheses'): string {
    // Braces have to go before parentheses are paired: `looseParentheses` looks only at the runs
    // directly in the list, and a run that loses its braces here becomes one of them.
    const nodes = grouped.map(withoutNeedlessBraces)
    const loose = looseParentheses(nodes, place === 'parentheses')
    let text = ''
    nodes.forEach((node, i) => {
      const own = node.kind === 'run' ? this.run(node, place === 'line', loose) : this.node(node)
      // A bare slash is how UnicodeMath fractions are written, so a slash that is just a sign gets
      // braces once something stands before it.
      const piece = own === '/' && text ? '{/}' : own
      const previous = nodes[i - 1]
      // The empty group takes the place of the missing operand. After an n-ary sign with an empty
      // base, `x` becomes ` {}x` and stays outside, while `=` can follow directly.
      if (previous && lacksOperand(previous) && piece && !endsOperand.test(piece)) text += ' {}'
      const isApart = previous && (isSlashed(previous, this.isLatex) || isSlashed(node, this.isLatex))
      text = join(text, piece, isApart)
    })
    // A blank at the end would be trimmed away, and leave a backslash that escapes what follows.
    return text.replace(/\\ $/, '\\space')
  }

  lines(array: MathNode): string[] {
    return array.children.map((line) => this.sequence(line.children, 'line'))
  }

  node(node: MathNode): string {
    const { props = {} } = node
    const braced = (kind: MathSlotKind) => `{${this.sequence(insideBraces(mathSlot(node, kind)))}}`
    const atom = (kind: MathSlotKind) => this.atom(mathSlot(node, kind))
    switch (node.kind) {
      case 'run':
        // A run written by itself, such as the base of a script, has no siblings to pair with, so
        // unmatched parentheses of both directions are escaped.
        return this.run(node, false, looseParentheses([node], true))
      case 'row': {
        // Getting the same node back means that its braces matter. Otherwise the inner node is
        // written in its place, so `{{x}}` becomes `x`.
        const inner = withoutNeedlessBraces(node)
        return inner === node ? `{${this.sequence(node.children)}}` : this.node(inner)
      }
      case 'fraction':
        if (isSlashed(node, this.isLatex)) return `${atom('numerator')}/${atom('denominator')}`
        return `${props.fractionType === 'skw' ? '\\sfrac' : '\\frac'}${braced('numerator')}${braced('denominator')}`
      case 'radical': {
        const degree = props.hideDegree ? '' : this.sequence(insideBraces(mathSlot(node, 'degree')))
        // A `]` in the degree would close the optional argument early, hence the inner braces:
        // `\sqrt[{a]b}]{x}`. An empty degree drops the brackets too.
        const written = degree.includes(']') ? `{${degree}}` : degree
        return `\\sqrt${written && `[${written}]`}${braced('base')}`
      }
      case 'superscript':
      case 'subscript':
        return atom('base') + this.scripts(node)
      case 'subSuperscript': {
        // Two scripts at an empty group would be taken for those before the next sign.
        const base = atom('base')
        return (base === '{}' ? '{{}}' : base) + this.scripts(node)
      }
      case 'preSubSuper':
        return `{}_${braced('subArgument')}^${braced('superArgument')}${this.operand(mathSlot(node, 'base'))}`
      case 'limitLower':
      case 'limitUpper':
        return `${node.kind === 'limitLower' ? '\\underset' : '\\overset'}${braced('limit')}${braced('base')}`
      case 'nary':
        return this.nary(node)
      case 'delimiter':
        return this.delimiter(node)
      case 'function':
        return this.functionName(mathSlot(node, 'functionName')) + braced('base')
      case 'accent': {
        const char = props.char ?? '\u0302'
        const command = commandFor(accentCommands, char)
        return command ? `\\${command}${braced('base')}` : `\\overset{${String(char)}}${braced('base')}`
      }
      case 'bar':
        return `${props.position === 'bottom' ? '\\underline' : '\\overline'}${braced('base')}`
      case 'groupChar': {
        const isOver = props.verticalJustification === 'bot'
        const char = props.char ?? '⏞'
        if (char === (isOver ? '⏞' : '⏟')) return `${isOver ? '\\overbrace' : '\\underbrace'}${braced('base')}`
        return `${isOver ? '\\overset' : '\\underset'}{${String(char)}}${braced('base')}`
      }
      case 'borderBox':
        return `\\boxed${braced('base')}`
      case 'phantom':
        return `\\phantom${braced('base')}`
      case 'matrix': {
        const rows = node.children.filter((row) => row.kind === 'matrixRow')
        // Cells are written without a place, so an `&` inside one is escaped and the bare ones
        // only separate cells.
        const texts = rows.map((row) => row.children.map((cell) => this.sequence(cell.children)).join(' & '))
        return `\\begin{matrix}${texts.join(' \\\\ ')}\\end{matrix}`
      }
      case 'equationArray':
        return `\\begin{aligned}${this.lines(node).join(' \\\\ ')}\\end{aligned}`
      // Kinds without a notation, such as `box` and `opaque`, are reduced to their children; their
      // own text isn't written.
      default:
        return this.sequence(node.children)
    }
  }

  /** Nodes as the parser takes them for one: bare where they are one atom, else in braces. */
  private atom(nodes: readonly MathNode[]): string {
    const [only] = nodes
    const isBare = nodes.length === 1 && isAtom(only!) && !isSlashed(only!, this.isLatex)
    const text = isBare ? this.node(only!) : this.sequence(nodes)
    // A styled run without text counts as an atom but writes nothing, so it still needs `{}` to
    // hold its place.
    return isBare && text ? text : `{${text}}`
  }

  /** What an operator before it is applied to: an atom that may carry scripts. */
  private operand(nodes: readonly MathNode[]): string {
    const [only] = nodes
    const isBare = nodes.length === 1 && /^(?:superscript|subscript|subSuperscript|nary)$/.test(only!.kind)
    const text = isBare ? this.node(only!) : this.atom(nodes)
    // An atom such as `=` would end the operand instead of being it, so it is wrapped as `{=}`.
    return endsOperand.test(text) ? `{${text}}` : text
  }

  private scripts(node: MathNode): string {
    const written = (kind: MathSlotKind, sign: string) => {
      // A missing slot writes nothing, but one that is there and empty still writes its sign with
      // `{}`.
      const slot = node.children.find((child) => child.kind === kind)
      return slot ? `${sign}{${this.sequence(slot.children)}}` : ''
    }
    return written('subArgument', '_') + written('superArgument', '^')
  }

  private nary(node: MathNode): string {
    const { char = '∫', limitLocation, hideSubArgument, hideSuperArgument } = node.props ?? {}
    const command = commandFor(naryCommands, char)
    const isBesides = limitLocation === 'subSup'
    // Integral signs carry their limits beside them by default, other signs above and below. A
    // command is written only for the exception: `\limits` on an integral sign without 'subSup',
    // `\nolimits` on another sign with it.
    const isUsual = isBesides === integralSigns.includes(String(char))
    const limits = isUsual ? '' : isBesides ? '\\nolimits' : '\\limits'
    const isShown = ({ kind }: MathNode) =>
      !(kind === 'subArgument' && hideSubArgument) && !(kind === 'superArgument' && hideSuperArgument)
    const scripts = this.scripts({ ...node, children: node.children.filter(isShown) })
    const base = mathSlot(node, 'base')
    // A base of nothing but empty runs is left out; `sequence` then uses `lacksOperand` to keep
    // the next node from becoming the operand.
    const operand = base.some((child) => !isPlaceholder(child)) ? ` ${this.operand(base)}` : ''
    return `${command ? `\\${command}` : `\\mathop{${String(char)}}`}${limits}${scripts}${operand}`
  }

  private delimiter(node: MathNode): string {
    const { beginChar = '(', endChar = ')', separatorChar } = node.props ?? {}
    const [only] = node.children[0]?.children ?? []
    const isRound = beginChar === '(' && endChar === ')' && node.children.length === 1
    // Round parentheses around a lone fraction without a bar are a binomial, `\binom{n}{k}`. With
    // anything beside the fraction they are written as ordinary parentheses.
    if (isRound && only?.kind === 'fraction' && only.props?.fractionType === 'noBar') {
      const part = (kind: MathSlotKind) => `{${this.sequence(insideBraces(mathSlot(only, kind)))}}`
      if (node.children[0]!.children.length === 1) return `\\binom${part('numerator')}${part('denominator')}`
    }
    const bases = node.children.map((base) => this.sequence(base.children, isRound ? 'parentheses' : undefined))
    if (isRound) return `(${bases[0]})`
    const middle = `\\middle${this.delimiterCharacter(separatorChar ?? '')}`
    // No initial value is given, so `\middle` comes only between bases and a single base stays as
    // it is.
    const content = bases.reduce((text, base) => join(join(text, middle), base))
    const begin = `\\left${this.delimiterCharacter(beginChar)}`
    return join(join(begin, content), `\\right${this.delimiterCharacter(endChar)}`)
  }

  private delimiterCharacter(character: unknown): string {
    if (character === '') return '.'
    if (character === '‖') return '\\|'
    if (character === '{' || character === '}') return `\\${character}`
    const command = commandFor(symbolCommands, character)
    return command && (this.isLatex || character === '\\') && !/[()|]/.test(String(character))
      ? `\\${command}`
      : String(character)
  }

  private functionName(nodes: readonly MathNode[]): string {
    const [only] = nodes
    if (!only) return '\\sin'
    const isNamed = nodes.length === 1
    if (isNamed && /^(?:superscript|subscript|subSuperscript)$/.test(only.kind)) {
      return this.functionName(mathSlot(only, 'base')) + this.scripts(only)
    }
    if (isNamed && (only.kind === 'limitLower' || only.kind === 'limitUpper')) {
      const name = this.functionName(mathSlot(only, 'base'))
      const limit = `${only.kind === 'limitLower' ? '_' : '^'}{${this.sequence(mathSlot(only, 'limit'))}}`
      // Limits can be nested, one below and one above. `\limits` is written just once, by the
      // inner one: `\operatorname{foo}\limits_{a}^{b}`.
      return (name.includes('\\limits') ? name : `${name}\\limits`) + limit
    }
    const name = nodes.map((node) => node.text ?? '').join('')
    return functionNames.has(name) ? `\\${name}` : `\\operatorname{${escapeText(name)}}`
  }

  private run(run: MathNode, isLine: boolean, loose: ReadonlySet<string>): string {
    const { text = '', props = {}, style = {} } = run
    if (!text) return ''
    const isBold = isBoldStyle(style)
    const isItalic = isItalicStyle(style)
    if (props.normalText) return `${isBold ? '\\textbf' : isItalic ? '\\textit' : '\\text'}{${escapeText(text)}}`
    // Braces cut a wrapped run off from its siblings, so its parentheses are paired within it
    // alone: a bold `(` before a plain `x)` gives `\mathbf{\lparen}x)`.
    const marked = isWrapped(run) ? looseParentheses([run], false) : loose
    const { sourceCommand } = props
    // The remembered command is used only while it still stands for the run's text, so an edited
    // run is written by its characters. `hasOwn` keeps out inherited names such as `constructor`.
    const isCommand = typeof sourceCommand === 'string' && Object.hasOwn(symbolCommands, sourceCommand)
    const characters = Array.from(text, (character, i) =>
      this.character(character, isLine, marked.has(`${run.id}:${i}`)),
    )
    const written =
      this.isLatex && isCommand && symbolCommands[sourceCommand] === text
        ? `\\${sourceCommand}`
        : characters.reduce((so, next) => join(so, next, false, true), '')
    if (isBold) return `${isItalic ? '\\boldsymbol' : '\\mathbf'}{${written}}`
    return props.mathStyle === 'p' ? `\\mathrm{${written}}` : written
  }

  private character(character: string, isLine: boolean, isLoose: boolean): string {
    if (character === '\\') return '\\backslash'
    if (/\s/.test(character)) return `\\${gapName(character)}`
    if (isLoose) return character === '(' ? '\\lparen' : '\\rparen'
    if (character === '&') return isLine ? '&' : '\\&'
    if ('{}^_'.includes(character) || (this.isLatex && '#$%'.includes(character))) return `\\${character}`
    return character
  }
}

/** A blank keeps a command from running on into letters, and a number into digits. */
function join(text: string, next: string, isApart = false, isSameRun = false): string {
  // Three cases need a blank: a letter or digit after a command, a digit, point or comma after a
  // number from another run (`12` and `3` give `12 3`), and a neighbour of a slashed fraction,
  // where `x/y` and `z` would become `x/yz`.
  const runsOn =
    (/\\[A-Za-z]+$/.test(text) && /^[A-Za-z0-9]/.test(next)) ||
    (!isSameRun && /\d[\d.,]*$/.test(text) && /^[\d.,]/.test(next)) ||
    (isApart && /[\w)}]$/.test(text) && /^[\w\\({]/.test(next))
  return text + (runsOn ? ' ' : '') + next
}

function escapeText(text: string): string {
  // One pass over the text, so the backslashes it adds aren't escaped again. The blank after
  // `\backslash` keeps the command apart from letters that follow.
  return text.replace(/[\\{}&_^#$%]/g, (character) => (character === '\\' ? '\\backslash ' : `\\${character}`))
}

/**
 * The parentheses in the runs of a sequence that the parser would give a partner, though they have none: as
 * "run id:position".
 */
function looseParentheses(nodes: readonly MathNode[], isInParentheses: boolean): ReadonlySet<string> {
  const open: string[] = []
  const loose = new Set<string>()
  for (const { kind, id, text = '', props } of nodes) {
    if (kind !== 'run' || props?.normalText) continue
    // Positions count code points, not UTF-16 units, and must match those in `run`, which looks up
    // the same keys. `open.pop()` has to come before `isInParentheses`, or a `)` outside
    // parentheses wouldn't use up its partner. In `(a(b)` the `)` takes position 2, and position 0
    // stays loose.
    Array.from(text).forEach((character, i) => {
      const key = `${id}:${i}`
      if (character === '(') open.push(key)
      else if (character === ')' && !open.pop() && isInParentheses) loose.add(key)
    })
  }
  for (const key of open) loose.add(key)
  return loose
}

/** Whether a run is written as a command with braces of its own. */
function isWrapped({ props = {}, style = {} }: MathNode): boolean {
  return !!props.normalText || props.mathStyle === 'p' || isBoldStyle(style)
}

/**
 * Scripts, n-ary signs and the other kinds not listed get braces from `atom`. A fraction written
 * with a slash does too, by a check of its own there.
 */
const atomKinds = new Set<MathNode['kind']>([
  'row',
  'fraction',
  'radical',
  'delimiter',
  'matrix',
  'equationArray',
  'accent',
  'bar',
  'groupChar',
  'borderBox',
  'phantom',
  'function',
  'limitLower',
  'limitUpper',
])

/** Whether the parser reads the node's text in one go, whatever comes after it. */
function isAtom(node: MathNode): boolean {
  if (node.kind !== 'run') return atomKinds.has(node.kind)
  const { text = '' } = node
  // A whole number such as `12.5` or one single character is an atom; `ab`, a blank and a slash
  // are not.
  return isWrapped(node) || /^(?:\d[\d.,]*|[^\s/])$/u.test(text)
}

/** A group that fills a slot shares the braces of the slot. */
function insideBraces(nodes: readonly MathNode[]): readonly MathNode[] {
  return nodes.length === 1 && nodes[0]!.kind === 'row' ? nodes[0]!.children : nodes
}

function withoutNeedlessBraces(node: MathNode): MathNode {
  if (node.kind !== 'row' || node.children.length !== 1) return node
  const only = withoutNeedlessBraces(node.children[0]!)
  // Braces go only around another group or an atomic run. `{ab}` keeps them, and so does a group
  // around a fraction.
  return only.kind === 'row' || (only.kind === 'run' && isAtom(only)) ? only : node
}

/** Whether a fraction is written with a slash. Scripts and commands don't reach over one. */
function isSlashed(node: MathNode, isLatex: boolean): boolean {
  return !isLatex && node.kind === 'fraction' && !node.props?.fractionType
}

/** Whether the parser would take what follows for the operand. */
function lacksOperand(node: MathNode): boolean {
  // An empty or missing base counts as lacking, and so does one that ends in further signs without
  // operands, as in a double sum with nothing after it.
  return node.kind === 'nary' && mathSlot(node, 'base').every((child) => isPlaceholder(child) || lacksOperand(child))
}

function isPlaceholder(node: MathNode): boolean {
  return node.kind === 'run' && !node.text
}
