/*
 * Answers read commands on a Markdown snapshot: the text around a range, the document or a part of
 * it, the outline, the selection and the matches of a query. A raw value first goes through the
 * validation, because the functions that answer cast its fields without checking them again. The
 * dispatcher then picks a function by command type, and long results come back cut, with an offset
 * or index to go on from where paging applies. Line starts and headings are worked out on first
 * use and kept per snapshot object, so that several reads of one snapshot share them.
 */
import {
  editorFindLimit,
  editorFindMatchSnippet,
  editorFindOffset,
  editorFindSnippet,
  validateAiSchemaValue,
} from '@/core/ai'
import type { MarkdownSnapshot } from './change'
import {
  defaultContextCharacters,
  defaultDocumentCharacters,
  findMarkdownCommand,
  markdownManifest,
  type MarkdownHostAbilities,
  type MarkdownManifestRequest,
} from './commands'
import { invalidArgument, MarkdownEditorError } from './error'
import type { MarkdownHeading } from './headings'
import { findRanges } from './occurrences'
import { clampRange, requireRange, type MarkdownSelection, type SourceRange } from './source-range'
import { extractMarkdownHeadings } from './structure'

export interface MarkdownReadCommand {
  readonly type: string
  readonly [field: string]: unknown
}

/** The state that reads are answered from. */
export interface MarkdownReadSource {
  readonly document: MarkdownSnapshot
  readonly selection: MarkdownSelection
  readonly abilities: MarkdownHostAbilities
}

/** Where an answer points: an editor scrolls to the locator. */
export interface MarkdownLocation {
  readonly locator: { readonly range: SourceRange }
  /** From 1. */
  readonly line: number
  /** The nearest heading above. */
  readonly heading?: { readonly id: string; readonly text: string }
}

/** Refuses fields that the table doesn't have for the command: whoever names a place means it. */
export function checkMarkdownFields(command: MarkdownReadCommand): void {
  const { type } = command
  // The type must already be known to the command table, since the lookup result is used without a
  // check; `validateMarkdownReadCommand` makes sure of this before it calls here.
  const violation = validateAiSchemaValue(command, findMarkdownCommand(type)!.inputSchema, type)
  if (violation) throw invalidArgument(violation.message, { path: violation.path })
}

/** The command, once it is known to be a read that the table describes. */
export function validateMarkdownReadCommand(value: unknown): MarkdownReadCommand {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw invalidArgument('Markdown read command must be an object.')
  }
  const command = value as MarkdownReadCommand
  const type: unknown = command.type
  if (typeof type !== 'string') throw invalidArgument('Markdown read command type is required.')
  const descriptor = findMarkdownCommand(type)
  // An unknown type has no descriptor, so it is refused in the same way as a known command whose
  // effect isn't a read.
  if (descriptor?.effect !== 'read') throw invalidArgument(`Unsupported Markdown read command type: ${type}`)
  // This has to come before the cast further down, which reads `range` from the locator and would
  // throw a plain TypeError if there were none.
  if (type === 'view.reveal' && !command.locator) throw invalidArgument('view.reveal locator is required.')
  checkMarkdownFields(command)
  if (command.range !== undefined) requireRange(command.range, `${type}.range`)
  if (type === 'view.reveal') {
    requireRange((command.locator as { range?: unknown }).range, 'view.reveal.locator.range')
  }
  return command
}

/** Answers a read that needs nothing but the text. */
export function readMarkdown(command: MarkdownReadCommand, source: MarkdownReadSource): unknown {
  // A command without a case here, such as `view.reveal`, ends in NotSupported rather than in an
  // empty answer.
  switch (command.type) {
    case 'context.get':
      return readContext(command, source)
    case 'manifest.get':
      return markdownManifest(source.abilities, command as MarkdownManifestRequest)
    case 'document.get':
      return readDocument(command, source)
    case 'outline.list':
      return listOutline(command, source)
    case 'selection.get':
      return readSelection(source)
    case 'text.find':
      return findInMarkdown(command, source)
    default:
      throw new MarkdownEditorError(
        'NotSupported',
        `${command.type} needs an editor with the required Host capability.`,
      )
  }
}

