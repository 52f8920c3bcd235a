import { expect, test } from 'vitest'
import { serializeMathLinear } from '@/text/equations'
import { equationOf } from './pasted-equations'

test.each([
  ['<msup><mi>a</mi><mn>2</mn></msup><mo>+</mo><mfrac><mn>1</mn><mn>3</mn></mfrac>', 'a^{2}+\\frac{1}{3}'],
  ['<mrow><msqrt><mi>x</mi><mo>-</mo><mn>1</mn></msqrt></mrow><msub><mi>y</mi><mi>i</mi></msub>', '\\sqrt{x-1}y_{i}'],
  ['<semantics><mi>a</mi><annotation encoding="application/x-tex">b</annotation></semantics>', 'b'],
])('a formula of a web page: %s', (inner, tex) => {
  const { body } = new DOMParser().parseFromString(`<math>${inner}</math>`, 'text/html')
  const equation = equationOf(body.firstElementChild!)!
  expect(serializeMathLinear(equation, 'latex')).toBe(tex)
  // One line is no table of lines, which would keep the words around it away.
  expect(equation.children[0]!.kind).not.toBe('equationArray')
})
