/*
 * Describes the commands for what a sheet shows, its zoom and its frozen panes. Grid lines,
 * headings and frozen panes belong to the sheet and are changed through the sheet commands. The
 * formula bar and the display of formulas are switches of the grid view, which are flipped
 * directly. The freeze menu borrows its entries from the second set.
 */
import type { IconName } from '@/ui/base'
import { hasCells, isLoaded, workbookCommands, type WorkbookFacts } from './conditions'
import type { FreezeKind } from './sheet-commands'

/**
 * The kind is used twice, as the end of the translation key and as the argument, so a new kind
 * needs a text of that name.
 */
const freezing = (kind: FreezeKind, icon: IconName): WorkbookFacts => ({
  text: `xlsx.freeze.${kind}`,
  icon,
  run: ({ sheets }) => sheets.freeze(kind),
})

/** What is shown of the sheet, and how large. */
export const viewCommands = workbookCommands(
  {
    'view.gridLines': {
      text: 'xlsx.view.gridLines',
      icon: 'table-grid',
      can: [hasCells],
      isOn: ({ workbook }) => workbook.sheet.value.showGridLines,
      run: ({ workbook, sheets }) => sheets.setView({ showGridLines: !workbook.sheet.value.showGridLines }),
    },
    'view.headings': {
      text: 'xlsx.view.headings',
      icon: 'heading',
      can: [hasCells],
      // A sheet that says nothing about headings shows them, so only false counts as off, and the
      // toggle turns exactly that case back on.
      isOn: ({ workbook }) => workbook.sheet.value.showRowColHeaders !== false,
      run: ({ workbook, sheets }) =>
        sheets.setView({ showRowColHeaders: workbook.sheet.value.showRowColHeaders === false }),
    },
    'view.formulaBar': {
      text: 'xlsx.view.formulaBar',
      icon: 'text-box',
      isOn: ({ view }) => view.showFormulaBar.value,
      // void keeps the assigned value from being returned as the result of the command.
      run: ({ view }) => void (view.showFormulaBar.value = !view.showFormulaBar.value),
    },
    'view.formulas': {
      text: 'xlsx.view.formulas',
      icon: 'insert-function',
      keys: ['Ctrl+`'],
      isOn: ({ view }) => view.showFormulas.value,
      run: ({ view }) => void (view.showFormulas.value = !view.showFormulas.value),
    },
    'view.actualSize': { text: () => '100%', icon: 'exact-size', run: ({ view }) => view.setZoom(100) },
    'view.zoomToSelection': {
      text: 'xlsx.view.zoomToSelection',
      icon: 'zoom-selection',
      run: ({ view }) => view.zoomToSelection(),
    },
    'view.freeze': {
      text: 'xlsx.freeze.label',
      icon: 'freeze-panes',
      can: [hasCells],
      // Has to stay a function: freezeCommands is a const declared further down, and reading it
      // while this set is being made would throw.
      children: () => [
        [
          freezeCommands['view.freezeSelection'],
          freezeCommands['view.freezeTopRow'],
          freezeCommands['view.freezeFirstColumn'],
        ],
        [freezeCommands['view.unfreeze']],
      ],
    },
  },
  { can: [isLoaded], isUnlisted: true },
)

export const freezeCommands = workbookCommands(
  {
    'view.freezeSelection': freezing('selection', 'freeze-panes'),
    'view.freezeTopRow': freezing('topRow', 'freeze-row'),
    'view.freezeFirstColumn': freezing('firstColumn', 'freeze-column'),
    'view.freezeThrough': {
      text: 'xlsx.ui.freezeThroughColumn',
      icon: 'freeze-column',
      // The end column counts from 0 and is to be frozen too: with column C selected, index 2
      // gives three columns.
      run: ({ sheets, selection }) => sheets.freezeColumns(selection.range.value.end.column + 1),
    },
    'view.unfreeze': {
      ...freezing('none', 'unfreeze-panes'),
      can: [
        hasCells,
        ({ workbook }) =>
          workbook.sheet.value.frozenRows + workbook.sheet.value.frozenColumns > 0 || 'xlsx.cannot.notFrozen',
      ],
    },
  },
  { can: [hasCells], isUnlisted: true },
)
