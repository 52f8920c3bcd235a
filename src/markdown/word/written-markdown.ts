import { mergeTexts } from '@/text/differences'
import type { NumberingDefinition, ParagraphBlock, ParagraphFormat, WordBlock } from '@/word/model'
import { lineBreakOf, smallestChange, type SourceRange } from '../model'
import { isLines } from './command-filter'
import {
  isListItem,
  isListText,
  isOpenLine,
  levelOf,
  listTypeOf,
  marksItemOf,
  outerLevelOf,
  withoutItemMarks,
} from './list-items'
import { type MarkdownWordProjection, projectMarkdownToWord } from './projection'
import { headingLevel, isLooseItem, markdownStyleIds } from './styles'
import { withColumnsOf } from './table-columns'
import { blockToMarkdown, isDiagram, isRule, type LinkNames, linkNamesIn } from './to-markdown'

/** A block of the document and its text in the source. */
interface Entry {
  readonly block: WordBlock
  /** From the block before: blank lines, and what isn't shown, such as link definitions. */
  readonly gap: string
  /** With the marks of lists and quotes around it. */
  readonly text: string
  readonly prefix: string
}

/** How each block stands in the source at one time. */
export interface WrittenState {
  readonly entries: readonly Entry[]
  /** What follows the last block. */
  readonly tail: string
}

/** One stretch of the source and what takes its place. */
export interface SourceEdit extends SourceRange {
  readonly text: string
}

/** The mark of a list item as it stands in the source. */
interface ItemMark {
  readonly type: 'bullet' | 'decimal'
  /** What stands before the mark. */
  readonly indent: string
  readonly mark: string
  readonly room: string
  readonly listId?: string | undefined
}

interface Spelling {
  /** What stands before its further lines. */
  readonly start: string
  readonly content: string
  /** The same in our own way of writing. */
  readonly said: string
}

/** Letters of a paragraph that is typed into. Reading longer ones for each letter would be felt. */
const LONGEST_READ_AGAIN = 20_000

/** A line that gives an address its name. */
const definitionLine =
  /^[ \t>]*\[[^\]\n]+\]:[ \t]*(?:<[^>\n]*>|[^\s<]\S*)(?:[ \t]+(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\)))?[ \t]*$/gm

const markPattern = /([-+*]|\d{1,9}[.)])([ \t]*)$/
/** Of an empty item, which only a blank parts from words. */
const bareMark = /(?:[-+*]|\d[.)])$/

const isNormal = (block: WordBlock) => block.type === 'paragraph' && block.styleId === markdownStyleIds.normal
const isQuote = (block: WordBlock) => block.type === 'paragraph' && block.styleId === markdownStyleIds.quote

/** Whether a paragraph would go on with the words above it. */
const isWords = ({ block, text }: Entry) =>
  block.type === 'paragraph' &&
  block.sourceType !== 'markdown:html' &&
  headingLevel(block.styleId) === undefined &&
  !isLines(block) &&
  !isRule(block) &&
  !isDiagram(block) &&
  !/^[ \t>]*\$\$|\$\$\s*$/.test(text)

/** Whether it says more than what it began with: blanks behind the mark of an item are no words. */
const hasWords = ({ prefix, text }: Entry) => text.slice(prefix.length).trim() !== ''

/** Whether an item without words stands above paragraphs of its own, which a blank line would part from it. */
const wantsWords = (item: Entry, below: Entry | undefined): boolean =>
  isListText(below?.block) &&
  isListItem(item.block) &&
  outerLevelOf(below!.block)! >= levelOf(item.block) &&
  item.text !== '' &&
  !hasWords(item) &&
  !isLines(item.block)

const isInList = (block: WordBlock) => isListItem(block) || isListText(block)
const isWithinItem = (block: WordBlock) => isListText(block) || (isListItem(block) && levelOf(block) > 0)
const listOf = (block: WordBlock | undefined) => (isListItem(block) ? block.listId : undefined)
/** The number that the page shows: a list may go on behind what parts it. */
const countOf = (block: WordBlock) => (isListItem(block) ? block.numbering?.marker : undefined)
const placeOf = (block: WordBlock | undefined) =>
  isListItem(block) ? `${block.id} ${block.listId} ${levelOf(block)}` : block?.id

/** On the lines after the first: blanks as wide as the marks of lists; those of quotes go on. */
const continued = (prefix: string) => prefix.replaceAll(/[^>\s]/g, ' ')

/** The marks of lists and quotes around code, without the indent that is its own. */
const marksOf = (prefix: string) =>
  new RegExp(`\\n${continued(prefix).replaceAll(/\s/g, '[ \\t]?').replaceAll('>', '(?: {0,3}>)?')}`, 'g')

