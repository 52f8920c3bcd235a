/*
 * Derives sections from the headings of a document's body and resolves a selector to exactly one
 * of them. The list is built once per document object and serves both the lookup and its refusals,
 * which carry candidates so that a caller can retry by block id. Headings that nearly match are
 * ranked by a likeness that ignores typed numbers. Apart from that, a separate check refuses
 * places for new blocks that would fall inside the range of a comment or bookmark.
 */
import {
  childrenOf,
  collectBookmarkTargets,
  findTopLevelBlock,
  headingLevelOf,
  type InlineNode,
  inlineNodeLength,
  type ParagraphBlock,
  paragraphText,
  type WordDocument,
  type WordPosition,
  walkBlocks,
} from '@/word/model'
import { invalid, refusal } from './errors'
import { redacted, sensitiveBlockIds } from './reading/sensitive-blocks'

/** A heading with everything below it. `start` and `end` count the body's blocks, the end excluded. */
export interface DocumentSection {
  readonly blockId: string
  /** Given by a bookmark at the heading. */
  readonly key?: string
  /**
   * Replaced by a fixed text where the block is sensitive; show this one rather than the
   * paragraph's own text.
   */
  readonly heading: string
  readonly level: number
  readonly start: number
  readonly end: number
  /**
   * The nearest earlier heading of a lower level whose section is still open. Levels may be
   * skipped, so a level 3 can sit directly under a level 1.
   */
  readonly parentBlockId?: string
  readonly paragraph: ParagraphBlock
}

/** Names one section: by exactly one of its heading's block, its key or its heading's text. */
export interface SectionSelector {
  readonly blockId?: string
  readonly key?: string
  readonly heading?: string
  /**
   * Resolved first, by the same rules, and may itself be nested. The section sought must lie below
   * it.
   */
  readonly within?: SectionSelector
}

/** Where new blocks go: behind a block of the body, or at the end of a section. */
export interface Placement {
  readonly afterBlockId?: string
  readonly within?: SectionSelector
}

/**
 * The rest of the bookmark's name is the key: "ap_section_terms" gives "terms".
 */
const KEY_BOOKMARK = 'ap_section_'
const LEAD = 'The section selector must name exactly one heading.'
const MOST_CANDIDATES = 10
const NEAREST = 5

/**
 * Keyed by the document object itself, so this relies on a change producing a new object. A
 * document altered in place would keep its old sections.
 */
const known = new WeakMap<WordDocument, readonly DocumentSection[]>()

/**
 * Walks the body once with a stack of open sections. Headings of level 1, 2, 2 and 1 at blocks 0,
 * 3, 5 and 8 of ten give the spans 0 to 8, 3 to 5, 5 to 8 and 8 to 10. The result is in document
 * order, which later lookups depend on.
 */
export function listSections(document: WordDocument): readonly DocumentSection[] {
  const listed = known.get(document)
  if (listed) return listed
  const hidden = sensitiveBlockIds(document)
  const keys = new Map<string, string>()
  for (const { name, blockId } of collectBookmarkTargets(document)) {
    // The first key bookmark found at a block wins; further ones are ignored.
    if (name.startsWith(KEY_BOOKMARK) && !keys.has(blockId)) keys.set(blockId, name.slice(KEY_BOOKMARK.length))
  }
  type Open = { -readonly [Key in keyof DocumentSection]: DocumentSection[Key] }
  const sections: Open[] = []
  const open: Open[] = []
  for (const [start, block] of document.blocks.entries()) {
    // Only paragraphs directly in the body count, so a heading within a table opens no section.
    // Entries of generated lists are passed over as well.
    if (block.type !== 'paragraph' || block.generatedList) continue
    const level = headingLevelOf(document, block)
    const text = paragraphText(block)
    // A heading without text neither opens a section nor closes the one before it.
    if (level === undefined || text.trim() === '') continue
    // A heading ends the open sections of its own level and deeper; what remains on top is its
    // parent.
    while (open.length > 0 && open.at(-1)!.level >= level) open.pop()!.end = start
    const key = keys.get(block.id)
    const parent = open.at(-1)
    // The end is provisional: it stays at the end of the document unless a later heading closes
    // the section. The heading is stored redacted where needed, so selecting by text compares with
    // the redacted form.
    const section: Open = {
      blockId: block.id,
      ...(key !== undefined && { key }),
      heading: hidden.has(block.id) ? redacted : text,
      level,
      start,
      end: document.blocks.length,
      ...(parent && { parentBlockId: parent.blockId }),
      paragraph: block,
    }
    sections.push(section)
    open.push(section)
  }
  known.set(document, sections)
  return sections
}

