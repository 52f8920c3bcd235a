import type { InlineNode, RevisionNode } from '../records/inline'

/** What a tracked change shows: "final" and "all" leave out deletions, "original" shows what stood there before. */
export function revisionChildrenForView(node: RevisionNode, view: string): readonly InlineNode[] {
  if (view === 'final' || view === 'all') return node.changeType === 'delete' ? [] : node.children
  if (view !== 'original') return node.children
  if (node.changeType === 'insert') return []
  return node.changeType === 'format' && node.previousChildren?.length ? node.previousChildren : node.children
}
