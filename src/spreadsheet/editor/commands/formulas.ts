/*
 * Declares the formula commands: a menu of functions for each category, and a table for names,
 * recent functions, auditing and recalculation. The rows for functions and names only hand a name
 * to the editor's `functions`, which begins or continues the formula, while other commands call
 * `workbook` or open a panel. Lists are given as functions, so they are worked out from the
 * editor's state when called, not at import.
 */
import type { IconName } from '@/ui/base'
import type { Command } from '@/ui/commands'
import { functionCatalog, type FunctionCategory } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { visibleNames } from '../formula/visible-names'
import { hasCells, isLoaded, opens, workbookCommands, type WorkbookFacts } from './conditions'

/**
 * Three commands open the same panel and differ in `kind`. Only 'cell' has a text key unlike its
 * kind: it gives `xlsx.formulas.trace`, while 'errors' gives `xlsx.formulas.errors`.
 */
const auditing = (kind: 'cell' | 'errors' | 'watch', icon: IconName): WorkbookFacts => ({
  text: kind === 'cell' ? 'xlsx.formulas.trace' : `xlsx.formulas.${kind}`,
  icon,
  can: [isLoaded],
  run: opens('formulaAudit', { kind }),
})

/**
 * The order is that of the menus. Each category serves as command id, text key and filter, so a
 * new one needs its own text under `xlsx.formulas`.
 */
const FUNCTIONS: readonly (readonly [FunctionCategory, IconName])[] = [
  ['financial', 'function-financial'],
  ['logical', 'function-logical'],
  ['text', 'text'],
  ['dateTime', 'date-time'],
  ['lookup', 'search'],
  ['maths', 'math-trig'],
  ['statistical', 'chart'],
  ['engineering', 'calculation-options'],
  ['information', 'info'],
  ['database', 'table-grid'],
]
const inserted = (name: string, description?: string): Command<WorkbookEditor> => ({
  id: name,
  // A function, because plain strings here are text keys, and function names are shown
  // untranslated.
  text: () => name,
  ...(description && { entry: { description } }),
  // With no formula being typed, SUM begins one as `=SUM(`; within a formula only `SUM(` is added.
  // Either way the name moves to the front of the recent ones.
  run: ({ functions }) => functions.insert(name),
})

/** A menu for each kind of functions. */
export const functionMenus = FUNCTIONS.map(([category, icon]): Command<WorkbookEditor> => ({
  id: category,
  text: `xlsx.formulas.${category}`,
  icon,
  can: [hasCells],
  children: () => [
    [...functionCatalog().values()]
      .filter((entry) => entry.category === category)
      .map(({ name, description }) => inserted(name, description)),
  ],
}))

/**
 * Both `can` and `children` of the name menu use this, so they judge by the same list.
 */
const namesFor = ({ workbook }: WorkbookEditor) =>
  visibleNames(workbook.snapshot.value.workbook, workbook.sheet.value.id)

export const formulaCommands = {
  ...workbookCommands({
    'data.names': {
      text: 'xlsx.formulas.nameManager',
      icon: 'metadata',
      can: [isLoaded],
      run: opens('names'),
    },
  }),
  ...workbookCommands(
    {
      'insert.function': {
        text: 'xlsx.formulas.insertFunction',
        icon: 'insert-function',
        keys: ['Shift+F3'],
        run: opens('insertFunction'),
      },
      'insert.recentFunction': {
        text: 'xlsx.formulas.recent',
        icon: 'history',
        can: [hasCells, ({ functions }) => functions.recent.value.length > 0 || 'xlsx.cannot.noFunctions'],
        children: ({ functions }) => [functions.recent.value.map((name) => inserted(name))],
      },
      'insert.nameInFormula': {
        text: 'xlsx.formulas.useName',
        icon: 'tag',
        can: [hasCells, (editor) => namesFor(editor).length > 0 || 'xlsx.cannot.noNames'],
        children: (editor) => [
          namesFor(editor).map(({ name, formula }) => ({
            id: name,
            text: () => name,
            entry: { description: formula },
            // Unlike a function, a name goes in without an opening bracket and does not join the
            // recent ones.
            run: ({ functions }) => functions.insertName(name),
          })),
        ],
      },
      'data.createNames': { text: 'xlsx.formulas.createNames', icon: 'data-edit', run: opens('createNames') },
      'data.explainFormula': auditing('cell', 'trace-precedents'),
      'data.formulaErrors': auditing('errors', 'data-check'),
      'data.watchCells': auditing('watch', 'eye'),
      'data.calculate': {
        text: 'xlsx.formulas.calculateNow',
        icon: 'calculate-now',
        keys: ['F9'],
        can: [isLoaded],
        run: ({ workbook }) => workbook.recalculate(),
      },
      'data.calculation': {
        text: 'xlsx.formulas.options',
        icon: 'calculation-options',
        children: ({ workbook }) => [
          (['automatic', 'automaticExceptTables', 'manual'] as const).map((mode) => ({
            id: `calculation:${mode}`,
            text: `xlsx.calculation.${mode}`,
            // A workbook without calculation settings counts as automatic, so that row is on
            // instead of none.
            isOn: () => (workbook.snapshot.value.workbook.calculation?.mode ?? 'automatic') === mode,
            run: () => workbook.apply([{ type: 'calculation.set', settings: { mode } }]),
          })),
        ],
      },
    },
    { can: [hasCells], isUnlisted: true },
  ),
}
