import type { IconName } from '@/ui/base'
import { hasCells, isLoaded, opens, workbookCommands, type WorkbookFacts } from './conditions'

const auditing = (kind: 'cell' | 'errors' | 'watch', icon: IconName): WorkbookFacts => ({
  text: kind === 'cell' ? 'xlsx.formulas.trace' : `xlsx.formulas.${kind}`,
  icon,
  can: [isLoaded],
  run: opens('formulaAudit', { kind }),
})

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
            isOn: () => (workbook.snapshot.value.workbook.calculation?.mode ?? 'automatic') === mode,
            run: () => workbook.apply([{ type: 'calculation.set', settings: { mode } }]),
          })),
        ],
      },
    },
    { can: [hasCells], isUnlisted: true },
  ),
}
