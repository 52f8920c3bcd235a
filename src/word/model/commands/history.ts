import type { WordSelection } from '../records/position'
import type { DocumentRestorePlan } from '../review/restore-plan'
import type { CommandMedia } from './fields'
import { command } from './row'

/** The selection, and steps through the history. */
export const historyCommands = {
  'selection.set': command<{ readonly selection: WordSelection }>()({
    aims: 'editor-session-selection',
    fields: 'selection',
    writes: 'selection',
    protection: 'always',
    reach: 'named',
    markdown: true,
    scope: 'session',
  }),
  'history.undo': command<object>()({
    aims: 'editor-session-history',
    fields: '',
    writes: '$operation',
    protection: 'always',
    reach: 'named',
    markdown: true,
    scope: 'session',
  }),
  'history.redo': command<object>()({
    aims: 'editor-session-history',
    fields: '',
    writes: '$operation',
    protection: 'always',
    reach: 'named',
    markdown: true,
    scope: 'session',
  }),
  'document.restore': command<CommandMedia & { readonly plan: DocumentRestorePlan }>()({
    aims: 'word-document-restore',
    fields: 'mediaAssets plan',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    advertised: false,
  }),
}
