import {
  collectGeneratedLists,
  collectReferenceTargets,
  countNotes,
  inlinePlainText,
  type InlineNode,
  paragraphText,
  type WordDocument,
  walkBlocks,
  walkInlineNodes,
} from '@/word/model'
import type { WordEditorController } from '../session'
import { redacted, sensitiveBlocks } from './block-records'

/** What `context.get` can list, and how. */
export const contextLists: Readonly<Record<string, (controller: WordEditorController) => readonly unknown[]>> = {
  paragraphs: (controller) => {
    const document = controller.getDocument()
    const hidden = sensitiveBlocks(document)
    const items: unknown[] = []
    walkBlocks(document.blocks, (block, cell) => {
      if (block.type !== 'paragraph') return
      const { id, styleId, outlineLevel } = block
      const text = hidden.has(id) ? redacted : paragraphText(block)
      items.push({ id, text, styleId, outlineLevel, containerId: cell?.id })
    })
    return items
  },
  tables: (controller) => {
    const items: unknown[] = []
    walkBlocks(controller.getDocument().blocks, (block, cell) => {
      if (block.type !== 'table') return
      const columns = Math.max(0, ...block.rows.map(({ cells }) => cells.length))
      items.push({ id: block.id, rows: block.rows.length, columns, containerId: cell?.id })
    })
    return items
  },
  pictures: (controller) => objects(controller.getDocument(), 'inlinePicture', ['altText', 'widthPx', 'heightPx']),
  drawings: (controller) =>
    objects(controller.getDocument(), 'inlineDrawing', ['name', 'altText', 'widthPx', 'heightPx']),
  equations: (controller) => objects(controller.getDocument(), 'math', ['display']),
  links: (controller) => objects(controller.getDocument(), 'hyperlink', ['url', 'anchor']),
  styles: (controller) =>
    controller.getDocument().styles.map(({ id, name, type = 'paragraph', basedOn }) => ({ id, name, type, basedOn })),
  sections: (controller) =>
    controller.getDocument().sections.map(({ header, footer, ...section }) => ({
      ...section,
      header: header?.text,
      footer: footer?.text,
    })),
  footnotes: (controller) => notes(controller.getDocument(), 'footnote'),
  endnotes: (controller) => notes(controller.getDocument(), 'endnote'),
  comments: (controller) => controller.getDocument().comments,
  revisions: (controller) => controller.getDocument().revisions.filter(({ status }) => status === 'pending'),
  contentControls: (controller) =>
    controller.getContentControls().map(({ id, tag, title, lock, blockIds }) => ({ id, tag, title, lock, blockIds })),
  outline: (controller) => controller.getOutline(),
  references: (controller) => {
    const document = controller.getDocument()
    return collectReferenceTargets(document, countNotes(document))
  },
  generatedLists: (controller) => collectGeneratedLists(controller.getDocument()),
}

function notes(document: WordDocument, kind: 'footnote' | 'endnote') {
  const numberOf = countNotes(document)
  return document[`${kind}s`].map(({ id, text }) => ({ id, number: numberOf(kind, id), text }))
}

/** Objects within the text, with the paragraph that holds them. */
function objects(document: WordDocument, type: InlineNode['type'], facts: readonly string[]) {
  const hidden = sensitiveBlocks(document)
  const items: unknown[] = []
  walkInlineNodes(document.blocks, (node, { id: blockId }) => {
    if (node.type !== type || hidden.has(blockId)) return
    const record = node as unknown as Readonly<Record<string, unknown>>
    const text = inlinePlainText([node])
    items.push({
      id: record['id'],
      blockId,
      ...(text && { text }),
      ...Object.fromEntries(facts.map((key) => [key, record[key]])),
    })
  })
  return items
}
