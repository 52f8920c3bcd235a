/*
 * Checks two things the field builders promise together: the TypeScript type that ValueOf reads
 * from a field, and the message findViolation gives when a value breaks the schema which the same
 * field is. Both come from one definition, so a builder that changes one without the other shows
 * up here.
 */
import { expect, expectTypeOf, test } from 'vitest'
import { anyOf, choice, flag, list, map, nullable, number, record, text, type ValueOf } from './fields'
import { findViolation } from './check'

const line = record('', { width: number('', { minimum: 0 }) }, { dash: choice('', ['solid', 'dot']) })
const shape = record('', { name: text() }, { line: nullable(line), tags: map('', text()), points: list('', number()) })

// The type checker judges these expectations; when the test runs, they do nothing.
test('fields have the type of their values', () => {
  expectTypeOf<ValueOf<typeof shape>>().toEqualTypeOf<{
    readonly name: string
    readonly line?: { readonly width: number; readonly dash?: 'solid' | 'dot' } | null
    readonly tags?: Readonly<Record<string, string>>
    readonly points?: readonly number[]
  }>()
  expectTypeOf<ValueOf<ReturnType<typeof flag>>>().toEqualTypeOf<boolean>()
})

// A message of undefined means that the value is accepted. nullable wraps line in an anyOf with
// null, yet the path has to lead to the member inside the record.
test.each<[unknown, string | undefined]>([
  [{ name: 'a', line: null, tags: { x: 'y' }, points: [1] }, undefined],
  [{ name: 'a', line: { width: 1, dash: 'wavy' } }, 'shape.line.dash must be one of "solid", "dot"'],
  [{ name: 'a', line: { width: 1, color: 'red' } }, 'shape.line.color is not a known field. Allowed: dash, width'],
  [{ name: 'a', tags: { x: 1 } }, 'shape.tags.x must be a string, received number'],
  [{ line: null }, 'shape.name is required'],
])('%j', (value, message) => expect(findViolation(value, shape, 'shape')?.message).toBe(message))

const moved = record('', { type: choice('', ['move']), by: number() })
/**
 * Both shapes are told apart by type, and only the first one has by.
 */
const change = anyOf('', moved, record('', { type: choice('', ['hide']) }))

test.each<[unknown, string | undefined]>([
  [{ type: 'hide' }, undefined],
  [{ type: 'shift', by: 1 }, 'change.type must be one of "move", "hide"'],
  [{ type: 'move', by: 'far' }, 'change.by must be a finite number, received string'],
])('of several shapes, the one with the same type counts: %j', (value, message) => {
  expect(findViolation(value, change, 'change')?.message).toBe(message)
})
