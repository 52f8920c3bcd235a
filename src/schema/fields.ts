import type { SchemaRecord } from './json-schema'

/** A schema that knows the type of the values it accepts. */
export type Field<T> = SchemaRecord & {
  /** Only for the type checker. */
  readonly '~value'?: T
}

export type Fields = Readonly<Record<string, Field<unknown>>>
export type ValueOf<F> = F extends Field<infer T> ? T : never

type Values<F> = { readonly [Name in keyof F]: ValueOf<F[Name]> }
type Simplify<T> = { readonly [Name in keyof T]: T[Name] }
/** A record with those members, the second ones optional. */
export type Members<Required, Optional> = Simplify<
  Values<Required> & { readonly [Name in keyof Optional]?: ValueOf<Optional[Name]> }
>

type Limits<Names extends keyof SchemaRecord> = Pick<SchemaRecord, Names>

const described = (description: string) => (description === '' ? {} : { description })

/** Descriptions are for callers who read the schema; an empty one is left out. */
export const text = (description = '', limits: Limits<'minLength' | 'maxLength' | 'pattern'> = {}): Field<string> => ({
  type: 'string',
  ...described(description),
  ...limits,
})

export const flag = (description = ''): Field<boolean> => ({ type: 'boolean', ...described(description) })

type Bounds = Limits<'minimum' | 'maximum' | 'exclusiveMinimum' | 'exclusiveMaximum'>

export const number = (description = '', bounds: Bounds = {}): Field<number> => ({
  type: 'number',
  ...described(description),
  ...bounds,
})

export const whole = (description = '', bounds: Bounds = {}): Field<number> => ({
  type: 'integer',
  ...described(description),
  ...bounds,
})

export const choice = <const T extends string | number | boolean | null>(
  description: string,
  values: readonly T[],
): Field<T> => ({ enum: values, ...described(description) })

export const list = <T>(
  description: string,
  items: Field<T>,
  limits: Limits<'minItems' | 'maxItems' | 'uniqueItems'> = {},
): Field<readonly T[]> => ({ type: 'array', ...described(description), items, ...limits })

/** A record that holds these members and no others. */
export const record = <const R extends Fields, const O extends Fields = {}>(
  description: string,
  required: R,
  optional: O = {} as O,
): Field<Members<R, O>> => ({
  type: 'object',
  ...described(description),
  properties: { ...required, ...optional },
  ...(Object.keys(required).length > 0 && { required: Object.keys(required) }),
  additionalProperties: false,
})

type OptionalNames<T> = { [Name in keyof T]-?: object extends Pick<T, Name> ? Name : never }[keyof T]
type FieldFor<T> = Field<T> | Field<Exclude<T, undefined>>

/** The record that a type describes. It doesn't compile while one of its members lacks a field. */
export const recordOf =
  <T extends object>() =>
  (
    description: string,
    required: { readonly [Name in Exclude<keyof T, OptionalNames<T>>]: FieldFor<T[Name]> },
    optional: { readonly [Name in OptionalNames<T>]: FieldFor<T[Name]> },
  ): Field<T> =>
    record(description, required as unknown as Fields, optional as unknown as Fields) as unknown as Field<T>

/** A change of some members of a record: `null` takes one away. */
export const patchOf =
  <T extends object>() =>
  (
    description: string,
    members: { readonly [Name in keyof T]-?: FieldFor<T[Name]> },
  ): Field<{ readonly [Name in keyof T]?: T[Name] | null }> =>
    record(
      description,
      {},
      Object.fromEntries(Object.entries(members).map(([name, member]) => [name, nullable(member as Field<unknown>)])),
    ) as Field<{ readonly [Name in keyof T]?: T[Name] | null }>

/** A member that only the editors and their co-authors send. Connected applications aren't told of it. */
export const internal = <T>(field: Field<T>): Field<T> & Internal => ({ ...field, 'x-aiOmit': true })
export interface Internal {
  readonly 'x-aiOmit': true
}

/** A record by free names, such as addresses. */
export const map = <T>(description: string, values: Field<T>): Field<Readonly<Record<string, T>>> => ({
  type: 'object',
  ...described(description),
  additionalProperties: values,
})

export const anyOf = <const F extends readonly Field<unknown>[]>(
  description: string,
  ...fields: F
): Field<ValueOf<F[number]>> => ({ anyOf: fields, ...described(description) })

/** `null` takes away what stands there. */
export const nullable = <T>({ description = '', 'x-aiOmit': isInternal, ...schema }: Field<T>): Field<T | null> => ({
  anyOf: [schema, { type: 'null' }],
  ...described(description),
  ...(isInternal === true && { 'x-aiOmit': true }),
})

/** What a definition says that is passed beside the schema. */
export const shared = <T>(name: string, description = ''): Field<T> => ({
  $ref: `#/$defs/${name}`,
  ...described(description),
})
