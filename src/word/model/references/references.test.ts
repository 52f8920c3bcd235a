/*
 * Checks references together with the parts of the model that they lean on: captions, bookmarks,
 * chapters, form boxes, headers, comment changes and computed fields. Small builders make nodes,
 * paragraphs and documents, and the cases compare what the model reads from them with expected
 * values. Most fields start with a stale result such as "0" or "x", so a right answer has to be
 * worked out rather than copied. The builders share one counter for ids.
 */
import { describe, expect, it } from 'vitest'
import type { ParagraphBlock, WordBlock } from '../records/block'
import { commentLifecycle } from '../review/comment-lifecycle'
import type { DocxCommand } from '../commands'
import { createBlankDocument } from '../looks/default-styles'
import type { WordDocument } from '../records/document'
import { headerFooterRunsFromInlines, resolveHeaderFooterVariant } from '../header-footer'
import type { FieldNode, InlineNode } from '../records/inline'
import { buildChapterIndex, collectInlineControls, isTableRepairable } from '../structure'
import { createParagraph } from '../text/text'
import { bookmarkTexts, collectBookmarkTargets } from './bookmark'
import { captionParts } from './caption'
import { FieldResults } from './field-results'
import { collectReferenceTargets, resolveReferenceSource } from './reference-target'

/**
 * Ids have to differ across nodes: `TableFormulas` keeps results by field id, so two formulas with
 * one id would share an answer.
 */
let count = 0
const id = () => `n${++count}`
const text = (value: string, format = {}): InlineNode => ({ id: id(), type: 'text', text: value, format })
/**
 * `fieldType` is left empty, so the type has to be read from the instruction.
 */
const field = (instruction: string, result = ''): FieldNode => ({
  id: id(),
  type: 'field',
  fieldType: '',
  instruction,
  children: [text(result)],
})
const mark = (name: string, rangeRole: 'single' | 'start' | 'end', ...children: InlineNode[]): InlineNode => ({
  id: id(),
  type: 'bookmark',
  name,
  rangeRole,
  children,
})
/**
 * Bookmarks can also be held by a pair of empty markers. The end has no name and is matched with
 * its start by `sourceId`.
 */
const edge = (end: 'Start' | 'End', sourceId: string, name?: string) =>
  ({ id: id(), type: 'inlineGroup', sourceType: `bookmark${end}`, sourceId, name, children: [] }) as InlineNode
const paragraph = (name: string, ...children: InlineNode[]): ParagraphBlock => ({ ...createParagraph(name), children })
/**
 * `more` comes last and replaces what the blank document has, including its blocks if given.
 */
const documentOf = (blocks: WordBlock[], more: Partial<WordDocument> = {}): WordDocument => ({
  ...createBlankDocument('References'),
  blocks,
  ...more,
})

