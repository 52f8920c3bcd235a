import type { BlockKind, BlockOptions, MarkdownAction, TextMark } from './actions'
import { invalidArgument } from './error'
import { lineBreakOf, splitLines, type LineBreak } from './line-breaks'
import type { MarkdownSelection, SourceRange } from './source-range'
import type { SourceText } from './text-buffer'
import { wordStretches } from './word-stretches'

/** What texts on the clipboard are called that are Markdown. */
export const markdownType = 'text/markdown'

/** One action as what it does to the text: a range gives way to new text. */
export interface Replacement extends SourceRange {
  readonly text: string
  /** What is selected afterwards, where the action says so; offsets into the new text of the document. */
  readonly selects?: SourceRange
}

/**
 * What an action does to a text. An offset outside the text is refused, never moved: a clamped edit would land in the
 * wrong place. It may stand between the halves of a surrogate pair, since the smallest difference of two texts does.
 */
export function planMarkdownEdit(
  action: MarkdownAction,
  text: SourceText,
  lineBreak: LineBreak,
  selection: SourceRange,
): Replacement {
  if (action.type === 'setContent') return { start: 0, end: text.length, text: action.content }
  const { start, end } = 'range' in action ? action.range : { start: action.offset, end: action.offset }
  if (end > text.length || end < start) {
    const place = 'range' in action ? 'range' : 'offset'
    throw invalidArgument(`The ${place} lies outside the text, which has ${text.length} characters.`, { path: place })
  }
  switch (action.type) {
    case 'replaceText':
    case 'insertText':
      return { start, end, text: action.text }
    case 'deleteText':
      return { start, end, text: '' }
    case 'wrapText': {
      const inner = text.slice(start, end)
      return wrapped({ start, end }, `${action.before}${inner}${action.after}`, action.before.length, selection)
    }
    case 'formatText': {
      const before = start > 0 ? text.slice(start - 1, start) : ''
      const { text: marked, innerStart, innerEnd } = markText(text, { start, end }, action.mark, action.href)
      // A link right behind this sign would be a picture.
      if (action.mark === 'link' && before === '!' && text.slice(Math.max(0, start - 2), start - 1) !== '\\') {
        const place = start + 1 + (end > start ? marked.length : innerStart)
        const isSelected = selection.start === start && selection.end === end
        const selects = isSelected && { selects: { start: place, end: place } }
        return { start: start - 1, end, text: String.raw`\!` + marked, ...selects }
      }
      // Behind linked words one writes on; others may get a second mark.
      if (action.mark === 'link' && end > start)
        return wrapped({ start, end }, marked, marked.length, selection, marked.length)
      return wrapped({ start, end }, marked, innerStart, selection, innerEnd)
    }
    case 'insertBlock': {
      const block = writeBlock(action.block, action, lineBreak)
      const lead = blankLineBefore(text, start, lineBreak)
      const at = start + lead.length
      const text_ = lead + block.text + blankLineAfter(text, start, lineBreak)
      const selects = { start: at + block.selects.start, end: at + block.selects.end }
      return { start, end: start, text: text_, selects }
    }
  }
}

/** Where an offset stands after a replacement: behind the new text when it was within the old. */
export function mapOffset(offset: number, { start, end, text }: Replacement): number {
  if (offset < start) return offset
  return offset > end ? offset + text.length - (end - start) : start + text.length
}

export function mapSelection(selection: MarkdownSelection, replacement: Replacement): MarkdownSelection {
  if (replacement.selects) return { ...replacement.selects, direction: 'none' }
  return {
    start: mapOffset(selection.start, replacement),
    end: mapOffset(selection.end, replacement),
    direction: selection.direction,
  }
}

/** Leaves the inner text selected when it was, so that a second mark can follow. */
function wrapped(
  range: SourceRange,
  text: string,
  innerStart: number,
  selection: SourceRange,
  innerEnd = innerStart + range.end - range.start,
): Replacement {
  const isSelected = selection.start === range.start && selection.end === range.end
  const selects = isSelected && { selects: { start: range.start + innerStart, end: range.start + innerEnd } }
  return { ...range, text, ...selects }
}

interface MarkedText {
  readonly text: string
  /** Where the marked text itself begins and ends. */
  readonly innerStart: number
  readonly innerEnd: number
}

