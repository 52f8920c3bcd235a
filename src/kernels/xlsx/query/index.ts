/*
 * Looks up a command's `type` in one table merged from the five groups of reads, and calls the
 * handler found there with the view and the whole command. If two groups declared the same type,
 * the one spread last would answer.
 */
import { KernelFailure } from '@/kernels/frame'
import { columnReads } from './column-contents'
import { formulaReads } from './formulas'
import { objectReads } from './objects'
import { pivotReads } from './pivots'
import { rangeReads } from './ranges'
import { invalid, type WorkbookView } from './workbook-view'

export { circularReferences } from './formulas'
export type { WorkbookView } from './workbook-view'

// oxlint-disable-next-line typescript/no-explicit-any -- each read declares its own members
const reads: Readonly<Record<string, (view: WorkbookView, command: any) => unknown>> = {
  ...rangeReads,
  ...columnReads,
  ...formulaReads,
  ...objectReads,
  ...pivotReads,
}

/** Answers a read command. */
export function query(view: WorkbookView, command: unknown): unknown {
  const type = (command as { readonly type?: unknown } | null)?.type
  if (typeof type !== 'string') throw invalid('A read names no type')
  // `Object.hasOwn` keeps inherited names such as "toString" from passing as reads.
  if (!Object.hasOwn(reads, type)) throw new KernelFailure('NotSupported', `Unsupported read: ${type}`)
  return reads[type]!(view, command)
}
