import type { AiCommandInput, AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { DownloadProgress } from '@/core/host'
import type { DocumentVersion, RecoveryStore, VersionAdapter } from '@/core/recovery'
import type { FontResolver } from '@/text/fonts'
import type { EditorLocaleProps, RibbonMode } from '@/ui/base'
import type { HostRibbon } from '@/ui/ribbon'
import type { EditorCommandRegistry } from '@/ui/tools'
import type { RecoveryUse } from '@/ui/versions'
import type { DocumentAuthor } from './author'

/** What every editor takes from its host; `documentDefaults` stand in for what isn't given. */
export interface DocumentProps extends EditorLocaleProps, HostRibbon {
  /** Title, and name of saved files. */
  fileName?: string
  /** Names the document for recovery and versions; the file name unless given. */
  documentId?: string
  /** What is given to open is in no file yet: it counts as unsaved work. */
  isUnsaved?: boolean
  readonly?: boolean
  currentUser?: Partial<DocumentAuthor>

  /** The versions that the host keeps. */
  versionAdapter?: VersionAdapter
  /** False switches recovery off; without a store of the host's own, the browser's database is used. */
  recoveryStore?: Pick<RecoveryStore, 'put' | 'get' | 'delete' | 'prune'> | boolean
  /** Keeps a snapshot of unsaved work in the browser. "offered" only offers what was kept before. */
  recoveryEnabled?: RecoveryUse
  recoveryDebounceMs?: number
  recoveryMaxAgeMs?: number
  recoveryMaxBytes?: number

  /** "compact" without a title bar of its own: undoing and what else stands there moves beside the tabs. */
  headerMode?: string
  /** Whether the title bar has a button for saving. */
  titlebarSave?: boolean
  /** Stands for the format in the title bar, such as "W". */
  appMark?: string
  /** False leaves right clicks in the document to the host, and takes away the title bar. */
  menus?: boolean
  ribbon?: boolean
  /** False leaves out the other file formats. */
  fileExports?: boolean
  fileSaveAs?: boolean
  /** "mobile" for commands in a column, in reach of a thumb. */
  ribbonMode?: RibbonMode
  /** False leaves only the document, without title bar actions and status bar. */
  chrome?: boolean
  statusBar?: boolean
  search?: boolean
  /** Commands can be found by typing, with Ctrl+Shift+P. */
  commands?: boolean
  /** Shared between editors; each has its own unless given. */
  commandRegistry?: EditorCommandRegistry

  fontResolver?: FontResolver
  kernelModuleUrl?: string

  /** What the workspace lends connected applications for their answers. */
  aiOptions?: AiResourceOptions
  /** Where connected applications keep what they carry between documents. */
  aiContentTransfer?: AiContentTransferStore
  /** Shows what connected applications read. */
  aiAutoScroll?: boolean
  /** `aiAction` is asked for each change of a connected application before any is made. */
  permissions?: { readonly aiAction?: (command: AiCommandInput, context: unknown) => boolean | Promise<boolean> }
  /** Reads files for connected applications, by paths that only the host understands. */
  resolveAiResource?: (...request: never[]) => unknown
}

/** For `withDefaults`: Vue gives absent booleans as false. */
export const documentDefaults = {
  recoveryStore: undefined,
  recoveryEnabled: true,
  ribbon: true,
  fileExports: true,
  fileSaveAs: true,
  menus: true,
  titlebarSave: true,
  chrome: true,
  statusBar: true,
  search: true,
  aiAutoScroll: true,
} as const

/** What every editor tells its host. */
export interface DocumentEvents {
  ready: [editor: object]
  error: [error: Error]
  /** How much of an address has come. */
  progress: [progress: DownloadProgress]
  /** The file, where the editor gives it to its host. */
  saved: [file?: Blob]
  /** Somebody wants a new document; of that name, if one is given. */
  newFile: [fileName?: string]
  recoveryRestored: []
  versionSaved: [version: DocumentVersion]
  versionRestored: [version: DocumentVersion]
  /** A version is wanted as a document of its own. */
  versionOpenCopy: [version: DocumentVersion | undefined, copy: Blob]
}

export type DocumentEmit = <Name extends keyof DocumentEvents>(name: Name, ...payload: DocumentEvents[Name]) => void

/** What the host lends connected applications, in one record. */
export function aiResourceOptions({
  aiOptions,
  permissions,
  resolveAiResource,
}: Pick<DocumentProps, 'aiOptions' | 'permissions' | 'resolveAiResource'>): AiResourceOptions {
  return {
    ...(permissions?.aiAction && { permission: permissions.aiAction }),
    ...(resolveAiResource && { resolveResource: resolveAiResource }),
    ...aiOptions,
  }
}
