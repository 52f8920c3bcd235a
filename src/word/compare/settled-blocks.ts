import {
  hasVisibleContent,
  inlineLength,
  type InlineNode,
  type MarkRevision,
  type ParagraphBlock,
  type TableCell,
  type TableRow,
  walkBlocks,
  type WordBlock,
} from '@/word/model'
import type { CommonChanges } from './common-changes'
import { alignItems } from './align-items'
import type { BlockComparison } from './block-redline'
import { textBefore } from './combine-paragraphs'
import { matchSequences } from './match-sequences'
import { contentBefore } from './pending-changes'
import { similarity, textOf, type Token } from './tokens'

/** Paragraphs that were one before their changes, or another block. */
export interface Unit {
  readonly blocks: readonly WordBlock[]
  /** Blocks that are new as a whole and cut it in two, by the paragraph that each follows. */
  readonly inside: ReadonlyMap<WordBlock, readonly WordBlock[]>
  /** Blocks that are new as a whole and follow it. */
  readonly added: WordBlock[]
}

const ALIKE = 0.5
/** What stands in the same place was changed, even if nothing is left of it. */
const SAME_PLACE = 0.1

/**
 * Tells what two copies of one document began with, although one person may have accepted changes meanwhile that are
 * pending in the other copy: those count as accepted.
 */
export class SettledBlocks {
  private readonly texts = new WeakMap<Unit, readonly Token[]>()
  /** Blocks and rows that came or went in one copy, which the other one has accepted already. */
  private readonly settled = new WeakSet<WordBlock | TableRow>()
  private readonly authors = new WeakMap<WordBlock, string | undefined>()

  constructor(
    private readonly comparison: Pick<BlockComparison, 'tokensOf'>,
    /** Known when one person has accepted all changes; otherwise they are told one by one from what both copies say. */
    readonly common?: CommonChanges,
  ) {}

  /** The units of two lists of blocks. */
  units(originals: readonly WordBlock[], reviseds: readonly WordBlock[]): readonly [Units, Units] {
    this.settle(originals, reviseds)
    return [this.unitsOf(originals), this.unitsOf(reviseds)]
  }

  /** How far a unit can pass for a changed form of another one. */
  likeness(original: Unit, revised: Unit): number | undefined {
    const isSameType = original.blocks[0]!.type === revised.blocks[0]!.type
    if (!isSameType || this.isGone(original) || this.isGone(revised)) return undefined
    const [before, after] = [original, revised].map((unit) => [this.tokensOf(unit), this.tokensAfter(unit.blocks)])
    // Somebody may have accepted some of a paragraph's changes only.
    const value = Math.max(...before!.flatMap((one) => after!.map((other) => similarity(one, other))))
    return value >= ALIKE ? value : undefined
  }

  /** Whether a row wasn't there when both began. */
  isNewRow(row: TableRow): boolean {
    return this.common ? this.common.isMissing(row.revision) : isNewRow(row) && !this.settled.has(row)
  }

