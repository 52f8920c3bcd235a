/*
 * Makes Markdown documents available as artifacts without a mounted editor. The plugin reads a
 * source into text, createMarkdownArtifactSession builds a session from it or from a saved state,
 * and artifactSessionOf wraps that session and its AI service in the interface that hosts use.
 * State, undo, export and commands thus work on one and the same session, which lives until close
 * disposes it. An abort signal from the host is checked before and after the source is read.
 */
import {
  ArtifactConversionError,
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
  type ArtifactCreateRequest,
  type ArtifactFormatManifest,
  type ArtifactOpenRequest,
  type ArtifactPlugin,
  type ExecuteRequest,
  type ExecuteResult,
  type OpenArtifact,
} from '@/core/artifacts'
import { MarkdownAiCommandService, type MarkdownAiOptions } from './ai/service'
import type { MarkdownSelection } from './model'
import { MarkdownEditorSession, type MarkdownSessionOptions } from './session/session'
import { readMarkdownSource } from './session/source'

export const markdownMimeType = 'text/markdown;charset=utf-8'

export const MARKDOWN_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'markdown',
  label: 'Markdown document',
  extensions: ['md', 'markdown'],
  mimeTypes: ['text/markdown', 'text/x-markdown'],
  capabilities: { edit: true, 'undo-redo': true, search: true, clipboard: true, 'ai-read': true, 'ai-write': true },
}

/**
 * One object configures both the session and the AI service; both receive it whole.
 */
export interface MarkdownPluginOptions extends MarkdownSessionOptions, MarkdownAiOptions {}

/** What a session keeps of itself for a clone or a reload; the history isn't part of it. */
export interface MarkdownSessionState {
  readonly content: string
  readonly selection: MarkdownSelection
}

export interface MarkdownArtifactSession extends OpenArtifact {
  serializeState(): MarkdownSessionState
}

/** Opens Markdown without any editor on screen. */
export function createMarkdownArtifactPlugin(options: MarkdownPluginOptions = {}): ArtifactPlugin {
  // The signal belongs to a single call, so it goes into a copy and the options shared by later
  // calls stay as they are.
  const withSignal = (context: object): MarkdownPluginOptions => {
    const { signal } = context as { readonly signal?: AbortSignal }
    return signal ? { ...options, signal } : options
  }
  return {
    manifest: MARKDOWN_FORMAT_MANIFEST,
    canOpen: looksLikeMarkdown,
    create: (request, context) => createMarkdownArtifactSession(request, '', withSignal(context)),
    async open(request, context) {
      const { source } = request
      // An empty string is a valid source and passes; only undefined and null are turned away.
      if (source === undefined || source === null) throw new TypeError('Markdown source is required.')
      const settings = withSignal(context)
      throwIfEditorTaskAborted(settings.signal)
      // The text is split from what else the reader found out about the file. That remainder goes
      // to the session, which needs it to export an unchanged document with its original bytes.
      const { text, ...file } = await withEditorTaskAbort(readMarkdownSource(source), settings.signal)
      return createMarkdownArtifactSession(request, text, { ...settings, file })
    },
  }
}

/** Decides for files that no extension names: a text, and neither a PDF nor a web page. */
async function looksLikeMarkdown({ source }: ArtifactOpenRequest): Promise<boolean> {
  // Bytes that can't be read as a text mean no, not an error, so the host can go on asking other
  // plugins.
  try {
    const text = typeof source === 'string' ? source : await readStrictly(source)
    // oxlint-disable-next-line no-control-regex -- these characters tell a text from other data
    return !!text && !/^(?:%PDF-|\s*<(?:!doctype\s+)?html\b)/i.test(text) && !/[\0-\x08\x0b\x0c\x0e-\x1f]/.test(text)
  } catch {
    return false
  }
}

async function readStrictly(source: ArtifactOpenRequest['source']): Promise<string> {
  const bytes = source instanceof Blob ? await source.arrayBuffer() : (source as ArrayBuffer | Uint8Array)
  // The fatal option makes wrong bytes throw; by default they would turn into replacement
  // characters and any binary file could look like a text.
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
}

export async function createMarkdownArtifactSession(
  request: ArtifactOpenRequest | ArtifactCreateRequest,
  content: string,
  options: MarkdownPluginOptions,
): Promise<MarkdownArtifactSession> {
  // Needed again after reading, which may have taken a while, and for create, which comes here
  // without any check.
  throwIfEditorTaskAborted(options.signal)
  const { artifactId, access, sessionState } = request as ArtifactOpenRequest
  // The state comes from outside with no known shape, so anything but an object counts as an empty
  // one, and its content is taken only if it is a string. An empty string is kept too: a document
  // that was cleared doesn't get its source back.
  const state = (
    typeof sessionState === 'object' && sessionState !== null ? sessionState : {}
  ) as Partial<MarkdownSessionState>
  const session = new MarkdownEditorSession({
    ...options,
    content: typeof state.content === 'string' ? state.content : content,
    ...(artifactId !== undefined && { documentId: artifactId }),
    readonly: access === 'read',
  })
  if (state.selection) session.setSelection(state.selection)
  try {
    // When this fails, the caller receives no session that it could close, so it is disposed here
    // before the error goes on.
    await session.ready()
  } catch (error) {
    session.dispose()
    throw error
  }
  return artifactSessionOf(session, new MarkdownAiCommandService(session, options))
}

function artifactSessionOf(session: MarkdownEditorSession, service: MarkdownAiCommandService): MarkdownArtifactSession {
  const getState = () => {
    const { revision } = session.getDocument()
    // A session starts at revision 0, so any later revision counts as a change.
    return { revision, dirty: revision > 0, readonly: session.isReadonly() }
  }
  const execute = async ({ commands, baseRevision }: ExecuteRequest): Promise<ExecuteResult> => {
    const before = session.getDocument().revision
    // A base revision of another type is left out, and a write then fails for want of one.
    const base = typeof baseRevision === 'number' ? { baseRevision } : {}
    const result = await service.executeCommands(commands, base)
    const { revision, noop } = result as { readonly revision: number; readonly noop: boolean }
    // Whether something was written is read from the revision before and after, while noop is what
    // the service reports.
    return { result, revision, wrote: revision !== before, noop }
  }
  return {
    format: 'markdown',
    artifactId: session.documentId,
    capabilities: MARKDOWN_FORMAT_MANIFEST.capabilities,
    getState,
    getCommandManifest: () => service.getManifest(),
    // Listeners get the new state rather than the session's own event.
    subscribe: (listener) => session.subscribe(() => listener(getState())),
    execute,
    undo: () => session.undo(),
    redo: () => session.redo(),
    serializeState: () => ({ content: session.getDocument().content, selection: session.getSelection() }),
    async export({ format = 'md', signal } = {}) {
      throwIfEditorTaskAborted(signal)
      // The name is trimmed and lowercased first, so MD with spaces around it is accepted. Other
      // formats fail with an error that tells the host what they would need.
      if (!['md', 'markdown'].includes(format.trim().toLowerCase())) {
        throw new ArtifactConversionError(
          'conversion-unsupported',
          'Word and PDF conversion requires a mounted Markdown editor.',
        )
      }
      return new Blob([session.exportBytes() as BlobPart], { type: markdownMimeType })
    },
    close: () => session.dispose(),
  }
}
