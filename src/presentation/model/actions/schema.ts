/** The part of JSON Schema in which actions describe their members. */
export interface ActionSchema {
  readonly type?: 'string' | 'number' | 'integer' | 'boolean' | 'array' | 'object' | 'null'
  readonly description?: string
  readonly $ref?: string
  readonly anyOf?: readonly ActionSchema[]
  readonly const?: unknown
  readonly enum?: readonly unknown[]
  readonly minLength?: number
  readonly maxLength?: number
  readonly minimum?: number
  readonly maximum?: number
  readonly exclusiveMinimum?: number
  readonly minItems?: number
  readonly maxItems?: number
  readonly uniqueItems?: boolean
  readonly items?: ActionSchema
  readonly required?: readonly string[]
  readonly properties?: Readonly<Record<string, ActionSchema>>
}

/** A schema that knows the type of the values it accepts. */
export interface Field<T> {
  readonly schema: ActionSchema
  /** Only for the type checker. */
  readonly '~value'?: T
}

export type Fields = Readonly<Record<string, Field<unknown>>>
export type ValueOf<F> = F extends Field<infer T> ? T : never
type Values<F> = { readonly [Name in keyof F]: ValueOf<F[Name]> }
/** The members of a record with those fields. */
export type Members<Required, Optional> = Values<Required> & {
  readonly [Name in keyof Optional]?: ValueOf<Optional[Name]>
}

const schemasOf = (fields: Fields) =>
  Object.fromEntries(Object.entries(fields).map(([name, { schema }]) => [name, schema]))

export const field = <T>(schema: ActionSchema): Field<T> => ({ schema })

export const text: Field<string> = field({ type: 'string' })
export const name: Field<string> = field({ type: 'string', minLength: 1 })
export const flag: Field<boolean> = field({ type: 'boolean' })
export const number: Field<number> = field({ type: 'number' })
export const positive: Field<number> = field({ type: 'number', exclusiveMinimum: 0 })
export const length: Field<number> = field({ type: 'number', minimum: 0 })
export const share: Field<number> = field({ type: 'number', minimum: 0, maximum: 1 })
export const index: Field<number> = field({ type: 'integer', minimum: 0 })
export const count: Field<number> = field({ type: 'integer', minimum: 1 })

export const oneOf = <const T extends readonly (string | number)[]>(...values: T): Field<T[number]> =>
  field({ enum: values })

export const list = <T>(
  item: Field<T>,
  limits: Pick<ActionSchema, 'minItems' | 'maxItems'> = {},
): Field<readonly T[]> => field({ type: 'array', items: item.schema, ...limits })

export const either = <const F extends readonly Field<unknown>[]>(...fields: F): Field<ValueOf<F[number]>> =>
  field({ anyOf: fields.map(({ schema }) => schema) })

/** `null` clears. */
export const clearable = <T>(value: Field<T>): Field<T | null> => field({ anyOf: [value.schema, { type: 'null' }] })

/** A record that accepts exactly these members. */
export const record = <const R extends Fields, const O extends Fields>(
  required: R,
  optional: O,
): Field<Members<R, O>> =>
  field({
    type: 'object',
    properties: { ...schemasOf(required), ...schemasOf(optional) },
    ...(Object.keys(required).length > 0 && { required: Object.keys(required) }),
  })

/** A record whose members aren't listed here. */
export const anyRecord = <T>(): Field<T> => field({ type: 'object' })
