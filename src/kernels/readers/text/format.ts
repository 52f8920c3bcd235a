import { KernelFailure } from '../../frame'
import type { FormatDocument } from '../format'
import { TextBuffer, type ChangeOptions } from './buffer'
import type { TextChange } from './content'
import { readPage, type PageRequest } from './page'
import { searchText } from './search'

export interface TextConfiguration extends Partial<PageRequest> {
  readonly encoding: string
  /** Largest size of the file, also after edits. */
  readonly maxBytes?: number
  /** What is opened is the UTF-8 form of a text, not a file whose encoding is to be found out. */
  readonly decodedContent?: boolean
  /** Only one page is read, and nothing edited. */
  readonly paged?: boolean
}

/** A text file being edited, a page of a large one, or just the search. */
export function textFormat(configuration: TextConfiguration): FormatDocument {
  let opened: TextBuffer | undefined
  const buffer = () => {
    if (!opened) throw new KernelFailure('InvalidState', 'No text is open.')
    return opened
  }
  const format: FormatDocument = {
    open(bytes) {
      if (configuration.paged) return readPage(bytes, configuration as PageRequest)
      const encoding = configuration.decodedContent ? undefined : configuration.encoding
      opened = new TextBuffer(bytes, encoding, configuration.maxBytes ?? Infinity)
      return opened.state()
    },
    requests: {
      text: () => ({ text: buffer().text() }),
      prefix: ({ length }: { length: number }) => ({ text: buffer().prefix(length) }),
      set: ({ text }: { text: string }) => buffer().set(text),
      changes: ({ changes, ...options }: { changes: readonly TextChange[] } & ChangeOptions) =>
        buffer().change(changes, options),
      undo: () => buffer().undo(),
      redo: () => buffer().redo(),
      readAs({ encoding }: { encoding: string }) {
        opened = buffer().readAs(encoding)
        return opened.state()
      },
      storeAs: ({ encoding }: { encoding: string }) => buffer().storeAs(encoding),
      readonly: ({ value }: { value: boolean }) => buffer().setReadonly(value),
      snapshot: () => ({ token: buffer().snapshot() }),
      encodeChunk({ token, from }: { token: number; from: number }) {
        const { bytes, ...progress } = buffer().encodeChunk(token, from)
        format.prepared = bytes
        return progress
      },
      acknowledge: ({ token }: { token: number }) => buffer().acknowledge(token),
      release: ({ token }: { token: number }) => buffer().release(token),
      search: ({ text, query, limit }: { text: string; query: string; limit?: number }) =>
        searchText(text, query, limit),
    },
  }
  return format
}
