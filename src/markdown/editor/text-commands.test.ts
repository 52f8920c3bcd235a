/*
 * Checks the commands that edit Markdown source: blocks, lists, paragraph styles, marks, links,
 * tasks, pasting and front matter. Commands only describe an edit, so two helpers carry it out:
 * `after` applies a plain replacement, and `run` also plans other actions and shows where the
 * selection ends up. In the tables for `run`, square brackets stand for the selection before and
 * after the command, which lets one string check both text and caret.
 */
import { describe, expect, it } from 'vitest'
import { lineOffset, mapSelection, planMarkdownEdit, type SourceRange } from '../model'
import { markdownDownloadName } from './file-operations'
import {
  addFrontMatterCommand,
  insertBlockCommand,
  linkTargetAt,
  markCommand,
  paragraphStyleAt,
  paragraphStyleCommand,
  pasteCommand,
  toggleTaskAction,
  type TextCommand,
} from './text-commands'

/** The text after a command that replaces a range. */
function after(text: string, { action }: Partial<TextCommand>): string {
  // Other actions come back as JSON, so that a failing comparison shows what the command answered
  // instead.
  if (action?.type !== 'replaceText') return JSON.stringify(action)
  return text.slice(0, action.range.start) + action.text + text.slice(action.range.end)
}

// Quotes, code, headings and tables bring two line breaks behind them, so that what follows is a
// block of its own. Lists replace the lines in place and bring none.
it.each([
  ['heading', {}, '## a\nb\n\n'],
  ['ordered-list', {}, '1. a\n2. b'],
  ['bullet-list', {}, '- a\n- b'],
  ['quote', {}, '> a\n> b\n\n'],
  ['code', { language: 'js' }, '```js\na\nb\n```\n\n'],
  ['table', {}, '| a |\n| --- |\n| b |\n\n'],
] as const)('makes the selection a %s', (kind, options, expected) => {
  expect(after('a\nb', insertBlockCommand('a\nb', { start: 0, end: 3 }, kind, options))).toBe(expected)
})

/**
 * Partial, because a command may just move the caret, or do nothing where a mark or style has no
 * place.
 */
type Command = (text: string, range: SourceRange) => Partial<TextCommand>

/** What a command makes of a text in which `[` and `]` stand around the selection. */
function run(marked: string, command: Command): string {
  // Every square bracket is removed, so texts with links or tasks can't be tested this way.
  const text = marked.replaceAll(/[[\]]/g, '')
  // The closing bracket stood one place further on because of the opening one: in "a [b] c" they
  // are at 2 and 4, which gives the range 2 to 3.
  const range = { start: marked.indexOf('['), end: marked.indexOf(']') - 1 }
  const { action, selection } = command(text, range)
  const change = action && planMarkdownEdit(action, text, '\n', range)
  const next = change ? text.slice(0, change.start) + change.text + text.slice(change.end) : text
  const old = { ...range, direction: 'none' } as const
  // The command's own selection comes first. Without one, the old selection is carried through the
  // change, or stays as it was when nothing changed.
  const { start, end } = selection ?? (change ? mapSelection(old, change) : old)
  return `${next.slice(0, start)}[${next.slice(start, end)}]${next.slice(end)}`
}

