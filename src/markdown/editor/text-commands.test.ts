import { describe, expect, it } from 'vitest'
import { markdownDownloadName } from './file-operations'
import {
  addFrontMatterCommand,
  insertBlockCommand,
  lineOffset,
  markCommand,
  paragraphStyleAt,
  paragraphStyleCommand,
  pasteCommand,
  toggleTaskAction,
  type TextCommand,
} from './text-commands'

/** The text after a command that replaces a range. */
function after(text: string, { action }: TextCommand): string {
  if (action.type !== 'replaceText') return JSON.stringify(action)
  return text.slice(0, action.range.start) + action.text + text.slice(action.range.end)
}

it.each([
  ['heading', {}, '## a\nb\n\n'],
  ['ordered-list', {}, '1. a\n2. b\n'],
  ['bullet-list', {}, '- a\n- b\n'],
  ['quote', {}, '> a\n> b\n\n'],
  ['code', { language: 'js' }, '```js\na\nb\n```\n\n'],
  ['table', {}, '{"type":"insertBlock","offset":0,"block":"table","text":"a\\nb"}'],
] as const)('makes the selection a %s', (kind, options, expected) => {
  expect(after('a\nb', insertBlockCommand('a\nb', { start: 0, end: 3 }, kind, options))).toBe(expected)
})

it('makes blocks with the line ends of the document, and fences longer than those within', () => {
  const text = 'a\r\n```\r\n'
  expect(after(text, insertBlockCommand(text, { start: 0, end: 6 }, 'code'))).toBe(
    '````\r\na\r\n```\r\n````\r\n\r\n\r\n',
  )
})

it.each([
  ['- [ ] a', 1, '- [x] a'],
  ['- [ ] a\r\n  > 2. [X] b', 2, '- [ ] a\r\n  > 2. [ ] b'],
  ['- a [ ] b\n- [ ] c', 1, undefined],
])('marks the task in %j, line %i', (text, line, expected) => {
  const action = toggleTaskAction(text, line)
  expect(action && after(text, { action })).toBe(expected)
})

it.each([
  ['a [b]', 'bold', undefined],
  ['a **[b]** c', 'bold', 'a [b] c'],
  ['a [**b**] c', 'bold', 'a [b] c'],
  ['***[b]***', 'bold', '*[b]*'],
  ['***[b]***', 'italic', '**[b]**'],
  ['**[b]**', 'italic', undefined],
  ['[**a** b **c**]', 'bold', undefined],
  ['~~[a~~\n\n~~b]~~', 'strikethrough', '[a\n\nb]'],
  ['a **b[]** c', 'bold', 'a **b**[] c'],
  ['***b[]***', 'italic', '***b*[]**'],
  ['* a *b[]*', 'italic', '* a *b*[]'],
  ['`[]`', 'code', '[]'],
  ['a [] **b**', 'bold', undefined],
  ['a []**b**', 'bold', undefined],
] as const)('takes a mark away that is there: %j, %s', (marked, mark, expected) => {
  const text = marked.replaceAll(/[[\]]/g, '')
  const [start, end] = [marked.indexOf('['), marked.indexOf(']') - 1]
  const { action, selection } = markCommand(text, { start, end }, mark)
  if (action?.type === 'formatText') return expect(expected).toBeUndefined()
  const range = action && 'range' in action ? action.range : { start, end: start }
  const written = action?.type === 'replaceText' ? action.text : ''
  const next = text.slice(0, range.start) + written + text.slice(range.end)
  const { start: from, end: to } = selection ?? { start: range.start, end: range.start }
  expect(`${next.slice(0, from)}[${next.slice(from, to)}]${next.slice(to)}`).toBe(expected)
})

describe('pasting several lines', () => {
  it.each([
    ['one two', 4, 'one \n\na\nb\n\ntwo'],
    ['one', 0, 'a\nb\n\none'],
    ['one\n\ntwo', 5, 'one\n\na\nb\n\ntwo'],
    ['one\ntwo', 3, 'one\n\na\nb\n\ntwo'],
    ['one\r\n# two', 5, 'one\r\n\r\na\r\nb\r\n\r\n# two'],
  ])('into %j at %i', (text, at, expected) => {
    expect(after(text, pasteCommand(text, { start: at, end: at }, 'a\nb'))).toBe(expected)
  })

  it('needs no room for one line', () => {
    expect(after('ab', pasteCommand('ab', { start: 1, end: 1 }, 'x'))).toBe('axb')
  })
})

it.each([
  ['one\ntwo', 'heading-3', '### one\n### two'],
  ['> one\n## two', 'normal', 'one\ntwo'],
  ['', 'quote', '> '],
] as const)('styles the lines of %j as %s', (text, style, expected) => {
  expect(after(text, paragraphStyleCommand(text, { start: 0, end: text.length }, style))).toBe(expected)
  expect(paragraphStyleAt(expected, expected.length)).toBe(style)
})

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
  expect(named).toEqual(['a.markdown', 'a.md', 'a.md'])
  expect(markdownDownloadName('a.md', 'pdf')).toBe('a.pdf')
})
