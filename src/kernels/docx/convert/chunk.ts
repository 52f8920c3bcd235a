/*
 * Reads content that a document embeds in another format, finds the blocks that show it, and
 * copies picture data into the document model. readChunk picks a reader by content type or file
 * ending and hands back text or bytes. withPictureData rebuilds the block tree through three
 * functions that call each other, since drawings hold blocks and blocks hold drawings; the
 * document passed in stays unchanged.
 */
import { type OpenXmlPackage, toDataUrl } from '@/ooxml'
import { decodeText } from '@/text/encodings'
import {
  childrenOf,
  type InlineNode,
  type OpaqueBlock,
  walkBlocks,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
} from '@/word/model'
import type { MediaRecord } from '../media'
import { decodeHtml } from './html-tree'
import { webArchivePage } from './web-archive'

/** Content in another format that a document embeds. */
export type Chunk =
  | { readonly kind: 'html' | 'text'; readonly text: string }
  | { readonly kind: 'document'; readonly bytes: Uint8Array }

/** Nothing for formats that can't be read. */
export function readChunk(file: OpenXmlPackage, path: string | undefined): Chunk | undefined {
  const entry = path === undefined ? undefined : file.get(path)
  if (path === undefined || !entry) return undefined
  // Lower case, because most patterns below are written in lower case without the i flag.
  const type = (file.contentType(path) ?? '').toLowerCase()
  // Has to come before the test for html: both "mhtml" and a type such as multipart/related;
  // type="text/html" contain that word, and the whole archive would be decoded as one page.
  if (/rfc822|mhtml|mimearchive|^multipart/.test(type) || /\.mht(?:ml)?$/i.test(path)) {
    const text = webArchivePage(entry.bytes())
    return text === undefined ? undefined : { kind: 'html', text }
  }
  if (/html/.test(type)) return { kind: 'html', text: decodeHtml(entry.bytes()) }
  if (/wordprocessingml|ms-word.*(12|macroenabled)/.test(type) || /\.doc[xm]$/i.test(path)) {
    return { kind: 'document', bytes: entry.bytes() }
  }
  return type.startsWith('text/plain') || /\.txt$/i.test(path)
    ? { kind: 'text', text: decodeText(entry.bytes()).text }
    : undefined
}

/** The blocks that show such content. */
export function embeddedChunks(document: WordDocument): OpaqueBlock[] {
  const chunks: OpaqueBlock[] = []
  walkBlocks(document.blocks, (block) => {
    if (block.type === 'opaque' && block.altChunk) chunks.push(block)
  })
  return chunks
}

interface Pictured {
  readonly assetId?: string
  readonly relationshipId?: string
  readonly partPath?: string
}

/** The document with its pictures' data in the records themselves, so that they need its package no longer. */
export function withPictureData(
  document: WordDocument,
  file: OpenXmlPackage,
  media: (assetId: string) => MediaRecord | undefined = () => undefined,
): WordDocument {
  const { mainPart } = file
  // Relationship ids are unique only within their owner part, so a picture with a partPath of its
  // own is looked up there and not in the main part.
  const targetsOf = (owner: string | undefined) =>
    new Map((owner === undefined ? [] : file.loadRelationships(owner)).map(({ id, partPath }) => [id, partPath]))
  const targets = targetsOf(mainPart)
  const dataOf = ({ relationshipId, partPath: owner }: Pictured): string | undefined => {
    const path = (owner === undefined ? targets : targetsOf(owner)).get(relationshipId ?? '')
    const entry = path === undefined ? undefined : file.get(path)
    return path && entry && toDataUrl(entry.bytes(), file.contentType(path) ?? 'application/octet-stream')
  }
  const sourceOf = (picture: Pictured) => {
    const { assetId } = picture
    const found = assetId === undefined ? undefined : media(assetId)
    // A preview goes before the original bytes. Without a media record the package is asked
    // instead.
    const shown = found?.preview ?? found
    return shown ? toDataUrl(shown.bytes, shown.mimeType) : dataOf(picture)
  }
  const element = (one: WordDrawingElement): WordDrawingElement => {
    const src = one.kind === 'image' ? sourceOf(one) : undefined
    // An src that was there already stays when no data is found, as the key is then not written at
    // all.
    return { ...one, ...(src && { src }), ...(one.textBlocks && { textBlocks: blocks(one.textBlocks) }) }
  }
  const inline = (node: InlineNode): InlineNode => {
    if (node.type === 'inlinePicture') {
      const src = sourceOf(node)
      return src ? { ...node, src } : node
    }
    if (node.type === 'inlineDrawing') return { ...node, elements: node.elements.map(element) }
    const children = childrenOf(node)
    return children ? ({ ...node, children: children.map(inline) } as InlineNode) : node
  }
  const blocks = (list: readonly WordBlock[]): WordBlock[] =>
    list.map((block) => {
      if (block.type === 'paragraph') return { ...block, children: block.children.map(inline) }
      // Blocks of other types are passed on as the same objects.
      if (block.type !== 'table') return block
      const rows = block.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => ({ ...cell, blocks: blocks(cell.blocks) })),
      }))
      return { ...block, rows }
    })
  return { ...document, blocks: blocks(document.blocks) }
}