// Where a mark gets wider, what belongs to the item moves along: "- " takes two places and "1. "
// three, so "  - b" and "    c" below the item move in by one, while "- d" stays. Numbers go on
// from a numbered item above, so "b" below "1. a" becomes 2, but below "- a" it starts at 1.
it.each([
  ['a b[] c\n\nd', 'bullet-list', '- a b[] c\n\nd'],
  ['a [b] c\n\nd', 'ordered-list', '1. a b c[]\n\nd'],
  ['1. a\nb[]', 'ordered-list', '1. a\n2. b[]'],
  ['x\n[- a\n- b]', 'ordered-list', 'x\n[1. a\n2. b]'],
  ['x\n[1. a\n2. b]', 'ordered-list', 'x\n\n[a\n\nb]'],
  ['- a\n- b[]', 'ordered-list', '- a\n1. b[]'],
  ['- a\n- b[]\n- c', 'bullet-list', '- a\n\nb[]\n\n- c'],
  ['> a[]', 'bullet-list', '> - a[]'],
  ['1. a\n2. b\n   - c[]', 'ordered-list', '1. a\n2. b\n   1. c[]'],
  ['a[]\n===\nb', 'bullet-list', '- a[]\n\nb'],
  ['a\n\n[]', 'bullet-list', 'a\n\n- []'],
  ['a\n[]', 'bullet-list', 'a\n\n- []'],
  ['a[]\n===\n\nb', 'bullet-list', '- a[]\n\nb'],
  ['1. a[]\n\n   b\n2. c\n\nd', 'horizontal-rule', '1. a\n\n   b\n2. c\n\n---\n\n[]\n\nd'],
  ['a\n\n[]b', 'table', 'a\n\n| [Column 1] | Column 2 |\n| --- | --- |\n|  |  |\n\nb'],
  ['- a\n- b[] c\n- d\n\ne', 'code', '- a\n- b c\n- d\n\n```\n[]\n```\n\ne'],
  ['a [b] c\n\nd', 'code', '```\na b c\n```\n\n[]\n\nd'],
  ['a\n[]\nb', 'code', 'a\n\n```\n[]\n```\n\nb'],
  ['| a |\n| - |\n| [b] |\n', 'code', '| a |\n| - |\n| b |\n\n```\n[]\n```\n'],
  ['| a |\n| - |\n| b[] |\n\nc', 'bullet-list', '| a |\n| - |\n| b |\n\n- []\n\nc'],
  ['[a\n\n```\n# b\n```\n\nc]', 'bullet-list', '[- a\n\n```\n# b\n```\n\n- c]'],
  ['[a\n\n$$\nb\n$$]\n\n- c', 'ordered-list', '[1. a\n\n$$\nb\n$$]\n\n- c'],
  ['[- a\n  b\n- c]', 'ordered-list', '[1. a\n   b\n2. c]'],
  ['- a[]\n  - b\n\n    c\n- d', 'ordered-list', '1. a[]\n   - b\n\n     c\n- d'],
  ['[- a\n  - b\n  - c\n- d]', 'ordered-list', '[1. a\n   1. b\n   2. c\n2. d]'],
  ['[> a\n>\n> b]', 'bullet-list', '[> - a\n>\n> - b]'],
  ['- a[]\n  b\n- c', 'bullet-list', 'a[]\n  b\n\n- c'],
  ['1. a\n\n   []b\n2. c', 'horizontal-rule', '1. a\n\n   b\n2. c\n\n---\n\n[]'],
  ['a b[] c', 'horizontal-rule', 'a b c\n\n---\n\n[]'],
  ['[]a\n\n---', 'horizontal-rule', '***\n\n[]a\n\n---'],
  ['| a |\n| - |\n[| b |\n\nc]', 'bullet-list', '| a |\n| - |\n[| b |\n\n- c]'],
  ['a[]\n\nb', 'horizontal-rule', 'a\n\n---\n\n[]\n\nb'],
  ['[]---\na: b\n---\n\nc', 'code', '---\na: b\n---\n\n```\n[]\n```\n\nc'],
  ['[]---\na: b\n---\n\nc', 'bullet-list', '---\na: b\n---\n\n- []\n\nc'],
  ['---\na: b[]\n---\nc', 'horizontal-rule', '---\na: b\n---\n\n---\n\n[]c'],
] as const)('tears nothing apart: %j as %s', (marked, kind, expected) => {
  // For tables and code at a caret the command names no selection, so the brackets expected there
  // come from `mapSelection`.
  expect(run(marked, (text, range) => insertBlockCommand(text, range, kind))).toBe(expected)
})

