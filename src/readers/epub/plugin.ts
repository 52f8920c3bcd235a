/*
 * Describes the EPUB format and opens a file as a session without any display. The bytes are read
 * once, parsed into a book, and kept beside it for export. Cancelling is checked before the read
 * and then left to the loading of the book.
 */
import {
  throwIfEditorTaskAborted,
  type ArtifactFormatManifest,
  type ArtifactPlugin,
  type OpenArtifact,
} from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { loadEpubBook, type EpubBook } from './book/book'

export const EPUB_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'epub',
  label: 'EPUB',
  extensions: ['epub'],
  mimeTypes: ['application/epub+zip'],
  capabilities: { edit: false, search: true, clipboard: true },
}

export interface EpubArtifactSession extends OpenArtifact {
  getBook(): EpubBook
}

/**
 * One object serves all sessions, as a book's state never changes; for the same reason `subscribe`
 * never calls its listener.
 */
const unchanging = { revision: 0, dirty: false, readonly: true } as const

/** Opens books without a reader on screen. */
export const epubFormatPlugin: ArtifactPlugin = {
  manifest: EPUB_FORMAT_MANIFEST,
  async open({ source, artifactId, fileName }, context): Promise<EpubArtifactSession> {
    if (source === undefined || source === null) throw new TypeError('An EPUB file is required.')
    const { signal } = context as { readonly signal?: AbortSignal }
    throwIfEditorTaskAborted(signal)
    const bytes = await readSourceBytes(source as Blob)
    const book = await loadEpubBook(bytes, signal ? { signal } : {})
    let isClosed = false
    // An empty identifier counts as none, so such a book without an id or file name gets a random
    // one.
    return {
      format: 'epub',
      artifactId: artifactId ?? fileName ?? (book.metadata.identifier || crypto.randomUUID()),
      capabilities: { search: true, clipboard: true },
      getState: () => unchanging,
      subscribe: () => () => {},
      getBook: () => book,
      async export({ format } = {}) {
        if (isClosed) throw new Error('The EPUB session is closed.')
        if (format && format !== 'epub') throw new Error('EPUB conversion is not supported.')
        // Gives back the bytes as they were read, not a newly written book.
        return new Blob([bytes as BlobPart], { type: 'application/epub+zip' })
      },
      close() {
        // Closing again does nothing, so the archive is closed only once.
        if (isClosed) return
        isClosed = true
        book.archive.close()
      },
    }
  },
}
