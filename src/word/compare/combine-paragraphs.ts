import {
  formatRuns,
  hasVisibleContent,
  inlineLength,
  type InlineNode,
  inlineText,
  OBJECT_CHARACTER,
  type ParagraphBlock,
  type TextFormat,
  withDeletion,
} from '@/word/model'
import type { BlockComparison } from './block-redline'
import type { Ascription, ChangeMarks, ChangePlace } from './change-marks'
import { compareFormats, sliceNodes, textFormatKey } from './inline-redline'
import { paragraphFormatKey, propertyRevision } from './paragraph-redline'
import { type Addition, contentBefore, lengthBefore, readPendingChanges } from './pending-changes'
import { byPendingChange, type KnownChanges, settleParagraphs } from './settled-paragraphs'
import { type Difference, diffTokens } from './tokens'
import { ChangeWeaver, splitBefore, type WovenChanges } from './weave-changes'

type Mark = ReturnType<ChangeMarks['mark']>
type Placed = { readonly at: number } & ({ readonly nodes: readonly InlineNode[] } | { readonly ends: ParagraphBlock })

/** What stood in paragraphs before all their pending changes. */
export const textBefore = (paragraphs: readonly ParagraphBlock[]): readonly InlineNode[] =>
  paragraphs.length === 1
    ? contentBefore(paragraphs[0]!.children)
    : paragraphs.flatMap(({ children }) => contentBefore(children))

/**
 * The revised paragraphs with the pending changes of the original ones as well. Both were one paragraph before their
 * changes. What differed already then is marked like any other difference. `places` notes where paragraphs went.
 */
export function combineParagraphs(
  comparison: BlockComparison,
  original: readonly ParagraphBlock[],
  revised: readonly ParagraphBlock[],
  places: Map<string, string>,
  known: KnownChanges = {},
): readonly ParagraphBlock[] {
  const { originals, reviseds, reopen } = settleParagraphs(original, revised, comparison.tokensOf, known)
  const look = known.common?.join(revised).at(-1)
  const woven = weaveParagraphs(comparison, originals, reviseds, places, look)
  // Paragraphs that became one stand where that is.
  let place = woven.at(-1)!.id
  for (const { id } of original.toReversed()) places.set(id, (place = places.get(id) ?? place))
  const combined = woven.map(reopen)
  return combined.every((one, index) => one === revised[index]) ? combined : withStruckEnd(combined)
}

/**
 * One person has struck a paragraph behind which the other one wrote: what goes is the end of the struck text, or the new
 * text would run on into the next paragraph.
 */
function withStruckEnd(paragraphs: readonly ParagraphBlock[]): readonly ParagraphBlock[] {
  const from = paragraphs.findLastIndex(({ children }) => hasVisibleContent(contentBefore(children)))
  const [struck, last] = [paragraphs[from], paragraphs.at(-1)!]
  const [end, deletion] = [struck?.markRevision, last.markRevision]
  const isBehind = end?.type === 'insert' && deletion?.type === 'delete'
  if (!isBehind || inlineLength(struck!.children) > 0 || inlineLength(last.children) === 0) return paragraphs
  return paragraphs.with(from, { ...struck!, markRevision: deletion }).with(-1, { ...last, markRevision: end })
}