// Headings need no blank lines around them, but plain words do, or they would be read with their
// neighbours: "b" between "a" and "c" becomes "## b" in place, while "# b" made normal gets a
// blank line on both sides. A selection that ends at the start of a line leaves that line alone,
// as in the last row.
it.each([
  ['a[] b', 'heading-2', '## a[] b'],
  ['[a\n\n```\n# b\n```\n\nc]', 'heading-2', '[## a\n\n```\n# b\n```\n\n## c]'],
  ['[a\n\n---\n\nb\n===\n\n```\nc\n---\n```]', 'heading-2', '[## a\n\n---\n\n## b\n\n\n```\nc\n---\n```]'],
  ['```\na\n```[]\n\nb', 'heading-2', '```\na\n```[]\n\nb'],
  ['[# a\n\n```\n# b\n```]', 'normal', '[a\n\n```\n# b\n```]'],
  ['[a\n\n| b |\n| - |\n| c |]', 'quote', '[> a\n\n> | b |\n> | - |\n> | c |]'],
  ['- ## a[]', 'normal', '- a[]'],
  ['[a\n\n<details>\n<summary>b</summary>\n\nc]', 'heading-1', '[# a\n\n<details>\n<summary>b</summary>\n\n# c]'],
  ['> > a[]', 'heading-1', '# a[]'],
  ['a\n===[]', 'heading-2', 'a\n===[]'],
  ['> > # a[]', 'quote', '> > a[]'],
  ['- a[]\n- b', 'heading-1', '- # a[]\n- b'],
  ['| a |\n| - |\n| b[] |', 'heading-1', '| a |\n| - |\n| b[] |'],
  ['a\n\n[]', 'quote', 'a\n\n> []'],
  ['a[b\n\nc]d\n', 'quote', '[> ab\n\n> cd]\n'],
  ['[]---\na: b\n---\nc', 'heading-1', '[]---\na: b\n---\nc'],
  ['> - a[]\n>\n> b', 'heading-2', '- ## a[]\n>\n> b'],
  ['> 1. [a\n>\n> ## b]', 'quote', '[> 1. a\n>\n> b]'],
  ['> [a\n>\n> b]', 'heading-3', '[### a\n\n### b]'],
  ['a[]\n---\n\nb', 'heading-1', '# a[]\n\nb'],
  ['a\n# b[]\nc\n', 'normal', 'a\n\nb[]\n\nc\n'],
  ['> a\n> b[]\n> c', 'normal', '> a\n\nb[]\n> c'],
  ['a[]\n===\nb', 'normal', 'a[]\n\nb'],
  ['# a\nb[]\nc\n- d', 'quote', '# a\n> b[]\n\nc\n- d'],
  ['a\nb[]\nc', 'normal', 'a\nb[]\nc'],
  ['* a\n    * b[]', 'heading-2', '* a\n    * ## b[]'],
  ['*   a\n\n    b[]', 'quote', '*   a\n\n    > b[]'],
  ['| a |\n| - |\n# b[]\n', 'normal', '| a |\n| - |\n\nb[]\n'],
  ['# b[]\n| a |\n| - |\n', 'heading-2', '## b[]\n| a |\n| - |\n'],
  ['a\nb[]\nc', 'heading-2', 'a\n## b[]\nc'],
  ['[a\n\n]b', 'heading-2', '[## a\n]\nb'],
] as const)('the caret stays at its letter, and several lines stay selected: %j as %s', (marked, style, expected) => {
  // The caret is counted from the end of its line: in "a b" it stands 2 before the end, and so it
  // does in "## a b", at 4.
  expect(run(marked, (text, range) => paragraphStyleCommand(text, range, style))).toBe(expected)
})

it('makes blocks with the line ends of the document, and fences longer than those within', () => {
  const text = 'a\r\n```\r\n'
  // The run of three backticks within calls for a fence of four. The selection ends before the
  // last line break, which therefore follows the two that the block brings.
  expect(after(text, insertBlockCommand(text, { start: 0, end: 6 }, 'code'))).toBe(
    '````\r\na\r\n```\r\n````\r\n\r\n\r\n',
  )
})

// Only a box right behind the marks of quotes and items is a task, so "- a [ ] b" gives nothing.
it.each([
  ['- [ ] a', 1, '- [x] a'],
  ['- [ ] a\r\n  > 2. [X] b', 2, '- [ ] a\r\n  > 2. [ ] b'],
  ['- a [ ] b\n- [ ] c', 1, undefined],
])('marks the task in %j, line %i', (text, line, expected) => {
  const action = toggleTaskAction(text, line)
  expect(action && after(text, { action })).toBe(expected)
})

it.each([
  ['new\n- [ ] a\n- [ ] b', 'new\n- [ ] a\n- [x] b'],
  ['- [ ] a\n- [ ] b, c', '- [ ] a\n- [x] b, c'],
  ['- [ ] a\n', undefined],
])('marks the task that was shown before the text became %j', (text, expected) => {
  const action = toggleTaskAction(text, 2, '- [ ] a\n- [ ] b')
  expect(action && after(text, { action })).toBe(expected)
})