  private settle(originals: readonly WordBlock[], reviseds: readonly WordBlock[]): void {
    if (this.common) return
    if (![...originals, ...reviseds].some((block) => isNewBlock(block) && !this.settled.has(block))) return
    const tokens = {
      before: (block: WordBlock) => this.blockTokens(block),
      after: (block: WordBlock) => this.tokensAfter([block]),
    }
    this.settleCommon(originals.filter(isNewBlock), reviseds.filter(isNewBlock), tokens.after)
    this.settleMoves(originals, reviseds)
    this.settleMoves(reviseds, originals)
    const [before, after] = [this.unitsOf(originals), this.unitsOf(reviseds)]
    const matches = matchSequences(
      before.units.map((unit) => this.keyOf(unit)),
      after.units.map((unit) => this.keyOf(unit)),
    )
    const others = ({ units }: Units, side: 0 | 1) => {
      const matched = new Set(matches.map((match) => match[side]))
      const blocks = units.flatMap((unit, index) => (matched.has(index) ? [] : unit.blocks))
      return blocks.filter((block) => !isNewBlock(block) || hadText(block))
    }
    const [theirs, ours] = [others(before, 0), others(after, 1)]
    /** What is pending in both copies hasn't been accepted in either. */
    const isOpenIn = (there: readonly WordBlock[]) => {
      const keyOf = (block: WordBlock) => `${writerOf(block)} ${textOf(tokens.after(block))}`
      const texts = new Set(there.flatMap((block) => (hadText(block) ? [] : keyOf(block))))
      return (block: WordBlock) => texts.has(keyOf(block))
    }
    const [isOpenHere, isOpenThere] = [isOpenIn(reviseds), isOpenIn(originals)]
    this.settleFollowing(originals, ours, tokens, isOpenHere)
    this.settleFollowing(reviseds, theirs, tokens, isOpenThere)
    this.settleNew(
      this.open(newAlone(originals)).filter((block) => !isOpenHere(block)),
      ours,
      tokens,
    )
    this.settleNew(
      this.open(newAlone(reviseds)).filter((block) => !isOpenThere(block)),
      theirs,
      tokens,
    )
  }

  settleRows(originals: readonly TableRow[], reviseds: readonly TableRow[]): void {
    if (this.common || ![...originals, ...reviseds].some(isNewRow)) return
    const tokens = {
      before: (row: TableRow) => this.rowTokens(row),
      after: ({ cells }: TableRow) => cells.flatMap(({ blocks }) => this.tokensAfter(blocks)),
    }
    this.settleCommon(originals.filter(isNewRow), reviseds.filter(isNewRow), tokens.after)
    const [before, after] = [originals, reviseds].map((rows) => rows.filter((row) => !isNewRow(row)))
    const keysOf = (rows: readonly TableRow[]) => rows.map((row) => textOf(this.rowTokens(row)))
    const matches = matchSequences(keysOf(before!), keysOf(after!))
    const others = (rows: readonly TableRow[], side: 0 | 1) =>
      rows.filter((_, index) => !matches.some((match) => match[side] === index))
    const [theirs, ours] = [others(before!, 0), others(after!, 1)]
    this.settleNew(this.open(originals.filter(isNewRow)), ours, tokens)
    this.settleNew(this.open(reviseds.filter(isNewRow)), theirs, tokens)
  }

  private open<Item extends WordBlock | TableRow>(items: readonly Item[]): readonly Item[] {
    return items.filter((item) => !this.settled.has(item))
  }

  /** Notes what was new before there were two copies: each may have changed it since. */
  private settleCommon<Item extends WordBlock | TableRow>(
    originals: readonly Item[],
    reviseds: readonly Item[],
    tokensOf: (item: Item) => readonly Token[],
  ): void {
    const steps = alignItems<Item>(originals, reviseds, {
      keyOf: (item) => `${originOf(item)} ${textOf(tokensOf(item))}`,
      likeness: (a, b) => {
        if (originOf(a) !== originOf(b)) return undefined
        const value = similarity(tokensOf(a), tokensOf(b))
        // Rows are made empty, and filled in later.
        return 'cells' in a ? Math.max(SAME_PLACE, value) : value >= ALIKE ? value : undefined
      },
    })
    for (const step of steps) {
      if (step.kind !== 'changed') continue
      for (const item of [step.original, step.revised]) {
        this.settled.add(item)
        const author = revisionOf(item)?.author
        if ('cells' in item) for (const cell of item.cells) this.settleCell(cell, author)
        else this.authors.set(item, author)
      }
    }
  }

  /** Notes that a cell was new before there were two copies, and with it what its author wrote there. */
  settleCell({ blocks }: TableCell, author: string | undefined): void {
    walkBlocks(blocks, (block) => {
      const by = revisionOf(block)
      if (isStruck(block) || (by && by.author !== author)) return
      this.settled.add(block)
      this.authors.set(block, author)
    })
  }

