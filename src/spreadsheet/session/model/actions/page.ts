/*
 * Declares the actions for page layout and printing, for protection, for links to other workbooks
 * and for workbook-wide settings. Like the lists for charts and drawings they are data only:
 * define receives the needed arguments first and the optional ones second. Actions on one
 * worksheet carry sheet, while those on the whole workbook have no such argument. Larger groups of
 * settings come from records.ts, and those for protection and links are built here because nothing
 * else in these lists uses them.
 */
import { choice, flag, list, map, record, text, whole } from '@/schema'
import { range, ranges, sheet } from './cells'
import { define } from './definition'
import {
  calculationSettings,
  headerFooter,
  localeSettings,
  pageMargins,
  pageSetup,
  printOptions,
  scalar,
} from './records'

/**
 * pageBreaks.set gives all manual breaks of one direction at once, so a caller adding one must
 * send the existing ones too. The indexes count from 0 and name the last row or column before the
 * break: [9, 19] ends pages after rows 10 and 20. The maximum is one below the last row index,
 * 1,048,575, since no page can follow the last row. For print titles an empty text removes the
 * rows or columns.
 */
export const pageActions = [
  define('page.setup.set', 'Set page setup', 'Change orientation, paper and scale of the printed pages.', {
    sheet,
    setup: pageSetup,
  }),
  define('page.margins.set', 'Set margins', 'Change the page margins, in inches.', {
    sheet,
    margins: pageMargins,
  }),
  define('headerFooter.set', 'Set header and footer', 'Change the texts above and below the printed pages.', {
    sheet,
    value: headerFooter,
  }),
  define('print.options.set', 'Set print options', 'Choose what is printed beside the cells.', {
    sheet,
    options: printOptions,
  }),
  define('print.area.set', 'Set print area', 'Print only these ranges, each on pages of its own.', { sheet, ranges }),
  define('print.area.clear', 'Clear print area', 'Print the whole sheet again.', { sheet }),
  define(
    'print.titles.set',
    'Set print titles',
    'Repeat rows and columns on every printed page; an empty text removes them.',
    { sheet },
    { rows: text('Rows such as 1:2.'), columns: text('Columns such as A:B.') },
  ),
  define('pageBreaks.set', 'Set page breaks', 'Set all manual page breaks of one direction.', {
    sheet,
    axis: choice('Breaks between rows or between columns.', ['row', 'column']),
    breaks: list(
      'Zero-based indexes after which a page ends, ascending.',
      whole('Row or column index.', { minimum: 0, maximum: 1_048_574 }),
    ),
  }),
] as const

/**
 * Optional wherever it is used, as protection can be set and ended without a password.
 */
const password = text('Password.')
/**
 * The argument completes the sentence, so it has to be a phrase such as "sorting", which gives
 * "True forbids sorting." Flags made here share one direction: true takes a right away. A flag
 * with the opposite sense needs its own description.
 */
const mayNot = (what: string) => flag(`True forbids ${what}.`)

/**
 * Locking cells and protecting the sheet are separate steps: locked and hidden describe cells, and
 * they take effect only while protection.sheet.set is in force. Both clear actions take nothing
 * optional but the password.
 */
export const protectionActions = [
  define(
    'protection.range.set',
    'Lock cells',
    'Set which cells are locked while the sheet is protected.',
    { sheet, range, locked: flag('Whether the cells are locked.') },
    { hidden: flag('Whether their formulas are hidden.') },
  ),
  define(
    'protection.sheet.set',
    'Protect sheet',
    'Protect a worksheet.',
    { sheet },
    {
      options: record(
        'What stays forbidden.',
        {},
        {
          password,
          objects: mayNot('editing objects'),
          scenarios: mayNot('editing scenarios'),
          formatCells: mayNot('formatting cells'),
          formatColumns: mayNot('formatting columns'),
          formatRows: mayNot('formatting rows'),
          insertColumns: mayNot('inserting columns'),
          insertRows: mayNot('inserting rows'),
          insertHyperlinks: mayNot('inserting links'),
          deleteColumns: mayNot('deleting columns'),
          deleteRows: mayNot('deleting rows'),
          selectLockedCells: mayNot('selecting locked cells'),
          sort: mayNot('sorting'),
          autoFilter: mayNot('filtering'),
          pivotTables: mayNot('using pivot tables'),
          selectUnlockedCells: mayNot('selecting unlocked cells'),
        },
      ),
    },
  ),
  define('protection.sheet.clear', 'Unprotect sheet', 'End the protection of a worksheet.', { sheet }, { password }),
  define(
    'protection.workbook.set',
    'Protect workbook',
    'Protect the workbook’s structure.',
    {},
    {
      options: record(
        'What is locked.',
        {},
        {
          password,
          lockStructure: flag('Whether sheets can’t be added, removed, renamed or moved.'),
          lockWindows: flag('Whether windows keep their size and place.'),
        },
      ),
    },
  ),
  define('protection.workbook.clear', 'Unprotect workbook', 'End the protection of the workbook.', {}, { password }),
] as const

/**
 * The minimum length applies to creating and updating alike, so a patch can't blank the address of
 * a link.
 */
const linkTarget = text('Address of the other workbook.', { minLength: 1 })
/**
 * A plain object instead of a record, so that it can be spread: externalLink.create uses it alone,
 * beside its target argument, and externalLink.update joins it with target in one patch.
 * cachedValues is nested twice, as in { "Costs": { "A1": 5 } }.
 */
const linkSettings = {
  name: text('Name of the link.'),
  sheetNames: list('Sheets of the other workbook.', text('Sheet name.')),
  cachedValues: map('Known values by sheet name, then by address.', map('Values by address.', scalar)),
  refreshOnOpen: flag('Whether values are to be read anew at opening.'),
}
const link = text('Link ID.')

/**
 * Deleting a link isn't only a removal: formulas that refer to the other workbook receive their
 * last values in place of the references. Locale and calculation take settings without a sheet
 * because they hold for the whole workbook.
 */
export const settingActions = [
  define(
    'externalLink.create',
    'Link workbook',
    'Link to another workbook.',
    { target: linkTarget },
    { options: record('Settings of the link.', {}, linkSettings) },
  ),
  define('externalLink.update', 'Edit workbook link', 'Change a link to another workbook.', {
    link,
    patch: record('Settings to change.', {}, { target: linkTarget, ...linkSettings }),
  }),
  define('externalLink.delete', 'Break workbook link', 'Replace references to another workbook by their last values.', {
    link,
  }),
  define('locale.set', 'Set regional settings', 'Change language, currency, time zone and dates of the workbook.', {
    settings: localeSettings,
  }),
  define('calculation.set', 'Set calculation', 'Choose when and how formulas are calculated.', {
    settings: calculationSettings,
  }),
] as const
