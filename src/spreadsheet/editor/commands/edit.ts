/*
 * Command tables for files, undo and search, the clipboard, and clearing and filling cells, with
 * the ribbon menus built from them. Each action receives the editor and hands over to one of its
 * parts; clipboard actions first look at whether a cell is being edited. `fileCommands` and
 * `stepCommands` also feed the key lookup of the editor, so their `keys` take effect outside the
 * grid too. The menus at the end refer to entries of the earlier tables, which therefore have to
 * be defined before the menus are opened.
 */
import type { IconName } from '@/ui/base'
import { readSystemClipboard } from '@/ui/canvas'
import type { WorkbookEditor } from '../editor-context'
import {
  allows,
  hasCells,
  isLoaded,
  isWritable,
  opens,
  spans,
  workbookCommands,
  type WorkbookFacts,
} from './conditions'
import type { FillDirection } from './data-commands'

/**
 * Two tables are spread into one object because `file.saveAs` needs another option, `isUnlisted`.
 * The merged object matters beyond listing: the key handler tests `command.id in fileCommands` and
 * runs a match wherever the focus is, even in a text field. An entry added here gets that reach
 * for its keys.
 */
export const fileCommands = {
  ...workbookCommands(
    {
      'file.download': {
        text: 'xlsx.commands.download',
        icon: 'save',
        keys: ['Ctrl+S'],
        run: ({ save }) => save('save'),
      },
      'file.print': { text: 'xlsx.page.print', icon: 'print', keys: ['Ctrl+P'], run: ({ print }) => print() },
      'file.printWorkbook': {
        text: 'xlsx.page.printWorkbook',
        fullText: 'xlsx.commands.printWorkbook',
        icon: 'print',
        run: ({ print }) => print('workbook'),
      },
      'file.versionHistory': {
        text: 'xlsx.commands.versionHistory',
        icon: 'history',
        can: [isLoaded, ({ versions }) => versions.value !== undefined || 'xlsx.cannot.noVersions'],
        // Opens the history but doesn't close it: `toggle` is reached only while it isn't open.
        // The `!` relies on the condition above, which refuses the command when `versions` is
        // undefined.
        run: ({ versions }) => versions.value!.isOpen() || versions.value!.toggle(),
      },
    },
    { can: [isLoaded] },
  ),
  ...workbookCommands(
    { 'file.saveAs': { text: 'common.saveAs', keys: ['Ctrl+Shift+S'], run: ({ save }) => save('save-as') } },
    { can: [isLoaded], isUnlisted: true },
  ),
}

/** Steps and searches, which go beyond the selected cells. */
export const stepCommands = {
  ...workbookCommands({
    'edit.undo': {
      text: 'xlsx.commands.undo',
      icon: 'undo',
      keys: ['Ctrl+Z'],
      can: [
        isWritable,
        ({ workbook, editing }) =>
          workbook.snapshot.value.history.canUndo || editing.cell.value !== undefined || 'xlsx.cannot.noUndo',
      ],
      // Can be reached with an empty history as well, since the condition above also accepts a
      // cell that is being edited.
      run: ({ workbook }) => workbook.undo(),
    },
    'edit.redo': {
      text: 'xlsx.commands.redo',
      icon: 'redo',
      keys: ['Ctrl+Y', 'Ctrl+Shift+Z'],
      can: [isWritable, ({ workbook }) => workbook.snapshot.value.history.canRedo || 'xlsx.cannot.noRedo'],
      run: ({ workbook }) => workbook.redo(),
    },
    'edit.find': {
      text: 'xlsx.find.label',
      keywords: 'replace',
      icon: 'search',
      keys: ['Ctrl+F', 'Ctrl+H'],
      can: [({ hasFind }) => hasFind.value || 'xlsx.cannot.search', isLoaded],
      run: ({ openFind }) => openFind(),
    },
  }),
  ...workbookCommands(
    { 'edit.goTo': { text: 'xlsx.grid.nameBox', keys: ['Ctrl+G', 'F5'], run: ({ openNameBox }) => openNameBox() } },
    { isUnlisted: true },
  ),
}

/** Of what was copied here; all that is on the clipboard where that came from elsewhere. */
const pasteOnly =
  (mode: 'formulas' | 'formats') =>
  async ({ clipboard }: WorkbookEditor) =>
    (await clipboard.pasteSpecial({ mode })) || clipboard.run('paste')

/** While a cell is being typed in, its letters are meant. */
const transfers =
  (command: 'cut' | 'copy' | 'paste') =>
  async ({ clipboard, editing }: WorkbookEditor) => {
    // No cell is being edited, so the command concerns the selected cells and goes to the grid's
    // clipboard.
    if (!editing.cell.value) return clipboard.run(command)
    // Cutting and copying letters is left to the browser, which works on its own text selection.
    // `void` drops the boolean that `execCommand` returns. Pasting takes another way, because
    // browsers commonly refuse that command to web pages.
    if (command !== 'paste') return void document.execCommand(command)
    // Only the plain text is taken, so formatting from the clipboard doesn't get into the edited
    // cell.
    const { plainText } = await readSystemClipboard()
    // Reading the clipboard takes time, and the edit may have ended meanwhile; without this second
    // check the text would be inserted with no cell open. Windows line ends become single ones:
    // "a\r\nb" is inserted as "a\nb".
    if (editing.cell.value) editing.insertText(plainText.replaceAll('\r\n', '\n'))
  }

