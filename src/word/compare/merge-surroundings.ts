/*
 * Merges the headers, footers and notes of two copies of a document, line by line, against the
 * base that both came from. mergeSurroundings pairs sections and notes across the three documents
 * and sorts each stretch of lines into left alone, taken from the other copy or in conflict. Its
 * result is plain data; withSurroundings applies it later, together with the choices made for the
 * conflicts. Between the two steps, places are found by the ids of the open document and lines by
 * their index, so both have to speak of the same sections and notes.
 */
import {
  blockPlainText,
  finalMarkupRuns,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  joinPlainRuns,
  type PlainRun,
  plainRunsText,
  type RichTextParagraph,
  runNode,
  runNodes,
  runsOfNodes,
  type WordDocument,
  type WordNote,
  type WordSection,
} from '@/word/model'
import { alignItems } from './align-items'
import type { BlockComparison } from './block-redline'
import { refuseMarks } from './change-marks'
import { contentJson } from './document-diff'
import { redlineInlines } from './inline-redline'
import { matchSequences } from './match-sequences'
import { variants } from './run-redline'
import { wholeScope } from './scope'
import { similarity, Tokenizer } from './tokens'

/** "local" is the open document, "remote" the other copy. */
export type MergeChoice = 'local' | 'remote' | 'both'

/** A header or footer by its section, or a note, in each of the two documents. */
export interface SurroundingPlace {
  readonly kind: 'header' | 'footer' | 'footnote' | 'endnote'
  /**
   * Set for headers and footers only; a note has none.
   */
  readonly variant?: keyof typeof variants
  /**
   * The ids of the same section or note, which may differ between the two documents.
   */
  readonly local: string
  readonly remote: string
}

/** Lines that both have changed. */
export interface SurroundingConflict {
  /**
   * The same id stands on the piece of lines in conflict and is the key under which
   * withSurroundings looks up the choice.
   */
  readonly id: string
  readonly beside: SurroundingPlace
  /**
   * Plain text with one line break between lines. It is empty where that document has no lines in
   * this place, as when one side deleted them.
   */
  readonly baseText: string
  readonly localText: string
  readonly remoteText: string
}

interface LinePiece<Line> {
  /** Lines of the open document, from the one to before the other. */
  readonly from: number
  /**
   * Exclusive. Where it equals `from`, the other copy has added lines before that one and nothing
   * of the open document is replaced.
   */
  readonly to: number
  /** What the other copy has in their place, unless it left them alone. */
  readonly theirs?: readonly Line[]
  /**
   * Comes only together with `theirs`. When `theirs` stands without it, the open document had not
   * changed these lines and they are taken without asking.
   */
  readonly conflictId?: string
}

interface MergedLines<Line> {
  readonly place: SurroundingPlace
  /**
   * The lines that the indexes of the pieces count.
   */
  readonly mine: readonly Line[]
  /**
   * In order and without gaps, unchanged lines included, so that joining the pieces gives the
   * whole text again.
   */
  readonly pieces: readonly LinePiece<Line>[]
}

/** What stands round the text and was changed in the other copy. */
export interface MergedSurroundings {
  readonly headers: readonly MergedLines<HeaderFooterMarkup>[]
  readonly notes: readonly MergedLines<RichTextParagraph>[]
  readonly conflicts: readonly SurroundingConflict[]
  /**
   * Counts stretches taken without a conflict, not lines: three lines added in one place count as
   * one.
   */
  readonly takenCount: number
}

type SideLine = HeaderFooterMarkup | RichTextParagraph
const textOf = (lines: readonly SideLine[]) =>
  lines
    .map((line) => ('table' in line && line.table ? blockPlainText(line.table) : plainRunsText(line.runs)))
    .join('\n')

