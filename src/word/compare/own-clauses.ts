import {
  inlineLength,
  type InlineNode,
  isDeletion,
  type MarkRevision,
  type ParagraphBlock,
  paragraphsOf,
  type RevisionNode,
  type WordBlock,
} from '@/word/model'
import { contentBefore } from './pending-changes'
import { textOf, type Token } from './tokens'

const isNew = (node: InlineNode): node is RevisionNode => node.type === 'revision' && node.changeType === 'insert'

const isNewEnd = ({ type, insertion }: MarkRevision) => type === 'insert' && !insertion

/**
 * Who strikes the paragraph before her own new one takes back the end between them: both are one paragraph then. Where the
 * other copy has them side by side, they are two again here. To accept or to refuse the changes gives the same as before.
 */
export function withOwnClauses(
  blocks: readonly WordBlock[],
  others: readonly WordBlock[],
  tokensOf: (nodes: readonly InlineNode[]) => readonly Token[],
): readonly WordBlock[] {
  const keyOf = (nodes: readonly InlineNode[]) => textOf(tokensOf(nodes))
  let there: ReadonlySet<string> | undefined
  const isThere = (nodes: readonly InlineNode[]) => {
    // What was changed there since is still pending.
    const textsOf = ({ children }: ParagraphBlock) => [keyOf(children), keyOf(contentBefore(children))]
    there ??= new Set(paragraphsOf({ blocks: others }).flatMap(textsOf))
    return there.has(keyOf(nodes))
  }
  return blocks.flatMap((block): readonly WordBlock[] => {
    if (block.type !== 'paragraph' || (block.markRevision && !isNewEnd(block.markRevision))) return [block]
    const from = block.children.findIndex(isNew)
    const [struck, clause] = [block.children.slice(0, from), block.children.slice(from)]
    const [deletion] = struck.filter(isDeletion) as RevisionNode[]
    const [insertion] = clause as RevisionNode[]
    const isWhole = from > 0 && deletion && inlineLength(struck) === 0 && clause.every(isNew)
    if (!isWhole || !isThere(contentBefore(struck)) || !isThere(clause)) return [block]
    const markOf = ({ revisionId: id, author, date }: RevisionNode, type: MarkRevision['type']): MarkRevision => {
      return { id, type, ...(author !== undefined && { author }), ...(date !== undefined && { date }) }
    }
    const { sourceParaId: _, sourcePath: __, sourceAnchors: ___, ...look } = block
    // Where another new paragraph follows, the end that was taken back was new, too.
    const end = block.markRevision
    const struckEnd = { ...markOf(deletion, 'delete'), ...(end && { insertion: end }) }
    return [
      { ...block, children: struck, markRevision: struckEnd },
      { ...look, id: `${block.id}-clause`, children: clause, markRevision: end ?? markOf(insertion!, 'insert') },
    ]
  })
}
