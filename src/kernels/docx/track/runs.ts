import {
  idsOfParagraphChanges,
  type InlineNode,
  inlineLength,
  isDeletion,
  joinPlainRuns,
  type MarkRevision,
  type ParagraphChanges,
  type PlainRun,
  runNodes,
  runsOfNodes,
  splitInlines,
  withDeletion,
} from '@/word/model'
import { changesBetween, type TextChange, typedChanges } from '@/text/differences'
import { isSpacedLetter } from '@/text/scripts'
import { changeRange, insertNodes, isSameFormat, removeRange } from '../edit/inline-edit'
import { type ChangeAuthor, deleteTracked, insertTracked, isRecent } from './changes'

/*
 * Headers, footers and notes are written anew as a whole. What others have marked in them stays, and what became different
 * is marked like anything else.
 */

type Nodes = readonly InlineNode[]
type WithRun = InlineNode & { readonly run: PlainRun }

const isEmptyText = (run: PlainRun) => 'text' in run && run.text === '' && run.type !== 'object'

/** It stands for a content control without text. */
const isEmptyControl = (run: PlainRun) => isEmptyText(run) && run.controls !== undefined

/** Every object, field and empty content control counts as one character, which is never cut. */
const nodesOf = (runs: readonly PlainRun[]): InlineNode[] => {
  const asCharacter = (node: InlineNode): InlineNode => {
    if (node.type === 'revision') return { ...node, children: node.children.map(asCharacter) }
    const isText = node.type === 'text' && !isEmptyControl((node as unknown as WithRun).run)
    return isText ? node : ({ id: node.id, type: 'tab', run: (node as WithRun).run } as InlineNode)
  }
  return runNodes(runs).map(asCharacter)
}

function kindOf(run: PlainRun): string {
  if (isEmptyControl(run)) return `control ${run.controls!.at(-1)}`
  if ('fieldType' in run) return `field ${run.fieldType}`
  if ('field' in run && run.field) return `field ${run.field.instruction.trim()}`
  return 'type' in run && run.type === 'object' ? run.node.type : '\t'
}

/** What stands at each place once all changes are accepted. Halves of one letter are never taken for others. */
function charactersOf(nodes: Nodes): string[] {
  return nodes.flatMap((node): string[] => {
    if (isDeletion(node)) return []
    if (node.type === 'revision') return charactersOf(node.children)
    const { run } = node as WithRun
    if (node.type !== 'text') return [kindOf(run)]
    return Array.from(node.text).flatMap((letter) => (letter.length === 1 ? [letter] : [letter, `${letter}2`]))
  })
}

/** The text of runs as it is once all changes are accepted. */
export const finalText = (runs: readonly PlainRun[]): string => charactersOf(nodesOf(runs)).join('')

/** One sign for each place, so that what isn't a letter is compared as well. */
function signsOf(characters: readonly string[], kinds: Map<string, string>): string {
  const signOf = (one: string): string => {
    if (one.length === 1) return one
    // The halves of a letter.
    if (/^[\uD800-\uDBFF][\uDC00-\uDFFF]2?$/.test(one)) return one[one.length - 2]!
    if (!kinds.has(one)) kinds.set(one, String.fromCharCode(0xe000 + kinds.size))
    return kinds.get(one)!
  }
  return characters.map(signOf).join('')
}

const isWord = (text: string) => text !== '' && [...text].every(isSpacedLetter)

