/*
 * Describes the text format and opens text sources as sessions without a screen. Opening checks
 * the source, its size and the abort signal, then wraps a text buffer in an object that guards it:
 * changes need an open, writable session, and export needs an open one. Revision, dirty state and
 * undo history stay in the buffer.
 */
import {
  throwIfEditorTaskAborted,
  type ArtifactFormatManifest,
  type ArtifactPlugin,
  type OpenArtifact,
} from '@/core/artifacts'
import { createTextBuffer, DEFAULT_EDITING_BUDGET, type TextSource } from './text-buffer'
import { isTextFormat, TEXT_EXTENSIONS } from './text-files'

export const TEXT_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'text',
  label: 'Text / source code',
  extensions: TEXT_EXTENSIONS,
  mimeTypes: [
    'text/plain',
    'text/x-java-source',
    'text/javascript',
    'application/javascript',
    'application/json',
    'application/xml',
    'text/xml',
    'text/html',
    'text/css',
    'text/x-python',
    'text/x-shellscript',
    'application/yaml',
    'text/yaml',
  ],
  capabilities: { edit: true, 'undo-redo': true, search: true, clipboard: true },
}

/** Too large to be edited: such a file is read by pages. */
export function isLargeTextSource(source: unknown): boolean {
  // A source of exactly the budget can still be edited. Only blobs and bytes are measured;
  // anything else, a string included, counts as not large.
  if (source instanceof Blob) return source.size > DEFAULT_EDITING_BUDGET
  const isBytes = source instanceof ArrayBuffer || ArrayBuffer.isView(source)
  return isBytes && source.byteLength > DEFAULT_EDITING_BUDGET
}

/** Opens a text file without a screen. */
export const textFormatPlugin: ArtifactPlugin = {
  manifest: TEXT_FORMAT_MANIFEST,
  async open({ source, fileName, artifactId, access }, context) {
    if (source === undefined) throw new Error('A text file is required.')
    const { signal } = context as { readonly signal?: AbortSignal }
    throwIfEditorTaskAborted(signal)
    // A blob tells its size without being read, so one that is too large is refused before any of
    // it is loaded.
    if (source instanceof Blob && source.size > DEFAULT_EDITING_BUDGET) {
      throw new RangeError('Use readTextPage or the paged viewer for large files.')
    }
    // The id falls back from the given one to the file name, then to a random one.
    return openSession(source, artifactId ?? fileName ?? crypto.randomUUID(), access === 'read', signal)
  },
}

interface TextArtifact extends OpenArtifact {
  getText(): string
  setText(text: string): void
}

async function openSession(
  source: TextSource,
  artifactId: string,
  readonly: boolean,
  signal?: AbortSignal,
): Promise<TextArtifact> {
  const buffer = await createTextBuffer(source, { signal })
  buffer.setReadonly(readonly)
  let isClosed = false
  const assertOpen = () => {
    if (isClosed) throw new Error('The text session is closed.')
  }
  const assertWritable = () => {
    // Being closed is tested first, so a closed read-only session reports that it is closed.
    assertOpen()
    if (readonly) throw new Error('The text session is read-only.')
  }
  const getState = () => ({ revision: buffer.getRevision(), dirty: buffer.isDirty(), readonly })
  return {
    format: 'text',
    artifactId,
    capabilities: { ...TEXT_FORMAT_MANIFEST.capabilities, edit: !readonly },
    getState,
    getText: () => buffer.getText(),
    // Listeners get a fresh snapshot with each notice, so they need not call getState themselves.
    subscribe: (listener) => buffer.subscribe(() => listener(getState())),
    setText(text) {
      assertWritable()
      // Setting the text that is already there never reaches the buffer, so it cannot count as a
      // change.
      if (text !== buffer.getText()) buffer.setText(text)
    },
    undo() {
      assertWritable()
      return buffer.undo()
    },
    redo() {
      assertWritable()
      return buffer.redo()
    },
    async export({ format, signal: exportSignal } = {}) {
      assertOpen()
      if (!isTextFormat(format)) throw new Error('Text conversion is not supported.')
      return buffer.exportFile(format, { signal: exportSignal })
    },
    close() {
      // Closing twice is allowed; the buffer is closed once.
      if (isClosed) return
      isClosed = true
      buffer.close()
    },
  }
}