/** Marks each stretch of words. White space at the ends stays outside, since `** a **` is not bold. */
function markText(whole: SourceText, range: SourceRange, mark: TextMark, href = ''): MarkedText {
  const source = whole.slice(range.start, range.end)
  const stretches = source.trim() ? wordStretches(whole, range) : [{ start: source.length, end: source.length }]
  if (!stretches.length) throw invalidArgument('There are no words in the range that a mark can stand around.')
  let text = ''
  let innerStart: number | undefined
  let innerEnd = 0
  let from = 0
  for (const { start, end } of stretches) {
    const inner = source.slice(start, end)
    const [opening, closing] = delimiters(inner, mark, href)
    text += source.slice(from, start) + opening
    innerStart ??= text.length
    text += inner
    innerEnd = text.length
    text += closing
    from = end
  }
  return { text: text + source.slice(from), innerStart: innerStart ?? 0, innerEnd: innerEnd || source.length }
}

function delimiters(inner: string, mark: TextMark, href: string): readonly [string, string] {
  switch (mark) {
    case 'bold':
      return ['**', '**']
    case 'italic':
      return ['*', '*']
    case 'strikethrough':
      return ['~~', '~~']
    case 'code': {
      const fence = '`'.repeat(longestRun(inner, '`') + 1)
      const gap = inner.startsWith('`') || inner.endsWith('`') ? ' ' : ''
      return [fence + gap, gap + fence]
    }
    case 'link':
      return ['[', `](${writeDestination(href)})`]
  }
}

/** A link's address as Markdown reads it: in angle brackets when it holds blanks or brackets without a partner. */
export function writeDestination(address: string): string {
  const plain = address.replaceAll(/[\r\n]+/g, ' ')
  let depth = 0
  let isBalanced = true
  for (const character of plain) {
    if (character === '(') depth++
    if (character === ')' && --depth < 0) isBalanced = false
  }
  if (plain && isBalanced && depth === 0 && !/[\s<>]/.test(plain)) return plain
  return `<${plain.replaceAll(/[<>]/g, String.raw`\$&`)}>`
}

function longestRun(text: string, character: string): number {
  let longest = 0
  let run = 0
  for (const unit of text) {
    run = unit === character ? run + 1 : 0
    longest = Math.max(longest, run)
  }
  return longest
}

/** Enough text to see how its lines end. */
const maxSample = 1 << 15

const defaultTexts: Partial<Record<BlockKind, string>> = {
  heading: 'Heading',
  'bullet-list': 'List item',
  'ordered-list': 'List item',
}

/** The first lines of text that is the Markdown of such a block already, as applications like to give it. */
const writtenBlocks: Partial<Record<BlockKind, RegExp>> = {
  'bullet-list': /^ {0,3}[-*+][ \t]/,
  'ordered-list': /^ {0,3}\d{1,9}[.)][ \t]/,
  quote: /^ {0,3}>/,
  table: /^[^\n]*\|[^\n]*\n(?=[^\n]*\|)[ \t]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*(?:\n|$)/,
}

