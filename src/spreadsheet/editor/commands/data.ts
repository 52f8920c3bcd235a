/*
 * Tables of workbook commands for data: sums, sorting, filters, outlines, date and time stamps and
 * pivot refresh. Small factories turn a kind into the text, keys, conditions and action of one
 * command, and `workbookCommands` takes each table together with defaults such as `can`. An action
 * gets the editor and picks the part it needs, such as `data`, `sheets` or `panels`, so no state
 * is kept here. The conditions written here answer true or the key of a text that says why not.
 * The menu at the end reuses entries of `dataCommands` instead of defining them again.
 */
import type { IconName, TextIn } from '@/ui/base'
import { isFiltered } from '../../session'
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
 * Column levels are looked at only when row levels are missing, so an outline along either axis is
 * enough. The failing answer is a text key, which is truthy as well, so whoever evaluates a
 * condition has to compare with true.
 */
const hasOutline: WorkbookCondition = ({ workbook }) =>
  (workbook.sheet.value.rowOutlineLevels ?? workbook.sheet.value.columnOutlineLevels) !== undefined ||
  'xlsx.cannot.noOutline'

/**
 * `name` goes to the calculation and `text` ends the label's key. The two may differ: COUNT is
 * labelled by `countNumbers`.
 */
const summing = (name: string, text: TextIn<'xlsx.ribbon'>): WorkbookFacts => ({
  text: `xlsx.ribbon.${text}`,
  // Where there are no numbers, people point at them.
  run: ({ data, functions }) => {
    // `aggregate` is tried first and its answer decides: only a falsy one leads on to `insert`,
    // with the same function name.
    if (!data.aggregate(name)) functions.insert(name)
  },
})
const sorting = (direction: 'ascending' | 'descending', icon: IconName): WorkbookFacts => ({
  text: direction === 'ascending' ? 'xlsx.ribbon.sortAscending' : 'xlsx.ribbon.sortDescending',
  icon,
  can: [hasCells, allows('sort')],
  run: ({ data }) => data.sort(direction),
})
const stamping = (kind: 'date' | 'time', key: string): WorkbookFacts => ({
  text: kind === 'date' ? 'xlsx.commands.today' : 'xlsx.commands.now',
  keys: [key],
  run: ({ data }) => data.stamp(kind),
})
const grouping = (kind: 'group' | 'ungroup', key: string): WorkbookFacts => ({
  text: `xlsx.ribbon.${kind}`,
  icon: kind,
  keys: [key],
  run: ({ sheets }) => sheets.group(kind),
  // Has to stay a function. `grouping` is called while `dataCommands` is still being built, and
  // reading that constant straight away would throw; by the time a menu asks for its children it
  // exists. For `group` the last section holds just false, which readers of the sections must
  // skip.
  children: () => [
    (['row', 'column'] as const).map((axis) => ({
      id: axis,
      text: axis === 'row' ? 'xlsx.ribbon.outlineRows' : 'xlsx.ribbon.outlineColumns',
      // Passes the axis on, whereas the command itself calls `group` with the kind alone and
      // leaves the axis open.
      run: ({ sheets }) => sheets.group(kind, axis),
    })),
    [kind === 'ungroup' && dataCommands['data.clearOutline']],
  ],
})

