/*
 * Pins down the schema checker through tables of values, schemas and exact English sentences. The
 * first table lists what must pass, the second what must fail and with which words, and the
 * remaining tests cover paths, faults of the schema itself and the options of a dialect. The
 * helpers at the top share one set of definitions and the root path 'v', so the expected sentences
 * begin with 'v'. Because whole messages are compared, a change of wording in the checker shows up
 * here.
 */
import { describe, expect, it } from 'vitest'
import type { JsonSchema } from './json-schema'
import { findViolation, type SchemaDialect } from './check'

/**
 * Used both directly and as the target of '#/$defs/Range', so that inline and referenced schemas
 * can be compared.
 */
const range: JsonSchema = {
  type: 'object',
  required: ['start'],
  properties: { start: { type: 'integer', minimum: 0 } },
}
/**
 * Tree refers to itself and would never finish compiling if references were resolved eagerly.
 * Alias is a definition that consists of nothing but another reference.
 */
const defs = {
  Range: range,
  Alias: { $ref: '#/$defs/Range' },
  Tree: { type: 'array', items: { $ref: '#/$defs/Tree' } },
} as const
const ref = (name: string): JsonSchema => ({ $ref: `#/$defs/${name}` })
/**
 * Gives the sentence alone, or undefined when the value conforms.
 */
const check = (value: unknown, schema: JsonSchema) => findViolation(value, schema, 'v', { defs })?.message
/**
 * The properties stand in the order z, y on purpose: the expected 'Allowed: y, z' shows that the
 * message sorts them.
 */
const closed: JsonSchema = {
  type: 'object',
  additionalProperties: false,
  properties: { z: true, y: { type: 'number' } },
}
/**
 * An object told apart by the constant in its `type`, which messages describe as 'an object with
 * type "a"'.
 */
const named = (type: string): JsonSchema => ({
  type: 'object',
  required: ['type'],
  properties: { type: { const: type } },
})

describe('accepts', () => {
  // Several rows fix less obvious rules. Keywords without a `type` bind nothing, so 5 passes a
  // schema that has only `properties`. 0 and -0 count as different elements. A tuple without
  // `items` leaves further elements free, and a field holding undefined counts as absent. In the
  // last row `anyOf` decides alone, and the `type` next to it is not consulted.
  it.each<[unknown, JsonSchema]>([
    [5, true],
    [5, { properties: { a: { type: 'string' } } }],
    [{}, ref('Alias')],
    [[[], [[]]], ref('Tree')],
    [null, { type: ['string', 'null'] }],
    ['xaay', { type: 'string', pattern: 'a+' }],
    [[0, -0], { type: 'array', uniqueItems: true }],
    [[1, 'x', null], { type: 'array', prefixItems: [{ type: 'number' }, { type: 'string' }] }],
    [{ a: undefined }, { type: 'object', properties: { a: { type: 'string' } } }],
    [7, { anyOf: [{ type: 'number' }], type: 'string' }],
  ])('%j against %j', (value, schema) => expect(check(value, schema)).toBeUndefined())
})