describe('bookmarks and references', () => {
  const caption = paragraph(
    'cap',
    mark('_Ref1', 'single', text('Figure '), field('SEQ Figure', '1')),
    text('：  A tree'),
  )
  // The style and the outline level disagree on purpose: the style says 2, the outline level 0
  // would say 1. The spaces round the word must go from the label.
  const heading = { ...paragraph('head', text(' Growth ')), styleId: 'Heading_2', outlineLevel: 0 }
  // A heading that holds a picture and no words, which must not be offered as a target.
  const logo = { ...paragraph('logo', text('\uFFFC')), styleId: 'Heading_1' }
  // "Long" is held by two nodes, with "two" between them outside of both. "Marked" runs from a
  // marker in `b` to one in `c`. The end marker "7" has no start and must not disturb the others.
  const document = documentOf([
    logo,
    heading,
    caption,
    paragraph('a', mark('Long', 'start', text('one'))),
    paragraph('b', text('two'), mark('Long', 'end', text('three')), edge('End', '7'), edge('Start', '8', 'Marked')),
    paragraph('c', text('inside'), edge('End', '8'), field('REF Long \\h', 'x'), field('REF _Ref1', 'x')),
  ])

  it('finds the parts of a caption', () => {
    // "Figure " is 7 long and the field's result adds 1, so the label and number end at 8. The
    // colon and two spaces take 8 to 10, and "A tree" runs from 11 to 17.
    expect(captionParts(caption)).toMatchObject({
      label: 'Figure',
      labelAndNumber: { start: 0, end: 8 },
      captionText: { start: 11, end: 17 },
    })
  })

  it('reads bookmarks that nodes or markers hold, across paragraphs', () => {
    // The words between the two nodes of "Long" belong to it, and the break between paragraphs
    // counts as a newline.
    expect(Object.fromEntries(bookmarkTexts(document))).toMatchObject({ Long: 'one\ntwothree', Marked: 'inside' })
    const listed = collectBookmarkTargets(document)
    // "Marked" is read-only as markers hold it. The last number counts the fields that refer to
    // each bookmark: one each for "_Ref1" and "Long", none for "Marked".
    expect(listed.map(({ name, readOnly, dependencies }) => [name, readOnly, dependencies.length])).toEqual([
      ['_Ref1', false, 1],
      ['Long', false, 1],
      ['Marked', true, 0],
    ])
  })

  it('names a bookmark round a picture by the words beside it, else by itself', () => {
    // A function, so that each paragraph gets a node with an id of its own.
    const logoMark = () => mark('Logo', 'single', text('\uFFFC'))
    const labels = [[text('Our '), logoMark()], [logoMark()]].map(
      (nodes) => collectBookmarkTargets(documentOf([paragraph('p', ...nodes)]))[0]!.label,
    )
    expect(labels).toEqual(['Our', 'Logo'])
  })

  it('gives the number of a paragraph whose bookmark ends in the next one, whatever the case of its name', () => {
    const numbering = { id: '1', level: 0, marker: '4.' } as ParagraphBlock['numbering']
    const clause = { ...paragraph('clause', edge('Start', '9', 'Clause4'), text('Rent')), numbering }
    // The first code differs from the bookmark's name in case, and the last names a bookmark that
    // doesn't exist.
    const codes = ['REF clause4 \\r \\h', 'REF Clause4', 'REF Clause5'].map((code) => field(code))
    const results = new FieldResults(documentOf([clause, paragraph('next', edge('End', '9'), ...codes)]))
    // The marker "4." loses its full stop in the result. The bookmark ends at the very start of
    // the next paragraph, which adds nothing to "Rent".
    expect(codes.map((code) => results.of(code)?.text)).toEqual(['4', 'Rent', 'Error! Reference source not found.'])
  })

  it('finds bookmarks in notes and headers', () => {
    const codes = ['REF InNote \\h', 'REF InHeader', 'REF InNote \\r'].map((code) => field(code))
    const document = documentOf([paragraph('p', ...codes)])
    // Gives the same bookmark to several runs: "the " and "lease" have to be joined into one text.
    const runs = (name: string, ...texts: string[]) => texts.map((one) => ({ text: one, bookmarks: [name] }))
    // The sections are doubled, so the header's bookmark occurs twice, yet its text must come out
    // once. A bookmark in a note has no paragraph number to give, hence the undefined.
    const results = new FieldResults({
      ...document,
      footnotes: [
        { id: '1', text: 'See the lease', body: [{ runs: [{ text: 'See ' }, ...runs('InNote', 'the ', 'lease')] }] },
      ],
      sections: [...document.sections, ...document.sections].map((section) => ({
        ...section,
        header: { content: [{ runs: runs('InHeader', 'Draft') }] },
      })),
    })
    expect(codes.map((code) => results.of(code)?.text)).toEqual(['the lease', 'Draft', undefined])
  })

  it('offers targets and knows what a field shows of one', () => {
    const targets = collectReferenceTargets(document)
    expect(targets.map((one) => one.id)).toContain('caption:cap')
    expect(targets.map((one) => one.id)).not.toContain('heading:logo')
    expect(targets.find((one) => one.id === 'heading:head')).toMatchObject({ level: 2, label: 'Growth' })
    expect(targets.find((one) => one.id === 'bookmark:Long')).toMatchObject({ blockId: 'a', endBlockId: 'b' })
    // The bookmark covers 0 to 8 of the caption, which is its label and number, so the plain REF
    // resolves to the caption and that part of it.
    expect(resolveReferenceSource(document, field('REF _Ref1 \\h'))).toMatchObject({
      source: { id: 'caption:cap' },
      insertAs: 'labelAndNumber',
      includePosition: false,
    })
  })
})

