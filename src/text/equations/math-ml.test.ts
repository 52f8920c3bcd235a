/*
 * Checks the MathML that renderMathAstMathMl gives for math trees, along with the check
 * isSafeAuthoredMathAst and the numbering of createMathId. Some cases start from typed text, which
 * parseMathLinear turns into nodes; others build their nodes by hand. Most markup cases end in
 * render, which puts the nodes under a fresh root and cuts off the outer elements, so that a case
 * states just the markup in question. Displayed roots and line breaks go through
 * renderMathAstMathMl directly, because they change the outer elements or need options.
 */
import { describe, expect, it, test } from 'vitest'
import { parseMathLinear } from './linear-parser'
import { createMathId, createMathNode, createMathRoot, isSafeAuthoredMathAst, type MathNode } from './math-ast'
import { renderMathAstMathMl } from './math-ml'

/** The markup inside the outermost row. */
const render = (...nodes: MathNode[]) =>
  renderMathAstMathMl(createMathRoot(nodes)).slice(
    '<math xmlns="http://www.w3.org/1998/Math/MathML"><mrow>'.length,
    -14,
  )
/**
 * Takes only the children of the parsed root, so that they land under a new root that isn't
 * displayed. The cuts in render fit only such a root: display would add attributes to the opening
 * tag.
 */
const typed = (text: string) => render(...parseMathLinear({ text }).root.children)
/**
 * Outside a matrix row a base adds no element of its own, so this renders as the constant x.
 */
const base = createMathNode('base', [createMathNode('run', [], { text: 'x' })])
const x = '<mrow><mi>x</mi></mrow>'
/**
 * A slot such as a numerator is a row around the row of its run, hence two of them.
 */
const row = `<mrow>${x}</mrow>`
const space = '<mspace width="0.167em"></mspace>'
const ln = `<mrow><mrow><mtext>ln</mtext></mrow>${space}${x}</mrow>`

test.each([
  ['x/2', `<mfrac>${row}<mrow><mrow><mn>2</mn></mrow></mrow></mfrac>`],
  ['\\sqrt x', `<msqrt>${x}</msqrt>`],
  ['\\sqrt[x]x', `<mroot>${row}${row}</mroot>`],
  ['x_x^x', `<msubsup>${row}${row}${row}</msubsup>`],
  ['\\sum_x^x x', `<mrow><munderover><mo>∑</mo>${row}${row}</munderover>${x}</mrow>`],
  ['\\int_x x', `<mrow><msub><mo>∫</mo>${row}</msub>${x}</mrow>`],
  ['(x)', `<mrow><mo stretchy="false">(</mo>${x}<mo stretchy="false">)</mo></mrow>`],
  ['\\hat x', `<mover>${row}<mo>\u0302</mo></mover>`],
  ['\\begin{matrix}x&x\\end{matrix}', `<mtable><mtr><mtd>${x}</mtd><mtd>${x}</mtd></mtr></mtable>`],
  ['\\begin{aligned}x\\\\x\\end{aligned}', `<mtable><mtr><mtd>${x}</mtd></mtr><mtr><mtd>${x}</mtd></mtr></mtable>`],
  [
    '\\begin{aligned}x&x\\\\x\\end{aligned}',
    `<mtable><mtr><mtd style="text-align:right;text-align:-webkit-right;padding-right:0">${x}</mtd><mtd style="text-align:left;padding-left:0">${x}</mtd></mtr><mtr><mtd columnspan="2">${x}</mtd></mtr></mtable>`,
  ],
  ['\\text{a b}', '<mtext>a b</mtext>'],
  [
    '\\begin{aligned}=\\text{a}\\end{aligned}',
    '<mtable><mtr><mtd><mrow><mo>=</mo></mrow><mtext>a</mtext><mi></mi></mtd></mtr></mtable>',
  ],
  ['\\mathrm x', '<mrow><mi mathvariant="normal">x</mi></mrow>'],
  ['\\mathbf x', '<mrow style="font-weight:bold"><mi mathvariant="normal">x</mi></mrow>'],
  ['\\boldsymbol x', '<mrow style="font-weight:bold"><mi>x</mi></mrow>'],
  ['<', '<mrow><mo>&lt;</mo></mrow>'],
  ['x\\ln x', `${x}${space}${ln}`],
  ['+\\ln x', `<mrow><mo form="prefix">+</mo></mrow>${ln}`],
])('%s is %s', (text, markup) => {
  expect(typed(text)).toBe(markup)
})

const run = (text: string) => createMathNode('run', [], { text })
const half = createMathNode('fraction', [])

/** Browsers take a sign that begins a longer row for a prefix, and others for one that joins. */
test.each<[string, readonly MathNode[], readonly (string | undefined)[]]>([
  ['a − b', [run('a-b')], [undefined]],
  ['−b', [run('-b')], [undefined]],
  ['a = −b', [run('a=-b')], ['prefix']],
  ['a − −b, in runs of one sign', [...'a--b'].map(run), [undefined, 'prefix']],
  ['½ − b', [half, run('-b')], ['infix']],
  ['−½', [run('-'), half], ['prefix']],
  ['2+, a charge', [run('2+')], ['prefix']],
])('the signs of %s have room only where they join', (_, nodes, forms) => {
  // The group is undefined for a sign without a form, where the place in the row already says the
  // right thing. Typed hyphens turn up as the minus sign that renderRun shows. In "a=-b" the text
  // before the sign ends in "=", which ends no term, so the sign doesn't join; but as it isn't
  // first in its row a browser would take it to join, and "prefix" is written.
  const signs = render(...nodes).matchAll(/<mo(?: form="(\w+)")?>[+−]</g)
  expect(Array.from(signs, ([, form]) => form)).toEqual(forms)
})

