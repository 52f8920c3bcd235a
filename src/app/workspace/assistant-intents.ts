/*
 * Carries out commands from the system's assistant and keeps a record of each in the activity log.
 * An entry is logged as running first, then replaced under the same id once the command has
 * succeeded or failed. Commands whose conditions aren't met throw, and the one handler around them
 * logs and reports the failure.
 */
import { failureText } from '@/ui/base'
import { AppFailure } from '../failure'
import type { AssistantCommand } from '../host/assistant-command'
import { logActivity } from './activity-log'
import type { AppFormat } from './formats/format-table'
import { createNewDocument, openDraft } from './opening'
import { enterEditing, finishEditing } from './phone/phone-editing'
import { loadDraftHistory } from './kept/draft-history'
import {
  activeTab,
  type ActivityEntry,
  createAppI18n,
  isEditable,
  HOME,
  reportError,
  showPanel,
  textOf,
  type Workspace,
} from './workspace'

/**
 * Keeps ids apart when two commands arrive in the same millisecond; `logActivity` would otherwise
 * replace the first one's entry.
 */
let intents = 0

/** Does what the system's assistant asks, and shows it in the activity log. Never fails: failures are reported. */
export async function runAssistantIntent(workspace: Workspace, command: AssistantCommand): Promise<void> {
  const { platform, state } = workspace
  // On mobile platforms the panel stays closed unless the command asks for it.
  if (!platform.mobile && state.settings.openAiActivityAutomatically) showPanel(workspace, 'activity', true)
  // Measured apart from the entry's `at`, because this clock does not jump when the system time is
  // changed.
  const start = performance.now()
  const entry: ActivityEntry = {
    id: `assistant-intent-${Date.now()}-${++intents}`,
    at: new Date().toISOString(),
    op: 'intent.execute',
    title: titleOf(workspace, command),
    summary: { harmonyos: 'HarmonyOS Intents Kit', ios: 'iOS', android: 'Android' }[command.source],
    status: 'running',
    detail: JSON.stringify(command, null, 2),
  }
  logActivity(workspace, entry)
  const durationMs = () => Math.round(performance.now() - start)
  try {
    await execute(workspace, command)
    // `activeId` is read after the command is done, so the target is the tab it led to, not the
    // one it started from.
    logActivity(workspace, { ...entry, status: 'ok', durationMs: durationMs(), target: state.activeId })
  } catch (error) {
    // The failure's text takes the place of the command in the entry's details.
    const detail = failureText(createAppI18n(state.settings), error)
    logActivity(workspace, { ...entry, status: 'error', durationMs: durationMs(), detail })
    reportError(workspace, error)
  }
}

async function execute(workspace: Workspace, { command, format, mode }: AssistantCommand): Promise<void> {
  const { state } = workspace
  switch (command) {
    case 'home':
    case 'recent':
      state.activeId = HOME
      return
    case 'activity':
      return showPanel(workspace, 'activity', true)
    case 'open-recent': {
      // The records have to be loaded before the latest one can be picked from them.
      await loadDraftHistory(workspace)
      // Sorts a copy, newest first, so the order in the state stays as it was. Without records
      // this is undefined, and the home tab is shown instead.
      const latest = state.records.toSorted((a, b) => b.savedAt - a.savedAt)[0]
      if (latest) await openDraft(workspace, latest)
      else state.activeId = HOME
      return
    }
    case 'new-document':
      if (!format) throw new AppFailure('intent.noFormat')
      return createNewDocument(workspace, format as AppFormat)
    case 'set-mode': {
      const tab = activeTab(workspace)
      if (!tab) throw new AppFailure('intent.noDocument')
      // Checked for both modes, so a document that can't be edited also refuses the command to
      // finish editing.
      if (!isEditable(workspace, tab)) throw new AppFailure('intent.readOnly')
      if (mode === 'editing') return enterEditing(workspace, tab)
      // Any mode other than `editing` ends up here, a missing one included.
      return finishEditing(workspace, tab)
    }
  }
}

/**
 * `set-mode` has no entry because its title depends on the mode; `titleOf` deals with it before
 * looking here.
 */
const titles = {
  home: 'intent.home',
  activity: 'intent.activity',
  recent: 'intent.recent',
  'open-recent': 'intent.openRecent',
  'new-document': 'intent.newDocument',
} as const

/** What the activity log calls it, in the language of the settings. */
function titleOf(workspace: Workspace, { command, format, mode, source }: AssistantCommand): string {
  const key = command === 'set-mode' ? (mode === 'editing' ? 'intent.edit' : 'intent.read') : titles[command]
  // For `new-document` with `docx` the text gets `DOCX`; without a format it gets the general word
  // for a document.
  return textOf(workspace, key, {
    assistant: textOf(workspace, source === 'harmonyos' ? 'intent.xiaoyi' : 'intent.assistant'),
    format: format?.toUpperCase() ?? textOf(workspace, 'intent.document'),
  })
}
