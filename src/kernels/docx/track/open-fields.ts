import { childrenOf, type InlineNode } from '@/word/model'
import type { MarkerNode } from '../read/inline'

type Nodes = readonly InlineNode[]

/** The innermost insertion or deletion round a mark. */
type Around = Extract<InlineNode, { readonly type: 'revision' }> | undefined

/**
 * The code of a field in pieces that lie in changes of their own, such as that of a link which somebody put round words
 * that were there.
 */
interface OpenField {
  readonly marks: readonly (readonly [id: string, around: Around])[]
}

/** Those that begin and end in the same paragraph. */
function openFieldsIn(nodes: Nodes): readonly OpenField[] {
  const found: OpenField[] = []
  const open: [id: string, around: Around][][] = []
  const visit = (list: Nodes, around: Around) => {
    for (const node of list) {
      const { sourceType, fieldCharType } = node as MarkerNode
      if (sourceType === 'complexField' && fieldCharType === 'begin') open.push([])
      const isCode = sourceType === 'instruction' || (sourceType === 'complexField' && fieldCharType !== undefined)
      if (isCode) open.at(-1)?.push([node.id, around])
      if (sourceType === 'complexField' && fieldCharType === 'end') {
        const marks = open.pop()
        if (marks) found.push({ marks })
      }
      visit(childrenOf(node) ?? [], node.type === 'revision' && node.changeType !== 'format' ? node : around)
    }
  }
  visit(nodes, undefined)
  return found
}

/** A paragraph's text without the fields whose code goes whole. One that went in part would take the text behind it along. */
export function withoutGoneFields(
  decided: Nodes,
  before: Nodes,
  goes: (change: NonNullable<Around>) => boolean,
): Nodes {
  const gone = new Set(
    openFieldsIn(before)
      .filter(({ marks }) => marks.every(([, around]) => around && goes(around)))
      .flatMap(({ marks }) => marks.map(([id]) => id)),
  )
  const without = (nodes: Nodes): Nodes =>
    nodes.flatMap((node): Nodes => {
      if (gone.has(node.id)) return []
      const children = childrenOf(node)
      const inner = children && without(children)
      const isSame = inner?.length === children?.length && inner?.every((child, index) => child === children![index])
      return !inner || isSame ? [node] : [{ ...node, children: inner } as InlineNode]
    })
  return gone.size > 0 ? without(decided) : decided
}

/** The changes that hold the code of one field. They are decided together. */
export const changesOfFields = (nodes: Nodes): readonly (readonly string[])[] =>
  openFieldsIn(nodes).map(({ marks }) => [...new Set(marks.flatMap(([, around]) => around?.revisionId ?? []))])
