/*
 * Describes the steps of a table plan twice, as types for the code that runs them and as schemas
 * for callers who write them, and checks unknown input against the schemas. The two are written
 * separately, so a change to a step has to be made in both. Validation first bounds size and
 * depth, then checks the form, and last the content of typed values, since each stage relies on
 * the one before. Only then may the input be treated as a list of TableStep.
 */
import { type AiSchema, type AiSchemaDefinitions, type AiSchemaRecord, validateAiSchemaValue } from '@/core/ai'
import { flag, listOf, name, oneOf, record, shared, text, whole } from '../schemas'
import { columnTypes, type TableColumn, type TypedValue, validateTypedValue } from './dataset'
import { type Rounding, roundings } from './decimal'
import { forEachLiteral, type TableExpression } from './expression'
import { invalidTable, tableError } from './table-error'

/**
 * `nulls` is required, so a plan has to say where empty values go. `order` lists values in a
 * sequence of their own, for columns where the usual order does not fit.
 */
export interface SortKey {
  readonly column: string
  readonly direction: 'asc' | 'desc'
  readonly nulls: 'first' | 'last'
  readonly order?: readonly TypedValue[]
}

/**
 * `left` is a column of the table that the plan works on, `right` one of the named source. Join
 * and append both use it.
 */
interface ColumnPair {
  readonly left: string
  readonly right: string
}

/** One operation of a plan: it makes a table's data into other data. */
export type TableStep =
  | {
      readonly op: 'filter'
      readonly predicate: TableExpression
      readonly retainAncestors: boolean
      readonly matchSubtree?: boolean
    }
  | { readonly op: 'sort'; readonly keys: readonly SortKey[]; readonly scope: 'siblings' | 'flat' }
  | {
      readonly op: 'derive'
      readonly column: TableColumn
      readonly expression: TableExpression
      /**
       * Optional here, whereas a `divide` inside the expression must name its own scale and
       * rounding.
       */
      readonly scale?: number
      readonly rounding?: Rounding
    }
  | {
      readonly op: 'group'
      readonly by: readonly string[]
      readonly aggregates?: readonly {
        readonly column: TableColumn
        readonly fn: 'sum' | 'count' | 'min' | 'max'
        /**
         * May be absent for `count`, which then counts rows instead of values.
         */
        readonly source?: string
      }[]
    }
  | {
      readonly op: 'join'
      readonly source: string
      readonly how: 'inner' | 'left' | 'full'
      readonly keys: readonly ColumnPair[]
      /**
       * The schema asks for a letter and then at most 31 letters, digits or underscores, so 32
       * characters in all.
       */
      readonly prefix: string
      readonly duplicates: 'error' | 'expand'
    }
  | { readonly op: 'append'; readonly source: string; readonly columns: readonly ColumnPair[] }
  | {
      readonly op: 'transpose'
      /**
       * Names a column that the step creates, while `headerColumn` must be one that the table
       * already has.
       */
      readonly labelColumn: string
      readonly headerColumn: string
      readonly mixedTypes: 'error' | 'string'
      readonly merges: 'error' | 'unmerge'
    }

const key = (description: string) => text(description, { minLength: 1, maxLength: 200 })
/**
 * Returns a copy with the limit added, so a list schema used in several places keeps its own.
 */
const atMost = (list: AiSchemaRecord, maxItems: number): AiSchemaRecord => ({ ...list, maxItems })

/**
 * `headerPath` may be absent or empty, and holds at most 12 texts.
 */
export const columnDefinition = (description: string): AiSchemaRecord =>
  record(
    {
      key: key('Key of the column.'),
      type: oneOf('Kind of its values.', ...columnTypes),
      label: text('What its header says.'),
      headerPath: atMost(listOf({ type: 'string' }, 'Texts of stacked headers.', 0), 12),
    },
    ['key', 'type', 'label'],
    description,
  )

