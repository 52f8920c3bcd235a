/*
 * Defines the commands for files, history, search and the clipboard as tables: each entry has its
 * texts, icon and keys, the conditions that must hold, and a run function that hands the work to
 * the editor. A condition gives true or the key of the text that says why not. The paste variants
 * are a table of their own, which is exported and also merged into the edit commands.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { PasteOption } from '../insert/clipboard'
import {
  hasPanel,
  isInBody,
  isLoaded,
  isWritable,
  selectsSomething,
  takesText,
  takesWords,
  type WordCondition,
  wordCommands,
  type WordFacts,
} from './conditions'

/** The reading view only keeps people from typing. */
const isSavable: WordCondition = (editor) => (editor.readingMode.value && !editor.props.readonly) || isWritable(editor)
/**
 * Asked besides isLoaded, because saving and printing need the frame's document itself; the user
 * gets the same message for both.
 */
const isOpen: WordCondition = ({ frame }) => frame.document.isOpen() || 'docx.cannot.loading'

export const fileCommands = wordCommands(
  {
    'file.save': {
      text: 'docx.commands.save',
      hint: 'docx.commands.saveDescription',
      keywords: 'save, document',
      icon: 'save',
      keys: ['Ctrl+S'],
      can: [isSavable, isLoaded, isOpen],
      run: ({ files }) => files.deliverFromUi('docx', 'save'),
    },
    'file.saveAs': {
      text: 'docx.commands.saveAs',
      keywords: 'download, copy, save as',
      icon: 'save-as',
      keys: ['Ctrl+Shift+S'],
      can: [isSavable, isLoaded, isOpen],
      // Differs from saving just in the last argument, so both take the same path and ask the same
      // conditions.
      run: ({ files }) => files.deliverFromUi('docx', 'save-as'),
    },
    'file.print': {
      text: 'docx.commands.print',
      keywords: 'paper, pdf',
      icon: 'print',
      keys: ['Ctrl+P'],
      can: [isLoaded, isOpen],
      run: ({ print }) => print(),
    },
    'file.versionHistory': {
      text: 'docx.commands.versionHistory',
      keywords: 'versions, history, restore, recovery',
      icon: 'history',
      can: [hasPanel('versions')],
      // The id has to be the one in hasPanel above, or the condition would speak for another panel
      // than the one opened.
      run: ({ openDock }) => openDock('versions'),
    },
    'file.properties': {
      text: 'docx.info.properties',
      fullText: 'docx.commands.properties',
      keywords: 'author, title, metadata',
      icon: 'metadata',
      run: ({ documentInfoTab }) => void (documentInfoTab.value = 'properties'),
    },
  },
  { can: [isLoaded] },
)

/**
 * Conditions are left to the caller. The picture variant sets stricter ones, as it needs the body
 * and text that isn't protected, while a form's field may still take words.
 */
const paste = (option: PasteOption, text: TextIn<'docx.canvas'>, icon: IconName): WordFacts => ({
  text: `docx.canvas.${text}`,
  icon,
  run: ({ runPasteOption }) => runPasteOption(option),
})
export const pasteCommands = wordCommands(
  {
    'edit.pasteSource': paste('source', 'keepSourceFormatting', 'paste'),
    'edit.pasteMatching': paste('match', 'matchFormatting', 'format-painter'),
    'edit.pastePicture': { ...paste('picture', 'pastePicture', 'pane-picture'), can: [takesText, isInBody] },
    'edit.pasteText': paste('text', 'keepTextOnly', 'text'),
  },
  { can: [takesWords], isUnlisted: true },
)

/**
 * History and search form a table apart from the clipboard commands, because isUnlisted applies to
 * a whole table. Keys must differ between the merged tables, as a later one replaces an earlier
 * one.
 */
export const editCommands = {
  ...wordCommands({
    'edit.undo': {
      text: 'docx.commands.undo',
      icon: 'undo',
      keys: ['Ctrl+Z'],
      can: [isWritable, ({ historyTarget }) => historyTarget.canUndo() || 'docx.cannot.noUndo'],
      // The condition asks the same historyTarget that is then undone.
      run: ({ historyTarget }) => historyTarget.undo(),
    },
    'edit.redo': {
      text: 'docx.commands.redo',
      icon: 'redo',
      keys: ['Ctrl+Y', 'Ctrl+Shift+Z'],
      can: [isWritable, ({ historyTarget }) => historyTarget.canRedo() || 'docx.cannot.noRedo'],
      run: ({ historyTarget }) => historyTarget.redo(),
    },
    'edit.find': {
      text: 'docx.commands.find',
      keywords: 'replace',
      icon: 'search',
      keys: ['Ctrl+F', 'Ctrl+H'],
      can: [({ props }) => props.search !== false || 'docx.cannot.panel'],
      // Search is there unless the host sets it to false; leaving the prop out keeps it.
      run: ({ find }) => find(),
    },
  }),
  ...wordCommands(
    {
      'edit.cut': {
        text: 'docx.home.cut',
        icon: 'cut',
        can: [takesWords, selectsSomething],
        run: ({ runClipboardCommand }) => runClipboardCommand('cut'),
      },
      'edit.copy': {
        text: 'docx.home.copy',
        icon: 'copy',
        can: [selectsSomething],
        // Copying changes nothing, so unlike cutting it needs a selection but no right to write.
        run: ({ runClipboardCommand }) => runClipboardCommand('copy'),
      },
      'edit.paste': {
        text: 'docx.home.paste',
        icon: 'paste',
        can: [takesWords],
        run: ({ runClipboardCommand }) => runClipboardCommand('paste'),
      },
    },
    { isUnlisted: true },
  ),
  ...pasteCommands,
}
