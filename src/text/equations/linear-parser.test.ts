/*
 * Checks the parser by writing its trees out as short strings and comparing these with expected
 * ones. `outline` does the writing and `parse` adds the errors as offset and message, so a table
 * row is an input with its outcome. One table holds input that is read without complaint, the
 * other input that is wrong and still gives a tree. Separate tests cover unknown commands, plain
 * text, splitting into lines and very deep nesting.
 */
import { describe, expect, it, test } from 'vitest'
import { parseMathLinear } from './linear-parser'
import type { MathAst, MathNode } from './math-ast'

/** A tree as text: `kind{props}(children)`, runs as they read. */
function outline(node: MathAst | MathNode): string {
  const { sourceCommand: _, ...props } = node.props ?? {}
  // An empty run reads `□`, which tells a placeholder from a slot without content, written
  // `base()`. A single prop on a run is left out, so the name in `\sin x` reads just `sin`.
  if (node.kind === 'run') return (node.text || '□') + (Object.keys(props).length > 1 ? JSON.stringify(props) : '')
  const shown = Object.values(props).filter((value) => value !== undefined)
  // Only the values of props appear, in their order: `{[,,|}` is a left `[`, an empty right side
  // and the separator `|`.
  return `${node.kind}${shown.length ? `{${shown.join()}}` : ''}(${node.children.map(outline).join(' ')})`
}

/**
 * Unlike the parser, this takes LaTeX by default, so unknown commands count as errors.
 */
const parse = (text: string, syntax: 'latex' | 'unicodeMath' = 'latex') => {
  const { root, errors } = parseMathLinear({ text, syntax })
  return {
    tree: root.children.map(outline).join(' '),
    errors: errors.map(({ offset, message }) => `${offset} ${message}`),
  }
}

// Binding and blanks matter here: `x^2/3` has the whole power as numerator, `a/b^2` divides by `b`
// alone, and in `x ^2` the blank cuts the exponent off.
test.each([
  ['', ''],
  ['a/b', 'fraction(numerator(a) denominator(b))'],
  ['/b', '/ b'],
  ['x^2/3', 'fraction(numerator(superscript(base(x) superArgument(2))) denominator(3))'],
  ['a/b^2', 'fraction(numerator(a) denominator(b)) ^ 2'],
  ['(a+b)/c', 'fraction(numerator(delimiter{(,)}(base(a + b))) denominator(c))'],
  ['\\frac{a}{b}', 'fraction(numerator(row(a)) denominator(row(b)))'],
  ['x^2_1', 'subSuperscript(base(x) subArgument(1) superArgument(2))'],
  ['x^2^3', 'superscript(base(x) superArgument(3))'],
  ['x ^2', 'x ^ 2'],
  ['3.14 1,000', '3.14 1,000'],
  ['x_1,y_2.', 'subscript(base(x) subArgument(1)) , subscript(base(y) subArgument(2)) .'],
  ['𝑥', '𝑥'],
  ['\\alpha', 'α'],
  ['\\left(x\\right)', 'delimiter{(,)}(base(x))'],
  ['\\left[a\\middle|b\\right.', 'delimiter{[,,|}(base(a) base(b))'],
  ['\\{x\\}', '{ x }'],
  ['x\\,y\\!z\\quad w', 'x \u2009 y z \u2003 w'],
  ['\\sqrt x', 'radical{true}(base(x))'],
  ['\\sqrt[3]{x}', 'radical(degree(3) base(row(x)))'],
  ['\\sum_{i=1}^{n} i^2', 'nary{∑}(subArgument(i = 1) superArgument(n) base(superscript(base(i) superArgument(2))))'],
  ['\\sum_i\\sum_j a+b', 'nary{∑}(subArgument(i) base(nary{∑}(subArgument(j) base(a)))) + b'],
  ['\\int_a^b f(x)', 'nary{∫,subSup}(subArgument(a) superArgument(b) base(f)) delimiter{(,)}(base(x))'],
  ['\\hat x\\underline{y}', 'accent{\u0302}(base(x)) bar{bottom}(base(row(y)))'],
  ['\\sin^2 x', 'function(functionName(superscript(base(sin) superArgument(2))) base(x))'],
  ['(\\ln\\sum_i a)', 'delimiter{(,)}(base(function(functionName(ln) base(nary{∑}(subArgument(i) base(a))))))'],
  ['{}_6^{14}C', 'preSubSuper(subArgument(6) superArgument(14) base(C))'],
  ['\\mathbb{R}', 'row(ℝ)'],
  ['\\begin{matrix}a&b\\\\c&\\end{matrix}', 'matrix(matrixRow(base(a) base(b)) matrixRow(base(c) base(□)))'],
  [
    '\\begin{matrix}{\\begin{matrix}a&b\\end{matrix}}\\end{matrix}',
    'matrix(matrixRow(base(row(matrix(matrixRow(base(a) base(b)))))))',
  ],
])('%s gives %s', (text, tree) => {
  expect(parse(text)).toEqual({ tree, errors: [] })
})

