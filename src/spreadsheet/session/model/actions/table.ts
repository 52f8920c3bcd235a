/*
 * Gathers the action lists of the neighbouring modules and derives the rest from them: the
 * `SpreadsheetAction` union for the compiler, and the schemas, type names and descriptors for run
 * time. A new action in one of the lists therefore shows up in all of these without a change here.
 * `validateSpreadsheetAction` ties both sides together, since it narrows an unknown value to the
 * union after checking it against the schema of its type.
 */
import type { SchemaRecord } from '@/schema'
import { validateSchemaValue } from '../schema-value'
import { cellActions, validationActions } from './cells'
import { commentActions, filterActions, nameActions, tableActions } from './data'
import type { ActionDefinition, ActionOf } from './definition'
import { conditionalFormatActions, formatActions } from './formats'
import { analysisActions, chartActions, drawingActions, pivotActions } from './objects'
import { pageActions, protectionActions, settingActions } from './page'
import { columnActions, rowActions, sheetActions } from './sheets'

/**
 * The keys are the `group` names in the descriptors, and their order is the order of types and
 * descriptors.
 */
const groups = {
  cells: cellActions,
  formats: formatActions,
  sheets: sheetActions,
  rows: rowActions,
  columns: columnActions,
  filters: filterActions,
  tables: tableActions,
  names: nameActions,
  validation: validationActions,
  conditionalFormats: conditionalFormatActions,
  comments: commentActions,
  page: pageActions,
  protection: protectionActions,
  settings: settingActions,
  charts: chartActions,
  drawings: drawingActions,
  pivots: pivotActions,
  analysis: analysisActions,
} as const

type Definitions = (typeof groups)[keyof typeof groups][number]

/** One change of a workbook. A list of actions is applied as one transaction. */
export type SpreadsheetAction = {
  /**
   * Maps each type string to its own action and then indexes by all of them, so that checking
   * `type` narrows the other fields.
   */
  [Type in Definitions['type']]: ActionOf<Extract<Definitions, { type: Type }>>
}[Definitions['type']]
export type SpreadsheetActionType = SpreadsheetAction['type']
/** The action of one type. */
export type SpreadsheetActionOf<Type extends SpreadsheetActionType> = Extract<SpreadsheetAction, { type: Type }>

/** What AI callers are told about an action. */
export interface WriteDescriptor {
  readonly type: SpreadsheetActionType
  readonly group: string
  readonly title: string
  readonly description: string
  readonly required: readonly string[]
}

/**
 * The cast gives the differently typed tuples one element type, so that `map` can run over them.
 */
const definitions = Object.entries(groups).flatMap(([group, list]) =>
  (list as readonly ActionDefinition[]).map((definition) => ({ group, ...definition })),
)

/**
 * Types must be unique across groups: a later duplicate would replace the earlier schema here, yet
 * both would stay among the descriptors.
 */
export const spreadsheetActionSchemas: ReadonlyMap<string, SchemaRecord> = new Map(
  definitions.map(({ type, schema }) => [type, schema]),
)

export const spreadsheetActionTypes = Object.freeze([
  ...spreadsheetActionSchemas.keys(),
]) as readonly SpreadsheetActionType[]

/**
 * `slice(1)` drops the first entry of the schema's `required` list, so the order in which that
 * list is built matters here.
 */
export const spreadsheetWriteDescriptors: readonly WriteDescriptor[] = definitions.map(
  ({ type, group, title, description, schema }) => ({
    type: type as SpreadsheetActionType,
    group,
    title,
    description,
    required: schema.required!.slice(1),
  }),
)

/** Throws a TypeError that says what is wrong with an action. */
export function validateSpreadsheetAction(action: unknown): asserts action is SpreadsheetAction {
  // `typeof null` is "object", hence the second test. An array passes this line and fails below
  // for want of a known `type`.
  if (typeof action !== 'object' || action === null) throw new TypeError('Spreadsheet action must be an object')
  const { type } = action as { type?: unknown }
  // A `type` that is not a string skips the lookup and is reported as unsupported.
  const schema = typeof type === 'string' ? spreadsheetActionSchemas.get(type) : undefined
  if (!schema) throw new TypeError(`Unsupported spreadsheet action: ${String(type)}`)
  validateSchemaValue(action, schema, 'action')
}
