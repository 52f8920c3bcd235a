/*
 * Checks the text model: how offsets are counted, how paragraphs are cut, which format typed text
 * takes, and how blocks, selections, comments and generated lists are found. Short builders make
 * nodes with fresh ids, and the tests combine them into paragraphs, tables and whole documents.
 * One rule runs through most of it: text, spans, lengths and cuts must agree on the same offsets,
 * which is tried on generated paragraphs as well as on small examples.
 */
import { describe, expect, it } from 'vitest'
import type { ParagraphBlock, WordBlock } from './records/block'
import type { WordDocument } from './records/document'
import { collectGeneratedLists } from './generated-list'
import type { TextFormat } from './records/format'
import type { InlineNode } from './records/inline'
import { collectCommentAnchors, orderSelection, reviewSelectionText, selectionText } from './text/selection'
import { collectTextSpans, formatAtOffset, formatRuns, inlineOffsetOf, lookOfMark } from './text/span'
import { sliceParagraph, splitInlines } from './text/split'
import { createParagraph, inlineLength, inlinePlainText, inlineText, paragraphText } from './text/text'
import { findBlock, locateBlock, paragraphsOf } from './text/walk'

/**
 * Shared by all builders, so ids stay unique across the tests of a run.
 */
let count = 0
const id = () => `n${++count}`
const text = (value: string, format = {}): InlineNode => ({ id: id(), type: 'text', text: value, format })
const page = (): InlineNode => ({ id: id(), type: 'break', breakType: 'page' })
const picture = (altText?: string): InlineNode => ({ id: id(), type: 'inlinePicture', altText })
const link = (...children: InlineNode[]): InlineNode => ({
  id: id(),
  type: 'hyperlink',
  url: 'https://a.test',
  children,
})
const mark = (...children: InlineNode[]): InlineNode => ({ id: id(), type: 'bookmark', name: 'b', children })
const field = (...children: InlineNode[]): InlineNode => ({
  id: id(),
  type: 'field',
  fieldType: 'REF',
  instruction: 'REF b',
  children,
})
const change = (changeType: 'insert' | 'delete', ...children: InlineNode[]): InlineNode => ({
  id: id(),
  type: 'revision',
  revisionId: 'r',
  changeType,
  children,
})
const comment = (...children: InlineNode[]): InlineNode => ({
  id: id(),
  type: 'commentAnchor',
  commentId: 'c',
  children,
})
/**
 * The name becomes the block's id, which the expectations refer to; it isn't text.
 */
const paragraph = (name: string, ...children: InlineNode[]): ParagraphBlock => ({
  ...createParagraph(name),
  children,
})
const table = (...blocks: WordBlock[]): WordBlock => ({
  id: id(),
  type: 'table',
  rows: [{ id: id(), cells: [{ id: id(), blocks }] }],
})
/**
 * Fills in an empty document, so that a test names only the parts it is about.
 */
const documentOf = (blocks: WordBlock[], more: Partial<WordDocument> = {}): WordDocument => ({
  id: 'word-document',
  type: 'document',
  revision: 0,
  blocks,
  sections: [],
  styles: [],
  numberingDefinitions: [],
  tableStyles: [],
  contentControls: [],
  zones: [],
  comments: [],
  revisions: [],
  trackChanges: false,
  footnotes: [],
  endnotes: [],
  settings: {},
  metadata: {},
  ...more,
})