/** The same for people to read: what replaces a part of a word is read as another word. */
function wholeWords(before: string, changes: readonly TextChange[]): readonly TextChange[] {
  const joined: TextChange[] = []
  for (const change of changes) {
    const last = joined.at(-1)
    const kept = last && before.slice(last.end, change.start)
    if (!last || !isWord(kept!)) joined.push(change)
    else joined.splice(-1, 1, { start: last.start, end: change.end, text: last.text + kept + change.text })
  }
  return joined.map((change, index) => {
    let { start, end, text } = change
    if (start === end || text === '') {
      // Of equal places for it, the last one: "and sails" goes, not "s and sail".
      const limit = joined[index + 1]?.start ?? before.length
      while (end < limit && before[end] === (text || before.slice(start, end))[0]) {
        if (text) text = text.slice(1) + text[0]
        start++
        end++
      }
      return { start, end, text }
    }
    const isLetter = (index: number) => isSpacedLetter(before[index] ?? '')
    if (isLetter(start) || isSpacedLetter(text[0]!)) while (isLetter(start - 1)) text = before[--start] + text
    if (isLetter(end - 1) || isSpacedLetter(text.at(-1)!)) while (isLetter(end)) text += before[end++]
    return { start, end, text }
  })
}

/** The given runs with the changes that the old ones have, and with their own marked when somebody tracks them. */
export function changeRuns<Run extends PlainRun>(
  before: readonly Run[],
  after: readonly Run[],
  by: ChangeAuthor | undefined,
): readonly Run[] {
  let nodes: Nodes = nodesOf(before)
  const next = nodesOf(after)
  const kinds = new Map<string, string>()
  const [old, now] = [signsOf(charactersOf(nodes), kinds), signsOf(charactersOf(next), kinds)]
  const changes = by ? wholeWords(old, typedChanges(old, now)) : changesBetween(old, now)
  // From the last one on, so that the places of the others stay.
  let behind = now.length - old.length
  for (const { start, end, text } of changes.toReversed()) {
    const to = end + behind
    behind -= text.length - (end - start)
    // What comes new stands behind what goes.
    if (text !== '') {
      const added = splitInlines(splitInlines(next, to)[0], to - text.length)[1]
      nodes = by ? insertTracked(nodes, end, added, by) : insertNodes(nodes, end, added)
    }
    if (end > start) nodes = by ? deleteTracked(nodes, start, end, by) : removeRange(nodes, start, end)
  }
  const runs = joinPlainRuns(runsOfNodes<Run>(withLooks(nodes, next)))
  // An empty run only stands for a control that has no other.
  const sharesControl = (one: Run, other: Run | undefined) => other?.controls?.includes(one.controls!.at(-1)!)
  return runs.filter((run, index) => {
    if (!isEmptyText(run)) return true
    return run.controls && !sharesControl(run, runs[index - 1]) && !sharesControl(run, runs[index + 1])
  })
}

/** A change of format stays as long as the format does, and comments stay where nothing is said of them. */
function withFormatChange(given: PlainRun, before: PlainRun): PlainRun {
  const run = given.comments || !before.comments ? given : { ...given, comments: before.comments }
  const formatOf = (one: PlainRun) => ('format' in one && one.format) || {}
  const stays = before.revision?.type === 'format' && isSameFormat(formatOf(before), formatOf(run))
  return stays ? ({ ...run, revision: before.revision } as PlainRun) : run
}

/** The nodes with the formats and objects of others that say the same. */
function withLooks(nodes: Nodes, next: Nodes): Nodes {
  let out = nodes
  let start = 0
  for (const node of next) {
    const end = start + inlineLength([node])
    const { run } = node as WithRun
    out = changeRange(out, start, end, (one) => [
      { ...one, run: withFormatChange(run, (one as WithRun).run) } as WithRun,
    ])
    start = end
  }
  return out
}

/** The ids of the tracked changes of a paragraph outside of the body. */
export const changesOfLine = (
  runs: readonly Pick<PlainRun, 'revision'>[],
  changes: ParagraphChanges = {},
): readonly string[] => [...runs.flatMap(({ revision }) => revision?.id ?? []), ...idsOfParagraphChanges(changes)]

/** A paragraph written anew. `change` says that it came or goes as a whole. */
export interface RewrittenLine<Line> {
  readonly line: Line
  readonly change?: 'insert' | 'delete'
}

type WithEnd = { readonly changes?: ParagraphChanges }

const isOwnEnd = (end: MarkRevision | undefined, by: ChangeAuthor | undefined): end is MarkRevision =>
  end?.type === 'insert' && end.author === by?.author