/** What is made of the data around the selected cells. */
export const dataCommands = workbookCommands(
  {
    'data.sum': { ...summing('SUM', 'sum'), icon: 'equation-sum', keys: ['Alt+='] },
    'data.average': summing('AVERAGE', 'average'),
    'data.count': summing('COUNT', 'countNumbers'),
    'data.maximum': summing('MAX', 'maximum'),
    'data.minimum': summing('MIN', 'minimum'),
    'insert.today': stamping('date', 'Ctrl+;'),
    'insert.now': stamping('time', 'Ctrl+Shift+;'),
    'data.sortAscending': sorting('ascending', 'arrow-up'),
    'data.sortDescending': sorting('descending', 'arrow-down'),
    'data.sort': {
      text: 'xlsx.ribbon.customSort',
      icon: 'sort',
      can: [hasCells, allows('sort')],
      run: opens('sort'),
    },
    'data.filter': {
      text: 'xlsx.ribbon.filter',
      icon: 'filter',
      keys: ['Ctrl+Shift+L'],
      can: [hasCells, allows('autoFilter')],
      isOn: ({ data }) => data.hasFilter.value,
      run: ({ data }) => data.toggleFilter(),
    },
    'data.filterHere': {
      text: 'xlsx.ribbon.filter',
      icon: 'filter',
      can: [hasCells, allows('autoFilter')],
      // Toggling is the fallback: it runs only when `openColumnFilter` answers with something
      // falsy.
      run: ({ panels, data }) => panels.openColumnFilter() || data.toggleFilter(),
    },
    'data.filterBy': { text: 'xlsx.ribbon.filterBy', can: [hasCells, allows('autoFilter')], run: opens('filter') },
    'data.clearFilter': {
      text: 'xlsx.ribbon.clear',
      icon: 'filter-remove',
      can: [
        hasCells,
        allows('autoFilter'),
        ({ workbook }) => isFiltered(workbook.sheet.value) || 'xlsx.cannot.noFilter',
      ],
      run: ({ data }) => data.clearFilter(),
    },
    'data.validation': { text: 'xlsx.data.validation', icon: 'data-validation', run: opens('validation') },
    'data.removeDuplicates': {
      text: 'xlsx.data.removeDuplicates',
      icon: 'remove-duplicates',
      run: opens('removeDuplicates'),
    },
    'data.whatIf': { text: 'xlsx.data.whatIf', icon: 'what-if', run: opens('whatIf') },
    'data.group': grouping('group', 'Alt+Shift+→'),
    'data.ungroup': { ...grouping('ungroup', 'Alt+Shift+←'), can: [hasCells, hasOutline] },
    'data.clearOutline': { text: 'xlsx.ribbon.clearOutline', run: ({ sheets }) => sheets.clearOutline() },
    'data.showDetail': {
      text: 'xlsx.ribbon.showDetail',
      icon: 'plus',
      can: [hasCells, hasOutline],
      // The flag stands for hiding, not showing: false here, true in `data.hideDetail`.
      run: ({ sheets }) => sheets.setDetail(false),
    },
    'data.hideDetail': {
      text: 'xlsx.ribbon.hideDetail',
      icon: 'minus',
      can: [hasCells, hasOutline],
      run: ({ sheets }) => sheets.setDetail(true),
    },
  },
  { can: [hasCells], isUnlisted: true },
)

/** Where data comes from. */
export const sourceCommands = workbookCommands(
  {
    'data.refresh': {
      text: 'xlsx.data.refreshAll',
      icon: 'reload',
      can: [
        hasCells,
        ({ workbook }) =>
          workbook.snapshot.value.workbook.worksheets.some(({ pivotTables }) => pivotTables.length > 0) ||
          'xlsx.cannot.noPivotTable',
      ],
      // One pivot table on any worksheet is enough to pass the condition above; it needn't be on
      // the sheet in view.
      run: ({ data }) => data.refreshPivots(),
    },
    'data.connections': {
      text: 'xlsx.data.connections',
      icon: 'queries-connections',
      can: [isLoaded],
      run: opens('connections'),
    },
    'data.links': { text: 'xlsx.data.links', icon: 'workbook-links', run: opens('externalLinks') },
  },
  { can: [hasCells], isUnlisted: true },
)

/** Menus of the ribbon. */
export const dataMenus = workbookCommands(
  {
    'data.sortAndFilter': {
      text: 'xlsx.ribbon.sortAndFilter',
      icon: 'filter',
      // The spread copies `data.sort` and replaces only its text, so its action and conditions
      // stay those of the original command.
      children: () => [
        [
          dataCommands['data.sortAscending'],
          dataCommands['data.sortDescending'],
          { ...dataCommands['data.sort'], text: 'xlsx.ribbon.customSortEllipsis' },
        ],
        [dataCommands['data.filter'], dataCommands['data.filterBy'], dataCommands['data.clearFilter']],
      ],
    },
  },
  { can: [hasCells], isUnlisted: true },
)
