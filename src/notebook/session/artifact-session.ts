/*
 * Lets a host open, change and export a notebook without showing it. Both entries of the plugin
 * lead to one function that makes or reads a kernel session and wraps it. Documents cross that
 * wrapper as deep copies, so a host can alter the live notebook only through an update. Once
 * closed, reading, changing and exporting fail, while the state can still be asked for.
 */
import {
  type ArtifactFormatManifest,
  type ArtifactOpenRequest,
  type ArtifactPlugin,
  type OpenArtifact,
  throwIfEditorTaskAborted,
} from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { createNotebook, NOTEBOOK_MIME_TYPE, type NotebookDocument, XOURNAL_MIME_TYPE } from '../model'
import { NotesKernelSession } from './kernel-session'

/**
 * PDF export is offered for the format, but the sessions made here switch it off because it needs
 * a surface.
 */
export const NOTES_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'notes',
  label: 'Notebook',
  extensions: ['vornpad', 'xopp', 'xoj'],
  mimeTypes: [NOTEBOOK_MIME_TYPE, XOURNAL_MIME_TYPE, 'application/x-xojpp'],
  capabilities: { edit: true, 'undo-redo': true, 'pdf-export': true },
}

/** The format that a file's name asks for; the notebook's own where it tells nothing. */
export const notebookFormatOf = (fileName = ''): string => {
  // Only the last extension counts, in any case of letters: Trip.XOPP gives xopp, while Trip.txt
  // gives vornpad.
  const extension = /\.([^.]+)$/.exec(fileName)?.[1]?.toLowerCase()
  return extension === 'xopp' || extension === 'xoj' ? extension : 'vornpad'
}

export interface NotesArtifactSession extends OpenArtifact {
  /** A copy, which the caller may change without any effect here. */
  getNotebook(): NotebookDocument
  /** The function changes the copy that it gets, or gives another notebook. Tells whether anything is different. */
  update(change: (notebook: NotebookDocument) => NotebookDocument | void): boolean
}

/** A notebook that is open without a page to look at. */
export function createNotesArtifactSession(
  session: NotesKernelSession,
  { access, artifactId = crypto.randomUUID(), fileName }: ArtifactOpenRequest,
): NotesArtifactSession {
  const isReadonly = access === 'read'
  session.setReadonly(isReadonly)
  let isClosed = false
  // Each call that touches the document goes through here, so that none reaches a closed session.
  const live = () => {
    if (isClosed) throw new Error('The notebook session is closed.')
    return session
  }
  const getState = () => ({ revision: session.getRevision(), dirty: session.isDirty(), readonly: isReadonly })
  return {
    format: 'notes',
    artifactId,
    capabilities: { ...NOTES_FORMAT_MANIFEST.capabilities, edit: !isReadonly, 'pdf-export': false },
    getState,
    subscribe: (listener) => session.subscribe(() => listener(getState())),
    getNotebook: () => structuredClone(live().document),
    update: (change) =>
      live().commit((notebook) => {
        const copy = structuredClone(notebook)
        // A function that returns nothing has changed the copy in place.
        return change(copy) ?? copy
      }),
    undo: () => live().undo(),
    redo: () => live().redo(),
    // Being async, it rejects rather than throws, also when the session is closed.
    async export({ format = notebookFormatOf(fileName), signal } = {}) {
      const notebook = live()
      if (format === 'notes' || format === 'vornpad') return notebook.exportNotebook(signal)
      if (format === 'xopp' || format === 'xoj') return notebook.exportXopp(signal)
      throw new Error(`Notebook export to ${format} requires a graphical surface.`)
    },
    close() {
      isClosed = true
      session.close()
    },
  }
}

/**
 * Other extensions stay in the title: Plans.xopp remains as it is.
 */
const titleOf = (fileName?: string) => fileName?.replace(/\.vornpad$/i, '')

/**
 * The signal is checked again after loading, since it may be aborted meanwhile. Without a source a
 * new notebook is made, and only then does the title matter.
 */
async function openSession(request: ArtifactOpenRequest, signal: AbortSignal | undefined, title?: string) {
  throwIfEditorTaskAborted(signal)
  const { source, fileName } = request
  const session =
    source === undefined || source === null
      ? await NotesKernelSession.create(createNotebook(title, true))
      : await NotesKernelSession.open(await readSourceBytes(source as Blob), fileName)
  try {
    throwIfEditorTaskAborted(signal)
    return createNotesArtifactSession(session, request)
  } catch (error) {
    // Nobody else holds the session yet, so it has to be closed here.
    session.close()
    throw error
  }
}

export const NOTES_ARTIFACT_PLUGIN: ArtifactPlugin = {
  manifest: NOTES_FORMAT_MANIFEST,
  create: (request, context) =>
    openSession(
      request,
      (context as { readonly signal?: AbortSignal }).signal,
      titleOf(request.fileName as string | undefined),
    ),
  open: (request, context) => openSession(request, (context as { readonly signal?: AbortSignal }).signal),
}
