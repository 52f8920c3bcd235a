/*
 * Checks how text edits keep, pass on or drop the styles of runs. Most cases are written in a
 * small notation that `paragraphs` reads into runs and `shown` writes back, so a whole result can
 * be compared as one string. Links, scripts and fields need more than bold, and build their runs
 * by hand.
 */
import { expect, test } from 'vitest'
import type { PptxParagraph, PptxRun } from '@/presentation/model'
import { deleteRange, insertText, rewriteText } from './text'

/** "one *two*|three": bold between asterisks, a bar between paragraphs, "¶" for a break inside one. */
function paragraphs(text: string): PptxParagraph[] {
  // The group in the pattern makes `split` keep the marked pieces: 'one *two*' gives 'one ',
  // '*two*' and an empty piece, which is skipped.
  return text.split('|').map((line) => ({
    runs: line.split(/(\*[^*]*\*|¶)/).flatMap((piece): PptxRun[] => {
      if (!piece) return []
      if (piece === '¶') return [{ text: '\n' }]
      return [piece.startsWith('*') ? { text: piece.slice(1, -1), bold: true } : { text: piece }]
    }),
  }))
}

/**
 * An empty paragraph shows as '**' if its remembered style is bold, so a test can see what a new
 * line there would look like.
 */
const shown = (list: readonly PptxParagraph[]) =>
  list
    .map(({ runs, endRunStyle }) =>
      runs.length === 0 && endRunStyle?.bold
        ? '**'
        : runs.map(({ text, bold }) => (text === '\n' ? '¶' : bold ? `*${text}*` : text)).join(''),
    )
    .join('|')

// Each row has a name, the text before, the new plain text and the expected result. No caret is
// given, so a line feed may also stand for a break that is already there, as in 'one¶two'.
test.each([
  ['a letter takes the style before it', 'one *two* three', 'one twoX three', 'one *twoX* three'],
  ['what is replaced gives its style', '*one* two', 'ten two', '*ten* two'],
  ['only what differs changes', 'one *two*|three', 'one two\nthree four', 'one *two*|three four'],
  ['a line feed makes a paragraph', 'one *two*', 'one t\nwo', 'one *t*|*wo*'],
  ['a vertical tab breaks a line', 'one', 'o\vne', 'o¶ne'],
  ['breaks that are there stay', 'one¶two', 'one\ntwo!', 'one¶two!'],
  ['paragraphs are joined', 'one|*two*', 'onetwo', 'one*two*'],
  ['everything may go', 'one|*two*', '', ''],
  ['each place by itself', 'one *two*|*three* four', 'one. two\nthree four.', 'one. *two*|*three* four.'],
  ['letters that go on both sides', '*aX*bY', 'ab', '*a*b'],
  ['a new line looks like the one above', '*one*|two', 'one\n\ntwo', '*one*|**|two'],
  ['a line that goes takes its format along', 'one|**|two', 'one\ntwo', 'one|two'],
  ['the first line too', '*one*|two', 'two', 'two'],
  ['letters of two units stay whole', '😀', '😁', '😁'],
])('rewriting: %s', (_, before, text, after) => {
  expect(shown(rewriteText(paragraphs(before), text))).toBe(after)
})

// The number is the caret's place in the new text. In the first case 'xxxy' could have got any
// 'x'; caret 1 says it was the first, so the new letter is plain and not bold.
test.each([
  ['a letter before its like', 'x*xy*', 'xxxy', 1, 'xx*xy*'],
  ['an empty line above the caret', 'one|*two*', 'one\n\ntwo', 5, 'one|**|*two*'],
  ['an empty line at the caret', '*one*|two', 'one\n\ntwo', 4, '*one*|**|two'],
  ['a paragraph before a break', 'one¶*two*', 'one\n\vtwo', 4, 'one|¶*two*'],
  ['a break goes, a paragraph stays', 'a¶b|c', 'a\nc', 1, 'a|c'],
  ['one of two letters goes', 'x*xy*', 'xy', 0, '*xy*'],
  ['a letter that ended what it replaces', 'to include *all code*', 'to code', 4, 'to c*ode*'],
  ['a letter from the middle of it', 'a 4*th* try', 'a t try', 3, 'a t try'],
  ['a letter that goes, behind a word that was changed', '*big* red boats', 'old red boat', 12, '*old* red boat'],
  ['a letter that stays', 'a 4*th* try', 'a 5th try', 3, 'a 5*th* try'],
])('typing: %s', (_, before, text, caret, after) => {
  expect(shown(rewriteText(paragraphs(before), text, undefined, caret))).toBe(after)
})

// The link covers offsets 4 to 11, behind the four letters of 'see '. Only text typed between two
// of its letters joins it.
test.each([
  ['at its start', 4, '!', 'see !<harbour>'],
  ['inside it', 6, '!', 'see <ha!rbour>'],
  ['at its end', 11, '!', 'see <harbour>!'],
  ['in the next paragraph', 11, '\n!', 'see <harbour>|!'],
])('a link keeps its letters when one types %s', (_, offset, text, after) => {
  const plain = { color: '#111111', themeRefs: { color: 'theme:tx1' } }
  const look = { color: '#0000FF', underline: true, underlineStyle: 'solid', themeRefs: { color: 'theme:hlink' } }
  const link = { ...look, hyperlink: 'https://harbour.example/' }
  const runs = [
    { text: 'see ', ...plain },
    { text: 'harbour', ...link },
  ]
  const typed = insertText([{ runs }], at(0, offset), text)
  const marked = typed.map((one) => one.runs.map((run) => (run.hyperlink ? `<${run.text}>` : run.text)).join(''))
  expect(marked.join('|')).toBe(after)
  // Beyond the place of the letters, each run must have exactly one of the two styles, so no link
  // colour, underline or theme reference may stay on text outside the link.
  for (const { text: _text, ...style } of typed.flatMap((one) => one.runs)) {
    expect(style).toEqual(style.hyperlink ? link : plain)
  }
})

test('a word in another script is in the language and font of such words beside it', () => {
  const english = { language: 'en-US', fontFamily: 'Calibri', themeRefs: { fontFamily: '+mn-lt' } }
  const hebrew = { ...english, language: 'he-IL', complexFontFamily: 'David' }
  const runs = [
    { text: 'שלום ', ...hebrew },
    { text: 'sea', ...english, bold: true },
  ]
  // Language and fonts come from the Hebrew run, but bold comes from the replaced word.
  expect(rewriteText([{ runs }], 'שלום ים')[0]!.runs[1]).toEqual({ text: 'ים', ...hebrew, bold: true })
  expect(rewriteText([{ runs }], 'שלום bay')[0]!.runs[1]).toEqual({ text: 'bay', ...english, bold: true })
})

test('fields and equations go whole or stay whole', () => {
  const number: PptxRun = { text: '12', fieldType: 'slidenum' }
  // The field covers offsets 5 to 7. Deleting only its second digit takes all of it, and the text
  // before stays.
  const [paragraph] = deleteRange([{ runs: [{ text: 'page ' }, number] }], at(0, 6), at(0, 7))
  expect(paragraph!.runs).toEqual([{ text: 'page ' }])
  // Offset 1 lies inside the field and is moved to its end, so both offsets give the same result.
  // The new run does not become a field.
  for (const offset of [1, 2]) {
    const [typed] = insertText([{ runs: [number] }], at(0, offset), '!')
    expect(typed!.runs).toEqual([number, { text: '!' }])
  }
})

/**
 * May stand below the tests that call it, since their callbacks run only after the module has been
 * evaluated.
 */
const at = (paragraph: number, offset: number) => ({ paragraph, offset })