it('gives each block its chapter', () => {
  const head = (name: string, level: number, title: string) => ({
    ...createParagraph(name, title),
    styleId: `heading${level}`,
  })
  const { index } = buildChapterIndex(
    documentOf([createParagraph('p'), head('h1', 1, 'Plan'), head('h3', 3, 'A/B'), head('h1b', 1, 'Plan')]),
  )
  // What stands before the first heading belongs to the "document" chapter. The slash in "A/B"
  // becomes a hyphen, which keeps it apart from the slash between levels, and the second "Plan" is
  // told from the first by its count.
  expect(index.chapters.map(({ key, level }) => [key, level])).toEqual([
    ['document', 0],
    ['/plan#1', 1],
    ['plan#1/a-b#1', 3],
    ['/plan#2', 1],
  ])
})

it('finds boxes to tick, and which are locked', () => {
  const box = { ...field('FORMCHECKBOX'), formField: { enabled: false, checkBox: { defaultChecked: true } } }
  const group: InlineNode = { id: 'g', type: 'inlineGroup', contentControlId: '5', children: [text('☐')] }
  // The form field takes offset 0 although its result is empty, and the group's box takes 1. The
  // "a" at 2 is no box, so the symbols stand at 3 and 4.
  const one = paragraph('p', box, group, text('a\uf0fe', { fontFamily: '"Wingdings"' }), text('☐'))
  const controls = collectInlineControls(
    documentOf([one], { contentControls: [{ id: '5', type: 'checkBox', inlineNodeId: 'g', lock: 'contentLocked' }] }),
    one,
  )
  // The first box is locked because its form field isn't enabled, the second by the lock of its
  // content control. Plain symbols have nothing that locks them.
  expect(controls.map(({ kind, checked, offset, locked }) => [kind, checked, offset, locked])).toEqual([
    ['formField', true, 0, true],
    ['contentControl', false, 1, true],
    ['symbol', true, 3, false],
    ['symbol', false, 4, false],
  ])
})

// The spans of the row above add up to 3 each time. The first two rows fall one column short, but
// only the first has a cell as wide as the one above it. The third is already full.
it.each([
  [[2, 1], [2], true],
  [[1, 1, 1], [2], false],
  [[2, 1], [3], false],
])('a row of %j above one of %j can be repaired: %j', (above, row, expected) => {
  const rowOf = (spans: number[]) => ({
    id: id(),
    cells: spans.map((columnSpan) => ({ id: id(), columnSpan, blocks: [] })),
  })
  expect(isTableRepairable({ id: 't', type: 'table', rows: [rowOf(above), rowOf(row)] })).toBe(expected)
})

describe('headers and footers', () => {
  // Each section is a different way of having no default header: none at all, only one for the
  // first page, one that is explicitly unlinked, and one that is empty. The first two go back to
  // "First"; the unlinked and the empty one don't.
  const sections = [
    { id: 's0', header: { text: 'First' } },
    { id: 's1' },
    { id: 's2', header: { firstPageContent: [] } },
    { id: 's3', header: { linkedToPrevious: false } },
    { id: 's4', header: { text: '' } },
  ]
  it.each([
    [1, 'First', true],
    [2, 'First', true],
    [3, undefined, false],
    [4, '', false],
  ])('section %d shows %j', (index, shown, linkedToPrevious) => {
    expect(resolveHeaderFooterVariant(sections, index, 'header', 'default')).toMatchObject({ linkedToPrevious })
    expect(resolveHeaderFooterVariant(sections, index, 'header', 'default').text).toBe(shown)
  })

  it('take edited text as runs', () => {
    // The TC field leaves nothing behind, the REF stays as text that remembers its instruction,
    // and PAGE stays a field, so its old result "3" isn't kept as text.
    const nodes = [text('a'), field('TC "x"', 'gone'), field('REF b', 'b'), field('PAGE', '3'), text('c')]
    expect(headerFooterRunsFromInlines(nodes, undefined)).toMatchObject([
      { type: 'text', text: 'a' },
      { type: 'text', text: 'b', field: { instruction: 'REF b' } },
      { type: 'field', fieldType: 'PAGE' },
      { type: 'text', text: 'c' },
    ])
  })
})

