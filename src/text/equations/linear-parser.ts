/*
 * Reads typed equations into trees by recursive descent. The exported function gives the whole
 * text, or each of its lines, to a reader of its own and gathers trees and errors. Inside a reader
 * a sequence is a loop: an atom, its scripts, then the operand it waits for, while a slash turns
 * the node before it into a numerator. The methods share one position, so each has to leave it
 * just behind what it used, and calls must follow the order of the text. A shared depth stops the
 * recursion before the call stack runs out.
 */
import { inMathAlphabet, isAlphabetCommand } from './alphabets'
import {
  accentCommands,
  escapedCharacters,
  gapCommands,
  functionCommands,
  integralSigns,
  type MathRunStyle,
  naryCommands,
  styleCommands,
  symbolCommands,
  textCommands,
  wrappingCommands,
} from './commands'
import { type EquationEnvironment, readEnvironment, splitEquationLines } from './linear-structure'
import {
  createMathNode,
  createMathPlaceholder,
  createMathRoot,
  isBoldStyle,
  type MathAst,
  type MathNode,
  type MathProps,
  type MathSlotKind,
} from './math-ast'

export type MathSyntax = 'unicodeMath' | 'latex'

export interface MathLinearInput {
  readonly text: string
  /** Only says whether an unknown command is an error; "unicodeMath", where it isn't, by default. */
  readonly syntax?: MathSyntax
  /** Read each line as one line of an equation array. */
  readonly multiline?: 'equationArray'
}

export interface MathParseError {
  /** In UTF-16 units from the start of the text, whose line ends count as one. */
  readonly offset: number
  readonly code: 'unexpected-token' | 'missing-delimiter' | 'missing-argument' | 'unsupported-command'
  readonly message: string
}

export interface MathParseResult {
  readonly root: MathAst
  readonly errors: readonly MathParseError[]
}

/** Reads a typed equation. It never fails: the tree holds whatever could be read, and the errors say what was wrong. */
export function parseMathLinear({ text, syntax = 'unicodeMath', multiline }: MathLinearInput): MathParseResult {
  if (multiline !== 'equationArray') {
    const parser = new LinearMathParser(text, syntax)
    return { root: parser.parse(), errors: parser.errors }
  }
  const errors: MathParseError[] = []
  const lines = splitEquationLines(text.replace(/\r\n?/g, '\n')).map((line) => {
    const parser = new LinearMathParser(line.text, syntax)
    const { children } = parser.parse()
    // A line's parser counts from the start of the line: an error at 1 in a line that starts at 4
    // becomes 5.
    errors.push(...parser.errors.map((error) => ({ ...error, offset: error.offset + line.offset })))
    return createMathNode('base', orPlaceholder(children))
  })
  return { root: createMathRoot([createMathNode('equationArray', lines)]), errors }
}

function orPlaceholder(nodes: readonly MathNode[]): readonly MathNode[] {
  return nodes.length ? nodes : [createMathPlaceholder()]
}

/**
 * `\right` as closer also ends a sequence at `\middle`, and it is the one that the sequence leaves
 * unread.
 */
type Closing = '}' | ')' | ']' | '\\right'

/** Structures inside this many others are read character by character. */
const DEEPEST = 150
/** A sum, integral or the like has no operand before one of these. */
const endsOperand = '+/=,;:<>'

/** Reads one line, once. */
export class LinearMathParser {
  readonly errors: MathParseError[] = []
  private position = 0
  /**
   * Start of the last `\right` in the text, or -1. Looking it up once spares each `\left` a search
   * of the rest, which would be slow in deep nesting.
   */
  private readonly lastRight: number

  /**
   * `depth` is handed in for a matrix cell, which is read by its own parser but counts as nested
   * in the outer one.
   */
  constructor(
    private readonly text: string,
    private readonly syntax: MathSyntax,
    private depth = 0,
  ) {
    this.lastRight = text.lastIndexOf('\\right')
  }

