import {
  anyOf,
  choice,
  type Field,
  type Fields,
  flag as flagField,
  list as listField,
  nullable,
  number as numberField,
  record as recordField,
  text as textField,
  whole,
} from '@/schema'

/** Fields without descriptions: what a field means follows from its name, which the commands for assistants explain. */

export type { Field, Fields, Members, SchemaRecord } from '@/schema'

export const text = textField()
export const name = textField('', { minLength: 1 })
export const flag = flagField()
export const number = numberField()

/** Files count lengths in 32 bits: so many pixels at most. */
const FARTHEST = 225_000
export const place = numberField('', { minimum: -FARTHEST, maximum: FARTHEST })
export const length = numberField('', { minimum: 0, maximum: FARTHEST })
export const positive = numberField('', { exclusiveMinimum: 0, maximum: FARTHEST })
/** Degrees. */
export const angle = numberField('', { minimum: -35_000, maximum: 35_000 })
export const milliseconds = numberField('', { minimum: 0, maximum: 2 ** 32 - 1 })
export const share = numberField('', { minimum: 0, maximum: 1 })
export const index = whole('', { minimum: 0 })
export const count = whole('', { minimum: 1, maximum: 2 ** 31 - 1 })
export const within = (minimum: number, maximum: number) => numberField('', { minimum, maximum })
export const wholeWithin = (minimum: number, maximum: number) => whole('', { minimum, maximum })

export const oneOf = <const T extends readonly (string | number)[]>(...values: T): Field<T[number]> =>
  choice('', values)

/** One of the format's names, where callers hold them as plain texts. */
export const nameAmong = (...values: readonly string[]): Field<string> => choice('', values)

export const list = <T>(items: Field<T>, limits: { readonly minItems?: number } = {}) => listField('', items, limits)

export const either = <const F extends readonly Field<unknown>[]>(...fields: F) => anyOf('', ...fields)

/** `null` clears. */
export const clearable = nullable

export const record = <const R extends Fields, const O extends Fields>(required: R, optional: O) =>
  recordField('', required, optional)
