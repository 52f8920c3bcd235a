/*
 * Checks both directions between math trees and Office Math Markup, and that they fit together.
 * Written markup is compared as whole strings, without the outer element; read markup is compared
 * as nodes or properties after the full import, so normalizing is part of what is tested. Two
 * cases go through both: a displayed paragraph, and foreign markup that has to come back
 * unchanged.
 */
import { expect, it, test } from 'vitest'
import { createMathNode, createMathRoot, type MathNode } from './math-ast'
import { OFFICE_MATH_NS } from './omml'
import { exportMathAstOmml } from './omml-export'
import { importOmmlMathAst } from './omml-import'

const omml = (content: string) => `<m:oMath xmlns:m="${OFFICE_MATH_NS}">${content}</m:oMath>`
const read = (content: string) => importOmmlMathAst(omml(content)).root.children
/**
 * The closing tag of m:oMath is 10 characters long, so the length of an empty equation less 10 is
 * that of the opening tag. This fits only roots that aren't displayed.
 */
const write = (...nodes: MathNode[]) => exportMathAstOmml(createMathRoot(nodes)).slice(omml('').length - 10, -10)
const run = (text: string, options: Parameters<typeof createMathNode>[2] = {}) =>
  createMathNode('run', [], { text, ...options })
const base = (...nodes: MathNode[]) => createMathNode('base', nodes)
const x = '<m:r><m:t>x</m:t></m:r>'

test.each<[string, MathNode, string]>([
  ['outer blanks', run(' a'), '<m:r><m:t xml:space="preserve"> a</m:t></m:r>'],
  [
    'bold text',
    run('a<b', { props: { normalText: true }, style: { 'font-weight': '700' } }),
    '<m:r><m:rPr><m:nor/><m:sty m:val="b"/></m:rPr><m:t>a&lt;b</m:t></m:r>',
  ],
  [
    'upright signs',
    run('d', { props: { mathStyle: 'p' } }),
    '<m:r><m:rPr><m:sty m:val="p"/></m:rPr><m:t>d</m:t></m:r>',
  ],
  ['groups', createMathNode('row', [run('x')]), x],
  ['foreign markup', createMathNode('opaque', [], { sourceXml: '<w:x/>' }), '<w:x/>'],
  [
    'a root without a degree, all parts there',
    createMathNode('radical', [base(run('x'))], { props: { hideDegree: true } }),
    `<m:rad><m:radPr><m:degHide m:val="1"/></m:radPr><m:deg></m:deg><m:e>${x}</m:e></m:rad>`,
  ],
  [
    'brackets, in the order of the schema',
    createMathNode('delimiter', [base(run('x'))], { props: { beginChar: '[', endChar: '', separatorChar: ';' } }),
    `<m:d><m:dPr><m:begChr m:val="["/><m:sepChr m:val=";"/><m:endChr m:val=""/></m:dPr><m:e>${x}</m:e></m:d>`,
  ],
  [
    'a hidden phantom',
    createMathNode('phantom', [base(run('x'))]),
    `<m:phant><m:phantPr><m:show m:val="0"/></m:phantPr><m:e>${x}</m:e></m:phant>`,
  ],
  [
    'a limit as a function',
    createMathNode('nary', [createMathNode('subArgument', [run('x')]), base(run('x'))], { props: { char: 'lim' } }),
    `<m:func><m:fName><m:limLow><m:e><m:r><m:rPr><m:sty m:val="p"/></m:rPr><m:t>lim</m:t></m:r></m:e><m:lim>${x}</m:lim></m:limLow></m:fName><m:e>${x}</m:e></m:func>`,
  ],
])('writes %s', (_, node, expected) => {
  expect(write(node)).toBe(expected)
})

