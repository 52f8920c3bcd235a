import { choice, type Field, type Fields, record, type SchemaRecord } from '@/schema'

/** One kind of action: how it is described to people and AI callers, and the fields that it takes. */
export interface ActionDefinition<Type extends string = string, Required = unknown, Optional = unknown> {
  readonly type: Type
  readonly title: string
  readonly description: string
  readonly schema: SchemaRecord
  /** Carries the types of the fields; there is no such member. */
  readonly fields?: { readonly required: Required; readonly optional: Optional }
}

type Simplify<T> = { readonly [Name in keyof T]: T[Name] }

/** The record of an action, as its definition describes it. */
export type ActionOf<Definition> =
  Definition extends ActionDefinition<infer Type, infer Required, infer Optional>
    ? Simplify<{ type: Type } & Required & Partial<Optional>>
    : never

type FieldsOf<T> = { readonly [Name in keyof T]: Field<T[Name]> }

export function define<const Type extends string, Required extends object, Optional extends object = object>(
  type: Type,
  title: string,
  description: string,
  required: FieldsOf<Required>,
  optional: FieldsOf<Optional> = {} as FieldsOf<Optional>,
): ActionDefinition<Type, Required, Optional> {
  return {
    type,
    title,
    description,
    schema: record('', { type: choice('', [type]), ...(required as Fields) }, optional as Fields),
  }
}
