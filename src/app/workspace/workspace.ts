import { inject, type InjectionKey, shallowReactive } from 'vue'
import {
  createLocalIdentityProvider,
  type EditorAdapter,
  type EditorBindingContext,
  type EditorServices,
  UiArtifactFormatRegistry,
} from '@/core/artifacts'
import type { RecoveryRecord } from '@/core/recovery'
import { createEditorI18n, defineTexts, type EditorI18n, failureText, type TextsOf } from '@/ui/base'
import { editorDialogs } from '@/ui/controls'
import { AppFailure, isCancellation } from '../failure'
import type { DraftRecord } from '../host/draft-record'
import { OrderedDraftWriter } from '../host/draft-writer'
import { type AppSettings, readAppSettings } from '../host/settings'
import { type AppText, appTexts } from '../texts'
import type { DocumentTab } from './document-tab'
import { type ContributionLoaders, formatContributionLoaders, type WorkspaceFormats } from './formats/format-loaders'
import { type AppFormat, type AppFormatEntry, createFormatTable } from './formats/format-table'
import { detectPlatform, type Platform } from './platform'

/** What every editor gets lent besides its document. Loaded with the first document. */
export interface EditorLoans {
  readonly fontResolver: EditorBindingContext['fontResolver']
  servicesFor(
    artifactId: string,
  ): Pick<EditorServices, 'aiResourceOptions' | 'aiContentTransfer' | 'loadEditor' | 'recoveryStore'>
}

/** One thing that an assistant or a connected AI application did. */
export interface ActivityEntry {
  readonly id: string
  readonly status: 'running' | 'ok' | 'error'
  readonly title: string
  /** The operation's name, such as a command type. */
  readonly op: string
  readonly summary: string
  /** The document. */
  readonly target?: string
  readonly format?: string
  readonly beforeRevision?: number
  readonly afterRevision?: number
  readonly operationId?: string
  /** ISO 8601. */
  readonly at: string
  readonly durationMs?: number
  readonly detail?: string
  /** The tab that it concerned. */
  readonly location?: string
  readonly revealCommand?: unknown
}

/** The active id while the start page shows. */
export const HOME = 'home'

/** What the message line says: a text of ours, or somebody else's words. */
export type Message =
  | { readonly key: AppText; readonly parameters?: Readonly<Record<string, string | number>> }
  | { readonly text: string }

export type Panel =
  | 'about'
  | 'settings'
  | 'services'
  | 'templates'
  | 'activity'
  // On phones: the document's menu, its editor's commands, its find, the format of its text.
  | 'more'
  | 'textFormat'
  | 'ribbon'
  | 'find'

/** What the page shows. Replace lists and records instead of changing them inside. */
export interface WorkspaceState {
  /** In the order of the strip. Each tab is reactive by itself. */
  tabs: readonly DocumentTab[]
  /** Of a tab, or `HOME`. */
  activeId: string
  /** The recent list, as the draft store holds it. */
  records: readonly DraftRecord[]
  /** Unsaved work that a crash left behind and that isn't in the recent list. */
  keptWork: readonly RecoveryRecord[]
  /** Ids of records whose documents have such work, and when it was kept: it is offered when they are opened. */
  recordsWithKeptWork: ReadonlyMap<string, number>
  /** A document is being opened: what is done at the moment, in words. */
  opening: boolean
  progress: AppText | undefined
  /** A file operation runs, and no other begins. Calling it off leaves the work unsaved. */
  operation: AbortController | undefined
  message: Message | undefined
  settings: AppSettings
  /** Phones and narrow windows. */
  phone: boolean
  /** Panels and dialogs that are open. */
  panels: ReadonlySet<Panel>
  activity: readonly ActivityEntry[]
  /** When a connected application last asked for something; ISO 8601. */
  lastRequest: string | undefined
}

/** What the workspace holds for an open document besides its record. */
export interface TabWork {
  /** The mounted component's exposed interface. */
  exposed?: unknown
  /** Whether connected applications were told that the document can only be read. */
  boundReadonly?: boolean
  stopFollowing?: () => void
  timer?: ReturnType<typeof setTimeout>
  saving?: Promise<void>
  /** Another change came while the draft was being written. */
  saveAgain?: boolean
  /** Names the content of the draft that was written last. */
  draftEtag?: string | undefined
  /** What was said when there was no room for the draft. */
  fullMessage?: Message | undefined
  /** What the draft holds of comments that weren't sent, as JSON, and when it gets the next ones. */
  keptComments?: string | undefined
  commentTimer?: ReturnType<typeof setTimeout> | undefined
  /** Those of a draft that was opened, until its editor has them. */
  toRestore?: readonly unknown[] | undefined
  /** Its closing waits for a file or an answer: who asks for it again says nothing new. */
  isClosing?: boolean
  /** It is saved as soon as it has loaded. */
  isSaveWaiting?: boolean
  /** Lets other windows open the draft. */
  releaseDraft?: () => void
}

/** Everything that the workspace's operations work on. The operations stand in files of their own. */
export interface Workspace extends WorkspaceFormats {
  readonly platform: Platform
  readonly dialogs: typeof editorDialogs
  readonly state: WorkspaceState
  readonly work: Map<string, TabWork>
  readonly writer: OrderedDraftWriter
  /** Drafts that were deleted on this page: late writes for them are dropped. */
  readonly deleted: Set<string>
  /** The file that an editor has made, on its way. */
  delivery?: Promise<void> | undefined
  /** There from the first opened document on. */
  loans?: EditorLoans
  /** Ends when the start page knows the recent list and what crashes have left. */
  listing?: Promise<void>
}