/**
 * Who writes into an empty line below `before`: the first words are one change with the line, when the same person has
 * just begun it.
 */
export function authorOfEmptyLine(by: ChangeAuthor | undefined, before: WithEnd | undefined): ChangeAuthor | undefined {
  const end = before?.changes?.markRevision
  if (!by || !isOwnEnd(end, by) || !isRecent(end, by.date)) return by
  return { ...by, revisionId: (type, near) => (type === 'insert' && !near ? end.id : by.revisionId(type, near)) }
}

/**
 * The paragraphs with the ends that came or went with them marked, when `by` tracks them. The last paragraph keeps the
 * last end: it comes and goes with that of the one before it. `isEmpty` finds those of which nothing is left to mark.
 */
export function withTrackedEnds<Line extends WithEnd>(
  rewritten: readonly RewrittenLine<Line>[],
  by: ChangeAuthor | undefined,
  isEmpty: (line: Line) => boolean,
): readonly Line[] {
  const ends = rewritten.map(({ line }) => line.changes?.markRevision)
  const tail = rewritten.findLastIndex(({ change }) => !change) + 1
  const endOf = (index: number) => (tail > 0 && index >= tail ? index - 1 : index)
  const mark = (type: 'insert' | 'delete'): MarkRevision | undefined =>
    by && { id: by.revisionId(type), type, author: by.author, date: by.date }
  const gone = new Set<number>()
  for (const [index, { change }] of rewritten.entries()) {
    if (change !== 'insert') continue
    ends[index] = ends[endOf(index)]
    ends[endOf(index)] = mark('insert')
  }
  for (const [index, { change, line }] of [...rewritten.entries()].toReversed()) {
    if (change !== 'delete') continue
    const end = ends[endOf(index)]
    if (isEmpty(line) && (!by || isOwnEnd(end, by))) {
      ends[endOf(index)] = ends[index]
      gone.add(index)
    } else if (by && end?.type !== 'delete') ends[endOf(index)] = withDeletion(end, mark('delete')!)
  }
  return rewritten.flatMap(({ line }, index) => {
    if (gone.has(index)) return []
    const { markRevision: before, ...others } = line.changes ?? {}
    if (before === ends[index]) return [line]
    const { changes: _, ...rest } = line
    const changes = { ...others, ...(ends[index] && { markRevision: ends[index] }) }
    return [{ ...rest, ...(Object.keys(changes).length > 0 && { changes }) } as Line]
  })
}

/**
 * Pairs the paragraphs of two versions: those that say the same at both ends, and the others in turn. Where one has more,
 * its empty ones stay alone first, so that a line taken out above a text that changed isn't taken for that.
 */
export function pairLines<Line>(
  before: readonly Line[],
  after: readonly Line[],
  textOf: (line: Line) => string,
): readonly (readonly [before: Line | undefined, after: Line | undefined])[] {
  const [old, now] = [before.map(textOf), after.map(textOf)]
  const most = Math.min(old.length, now.length)
  let start = 0
  while (start < most && old[start] === now[start]) start++
  let end = 0
  while (end < most - start && old[old.length - 1 - end] === now[now.length - 1 - end]) end++
  let more = old.length - now.length
  const pairs: (readonly [Line | undefined, Line | undefined])[] = []
  for (let [from, to] = [start, start]; from < old.length - end || to < now.length - end;) {
    const [line, next] = [old.length - end - from, now.length - end - to]
    if (line > 0 && (next === 0 || (more > 0 && old[from] === ''))) {
      pairs.push([before[from++], undefined])
      more--
    } else if (next > 0 && (line === 0 || (more < 0 && now[to] === ''))) {
      pairs.push([undefined, after[to++]])
      more++
    } else pairs.push([before[from++], after[to++]])
  }
  return [
    ...before.slice(0, start).map((line, index) => [line, after[index]] as const),
    ...pairs,
    ...before.slice(old.length - end).map((line, index) => [line, after[now.length - end + index]] as const),
  ]
}