// Three stars are bold and italic at once: taking bold from "***b***" removes two on each side and
// leaves "*b*". At a caret before the closing sign nothing is edited, the caret just steps over
// the sign; between two signs with nothing in them, both go. Where a selection crosses the end of
// another mark, the new mark is closed and opened again there, so that the two don't overlap.
it.each([
  ['a [b]', 'bold', 'a **[b]**'],
  ['```\na [b]\n```', 'bold', '```\na [b]\n```'],
  ['| a |\n| - |\n| [b | c] |', 'code', '| a |\n| - |\n| `[b` | `c]` |'],
  ['[a **b**\n\n- **c**]', 'bold', '**[a b**\n\n- **c**]'],
  ['[a **b**\n\n- c]', 'bold', '**[a b**\n\n- **c]**'],
  ['| a |\n[| - |\n| b] |', 'bold', '| a |\n| - |\n| **[b]** |'],
  ['a **[b]** c', 'bold', 'a [b] c'],
  ['a [**b**] c', 'bold', 'a [b] c'],
  ['***[b]***', 'bold', '*[b]*'],
  ['***[b]***', 'italic', '**[b]**'],
  ['**[b]**', 'italic', '***[b]***'],
  ['[**a** b **c**]', 'bold', '**[a b c]**'],
  ['x **[a** b] c', 'bold', 'x **[a b]** c'],
  ['x [b **a] c** d', 'bold', 'x **[b a] c** d'],
  ['**a [b** c] d', 'italic', '**a *[b*** *c]* d'],
  ['**a *[b*** *c]* d', 'italic', '**a [b** c] d'],
  ['- **a ~~b~~ [c** d\n  ~~e] f~~', 'strikethrough', '- **a ~~b~~ ~~[c~~** ~~d\n  e] f~~'],
  ['~~[a~~\n\n~~b]~~', 'strikethrough', '[a\n\nb]'],
  ['[# **a**\n\n- **b**]', 'bold', '[# a\n\n- b]'],
  ['a **b[]** c', 'bold', 'a **b**[] c'],
  ['***b[]***', 'italic', '***b*[]**'],
  ['* a *b[]*', 'italic', '* a *b*[]'],
  ['`[]`', 'code', '[]'],
  ['a [] **b**', 'bold', 'a **[]** **b**'],
] as const)('takes a mark away that is there: %j, %s', (marked, mark, expected) => {
  expect(run(marked, (text, range) => markCommand(text, range, mark))).toBe(expected)
})

// Here `^` is the caret, since the brackets belong to the links. A picture has no target to
// change, nor has a caret right behind the closing parenthesis.
it.each([
  ['see [th^is](a.md "b") [x](y)', 'a.md', 'see [this](https://c.d "b") [x](y)'],
  ['[a](<b c>) [x^](y(z))', 'y(z)', '[a](<b c>) [x](https://c.d)'],
  ['![a^](b.png)', undefined, undefined],
  ['[a](b)^ c', undefined, undefined],
])('leads the link of %j elsewhere', (marked, target, expected) => {
  const [text, offset] = [marked.replace('^', ''), marked.indexOf('^')]
  const range = { start: offset, end: offset }
  expect(linkTargetAt(text, range)).toBe(target)
  const command = markCommand(text, range, 'link', 'https://c.d')
  // Outside a link the command answers with `formatText` to make a new one, which counts as
  // undefined here.
  expect(command.action?.type === 'replaceText' ? after(text, command) : undefined).toBe(expected)
})

it('a link right behind an exclamation mark is no picture', () => {
  // Unescaped, the exclamation mark and the new link would together be read as a picture.
  expect(run('Oh![this] is', (text, range) => markCommand(text, range, 'link', 'b'))).toBe('Oh\\![this](b)[] is')
})

