/*
 * Declares the page commands: single entries first, then menus that take some of those entries as
 * children. Both sets are spread into the exported record, so an entry can be reached by its own
 * id as well as through its menu. The choices for margins, orientation and paper are built from
 * lists of values; their `isOn` reads the state of `page` when asked, and their `run` hands the
 * chosen value back to it.
 */
import { hasCells, opens, type WorkbookCondition, workbookCommands } from './conditions'
import { type MarginPreset, MARGINS, PAPER_SIZES } from './page-commands'

/**
 * Answers true when either axis has a break, and a missing list counts as none. Two column breaks
 * and no row breaks give 0 + 2 > 0. The sum is compared before `||` applies, so the message key
 * comes only with a total of 0.
 */
const hasBreaks: WorkbookCondition = ({ workbook }) => {
  const { rowPageBreaks, columnPageBreaks } = workbook.sheet.value
  return (rowPageBreaks?.length ?? 0) + (columnPageBreaks?.length ?? 0) > 0 || 'xlsx.cannot.noPageBreaks'
}

/** Entries of the menus below. */
const entryCommands = workbookCommands(
  {
    'format.page': { text: 'xlsx.page.setup', icon: 'page-margins', run: opens('pageLayout') },
    'format.setPrintArea': { text: 'xlsx.page.area.set', run: ({ page }) => page.setPrintArea() },
    'format.clearPrintArea': {
      text: 'xlsx.page.area.clear',
      can: [hasCells, ({ workbook }) => (workbook.sheet.value.printArea?.length ?? 0) > 0 || 'xlsx.cannot.noPrintArea'],
      run: ({ page }) => page.clearPrintArea(),
    },
    'insert.pageBreak': { text: 'xlsx.page.breaks.insert', run: ({ page }) => page.setBreak(false) },
    'edit.deletePageBreak': {
      text: 'xlsx.page.breaks.remove',
      can: [hasCells, hasBreaks],
      // hasBreaks looks at the whole sheet, not at the selected cell. Where the cell has no break
      // before it, setBreak finds nothing to remove and applies an empty list.
      run: ({ page }) => page.setBreak(true),
    },
    'edit.clearPageBreaks': {
      text: 'xlsx.page.breaks.clear',
      can: [hasCells, hasBreaks],
      run: ({ page }) => page.clearBreaks(),
    },
  },
  { can: [hasCells], isUnlisted: true },
)

/** What pages look like on paper. */
export const pageCommands = {
  ...entryCommands,
  ...workbookCommands(
    {
      'format.theme': { text: 'xlsx.page.theme', icon: 'palette', run: opens('theme') },
      'format.margins': {
        text: 'xlsx.page.margins',
        icon: 'page-margins',
        // The presets appear in the order in which MARGINS declares them. The cast is needed
        // because Object.keys is typed as plain strings.
        children: ({ page, i18n }) => [
          (Object.keys(MARGINS) as MarginPreset[]).map((preset) => ({
            id: `margins:${preset}`,
            text: `xlsx.page.margins.${preset}`,
            entry: { description: i18n.value.t('xlsx.page.margins.sizes', MARGINS[preset]) },
            // At most one preset is on, since page.margins names a single match; with custom
            // margins none is.
            isOn: () => page.margins.value === preset,
            run: () => page.setMargins(preset),
          })),
          [
            {
              ...entryCommands['format.page'],
              text: 'xlsx.page.margins.custom',
              run: opens('pageLayout', { kind: 'margins' }),
            },
          ],
        ],
      },
      'format.orientation': {
        text: 'xlsx.page.orientation',
        icon: 'page-orientation',
        children: ({ page }) => [
          (['portrait', 'landscape'] as const).map((orientation) => ({
            id: orientation,
            text: `xlsx.page.${orientation}`,
            // A setup that stores no orientation counts as portrait, so that one entry is marked
            // even on an untouched sheet.
            isOn: () => (page.setup.value.orientation ?? 'portrait') === orientation,
            run: () => page.setUp({ orientation }),
          })),
        ],
      },
      'format.paper': {
        text: 'xlsx.page.size',
        icon: 'paper-size',
        children: ({ page }) => [
          PAPER_SIZES.map(([paperSize, label]) => ({
            id: `paper:${paperSize}`,
            // A function gives the label as it is; a plain string in this place is a text key, as
            // in the menus above.
            text: () => label,
            // A sheet that stores no paper size is shown as 1, Letter, so that number has to stay
            // in PAPER_SIZES for an entry to be marked.
            isOn: () => (page.setup.value.paperSize ?? 1) === paperSize,
            run: () => page.setUp({ paperSize }),
          })),
        ],
      },
      'format.printArea': {
        text: 'xlsx.page.area',
        icon: 'print',
        // Uses the declared entries themselves, so text, conditions and runner are the same in the
        // menu and outside it.
        children: () => [[entryCommands['format.setPrintArea'], entryCommands['format.clearPrintArea']]],
      },
      'format.pageBreaks': {
        text: 'xlsx.page.breaks',
        icon: 'page-break',
        // The inner lists keep the entries for a single break apart from the one that clears the
        // whole sheet.
        children: () => [
          [entryCommands['insert.pageBreak'], entryCommands['edit.deletePageBreak']],
          [entryCommands['edit.clearPageBreaks']],
        ],
      },
    },
    { can: [hasCells], isUnlisted: true },
  ),
}
