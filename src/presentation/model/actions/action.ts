import { findViolation, type Internal, type SchemaDialect } from '@/schema'
import { parseThemeColorReference } from '../theme-color'
import { DEFINITIONS } from './definitions'
import { RECORD_DEFINITIONS } from './records'
import { type Members, oneOf, record, type SchemaRecord } from './schema'
import { ATTRIBUTION_FIELDS, EDITOR_ACTIONS } from './table'

type Table = typeof EDITOR_ACTIONS
type Attribution = Members<object, typeof ATTRIBUTION_FIELDS>

export type EditorActionType = keyof Table

/** Each action by its type. */
export type EditorActions = {
  readonly [Type in EditorActionType]: { readonly type: Type } & Members<
    Table[Type]['required'],
    Table[Type]['optional']
  > &
    Attribution
}

type Offered<F> = { [Name in keyof F]: F[Name] extends Internal ? never : Name }[keyof F]

/** Names of the members of which connected applications are told. */
export type OfferedField<Type extends EditorActionType> = {
  [One in Type]: Offered<Table[One]['required']> | Offered<Table[One]['optional']>
}[Type]

/** An edit of a presentation: a record with its `type` and the members that the table names. */
export type EditorAction = EditorActions[EditorActionType]

export const EDITOR_ACTION_TYPES = Object.keys(EDITOR_ACTIONS) as readonly EditorActionType[]

export const isEditorActionType = (type: unknown): type is EditorActionType =>
  typeof type === 'string' && Object.hasOwn(EDITOR_ACTIONS, type)

/** Names of the members that an action must and may have, `type` left out. */
export function editorActionFields(type: EditorActionType): {
  readonly required: readonly string[]
  readonly optional: readonly string[]
} {
  const { required, optional } = EDITOR_ACTIONS[type]
  return { required: Object.keys(required), optional: [...Object.keys(optional), ...Object.keys(ATTRIBUTION_FIELDS)] }
}

/** The schemas to which others refer as "#/$defs/NAME". */
export const ACTION_SCHEMA_DEFINITIONS: Readonly<Record<string, SchemaRecord>> = {
  ...DEFINITIONS,
  ...RECORD_DEFINITIONS,
}

/** The schema of the whole action; references lead to `ACTION_SCHEMA_DEFINITIONS`. */
export function editorActionSchema(type: EditorActionType): SchemaRecord {
  let schema = schemas.get(type)
  if (!schema) {
    const { required, optional } = EDITOR_ACTIONS[type]
    schema = record({ type: oneOf(type), ...required }, { ...optional, ...ATTRIBUTION_FIELDS })
    schemas.set(type, schema)
  }
  return schema
}

const schemas = new Map<EditorActionType, SchemaRecord>()

const listed = (names: readonly string[]) =>
  names
    .filter((name) => name !== 'type')
    .toSorted()
    .join(', ')

/** Actions name the fields that they lack, or don't know, with those that there are. */
export const EDITOR_ACTION_DIALECT: SchemaDialect = {
  tellsUnknownFirst: true,
  describe({ kind, path, value, schema, missing: [absent], unknown: [stray] }) {
    if (kind === 'pattern') return themeColorFault(path, value)
    if (kind !== 'field' || !isEditorActionType((value as { readonly type?: unknown }).type)) return undefined
    const place = path.replace(/^commands\[(\d+)\]$/, 'Editor action at index $1')
    return stray === undefined
      ? `${place} is missing required field ${absent}. Required: ${listed(schema.required ?? [])}`
      : `${place} has an unknown field ${stray}. Allowed: ${listed(Object.keys(schema.properties ?? {}))}`
  },
}

/** What a reference to the theme has in it that isn't there. */
function themeColorFault(path: string, value: unknown): string | undefined {
  try {
    parseThemeColorReference(value as string)
    return undefined
  } catch (error) {
    return `${path}: ${(error as Error).message}`
  }
}

/** Throws what is wrong with an action, whoever made it: the path of a field, and what is allowed there. */
export function validateEditorAction(action: unknown, label = 'Editor action'): asserts action is EditorAction {
  if (typeof action !== 'object' || action === null) throw new Error(`${label} must be an object`)
  const { type } = action as { readonly type?: unknown }
  if (typeof type !== 'string') throw new Error(`${label} type must be a string`)
  if (!isEditorActionType(type)) throw new Error(`Unsupported editor action type: ${type}`)
  const violation = findViolation(action, editorActionSchema(type), label, {
    defs: ACTION_SCHEMA_DEFINITIONS,
    dialect: EDITOR_ACTION_DIALECT,
  })
  if (violation) throw new Error(violation.message)
}
