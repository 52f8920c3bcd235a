/*
 * Finds out what became of a document by pairing the blocks of two versions and comparing each
 * pair. One Comparison gathers the differences together with the maps from old to new block ids
 * and back. It aligns blocks by type and text, reports those left without a partner as new or
 * gone, and goes through the cells of paired tables in the same way. Styles come last, because
 * they are placed by means of the finished maps. Chapters and style users are worked out only when
 * a difference needs them.
 */
import { isEqual } from '@/schema'
import {
  blockPlainText,
  buildChapterIndex,
  type InlineNode,
  inlineNodeLength,
  isDeletion,
  paragraphsOf,
  paragraphStyleId,
  paragraphText,
  type ParagraphBlock,
  stableStringify,
  type TableBlock,
  type TableRow,
  type TextFormat,
  walkBlocks,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
  type WordStyle,
} from '@/word/model'
import { alignItems } from './align-items'
import { asKept } from './kept-formats'
import { wholeScope } from './scope'
import { type SeenDocuments, type SeenLook, SeenLooks, seenLooks } from './seen-looks'
import { isStruck } from './settled-blocks'
import { diffTokens, similarity, type Token, Tokenizer } from './tokens'

/** A stretch of a paragraph's text. */
export interface TextStretch {
  /**
   * The paragraph itself, also where the difference is about a table around it.
   */
  readonly blockId: string
  readonly start: number
  /**
   * The end is exclusive, so an equal start and end mark a spot where nothing was taken away or
   * added.
   */
  readonly end: number
}

/**
 * One thing that became different. A paragraph can have several: its text, its format, its objects
 * and its notes are reported apart. Removed stretches count in the original's text and inserted
 * ones in the current text; both are empty where only the look changed.
 */
export interface CompareDiff {
  /** The same for the same difference, as long as its block is there. */
  readonly id: string
  readonly category: 'content' | 'formatting' | 'structure'
  readonly change: 'insert' | 'delete' | 'modify'
  readonly kind: 'paragraph' | 'table' | 'other' | 'text' | 'format' | 'object' | 'note' | 'style' | 'page'
  /** Absent for what is new. */
  readonly originalBlockId?: string
  /** Absent for what is gone. */
  readonly currentBlockId?: string
  /** The text as it is now, or was; the name of a style. */
  readonly text: string
  /** The heading that it stands under. */
  readonly chapterTitle?: string
  readonly removed: readonly TextStretch[]
  readonly inserted: readonly TextStretch[]
}

export interface DocumentDiff {
  /** In the order of the documents. */
  readonly differences: readonly CompareDiff[]
  /** By each block of the original that is still there, the block that it has become, and the other way round. */
  readonly currentOf: ReadonlyMap<string, string>
  /**
   * Filled together with its counterpart, so a pair is in both maps or in neither. Cells' blocks
   * are in them, too, unless their whole table is new or gone.
   */
  readonly originalOf: ReadonlyMap<string, string>
}

/** Paragraphs that share less are not the same one. */
const ALIKE = 0.5
/**
 * Enough for two paragraphs that stand alone in the same place, and the least likeness given to
 * two rows with the same number of cells.
 */
const SAME_PLACE = 0.1
/**
 * Keys that say where something comes from or what it is called, not how it looks. Style ids and
 * names fall under them as well, so a look that depends on these must add them itself.
 */
const SIDE_KEYS = /^(?:id|.*(?:Id|Ids|Path)|source\w*|src|pictureSource|markup|numbering|__docx\w*|name)$/

/** Equal for what looks and reads the same, whatever file it comes from. Files keep lengths less exactly. */
export const contentJson = (value: unknown) =>
  stableStringify(value, (holder, key, inner) => {
    if (SIDE_KEYS.test(key)) return undefined
    // Rounding comes after the conversion and can't replace it: lengths of 17.85 and 17.858 would
    // still differ in hundredths, as 17.85 and 17.86.
    const kept = asKept(holder, key, inner)
    return typeof kept === 'number' ? Math.round(kept * 100) / 100 : kept
  })

/** Lengths of pages as files keep them, in twentieths of a point. */
const inTwips = (lengths: object) =>
  Object.fromEntries(
    Object.entries(lengths).map(([key, px]) => [key, typeof px === 'number' ? Math.round(px * 15) : px]),
  )

