/*
 * Prepares a document for printing. Embedded chunks are first turned into blocks by edit
 * transactions, one after the other, and then REF and SEQ fields receive their current results, so
 * that these are computed on the document with the converted content. The field pass copies only
 * the path down to a changed node and gives everything else back as the same object, up to the
 * whole document when nothing changed.
 */
import {
  childrenOf,
  type FieldNode,
  FieldResults,
  fieldTypeOf,
  type InlineNode,
  paragraphsOf,
  paraIdOfBlockId,
  type TextNode,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { Snapshot } from '../edit/block-list'
import { BlockPlaces } from '../edit/block-store'
import type { EditSettings } from '../edit/document-edit'
import { runTransaction } from '../edit/transaction'
import { ParagraphIds } from '../read/context'
import { embeddedChunks } from './chunk'

/** The document with what its cross-references and sequences say now. Locked fields and generated lists stay. */
export function withCurrentFields(document: WordDocument): WordDocument {
  // Made at the first field that needs it and then shared, so a document without such fields costs
  // no computation. It reads the document as it was passed in, not the nodes changed on the way.
  let results: FieldResults | undefined
  const visit = (nodes: readonly InlineNode[]): readonly InlineNode[] => {
    let isChanged = false
    const next = nodes.map((node) => {
      const changed = node.type === 'field' ? field(node) : inside(node)
      isChanged ||= changed !== node
      return changed
    })
    // The mapped array is new even if its nodes are not. Without giving back the old one, each
    // parent would seem changed and be copied.
    return isChanged ? next : nodes
  }
  const inside = (node: InlineNode): InlineNode => {
    const children = childrenOf(node)
    const next = children && visit(children)
    // A node without children comes back here as well, because both sides are undefined.
    return next === children ? node : ({ ...node, children: next } as InlineNode)
  }
  const field = (node: FieldNode): InlineNode => {
    const type = fieldTypeOf(node)
    // Such a field keeps its own result, but fields nested in it are still visited.
    if (node.locked || (type !== 'REF' && type !== 'SEQ')) return inside(node)
    const result = (results ??= new FieldResults(document)).of(node)
    const first = firstText(node.children)
    // When the text already agrees, the node stays with all its runs and their formats. Otherwise
    // one text replaces them, with the id and format of the first: a bold "Figure " and a plain
    // "1" become a single bold "Figure 2".
    if (!result || textOf(node.children) === result.text) return node
    const text: TextNode = {
      id: first?.id ?? `${node.id}-display`,
      type: 'text',
      text: result.text,
      format: first?.format ?? {},
    }
    return { ...node, children: result.text === '' ? [] : [text] }
  }
  const blocks = (list: readonly WordBlock[]): readonly WordBlock[] => {
    let isChanged = false
    const next = list.map((block): WordBlock => {
      const changed = one(block)
      isChanged ||= changed !== block
      return changed
    })
    return isChanged ? next : list
  }
  const one = (block: WordBlock): WordBlock => {
    if (block.type === 'paragraph') {
      const children = block.generatedList ? block.children : visit(block.children)
      return children === block.children ? block : { ...block, children }
    }
    if (block.type !== 'table') return block
    let isChanged = false
    const rows = block.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => {
        const next = blocks(cell.blocks)
        if (next === cell.blocks) return cell
        isChanged = true
        return { ...cell, blocks: next }
      }),
    }))
    return isChanged ? { ...block, rows } : block
  }
  const next = blocks(document.blocks)
  return next === document.blocks ? document : { ...document, blocks: next }
}

/**
 * Searches depth first, so the text found is the first in reading order, however deeply it is
 * nested.
 */
const firstText = (nodes: readonly InlineNode[]): TextNode | undefined => {
  for (const node of nodes) {
    const found = node.type === 'text' ? node : firstText(childrenOf(node) ?? [])
    if (found) return found
  }
  return undefined
}

const textOf = (nodes: readonly InlineNode[]): string =>
  nodes.map((node) => (node.type === 'text' ? node.text : textOf(childrenOf(node) ?? []))).join('')

export interface PrintProjection {
  readonly document: WordDocument
  /** Pictures from embedded content that don't say how large they are. */
  readonly pictureIds: readonly string[]
  /** What couldn't be converted. */
  readonly diagnostics: readonly string[]
}

/** The document as it is printed: content in other formats as blocks. */
export function printProjection(document: WordDocument, readChunk: EditSettings['readChunk']): PrintProjection {
  const chunks = embeddedChunks(document)
  if (chunks.length === 0) return { document: withCurrentFields(document), pictureIds: [], diagnostics: [] }
  const paragraphIds = new ParagraphIds()
  const known = new Set<string>()
  // This must run before any conversion: afterwards, a paragraph whose id is not in the set is one
  // that a chunk brought in.
  for (const { id } of paragraphsOf(document)) {
    known.add(id)
    const paraId = paraIdOfBlockId(id)
    if (paraId !== undefined) paragraphIds.take(paraId)
  }
  const diagnostics: string[] = []
  let snapshot = Snapshot.of(document)
  let sequence = 0
  for (const { id, label = 'Embedded content' } of chunks) {
    // Each chunk has a transaction of its own, which starts from the snapshot and sequence the
    // previous one left. A refusal is noted as a diagnostic and the loop goes on with the other
    // chunks.
    const result = runTransaction(
      {
        snapshot,
        places: new BlockPlaces(),
        paragraphIds,
        sequence,
        siteId: 'print',
        selection: null,
        ...(readChunk && { readChunk }),
      },
      { commands: [{ type: 'altChunk.convert', blockId: id }], loadTime: true },
    )
    if (result.isRefused) diagnostics.push(`${label}: ${result.receipt.error!.message}`)
    ;({ snapshot, sequence } = result)
  }
  const pictureIds: string[] = []
  const converted = snapshot.document
  walkInlineNodes(converted.blocks, (node, paragraph) => {
    // Nodes that are no inline pictures count as whole, and a picture does only with both width
    // and height. Pictures in original paragraphs are not reported, even without a size.
    const isWhole = node.type !== 'inlinePicture' || (node.widthPx !== undefined && node.heightPx !== undefined)
    if (!isWhole && !known.has(paragraph.id)) pictureIds.push(node.id)
  })
  return { document: withCurrentFields(converted), pictureIds, diagnostics }
}
