/*
 * Turns presses and drags on text, objects and tables into a selection of the document. Every path
 * ends in setEditorSelection, which applies it as a command. Objects and table parts are named by
 * objectIds, while anchor and focus only give their place.
 */
import {
  findInlineNode,
  findTable,
  inlineOffsetOf,
  tableCellGrid,
  type TableGridEntry,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import type { TableRange } from '@/word/canvas'
import type { DocxEditorController } from '../editor-context'

export interface SelectionActions {
  /** What is selected afterwards; nothing when it was refused. */
  setEditorSelection(selection: WordSelection): WordSelection | null | undefined
  setCanvasSelection(selection: WordSelection | null): void
  selectObject(nodeId: string, paragraphId: string, event?: MouseEvent): void
  selectTableRange(range: TableRange): void
}

/**
 * Two missing places count as the same.
 */
const isSamePlace = (a: WordPosition | undefined, b: WordPosition | undefined) =>
  a?.blockId === b?.blockId && a?.offset === b?.offset
/**
 * Keeps the first of equal ids and their order, and drops missing ones.
 */
const unique = (ids: readonly (string | undefined)[]) => [...new Set(ids.filter((id) => id !== undefined))]

const isAdding = (event: Event | undefined) => {
  const { ctrlKey, metaKey, shiftKey } = (event ?? {}) as Partial<MouseEvent>
  return ctrlKey === true || metaKey === true || shiftKey === true
}

/**
 * The id of the table comes first, followed by rows or cells; without those, the table stands
 * alone.
 */
export function tableSelection(tableId: string, ids: readonly string[] = []): WordSelection {
  const place = { blockId: tableId, offset: 0 }
  return { kind: 'table', anchor: place, focus: place, objectIds: unique([tableId, ...ids]) }
}

export function useDocxSelection(
  editor: Pick<DocxEditorController, 'snapshot' | 'applyChange' | 'readonlySurface' | 'styles' | 'typingTextFormat'>,
): SelectionActions {
  const setEditorSelection = (selection: WordSelection) =>
    editor.applyChange({ type: 'selection.set', selection })?.afterSelection

  return {
    setEditorSelection,
    setCanvasSelection(selection) {
      // Assigned only if there is something to clear, since a new empty array would set off
      // watchers each time.
      if (editor.styles.state.styleSelectionBlockIds.value.length) editor.styles.state.styleSelectionBlockIds.value = []
      // A format that was chosen at a caret is meant for that place.
      const { focus, anchor } = editor.snapshot.value.selection ?? {}
      const isHere = isSamePlace(selection?.anchor, anchor) && isSamePlace(selection?.focus, focus)
      // The chosen format survives only if a caret is set again where it already was. Setting the
      // range 3 to 5 once more clears it.
      if (!isHere || !isSamePlace(anchor, focus)) editor.typingTextFormat.value = {}
      // Null does the clearing above but leaves the selection of the document as it is.
      if (selection) setEditorSelection(selection)
    },
    selectObject(nodeId, paragraphId, event) {
      const { document, selection } = editor.snapshot.value
      const found = findInlineNode(document, nodeId)
      const blockId = found?.paragraph.id ?? paragraphId
      const offset = found ? (inlineOffsetOf(found.paragraph.children, nodeId) ?? 0) : 0
      // Only a selection of objects can be added to; text or a table is replaced.
      const earlier = isAdding(event) && selection?.kind === 'object' ? (selection.objectIds ?? []) : []
      // An object takes up one position, hence the focus at offset + 1.
      setEditorSelection({
        kind: 'object',
        anchor: { blockId, offset },
        focus: { blockId, offset: offset + 1 },
        objectIds: unique([...earlier, nodeId]),
      })
    },
    selectTableRange(range) {
      const table = findTable(editor.snapshot.value.document, range.tableId)
      if (!table) return
      const earlier = range.additiveObjectIds ?? []
      // A drag from 4 back to 2 gives [2, 4]. Both ends belong to the range, so slicing rows needs
      // last + 1.
      const [first, last] = [range.anchorIndex ?? 0, range.focusIndex ?? range.anchorIndex ?? 0].sort(
        (a, b) => a - b,
      ) as [number, number]
      if (range.kind === 'table') setEditorSelection(tableSelection(table.id))
      else if (range.kind === 'row') {
        const rows = table.rows.slice(first, last + 1).map(({ id }) => id)
        setEditorSelection(tableSelection(table.id, [...earlier, ...rows]))
      } else {
        const grid = tableCellGrid(table)
        const corners = grid.filter(({ cell }) => cell.id === range.anchorCellId || cell.id === range.focusCellId)
        const isColumns = range.kind === 'column'
        const [left, right] = isColumns ? [first, last] : [least(corners, 'columnStart'), most(corners, 'columnEnd')]
        // Columns reach through all rows, so no lower bound is needed.
        const [top, bottom] = isColumns ? [0, Infinity] : [least(corners, 'rowIndex'), most(corners, 'rowEndIndex')]
        // Touching the range is enough: a merged cell over columns 1 and 2 is taken when only
        // column 2 is selected.
        const cells = grid.filter(
          ({ columnStart, columnEnd, rowIndex, rowEndIndex }) =>
            columnStart <= right && columnEnd >= left && rowIndex <= bottom && rowEndIndex >= top,
        )
        setEditorSelection(tableSelection(table.id, [...earlier, ...cells.map(({ cell }) => cell.id)]))
      }
    },
  }
}

type GridSide = 'columnStart' | 'columnEnd' | 'rowIndex' | 'rowEndIndex'
/**
 * Without corner cells this gives Infinity and its counterpart -Infinity, so no cell matches.
 */
const least = (entries: readonly TableGridEntry[], side: GridSide) => Math.min(...entries.map((one) => one[side]))
const most = (entries: readonly TableGridEntry[], side: GridSide) => Math.max(...entries.map((one) => one[side]))
