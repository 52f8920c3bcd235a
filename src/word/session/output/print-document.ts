import { forEachDocumentPicture, throwIfAborted, walkBlocks, type WordDocument } from '@/word/model'
import type { PictureSources } from '../media/picture-sources'
import { type EditingState, requireKernel } from '../state'

export interface PrintDocument {
  /** With what its fields say now, and with embedded content in other formats as blocks. */
  readonly document: WordDocument
  /** Sentences on what couldn't be converted. */
  readonly diagnostics: readonly string[]
}

/** The document as it goes on paper. Settles once all its pictures can be shown. */
export async function capturePrintDocument(
  state: EditingState,
  pictures: PictureSources,
  signal?: AbortSignal,
): Promise<PrintDocument> {
  throwIfAborted(signal, 'PDF export')
  const { session } = requireKernel(state, 'printing')
  const { document: model } = state
  const printed = hasEmbeddedContent(model)
    ? session.request<'projectPrintDocument'>({ op: 'projectPrintDocument', model })
    : { document: session.request<'projectPrintFields'>({ op: 'projectPrintFields', model }), diagnostics: [] }
  forEachDocumentPicture(printed.document, (picture, partPath) => void pictures.url(picture, partPath))
  await pictures.ready()
  throwIfAborted(signal, 'PDF export')
  return { document: printed.document, diagnostics: printed.diagnostics }
}

function hasEmbeddedContent({ blocks }: WordDocument): boolean {
  let holds = false
  walkBlocks(blocks, (block) => (holds ||= block.type === 'opaque' && block.altChunk !== undefined))
  return holds
}
