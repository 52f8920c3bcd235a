/*
 * Turns two states of a run of inline content into the revised state with marks on it. Tokens give
 * the differing stretches, links that lead elsewhere add more, and the equal gaps between them are
 * searched for changed formats and moved page breaks. The findings become a list of changes in
 * offsets of the revised text, which `InlineMarker` puts in; added breaks have no length, so
 * `markBreaks` wraps them by id afterwards. Original offsets become revised ones by adding a shift
 * that holds within one gap.
 */
import {
  childrenOf,
  formatRuns,
  type HyperlinkNode,
  inlineLength,
  type InlineNode,
  inlineNodeLength,
  inlineText,
  type MarkRevision,
  OBJECT_CHARACTER,
  splitInlines,
  stableStringify,
  type TextFormat,
} from '@/word/model'
import type { ChangeMarks, ChangePlace } from './change-marks'
import { asKept } from './kept-formats'
import { type InlineChange, InlineMarker } from './mark-inlines'
import type { ComparisonOptions, ComparisonScope } from './scope'
import { type Difference, diffTokens, type Token } from './tokens'

type Nodes = readonly InlineNode[]

export interface InlineComparison {
  readonly scope: ComparisonScope
  readonly granularity: NonNullable<ComparisonOptions['granularity']>
  readonly marks: ChangeMarks
  tokensOf(nodes: Nodes): readonly Token[]
  /** Makes deleted content fit into the revised document. */
  adopt(nodes: Nodes): Nodes
  /** Whether formats that are stated differently look the same in the end. */
  readonly looksSame?: LooksSame
}

/**
 * Asked only when the format keys differ, so it can drop a format change but not add one.
 */
type LooksSame = (original: TextFormat, revised: TextFormat) => boolean

/** The revised content with everything marked in which it differs. */
export function redlineInlines(
  { scope, granularity, marks, tokensOf, adopt, looksSame }: InlineComparison,
  original: Nodes,
  revised: Nodes,
  place: ChangePlace,
  comparesFormats = scope.formatting,
): Nodes {
  const [before, after] = [tokensOf(original), tokensOf(revised)]
  // Only the keys count here: texts whose tokens have equal keys yield no text difference, even
  // with paragraph granularity.
  const isSame = before.length === after.length && before.every(({ key }, index) => key === after[index]!.key)
  const whole = { from: 0, to: inlineLength(original), revisedFrom: 0, revisedTo: inlineLength(revised) }
  const others = isSame ? [] : granularity === 'paragraph' ? [whole] : diffTokens(before, after)
  const differences = comparesFormats ? withLinks(others, original, revised) : others

  const changes: InlineChange[] = []
  const formatChanges = comparesFormats ? compareFormats(original, revised, looksSame) : () => []
  let last: Difference = { from: 0, to: 0, revisedFrom: 0, revisedTo: 0 }
  // Handles the gap between the last difference and the given place, so it has to run before
  // `last` moves on.
  const addFormats = ({ from, revisedFrom }: Pick<Difference, 'from' | 'revisedFrom'>) => {
    const length = from - last.to
    // One shift can map the gap only if it is equally long on both sides. With 4 characters
    // against 5, offsets would point at the wrong text, so no formats are compared.
    if (length !== revisedFrom - last.revisedTo) return
    for (const change of formatChanges(last.to, last.revisedTo, length)) {
      changes.push({ ...change, kind: 'formatted', mark: marks.mark('format', place) })
    }
  }
  const [breaks, revisedBreaks] = [pageBreaks(original), pageBreaks(revised)]
  const added = new Set<string>()
  /** Those amid the same words, or at the ends of the text. What stands beside other words comes and goes with them. */
  const addBreaks = ({ from, revisedFrom }: Pick<Difference, 'from' | 'revisedFrom'>) => {
    const shift = last.revisedTo - last.to
    if (from - last.to !== revisedFrom - last.revisedTo) return
    // In a gap from 5 to 12 of a text of length 20, a break at 6 counts, but not one at 5 or 12,
    // which touches a difference. At 0 or 20 nothing lies beyond, so there the edge counts too.
    const isWithin = ({ offset }: PageBreak, start: number, end: number, length: number) =>
      (offset > start || (offset === start && start === 0)) && (offset < end || (offset === end && end === length))
    const olds = breaks.filter((one) => isWithin(one, last.to, from, whole.to))
    const news = revisedBreaks.filter((one) => isWithin(one, last.revisedTo, revisedFrom, whole.revisedTo))
    const isSameBreak = (old: PageBreak, now: PageBreak) =>
      old.breakType === now.breakType && old.offset + shift === now.offset
    // Remembered by id instead of as an `inserted` change, since the marker leaves nodes without
    // length unmarked.
    for (const now of news) if (!olds.some((old) => isSameBreak(old, now))) added.add(now.node.id)
    for (const old of olds) {
      if (news.some((now) => isSameBreak(old, now))) continue
      const mark = marks.mark('delete', place)
      changes.push({ kind: 'deleted', at: old.offset + shift, mark, children: adopt([old.node]) })
    }
  }
  for (const difference of differences) {
    addFormats(difference)
    addBreaks(difference)
    // Set before the blank check below, so that a skipped difference still ends its gap and the
    // next shift is right.
    last = difference
    const { from, to, revisedFrom, revisedTo } = difference
    const removed = sliceNodes(original, from, to)
    // An empty side counts as blank, so a space that was merely added or removed is passed over as
    // well.
    if (!scope.whiteSpace && isBlank(removed) && isBlank(sliceNodes(revised, revisedFrom, revisedTo))) continue
    const children = adopt(removed)
    if (children.length > 0) {
      // Comes before the insertion at the same offset, so that the old words stand in front of the
      // new ones.
      changes.push({ kind: 'deleted', at: revisedFrom, mark: marks.mark('delete', place), children })
    }
    if (revisedFrom < revisedTo) {
      changes.push({ kind: 'inserted', from: revisedFrom, to: revisedTo, mark: marks.mark('insert', place) })
    }
  }
  // The gap after the last difference; without differences it is the whole text.
  const end = { from: whole.to, revisedFrom: whole.revisedTo }
  addFormats(end)
  addBreaks(end)
  // Without changes `revised` itself goes on, not a copy. The marker has to run before
  // `markBreaks`, as wrapped breaks would be nodes that it was not given offsets for.
  const marked = changes.length > 0 ? new InlineMarker(changes, marks, inlineNodeLength).run(revised) : revised
  return added.size > 0 ? markBreaks(marked, marks, marks.mark('insert', place), (id) => added.has(id)) : marked
}

