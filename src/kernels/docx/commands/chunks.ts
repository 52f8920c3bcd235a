/*
 * Replaces an embedded chunk of foreign content with ordinary blocks. `convert` picks the way by
 * what the chunk holds: a document is imported, while text and HTML are built into blocks with
 * ids, styles and lists from `blockSource`. The command then puts the result in the chunk's place.
 */
import { KernelFailure } from '@/kernels/frame'
import { isEmptyInlines, type OpaqueBlock, type WordBlock } from '@/word/model'
import { type BlockSource, htmlBlocks, textBlocks } from '../convert/html-blocks'
import type { DocumentEdit } from '../edit/document-edit'
import { ImportedContent } from '../edit/imported-content'
import type { CommandFamily } from './family'
import { newListOfKind } from './lists'

/** Names and lists for content that a command makes of another format. */
export function blockSource(edit: DocumentEdit): BlockSource {
  return {
    paragraphId: () => edit.ids.paragraph(),
    blockId: () => edit.ids.block('created'),
    nodeId: () => edit.ids.next('insert'),
    styleNamed(name) {
      const wanted = name.toLowerCase()
      // Names match without regard to case, and `styles` are searched before `tableStyles`, so the
      // former win where both have the name.
      return [...edit.get('styles'), ...edit.get('tableStyles')].find((style) => style.name.toLowerCase() === wanted)
        ?.id
    },
    list: (kind) => newListOfKind(edit, kind),
  }
}

function convert(edit: DocumentEdit, { relationshipId, altChunk }: OpaqueBlock): readonly WordBlock[] {
  const chunk = relationshipId === undefined ? undefined : edit.settings.readChunk?.(relationshipId)
  if (chunk?.kind === 'document') return new ImportedContent(edit, chunk.document).blocks
  if (chunk?.kind === 'text') return textBlocks(chunk.text, blockSource(edit))
  // The stored chunk's text goes before the HTML kept on the block itself.
  const html = chunk?.text ?? altChunk?.html
  if (html === undefined) throw new KernelFailure('NotSupported', 'Content of this kind can’t be converted.')
  return htmlBlocks(html, blockSource(edit), altChunk?.isPart)
}

export const chunkCommands = {
  'altChunk.convert'(edit, { blockId }) {
    edit.isTracked = false
    const block = edit.block(blockId)
    if (block.type !== 'opaque' || !block.altChunk) {
      throw new KernelFailure('NotSupported', 'Only embedded content can be converted.')
    }
    edit.checkBlocks([blockId])
    const blocks = convert(edit, block)
    // The new blocks go in first because the old one marks their place; it can be removed only
    // afterwards.
    edit.insertBlocks(blockId, 'after', blocks)
    edit.removeBlocks([blockId])
    const last = blocks.at(-1)
    // An empty paragraph that only closes a page of its own would stand in the text for nothing.
    if (last?.type === 'paragraph' && blocks.length > 1 && isEmptyInlines(last.children)) {
      // After a table the empty paragraph stays. A lone empty paragraph stays too, because of the
      // length check above.
      if (blocks.at(-2)?.type !== 'table') edit.removeBlocks([last.id])
    }
    const first = blocks[0]
    if (first?.type === 'paragraph') edit.select(first.id, 0)
  },
} satisfies CommandFamily
