/*
 * Checks equation editing by playing keys and comparing the linear text of the resulting tree.
 * Each editing function takes a root and a caret and returns the next state, so type can chain
 * them from an empty equation without anything shared between cases. Further tests cover
 * templates, which are put around an equation or at the caret, and finding the caret's place again
 * after an undo.
 */
import { expect, test } from 'vitest'
import {
  applyMathOperatorKey,
  deleteMathBackward,
  deleteMathForward,
  finishTypedMath,
  insertEquationTemplate,
  insertMathText,
  isMathOperatorKey,
  keptMathCaret,
  type MathEdit,
  moveMathCaret,
  moveMathCaretByLine,
  nextMathPlaceholder,
  wrapInEquationTemplate,
} from './editing'
import { createMathRoot } from './math-ast'
import { serializeMathLinear } from './linear-writer'

/** Keys: characters, "→", "←", "↓" and "↑", "⇥" and "⇤" for Tab, "⌫", "⌦", and "␣" for a space that builds up. */
function type(keys: string): MathEdit {
  let edit: MathEdit = { root: createMathRoot([]), caret: { slot: [], at: 0 } }
  // Goes by code points, so a letter beyond the first plane, such as 𝛼, is one key and not two
  // halves.
  for (const key of keys) {
    const { root, caret } = edit
    if (key === '→' || key === '←') edit = { root, caret: moveMathCaret(root, caret, key === '→' ? 1 : -1) }
    else if (key === '↓' || key === '↑') {
      // With no line in that direction there is no new caret, and the old one stays.
      edit = { root, caret: moveMathCaretByLine(root, caret, key === '↓' ? 1 : -1) ?? caret }
    } else if (key === '⇥' || key === '⇤')
      edit = { root, caret: nextMathPlaceholder(root, caret, key === '⇥' ? 1 : -1) }
    else if (key === '⌫') edit = deleteMathBackward(root, caret)
    else if (key === '⌦') edit = deleteMathForward(root, caret)
    else if (key === '␣') edit = finishTypedMath(root, caret)
    else if (isMathOperatorKey(key)) edit = applyMathOperatorKey(root, caret, key)
    else edit = insertMathText(root, caret, key)
  }
  return edit
}

// Many rows turn on how far a sign reaches. In "x=a+2b/c+1" the slash takes "2b" back to the plus,
// and the next plus leaves the denominator. A minus directly behind "^" stays in the exponent, as
// in "e^-x+1". A script gone back into keeps its signs: in "x^2→+1←←←+a" the arrows pass the 1 and
// the plus and enter the exponent, so "+a" lands there. Brackets typed around a whole denominator
// or script vanish, but those of a function's operand stay.
test.each([
  ['a fraction, and what follows it', 'x=a+2b/c+1', 'x=a+{2b}/c+1'],
  ['a fraction of what is in brackets', '1-(a+b)/c', '1-{a+b}/c'],
  ['a bracket behind the script that stands in it', 's/(n_1)+2', 's/{n_{1}}+2'],
  ['what follows a denominator in brackets', '1/(r+1)(s)+2', '1/{r+1}(s)+2'],
  ['what follows a space', 'a/b^2␣+c', 'a/{b^{2}}+c'],
  ['a space within brackets', 'a/(b_1␣+␣c)+d', 'a/{b_{1}+c}+d'],
  ['a fraction of brackets with a script inside', '1-((n_1)+2)/c', '1-{(n_{1})+2}/c'],
  ['a bracket that closes nothing where it stands', 'x_1)', 'x_{1)}'],
  ['nothing of a sign without an operand', '/x', 'x'],
  ['a power', 'x^2→+y', 'x^{2}+y'],
  ['a fraction of a power', 'x^2→/y', '{x^{2}}/y'],
  ['the slots in their order', 'a/b⇤⇤c', '{ac}/b'],
  ['what was forgotten inside', 'a/b←←x', '{ax}/b'],
  ['above and below the line', 'a/b↑c↓d', '{ac}/{bd}'],
  ['below the line from a power above it', 'a/b↑^2↓↓c', '{a^{2}}/{bc}'],
  ['characters beyond the first plane', '𝛼𝛽←𝛾', '𝛼𝛾𝛽'],
  ['less of a text', 'abc⌫←⌫', 'b'],
  ['no structure once it is empty', 'a/⌫⌫⌫b', 'b'],
  ['less forwards', 'abc←←⌦', 'ac'],
  ['a root from its name', '\\sqrt(x)␣+1', '\\sqrt{x}+1'],
  ['a letter from its name', '\\alpha␣', 'α'],
  ['functions above and below the line', 'tan␣x␣/tan␣t␣=cos␣φ', '\\tan{x}/\\tan{t}=\\cos{φ}'],
  ['a function within brackets', 'y=asin␣(x+1)+1', 'y=a\\sin{(x+1)}+1'],
  ['a sum of functions', 'ln␣x+ln␣y', '\\ln{x}+\\ln{y}'],
  ['squares', 'a^2+b^2=c^2', 'a^{2}+b^{2}=c^{2}'],
  ['a negative exponent', 'e^-x+1', 'e^{-x}+1'],
  ['the square of a part', 'x_i^2+x_i␣^2', 'x_{i}^{2}+x_{i}^{2}'],
  ['a sum with its limits', '\\sum_(i=1)^n␣a_i+b', '\\sum_{i=1}^{n}a_{i}+b'],
  ['a sum, sign by sign', '\\sum␣_i=1^n␣10^(0.1L_i)', '\\sum_{i=1}^{n}10^{0.1L_{i}}'],
  ['a limit', '\\lim_(x=0)␣sin␣x/x=1', '\\lim_{x=0}{\\sin{x}/x}=1'],
  ['an integral', '\\int_0^1␣x␣dx=1/2', '\\int_{0}^{1}{xdx}=1/2'],
  ['more of a power that was gone into', 'x^2→+1←←←+a', 'x^{2+a}+1'],
  ['another power in the place of one', 'x^3⌫4+1', 'x^{4}+1'],
  ['functions of what is in brackets', 'sin(x)+log␣x+10log(3)/2', '\\sin{(x)}+\\log{x}+10\\log{(3)}/2'],
  ['squares of functions, and logarithms', 'sin^2␣x+cos^2(x)=log_2(8)', '\\sin^{2}{x}+\\cos^{2}{(x)}=\\log_{2}{(8)}'],
  ['letters whose name a sign ends', '\\lim_(n=\\infty)␣a+\\alpha,\\beta\\gamma+1', '\\lim_{n=∞}a+α,βγ+1'],
  ['a root of squares', '\\sqrt(a^2+b^2)/2+\\sqrt␣x+1', '\\sqrt{a^{2}+b^{2}}/2+\\sqrt{x}+1'],
  ['brackets and commas behind an index', 'f_1(x)=x_1,x_2^2,2^n(n+1)', 'f_{1}(x)=x_{1},x_{2}^{2},2^{n}(n+1)'],
  ['names within brackets', 'cos(n\\pi␣x/L)P(A\\cap␣B)', '\\cos{({nπx}/L)}P(A∩B)'],
  ['a sum to infinity', '\\sum_(n=1)^\\infty␣(a_n+b)', '\\sum_{n=1}^{∞}{(a_{n}+b)}'],
  ['a root of a name', 'y/\\sqrt(2\\pi)', 'y/\\sqrt{2π}'],
  ['signs that the keyboard lacks', '|x|<=1,n!=6,n->+-2', '|x|≤1,n!=6,n→±2'],
  ['a comma behind a fraction', 'm^3/s,␣a/2,5', '{m^{3}}/s,a/2,5'],
  ['a line over a letter, before it or behind', 'x\\bar␣+\\bar(y)-m\\vec(a)', '\\overline{x}+\\overline{y}-m\\vec{a}'],
  ['a fraction of amounts', '|a-b|/|a|', '{|a-b|}/{|a|}'],
  ['an index that is called like a function', 'x_min␣+1', 'x_{min}+1'],
])('types %s', (_, keys, expected) => {
  const { root } = type(keys)
  // Blanks are dropped so that a row states the structure and not the writer's spacing.
  expect(serializeMathLinear(root, 'unicodeMath').replaceAll(' ', '')).toBe(expected)
})