/**
 * A stretch of text, `end` excluded, with its simplified target: anchors `_a` and `_b` without a
 * url both give `#`, so they count as equal.
 */
interface Link {
  readonly start: number
  readonly end: number
  readonly target: string
}

/** Programs name the places that contents lists lead to anew. */
const targetOf = ({ url = '', anchor = '' }: HyperlinkNode) =>
  `${url.replace(/\/$/, '')}#${anchor.startsWith('_') ? '' : anchor}`

/** What leads where. Fields are compared as a whole. */
export function linksIn(nodes: Nodes, start = 0): Link[] {
  let offset = start
  return nodes.flatMap((node) => {
    const at = offset
    offset += inlineNodeLength(node)
    // A link without content covers no text and is left out. A field further down yields no links,
    // but its length has already been added for what follows.
    if (node.type === 'hyperlink') return at < offset ? [{ start: at, end: offset, target: targetOf(node) }] : []
    return node.type === 'field' ? [] : linksIn(childrenOf(node) ?? [], at)
  })
}

/** With those stretches of the same words that lead elsewhere. A link is no look: its words are as good as new. */
function withLinks(differences: readonly Difference[], original: Nodes, revised: Nodes): readonly Difference[] {
  const [olds, news] = [linksIn(original), linksIn(revised)]
  if (olds.length + news.length === 0) return differences
  const targetAt = (links: readonly Link[], offset: number) =>
    links.find(({ start, end }) => start <= offset && offset < end)?.target
  const all: Difference[] = []
  // Joins a difference to the last one if they touch on both sides: 3–5 and 5–8 become 3–8, and so
  // one deletion and one insertion.
  const add = (next: Difference) => {
    const last = all.at(-1)
    const joins = last?.to === next.from && last.revisedTo === next.revisedFrom
    if (joins) all[all.length - 1] = { ...next, from: last.from, revisedFrom: last.revisedFrom }
    else all.push(next)
  }
  let [from, shift] = [0, 0]
  // A sentinel that makes the loop look through the gap after the last difference too. It is never
  // added to the result.
  const end = { from: inlineLength(original), to: Infinity, revisedFrom: inlineLength(revised), revisedTo: Infinity }
  for (const difference of [...differences, end]) {
    // Link edges of both sides in original offsets. They cut the gap into pieces that have a
    // single target on each side: links at 4–8 and 6–10 with no shift cut 0–12 at 4, 6, 8 and 10.
    const edges = olds.flatMap((one) => [one.start, one.end])
    edges.push(...news.flatMap((one) => [one.start - shift, one.end - shift]))
    const inside = edges.filter((edge) => edge > from && edge < difference.from).toSorted((a, b) => a - b)
    for (const to of [...new Set(inside), difference.from]) {
      const isOther = from < to && targetAt(olds, from) !== targetAt(news, from + shift)
      // Pictures stay where they are.
      if (
        isOther &&
        inlineText(sliceNodes(original, from, to))
          .replaceAll(OBJECT_CHARACTER, '')
          .trim()
      ) {
        // Reported as replaced text although the words are equal, so it is deleted and inserted
        // again.
        add({ from, to, revisedFrom: from + shift, revisedTo: to + shift })
      }
      from = to
    }
    if (difference !== end) add(difference)
    ;[from, shift] = [difference.to, difference.revisedTo - difference.to]
  }
  return all
}

