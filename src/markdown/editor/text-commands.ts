import {
  lineBreakOf,
  lineOffset,
  smallestChange,
  splitFrontMatter,
  turnMark,
  wordStretches,
  writeBetween,
  writeDestination,
  writeTable,
  type BlockKind,
  type BlockOptions,
  type MarkdownAction,
  type MarkdownSelection,
  type SourceRange,
  type TextMark,
  type WordMark,
} from '../model'

/** An edit, and what is selected after it; nothing selected means wherever the edit leaves the caret. */
export interface TextCommand {
  readonly action: MarkdownAction
  readonly selection?: MarkdownSelection
}

const caretAt = (offset: number): MarkdownSelection => ({ start: offset, end: offset, direction: 'none' })

/** The whole lines of a selection. One that ends at a line's start doesn't hold that line. */
function linesOf(text: string, { start, end }: SourceRange): SourceRange {
  const last = end > start ? end - (/\r?\n$/.exec(text.slice(start, end))?.[0].length ?? 0) : end
  return { start: lineStart(text, start), end: lineEnd(text, last) }
}

const blankLine = /[ \t]*(?:\r?\n[ \t]*(?:\r?\n|$)|$)/

/** Whether a place lies in a table, which no blocks can stand in. */
function isInTable(text: string, offset: number): boolean {
  const end = lineEnd(text, offset)
  const above = text.slice(0, end).split(blankLines).at(-1)!
  if (/^[ \t>]*#{1,6}[ \t]/.test(above.slice(lineStart(above, above.length)))) return false
  // A heading ends it.
  const rows = above.split(/\n(?=[ \t>]*#{1,6}[ \t])/).at(-1)!
  const below = text.slice(end)
  return /^(?=.*\|)(?=.*-)[ \t>|:-]+$/m.test(rows + below.slice(0, below.search(blankLine)))
}

/** The line before the one that starts at an offset; empty at the top. */
function lineAbove(text: string, start: number): string {
  const end = start - (text.slice(Math.max(0, start - 2), start) === '\r\n' ? 2 : 1)
  return end > 0 ? text.slice(lineStart(text, end), end) : ''
}

/** Whether a place lies in the settings at the top, which are no longer read when something stands before or in them. */
const isInFrontMatter = (text: string, offset: number) => offset < (splitFrontMatter(text)?.range.end ?? 0)

/** Where a new block parts no words, lists, tables or settings: at the caret, or below what it is in. */
function placeForBlock(text: string, offset: number): number {
  if (isInFrontMatter(text, offset)) return splitFrontMatter(text)!.range.end
  const start = lineStart(text, offset)
  const line = text.slice(start, lineEnd(text, offset))
  const isAtStart = !text.slice(start, offset).trim()
  // Before indented words it would part these from their item.
  const isFree = isAtStart && (!line.trim() || (!lineAbove(text, start).trim() && !/^[ \t]/.test(line)))
  if (isFree) return offset
  let place = offset + text.slice(offset).search(blankLine)
  // Further paragraphs of an item would be parted from it, and the next items read as more of their words.
  for (let next = furtherText(text, place); next !== undefined; next = furtherText(text, place)) {
    place = next + text.slice(next).search(blankLine)
  }
  return place
}

/** Where indented text begins right below the blank lines at a place. */
function furtherText(text: string, place: number): number | undefined {
  const [gap] = /^[ \t]*(?:\r?\n[ \t]*)+(?<=[ \t]{2}|\t)(?=\S)/.exec(text.slice(place)) ?? []
  return gap === undefined ? undefined : place + gap.length
}

/** The line of signs that makes a heading of the one above it, with the line break between them. */
function underlineAt(text: string, end: number): string {
  const line = text.slice(lineStart(text, end), end)
  const isWords = /\S/.test(line) && !/^\s*(?:#{1,6}\s|>|```|~~~|\||(?:[-+*]|\d+[.)])\s)/.test(line)
  return (isWords && /^\r?\n {0,3}(?:=+|-+)[ \t]*(?=\r?\n|$)/.exec(text.slice(end))?.[0]) || ''
}

type Closed = 'whole' | 'part' | 'underline' | undefined

/** A line that makes a heading of the one above it. */
const isUnderline = (line: string, above = '') =>
  /^[ \t>]*(?:=+|-{2,})[ \t]*$/.test(line) && /^[ \t>]*[^-+*=>#|`~$\s[]/.test(above)

/** The sign that begins or ends code or a formula, and what follows it. */
const fenceLine = /^(?:[ \t>]|(?:[-+*]|\d{1,9}[.)])[ \t]+)*(`{3,}|~{3,}|\$\$)(.*)$/

/** The sign that code or a formula is open with behind a line. */
function openBehind(line: string, open: string | undefined): string | undefined {
  if (open === '$$') return line.includes('$$') ? undefined : open
  const [, sign, rest = ''] = fenceLine.exec(line) ?? []
  if (open !== undefined) return sign?.startsWith(open) && !rest.trim() ? undefined : open
  return rest.includes(sign === '$$' ? '$$' : '`') ? undefined : sign
}

/** A line across the page, or one that gives a link's address its name. */
const wholeLine = /^[ \t>]*(?:([-*_])(?:[ \t]*\1){2,}[ \t]*$|\[(?!\^)[^\]]+\]:[ \t]*\S)/

/** A line with which a block of HTML begins. */
const htmlLine =
  /^[ \t>]*<(?:!--|\/?(?:article|aside|blockquote|center|details|div|dl|figure|footer|header|iframe|main|nav|ol|p|pre|section|summary|table|ul|video)\b)/i

/**
 * Which lines of a stretch are code, formulas, rows of a table and the like, which signs before them would destroy, and
 * whether the stretch has the whole of it.
 */
function closedLines(text: string, { start, end }: SourceRange): readonly Closed[] {
  const lines = text.slice(start, end).split(/\r\n|\n/)
  const isBelowHeading = isUnderline(lines[0]!, lineAbove(text, start))
  // One line of code may be written as somebody likes.
  if (!isBelowHeading && lines.length < 2 && !fenceLine.test(lines[0]!)) return []
  const closed = Array<Closed>(lines.length).fill(undefined)
  let open: string | undefined
  for (const [line] of text.slice(0, start).matchAll(/^.*(?:`{3}|~{3}|\$\$).*$/gm)) open = openBehind(line, open)
  let first = open === undefined ? 0 : -1
  for (const [index, line] of lines.entries()) {
    const before = open
    open = openBehind(line, before)
    if (before === undefined && open !== undefined) first = index
    if (before !== undefined || open !== undefined) closed[index] = 'part'
    if (before !== undefined && open === undefined && first >= 0) closed.fill('whole', first, index + 1)
    const isBelowWords = !closed[index - 1] && isUnderline(line, lines[index - 1])
    if (!closed[index] && (isBelowWords || wholeLine.test(line))) closed[index] = isBelowWords ? 'underline' : 'whole'
    const isTable = /^(?=.*\|)(?=.*-)[ \t>|:-]+$/.test(line) && !!lines[index - 1]?.includes('|')
    if (closed[index] || !(isTable || htmlLine.test(line))) continue
    const last = lines.findIndex((row, at) => at > index && !/[^\s>]/.test(row))
    closed.fill('whole', isTable ? index - 1 : index, last < 0 ? lines.length : last)
  }
  if (isBelowHeading) closed[0] ??= 'part'
  if (!closed[0] && isInTable(text, start)) {
    const last = lines.findIndex((row) => /^[ \t>]*(?:#{1,6}[ \t]|$)/.test(row))
    closed.fill('part', 0, last < 0 ? lines.length : last)
  }
  return closed
}

/** A block of a kind, made of the selected text or new. */
export function insertBlockCommand(
  text: string,
  selection: SourceRange,
  block: BlockKind,
  options: BlockOptions = {},
): TextCommand {
  const { start, end } = selection
  const offset = placeForBlock(text, end)
  // At the top, hyphens would begin settings.
  const rule = text.slice(0, offset).trim() ? '---' : '***'
  if (block === 'horizontal-rule') return pasteCommand(text, { start: offset, end: offset }, `${rule}\n\n`)
  const isTable = isInTable(text, end) || isInFrontMatter(text, start)
  if (block === 'bullet-list' || block === 'ordered-list') {
    const list = isTable ? undefined : listCommand(text, selection, block)
    return list ?? { action: { type: 'insertBlock', offset, block, text: '', ...options } }
  }
  if (start < end && !isTable) {
    const range = linesOf(text, selection)
    const selected = text.slice(range.start, range.end)
    const written = writeSelectedBlock(selected, block, options)
    // The lines end as those of the document do.
    if (written) {
      return { action: { type: 'replaceText', range, text: written.replaceAll(/\r\n|\n/g, lineBreakOf(text)) } }
    }
  }
  return { action: { type: 'insertBlock', offset, block, ...options } }
}

function writeSelectedBlock(
  text: string,
  block: BlockKind,
  { level = 2, language = '' }: BlockOptions,
): string | undefined {
  const lines = text.split(/\r\n|\n/)
  switch (block) {
    case 'heading':
      return `${'#'.repeat(level)} ${text}\n\n`
    case 'quote':
      return `${lines.map((line) => `> ${line}`).join('\n')}\n\n`
    case 'code': {
      const longest = Math.max(2, ...(text.match(/`{3,}/g) ?? []).map((run) => run.length))
      const fence = '`'.repeat(longest + 1)
      return `${fence}${language}\n${text}\n${fence}\n\n`
    }
    case 'table':
      return /[\t\n]/.test(text) ? `${writeTable(lines).join('\n')}\n\n` : undefined
    default:
      return undefined
  }
}

/** What lies around a line, and the mark of an item. */
const itemStart = /^((?:[ \t]|> ?)*)(?:([-+*]|\d{1,9}[.)])[ \t]+)?/

