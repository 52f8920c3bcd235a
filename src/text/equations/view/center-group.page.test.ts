/*
 * Checks in a real page how `splitCenterGroupMath` divides equations and how high brackets are
 * drawn.
 */
import { expect, it } from 'vitest'
import { parseMathLinear, renderMathAstMathMl } from '..'
import { splitCenterGroupMath } from '.'

/**
 * The element comes back detached but keeps its content, so a test that measures must attach it
 * again.
 */
function show(text: string): HTMLElement {
  const element = document.createElement('span')
  element.innerHTML = renderMathAstMathMl(parseMathLinear({ text }).root)
  document.body.append(element)
  splitCenterGroupMath(element)
  element.remove()
  return element
}

it('stacks the sides of an equation, and leaves everything else alone', () => {
  expect(Array.from(show('a=b+c').children, (side) => side.textContent)).toEqual(['a', '=b+c'])
  // Here the sign is the first part, at index 0, so there is no left side to split off.
  expect(Array.from(show('=b').children, (side) => side.textContent)).toEqual(['=b'])
})

it('draws brackets as high as what they hold', async () => {
  const equations = [show('[x]'), show('\\left[\\begin{matrix}a\\\\b\\\\c\\end{matrix}\\right]')]
  document.body.append(...equations)
  // Heights depend on the font, so it must be there before measuring.
  await document.fonts.load('16px "STIX Two Math"', '∑')
  const [low, high] = equations.map((equation) => equation.querySelector('mo')!.getBoundingClientRect().height)
  for (const equation of equations) equation.remove()
  expect(high).toBeGreaterThan(2 * low!)
})
