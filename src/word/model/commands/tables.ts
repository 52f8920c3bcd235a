/*
 * Declares the commands that create, fill, reshape and format tables, each as a payload type with
 * a row of data about it. Most payloads extend one base that holds the table's ID, and add the
 * rows, columns or cells concerned. Merging, splitting, repairing and reconciling the grid have
 * the protection 'structure'; the other commands have 'tracked'. The two format commands write
 * through a family such as `format.{cell}`, which schema.ts expands, whereas the others name their
 * paths one by one. Rows with `shown: false` drop out of the list of commands that the editor's
 * interface sends.
 */
import type { TableBlock, TableCell } from '../records/block'
import type { NativePosition, Optional, Patch, Place } from './fields'
import { command } from './row'

/**
 * The ID only tells which table is meant: rows built on this type list `tableId` under `fields`
 * and not under `writes`.
 */
type TableOnly = { readonly tableId: string }

/**
 * The type does not make the inner arrays equally long, nor does it tie them to counts given
 * beside them. An insertion with `rows: 2`, `columns: 3` and `values: [['a']]` passes the
 * compiler, so the reader of a payload has to cope with gaps.
 */
type TableValues = readonly (readonly string[])[]

/** Tables. */
export const tableCommands = {
  'table.insert': command<
    Optional<Place> &
      NativePosition & {
        readonly id?: string
        readonly before?: string
        /**
         * Both counts are required but are plain numbers, so the type lets 0, negative numbers and
         * fractions through.
         */
        readonly rows: number
        readonly columns: number
        readonly values?: TableValues
        readonly clientKey?: string
        /**
         * The type does not relate the number of keys to `rows` or `columns`, nor does it rule out
         * duplicates.
         */
        readonly rowKeys?: readonly string[]
        readonly columnKeys?: readonly string[]
        readonly headerStyleId?: string
        readonly bodyStyleId?: string
        readonly firstColumnStyleId?: string
        readonly trailingParagraph?: boolean
        readonly assignNativeIds?: boolean
        /**
         * As `unknown`, this and the other such properties tell the compiler nothing about their
         * shape; code that reads them has to narrow them first.
         */
        readonly nativeIdSeed?: unknown
        readonly trailingSeed?: unknown
        readonly outsideContentControl?: boolean
        readonly spans?: unknown
        readonly nativeTableGuards?: unknown
      }
  >()({
    aims: 'word-table',
    fields:
      'id at before rows columns values clientKey rowKeys columnKeys headerStyleId bodyStyleId firstColumnStyleId nativePosition trailingParagraph assignNativeIds nativeIdSeed trailingSeed outsideContentControl spans nativeTableGuards',
    writes:
      'trailingSeed trailingParagraph spans position $operation rows columns values clientKey rowKeys columnKeys headerStyleId bodyStyleId firstColumnStyleId',
    protection: 'tracked',
    reach: 'far',
    markdown: true,
    names: 'block',
  }),
  'table.view.apply': command<TableOnly & { readonly viewState: unknown; readonly result: unknown }>()({
    aims: 'word-table',
    fields: 'tableId viewState result',
    writes: '$operation viewState result',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
    advertised: false,
  }),
  'table.delete': command<TableOnly>()({
    aims: 'word-table',
    fields: 'tableId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'far',
    markdown: true,
  }),
  'form.applyValues': command<{ readonly tableKey: string; readonly values: Readonly<Record<string, unknown>> }>()({
    aims: 'word-table',
    fields: 'tableKey values',
    writes: '$operation values',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'table.setModel': command<Optional<Place> & { readonly target?: unknown; readonly model: TableBlock }>()({
    aims: 'word-table',
    fields: 'target at model',
    writes: '$operation model',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
  }),
  'table.row.insert': command<
    TableOnly & {
      /**
       * Either neighbour may be given, and the type also allows both or neither. They say where
       * the rows go, so they are not among the writes, unlike `inheritFromRowId`.
       */
      readonly afterRowId?: string
      readonly beforeRowId?: string
      readonly count?: number
      readonly values?: TableValues
      readonly inheritFromRowId?: string
      readonly mergeCells?: boolean
    }
  >()({
    aims: 'word-table',
    fields: 'tableId afterRowId beforeRowId count values inheritFromRowId mergeCells',
    writes: '$operation count values inheritFromRowId mergeCells',
    protection: 'tracked',
    reach: 'far',
    markdown: true,
    copies: true,
  }),
  'table.row.delete': command<TableOnly & { readonly rowIds: readonly string[] }>()({
    aims: 'word-table',
    fields: 'tableId rowIds',
    writes: '$operation',
    protection: 'tracked',
    reach: 'far',
    markdown: true,
  }),
  'table.fill': command<
    TableOnly & {
      readonly id?: string
      readonly values: TableValues
      readonly columns?: unknown
      readonly spans?: unknown
      readonly keepStyles?: boolean
      /**
       * Optional, so a reader of the payload needs a meaning for its absence besides the two
       * words.
       */
      readonly mode?: 'replace' | 'append'
      readonly headerRows?: number
      /**
       * This switch, its seed and `assignTableRowParaId` are listed as fields but not as writes,
       * just as `assignNativeIds` and `nativeIdSeed` are for `table.insert`.
       */
      readonly assignNativeIds?: boolean
      readonly nativeIdSeed?: unknown
      readonly assignTableRowParaId?: boolean
    }
  >()({
    aims: 'word-table',
    fields:
      'tableId id values columns spans keepStyles mode headerRows assignNativeIds nativeIdSeed assignTableRowParaId',
    writes: 'values columns spans $operation keepStyles mode headerRows',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
    advertised: false,
  }),
  'table.column.insert': command<
    TableOnly & {
      /**
       * Columns are addressed by position, whereas rows have IDs. A position holds only until a
       * column before it is added or removed, so a stored payload can come to mean another column.
       */
      readonly columnIndex?: number
      readonly afterColumn?: number
      readonly count?: number
      readonly values?: TableValues
    }
  >()({
    aims: 'word-table',
    fields: 'tableId columnIndex count afterColumn values',
    writes: 'afterColumn values $operation count',
    protection: 'tracked',
    reach: 'far',
    markdown: true,
  }),
  'table.column.delete': command<
    TableOnly & {
      /**
       * A list can name columns that do not touch, such as [1, 3]. Code that removes them one at a
       * time has to start with the highest: once column 1 is gone, index 3 points at what used to
       * be column 4.
       */
      readonly columnIndexes?: readonly number[]
      readonly afterColumn?: number
      readonly count?: number
      readonly values?: TableValues
    }
  >()({
    aims: 'word-table',
    fields: 'tableId columnIndexes afterColumn count values',
    writes: 'afterColumn count values $operation',
    protection: 'tracked',
    reach: 'far',
    markdown: true,
  }),
  'table.column.resize': command<TableOnly & { readonly columnIndex: number; readonly widthPt: number }>()({
    aims: 'word-table',
    fields: 'tableId columnIndex widthPt',
    writes: 'widthPt',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
  'table.row.resize': command<TableOnly & { readonly rowId: string; readonly heightPt: number }>()({
    aims: 'word-table',
    fields: 'tableId rowId heightPt',
    writes: 'heightPt',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
  'table.cells.merge': command<
    TableOnly & {
      /**
       * A payload can name its cells by ID or by two corners, and the type demands neither. The
       * corners are `unknown` and need narrowing before use.
       */
      readonly cellIds?: readonly string[]
      readonly from?: unknown
      readonly to?: unknown
    }
  >()({
    aims: 'word-table',
    fields: 'tableId cellIds from to',
    writes: 'from to $operation',
    protection: 'structure',
    reach: 'far',
    markdown: false,
  }),
  'table.cell.split': command<TableOnly & { readonly cellId: string; readonly columns?: number }>()({
    aims: 'word-table',
    fields: 'tableId cellId columns',
    writes: '$operation columns',
    protection: 'structure',
    reach: 'far',
    markdown: false,
  }),
  'table.repair': command<TableOnly>()({
    aims: 'word-table',
    fields: 'tableId',
    writes: '$operation',
    protection: 'structure',
    reach: 'far',
    markdown: false,
  }),
  'table.reconcileGrid': command<TableOnly & { readonly borders?: boolean }>()({
    aims: 'word-table',
    fields: 'tableId borders',
    writes: '$operation borders',
    protection: 'structure',
    reach: 'far',
    markdown: false,
    shown: false,
  }),
  'table.format': command<
    TableOnly & {
      /**
       * Without `id`, `type` and `rows`, a format cannot replace the table's identity or contents.
       * `repeatHeaderRow` is added by hand to what the patch takes from the record.
       */
      readonly format: Patch<Omit<TableBlock, 'id' | 'type' | 'rows'>> & { readonly repeatHeaderRow?: boolean }
    }
  >()({
    aims: 'word-table',
    fields: 'tableId format',
    writes: 'format.{table}',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
  'table.cell.format': command<
    TableOnly & {
      /**
       * A single cell is passed as a list of one; an empty list also fits the type.
       */
      readonly cellIds: readonly string[]
      /**
       * Leaves out `blocks`, so what the cell contains stays out of reach of a format. This is
       * also the one command here that aims at 'word-table-cell' and not at 'word-table'.
       */
      readonly format: Patch<Omit<TableCell, 'id' | 'type' | 'blocks'>>
    }
  >()({
    aims: 'word-table-cell',
    fields: 'tableId cellIds format',
    writes: 'format.{cell}',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
}
