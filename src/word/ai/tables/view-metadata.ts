/*
 * Packs the state of a data-bound table into one string for storage, and checks it on the way
 * back. Encoding turns a record into JSON, deflates it and puts it as base64 behind a prefix.
 * Decoding takes that form or plain JSON and returns an unknown value, which
 * validateTableViewMetadata has to accept before its fields are used. Limits on the stored text
 * and on the inflated bytes hold in both directions.
 */
import { deflateSync, Inflate } from 'fflate'
import { decodeBase64, encodeBase64, joinChunks } from '@/ooxml'
import type { InlineNode, TableBlock, WordBlock } from '@/word/model'
import { invalid, refusal } from '../errors'
import { defaultTableLimits, TableBudget, type TableColumn, type TableDataset, validateTableDataset } from './dataset'
import { MOST_HEADER_ROWS } from './grid'
import { type TableStep, validateTableSteps } from './steps'

/** Another table's data at the time when a plan took it in. */
export interface TableSourceSnapshot {
  readonly dataset: TableDataset
  readonly table: TableBlock
  readonly headerRows: number
}

/** What a table bound to data carries: how it was, the plan for it, and what it must say to be as planned. */
export interface TableViewState {
  readonly version: 1
  readonly key: string
  readonly headerRows: number
  readonly columns: readonly TableColumn[]
  /**
   * Must not have a viewState of its own, so that states don't nest.
   */
  readonly baseline: TableBlock
  readonly dataset: TableDataset
  readonly steps: readonly TableStep[]
  readonly sources: Readonly<Record<string, TableSourceSnapshot>>
  /**
   * planTableView compares a caller's expectedHash with this and carries it over unchanged into
   * the new state.
   */
  readonly outputHash: string
  readonly planHash: string
}

/** Never how a JSON text begins. */
const PREFIX = 'qtv1:defl8:'
const MOST_STORED = 4 * 2 ** 20
const MOST_PLAIN = 32 * 2 ** 20
/** So little at a time that its output stays small, whatever it holds. */
const SLICE = 0x4000
const MOST_SOURCES = 16

export function encodeTableViewMetadata(record: TableViewState | TableSourceSnapshot): string {
  const bytes = new TextEncoder().encode(JSON.stringify(record))
  if (bytes.length > MOST_PLAIN) throw refusal('LimitExceeded', 'Table view decoded metadata exceeds 32 MiB.')
  const text = PREFIX + encodeBase64(deflateSync(bytes))
  // Base64 is ASCII, so characters count as bytes here. Four characters hold three bytes, so 4 MiB
  // of text is about 3 MiB of deflated data.
  if (text.length > MOST_STORED) throw refusal('LimitExceeded', 'Table view compressed metadata exceeds 4 MiB.')
  return text
}

function inflate(bytes: Uint8Array): Uint8Array {
  const chunks: Uint8Array[] = []
  let [size, isDone] = [0, false]
  // The callback runs within push, so the loop below knows the new size before it feeds the next
  // slice.
  const inflater = new Inflate((chunk, isLast) => {
    size += chunk.length
    chunks.push(chunk)
    isDone ||= isLast
  })
  try {
    // Stops once the limit is crossed instead of inflating the rest. Empty input doesn't enter the
    // loop, so isDone stays false and the input is refused below.
    for (let at = 0; at < bytes.length && size <= MOST_PLAIN; at += SLICE) {
      inflater.push(bytes.subarray(at, at + SLICE), at + SLICE >= bytes.length)
    }
  } catch {
    throw invalid('Invalid compressed table view metadata.')
  }
  // Comes before the isDone test, because a loop cut short by the limit may not have seen the last
  // chunk and would be reported as broken data.
  if (size > MOST_PLAIN) throw refusal('LimitExceeded', 'Table view inflated metadata exceeds 32 MiB.')
  if (!isDone) throw invalid('Invalid compressed table view metadata.')
  return joinChunks(chunks)
}

export function decodeTableViewMetadata(text: string): unknown {
  // UTF-8 takes at least one byte for each UTF-16 unit, so the cheap length test spares encoding a
  // text that is too long anyway.
  if (text.length > MOST_STORED || new TextEncoder().encode(text).length > MOST_STORED) {
    throw refusal('LimitExceeded', 'Table view metadata exceeds 4 MiB.')
  }
  if (!text.startsWith(PREFIX)) return JSON.parse(text)
  const encoded = text.slice(PREFIX.length)
  if (encoded.length % 4 !== 0 || !/^[A-Za-z0-9+/=]*$/.test(encoded)) {
    throw invalid('Invalid table view metadata encoding.')
  }
  // With fatal set, broken UTF-8 throws instead of turning silently into replacement characters.
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(inflate(decodeBase64(encoded))))
}

const PLAIN_NODES: ReadonlySet<string> = new Set(['text', 'tab', 'break', 'bookmark', 'commentAnchor'])

function validateTable(table: TableBlock, budget: TableBudget): void {
  if (!Array.isArray(table?.rows)) throw invalid('Invalid baseline grid.')
  for (const row of table.rows) {
    for (const cell of row.cells ?? []) {
      budget.spend()
      if (!Array.isArray(cell?.blocks)) throw invalid('Invalid baseline cell.')
      // A cell with an empty list of blocks passes, and so does a paragraph with an empty list of
      // children.
      const isPlain = (cell.blocks as readonly WordBlock[]).every(
        (block) =>
          block.type === 'paragraph' &&
          Array.isArray(block.children) &&
          (block.children as readonly InlineNode[]).every((node) => PLAIN_NODES.has(node.type)),
      )
      if (isPlain) continue
      const message = 'Table snapshots require text paragraphs; complex content is protected.'
      throw refusal('UnsafeReplacement', message)
    }
  }
}

/** Refuses a record that didn't come from here, as a file or another document may bring. */
export function validateTableViewMetadata(value: unknown): asserts value is TableViewState {
  const state = (value ?? {}) as Partial<TableViewState>
  const { version, key, baseline, columns, steps, headerRows, outputHash, planHash, sources } = state
  const areTexts = [key, outputHash, planHash].every((text) => typeof text === 'string')
  const areLists = Array.isArray(columns) && Array.isArray(steps) && Array.isArray(baseline?.rows)
  const isCounted = Number.isInteger(headerRows) && headerRows! >= 0 && headerRows! <= MOST_HEADER_ROWS
  if (version !== 1 || !areTexts || !areLists || !isCounted || baseline?.type !== 'table') {
    throw invalid('Invalid table view metadata.')
  }
  // One budget is shared by the datasets and the tables, so it bounds their sum and not each of
  // them alone.
  const budget = new TableBudget()
  validateTableDataset(state.dataset!, budget)
  validateTableSteps(steps)
  const isRecord = typeof sources === 'object' && sources !== null && !Array.isArray(sources)
  if (!isRecord || Object.keys(sources).length > MOST_SOURCES) throw invalid('Invalid table source metadata.')
  for (const source of Object.values(sources)) validateTableDataset(source?.dataset, budget)
  // The baseline holds its header rows besides the data rows, hence the sum of both limits.
  if (baseline.viewState || baseline.rows.length > defaultTableLimits.maxRows + MOST_HEADER_ROWS) {
    throw refusal('LimitExceeded', 'Recursive/oversized table view metadata.')
  }
  for (const table of [baseline, ...Object.values(sources).map((source) => source.table)]) validateTable(table, budget)
}
