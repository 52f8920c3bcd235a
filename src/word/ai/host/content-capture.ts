/*
 * Copies a stretch of the document into a store of the host and answers with the handle by which
 * other documents can fetch it. `captureContentTransfer` first makes sure that there is a store,
 * that the revision is the expected one and that the range holds nothing protected. It then
 * gathers plain text, HTML and a DOCX for `storeCaptured`, which also takes payloads made
 * elsewhere. There the size is held against the budget before the store is called, and the store's
 * answer is checked before it is passed on.
 */
import {
  type AiContentTransferStore,
  aiTransferPayloadSize,
  aiTransferRepresentations,
  type TransferPayload,
} from '@/core/ai'
import {
  assertMemoryBudget,
  captureClipboardFragment,
  findParagraph,
  fragmentToClipboardHtml,
  orderSelection,
  type TextRange,
  type WordDocument,
} from '@/word/model'
import { DOCX_MIME_TYPE, type WordEditorController } from '../../session'
import { invalid, refusal } from '../errors'
import { sensitiveBlockIds } from '../reading/sensitive-blocks'

/** The answer of a host's store, once it is known to name what was stored. */
export function assertHostTransferHandle(answer: unknown): { readonly handle: string; readonly expiresAt?: string } {
  // With an answer of null or undefined, the empty object leads to the message about the handle
  // instead of a failed destructuring.
  const { handle, expiresAt } = (answer ?? {}) as { readonly handle?: unknown; readonly expiresAt?: unknown }
  if (typeof handle !== 'string' || handle === '') {
    throw invalid('The Host content-transfer store must return a non-empty opaque `handle`.')
  }
  if (expiresAt !== undefined && (typeof expiresAt !== 'string' || expiresAt === '')) {
    throw invalid('Content-transfer `expiresAt` must be a non-empty string when provided.')
  }
  // Only these two fields are passed on, whatever else the store answered. `expiresAt` is left out
  // rather than set to undefined.
  return { handle, ...(expiresAt !== undefined && { expiresAt }) }
}

export interface CapturePorts {
  readonly controller: WordEditorController
  readonly contentTransfer?: AiContentTransferStore
  readonly getContext: () => unknown
  readonly budget: number
}

/** Puts content where other documents can fetch it, and tells its handle. */
export async function storeCaptured(
  { contentTransfer, getContext, budget }: CapturePorts,
  payload: TransferPayload,
  sourceRevision: number,
  summary: string,
  label: string,
) {
  // Needed here although `captureContentTransfer` checks it, too: figures come here without having
  // asked for a store.
  if (!contentTransfer) {
    throw refusal('NotSupported', 'The Host has not configured shared content-transfer storage.')
  }
  const size = aiTransferPayloadSize(payload)
  assertMemoryBudget(size, budget, label)
  const record = { payload, editorKind: 'docx', sourceRevision, summary }
  const stored = assertHostTransferHandle(await contentTransfer.put(record, getContext()))
  return {
    ...stored,
    editorKind: 'docx',
    size,
    representations: aiTransferRepresentations(payload),
    sourceRevision,
    summary,
  }
}

/** What callers may not read they can't take elsewhere either. */
function assertRangeIsOpen(document: WordDocument, range: TextRange): void {
  // Both ends are looked up first, so an unknown id is told as `NotFound` even if the document
  // hides nothing.
  for (const { blockId } of [range.anchor, range.focus]) {
    if (!findParagraph(document, blockId)) {
      throw refusal('NotFound', `Paragraph not found: ${blockId}`, { path: 'range' })
    }
  }
  const hidden = sensitiveBlockIds(document)
  if (hidden.size === 0) return
  // `endIndex` is included, hence the 1 added: for 1 to 3, `slice(1, 4)` gives three paragraphs. A
  // hidden paragraph counts even if the range touches only part of it.
  const { paragraphs, startIndex, endIndex } = orderSelection(document, range)
  if (!paragraphs.slice(startIndex, endIndex + 1).some(({ id }) => hidden.has(id))) return
  throw refusal('PermissionDenied', 'The range holds protected content.')
}

/** Headings, lists and tables for editors of other formats. The addresses of pictures end with this document. */
function textHtml(document: WordDocument, range: TextRange): string {
  const fragment = captureClipboardFragment(document, range)
  return fragment ? fragmentToClipboardHtml(fragment).replaceAll(/<img\b[^>]*>/g, '') : ''
}

/** A stretch of the document, with its pictures and formats. */
export async function captureContentTransfer(ports: CapturePorts, range: TextRange, expectedRevision: number) {
  const { controller } = ports
  // Asked before the export, so that no DOCX is built when there is nowhere to put it.
  if (!ports.contentTransfer) {
    throw refusal('NotSupported', 'The Host has not configured shared content-transfer storage.')
  }
  const revision = controller.getRevision()
  // A range is made of offsets, which may cover other text after a change, so it counts only for
  // the revision it was read from.
  if (revision !== expectedRevision) {
    const message = `Document revision changed from ${expectedRevision} to ${revision}. Refresh the source range before capture.`
    throw refusal('RevisionConflict', message, { revision })
  }
  assertRangeIsOpen(controller.getDocument(), range)
  const plainText = controller.getRangeText(range)
  const blob = await controller.exportSelectionAsDocx(range, { expectedRevision })
  // Takes the last part of a path with either kind of slash and drops the extension:
  // `files/Plan.docx` is told as `Plan`. If nothing is left, the summary says `document`.
  const name = controller.getDocument().metadata.documentName?.split(/[\\/]/).at(-1) ?? 'document.docx'
  const summary = `${plainText.length} characters from ${name.replace(/\.docx$/i, '') || 'document'}`
  const payload = {
    plainText,
    html: textHtml(controller.getDocument(), range),
    binary: [{ mime: DOCX_MIME_TYPE, blob }],
  }
  return storeCaptured(ports, payload, revision, summary, 'Captured content-transfer resources')
}