/** Further lines of the words that end at a place, each with the break before it. */
function furtherLines(text: string, place: number): string {
  let end = place
  for (;;) {
    const [next = ''] = /^\r?\n[^\r\n]+/.exec(text.slice(end, lineEnd(text, end + 2))) ?? []
    const line = next.trimStart()
    if (!line || opensBlock.test(line) || /^\d{1,9}[.)][ \t]/.test(line)) return text.slice(place, end)
    end += next.length
  }
}

/** Which lines can be items: not blank ones, nor code and tables, nor what else an item above them says. */
function itemsAmong(lines: readonly string[], closed: readonly Closed[]): readonly boolean[] {
  /** Where the words of the item above begin, and whether the line above has some of them. */
  let [column, isWords] = [Infinity, false]
  return lines.map((line, index) => {
    const [start, around = '', mark] = itemStart.exec(line)!
    const words = line.slice(around.length)
    if (!words.trim() || closed[index]) {
      isWords = false
      return false
    }
    if (mark) column = start.length
    else if (around.length >= column || (isWords && !opensBlock.test(words))) return false
    else column = Infinity
    isWords = mark !== undefined
    return true
  })
}

/**
 * Makes items of lines. Where a mark gets wider, what stands below its words moves in, also on the lines `below`; each list
 * within an item counts by itself. Answers with those lines below that changed, and all before them.
 */
