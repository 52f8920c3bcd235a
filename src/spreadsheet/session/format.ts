/*
 * Wraps an open workbook session as an artifact that a host can drive without a screen, and
 * supplies the plugins that make such artifacts from workbook files and from JMP data tables. A
 * plugin turns its request into stored state or bytes, opens a session from that and hands it to
 * createWorkbookArtifact, whose methods share that one session and the AI layer built on it.
 * Giving the table's own bytes along is what makes the result a read-only JMP artifact. The
 * artifact has to be closed at the end, since close releases both the AI layer and the session.
 */
import type { ArtifactFormatManifest, ArtifactPlugin, OpenArtifact } from '@/core/artifacts'
import { ArtifactConversionError, executeWithoutScreen } from '@/core/artifacts'
import type { AiResourceOptions } from '@/core/ai'
import { readSourceBytes } from '@/core/host'
import { OpenXmlPackage } from '@/ooxml'
import { createSpreadsheetAi } from './ai'
import { XLSM_MIME_TYPE, XLSX_MIME_TYPE, XLTM_MIME_TYPE, XLTX_MIME_TYPE } from './file-kinds'
import { isJmpTable, JMP_FILES, JMP_MIME_TYPE } from './older-files'
import { createDefaultWorkbookState, type WorkbookSelection, type WorkbookState } from './model'
import { openWorkbookSession, openWorkbookSessionFromState, type OpenWorkbookOptions } from './opening'
import type { XlsxKernelSession } from './session'

export const XLSX_FORMAT: ArtifactFormatManifest = {
  id: 'xlsx',
  label: 'Excel workbook',
  extensions: ['xlsx', 'xlsm', 'xltx', 'xltm'],
  mimeTypes: [XLSX_MIME_TYPE, XLSM_MIME_TYPE, XLTX_MIME_TYPE, XLTM_MIME_TYPE],
  capabilities: {
    edit: true,
    'undo-redo': true,
    comments: true,
    'version-history': true,
    search: true,
    clipboard: true,
    'ai-read': true,
    'ai-write': true,
  },
}

/** Data tables of another program, which are only read. */
export const JMP_FORMAT: ArtifactFormatManifest = {
  id: 'jmp',
  label: 'JMP data table',
  extensions: JMP_FILES.extensions,
  mimeTypes: JMP_FILES.mimeTypes,
  capabilities: { search: true, clipboard: true, 'ai-read': true },
}

/** What a workbook session is opened with beside its file. */
export interface WorkbookArtifactInput {
  readonly fileName?: string
  readonly artifactId?: string
  /**
   * Only the exact value 'read' has an effect; with any other value, or none, a workbook stays
   * editable.
   */
  readonly access?: unknown
  /** What an earlier session's `serializeState` gave; it replaces the file's content. */
  readonly sessionState?: unknown
}

/** An open workbook without a screen. */
export interface WorkbookArtifact extends OpenArtifact {
  serializeState(): unknown
}

/** The type of a workbook's package: those with macros have their own. */
export const workbookMimeType = ({ fileFormat }: WorkbookState): string =>
  fileFormat === 'xlsm' ? XLSM_MIME_TYPE : XLSX_MIME_TYPE

/** The session owns the workbook session from now on. A data table is given with its own bytes, which it exports. */
export function createWorkbookArtifact(
  session: XlsxKernelSession,
  { fileName, artifactId, access }: WorkbookArtifactInput = {},
  resourceOptions?: AiResourceOptions,
  table?: Uint8Array,
): WorkbookArtifact {
  const { id: format, capabilities } = table ? JMP_FORMAT : XLSX_FORMAT
  // A data table is locked whatever access says. The answer is settled here once and holds for the
  // artifact's whole life.
  const readonly = access === 'read' || table !== undefined
  const ai = createSpreadsheetAi(session, { format, isReadOnly: () => readonly, resourceOptions })
  // There is no mark for saved work: a workbook at revision 0 is clean and one at revision 3 is
  // dirty. A data table never counts as dirty.
  const getState = () => {
    const revision = session.getRevision()
    return { revision, dirty: !table && revision > 0, readonly }
  }
  // The id falls back to the file name, then to the format and the clock, so it stays the same
  // between openings only if the caller gives one of the first two. When read-only, the two false
  // flags must follow the spread to win over the manifest's, and undo and redo are left out
  // altogether.
  return {
    format,
    artifactId: artifactId ?? fileName ?? `${format}-${Date.now().toString(36)}`,
    capabilities: readonly ? { ...capabilities, edit: false, 'ai-write': false } : capabilities,
    supportsExecutionIdentity: true,
    getState,
    getCommandManifest: () => ai.getCommandManifest(),
    // Listeners get a state worked out anew at each notice, in place of whatever the session
    // passes.
    subscribe: (listener) => session.subscribe(() => listener(getState())),
    execute: (request, options) => executeWithoutScreen(request, options, session, ai),
    ...(readonly ? {} : { undo: () => session.undo(), redo: () => session.redo() }),
    // The result can come back as sessionState. The revision isn't part of it.
    serializeState() {
      const { workbook, selection } = session.getSnapshot()
      // The cells are a view, which JSON turns into a plain record.
      return JSON.parse(JSON.stringify({ workbook, selection }))
    },
    // The wanted format is compared with the format id after trimming and lower-casing: ' XLSX '
    // passes, while 'csv' throws. So does 'xlsm', even for a workbook with macros, which is
    // exported by naming 'xlsx' or nothing.
    async export(options = {}) {
      const requested = options.format?.trim().toLowerCase()
      if (requested && requested !== format) {
        throw new ArtifactConversionError(
          'conversion-unsupported',
          `The ${format.toUpperCase()} session exports only its native format; convert through a registered ${format}-to-${requested} converter instead.`,
        )
      }
      // This has to come before the workbook export, or a data table would leave as an XLSX
      // package.
      if (table) return new Blob([table as BlobPart], { type: JMP_MIME_TYPE })
      return new Blob([await session.exportXlsx()], { type: workbookMimeType(session.getSnapshot().workbook) })
    },
    close() {
      // The AI layer works on the session, so it is closed while the session still exists.
      ai.close()
      session.dispose()
    },
  }
}