describe('comments', () => {
  const thread = { id: 'c', author: 'a', text: 'Why?', externalId: 'x' }
  const anchor: InlineNode = { id: 'k', type: 'commentAnchor', commentId: 'c', children: [text('here')] }
  const withAnchor = documentOf([paragraph('p', anchor), paragraph('q')], { comments: [thread] })
  // The thread stays in `comments` and just its anchor is gone, which is why the first case
  // expects "detached" and not "deleted".
  const without = { ...withAnchor, blocks: [paragraph('p'), withAnchor.blocks[1]!] }
  // Keeps the action and reason of each event, in order, and drops the rest.
  const happened = (from: WordDocument, to: WordDocument, type: string, options = {}) =>
    commentLifecycle(from, to, [{ type } as DocxCommand], { transactionId: 't', ...options }).map(
      ({ action, reason }) => [action, reason],
    )

  // Each case holds the end of its title, the document before and after, the command's type and
  // the expected events. The last one removes a paragraph without an anchor, so no comment is
  // affected.
  it.each<[string, WordDocument, WordDocument, string, string[][]]>([
    ['their place', withAnchor, without, 'revision.accept', [['detached', 'revisionAccepted']]],
    ['themselves', withAnchor, { ...withAnchor, comments: [] }, 'comment.deleteAll', [['deleted', 'command']]],
    [
      'their text and state',
      withAnchor,
      { ...withAnchor, comments: [{ ...thread, text: 'What?', resolved: true }] },
      'comment.edit',
      [
        ['edited', 'command'],
        ['resolved', 'command'],
      ],
    ],
    [
      'nothing, when other text changes',
      withAnchor,
      { ...withAnchor, blocks: [withAnchor.blocks[0]!] },
      'text.insert',
      [],
    ],
  ])('report when they lose or change %s', (_, from, to, type, expected) => {
    expect(happened(from, to, type)).toEqual(expected)
  })

  it('come back by undoing', () => {
    // The same two documents the other way round: the anchor returns, and the `history` option
    // gives the reason.
    expect(happened(without, withAnchor, 'history.undo', { history: true })).toEqual([['reattached', 'history']])
  })
})

it('adds up the rows above that are filled in, as far as a heading or a gap', () => {
  const sum = field('=SUM(ABOVE)', '0')
  // Read upwards from the sum: the two empty cells next to it are skipped, 12 and 7 are added, and
  // the empty cell above them ends the list. So 40 isn't reached and the sum is 19.
  const column = ['40', '', '7', '12', '', '']
  // Corrected with changes tracked.
  const struck = { id: id(), type: 'revision', changeType: 'delete', children: [text('1')] } as unknown as InlineNode
  // The struck out "1" stands before the words of every cell above. If it counted, 12 would be
  // read as 112 and the empty cells as 1.
  const cells = [...column.map((words) => paragraph(id(), struck, text(words))), paragraph(id(), sum)]
  const rows = cells.map((block) => ({ id: id(), cells: [{ id: id(), blocks: [block] }] }))
  expect(new FieldResults(documentOf([{ id: 'table', type: 'table', rows }])).of(sum)?.text).toBe('19')
})

it('counts with answers of a form by the names of their bookmarks, also outside of tables', () => {
  const answer = (name: string, words: string): InlineNode => ({
    id: id(),
    type: 'bookmark',
    name,
    children: [text(words)],
  })
  const formula = (code: string) => field(`=${code} \\# "0.00"`, '0')
  const net = formula('Nights*Text2')
  const total = formula('ROUND(net*1.2, 1)')
  // A formula with a nested PAGE field can't be worked out without the layout, so it must give
  // undefined.
  const shifted = { ...field('= -1', '4'), instructionFields: [field('PAGE', '5')] }
  const netMark: InlineNode = { id: id(), type: 'bookmark', name: 'Net', children: [net] }
  const document = documentOf([
    paragraph(id(), answer('Nights', '12'), answer('Text2', '5.25'), netMark, total, shifted),
  ])
  const results = new FieldResults(document)
  // `total` is asked first, so it has to work out `net` by itself instead of using the "0" it
  // shows: 12 × 5.25 = 63, then 63 × 1.2 = 75.6, written with two decimals. It also finds "Net" by
  // a name in small letters.
  expect([total, net, shifted].map((one) => results.of(one)?.text)).toEqual(['75.60', '63.00', undefined])
})