function writeItems(
  lines: readonly string[],
  below: readonly string[],
  isItem: readonly boolean[],
  number: number | undefined,
): { readonly lines: readonly string[]; readonly below: readonly string[] } {
  const counts = new Map<number, number>()
  const outer: { readonly column: number; readonly shift: number }[] = []
  const write = (line: string, index: number): string => {
    const [start, around = '', mark] = itemStart.exec(line)!
    if (!line.slice(around.length).trim()) return line
    while (outer.length && around.length < outer.at(-1)!.column) outer.pop()
    const shift = around.includes('\t') ? 0 : Math.max(0, outer.at(-1)?.shift ?? 0)
    const indent = around + ' '.repeat(shift)
    if (!isItem[index]) return indent + line.slice(around.length)
    for (const level of counts.keys()) if (level > around.length) counts.delete(level)
    const count = (counts.get(around.length) ?? (counts.size ? 0 : (number ?? 0))) + 1
    counts.set(around.length, count)
    const next = number === undefined ? '- ' : `${count}. `
    if (mark) outer.push({ column: start.length, shift: shift + next.length - (start.length - around.length) })
    return indent + next + line.slice(start.length)
  }
  const written = lines.map(write)
  const end = below.findIndex((line) => {
    const [around] = /^(?:[ \t]|> ?)*/.exec(line)!
    return line.trim() !== '' && around.length < (outer[0]?.column ?? Infinity)
  })
  const inner = below.slice(0, end < 0 ? below.length : end)
  const moved = inner.map((line) => write(line, -1))
  return { lines: written, below: moved.some((line, index) => line !== inner[index]) ? moved : [] }
}