/** Code that was indented needs no fences, unless it begins or ends with a blank line. */
function withIndentOf(content: string, says: string): string {
  const [indent] = /^(?: {4}|\t)/.exec(content) ?? []
  const lines = says.split('\n').slice(1, -1)
  if (!indent || !/^`{3}/.test(says) || !lines[0]?.trim() || !lines.at(-1)!.trim()) return says
  return lines.map((line) => line && indent + line).join('\n')
}

/** An item that just became one of another kind still has its old mark. */
function markOf(prefix: string): ItemMark | undefined {
  const mark = markPattern.exec(prefix)
  if (!mark) return undefined
  const type = /^\d/.test(mark[1]!) ? 'decimal' : 'bullet'
  return { type, indent: prefix.slice(0, mark.index), mark: mark[1]!, room: mark[2] || ' ' }
}

/** How far an indent reaches, with tab stops at every fourth column. */
const widthOf = (indent: string): number =>
  Array.from(indent).reduce((width, sign) => width + (sign === '\t' ? 4 - (width % 4) : 1), 0)

/**
 * The source of a document that is edited as a Word document. Only blocks that say something else than before are
 * written anew, so that nobody's way of writing is lost where nothing was changed.
 */
export class WrittenMarkdown {
  private entries: readonly Entry[]
  private readonly head: string
  private tail: string
  /** Nothing was written before the page was opened. */
  private readonly isBegun: boolean
  private readonly lineBreak: string
  private lists: readonly NumberingDefinition[] = []
  private readonly linkNames: LinkNames
  /** How far its author sets items in below others, if not just below their words. */
  private readonly step: string | undefined
  /** The lines that give addresses their names. */
  private readonly definitions: readonly string[]
  /** What stood before items until the words above them belonged to no item any more. */
  private readonly parted = new Map<string, string>()
  /** What stood behind the numbers of lists until they came right below others. */
  private readonly ownSigns = new Map<string, string>()
  /** How blocks stood in the source before they were changed, by what they say: an undone change brings it back. */
  private readonly before = new Map<string, string>()
  /** How paragraphs were written that had to be written anew. What is typed next may bring it back. */
  private readonly spellings = new Map<string, Spelling>()

  /** `blocks` are those of the projection as the editor keeps them; it may have added some at the end. */
  constructor(source: string, projection: MarkdownWordProjection, blocks: readonly WordBlock[]) {
    const written = withoutItemMarks(projection.document.blocks)
    const places = new Map(written.map(({ id }, index) => [id, index]))
    const pieces = projection.pieces.filter((_, index) => places.has(projection.document.blocks[index]!.id))
    this.lineBreak = lineBreakOf(source)
    this.linkNames = linkNamesIn(source)
    this.definitions = source.match(definitionLine) ?? []
    this.head = source.slice(0, pieces[0]?.start ?? 0)
    this.tail = source.slice(pieces.at(-1)?.end ?? 0)
    this.isBegun = source === ''
    this.entries = withoutItemMarks(blocks).map((block) => {
      const index = places.get(block.id)
      if (index === undefined) return { block, gap: '', text: '', prefix: '' }
      const { start, end, prefix } = pieces[index]!
      const gap = index ? source.slice(pieces[index - 1]!.end, start) : ''
      return { block, gap, text: source.slice(start, end), prefix }
    })
    this.entries = this.entries.map((entry, index, entries) => {
      if (entry.text !== entry.prefix + noWords || blockToMarkdown(entry.block)) return entry
      const bare = { ...entry, text: entry.prefix }
      return wantsWords(bare, entries.slice(index + 1).find(isInSource)) ? bare : entry
    })
    const inner = this.entries.findIndex(({ block }) => isListItem(block) && levelOf(block) === 1)
    const outer = this.entries.findLast(({ block }, at) => at < inner && isListItem(block))
    const step = markOf(this.entries[inner]?.prefix ?? '')?.indent
    this.step = outer && step !== continued(outer.prefix) ? step : undefined
  }

  /** How the blocks stand in the source now. */
  get state(): WrittenState {
    return { entries: this.entries, tail: this.tail }
  }

  /**
   * Takes back or repeats changes: the blocks stand in the source as they did in that state. Answers what has to change
   * there, like `update`.
   */
  restore(state: WrittenState, page: readonly WordBlock[]): SourceEdit | undefined {
    const { entries } = state
    const blocks = withoutItemMarks(page, (id) => isWritten(entries, id))
    if (entries.length !== blocks.length || entries.some(({ block }, index) => block.id !== blocks[index]!.id)) {
      return this.update(page)
    }
    const before = this.isBegun ? textOf(this.entries) : textOf(this.entries) + this.tail
    this.entries = entries.map((entry, index) =>
      entry.block === blocks[index] ? entry : { ...entry, block: blocks[index]! },
    )
    if (!this.isBegun) this.tail = state.tail
    const after = this.isBegun ? textOf(this.entries) : textOf(this.entries) + this.tail
    if (before === after) return undefined
    const { start, end, insert } = smallestChange(before, after)
    return this.closed({ start: this.head.length + start, end: this.head.length + end, text: insert })
  }

  /** A text that begins on the page ends with a line break, as text files do, until nothing is left of it. */
  private closed({ start, end, text }: SourceEdit): SourceEdit {
    if (!this.isBegun || start > 0) return { start, end, text }
    if (!this.tail) {
      this.tail = this.lineBreak
      return { start, end, text: text + this.tail }
    }
    if (text || lengthOf(this.entries) > 0) return { start, end, text }
    const { length } = this.tail
    this.tail = ''
    return { start, end: end + length, text }
  }

  /** What has to change in the source so that it says what the blocks say, with lists by `lists`; nothing when it does. */
  update(page: readonly WordBlock[], lists: readonly NumberingDefinition[] = []): SourceEdit | undefined {
    const old = this.entries
    const blocks = withoutItemMarks(page, (id) => isWritten(old, id))
    this.lists = lists
    const shorter = Math.min(old.length, blocks.length)
    let first = 0
    while (first < shorter && old[first]!.block === blocks[first]) first++
    let same = 0
    while (same < shorter - first && old[old.length - 1 - same]!.block === blocks[blocks.length - 1 - same]) same++
    if (first === old.length - same && first === blocks.length - same) return undefined
    // Code above may still want its last line.
    if (first > 0 && missingEnd(old[first - 1]!)) first--
    // What stands within an item that is new or has moved belongs to it by its indent.
    const [before, after] = [old[old.length - 1 - same]?.block, blocks[blocks.length - 1 - same]]
    const isMoved = old.length !== blocks.length || placeOf(before) !== placeOf(after)
    while (isMoved && same > 0 && isWithinItem(blocks[blocks.length - same]!)) same--
    // Words above what an item began with have its mark now.
    if (marksItemOf(blocks[blocks.length - same - 1], blocks[blocks.length - same])) same--
    const end = old.length - same

    const { written, isWhole } = this.rewrite(blocks.slice(first, blocks.length - same), first, end)
    const rest = old.slice(end)
    const next = rest[0]
    // What stands before the next block may be another one now.
    if (next && !isWhole) {
      const ids = new Set(written.map(({ block }) => block.id))
      const gaps = this.gapsOf(first, end + 1, (id) => !ids.has(id))
      const lost = gaps.filter((gap) => !heldIn(gap) || !written.some((entry) => entry.gap.includes(heldIn(gap))))
      const previous = written.at(-1) ?? old[first - 1]
      // An empty line may stand amid the line breaks between two blocks, or behind that which ends the file.
      const isLine = !next.text && !!previous && !lost.some(heldIn)
      rest[0] = { ...next, gap: isLine ? next.gap : this.gapBetween(previous, next.block, lost, !next.text) }
    }
    for (let at = 0; at < written.length; at++) written[at] = this.kept(written[at]!, written.slice(0, at), first)
    /** How many blocks behind the changed ones may be read as others now: those of an item, and the next one. */
    let reach = 0
    for (let isItems = true; isItems && reach < rest.length; reach++) {
      isItems = isListText(rest[reach]!.block)
      const above = [...written, ...rest.slice(0, reach)]
      rest[reach] = this.kept(this.countedOn(rest[reach]!, above, first, end + reach), above, first)
    }
    reach = Math.max(reach, this.partLists(rest, written, first))
    const kept = old.slice(0, first)
    // What items without words have in the source depends on what stands below them.
    const from = kept.findLastIndex(hasWords) + 1
    const start = this.head.length + lengthOf(kept.slice(0, from))
    let replaced = textOf(old.slice(from, end + reach), old.slice(end + reach))
    let text = textOf([...kept.slice(from), ...written, ...rest.slice(0, reach)], rest.slice(reach))
    if (!next && !isWhole && !this.isBegun) {
      // What stood before a last block that is gone, such as the addresses of links.
      const ids = new Set(written.map(({ block }) => block.id))
      const left = this.gapsOf(first, end, (id) => !ids.has(id))
        .map(heldIn)
        .filter((held) => held && !written.some(({ gap }) => gap.includes(held)))
      const parting = kept.length || text ? this.lineBreak.repeat(2) : ''
      replaced += this.tail
      if (left.length) this.tail = parting + left.join(this.lineBreak.repeat(2)) + this.tail
      text += this.tail
    }
    this.entries = [...kept, ...written, ...rest]
    if (replaced === text) return undefined
    const change = smallestChange(replaced, text)
    return this.closed({ start: start + change.start, end: start + change.end, text: change.insert })
  }

  /** A block as what it is below those that stand above it now. */
  private kept(entry: Entry, written: readonly Entry[], first: number): Entry {
    const { block, gap, text, prefix } = entry
    // Empty lines of the page aren't in the source.
    const isThere = (one: Entry) => one.text.trim() !== ''
    let index = first - 1
    while (index > 0 && !isThere(this.entries[index]!)) index--
    const above = written.findLast(isThere) ?? this.entries[index]
    // At the top, a line of hyphens would begin the settings, which end with the next one.
    if (!above?.text && !this.head.trim() && /^---\s*$/.test(text)) return { ...entry, text: '***' }
    if (!above?.text || !text || heldIn(gap)) return entry
    // What parted words from those above, or from a table, is gone or has become words itself.
    const isOpen = above.block.type === 'table' || isWords(above)
    if (isOpen && !isListItem(block) && isWords(entry) && /^\r?\n$/.test(gap)) {
      const goesOn = !isQuote(block) || isQuote(above.block)
      return goesOn ? { ...entry, gap: this.gapBetween(above, block, []) } : entry
    }
    // Lines of a table right below another one, or below an item, would belong to that.
    const isOutside = isInList(above.block) && widthOf(prefix) < widthOf(continued(above.prefix))
    const takesRows = !markOf(prefix) && (above.block.type === 'table' || isOutside)
    if (block.type === 'table' && takesRows && /^\r?\n$/.test(gap)) {
      return { ...entry, gap: this.gapBetween(above, block, []) }
    }
    if (above.block.type !== 'paragraph') return entry
    const level = outerLevelOf(block)
    const isCode = block.type === 'paragraph' && isLines(block)
    if (isCode && /^(?: {4}|\t)/.test(text.slice(prefix.length))) {
      // An item would take in what is only indented, and the blanks of one that is gone would be a part of it.
      const isWithin = level !== undefined && this.isWithinList(block, level, written, first)
      const item = isWithin ? this.itemBefore(written, first, level) : undefined
      const inner = item ? continued(item.indent + item.mark + item.room) : prefix
      const isOwn = level === undefined ? !isInList(above.block) : isWithin && widthOf(inner) === widthOf(prefix)
      return isOwn ? entry : { ...entry, prefix: inner, text: this.withPrefix(blockToMarkdown(block), inner) }
    }
    // Without their item, the words that stood far in would be code.
    const isLeft = !isListItem(block) && !isCode && /^(?: {4}|\t)/.test(prefix) && hasWords(above)
    if (isLeft && !this.isWithinList(block, level ?? 0, written, first)) {
      const own = isQuote(block) ? '> ' : ''
      return { ...entry, prefix: own, text: this.withPrefix(blockToMarkdown(block, this.linkNames), own) }
    }
    if (isListText(block) && !isCode && /^[ \t]+$/.test(prefix)) {
      const [item] = this.itemsBefore(written, first, level!, true)
      const room = item ? continued(item.indent + item.mark + item.room) : ''
      if (room.includes('>') || widthOf(prefix) >= widthOf(room)) return entry
      return { ...entry, prefix: room, text: this.withPrefix(blockToMarkdown(block, this.linkNames), room) }
    }
    const mark = isListItem(block) ? markOf(prefix) : undefined
    if (!mark || !isListItem(block)) return entry
    if (isListItem(above.block)) {
      if (hasWords(above) && isReadWith(above.block, block) && !isBlankLine(gap)) {
        return { ...entry, gap: this.gapBetween(above, block, []) }
      }
      const isInside = !hasWords(above) && levelOf(above.block) < levelOf(block)
      // Nothing below a blank line belongs to an item without words.
      return isInside && isBlankLine(gap) ? { ...entry, gap: this.lineBreak } : entry
    }
    if (isLines(above.block)) return entry
    // Below words that belong to no item of its list, only a 1 begins one: other numbers would be more of them.
    const isBegun = hasWords(entry) && (mark.type === 'bullet' || Number.parseInt(mark.mark, 10) === 1)
    const added = (prefix.includes('>') ? '>' : '') + this.lineBreak
    if (isBegun || this.isWithinList(block, levelOf(block), written, first)) {
      const before = this.parted.get(block.id)
      this.parted.delete(block.id)
      return before !== undefined && gap === before + added ? { ...entry, gap: before } : entry
    }
    if (/\n[ \t>]*\r?\n/.test(gap)) return entry
    this.parted.set(block.id, gap)
    return { ...entry, gap: gap + added }
  }

  /** Whether a block stands below words of an item on a level, or of one within that. */
  private isWithinList(own: WordBlock, level: number, written: readonly Entry[], first: number): boolean {
    for (let index = first + written.length - 1; index >= 0; index--) {
      const { block, text, prefix } = index >= first ? written[index - first]! : this.entries[index]!
      if (!text) continue
      if (isListItem(block)) {
        const isBeside = isQuote(block) === isQuote(own) || !isListItem(own)
        return isBeside && levelOf(block) >= level
      }
      if (!isListText(block) || !prefix) return markOf(prefix.replace(/[ \t>]+$/, ' ')) !== undefined
    }
    return false
  }

  /** Blocks in the place of the old ones from `first` to `end`; whole when none of those at the end is gone. */
  private rewrite(blocks: readonly WordBlock[], first: number, end: number) {
    const old = this.entries.slice(first, end)
    const places = new Map(old.map((entry, index) => [entry.block.id, index]))
    const written: Entry[] = []
    const rest = this.entriesFrom.bind(this, end)
    /** The blocks from one on, with what stands in the source of them already. */
    function* standing(from: number): Iterable<Entry> {
      for (let at = from; at < blocks.length; at++) {
        const block = blocks[at]!
        const entry = old[places.get(block.id) ?? -1]
        // The mark of an item that moves in or out, too, goes with it.
        const isMoving =
          entry && isListItem(entry.block) && isListItem(block) && levelOf(entry.block) !== levelOf(block)
        yield { gap: '', text: '', ...entry, prefix: isMoving ? '' : (entry?.prefix ?? ''), block }
      }
      yield* rest()
    }
    let last = -1
    let isAdjacent = true
    /** Items were added or went away, so that those after them count on from there. */
    let isRecounted = false
    for (const [at, block] of blocks.entries()) {
      const index = places.get(block.id) ?? -1
      const previous = written.at(-1) ?? this.entries[first - 1]
      if (!isListItem(block) && !isListText(block)) isRecounted = false
      else if (!isAdjacent || (index > last && index !== last + 1) || listOf(block) !== listOf(old[index]?.block)) {
        isRecounted = true
      } else if (index > last && countOf(block) !== countOf(old[index]!.block)) isRecounted = true
      const known = index <= last ? undefined : isRecounted ? this.indented(first + index, written, first) : old[index]!
      const isBelowWords = marksItemOf(previous?.block, block)
      const prefix = isBelowWords
        ? continued(known?.prefix ?? '')
        : known && isRecounted
          ? this.renumbered(known, block, first + index, written, first)
          : known?.prefix
      const own = known && this.changed(known, block, prefix!)
      /** What the item began with until somebody wrote above it. */
      const begun = marksItemOf(block, blocks[at + 1]) ? old[places.get(blocks[at + 1]!.id) ?? -1] : undefined
      if (own) {
        const next = blocks[at + 1]
        if (next && (isListItem(next) || blockToMarkdown(next)))
          own.text += missingEnd({ ...known, ...own, block }).replace('\n', this.lineBreak)
        const [isParted, wasParted] = [block, known.block].map((one) => isReadWith(previous?.block, one))
        const isNext = isAdjacent && index === last + 1 && isParted === wasParted
        const gaps = this.gapsOf(first + last + 1, first + index + 1).filter((gap) => !wasParted || heldIn(gap))
        written.push({ block, gap: isNext ? known.gap : this.gapBetween(previous, block, gaps, !own.text), ...own })
      } else if (begun && markOf(begun.prefix)) {
        const { gap, prefix: mark } = begun
        written.push({ block, gap, prefix: mark, text: this.withPrefix(blockToMarkdown(block, this.linkNames), mark) })
      } else {
        const gaps = known ? this.gapsOf(first + last + 1, first + index + 1) : []
        written.push(this.newEntry(block, previous, written, first, gaps, () => standing(at + 1)))
      }
      isAdjacent = !!own
      if (known) last = index
    }
    return { written, isWhole: isAdjacent && last === old.length - 1 }
  }

  private newEntry(
    block: WordBlock,
    previous: Entry | undefined,
    written: readonly Entry[],
    first: number,
    gaps: readonly string[],
    following: () => Iterable<Entry>,
  ): Entry {
    const says = blockToMarkdown(block, this.linkNames)
    const isBlank = !says && !isListItem(block)
    if (isBlank && !gaps.some(heldIn)) return { block, gap: '', text: '', prefix: '' }
    const outerLevel = outerLevelOf(block)
    const [item] = outerLevel === undefined ? [] : this.itemsBefore(written, first, outerLevel, true)
    const isQuoteBelow = isQuote(block) && !!previous && isQuote(previous.block)
    const above = previous && (isListText(block) || isQuoteBelow) ? continued(previous.prefix) : ''
    // A quote goes on below its list without the room of the items.
    const leavesList = !!previous && isInList(previous.block) && !isListText(block)
    const around = item
      ? continued(item.indent + item.mark + item.room)
      : leavesList
        ? above.replace(/[^>]*$/, (room, at) => (at ? ' ' : ''))
        : above
    // Words that are no quote any more can't stay in one with their item.
    const own = isNormal(block) ? around.replace(/>.*/, '') : around
    const prefix = isListItem(block)
      ? this.newItemPrefix(block, written, first, following)
      : isQuote(block) && !own.includes('>')
        ? `${own}> `
        : own
    return { block, gap: this.gapBetween(previous, block, gaps), prefix, text: this.withPrefix(says, prefix) }
  }

  /** A block that stands in the source already; nothing when it became another kind of block. */
  private changed(
    { block: old, text, prefix }: Entry,
    block: WordBlock,
    own: string,
  ): { text: string; readonly prefix: string } | undefined {
    const isSameItem =
      isListItem(old) && isListItem(block)
        ? levelOf(old) === levelOf(block) && listTypeOf(old) === listTypeOf(block)
        : isListItem(old) === isListItem(block)
    const leavesQuote = prefix.includes('>') && !isNormal(old) && isNormal(block)
    const isWithinSame = outerLevelOf(old) === outerLevelOf(block)
    const isSame = old === block || (isSameItem && isWithinSame && isQuote(old) === isQuote(block) && !leavesQuote)
    const says = isSame ? blockToMarkdown(block, this.linkNames) : ''
    // What wasn't in the source yet has no gap before it either.
    if (!isSame || (!text && says)) return undefined
    const said = blockToMarkdown(old, this.linkNames)
    const content = text.slice(prefix.length)
    if (said === says) return { text: own + content, prefix: own }
    const [start, ownStart] = [continued(prefix), continued(own)]
    // What has several lines is written otherwise once it is an item.
    const key = (words: string, lineStart: string) => `${block.id}\n${lineStart}\n${words}`
    if (!this.before.has(key(said, start))) this.before.set(key(said, start), content)
    const former = this.before.get(key(says, ownStart))
    if (former !== undefined) return { text: own + former, prefix: own }
    const known = this.spellings.get(block.id)
    const spelling = known?.start === ownStart ? known : { content, said, start: ownStart }
    // Further lines of an item needn't be indented.
    const isOurs = this.withPrefix(spelling.said, own) === own + spelling.content
    if (block.type === 'paragraph' && !isOurs) {
      const typedInto = this.typedInto(spelling, says, own)
      if (typedInto !== undefined) return { text: own + typedInto, prefix: own }
      this.spellings.set(block.id, spelling)
    }
    const laidOut =
      block.type === 'table'
        ? withColumnsOf(content.replaceAll(marksOf(prefix), '\n'), says, said, this.typedIntoCell)
        : withIndentOf(content, says)
    return { text: this.withPrefix(laidOut, own), prefix: own }
  }

  /**
   * The source of a paragraph with what was changed there, so that the words beside it keep their spelling. Nothing when
   * it wouldn't be read as what the page says.
   */
  private typedInto({ content, said }: Spelling, says: string, prefix: string): string | undefined {
    // Line breaks alone would be left of an emptied paragraph.
    if (!says.trim() || content.length > LONGEST_READ_AGAIN) return undefined
    const isCode = /^(?:`{3}|~{3})/.test(said)
    const marks = isCode ? marksOf(prefix) : prefix.includes('>') ? /\n[ \t>]*/g : /\n[ \t]*/g
    const isRight = (text: string) => {
      if (text.split('\n').length !== content.split('\n').length) return false
      // Blanks at the end say nothing yet.
      return this.readAgain(prefix ? text.replaceAll(marks, '\n') : text, isCode)?.trim() === says.trim()
    }
    // What was typed at the end may stand before or behind what only the source has there.
    return [mergeTexts(said, says, content), mergeTexts(said, content, says)].find(isRight)
  }

  /** The same for a cell of a table. */
  private typedIntoCell = ({ content, said }: Pick<Spelling, 'content' | 'said'>, says: string): string | undefined => {
    if (content === said || content.length > LONGEST_READ_AGAIN) return undefined
    const tableOf = (cell: string) => `| ${cell} |\n| --- |`
    const isRight = (cell: string) => this.readAgain(tableOf(cell)) === tableOf(says)
    return [mergeTexts(said, says, content), mergeTexts(said, content, says)].find(isRight)
  }

  /** What one block of the source says, in our own way of writing. */
  private readAgain(text: string, isCode = false): string | undefined {
    const named = this.definitions.filter(
      (line) => !isCode && text.includes(line.slice(line.indexOf('['), line.indexOf(']'))),
    )
    const read = [text, '', ...named.map((line) => line.replace(/^[ \t>]+/, ''))].join('\n')
    const { blocks } = projectMarkdownToWord(read, { showHtml: () => ({}) }).document
    return blocks.length === 1 ? blockToMarkdown(blocks[0]!, this.linkNames) : undefined
  }

  /**
   * Numbers that count up go on doing so, and an item that is the first one now has the number that its list begins with.
   * Lists that number every item 1 stay as they are.
   */
  private renumbered(
    { prefix }: Entry,
    block: WordBlock,
    index: number,
    written: readonly Entry[],
    first: number,
  ): string {
    const mark = isListItem(block) ? markPattern.exec(prefix) : null
    if (!mark || !isListItem(block) || !/^\d/.test(mark[1]!)) return prefix
    const level = levelOf(block)
    const wasNext = this.itemBefore([], index, level)?.type === 'decimal'
    const below = this.nextItem(this.entriesFrom(index + 1), level)
    const next = this.nextNumber(written, first, level, below)
    const isCountedOn = countOf(block) !== countOf(this.entries[index]!.block)
    if (next === undefined && !wasNext && !isCountedOn) return prefix
    const number = next ?? this.firstNumberOf(block, written, first)
    // Another sign would begin a list of its own.
    const above = this.itemBefore(written, first, level)
    const isSameList = above?.type === 'decimal' && above.listId === block.listId
    const sign = (isSameList ? above.mark : mark[1]!).slice(-1)
    const isClash = next === undefined && !isSameList && this.signAbove(block, written, first) === sign
    const own = isClash ? otherSign(sign) : sign
    return `${prefix.slice(0, mark.index)}${number}${own}${mark[2]}`
  }

  /** The first item behind what now parts its list has the number that the page shows, whatever its author counted by. */
  private countedOn(entry: Entry, written: readonly Entry[], first: number, end: number): Entry {
    const { block, prefix, text } = entry
    const [number] = /^\d+/.exec(countOf(block) ?? '') ?? []
    const [, digits, room] = /(\d+)([.)][ \t]*)$/.exec(prefix) ?? []
    // With a wider number, what stands below its words would stand outside.
    if (!number || !digits || Number(number) === Number(digits) || number.length > digits.length) return entry
    const [wasNext, isNext] = [this.itemBefore([], end, 0), this.itemBefore(written, first, 0)].map(
      (item) => item?.type === 'decimal',
    )
    if (!wasNext || isNext || !isListItem(block) || levelOf(block) > 0) return entry
    const own = prefix.slice(0, -(digits.length + room!.length)) + number + room
    return { ...entry, prefix: own, text: own + text.slice(prefix.length) }
  }

  /** Behind what parts it, a list goes on counting; else it has the number that it begins with. */
  private firstNumberOf(block: ParagraphBlock, written: readonly Entry[], first: number): number {
    const level = levelOf(block)
    const shown = level ? NaN : Number.parseInt(countOf(block) ?? '', 10)
    if (shown >= 0) return shown
    for (let index = first + written.length - 1; index >= 0; index--) {
      const { block: other, prefix } = index >= first ? written[index - first]! : this.entries[index]!
      if (!isListItem(other)) continue
      // Right below the words of an item, only a 1 begins a list.
      if (levelOf(other) < level) return 1
      const mark = levelOf(other) === level && other.listId === block.listId ? markOf(prefix) : undefined
      if (mark?.type === 'decimal') return Number.parseInt(mark.mark, 10) + 1
    }
    const list = this.lists.find(({ id }) => id === block.listId)
    return list?.levels.find((one) => one.level === level)?.start ?? 1
  }

  /** Of a list right below another one: with the same sign, it would go on counting there. */
  private numberSign(block: ParagraphBlock, written: readonly Entry[], first: number): string {
    return otherSign(this.signAbove(block, written, first))
  }

  /** The sign behind the numbers of another list that stands right above an item. */
  private signAbove(block: ParagraphBlock, written: readonly Entry[], first: number): string | undefined {
    for (let index = first + written.length - 1; index >= 0; index--) {
      const { block: other, text, prefix } = index >= first ? written[index - first]! : this.entries[index]!
      if (!text) continue
      if (isListItem(other) ? levelOf(other) > levelOf(block) : /^[ \t]+$/.test(prefix) || isListText(other)) continue
      const isBeside = isListItem(other) && levelOf(other) === levelOf(block) && other.listId !== block.listId
      return isBeside && isQuote(other) === isQuote(block) ? markOf(prefix)?.mark.slice(-1) : undefined
    }
    return undefined
  }

  /**
   * Gives the first list of `rest` another sign behind its numbers if it has come right below another list with the same
   * one, and its own sign back once words part them. Answers how many blocks that reaches.
   */
  private partLists(rest: Entry[], written: readonly Entry[], first: number): number {
    const start = rest.findIndex(isInSource)
    const item = rest[start]?.block
    const sign = markOf(rest[start]?.prefix ?? '')?.mark.slice(-1)
    if (!isListItem(item) || item.listId === undefined || !sign || !/[.)]/.test(sign)) return 0
    const above = this.signAbove(item, written, first)
    const before = this.itemBefore(written, first, levelOf(item))
    const goesOn = before?.type === 'decimal' && before.listId === item.listId
    const parted = above === sign ? otherSign(sign) : this.ownSigns.get(item.listId)
    const own = goesOn ? before.mark.slice(-1) : parted
    if (own === undefined || own === sign || own === above) return 0
    if (above === sign) this.ownSigns.set(item.listId, sign)
    else if (!goesOn) this.ownSigns.delete(item.listId)
    let reach = start
    for (let index = start; index < rest.length; index++) {
      const { block, prefix, text } = rest[index]!
      if (!isListItem(block) || block.listId !== item.listId) {
        if (isInList(block) || !text || /^[ \t]+$/.test(prefix)) continue
        break
      }
      const renamed = prefix.replace(/(\d)[.)](?=[ \t]*$)/, `$1${own}`)
      rest[index] = { ...rest[index]!, prefix: renamed, text: renamed + text.slice(prefix.length) }
      reach = index + 1
    }
    return reach
  }

  /** A block as it stood, but below the words of the item that it is in now. */
  private indented(index: number, written: readonly Entry[], first: number): Entry {
    const entry = this.entries[index]!
    const { block, prefix, text } = entry
    const indent = isListItem(block) ? prefix.slice(0, markPattern.exec(prefix)?.index) : prefix
    const width = widthOf(indent)
    const isAround = (other: Entry) => isListItem(other.block) && widthOf(continued(other.prefix)) <= width
    const around = isListText(block)
      ? this.entries.findLast((other, at) => at < index && isAround(other))?.block
      : undefined
    const level = isListItem(block) ? levelOf(block) : isListItem(around) ? levelOf(around) + 1 : 0
    const parent = this.itemAround(written, first, level)
    const outermost = level ? indent.replace(/(^|>)[ \t]+$/, (_, quote: string) => quote && '> ') : indent
    const inner = parent ? continued(parent.indent + parent.mark + parent.room) : outermost
    const before = isListItem(block) ? this.itemBefore(written, first, level) : undefined
    const beside = before?.indent.includes('>') === isQuote(block) ? before : undefined
    const insideOfIt = beside ? widthOf(continued(beside.indent + beside.mark + beside.room)) : Infinity
    // Four blanks more would make code of it, and fewer may put it into the item before.
    if (widthOf(inner) <= width && width < Math.min(widthOf(inner) + 4, insideOfIt)) return entry
    const outer = (beside?.indent ?? inner) + prefix.slice(indent.length)
    const own = isQuote(block) && prefix.includes('>') && !outer.includes('>') ? `${outer}> ` : outer
    const [start, next] = [continued(prefix), continued(own)]
    const lines = text.slice(prefix.length).split('\n')
    const moved = lines.map((line, at) => (at && line.startsWith(start) ? next + line.slice(start.length) : line))
    return { ...entry, prefix: own, text: own + moved.join('\n') }
  }

  /** The number behind the items before on that level; nothing when there are none with numbers. */
  private nextNumber(written: readonly Entry[], first: number, level: number, below?: ItemMark): number | undefined {
    const [above, next] = this.itemsBefore(written, first, level)
    if (above?.type !== 'decimal') return undefined
    // One with another sign is of the list before.
    const other = next?.mark.slice(-1) === above.mark.slice(-1) ? next : below
    const [last, before] = [above, other].map((item) => Number.parseInt(item?.mark ?? '', 10))
    return last === 1 && before === 1 ? 1 : last! + 1
  }

  private itemBefore(written: readonly Entry[], first: number, level: number): ItemMark | undefined {
    const [item] = this.itemsBefore(written, first, level)
    return item
  }

  /** The item that one on this level stands below, perhaps beyond lines that aren't in the source. */
  private itemAround(written: readonly Entry[], first: number, level: number): ItemMark | undefined {
    const [item] = level ? this.itemsBefore(written, first, level - 1, true) : []
    return item
  }

  /** The marks of the items before on the same level of the same list, from the last. */
  private *itemsBefore(
    written: readonly Entry[],
    first: number,
    level: number,
    passesLines = false,
  ): Iterable<ItemMark> {
    for (let index = first + written.length - 1; index >= 0; index--) {
      const { block, prefix } = index >= first ? written[index - first]! : this.entries[index]!
      if (!isListItem(block)) {
        if (isListText(block) || (passesLines && isOpenLine(block))) continue
        return
      }
      if (levelOf(block) < level) return
      const mark = levelOf(block) === level ? markOf(prefix) : undefined
      if (mark) yield { ...mark, listId: block.listId }
    }
  }

  private *entriesFrom(start: number): Iterable<Entry> {
    for (let index = start; index < this.entries.length; index++) yield this.entries[index]!
  }

  /** The mark of the next item on that level of the same list. */
  private nextItem(following: Iterable<Entry>, level: number, listId?: string): ItemMark | undefined {
    for (const { block, prefix } of following) {
      if (isListText(block)) continue
      if (!isListItem(block) || levelOf(block) < level) return undefined
      const mark = levelOf(block) === level ? markOf(prefix) : undefined
      // Numbers of another list aren't gone on with.
      if (mark) return mark.type === 'decimal' && listId && block.listId !== listId ? undefined : mark
    }
    return undefined
  }

  private newItemPrefix(
    block: ParagraphBlock,
    written: readonly Entry[],
    first: number,
    following: () => Iterable<Entry>,
  ): string {
    const [type, level] = [listTypeOf(block), levelOf(block)]
    const beside = (item: ItemMark | undefined) => (item?.indent.includes('>') === isQuote(block) ? item : undefined)
    const above = beside(this.itemBefore(written, first, level))
    const parent = this.itemAround(written, first, level)
    // Blanks before a tab say nothing.
    const needed = parent ? continued(parent.indent + parent.mark + parent.room).replace(/^ {1,3}\t/, '\t') : ''
    const usual = parent && this.step !== undefined ? parent.indent + this.step : ''
    const isUsual = widthOf(usual) >= widthOf(needed) && widthOf(usual) < widthOf(needed) + 4 && !usual.includes('>')
    const inner = (isUsual ? usual : needed) + (isQuote(block) && !needed.includes('>') ? '> ' : '')
    // Indented less than the item below, it would take that one in.
    const below = above ? undefined : beside(this.nextItem(following(), level, block.listId))
    const sibling = above ?? (below && widthOf(below.indent) >= widthOf(inner) ? below : undefined)
    const outer = continued(sibling?.indent ?? inner)
    if (sibling?.type !== type) {
      const number = () => this.firstNumberOf(block, written, first) + this.numberSign(block, written, first)
      return `${outer}${type === 'bullet' ? '-' : number()} `
    }
    if (type === 'bullet') return outer + sibling.mark + sibling.room
    const next = this.nextNumber(written, first, level, this.nextItem(following(), level))
    const sign = sibling.mark.slice(-1)
    const isClash = !above && this.signAbove(block, written, first) === sign
    const mark = `${next ?? this.firstNumberOf(block, written, first)}${isClash ? otherSign(sign) : sign}`
    return outer + mark + sibling.room
  }

  /** What stood before some of the blocks. Blank lines around a list say nothing about those within. */
  private gapsOf(start: number, end: number, isMeant: (blockId: string) => boolean = () => true): readonly string[] {
    const isInList = (entry: Entry | undefined) => !!entry && (isListItem(entry.block) || isListText(entry.block))
    return this.entries.slice(start, end).flatMap((entry, index) => {
      const isWithin = isInList(entry) && isInList(this.entries[start + index - 1])
      return isMeant(entry.block.id) && (isWithin || heldIn(entry.gap)) ? [entry.gap] : []
    })
  }

  /** Between two blocks that didn't stand side by side. What the gaps in the source held stays. */
  private gapBetween(previous: Entry | undefined, next: WordBlock, gaps: readonly string[], isBlank = false): string {
    const kept = gaps.map(heldIn).filter(Boolean)
    // An empty paragraph isn't in the source.
    if (isBlank && !kept.length) return ''
    const isFirst = !previous
    // Items of one list stand close together, unless they did so with blank lines between them.
    const isTight =
      !!previous &&
      isListItem(previous.block) &&
      isListItem(next) &&
      isQuote(previous.block) === isQuote(next) &&
      !isReadWith(previous.block, next) &&
      !gaps.some(isBlankLine) &&
      (!areLoose(previous.block.format, next.format) || this.isClose(previous.block, next)) &&
      !this.isLoose(previous, levelOf(next))
    const plain = isFirst ? '' : isTight ? '\n' : isQuote(previous.block) && isQuote(next) ? '\n>\n' : '\n\n'
    const gap = kept.length ? `${isFirst ? '' : '\n\n'}${kept.join('\n\n')}\n\n` : plain
    return gap.replaceAll(/\r?\n/g, this.lineBreak)
  }

  /** Whether blank lines stand between an item and the next ones of its list. */
  private isLoose(item: Entry, level: number): boolean {
    const at = this.entries.findIndex(({ block }) => block.id === item.block.id)
    const [before, own, after] = [this.entries[at - 1], this.entries[at], this.entries[at + 1]]
    const isOfList = (entry: Entry | undefined) =>
      isListItem(entry?.block) && levelOf(entry.block) === level && listOf(entry.block) === listOf(item.block)
    if (!own || !isOfList(own)) return false
    return (isOfList(before) && isBlankLine(own.gap)) || (isOfList(after) && isBlankLine(after!.gap))
  }

  /** Whether no blank line stood below one item or above the other: one farther down makes a list loose, too. */
  private isClose(above: WordBlock, below: WordBlock): boolean {
    const places = [this.entries.findIndex(({ block }) => block.id === above.id) + 1]
    places.push(this.entries.findIndex(({ block }) => block.id === below.id))
    return places.some((at) => {
      const [item, next] = [this.entries[at - 1]?.block, this.entries[at]]
      if (!isListItem(item) || !isListItem(next?.block)) return false
      return listOf(item) === listOf(next.block) && levelOf(item) === levelOf(next.block) && !isBlankLine(next.gap)
    })
  }

  private withPrefix(text: string, prefix: string): string {
    const next = continued(prefix)
    const lines = text.split('\n').map((line, index) => {
      if (!index) return prefix + (line && bareMark.test(prefix) ? ' ' : '') + line
      return line ? next + line : next.trimEnd()
    })
    return lines.join(this.lineBreak)
  }

  /** Where a block begins in the source. */
  offsetOf(blockId: string): number | undefined {
    const index = this.entries.findIndex(({ block }) => block.id === blockId)
    if (index < 0) return undefined
    const { gap, prefix } = this.entries[index]!
    const above = lengthOf(this.entries.slice(0, index), this.entries.slice(index))
    return this.head.length + above + gap.length + prefix.length
  }

  /** What gives an empty line of the page one in the source, which has none; nothing for other blocks. */
  lineFor(blockId: string): SourceEdit | undefined {
    const entry = this.entries.find(({ block }) => block.id === blockId)
    if (entry?.block.type !== 'paragraph' || entry.text || entry.gap) return undefined
    const start = this.offsetOf(blockId)!
    return { start, end: start, text: this.lineBreak.repeat(2) }
  }

  /** What puts other Markdown in the place of a block, which isn't changed here. */
  replacementOf(blockId: string, text: string): SourceEdit | undefined {
    const start = this.offsetOf(blockId)
    const piece = start === undefined ? undefined : this.pieceAt(start)
    return piece && { start: start!, end: piece.end, text: text.replaceAll('\n', this.lineBreak) }
  }

  /** The block that a place of the source lies in. */
  pieceAt(offset: number): (SourceRange & { readonly id: string }) | undefined {
    let start = this.head.length
    const texts = textsOf(this.entries)
    for (const [index, { block, gap }] of this.entries.entries()) {
      const text = texts[index]!
      const end = start + gap.length + text.length
      if (end >= offset && (text || (gap && end === offset))) return { id: block.id, start: start + gap.length, end }
      start = end
    }
    return undefined
  }

  get text(): string {
    return this.head + textOf(this.entries) + this.tail
  }
}

