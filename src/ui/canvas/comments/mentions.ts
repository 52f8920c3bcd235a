import type { CommentRun, MentionRange, ResolvedMention } from './rich-text'

export interface MentionCandidate {
  readonly kind: string
  readonly id: string
  readonly label: string
  readonly avatarUrl?: string
  readonly description?: string
}

/** The people, groups and so on that a host lets its users mention. */
export interface MentionProvider {
  /** Begins a mention; "@" unless given. */
  readonly trigger?: string
  /** Knows a name in a stored text, without the trigger. */
  resolve?(name: string): ResolvedMention | null | undefined
  search(request: {
    readonly query: string
    /** The comment that is answered. */
    readonly threadId?: string
    readonly signal: AbortSignal
  }): Promise<readonly MentionCandidate[]>
}

export const triggerOf = (provider: MentionProvider): string => provider.trigger || '@'

/** The ranges that a text bears out, in order. Of two that overlap the first stays. */
export function normalizeMentionRanges(text: string, ranges: readonly MentionRange[]): MentionRange[] {
  let end = 0
  return ranges
    .toSorted((a, b) => a.start - b.start)
    .filter((range) => {
      const isValid =
        Number.isSafeInteger(range.start) &&
        Number.isSafeInteger(range.end) &&
        range.start >= end &&
        range.end > range.start &&
        range.end <= text.length &&
        text.slice(range.start, range.end) === range.label &&
        !!range.kind &&
        !!range.id
      if (isValid) end = range.end
      return isValid
    })
    .map((range) => ({ ...range }))
}

/** The ranges after an edit: those before it stay, those behind it move, those that it touched are gone. */
export function shiftMentionRanges(ranges: readonly MentionRange[], before: string, after: string): MentionRange[] {
  if (before === after) return ranges.map((range) => ({ ...range }))
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let kept = 0
  while (kept < shorter - start && before.at(-1 - kept) === after.at(-1 - kept)) kept++
  const end = before.length - kept
  const shift = after.length - before.length
  return ranges
    .flatMap((range) => {
      if (range.end <= start) return [{ ...range }]
      return range.start >= end ? [{ ...range, start: range.start + shift, end: range.end + shift }] : []
    })
    .filter((range) => after.slice(range.start, range.end) === range.label)
}

/** A comment's text as it is kept: without space around it. */
export function normalizeCommentText(text: string, mentions: readonly MentionRange[] = []) {
  const trimmed = text.trim()
  const lead = text.length - text.trimStart().length
  const moved = mentions.map((range) => ({ ...range, start: range.start - lead, end: range.end - lead }))
  return { text: trimmed, mentions: normalizeMentionRanges(trimmed, moved) }
}

const NAME = String.raw`[\p{L}\p{M}\p{N}_.+@\-]`
const escapeForPattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&')

/** What is typed behind a trigger, up to the caret. */
export interface MentionQuery {
  /** Where the trigger stands. */
  readonly start: number
  readonly query: string
}

export function findMentionQuery(text: string, caret: number, trigger: string): MentionQuery | undefined {
  const before = text.slice(0, caret)
  const pattern = new RegExp(`(?<!${NAME})${escapeForPattern(trigger)}([\\p{L}\\p{M}\\p{N}_.+\\-]{0,50})$`, 'u')
  const match = pattern.exec(before)
  return match ? { start: match.index, query: match[1]! } : undefined
}

interface FoundMention {
  readonly start: number
  readonly end: number
  readonly mention: ResolvedMention
}

/** The runs with the names that the provider knows as runs of their own. Links win over mentions. */
export function detectMentionsInRuns(
  runs: readonly CommentRun[],
  provider: MentionProvider | null | undefined,
): readonly CommentRun[] {
  if (!provider?.resolve) return runs
  const trigger = triggerOf(provider)
  const text = runs.map((run) => run.text).join('')
  const pattern = new RegExp(`(?<!${NAME})${escapeForPattern(trigger)}(${NAME}+)`, 'gu')
  const found = [...text.matchAll(pattern)].flatMap((match): FoundMention[] => {
    const name = match[1]!
    const shorter = name.replace(/\.+$/, '')
    for (const candidate of shorter && shorter !== name ? [name, shorter] : [name]) {
      const mention = provider.resolve!(candidate)
      if (mention) return [{ start: match.index, end: match.index + trigger.length + candidate.length, mention }]
    }
    return []
  })
  return showMentions(runs, found)
}

/** The same for mentions whose places are known. */
export function showMentionRanges(
  runs: readonly CommentRun[],
  ranges: readonly MentionRange[],
  provider: MentionProvider | null | undefined,
): readonly CommentRun[] {
  const trigger = provider ? triggerOf(provider) : '@'
  const text = runs.map((run) => run.text).join('')
  const found = normalizeMentionRanges(text, ranges).map(({ start, end, label }) => {
    const name = label.startsWith(trigger) ? label.slice(trigger.length) : label
    return { start, end, mention: provider?.resolve?.(name) ?? { label: name } }
  })
  return showMentions(runs, found)
}

function showMentions(runs: readonly CommentRun[], found: readonly FoundMention[]): readonly CommentRun[] {
  let position = 0
  const links = runs.flatMap(({ text, href }) => {
    const start = position
    position += text.length
    return href ? [{ start, end: position }] : []
  })
  const free = found.filter(({ start, end }) => !links.some((link) => link.start < end && start < link.end))
  if (!free.length) return runs
  const shown: CommentRun[] = []
  let offset = 0
  let next = 0
  for (const run of runs) {
    const end = offset + run.text.length
    let at = offset
    const copyTo = (to: number) => {
      if (to > at) shown.push({ ...run, text: run.text.slice(at - offset, to - offset) })
      at = Math.max(at, to)
    }
    // A mention that began in an earlier run covers the beginning of this one.
    at = Math.max(at, Math.min(end, free[next - 1]?.end ?? 0))
    while (free[next] && free[next]!.start < end) {
      const { start, end: mentionEnd, mention } = free[next++]!
      copyTo(start)
      shown.push({ text: textBetween(runs, start, mentionEnd), mention })
      at = Math.min(end, mentionEnd)
    }
    copyTo(end)
    offset = end
  }
  return shown
}

const textBetween = (runs: readonly CommentRun[], start: number, end: number) =>
  runs
    .map(({ text }) => text)
    .join('')
    .slice(start, end)