  /** Who wrote a block that was new before there were two copies. */
  authorOf(block: WordBlock): string | undefined {
    return this.authors.get(block)
  }

  /** Notes what is new in one copy and stands in the other one without a mark. */
  private settleNew<Item extends WordBlock | TableRow>(
    news: readonly Item[],
    others: readonly Item[],
    tokens: Readonly<Record<'before' | 'after', (item: Item) => readonly Token[]>>,
  ): void {
    const kindOf = (item: Item) => ('cells' in item ? item.cells.length : item.type)
    const steps = alignItems<Item>(news, others, {
      keyOf: (item) => `${kindOf(item)} ${textOf(tokens.after(item))}`,
      likeness: (a, b) => {
        const value = kindOf(a) === kindOf(b) ? similarity(tokens.after(a), tokens.before(b)) : 0
        return value >= ALIKE ? value : undefined
      },
    })
    for (const step of steps) {
      if (step.kind === 'equal' || step.kind === 'changed') this.settled.add(step.original)
    }
  }

  /**
   * Notes paragraphs that somebody wrote behind another one, whose end is the new one then, and that stand in the other copy
   * without a mark.
   */
  private settleFollowing(
    own: readonly WordBlock[],
    others: readonly WordBlock[],
    tokens: Readonly<Record<'before' | 'after', (block: WordBlock) => readonly Token[]>>,
    isOpen: (block: WordBlock) => boolean,
  ): void {
    for (const [first, ...texts] of writtenBehind(own, (block) => isNewBlock(block) && !this.settled.has(block))) {
      const accepted = texts.filter((text) => !isOpen(text))
      const steps = alignItems<WordBlock>(accepted, others, {
        keyOf: (one) => textOf(tokens.after(one)),
        likeness: (a, b) => {
          const value = similarity(tokens.after(a), tokens.before(b))
          return value >= ALIKE ? value : undefined
        },
      })
      const found = new Set<WordBlock>()
      for (const step of steps) if (step.kind === 'equal' || step.kind === 'changed') found.add(step.original)
      if (found.size === 0) continue
      for (const [index, one] of [first!, ...texts].entries()) {
        const next = texts[index]
        if (next ? found.has(next) : found.has(one)) this.settled.add(one)
        // What else was written or changed there is pending as before.
        this.authors.set(one, found.has(one) ? first!.markRevision?.author : '')
      }
    }
  }

  /** What was struck in one place and is new in another stands where the other copy has it. */
  private settleMoves(own: readonly WordBlock[], others: readonly WordBlock[]): void {
    const news = own.filter((block) => isNewBlock(block) && !this.settled.has(block))
    const struck = news.length > 0 ? own.filter(isStruck) : []
    if (struck.length === 0) return
    /** What they said when they were moved: somebody may have changed them since. */
    const moved = new Map<WordBlock, readonly Token[]>()
    const textsOf = (blocks: readonly WordBlock[]) =>
      blocks
        .filter((block) => (isNewBlock(block) ? this.settled.has(block) || hadText(block) : !this.settled.has(block)))
        .map((block) => ({ type: block.type, tokens: moved.get(block) ?? this.blockTokens(block) }))
    const there = textsOf(others)
    /** How many blocks stand in the same order; those that were changed since count by what is left of them. */
    const countShared = () => {
      const steps = alignItems(textsOf(own), there, {
        keyOf: ({ type, tokens }) => `${type} ${textOf(tokens)}`,
        likeness: (a, b) => {
          const value = a.type === b.type ? similarity(a.tokens, b.tokens) : 0
          return value >= ALIKE ? value : undefined
        },
      })
      return steps.reduce((sum, step) => {
        if (step.kind === 'equal') return sum + 1
        return step.kind === 'changed' ? sum + similarity(step.original.tokens, step.revised.tokens) : sum
      }, 0)
    }
    let most = countShared()
    for (const from of struck) {
      const to = news.find(
        (block) => !this.settled.has(block) && similarity(this.blockTokens(from), this.tokensAfter([block])) >= ALIKE,
      )
      if (!to) continue
      moved.set(to, this.blockTokens(from))
      for (const block of [from, to]) this.settled.add(block)
      const shared = countShared()
      if (shared > most) most = shared
      else for (const block of [from, to]) this.settled.delete(block)
    }
  }