/**
 * JSON numbers are not among the choices: 12.5 has to come as a record with `decimal` "12.5",
 * which keeps its digits exact. The schema sees only that the member is a text; whether it is a
 * decimal or a date is checked later by validateTypedValue.
 */
const typedValue: AiSchema = {
  description: 'null, true, false, a text, or a record with decimal or date as text.',
  anyOf: [
    { type: 'null' },
    { type: 'boolean' },
    { type: 'string' },
    record({ decimal: text('Such as "12.50".') }, ['decimal']),
    record({ date: text('Such as "2024-02-29".') }, ['date']),
    record({ error: text('Such as "DIV_ZERO".') }, ['error']),
  ],
}

/**
 * Refers to the definition by name, because expressions contain expressions and could not be
 * written out in full.
 */
const expression = (description: string) => shared('tableExpression', description)
/**
 * Builds the schema for operators that take the same number of arguments; `count` holds the least
 * and the most. All members of `more` become required, so `divide` is refused without `scale` or
 * `rounding`.
 */
const operator = (
  ops: readonly string[],
  count: readonly [number, number],
  more: Readonly<Record<string, AiSchema>> = {},
) => {
  const args = { type: 'array', items: expression('Argument.'), minItems: count[0], maxItems: count[1] } as const
  return record({ op: { enum: ops }, args, ...more }, ['op', 'args', ...Object.keys(more)])
}
const scale = whole('Digits after the point.', 0, 64)
const rounding = oneOf('How it is rounded.', ...roundings)
const pairs = (description: string, most: number) =>
  atMost(
    listOf(record({ left: key('Column here.'), right: key('Column of the source.') }, ['left', 'right']), description),
    most,
  )

/** Plans as callers write them. */
export const tableDefinitions: AiSchemaDefinitions = {
  tableExpression: {
    description: 'A calculation over one row.',
    anyOf: [
      record({ op: { const: 'literal' }, value: typedValue }, ['op', 'value']),
      record({ op: { const: 'column' }, key: key('Column.') }, ['op', 'key']),
      operator(['divide'], [2, 2], { scale, rounding }),
      operator(['add', 'subtract', 'multiply', 'eq', 'ne', 'lt', 'lte', 'gt', 'gte'], [2, 2]),
      operator(['not', 'toDecimal', 'toString'], [1, 1]),
      operator(['if'], [3, 3]),
      operator(['concat', 'coalesce', 'and', 'or'], [1, 32]),
    ],
  },
  tableStep: {
    description: 'One operation of a plan.',
    anyOf: [
      record(
        {
          op: { const: 'filter' },
          predicate: expression('Rows for which it is true stay.'),
          retainAncestors: flag('So do the rows above them.'),
          matchSubtree: flag('So do the rows below them.'),
        },
        ['op', 'predicate', 'retainAncestors'],
      ),
      record(
        {
          op: { const: 'sort' },
          keys: atMost(
            listOf(
              record(
                {
                  column: key('Column.'),
                  direction: oneOf('Direction.', 'asc', 'desc'),
                  nulls: oneOf('Where empty values go.', 'first', 'last'),
                  order: atMost(listOf(typedValue, 'Values in an order of their own.', 0), 200),
                },
                ['column', 'direction', 'nulls'],
              ),
              'What it sorts by.',
            ),
            16,
          ),
          scope: oneOf('Whether rows stay below their parents.', 'siblings', 'flat'),
        },
        ['op', 'keys', 'scope'],
      ),
      record(
        {
          op: { const: 'derive' },
          column: columnDefinition('The new column.'),
          expression: expression('Its values.'),
          scale,
          rounding,
        },
        ['op', 'column', 'expression'],
      ),
      record(
        {
          op: { const: 'group' },
          by: atMost(listOf(key('Column.'), 'Rows with equal values here become one.'), 16),
          aggregates: atMost(
            listOf(
              record(
                {
                  column: columnDefinition('The new column.'),
                  fn: oneOf('What it tells of the group.', 'sum', 'count', 'min', 'max'),
                  source: key('Column that it is taken from; the rows are counted without it.'),
                },
                ['column', 'fn'],
              ),
              'New columns.',
              0,
            ),
            32,
          ),
        },
        ['op', 'by'],
      ),
      record(
        {
          op: { const: 'join' },
          source: name('Name of the source.'),
          how: oneOf('Which rows stay.', 'inner', 'left', 'full'),
          keys: pairs('Columns whose values must be equal.', 16),
          prefix: text('Before the keys of the columns that are added.', { pattern: '^[A-Za-z][A-Za-z0-9_]{0,31}$' }),
          duplicates: oneOf('What happens when several rows match.', 'error', 'expand'),
        },
        ['op', 'source', 'how', 'keys', 'prefix', 'duplicates'],
      ),
      record(
        {
          op: { const: 'append' },
          source: name('Name of the source.'),
          columns: pairs('Which columns go where.', 256),
        },
        ['op', 'source', 'columns'],
      ),
      record(
        {
          op: { const: 'transpose' },
          labelColumn: key('Key of the new first column, which holds the old columns’ labels.'),
          headerColumn: key('Column whose values become the new columns’ labels.'),
          mixedTypes: oneOf('What happens when the columns hold different kinds.', 'error', 'string'),
          merges: oneOf('What happens to merged cells.', 'error', 'unmerge'),
        },
        ['op', 'labelColumn', 'headerColumn', 'mixedTypes', 'merges'],
      ),
    ],
  },
}