describe('pasting', () => {
  // Two pasted lines become a paragraph of their own, set off by blank lines where the text has
  // none yet and with the line breaks of the document.
  it.each([
    ['one two', 4, 'one \n\na\nb\n\ntwo'],
    ['one', 0, 'a\nb\n\none'],
    ['one\n\ntwo', 5, 'one\n\na\nb\n\ntwo'],
    ['one\ntwo', 3, 'one\n\na\nb\n\ntwo'],
    ['one\r\n# two', 5, 'one\r\n\r\na\r\nb\r\n\r\n# two'],
  ])('into %j at %i', (text, at, expected) => {
    expect(after(text, pasteCommand(text, { start: at, end: at }, 'a\nb'))).toBe(expected)
  })

  it('leaves the end of a whole line', () => {
    // The selection covers "a" and its line break, but just the "a" is replaced, so "b" stays in
    // its own paragraph.
    expect(after('a\n\nb', pasteCommand('a\n\nb', { start: 0, end: 2 }, 'x'))).toBe('x\n\nb')
  })

  it.each(['| a |\n| --- |\n| b |', '<table>\n</table>', '```\na\n```', '$$a$$'])('goes on below %j', (pasted) => {
    // The two breaks at the end come from the command, and the caret goes behind them.
    expect(after('one\n\n', pasteCommand('one\n\n', { start: 5, end: 5 }, pasted))).toBe(`one\n\n${pasted}\n\n`)
  })

  // A list pasted into an empty item takes the place of its mark and loses its last line break;
  // within a quote each further line gets the quote's sign, so "> - " becomes "> - x" and "> - y".
  it.each([
    ['ab', 1, 'x', 'axb'],
    ['a\n', 2, 'x', 'a\nx'],
    ['> a\n', 4, '$x$', '> a\n\n$x$'],
    ['a\n', 2, '$$x$$', 'a\n\n$$x$$\n\n'],
    ['1. a\n2. \n\nb', 8, '1. x\n   - y\n2. z\n', '1. a\n1. x\n   - y\n2. z\n\nb'],
    ['> - ', 4, '- x\n- y', '> - x\n> - y'],
  ])('gives room in %j at %i to %j only where it stands for itself', (text, at, pasted, expected) => {
    expect(after(text, pasteCommand(text, { start: at, end: at }, pasted))).toBe(expected)
  })
})

// A line of signs makes a heading only of plain words above it: not of front matter, whose end
// looks the same, nor of a table row.
it.each([
  ['a\n===', 'heading-1'],
  ['a\r\n--\r\n', 'heading-2'],
  ['---\na\n---', 'normal'],
  ['| a\n---', 'normal'],
] as const)('the first words of %j are of the style %s', (text, style) => {
  expect(paragraphStyleAt(text, text.indexOf('a'))).toBe(style)
})

it.each([
  ['one\ntwo', 'heading-3', '### one\n### two'],
  ['> one\n## two', 'normal', 'one\ntwo'],
  ['', 'quote', '> '],
] as const)('styles the lines of %j as %s', (text, style, expected) => {
  expect(after(text, paragraphStyleCommand(text, { start: 0, end: text.length }, style))).toBe(expected)
  // Reading the style at the end of the result must give back the one just set, even for an empty
  // text that became a mere "> ".
  expect(paragraphStyleAt(expected, expected.length)).toBe(style)
})

// The ending goes whatever its case, and quotes in the title are escaped. A name that is nothing
// but the ending leaves no title, hence "Untitled".
it('gives a document its front matter', () => {
  const content = (fileName: string) => (addFrontMatterCommand('x', fileName)!.action as { content: string }).content
  expect([content('My "note".MD'), content('.md')]).toEqual([
    '---\ntitle: "My \\"note\\""\n---\n\nx',
    '---\ntitle: "Untitled"\n---\n\nx',
  ])
  expect(addFrontMatterCommand('---\na: 1\n---\n', '')).toBeUndefined()
})

it('finds lines and names files', () => {
  expect([lineOffset('a\r\nb\rc', 3), lineOffset('a', 1), lineOffset('a', 9)]).toEqual([5, 0, 1])
  const named = ['a.markdown', 'a.pdf', 'a'].map((name) => markdownDownloadName(name))
  // Both Markdown endings stay as they are; another known one is replaced.
  expect(named).toEqual(['a.markdown', 'a.md', 'a.md'])
  expect(markdownDownloadName('a.md', 'pdf')).toBe('a.pdf')
})