/** Sections of new documents leave out what is usual. */
const pageLook = ({ sections }: WordDocument) =>
  contentJson(
    sections.map((section) => ({
      ...section,
      pageSize: inTwips({ width: 816, height: 1056, orientation: 'portrait', ...section.pageSize }),
      pageMargins: inTwips({
        top: 96,
        right: 96,
        bottom: 96,
        left: 96,
        header: 48,
        footer: 48,
        gutter: 0,
        ...section.pageMargins,
      }),
      columnCount: section.columnCount ?? 1,
      columnGap: inTwips([section.columnGap ?? 48]),
      columnTracks: section.columnTracks?.map(inTwips),
      sectionType: section.sectionType ?? 'nextPage',
      type: undefined,
    })),
  )

interface Facts {
  /**
   * The offsets of stretches count in this text.
   */
  readonly text: string
  readonly tokens: readonly Token[]
}

const tokenizer = new Tokenizer(wholeScope, 'word')
/**
 * Kept by the block object, so a block must not be changed in place once it has been compared: its
 * old text and tokens would be used again. An edited block has to be a new object.
 */
const known = new WeakMap<WordBlock, Facts>()
function factsOf(block: WordBlock): Facts {
  let facts = known.get(block)
  if (!facts) {
    const text = block.type === 'paragraph' ? paragraphText(block) : blockPlainText(block)
    // Paragraphs are split by their inline nodes, other blocks by their plain text.
    facts = { text, tokens: block.type === 'paragraph' ? tokenizer.inlines(block.children) : tokenizer.text(text) }
    known.set(block, facts)
  }
  return facts
}

/** What the whole of a paragraph looks like. Of a list its numbers count: only some programs tell its kind. */
const paragraphLook = (paragraph: ParagraphBlock) => {
  const { format, numbering } = paragraph
  // The list settings are taken out of the format, or two files that name the kind of the same
  // list differently would never match.
  const { listType, listLevel, ...own } = format
  // The marker isn't looked at, so an item that merely moves from 1. to 2. looks the same. A
  // multilevel and a decimal list both give level 0 and "decimal" here and are equal;
  // "lowerLetter" is not.
  const list = numbering ? [numbering.level, numbering.format] : [listType, listLevel]
  return contentJson([paragraphStyleId(paragraph), own, list])
}

/** What a paragraph's text looks like, without stretches that are new or gone. */
function textLooks(
  paragraph: ParagraphBlock,
  without: readonly Omit<TextStretch, 'blockId'>[],
  lookOf: (format: TextFormat | undefined) => object | undefined = (format) => format,
): string {
  // Neighbours with the same format are merged into one run, so it doesn't matter into how many
  // nodes a file splits its text.
  const runs: [length: number, format: string][] = []
  let [offset, next] = [0, 0]
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      // Deleted text doesn't move the offset on, so what follows keeps its place in the text that
      // the stretches refer to.
      if (isDeletion(node)) continue
      // A field counts as one piece with its own length and format; other nodes with children are
      // entered.
      if ('children' in node && node.type !== 'field') {
        visit(node.children)
        continue
      }
      const end = offset + inlineNodeLength(node)
      let length = end - offset
      // Stretches must come in ascending order: those that end before this node are passed for
      // good.
      while (next < without.length && without[next]!.end <= offset) next++
      // Counts on from a copy, as a stretch may reach into the next node and has to be subtracted
      // there as well.
      for (let at = next; at < without.length && without[at]!.start < end; at++) {
        // Takes off the part that both share. With "never " inserted at 9 to 15, the bold "never"
        // shrinks from 5 to 0 and the text behind it from 18 to 17. Together with the 9 characters
        // in front that makes one run of 26, just as before the insertion.
        length -= Math.min(end, without[at]!.end) - Math.max(offset, without[at]!.start)
      }
      offset = end
      if (length <= 0) continue
      // A node without a format counts like one whose format is empty.
      const format = contentJson(lookOf('format' in node ? node.format : undefined)) ?? '{}'
      const last = runs.at(-1)
      if (last?.[1] === format) last[0] += length
      else runs.push([length, format])
    }
  }
  visit(paragraph.children)
  return JSON.stringify(runs)
}

/**
 * Lists links by their target and other inline objects by their content, in reading order, so that
 * one that moved past another counts as a change.
 */
