/*
 * Runs combineDocuments on pairs of small documents and checks how pending changes, accepted
 * changes and unmarked differences of two copies meet in one result. Lines in a short notation
 * become paragraphs, these become a document per copy, and the combined blocks are rendered back
 * to a similar notation in which a change also names its author. What the notation cannot say,
 * such as nested changes, comments, lists or headers, is put onto the documents by hand before
 * they are combined. The first argument is the original copy and the second the revised one, and
 * swapping them can change the result.
 */
import { describe, expect, test } from 'vitest'
import {
  createBlankDocument,
  type HeaderFooterMarkup,
  type InlineNode,
  type MarkRevision,
  type ParagraphBlock,
  type RevisionNode,
  type TableBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { combineDocuments } from './index'
import { tableOf } from './table.fixture'

/**
 * Runs on through all tests, so two copies built from equal lines by one author still have
 * different ids for their changes. A test that expects such changes to come once therefore shows
 * that they are matched by something else.
 */
let count = 0

/**
 * A line as a paragraph: {+new+}, {-deleted-}, {~another look~}, and ¶+ or ¶- at its end for a new or deleted mark. {+C: new+}
 * is somebody else's. Ids are those of the line's place, as in two copies of one file.
 */
function paragraphOf(line: string, index: number, author: string): ParagraphBlock {
  // Takes the paragraph mark off first: 'two¶-' gives the text 'two' and the sign '-', while 'two'
  // leaves the sign undefined. A ¶ without a sign, or anywhere but at the end, makes exec return
  // null, and the destructuring throws.
  const [, text, sign] = /^([^¶]*)(?:¶([+-]))?$/.exec(line)!
  const by = { author, date: '2026-01-01T00:00:00Z' }
  const type = (mark: string) => ({ '+': 'insert', '-': 'delete', '~': 'format' })[mark] as 'insert'
  // The capturing group makes split keep the marked pieces: 'a{+1+}b' becomes 'a', '{+1+}', 'b'.
  // The match ends at the first closing sign, so one change cannot be written inside another.
  const children = text!.split(/(\{[-+~].*?[-+~]\})/).flatMap((part): InlineNode[] => {
    const id = `${author}${++count}`
    // A single capital and a colon name another author, so '{+C: yet+}' is ' yet' by C. In '{+So:
    // +}' the capital is not followed by a colon, and all of 'So: ' stays text. A piece without a
    // mark gives null and leaves these names undefined.
    const [, mark, other, inside] = /^\{([-+~])(?:([A-Z]):)?(.*)[-+~]\}$/.exec(part) ?? []
    const node = (value: string, bold = false): InlineNode => {
      return { id: `${id}-text`, type: 'text', text: value, format: bold ? { bold: true } : {} }
    }
    // Split also returns empty strings, for instance between two adjacent changes, and these are
    // dropped.
    if (!mark) return part ? [node(part)] : []
    const changed = {
      ...by,
      author: other ?? author,
      id,
      type: 'revision',
      revisionId: `r${id}`,
      changeType: type(mark),
    } as const
    if (mark !== '~') return [{ ...changed, children: [node(inside!)] }]
    return [{ ...changed, children: [node(inside!, true)], previousChildren: [node(inside!)] }]
  })
  const markRevision = sign && { markRevision: { ...by, id: `m${++count}`, type: type(sign) } }
  // The id comes from the line's place alone, so both copies have a 'p1' even where their second
  // lines have nothing in common. The mark belongs to the paragraph that it ends: in 'one¶+',
  // '{+new+}' the new clause begins with the mark of 'one'.
  return { id: `p${index}`, type: 'paragraph', format: {}, children, ...markRevision } as ParagraphBlock
}

const documentOf = (lines: readonly string[], author: string): WordDocument => ({
  ...createBlankDocument(''),
  blocks: lines.map((line, index) => paragraphOf(line, index, author)),
})

/** A document with nothing but a table, whose second row came or went by a change. */
const tableDocument = (rows: readonly (readonly string[])[], change?: MarkRevision): WordDocument => {
  // The index is fixed, so the paragraphs of all cells have the id 'p0' and the author A.
  const table = tableOf(rows, (line) => paragraphOf(line, 0, 'A'), [undefined, change])
  return { ...createBlankDocument(''), blocks: [table] }
}

const signs = { insert: '+', delete: '-', format: '~' } as const

/**
 * Renders the present text of a node and passes through anchors and groups as if they were not
 * there. A node with neither text nor children, such as a picture, becomes '?'. Changes nest, so a
 * deletion by A inside an insertion by B reads '{+B:A fee of {-A:ten}}'. Former looks in
 * previousChildren stay out.
 */
function show(node: InlineNode): string {
  if (node.type === 'text') return node.text
  const text = 'children' in node ? node.children.map(show).join('') : '?'
  if (node.type !== 'revision') return text
  return `{${signs[node.changeType]}${node.author}:${text}}`
}

/**
 * Unlike in the input, the mark carries its author: '¶+' by A is shown as '¶+A'. A table is
 * reduced to its type, so tests on cells need their own rendering.
 */
function showBlock(block: WordBlock): string {
  if (block.type !== 'paragraph') return block.type
  const { children, markRevision: mark } = block
  return `${children.map(show).join('')}${mark ? `¶${signs[mark.type]}${mark.author}` : ''}`
}

/**
 * The four names tell where a change came from. A and B made the pending changes of their copies,
 * while O and R are put on differences that no change explains: '{-O:old}{+R:new}' is a word that
 * reads 'old' in the original and 'new' in the revised copy.
 */
const combine = (original: readonly string[], revised: readonly string[]) =>
  combineDocuments(documentOf(original, 'A'), documentOf(revised, 'B'), { originalAuthor: 'O', revisedAuthor: 'R' })

test('words that one person made bold and the other one larger are both, in one change', () => {
  const look = (author: string, format: object): WordDocument => {
    const [block, ...rest] = documentOf(['a {~word~} here'], author).blocks as ParagraphBlock[]
    const changed = (node: InlineNode): InlineNode => {
      if (node.type !== 'revision') return node
      return { ...node, children: node.children.map((one) => ({ ...one, format }) as InlineNode) }
    }
    return { ...documentOf([], author), blocks: [{ ...block!, children: block!.children.map(changed) }, ...rest] }
  }
  const [first, second] = [
    { bold: true, color: 'FF0000' },
    { fontSizePt: 20, color: '00FF00' },
  ]
  const { blocks } = combineDocuments(look('A', first), look('B', second)).document
  expect(blocks.map(showBlock)).toEqual(['a {~B:word} here'])
  const { children, previousChildren } = (blocks[0] as ParagraphBlock).children[1] as RevisionNode
  // Bold comes from the first copy and the size from the second. Both set a colour, and there the
  // revised copy's '00FF00' wins.
  expect(children).toMatchObject([{ format: { bold: true, fontSizePt: 20, color: '00FF00' } }])
  expect(previousChildren).toMatchObject([{ format: {} }])
})

// Pending changes of both copies are to survive, yet in these cases an acceptance settles a change
// only if the revised copy made it. The original 'in {-30-}{+14+} days' against a revised 'in 14
// days' gives plain 'in 14 days'. The other way round the change stays pending, as
// '{-B:30}{+B:14}'.
describe('both copies keep their changes', () => {
  // A row holds a name, the original, the revised copy and the result. Where both add in one
  // place, new words of the original come first, as in 'a{+A:1}{+B:2}b', but in the case of whole
  // new paragraphs the revised copy's comes first. Where both have the same new text, it is kept
  // once under the revised copy's author, as '{+B:1}'.
  test.each<[name: string, a: readonly string[], b: readonly string[], combined: readonly string[]]>([
    ['in one paragraph', ['The {+big +}house stands'], ['The house {-stands-}'], ['The {+A:big }house {-B:stands}']],
    ['new text in one place, the first copy first', ['a{+1+}b'], ['a{+2+}b'], ['a{+A:1}{+B:2}b']],
    ['the same new text in one place', ['a{+1+}b{-2-}{+3+}'], ['a{+1+}b{-2-}{+3+}'], ['a{+B:1}b{-B:2}{+B:3}']],
    [
      'the same words anew, as where they become a link',
      ['{-our-}{+our+} terms', 'two'],
      ['our terms', 'two{+!+}'],
      ['{-A:our}{+A:our} terms', 'two{+B:!}'],
    ],
    ['the same words anew, and nothing else', ['{-our-}{+our+} terms'], ['our terms'], ['{-A:our}{+A:our} terms']],
    ['deleted by both', ['one {-two three-} four'], ['one two {-three four-}'], ['one {-A:two }{-B:three four}']],
    ['in the middle of what the other deleted', ['ab{+x+}cd'], ['a{-bc-}d'], ['a{-B:b}{+A:x}{-B:c}d']],
    ['looks', ['a {~bold~} word'], ['a bold {-word-}'], ['a {~A:bold} {-B:word}']],
    ['new paragraphs', ['one', '{+new+}¶+', 'two'], ['one', 'two{+!+}'], ['one', '{+A:new}¶+A', 'two{+B:!}']],
    [
      'new paragraphs in one place',
      ['one', '{+mine+}¶+', 'two'],
      ['one', '{+yours+}¶+', 'two'],
      ['one', '{+B:yours}¶+B', '{+A:mine}¶+A', 'two'],
    ],
    ['a paragraph cut in two', ['one¶+', 'two'], ['one{+, +}two'], ['one{+B:, }¶+A', 'two']],
    [
      'a deleted paragraph',
      ['one', '{-two-}¶-', 'three'],
      ['one', 't{+w+}wo', 'three'],
      ['one', '{-A:t}{+B:w}{-A:wo}¶-A', 'three'],
    ],
    [
      'a new paragraph behind a deleted one',
      ['one¶+', '{+new+}', 'two'],
      ['{-one-}¶-', 'two'],
      ['{-B:one}¶-B', '{+A:new}¶+A', 'two'],
    ],
    [
      'a deleted paragraph before a new one',
      ['{-one-}¶-', 'two'],
      ['one¶+', '{+new+}', 'two'],
      ['{-A:one}¶-A', '{+B:new}¶+B', 'two'],
    ],
    [
      'what the second has written without a mark where the first has new text that only ends alike',
      ['We agree on the steps set out in the report. {+Fees for this stage are fixed.+}'],
      ['We agree on the steps set out in the report. Both parties sign it.'],
      ['We agree on the steps set out in the report. {+A:Fees for this stage are fixed.}{+R:Both parties sign it.}'],
    ],
    [
      'the same behind a new end',
      [
        'We agree on the steps set out in the report. {+It is due now.+}¶+',
        '{+Fees for this stage are fixed.+}',
        'two',
      ],
      ['We agree on the steps set out in the report. Both parties sign it.', 'two'],
      [
        'We agree on the steps set out in the report. {+A:It is due now.}¶+A',
        '{+A:Fees for this stage are fixed.}{+R:Both parties sign it.}',
        'two',
      ],
    ],
    [
      'a sentence that begins with a space behind another one stays whole',
      ['We agree on the steps set out in the report. {+Fees are fixed.+}'],
      ['We agree on the steps set out in the report.  Both parties sign it.'],
      ['We agree on the steps set out in the report.{-O: }{+R:  Both parties sign it.}{+A:Fees are fixed.}'],
    ],
    ['what differed without a mark', ['the old {+A+}'], ['the new {+B+}'], ['the {-O:old}{+R:new} {+A:A}{+B:B}']],
    [
      'where the first has accepted what is pending in the second',
      ['in 14 days, {-one-}{+two+}'],
      ['in {-30-}{+14+} days, one'],
      ['in {-B:30}{+B:14} days, {-A:one}{+A:two}'],
    ],
    [
      'where the second has accepted what is pending in the first',
      ['in {-30-}{+14+} days, one'],
      ['in 14 days, {-one-}{+two+}'],
      ['in 14 days, {-B:one}{+B:two}'],
    ],
    [
      'where the second has accepted many small changes of the first',
      ['Rule {-417-}{- (WR-}{+417+}{+ (REV. WR+}-12)', 'c){+\t+}one'],
      ['Rule 417 (REV. WR-12)', 'c)\tone'],
      ['Rule 417 (REV. WR-12)', 'c)\tone'],
    ],
    [
      'where the second has accepted only that the old text goes, and the first writes on',
      ['one', '{-The old terms-}{+Ten euros are due now+}', 'two'],
      ['one', '{+A:Ten euros are due+}', 'two'],
      ['one', '{+A:Ten euros are due}{+A: now}', 'two'],
    ],
    [
      'in a new clause that the first has accepted',
      ['one', 'A fee of {-ten-}{+six+} euros', 'two'],
      ['one', '{+A fee of ten euros+}¶+', 'two'],
      ['one', '{+B:A fee of {-A:ten}}{+A:six}{+B: euros}¶+B', 'two'],
    ],
    [
      'in a new clause that the second has accepted',
      ['one', '{+A fee of ten euros+}¶+', 'two'],
      ['one', 'A fee of {-ten-}{+six+} euros', 'two'],
      ['one', 'A fee of {-B:ten}{+B:six} euros', 'two'],
    ],
    [
      'in a clause written behind another one, which the first has accepted',
      ['one', 'A fee of {-ten-}{+six+} euros', 'two'],
      ['one¶+', '{+A fee of ten euros+}', 'two'],
      ['one¶+B', '{+B:A fee of {-A:ten}}{+A:six}{+B: euros}', 'two'],
    ],
    [
      'in a clause written behind another one, which the second has accepted',
      ['one{+!+}¶+', '{+A fee of ten euros+}¶+', '{+Each day+}', 'two'],
      ['one', 'A fee of {-ten-}{+six+} euros', 'Each day', 'two'],
      ['one{+A:!}', 'A fee of {-B:ten}{+B:six} euros', 'Each day', 'two'],
    ],
    [
      'in a clause that the second has accepted, before which there is another one by now',
      ['one¶+', '{+Each day+}¶+', '{+A fee of ten euros+}', 'two'],
      ['one', 'A fee of ten euros', 'two{+!+}'],
      ['one¶+A', '{+A:Each day}', 'A fee of ten euros', 'two{+B:!}'],
    ],
    [
      'a clause behind a paragraph of which the second has accepted a change',
      ['{-Now -}one¶+', '{+A fee of ten euros+}', 'two'],
      ['one', 'two'],
      ['one¶+A', '{+A:A fee of ten euros}', 'two'],
    ],
    [
      'a clause that the second has accepted, before which its author has struck one',
      ['{-one-}{+A fee of ten euros+}', 'two'],
      ['one', 'A fee of ten euros', 'two{+!+}'],
      ['{-A:one}¶-A', 'A fee of ten euros', 'two{+B:!}'],
    ],
    [
      'the same, where the second has changed the struck one meanwhile',
      ['{-one two-}{+A fee of ten euros+}', 'three'],
      ['one {+and +}two', 'A fee of ten euros', 'three'],
      ['{-A:one }{+B:and }{-A:two}¶-A', 'A fee of ten euros', 'three'],
    ],
    [
      'the same, where another new clause follows',
      ['{-one two-}{+A fee of ten euros+}¶+', '{+Each day+}', 'three'],
      ['one {+and +}two', 'A fee of ten euros', 'Each day', 'three'],
      ['{-A:one }{+B:and }{-A:two}¶-A', 'A fee of ten euros', 'Each day', 'three'],
    ],
    [
      'a clause behind one that its author has accepted',
      ['one', 'A fee of ten euros¶+', '{+Each day+}', 'two'],
      ['one¶+', '{+A fee of ten euros+}', 'two'],
      ['one¶+B', '{+B:A fee of ten euros}¶+A', '{+A:Each day}', 'two'],
    ],
    [
      'beside a moved clause, where the second has accepted all',
      ['one', '{+A fee of ten euros+}¶+', 'To be paid {-soon -}each day', '{-A fee of ten euros-}¶-', 'two{+!+}'],
      ['one', 'A fee of ten euros', 'To be paid each day', 'two'],
      ['one', 'A fee of ten euros', 'To be paid each day', 'two{+A:!}'],
    ],
    [
      'in new words that the second has accepted, and that have grown since',
      ['one {+old red +}house'],
      ['one red house'],
      ['one {+A:old }red house'],
    ],
    [
      'in a moved clause that the first has accepted',
      ['one', 'A fee of {-ten-}{+six+} euros', 'two'],
      ['{-A fee of ten euros-}¶-', 'one', '{+A fee of ten euros+}¶+', 'two'],
      ['{-B:A fee of ten euros}¶-B', 'one', '{+B:A fee of {-A:ten}}{+A:six}{+B: euros}¶+B', 'two'],
    ],
    [
      'in new words that the second has accepted, and the first has gone on with since',
      ['Fee {+in euros, before noon+}'],
      ['Fee in {+old +}euros'],
      ['Fee in {+B:old }euros{+A:, before noon}'],
    ],
    [
      'a moved clause, with a new one behind the next, where the second has accepted all but one change',
      ['{+A fee of ten euros+}¶+', 'one¶+', '{+Each day+}', '{-A fee of ten euros-}¶-', 'two{- old-}'],
      ['A fee of ten euros', 'one', 'Each day', 'two old'],
      ['A fee of ten euros', 'one', 'Each day', 'two{-A: old}'],
    ],
    [
      'in new words that the second has accepted, of which the first has changed one since',
      ['The fee is due {+and paid in pounds+}'],
      ['The fee is due and paid in euros'],
      ['The fee is due and paid in {-A:euros}{+A:pounds}'],
    ],
    [
      'in new words that the first has accepted and changed',
      ['Fee 95', '{-April-}{+Holy Week+}'],
      ['Fee {+80+}', '{+April+}'],
      ['Fee {-B:95}{+B:80}', '{+B:{-A:April}}{+A:Holy Week}'],
    ],
    [
      'where the first has accepted one of two replacements',
      ['The kitchen opens at 8 a.m., Mr Okoro keeps the keys'],
      ['The kitchen opens at {-8 a.m.-}{+7 a.m.+}, {-Mrs Pell-}{+Mr Okoro+} keeps the keys'],
      ['The kitchen opens at {-B:8 a.m.}{+B:7 a.m.}, {-B:Mrs Pell}{+B:Mr Okoro} keeps the keys'],
    ],
    [
      'beside a clause that is gone in the first',
      ['one', 'two{+!+}'],
      ['one', '{-old-}¶-', 'two'],
      ['one', '{-B:old}¶-B', 'two{+A:!}'],
    ],
    [
      'in a clause that is gone in the second',
      ['one', 'A fee of {-ten-}{+six+} euros', 'two'],
      ['one', 'two'],
      ['one', '{-O:A fee of ten}{+A:six}{-O: euros}¶-O', 'two'],
    ],
    [
      'in one of several equal clauses, where the second has accepted that it moved',
      ['one', '{+none+}{+C: yet+}¶+', 'none', 'two', '{-none-}¶-', 'three'],
      ['one', 'none', 'none', 'two', 'three'],
      ['one', 'none{+C: yet}', 'none', 'two', 'three'],
    ],
    [
      'a paragraph that only one has',
      ['one', 'gone for long', 'two{+!+}'],
      ['one', 'two'],
      ['one', '{-O:gone for long}¶-O', 'two{+A:!}'],
    ],
  ])('%s', (_, a, b, combined) => {
    const { document } = combine(a, b)
    expect(document.blocks.map(showBlock)).toEqual(combined)
    // In the case 'new paragraphs in one place' both new clauses come in as 'p1' and both stand in
    // the result, so one of them needs another id. The comparison fails as soon as two blocks
    // share one.
    const ids = document.blocks.map(({ id }) => id)
    expect(new Set(ids).size).toBe(ids.length)
  })
})

test('a new clause of both copies comes once, with what was changed in it since', () => {
  const [mine, copy] = [0, 1].map(() => documentOf(['one', '{+A fee of ten euros+}¶+', 'two'], 'A'))
  const [, clause] = copy!.blocks as readonly ParagraphBlock[]
  const [insertion] = clause!.children as readonly RevisionNode[]
  const part = (id: string, text: string): InlineNode => ({ id, type: 'text', text, format: {} })
  // C's changes start as copies of A's insertion and then take their own ids, kind and author.
  // They are built by hand because the notation has no way to write a deletion inside an
  // insertion.
  const struck = { ...insertion!, id: 'x', revisionId: 'x', changeType: 'delete', author: 'C' } as const
  // A's insertion is cut in two here. The piece ' euros' has a node id of its own but keeps the
  // revisionId, so it still belongs to the same change.
  const children: readonly InlineNode[] = [
    { ...insertion!, children: [part('1', 'A fee of '), { ...struck, children: [part('2', 'ten')] }] },
    { ...struck, id: 'y', revisionId: 'y', changeType: 'insert', children: [part('3', 'six')] },
    { ...insertion!, id: 'z', children: [part('4', ' euros')] },
  ]
  const edited = { ...copy!, blocks: copy!.blocks.with(1, { ...clause!, children }) }
  const expected = ['one', '{+A:A fee of {-C:ten}}{+C:six}{+A: euros}¶+A', 'two']
  for (const [original, revised] of [
    [edited, mine!],
    [mine!, edited],
  ] as const) {
    expect(combineDocuments(original, revised).document.blocks.map(showBlock)).toEqual(expected)
  }
})

// The revised copy has 'two' as one insertion, which the original holds whole, cut by C's 'w', or
// as part of a longer one. In the second case 't' and 'wo' are found again around the 'w'. What A
// wrote later stays a piece apart, as in '{+A:two}{+A:, three}'.
test.each([
  ['behind it', 'one {+two+}{+C:, three+}', 'one {+A:two}{+C:, three}'],
  ['in the middle', 'one {+t+}{+C:w+}{+wo+}', 'one {+A:t}{+C:w}{+A:wo}'],
  ['by its author', '{+So: +}one {+two, three+}', '{+A:So: }one {+A:two}{+A:, three}'],
])('new text of both copies comes once, with what was added since: %s', (_, line, expected) => {
  const { document } = combineDocuments(documentOf([line], 'A'), documentOf(['one {+two+}'], 'A'))
  expect(document.blocks.map(showBlock)).toEqual([expected])
})

test('a new clause that is pending in both copies comes once, also beside one that says almost the same', () => {
  /** With the day of each change behind its sign. */
  const datedDocument = (lines: readonly string[]): WordDocument => {
    // The digits are taken out before paragraphOf reads the lines, or they would count as text. A
    // line ending in '¶+4' could not be read at all, as nothing may follow the sign.
    const document = documentOf(
      lines.map((line) => line.replaceAll(/(\{[-+]|¶[-+])\d/g, '$1')),
      'A',
    )
    const days = lines.join('').matchAll(/(?:\{[-+]|¶[-+])(\d)/g)
    // The reviver hands out one day per 'date' key, so it relies on meeting the dates in text
    // order. That holds because paragraphOf puts children before markRevision, just as the mark
    // ends the line. Each insertion or deletion needs its day: with too few, next() has no value
    // and the lookup throws.
    return JSON.parse(JSON.stringify(document), (key, value) =>
      key === 'date' ? `2026-01-0${days.next().value![1]}T00:00:00Z` : value,
    )
  }
  // The new clause shares 'year', 'floor', 'soon' and 'euros' with the line behind it, so the two
  // are easily taken for each other when clauses are paired by their words.
  const clause = ['one¶+4', '{+4Rent year floor soon roof water euros day+}']
  const [mine, copy] = [
    [...clause, 'Fee euros each year light{+2 old+} floor'],
    [...clause, '{-8Fee euros each year light-}{-2 soon-}{-8 floor-}¶-8'],
  ].map(datedDocument)
  expect(combineDocuments(mine!, copy!).document.blocks.map(showBlock)).toEqual([
    'one¶+A',
    '{+A:Rent year floor soon roof water euros day}',
    '{-A:Fee euros each year light}{+A: old}{-A: soon}{-A: floor}¶-A',
  ])
})

test.each<[name: string, a: readonly string[], b: readonly string[], combined: readonly string[]]>([
  [
    'whose words the other one has changed',
    ['A Green¶+', 'new table', 'house stands'],
    ['A {-Gr-}eenh{-ou-}se {+still +}stands'],
    ['A {-B:Gr}een¶+A', 'table', 'h{-B:ou}se {+B:still }stands'],
  ],
  [
    'that is open, where the other one has cut it elsewhere',
    ['A Greenhouse¶+', 'new table', ' stands'],
    ['A Green¶+', 'new table', 'house stands'],
    ['A Green¶+B', 'table', 'house¶+A', 'table', ' stands'],
  ],
])('a table in the middle of a paragraph leaves it one: %s', (_, a, b, combined) => {
  // Builds 'new table' as a plain paragraph first and swaps in the table afterwards. The lines
  // behind it therefore keep the ids of their places, and an index in lines still fits the same
  // index in blocks.
  const withTable = (lines: readonly string[], author: string): WordDocument => {
    const document = documentOf(lines, author)
    const [table] = tableDocument([['x']], undefined).blocks as [TableBlock]
    const revision: MarkRevision = { id: `t${author}`, type: 'insert', author, date: '2026-01-01T00:00:00Z' }
    const added = { ...table, rows: table.rows.map((row) => ({ ...row, revision })) }
    return { ...document, blocks: document.blocks.map((block, at) => (lines[at] === 'new table' ? added : block)) }
  }
  const { blocks } = combineDocuments(withTable(a, 'A'), withTable(b, 'B')).document
  // In the first case A's table cuts 'Greenhouse' behind 'Green', so B's deletion of 'Gr' lands
  // before the table and that of 'ou' behind it. In the second, the cuts behind 'Green' and behind
  // 'house' both stay, each with its own table.
  expect(blocks.map(showBlock)).toEqual(combined)
})

test('a clause that was moved to the end is new there, although the marks of its move stand in it', () => {
  const { blocks, ...document } = documentOf(['{-one-}¶-', 'two', '{+one+}¶+'], 'A')
  const edge = (id: string): InlineNode => ({ id, type: 'inlineGroup', sourceType: 'moveRange', children: [] })
  const moved = (blocks as readonly ParagraphBlock[]).map((block) => {
    // Only clauses whose mark has changed get the two edges, which are the struck 'one' at the
    // start and the new 'one' at the end. The edges have no text, so the words of both clauses
    // stay the same.
    return block.markRevision ? { ...block, children: [edge('from'), ...block.children, edge('to')] } : block
  })
  const combined = combineDocuments({ ...document, blocks: moved }, documentOf(['one', 'two{+!+}'], 'B')).document
  expect(combined.blocks.map(showBlock)).toEqual(['{-A:one}¶-A', 'two{+B:!}', '{+A:one}¶+A'])
})

test('a new clause before new text that both copies have is a change of its author', () => {
  const [longer, copy] = [['{+A fee+}¶+', '{+Soon +}one'], ['{+Soon +}one']].map((lines) => documentOf(lines, 'A'))
  const { document } = combineDocuments(longer!, copy!)
  expect(document.blocks.map(showBlock)).toEqual(['{+A:A fee}¶+A', '{+A:Soon }one'])
})

test('new rows and columns that came from another copy come once, with what was changed in them since', () => {
  const show = ({ blocks }: WordDocument) =>
    (blocks[0] as TableBlock).rows.map(({ cells }) =>
      cells.map((cell) => cell.blocks.map(showBlock).join('¶')).join('|'),
    )
  const added = { id: 'x', type: 'insert', author: 'A', date: '2025-01-01T00:00:00Z' } as const
  // The '+' before the braces belongs to the cell and makes its column new, while the braces mark
  // the words in it. The second row is new through the change of the row itself.
  const theirs = tableDocument(
    [
      ['Pilot', '120', '+{+day+}'],
      ['{+Tug+}', '{+80+}', '+{+night+}'],
    ],
    added,
  )
  // First the new row and column are carried into a plain table, and then the edited table meets
  // that result. The second step finds the row and column already there, so they must not come
  // again.
  const { document } = combineDocuments(theirs, tableDocument([['Pilot', '120']]))
  const edited = tableDocument(
    [
      ['Pilot', '120', '+{+day+}{+C:s+}'],
      ['{+Tug+}{+C:s+}', '{+95+}', '+{+night+}'],
    ],
    added,
  )
  // 'day' and 'Tug' come once, with C's 's' kept behind them. The amounts differ, so the
  // original's 95 is struck and the revised copy's 80 stands. The cells of the new row show '¶+A'
  // because their paragraph marks are new as well.
  expect(show(combineDocuments(edited, document).document)).toEqual([
    'Pilot|120|{+A:day}{+C:s}',
    '{+A:Tug}{+C:s}¶+A|{-A:95}{+A:80}¶+A|{+A:night}¶+A',
  ])
})

test('a struck row that the other copy has accepted already stays struck, or away', () => {
  const struck = { id: 'x', type: 'delete', author: 'A', date: '2025-01-01T00:00:00Z' } as const
  const pending = tableDocument([['Pilot {+80+}'], ['{-Tug-}']], struck)
  const accepted = tableDocument([['Pilot 95']])
  const marksOf = ({ blocks }: WordDocument) => (blocks[0] as TableBlock).rows.map(({ revision }) => revision?.type)
  // The order of the copies decides. With the pending copy as the revised one the row is still
  // there and struck; with the accepted one as the revised copy it is gone.
  expect(marksOf(combineDocuments(accepted, pending).document)).toEqual([undefined, 'delete'])
  expect(marksOf(combineDocuments(pending, accepted).document)).toEqual([undefined])
})

test('headers know, too, what one of the copies has accepted', () => {
  const by = { author: 'A', date: '2026-01-01T00:00:00Z' }
  const markup = [
    { text: 'Draft of ' },
    { text: 'May', revision: { ...by, id: 'a', type: 'delete' } },
    { text: 'June', revision: { ...by, id: 'b', type: 'insert' } },
  ] as const
  const withHeader = (line: HeaderFooterMarkup): WordDocument => {
    const document = createBlankDocument('')
    return { ...document, sections: [{ ...document.sections[0]!, header: { content: [line] } }] }
  }
  const pending = withHeader({ runs: [{ text: 'Draft of June' }], markup })
  const accepted = withHeader({ runs: [{ text: 'Draft of June' }] })
  // The count tells what the original brings into the revised copy. Both read 'Draft of June' once
  // the change is accepted, so neither order adds anything.
  expect(combineDocuments(pending, accepted).added).toBe(0)
  expect(combineDocuments(accepted, pending).added).toBe(0)
})

test('a header that only one copy has comes over, and notes that both have added keep their own words', () => {
  const written = (text: string, author: string) => {
    return { text, revision: { author, date: '2026-01-01T00:00:00Z', id: text, type: 'insert' } } as const
  }
  // Both copies call their note '1' though its words differ, and no paragraph refers to it. The
  // result keeps the revised copy's words without mixing the two.
  const copyOf = (note: string, author: string): WordDocument => {
    return {
      ...documentOf(['one'], author),
      footnotes: [{ id: '1', text: note, body: [{ runs: [written(note, author)] }] }],
    }
  }
  const theirs = copyOf('Deliveries excepted', 'A')
  const markup = [written('Draft of May', 'A')]
  const header = { content: [{ runs: [{ text: 'Draft of May' }], markup }] }
  const { document } = combineDocuments(
    { ...theirs, sections: [{ ...theirs.sections[0]!, header }] },
    copyOf('Measured by the meter', 'B'),
  )
  expect(document.footnotes.map(({ text }) => text)).toEqual(['Measured by the meter'])
  // The revised copy was given no such header, so it comes from the original, with A's insertion
  // still pending.
  expect(document.sections[0]!.header?.content).toMatchObject([
    { runs: [{ text: 'Draft of May' }], markup: [{ revision: { author: 'A', type: 'insert' } }] },
  ])
})

test('where one person has accepted all changes, only later ones are added, even if every clause was written anew', () => {
  const changes = [
    '{-Ships pay by length-}¶-',
    '{+Boats pay by weight+}¶+',
    '{-Boats pay by weight-}¶-',
    '{+Ships pay by length+}',
  ]
  // Accepting all of this turns seven lines into four. The struck clauses go together with their
  // marks, and the '¶-' behind 'wait' joins ' outside' to it, which gives 'Tugs wait outside'.
  const pending = documentOf([...changes, 'Tugs {-never -}wait¶-', ' outside', '{-Pilots-}{+Crews+} rest'], 'A')
  const accepted = ['Boats pay by weight', 'Ships pay by length', 'Tugs wait outside', 'Crews rest']
  const both = (copy: WordDocument) => [combineDocuments(pending, copy), combineDocuments(copy, pending)]
  expect(both(documentOf(accepted, 'B')).map(({ added }) => added)).toEqual([0, 0])
  const [into, from] = both(documentOf([...accepted.slice(0, 3), 'Crews rest{+ well+}'], 'B'))
  // Only ' well' is news. Where the copy that has it is the revised one it is there already and
  // counts 0; where that copy is the original, it comes over as one change.
  expect([into!.added, from!.added]).toEqual([0, 1])
  expect(showBlock(from!.document.blocks.at(-1)!)).toBe('{-A:Pilots}{+A:Crews} rest{+B: well}')
})

test('a clause written behind another one is one change with its end, also in the other copy', () => {
  const copy = documentOf(['one¶+', '{+new+}', 'two'], 'A')
  const [first, clause] = copy.blocks as readonly ParagraphBlock[]
  const [text] = clause!.children as readonly RevisionNode[]
  // The text takes the id of the mark before it as its revisionId, while paragraphOf would give
  // the two separate ids. Together they are one change, so the count is 1 although two places
  // carry it.
  const children = [{ ...text!, revisionId: first!.markRevision!.id }]
  const { added } = combineDocuments(
    { ...copy, blocks: copy.blocks.with(1, { ...clause!, children }) },
    documentOf(['one', 'two'], 'B'),
  )
  expect(added).toBe(1)
})

test('a clause that was struck whole stays one change, also where the other copy has changed it', () => {
  const copy = documentOf(['one', '{-two-}¶-', 'three'], 'A')
  const [, struck] = copy.blocks as readonly ParagraphBlock[]
  const [text] = struck!.children as readonly RevisionNode[]
  // Text and mark are one change here too. B's 'w' cuts the struck 'two' into 't' and 'wo', and
  // both pieces still count as that one.
  const children = [{ ...text!, revisionId: struck!.markRevision!.id }]
  const { document, added } = combineDocuments(
    { ...copy, blocks: copy.blocks.with(1, { ...struck!, children }) },
    documentOf(['one', 't{+w+}wo', 'three'], 'B'),
  )
  expect([added, showBlock(document.blocks[1]!)]).toEqual([1, '{-A:t}{+B:w}{-A:wo}¶-A'])
})

test('a copy without changes adds nothing', () => {
  const { document, added } = combine(['one', 'two'], ['one', '{+new+}¶+', 'two'])
  expect([added, document.blocks.map(showBlock)]).toEqual([0, ['one', '{+B:new}¶+B', 'two']])
})

test('changes that one copy has from the other come once', () => {
  const lines = ['one {+two+}', '{+new+}¶+', 'thr{-e-}e', '{+last+}¶+']
  const { document, added } = combineDocuments(documentOf(lines, 'A'), documentOf(lines, 'A'))
  expect([added, document.blocks.length]).toEqual([0, 4])
})

test('comments of the other copy stay at their words, whatever was changed there, and also in clauses that one was cut into', () => {
  const withComments = (document: WordDocument, author: string, words: readonly string[]): WordDocument => {
    // Both copies number their comments from 0, so 'comment0' is one remark in the first copy and
    // another in the second. The result has to tell them apart.
    const comments = words.map((text, index) => ({ id: `comment${index}`, durableId: `000${index}`, author, text }))
    const anchored = ({ children, ...paragraph }: ParagraphBlock): ParagraphBlock => {
      // Goes into changes as well, since 'Tugs' stands inside an insertion.
      const commented = (node: InlineNode): readonly InlineNode[] => {
        if (node.type === 'revision') return [{ ...node, children: node.children.flatMap(commented) }]
        const index = node.type === 'text' ? words.findIndex((word) => node.text.includes(word)) : -1
        if (node.type !== 'text' || index < 0) return [node]
        // 'The feast is on 24 May 2026' becomes 'The feast is on ', an anchor around '24 May', and
        // ' 2026'. The word has to occur once in the node, because a second occurrence would give
        // a third piece that is not taken over.
        const [before, after] = node.text.split(words[index]!)
        const part = (text: string, place: string) => ({ ...node, id: `${node.id}${place}`, text })
        const anchor = { id: `anchor${index}`, type: 'commentAnchor', commentId: `comment${index}` } as const
        return [part(before!, 'a'), { ...anchor, children: [part(words[index]!, 'b')] }, part(after!, 'c')]
      }
      return { ...paragraph, children: children.flatMap(commented) }
    }
    return { ...document, blocks: document.blocks.map((block) => anchored(block as ParagraphBlock)), comments }
  }
  // The last clause is new in both copies; one person has refused that the one before it goes.
  const lines = ['The feast is on 24 May 2026', 'Pilots rest, crews wait', 'Cooks work', '{+Tugs pay+}¶+']
  const changed = [
    'The {+great +}feast is on {-24-}{+25+} May 2026',
    'Pilots rest,¶+',
    'crews wait{+ here+}',
    '{-Cooks work-}¶-',
    '{+Tugs pay+}¶+',
  ]
  const { document } = combineDocuments(
    withComments(documentOf(lines, 'B'), 'A', ['24 May', 'Pilots', 'Tugs']),
    withComments(documentOf(changed, 'B'), 'B', ['feast']),
  )
  // Collects under each comment the words that its anchors cover. Two comments with the same id
  // would fall together here, and the list below would have fewer than four entries.
  const words = new Map(document.comments.map(({ id, author, text }) => [id, `${author} ${text}: `]))
  const visit = (node: InlineNode): void => {
    if (node.type === 'commentAnchor') words.set(node.commentId, words.get(node.commentId) + show(node))
    if ('children' in node) node.children.forEach(visit)
  }
  for (const block of document.blocks) (block as ParagraphBlock).children.forEach(visit)
  // The comment on '24 May' now spans the replaced number, both the struck 24 and the new 25.
  // 'Pilots' has come along into the first of the two clauses that its line was cut into. The
  // revised copy's own comment is listed first.
  expect([...words.values()]).toEqual([
    'B feast: feast',
    'A 24 May: {-B:24}{+B:25} May',
    'A Pilots: Pilots',
    'A Tugs: Tugs',
  ])
})

test('a new clause with a comment stands there once, also if the other copy has accepted it before it was changed', () => {
  const own = documentOf(['one two', 'three four¶+', '{+five six seven+}', 'eight{+ nine+}'], 'A')
  const blocks = own.blocks.map((block) => {
    const { children, ...paragraph } = block as ParagraphBlock
    const anchor: InlineNode = { id: `on ${block.id}`, type: 'commentAnchor', commentId: 'c', children }
    return block.id === 'p2' ? { ...paragraph, children: [anchor] } : block
  })
  // This copy has accepted the new clause and then gained ' more' without a mark, which therefore
  // comes under R, the name given for the revised copy. The clause must be recognised although the
  // original holds it inside an anchor.
  const other = documentOf(['one two', 'three four', 'five six seven more', 'eight'], 'B')
  const { document } = combineDocuments({ ...own, blocks }, other, { revisedAuthor: 'R' })
  expect(document.blocks.map(showBlock)).toEqual([
    'one two',
    'three four',
    'five six seven{+R: more}',
    'eight{+A: nine}',
  ])
})

test('answers that both copies have to one comment stand below it in their order', () => {
  const copyWith = (...replies: readonly (readonly [author: string, text: string, createdAt: number])[]) => {
    const answers = replies.map(([author, text, createdAt], index) => ({
      id: `reply${index}`,
      author,
      text,
      createdAt,
    }))
    const comment = { id: 'comment', author: 'A', text: 'When?', createdAt: 1000, replies: answers }
    return { ...documentOf(['one'], 'A'), comments: [comment] }
  }
  const { comments } = combineDocuments(
    copyWith(['B', 'Soon', 2000], ['B', 'In May', 4000]),
    copyWith(['B', 'Soon', 2000], ['A', 'Which month?', 3000]),
  ).document
  // 'Soon' is the same in both copies and comes once. The rest follow by createdAt, 2000, 3000 and
  // 4000, which puts the revised copy's answer between the two of the original.
  expect(comments.map(({ replies }) => replies?.map(({ text }) => text))).toEqual([['Soon', 'Which month?', 'In May']])
})

test('a new clause counts on in the list of its neighbours, also if the other copy keeps that list otherwise', () => {
  const copyWith = (listId: string, lines: readonly string[], author: string): WordDocument => {
    const { blocks, ...document } = documentOf(lines, author)
    // Both copies define the lists '1' and '2'. They differ in the name of these and in which of
    // them their clauses use.
    const numberingDefinitions = ['1', '2'].map((id) => ({ id, kind: 'numbering' as const, levels: [], name: listId }))
    return { ...document, numberingDefinitions, blocks: blocks.map((block) => ({ ...block, listId, listLevel: 0 })) }
  }
  const { document } = combineDocuments(
    copyWith('1', ['Boats', 'Season', '{+Jackets+}¶+'], 'A'),
    copyWith('2', ['Boats', 'Season'], 'B'),
  )
  // 'Jackets' has list '1' in its own copy but follows 'Season', which is in list '2' here. It
  // takes '2' like its neighbours, and no third definition is added.
  expect(document.blocks.map((block) => 'listId' in block && block.listId)).toEqual(['2', '2', '2'])
  expect(document.numberingDefinitions).toHaveLength(2)
})

test('a new clause stays in its list, also if another one says the same', () => {
  const copyOf = (lines: readonly string[], author: string): WordDocument => {
    const { blocks, ...document } = documentOf([...lines, 'Between', 'Boats', 'Season'], author)
    // The given lines are in list '1', 'Between' has no list, and what follows is in list '2'.
    // With three given lines these are the indexes 0 to 2, 3, and 4 to 5.
    const listOf = (index: number) =>
      index < lines.length ? { listId: '1' } : index > lines.length ? { listId: '2' } : {}
    return { ...document, blocks: blocks.map((block, index) => ({ ...block, ...listOf(index) })) }
  }
  const { document } = combineDocuments(
    copyOf(['Boats', 'Season', '{+Jackets+}¶+'], 'A'),
    copyOf(['Boats', 'Season'], 'B'),
  )
  const lists = document.blocks.map((block) => ('listId' in block ? block.listId : ''))
  // 'Boats' and 'Season' occur in both lists, so the words before 'Jackets' alone do not tell its
  // place. The third '1' shows that it went behind the first pair.
  expect(lists).toEqual(['1', '1', '1', '', '2', '2'])
})

// The author is 'A' in both copies, so the name cannot tell the two people apart; the changes
// differ in their day and content. Both additions are kept, the original's first.
test.each<[name: string, a: readonly string[], b: readonly string[], combined: readonly string[]]>([
  [
    'a clause',
    ['one¶+', '{+mine+}', 'two'],
    ['one¶+', '{+yours+}', 'two'],
    ['one¶+A', '{+A:mine}¶+A', '{+A:yours}', 'two'],
  ],
  [
    'two clauses',
    ['one¶+', '{+mine+}¶+', '{+mine too+}', 'two'],
    ['one¶+', '{+yours+}¶+', '{+yours too+}', 'two'],
    ['one¶+A', '{+A:mine}¶+A', '{+A:mine too}¶+A', '{+A:yours}¶+A', '{+A:yours too}', 'two'],
  ],
  ['a picture or note', ['one{+*+}'], ['one{+*+}'], ['one{+A:?}{+A:?}']],
])('two people without a name both keep what they added in one place: %s', (_, a, b, combined) => {
  const copyOf = (lines: readonly string[], day: string): WordDocument =>
    JSON.parse(JSON.stringify(documentOf(lines, 'A')), (key, value) => {
      // A node whose text is '*' is replaced whole by a picture. Its asset is named after the day,
      // so the two copies hold different pictures, which both show as '?'.
      if (key === 'date') return day
      return value?.text === '*' ? { id: `${day}*`, type: 'inlinePicture', assetId: day } : value
    })
  const { document } = combineDocuments(copyOf(a, '2026-01-02'), copyOf(b, '2026-01-03'))
  expect(document.blocks.map(showBlock)).toEqual(combined)
})

test('a note comes over with the style of its text', () => {
  const reference: InlineNode = { id: 'ref', type: 'footnoteReference', footnoteId: '1' }
  const by = { author: 'A', date: '2026-01-01T00:00:00Z', type: 'revision', revisionId: 'r' } as const
  const own = documentOf(['one'], 'A')
  const { document } = combineDocuments(
    {
      ...own,
      blocks: own.blocks.map((block) => {
        // The reference goes into a pending insertion of the original, so the note that it points
        // to has to come along with it.
        const { children, ...paragraph } = block as ParagraphBlock
        return {
          ...paragraph,
          children: [...children, { ...by, id: 'new', changeType: 'insert', children: [reference] }],
        }
      }),
      styles: [...own.styles, { id: 'Small', name: 'footnote text' }],
      footnotes: [{ id: '1', text: 'By letter', body: [{ runs: [{ text: 'By letter' }], styleId: 'Small' }] }],
    },
    documentOf(['one'], 'B'),
  )
  expect(document.footnotes.map(({ text }) => text)).toEqual(['By letter'])
  // The body of the note names its style by id, so that style has to come over too. It stands
  // behind the styles that the result has besides.
  expect(document.styles.at(-1)).toEqual({ id: 'Small', name: 'footnote text' })
})

test.each<[name: string, a: readonly string[], b: readonly string[], combined: readonly string[]]>([
  [
    'written behind the last one',
    ['2 Courts¶+', '1 {+Insurance+}¶+', '2 {+Fire+}'],
    ['2 Courts¶+', '2 {+Costs+}'],
    ['2 Courts¶+B', '2 {+B:Costs}¶+A', '1 {+A:Insurance}¶+A', '2 {+A:Fire}'],
  ],
  [
    'written behind the last one, the section here',
    ['2 Courts¶+', '2 {+Costs+}'],
    ['2 Courts¶+', '1 {+Insurance+}¶+', '2 {+Fire+}'],
    ['2 Courts¶+A', '2 {+A:Costs}¶+B', '1 {+B:Insurance}¶+B', '2 {+B:Fire}'],
  ],
  [
    'written behind the last one, where the other one ends with a section',
    ['2 Courts¶+', '2 {+Copies+}¶+', '1 {+Term+}'],
    ['2 Courts¶+', '2 {+Costs+}'],
    ['2 Courts¶+B', '2 {+B:Costs}¶+A', '2 {+A:Copies}¶+A', '1* {+A:Term}'],
  ],
  [
    'put in before the next one',
    ['2 Courts', '2 {+Costs+}¶+', '1 Names'],
    ['2 Courts', '1 {+Insurance+}¶+', '2 {+Fire+}¶+', '1 Names'],
    ['2 Courts', '2 {+A:Costs}¶+A', '1 {+B:Insurance}¶+B', '2 {+B:Fire}¶+B', '1 Names'],
  ],
])('a new clause stays in its section where the other copy begins a new one: %s', (_, a, b, combined) => {
  const clausesOf = (lines: readonly string[], author: string): WordDocument => {
    // The first character is the list level and the text starts behind the space: '1
    // {+Insurance+}¶+' is a new clause of level 1. The prefix has to go before paragraphOf reads
    // the line.
    const { blocks, ...document } = documentOf(
      lines.map((line) => line.slice(2)),
      author,
    )
    const inList = (block: WordBlock, at: number): WordBlock => {
      const listLevel = Number(lines[at]![0])
      return block.type === 'paragraph' ? { ...block, format: { listType: 'decimal' }, listId: '1', listLevel } : block
    }
    return { ...document, blocks: blocks.map(inList) }
  }
  const { document } = combineDocuments(clausesOf(a, 'A'), clausesOf(b, 'B'), {})
  // A star tells that the paragraph's end had another look before.
  const show = (block: WordBlock) => {
    const { listLevel, propertyRevision } = block as ParagraphBlock
    return `${listLevel}${propertyRevision ? '*' : ''} ${showBlock(block)}`
  }
  // A clause of level 2 belongs to the section above it. In the first case 'Costs' has to come
  // right behind 'Courts', since behind 'Insurance', of level 1, it would count as part of that
  // section. This goes before the order of the copies: in the second case it is the original's
  // 'Costs' that stands first.
  expect(document.blocks.map(show)).toEqual(combined)
})

test('words with another look in which somebody has written since are found again in the other copy', () => {
  const copy = documentOf(['{~The ~}{+big +}{~house~} stands'], 'B')
  const [block] = copy.blocks as readonly [ParagraphBlock]
  // Each piece still knows the look of the whole.
  const [before] = documentOf(['The house'], 'B').blocks as readonly [ParagraphBlock]
  // 'The ' and 'house' are two changes of look, and each is given 'The house' as its former text.
  // Put together, these would say 'The house' twice, so the plain copy can only be matched if the
  // repeated words are not counted again.
  const children = block.children.map((node) =>
    node.type === 'revision' && node.changeType === 'format' ? { ...node, previousChildren: before.children } : node,
  )
  const { document } = combineDocuments(documentOf(['The house stands'], 'A'), {
    ...copy,
    blocks: [{ ...block, children }],
  })
  expect(document.blocks.map(showBlock)).toEqual(['{~B:The }{+B:big }{~B:house} stands'])
})
