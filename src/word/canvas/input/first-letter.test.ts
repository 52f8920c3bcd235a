/*
 * Checks which edits make `withDirection` add a `paragraph.format` command that turns a
 * paragraph's direction, and which come back unchanged. The tests build small documents and hand
 * over commands as typing would make them. Nothing is applied, so the direction is decided on the
 * text as it stood before the edit. Where a row holds square brackets, they mark the selected text
 * and are taken out before the paragraph is made. Some tests compare the commands themselves,
 * others only count them, one more than was passed in meaning a turn.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type DocxCommand, type WordPosition } from '@/word/model'
import { withDirection } from './first-letter'

// `undefined` in the third column means that the commands come back as they are. "1. " holds no
// letter, so the Hebrew one still counts as the first, while "One" already has letters and stays.
// A Latin letter or a digit alone doesn't turn a line back, but "港" does.
test.each<[text: string, typed: string, turned: boolean | undefined, rightToLeft?: boolean]>([
  ['', 'ا', true],
  ['1. ', 'א', true],
  ['', 'a', undefined],
  ['One', 'ا', undefined],
  ['', '港', false, true],
  // Names stand at the beginning of such lines, too.
  ['', 'a', undefined, true],
  ['', '7', undefined, true],
])('"%s" and then "%s"', (text, typed, turned, rightToLeft = false) => {
  const blocks = [{ ...createParagraph('p', text), format: { rightToLeft } }]
  const at = { blockId: 'p', offset: text.length }
  const insertion: DocxCommand = { type: 'text.insert', at, text: typed }
  const document = { ...createBlankDocument('Test'), blocks }
  const turn = { type: 'paragraph.format', blockIds: ['p'], format: { rightToLeft: turned } }
  expect(withDirection(document, [insertion])).toEqual(turned === undefined ? [insertion] : [turn, insertion])
})

// What counts is the text that is kept. Beside "One " an Arabic letter turns nothing. In the last
// row the address is left out of the reckoning, so no letter remains and the typed one decides.
test.each([
  ['all letters', '[One two]', true],
  ['some of them', 'One [two]', false],
  ['the last ones beside a translation', 'شكرا\uFFFC [two]', true],
  ['others beside words of two languages', 'شكرا means [thanks]', false],
  ['all but an address', '[Contact]: desk@rink.example, +49 30', true],
])('text that replaces %s: "%s"', (_what, marked, turns) => {
  // The closing bracket's index is one too high once the opening one is gone: in "One [two]" they
  // stand at 4 and 8, which gives 4 to 7 in "One two".
  const [from, to] = [marked.indexOf('['), marked.indexOf(']') - 1]
  const document = { ...createBlankDocument('Test'), blocks: [createParagraph('p', marked.replace(/[[\]]/g, ''))] }
  const [anchor, focus] = [from, to].map((offset) => ({ blockId: 'p', offset })) as [WordPosition, WordPosition]
  const commands: DocxCommand[] = [
    { type: 'text.delete', range: { anchor, focus } },
    { type: 'text.insert', at: anchor, text: 'ا' },
  ]
  expect(withDirection(document, commands)).toHaveLength(turns ? 3 : 2)
})

// With no insertion, a line turns only if the words taken out began otherwise and all letters left
// run from right to left. In the last row no letter is left, so nothing speaks for a turn.
test.each([
  ['[Thanks ]شكرا.', true],
  ['[Thanks] means شكرا.', false],
  ['شكرا[ لكم]', false],
  ['[Thanks]', false],
])('words are taken out of "%s"', (marked, turns) => {
  const [from, to] = [marked.indexOf('['), marked.indexOf(']') - 1]
  const document = { ...createBlankDocument('Test'), blocks: [createParagraph('p', marked.replace(/[[\]]/g, ''))] }
  const [anchor, focus] = [from, to].map((offset) => ({ blockId: 'p', offset })) as [WordPosition, WordPosition]
  const deletion: DocxCommand = { type: 'text.delete', range: { anchor, focus } }
  expect(withDirection(document, [deletion])).toHaveLength(turns ? 2 : 1)
})

// A Latin letter turns the line here only because the paragraph above has letters and runs from
// left to right. In the third row an Arabic word is kept, which holds the direction.
test.each([
  ['Rink', false, '[أيام] 10:00', true],
  ['حلبة', true, '[أيام] 10:00', false],
  ['Rink', false, '[أيام] العمل', false],
])('Latin words below "%s" that replace Arabic ones', (above, rightToLeft, marked, turns) => {
  const blocks = [
    { ...createParagraph('above', above), format: { rightToLeft } },
    { ...createParagraph('p', marked.replace(/[[\]]/g, '')), format: { rightToLeft: true } },
  ]
  const anchor = { blockId: 'p', offset: 0 }
  const range = { anchor, focus: { blockId: 'p', offset: marked.indexOf(']') - 1 } }
  const commands: DocxCommand[] = [
    { type: 'text.delete', range },
    { type: 'text.insert', at: anchor, text: 'W' },
  ]
  expect(withDirection({ ...createBlankDocument('Test'), blocks }, commands)).toHaveLength(turns ? 3 : 2)
})

// Behind a page break even a Latin letter turns an empty line. "Harp – " has letters, yet the
// Hebrew one still turns it, unlike "One" in the first table.
test.each([
  ['', 'L', false],
  ['', '7', undefined],
  ['Harp', ' ', undefined],
  ['Harp – ', 'א', true],
])('"%s" and then "%s" on a page behind one from right to left', (text, typed, turned) => {
  const end = { id: 'end', type: 'break', breakType: 'page' } as const
  const before = createParagraph('before', 'שלום')
  // Only the empty paragraph starts from right to left, so each expected turn is a real change.
  const blocks = [
    { ...before, children: [...before.children, end], format: { rightToLeft: true } },
    { ...createParagraph('p', text), format: { rightToLeft: text === '' } },
  ]
  const insertion: DocxCommand = { type: 'text.insert', at: { blockId: 'p', offset: text.length }, text: typed }
  const turn = { type: 'paragraph.format', blockIds: ['p'], format: { rightToLeft: turned } }
  const commands = withDirection({ ...createBlankDocument('Test'), blocks }, [insertion])
  expect(commands).toEqual(turned === undefined ? [insertion] : [turn, insertion])
})

// The same letter turns an empty paragraph in the first table; enforced protection alone prevents
// it here.
test('forms are filled in and stay as they are', () => {
  const documentProtection = { enforcement: true, mode: 'forms' } as const
  const document = { ...createBlankDocument('Test'), blocks: [createParagraph('p', '')], documentProtection }
  const insertion: DocxCommand = { type: 'text.insert', at: { blockId: 'p', offset: 0 }, text: 'ا' }
  expect(withDirection(document, [insertion])).toEqual([insertion])
})

// Two commands mean that the line was taken for a finished Latin sentence. A title, an
// abbreviation with a number or a sentence with an Arabic word isn't one.
test.each([
  ['The stone is heavy.', 2],
  ['(Is it heavy?) ', 2],
  ['The Two Seas', 1],
  ['Vol. 2.', 1],
  ['He said شكرا to them.', 1],
])('Enter behind "%s" in a line from right to left', (text, count) => {
  const blocks = [{ ...createParagraph('p', text), format: { rightToLeft: true } }]
  const split: DocxCommand = { type: 'paragraph.split', at: { blockId: 'p', offset: text.length } }
  expect(withDirection({ ...createBlankDocument('Test'), blocks }, [split])).toHaveLength(count)
})

test('a heading turns with the first sentence below it', () => {
  const blocks = ['شكرا', 'Tea evening', 'We begin at six.'].map((text, index) => ({
    ...createParagraph(`p${index}`, text),
    format: { rightToLeft: true },
  }))
  // Offset 16 is the end of "We begin at six."; a split further in wouldn't count as ending the
  // sentence.
  const split: DocxCommand = { type: 'paragraph.split', at: { blockId: 'p2', offset: 16 } }
  const [turn] = withDirection({ ...createBlankDocument('Test'), blocks }, [split])
  // The search goes upwards from the split paragraph, hence `p2` before `p1`, and stops at the
  // Arabic line `p0`.
  expect(turn).toMatchObject({ blockIds: ['p2', 'p1'], format: { rightToLeft: false } })
})

// The bar is the caret. The part before it turns only if it runs from right to left and letters of
// another direction follow; in the last row none follow.
test.each([
  ['شكرا (Tea)|Tea and rice', true],
  ['شكرا means thanks.|And so on', undefined],
  ['شكرا|شكرا', undefined],
  ['One|شكرا', undefined],
  ['شكرا|', undefined],
])('Enter at the line of "%s"', (text, turned) => {
  const offset = text.indexOf('|')
  const document = { ...createBlankDocument('Test'), blocks: [createParagraph('p', text.replace('|', ''))] }
  const split: DocxCommand = { type: 'paragraph.split', at: { blockId: 'p', offset } }
  const turn = { type: 'paragraph.format', blockIds: ['p'], format: { rightToLeft: turned } }
  // Here the turn comes behind the split, not in front as for a finished sentence.
  expect(withDirection(document, [split])).toEqual(turned ? [split, turn] : [split])
})
