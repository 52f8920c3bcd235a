import type { CellStyle } from '../cell-style'
import type { ConditionalFormat } from '../sheet-objects'
import type { WorkbookTheme } from '../workbook-state'
import { range, ranges, sheet, style } from './cells'
import { define } from './definition'
import { choice, flag, list, members, number, record, text } from './fields'

const styleName = text('Name of the cell style.', { minLength: 1 })

export const formatActions = [
  define(
    'range.format',
    'Format range',
    'Merge style fields into the style of each cell of a range.',
    { sheet, range, style },
    { replace: flag('Whether the style replaces the cells’ styles instead.') },
  ),
  define('range.borders', 'Set borders', 'Draw or remove the borders of a range.', {
    sheet,
    range,
    options: members(
      'Which borders, and how.',
      {
        preset: choice('Borders to draw; "none" removes all.', [
          'none',
          'all',
          'outside',
          'inside',
          'insideHorizontal',
          'insideVertical',
          'top',
          'bottom',
          'left',
          'right',
        ]),
      },
      {
        style: text('Line style such as thin, medium, thick, dashed, dotted or double; thin by default.'),
        color: text('Line colour as #RRGGBB.'),
      },
    ),
  }),
  define(
    'range.merge',
    'Merge cells',
    'Merge the cells of a range into one that keeps the first content.',
    { sheet, range },
    { across: flag('Whether each row is merged by itself.') },
  ),
  define('range.unmerge', 'Unmerge cells', 'Separate merged cells that touch a range.', { sheet, range }),
  define('range.cellStyle.apply', 'Apply cell style', 'Apply a named cell style to a range.', {
    sheet,
    range,
    name: styleName,
  }),
  define('cellStyle.upsert', 'Save cell style', 'Add a named cell style, or change the one of that name.', {
    style: members(
      'The named style.',
      { name: styleName, style: record<CellStyle>('Fields of the style.') },
      { builtinId: number('Number of a built-in style.') },
    ),
  }),
  define('cellStyle.delete', 'Delete cell style', 'Delete a named cell style; its cells return to Normal.', {
    name: styleName,
  }),
  define(
    'workbook.theme.set',
    'Set theme',
    'Change the theme’s colours and fonts.',
    { theme: record<Partial<WorkbookTheme>>('The theme: name, majorFont, minorFont and colors.') },
    { applyToExisting: flag('Whether cells that use the theme’s colours and fonts follow; true by default.') },
  ),
] as const

const ruleFormula = text('Formula text.')

export const conditionalFormatActions = [
  define('conditionalFormatting.add', 'Add conditional format', 'Add a rule that formats cells by their content.', {
    sheet,
    ranges,
    rule: record<Omit<ConditionalFormat, 'id' | 'ranges' | 'priority'>>(
      'The rule: type (such as cellIs, expression, containsText, top10, colorScale, dataBar, iconSet), its fields, and style.',
      { type: { type: 'string' } },
    ),
  }),
  define('conditionalFormatting.update', 'Edit conditional format', 'Change the formulas of a conditional format.', {
    rule: text('Rule ID.'),
    patch: members(
      'Formulas to change.',
      {},
      {
        formula: ruleFormula,
        formula1: ruleFormula,
        formula2: ruleFormula,
        formulas: list('Formula texts.', ruleFormula),
      },
    ),
  }),
  define('conditionalFormatting.remove', 'Remove conditional formats', 'Remove the conditional formats of ranges.', {
    sheet,
    ranges,
  }),
] as const