function objectsOf(paragraph: ParagraphBlock): string {
  const objects: string[] = []
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      if (isDeletion(node)) continue
      if (node.type === 'hyperlink') objects.push(node.url ?? node.anchor ?? '')
      // What has children is entered and not listed itself. Another choice in a form field is thus
      // reported as changed text and not as a changed object as well.
      if ('children' in node) visit(node.children)
      else if (node.type !== 'text' && node.type !== 'tab' && node.type !== 'break') objects.push(contentJson(node))
    }
  }
  visit(paragraph.children)
  return objects.join('\n')
}

/** What a table looks like, whatever stands in its cells. New tables leave out what is usual. */
export const tableLook = ({ rows, styleOptions = { headerRow: true, bandedRows: true }, ...table }: TableBlock) =>
  contentJson([
    table,
    Object.keys(styleOptions)
      .filter((option) => styleOptions[option as keyof typeof styleOptions])
      .toSorted(),
    rows.map(({ cells, ...row }) => [row, cells.map((cell) => ({ ...cell, blocks: undefined }))]),
  ])

/**
 * Row by row in one flat list. A table within a cell stays one block here and is taken apart when
 * it is paired itself.
 */
const cellBlocks = (table: TableBlock) => table.rows.flatMap(({ cells }) => cells.flatMap(({ blocks }) => blocks))

/** The text of rows that are new or gone, where a table looks different only by them. */
function changedRows(before: TableBlock, after: TableBlock): Partial<Pick<CompareDiff, 'removed' | 'inserted'>> {
  const textOf = ({ cells }: TableRow) => cells.flatMap(({ blocks }) => blocks.map((block) => factsOf(block).text))
  const tokensOf = ({ cells }: TableRow) => cells.flatMap(({ blocks }) => blocks.flatMap((one) => factsOf(one).tokens))
  // Rows are matched by the text of their cells. Those with as many cells as each other keep a
  // likeness of at least 0.1, so a rewritten row can still be found again; with different numbers
  // of cells they get none.
  const steps = alignItems(before.rows, after.rows, {
    keyOf: (row) => JSON.stringify(textOf(row)),
    likeness: (a, b) =>
      a.cells.length === b.cells.length ? Math.max(SAME_PLACE, similarity(tokensOf(a), tokensOf(b))) : undefined,
  })
  const gone = steps.flatMap((step) => (step.kind === 'removed' ? [step.original] : []))
  const made = steps.flatMap((step) => (step.kind === 'inserted' ? [step.revised] : []))
  const lookWithout = (table: TableBlock, rows: readonly TableRow[]) =>
    tableLook({ ...table, rows: table.rows.filter((row) => !rows.includes(row)) })
  // Both tables are compared without the rows that differ. If they still look different, something
  // else changed too, and the difference is reported without stretches.
  if (gone.length + made.length === 0 || lookWithout(before, gone) !== lookWithout(after, made)) return {}
  // A new row with "Cutter" and "9 metres" gives two stretches, 0 to 6 and 0 to 8.
  const stretches = (rows: readonly TableRow[]) =>
    paragraphsOf({ blocks: rows.flatMap(({ cells }) => cells.flatMap(({ blocks }) => blocks)) }).map((one) => ({
      blockId: one.id,
      start: 0,
      end: factsOf(one).text.length,
    }))
  return { removed: stretches(gone), inserted: stretches(made) }
}

/** All of a block's text, for those that are new or gone. */
function wholeText(block: WordBlock): TextStretch[] {
  const stretches: TextStretch[] = []
  // Goes into tables, so a new table is marked by the paragraphs in its cells.
  walkBlocks([block], (one) => {
    const end = one.type === 'paragraph' ? factsOf(one).text.length : 0
    // Empty paragraphs leave no stretch, and a new empty line is reported with none.
    if (end > 0) stretches.push({ blockId: one.id, start: 0, end })
  })
  return stretches
}

/** What stands alone in the same place was changed, however little is left of it. */
const isRewritten = (before: WordBlock, after: WordBlock) =>
  before.type === 'paragraph' &&
  after.type === 'paragraph' &&
  similarity(factsOf(before).tokens, factsOf(after).tokens) >= SAME_PLACE

const kindOf = ({ type }: WordBlock) => (type === 'paragraph' || type === 'table' ? type : 'other')
/** Blocks that are kept without being understood say something, too. */
const categoryOf = ({ type }: WordBlock) => (type === 'paragraph' || type === 'opaque' ? 'content' : 'structure')
/**
 * Without any inline node; a picture alone makes a paragraph count as filled.
 */