/** A paragraph with everything that can nest, small and repeatable for a seed. */
function generated(seed: number): InlineNode[] {
  // The same seed gives the same paragraph, so a failing case can be repeated.
  let state = seed * 2654435761 + 1
  // Drops the lowest 8 bits, which in a generator of this kind repeat after very few steps.
  const random = (n: number) => ((state = (Math.imul(state, 1103515245) + 12345) >>> 0) >>> 8) % n
  // The emoji takes two UTF-16 units, so a slice of length 3 ends in the middle of it, and a slice
  // of length 0 gives an empty text. Offsets must hold for both.
  const leaves = [() => text('ab😀c'.slice(0, random(6))), page, () => picture('x'), () => text('word')]
  const node = (depth: number): InlineNode => {
    const kinds = [
      link,
      mark,
      field,
      comment,
      (...c: InlineNode[]) => change('insert', ...c),
      (...c: InlineNode[]) => change('delete', ...c),
    ]
    // Depth 0 ends the nesting; above it, one in three nodes is a leaf as well.
    if (depth === 0 || random(3) === 0) return leaves[random(leaves.length)]!()
    // There may be no children at all, so empty links, fields and bookmarks are tried too.
    return kinds[random(kinds.length)]!(...Array.from({ length: random(4) }, () => node(depth - 1)))
  }
  return Array.from({ length: 1 + random(5) }, () => node(3))
}

describe('offsets', () => {
  it('agree with text, spans and cuts at every place of any paragraph', () => {
    for (let seed = 0; seed < 300; seed++) {
      const nodes = generated(seed)
      const whole = inlineText(nodes)
      expect(inlineLength(nodes)).toBe(whole.length)
      for (const span of collectTextSpans(nodes, 0, [], true)) {
        expect(whole.slice(span.start, span.end)).toBe(span.text)
        expect(inlineOffsetOf(nodes, span.id)).toBe(span.start)
      }
      // Includes the offset after the last letter, where everything falls to the left.
      for (let offset = 0; offset <= whole.length; offset++) {
        const [left, right] = splitInlines(nodes, offset)
        expect(inlineText(left) + inlineText(right)).toBe(whole)
        // The left half may be shorter than asked, because a field isn't cut but goes to the right
        // as a whole.
        expect(inlineLength(left)).toBeLessThanOrEqual(offset)
      }
    }
  })

  it.each<[string, InlineNode[], string, string]>([
    ['an object', [picture('Logo')], '\uFFFC', '[Logo]'],
    ['deleted text', [text('a'), change('delete', text('bcd')), text('e')], 'ae', 'ae'],
    ['a page break', [text('a'), page(), text('b')], 'ab', 'ab'],
    ['a field by its result', [field(text('12'))], '12', '12'],
  ])('count %s', (_, nodes, counted, read) => {
    // The two readings differ for objects: a picture counts as one placeholder character, whatever
    // its alternative text, but is read as that text in brackets. Deleted text and page breaks
    // count nothing in either.
    expect(inlineText(nodes)).toBe(counted)
    expect(inlinePlainText(nodes)).toBe(read)
  })
})

describe('cutting', () => {
  it('gives a bookmark its roles and leaves a field whole on the right', () => {
    const [left, right] = splitInlines([mark(text('abcd'))], 2)
    expect([left[0], right[0]]).toMatchObject([{ rangeRole: 'start' }, { rangeRole: 'end' }])
    // Cutting the end piece once more leaves its first half with neither end of the bookmark,
    // hence the middle role.
    const [again] = splitInlines(right, 1)
    expect(again[0]).toMatchObject({ rangeRole: 'middle' })
    // Offset 2 lies within the field, so the cut moves back to the field's start.
    expect(splitInlines([text('a'), field(text('123'))], 2).map((half) => inlineText(half))).toEqual(['a', '123'])
  })

  it('puts what has no length left of the cut', () => {
    // The empty bookmark and the text both touch offset 0; only the text, which has length, goes
    // to the right.
    const [left, right] = splitInlines([mark(), text('a')], 0)
    expect([left.length, right.length]).toEqual([1, 1])
  })

  it('slices a paragraph, out of order and out of bounds too', () => {
    const one = paragraph('p', text('abc'), link(text('def')))
    // The slice starts in the plain text and ends in the link, so both nodes are cut: "c" from one
    // and "de" from the other.
    expect(paragraphText(sliceParagraph(one, 2, 5))).toBe('cde')
    expect(paragraphText(sliceParagraph(one, 5, 2))).toBe('')
    // Offsets beyond the ends are drawn in to the paragraph's bounds.
    expect(paragraphText(sliceParagraph(one, -3, 99))).toBe('abcdef')
  })
})