export interface WorkspaceOptions {
  readonly platform?: Platform
  /** In place of the suite's editors. */
  readonly loaders?: ContributionLoaders
  readonly dialogs?: typeof editorDialogs
}

export function createWorkspace(options: WorkspaceOptions = {}): Workspace {
  const platform = options.platform ?? detectPlatform()
  const registry = new UiArtifactFormatRegistry()
  registry.harness.setExecutionIdentityProvider(createLocalIdentityProvider(registry.engine))
  return {
    platform,
    appFormats: createFormatTable(platform),
    loaders: options.loaders ?? formatContributionLoaders(platform),
    loading: new Map(),
    registry,
    dialogs: options.dialogs ?? editorDialogs,
    state: shallowReactive<WorkspaceState>({
      tabs: [],
      activeId: HOME,
      records: [],
      keptWork: [],
      recordsWithKeptWork: new Map(),
      opening: false,
      progress: undefined,
      operation: undefined,
      message: undefined,
      settings: readAppSettings(),
      phone: false,
      panels: new Set(),
      activity: [],
      lastRequest: undefined,
    }),
    work: new Map(),
    writer: new OrderedDraftWriter(),
    deleted: new Set(),
  }
}

const workspaceKey: InjectionKey<Workspace> = Symbol('workspace')
export { workspaceKey }

export function useWorkspace(): Workspace {
  const workspace = inject(workspaceKey)
  if (!workspace) throw new Error('This component belongs inside WorkspaceRoot.')
  return workspace
}

export function formatRow(workspace: Workspace, format: AppFormat): AppFormatEntry {
  return workspace.appFormats.find((row) => row.format === format)!
}

/** Whether people can write in a document, and not only read it. */
export function isEditable(workspace: Workspace, { format, source }: Pick<DocumentTab, 'format' | 'source'>): boolean {
  return formatRow(workspace, format).editable && workspace.registry.get(format)?.canEdit?.(source) !== false
}

export function findTab(workspace: Workspace, id: string): DocumentTab | undefined {
  return workspace.state.tabs.find((tab) => tab.id === id)
}

export function activeTab(workspace: Workspace): DocumentTab | undefined {
  return findTab(workspace, workspace.state.activeId)
}

export function workOf(workspace: Workspace, tab: DocumentTab): TabWork {
  let work = workspace.work.get(tab.id)
  if (!work) workspace.work.set(tab.id, (work = {}))
  return work
}

/** Revisions as they are stored and compared. */
export function revisionOf(editor: EditorAdapter | undefined): string | undefined {
  return editor && String(editor.getState().revision)
}

export function showPanel(workspace: Workspace, panel: Panel, open: boolean): void {
  const panels = new Set(workspace.state.panels)
  if (open) panels.add(panel)
  else panels.delete(panel)
  workspace.state.panels = panels
}

/**
 * Tells the person what went wrong. What they called off themselves isn't worth a word. Why a file wasn't opened stands
 * above whichever document is shown, so that it needs the file's name.
 */
export function reportError(workspace: Workspace, error: unknown, openedName?: string): void {
  if (isCancellation(error)) return
  if (error instanceof AppFailure) {
    workspace.state.message = { key: error.key, parameters: error.parameters }
    return
  }
  // A refusal with a code is an answer, not a fault of the page.
  const isRefusal = error instanceof Error && typeof (error as { readonly code?: unknown }).code === 'string'
  if (isRefusal) console.warn(error)
  else console.error(error)
  const { state } = workspace
  const i18n = createAppI18n(state.settings)
  const text = failureText(i18n, error)
  const told = openedName !== undefined && isRefusal ? `${openedName}: ${text}` : text
  const message: Message = error instanceof Error && text ? { text: told } : { key: 'error.unknown' }
  state.message = message
  if (text !== i18n.t('failure.offline')) return
  const takeBack = () => void (state.message === message && (state.message = undefined))
  addEventListener('online', takeBack, { once: true })
}

const catalogs = /* @__PURE__ */ defineTexts(appTexts)

export function createAppI18n({ language }: AppSettings): EditorI18n {
  const tag = language === 'system' ? navigator.language : language
  return createEditorI18n({ locale: tag.toLowerCase().startsWith('zh') ? 'zh-CN' : 'en-US', catalogs })
}

/** A text of ours in the language of the settings, for questions asked outside components. */
export function textOf(
  workspace: Workspace,
  key: AppText,
  parameters?: Readonly<Record<string, string | number>>,
): string {
  return createAppI18n(workspace.state.settings).t(key, parameters)
}

/**
 * Runs one file operation: none begins while another runs or a document is being opened. Failures are reported. The
 * person can call it off by `signal`.
 */
export async function runFileOperation(
  workspace: Workspace,
  work: (signal: AbortSignal) => Promise<void>,
): Promise<void> {
  if (workspace.state.operation) return
  const { state } = workspace
  const operation = new AbortController()
  state.operation = operation
  state.message = undefined
  try {
    await work(operation.signal)
  } catch (error) {
    reportError(workspace, error)
  } finally {
    if (state.operation === operation) state.operation = undefined
  }
}

declare global {
  interface PageTexts extends TextsOf<typeof catalogs> {}
}