/** Makes the lines of the selection items of a list, or paragraphs when they are; nothing without words in them. */
function listCommand(
  text: string,
  selection: SourceRange,
  block: 'bullet-list' | 'ordered-list',
): TextCommand | undefined {
  const range = linesOf(text, selection)
  const lines = text.slice(range.start, range.end).split(/\r\n|\n/)
  const closed = closedLines(text, range)
  const isItem = itemsAmong(lines, closed)
  if (!isItem.includes(true)) return undefined
  const underline = underlineAt(text, range.end)
  const isBullet = block === 'bullet-list'
  const markOf = (line: string) => {
    const mark = itemStart.exec(line)![2]
    return mark && isBullet === (mark.length === 1) ? mark : undefined
  }
  const isList = lines.every((line, index) => !isItem[index] || markOf(line))
  const above = lineAbove(text, range.start)
  // Numbers count on from the item above, but not from the one that they stand in.
  const isBeside = itemStart.exec(above)![1] === itemStart.exec(lines[0]!)![1]
  const number = (isBeside && Number.parseInt(markOf(above) ?? '', 10)) || 0
  const lineBreak = lineBreakOf(text)
  let [next, following, end] = ['', '', range.end + underline.length]
  if (isList) {
    // Side by side, paragraphs would be one, or belong to the item before.
    if (above.trim()) next = lineBreak
    for (const [index, line] of lines.entries()) {
      if (index > 0) next += lineBreak.repeat(isItem[index] && lines[index - 1]!.trim() ? 2 : 1)
      next += isItem[index] ? line.replace(itemStart, '$1') : line
    }
    following = lines.at(-1)!.trim() ? furtherLines(text, range.end) : ''
    end += following.length
  } else {
    const [indented] = /^(?:\r?\n(?:[ \t>][^\r\n]*)?(?=\r?\n|$))*/.exec(underline ? '' : text.slice(end))!
    const words = lines.map((line, index) => (closed[index] === 'underline' ? '' : line))
    const items = writeItems(words, indented.split(/\r\n|\n/).slice(1), isItem, isBullet ? undefined : number)
    next = items.lines.join(lineBreak)
    following = items.below.map((line) => lineBreak + line).join('')
    for (const _ of items.below) end = lineEnd(text, end + (text.startsWith('\r\n', end) ? 2 : 1))
  }
  const below = text.slice(end).replace(/^\r?\n/, '')
  const trail = (isList || underline) && below.slice(0, lineEnd(below, 0)).trim() ? lineBreak : ''
  const replaced = { start: range.start, end }
  const action = { type: 'replaceText', range: replaced, text: next + following + trail } as const
  const nextEnd = range.start + next.length
  // Selected lines stay so: somebody may want other marks before them.
  if (lines.length > 1) {
    const start = range.start + (isList && above.trim() ? lineBreak.length : 0)
    return { action, selection: { start, end: nextEnd, direction: 'forward' } }
  }
  const behind = selection.start === selection.end ? range.end - selection.end : 0
  return { action, selection: caretAt(Math.max(range.start, nextEnd - behind)) }
}

