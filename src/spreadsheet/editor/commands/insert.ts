import { allows, hasCells, opens, workbookCommands } from './conditions'

/** What is put on the sheet by a panel. */
export const insertCommands = workbookCommands(
  {
    'insert.pivotTable': {
      text: 'xlsx.insert.pivotTable',
      icon: 'inspect',
      can: [hasCells, allows('pivotTables')],
      run: opens('pivot'),
    },
    'insert.table': { text: 'xlsx.insert.table', icon: 'table', run: opens('table') },
    'insert.link': {
      text: 'xlsx.insert.link',
      icon: 'link-action',
      keys: ['Ctrl+K'],
      can: [hasCells, allows('insertHyperlinks')],
      run: opens('hyperlink'),
    },
    'insert.name': { text: 'xlsx.menu.defineName', icon: 'tag', run: opens('names') },
  },
  { can: [hasCells], isUnlisted: true },
)