// In a fraction from a template the plus leaves the exponent but stays in the denominator, giving
// "n/{R^{2}+1}"; in one typed with a slash it would go behind the fraction.
test('a chosen fraction takes sums', () => {
  const { root, caret } = wrapInEquationTemplate(type('n').root, 'fraction')
  let edit = { root, caret: moveMathCaretByLine(root, caret, 1) ?? caret }
  for (const key of 'R^2+1') {
    const change = isMathOperatorKey(key) ? applyMathOperatorKey : insertMathText
    // The cast only satisfies the type that both functions accept; at run time "R" still goes to
    // insertMathText.
    edit = change(edit.root, edit.caret, key as '^')
  }
  expect(serializeMathLinear(edit.root, 'unicodeMath').replaceAll(' ', '')).toBe('n/{R^{2}+1}')
})

test('templates take the equation in, or stand at the caret', () => {
  const { root } = type('x')
  const wrapped = wrapInEquationTemplate(root, 'fraction')
  // The equation becomes the numerator and the caret waits in the denominator, so typing 2 gives
  // "x/2".
  expect(serializeMathLinear(insertMathText(wrapped.root, wrapped.caret, '2').root, 'unicodeMath')).toBe('x/2')
  const placed = insertEquationTemplate(root, { slot: [], at: 1 }, 'sum')
  // A slot is a path from the root: the sum is node 1, behind the x, and the caret stands in its
  // slot 0.
  expect(placed.caret).toEqual({ slot: [1, 0], at: 0 })
  const cell = insertEquationTemplate(root, { slot: [], at: 0 }, 'matrix2x2')
  // Tab goes to the next cell of the same row: only the last number of the path changes, from 0 to
  // 1.
  const next = nextMathPlaceholder(cell.root, cell.caret, 1)
  expect([cell.caret.slot, next.slot]).toEqual([
    [0, 0, 0],
    [0, 0, 1],
  ])
})

// The caret of the undone state must be carried over to the older tree, whose content differs.
// After "a/bc" and an undone "⌫" it stood behind the b, yet must come to stand behind the restored
// c. After an undone "/c" it stood in a denominator that the older tree lacks, and returns to
// between a and b.
test.each([
  ['ab←', '_', 'a|b'],
  ['a/bc←', 'x', 'a/b|c'],
  ['a/bc', '⌫', 'a/bc|'],
  ['ab←', '/c', 'a|b'],
])('after %s and an undone %s one goes on typing at the same place', (keys, undone, expected) => {
  // Both states are typed from scratch, the later one with the extra keys, so the older tree
  // stands for the result of undoing.
  const [before, after] = [type(keys), type(keys + undone)]
  const caret = keptMathCaret(after.root, before.root, after.caret)
  // A bar typed at the caret makes its place visible in the text; braces are dropped, as they
  // would only blur the comparison.
  expect(serializeMathLinear(insertMathText(before.root, caret, '|').root).replaceAll(/[{}]/g, '')).toBe(expected)
})
