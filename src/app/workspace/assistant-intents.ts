import { AppFailure } from '../failure'
import type { AssistantCommand } from '../host/assistant-command'
import { type ActivityEntry, logActivity } from './activity-log'
import type { AppFormat } from './format-table'
import { createNewDocument, openDraft } from './opening'
import { enterEditing, finishEditing } from './phone-editing'
import { loadDraftHistory } from './draft-history'
import { activeTab, formatRow, HOME, reportError, showPanel, type Workspace } from './workspace'

let intents = 0

/** Does what the system's assistant asks, and shows it in the activity log. Never fails: failures are reported. */
export async function runAssistantIntent(workspace: Workspace, command: AssistantCommand): Promise<void> {
  const { platform, state } = workspace
  if (!platform.mobile && state.settings.openAiActivityAutomatically) showPanel(workspace, 'activity', true)
  const start = performance.now()
  const entry: ActivityEntry = {
    id: `assistant-intent-${Date.now()}-${++intents}`,
    at: new Date().toISOString(),
    op: 'intent.execute',
    title: assistantIntentTitle(command),
    summary: { harmonyos: 'HarmonyOS Intents Kit', ios: 'iOS', android: 'Android' }[command.source],
    status: 'running',
    detail: JSON.stringify(command, null, 2),
  }
  logActivity(workspace, entry)
  const durationMs = () => Math.round(performance.now() - start)
  try {
    await execute(workspace, command)
    logActivity(workspace, { ...entry, status: 'ok', durationMs: durationMs(), target: state.activeId })
  } catch (error) {
    const detail = error instanceof Error ? error.message : String(error)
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
      await loadDraftHistory(workspace)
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
      if (!formatRow(workspace, tab.format).editable) throw new AppFailure('intent.readOnly')
      if (mode === 'editing') return enterEditing(workspace, tab)
      return finishEditing(workspace, tab)
    }
  }
}

export function assistantIntentTitle({ command, format, mode, source }: AssistantCommand): string {
  const speaker = source === 'harmonyos' ? '小艺' : '系统助手'
  const actions: Readonly<Record<AssistantCommand['command'], string>> = {
    home: '打开文档工作区首页',
    activity: '打开 AI 活动',
    recent: '查看最近文档',
    'open-recent': '打开最近文档',
    'new-document': `新建 ${format?.toUpperCase() ?? '文档'}`,
    'set-mode': `切换${mode === 'editing' ? '编辑' : '阅读'}模式`,
  }
  return speaker + actions[command]
}