/** What failures and answers say of a section. */
export const sectionSummary = ({ blockId, key, heading, level }: DocumentSection) => ({
  blockId,
  heading,
  level,
  ...(key !== undefined && { key }),
})

/**
 * The strict start keeps a parent from counting as inside itself.
 */
const isInside = (section: DocumentSection, parent: DocumentSection | undefined) =>
  !parent || (section.start > parent.start && section.end <= parent.end)

/**
 * Compares exactly, case and spaces included. Headings that occur twice are refused as ambiguous,
 * which "within", a key or a block id can settle.
 */
export function resolveSection(document: WordDocument, selector: SectionSelector): DocumentSection {
  const [name, ...others] = (['blockId', 'key', 'heading'] as const).filter((one) => selector[one] !== undefined)
  // A selector counts as given unless it is undefined, so an empty string also counts.
  if (name === undefined || others.length > 0) {
    throw invalid('Choose exactly one section selector: blockId, key or exact heading.')
  }
  const parent = selector.within && resolveSection(document, selector.within)
  const wanted = selector[name]!
  const sections = listSections(document)
  const matches = sections.filter((section) => isInside(section, parent) && section[name] === wanted)
  if (matches.length > 1) {
    const candidates = matches.slice(0, MOST_CANDIDATES).map(sectionSummary)
    // The candidates are cut at ten, while the total tells how many there were.
    throw refusal('AmbiguousTarget', LEAD, { candidates, total: matches.length })
  }
  const [match] = matches
  if (match) return match
  throw name === 'blockId' ? unknownBlock(document, wanted, parent) : unknownHeading(sections, wanted, parent)
}

/**
 * Finds out why an id names no section, from the most telling case to the least: a heading outside
 * the parent, no such block, a block outside the parent, a block before the first heading, and a
 * block inside a section, whose heading is then offered.
 */
function unknownBlock(document: WordDocument, id: string, parent: DocumentSection | undefined): Error {
  const fail = (message: string, details: Readonly<Record<string, unknown>> = {}) =>
    refusal('TargetNotFound', `${LEAD} ${message}`, { candidates: [], total: 0, ...details })
  const sections = listSections(document)
  const parentBlockId = parent?.blockId
  // Without a parent a heading with this id would have matched already, so finding one here means
  // that the parent excluded it.
  const heading = sections.find(({ blockId }) => blockId === id)
  if (parent && heading) {
    return fail(
      `Block ${id} is a heading but not inside the given parent (block ${parent.blockId}). Drop "within" to target it, or choose the parent it is under.`,
      { candidates: [sectionSummary(heading)], outsideParent: id, parentBlockId },
    )
  }
  const top = findTopLevelBlock(document, id)
  if (!top) return fail(`No block has id ${id}.`)
  // Sections count blocks of the body, so a nested block is judged by the place of the body block
  // that holds it.
  const at = document.blocks.indexOf(top)
  if (parent && (at <= parent.start || at >= parent.end)) {
    return fail(`Block ${id} is not a heading and not inside the given parent (block ${parent.blockId}).`, {
      notHeading: id,
      outsideParent: id,
      parentBlockId,
    })
  }
  // A section comes after those that enclose it, so the last one that spans the block is the
  // innermost.
  const enclosing = sections.findLast(({ start, end }) => start <= at && at < end)
  if (!enclosing) return fail(`Block ${id} is not a heading and no heading precedes it.`, { notHeading: id })
  return fail(
    `Block ${id} is not a heading; it is inside the section headed by block ${enclosing.blockId} (${JSON.stringify(enclosing.heading)}). Target that blockId instead.`,
    { candidates: [sectionSummary(enclosing)], notHeading: id, enclosingBlockId: enclosing.blockId },
  )
}

