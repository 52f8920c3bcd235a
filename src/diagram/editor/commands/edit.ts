/*
 * Declares the commands for files, history, search, selection and clipboard, each with its texts,
 * keys and the conditions under which it can run. The work itself is left to the editor, its
 * selection and its clipboard, apart from duplicating, which has its own function. A condition
 * gives true or the key of a text that says why the command is unavailable. Conditions given for a
 * whole table stand in for those that a command doesn't name.
 */
import { drawingCommands, hasElements, isLoaded, isUnlocked, isWritable, selects } from './conditions'
import { duplicateSelection } from './duplicate'

export const fileCommands = drawingCommands(
  {
    'file.save': {
      text: 'common.save',
      icon: 'save',
      keys: ['Ctrl+S', 'Ctrl+Shift+S'],
      // What still loads is saved once it is there.
      can: [],
      run: ({ save }) => save(),
    },
    'file.print': { text: 'common.print', icon: 'print', keys: ['Ctrl+P'], run: ({ print }) => print() },
  },
  { can: [isLoaded] },
)

/**
 * Two tables are merged because the second marks all its commands as unlisted, while those of the
 * first stay listed.
 */
export const editCommands = {
  ...drawingCommands({
    'edit.undo': {
      text: 'drawing.command.undo',
      icon: 'undo',
      keys: ['Ctrl+Z'],
      can: [isWritable, ({ canUndo }) => canUndo.value || 'drawing.cannot.noUndo'],
      // Called without its editor, so it must not rely on "this"; the same goes for redo, find,
      // save and print.
      run: ({ undo }) => undo(),
    },
    'edit.redo': {
      text: 'drawing.command.redo',
      icon: 'redo',
      keys: ['Ctrl+Y', 'Ctrl+Shift+Z'],
      can: [isWritable, ({ canRedo }) => canRedo.value || 'drawing.cannot.noRedo'],
      run: ({ redo }) => redo(),
    },
    'edit.find': {
      text: 'drawing.command.find',
      keywords: 'replace',
      icon: 'search',
      keys: ['Ctrl+F', 'Ctrl+H'],
      can: [isLoaded],
      run: ({ find }) => find(),
    },
    'edit.selectAll': {
      text: 'drawing.command.selectAll',
      icon: 'pane-selection',
      keys: ['Ctrl+A'],
      can: [isLoaded, hasElements],
      run: ({ selection }) => selection.selectAll(),
    },
  }),
  ...drawingCommands(
    {
      'edit.cut': {
        text: 'drawing.command.cut',
        icon: 'cut',
        can: [isWritable, selects(1), isUnlocked],
        // One unlocked element is enough for the condition: with two of three locked, the command
        // still runs.
        run: ({ clipboard }) => clipboard.run('cut'),
      },
      'edit.copy': {
        text: 'drawing.command.copy',
        icon: 'copy',
        can: [selects(1)],
        // Copying changes nothing in the drawing, so it is possible in read-only ones, too.
        run: ({ clipboard }) => clipboard.run('copy'),
      },
      'edit.paste': {
        text: 'drawing.command.paste',
        icon: 'paste',
        can: [isWritable],
        // Needs no selection, unlike its neighbours.
        run: ({ clipboard }) => clipboard.run('paste'),
      },
      'edit.duplicate': {
        text: 'drawing.command.duplicate',
        icon: 'duplicate',
        keys: ['Ctrl+D'],
        can: [isWritable, selects(1), isUnlocked],
        run: duplicateSelection,
      },
      'edit.delete': {
        text: 'drawing.command.delete',
        icon: 'trash',
        can: [isWritable, selects(1), isUnlocked],
        isDanger: true,
        run: ({ clipboard }) => clipboard.remove(),
      },
    },
    { isUnlisted: true },
  ),
}
