/*
 * Checks merging two edited copies of one document back over their common base. Short strings are
 * turned into documents, `detectMergeConflicts` compares the three, and `applyMergeResolution`
 * builds the result from that same merge and a choice for each conflict. The result is turned back
 * into a string, so that a whole case reads as plain text. A table of cases covers documents
 * without pending changes, and a separate test covers a sentence whose changes are still pending
 * in the open document.
 */
import { expect, test } from 'vitest'
import {
  createBlankDocument,
  type ParagraphBlock,
  paragraphText,
  type TableBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { applyMergeResolution, detectMergeConflicts, type MergeChoice } from './index'

/**
 * Shared by all builders and never reset, so base, local and remote have no block id in common.
 * Blocks of the copies can't be paired by equal ids here.
 */
let count = 0
/** Headings begin with "#". */
const paragraph = (text: string): ParagraphBlock => ({
  id: `p${++count}`,
  type: 'paragraph',
  format: {},
  ...(text.startsWith('#') && { styleId: 'Heading1' }),
  children: text ? [{ id: `n${++count}`, type: 'text', text, format: {} }] : [],
})
/** Cells stand between bars. */
const table = (text: string): TableBlock => ({
  id: `t${++count}`,
  type: 'table',
  rows: [
    {
      id: `r${++count}`,
      cells: text
        .split('|')
        .slice(1, -1)
        .map((cell) => ({ id: `c${++count}`, blocks: [paragraph(cell)] })),
    },
  ],
})
/**
 * Splits at " / ", and a part that starts with a bar becomes a table of one row. "|Height in
 * metres|40|Length in metres|" splits into five parts, of which the empty first and last are
 * dropped, leaving three cells.
 */
const documentOf = (text: string): WordDocument => ({
  ...createBlankDocument('a'),
  blocks: text.split(' / ').map((line) => (line.startsWith('|') ? table(line) : paragraph(line))),
})
/**
 * The way back from `documentOf`, for tables of one row. Several blocks in a cell are joined by
 * "+", so a paragraph too many in a cell shows up in the comparison.
 */
const textOf = (block: WordBlock): string =>
  block.type === 'table'
    ? `|${block.rows[0]!.cells.map(({ blocks }) => blocks.map(textOf).join('+')).join('|')}|`
    : paragraphText(block as ParagraphBlock)

const BASE = 'The first line here / The second line here / The third line here'
const TABLES: readonly string[] = ['|Height in metres|40|Length in metres|', '|Height of the mast|Length of the ship|']
/**
 * The first twelve characters tell the bases apart: "|Height in m" or "|Height of t". A table case
 * must therefore leave the start of its local text alone; everything else falls back to `BASE`.
 */
const baseOf = (text: string) => TABLES.find((one) => text.startsWith(one.slice(0, 12))) ?? BASE

// `conflicts` counts what is left to decide, also inside of cells, and `choice` answers all of
// them; with 0 it has no effect. In "one cell of a table" the first cell changed only remotely and
// comes over unasked, while "mine" against "hull" in the second is the one conflict.
test.each<[string, mine: string, theirs: string, choice: MergeChoice, merged: string, conflicts: number]>([
  [
    'other paragraphs',
    'The first line here now / The second line here / The third line here',
    'The first line here / The second line here / The third line there',
    'local',
    'The first line here now / The second line here / The third line there',
    0,
  ],
  [
    'new paragraphs',
    'Mine entirely / ' + BASE,
    BASE + ' / Another closing remark',
    'local',
    'Mine entirely / ' + BASE + ' / Another closing remark',
    0,
  ],
  [
    'a new paragraph where they begin a new section',
    BASE + ' / Each side bears its own costs',
    BASE + ' / # Insurance / The builder insures all pipes',
    'local',
    BASE + ' / Each side bears its own costs / # Insurance / The builder insures all pipes',
    0,
  ],
  [
    'a new paragraph that both have, changed by one since',
    'Tobias brings twelve rolls / ' + BASE,
    'Tobias brings ten rolls / ' + BASE,
    'local',
    'Tobias brings twelve rolls / ' + BASE,
    1,
  ],
  [
    'what they deleted',
    BASE,
    'The first line here / The third line here',
    'local',
    'The first line here / The third line here',
    0,
  ],
  [
    'the same change',
    'The first line here / The second line now / The third line here',
    'The first line here / The second line now / The third line here',
    'local',
    'The first line here / The second line now / The third line here',
    0,
  ],
  [
    'one paragraph, theirs',
    'The first line here / The second line mine / The third line here',
    'The first line here / The second line theirs / The third line here',
    'remote',
    'The first line here / The second line theirs / The third line here',
    1,
  ],
  [
    'one paragraph, both',
    'The first line here / The second line mine / The third line here',
    'The first line here / The second line theirs / The third line here',
    'both',
    'The first line here / The second line mine / The second line theirs / The third line here',
    1,
  ],
  [
    'other cells of a table',
    '|Height in metres|40 mine|Length in metres|',
    '|Height in metres now|40|Length in metres|',
    'local',
    '|Height in metres now|40 mine|Length in metres|',
    0,
  ],
  [
    'one cell of a table',
    '|Height of the mast|Length of the mine|',
    '|Height of the mast now|Length of the hull|',
    'remote',
    '|Height of the mast now|Length of the hull|',
    1,
  ],
  [
    'deleted here, changed there',
    'The first line here / The third line here',
    'The first line here / The second line theirs / The third line here',
    'remote',
    'The first line here / The second line theirs / The third line here',
    1,
  ],
])('merges two copies: %s', (_, mine, theirs, choice, merged, conflicts) => {
  const [base, local, remote] = [baseOf(mine), mine, theirs].map(documentOf) as [
    WordDocument,
    WordDocument,
    WordDocument,
  ]
  const merge = detectMergeConflicts(base, local, remote)
  expect(merge.conflicts).toHaveLength(conflicts)
  const choices = new Map(merge.conflicts.map(({ id }) => [id, choice]))
  const { blocks } = applyMergeResolution(base, local, remote, merge, choices)
  expect(blocks.map(textOf).join(' / ')).toBe(merged)
  // With "both", the local block and a copy of the remote one stand side by side, and they must
  // not end up with the same id.
  expect(new Set(blocks.map(({ id }) => id)).size).toBe(blocks.length)
})

test('where a sentence here has changes that are still pending, the one of the other copy comes whole', () => {
  const [base, settled, remote] = ['within thirty days', 'within sixty days', 'within fourteen days'].map((when) =>
    documentOf(`Everything is due ${when}.`),
  ) as [WordDocument, WordDocument, WordDocument]
  const [known] = settled.blocks as [ParagraphBlock]
  const text = (id: string, words: string) => ({ id, type: 'text' as const, text: words, format: {} })
  const change = (changeType: 'delete' | 'insert', words: string) =>
    ({ id: changeType, type: 'revision', revisionId: changeType, changeType, children: [text(words, words)] }) as const
  // With the insertion accepted and the deletion gone, this reads exactly as `settled` does.
  const children = [
    text('before', 'Everything is due '),
    change('delete', 'within thirty days'),
    change('insert', 'within sixty days'),
    text('after', '.'),
  ]
  // Keeps the id of the settled paragraph. Pieces of the merge find their block in the open
  // document by id, so under another id this paragraph would stay as it is and the remote sentence
  // would be lost.
  const pending = { ...settled, blocks: [{ ...known, children }] }
  // Detection expects copies without pending changes and so gets `settled`; only the resolution
  // below sees `pending`.
  const merge = detectMergeConflicts(base, settled, remote)
  const choices = new Map(merge.conflicts.map(({ id }) => [id, 'remote' as const]))
  const { blocks } = applyMergeResolution(base, pending, remote, merge, choices)
  // Neither "thirty" nor "sixty" may remain beside "fourteen", and the sentence must still be a
  // single block.
  expect(blocks.map(textOf)).toEqual(['Everything is due within fourteen days.'])
})
