import {
  childrenOf,
  type GroupNode,
  type HyperlinkNode,
  type InlineNode,
  inlineNodeLength,
  type ParagraphBlock,
  type RevisionNode,
  type TextFormat,
  withPreviousFormats,
} from '@/word/model'
import type { Ascription } from './change-marks'

/** Pending changes of inline content, by their places in what stood there before all of them. */
export interface PendingChanges {
  /** In their order. */
  readonly additions: readonly Addition[]
  readonly stretches: readonly ChangedStretch[]
}

/** New content, with the link or form field `around` it that came with it, or the end of a new paragraph. */
export type Addition = { readonly at: number } & (
  | { readonly node: RevisionNode; readonly around?: HyperlinkNode | GroupNode }
  | { readonly paragraph: ParagraphBlock }
)

export interface ChangedStretch {
  readonly from: number
  readonly to: number
  /** Stretches of one change share it. */
  readonly change: string
  readonly by: Ascription
  /** The new format; without it the text was deleted. */
  readonly format?: TextFormat
}

const hasRevision = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => node.type === 'revision' || hasRevision(childrenOf(node) ?? []))

/** Inline content as it was before its pending changes. */
export function contentBefore(nodes: readonly InlineNode[]): readonly InlineNode[] {
  if (!hasRevision(nodes)) return nodes
  return nodes.flatMap((node): readonly InlineNode[] => {
    const children = childrenOf(node)
    if (!children) return [node]
    if (node.type !== 'revision') {
      const before = contentBefore(children)
      // A comment or link on new text came with that.
      return before.length === 0 && children.length > 0 ? [] : [{ ...node, children: before } as InlineNode]
    }
    if (node.changeType === 'insert') return []
    return contentBefore(node.changeType === 'format' ? withPreviousFormats(node) : children)
  })
}

/** How much of a node was there before all pending changes. */
export function lengthBefore(node: InlineNode): number {
  const children = childrenOf(node)
  if (!children) return inlineNodeLength(node)
  if (node.type === 'revision' && node.changeType === 'insert') return 0
  return children.reduce((sum, child) => sum + lengthBefore(child), 0)
}

/** The changes of paragraphs that were one before: all but the last of them end with a new mark, or one that has gone. */
export function readPendingChanges(paragraphs: readonly ParagraphBlock[]): PendingChanges {
  const additions: Addition[] = []
  const stretches: ChangedStretch[] = []
  let at = 0
  const visit = (nodes: readonly InlineNode[], around?: HyperlinkNode | GroupNode) => {
    for (const node of nodes) {
      const length = lengthBefore(node)
      const children = childrenOf(node)
      if (node.type !== 'revision') {
        const isHolder =
          node.type === 'hyperlink' || (node.type === 'inlineGroup' && node.contentControlId !== undefined)
        if (children && node.type !== 'field') visit(children, isHolder && length === 0 ? node : around)
        else at += length
      } else if (node.changeType === 'insert') {
        additions.push({ at, node, ...(around && { around }) })
      } else if (node.changeType === 'delete') {
        if (length > 0) stretches.push({ from: at, to: at + length, change: node.revisionId, by: node })
        at += length
      } else {
        for (const child of node.children) {
          const to = at + lengthBefore(child)
          if (child.type === 'text' && to > at) {
            stretches.push({ from: at, to, change: node.revisionId, by: node, format: child.format })
          }
          at = to
        }
      }
    }
  }
  for (const [index, paragraph] of paragraphs.entries()) {
    visit(paragraph.children)
    const { markRevision: end } = paragraph
    const isNew = end?.type !== 'delete' || end.insertion !== undefined
    if (isNew && index < paragraphs.length - 1) additions.push({ at, paragraph })
  }
  return { additions, stretches }
}