  private isGone({ blocks }: Unit): boolean {
    return blocks.every((block) => isStruck(block) && this.settled.has(block))
  }

  private unitsOf(blocks: readonly WordBlock[]): Units {
    const { common } = this
    if (common) {
      const isMissing = (block: WordBlock) =>
        block.type === 'paragraph'
          ? common.isMissing(block.markRevision)
          : block.type === 'table' && block.rows.every(({ revision }) => common.isMissing(revision))
      return unitsOf(blocks, isMissing, (block) => hasVisibleContent(common.textOf(block)))
    }
    return unitsOf(blocks, (block) => isNewBlock(block) && !this.settled.has(block))
  }

  /** Equal for units that were the same. */
  keyOf(unit: Unit): string {
    const [{ id, type }] = unit.blocks as [WordBlock]
    if (this.isGone(unit)) return `gone ${id}`
    return `${type} ${textOf(this.tokensOf(unit))}`
  }

  private tokensOf(unit: Unit): readonly Token[] {
    let tokens = this.texts.get(unit)
    if (!tokens) this.texts.set(unit, (tokens = unit.blocks.flatMap((block) => this.blockTokens(block))))
    return tokens
  }

  /** What blocks say once all their changes are accepted. */
  private tokensAfter(blocks: readonly WordBlock[]): readonly Token[] {
    return blocks.flatMap((block) => {
      if (block.type === 'paragraph') return this.comparison.tokensOf(block.children)
      if (block.type !== 'table') return []
      const rows = block.rows.filter(({ revision }) => revision?.type !== 'delete')
      return rows.flatMap(({ cells }) => cells.flatMap((cell) => this.tokensAfter(cell.blocks)))
    })
  }

  private blockTokens(block: WordBlock): readonly Token[] {
    if (this.common && block.type === 'paragraph') return this.comparison.tokensOf(this.common.textOf(block))
    if (block.type === 'paragraph') {
      const { children } = block
      if (!this.settled.has(block) && !this.authors.has(block)) return this.comparison.tokensOf(contentBefore(children))
      // What others have changed in it since isn't accepted.
      const author = this.authors.get(block) ?? block.markRevision?.author
      return this.comparison.tokensOf(isStruck(block) ? [] : contentBefore(withTextOf(author, children)))
    }
    if (this.settled.has(block)) return this.tokensAfter([block])
    return block.type === 'table' ? block.rows.flatMap((row) => this.rowTokens(row)) : []
  }

  rowTokens(row: TableRow): readonly Token[] {
    if (this.settled.has(row)) return row.cells.flatMap(({ blocks }) => this.tokensAfter(blocks))
    if (this.isNewRow(row)) return []
    return row.cells.flatMap(({ blocks }) => blocks.flatMap((block) => this.blockTokens(block)))
  }
}

/** Content with what one person has added to it. */
const withTextOf = (author: string | undefined, nodes: readonly InlineNode[]): readonly InlineNode[] =>
  nodes.flatMap((node) => {
    const isOwn = node.type === 'revision' && node.changeType === 'insert' && node.author === author
    return isOwn ? withTextOf(author, node.children) : [node]
  })

const isNewRow = ({ revision }: TableRow): boolean => revision?.type === 'insert'

function revisionOf(item: WordBlock | TableRow): MarkRevision | undefined {
  if ('cells' in item) return item.revision
  return item.type === 'table' ? item.rows[0]?.revision : markOf(item)
}

