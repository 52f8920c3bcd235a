/*
 * Walks the revised nodes once, depth first, while a cursor moves through the ordered changes.
 * Text is cut where changes begin or end, each piece is wrapped if a change covers it, and deleted
 * content is put in when its offset is reached. Offset and cursor are shared by the nested visits
 * and never reset, so an instance serves for one run.
 */
import type { InlineNode, TextFormat, TextNode } from '@/word/model'
import type { ChangeMarks } from './change-marks'

type Mark = ReturnType<ChangeMarks['mark']>

/** A mark to put into a paragraph, by its place in the revised text. Marks come in order and don't overlap. */
export type InlineChange =
  | { readonly kind: 'deleted'; readonly at: number; readonly mark: Mark; readonly children: readonly InlineNode[] }
  | { readonly kind: 'inserted'; readonly from: number; readonly to: number; readonly mark: Mark }
  | {
      readonly kind: 'formatted'
      readonly from: number
      readonly to: number
      readonly mark: Mark
      readonly previous: TextFormat
    }

/**
 * Puts marks into inline content. They go inside links, bookmarks and controls, so that none of these is cut: two pieces
 * of a comment's anchor would be two anchors.
 */
export class InlineMarker {
  private offset = 0
  private place = 0

  /**
   * `lengthOf` has to measure as the offsets of the changes were measured, and give text its
   * string length, since `cut` counts that way.
   */
  constructor(
    private readonly changes: readonly InlineChange[],
    private readonly marks: ChangeMarks,
    private readonly lengthOf: (node: InlineNode) => number,
  ) {}

  run(nodes: readonly InlineNode[]): readonly InlineNode[] {
    const marked = this.visit(nodes)
    // Deletions at the very end have no node after them that would bring them out in `visit`.
    for (; this.place < this.changes.length; this.place++) this.addDeletion(marked)
    return marked
  }

  private visit(nodes: readonly InlineNode[]): InlineNode[] {
    const out: InlineNode[] = []
    /** The insertion that the last node of the list belongs to. */
    let open: Mark | undefined
    for (const node of nodes) {
      this.addDeletions(out)
      // Fields and revisions are not entered: they count as one piece with their full length.
      if ('children' in node && node.type !== 'field' && node.type !== 'revision') {
        out.push({ ...node, children: this.visit(node.children) } as InlineNode)
        open = undefined
        continue
      }
      for (const piece of this.cut(node)) {
        this.addDeletions(out)
        const change = this.changes[this.place]
        const covers = change && change.kind !== 'deleted' && change.from <= this.offset && this.offset < change.to
        const length = this.lengthOf(piece)
        // Pieces without length stay bare and end the open insertion, so what follows starts a new
        // node.
        if (!covers || length === 0) {
          out.push(piece)
          open = undefined
        } else if (change.kind === 'inserted') {
          const last = out.at(-1)
          // Adjacent pieces of one insertion share a node instead of getting one each.
          if (open === change.mark && last?.type === 'revision') {
            out[out.length - 1] = { ...last, children: [...last.children, piece] }
          } else out.push(this.marks.node(change.mark, [piece]))
          open = change.mark
        } else {
          const before = { ...(piece as TextNode), format: change.previous }
          out.push(this.marks.node(change.mark, [piece], [before]))
          open = undefined
        }
        this.offset += length
        // Deletions are not skipped here; they leave the list only by being put in.
        while (this.isPast(this.changes[this.place])) this.place++
      }
    }
    return out
  }

  private isPast(change: InlineChange | undefined): boolean {
    return change !== undefined && change.kind !== 'deleted' && change.to <= this.offset
  }

  private addDeletions(out: InlineNode[]): void {
    // Several deletions can share a place. One that falls inside an uncut node, such as a field,
    // comes out after it.
    for (let next = this.changes[this.place]; next?.kind === 'deleted' && next.at <= this.offset;) {
      this.addDeletion(out)
      next = this.changes[++this.place]
    }
  }

  private addDeletion(out: InlineNode[]): void {
    const change = this.changes[this.place]
    if (change?.kind === 'deleted') out.push(this.marks.node(change.mark, change.children))
  }

  /** Text in pieces that each have one change or none. */
  private cut(node: InlineNode): readonly InlineNode[] {
    if (node.type !== 'text') return [node]
    const end = this.offset + node.text.length
    const places = new Set<number>()
    for (let index = this.place; index < this.changes.length; index++) {
      const change = this.changes[index]!
      const edges = change.kind === 'deleted' ? [change.at] : [change.from, change.to]
      // Relies on the order of the changes: no later one can begin inside this text.
      if (edges[0]! >= end) break
      for (const edge of edges) if (edge > this.offset && edge < end) places.add(edge - this.offset)
    }
    if (places.size === 0) return [node]
    // The set keeps the order of insertion, so ordered changes give ascending cuts. "hello" at
    // offset 10 with an insertion 12–14 has cuts 0, 2, 4, 5 and becomes "he", "ll", "o".
    const cuts = [0, ...places, node.text.length]
    return cuts.slice(1).map((to, index) => {
      const from = cuts[index]!
      // The first piece keeps the id; the others add their start, so that ids stay distinct.
      return { ...node, id: from === 0 ? node.id : `${node.id}-from-${from}`, text: node.text.slice(from, to) }
    })
  }
}
