/*
 * Computes the formula of a cell from its text. evaluateFormula has the text cut into tokens and
 * parsed into a tree, which is kept by the text, and evaluates that tree with the caller's scope,
 * which supplies other cells, the size of the text and the power function. Units are converted
 * while parsing, so evaluation sees plain inches and radians. What can't be read or computed
 * throws, and within a formula only IFERROR and ISERROR catch that.
 */
import { hexColor } from './theme'

/**
 * Formulas of cells, as far as positions and sizes need them. Lengths are inches, angles radians. What can't be
 * computed (texts that need fonts, functions of the program) throws `Unknown`, and the stored value counts.
 */
export type FormulaValue = number | string | boolean | Point

/**
 * Made by PNT and taken apart by PNTX and PNTY; where a number is wanted, `x` counts.
 */
interface Point {
  readonly x: number
  readonly y: number
}

export class Unknown extends Error {}

/** How much room the shape's text takes, in inches, with its margins. */
export interface TextSize {
  width(most?: number): number
  /** Broken into lines of this width. */
  height(width: number): number
}

export interface FormulaScope {
  /** Where it is known. */
  readonly text?: TextSize
  /** The value of another cell, such as "Width", "Geometry1.X1" or "Sheet.5!PinX". */
  reference(name: string): FormulaValue
  /** The host's power function, which is the same on every machine. */
  power(base: number, exponent: number): number
}

/**
 * Holds nothing about the shape it came from, so one tree serves all cells with the same formula.
 */
type Node =
  | { readonly kind: 'value'; readonly value: FormulaValue }
  | { readonly kind: 'reference'; readonly name: string }
  | { readonly kind: 'call'; readonly name: string; readonly parts: readonly Node[] }

/**
 * Factors by which a number before the unit is multiplied: 2 CM is 2 / 2.54, about 0.787 inches,
 * and 50% is 0.5. Units that change nothing are listed too, as an unknown word after a number
 * makes the formula unreadable.
 */
const UNITS: Readonly<Record<string, number>> = {
  IN: 1,
  IN_F: 1,
  FT: 12,
  F_I: 12,
  YD: 36,
  MI: 63_360,
  PT: 1 / 72,
  PC: 1 / 6,
  P: 1 / 6,
  DID: 0.0148,
  CICERO: 0.1776,
  MM: 1 / 25.4,
  CM: 1 / 2.54,
  M: 1 / 0.0254,
  KM: 1000 / 0.0254,
  DEG: Math.PI / 180,
  RAD: 1,
  DL: 1,
  DP: 1,
  DT: 1,
  PNT: 1,
  NUM: 1,
  BOOL: 1,
  PER: 0.01,
  '%': 0.01,
}

/**
 * Matches a quoted text, a number, a name with its index and sheet, or an operator. Operators of
 * two characters come before single ones, or "<=" would fall into two tokens.
 */
const TOKEN =
  /\s*(?:("(?:[^"]|"")*")|((?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?)|((?:'[^']*'|[A-Za-z_][\w.]*|Sheet\.\d+)(?:\[[^\]]*\])?(?:![A-Za-z_][\w.]*)?)|(<=|>=|<>|[-+*/^&=<>(),%]))/y

const LONGEST = 16_384

function tokenize(text: string): string[] {
  if (text.length > LONGEST) throw new Unknown('The formula is too long')
  const tokens: string[] = []
  // The expression is shared and remembers where the last formula ended.
  TOKEN.lastIndex = 0
  // Spaces at the end belong to no token and would otherwise count as an error.
  while (TOKEN.lastIndex < text.trimEnd().length) {
    const match = TOKEN.exec(text)
    if (!match) throw new Unknown(text)
    tokens.push(match[0].trim())
  }
  return tokens
}

/** From the loosest to the tightest. */
const OPERATORS: readonly (readonly string[])[] = [
  ['=', '<>', '<', '>', '<=', '>='],
  ['&'],
  ['+', '-'],
  ['*', '/'],
  ['^'],
]

/**
 * Recursive descent: each function takes its tokens from `at` onwards and leaves `at` behind the
 * last one it used.
 */