/** The text around a range. The selected text is never cut, even when it is longer than the budget. */
export function readContext(
  command: Partial<MarkdownReadCommand>,
  { document, selection, abilities }: MarkdownReadSource,
) {
  // The answer's `document` carries everything but the content, so that the whole text isn't sent
  // along with the window.
  const { content, ...rest } = document
  const { range, maxCharacters = defaultContextCharacters } = command as {
    readonly range?: SourceRange
    readonly maxCharacters?: number
  }
  // A given range is clamped to the text rather than refused, and has no direction; without one,
  // the current selection is used as it stands.
  const selected = range ? { ...clampRange(range, content.length), direction: 'none' as const } : selection
  const { start, end } = selected
  // With a budget of 100 and a selection from 10 to 30, 80 are spare and 40 go to each side. Only
  // 10 characters stand before it, so the window runs from 0 to 70: what one side can't use isn't
  // given to the other.
  const spare = Math.max(0, maxCharacters - (end - start))
  const before = Math.floor(spare / 2)
  // Either edge may move one unit outwards to keep a surrogate pair whole, so the window can be up
  // to two units over the budget.
  const windowStart = wholeCharacterStart(content, Math.max(0, start - before))
  const windowEnd = wholeCharacterEnd(content, Math.min(content.length, end + spare - before))
  return {
    format: 'markdown',
    editorKind: 'markdown',
    access: abilities.readonly ? 'read' : 'readWrite',
    manifestHash: markdownManifest(abilities).manifestHash,
    document: rest,
    selection: selected,
    selectedText: content.slice(start, end),
    beforeSelection: content.slice(windowStart, start),
    afterSelection: content.slice(end, windowEnd),
    content: content.slice(windowStart, windowEnd),
    truncated: windowStart > 0 || windowEnd < content.length,
    location: locate(document, { start, end }),
  }
}

function readDocument(command: MarkdownReadCommand, { document }: MarkdownReadSource) {
  const { content, length } = document
  const asked = clampRange((command.range as SourceRange | undefined) ?? { start: 0, end: length }, length)
  const limit = (command.maxCharacters as number | undefined) ?? defaultDocumentCharacters
  // A range of 25 characters with a limit of 10 ends after 10, and `nextStart` is that same end.
  // Because the cut never falls inside a surrogate pair, the next read can start there without a
  // broken character.
  const end = asked.end - asked.start > limit ? wholeCharacterEnd(content, asked.start + limit) : asked.end
  const range = { start: asked.start, end }
  return {
    content: content.slice(range.start, range.end),
    range,
    length,
    truncated: end < asked.end,
    ...(end < asked.end && { nextStart: end }),
    location: locate(document, range),
  }
}

function listOutline({ from, limit }: MarkdownReadCommand, { document }: MarkdownReadSource) {
  const headings = headingsOf(document)
  const first = editorFindOffset(from)
  const page = headings.slice(first, first + editorFindLimit(limit))
  return {
    headings: page.map(({ range, ...heading }) => ({ ...heading, range })),
    total: headings.length,
    ...continuation(first + page.length, headings.length),
  }
}

function readSelection({ document, selection }: MarkdownReadSource) {
  const { start, end } = selection
  // Unlike `readContext`, this cuts a long selection; `selection` and `location` still give its
  // full extent.
  const shown = end - start > defaultDocumentCharacters ? start + defaultDocumentCharacters : end
  return {
    selection,
    text: document.content.slice(start, shown),
    truncated: shown < end,
    location: locate(document, selection),
  }
}

function findInMarkdown(command: MarkdownReadCommand, { document }: MarkdownReadSource) {
  const found = findMarkdownText(document.content, command.query as string, command as MarkdownFindOptions)
  // The location is that of the first match on this page, and is left out when the page is empty.
  const [first] = found.matches
  return {
    ...found,
    matches: found.matches.map((match) => ({ ...match, line: lineOf(document, match.start) })),
    ...(first && { location: locate(document, { start: first.start, end: first.end }) }),
  }
}

export interface MarkdownFindMatch extends SourceRange {
  readonly preview?: { readonly text: string; readonly range: SourceRange }
}

/**
 * The fields are unknown because a command is passed in as it is; `matchCase` and `preview` count
 * only when they are exactly `true`.
 */
export interface MarkdownFindOptions {
  readonly limit?: unknown
  readonly from?: unknown
  readonly matchCase?: unknown
  readonly preview?: unknown
}

export interface MarkdownFindResult {
  readonly matches: readonly MarkdownFindMatch[]
  /** All matches, not only those of this page. */
  readonly total: number
  readonly truncated: boolean
  readonly nextFrom?: number
}

