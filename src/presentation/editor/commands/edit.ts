/*
 * Declares the commands for the file and for editing as tables: each entry joins its text, icon
 * and keys with the conditions under which it can run. A condition answers true or the key of a
 * message that tells why not. The run functions take what they need from the editor and pass the
 * work on, or open a panel by setting its name. Options behind a table hold for its entries
 * together.
 */
import { chartKind } from '@/graphics/charts'
import { openPanel } from '@/ui/shell'
import { deckCommands, isLoaded, isUnlocked, isWritable, keepsSteps, selects } from './conditions'

export const fileCommands = deckCommands(
  {
    'file.save': {
      text: 'common.save',
      icon: 'save',
      keys: ['Ctrl+S', 'Ctrl+Shift+S'],
      // What still loads is saved once it is there.
      can: [],
      // The empty list stands in place of the isLoaded that the table shares, which an entry such
      // as printing goes by.
      run: ({ save }) => save(),
    },
    'file.print': { text: 'common.print', icon: 'print', keys: ['Ctrl+P'], run: ({ print }) => print() },
    'file.properties': {
      text: 'pptx.command.properties',
      icon: 'metadata',
      // An assignment has a value, here the panel's name; void keeps run from returning it.
      run: ({ panels }) => void (panels.open.value = 'properties'),
    },
    'file.versionHistory': {
      text: 'pptx.dock.versions',
      icon: 'history',
      can: [isLoaded, ({ versions }) => versions.value !== undefined || 'pptx.cannot.noVersions'],
      run: ({ regions }) => openPanel(regions.dock, 'versions'),
    },
  },
  { can: [isLoaded] },
)

/**
 * Two tables are spread into one object, so an id in both would silently keep the later entry.
 * They are apart because the second one is marked as unlisted as a whole.
 */
export const editCommands = {
  ...deckCommands({
    'edit.undo': {
      text: 'pptx.command.undo',
      icon: 'undo',
      keys: ['Ctrl+Z'],
      can: [isWritable, keepsSteps, ({ canUndo }) => canUndo.value || 'pptx.cannot.noUndo'],
      // In a shared session keepsSteps refuses this even if canUndo is true.
      run: ({ undo }) => undo(),
    },
    'edit.redo': {
      text: 'pptx.command.redo',
      icon: 'redo',
      keys: ['Ctrl+Y', 'Ctrl+Shift+Z'],
      can: [isWritable, keepsSteps, ({ canRedo }) => canRedo.value || 'pptx.cannot.noRedo'],
      run: ({ redo }) => redo(),
    },
    'edit.find': {
      text: 'pptx.find.label',
      keywords: 'replace',
      icon: 'search',
      keys: ['Ctrl+F', 'Ctrl+H'],
      can: [isLoaded],
      run: ({ find }) => find(),
    },
    'edit.duplicate': {
      text: 'pptx.command.duplicate',
      icon: 'duplicate',
      keys: ['Ctrl+D'],
      can: [isWritable, selects(1)],
      // Locked elements can be duplicated, as isUnlocked isn't asked. While slides are selected in
      // the rail, the editor's keys run slides.duplicate instead.
      run: ({ arrange }) => arrange.duplicate(),
    },
    'edit.link': {
      text: 'pptx.link.title',
      icon: 'link-action',
      keys: ['Ctrl+K'],
      can: [isWritable, selects(1)],
      run: ({ panels }) => void (panels.open.value = 'link'),
    },
    'arrange.all': {
      text: 'pptx.command.selectAll',
      icon: 'pane-selection',
      keys: ['Ctrl+A'],
      can: [isLoaded],
      // Changes nothing in the document, so it works in a read-only one, too. While somebody
      // types, the key is left to the text.
      run: ({ selection }) => selection.selectAll(),
    },
  }),
  ...deckCommands(
    {
      'edit.cut': {
        text: 'pptx.command.cut',
        icon: 'cut',
        can: [isWritable, selects(1), isUnlocked],
        // One unlocked element is enough: with three selected and two of them locked, the command
        // can still run.
        run: ({ clipboard }) => clipboard.run('cut'),
      },
      'edit.copy': {
        text: 'pptx.command.copy',
        icon: 'copy',
        can: [selects(1)],
        run: ({ clipboard }) => clipboard.run('copy'),
      },
      'edit.paste': {
        text: 'pptx.command.paste',
        icon: 'paste',
        can: [isWritable],
        run: ({ clipboard }) => clipboard.run('paste'),
      },
      'edit.delete': {
        text: 'pptx.command.delete',
        icon: 'trash',
        can: [isWritable, selects(1), isUnlocked],
        isDanger: true,
        // The Delete and Backspace keys call arrange.remove from the editor's keys directly, so
        // changed conditions here don't reach them.
        run: ({ arrange }) => arrange.remove(),
      },
      'edit.altText': {
        text: 'pptx.altText.title',
        icon: 'accessibility',
        can: [isWritable, selects(1)],
        run: ({ panels }) => void (panels.open.value = 'altText'),
      },
      'edit.chartData': {
        text: 'pptx.chart.data',
        icon: 'data-edit',
        can: [
          isWritable,
          ({ selection }) =>
            selection.elements.value.some((one) => one.type === 'chart' && one.chart) || 'pptx.cannot.noChart',
          // Those have a format of their own, which is only read.
          ({ selection }) =>
            !selection.elements.value.some((one) => one.type === 'chart' && chartKind(one.chart?.type)?.layoutId) ||
            'pptx.cannot.newerChart',
        ],
        // One chart with data is enough for the first check, but a single chart whose kind has a
        // layoutId refuses the whole selection, even beside an ordinary chart.
        run: ({ panels }) => void (panels.open.value = 'chart'),
      },
      'edit.smartArtText': {
        text: 'pptx.smartArt.text',
        icon: 'layout-hierarchy',
        can: [isWritable, selects(1)],
        run: ({ panels }) => void (panels.open.value = 'smartArtText'),
      },
    },
    { isUnlisted: true },
  ),
}