/** Texts that were just written leave out what is usual; those from files say it. */
const withoutUsual = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(withoutUsual)
  if (typeof value !== 'object' || value === null) return value === false ? undefined : value
  // Drops every key whose value comes to nothing, so { type: 'text', text: 'Hi', bold: false }
  // becomes { text: 'Hi' }. An object left without keys vanishes from its parent, too, while an
  // array stays even when empty.
  const entries = Object.entries(value).flatMap(([key, inner]) => {
    const own = key === 'type' && inner === 'text' ? undefined : withoutUsual(inner)
    return own === undefined ? [] : [[key, own] as const]
  })
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}
function headerKey({ format, alignment, tabStops, ...line }: HeaderFooterMarkup): string {
  // These stand in one place or in both.
  const whole = { ...format, ...(alignment && { alignment }), ...(tabStops && { tabStops }) }
  // Runs are joined first, so that text cut into runs differently does not count as a change.
  return contentJson(withoutUsual({ ...line, format: whole, runs: joinPlainRuns(line.runs) })) ?? ''
}

export function mergeSurroundings(base: WordDocument, local: WordDocument, remote: WordDocument): MergedSurroundings {
  const conflicts: SurroundingConflict[] = []
  let takenCount = 0
  const merge = <Line extends SideLine>(
    place: SurroundingPlace,
    [old, mine, theirs]: readonly [readonly Line[], readonly Line[], readonly Line[]],
    keyOf: (line: Line) => string,
  ): MergedLines<Line>[] => {
    // The three lists are compared by key only, while the pieces carry the lines themselves.
    const pieces = stretchesOf(old.map(keyOf), mine.map(keyOf), theirs.map(keyOf)).map((stretch): LinePiece<Line> => {
      const [before, now, other] = [
        old.slice(...stretch.old),
        mine.slice(...stretch.mine),
        theirs.slice(...stretch.theirs),
      ]
      const [from, to] = stretch.mine
      const [was, is, wanted] = [before, now, other].map((lines) => lines.map(keyOf).join('\n'))
      // Either the other copy left these lines as they were, or both made the same change. The
      // open document keeps its own in both cases.
      if (wanted === was || wanted === is) return { from, to }
      // Only the other copy has changed them. `other` may be an empty list, which means that the
      // lines were deleted there.
      if (is === was) {
        takenCount++
        return { from, to, theirs: other }
      }
      const { kind, variant = '', local: id } = place
      // `from` keeps the conflicts of one place apart: the third line of a section's default
      // header gives "conflict-header-default-<id>-2".
      const conflictId = `conflict-${kind}-${variant}-${id}-${from}`
      const [baseText, localText, remoteText] = [before, now, other].map(textOf) as [string, string, string]
      conflicts.push({ id: conflictId, beside: place, baseText, localText, remoteText })
      // The other copy's lines go along even in a conflict, as withSurroundings needs them for the
      // choices "remote" and "both".
      return { from, to, theirs: other, conflictId }
    })
    // An empty list of lines still counts here, so a place where the only change is a deletion is
    // not lost.
    return pieces.some(({ theirs: other }) => other) ? [{ place, mine, pieces }] : []
  }

  const [toLocal, toRemote] = [local, remote].map(({ sections }) => sameSections(base.sections, sections))
  const headers = base.sections.flatMap((section) => {
    const [mine, theirs] = [toLocal!.get(section), toRemote!.get(section)]
    // A section that either copy no longer has cannot be merged and is passed over; notes are
    // treated alike below.
    if (!mine || !theirs) return []
    return (['header', 'footer'] as const).flatMap((kind) =>
      (['default', 'first', 'even'] as const).flatMap((variant) => {
        // A missing header reads as no lines, so one that was added or removed as a whole is
        // merged like any other lines.
        const linesOf = (one: WordSection) => one[kind]?.[variants[variant]] ?? []
        const place = { kind, variant, local: mine.id, remote: theirs.id }
        return merge(place, [linesOf(section), linesOf(mine), linesOf(theirs)], headerKey)
      }),
    )
  })
  const notes = (['footnotes', 'endnotes'] as const).flatMap((key) => {
    const [inLocal, inRemote] = [local, remote].map((document) => sameNotes(base[key], document[key]))
    return base[key].flatMap((note) => {
      const [mine, theirs] = [inLocal!.get(note), inRemote!.get(note)]
      if (!mine || !theirs) return []
      const place = { kind: key === 'footnotes' ? 'footnote' : 'endnote', local: mine.id, remote: theirs.id } as const
      // Lines of notes are compared by their text alone: a change of format in the other copy is
      // not taken over.
      return merge(place, [bodyOf(note), bodyOf(mine), bodyOf(theirs)], ({ runs }) => plainRunsText(runs))
    })
  })
  return { headers, notes, conflicts, takenCount }
}

