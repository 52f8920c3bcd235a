import type { InlineNode, MarkRevision, RevisionMove, RevisionNode, WordRevision } from '@/word/model'
import type { ComparisonOptions } from './scope'

/** What a record says of where its change is. */
export type ChangePlace = Omit<WordRevision, 'id' | 'type' | 'author' | 'date' | 'status'>

export interface Ascription {
  readonly author?: string
  readonly date?: string
}

/** Names the tracked changes of one comparison and keeps their records. */
export class ChangeMarks {
  readonly records: WordRevision[] = []
  private sequence = 0
  private ascribed: Ascription | undefined
  private around: MarkRevision | undefined
  private readonly authors: Readonly<Record<'original' | 'revised', string>>
  private readonly date: string

  constructor(
    { originalAuthor, revisedAuthor, date = new Date(0).toISOString() }: ComparisonOptions,
    /** Ids of all nodes that the document has. */
    private readonly used: Set<string>,
    private readonly revisionId: () => string = () => `word-redline-${this.next()}`,
  ) {
    this.authors = { original: originalAuthor?.trim() || 'Compare', revised: revisedAuthor?.trim() || 'Compare' }
    this.date = date
  }

  /** Ascribes the changes that are marked meanwhile to somebody else. */
  by<Result>({ author, date }: Ascription, mark: () => Result): Result {
    const { ascribed } = this
    this.ascribed = { ...(author !== undefined && { author }), ...(date !== undefined && { date }) }
    try {
      return mark()
    } finally {
      this.ascribed = ascribed
    }
  }

  next(): number {
    return ++this.sequence
  }

  /** The id itself, or one made of it where the document has that already. */
  freeId(id: string): string {
    let free = id
    while (this.used.has(free)) free = `${id}-original-${this.next()}`
    this.used.add(free)
    return free
  }

  move(): RevisionMove {
    return { name: `move${this.next()}` }
  }

  /** What the same person marks in the same way meanwhile is part of this change. */
  within<Result>(whole: MarkRevision, mark: () => Result): Result {
    const { around } = this
    this.around = whole
    try {
      return mark()
    } finally {
      this.around = around
    }
  }

  /** A mark with its record, unless it is part of another one. */
  mark<Type extends WordRevision['type']>(
    type: Type,
    place: ChangePlace,
  ): Omit<MarkRevision, 'type'> & { readonly type: Type } {
    const { move } = place
    const author = this.authors[type === 'delete' ? 'original' : 'revised']
    const by = this.ascribed ?? { author, date: this.date }
    const { around } = this
    if (around?.type === type && around.author === by.author && around.date === by.date && !move) {
      return { ...around, type }
    }
    const own = { id: this.revisionId(), type, ...by }
    this.records.push({ ...own, ...place, status: 'pending' })
    return { ...own, ...(move && { move }) }
  }

  /** Takes back a mark that nothing bears any more. */
  withdraw(id: string): void {
    const index = this.records.findIndex((one) => one.id === id)
    if (index >= 0) this.records.splice(index, 1)
  }

  /** Puts a mark round inline content. */
  node(mark: ReturnType<ChangeMarks['mark']>, children: readonly InlineNode[], previous?: readonly InlineNode[]) {
    const { id: revisionId, type: changeType, ...rest } = mark
    const id = `${revisionId}-node-${this.next()}`
    const node: RevisionNode = { ...rest, id, type: 'revision', revisionId, changeType, children }
    return previous ? { ...node, previousChildren: previous } : node
  }
}

/** Content as it is when these changes are refused. */
export const refuseMarks = (nodes: readonly InlineNode[], changes: ReadonlySet<string>): readonly InlineNode[] =>
  nodes.flatMap((node): readonly InlineNode[] => {
    if (node.type === 'revision' && changes.has(node.revisionId)) {
      if (node.changeType === 'insert') return []
      return node.previousChildren ?? node.children
    }
    return 'children' in node ? [{ ...node, children: refuseMarks(node.children, changes) } as InlineNode] : [node]
  })
