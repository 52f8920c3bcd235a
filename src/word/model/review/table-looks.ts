import type { TableBlock, TableCell, TableRow } from '../records/block'

export type TablePart = TableBlock | TableRow | TableCell

/** Other properties than these belong to what a change of format may have changed. */
const KEPT: ReadonlySet<string> = new Set([
  'id',
  'type',
  'rows',
  'cells',
  'blocks',
  'revision',
  'rowSpan',
  'columnSpan',
  'pendingMerge',
  'columns',
  'clientKey',
  'sourcePath',
  'sourceType',
  'gridBefore',
  'gridAfter',
])

const part = (holder: object, isWanted: (key: string) => boolean) =>
  Object.fromEntries(Object.entries(holder).filter(([key]) => isWanted(key)))

export const withoutTableLooks = (holder: object) => part(holder, (key) => KEPT.has(key))

/** What a tracked change of a table, row or cell keeps of it. */
export const tableLooksOf = (holder: object) => part(holder, (key) => !KEPT.has(key) && key !== 'propertyRevision')
