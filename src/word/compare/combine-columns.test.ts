/*
 * Checks withColumnsOfBoth with tables of a single row, in which one copy has a new or struck
 * column that the other has accepted, lacks or holds as well. Each case turns two lists of cell
 * texts into tables, combines them and reads the texts of both results back, where an empty text
 * is a filled-in column.
 */
import { expect, test } from 'vitest'
import { blockText, type TableBlock } from '@/word/model'
import { withColumnsOfBoth } from './combine-columns'
import { wholeScope } from './scope'
import { tableOf } from './table.fixture'
import { Tokenizer } from './tokens'

const tokenizer = new Tokenizer(wholeScope, 'word')
let count = 0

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
    'new before two that said the same',
    ['+May', 'Rye Oat', 'Rye Elm'],
    ['Rye Oat', 'Rye Oat'],
    [
      ['May', 'Rye Oat', 'Rye Elm'],
      ['', 'Rye Oat', 'Rye Oat'],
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
  // The ids must be new to both tables, because withColumnsOfBoth tells its filler cells by an id
  // that neither had.
  const { original, revised } = withColumnsOfBoth(
    tableOf([a]),
    tableOf([b]),
    ({ blocks: [first] }) => (first?.type === 'paragraph' ? tokenizer.inlines(first.children) : []),
    () => `new${++count}`,
  )
  expect([original, revised].map(textsOf)).toEqual(both)
})