// The number is where the parser stood when it noticed: for `\foo` that is behind the command, at
// 4.
test.each([
  ['{x', 'row(x)', "2 Expected '}'."],
  ['x}', 'x', '1 Unexpected closing brace.'],
  ['x^', 'superscript(base(x) superArgument())', '2 Expected superscript.'],
  ['{x^}', 'row(superscript(base(x) superArgument()))', '3 Expected superscript.'],
  ['\\frac{a}', 'fraction(numerator(row(a)) denominator(row()))', '8 Expected denominator.'],
  ['\\sin', 'function(functionName(sin) base(row()))', '4 Expected sin argument.'],
  ['\\foo', 'foo', '4 Unsupported LaTeX command \\foo.'],
  ['\\begin{pmatrix}', 'begin row(p m a t r i x)', '6 Only the matrix environment is supported.'],
  ['\\begin{matrix}a', 'matrix(matrixRow(base(a)))', '15 Expected \\end{matrix}.'],
  ['\\left(x\\middle', 'delimiter{(,)}(base(x))', "14 Expected ')'."],
])('%s still gives %s, and says %s', (text, tree, error) => {
  expect(parse(text)).toEqual({ tree, errors: [error] })
})

it('lets unknown commands pass in its own syntax', () => {
  expect(parse('\\foo', 'unicodeMath')).toEqual({ tree: 'foo', errors: [] })
})

it('keeps plain text with its blanks', () => {
  const [run] = parseMathLinear({ text: '\\text{if \\{x\\} }' }).root.children
  expect(run).toMatchObject({ kind: 'run', text: 'if {x} ', props: { normalText: true } })
})

describe('lines', () => {
  const lines = (text: string) => {
    const { root, errors } = parseMathLinear({ text, multiline: 'equationArray' })
    return [outline(root.children[0]!), ...errors.map((error) => error.offset)]
  }
  it('end where nothing is open', () => {
    // The line end `\r\n` counts as one, so the stray brace is at 5, though it is the seventh unit
    // of the input.
    expect(lines('x=1\r\ny}')).toEqual(['equationArray(base(x = 1) base(y))', 5])
    expect(lines('')).toEqual(['equationArray(base(□))'])
    // Line ends inside braces, parentheses or a pair of `\left` and `\right` don't split, and the
    // escaped brace opens nothing.
    expect(lines('{a\nb}\n(c\nd)\n\\left[e\n\\right)\n\\{')).toEqual([
      'equationArray(base(row(a b)) base(delimiter{(,)}(base(c d))) base(delimiter{[,)}(base(e))) base({))',
    ])
  })
})

it('reads bottomless nesting without falling into it', () => {
  for (const part of ['{', '(', '\\sqrt', '\\sum', '\\left(', '\\frac{', '\\begin{matrix}{', 'x^']) {
    // The `\right)` at the end makes `\left(` take the path for real delimiters; without it they
    // would be read as plain parentheses.
    expect(parseMathLinear({ text: `${part.repeat(20_000)}\\right)` }).root.children.length).toBeGreaterThan(0)
  }
})