// Nodes may lack slots or properties: a fraction without parts still gets both of its rows, and a
// delimiter without beginChar falls back to "(".
test.each<[MathNode, string]>([
  [createMathNode('run', [], { text: 'x2+10.5' }), '<mrow><mi>x</mi><mn>2</mn><mo>+</mo><mn>10.5</mn></mrow>'],
  [run('m/s'), '<mrow><mi>m</mi><mo lspace="0" rspace="0">/</mo><mi>s</mi></mrow>'],
  [createMathNode('run', [], { text: '', props: { placeholder: true } }), '<mtext>□</mtext>'],
  [
    createMathNode('fraction', [], { props: { fractionType: 'noBar' } }),
    '<mfrac linethickness="0"><mrow></mrow><mrow></mrow></mfrac>',
  ],
  [
    createMathNode('fraction', [], { props: { fractionType: 'lin' } }),
    '<mrow><mrow></mrow><mo lspace="0" rspace="0">⁄</mo><mrow></mrow></mrow>',
  ],
  [
    createMathNode('delimiter', [base, base], { props: { endChar: '', separatorChar: '|' } }),
    `<mrow><mo stretchy="false">(</mo>${x}<mo stretchy="false">|</mo>${x}<mo></mo></mrow>`,
  ],
  [createMathNode('bar', [base]), `<mrow style="text-decoration:overline">${x}</mrow>`],
])('%j', (node, markup) => {
  expect(render(node)).toBe(markup)
})

it('keeps fractions large in the lines of a displayed equation', () => {
  const lines = parseMathLinear({ text: '\\begin{aligned}x\\\\x\\end{aligned}' }).root
  // The display of the root reaches the inner table as isDisplay in the options; the table then
  // asks for displaystyle itself.
  expect(renderMathAstMathMl({ ...lines, display: true })).toContain('<mtable displaystyle="true"><mtr>')
})

it('marks displayed equations, runs and empty places', () => {
  const root = createMathRoot([createMathNode('run', [], { id: 'r', text: '', props: { placeholder: true } })], {
    display: true,
  })
  const options = {
    placeholderClass: 'empty',
    // The path holds the ids from below the root down to the run itself, so for a run directly in
    // the root it is just "r".
    runAttributes: (run: MathNode, path: readonly string[]) => ({ 'data-run': run.id, 'data-path': path.join() }),
  }
  expect(renderMathAstMathMl(root, options)).toBe(
    '<math xmlns="http://www.w3.org/1998/Math/MathML" display="block" displaystyle="true"><mrow><mtext data-run="r" data-path="r" class="empty">□</mtext></mrow></math>',
  )
  expect(() => typed('\u0001')).toThrow('XML attribute value contains a character forbidden by XML 1.0')
})

it('goes on in new lines before the signs that are asked for', () => {
  // Signs are counted across runs: "=" is 0 and "+" is 1.
  const root = createMathRoot([createMathNode('run', [], { text: 'y=a' }), createMathNode('run', [], { text: '+b' })])
  // Each line is one table cell. Without breaks no table is written, so an empty list gives no
  // lines here rather than one.
  const lines = (lineBreaks: number[]) =>
    [...renderMathAstMathMl(root, { lineBreaks }).matchAll(/<mtd.*?<\/mtd>/g)].map(([row]) => row.replace(/<.*?>/g, ''))
  expect([[], [0], [1], [0, 1]].map(lines)).toEqual([[], ['y', '=a+b'], ['y=a', '+b'], ['y', '=a', '+b']])
})

describe('a tree from outside', () => {
  const root = createMathRoot([base])
  test.each<[string, unknown, boolean]>([
    ['a typed equation', root, true],
    ['nothing', null, false],
    ['a list', [root], false],
    ['no display', { ...root, display: undefined }, false],
    ['a nested root', { ...root, children: [root] }, false],
    ['markup', { ...root, children: [{ ...base, sourceXml: '' }] }, false],
    ['foreign content', createMathRoot([createMathNode('opaque')]), false],
    ['an unknown kind', { ...root, children: [{ ...base, kind: 'script' }] }, false],
    ['no id', { ...root, id: '' }, false],
  ])('that is %s: %j', (_, value, isSafe) => {
    expect(isSafeAuthoredMathAst(value)).toBe(isSafe)
  })

  it('may be nested as deep as it likes', () => {
    let node: object = base
    for (let i = 0; i < 20_000; i++) node = { id: 'a', kind: 'row', children: [node] }
    // This is deeper than a recursive walk can usually go before the call stack runs out. The
    // answer has to be false, and a thrown RangeError would fail the test.
    expect(isSafeAuthoredMathAst({ ...root, children: [node] })).toBe(false)
  })
})

it('counts ids up', () => {
  const [a, b] = [createMathId('run'), createMathId('row')].map((id) => Number(id.split('-')[2]))
  // The count is shared between kinds, as a run and a row get neighbouring numbers. Only the
  // difference is tested, whatever the count has reached before.
  expect(b).toBe(a! + 1)
})