/**
 * A note without a body gets one plain line for each line of its text, so that all notes can be
 * merged the same way.
 */
const bodyOf = ({ body, text }: WordNote): readonly RichTextParagraph[] =>
  body ?? text.split('\n').map((line) => ({ runs: [{ text: line }] }))

type Stretch = readonly [from: number, to: number]

/** Cuts three lists where all have the same, and where each has as much. */
function stretchesOf(old: readonly string[], mine: readonly string[], theirs: readonly string[]) {
  const stretches: { readonly old: Stretch; readonly mine: Stretch; readonly theirs: Stretch }[] = []
  // Place in the old list to place in the other copy's, for the lines that both have.
  const inTheirs = new Map(matchSequences(old, theirs))
  // How far each list has been cut. Every cut starts here and ends by moving all three on.
  let [a, b, c] = [0, 0, 0]
  const cut = (toA: number, toB: number, toC: number) => {
    // With as many lines on each side, they are cut one by one, so changes to neighbouring lines
    // don't meet. From old A B C, mine A X C and theirs A B D, lines two and three become separate
    // stretches: X stays, D is taken, and there is no conflict.
    const isPaired = toA - a === toB - b && toA - a === toC - c
    while (isPaired && a < toA) stretches.push({ old: [a, ++a], mine: [b, ++b], theirs: [c, ++c] })
    // With uneven counts nobody can tell which line became which, so the rest is one stretch.
    // Where the other copy alone adds N between A and B, old and mine are [1, 1] and theirs is [1,
    // 2].
    if (a < toA || b < toB || c < toC) stretches.push({ old: [a, toA], mine: [b, toB], theirs: [c, toC] })
    ;[a, b, c] = [toA, toB, toC]
  }
  for (const [place, other] of matchSequences(old, mine)) {
    const third = inTheirs.get(place)
    // A line that only two of the lists share is no place to cut. It falls into the next stretch.
    if (third === undefined) continue
    // First what lies before the shared line, then that line by itself, so that changes on its two
    // sides stay apart.
    cut(place, other, third)
    cut(place + 1, other + 1, third + 1)
  }
  // What follows the last shared line, or everything where there is none.
  cut(old.length, mine.length, theirs.length)
  return stretches
}

const tokenizer = new Tokenizer(wholeScope, 'word')

/** Pairs what says nearly the same. */
function samePairs<Item>(
  base: readonly Item[],
  items: readonly Item[],
  keyOf: (item: Item) => string,
  likeness: (a: Item, b: Item) => number | undefined,
): ReadonlyMap<Item, Item> {
  // Items that were added or have gone get no entry, so looking them up gives undefined.
  const steps = alignItems(base, items, { keyOf, likeness })
  return new Map(
    steps.flatMap((step) =>
      step.kind === 'equal' || step.kind === 'changed' ? [[step.original, step.revised] as const] : [],
    ),
  )
}

/** How far two texts say the same, from 0 to 1. */
export const likenessOf = (a: string, b: string): number => similarity(tokenizer.text(a), tokenizer.text(b))

/**
 * A note without a body, or with an empty one, never counts as new.
 */
const isNewNote = ({ body = [] }: WordNote) =>
  body.length > 0 && body.every(({ runs }) => runs.every(({ revision }) => revision?.type === 'insert'))

