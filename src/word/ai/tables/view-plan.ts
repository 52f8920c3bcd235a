/*
 * Works out what a bound table would show after a new set of steps, and returns the command that
 * applies it with a summary of the changes. The steps run on the dataset kept in the table's view
 * state, together with snapshots of other tables known by their aliases. Snapshots come from bound
 * tables of the same document or from those captured beforehand. The document itself is not
 * changed here.
 */
import { type TableBlock, tableViewSignature, type WordDocument } from '@/word/model'
import { invalid, refusal } from '../errors'
import type { SemanticPlan } from '../semantic-plan'
import { requireTable, requireTableView, unbound } from './binding'
import { canonicalHash, type TableDataset } from './dataset'
import { compareDatasets, runTablePlan } from './plan'
import type { TableStep } from './steps'
import { encodeTableViewMetadata, type TableSourceSnapshot, type TableViewState } from './view-metadata'

type PlanSource = {
  readonly name: string
  readonly tableId?: string
  /**
   * Needed in effect for a source without a handle, as snapshotOf compares it with the table's
   * signature.
   */
  readonly expectedHash?: string
  /** Of what another document has captured. */
  readonly handle?: string
  readonly datasetHash?: string
}

export interface ViewCommand {
  readonly key: string
  readonly steps: readonly TableStep[]
  readonly sources?: readonly PlanSource[]
  readonly expectedHash?: string
}

export const datasetsOf = ({ sources }: Pick<TableViewState, 'sources'>): Record<string, TableDataset> =>
  Object.fromEntries(Object.entries(sources).map(([name, { dataset }]) => [name, dataset]))

/** What a bound table shows, worked out anew. */
export const runView = (state: TableViewState) => runTablePlan(state.dataset, state.steps, datasetsOf(state))

function snapshotOf(document: WordDocument, { name, tableId, expectedHash }: PlanSource): TableSourceSnapshot {
  const table: TableBlock = requireTable(document, { tableId: tableId! })
  const state = requireTableView(table)
  if (expectedHash !== tableViewSignature(table)) {
    throw refusal('RevisionConflict', 'Source table hash is stale.', { source: name })
  }
  // The source takes part with what its own plan shows, not with the dataset it was bound to.
  const { dataset } = runView(state)
  return {
    dataset: { ...dataset, sourceVersion: String(document.revision) },
    table: unbound(table),
    headerRows: state.headerRows,
  }
}

/** Plans always begin with the table as it was bound, never with what an earlier plan made of it. */
export function planTableView(
  document: WordDocument,
  input: unknown,
  captured: ReadonlyMap<string, TableSourceSnapshot>,
): SemanticPlan {
  const command = input as ViewCommand
  const table = requireTable(document, { key: command.key })
  const state = requireTableView(table)
  if (command.expectedHash !== undefined && command.expectedHash !== state.outputHash) {
    throw refusal('RevisionConflict', 'Expected table hash is stale.')
  }
  let { sources } = state
  // A given list replaces the old sources as a whole, and an empty list removes them. Without a
  // list the old snapshots stay, even if their tables have changed since.
  if (command.sources) {
    const next = new Map<string, TableSourceSnapshot>()
    for (const source of command.sources) {
      const { name, handle } = source
      if (next.has(name)) throw refusal('AmbiguousTarget', 'Duplicate source alias.')
      // A letter and up to 23 more letters, digits or underscores. `__proto__` already fails by
      // its first character.
      if (!/^[A-Za-z][A-Za-z0-9_]{0,23}$/.test(name) || name === 'constructor' || name === 'prototype') {
        throw invalid('Invalid source alias.')
      }
      // Captured snapshots are looked up by alias; the handle only decides which way is taken.
      const snapshot = handle === undefined ? snapshotOf(document, source) : captured.get(name)
      if (!snapshot) throw refusal('TargetNotFound', 'Captured source is unavailable.')
      next.set(name, snapshot)
    }
    sources = Object.fromEntries(next)
  }
  const planned = { ...state, steps: command.steps, sources }
  const plan = runView(planned)
  const viewState: TableViewState = { ...planned, planHash: plan.planHash }
  // Called for its size checks alone: a state too large to store is refused now and not when the
  // command is applied.
  encodeTableViewMetadata(viewState)
  // Sources are compared too, and when both match the summary is returned without a command.
  const isSame = plan.planHash === state.planHash && canonicalHash(sources) === canonicalHash(state.sources)
  const { dataset: result, sourceHash, planHash, steps, dependencies } = plan
  return {
    commands: isSame ? [] : [{ type: 'table.view.apply', tableId: table.id, viewState, result }],
    result: {
      key: command.key,
      tableId: table.id,
      planHash,
      sourceHash,
      inputRows: state.dataset.rows.length,
      outputRows: result.rows.length,
      changes: compareDatasets(runView(state).dataset, result),
      steps,
      dependencies,
    },
  }
}
