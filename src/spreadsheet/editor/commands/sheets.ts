/*
 * Describes the commands for sheets as entries with a text, an icon, conditions and what to run.
 * One set is made for a given sheet id, the other serves the workbook as a whole. Conditions give
 * true or the key of a text that says why not, and read the current snapshot whenever they are
 * called. The work itself is left to the sheet commands of the editor or to a panel that is
 * opened.
 */
import type { CommandMenu } from '@/ui/commands'
import { isStructureLocked } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { isWritable, opens, type WorkbookCondition, workbookCommands } from './conditions'

/**
 * Upper case and without the number sign, since the same text forms command ids and translation
 * keys. The sign is added where a colour is shown, compared or set.
 */
export const TAB_COLORS = ['C00000', 'E97132', 'FFC000', '4EA72E', '0F7D5C', '156082', '2A62C4', '7346B5'] as const

/**
 * Gives -1 for a sheet that is gone. Hidden sheets count as well.
 */
const indexOf = ({ workbook }: WorkbookEditor, sheetId: string) =>
  workbook.snapshot.value.workbook.worksheets.findIndex(({ id }) => id === sheetId)

/**
 * Takes just the visibility 'hidden'; a sheet with another value is not offered for showing.
 */
const hiddenSheets = ({ workbook }: WorkbookEditor) =>
  workbook.snapshot.value.workbook.worksheets.filter(({ visibility }) => visibility === 'hidden')

/**
 * The key after || is the reason that is given when the structure is locked.
 */
const hasOpenStructure: WorkbookCondition = ({ workbook }) =>
  !isStructureLocked(workbook.snapshot.value.workbook.protection) || 'xlsx.cannot.structure'

const hasHiddenSheet: WorkbookCondition = (editor) => hiddenSheets(editor).length > 0 || 'xlsx.cannot.noHiddenSheet'

/**
 * The sheet id is fixed first and the editor comes later, so the colour is read when the menu is
 * built.
 */
const tabColors =
  (sheetId: string) =>
  (editor: WorkbookEditor): CommandMenu<WorkbookEditor> => {
    // The empty object covers a sheet that no longer exists: no colour is then marked as on except
    // 'none'.
    const { tabColor } = editor.workbook.snapshot.value.workbook.worksheets[indexOf(editor, sheetId)] ?? {}
    return [
      TAB_COLORS.map((hex) => ({
        id: `color:${hex}`,
        text: `xlsx.color.${hex}`,
        entry: { swatch: `#${hex}` },
        // The stored colour may be in lower case, so it is raised before comparing: #ffc000
        // matches FFC000.
        isOn: () => tabColor?.toUpperCase() === `#${hex}`,
        run: ({ sheets }) => sheets.setTabColor(sheetId, `#${hex}`),
      })),
      [
        {
          id: 'color:none',
          text: 'xlsx.color.none',
          isOn: () => !tabColor,
          run: ({ sheets }) => sheets.setTabColor(sheetId, undefined),
        },
      ],
    ]
  }

/** What can be done with one sheet. Its tab has a way of its own to type another name. */
export const sheetCommands = (
  sheetId: string,
  rename: (editor: WorkbookEditor) => unknown = ({ sheets }) => sheets.rename(sheetId),
) =>
  workbookCommands(
    {
      'edit.renameSheet': { text: 'xlsx.grid.renameSheet', icon: 'editor', run: rename },
      'edit.duplicateSheet': {
        text: 'xlsx.grid.duplicateSheet',
        icon: 'duplicate',
        run: ({ sheets }) => sheets.duplicate(sheetId),
      },
      'arrange.sheet': { text: 'xlsx.sheetTab.moveOrCopy', icon: 'move', run: opens('moveCopySheet', { id: sheetId }) },
      'review.protectSheet': {
        text: 'xlsx.sheetTab.protect',
        icon: 'lock',
        can: [isWritable],
        // The panel is opened without a sheet id, so the sheet has to be made active first.
        run({ sheets, panels }) {
          sheets.activate(sheetId)
          panels.open('protection')
        },
      },
      'arrange.sheetLeft': {
        text: 'xlsx.grid.moveLeft',
        icon: 'chevron-left',
        can: [isWritable, hasOpenStructure, (editor) => indexOf(editor, sheetId) > 0 || 'xlsx.cannot.firstSheet'],
        // The position is looked up when the command runs, because the sheet may have moved since
        // the entry was made.
        run: (editor) => editor.sheets.move(sheetId, indexOf(editor, sheetId) - 1),
      },
      'arrange.sheetRight': {
        text: 'xlsx.grid.moveRight',
        icon: 'chevron-right',
        can: [
          isWritable,
          hasOpenStructure,
          (editor) =>
            indexOf(editor, sheetId) < editor.workbook.snapshot.value.workbook.worksheets.length - 1 ||
            'xlsx.cannot.lastSheet',
        ],
        run: (editor) => editor.sheets.move(sheetId, indexOf(editor, sheetId) + 1),
      },
      'format.tabColor': {
        text: 'xlsx.sheetTab.tabColor',
        icon: 'palette',
        can: [isWritable],
        children: tabColors(sheetId),
      },
      'format.hideSheet': {
        text: 'xlsx.grid.hideSheet',
        icon: 'eye-off',
        can: [
          isWritable,
          hasOpenStructure,
          ({ workbook }) => workbook.visibleSheets.value.length > 1 || 'xlsx.cannot.onlySheet',
        ],
        run: ({ sheets }) => sheets.hide(sheetId),
      },
      'edit.deleteSheet': {
        text: 'xlsx.grid.deleteSheet',
        icon: 'trash',
        isDanger: true,
        can: [
          isWritable,
          hasOpenStructure,
          ({ workbook }) => workbook.snapshot.value.workbook.worksheets.length > 1 || 'xlsx.cannot.onlySheet',
        ],
        // remove asks for confirmation itself, so none is needed here.
        run: ({ sheets }) => sheets.remove(sheetId),
      },
    },
    { can: [isWritable, hasOpenStructure], isUnlisted: true },
  )

/** For all sheets. */
export const workbookSheetCommands = workbookCommands(
  {
    'insert.sheet': { text: 'xlsx.grid.newSheet', icon: 'plus', run: ({ sheets }) => sheets.add() },
    'format.showSheets': {
      text: 'xlsx.sheetTab.unhide',
      icon: 'eye',
      can: [isWritable, hasOpenStructure, hasHiddenSheet],
      // Builds two groups: one entry for each hidden sheet, and one that opens the panel for
      // several. With a single hidden sheet the second group holds false instead of an entry.
      children: (editor) => [
        hiddenSheets(editor).map(({ id, name }) => ({
          id: `show:${id}`,
          // A function, because the name of a sheet is shown as it is and is not a translation
          // key.
          text: () => name,
          run: ({ sheets }) => sheets.unhide(id),
        })),
        [
          hiddenSheets(editor).length > 1 && {
            id: 'several',
            text: 'xlsx.grid.unhideSeveral',
            run: opens('unhideSheets'),
          },
        ],
      ],
    },
    'format.chooseHiddenSheets': {
      text: 'xlsx.cells.unhideSheet',
      can: [isWritable, hasOpenStructure, hasHiddenSheet],
      run: opens('unhideSheets'),
    },
  },
  { can: [isWritable, hasOpenStructure], isUnlisted: true },
)