/** The notes of one document in another copy of it. */
export const sameNotes = (base: readonly WordNote[], notes: readonly WordNote[]) =>
  samePairs(
    base,
    notes,
    ({ text }) => text,
    (a, b) => {
      const value = likenessOf(a.text, b.text)
      // A note that kept its name is the same one, however much of it was rewritten. New ones may have got the same.
      const hasKeptName = a.id === b.id && !isNewNote(a) && !isNewNote(b)
      // Exactly 0.5 is not enough by itself. A note rewritten to a likeness of 0.3 still counts
      // with 0.1 if it kept its id, and not at all if it did not.
      return value > 0.5 ? value : hasKeptName ? 0.1 : undefined
    },
  )

function sameSections(base: readonly WordSection[], sections: readonly WordSection[]) {
  // With as many sections in both, they are paired by position, whatever their headers say.
  if (base.length === sections.length) return new Map(base.map((section, index) => [section, sections[index]!]))
  const wordsOf = ({ header, footer }: WordSection) =>
    [header, footer].flatMap((one) => Object.values(variants).map((key) => textOf(one?.[key] ?? []))).join('\n')
  // Sections have little text of their own here, so they are compared by the words of their
  // headers and footers. The floor of 0.1 lets even those with nothing in common be paired.
  return samePairs(base, sections, contentJson, (a, b) => Math.max(0.1, likenessOf(wordsOf(a), wordsOf(b))))
}

/** The open document with the merged lines round its text. Its pending changes stay. */
export function withSurroundings(
  comparison: BlockComparison,
  local: WordDocument,
  { headers, notes }: MergedSurroundings,
  choices: ReadonlyMap<string, MergeChoice>,
): WordDocument {
  /** Nothing where all stays. */
  const settle = <Line extends SideLine>(
    { mine, pieces }: MergedLines<Line>,
    pending: readonly Line[],
    take: (theirs: readonly Line[], mine: readonly Line[]) => readonly Line[],
  ): readonly Line[] | undefined => {
    // A conflict without a choice keeps the lines of the open document.
    const choiceOf = ({ theirs, conflictId }: LinePiece<Line>): MergeChoice =>
      !theirs ? 'local' : conflictId === undefined ? 'remote' : (choices.get(conflictId) ?? 'local')
    // Tells the callers to leave the section or note untouched instead of writing equal lines
    // anew.
    if (pieces.every((piece) => choiceOf(piece) === 'local')) return undefined
    // The indexes count the lines of the merge. The document's present lines can stand in for
    // them, with their pending changes, only while there are as many.
    const own = pending.length === mine.length ? pending : mine
    return pieces.flatMap((piece) => {
      const [choice, lines] = [choiceOf(piece), own.slice(piece.from, piece.to)]
      if (choice === 'remote') return take(piece.theirs!, lines)
      // Own lines come first. The others are taken against an empty list, since the pending
      // changes already stand in the own lines and would otherwise appear twice.
      return choice === 'both' ? [...lines, ...take(piece.theirs!, [])] : lines
    })
  }
  const sections = headers.reduce<readonly WordSection[]>((all, merged) => {
    const { kind, variant = 'default', local: id } = merged.place
    const key = variants[variant as keyof typeof variants]
    const part = local.sections.find((one) => one.id === id)?.[kind as 'header' | 'footer']
    const lines = settle(merged, part?.[key] ?? [], (theirs, mine) => takenLines(comparison, theirs, mine))
    if (!lines) return all
    // `one` may already hold another variant from an earlier round, such as a merged first-page
    // header, so its values go over those of `part`.
    return all.map((one) =>
      one.id === id ? { ...one, [kind]: { ...part, ...one[kind as 'header'], [key]: lines } } : one,
    )
  }, local.sections)
  // The kind is part of the key because a footnote and an endnote may have the same id.
  const bodies = new Map(
    notes.flatMap((merged) => {
      const { kind, local: id } = merged.place
      const note = local[kind === 'footnote' ? 'footnotes' : 'endnotes'].find((one) => one.id === id)
      const body = settle(merged, note ? bodyOf(note) : [], (theirs, mine) =>
        theirs.map((given, index) => {
          // Content controls of the other copy are left behind; the pending changes are carried
          // over line by line, by index.
          const { controls: _, ...line } = given
          const runs = withPending(comparison, line.runs, mine[index]?.runs ?? [])
          return { ...line, runs: runs ?? line.runs }
        }),
      )
      return body ? [[`${kind} ${id}`, body] as const] : []
    }),
  )
  const renewed = (kind: 'footnote' | 'endnote', all: readonly WordNote[]) =>
    all.map((note) => {
      const body = bodies.get(`${kind} ${note.id}`)
      // Text and body are set together, so that the two say the same.
      return body ? { ...note, text: textOf(body), body } : note
    })
  // With the styles that the lines brought along.
  const { document } = comparison.originals
  // The document was read only after the lines were settled: copying a header's table can add
  // styles, and that puts a new object in its place.
  return {
    ...document,
    sections,
    ...(bodies.size > 0 && {
      footnotes: renewed('footnote', document.footnotes),
      endnotes: renewed('endnote', document.endnotes),
    }),
  }
}

