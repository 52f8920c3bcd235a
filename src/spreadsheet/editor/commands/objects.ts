/*
 * Declares the commands for charts, drawings, tables and pivot tables as records of text, icon,
 * conditions and a runner. A runner reads the current target from `objects`, then opens a panel
 * with its id or hands actions to `workbook.apply`. The conditions at the top test the same refs
 * that the runners later read with `!`, so an entry may only run while its conditions hold. The
 * table entries come from small factories that turn a table record into an action.
 */
import type { TextIn } from '@/ui/base'
import type { SpreadsheetAction, TableRecord, TableStyle } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { deletionOf } from '../grid/objects/object-group'
import {
  allows,
  hasCells,
  isLoaded,
  opens,
  type WorkbookCondition,
  workbookCommands,
  type WorkbookFacts,
} from './conditions'

/**
 * A condition answers true or the key of a message. The comparison yields a plain boolean, so `||`
 * falls through to the key exactly when nothing is clicked.
 */
const hasClicked: WorkbookCondition = ({ objects }) => objects.clicked.value !== undefined || 'xlsx.cannot.noObject'
const hasChart: WorkbookCondition = ({ objects }) => objects.chart.value !== undefined || 'xlsx.cannot.noObject'
const hasDrawing: WorkbookCondition = ({ objects }) => objects.drawing.value !== undefined || 'xlsx.cannot.noObject'
const isInTable: WorkbookCondition = ({ objects }) => objects.table.value !== undefined || 'xlsx.cannot.noTable'
const isInPivotTable: WorkbookCondition = ({ objects }) =>
  objects.pivotTable.value !== undefined || 'xlsx.cannot.noPivotTable'

/** Charts, pictures and shapes. */
export const objectCommands = workbookCommands(
  {
    'edit.object': {
      text: 'xlsx.grid.editObject',
      icon: 'editor',
      can: [hasCells, allows('objects'), hasClicked],
      run({ objects, panels }) {
        // hasClicked makes this `!` hold; taking that condition out of `can` would let the
        // destructuring throw.
        const { kind, record } = objects.clicked.value!
        // The kind of the object doubles as the name of the panel, so a new kind needs a panel of
        // the same name.
        panels.open(kind, { id: record.id })
      },
    },
    'edit.deleteObject': {
      text: 'xlsx.grid.deleteObject',
      icon: 'trash',
      isDanger: true,
      can: [hasCells, allows('objects'), hasClicked],
      run: ({ objects }) => objects.deleteClicked(),
    },
    'edit.chart': {
      text: 'xlsx.insert.editChart',
      icon: 'editor',
      can: [hasCells, allows('objects'), hasChart],
      run: ({ objects, panels }) => panels.open('chart', { id: objects.chart.value!.id }),
    },
    'format.shape': {
      text: 'xlsx.shapeTab.format',
      icon: 'editor',
      // Counts on hasDrawing from the shared conditions at the end of this call for the `!`.
      run: ({ objects, panels }) => panels.open('drawing', { id: objects.drawing.value!.id }),
    },
    'arrange.rotateLeft': {
      text: 'xlsx.shapeTab.rotateLeft',
      icon: 'rotate-left',
      run: ({ pictures }) => pictures.rotate(-90),
    },
    'arrange.rotateRight': {
      text: 'xlsx.shapeTab.rotateRight',
      icon: 'rotate-right',
      run: ({ pictures }) => pictures.rotate(90),
    },
    'edit.deleteShape': {
      text: 'xlsx.shapeTab.delete',
      icon: 'trash',
      // deletionOf already gives the list that `apply` takes, so it isn't wrapped in brackets as
      // single actions are elsewhere.
      run: ({ workbook, objects }) => workbook.apply(deletionOf(workbook.sheet.value, objects.drawing.value!)),
    },
  },
  { can: [hasCells, allows('objects'), hasDrawing], isUnlisted: true },
)

/**
 * Makes a runner from a function that builds one action. The table is looked up when the command
 * runs, not when the commands are declared, so the action is for the table that is active at that
 * moment. It needs isInTable to have held.
 */