function weaveParagraphs(
  comparison: BlockComparison,
  originals: readonly ParagraphBlock[],
  reviseds: readonly ParagraphBlock[],
  places: Map<string, string>,
  /** What the last of them looks like once the changes are accepted that the other person has accepted. */
  look: ParagraphBlock | undefined,
): readonly ParagraphBlock[] {
  const { marks } = comparison
  const owner = reviseds.at(-1)!
  const { additions, stretches, markOf } = combinedChanges(comparison, originals, reviseds, { blockId: owner.id })
  const result: ParagraphBlock[] = []
  let start = 0
  let next = 0
  for (const [index, revised] of reviseds.entries()) {
    const length = revised.children.reduce((sum, node) => sum + lengthBefore(node), 0)
    const isLast = index === reviseds.length - 1
    const own: Placed[] = []
    while (next < additions.length && (isLast || (length > 0 && additions[next]!.at <= start + length))) {
      const addition = additions[next++]!
      own.push({ ...addition, at: addition.at - start })
    }
    const parts: { children: readonly InlineNode[]; added: Placed[]; from: number; ends?: ParagraphBlock }[] = []
    let rest = revised.children
    let from = 0
    let added: Placed[] = []
    for (const addition of own) {
      if (!('ends' in addition)) {
        added.push(addition)
        continue
      }
      const [before, after] = splitBefore(rest, addition.at - from)
      parts.push({ children: before, added, from, ends: addition.ends })
      ;[rest, from, added] = [after, addition.at, []]
    }
    parts.push({ children: rest, added, from })
    // The part with the text stays the paragraph that it was; the others are new.
    const kept = Math.max(
      0,
      parts.findIndex(
        ({ children }, part) => part === parts.length - 1 || children.some((node) => lengthBefore(node) > 0),
      ),
    )
    for (const [part, { children, added: inside, from: offset, ends }] of parts.entries()) {
      const to = parts[part + 1]?.from ?? length
      const woven = weave(marks, children, {
        additions: inside.flatMap((one) => ('nodes' in one ? [{ at: one.at - offset, nodes: one.nodes }] : [])),
        stretches: stretches.flatMap((one) => {
          const [a, b] = [Math.max(one.from - start, offset), Math.min(one.to - start, to)]
          return a < b ? [{ ...one, from: a - offset, to: b - offset }] : []
        }),
      })
      const model = ends ?? originals.at(-1)!
      const paragraph = part === kept ? revised : newParagraph(comparison, model)
      const { markRevision: _, ...plain } = paragraph
      const { markRevision: end } = ends ?? revised
      const mark = ends && end ? markOf(end.id, 'insert', end, { blockId: paragraph.id, paragraphMark: true }) : end
      const isSame = woven === paragraph.children && mark === paragraph.markRevision
      result.push(isSame ? paragraph : { ...plain, children: woven, ...(mark && { markRevision: mark }) })
      if (ends) places.set(ends.id, paragraph.id)
    }
    start += length
  }
  const last = result.length - 1
  places.set(originals.at(-1)!.id, result[last]!.id)
  for (const { id } of originals) if (!places.has(id)) places.set(id, result[0]!.id)
  // Where both wrote on behind the text, the last paragraph is this person's own: only its end is that of both.
  const isOwn = [originals, reviseds].every(
    (all) => all.length > 1 && !hasVisibleContent(contentBefore(all.at(-1)!.children)),
  )
  const { markRevision } = originals.at(-1)!
  const { propertyRevision: _, markRevision: __, ...plain } = result[last]!
  const original = isOwn ? { ...plain, ...(markRevision && { markRevision }) } : originals.at(-1)!
  result[last] = withParagraphChanges(comparison, original, result[last]!, markOf, isOwn ? undefined : look)
  return result
}

/** Content of a single paragraph with the pending changes of both. */
export function combineInlines(
  comparison: BlockComparison,
  original: readonly InlineNode[],
  revised: readonly InlineNode[],
  place: ChangePlace,
): readonly InlineNode[] {
  const paragraphOf = (children: readonly InlineNode[]): ParagraphBlock => {
    return { id: '', type: 'paragraph', format: {}, children }
  }
  const settled = settleParagraphs([paragraphOf(original)], [paragraphOf(revised)], comparison.tokensOf)
  const { originals, reviseds, reopen } = settled
  const changes = combinedChanges(comparison, originals, reviseds, place)
  const additions = changes.additions.flatMap((one) => ('nodes' in one ? [one] : []))
  const { children } = reviseds[0]!
  const woven = weave(comparison.marks, children, { additions, stretches: changes.stretches })
  return woven === children ? revised : reopen(paragraphOf(woven)).children
}