/** One page of the places where a text holds a query, which is taken literally. */
export function findMarkdownText(text: string, query: string, options: MarkdownFindOptions = {}): MarkdownFindResult {
  // All matches are found before the page is cut, since `total` and `from` both count through the
  // whole list. The text is searched as source, so link addresses can match while the long data of
  // embedded pictures can't.
  const found = findRanges(text, query, { matchCase: options.matchCase === true })
  const from = editorFindOffset(options.from)
  const matches = found.slice(from, from + editorFindLimit(options.limit)).map((range): MarkdownFindMatch => ({
    ...range,
    ...(options.preview === true && {
      preview: editorFindMatchSnippet(editorFindSnippet(text, range.start, range.end)),
    }),
  }))
  return { matches, total: found.length, ...continuation(from + matches.length, found.length) }
}

/**
 * With 45 matches and pages of 20, the first page gives `nextFrom` 20; the last one reaches 45 and
 * gives none. A start beyond the total also ends the paging.
 */
function continuation(next: number, total: number) {
  return next < total ? { truncated: true, nextFrom: next } : { truncated: false }
}

interface LocatedHeading extends MarkdownHeading {
  /** The heading's first line in the source. */
  readonly range: SourceRange
}

/** What was worked out of a document, for as long as that very snapshot is in use. */
interface DocumentIndex {
  lineStarts?: readonly number[]
  headings?: readonly LocatedHeading[]
}

/**
 * Keyed by the snapshot object itself: a changed text needs a new snapshot, or old lines and
 * headings would be answered. An entry doesn't keep its snapshot alive.
 */
const indexes = new WeakMap<MarkdownSnapshot, DocumentIndex>()

function indexOf(document: MarkdownSnapshot): DocumentIndex {
  let index = indexes.get(document)
  if (!index) indexes.set(document, (index = {}))
  return index
}

function lineStartsOf(document: MarkdownSnapshot): readonly number[] {
  const index = indexOf(document)
  if (!index.lineStarts) {
    const starts = [0]
    // `\r\n` is tried first so that it counts as one break: `a\r\nb` gives the starts 0 and 3.
    for (const match of document.content.matchAll(/\r\n|\r|\n/g)) starts.push(match.index + match[0].length)
    index.lineStarts = starts
  }
  return index.lineStarts
}

function headingsOf(document: MarkdownSnapshot): readonly LocatedHeading[] {
  const index = indexOf(document)
  if (!index.headings) {
    const starts = lineStartsOf(document)
    const { content, length } = document
    index.headings = extractMarkdownHeadings(content).map((heading) => {
      const start = starts[heading.line - 1] ?? length
      const line = content.slice(start, starts[heading.line] ?? length)
      return { ...heading, range: { start, end: start + line.replace(/[\r\n]+$/, '').length } }
    })
  }
  return index.headings
}

/** From 1. */
function lineOf(document: MarkdownSnapshot, offset: number): number {
  const starts = lineStartsOf(document)
  // Counts the starts at or before the offset, which is the line number. For starts 0, 3 and 7,
  // offset 4 gives 2, and offset 3 does too, as a start belongs to its own line.
  let low = 0
  let high = starts.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (starts[middle]! <= offset) low = middle + 1
    else high = middle
  }
  return low
}

function locate(document: MarkdownSnapshot, { start, end }: SourceRange): MarkdownLocation {
  const line = lineOf(document, start)
  // Relies on headings being in source order. One on the same line counts as well, and only the
  // start of the range decides.
  const heading = headingsOf(document).findLast((candidate) => candidate.line <= line)
  return {
    locator: { range: { start, end } },
    line,
    ...(heading && { heading: { id: heading.id, text: heading.text } }),
  }
}

/** One unit further out rather than between the halves of a character. */
function wholeCharacterStart(text: string, offset: number): number {
  return isInsidePair(text, offset) ? offset - 1 : offset
}

function wholeCharacterEnd(text: string, offset: number): number {
  return isInsidePair(text, offset) ? offset + 1 : offset
}

function isInsidePair(text: string, offset: number): boolean {
  // Before the first unit and behind the last, `charCodeAt` gives NaN, which fails both
  // comparisons, so the ends of the text are never moved.
  const isBetween = (unit: number, first: number) => unit >= first && unit < first + 0x400
  return isBetween(text.charCodeAt(offset - 1), 0xd800) && isBetween(text.charCodeAt(offset), 0xdc00)
}