describe('refuses', () => {
  // Some rows pin which of several faults is told. With exclusiveMinimum 1 and minimum 5, the
  // value 1 fails both, and the exclusive bound is reported. The row with op 'sort' shows that a
  // tag selects one alternative, so the missing `bysort` is named instead of a general mismatch. A
  // constant that is a record matches nothing, not even an equal record.
  it.each<[unknown, JsonSchema, string]>([
    [5, ref('Nothing'), 'v references an unknown schema definition #/$defs/Nothing'],
    [5, { type: [] }, 'v uses an invalid schema type union []'],
    [5, { type: ['string', 'null'] }, 'v must be string or null, received number'],
    ['long', { type: ['string', 'null'], maxLength: 2 }, 'v must be string or null, received string'],
    [7, { anyOf: [{ type: 'string' }, ref('Range')] }, 'v must be a string or Range, received number'],
    [
      7,
      { anyOf: [{ const: 1 }, { enum: [2, 'x'] }, named('a'), range] },
      'v must be 1 or one of 2, "x" or an object with type "a" or an object with start, received number',
    ],
    [
      { op: 'sort' },
      {
        anyOf: ['sort', 'join'].map((op) => ({
          type: 'object',
          properties: { op: { const: op } },
          required: ['op', `by${op}`],
        })),
      },
      'v.bysort is required',
    ],
    [
      { adress: 'A1' },
      { type: 'object', properties: { address: {} }, required: ['address'], additionalProperties: false },
      'v.address is required (received unknown field adress). Allowed: address',
    ],
    [7, { anyOf: [{ type: ['string'] }, {}].slice(0, 0) as JsonSchema[] }, 'v does not match any allowed shape'],
    [{}, { const: {} }, 'v must equal {}'],
    [3, { enum: [1, 'b'] }, 'v must be one of 1, "b"'],
    [0, { type: 'null' }, 'v must be null'],
    [null, { type: 'boolean' }, 'v must be a boolean, received null'],
    [[], { type: 'string' }, 'v must be a string, received an array'],
    ['', { type: 'string', minLength: 1 }, 'v must be at least 1 characters'],
    ['abc', { type: 'string', maxLength: 2 }, 'v must be at most 2 characters, received 3'],
    ['b', { type: 'string', pattern: '^a' }, 'v must match "^a"'],
    ['b', { type: 'string', pattern: '(' }, 'v uses an invalid schema pattern "("'],
    [NaN, { type: 'integer' }, 'v must be a finite integer, received number'],
    [1.5, { type: 'integer' }, 'v must be an integer, received 1.5'],
    [1, { type: 'number', exclusiveMinimum: 1, minimum: 5 }, 'v must be greater than 1, received 1'],
    [9, { type: 'number', exclusiveMaximum: 9 }, 'v must be less than 9, received 9'],
    [1, { type: 'number', minimum: 2 }, 'v must be at least 2, received 1'],
    [3, { type: 'number', maximum: 2 }, 'v must be at most 2, received 3'],
    [{}, { type: 'array' }, 'v must be an array, received object'],
    [[], { type: 'array', minItems: 1 }, 'v must have at least 1 items'],
    [[1, 2], { type: 'array', maxItems: 1 }, 'v must have at most 1 items, received 2'],
    [[1, 2, 1], { type: 'array', uniqueItems: true }, 'v[2] duplicates v[0]'],
    [[{ a: 1, b: [2] }, 3, { b: [2], a: 1 }], { type: 'array', uniqueItems: true }, 'v[2] duplicates v[0]'],
    [[1], { type: 'array', prefixItems: [true] }, 'v uses invalid tuple item schemas'],
    [
      ['a', 1],
      { type: 'array', prefixItems: [{ type: 'string' }], items: { type: 'string' } },
      'v[1] must be a string, received number',
    ],
    [[], { type: 'object' }, 'v must be an object, received an array'],
    ['a', { type: 'object', properties: { b: {}, c: {} } }, 'v must be an object, received string. Its fields: b, c'],
    [{}, { type: 'object', minProperties: 1 }, 'v must have at least 1 properties'],
    [{ a: 1, b: 2 }, { type: 'object', maxProperties: 1 }, 'v must have at most 1 properties, received 2'],
    [{ start: undefined }, range, 'v.start is required'],
    [{ b: 1, a: 2, y: 'no' }, closed, 'v.b is not a known field. Allowed: y, z'],
    [{ y: 'no' }, closed, 'v.y must be a finite number, received string'],
    [
      { a: { start: -1 } },
      { type: 'object', additionalProperties: range },
      'v.a.start must be at least 0, received -1',
    ],
    [[[3]], ref('Tree'), 'v[0][0] must be an array, received number'],
  ])('%j against %j', (value, schema, message) => expect(check(value, schema)).toBe(message))

  it('with the path of what is wrong, and says when the schema is', () => {
    // A root path that already has an index shows that the steps are appended to whatever the
    // caller passes.
    const violation = (value: unknown, schema: JsonSchema) => findViolation(value, schema, 'commands[2]', { defs })
    expect(violation({ range: {} }, { type: 'object', properties: { range } })?.path).toBe('commands[2].range.start')
    // The path points at the later of the two equal elements, index 1, not at the one it repeats.
    expect(violation([1, 1], { type: 'array', uniqueItems: true })?.path).toBe('commands[2][1]')
    // A reference without a definition is the schema's fault, whatever the value is, and is
    // flagged as such.
    expect(violation(1, ref('x'))).toMatchObject({ path: 'commands[2]', schemaError: true })
  })
})

it("speaks a family's own language", () => {
  // Has its own words for two kinds of fault, lets null count as missing, and carries minLength
  // without checking it.
  const dialect: SchemaDialect = {
    requiresNonNull: true,
    unchecked: ['minLength'],
    // Returning undefined hands the sentence back to the shared wording, which the last
    // expectation relies on.
    describe: ({ kind, path, alternatives, missing, unknown }) => {
      if (kind === 'anyOf') return `${path} fits nothing: ${alternatives.map(({ message }) => message).join('; ')}`
      if (kind === 'field') return `${path} lacks ${missing.join()} and has ${unknown.join()}`
      return undefined
    },
  }
  const say = (value: unknown, schema: JsonSchema) => findViolation(value, schema, 'a', { dialect })?.message
  // Here b is both missing and unknown: it is required but holds null, and `closed` declares only
  // z and y.
  expect(say({ b: null, c: 1 }, { ...(closed as object), required: ['b'] })).toBe('a lacks b and has b,c')
  // The family's own sentence gets the reasons of both alternatives, the null one included. The
  // shared wording would have dropped the null alternative and told only about the range.
  expect(say(['x'], { type: 'array', items: { anyOf: [{ type: 'null' }, range] } })).toBe(
    'a[0] fits nothing: a[0] must be null; a[0] must be an object, received string. Its fields: start',
  )
  // An empty string is shorter than 3, yet it passes because the dialect lists minLength as
  // unchecked.
  expect(say('', { type: 'string', minLength: 3 })).toBeUndefined()
  // What it has no words for is told as everywhere, and the path is that of the field in the sentence.
  const shared = findViolation({ c: 1 }, { ...(closed as object), required: ['b'] }, 'a', {
    dialect: { tellsUnknownFirst: true },
  })
  // The first 15 characters are just 'a.b is required'; the remainder about the unknown field c is
  // cut off. Without a sentence of its own the dialect's tellsUnknownFirst has no effect, so the
  // path names b.
  expect([shared?.path, shared?.message.slice(0, 15)]).toEqual(['a.b', 'a.b is required'])
  // 5 satisfies the inner schema, and that is exactly what `not` refuses.
  expect(say(5, { not: { type: 'number' } })).toBe('a uses a forbidden value')
})