/** Who made a new block or row, and when. */
function originOf(item: WordBlock | TableRow): string {
  const by = revisionOf(item)
  return JSON.stringify(['cells' in item ? item.cells.length : item.type, by?.author, by?.date])
}

/** Who wrote the beginning of a new text, and when. */
function writerOf(block: WordBlock): string {
  const first = block.type === 'paragraph' ? block.children.find(({ type }) => type === 'revision') : undefined
  return first?.type === 'revision' ? JSON.stringify([first.author, first.date]) : ''
}

const markOf = (block: WordBlock) => (block.type === 'paragraph' ? block.markRevision : undefined)

/** New as a whole, or a paragraph with a new end. */
const isNewBlock = (block: WordBlock): boolean =>
  block.type === 'paragraph'
    ? block.markRevision?.type === 'insert' || isOwnMoved(block.markRevision)
    : block.type === 'table' && block.rows.every(isNewRow)

/** Whether somebody has moved what they had written themselves: it wasn't there before. */
const isOwnMoved = (mark: MarkRevision | undefined): boolean =>
  mark?.move !== undefined && mark.insertion?.author === mark.author

const hadText = (block: WordBlock): boolean => block.type === 'paragraph' && hasVisibleContent(textBefore([block]))

/** Paragraphs, each with those that somebody wrote behind it: the last of them has the end that it had. */
function writtenBehind(
  blocks: readonly WordBlock[],
  isNew: (block: WordBlock) => boolean,
): readonly (readonly ParagraphBlock[])[] {
  const rows: ParagraphBlock[][] = []
  let row: ParagraphBlock[] = []
  for (const block of blocks) {
    if (block.type !== 'paragraph' || hadText(block)) row = []
    if (block.type !== 'paragraph') continue
    row.push(block)
    if (isNew(block)) continue
    if (row.length > 1) rows.push(row)
    row = []
  }
  return rows
}

/** What is new and wasn't written behind another paragraph. */
function newAlone(blocks: readonly WordBlock[]): readonly WordBlock[] {
  const behind = new Set<WordBlock>(writtenBehind(blocks, isNewBlock).flat())
  return blocks.filter((block) => isNewBlock(block) && !behind.has(block))
}

/** Whether nothing is left of it once its changes are accepted. */
export const isStruck = (block: WordBlock): boolean =>
  block.type === 'paragraph'
    ? block.markRevision?.type === 'delete' && inlineLength(block.children) === 0
    : block.type === 'table' && block.rows.every(({ revision }) => revision?.type === 'delete')

interface Units {
  /** New blocks before all others. */
  readonly first: WordBlock[]
  readonly units: readonly Unit[]
}

function unitsOf(
  blocks: readonly WordBlock[],
  isNew: (block: WordBlock) => boolean,
  hasOldText: (paragraph: ParagraphBlock) => boolean = hadText,
): Units {
  const first: WordBlock[] = []
  const units: Unit[] = []
  let open: ParagraphBlock[] = []
  let inside = new Map<WordBlock, readonly WordBlock[]>()
  const addNew = (...added: readonly WordBlock[]) => (units.at(-1)?.added ?? first).push(...added)
  const close = () => {
    const last = open.at(-1)!
    if (open.every(isNew) && !open.some(hasOldText)) addNew(...open)
    else {
      const added = [...(inside.get(last) ?? [])]
      inside.delete(last)
      units.push({ blocks: open, inside, added })
    }
    open = []
    inside = new Map()
  }
  for (const block of blocks) {
    if (block.type === 'paragraph') {
      open.push(block)
      if (!isNew(block)) close()
      continue
    }
    if (isNew(block) && open.some(hasOldText)) {
      const before = open.at(-1)!
      inside.set(before, [...(inside.get(before) ?? []), block])
      continue
    }
    if (open.length > 0) close()
    if (isNew(block)) addNew(block)
    else units.push({ blocks: [block], inside, added: [] })
  }
  if (open.length > 0) close()
  return { first, units }
}
