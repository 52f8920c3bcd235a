/*
 * Checks how formulas are read by looking at what is written back after a parse, so an expected
 * text shows the rewriting into plain LaTeX and the serializer's own spelling together. The last
 * test covers the HTML around a formula and the fallback for one that fails.
 */
import { expect, it } from 'vitest'
import { convertFormula, renderMath } from './math'

// Bars show why pairing works group by group: in "P(A|B)" the parentheses hold a single bar, an
// odd count, so it becomes a divider, while the two bars around "v" become a left and right fence.
// All rows are read as inline formulas.
it.each([
  ['\\frac12', '\\frac{1}{2}'],
  ['nRT/p', 'nRT{/}p'],
  ['m/s^2 \\text{ in km/h}', 'm{/}s^{2}\\text{ in km/h}'],
  ['\\int_0^1 f(x)\\,dx', '\\int_{0}^{1} f(x)\\ dx'],
  ['a\\dots b\\quad\\text{if }x', 'a\\ldots b\\ \\ \\text{if }x'],
  ['\\Bigl(\\dfrac{a}{b}\\Bigr)', '(\\frac{a}{b})'],
  ['\\begin{pmatrix}1&2\\\\3&4\\end{pmatrix}', '(\\begin{matrix}1 & 2 \\\\ 3 & 4\\end{matrix})'],
  ['\\begin{cases}a&b\\\\c&d\\end{cases}', '\\left\\{\\begin{matrix}a & b \\\\ c & d\\end{matrix}\\right.'],
  ['\\begin{align*}a&=b\\\\c&=d\\end{align*}', '\\begin{aligned}a&=b \\\\ c&=d\\end{aligned}'],
  ['\\begin{array}{c|c}a&b\\end{array}', '\\begin{matrix}a & b\\end{matrix}'],
  ['a\\land b\\vee c^\\top', 'a\\land b\\vee c^{\\top}'],
  ['v_{\\max}=\\sup v', 'v_{\\text{max}}=\\operatorname{sup}{v}'],
  ['{}10^3', '10^{3}'],
  ['12{,}5', '12\\text{,}5'],
  ['|v|=2|\\frac{a}{|b|}|', '\\left|v\\right|=2\\left|\\frac{a}{\\left|b\\right|}\\right|'],
  ['P(A|B)=|\\{x\\mid x>0\\}|', 'P(A∣B)=\\left|\\{x∣x>0\\}\\right|'],
  ['\\bigl|a\\bigr|\\text{ a|b }\\lvert b\\rvert^2', '\\left|a\\right|\\text{ a|b }\\left|b\\right|^{2}'],
  ['\\genfrac{(}{)}{0pt}{}{n}{k}+\\genfrac{}{}{}{1}{a}{b_{2}}', '\\binom{n}{k}+\\frac{a}{b_{2}}'],
  ['\\genfrac{[}{]}{0pt}{}{n}{k}', '\\left[\\begin{matrix}n \\\\ k\\end{matrix}\\right]'],
  ['a,\\textellipsis,b', 'a,\\ldots,b'],
  ['a\\pmod{n}\\not=b', 'a\\ (\\text{mod }n)\\neq b'],
  ['\\sum _{i=1} ^n x ^2', '\\sum_{i=1}^{n} x^{2}'],
  ['\\int\\limits_0^1 x+A\\limits_b', '\\int\\limits_{0}^{1} x+A_{b}'],
  ['\\Delta\\!x\\Longrightarrow\\mathbf{K}\\mathrel{=}{\\rm d}y', '\\Delta x⟹\\mathbf{K}=\\mathrm{d}y'],
  ['\\begin{matrix}1&&3\\\\ \\end{matrix}', '\\begin{matrix}1 & \\text{ } & 3\\end{matrix}'],
  ['\\lVert\\theta\\rVert_2+|\\|a\\||', '\\left\\|\\theta\\right\\|_{2}+\\left|\\left\\|a\\right\\|\\right|'],
  ['\\sum_{\\substack{i<n\\\\j}} a', '\\sum_{\\begin{matrix}i<n \\\\ j\\end{matrix}} a'],
  ['\\underbrace{a+b}_{\\text{load}}', '\\underset{\\text{load}}{\\underbrace{a+b}}'],
  ['A\\xrightarrow[g]{f}B\\not\\in C', 'A\\overset{f}{→}B\\notin C'],
  ['\\max_x f+\\operatorname*{argmin}_y g', '\\max_{x}{f}+\\operatorname{argmin}_{y}{g}'],
])('%s is read as %s', (source, read) => expect(convertFormula(source, false)?.source).toBe(read))

// Two paths lead to the limits: the star of "\operatorname*" brings them along, while "\max" gets
// them only because a subscript follows. The same source inline, in the last row above, has none.
it('on a line of its own, what "max" and its like are taken over stands below them', () => {
  const read = convertFormula('\\max_x f+\\operatorname*{argmin}_y g', true)?.source
  expect(read).toBe('\\max\\limits_{x}{f}+\\operatorname{argmin}\\limits_{y}{g}')
})

it('shows a formula, and its source when it can not be read', () => {
  // The attribute holds the serialized formula, escaped for double quotes.
  expect(renderMath('x<1', true)).toMatch(
    /^<span class="qrn-kit-ui-markdown-math" data-display="true" data-math="x&lt;1"><math .*display="block"/,
  )
  // The open brace makes the parse fail, so the text returns escaped between single dollars, as it
  // was not a display formula.
  expect(renderMath('\\nothing{<b>', false)).toBe('$\\nothing{&lt;b&gt;$')
})