const isEmpty = (block: WordBlock) => block.type === 'paragraph' && block.children.length === 0

/** What the notes of a paragraph say. */
function notesOf(paragraph: ParagraphBlock, texts: NoteTexts): readonly string[] {
  // In the order of the references. A reference whose note can't be found still adds an empty
  // string, so that the positions in both documents keep matching.
  const found: string[] = []
  walkInlineNodes([paragraph], (node) => {
    if (node.type === 'footnoteReference') found.push(texts.get(node.footnoteId) ?? '')
    else if (node.type === 'endnoteReference') found.push(texts.get(node.endnoteId) ?? '')
  })
  return found
}

type NoteTexts = ReadonlyMap<string, string>
const noteTexts = ({ footnotes, endnotes }: WordDocument): NoteTexts =>
  new Map([...footnotes, ...endnotes].map(({ id, text }) => [id, text]))

/**
 * Gathers the result of one comparison and serves for a single pair of documents. The blocks must
 * be compared before the styles, which look up their places in the maps filled here.
 */
class Comparison {
  readonly differences: CompareDiff[] = []
  readonly currentOf = new Map<string, string>()
  readonly originalOf = new Map<string, string>()

  constructor(
    private readonly chapterOf: (blockId: string) => string | undefined,
    /** Of both documents; absent when their notes say the same. */
    private readonly notes: readonly [NoteTexts, NoteTexts] | undefined,
    private readonly looks: SeenDocuments,
  ) {}

  /**
   * The id is made of category, change and key, and these must differ between the differences of
   * one block. Text and format share the block's id as key and are told apart by category; a note
   * has the category of the text and needs its own suffix.
   */
  add(
    key: string,
    difference: Omit<CompareDiff, 'id' | 'removed' | 'inserted' | 'chapterTitle'> & {
      readonly removed?: readonly TextStretch[]
      readonly inserted?: readonly TextStretch[]
    },
  ) {
    const { category, change, kind, originalBlockId = '', currentBlockId = '' } = difference
    // The current block decides on the chapter, and the original one stands in for what is gone.
    const chapterTitle = kind === 'page' ? undefined : this.chapterOf(currentBlockId || originalBlockId)
    const id = `word-diff-${category}-${change}-${key}`
    // The empty lists come first so that the difference can replace them, and the id comes after
    // it.
    this.differences.push({ removed: [], inserted: [], ...difference, id, ...(chapterTitle && { chapterTitle }) })
  }

  blocks(originals: readonly WordBlock[], currents: readonly WordBlock[]): void {
    // What is struck says nothing any more, and isn't an empty line either.
    const [olds, nows] = [originals, currents].map((all) => all.filter((block) => !isStruck(block)))
    // The key holds type and text alone, so steps of kind "equal" can still differ in format and
    // have to be paired like the others.
    const steps = alignItems(olds!, nows!, {
      keyOf: (block) => `${block.type} ${factsOf(block).text}`,
      likeness(before, after) {
        if (before.type !== after.type) return undefined
        // Section breaks have no text to compare and get a fixed, low likeness.
        if (before.type === 'sectionBreak') return 0.1
        const value = similarity(factsOf(before).tokens, factsOf(after).tokens)
        // A block that kept its name in the same document is the same one, however much of it was rewritten.
        if (value < ALIKE && before.id === after.id && !isEmpty(before) && !isEmpty(after)) return ALIKE
        // Anything less alike is left as one block gone and another one new.
        return value >= ALIKE ? value : undefined
      },
      worthOf: () => 1,
    })
    for (let index = 0; index < steps.length; index++) {
      // Looks one step back and two ahead; beyond either end there is undefined, which counts as
      // no neighbour.
      const [before, step, next, after] = [-1, 0, 1, 2].map((offset) => steps[index + offset])
      if (!step) continue
      // With several blocks gone or new side by side, nothing tells which has become which, so a
      // lone pair is required.
      const isAlone = before?.kind !== 'removed' && after?.kind !== 'inserted'
      if (step.kind === 'removed' && next?.kind === 'inserted' && isAlone && isRewritten(step.original, next.revised)) {
        this.pair(step.original, next.revised)
        // The inserted block is part of this pair and must not be reported as new in the next
        // round.
        index++
      } else if (step.kind === 'equal' || step.kind === 'changed') this.pair(step.original, step.revised)
      else if (step.kind === 'removed') this.whole('delete', step.original)
      else this.whole('insert', step.revised)
    }
  }

