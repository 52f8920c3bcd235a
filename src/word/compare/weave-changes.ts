import { childrenOf, formatRuns, type InlineNode, type RevisionNode, splitInlines, type TextFormat } from '@/word/model'
import { isEqual } from '@/schema'
import type { ChangeMarks } from './change-marks'
import { lengthBefore } from './pending-changes'
import { isStillPending } from './settled-paragraphs'

type Mark = ReturnType<ChangeMarks['mark']>

/** What comes into content that has pending changes of its own. Places count what stood there before all of them. */
export interface WovenChanges {
  /** Content with its marks, in order. */
  readonly additions: readonly { readonly at: number; readonly nodes: readonly InlineNode[] }[]
  readonly stretches: readonly {
    readonly from: number
    readonly to: number
    readonly type: 'insert' | 'delete' | 'format'
    /** Only called when there is something to mark. */
    readonly mark: () => Mark
    /** For a change of format: what the text looks like from now on, or did before. */
    readonly format?: TextFormat
    readonly previous?: TextFormat
  }[]
}

/** Puts changes into content without touching those that it has. What is deleted already isn't deleted twice. */
export class ChangeWeaver {
  private offset = 0
  private next = 0
  /** Where content is cut; deleted content only where something comes into it. */
  private readonly edges: { readonly all: readonly number[]; readonly ofAdditions: readonly number[] }

  constructor(
    private readonly changes: WovenChanges,
    private readonly marks: ChangeMarks,
  ) {
    const sorted = (places: readonly number[]) => [...new Set(places)].sort((a, b) => a - b)
    const ofAdditions = changes.additions.map(({ at }) => at)
    const all = [...ofAdditions, ...changes.stretches.flatMap(({ from, to }) => [from, to])]
    this.edges = { all: sorted(all), ofAdditions: sorted(ofAdditions) }
  }

  run(nodes: readonly InlineNode[]): readonly InlineNode[] {
    const woven = this.visit(nodes)
    this.offset = Infinity
    this.add(woven)
    return woven
  }

  private add(out: InlineNode[]): void {
    const { additions } = this.changes
    while (this.next < additions.length && additions[this.next]!.at <= this.offset) {
      out.push(...additions[this.next++]!.nodes)
    }
  }

  private visit(nodes: readonly InlineNode[]): InlineNode[] {
    const out: InlineNode[] = []
    for (const node of nodes) {
      this.add(out)
      const children = childrenOf(node)
      if (node.type === 'revision' && node.changeType === 'insert') out.push(node)
      else if (children && node.type !== 'field' && node.type !== 'revision') {
        out.push({ ...node, children: this.visit(children) } as InlineNode)
      } else {
        for (const piece of this.cut(node)) {
          this.add(out)
          this.put(out, piece)
        }
      }
    }
    return out
  }

  private put(out: InlineNode[], piece: InlineNode): void {
    const from = this.offset
    this.offset += lengthBefore(piece)
    const isDeleted = piece.type === 'revision' && piece.changeType === 'delete'
    const covers = this.changes.stretches.filter((one) => one.from <= from && this.offset <= one.to)
    if (isDeleted || this.offset === from || covers.length === 0) {
      out.push(piece)
      return
    }
    const { type, mark: makeMark, format, previous } = covers.find((one) => one.type !== 'format') ?? covers[0]!
    if (type === 'insert' && isStillPending(piece)) {
      out.push(piece)
      return
    }
    if (type === 'format') {
      if (piece.type === 'revision' && format) out.push(withOtherLook(piece, format))
      else if (piece.type !== 'text') out.push(piece)
      else {
        const old = previous ? { ...piece, format: previous } : piece
        out.push(this.marks.node(makeMark(), [format ? { ...piece, format } : piece], [old]))
      }
      return
    }
    const mark = makeMark()
    const last = out.at(-1)
    if (last?.type === 'revision' && last.revisionId === mark.id) {
      out[out.length - 1] = { ...last, children: [...last.children, piece] }
    } else out.push(this.marks.node(mark, [piece]))
  }

