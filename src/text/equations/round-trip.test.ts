import { describe, expect, it, test } from 'vitest'
import { mathCompatibility, mathFormulaKey, normalizeMathAst } from './formula'
import { type MathSyntax, parseMathLinear } from './linear-parser'
import { serializeMathLinear } from './linear-writer'
import { createMathNode, createMathRoot, type MathAst } from './math-ast'
import { exportMathAstOmml } from './omml-export'
import { importOmmlMathAst } from './omml-import'

const read = (text: string, syntax?: MathSyntax) => parseMathLinear({ text, syntax, multiline: 'equationArray' }).root

test.each([
  ['a/b', 'a/b', '\\frac{a}{b}'],
  ['(a+b)/{2c}', '(a+b)/{2c}', '\\frac{(a+b)}{2c}'],
  ['\\alpha x(\\alpha x)', 'αx(αx)', '\\alpha x(\\alpha x)'],
  ['\\sqrt[3]{x}', '\\sqrt[3]{x}', '\\sqrt[3]{x}'],
  ['\\left[x\\right]', '\\left[x\\right]', '\\left[x\\right]'],
  ['\\left⟨x\\right⟩', '\\left⟨x\\right⟩', '\\left\\langle x\\right\\rangle'],
  ['\\sum_{i=1}^n i', '\\sum_{i=1}^{n} i', '\\sum_{i=1}^{n} i'],
  ['\\int\\limits_a f', '\\int\\limits_{a} f', '\\int\\limits_{a} f'],
  ['1 2/3', '1 2/3', '1\\frac{2}{3}'],
  ['[0,1)', '[0,1)', '[0,1)'],
  [
    '\\begin{matrix}a&b\\\\c&d\\end{matrix}',
    '\\begin{matrix}a & b \\\\ c & d\\end{matrix}',
    '\\begin{matrix}a & b \\\\ c & d\\end{matrix}',
  ],
  ['x&=1\ny&=2', 'x&=1\ny&=2', '\\begin{aligned}x&=1 \\\\ y&=2\\end{aligned}'],
  ['\\text{50% of }x\\ ', '\\text{50\\% of }x\\space', '\\text{50\\% of }x\\space'],
])('%s is written as %s and as LaTeX %s', (text, unicodeMath, latex) => {
  expect([serializeMathLinear(read(text)), serializeMathLinear(read(text), 'latex')]).toEqual([unicodeMath, latex])
})

/** Whether the formula comes back from both kinds of text and from the markup, and its text doesn't grow with each turn. */
function expectLossless(root: MathAst, text: string): void {
  const formula = mathFormulaKey(root)
  for (const syntax of ['unicodeMath', 'latex'] as const) {
    const written = serializeMathLinear(root, syntax)
    const again = read(written, syntax)
    expect([text, syntax, mathFormulaKey(again)]).toEqual([text, syntax, formula])
    const settled = serializeMathLinear(again, syntax)
    expect([text, serializeMathLinear(read(settled, syntax), syntax)]).toEqual([text, settled])
  }
  expect([text, 'normal', mathFormulaKey(normalizeMathAst(root))]).toEqual([text, 'normal', formula])
  const imported = importOmmlMathAst(exportMathAstOmml(root))
  expect([text, 'OMML', mathFormulaKey(imported.root)]).toEqual([text, 'OMML', formula])
  expect([text, imported.compatibility.level]).toEqual([text, 'supported'])
}

it('loses nothing of what people type', () => {
  const parts = String.raw`a|x|1|2.5| |\ |+|=|,|.|/|^|_|{|}|(|)|[|]|&|\\|\|\{|{}|𝑥|\frac|\sqrt|\sqrt[|\sum|\int|\lim|\hat|\bar|\sin|\max|\alpha|\foo|\,|\quad|\left(|\right)|\left[|\right]|\middle;|\text{a b}|\mathrm|\mathbf|\mathbb|\begin{matrix}|\end{matrix}|\begin{aligned}|\end{aligned}|\underset|\limits|\nolimits|\operatorname|\overbrace|\binom|\mathop{X}|\boxed|\phantom`
  const choices = parts.split('|')
  let state = 23
  const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below
  for (let i = 0; i < 1500; i++) {
    const text = Array.from({ length: 1 + random(12) }, () => choices[random(choices.length)]).join('')
    expectLossless(parseMathLinear({ text }).root, text)
  }
})

describe('compatibility', () => {
  it('warns of what linear text cannot say', () => {
    const struck = createMathNode('borderBox', [createMathNode('base')], { props: { strikeHorizontal: true } })
    expect(mathCompatibility(createMathRoot([struck])).level).toBe('opaque')
  })
})