  parse(): MathAst {
    return createMathRoot(this.parseSequence())
  }

  /**
   * Reads nodes up to `closing` or the end of the text. Closers of one character are consumed
   * here; `\right` and `\middle` are left, because `parseDelimiters` has to see which of the two
   * it was.
   */
  private parseSequence(closing?: Closing): MathNode[] {
    this.depth++
    const nodes: MathNode[] = []
    for (;;) {
      this.skipWhitespace()
      if (this.position >= this.text.length || this.isAt(closing)) break
      const character = this.text[this.position]
      // A brace that closes this sequence has ended the loop above, so this one matches nothing
      // here. It must be stepped over, or the loop would stand still.
      if (character === '}') {
        this.error('unexpected-token', 'Unexpected closing brace.')
        this.position++
      } else if (character === '/' && nodes.length) {
        // Just the last node becomes the numerator: `a+b/c` divides `b`, and `a/b/c` divides the
        // finished fraction a over b by `c`. A slash with nothing before it goes on as a plain
        // sign.
        this.position++
        const denominator = this.parseArgument('denominator')
        nodes.push(fraction(nodes.pop()!, denominator))
      } else {
        // A stray `\right` gives no node but has moved the position, so the loop can go on.
        // Scripts come before the operand, since in `\sum_i a` the limit stands between the two.
        const atom = this.parseAtom()
        if (atom) nodes.push(this.parseOperand(this.parseScripts(atom), closing))
      }
    }
    this.depth--
    if (closing && closing !== '\\right') {
      if (this.isAt(closing)) this.position++
      else this.error('missing-delimiter', `Expected '${closing}'.`)
    }
    return nodes
  }

  private isAt(closing: Closing | undefined): boolean {
    if (!closing) return false
    if (closing !== '\\right') return this.text[this.position] === closing
    return this.commandAt(this.position) === 'right' || this.commandAt(this.position) === 'middle'
  }

  /**
   * Gives the whole name, so `\rightarrow` isn't taken for `\right`; an empty string for a
   * backslash before a non-letter; and `undefined` where there is no backslash.
   */
  private commandAt(position: number): string | undefined {
    return this.text[position] === '\\' ? this.match(/\\([A-Za-z]*)/y, position)?.[1] : undefined
  }

  /**
   * Patterns need the sticky flag: with it, `lastIndex` pins the match to exactly this place. The
   * position of the parser doesn't move.
   */
  private match(pattern: RegExp, position = this.position): RegExpExecArray | null {
    pattern.lastIndex = position
    return pattern.exec(this.text)
  }

  private skipWhitespace(): void {
    this.position += this.match(/\s*/y)![0].length
  }

  private error(code: MathParseError['code'], message: string): void {
    this.errors.push({ offset: this.position, code, message })
  }

  private parseAtom(): MathNode | undefined {
    // The `u` flag takes a surrogate pair as one character, as in `𝑥`.
    const character = this.match(/[^]/uy)?.[0]
    if (character === undefined) return undefined
    // Past the limit, braces and backslashes are plain characters too, so nothing recurses from
    // here.
    if (this.depth > DEEPEST) {
      this.position += character.length
      return run(character)
    }
    if (character === '{') {
      this.position++
      return createMathNode('row', this.parseSequence('}'))
    }
    if (character === '(') {
      this.position++
      return delimiter('(', ')', [this.parseSequence(')')])
    }
    if (character === '\\') {
      // Commands can nest without a sequence between them, as in `\sqrt\sqrt x`, so they count as
      // a level too.
      this.depth++
      const node = this.parseCommand()
      this.depth--
      return node
    }
    // A number is one atom, so `x^10` has 10 as its exponent. A point or comma belongs to it only
    // before another digit: `2.` gives `2` and `.`.
    const token = this.match(/\d+(?:[.,]\d+)*/y)?.[0] ?? character
    this.position += token.length
    return run(token)
  }