/** What stands on both sides of marked text, and how to find it: three stars are bold and italic. */
const signs = {
  bold: { length: 2, runs: /(?<![\\*])\*{2,3}(?!\*)/g },
  // A single star before a blank may begin an item of a list.
  italic: { length: 1, runs: /(?<![\\*])(?:\*{3}|\*)(?!\*|(?<=^[ \t>]*\*)[ \t])/gm },
  strikethrough: { length: 2, runs: /(?<![\\~])~~(?!~)/g },
  code: { length: 1, runs: /(?<![\\`])`(?!`)/g },
} as const satisfies Partial<Record<TextMark, unknown>>

const blankLines = /((?:\r?\n[ \t]*){2,})/

/** A range's text without a mark that all its words have from end to end; nothing when some haven't. */
function withoutMark(text: string, range: SourceRange, { length, runs }: (typeof signs)[keyof typeof signs]) {
  const source = text.slice(range.start, range.end)
  let plain = ''
  let from = 0
  for (const { start, end } of wordStretches(text, range)) {
    const words = source.slice(start, end)
    const [first, last, ...others] = words.matchAll(runs)
    if (!first || !last || others.length || first.index > 0) return undefined
    if (last.index + last[0].length < words.length) return undefined
    plain += source.slice(from, start) + words.slice(length, last.index) + words.slice(last.index + length)
    from = end
  }
  return from > 0 ? plain + source.slice(from) : undefined
}

/**
 * Other marks may begin or end in the selection: their signs and the new ones must not cross. Of several paragraphs, those
 * that have the mark keep it, unless all do.
 */
function markAcross(text: string, { start, end }: SourceRange, mark: WordMark): TextCommand | undefined {
  const from = start - text.slice(0, start).split(blankLines).at(-1)!.length
  const around = { start: from, end: end + text.slice(end).split(blankLines, 1)[0]!.length }
  const stretches = wordStretches(text, around).flatMap((one) => {
    const [first, last] = [from + one.start, from + one.end]
    if (first >= end || last <= start) return []
    const words = text.slice(first, last)
    const range = { start: Math.max(0, start - first), end: Math.min(end, last) - first }
    return [{ start: first, end: last, words, range, turned: turnMark(words, range, mark) }]
  })
  if (!stretches.length || stretches.some(({ turned }) => !turned)) return undefined
  const isAdded = stretches.some(({ turned }) => turned!.isAdded)
  const replaced = { start: stretches[0]!.start, end: stretches.at(-1)!.end }
  let next = ''
  let selected: SourceRange | undefined
  for (const [index, { start: first, words, range, turned }] of stretches.entries()) {
    if (index > 0) next += text.slice(stretches[index - 1]!.end, first)
    const { text: written, part } = turned!.isAdded === isAdded ? turned! : { text: words, part: range }
    const at = replaced.start + next.length
    selected = { start: selected?.start ?? at + part.start, end: at + part.end }
    next += written
  }
  return {
    action: { type: 'replaceText', range: replaced, text: next },
    selection: { ...selected!, direction: 'forward' },
  }
}

const inlineLink =
  /(?<!!)\[(?:\\.|[^\\[\]]|\[[^\]]*\])*\]\((<[^>\n]*>|[^\s()<]*(?:\([^\s()]*\)[^\s()]*)*)(?:[ \t]+(?:"[^"\n]*"|'[^'\n]*'))?\)/dg

/** Where the address of the link around a selection stands. */
function destinationAt(text: string, { start, end }: SourceRange): SourceRange | undefined {
  const line = lineStart(text, start)
  for (const { indices } of text.slice(line, lineEnd(text, end)).matchAll(inlineLink)) {
    const [whole, address] = indices!
    if (line + whole![0] < start && end < line + whole![1]) {
      return { start: line + address![0], end: line + address![1] }
    }
  }
  return undefined
}

/** Where the link around a selection leads. */
export function linkTargetAt(text: string, selection: SourceRange): string | undefined {
  const range = destinationAt(text, selection)
  return range && text.slice(range.start, range.end).replace(/^<(.*)>$/, '$1')
}

/** Marks the selection, or takes the mark away when all of it has it. At a caret, the next words get it or don't. */
export function markCommand(
  text: string,
  { start, end }: SourceRange,
  mark: TextMark,
  href = '',
): Partial<TextCommand> {
  // Code, formulas and settings have none.
  const isWordless = !!text.slice(start, end).trim() && !wordStretches(text, { start, end }).length
  const add: TextCommand = { action: { type: 'formatText', range: { start, end }, mark, ...(href && { href }) } }
  if (mark === 'link') {
    const range = destinationAt(text, { start, end })
    if (!range && isWordless) return {}
    return range ? { action: { type: 'replaceText', range, text: writeDestination(href) } } : add
  }
  if (isWordless) return {}
  const { length, runs } = signs[mark]
  const [before] = /[*~`]*$/.exec(text.slice(0, start))!
  const [after] = /^[*~`]*/.exec(text.slice(end))!
  if (start === end) {
    const paragraph = text.slice(0, start).split(blankLines).at(-1)!
    const isMarked = Array.from(paragraph.matchAll(runs)).length % 2 === 1
    const sign = paragraph.match(runs)?.at(-1)?.slice(0, length) ?? ''
    if (!isMarked || !after.startsWith(sign)) return add
    if (!before.endsWith(sign)) return { selection: caretAt(end + length) }
    return { action: { type: 'deleteText', range: { start: start - length, end: end + length } } }
  }
  for (const [left, right] of [
    [before.length, after.length],
    [0, 0],
  ] as const) {
    const range = { start: start - left, end: end + right }
    const plain = withoutMark(text, range, signs[mark])
    if (plain === undefined) continue
    const selection = {
      start: range.start + Math.max(0, left - length),
      end: range.start + plain.length - Math.max(0, right - length),
      direction: 'forward',
    } as const
    return { action: { type: 'replaceText', range, text: plain }, selection }
  }
  const isAcross = mark !== 'code' && /[*~]/.test(text.slice(start, end))
  return (isAcross && markAcross(text, { start, end }, mark)) || add
}

const closedAtEnd = /(?:^|\n)[ \t]*(?:`{3,}|~{3,}|\$\$)[ \t]*$|(?:\$\$|<\/table>)[ \t]*$/

/** Of whole lines all but the end of the last one. */
function withoutLineEnd(text: string, range: SourceRange): SourceRange {
  const isWhole = range.end > range.start && range.start === lineStart(text, range.start)
  const [lineBreak = ''] = (isWhole && /\r?\n$/.exec(text.slice(range.start, range.end))) || []
  return { start: range.start, end: range.end - lineBreak.length }
}

const itemMark = String.raw`(?:[-+*]|\d{1,9}[.)])[ \t]`
const emptyItem = new RegExp(String.raw`^((?:[ \t]|> ?)*)${itemMark}+$`)
const beginsItem = new RegExp(`^${itemMark}`)

/** Where the caret's item has no words yet and a list is pasted: the list, with its own marks in the place of that one. */
export function pasteOverItem(text: string, { start, end }: SourceRange, pasted: string): TextCommand | undefined {
  const from = lineStart(text, start)
  const [, around] = emptyItem.exec(text.slice(from, start)) ?? []
  if (around === undefined || !beginsItem.test(pasted) || text.slice(end, lineEnd(text, end)).trim()) return undefined
  const lines = pasted.trimEnd().split(/\r\n|\n/)
  const written = lines.join(lineBreakOf(text) + around)
  const range = { start: from + around.length, end }
  return { action: { type: 'replaceText', range, text: written }, selection: caretAt(range.start + written.length) }
}

/**
 * Pasted text in the place of the selection, several lines as paragraphs of their own. Below a table, code or a formula one
 * goes on in a new paragraph: words in their last line would be lost.
 */
export function pasteCommand(text: string, selection: SourceRange, pasted: string): TextCommand {
  const range = withoutLineEnd(text, selection)
  const item = pasteOverItem(text, range, pasted)
  if (item) return item
  const written = writeBetween(text, range, pasted)
  const isAtLineEnd = /^[ \t]*(?:\r?\n|$)/.test(text.slice(range.end))
  const isClosed = isAtLineEnd && (isInTable(written, written.length) || closedAtEnd.test(written))
  const padded = isClosed ? written + lineBreakOf(text).repeat(2) : written
  return { action: { type: 'replaceText', range, text: padded }, selection: caretAt(range.start + padded.length) }
}

/** Pasted text as a paragraph of its own, below what stands at a place. */
export function pasteBelowCommand(text: string, offset: number, pasted: string): TextCommand {
  const place = placeForBlock(text, lineEnd(text, offset))
  const [before, behind] = [text.slice(0, place), text.slice(place)]
  const above = before.slice(before.trimEnd().length)
  const below = behind.slice(0, behind.length - behind.trimStart().length)
  const missing = (gap: string, side: string) =>
    gap === side ? '' : lineBreakOf(text).repeat(Math.max(0, 3 - gap.split('\n').length))
  const written = missing(above, before) + pasted
  return {
    action: { type: 'replaceText', range: { start: place, end: place }, text: written + missing(below, behind) },
    selection: caretAt(place + written.length),
  }
}

export type ParagraphStyle = 'normal' | 'quote' | `heading-${1 | 2 | 3 | 4 | 5 | 6}`

/** A heading may stand in an item of a list, and both in a quote, or in one within that. */
const stylePrefix =
  /^([ \t]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*)(?:((?:>[ \t]?)+)((?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*))?(?:#{1,6}[ \t]+)?/

const rule = String.raw`([-*_=])(?:[ \t]*\1){2,}[ \t]*$`
/** A line that isn't read as more of the words above it. */
const opensBlock = new RegExp(String.raw`^[ \t]*(?:$|[>|<]|#{1,6}[ \t]|(?:[-+*]|1[.)])[ \t]|\`{3}|~{3}|\$\$|${rule})`)
/** One with which no words below it go on. */
const closesWords = new RegExp(String.raw`^[ \t]*(?:$|#{1,6}[ \t]|\`{3}|~{3}|\$\$|${rule})`)

/** Makes the lines of the selection headings, quotes or plain text. In tables and settings there are none. */
export function paragraphStyleCommand(
  text: string,
  selection: SourceRange,
  style: ParagraphStyle,
): Partial<TextCommand> {
  if (isInTable(text, selection.start) || isInFrontMatter(text, selection.start)) return {}
  const { start, end } = linesOf(text, selection)
  const prefix = style === 'normal' ? '' : style === 'quote' ? '> ' : `${'#'.repeat(Number(style.at(-1)))} `
  const old = text.slice(start, end)
  const closed = closedLines(text, { start, end })
  const withStyle = (line: string, index: number) => {
    if (closed[index] === 'underline' && style !== 'quote') return ''
    // Whole blocks may stand in a quote, and leave it.
    if (closed[index] === 'part' || (closed[index] && prefix.startsWith('#'))) return line
    if (closed[index]) return line.replace(/^([ \t]*)(?:> ?)?/, `$1${prefix}`)
    return line.replace(stylePrefix, (whole, items: string, quotes = '', quoted = '') => {
      // Between paragraphs of a quote stands its sign alone.
      if (whole.length === line.length && line !== old) {
        return whole.includes('>') ? (style === 'quote' ? '>' : '') : whole
      }
      return style === 'quote' ? items + (quotes || prefix) + quoted : items + quoted + prefix
    })
  }
  let line = 0
  const next =
    old.replaceAll(/[^\r\n]+|\n/g, (part) => (part === '\n' ? (line++, part) : withStyle(part, line))) || prefix
  const replaced = { start, end: end + underlineAt(text, end).length }
  const wasParted = text.slice(replaced.start, replaced.end) !== next
  const below = text.slice(replaced.end).replace(/^\r?\n/, '')
  // Without a blank line, plain words are read with those above, and go on with a quote.
  const isJoined =
    wasParted && style === 'normal' && !opensBlock.test(next) && !closesWords.test(lineAbove(text, start))
  const isFollowed = wasParted && !prefix.startsWith('#') && !opensBlock.test(below.slice(0, lineEnd(below, 0)))
  const [lead, trail] = [isJoined, isFollowed].map((isRead) => (isRead ? lineBreakOf(text) : ''))
  const from = start + lead!.length
  const behind = selection.start === selection.end ? end - selection.end : 0
  const caret = caretAt(from + Math.max(prefix.length, next.length - behind))
  // Whoever changes their mind does so for all of the lines.
  const isSeveral = text.slice(selection.start, selection.end).includes('\n')
  return {
    action: { type: 'replaceText', range: replaced, text: lead + next + trail },
    selection: isSeveral ? { start: from, end: from + next.length, direction: 'forward' } : caret,
  }
}

/** The style of the line at the caret. */
export function paragraphStyleAt(text: string, offset: number): ParagraphStyle {
  const end = lineEnd(text, offset)
  const underline = underlineAt(text, end).trim()
  if (underline && !isInFrontMatter(text, offset)) return underline.startsWith('=') ? 'heading-1' : 'heading-2'
  const line = text.slice(lineStart(text, offset), end)
  const [mark] = stylePrefix.exec(line)!
  const [signs] = /#+(?=\s+$)/.exec(mark) ?? []
  if (signs) return `heading-${signs.length as 1}`
  return mark.includes('>') ? 'quote' : 'normal'
}

function lineStart(text: string, offset: number): number {
  let start = offset
  while (start > 0 && !/[\r\n]/.test(text[start - 1]!)) start--
  return start
}

function lineEnd(text: string, offset: number): number {
  let end = offset
  while (end < text.length && !/[\r\n]/.test(text[end]!)) end++
  return end
}

/** Settings at the top for a document that has none, with its title. */
export function addFrontMatterCommand(text: string, fileName: string): TextCommand | undefined {
  if (splitFrontMatter(text)) return undefined
  const title = fileName.replace(/\.(?:md|markdown)$/i, '') || 'Untitled'
  const head = ['---', `title: ${JSON.stringify(title)}`, '---', '', ''].join(lineBreakOf(text))
  return { action: { type: 'setContent', content: head + text } }
}

const taskStart = /(?:[ \t>]|[-+*][ \t]|\d{1,9}[.)][ \t])*\[(?=([ xX])\])/y

/**
 * Marks the task on a line, counted from 1, as done or not done; nothing when the line holds none. The line is that of the
 * text as it was `shown`: what was typed since may have moved the task, or be the task itself.
 */
export function toggleTaskAction(text: string, line: number, shown = text): MarkdownAction | undefined {
  taskStart.lastIndex = lineOffset(shown, line)
  const match = taskStart.exec(shown)
  if (!match) return undefined
  const change = smallestChange(shown, text)
  const place = taskStart.lastIndex
  if (place >= change.start && place < change.end) return undefined
  const start = place < change.start ? place : place + text.length - shown.length
  return { type: 'replaceText', range: { start, end: start + 1 }, text: match[1] === ' ' ? 'x' : ' ' }
}
