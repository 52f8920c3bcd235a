/*
 * Pins the helpers around command manifests by exact results: suggestions for wrong names, the
 * digest, paging, signatures, field descriptions and the shrinking of a page. Each test passes
 * small literals and shares no changing state, so the expected values also fix the scoring weights
 * and the output format.
 */
import { expect, it } from 'vitest'
import { aiCommandSchema, describeAiFields } from './command-schema'
import { shrinkAiResponsePage } from '../answers/json-size'
import { aiManifestDigest, aiPagedCommand } from './manifest'
import type { AiSchema } from './schema'
import { renderAiSchemaSignature, renderAiSchemaType } from './signature'
import { aiCommandTypeHint, suggestAiCommandTypes, suggestAiField } from './suggestions'

const known = ['document.text.get', 'document.save', 'slide.get', 'text.find', 'selection.get']

// For 'document.txt.get', selection.get and slide.get both score 2 for the ending 'get'; the
// alphabet puts selection.get first and the limit of three drops the other. An exact match scores
// 0, so 'document.save' is not suggested for itself.
it.each([
  ['document.txt.get', ['document.text.get', 'document.save', 'selection.get']],
  ['slide.gett', ['slide.get']],
  ['SAVE', ['document.save']],
  ['document.save', ['document.text.get']],
  ['qqqqqqqq', []],
])('suggests for %s', (type, types) => expect(suggestAiCommandTypes(type, known)).toEqual(types))

it('suggests what says the same in other words', () => {
  const types = ['addChart', 'addLine', 'createSlide', 'deleteSlide', 'moveSlide', 'updateSlideTransition']
  // In 'addSlide', create counts as add, so createSlide shares both words and scores 5. addLine is
  // only two edits away but scores 2, since a shared verb alone counts for nothing.
  const meant = ['addSlide', 'removeSlide', 'slide.transition.set'].map((type) => suggestAiCommandTypes(type, types)[0])
  expect(meant).toEqual(['createSlide', 'deleteSlide', 'updateSlideTransition'])
})

// 'spaceBefore' gives spaceBeforePt 4 points: 1 for two edits, 2 for its words and 1 for the same
// start. autoSpaceBefore gets only the 2 for words. 'backgroundColor' scores nowhere, because
// every word of the request must occur in the field.
it.each([
  ['spaceBefore', 'spaceBeforePt'],
  ['indentLeft', 'leftIndentPt'],
  ['colour', 'color'],
  ['alignmnet', 'alignment'],
  // Both sides would do.
  ['indent', undefined],
  ['backgroundColor', undefined],
])('the field %s is taken for %s', (name, meant) =>
  expect(
    suggestAiField(name, ['autoSpaceBefore', 'spaceBeforePt', 'leftIndentPt', 'rightIndentPt', 'color', 'alignment']),
  ).toBe(meant),
)

it('says how to go on when a type is unknown', () => {
  expect(aiCommandTypeHint(['a', 'b'])).toBe(' Did you mean a, b?')
  expect(aiCommandTypeHint([])).toBe(' Query manifest.get with groups to discover valid command types.')
})

it('hashes a manifest by its text', () => {
  // The last part is the length of the text '[]'. The two lists on the next line are equally long,
  // so only the hash part can tell them apart.
  expect(aiManifestDigest([])).toBe('m2-w7k42t-2')
  expect(aiManifestDigest([1, 2])).not.toBe(aiManifestDigest([2, 1]))
  expect([aiPagedCommand(aiCommandSchema('a', {}, { from: true })), aiPagedCommand(aiCommandSchema('a'))]).toEqual([
    true,
    false,
  ])
})

it('writes a signature with the definitions that it needs', () => {
  const schema = aiCommandSchema(
    'find.text',
    { query: { type: 'string' } },
    { limit: { type: 'integer' }, options: { $ref: '#/$defs/FindOptions' } },
  )
  // FindOptions refers to itself, so the rendering ends only if a reference is written as a name
  // and each definition is rendered once.
  const defs = {
    FindOptions: {
      type: 'object',
      properties: { matchCase: { type: 'boolean' }, next: { $ref: '#/$defs/FindOptions' } },
    },
  } as const
  expect(renderAiSchemaSignature('find.text', schema, { defs })).toBe(
    [
      'find.text: {',
      '  query: string;',
      '  limit?: integer;',
      '  options?: FindOptions;',
      '}',
      '',
      'FindOptions: { matchCase?: boolean; next?: FindOptions }',
    ].join('\n'),
  )
  expect(renderAiSchemaSignature('a', aiCommandSchema('a'))).toBe('a: {}')
})

// The constant true widens to boolean, which a union puts last. An item type that is more than one
// word needs the Array form, and a list of types is not spelled out.
it.each<[AiSchema, string]>([
  [{ anyOf: [{ const: true }, { type: 'string' }] }, 'string | boolean'],
  [{ type: 'array', items: { enum: ['a', 1] } }, 'Array<"a" | 1>'],
  [{ type: 'array' }, 'unknown[]'],
  [{ type: 'object', properties: {} }, 'object'],
  [{ type: ['string', 'null'] }, 'unknown'],
  [true, 'unknown'],
])('writes %j as a type', (schema, type) => expect(renderAiSchemaType(schema)).toBe(type))

it('describes every field', () => {
  const schema = aiCommandSchema(
    'line.add',
    { from: {}, to: { description: 'Own.' } },
    { at: { properties: { from: {}, x: {} } } },
  )
  // The text under the full path wins over the one under the bare name: 'line.add.from' gives
  // 'Start.', not 'Offset.'. The nested x has no text and is left as it is, whereas a missing text
  // for a top-level field throws.
  const texts = { from: 'Offset.', 'line.add.from': 'Start.', 'line.add.at.from': 'Origin.', at: 'Place.' }
  expect(describeAiFields('line.add', schema, { family: 'TEST', texts }).properties).toEqual({
    type: { const: 'line.add' },
    from: { description: 'Start.' },
    to: { description: 'Own.' },
    at: { description: 'Place.', properties: { from: { description: 'Origin.' }, x: {} } },
  })
  expect(() => describeAiFields('line.add', schema, { family: 'TEST', texts: {} })).toThrow(
    'Missing TEST AI field description for line.add.from',
  )
})

it('shrinks a page until it fits', () => {
  const tried: number[] = []
  // The callback records each size tried. As JSON, the pages of 5, 2 and 1 items take 11, 5 and 3
  // characters, so only the last fits into 4. A single item that is still too long gives
  // undefined.
  const page = shrinkAiResponsePage([1, 2, 3, 4, 5], 4, (items) => (tried.push(items.length), items))
  expect([page, tried]).toEqual([[1], [5, 2, 1]])
  expect(shrinkAiResponsePage(['long'], 4, (items) => items)).toBeUndefined()
})
