/*
 * Finds where notes are referred to in a document, and turns note bodies and separators into plain
 * text, for separators also back again. A note's mark is placed by collecting the references in
 * reading order, taking the first with its id and measuring its offset in the paragraph around it.
 * Separator text joins paragraphs with line feeds, and edited text is split at the same breaks, so
 * the two directions have to stay in step.
 */
import {
  childrenOf,
  findParagraph,
  type InlineNode,
  inlineOffsetOf,
  type NoteSeparator,
  paragraphsOf,
  type TextRange,
  type WordDocument,
  type WordNote,
} from '@/word/model'

export interface NoteReference {
  readonly noteId: string
  readonly nodeId: string
  readonly blockId: string
}

/** Where the notes of a kind are referred to, in reading order. */
export function collectNoteReferences(document: WordDocument, kind: 'footnote' | 'endnote'): NoteReference[] {
  // References can sit inside other inline nodes, so the search goes down through children;
  // blockId is handed on unchanged, which ties a nested one to its paragraph.
  const find = (nodes: readonly InlineNode[], blockId: string): NoteReference[] =>
    nodes.flatMap((node) => {
      if (kind === 'footnote' && node.type === 'footnoteReference') {
        return [{ noteId: node.footnoteId, nodeId: node.id, blockId }]
      }
      if (kind === 'endnote' && node.type === 'endnoteReference') {
        return [{ noteId: node.endnoteId, nodeId: node.id, blockId }]
      }
      return find(childrenOf(node) ?? [], blockId)
    })
  return paragraphsOf(document).flatMap(({ id, children }) => find(children, id))
}

/** The first mark of a note in the text. */
export function noteMark(
  document: WordDocument,
  { kind, id }: { readonly kind: 'footnote' | 'endnote'; readonly id: string },
): TextRange | undefined {
  const reference = collectNoteReferences(document, kind).find(({ noteId }) => noteId === id)
  const paragraph = reference && findParagraph(document, reference.blockId)
  const offset = paragraph && inlineOffsetOf(paragraph.children, reference.nodeId)
  if (offset === undefined) return undefined
  const blockId = paragraph!.id
  // A mark takes up one offset: found at 7, it spans 7 to 8.
  return { anchor: { blockId, offset }, focus: { blockId, offset: offset + 1 } }
}

export const noteText = ({ body, text }: WordNote): string =>
  body?.length ? body.map(({ runs }) => runs.map((run) => run.text ?? '').join('')).join('\n') : text

export const separatorText = (separator: NoteSeparator | undefined): string =>
  (separator?.paragraphs ?? []).map(({ runs }) => runs.map((run) => run.text ?? '').join('')).join('\n')

/** A separator with other text: lines that stay keep their format, new ones take that of the line they replace. */
export function withSeparatorText(known: NoteSeparator | undefined, text: string, line: boolean): NoteSeparator {
  const before = known?.paragraphs ?? []
  // Empty lines go before the index is counted, so "a\n\nb" compares "b" with the second known
  // paragraph, not the third.
  const paragraphs = text
    .split(/\r?\n/)
    .filter((one) => one !== '')
    .map((one, index) => {
      const paragraph = before[index]
      const isSame = paragraph && paragraph.runs.map((run) => run.text ?? '').join('') === one
      return isSame ? paragraph : { ...paragraph, runs: [{ text: one, format: paragraph?.runs[0]?.format ?? {} }] }
    })
  return { line, paragraphs }
}