interface PageBreak {
  readonly node: InlineNode
  readonly breakType: string
  readonly offset: number
}

/** The breaks of pages and columns, which have no length: only their places tell them from others. */
export function pageBreaks(nodes: Nodes, start = 0): PageBreak[] {
  let offset = start
  return nodes.flatMap((node) => {
    const at = offset
    offset += inlineNodeLength(node)
    // Line breaks are left out here. The offset is that of the text before the break, so
    // neighbouring breaks can share one.
    if (node.type === 'break' && node.breakType !== 'line') return [{ node, breakType: node.breakType, offset: at }]
    return pageBreaks(childrenOf(node) ?? [], at)
  })
}

/**
 * Wraps page and column breaks at any depth, by default each one it reaches, and copies the
 * containers on the way.
 */
export function markBreaks(
  nodes: Nodes,
  marks: ChangeMarks,
  mark: MarkRevision,
  isMeant: (id: string) => boolean = () => true,
): InlineNode[] {
  return nodes.map((node) => {
    if (node.type === 'break' && node.breakType !== 'line' && isMeant(node.id)) return marks.node(mark, [node])
    // Revisions are not entered, so a break that already stands in a mark gets no second one.
    const inner = node.type === 'revision' ? undefined : childrenOf(node)
    return inner ? ({ ...node, children: markBreaks(inner, marks, mark, isMeant) } as InlineNode) : node
  })
}

/** The language of a text isn't part of its look. */
export function textFormatKey(format: object): string {
  const own = Object.entries(format).filter(([key]) => key !== 'language' && !key.startsWith('__'))
  // Rounding happens before the comparison: 10.52 and 10.5 under a name ending in `Pt` both become
  // 10.5 and give the same key.
  return stableStringify(Object.fromEntries(own), asKept)
}

/** Finds the changed looks of text that both sides have. */
export function compareFormats(original: Nodes, revised: Nodes, looksSame: LooksSame = () => false) {
  // The runs are prepared once; the returned function is then called for each gap.
  const runsOf = (nodes: Nodes) => formatRuns(nodes).map((run) => ({ ...run, key: textFormatKey(run.format) }))
  const [olds, runs] = [runsOf(original), runsOf(revised)]
  return (start: number, revisedStart: number, length: number) => {
    const shift = revisedStart - start
    return runs.flatMap((run) =>
      olds.flatMap((old) => {
        // The overlap of both runs and the gap, in revised offsets. An old run 0–6 with shift 2
        // lies at 2–8; against a revised run 5–12 that leaves 5–8.
        const from = Math.max(run.start, old.start + shift, revisedStart)
        const to = Math.min(run.end, old.end + shift, revisedStart + length)
        const isOther = from < to && old.key !== run.key && !looksSame(old.format, run.format)
        return isOther ? [{ from, to, previous: old.format }] : []
      }),
    )
  }
}

export function sliceNodes(nodes: Nodes, from: number, to: number): Nodes {
  if (from === to) return []
  // Cuts at `to` first, because `from` still fits the front part; the other way round `to` would
  // have to be shortened by `from`.
  return splitInlines(splitInlines(nodes, to)[0], from)[1]
}

/**
 * Tabs and empty lists are blank, and containers are if their content is. Other nodes without
 * children are not, so they keep a difference alive.
 */
const isBlank = (nodes: Nodes): boolean =>
  nodes.every((node) =>
    node.type === 'text' ? !node.text.trim() : 'children' in node ? isBlank(node.children) : node.type === 'tab',
  )