const once = <Value>(make: () => Value): (() => Value) => {
  let value: { readonly made: Value } | undefined
  return () => (value ??= { made: make() }).made
}

const authorshipOf = (addition: Addition) =>
  'paragraph' in addition
    ? ([addition.paragraph.markRevision, '\n'] as const)
    : ([addition.node, inlineText(addition.node.children)] as const)

/** Equal for a change that is in both copies because one was made of the other. */
function identityOf(addition: Addition): string {
  const [by, text] = authorshipOf(addition)
  return JSON.stringify([by?.author, by?.date, text])
}

/** Equal for what was written in the same place of both copies, also by two people: both may have added what was missing. */
function placedIdentityOf(addition: Addition, at: number): string {
  const [by, text] = authorshipOf(addition)
  return JSON.stringify(['paragraph' in addition && by?.author, text, at])
}

const weave = (marks: ChangeMarks, nodes: readonly InlineNode[], changes: WovenChanges) =>
  changes.additions.length + changes.stretches.length > 0 ? new ChangeWeaver(changes, marks).run(nodes) : nodes

function newParagraph({ originals }: BlockComparison, model: ParagraphBlock): ParagraphBlock {
  const { markRevision: _, markFormatRevision: __, propertyRevision: ___, ...rest } = model
  return originals.block({ ...rest, children: [] }) as ParagraphBlock
}

const lengthOf = (differences: readonly Difference[]): number =>
  differences.reduce((sum, { from, to, revisedFrom, revisedTo }) => sum + to - from + revisedTo - revisedFrom, 0)

/** The mark that stands for a pending change of the original paragraphs. */
type PendingMark = <Type extends Mark['type']>(
  change: string,
  type: Type,
  by: Ascription,
  at?: ChangePlace,
) => Mark & { readonly type: Type }

