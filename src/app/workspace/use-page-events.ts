import { onMounted, onUnmounted } from 'vue'
import { registerFileDelivery } from '@/core/host'
import { checkAutomaticStoreUpdate } from '../host/client-services'
import { parseAssistantCommand } from '../host/assistant-command'
import { requestPresentationLandscape } from '../host/landscape'
import { receiveOpenDocument } from '../host/opened-document'
import { followOperations } from './activity-log'
import { keepFinishedWrites } from './kept/kept-operations'
import { runAssistantIntent } from './assistant-intents'
import { hasUnsafeChanges, hasUnsentComments } from './closing'
import { handleEditorDelivery, printActiveDocument, saveActiveDocument } from './delivery'
import type { DocumentTab } from './document-tab'
import { flushDrafts, watchRevisions, stopFollowing } from './kept/draft-keeping'
import { refreshKeptWork } from './kept/kept-work'
import { fetchEditorPartsAhead, fetchEditorsAhead } from './formats/fetch-ahead'
import { startNativeTabSession } from './native-window'
import { openFiles } from './opening'
import { followKeyboard, makeRoomForTyping } from './phone/phone-editing'
import { handleRegionKey } from './region-keys'
import { selectDocument } from './select-document'
import { activeTab, reportError, showPanel, type Workspace } from './workspace'

/** What the phone shells call on the window. */
interface ShellHooks {
  /** True when the workspace used the gesture up. */
  selkaHandleBack?: () => boolean
  selkaPrepareForClose?: () => void
  selkaFlushDrafts?: () => Promise<void>
}

const PHONE_LAYOUT = '(max-width: 760px)'
/** Held sideways, a phone is wider than that. */
const isPhoneScreen = () => matchMedia('(pointer: coarse)').matches && Math.min(screen.width, screen.height) <= 500
const UPDATE_CHECK_DELAY = 1500

/** Connects the workspace with the page and the native host for as long as its root is mounted. */
export function usePageEvents(workspace: Workspace, handleBack: () => boolean, chooseFiles: () => void): void {
  const { state, platform } = workspace
  const hooks = window as Window & ShellHooks
  const flush = () => flushDrafts(workspace)
  const undo: (() => void)[] = []

  const listen = <E extends Event>(target: EventTarget, type: string, listener: (event: E) => void) => {
    target.addEventListener(type, listener as EventListener)
    undo.push(() => target.removeEventListener(type, listener as EventListener))
  }

  onMounted(() => {
    const phone = window.matchMedia(PHONE_LAYOUT)
    const readLayout = () => {
      const isPhone = phone.matches || isPhoneScreen()
      if (state.phone === isPhone) return
      state.phone = isPhone
      // Drafts are kept by themselves on phones only.
      for (const tab of state.tabs) if (tab.editor) watchRevisions(workspace, tab)
    }
    readLayout()
    listen(phone, 'change', readLayout)

    undo.push(startNativeTabSession(workspace, chooseFiles))
    if (!platform.session || platform.session === 'home-main') {
      const timer = setTimeout(() => void offerUpdate(workspace), UPDATE_CHECK_DELAY)
      undo.push(() => clearTimeout(timer))
    }
    listen(document, 'keydown', (event: KeyboardEvent) => runShortcut(workspace, event, chooseFiles))
    listen(document, 'visibilitychange', () => {
      if (document.visibilityState === 'hidden') void flush()
      // Another window may have gone on with it.
      else if (state.keptWork.length > 0) void refreshKeptWork(workspace)
    })
    listen(window, 'pagehide', () => void flush())
    // What was still lacking when the connection went.
    listen(
      window,
      'online',
      () => void (activeTab(workspace) ? fetchEditorPartsAhead(workspace) : fetchEditorsAhead(workspace)),
    )
    listen(window, 'beforeunload', (event: BeforeUnloadEvent) => {
      const isLost = (tab: DocumentTab) => hasUnsafeChanges(workspace, tab) || hasUnsentComments(workspace, tab)
      if (!platform.mobile && state.tabs.some(isLost)) event.preventDefault()
    })
    listen(
      window,
      'selka-native-document',
      (event: CustomEvent<unknown>) => void receiveMessage(workspace, event.detail),
    )

    hooks.selkaHandleBack = handleBack
    hooks.selkaPrepareForClose = () => void flush()
    hooks.selkaFlushDrafts = flush
    undo.push(registerFileDelivery((request) => handleEditorDelivery(workspace, request)))
    undo.push(followOperations(workspace), keepFinishedWrites(workspace))
    undo.push(followKeyboard(workspace), makeRoomForTyping(workspace))
  })

  onUnmounted(() => {
    delete hooks.selkaHandleBack
    delete hooks.selkaPrepareForClose
    delete hooks.selkaFlushDrafts
    for (const step of undo.splice(0).reverse()) step()
    if (document.fullscreenElement) void requestPresentationLandscape(false)
    for (const tab of state.tabs) {
      stopFollowing(workspace, tab)
      workspace.registry.unmount(tab.id)
      workspace.work.get(tab.id)?.releaseDraft?.()
    }
  })
}

async function offerUpdate(workspace: Workspace): Promise<void> {
  try {
    if (await checkAutomaticStoreUpdate()) showPanel(workspace, 'services', true)
  } catch {
    // Nobody asked for this check; it comes again tomorrow.
  }
}

/** The host's messages: a document that the system passes in, or a command of its assistant. */
async function receiveMessage(workspace: Workspace, message: unknown): Promise<void> {
  if (typeof message !== 'string') return
  const creatable = new Set<string>(workspace.appFormats.filter(({ editable }) => editable).map(({ format }) => format))
  const command = parseAssistantCommand(message, creatable)
  if (command) return runAssistantIntent(workspace, command)
  try {
    const file = await receiveOpenDocument(message)
    if (file) await openFiles(workspace, [file])
  } catch (error) {
    reportError(workspace, error)
  }
}

/** Open, save, print and the way between the parts of the screen, where the editor hasn't taken the key already. */
function runShortcut(workspace: Workspace, event: KeyboardEvent, chooseFiles: () => void): void {
  if (event.defaultPrevented || handleRegionKey(event)) return
  if (event.altKey || event.shiftKey || !(event.ctrlKey || event.metaKey)) return
  const key = event.key.toLowerCase()
  if (key === 'a') return selectDocument(event)
  if (key === 'p' && activeTab(workspace)?.editor) {
    event.preventDefault()
    return void printActiveDocument(workspace)
  }
  if (key !== 'o' && key !== 's') return
  // Also without a document: nobody wants the page itself to be saved.
  event.preventDefault()
  if (key === 'o') return chooseFiles()
  const exposed: { getLoadError?(): unknown; ready?(): unknown } = activeTab(workspace)?.editor?.exposed ?? {}
  // A file that couldn't be opened says so already.
  if (!exposed.getLoadError?.() || exposed.ready?.() !== false) void saveActiveDocument(workspace)
}
