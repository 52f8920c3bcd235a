import {
  type SpreadsheetAction,
  type SpreadsheetActionOf,
  type SpreadsheetActionType,
  validateSpreadsheetAction,
} from '@/spreadsheet/session/model'
import { finish, isSteps, KernelFailure, type Steps } from '@/kernels/frame'
import { analysisHandlers, searchFor } from './actions/analysis'
import { cellHandlers } from './actions/cells'
import { commentHandlers } from './actions/comments'
import type { ActionContext, ActionEffect, ActionHandler, ActionHandlers } from './actions/context'
import { copyHandlers } from './actions/copy'
import { fillHandlers } from './actions/fill'
import { filterHandlers } from './actions/filters'
import { formatHandlers } from './actions/formats'
import { objectHandlers } from './actions/objects'
import { pivotHandlers } from './actions/pivots'
import { replaceHandlers } from './actions/replace'
import { rowColumnHandlers } from './actions/rows-columns'
import { ruleHandlers } from './actions/rules'
import { settingHandlers } from './actions/settings'
import { sheetHandlers } from './actions/sheets'
import { sortingHandlers } from './actions/sorting'
import { type Deletion, deleteTogether, isDeletedAlong, structureHandlers } from './actions/structure'
import { tableHandlers } from './actions/tables'
import { LAST_COLUMN, LAST_ROW } from './store'

const handlers: ActionHandlers = {
  ...cellHandlers,
  ...copyHandlers,
  ...fillHandlers,
  ...replaceHandlers,
  ...structureHandlers,
  ...sheetHandlers,
  ...rowColumnHandlers,
  ...formatHandlers,
  ...ruleHandlers,
  ...filterHandlers,
  ...sortingHandlers,
  ...tableHandlers,
  ...settingHandlers,
  ...commentHandlers,
  ...objectHandlers,
  ...analysisHandlers,
  ...pivotHandlers,
}

const ACTIONS_AT_ONCE = 64

/** What an action of a batch did, for the caller. */
export interface ReportedEffect extends ActionEffect {
  /** The action's place in the batch. */
  readonly commandIndex: number
  readonly type: SpreadsheetActionType
}

/**
 * Carries out the actions one after another; each sees what the ones before it did. Throws at the first that fails, with
 * its place in the batch: the caller takes everything back.
 */
export function* runActions(
  actions: readonly unknown[],
  context: ActionContext,
  check?: (action: SpreadsheetAction, index: number) => void,
): Steps<ReportedEffect[]> {
  const effects: ReportedEffect[] = []
  let deletions: Deletion[] = []
  for (const [commandIndex, action] of actions.entries()) {
    if (commandIndex % ACTIONS_AT_ONCE === ACTIONS_AT_ONCE - 1) yield commandIndex / actions.length
    validateAction(action)
    check?.(action, commandIndex)
    // What each of them deletes stands above the one before it, so that they can go together.
    const isContinued = isDeletedAlong(action, actions[commandIndex + 1])
    if (isContinued || deletions.length) {
      deletions.push(action as Deletion)
      if (isContinued) continue
      const first = commandIndex - deletions.length + 1
      try {
        const counts = yield* deleteTogether(context, deletions)
        effects.push(...counts.map((count, at) => ({ commandIndex: first + at, type: action.type, count })))
      } catch (cause) {
        throw failureOf(action.type, first, cause)
      }
      deletions = []
      continue
    }
    const effect = yield* runAction(action, commandIndex, context)
    const { count, result } = typeof effect === 'number' ? { count: effect, result: undefined } : effect
    if (count || result) effects.push({ commandIndex, type: action.type, count, ...(result ? { result } : {}) })
  }
  return effects
}

function validateAction(action: unknown): asserts action is SpreadsheetAction {
  try {
    validateSpreadsheetAction(action)
  } catch (error) {
    throw new KernelFailure('TypeError', (error as Error).message, undefined, { cause: error })
  }
}

function* runAction<Type extends SpreadsheetActionType>(
  action: SpreadsheetActionOf<Type>,
  commandIndex: number,
  context: ActionContext,
): Steps<ActionEffect | number> {
  const { type } = action as SpreadsheetAction
  const handler = handlers[type] as ActionHandler<Type> | undefined
  try {
    if (!handler) throw new Error('This action isn’t supported')
    checkStretch(action)
    const effect = handler(action, context)
    return isSteps(effect) ? yield* effect : effect
  } catch (cause) {
    throw failureOf(type, commandIndex, cause)
  }
}

function failureOf(actionType: string, commandIndex: number, cause: unknown): KernelFailure {
  if (cause instanceof KernelFailure) return cause
  const reason = cause instanceof Error ? cause.message : String(cause)
  const message = `commands[${commandIndex}] ${actionType} failed: ${reason}`
  return new KernelFailure('SpreadsheetActionExecutionError', message, { commandIndex, actionType }, { cause })
}

/**
 * Carries a batch out as `runActions` does, but pauses within long searches. Gives the batch in which each search has
 * its solution, so that carrying it out again only writes.
 */
export function* searchActions(
  actions: readonly unknown[],
  context: ActionContext,
): Generator<number, readonly SpreadsheetAction[], void> {
  const solved: SpreadsheetAction[] = []
  for (const [index, action] of actions.entries()) {
    validateAction(action)
    let next = action
    try {
      const search = searchFor(action, context)
      if (search) next = { ...action, solution: yield* search } as SpreadsheetAction
    } catch (cause) {
      throw failureOf(action.type, index, cause)
    }
    finish(runAction(next, index, context))
    solved.push(next)
  }
  return solved
}

/** Rows and columns that an action names by index and count must lie on the sheet. */
function checkStretch(action: { readonly type: string; readonly index?: unknown; readonly count?: unknown }): void {
  if (typeof action.index !== 'number' || typeof action.count !== 'number') return
  const isRow = action.type.startsWith('row.')
  const size = (isRow ? LAST_ROW : LAST_COLUMN) + 1
  if (action.index + action.count <= size) return
  throw new Error(`A sheet has ${size.toLocaleString('en-US')} ${isRow ? 'rows' : 'columns'}`)
}