it('gives typed text the format of the letter before', () => {
  const one = paragraph('p', text('ab', { bold: true }), text('cd', { italic: true }))
  // Offset 0 has no letter before it and takes the format of the first one. Offset 2 still follows
  // the bold "b", and offset 3 follows the italic "c".
  expect([0, 2, 3].map((offset) => formatAtOffset(one, offset))).toEqual([
    { bold: true },
    { bold: true },
    { italic: true },
  ])
  expect(formatAtOffset(paragraph('q', picture()), 0)).toEqual({})
  const linked = link(text('li', { characterStyleId: 'Hyperlink' }))
  // Offset 3 is the end of the link. Text typed there must not look like a link, so it takes the
  // format of the text in front of the link.
  expect(formatAtOffset(paragraph('r', text('a', { bold: true }), linked), 3)).toEqual({ bold: true })
  expect(formatAtOffset(paragraph('s', linked), 2)).toEqual({})
  const pasted = link(text('li', { characterStyleId: 'Hyperlink', color: '#3366CC', fontSizePt: 11 }))
  // With no text before the link, its own format is used without the link's style and colour; the
  // size stays.
  expect(formatAtOffset(paragraph('u', pasted), 2)).toEqual({ fontSizePt: 11 })
  // The picture between has no format of its own and is passed over on the way back to the bold
  // "a".
  expect(formatAtOffset(paragraph('v', text('a', { bold: true }), picture(), pasted), 4)).toEqual({ bold: true })
  // Blanks to fill in are often underlined tabs.
  const blank = { id: 'blank', type: 'tab', format: { underline: 'single' } } as const
  const form = paragraph('t', text('To ', { bold: true }), blank, { ...blank, id: 'more' }, text(' on'))
  // The tabs take up offsets 3 to 5. Typing there joins the underline of the blank to the bold of
  // the words before it, even at offset 3, right in front of the first tab. Offset 6 follows the
  // plain space after the blank and takes nothing from it.
  expect([2, 3, 4, 6].map((offset) => formatAtOffset(form, offset))).toEqual([
    { bold: true },
    { bold: true, underline: 'single' },
    { bold: true, underline: 'single' },
    {},
  ])
  // The first two formats name the same values in a different order and must still become one run.
  const runs = formatRuns([text('a', { bold: true, color: 'f00' }), text('b', { color: 'f00', bold: true }), text('c')])
  expect(runs.map(({ start, end }) => [start, end])).toEqual([
    [0, 2],
    [2, 3],
  ])
})

describe('finding', () => {
  const inner = paragraph('inner', text('x'))
  const nested = table(paragraph('cell'), table(inner))
  const document = documentOf([paragraph('first'), nested, paragraph('last')])

  it('reaches tables in tables, in reading order', () => {
    expect(paragraphsOf(document).map((one) => one.id)).toEqual(['first', 'cell', 'inner', 'last'])
    expect(findBlock(document, 'inner')).toBe(inner)
    // The list returned is the one that directly holds the block, here the inner cell's, and the
    // index counts within it.
    expect(locateBlock(document.blocks, 'inner')).toEqual({ blocks: [inner], index: 0 })
    expect(findBlock(document, 'gone')).toBeUndefined()
  })
})

