import { nativeHost, type NativeTabState } from '@/core/host'
import { AppFailure } from '../failure'
import { forgetWindowRequest, readWindowRequest } from '../host/document-window'
import { hasUnsentComments, settleChanges, settleComments } from './closing'
import type { AppFormat } from './formats/format-table'
import { createNewDocument, openDocument, whileOpening } from './opening'
import { reportError, showPanel, type Workspace } from './workspace'

/** What the host's window strip asks of this window. */
interface NativeTabCommand {
  readonly action: string
  /** The format of a new document. */
  readonly argument?: string
  /** The question's id, to be given back with the answer. */
  readonly request?: string
}

const POLL_INTERVAL = 120

/**
 * Joins the host's strip of windows: opens this window's document, tells the strip its title, and does what the strip
 * asks. Does nothing where the page isn't one of several windows. Gives the function that ends it.
 */
export function startNativeTabSession(workspace: Workspace, chooseFiles: () => void): () => void {
  const { session } = workspace.platform
  if (!session) return () => {}
  const publishNativeTabState = createTabStatePublisher(workspace)
  let timer: ReturnType<typeof setInterval> | undefined
  let ended = false
  let polling = false
  const pollNativeTabCommand = async () => {
    // A question to the person may take long; the next commands wait in the host.
    if (polling) return
    polling = true
    try {
      const text = await nativeHost()?.takeNativeTabCommand?.()
      if (text) await runCommand(workspace, JSON.parse(text) as NativeTabCommand, chooseFiles)
    } catch (error) {
      reportError(workspace, error)
    } finally {
      polling = false
      publishNativeTabState()
    }
  }
  void openWindowDocument(workspace).finally(() => {
    publishNativeTabState()
    if (!ended) timer = setInterval(() => void pollNativeTabCommand(), POLL_INTERVAL)
  })
  return () => {
    ended = true
    clearInterval(timer)
  }
}

async function openWindowDocument(workspace: Workspace): Promise<void> {
  const { session } = workspace.platform
  if (!session.startsWith('document-')) return
  await whileOpening(workspace, async () => {
    const request = await readWindowRequest(session)
    if (!request) throw new AppFailure('window.noRequest')
    const { id, format, fileName, source, ...fields } = request
    await openDocument(workspace, format as AppFormat, fileName, source, { ...fields, nativeLocal: true })
    await forgetWindowRequest(id)
  })
}

/** Tells the strip the title and whether there is unsaved work, when either has changed. */
function createTabStatePublisher(workspace: Workspace): () => void {
  const { platform, state } = workspace
  let published = ''
  return () => {
    const [tab] = state.tabs
    const title = tab?.fileName ?? (platform.session.startsWith('home-') ? 'Home' : '')
    const dirty = !!tab && (!!tab.editor?.getState().dirty || hasUnsentComments(workspace, tab))
    const tabState: NativeTabState = { title, dirty, ready: true }
    const text = JSON.stringify(tabState)
    if (text === published) return
    published = text
    nativeHost()?.publishNativeTab?.(text)
  }
}

async function runCommand(workspace: Workspace, command: NativeTabCommand, chooseFiles: () => void): Promise<void> {
  const { action, argument, request } = command
  switch (action) {
    case 'new': {
      const row = workspace.appFormats.find(({ format, editable }) => editable && format === argument)
      if (row) await createNewDocument(workspace, row.format)
      return
    }
    case 'open':
      return chooseFiles()
    case 'activity':
      return showPanel(workspace, 'activity', !workspace.state.panels.has('activity'))
    case 'settings':
    case 'services':
    case 'about':
      return showPanel(workspace, action, true)
    case 'can-close': {
      let allowed = false
      try {
        allowed = await mayClose(workspace)
      } finally {
        nativeHost()?.respondNativeTab?.(request ?? '', allowed)
      }
    }
  }
}

async function mayClose(workspace: Workspace): Promise<boolean> {
  const { opening, operation, tabs } = workspace.state
  if (opening || operation) return false
  const [tab] = tabs
  if (!tab) return true
  if (!(await settleComments(workspace, tab))) return false
  return !tab.editor?.getState().dirty || settleChanges(workspace, tab)
}