  private parseCommand(): MathNode | undefined {
    const name = this.commandAt(this.position)!
    this.position += name.length + 1
    if (!name) {
      const next = this.text[this.position]
      const gap = next === undefined || !Object.hasOwn(gapCommands, next) ? undefined : gapCommands[next]
      // Neither a gap nor an escape: the backslash stands for itself and the next character stays
      // unread.
      if (gap === undefined && (!next || !escapedCharacters.includes(next))) return run('\\')
      this.position++
      return gap === '' ? undefined : run(gap ?? next!)
    }
    if (name === 'left') return this.parseDelimiters()
    if (name === 'right' || name === 'middle') return undefined
    if (name === 'begin') return this.parseMatrixEnvironment()
    if (name === 'frac') return fraction(this.parseArgument('numerator'), this.parseArgument('denominator'))
    if (name === 'sfrac' || name === 'binom') {
      const parts = [this.parseArgument('numerator'), this.parseArgument('denominator')] as const
      if (name === 'sfrac') return fraction(...parts, 'skw')
      return delimiter('(', ')', [[fraction(...parts, 'noBar')]])
    }
    if (name === 'sqrt') return this.parseRadical()
    if (name === 'underset' || name === 'overset') {
      const limit = slot('limit', this.parseArgument('limit'))
      const base = slot('base', this.parseArgument('base'))
      return createMathNode(name === 'underset' ? 'limitLower' : 'limitUpper', [base, limit])
    }
    // `Object.hasOwn` keeps inherited names out; a plain lookup of `\constructor` would find a
    // function.
    if (Object.hasOwn(accentCommands, name)) {
      return createMathNode('accent', [slot('base', this.parseArgument('accent'))], {
        props: { char: accentCommands[name] },
      })
    }
    if (Object.hasOwn(wrappingCommands, name)) {
      const { kind, props, argument } = wrappingCommands[name]!
      return createMathNode(kind, [slot('base', this.parseArgument(argument))], { props })
    }
    if (functionCommands.includes(name)) return this.parseFunction(name)
    if (Object.hasOwn(naryCommands, name)) return this.parseNary(naryCommands[name]!)
    // The next three commands take their braces as raw text. Without braces they fall through to
    // the lines below, where an atom serves as argument.
    const isBraced = this.match(/\s*\{/y) !== null
    if (isBraced && name === 'mathop') return this.parseNary(this.readBraced())
    if (isBraced && name === 'operatorname') return this.parseFunction(this.readBraced(), false)
    if (isBraced && Object.hasOwn(textCommands, name)) {
      const { style } = textCommands[name]!
      return createMathNode('run', [], { text: this.readBraced(), props: { normalText: true }, style })
    }
    if (Object.hasOwn(styleCommands, name)) return restyled(this.parseArgument(name), styleCommands[name]!)
    if (isAlphabetCommand(name)) {
      return mapRuns(this.parseArgument(name), (node) => ({ ...node, text: inMathAlphabet(node.text ?? '', name) }))
    }
    if (name === 'operatorname' || name === 'mathop' || Object.hasOwn(textCommands, name))
      return this.parseArgument(name)
    // Known or not, the name is kept in `sourceCommand`; an unknown one also becomes the text, so
    // `\foo` shows `foo`.
    const symbol = Object.hasOwn(symbolCommands, name) ? symbolCommands[name] : undefined
    if (symbol === undefined && this.syntax === 'latex') {
      this.error('unsupported-command', `Unsupported LaTeX command \\${name}.`)
    }
    return createMathNode('run', [], { text: symbol ?? name, props: { sourceCommand: name } })
  }

  /** The text between braces as it stands, with escapes undone. */
  private readBraced(): string {
    this.skipWhitespace()
    const start = ++this.position
    let depth = 1
    while (this.position < this.text.length) {
      const character = this.text[this.position]
      // Steps over the escaped character as well, so that `\}` doesn't close.
      if (character === '\\') this.position++
      else if (character === '{') depth++
      else if (character === '}' && --depth === 0) break
      this.position++
    }
    // A backslash at the very end has pushed the position one too far: for `{a\` it is 4 with a
    // length of 3.
    this.position = Math.min(this.position, this.text.length)
    const raw = this.text.slice(start, this.position)
    if (depth > 0) this.error('missing-delimiter', "Expected '}'.")
    else this.position++
    return raw.replace(/\\(backslash(?![A-Za-z]) ?|[^A-Za-z])/g, (escape, what: string) => {
      if (what.startsWith('backslash')) return '\\'
      return escapedCharacters.includes(what) ? what : escape
    })
  }

  /** After `\left`. Without any `\right` to come, the next atom stands for itself. */
  private parseDelimiters(): MathNode | undefined {
    if (this.position > this.lastRight) return this.parseAtom()
    const beginChar = this.readDelimiter()
    const bases = [this.parseSequence('\\right')]
    let separatorChar: string | undefined
    while (this.commandAt(this.position) === 'middle') {
      this.position += '\\middle'.length
      // A delimiter node has room for one separator, so the last `\middle` decides for all gaps.
      separatorChar = this.readDelimiter()
      bases.push(this.parseSequence('\\right'))
    }
    // The sequence stops at `\middle`, `\right` or the end of the text, so this is the end. It can
    // happen when an inner `\left` has used up the last `\right`.
    if (this.commandAt(this.position) !== 'right') {
      this.error('missing-delimiter', 'Expected \\right.')
      return delimiter(beginChar, '', bases, separatorChar)
    }
    this.position += '\\right'.length
    return delimiter(beginChar, this.readDelimiter(), bases, separatorChar)
  }

  /** A dot stands for no delimiter. */
  private readDelimiter(): string {
    this.skipWhitespace()
    const token = this.match(/\\(?:[A-Za-z]+|[^])|[^]/uy)?.[0] ?? ''
    this.position += token.length
    if (token === '.') return ''
    if (token === '\\|') return '‖'
    const name = token.slice(1)
    if (!token.startsWith('\\')) return token
    return Object.hasOwn(symbolCommands, name) ? symbolCommands[name]! : name
  }

  private parseRadical(): MathNode {
    const hasDegree = this.text[this.position] === '[' && this.text.includes(']', this.position)
    if (!hasDegree) {
      return createMathNode('radical', [slot('base', this.parseArgument('radical'))], { props: { hideDegree: true } })
    }
    // For `\sqrt[3]{x}` the sequence reads `3` and eats the `]`, which leaves `{x}` for the base.
    this.position++
    const degree = createMathNode('degree', this.parseSequence(']'))
    return createMathNode('radical', [degree, slot('base', this.parseArgument('radical'))])
  }

  /** Scripts at the name belong to it, as in `\sin^2 x`. */
  private parseFunction(name: string, needsArgument = true): MathNode {
    const word = createMathNode('run', [], { text: name, props: { normalText: true } })
    const hasLimits = this.skipCommand('limits')
    const functionName = this.parseScripts(word, hasLimits)
    // An empty argument would be shown as a box that waits for a sign.
    if (!needsArgument && this.isOperandMissing()) return functionName
    const argument = this.parseArgument(`${name} argument`)
    const base = slot('base', argument.kind === 'nary' ? this.completeNary(argument) : argument)
    return createMathNode('function', [createMathNode('functionName', [functionName]), base])
  }

  /** A sum that a function is applied to has its limits and its operand itself. */
  private completeNary(sign: MathNode): MathNode {
    const node = this.parseScripts(sign)
    this.skipWhitespace()
    // The closer of the surrounding sequence isn't passed down, so it is recognized by what comes
    // next. A closing brace needs no entry: `isOperandMissing` knows it anyway.
    const closing = ([')', ']', '\\right'] as const).find((one) => this.isAt(one))
    return this.parseOperand(node, closing)
  }

  private skipCommand(name: string): boolean {
    if (this.commandAt(this.position) !== name) return false
    this.position += name.length + 1
    return true
  }

  /** Only signs have limits beside them; those of a word, such as "lim", always stand under it. */
  private parseNary(char: string): MathNode {
    // The order matters, because `skipCommand` also consumes what it finds. `\int` gets `subSup`,
    // `\int\limits` doesn't, and `\nolimits` gives it to other single signs too.
    const isBesides = this.skipCommand('nolimits') || (!this.skipCommand('limits') && integralSigns.includes(char))
    const isSign = Array.from(char).length === 1
    return createMathNode('nary', [], { props: { char, ...(isBesides && isSign && { limitLocation: 'subSup' }) } })
  }

  private parseMatrixEnvironment(): MathNode {
    this.skipWhitespace()
    const environment = this.match(/\{(matrix|aligned)\}/y)
    // Another environment leaves the word `begin`, and its braces are read as an ordinary group.
    if (!environment) {
      if (this.syntax === 'latex') this.error('unsupported-command', 'Only the matrix environment is supported.')
      return run('begin')
    }
    const name = environment[1] as EquationEnvironment
    const { rows, end, isClosed } = readEnvironment(this.text, this.position + environment[0].length, name)
    this.position = end
    if (!isClosed) this.error('missing-delimiter', `Expected \\end{${name}}.`)
    const cells = rows.map((row) =>
      row.map((cell) => {
        const { children } = new LinearMathParser(cell, this.syntax, this.depth).parse()
        return createMathNode('base', orPlaceholder(children))
      }),
    )
    if (name === 'aligned') return createMathNode('equationArray', cells.flat())
    return createMathNode(
      'matrix',
      cells.map((row) => createMathNode('matrixRow', row)),
    )
  }

  /** What a command is applied to: a group in braces or a single atom. */
  private parseArgument(name: string): MathNode {
    this.skipWhitespace()
    // These closers belong to a structure further out and stay unread: in `{x^}` the brace still
    // ends the group.
    const isClosing = this.text[this.position] === '}' || this.isAt('\\right')
    const atom = isClosing ? undefined : this.parseAtom()
    if (atom) return atom
    this.error('missing-argument', `Expected ${name}.`)
    // The empty row fills the slot, so the structure is whole despite the error.
    return createMathNode('row')
  }

  /**
   * Blanks before `_` or `^` aren't skipped here, so a script has to follow directly. The two may
   * come in either order, and a repeated one replaces the earlier: `x^2^3` keeps 3.
   */
  private parseScripts(node: MathNode, asLimits = false): MathNode {
    let lower: MathNode | undefined
    let upper: MathNode | undefined
    for (;;) {
      const character = this.text[this.position]
      if (character !== '_' && character !== '^') break
      this.position++
      if (character === '_') lower = this.parseArgument('subscript')
      else upper = this.parseArgument('superscript')
    }
    const sub = lower && scriptSlot(asLimits ? 'limit' : 'subArgument', lower)
    const sup = upper && scriptSlot(asLimits ? 'limit' : 'superArgument', upper)
    if (node.kind === 'nary') return { ...node, children: [sub, sup].filter((script) => script !== undefined) }
    if (asLimits) {
      // With both, the lower limit is the inner node and the upper one wraps it.
      const under = sub ? createMathNode('limitLower', [createMathNode('base', [node]), sub]) : node
      return sup ? createMathNode('limitUpper', [createMathNode('base', [under]), sup]) : under
    }
    const base = createMathNode('base', [node])
    if (sub && sup) return createMathNode('subSuperscript', [base, sub, sup])
    if (sub) return createMathNode('subscript', [base, sub])
    return sup ? createMathNode('superscript', [base, sup]) : node
  }

  /** Completes what stands before its operand: an n-ary operator, or scripts at an empty group. */
  private parseOperand(node: MathNode, closing: Closing | undefined): MathNode {
    if (node.kind === 'nary') return { ...node, children: [...node.children, this.parseNaryOperand(closing)] }
    if (node.kind !== 'subSuperscript') return node
    const [base, sub, sup] = node.children
    const before = base!.children[0]!
    // Only an empty group with both scripts can become scripts before a base: `{}_6^{14}C` takes
    // `C`. With nothing to take, it stays a `subSuperscript` on an empty base.
    if (before.kind !== 'row' || before.children.length || this.isOperandMissing(closing)) return node
    return createMathNode('preSubSuper', [sub!, sup!, this.parseNaryOperand(closing)])
  }

  /**
   * Skips blanks as a side effect, so the caller stands at the operand when there is one.
   */
  private isOperandMissing(closing?: Closing): boolean {
    this.skipWhitespace()
    const character = this.text[this.position]
    return character === undefined || this.isAt(closing) || character === '}' || endsOperand.includes(character)
  }

  /**
   * Takes a single atom with its scripts: `\sum_i i^2+1` sums `i^2` and leaves `+1` outside. If
   * that atom is a sum, it takes its own operand first.
   */
  private parseNaryOperand(closing: Closing | undefined): MathNode {
    const operand = this.isOperandMissing(closing) ? undefined : this.parseAtom()
    if (!operand) return createMathNode('base')
    // A chain such as `\sum\sum\sum` recurses through here and not through a sequence, so the
    // depth is counted here too.
    this.depth++
    const complete = this.parseOperand(this.parseScripts(operand), closing)
    this.depth--
    return createMathNode('base', [complete])
  }
}

function run(text: string): MathNode {
  return createMathNode('run', [], { text })
}

/**
 * A group stays a `row` in the slot, unlike in `scriptSlot`: `\frac{a}{b}` keeps its braces,
 * `x^{a}` doesn't.
 */
function slot(kind: MathSlotKind, content: MathNode): MathNode {
  return createMathNode(kind, [content])
}

/** A script in braces holds what the braces hold. */
function scriptSlot(kind: MathSlotKind, script: MathNode): MathNode {
  return createMathNode(kind, script.kind === 'row' ? script.children : [script])
}

function fraction(numerator: MathNode, denominator: MathNode, fractionType?: string): MathNode {
  const slots = [slot('numerator', numerator), slot('denominator', denominator)]
  return createMathNode('fraction', slots, fractionType ? { props: { fractionType } } : {})
}

function delimiter(
  beginChar: string,
  endChar: string,
  bases: readonly (readonly MathNode[])[],
  separatorChar?: string,
): MathNode {
  // An empty separator, from `\middle.`, is kept; the prop is absent only without `\middle`.
  const props: MathProps = { beginChar, endChar, ...(separatorChar !== undefined && { separatorChar }) }
  return createMathNode(
    'delimiter',
    bases.map((nodes) => createMathNode('base', nodes)),
    { props },
  )
}

/**
 * Copies the tree down to its runs, so the nodes passed in stay unchanged.
 */
function mapRuns(node: MathNode, change: (run: MathNode) => MathNode): MathNode {
  if (node.kind === 'run') return change(node)
  return { ...node, children: node.children.map((child) => mapRuns(child, change)) }
}

/** A bold run is bold, whatever else it was to be: no markup knows more than one of these. */
function restyled(node: MathNode, { props, style }: MathRunStyle): MathNode {
  if (!props && !style) return node
  return mapRuns(node, (leaf) => {
    // Judged after merging, so a run that was bold before loses `mathStyle` just like one that
    // becomes bold now.
    const isBold = isBoldStyle({ ...leaf.style, ...style })
    const { mathStyle, ...others } = { ...leaf.props, ...props }
    return {
      ...leaf,
      props: { ...others, ...(mathStyle !== undefined && !isBold && { mathStyle }) },
      style: { ...leaf.style, ...style },
    }
  })
}