/** The keys for these are the browser's own. */
export const clipboardCommands = workbookCommands(
  {
    'edit.cut': { text: 'xlsx.grid.cut', icon: 'cut', run: transfers('cut') },
    'edit.copy': {
      text: 'xlsx.grid.copy',
      icon: 'copy',
      can: [isLoaded],
      run: transfers('copy'),
    },
    'edit.paste': { text: 'xlsx.grid.paste', icon: 'paste', run: transfers('paste') },
    'edit.pasteValues': { text: 'xlsx.ribbon.pasteValues', run: ({ clipboard }) => clipboard.pasteAs('values') },
    'edit.pasteFormulas': { text: 'xlsx.ribbon.pasteFormulas', run: pasteOnly('formulas') },
    'edit.pasteFormats': { text: 'xlsx.ribbon.pasteFormatting', run: pasteOnly('formats') },
    'edit.pasteTransposed': {
      text: 'xlsx.ribbon.pasteTranspose',
      run: ({ clipboard }) => clipboard.pasteAs('transposed'),
    },
  },
  { can: [hasCells], isUnlisted: true },
)

/**
 * `what` serves twice, as the end of the label's key and as the argument of `clear`, so a new kind
 * needs a text of the same name.
 */
const clearing = (what: 'all' | 'comments' | 'hyperlinks'): WorkbookFacts => ({
  text: `xlsx.clear.${what}`,
  run: ({ formats }) => formats.clear(what),
})
/**
 * Builds one of the four fill commands. The direction settles the axis, and whether the cells to
 * copy from lie before the selection, that is above it or to its left. With the selection starting
 * at row 0, `down` needs a range that passes `spans('row')`; starting at row 4 it passes without
 * that test. `up` and `left` skip the test altogether.
 */
const filling = (direction: FillDirection, icon: IconName, keys: readonly string[] = []): WorkbookFacts => {
  // Doubles as the property name read from the range's start below, so it must stay `row` or
  // `column`.
  const axis = direction === 'down' || direction === 'up' ? 'row' : 'column'
  const isFromBefore = direction === 'down' || direction === 'right'
  return {
    text: `xlsx.fill.${direction}`,
    icon,
    keys,
    // The first row alone has none above to be filled from.
    can: [
      hasCells,
      (editor) => (isFromBefore && editor.selection.range.value.start[axis] === 0 ? spans(axis)(editor) : true),
    ],
    run: ({ data }) => data.fill(direction),
  }
}

/** Change what the selected cells hold. */
export const contentCommands = workbookCommands(
  {
    'edit.pasteSpecial': {
      text: 'xlsx.menu.pasteSpecial',
      keys: ['Ctrl+Alt+V'],
      can: [hasCells, ({ clipboard }) => clipboard.source.value !== undefined || 'xlsx.ui.pasteSpecialNothing'],
      run: opens('pasteSpecial'),
    },
    'edit.clearAll': clearing('all'),
    'edit.clearContents': {
      text: 'xlsx.clear.contents',
      fullText: 'xlsx.grid.clearContents',
      icon: 'clear-contents',
      run: ({ formats }) => formats.clear('contents'),
    },
    'edit.clearFormats': {
      text: 'xlsx.clear.formats',
      fullText: 'xlsx.grid.clearFormats',
      icon: 'clear-formatting',
      can: [hasCells, allows('formatCells')],
      run: ({ formats }) => formats.clear('formats'),
    },
    'edit.clearComments': clearing('comments'),
    'edit.clearHyperlinks': clearing('hyperlinks'),
    'edit.fillDown': filling('down', 'arrow-down', ['Ctrl+D']),
    'edit.fillRight': filling('right', 'arrow-right', ['Ctrl+R']),
    'edit.fillUp': filling('up', 'arrow-up'),
    'edit.fillLeft': filling('left', 'arrow-left'),
    'edit.fillSeries': {
      text: 'xlsx.fill.series',
      icon: 'fill-series',
      can: [hasCells, (editor) => spans('row')(editor) === true || spans('column')(editor)],
      // The condition above wants more than one row or more than one column. It compares the first
      // answer with true because a reason is a truthy text and would otherwise end the `||` before
      // the columns were asked. If both fail, the reason for the columns is the one given.
      run: ({ data }) => data.fillSeries(),
    },
    'edit.chooseEntry': { text: 'xlsx.grid.chooseEntry', icon: 'bullet-list', run: ({ choices }) => choices.open() },
  },
  { can: [hasCells], isUnlisted: true },
)

/** Menus of the ribbon. */
export const editMenus = workbookCommands(
  {
    'file.printMenu': {
      text: 'xlsx.page.print',
      icon: 'print',
      can: [isLoaded],
      // Within the menu the plain print command is relabelled to set it apart from printing the
      // workbook; its action stays the same.
      children: () => [
        [{ ...fileCommands['file.print'], text: 'xlsx.page.printSheet' }, fileCommands['file.printWorkbook']],
      ],
    },
    'edit.fill': {
      text: 'xlsx.ribbon.fill',
      icon: 'fill-series',
      children: () => [
        [
          contentCommands['edit.fillDown'],
          contentCommands['edit.fillRight'],
          contentCommands['edit.fillUp'],
          contentCommands['edit.fillLeft'],
        ],
        [contentCommands['edit.fillSeries']],
      ],
    },
    'edit.clear': {
      text: 'xlsx.ribbon.clearMenu',
      icon: 'clear-contents',
      // The entries are the very objects of `contentCommands`, so a condition changed there, such
      // as the one on clearing formats, holds in this menu too.
      children: () => [
        [
          contentCommands['edit.clearAll'],
          contentCommands['edit.clearFormats'],
          contentCommands['edit.clearContents'],
          contentCommands['edit.clearComments'],
          contentCommands['edit.clearHyperlinks'],
        ],
      ],
    },
  },
  { can: [hasCells], isUnlisted: true },
)
