/*
 * Checks how formulas from web pages and mails become equations. HTML is parsed into a page, read
 * by the functions under test, and compared as TeX or as the HTML that is left. No test shares
 * state with another.
 */
import { expect, test } from 'vitest'
import { serializeMathLinear } from '@/text/equations'
import { equationOf, readPicturedEquations } from './pasted-equations'

// Each case holds the inside of a math element and the TeX expected. Where a TeX annotation can be
// read it wins over the elements, so "b" comes out and not "a"; one with a command that fails to
// parse falls back to the elements.
test.each([
  ['<msup><mi>a</mi><mn>2</mn></msup><mo>+</mo><mfrac><mn>1</mn><mn>3</mn></mfrac>', 'a^{2}+\\frac{1}{3}'],
  ['<mrow><msqrt><mi>x</mi><mo>-</mo><mn>1</mn></msqrt></mrow><msub><mi>y</mi><mi>i</mi></msub>', '\\sqrt{x-1}y_{i}'],
  ['<mover accent="true"><mi>x</mi><mo>¯</mo></mover>', '\\overline{x}'],
  ['<mrow style="text-decoration-line:overline"><mi>x</mi></mrow>', '\\overline{x}'],
  ['<munderover><mo>∏</mo><mi>i</mi><mi>n</mi></munderover><mi>a</mi>', '\\prod_{i}^{n} a'],
  ['<munder><mi>lim</mi><mi>n</mi></munder><mi>a</mi>', '\\lim_{n} a'],
  ['<munder><mi>max</mi><mi>n</mi></munder><mi>a</mi>', '\\underset{n}{max}a'],
  [
    '<mtable><mtr><mtd><mn>1</mn></mtd><mtd><mn>2</mn></mtd></mtr><mtr><mtd><mn>3</mn></mtd></mtr></mtable>',
    '\\begin{matrix}1 & 2 \\\\ 3\\end{matrix}',
  ],
  ['<mi>Δ</mi><mi>T</mi><mo>/</mo><mi>T</mi>', 'ΔT{/}T'],
  ['<mn>9</mn><mtext> </mtext><mi mathvariant="normal">m</mi><mo>/</mo><mi>s</mi>', '9\\ \\mathrm{m}{/}s'],
  [
    '<mtable columnalign="right left"><mtr><mtd><mi>a</mi></mtd><mtd><mo>=</mo><mi>b</mi></mtd></mtr><mtr><mtd></mtd><mtd><mo>=</mo><mi>c</mi></mtd></mtr></mtable>',
    '\\begin{aligned}a&=b \\\\ &=c\\end{aligned}',
  ],
  ['<semantics><mi>a</mi><annotation encoding="application/x-tex">b</annotation></semantics>', 'b'],
  [
    '<semantics><mi>a</mi><annotation encoding="application/x-tex">\\tfrac {1}{2}</annotation></semantics>',
    '\\frac{1}{2}',
  ],
  ['<semantics><mi>a</mi><annotation encoding="application/x-tex">\\ce {b}</annotation></semantics>', 'a'],
])('a formula of a web page: %s', (inner, tex) => {
  const { body } = new DOMParser().parseFromString(`<math>${inner}</math>`, 'text/html')
  const equation = equationOf(body.firstElementChild!)!
  // Compares what the parsed equation is written as, not the TeX in between: a power is first put
  // as {a}^{2} and comes back as a^{2}.
  expect(serializeMathLinear(equation, 'latex')).toBe(tex)
  // One line is no table of lines, which would keep the words around it away.
  expect(equation.children[0]!.kind === 'equationArray').toBe(tex.includes('aligned'))
})

test('a formula that a page shows as a picture comes once, as what it says', () => {
  const picture = '<img src="https://a.example/q.svg" alt="{\\displaystyle Q=vA}">'
  const math = '<math><mi>Q</mi></math>'
  // Three cases at once: a picture alone, one beside the same formula as MathML, and one whose
  // text doesn't begin with a style command.
  const { body } = new DOMParser().parseFromString(
    `<i>${picture}</i><b>${math}${picture}</b><img alt="{A}">`,
    'text/html',
  )
  readPicturedEquations(body)
  const formula = '<span data-vornhall-equation="{\\displaystyle Q=vA}">Q=vA</span>'
  // The first picture becomes a marked span, the second goes because its parent already has a math
  // element, and the third is left alone.
  expect(body.innerHTML).toBe(`<i>${formula}</i><b>${math}</b><img alt="{A}">`)
})

test('the empty copy that a mail leaves of a formula is none', () => {
  const formula = (text: string) => `<span data-vornhall-equation="a^{2}">${text}</span>`
  const { body } = new DOMParser().parseFromString(formula('a²') + formula('<br>'), 'text/html')
  // Both carry the same TeX in their attribute. The second holds only a line break and so has no
  // text, which rules it out before the attribute is parsed.
  expect([...body.children].map((element) => equationOf(element) !== undefined)).toEqual([true, false])
})