  /**
   * Reports a block that has no partner. A table gives one difference for all its cells, and none
   * of its blocks enters the maps.
   */
  private whole(change: 'insert' | 'delete', block: WordBlock) {
    const places = wholeText(block)
    this.add(block.id, {
      category: categoryOf(block),
      change,
      kind: kindOf(block),
      text: factsOf(block).text,
      ...(change === 'insert'
        ? { currentBlockId: block.id, inserted: places }
        : { originalBlockId: block.id, removed: places }),
    })
  }

  private pair(before: WordBlock, after: WordBlock) {
    // Recorded even when nothing differs, since styles and hosts look up unchanged blocks as well.
    this.currentOf.set(before.id, after.id)
    this.originalOf.set(after.id, before.id)
    // Comes before the check for the same object: notes are kept outside the blocks, so their
    // words can change while the paragraph stays the very same.
    if (this.notes && before.type === 'paragraph' && after.type === 'paragraph') {
      const [olds, nows] = [notesOf(before, this.notes[0]), notesOf(after, this.notes[1])]
      const changed = nows.filter((text, index) => text !== olds[index])
      // Notes are compared by position, which has a meaning only with equal numbers. A reference
      // that was added or removed shows up among the paragraph's objects instead.
      if (olds.length === nows.length && changed.length > 0) {
        const place = { originalBlockId: before.id, currentBlockId: after.id }
        const text = changed.join('\n')
        this.add(`${after.id}-note`, { ...place, category: 'content', change: 'modify', kind: 'note', text })
      }
    }
    if (before === after) {
      // The cells are the same objects, too, but still need their entries in the maps and the look
      // at their notes.
      if (before.type === 'table') for (const block of cellBlocks(before)) this.pair(block, block)
      return
    }
    const pair = { change: 'modify', originalBlockId: before.id, currentBlockId: after.id } as const
    const text = factsOf(after).text
    const { id } = after
    if (before.type === 'table' && after.type === 'table') {
      if (tableLook(before) !== tableLook(after)) {
        this.add(id, { ...pair, category: 'structure', kind: 'table', text, ...changedRows(before, after) })
      }
      // Cells are flattened into one list, so the paragraphs of a new row also appear as
      // insertions of their own, behind the difference of the table.
      this.blocks(cellBlocks(before), cellBlocks(after))
    } else if (before.type === 'paragraph' && after.type === 'paragraph') {
      const stretches = diffTokens(factsOf(before).tokens, factsOf(after).tokens)
      // Both lists have an entry for every stretch. A word that was only inserted leaves an empty
      // stretch at its place in the original.
      const removed = stretches.map(({ from: start, to: end }) => ({ blockId: before.id, start, end }))
      const inserted = stretches.map(({ revisedFrom: start, revisedTo: end }) => ({ blockId: id, start, end }))
      if (stretches.length > 0) {
        this.add(id, { ...pair, category: 'content', kind: 'text', text, removed, inserted })
      }
      // Changed words are cut out on both sides, so a new bold word is a change of text and not of
      // format as well.
      const statesOther =
        paragraphLook(before) !== paragraphLook(after) || textLooks(before, removed) !== textLooks(after, inserted)
      // What is stated differently may still look the same, for instance when a paragraph repeats
      // the values of its style. The resolved looks are therefore asked only after the stated ones
      // differ.
      if (statesOther && !this.looksSame(before, removed, after, inserted))
        this.add(id, { ...pair, category: 'formatting', kind: 'format', text })
      if (objectsOf(before) !== objectsOf(after)) {
        this.add(`${id}-inline`, { ...pair, category: 'structure', kind: 'object', text })
      }
    } else if (factsOf(before).text !== text) this.add(id, { ...pair, category: 'content', kind: 'other', text })
  }

  private looksSame(
    before: ParagraphBlock,
    removed: readonly TextStretch[],
    after: ParagraphBlock,
    inserted: readonly TextStretch[],
  ): boolean {
    const [old, now] = seenLooks(this.looks, before, after)
    // Puts the resolved format in place of the stated one and then measures exactly as before, so
    // both checks leave out the same things.
    const lookOf = (paragraph: ParagraphBlock, without: readonly TextStretch[], { own, text }: SeenLook) =>
      paragraphLook({ ...paragraph, format: own }) + textLooks(paragraph, without, text)
    return lookOf(before, removed, old) === lookOf(after, inserted, now)
  }