/** What the original paragraphs have, placed by what stood in the revised ones before their changes. */
function combinedChanges(
  comparison: BlockComparison,
  originals: readonly ParagraphBlock[],
  reviseds: readonly ParagraphBlock[],
  place: ChangePlace,
): {
  readonly additions: readonly Placed[]
  readonly stretches: WovenChanges['stretches']
  readonly markOf: PendingMark
} {
  const { marks, adopt, scope, granularity, tokensOf } = comparison
  const [before, after] = [textBefore(originals), textBefore(reviseds)]
  const [old, now] = [tokensOf(before), tokensOf(after)]
  const isSame = old.length === now.length && old.every(({ key }, index) => key === now[index]!.key)
  const whole: Difference = { from: 0, to: inlineLength(before), revisedFrom: 0, revisedTo: inlineLength(after) }
  const tokensApart = (paragraphs: readonly ParagraphBlock[]) =>
    paragraphs.flatMap(({ children }) => tokensOf(contentBefore(children)))
  const findDifferences = () => {
    const found = diffTokens(old, now)
    if (originals.length + reviseds.length === 2) return found
    // The last word of a paragraph and the first of the next one are one only where somebody has cut it in two.
    const apart = diffTokens(tokensApart(originals), tokensApart(reviseds))
    return lengthOf(apart) < lengthOf(found) ? apart : found
  }
  const differences = isSame ? [] : granularity === 'paragraph' ? [whole] : findDifferences()

  const made = new Map<string, Mark>()
  const markOf = <Type extends Mark['type']>(change: string, type: Type, by: Ascription, at = place) => {
    let mark = made.get(change)
    if (!mark) made.set(change, (mark = marks.by(by, () => marks.mark(type, at))))
    return { ...mark, type }
  }
  const pending = readPendingChanges(originals)
  const known = readPendingChanges(reviseds).additions
  const has = new Set(known.map(identityOf))
  // Dates may differ: rows that came from another copy give theirs to their texts.
  const same = new Set(pending.additions.map(identityOf))
  const hasThere = new Set(
    known.filter((one) => !same.has(identityOf(one))).map((one) => placedIdentityOf(one, one.at)),
  )
  /** Whether the revised text says the same in the same place. Two pictures or notes look alike, but aren't. */
  const isSaidThere = (one: Addition, at: number): boolean =>
    !authorshipOf(one)[1].includes(OBJECT_CHARACTER) && hasThere.has(placedIdentityOf(one, at))
  const isThere = (one: Addition, at: number): boolean => {
    if (has.has(identityOf(one))) return true
    if (!isSaidThere(one, at)) return false
    if (!('paragraph' in one)) return true
    // Two people who have one name, or none, each made a paragraph for their own words.
    const words = pending.additions.filter((other) => 'node' in other && other.at === one.at)
    return words.length === 0 || words.some((other) => has.has(identityOf(other)) || isSaidThere(other, at))
  }
  const additions: Placed[] = []
  const stretches: WovenChanges['stretches'][number][] = []
  let next = 0
  const addPending = (limit: number, placeOf: (at: number) => number) => {
    for (; next < pending.additions.length && pending.additions[next]!.at <= limit; next++) {
      const addition = pending.additions[next]!
      const at = placeOf(addition.at)
      if (isThere(addition, at)) continue
      if ('paragraph' in addition) additions.push({ at, ends: addition.paragraph })
      else {
        const { node, around } = addition
        // What was written and deleted again while changes were tracked is gone for good.
        const children = adopt(around ? [{ ...around, children: node.children }] : node.children)
        const nodes = children.length > 0 ? [marks.node(markOf(node.revisionId, 'insert', node), children)] : []
        if (nodes.length > 0) additions.push({ at, nodes })
      }
    }
  }
  const compareLooks = scope.formatting ? compareFormats(before, after) : () => []
  const looks = once(() => formatRuns(after).map((run) => ({ ...run, key: textFormatKey(run.format) })))
  /** Whether revised text has a look already that is pending in the original one. */
  const looksLike = (from: number, to: number, format: TextFormat) =>
    looks().every(({ start, end, key }) => end <= from || to <= start || key === textFormatKey(format))
  /** What both have alike, up to a place in each. */
  const addEqual = (from: number, to: number, shift: number) => {
    const accepted: { readonly from: number; readonly to: number }[] = []
    for (const { change, by, format, ...stretch } of pending.stretches) {
      const [a, b] = [Math.max(from, stretch.from), Math.min(to, stretch.to)]
      if (a >= b) continue
      if (format && looksLike(a + shift, b + shift, format)) {
        accepted.push({ from: a + shift, to: b + shift })
        continue
      }
      const type = format ? 'format' : 'delete'
      const mark = () => markOf(change, type, by)
      stretches.push({ from: a + shift, to: b + shift, type, mark, ...(format && { format }) })
    }
    for (const change of compareLooks(from, from + shift, to - from)) {
      if (accepted.some((one) => one.from <= change.from && change.to <= one.to)) continue
      stretches.push({ ...change, type: 'format', mark: once(() => marks.mark('format', place)) })
    }
  }
  let [last, shift] = [0, 0]
  for (const { from, to, revisedFrom, revisedTo } of differences) {
    addEqual(last, from, shift)
    addPending(from, (at) => at + revisedFrom - from)
    // Nobody but its author changes new text without a mark.
    const writer =
      revisedFrom < revisedTo
        ? byPendingChange(sliceNodes(after, revisedFrom, revisedTo))[0]?.of
        : known.flatMap((one) => ('node' in one && one.at === revisedFrom ? one.node : []))[0]
    const deletion = once(() =>
      writer ? marks.by(writer, () => marks.mark('delete', place)) : marks.mark('delete', place),
    )
    const rows = byPendingChange(from < to ? sliceNodes(before, from, to) : [])
    // So what the original has in its place is later, and the revised text is what the other person accepted.
    const later = writer || rows.some(({ of }) => !of) ? undefined : rows[0]?.of
    for (const { of, nodes } of rows) {
      const children = adopt(nodes)
      if (children.length === 0) continue
      // What somebody has added to a new text isn't gone.
      const mark = of && (later || revisedFrom === revisedTo) ? markOf(of.revisionId, 'insert', of) : deletion()
      additions.push({ at: later ? revisedTo : revisedFrom, nodes: [marks.node(mark, children)] })
    }
    addPending(to - 1, () => revisedFrom)
    if (revisedFrom < revisedTo) {
      const type = later ? 'delete' : 'insert'
      const mark = once(() => (later ? marks.by(later, () => marks.mark(type, place)) : marks.mark(type, place)))
      stretches.push({ from: revisedFrom, to: revisedTo, type, mark })
    }
    ;[last, shift] = [to, revisedTo - to]
  }
  addEqual(last, whole.to, shift)
  addPending(Infinity, (at) => at + shift)
  return { additions, stretches, markOf }
}

