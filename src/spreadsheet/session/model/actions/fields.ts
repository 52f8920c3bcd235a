/*
 * Builds the schema objects of action fields and ties each to the TypeScript type of its value.
 * That type lives only in the optional values member, which none of the builders sets, so at run
 * time a field is a plain schema. Fields nest: lists, maps and members take other fields and
 * derive their own type from them.
 */
import type { ValueSchema } from '../schema-value'

/** The schema of a field whose values have type T. */
export type Field<T> = ValueSchema & { readonly values?: (value: T) => T }
/**
 * Reads the type back out of a field: for one made by flag it gives boolean, and for a type that
 * is no field it gives never.
 */
export type ValueOf<F> = F extends Field<infer T> ? T : never

export type Fields = Readonly<Record<string, Field<never>>>

/**
 * Limits are spread in last, and one that isn't given leaves no key behind.
 */
export const text = (
  description: string,
  limits: Pick<ValueSchema, 'minLength' | 'maxLength'> = {},
): Field<string> => ({
  type: 'string',
  description,
  ...limits,
})

export const number = (description: string, limits: Pick<ValueSchema, 'minimum' | 'maximum'> = {}): Field<number> => ({
  type: 'number',
  description,
  ...limits,
})

export const flag = (description: string): Field<boolean> => ({ type: 'boolean', description })

/**
 * The const type parameter keeps the literals, so the values 'left' and 'up' give the type 'left'
 * | 'up' instead of string.
 */
export const choice = <const T extends string | number>(description: string, values: readonly T[]): Field<T> => ({
  enum: values,
  description,
})

export const list = <T>(description: string, items: Field<T>, limits: Pick<ValueSchema, 'minItems'> = {}) =>
  ({ type: 'array', description, items, ...limits }) as Field<readonly T[]>

/** A record with members that the schema doesn't name one by one; the workbook checks them. */
export const record = <T extends object>(description: string, properties?: Readonly<Record<string, ValueSchema>>) =>
  ({ type: 'object', description, ...(properties ? { properties } : {}) }) as Field<T>

/** A record by free names, such as addresses. */
export const map = <T>(description: string, values: Field<T>) =>
  ({ type: 'object', description, additionalProperties: values }) as Field<Readonly<Record<string, T>>>

/** A record that holds these members and no others. */
export const members = <R extends object, O extends object = object>(
  description: string,
  required: { readonly [Name in keyof R]: Field<R[Name]> },
  optional: { readonly [Name in keyof O]: Field<O[Name]> } = {} as never,
) =>
  ({
    type: 'object',
    description,
    properties: { ...required, ...optional },
    required: Object.keys(required),
    additionalProperties: false,
  }) as Field<Readonly<R> & Readonly<Partial<O>>>

export const anyOf = <T>(description: string, ...fields: readonly Field<T>[]): Field<T> => ({
  anyOf: fields,
  description,
})

export const scalar: Field<string | number | boolean | null> = {
  anyOf: [{ type: 'string' }, { type: 'number' }, { type: 'boolean' }, { type: 'null' }],
}

/**
 * Works on a copy, so a field shared by several actions can be hidden in one and stay visible in
 * the others.
 */
export const hiddenFromAi = <T>(field: Field<T>): Field<T> => ({ ...field, 'x-aiOmit': true })
