import { handleBackInside } from '@/core/host'
import { requestPresentationLandscape } from '../host/landscape'
import { hasUnsafeChanges, hasUnsentComments } from './closing'
import { flushDrafts } from './kept/draft-keeping'
import { activeTab, HOME, type Panel, showPanel, type Workspace, workOf } from './workspace'

/** Closes what lies on top, one thing for each gesture. Gives false when the shell should do what it does by itself. */
export function handleBack(workspace: Workspace, handleFileListBack: () => boolean): boolean {
  const { state } = workspace
  const tab = activeTab(workspace)
  const editor = tab && (workOf(workspace, tab).exposed as { handleBack?: () => unknown } | undefined)
  if (editor?.handleBack?.() === true) return true
  const surface = document.querySelector('.harmony-documents__surface[data-active="true"]')
  if (surface && handleBackInside(surface)) return true
  if (handleFileListBack()) return true

  const close = (panel: Panel) => {
    if (!state.panels.has(panel)) return false
    showPanel(workspace, panel, false)
    return true
  }
  const clearMessage = () => {
    if (!state.message) return false
    state.message = undefined
    return true
  }
  if (close('about')) return true
  if (state.panels.has('textFormat')) return clearMessage() || close('textFormat')
  if (close('templates') || clearMessage() || close('settings') || close('services')) return true
  if (document.fullscreenElement) {
    void requestPresentationLandscape(false)
    return true
  }
  if (close('more') || close('ribbon') || close('find') || close('activity') || hideKeyboard()) return true
  if (tab) {
    state.activeId = HOME
    return true
  }
  return keepOpenForUnsafeWork(workspace)
}

function hideKeyboard(): boolean {
  const element = document.activeElement
  if (!(element instanceof HTMLElement)) return false
  if (!element.isContentEditable && !element.matches('input, textarea')) return false
  // A selected cell takes keys, but has no keyboard on the screen.
  if (element.inputMode === 'none') return false
  element.blur()
  return true
}

/** The app must not go away with work that isn't even in a draft. */
function keepOpenForUnsafeWork(workspace: Workspace): boolean {
  if (!workspace.platform.mobile) return false
  const { tabs } = workspace.state
  const changed = tabs.find((one) => hasUnsafeChanges(workspace, one))
  const tab = changed ?? tabs.find((one) => hasUnsentComments(workspace, one))
  if (!tab) return false
  workspace.state.activeId = tab.id
  workspace.state.message = { key: changed ? 'close.unsafeWork' : 'close.unsentComment' }
  void flushDrafts(workspace)
  return true
}
