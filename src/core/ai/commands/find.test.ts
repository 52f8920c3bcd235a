/*
 * Pins down how find commands turn a query into matches, bounds, snippets and an input schema.
 * Expressions run against real text, so the rows check what is matched and not the pattern's
 * source. The schema cases compare key lists in order, so reordering the spreads in the builder
 * fails them.
 */
import { describe, expect, it } from 'vitest'
import {
  aiFindCommandSchema,
  editorFindExpression,
  editorFindLimit,
  editorFindMatchSnippet,
  editorFindOffset,
  editorFindSnippet,
} from './find'

// In the `a|b` row, the group around the pattern makes both word boundaries apply to each
// alternative; without it, `ab` would match too.
it.each([
  ['a.b', {}, 'a.b axb', ['a.b']],
  ['a.b', { useRegExp: true }, 'a.b axb', ['a.b', 'axb']],
  ['cat', { wholeWord: true }, 'the Cat concatenate cat_1 cat', ['Cat', 'cat']],
  ['cat', { matchCase: true }, 'Cat cat', ['cat']],
  ['a|b', { useRegExp: true, wholeWord: true }, 'a ab b', ['a', 'b']],
  ['(😀)', {}, 'x(😀)', ['(😀)']],
])('finds %s with %j', (query, options, text, matches) => {
  expect(text.match(editorFindExpression(query, options))).toEqual(matches)
})

it('needs something to find', () => expect(() => editorFindExpression('')).toThrow('A find query must not be empty.'))

it('keeps pages within bounds', () => {
  // Zero is finite, so it is raised to 1, while undefined and NaN take the default.
  expect([undefined, 0, 1000, 7.9, NaN].map(editorFindLimit)).toEqual([50, 1, 200, 7, 50])
  expect([undefined, -3, 2.9].map(editorFindOffset)).toEqual([0, 0, 2])
})

it('shows a match with some text around it', () => {
  // The cut starts at 4 - 2 = 2 and "…" adds one unit, so the range shifts by 1 - 2 = -1.
  expect(editorFindSnippet('0123456789', 4, 6, 2)).toEqual({ snippet: '…234567…', snippetRange: { start: 3, end: 5 } })
  expect(editorFindSnippet('0123', 0, 1, 9)).toEqual({ snippet: '0123', snippetRange: { start: 0, end: 1 } })
  expect(editorFindMatchSnippet({ label: 'abc' })).toEqual({ text: 'abc', range: { start: 0, end: 3 } })
})

describe('the schema of a find command', () => {
  it('holds what the command offers, under the names of its family', () => {
    const schema = aiFindCommandSchema(
      { matchCase: true, useRegExp: true, scopes: ['page'] },
      { type: 'find', names: { useRegExp: 'regex' }, extraProperties: { limit: true }, extraRequired: ['page'] },
    )
    expect(schema.required).toEqual(['type', 'query', 'page'])
    expect(Object.keys(schema.properties!)).toEqual([
      'type',
      'query',
      'matchCase',
      'regex',
      'page',
      'limit',
      'preview',
      'from',
    ])
    // Extra properties are spread last, replacing the built-in limit schema while its key keeps
    // its earlier place.
    expect(schema.properties!.limit).toBe(true)
  })

  it('can keep its options together and do without pages', () => {
    const { properties } = aiFindCommandSchema({ pagination: 'none' }, { type: 'find', nested: true })
    expect(Object.keys(properties!)).toEqual(['type', 'query', 'options', 'limit', 'preview'])
    expect(properties!.options).toEqual({ type: 'object', additionalProperties: false, properties: {} })
  })
})