const changing =
  (actionOn: (table: TableRecord) => SpreadsheetAction) =>
  ({ objects, workbook }: WorkbookEditor) =>
    workbook.apply([actionOn(objects.table.value!)])
/**
 * `which` serves as the end of the text key, as the field that is read and as the field that is
 * patched, so all three must keep the same name. With headerRow on, running sends the patch {
 * headerRow: false }.
 */
const row = (which: 'headerRow' | 'totalsRow'): WorkbookFacts => ({
  text: `xlsx.tableTab.${which}`,
  icon: which === 'headerRow' ? 'heading' : 'equation-sum',
  // Comparing with true makes a missing table count as off instead of undefined.
  isOn: ({ objects }) => objects.table.value?.[which] === true,
  run: changing((table) => ({ type: 'table.update', table: table.id, patch: { [which]: !table[which] } })),
})
/**
 * Here the option and the text differ, as in showRowStripes and bandedRows, so both are passed.
 * The flipped option stands directly in the action beside `table`, not inside a patch: with
 * stripes on, the action carries showRowStripes: false.
 */
const styled = (option: keyof TableStyle, text: TextIn<'xlsx.ribbon'>): WorkbookFacts => ({
  text: `xlsx.ribbon.${text}`,
  isOn: ({ objects }) => objects.table.value?.style[option] === true,
  run: changing(({ id, style }) => ({ type: 'table.style.set', table: id, [option]: !style[option] })),
})

/** For the table that holds the active cell. */
export const tableCommands = workbookCommands(
  {
    'format.headerRow': row('headerRow'),
    'format.totalsRow': row('totalsRow'),
    'format.bandedRows': styled('showRowStripes', 'bandedRows'),
    'format.firstColumn': styled('showFirstColumn', 'firstColumn'),
    'format.lastColumn': styled('showLastColumn', 'lastColumn'),
    'format.bandedColumns': styled('showColumnStripes', 'bandedColumns'),
    'edit.deleteTable': {
      text: 'xlsx.tableTab.remove',
      icon: 'convert-range',
      run: changing(({ id }) => ({ type: 'table.delete', table: id })),
    },
  },
  { can: [hasCells, isInTable], isUnlisted: true },
)

/** Charts the pivot table that holds the active cell, without its totals, and follows it. */
export function insertPivotChart({ workbook, objects }: WorkbookEditor, type = 'column'): void {
  // Callers must make sure that there is a pivot table; the command below does so with
  // isInPivotTable.
  const { id, name } = objects.pivotTable.value!
  const made = workbook.apply([{ type: 'pivot.chart.create', pivotTable: id, options: { type, title: name } }])
  // `apply` may give no result, and what it gives holds ids, not records. So the chart is looked
  // up on the active sheet after the action; with no id, or no such chart there, nothing gets
  // selected or scrolled to.
  const chart = workbook.sheet.value.charts.find((one) => one.id === made?.createdIds[0])
  if (!chart) return
  objects.selectChart(chart)
  objects.reveal(chart.anchor)
}

/** For the pivot table that holds the active cell. */
export const pivotCommands = workbookCommands(
  {
    'data.refreshPivot': {
      text: 'xlsx.pivotTab.refresh',
      icon: 'reload',
      run: ({ data, objects }) => data.refreshPivots(objects.pivotTable.value!.id),
    },
    'data.pivotRecords': {
      text: 'xlsx.pivotTab.records',
      icon: 'inspect',
      can: [isLoaded, isInPivotTable],
      run: opens('pivotData'),
    },
    'edit.pivotTable': {
      text: 'xlsx.pivotTab.edit',
      icon: 'editor',
      run: ({ panels, objects }) => panels.open('pivot', { id: objects.pivotTable.value!.id }),
    },
    'insert.pivotChart': {
      text: 'xlsx.pivotTab.chart',
      icon: 'chart',
      // Passes the editor alone, so the chart type stays at its default, a column chart.
      run: (editor) => insertPivotChart(editor),
    },
  },
  { can: [hasCells, isInPivotTable], isUnlisted: true },
)
