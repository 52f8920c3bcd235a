import { expect, test } from 'vitest'
import { blockText, createParagraph, type TableBlock } from '@/word/model'
import { withColumnsOfBoth } from './combine-columns'
import { wholeScope } from './scope'
import { Tokenizer } from './tokens'

const tokenizer = new Tokenizer(wholeScope, 'word')
let count = 0

/** A row of cells; "+" marks those of a new column, "-" those of a struck one. */
function tableOf(...texts: readonly string[]): TableBlock {
  const cells = texts.map((text) => {
    const id = `cell${++count}`
    const type = ({ '+': 'insert', '-': 'delete' } as const)[text[0]!]
    const blocks = [createParagraph(`${id}-text`, text.replace(/^[-+]/, ''))]
    return { id, type: 'tableCell', blocks, ...(type && { revision: { id, type, author: 'A' } }) } as const
  })
  return { id: 'table', type: 'table', columns: texts.map(() => ({ width: '72pt' })), rows: [{ id: 'row', cells }] }
}
const textsOf = ({ rows }: TableBlock) => rows[0]!.cells.map(({ blocks }) => blockText(blocks[0]!))

test.each<[name: string, a: readonly string[], b: readonly string[], both: readonly [string[], string[]]]>([
  [
    'struck, which the first has accepted',
    ['Rye'],
    ['Rye', '-May'],
    [
      ['Rye', ''],
      ['Rye', 'May'],
    ],
  ],
  ['struck, which the second has accepted', ['Rye', '-May'], ['Rye'], [['Rye'], ['Rye']]],
  [
    'new, which the first has accepted',
    ['Rye', 'May'],
    ['Rye', '+May'],
    [
      ['Rye', 'May'],
      ['Rye', 'May'],
    ],
  ],
  [
    'new in one',
    ['Rye', '+May'],
    ['Rye'],
    [
      ['Rye', 'May'],
      ['Rye', ''],
    ],
  ],
  [
    'another one now',
    ['Rye', 'Oat'],
    ['Rye', '-May', '+Oat'],
    [
      ['Rye', '', 'Oat'],
      ['Rye', 'May', 'Oat'],
    ],
  ],
])('a column that is %s', (_, a, b, both) => {
  const { original, revised } = withColumnsOfBoth(
    tableOf(...a),
    tableOf(...b),
    ({ blocks: [first] }) => (first?.type === 'paragraph' ? tokenizer.inlines(first.children) : []),
    () => `new${++count}`,
  )
  expect([original, revised].map(textsOf)).toEqual(both)
})