  /** Each stands for the first text that has it, in the current document where possible. */
  styles(original: WordDocument, current: WordDocument) {
    const [before, after] = [original, current].map(stylesById) as [StylesById, StylesById]
    let users: readonly ReadonlyMap<string, string>[] | undefined
    for (const id of new Set([...before.keys(), ...after.keys()])) {
      const [old, now] = [before.get(id), after.get(id)]
      // A style that only one document has passes this line and is reported as added or deleted.
      if (old === now || (old && now && styleLook(old) === styleLook(now))) continue
      users ??= [original, current].map(styleUsers)
      const [inOriginal, inCurrent] = users.map((one) => one.get(id))
      // A style that no text uses goes to the first block of the current document. One whose text
      // is gone has no current block and keeps the original one.
      const currentBlockId =
        inCurrent ?? (inOriginal === undefined ? current.blocks[0]?.id : this.currentOf.get(inOriginal))
      const originalBlockId = inCurrent === undefined ? inOriginal : this.originalOf.get(inCurrent)
      this.add(`style-${id}`, {
        category: 'formatting',
        change: !old ? 'insert' : now ? 'modify' : 'delete',
        kind: 'style',
        text: (now ?? old)!.name,
        ...(originalBlockId !== undefined && { originalBlockId }),
        ...(currentBlockId !== undefined && { currentBlockId }),
      })
    }
  }
}

type StylesById = ReadonlyMap<string, WordStyle>

/** Of styles with the same name the first one counts. */
const stylesById = ({ styles }: WordDocument): StylesById =>
  new Map(styles.toReversed().map((style) => [style.id, style]))

/**
 * The name is written separately, because contentJson would leave it out.
 */
const styleLook = ({ name, basedOn, textFormat, paragraphFormat }: WordStyle) =>
  JSON.stringify([name, basedOn]) + contentJson([textFormat, paragraphFormat])

/** The first block with each style. */
function styleUsers({ blocks }: WordDocument): ReadonlyMap<string, string> {
  const users = new Map<string, string>()
  walkBlocks(blocks, (block) => {
    if (block.type !== 'paragraph') return
    const add = (style: string | undefined) => {
      // The first block wins, as later ones find the style already taken.
      if (style !== undefined && !users.has(style)) users.set(style, block.id)
    }
    add(paragraphStyleId(block))
    walkInlineNodes([block], (node) => {
      if (node.type === 'text') add(node.format.characterStyleId)
    })
  })
  return users
}

/**
 * What became of a document. Blocks are found again by what they say, so that the two may come from different files.
 */
export function diffDocuments(original: WordDocument, current: WordDocument): DocumentDiff {
  // Built at the first question for a chapter, so equal documents never pay for it.
  let chapters: readonly ReadonlyMap<string, { readonly title: string; readonly level: number }>[] | undefined
  const notes = [noteTexts(original), noteTexts(current)] as const
  // The texts are compared in order and without their ids, as two files may number the same notes
  // differently.
  const saysSame = isEqual([...notes[0].values()], [...notes[1].values()])
  const comparison = new Comparison(
    (blockId) => {
      chapters ??= [current, original].map((one) => buildChapterIndex(one).index.chapterByBlockId)
      // The current document is asked first; blocks that are gone are found in the original.
      const chapter = chapters[0]!.get(blockId) ?? chapters[1]!.get(blockId)
      return chapter && chapter.level > 0 ? chapter.title : undefined
    },
    saysSame ? undefined : notes,
    [new SeenLooks(original), new SeenLooks(current)],
  )
  // Either may be undefined when a document has no blocks; the id is then left out of the
  // difference.
  const [[before], [first]] = [original.blocks, current.blocks]
  // The comparison of looks is skipped when both documents share the same sections.
  if (original.sections !== current.sections && pageLook(original) !== pageLook(current)) {
    const place = {
      ...(before && { originalBlockId: before.id }),
      ...(first && { currentBlockId: first.id }),
    }
    comparison.add('page-setup', { category: 'formatting', change: 'modify', kind: 'page', text: '', ...place })
  }
  comparison.blocks(original.blocks, current.blocks)
  if (original.styles !== current.styles) comparison.styles(original, current)
  const { differences, currentOf, originalOf } = comparison
  return { differences, currentOf, originalOf }
}
