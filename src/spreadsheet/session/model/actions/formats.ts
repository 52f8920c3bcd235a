/*
 * Declares the actions on the look of cells: styles, borders, merging, named cell styles, the
 * theme and conditional formats. Like the cell actions, these are descriptions made by define, and
 * they reuse the sheet and range fields from there. Formats put on cells directly and rules that
 * format by content form two separate tuples.
 */
import { choice, type Field, flag, list, number, record, text } from '@/schema'
import { range, ranges, sheet } from './cells'
import { define } from './definition'
import { color, conditionalRule, lineStyles, style, theme } from './records'

/**
 * Taken by the actions that put a format, borders or a named style on a range. Merging and
 * unmerging don't offer it.
 */
const onlyShown = flag('Whether rows that a filter hides stay as they are.')
/**
 * Applying, saving and deleting share these limits of 1 to 255 characters, so a name that fits one
 * of them fits the others.
 */
const styleName = text('Name of the cell style.', { minLength: 1, maxLength: 255 })

/**
 * range.format merges by default: a bold cell that is given only a fill stays bold, unless replace
 * is true. The line style of range.borders is cast to a field of plain strings, so its type is
 * wider than the listed line styles, while the schema still holds the list.
 */
export const formatActions = [
  define(
    'range.format',
    'Format range',
    'Merge style fields into the style of each cell of a range.',
    { sheet, range, style },
    { replace: flag('Whether the style replaces the cells’ styles instead.'), onlyShown },
  ),
  define(
    'range.borders',
    'Set borders',
    'Draw or remove the borders of a range.',
    {
      sheet,
      range,
      options: record(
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
          style: choice('Line style; thin by default.', lineStyles) as Field<string>,
          color: color('Line colour as #RRGGBB.'),
        },
      ),
    },
    { onlyShown },
  ),
  define(
    'range.merge',
    'Merge cells',
    'Merge the cells of a range into one that keeps the first content.',
    { sheet, range },
    { across: flag('Whether each row is merged by itself.') },
  ),
  define('range.unmerge', 'Unmerge cells', 'Separate merged cells that touch a range.', { sheet, range }),
  define(
    'range.cellStyle.apply',
    'Apply cell style',
    'Apply a named cell style to a range.',
    { sheet, range, name: styleName },
    { onlyShown },
  ),
  define('cellStyle.upsert', 'Save cell style', 'Add a named cell style, or replace the one of that name.', {
    style: record('The named style.', { name: styleName, style }, { builtinId: number('Number of a built-in style.') }),
  }),
  define('cellStyle.delete', 'Delete cell style', 'Delete a named cell style; its cells return to Normal.', {
    name: styleName,
  }),
  define(
    'workbook.theme.set',
    'Set theme',
    'Change the theme’s colours and fonts.',
    { theme },
    { applyToExisting: flag('Whether cells that use the theme’s colours and fonts follow; true by default.') },
  ),
] as const

const ruleFormula = text('Formula text.')

/**
 * A new rule comes before the present ones unless replaces names the one whose place it takes. An
 * update finds its rule by the ID alone, and which member of the patch fits depends on the kind of
 * rule. For a removal the ranges are required even when rule narrows it to a single one.
 */
export const conditionalFormatActions = [
  define(
    'conditionalFormatting.add',
    'Add conditional format',
    'Add a rule that formats cells by their content.',
    { sheet, ranges, rule: conditionalRule },
    { replaces: text('ID of a rule of the sheet whose place the new one takes; otherwise it comes first.') },
  ),
  define('conditionalFormatting.update', 'Edit conditional format', 'Change the formulas of a conditional format.', {
    rule: text('Rule ID from conditionalFormats.list (a standard rule, or one in a block marked x14).'),
    patch: record(
      'Formulas to change.',
      {},
      {
        formula: text('New formula of a formula rule, as conditionalFormats.list shows it (a leading = is dropped).'),
        formula1: text('New first operand of a cell-value rule.'),
        formula2: text('New second operand of a cell-value rule that has one (between / not between).'),
        formulas: list(
          'New text for every formula of another x14 rule type, in the order conditionalFormats.list shows them.',
          ruleFormula,
        ),
      },
    ),
  }),
  define(
    'conditionalFormatting.remove',
    'Remove conditional formats',
    'Remove the conditional formats of ranges.',
    { sheet, ranges },
    { rule: text('ID of the only rule to remove; otherwise all of them go.') },
  ),
] as const
