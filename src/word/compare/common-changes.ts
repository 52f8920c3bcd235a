import {
  childrenOf,
  hasVisibleContent,
  type InlineNode,
  inlineText,
  type MarkRevision,
  OBJECT_CHARACTER,
  type ParagraphBlock,
  type RevisionNode,
  type TableRow,
  walkBlocks,
  walkNodes,
  type WordBlock,
} from '@/word/model'
import { contentBefore } from './pending-changes'
import { textOf, type Token } from './tokens'

type Change = Pick<MarkRevision, 'author' | 'date'> & { readonly children?: readonly InlineNode[] }

const holdsObject = ({ children = [] }: Change) => inlineText(children).includes(OBJECT_CHARACTER)

const originOf = ({ author, date }: Change) => JSON.stringify([author, date])

/**
 * The changes that a document had when copies were made of it. In each copy they are still pending, or somebody has accepted
 * them: so both began with what accepting them all leaves.
 */
export class CommonChanges {
  constructor(private readonly changes: ReadonlySet<Change>) {}

  has(change: Change | undefined): boolean {
    return change !== undefined && this.changes.has(change)
  }

  /** Whether a row, or the end of a paragraph, wasn't there when both began. */
  isMissing(mark: MarkRevision | undefined): boolean {
    const isGone = (change: MarkRevision) => (change.type === 'insert') !== this.changes.has(change)
    return mark !== undefined && (isGone(mark) || (mark.insertion !== undefined && isGone(mark.insertion)))
  }

  /** Inline content with these changes accepted; all others stay pending. */
  settle(nodes: readonly InlineNode[]): readonly InlineNode[] {
    if (!this.isIn(nodes)) return nodes
    return nodes.flatMap((node): readonly InlineNode[] => {
      const children = childrenOf(node)
      if (!children) return [node]
      if (node.type !== 'revision' || !this.changes.has(node)) {
        return [{ ...node, children: this.settle(children) } as InlineNode]
      }
      return node.changeType === 'delete' ? [] : this.settle(children)
    })
  }

  /** What a paragraph said when both began. */
  textOf({ children }: ParagraphBlock): readonly InlineNode[] {
    return contentBefore(this.settle(children))
  }

  /** Whether a block went with these changes. */
  isStruck(block: WordBlock): boolean {
    if (block.type === 'table') return block.rows.every(({ revision }) => this.hasStruck(revision))
    return (
      block.type === 'paragraph' &&
      this.hasStruck(block.markRevision) &&
      !hasVisibleContent(this.settle(block.children))
    )
  }

  hasStruck(mark: MarkRevision | undefined): boolean {
    return mark?.type === 'delete' && this.changes.has(mark)
  }

  /** Paragraphs with these changes accepted: those whose end went are one with the next. */
  join(paragraphs: readonly ParagraphBlock[]): readonly ParagraphBlock[] {
    const joined: ParagraphBlock[] = []
    let open: ParagraphBlock | undefined
    for (const paragraph of paragraphs) {
      const { markRevision: mark, ...rest } = paragraph
      let next: ParagraphBlock = {
        ...rest,
        children: this.settle(paragraph.children),
        ...(mark && !this.has(mark) && { markRevision: this.withoutInsertion(mark) }),
      }
      if (open) {
        const children = [...open.children, ...next.children]
        const { markRevision: end } = next
        next = hasVisibleContent(open.children)
          ? { ...open, children, ...(end && { markRevision: end }) }
          : { ...next, children }
      }
      open = this.hasStruck(mark) ? next : undefined
      if (!open) joined.push(next)
    }
    return open ? [...joined, open] : joined
  }

  private withoutInsertion(mark: MarkRevision): MarkRevision {
    const { insertion, ...deletion } = mark
    return this.has(insertion) ? deletion : mark
  }

  private isIn(nodes: readonly InlineNode[]): boolean {
    return nodes.some((node) => this.changes.has(node as RevisionNode) || this.isIn(childrenOf(node) ?? []))
  }
}