interface StoredSession {
  readonly workbook: WorkbookState
  readonly selection?: WorkbookSelection
}

/**
 * A shallow test: workbook must be an object and not null, which typeof alone would let through.
 * Anything else gives undefined, so that callers fall back to a new workbook or to the source.
 */
function storedSession(value: unknown): StoredSession | undefined {
  const record = value as Partial<StoredSession> | undefined
  return typeof record?.workbook === 'object' && record.workbook ? (record as StoredSession) : undefined
}

/** Opens workbooks without a screen. */
export function createXlsxArtifactPlugin(editing: OpenWorkbookOptions = {}): ArtifactPlugin {
  const openStored = async ({ workbook, selection }: StoredSession) => {
    const session = await openWorkbookSessionFromState(workbook, editing)
    if (selection) session.select(selection)
    return session
  }
  return {
    manifest: XLSX_FORMAT,
    // Goes by the content, not by the file name or MIME type. Loading happens inside the try, so a
    // source that can't be fetched gives false as well.
    async canOpen({ source }) {
      if (source === undefined) return false
      try {
        const file = new OpenXmlPackage(await sourceBytes(source))
        // Some programs give the main part another name.
        return (
          file.get('xl/workbook.xml') !== undefined || /spreadsheet|excel/.test(file.contentType(file.mainPart ?? ''))
        )
      } catch {
        // Whatever can't be read is no workbook.
        return false
      }
    },
    async create(request, context) {
      const name = typeof request.fileName === 'string' ? request.fileName : 'workbook'
      // Stored state wins over a new workbook, and the name above serves only the latter.
      const session = await openStored(
        storedSession(request.sessionState) ?? { workbook: createDefaultWorkbookState(name) },
      )
      return createWorkbookArtifact(session, request, aiOptionsOf(context))
    },
    async open(request, context) {
      // With usable stored state the source is neither needed nor read. State without a workbook
      // counts as absent, and then the source is required.
      const stored = storedSession(request.sessionState)
      if (!stored && request.source === undefined) throw new TypeError('XLSX source is required.')
      const open = async () => {
        const bytes = await sourceBytes(request.source!)
        const { fileName } = request
        // Bare bytes carry no name, so a known one travels to the opening code in a File.
        const source = fileName ? new File([bytes as BlobPart], fileName) : bytes
        return openWorkbookSession(source, editing)
      }
      const session = await (stored ? openStored(stored) : open())
      return createWorkbookArtifact(session, request, aiOptionsOf(context))
    },
  }
}

/** Opens data tables without a screen. */
export function createJmpArtifactPlugin(): ArtifactPlugin {
  return {
    manifest: JMP_FORMAT,
    canOpen: async ({ source }) => source !== undefined && isJmpTable(await sourceBytes(source)),
    async open(request, context) {
      if (request.source === undefined) throw new TypeError('JMP source is required.')
      const bytes = await sourceBytes(request.source)
      if (!isJmpTable(bytes)) throw new TypeError('The source is not a jmp file.')
      // The same bytes open the session and go along as the table, which makes the artifact
      // read-only and is what it exports later.
      return createWorkbookArtifact(await openWorkbookSession(bytes), request, aiOptionsOf(context), bytes)
    },
  }
}

const aiOptionsOf = (context: unknown) =>
  (context as { services?: { aiResourceOptions?: AiResourceOptions } } | undefined)?.services?.aiResourceOptions

/** The bytes of an artifact's source; a text is an address. */
async function sourceBytes(source: Blob | ArrayBuffer | Uint8Array | string): Promise<Uint8Array> {
  if (typeof source !== 'string') return readSourceBytes(source)
  const response = await fetch(source)
  // fetch resolves for answers such as 404 too, so the status has to be checked before the body is
  // taken for a file.
  if (!response.ok) throw new Error(`Unable to load artifact source: ${response.status}.`)
  return new Uint8Array(await response.arrayBuffer())
}