it('reads a displayed paragraph of equations as one', () => {
  // Two equations in one paragraph: the run of the first and the fraction of the second become
  // neighbours with the paths 0 and 1. The m:ctrlPr in the fraction's properties has no
  // counterpart in the tree and must leave nothing behind.
  const source = `<m:oMathPara xmlns:m="${OFFICE_MATH_NS}"><m:oMathParaPr><m:jc m:val="centerGroup"/></m:oMathParaPr><m:oMath>${x}</m:oMath><m:oMath><m:f><m:fPr><m:type m:val="noBar"/><m:ctrlPr/></m:fPr><m:num>${x}</m:num><m:den/></m:f></m:oMath></m:oMathPara>`
  const { root } = importOmmlMathAst(source)
  expect(root).toMatchObject({
    id: 'math-root-imported',
    display: true,
    sourceXml: source,
    props: { justification: 'centerGroup' },
  })
  // Paths grow by one number per level: the fraction is 1, its numerator 1-0 and the run in that
  // 1-0-0. The m:fPr isn't counted, or the numerator would be 1-1. The empty denominator gets a
  // run that marks an empty place.
  expect(root.children).toEqual([
    { id: 'math-run-0', kind: 'run', text: 'x', children: [] },
    {
      id: 'math-fraction-1',
      kind: 'fraction',
      props: { fractionType: 'noBar' },
      children: [
        { id: 'math-numerator-1-0', kind: 'numerator', children: [expect.objectContaining({ id: 'math-run-1-0-0' })] },
        {
          id: 'math-denominator-1-1',
          kind: 'denominator',
          children: [expect.objectContaining({ props: { placeholder: true } })],
        },
      ],
    },
  ])
  expect(exportMathAstOmml(root)).toContain(`<m:oMathPara xmlns:m="${OFFICE_MATH_NS}"><m:oMath>`)
})

it('keeps what it does not know as it was written', () => {
  // The blank in the closing tag of the run shows that the source is cut out as it stands: markup
  // written anew from parsed elements would hardly have it.
  const foreign = '<w:ins w:id="1"><m:r><m:t>new</m:t></m:r ></w:ins>'
  const { root, compatibility } = importOmmlMathAst(omml(foreign + x))
  // The text is gathered from nested elements too, here from the m:t inside the run.
  expect(root.children[0]).toEqual({
    id: 'math-opaque-0',
    kind: 'opaque',
    text: 'new',
    sourceXml: foreign,
    children: [],
  })
  expect(compatibility.level).toBe('opaque')
  // The known run beside the foreign element comes back the same as well, so the whole equation is
  // equal to its source.
  expect(exportMathAstOmml(root)).toBe(omml(foreign + x))
})

test.each([
  [
    '<m:nary><m:naryPr><m:chr m:val="∑"/><m:subHide m:val="1"/></m:naryPr><m:sub/><m:sup/><m:e/></m:nary>',
    { char: '∑' },
  ],
  ['<m:bar><m:e/></m:bar>', { position: 'bottom' }],
  ['<m:acc><m:accPr><m:chr m:val="\u0303"/></m:accPr><m:e/></m:acc>', { char: '\u02dc' }],
  [
    '<m:groupChr><m:groupChrPr><m:pos m:val="top"/></m:groupChrPr><m:e/></m:groupChr>',
    { char: '⏟', verticalJustification: 'bot' },
  ],
  ['<m:d><m:e/><m:e/></m:d>', { separatorChar: '|' }],
  ['<m:phant><m:e/></m:phant>', { showPhantom: true }],
  ['<m:r><m:rPr><m:nor m:val="0"/><m:sty m:val="p"/></m:rPr><m:t>a</m:t></m:r>', { normalText: false, mathStyle: 'p' }],
])('reads the properties of %s', (content, props) => {
  // Compares all properties, so one too many fails too. Values may differ from the markup: the
  // combining tilde comes back as the spacing one, the hidden empty limit of the sum leaves no
  // flag, and a bare m:bar is given its position.
  expect(read(content)[0]!.props).toEqual(props)
})