function unknownHeading(
  sections: readonly DocumentSection[],
  text: string,
  parent: DocumentSection | undefined,
): Error {
  // Only headings inside the parent are offered, best first, with ties in document order. Those
  // that share nothing score 0 and are dropped.
  const near = sections
    .filter((section) => isInside(section, parent))
    .map((section) => ({ section, score: headingSimilarity(text, section.heading) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || a.section.start - b.section.start)
    .slice(0, NEAREST)
    .map(({ section }) => sectionSummary(section))
  const hint =
    near.length > 0
      ? ` No heading matches exactly; details.candidates lists the ${near.length} nearest headings. Retry with one of their blockIds.`
      : ''
  // The total counts exact matches and is therefore 0 even when near headings are listed.
  return refusal('TargetNotFound', LEAD + hint, { candidates: near, total: 0 })
}

/** Letters and digits of a heading without its number, in lower case. */
const normalized = (text: string) => {
  const trimmed = text.trim()
  // A heading that is nothing but a number, such as "2.", would be left empty, so it keeps its
  // whole text.
  const bare = trimmed.slice(numberingPrefixLength(trimmed, 0)) || trimmed
  return bare
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
}

/** Words, and the single characters of scripts that don't part words. */
const tokensOf = (text: string) =>
  text.match(
    /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[^\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+/gu,
  ) ?? []

/** From 0 to 1; 1 only for headings that say the same. */
export function headingSimilarity(first: string, second: string): number {
  const [a, b] = [normalized(first), normalized(second)]
  if (!a || !b) return 0
  if (a === b) return 1
  const [left, right] = [tokensOf(a), tokensOf(b)]
  // A copy from which each paired word is removed, so a word repeated in one heading pairs only as
  // often as the other has it.
  const rest = [...right]
  let paired = 0
  for (const token of left) {
    const at = rest.indexOf(token)
    if (at < 0) continue
    rest.splice(at, 1)
    paired++
  }
  // Twice the pairs over all words: "scope" against "scope of work" gives 2 / 4 = 0.5. The two
  // rules below can only raise this, here to about 0.73 by containment and 0.67 by words.
  let score = (2 * paired) / (left.length + right.length)
  const [shorter, longer] = a.length <= b.length ? [a, b] : [b, a]
  if (longer.includes(shorter)) score = Math.max(score, 0.6 + (0.35 * shorter.length) / longer.length)
  const [words, others] = [a.split(' '), b.split(' ')]
  // Works in one direction only: all words of the first heading must be in the second. The order
  // of the arguments can thus change the score.
  if (words.every((word) => others.includes(word))) {
    score = Math.max(score, 0.55 + (0.35 * words.length) / Math.max(1, others.length))
  }
  // The same words in another order would reach 1, which is kept for headings that are equal once
  // normalized.
  return Math.min(0.99, score)
}

/**
 * Must run from the largest value to the smallest, with the pairs such as CM in their place,
 * because both loops below take symbols greedily.
 */
const ROMAN = [
  ['M', 1000],
  ['CM', 900],
  ['D', 500],
  ['CD', 400],
  ['C', 100],
  ['XC', 90],
  ['L', 50],
  ['XL', 40],
  ['X', 10],
  ['IX', 9],
  ['V', 5],
  ['IV', 4],
  ['I', 1],
] as const

/**
 * Reads the value, writes it anew and compares. "IIII" reads as 4, which is written "IV", so it is
 * refused. Mixed case such as "Iv" is refused at once.
 */
function isRomanNumeral(text: string): boolean {
  const letters = text.toUpperCase()
  if (letters !== text && letters.toLowerCase() !== text) return false
  let rest = letters
  let value = 0
  for (const [symbol, worth] of ROMAN) {
    while (rest.startsWith(symbol)) {
      rest = rest.slice(symbol.length)
      value += worth
    }
  }
  // Letters left over mean a foreign letter or an order that the table can't read, as in "IC".
  if (rest || value < 1 || value > 3999) return false
  let written = ''
  for (const [symbol, worth] of ROMAN) {
    while (value >= worth) {
      written += symbol
      value -= worth
    }
  }
  return written === letters
}

const isWordCharacter = (character: string | undefined) => character !== undefined && /[\p{L}\p{N}_]/u.test(character)

/** How many characters a typed heading number takes at a place, its closing point or bracket included. */
export function numberingPrefixLength(text: string, index: number): number {
  const rest = text.slice(index)
  const digits = /^\d+(?:\.\d+)*[.)]?/.exec(rest)?.[0]
  if (digits !== undefined) {
    // Digits that run into a word are no number: "1a" gives 0. A closing mark parts them, so
    // "1.Scope" gives 2.
    const isCut = isWordCharacter(rest[digits.length]) && !/[.)]$/.test(digits)
    return isCut ? 0 : digits.length
  }
  const letters = /^[A-Za-z]+/.exec(rest)?.[0]
  // Any single letter may be a number, as in "A.", but several letters must form a Roman numeral.
  if (letters === undefined || (letters.length > 1 && !isRomanNumeral(letters))) return 0
  // Groups of digits are read only behind a single letter: "A.1" takes 3, while "IV.1" gives 0,
  // because its point is followed by a digit.
  const groups = letters.length === 1 ? /^(?:\.\d+)*/.exec(rest.slice(1))![0] : ''
  const closing = /^[.)]/.exec(rest.slice(letters.length + groups.length))?.[0] ?? ''
  const { length } = letters + groups + closing
  // Letters alone could be a word, as in "A house", so a group or closing mark is required.
  return (groups || closing) && !isWordCharacter(rest[length]) ? length : 0
}

