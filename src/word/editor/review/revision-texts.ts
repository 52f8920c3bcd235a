import { describeFormatChange, describeParagraphFormatChange, type Translate } from '@/word/render'
import {
  childrenOf,
  inlineNodeLength,
  inlineText,
  type InlineNode,
  type ParagraphBlock,
  paragraphsOf,
  type WordDocument,
  type WordRevision,
} from '@/word/model'

const LONGEST = 300

/** What each tracked change did, by its id: the inserted or deleted text, or how formats changed. */
export function describeRevisions(document: WordDocument, translate: Translate): ReadonlyMap<string, string> {
  const texts = new Map<string, string>()
  const add = (id: string, text: string) => {
    const before = texts.get(id)
    if (before !== undefined && before.length > LONGEST) return
    texts.set(id, before ? `${before}${text}` : text)
  }
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      if (node.type === 'revision') {
        const isFormat = node.changeType === 'format'
        if (!isFormat) add(node.revisionId, inlineText(node.children, 'text'))
        else if (!texts.has(node.revisionId)) {
          add(node.revisionId, describeFormatChange(node.previousChildren ?? [], node.children, translate))
        }
      }
      const children = childrenOf(node)
      if (children) visit(children)
    }
  }
  for (const paragraph of paragraphsOf(document)) {
    const { propertyRevision: change } = paragraph
    if (change) {
      const previous = { format: change.previousFormat ?? {}, styleId: change.previousStyleId }
      add(change.id, describeParagraphFormatChange(previous, paragraph, translate))
    }
    visit(paragraph.children)
  }
  return texts
}

export interface RevisionSpan {
  readonly start: number
  readonly end: number
}

/** Where a change of text stands in its paragraph; deleted text has no length. */
export function revisionTextRange(paragraph: ParagraphBlock, revisionId: string): RevisionSpan | undefined {
  let found: RevisionSpan | undefined
  let offset = 0
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      const start = offset
      if (node.type === 'revision' && node.revisionId === revisionId) {
        offset += inlineNodeLength(node)
        found = { start: found?.start ?? start, end: offset }
        continue
      }
      const children = childrenOf(node)
      if (children && !(node.type === 'revision' && node.changeType === 'delete')) visit(children)
      else offset += inlineNodeLength(node)
    }
  }
  visit(paragraph.children)
  return found
}

/** The key of what a list calls a change. */
export function revisionLabelKey(revision: WordRevision): string {
  const { type, table, section, move, paragraphMark, paragraphFormat, structure } = revision
  if (table?.property) return 'docx.trackChanges.table.formatted'
  if (section) return 'docx.trackChanges.sectionFormatted'
  if (table) {
    const what = type === 'delete' ? 'deleted' : 'inserted'
    return `docx.trackChanges.table.${what}${table.cellId ? 'Cells' : 'Row'}`
  }
  if (move) return type === 'delete' ? 'docx.trackChanges.movedFrom' : 'docx.trackChanges.movedTo'
  if (paragraphMark) {
    const isMerge = structure?.kind === 'paragraphMerge' || type === 'delete'
    return isMerge ? 'docx.revisions.paragraphMerged' : 'docx.revisions.paragraphSplit'
  }
  if (paragraphFormat) return 'docx.revisions.paragraphFormatting'
  if (type === 'format') return 'docx.revisions.formattingChanged'
  return type === 'insert' ? 'docx.revisions.inserted' : 'docx.revisions.deleted'
}
