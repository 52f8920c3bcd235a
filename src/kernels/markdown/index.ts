/*
 * Defines a kernel that keeps one Markdown document and answers requests to edit, read, undo and
 * save it. `configure` replaces the document and settles how `open` reads bytes, so it has to come
 * first. Editor requests go straight to the document, while `execute` checks a batch and its
 * revision before it ends in the same `apply`.
 */
import {
  assertMarkdownRevision,
  checkMarkdownBatch,
  checkMarkdownWrites,
  markdownManifest,
  markdownReadResult,
  markdownWriteResult,
  readMarkdown,
  validateMarkdownReadCommand,
  type ApplyOptions,
  type MarkdownAction,
  type MarkdownManifestRequest,
  type MarkdownSelection,
} from '@/markdown/model'
import { defineKernel, KernelFailure } from '@/kernels/frame'
import { decodeText, encodeTextFile } from '@/text/encodings'
import { MarkdownDocument, type TransactionLimits } from './document'

interface Configuration {
  readonly documentId?: string
  readonly readonly?: boolean
  /** The bytes to open are UTF-8 of a text that somebody else has decoded. */
  readonly decodedContent?: boolean
}

interface ApplyRequest extends TransactionLimits {
  readonly actions: readonly MarkdownAction[]
  readonly options?: ApplyOptions
}

const maxBytes = 64 * 2 ** 20

/** One Markdown document: its text, selection and history, and what AI applications read of it. */
export const createKernel = defineKernel(() => {
  let document = new MarkdownDocument('', false)
  let isDecoded = false
  /** How the opened file was written, so that it is written again in the same way. */
  let file = { encoding: 'utf-8', hasByteOrderMark: false }

  // Built afresh for each read, because `configure` replaces the document and each change replaces
  // its snapshot.
  const source = () => ({
    document: document.snapshot,
    selection: document.selection,
    abilities: { readonly: document.readonly },
  })
  const read = (command: unknown) => readMarkdown(validateMarkdownReadCommand(command), source())
  const assertSize = (size: number) => {
    if (size > maxBytes) {
      throw new KernelFailure('LimitExceeded', `A Markdown document may hold at most ${maxBytes} bytes.`)
    }
  }

  return {
    open(bytes) {
      assertSize(bytes.length)
      // With `ignoreBOM` a leading mark stays in the text instead of being dropped, so offsets
      // agree with the text that was decoded elsewhere.
      if (isDecoded) return document.open(new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes))
      const { text, ...written } = decodeText(bytes)
      file = written
      return document.open(text)
    },
    save: () => encodeTextFile({ text: document.text, ...file }),
    requests: {
      configure({ documentId = '', readonly = false, decodedContent = false }: Configuration) {
        document = new MarkdownDocument(documentId, readonly)
        isDecoded = decodedContent
      },
      readonly({ value }: { readonly value: boolean }) {
        document.readonly = value
      },
      selection: ({ selection }: { readonly selection: MarkdownSelection }) => ({
        selection: document.select(selection),
      }),
      snapshot: () => document.snapshot,
      state: () => ({ selection: document.selection, revision: document.revision }),
      status: () => ({
        canUndo: document.canUndo,
        canRedo: document.canRedo,
        revision: document.revision,
        readonly: document.readonly,
      }),
      editorOpen({ content }: { readonly content: string }) {
        // At least a byte for each unit; the exact size matters only near the limit.
        assertSize(3 * content.length > maxBytes ? new TextEncoder().encode(content).length : content.length)
        return document.load(content)
      },
      apply: ({ actions, options = {}, maxActions, historyLimit }: ApplyRequest) =>
        document.apply(actions, options, { maxActions, historyLimit }),
      undo: () => document.undo(),
      redo: () => document.redo(),
      execute({ commands, baseRevision }: { readonly commands: readonly unknown[]; readonly baseRevision?: unknown }) {
        // Taken before anything is written: `apply` raises the document's revision, but the result
        // is built from the one that the batch was checked against.
        const { revision, readonly } = document
        const effect = checkMarkdownBatch(commands)
        assertMarkdownRevision(baseRevision, revision)
        // Reads return here, before the check for writes, so they also work in a read-only
        // document.
        if (effect === 'read') return { wrote: false, result: markdownReadResult(commands.map(read), revision) }
        const actions = checkMarkdownWrites(commands, baseRevision, { revision, readonly })
        // As an application's change, this carries the person's selection along and becomes an
        // undo step of its own. Without `isBesideTyping` it also ends a run of typing.
        const result = markdownWriteResult(document.apply(actions, { origin: 'ai' }, {}), revision)
        return { wrote: !result.noop, result }
      },
      read: ({ command }: { readonly command: unknown }) => read(command),
      manifest: ({ request }: { readonly request?: MarkdownManifestRequest }) =>
        markdownManifest({ readonly: document.readonly }, request),
    },
  }
})