describe('selections', () => {
  // The pending deletion is of the paragraph mark between "a" and "b", not of any letters.
  const document = documentOf(
    [paragraph('a', text('one')), paragraph('b', text('two')), paragraph('c', text('three'))],
    {
      revisions: [
        {
          id: 'r',
          type: 'delete',
          status: 'pending',
          structure: { kind: 'paragraphMerge', firstBlockId: 'a', secondBlockId: 'b' },
        },
      ],
    },
  )
  const range = (a: string, i: number, b: string, j: number) => ({
    anchor: { blockId: a, offset: i },
    focus: { blockId: b, offset: j },
  })

  it('give their text in either direction', () => {
    // The anchor lies after the focus here; the text still comes in reading order, with a line
    // break between paragraphs.
    expect(selectionText(document, range('c', 2, 'a', 1))).toBe('ne\ntwo\nth')
    // The pending merge drops the line break between "a" and "b", while the one before "c"
    // remains.
    expect(reviewSelectionText(document, range('a', 1, 'c', 2))).toBe('netwo\nth')
    // Offset 9 is past the end of "two" and counts as its end.
    expect(selectionText(document, range('b', 9, 'b', 1))).toBe('wo')
    // A missing paragraph gives empty text here, while ordering the same selection throws, so
    // callers must expect both.
    expect(selectionText(document, range('a', 0, 'gone', 1))).toBe('')
    expect(() => orderSelection(document, range('a', 0, 'gone', 1))).toThrow('Selection paragraph not found.')
  })

  it('follow a comment from its first anchor to its last', () => {
    const blocks = [
      paragraph('a', text('one'), link(comment(text('two')))),
      paragraph('b', change('delete', text('gone'), comment(text('x'))), comment(text('yz')), text('!')),
    ]
    // The first anchor starts after "one", at 3. In the second paragraph the deleted words have no
    // length, so "yz" covers 0 to 2 and the range ends at 2.
    expect(collectCommentAnchors(blocks).get('c')).toEqual({ range: range('a', 3, 'b', 2), content: true })
    // A comment that lies only on deleted text shrinks to one place, but still counts as having
    // content.
    expect(collectCommentAnchors([paragraph('a', text('q'), change('delete', comment(text('x'))))]).get('c')).toEqual({
      range: range('a', 1, 'a', 1),
      content: true,
    })
  })
})

it('collects the paragraphs of a table of contents and what follows it', () => {
  const entry = { id: 'toc', kind: 'tableOfContents', instruction: 'TOC' } as const
  const blocks: WordBlock[] = [
    { ...createParagraph('t1', 'One'), generatedList: entry },
    { ...createParagraph('t2', 'Two'), generatedList: entry },
    { ...createParagraph('carrier'), sectionBreakCarrier: true },
    { ...createParagraph('after', 'Text'), generatedListEnd: 'toc' },
  ]
  // The paragraph that only carries a section break is neither an entry nor the end: the list
  // closes at the block whose end mark names its id.
  expect(collectGeneratedLists(documentOf(blocks))).toMatchObject([{ blockIds: ['t1', 't2'], endBlockId: 'after' }])
})

it('the number of pasted words looks as they do, but for what only some of them have', () => {
  const word = (format: TextFormat): InlineNode => ({ id: 'word', type: 'text', text: 'word', format })
  const link: InlineNode = {
    id: 'link',
    type: 'hyperlink',
    url: '#',
    children: [word({ fontSizePt: 9, color: 'blue' })],
  }
  // Both words share only the size. The colours differ and bold is on one word alone, so neither
  // is taken over.
  expect(
    lookOfMark([word({ fontSizePt: 9, color: 'gray' }), word({ fontSizePt: 9, color: 'red', bold: true })]),
  ).toEqual({ fontSizePt: 9 })
  // A link's blue must not spoil the common colour, so links are left out as long as there are
  // other words; a link on its own does give its look.
  expect(lookOfMark([word({ fontSizePt: 9, color: 'gray' }), link])).toEqual({ fontSizePt: 9, color: 'gray' })
  expect(lookOfMark([link])).toEqual({ fontSizePt: 9, color: 'blue' })
  // Bold that all words share isn't taken over either, which leaves nothing to return.
  expect(lookOfMark([word({ bold: true })])).toBeUndefined()
})
