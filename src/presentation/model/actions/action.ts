import { type ActionSchema, type Field, type Members } from './schema'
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

/** The schema of the whole action; references lead to `ACTION_SCHEMA_DEFINITIONS`. */
export function editorActionSchema(type: EditorActionType): ActionSchema {
  const { required, optional } = EDITOR_ACTIONS[type]
  const fields: Readonly<Record<string, Field<unknown>>> = { ...required, ...optional, ...ATTRIBUTION_FIELDS }
  const properties = Object.entries(fields).map(([member, { schema }]) => [member, schema] as const)
  return {
    type: 'object',
    properties: { type: { const: type }, ...Object.fromEntries(properties) },
    required: ['type', ...Object.keys(required)],
  }
}