function parse(text: string): Node {
  const tokens = tokenize(text)
  let at = 0
  let depth = 0
  const operation = (level: number): Node => {
    if (level === OPERATORS.length) return operand()
    let left = operation(level + 1)
    // Repeats on the same level, so equal operators group from the left: 8-3-2 is (8-3)-2, which
    // is 3.
    while (OPERATORS[level]!.includes(tokens[at] ?? '')) {
      const name = tokens[at++]!
      left = { kind: 'call', name, parts: [left, operation(level + 1)] }
    }
    return left
  }
  const operand = (): Node => {
    // Counts operands that are still open, through parentheses, signs and calls, to end with
    // Unknown before the stack overflows.
    if (++depth > 256) throw new Unknown('The formula is nested too deeply')
    const token = tokens[at++]
    let node: Node
    if (token === undefined) throw new Unknown(text)
    if (token === '-' || token === '+') {
      // A sign takes the next operand alone and so binds tighter than any operator: -2^2 is
      // (-2)^2, which is 4.
      const part = operand()
      node = token === '-' ? { kind: 'call', name: 'NEGATE', parts: [part] } : part
    } else if (token === '(') {
      node = operation(0)
      if (tokens[at++] !== ')') throw new Unknown(text)
    } else if (token.startsWith('"')) node = { kind: 'value', value: token.slice(1, -1).replaceAll('""', '"') }
    else if (/^[\d.]/.test(token)) node = number(Number(token))
    else if (tokens[at] === '(') {
      at++
      node = { kind: 'call', name: token.toUpperCase(), parts: list() }
    } else if (/^(TRUE|FALSE)$/i.test(token)) node = { kind: 'value', value: /^t/i.test(token) }
    else if (/^[A-Za-z_']/.test(token)) node = { kind: 'reference', name: token }
    else throw new Unknown(text)
    depth--
    return node
  }
  const number = (value: number): Node => {
    const unit = UNITS[(tokens[at] ?? '').toUpperCase()]
    // DEG and RAD are functions as well as units; with a parenthesis behind it, the word isn't
    // taken as a unit.
    if (unit === undefined || tokens[at + 1] === '(') return { kind: 'value', value }
    at++
    return { kind: 'value', value: value * unit }
  }
  const list = (): Node[] => {
    const parts: Node[] = []
    if (tokens[at] === ')') {
      at++
      return parts
    }
    for (;;) {
      // An argument left out counts as 0, so IF(A,,2) gives 0 when A is true.
      parts.push(tokens[at] === ',' || tokens[at] === ')' ? { kind: 'value', value: 0 } : operation(0))
      const next = tokens[at++]
      if (next === ')') return parts
      if (next !== ',') throw new Unknown(text)
    }
  }
  const node = operation(0)
  // Tokens left over, as in "1 2", mean that the formula wasn't understood as a whole.
  if (at < tokens.length) throw new Unknown(text)
  return node
}

/**
 * Trees by the text of the formula; undefined marks a text that couldn't be parsed.
 */
const parsed = new Map<string, Node | undefined>()

export function evaluateFormula(text: string, scope: FormulaScope): FormulaValue {
  let node = parsed.get(text)
  if (!node) {
    if (parsed.has(text)) throw new Unknown(text)
    if (parsed.size > 20_000) parsed.clear()
    // Stored before parsing: if parse throws, the mark remains, and the next call fails at once
    // without parsing again.
    parsed.set(text, undefined)
    parsed.set(text, (node = parse(text)))
  }
  return evaluate(node, scope)
}

/**
 * True is 1, an empty text 0 and "5" is 5, while a text such as "abc" throws.
 */
export function toNumber(value: FormulaValue): number {
  if (typeof value === 'object') return value.x
  const number = Number(value)
  if (!Number.isFinite(number)) throw new Unknown(`${String(value)} is no number`)
  return number
}

/**
 * Of texts only "true" counts, in any case; "1" as a text is false.
 */
const isTrue = (value: FormulaValue) => (typeof value === 'string' ? /^true$/i.test(value) : toNumber(value) !== 0)

function evaluate(node: Node, scope: FormulaScope): FormulaValue {
  if (node.kind === 'value') return node.value
  if (node.kind === 'reference') return scope.reference(node.name)
  const { name, parts } = node
  // Only the chosen branch is evaluated, so the other may be impossible to compute. If the chosen
  // one is missing, the condition's own value is the result: IF(1>2,5) gives false.
  if (name === 'IF') return evaluate(parts[isTrue(evaluate(parts[0]!, scope)) ? 1 : 2] ?? parts[0]!, scope)
  // Has to come before the arguments are evaluated below, or their error would leave the function
  // uncaught.
  if (name === 'IFERROR' || name === 'ISERROR') {
    try {
      const value = evaluate(parts[0]!, scope)
      return name === 'ISERROR' ? false : value
    } catch {
      return name === 'ISERROR' ? true : evaluate(parts[1]!, scope)
    }
  }
  if (name === 'TEXTWIDTH' || name === 'TEXTHEIGHT') {
    const [text, width] = parts
    // The text is recognised by its name and not looked up, as only its size is wanted. Without a
    // width it breaks only where breaks were typed.
    if (!scope.text || text?.kind !== 'reference' || text.name !== 'TheText') throw new Unknown(`${name} needs fonts`)
    const room = width && toNumber(evaluate(width, scope))
    return name === 'TEXTWIDTH' ? scope.text.width(room) : scope.text.height(room ?? Infinity)
  }
  const values = parts.map((part) => evaluate(part, scope))
  const run = functions[name]
  if (!run) throw new Unknown(`${name} can't be computed`)
  return run(values, scope)
}

/**
 * Wraps a function of numbers: arguments are converted first, and a result such as 1/0 or the root
 * of -1 throws instead of spreading to other cells.
 */
const numeric =
  (run: (...numbers: number[]) => number) =>
  (values: readonly FormulaValue[]): number => {
    const result = run(...values.map(toNumber))
    if (!Number.isFinite(result)) throw new Unknown('The result is no number')
    return result
  }

/**
 * Two texts are compared exactly, with their case. Anything else is compared as numbers, where
 * differences under 1e-9 count as equal: 0.1+0.2 = 0.3 is true.
 */
const compared = (run: (order: number) => boolean) => (values: readonly FormulaValue[]) => {
  const [a, b] = values as [FormulaValue, FormulaValue]
  if (typeof a === 'string' && typeof b === 'string') return run(a === b ? 0 : a < b ? -1 : 1)
  const difference = toNumber(a) - toNumber(b)
  return run(Math.abs(difference) < 1e-9 ? 0 : difference)
}

/**
 * `| 0` drops decimals and keeps 32 bits with a sign: 3.7 becomes 3.
 */
const bits = (run: (a: number, b: number) => number) => numeric((a = 0, b = 0) => run(a | 0, b | 0))

const functions: Readonly<Record<string, (values: readonly FormulaValue[], scope: FormulaScope) => FormulaValue>> = {
  '+': numeric((a, b) => a! + b!),
  '-': numeric((a, b) => a! - b!),
  '*': numeric((a, b) => a! * b!),
  '/': numeric((a, b) => a! / b!),
  '^': (values, { power }) => {
    const [base, exponent] = [toNumber(values[0]!), toNumber(values[1]!)]
    // A square needs no call to the host.
    return exponent === 2 ? base * base : power(base, exponent)
  },
  '&': (values) => values.map(String).join(''),
  '=': compared((order) => order === 0),
  '<>': compared((order) => order !== 0),
  '<': compared((order) => order < 0),
  '>': compared((order) => order > 0),
  '<=': compared((order) => order <= 0),
  '>=': compared((order) => order >= 0),
  NEGATE: numeric((a) => -a!),
  AND: (values) => values.every(isTrue),
  OR: (values) => values.some(isTrue),
  NOT: ([value]) => !isTrue(value!),
  MIN: numeric(Math.min),
  MAX: numeric(Math.max),
  SUM: numeric((...all) => all.reduce((sum, one) => sum + one, 0)),
  ABS: numeric((a) => Math.abs(a!)),
  SQRT: numeric((a) => Math.sqrt(a!)),
  INT: numeric((a) => Math.floor(a! + 1e-12)),
  TRUNC: numeric((a) => Math.trunc(a!)),
  ROUND: numeric((a, digits = 0) => Math.round(a! * 10 ** digits) / 10 ** digits),
  CEILING: numeric((a, step = 1) => Math.ceil(a! / step - 1e-12) * step),
  FLOOR: numeric((a, step = 1) => Math.floor(a! / step + 1e-12) * step),
  MODULUS: numeric((a, b) => a! - b! * Math.floor(a! / b!)),
  SIGN: numeric((a) => Math.sign(a!)),
  BOUND: numeric((value, kind = 0, ignores = 0, low = 0, high = 0) =>
    ignores || kind ? value! : Math.min(Math.max(value!, low), high),
  ),
  SIN: numeric((a) => Math.sin(a!)),
  COS: numeric((a) => Math.cos(a!)),
  TAN: numeric((a) => Math.tan(a!)),
  ATAN: numeric((a) => Math.atan(a!)),
  ATAN2: numeric((y, x) => Math.atan2(y!, x!)),
  PI: () => Math.PI,
  ANG360: numeric((a) => a! - 2 * Math.PI * Math.floor(a! / (2 * Math.PI))),
  DEG: numeric((a) => (a! * 180) / Math.PI),
  RAD: numeric((a) => a!),
  BITAND: bits((a, b) => a & b),
  BITOR: bits((a, b) => a | b),
  BITXOR: bits((a, b) => a ^ b),
  BITNOT: bits((a) => ~a),
  // Counts from 0: INDEX(1,"a;b;c") is b. Beyond the list the result is an empty text.
  INDEX: ([index, list, separator = ';']) => String(list).split(String(separator))[toNumber(index!)] ?? '',
  STRSAME: ([a, b, ignoresCase]) =>
    ignoresCase && isTrue(ignoresCase) ? String(a).toLowerCase() === String(b).toLowerCase() : String(a) === String(b),
  // This and the next three hand on their first argument; the rest of what is written in them
  // doesn't affect the value.
  GUARD: ([value]) => value!,
  THEMEGUARD: ([value]) => value!,
  SETATREF: ([value]) => value!,
  SETATREFEXPR: ([value = 0]) => value,
  RGB: ([red, green, blue]) => hexColor([red, green, blue].map((value) => toNumber(value!) / 255)),
  /** From 0, black, to 240, white. */
  LUM([color]) {
    // Half the sum of the strongest and the weakest channel, scaled to 240: #ff0000 gives 255 /
    // 510 * 240, which is 120.
    const digits = /^#([\da-f]{6})$/i.exec(String(color))?.[1]
    if (!digits) throw new Unknown(`${String(color)} is no colour`)
    const channels = [0, 2, 4].map((start) => parseInt(digits.slice(start, start + 2), 16))
    return ((Math.max(...channels) + Math.min(...channels)) / 510) * 240
  },
  PNT: ([x, y]) => ({ x: toNumber(x!), y: toNumber(y!) }),
  PNTX: ([point]) => toNumber(point!),
  // A plain number has no second coordinate, so it gives 0, while PNTX gives the number itself.
  PNTY: ([point]) => (typeof point === 'object' ? point.y : 0),
  /** The angle of an elliptical arc's axis, and how much longer that axis is, after the shape was stretched. */
  _ELLIPSE_THETA: ([theta, ratio, oldWidth, oldHeight, width, height]) =>
    stretchedEllipse([theta, ratio, oldWidth, oldHeight, width, height].map((value) => toNumber(value!))).angle,
  _ELLIPSE_ECC: ([theta, ratio, oldWidth, oldHeight, width, height]) =>
    stretchedEllipse([theta, ratio, oldWidth, oldHeight, width, height].map((value) => toNumber(value!))).ratio,
}

/** What an ellipse with this axis angle and ratio becomes when its plane is stretched. */
export function stretchedEllipse(values: readonly number[]): { readonly angle: number; readonly ratio: number } {
  const [angle, ratio, oldWidth, oldHeight, width, height] = values as [number, number, number, number, number, number]
  // An old side of 0 can't be divided by and counts as not stretched.
  const [sx, sy] = [oldWidth ? width / oldWidth : 1, oldHeight ? height / oldHeight : 1]
  // Stretched alike both ways, an ellipse keeps its angle and ratio.
  if (Math.abs(sx - sy) < 1e-12) return { angle, ratio }
  // The images of both axes are conjugate radii; the new axes follow from them.
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  // The half axes, `ratio` long and 1 long, after stretching. With angle 0, ratio 1 and the width
  // doubled, p is (2, 0) and q is (0, 1), which leads to angle 0 and ratio 2.
  const [px, py, qx, qy] = [ratio * cos * sx, ratio * sin * sy, -sin * sx, cos * sy]
  // The parameter at which the point p cos t + q sin t lies farthest from the centre. Both signs
  // go to atan2, so this is the longest radius and not the shortest, which lies a quarter turn on.
  const turn = Math.atan2(2 * (px * qx + py * qy), px * px + py * py - qx * qx - qy * qy) / 2
  const axis = (t: number) => [px * Math.cos(t) + qx * Math.sin(t), py * Math.cos(t) + qy * Math.sin(t)] as const
  const [major, minor] = [axis(turn), axis(turn + Math.PI / 2)]
  // A quotient of 0 or NaN falls back to 1, the ratio of a circle.
  return { angle: Math.atan2(major[1], major[0]), ratio: Math.hypot(...major) / Math.hypot(...minor) || 1 }
}