interface BookmarkEnds {
  readonly id: string
  readonly name?: string
  readonly isImported: boolean
  /**
   * In the order of the document, so the first and last entries bound the range.
   */
  readonly ends: (WordPosition & { readonly top: number })[]
}

/** Both ends of each bookmark, with the block of the body that holds them. */
function bookmarkEnds(document: WordDocument, topOf: ReadonlyMap<string, number>): BookmarkEnds[] {
  const found = new Map<string, BookmarkEnds>()
  const add = (id: string, name: string | undefined, isImported: boolean, blockId: string, offsets: number[]) => {
    // Name and kind come from the end that is met first; the other end only adds its place.
    const one = found.get(id) ?? { id, ...(name !== undefined && { name }), isImported, ends: [] }
    found.set(id, one)
    for (const offset of offsets) one.ends.push({ blockId, offset, top: topOf.get(blockId)! })
  }
  const visit = (nodes: readonly InlineNode[], blockId: string, from: number) => {
    let offset = from
    for (const node of nodes) {
      const end = offset + inlineNodeLength(node)
      // A bookmark node wraps its content and gives both ends at once. Imported markers stand
      // alone, give one end each and are joined by their id.
      if (node.type === 'bookmark') add(node.name, node.name, false, blockId, [offset, end])
      const isMarker = node.sourceType === 'bookmarkStart' || node.sourceType === 'bookmarkEnd'
      if (isMarker && node.type !== 'bookmark') {
        // The "#" keeps the ids of markers apart from the names used as keys above.
        add(`#${node.sourceId ?? node.id}`, (node as { readonly name?: string }).name, true, blockId, [offset])
      }
      const children = childrenOf(node)
      // Children count from where their node starts, so offsets stay those of the whole paragraph
      // at any depth.
      if (children) visit(children, blockId, offset)
      offset = end
    }
  }
  walkBlocks(document.blocks, (block) => {
    if (block.type === 'paragraph') visit(block.children, block.id, 0)
  })
  return [...found.values()]
}

/** Refuses a place behind a block of the body that lies within a comment's or a bookmark's range. */
export function assertNoAnnotationSplit(document: WordDocument, blockId: string): void {
  const boundary = document.blocks.findIndex(({ id }) => id === blockId)
  // An id that is not directly in the body, such as that of a nested block, passes without a
  // check.
  if (boundary < 0) return
  const topOf = new Map<string, number>()
  // Nested blocks map to the body block that holds them, so a range that ends in a table counts as
  // ending at that table.
  for (const [index, block] of document.blocks.entries()) walkBlocks([block], ({ id }) => void topOf.set(id, index))
  const fail = (
    details: Readonly<Record<string, unknown>>,
    start: WordPosition,
    end: WordPosition,
    [first, last]: readonly [number, number],
  ) =>
    refusal('BoundaryConflict', 'This place lies within the range of a comment or bookmark, which would be split.', {
      ...details,
      startBlockId: document.blocks[first]!.id,
      endBlockId: document.blocks[last]!.id,
      start: { blockId: start.blockId, offset: start.offset },
      end: { blockId: end.blockId, offset: end.offset },
    })
  for (const { id, range } of document.comments) {
    const [anchor, focus] = [topOf.get(range?.anchor.blockId ?? ''), topOf.get(range?.focus.blockId ?? '')]
    // Comments without a range, or with an end outside the body, can't be split here.
    if (!range || anchor === undefined || focus === undefined) continue
    const [first, last] = [Math.min(anchor, focus), Math.max(anchor, focus)]
    // A range over blocks 2 to 4 conflicts with a place behind 2 or 3, but not behind 1 or 4. One
    // that stays within a single block never conflicts.
    if (first > boundary || last <= boundary) continue
    // An anchor may come after its focus when the text was selected backwards; the refusal reports
    // the ends in document order.
    const ends = anchor <= focus ? ([range.anchor, range.focus] as const) : ([range.focus, range.anchor] as const)
    throw fail({ kind: 'comment', id }, ...ends, [first, last])
  }
  for (const { id, name, isImported, ends } of bookmarkEnds(document, topOf)) {
    // There is at least one end, since an entry is made only along with a place. A marker without
    // its partner is both start and end and so never conflicts.
    const [start, end] = [ends[0]!, ends.at(-1)!]
    if (start.top > boundary || end.top <= boundary) continue
    const details = {
      kind: 'bookmark',
      id: isImported ? id.slice(1) : name,
      name,
      ...(isImported && { imported: true }),
      ...(name?.startsWith('_') && { hidden: true }),
    }
    throw fail(details, start, end, [start.top, end.top])
  }
}