/** Lines of the other copy's header. Pictures stay those of the open document where both have as many. */
function takenLines(
  comparison: BlockComparison,
  theirs: readonly HeaderFooterMarkup[],
  mine: readonly HeaderFooterMarkup[],
): readonly HeaderFooterMarkup[] {
  const objectsOf = (lines: readonly HeaderFooterMarkup[]) =>
    lines.flatMap(({ runs }) => runs.filter(({ type }) => type === 'object'))
  const own = objectsOf(mine)
  // Counted before any picture is handed out, because `own` shrinks with each one.
  const isSame = objectsOf(theirs).length === own.length
  return theirs.map((given, index): HeaderFooterMarkup => {
    const { partPath: _, controls: __, markup: ___, table, ...line } = given
    // A line beyond the open document's last takes the part of its first line.
    const { partPath, markup } = mine[index] ?? mine[0] ?? {}
    // Pictures are handed out in order across all lines: the second one in the other copy's lines
    // becomes the open document's second, even if it stands in another line.
    const runs = line.runs.map((run): HeaderFooterRun => (run.type === 'object' && isSame ? own.shift()! : run))
    // Only a line at the same index gives its pending changes. The first line, which may have
    // stood in for the part, must not give its own again.
    const pending = withPending(comparison, runs, mine[index] ? (markup ?? []) : [])
    return {
      ...line,
      runs: pending ? finalMarkupRuns(pending) : runs,
      ...(pending && { markup: pending }),
      ...(table && { table: comparison.originals.block(table) as typeof table }),
      ...(partPath !== undefined && { partPath }),
    }
  })
}

/** What the other copy says, with the pending changes of the open document. Nothing when it has none there. */
function withPending<Run extends PlainRun>(
  comparison: BlockComparison,
  theirs: readonly Run[],
  mine: readonly Run[],
): Run[] | undefined {
  if (!mine.some(({ revision }) => revision)) return undefined
  // Marks made from here on come from the comparison below, which is how they are told from the
  // pending ones.
  const before = comparison.marks.records.length
  const adopt = (nodes: Parameters<BlockComparison['adopt']>[0]) => nodes
  const marked = redlineInlines({ ...comparison, adopt }, theirs.map(runNode), runNodes(mine), {}, false)
  // The comparison marks how the open document's line differs from the other copy's, beside what
  // was pending. Refusing just the new marks turns the text back to the other copy's and leaves
  // the pending changes in it.
  return runsOfNodes<Run>(refuseMarks(marked, new Set(comparison.marks.records.slice(before).map(({ id }) => id))))
}
