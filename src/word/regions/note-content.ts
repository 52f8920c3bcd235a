import {
  childrenOf,
  createBlankDocument,
  type InlineNode,
  isDeletion,
  type ParagraphBlock,
  type RichTextParagraph,
  type RichTextRun,
  type WordBlock,
  type WordDocument,
  type WordNote,
} from '@/word/model'
import { noteParagraphs } from '@/word/layout'

const MARKS: readonly string[] = ['footnoteReference', 'endnoteReference']

/** A note's text as a document of its own, without the mark that stands before it. */
export function noteDocument(
  note: WordNote,
  kind: 'footnote' | 'endnote',
  owner: WordDocument,
  widthPx: number,
): WordDocument {
  const blocks = noteParagraphs({ ...note, customMark: '' }, kind).map((paragraph, index): ParagraphBlock => {
    const children = paragraph.children.filter(({ type }) => !MARKS.includes(type))
    return { ...paragraph, id: `note-p${index}`, children }
  })
  const { styles, tableStyles, numberingDefinitions, settings, themeColors, themeFonts } = owner
  const none = { top: 0, right: 0, bottom: 0, left: 0, header: 0, footer: 0 }
  return {
    ...createBlankDocument('note'),
    blocks,
    styles,
    tableStyles,
    numberingDefinitions,
    settings,
    ...(themeColors && { themeColors }),
    ...(themeFonts && { themeFonts }),
    sections: [{ id: 'note-section', pageSize: { width: widthPx, height: 20_000 }, pageMargins: none }],
  }
}

function runsOf(nodes: readonly InlineNode[], more: Omit<RichTextRun, 'text' | 'format'> = {}): RichTextRun[] {
  return nodes.flatMap((node): RichTextRun[] => {
    switch (node.type) {
      case 'text':
        return node.text ? [{ text: node.text, format: node.format, ...more }] : []
      case 'tab':
        return [{ text: '\t', ...(node.format && { format: node.format }), ...more }]
      case 'break':
        return [{ text: '\n', ...more }]
      case 'hyperlink': {
        const { url, anchor, tooltip, children } = node
        const hyperlink = { ...(url && { url }), ...(anchor && { anchor }), ...(tooltip && { tooltip }) }
        return runsOf(children, { ...more, hyperlink })
      }
      case 'field':
        return runsOf(node.children, { ...more, field: { instruction: node.instruction } })
      default:
        // Tracked changes are found again by whoever takes the text.
        return isDeletion(node) ? [] : runsOf(childrenOf(node) ?? [], more)
    }
  })
}

/** The paragraphs of a note as its record holds them. */
export const noteBody = (blocks: readonly WordBlock[]): RichTextParagraph[] =>
  blocks.flatMap((block) => {
    if (block.type !== 'paragraph') return []
    const { children, format, styleId } = block
    return [{ runs: runsOf(children), format, ...(styleId && { styleId }) }]
  })