  private cut(node: InlineNode): readonly InlineNode[] {
    if (node.type !== 'text' && node.type !== 'revision') return [node]
    const length = lengthBefore(node)
    const isDeleted = node.type === 'revision' && node.changeType === 'delete'
    const places = this.edges[isDeleted ? 'ofAdditions' : 'all'].flatMap((edge) =>
      edge > this.offset && edge < this.offset + length ? [edge - this.offset] : [],
    )
    if (places.length === 0) return [node]
    const cuts = [0, ...places, length]
    return cuts.slice(1).map((to, index) => {
      const from = cuts[index]!
      const id = from === 0 ? node.id : `${node.id}-from-${from}`
      if (node.type === 'text') return { ...node, id, text: node.text.slice(from, to) }
      const part = (nodes: readonly InlineNode[]) => splitInlines(splitInlines(nodes, to)[0], from)[1]
      const own: RevisionNode = { ...node, id, children: part(node.children) }
      return node.previousChildren ? { ...own, previousChildren: part(node.previousChildren) } : own
    })
  }
}

/**
 * Text that has got a look from both people. It has one change of its look only: where the other one has changed what this
 * one left alone, that is part of it.
 */
function withOtherLook(change: RevisionNode, other: TextFormat): RevisionNode {
  const before = formatRuns(change.previousChildren ?? [])[0]?.format
  if (!before) return change
  const isSame = (one: TextFormat, two: TextFormat, key: string) =>
    isEqual(Reflect.get(one, key), Reflect.get(two, key))
  const theirs = Object.keys({ ...before, ...other }).filter((key) => !isSame(before, other, key))
  const children = change.children.map((node) => {
    const free = theirs.filter((key) => node.type === 'text' && isSame(before, node.format, key))
    if (node.type !== 'text' || free.length === 0) return node
    const look = { ...node.format, ...Object.fromEntries(free.map((key) => [key, Reflect.get(other, key)])) }
    return { ...node, format: Object.fromEntries(Object.entries(look).filter(([, value]) => value !== undefined)) }
  })
  return children.every((node, index) => node === change.children[index]) ? change : { ...change, children }
}

/** Cuts content where a place was before all pending changes. New content there stays on the left, but at the start. */
export function splitBefore(
  nodes: readonly InlineNode[],
  at: number,
): readonly [readonly InlineNode[], readonly InlineNode[]] {
  if (at <= 0) return [[], nodes]
  const left: InlineNode[] = []
  let rest = at
  for (const [index, node] of nodes.entries()) {
    const length = lengthBefore(node)
    if (length <= rest) {
      left.push(node)
      rest -= length
      continue
    }
    if (rest === 0) return [left, nodes.slice(index)]
    const after = nodes.slice(index + 1)
    if (node.type === 'field') return [left, [node, ...after]]
    const children = childrenOf(node)
    if (node.type === 'revision' || !children) {
      const [one, other] = splitInlines([node], rest)
      if (node.type !== 'revision')
        return [
          [...left, ...one],
          [...other, ...after],
        ]
      const [before, behind] = splitInlines(node.children, rest)
      const old = node.previousChildren && splitInlines(node.previousChildren, rest)
      const half = (side: 0 | 1, id: string): RevisionNode => ({
        ...node,
        id,
        children: side === 0 ? before : behind,
        ...(old && { previousChildren: old[side] }),
      })
      return [
        [...left, half(0, node.id)],
        [half(1, `${node.id}-right`), ...after],
      ]
    }
    const [inside, outside] = splitBefore(children, rest)
    // The second half has no name of its own: two bookmarks or anchors with one name would be two places.
    return [
      [...left, { ...node, children: inside } as InlineNode],
      [...(node.type === 'hyperlink' ? [{ ...node, id: `${node.id}-right`, children: outside }] : outside), ...after],
    ]
  }
  return [left, []]
}