/**
 * Holds for the schema. runTablePlan also compares the number of steps with the limit in its
 * budget, so the lower of the two decides.
 */
export const MOST_STEPS = 32
/**
 * The 0 permits an empty plan, which leaves the data as it is.
 */
export const stepList = atMost(listOf(shared('tableStep', 'Operation.'), 'Operations in their order.', 0), MOST_STEPS)

/**
 * Counts lists and records alike, so each nested operator uses two levels. The list of steps is
 * level 0, a step 1, its expression 2 and the first argument 4. With 22 `not` around a column, the
 * column is at 46 and its texts at 47, which passes; with 23 they are at 49, which is refused.
 */
const DEEPEST = 48
const MOST_NODES = 100_000

/** Nothing may be nested so deeply, or be so large, that checking it alone would be a burden. */
function assertBounded(value: unknown, budget: { nodes: number }, depth = 0): void {
  // Texts, numbers and nulls count as well. The 100,000th value passes and the next one throws.
  if (++budget.nodes > MOST_NODES) throw tableError('LimitExceeded', 'Schema validation work budget exceeded.')
  // Also ends the walk for an object that contains itself, since each round goes deeper.
  if (depth > DEEPEST) throw tableError('LimitExceeded', 'Schema/value nesting budget exceeded.')
  if (typeof value !== 'object' || value === null) return
  for (const member of Object.values(value)) assertBounded(member, budget, depth + 1)
}

export function validateTableSteps(steps: unknown): asserts steps is readonly TableStep[] {
  // Has to come before the schema check, which follows the same nesting and would do the work that
  // this is meant to limit.
  assertBounded(steps, { nodes: 0 })
  // `defs` supplies the definitions that the schemas refer to by name. The path of a violation,
  // such as steps[0], goes into the details.
  const violation = validateAiSchemaValue(steps, stepList, 'steps', { defs: tableDefinitions })
  if (violation) throw invalidTable(violation.message, { path: violation.path })
  for (const step of steps as readonly TableStep[]) {
    // Predicates, derived expressions and sort orders are the places where a step holds typed
    // values; the other kinds hold only names and options. Passing the schema does not settle that
    // a decimal text can be read, so each value is checked here.
    if (step.op === 'filter') forEachLiteral(step.predicate, validateTypedValue)
    if (step.op === 'derive') forEachLiteral(step.expression, validateTypedValue)
    if (step.op === 'sort') for (const { order = [] } of step.keys) order.forEach(validateTypedValue)
  }
}
