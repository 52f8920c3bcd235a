/*
 * Checks the logic behind references: caption numbers and splits, links, citation marks,
 * cross-references and outdated tables of contents. Most cases build small document literals with
 * just the fields the tested function reads and cast them to the full types. The two
 * cross-reference tests hand a stub editor to the composable, set or open its draft and look at
 * the result. The shared document at the top is read by several tests and copied with a spread
 * where one needs other blocks, so it must not be changed in place.
 */
import { expect, test, vi } from 'vitest'
import { ref, shallowRef } from 'vue'
import {
  collectGeneratedLists,
  createBlankDocument,
  linkAt,
  type ParagraphBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { occurrenceEnds } from './authorities'
import { isLinkTarget } from './bookmarks'
import { nextCaptionNumber, numberingInDocument } from './caption-number'
import { USUAL_NUMBERING } from './caption-preferences'
import { splitCaptionText, splitFromText } from './captions'
import { shownFirst, useDocxCrossReferences } from './cross-references'
import { isOutdated } from './list-descriptions'

/**
 * Each counter becomes an empty SEQ field behind the text, with an id made of the paragraph's id
 * and the counter's name. The extra properties are spread last, so they can replace the children
 * altogether.
 */
const paragraph = (id: string, text: string, more: object = {}, ...counters: string[]) =>
  ({
    id,
    type: 'paragraph',
    format: {},
    children: [
      { id: `${id}t`, type: 'text', text },
      ...counters.map((counter) => ({
        id: `${id}${counter}`,
        type: 'field',
        instruction: `SEQ ${counter}`,
        children: [],
      })),
    ],
    ...more,
  }) as unknown as ParagraphBlock
/**
 * The marker is the number as shown, while levelText is its pattern; chapter numbers such as the 2
 * in "2-2" have to come out of these.
 */
const chapter = (id: string, marker: string) =>
  paragraph(id, 'A', { styleId: 'Heading1', numbering: { marker, levelText: 'Chapter %1.' } })
/**
 * One row with one cell, enough to check that counting goes into tables.
 */
const table = (id: string, ...blocks: WordBlock[]) =>
  ({ id, type: 'table', rows: [{ id: `${id}r`, cells: [{ id: `${id}c`, blocks }] }] }) as unknown as WordBlock
/**
 * Three Figure counters in reading order: a, b inside the table, and c. The one in b is written in
 * lower case and still counts, so a caption above c gets 3 and one below it 4, or IV. Counted by
 * chapter, c is the first of chapter 2 and a caption below it is 2-2.
 */
const document = {
  styles: [],
  blocks: [
    chapter('h1', 'Chapter 1.'),
    paragraph('a', '', {}, 'Figure', 'Table'),
    table('t', paragraph('b', '', {}, 'figure')),
    chapter('h2', 'Chapter 2.'),
    paragraph('c', '', {}, 'Figure'),
  ],
} as unknown as WordDocument

test.each([
  ['c', 'above', 'arabic', false, '3'],
  ['c', 'below', 'upperRoman', false, 'IV'],
  ['b', 'above', 'arabic', false, '2'],
  ['c', 'below', 'arabic', true, '2-2'],
  ['a', 'above', 'arabic', true, '1-1'],
] as const)('a caption at %s, %s, is numbered in %s (chapters: %s)', (id, position, format, includeChapter, number) => {
  const numbering = { ...USUAL_NUMBERING, format, includeChapter }
  expect(nextCaptionNumber(document, { id, position }, 'Figure', numbering)).toBe(number)
})

test('a new caption is numbered like those with its label', () => {
  // The children given here replace the ones the helper builds. They spell a chapter number, a
  // full stop and a Roman counter that starts again at heading level 1.
  const numbered = paragraph('d', 'Table ', {
    children: [
      { id: 'd1', type: 'field', instruction: 'STYLEREF 1 \\s', children: [] },
      { id: 'd2', type: 'text', text: '.' },
      { id: 'd3', type: 'field', instruction: 'SEQ Table \\* ROMAN \\s 1', children: [] },
    ],
  })
  const all = { ...document, blocks: [...document.blocks, numbered] }
  // Paragraph a holds a plain Table counter too, yet the style expected is that of the later
  // caption. Map has no caption, so there is nothing to go by.
  expect(['Figure', 'Table', 'Map'].map((label) => numberingInDocument(all, label))).toEqual([
    USUAL_NUMBERING,
    { format: 'upperRoman', includeChapter: true, chapterLevel: 1, separator: '.' },
    undefined,
  ])
})

test.each([
  ['before a text', 'P Text', 'below', 1],
  ['behind a text', 'Text P', 'above', 5],
  ['before a text, which goes on below its caption', 'P Text', 'above', undefined],
  ['in a text', 'Text P text', 'below', undefined],
  ['before another one', 'PO Text', 'below', undefined],
  ['alone', 'P ', 'below', undefined],
  ['that is narrow, before a text', 'p Text', 'below', undefined],
] as const)(
  'a picture %s gets a paragraph of its own for its caption only where it needs one',
  (_, text, position, offset) => {
    // The group in the pattern makes split keep the picture letters: "P Text" becomes "", "P" and
    // " Text".
    const children = text.split(/([POp])/).map((part) => {
      const isPicture = /^[POp]$/.test(part)
      return isPicture
        ? { id: part, type: 'inlinePicture', widthPx: part === 'p' ? 100 : 300 }
        : { type: 'text', text: part }
    })
    // Drops the empty strings that split leaves at the ends; pictures have no text property and
    // pass.
    const blocks = [{ id: 'a', type: 'paragraph', format: {}, children: children.filter(({ text }) => text !== '') }]
    // The picture's letter is also its node id. The last argument equals the width of P and O,
    // while p has just 100. For "Text P" the split falls at 5, the length of "Text ".
    const split = splitFromText({ styles: [], blocks } as unknown as WordDocument, text.match(/p/i)![0], position, 300)
    expect(split?.at.offset).toBe(offset)
  },
)

// An empty input yields a separator without text; toEqual would also accept a text key that is
// undefined.
test.each([
  ['：Ships', { textSeparator: 'colon', text: 'Ships' }],
  [' – Ships', { textSeparator: 'enDash', text: 'Ships' }],
  ['\tShips', { textSeparator: 'tab', text: 'Ships' }],
  ['', { textSeparator: 'space' }],
])('typed behind a caption: %j', (typed, parts) => expect(splitCaptionText(typed)).toEqual(parts))

// The link covers offsets 5 to 9 and the field 11 to 15. Offset 4 is still before the link, 5
// already counts as in it, and 6 to 12 touches both, so no single target fits.
test.each([
  [4, 4, undefined],
  [5, 5, 'https://quay.example/#map'],
  [6, 8, 'https://quay.example/#map'],
  [6, 12, undefined],
  [12, 12, '#harbour'],
])('the link around %i to %i leads to %s', (from, to, target) => {
  const text = (id: string, said: string) => ({ id, type: 'text', text: said })
  const link = {
    id: 'link',
    type: 'hyperlink',
    url: 'https://quay.example/',
    anchor: 'map',
    children: [text('b', 'quay')],
  }
  const field = { id: 'field', type: 'field', instruction: 'HYPERLINK \\l "harbour"', children: [text('d', 'port')] }
  const children = [text('a', 'The  '), link, text('c', ', '), field]
  const blocks = [{ ...paragraph('p', ''), children } as unknown as ParagraphBlock]
  const place = (offset: number) => ({ blockId: 'p', offset })
  // The anchor is the later end, so the selection runs backwards and the order of its ends must
  // not matter.
  const selection = { kind: 'text', anchor: place(to), focus: place(from) } as const
  expect(linkAt({ ...document, blocks }, selection)?.target).toBe(target)
})

// An anchor with a space, an ftp address and a bare path are all refused.
test.each([
  ['#quay', true],
  ['#quay wall', false],
  ['mailto:a@b.example', true],
  ['ftp://files.example', false],
  ['quay/wall', false],
])('a link to %s', (url, isAllowed) => expect(isLinkTarget(url)).toBe(isAllowed))

test('a short citation inside of the long one is not marked twice', () => {
  // The long citation ends at 16 and the second short one at 24. The short form also matches at
  // the very start, ending at 6, but that lies within the long one.
  expect(occurrenceEnds('A v. B, 5 (1990). A v. B.', ['A v. B, 5 (1990)', 'A v. B'])).toEqual([16, 24])
})

test('a new reference begins with what one can refer to, not with the hidden names that earlier ones have made', () => {
  const clause = paragraph('p', 'The rent', { numbering: { marker: '2.2' } })
  // The hidden bookmark encloses the whole clause, so a bookmark does exist in the document and
  // could be picked wrongly as the first choice.
  const marked = { id: 'm', type: 'bookmark', name: '_Ref100000001', children: clause.children } as const
  const blocks = [{ ...clause, children: [marked] }]
  const place = { blockId: 'p', offset: 0 }
  const opened = { ...createBlankDocument(''), blocks }
  // String as the translator gives each key back as its own text.
  const { openCrossReferenceDialog, crossReferenceDraft } = useDocxCrossReferences({
    tr: String,
    props: {},
    readonlySurface: ref(false),
    analyzedDocument: ref(opened),
    openNote: ref(),
    textRegion: ref(),
    snapshot: ref({ document: opened, selection: { anchor: place, focus: place } }),
  } as unknown as DocxEditorController)
  openCrossReferenceDialog()
  expect(crossReferenceDraft.value.type).toBe('numberedItem')
})

test('a reference from one note to another stands in the text of the note, and its target gets a bookmark', () => {
  // Both marks stand in the same paragraph with nothing between them, so mark 1 covers offsets 0
  // to 1.
  const mark = (id: string) => ({ id: `m${id}`, type: 'footnoteReference', footnoteId: id }) as const
  const text = { ...paragraph('p', 'See'), children: [mark('1'), mark('2')] }
  const footnotes = ['1', '2'].map((id) => ({ id, text: 'note' }))
  const opened = { ...createBlankDocument(''), blocks: [text], footnotes }
  const place = { blockId: 'n', offset: 4 }
  const note = { ...createBlankDocument(''), blocks: [paragraph('n', 'note')] }
  // Two spies keep apart what is written to the open note and what is changed in the document.
  const [inNote, inText] = [vi.fn(), vi.fn()]
  const { insertCrossReference, crossReferenceDraft } = useDocxCrossReferences({
    tr: String,
    analyzedDocument: ref(opened),
    openNote: ref({ kind: 'footnote', id: '2' }),
    textRegion: shallowRef({
      snapshot: ref({ document: note, selection: { anchor: place, focus: place } }),
      typingFormat: ref({}),
      write: inNote,
      handOver() {},
    }),
    snapshot: ref({ document: opened, selection: null }),
    applyChanges: inText,
    focusDocument() {},
  } as unknown as DocxEditorController)
  const draft = { type: 'footnote', targetId: 'footnote:1', insertAs: 'noteNumber', includePosition: true } as const
  crossReferenceDraft.value = { ...crossReferenceDraft.value, ...draft }
  insertCrossReference()
  // The bookmark's name is made up during the call, so it is read from the change and then
  // expected in the field's instruction. A field with another name would point nowhere.
  const [{ name, range }] = inText.mock.calls[0]![0]
  expect(range).toEqual({ anchor: { blockId: 'p', offset: 0 }, focus: { blockId: 'p', offset: 1 } })
  const field = { instruction: `NOTEREF ${name} \\p \\h` }
  // The position adds both the word "above" to the shown text and the \p switch to the field.
  expect(inNote).toHaveBeenCalledWith([
    { type: 'text.insertRich', at: place, paragraphs: [{ runs: [{ text: '1 above', format: {}, field }] }] },
  ])
})

// Between two captions the earlier choice carries over; a change to another sort of target starts
// with what suits that one.
test.each([
  ['caption:Table', 'caption:Figure', 'labelAndNumber'],
  ['heading', 'caption:Figure', 'text'],
  ['numberedItem', 'heading', 'paragraphNumber'],
])('a reference to a %s after one to a %s shows its %s', (type, before, shown) => {
  expect(shownFirst(type, { type: before, insertAs: 'labelAndNumber' })).toBe(shown)
})

// Added, missing or moved headings make the list outdated. A single heading with another wording,
// in a list that matches otherwise, does not.
test.each<[string, string[], boolean]>([
  ['is as it was', ['Salt', 'Salt works', 'Rain'], false],
  ['got another chapter', ['Salt', 'Salt works', 'Wind', 'Rain'], true],
  ['lost one', ['Salt', 'Rain'], true],
  ['has one elsewhere', ['Rain', 'Salt', 'Salt works'], true],
  ['has one that is called otherwise in the list', ['Salt', 'Salt mills', 'Rain'], false],
])('a table of contents of a document that %s', (_, titles, isWrong) => {
  const generatedList = { id: 'toc', kind: 'tableOfContents', instruction: 'TOC \\o "1-3"' }
  // The entries carry numbers and page numbers as a real list does, so these have to be set aside
  // before titles are compared.
  const entries = ['1 Salt\t2', '1.1 Salt works\t2', '2 Rain\t3'].map((text, i) =>
    paragraph(`e${i}`, text, { generatedList }),
  )
  const chapters = titles.map((title, i) => paragraph(`h${i}`, title, { styleId: 'Heading1' }))
  const document = { ...createBlankDocument(''), blocks: [...entries, ...chapters, paragraph('p', 'Text')] }
  expect(isOutdated(collectGeneratedLists(document)[0]!, document)).toBe(isWrong)
})