/** Changes of a paragraph's mark and format. Those that the revised one has already count. */
function withParagraphChanges(
  { marks, originals, scope }: BlockComparison,
  original: ParagraphBlock,
  revised: ParagraphBlock,
  markOf: PendingMark,
  look = revised,
): ParagraphBlock {
  const { markRevision, propertyRevision: change } = original
  let paragraph = revised
  if (markRevision?.type === 'delete' && revised.markRevision?.type !== 'delete') {
    const place = { blockId: revised.id, paragraphMark: true }
    // Text that was struck with its end is one change with it.
    const deletion = markOf(markRevision.id, 'delete', markRevision, place)
    paragraph = { ...paragraph, markRevision: withDeletion(revised.markRevision, deletion) }
  }
  if (revised.propertyRevision) return paragraph
  // Somebody has accepted it already.
  if (change && paragraphFormatKey(original) === paragraphFormatKey(look)) return paragraph
  if (change) {
    const bare = originals.block({ ...original, children: [] }) as ParagraphBlock
    const { format, styleId, listId, listLevel, numbering, outlineLevel, lineHeightRule, __paragraphBorders } = bare
    const { styleId: _, listId: __, listLevel: ___, numbering: ____, outlineLevel: _____, ...others } = paragraph
    const { lineHeightRule: ______, __paragraphBorders: _______, ...rest } = others
    const next: ParagraphBlock = {
      ...rest,
      format,
      ...(styleId !== undefined && { styleId }),
      ...(listId !== undefined && { listId }),
      ...(listLevel !== undefined && { listLevel }),
      ...(numbering && { numbering }),
      ...(outlineLevel !== undefined && { outlineLevel }),
      ...(lineHeightRule && { lineHeightRule }),
      ...(__paragraphBorders && { __paragraphBorders }),
    }
    const { type: ________, ...mark } = marks.by(change, () =>
      marks.mark('format', { blockId: revised.id, paragraphFormat: true }),
    )
    const previous = {
      previousFormat: revised.format,
      ...(revised.styleId !== undefined && { previousStyleId: revised.styleId }),
      ...(revised.listId !== undefined && { previousListId: revised.listId }),
      ...(revised.listLevel !== undefined && { previousListLevel: revised.listLevel }),
      ...(revised.numbering && { previousNumbering: revised.numbering }),
      ...(revised.outlineLevel !== undefined && { previousOutlineLevel: revised.outlineLevel }),
      ...(revised.lineHeightRule && { previousLineHeightRule: revised.lineHeightRule }),
      ...(revised.__paragraphBorders && { previousBorders: revised.__paragraphBorders }),
    }
    return { ...next, propertyRevision: { ...mark, ...previous } }
  }
  const differs = scope.formatting && paragraphFormatKey(original) !== paragraphFormatKey(look)
  return differs ? { ...paragraph, propertyRevision: propertyRevision(marks, original, revised) } : paragraph
}