/** All changes in some blocks but those of looks: whether they were accepted shows where they are. */
function changesIn(blocks: readonly WordBlock[]): readonly Change[] {
  const changes: Change[] = []
  const add = (mark: MarkRevision | undefined) => {
    if (mark) changes.push(mark)
    if (mark?.insertion) changes.push(mark.insertion)
  }
  walkBlocks(blocks, (block) => {
    if (block.type === 'paragraph') {
      add(block.markRevision)
      walkNodes(
        block.children,
        (node) => void (node.type === 'revision' && node.changeType !== 'format' && changes.push(node)),
      )
    } else if (block.type === 'table') {
      for (const { revision, cells } of block.rows) {
        add(revision)
        for (const cell of cells) add(cell.revision)
      }
    }
  })
  return changes
}

/** What stood in some blocks when both began, as a text to compare. */
class TextsThen {
  private readonly changes = new Map<ParagraphBlock, readonly Change[]>()
  /** By how many of a paragraph's changes count as accepted: the earlier ones always come first. */
  private readonly known = new Map<ParagraphBlock, Map<number, string>>()

  constructor(private readonly tokensOf: (nodes: readonly InlineNode[]) => readonly Token[]) {}

  of(blocks: readonly WordBlock[], common: CommonChanges): string {
    const lines: string[] = []
    let open = ''
    const close = () => {
      if (open) lines.push(open)
      open = ''
    }
    for (const block of blocks) {
      if (block.type === 'paragraph') {
        open += this.paragraph(block, common)
        if (common.isMissing(block.markRevision)) continue
        lines.push(open)
        open = ''
        continue
      }
      close()
      if (block.type !== 'table') {
        lines.push(block.type)
        continue
      }
      const rows = block.rows.filter(({ revision }) => !common.isMissing(revision))
      const cellsOf = ({ cells }: TableRow) => cells.filter(({ revision }) => !common.isMissing(revision))
      if (rows.length > 0) {
        lines.push(JSON.stringify(rows.map((row) => cellsOf(row).map((cell) => this.of(cell.blocks, common)))))
      }
    }
    close()
    return lines.join('\n')
  }

  private paragraph(paragraph: ParagraphBlock, common: CommonChanges): string {
    const changes = this.changes.get(paragraph) ?? changesIn([paragraph])
    this.changes.set(paragraph, changes)
    const texts = this.known.get(paragraph) ?? new Map<number, string>()
    this.known.set(paragraph, texts)
    const count = changes.filter((change) => common.has(change)).length
    const text = texts.get(count) ?? textOf(this.tokensOf(common.textOf(paragraph)))
    texts.set(count, text)
    return text
  }
}

const NONE = new CommonChanges(new Set())

/**
 * The changes that a document had when copies were made of it: those up to some day, with which both copies say the same.
 * Nothing when there is no such day.
 */
export function findCommonChanges(
  originals: readonly WordBlock[],
  reviseds: readonly WordBlock[],
  tokensOf: (nodes: readonly InlineNode[]) => readonly Token[],
): CommonChanges | undefined {
  const texts = new TextsThen(tokensOf)
  const [theirs, ours] = [changesIn(originals), changesIn(reviseds)]
  const origins = [theirs, ours].map((changes) => new Set(changes.map(originOf)))
  const all = [...theirs, ...ours]
  // Without any change both say the same: so neither has accepted one, such as a link that leaves the words as they are.
  const isPending = texts.of(originals, NONE) === texts.of(reviseds, NONE)
  const inBoth = () => all.filter((change) => origins.every((own) => own.has(originOf(change))))
  // Mostly the days tell which changes came later. Where they don't, one copy has none of the common ones any more.
  for (const changes of isPending ? [inBoth()] : [all, theirs, ours]) {
    const days = [...new Set(changes.map(({ date = '' }) => date))].toSorted().toReversed()
    for (const day of days) {
      const common = new CommonChanges(new Set(changes.filter(({ date = '' }) => date <= day)))
      if (texts.of(originals, common) !== texts.of(reviseds, common)) continue
      // Pictures and notes look alike: those that each copy has by a change of its own are two.
      const [added, here] = [theirs, ours].map(
        (own) => new Set(own.filter((change) => common.has(change) && holdsObject(change)).map(originOf)),
      )
      if (added!.size > 0 && here!.size > 0 && [...added!].every((origin) => !here!.has(origin))) continue
      const later = new Set(theirs.flatMap((change) => (common.has(change) ? [] : originOf(change))))
      // What both have came with the document, and somebody has gone on with it since.
      if (!ours.some((change) => !common.has(change) && later.has(originOf(change)))) return common
    }
  }
  return undefined
}
