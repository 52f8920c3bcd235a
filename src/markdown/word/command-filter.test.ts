import { expect, test } from 'vitest'
import { parseMathLinear } from '@/text/equations'
import { createParagraph, type InlineNode } from '@/word/model'
import { plainBlocks } from './command-filter'
import { projectMarkdownToWord } from './projection'

const text = (letters: string): InlineNode => ({ id: letters, type: 'text', text: letters, format: {} })
const { root: ast } = parseMathLinear({ text: 'a/b' })
const { root: number } = parseMathLinear({ text: '2x' })

test.each<[name: string, node: InlineNode, kept: string]>([
  ['bookmarked words', { id: 'b', type: 'bookmark', name: '_Toc1', children: [text('Aim')] }, 'Aim'],
  ['a field', { id: 'f', type: 'field', fieldType: 'DATE', instruction: 'DATE', children: [text('today')] }, 'today'],
  ['a control', { id: 'c', type: 'inlineGroup', contentControlId: '1', children: [text('Ann')] }, 'Ann'],
  ['a tab', { id: 't', type: 'tab' }, ' '],
  ['an equation', { id: 'm', type: 'math', ast, textFallback: 'a/b', sourcePath: 'body-block-1' }, '$\\frac{a}{b}$'],
  ['one that begins with a number', { id: 'm', type: 'math', ast: number, textFallback: '2x' }, '${}2x$'],
])('of a pasted piece %s stays', (_name, node, kept) => {
  const [block] = plainBlocks([{ ...createParagraph('p'), children: [node] }])
  const children = block!.type === 'paragraph' ? block!.children : []
  expect(children.map((one) => (one.type === 'text' ? one.text : one.sourcePath)).join('')).toBe(kept)
})

test('what is moved on the page looks as before', () => {
  const source =
    '# a\n\n- b\n  1. c\n\n> d\n\n```js\ne\n```\n\n$$\nf\n$$\n\n```mermaid\ngraph LR\nA-->B\n```\n\n---\n\n| g |\n| -: |\n| h |'
  const { blocks } = projectMarkdownToWord(source).document
  expect(plainBlocks(blocks)).toEqual(blocks)
})