it('adds up the answers of a form, whichever are missing', () => {
  const sum = field('=SUM(ABOVE)', '0')
  const column = ['Hours', '40', '1 to 9', '7', '', 'none', '12']
  const cells = [...column.map((words) => paragraph(id(), text(words))), paragraph(id(), sum)]
  const rows = cells.map((block) => ({ id: id(), cells: [{ id: id(), blocks: [block] }] }))
  // The slice leaves out the heading and the sum, so index 1 is "1 to 9", the prompt that is still
  // showing. It doesn't count, and the empty answer and "none" are passed over rather than ending
  // the list: 12 + 7 + 40 = 59.
  const contentControls = cells.slice(1, -1).map((block, at) => ({
    id: `control ${at}`,
    blockIds: [block.id],
    importedShowingPlaceholder: at === 1,
  }))
  const document = { ...documentOf([{ id: 'table', type: 'table', rows }]), contentControls }
  expect(new FieldResults(document).of(sum)?.text).toBe('59')
})

// The same sums in both ways of writing numbers: 1234.50 × 12 = 14814, 89.90 × 3 = 269.70,
// together 15083.70. In the German figures the comma is the decimal sign and the full stop groups
// digits.
it.each([
  ['English', '£#,##0.00', ['£1,234.50', '12', '£89.90', '3'], ['£14,814.00', '£269.70', '£15,083.70']],
  ['German', '#.##0,00 €', ['1.234,50 €', '12', '89,90 €', '3'], ['14.814,00 €', '269,70 €', '15.083,70 €']],
])('adds up the rows of a table, and then their sums, in %s', (_, picture, figures, expected) => {
  const cell = (...children: InlineNode[]) => ({ id: id(), blocks: [paragraph(id(), ...children)] })
  const formula = (code: string) => field(`=${code} \\# "${picture}" \\* MERGEFORMAT`, '0')
  const formulas = [formula('B2*C2'), formula('PRODUCT(LEFT)'), formula('SUM(ABOVE)')]
  const [price, months, other, otherMonths] = figures.map((one) => cell(text(one)))
  // "Total" spans three columns, so the sum is the second cell of its row but stands in the fourth
  // column, under the amounts.
  const rows = [
    ['Item', 'Price', 'Months', 'Amount'].map((one) => cell(text(one))),
    [cell(text('Berth, 9 m')), price!, months!, cell(formulas[0]!)],
    [cell(text('Electricity')), other!, otherMonths!, cell(formulas[1]!)],
    [{ ...cell(text('Total')), columnSpan: 3 }, cell(formulas[2]!)],
  ].map((cells) => ({ id: id(), cells }))
  const results = new FieldResults(documentOf([{ id: 'table', type: 'table', rows }]))
  // Asked from the last to the first, so the sum has to work out the two amounts above it while
  // they still show "0".
  expect(formulas.toReversed().map((one) => results.of(one)?.text)).toEqual(expected.toReversed())
})

it('tells what the document is called and who wrote it, in the letters that a field asks for', () => {
  const document = documentOf([], {
    documentProperties: { Title: 'harbour plan', Author: 'Ann Lee', Due: '2026-03-31T10:00:00Z' },
    documentPropertyMetadata: { Due: { category: 'custom', valueType: 'date' } },
  })
  const results = new FieldResults(document)
  const codes = ['TITLE \\* Upper', 'TITLE \\* FirstCap', 'AUTHOR', 'SUBJECT', 'DOCPROPERTY Due', 'DOCPROPERTY Gone']
  // A missing subject gives an empty text, while a missing DOCPROPERTY gives an error. "Due" is
  // written as a date because its metadata says that it is one.
  expect(codes.map((code) => results.of(field(code))?.text)).toEqual([
    'HARBOUR PLAN',
    'Harbour plan',
    'Ann Lee',
    '',
    '3/31/26',
    'Error! Unknown document property name.',
  ])
})