/** A block's Markdown, and where one goes on writing: behind its own text, or over the first name of an empty table. */
function writeBlock(
  kind: BlockKind,
  { text = defaultTexts[kind] ?? '', level, language = '' }: BlockOptions,
  lineBreak: LineBreak,
): { readonly text: string; readonly selects: SourceRange } {
  const lines = splitLines(text)
  const caretAt = (offset: number): SourceRange => ({ start: offset, end: offset })
  const whole = (block: string) => ({ text: block, selects: caretAt(block.length) })
  const prefixed = (prefix: (index: number) => string) =>
    whole(lines.map((line, index) => prefix(index) + line).join(lineBreak))
  if (writtenBlocks[kind]?.test(lines.join('\n'))) return whole(lines.join(lineBreak).trimEnd())
  switch (kind) {
    case 'heading': {
      const [marks = '', signs = '##'] = /^ {0,3}(#{1,6})[ \t]+/.exec(text) ?? []
      const depth = Math.min(Math.max(level ?? signs.length, 1), 6)
      return whole(`${'#'.repeat(depth)} ${lines.join(' ').slice(marks.length).trim()}`)
    }
    case 'bullet-list':
      return prefixed(() => '- ')
    case 'ordered-list':
      return prefixed((index) => `${index + 1}. `)
    case 'quote':
      return prefixed(() => '> ')
    case 'code': {
      const fence = '`'.repeat(Math.max(3, longestRun(text, '`') + 1))
      const body = [fence + language.replaceAll(/[\r\n`]/g, ''), ...lines].join(lineBreak)
      return { text: body + lineBreak + fence, selects: caretAt(body.length) }
    }
    case 'table': {
      if (text) return whole(writeTable(lines).join(lineBreak))
      const table = writeTable(['Column 1\tColumn 2', '\t']).join(lineBreak)
      const start = table.indexOf('Column 1')
      return { text: table, selects: { start, end: start + 'Column 1'.length } }
    }
    case 'horizontal-rule':
      return whole('---')
  }
}

/** Lines of cells between tabs as a table, the first line as its header. */
export function writeTable(lines: readonly string[]): string[] {
  const cells = lines.map((line) => line.split('\t').map((cell) => cell.trim().replaceAll('|', String.raw`\|`)))
  const width = Math.max(...cells.map((row) => row.length))
  const rows = cells.map((row) => `| ${Array.from({ length: width }, (_, index) => row[index] ?? '').join(' | ')} |`)
  return [rows[0]!, `|${' --- |'.repeat(width)}`, ...rows.slice(1)]
}

const blockStart = /^ {0,3}(?:#{1,6}|[-*+>]|\d{1,9}[.)]) /

/**
 * Markdown for the place of a range, with the line breaks of its new text. Blocks get blank lines around them: a table
 * would otherwise take the next heading for a row.
 */
export function writeBetween(text: SourceText, { start, end }: SourceRange, markdown: string): string {
  const lines = splitLines(markdown)
  const lineBreak = lineBreakOf(text.slice(0, maxSample))
  const written = lines.join(lineBreak)
  if (lines.length === 1 && !blockStart.test(markdown) && !standsAlone(text, { start, end }, markdown)) return written
  const trailing = lines.length - 1 - lines.findLastIndex((line) => line !== '')
  const after = blankLineAfter(text, end, lineBreak).slice(trailing * lineBreak.length)
  return blankLineBefore(text, start, lineBreak) + written + after
}

/** Whether one line in the place of a blank one is a formula, or would go on with the quote above. */
function standsAlone(text: SourceText, { start, end }: SourceRange, markdown: string): boolean {
  const line = previousLine(text, start)
  if (!line?.isBlank || !/^[ \t]*(?:[\r\n]|$)/.test(text.slice(end, end + maxSample))) return false
  const above = previousLine(text, line.start - 1)
  return markdown.startsWith('$$') || (!!above && /^ {0,3}>/.test(text.slice(above.start, line.start)))
}

/** The line breaks that are missing for a blank line before an offset. */
function blankLineBefore(text: SourceText, offset: number, lineBreak: LineBreak): string {
  const line = previousLine(text, offset)
  if (line === undefined) return ''
  if (!line.isBlank) return lineBreak + lineBreak
  const above = previousLine(text, line.start - 1)
  return above === undefined || above.isBlank ? '' : lineBreak
}

/** The part of a line before an offset; nothing at the start of the text. */
function previousLine(
  text: SourceText,
  offset: number,
): { readonly start: number; readonly isBlank: boolean } | undefined {
  if (offset <= 0) return undefined
  // The offset may stand between the two characters of a line break.
  const end = text.slice(offset - 1, offset + 1) === '\r\n' ? offset - 1 : offset
  let start = end
  while (start > 0 && !isLineEnd(text, start - 1)) start--
  return { start, isBlank: !text.slice(start, end).trim() }
}

function blankLineAfter(text: SourceText, offset: number, lineBreak: LineBreak): string {
  if (offset >= text.length) return ''
  let end = offset
  while (end < text.length && !isLineEnd(text, end)) end++
  if (text.slice(offset, end).trim()) return lineBreak + lineBreak
  let next = end + (text.slice(end, end + 2) === '\r\n' ? 2 : 1)
  if (next >= text.length) return ''
  while (next < text.length && /[ \t]/.test(text.slice(next, next + 1))) next++
  return next >= text.length || isLineEnd(text, next) ? '' : lineBreak
}

function isLineEnd(text: SourceText, index: number): boolean {
  return /[\r\n]/.test(text.slice(index, index + 1))
}