/** The last line of code whose author hasn't written it: the code would go on in what comes below. */
function missingEnd({ block, prefix, text }: Entry): string {
  const [first = '', ...lines] = text.slice(prefix.length).split(/\r?\n/)
  const fence = block.type === 'paragraph' && isLines(block) ? /^(?:`{3,}|~{3,})/.exec(first)?.[0] : undefined
  if (!fence) return ''
  const last = lines.at(-1)?.replaceAll(/^[ \t>]+|[ \t]+$/g, '') ?? ''
  return last.startsWith(fence) && !last.replaceAll(fence[0]!, '') ? '' : `\n${continued(prefix)}${fence}`
}

const isWritten = (entries: readonly Entry[], id: string) => entries.some(({ block }) => block.id === id)

/** New items have no room of their own yet, and take that of their neighbours. */
const areLoose = (...formats: readonly ParagraphFormat[]) =>
  formats.some(isLooseItem) && formats.every((format) => isLooseItem(format) || format.spaceAfterPt === undefined)
/** Right below the words of its item, an empty one would be read as more of them, or as what makes a heading of them. */
const isReadWith = (above: WordBlock | undefined, item: WordBlock): boolean =>
  isListItem(above) && isListItem(item) && levelOf(above) < levelOf(item) && !blockToMarkdown(item).trim()
/** What a gap has besides blank lines, which in a quote begin with its mark. */
const heldIn = (gap: string): string => (/[^>\s]/.test(gap) ? gap.trim() : '')
const isBlankLine = (gap: string) => /\n[ \t]*\r?\n/.test(gap)
const otherSign = (sign: string | undefined): string => (sign === '.' ? ')' : '.')

const isInSource = ({ text }: Entry) => text !== ''

/** The words of an item that has none, which keep its further paragraphs in it. */
const noWords = '&nbsp;'

/** What stands in the source of each block, without the gaps; `below` is what follows them there. */
function textsOf(entries: readonly Entry[], below: readonly Entry[] = []): readonly string[] {
  const texts = entries.map(({ text }) => text)
  let next = below.find(isInSource)
  for (let index = entries.length - 1; index >= 0; index--) {
    const entry = entries[index]!
    const { prefix, text } = entry
    if (wantsWords(entry, next)) {
      texts[index] = prefix + (/\s$/.test(prefix) ? '' : ' ') + noWords + text.slice(prefix.length)
    }
    if (isInSource(entry)) next = entry
  }
  return texts
}

function textOf(entries: readonly Entry[], below?: readonly Entry[]): string {
  const texts = textsOf(entries, below)
  return entries.map(({ gap }, index) => gap + texts[index]!).join('')
}

function lengthOf(entries: readonly Entry[], below?: readonly Entry[]): number {
  const texts = textsOf(entries, below)
  return entries.reduce((sum, { gap }, index) => sum + gap.length + texts[index]!.length, 0)
}
