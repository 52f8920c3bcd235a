import { splitFrontMatter } from './front-matter'
import type { SourceRange } from './source-range'
import type { SourceText } from './text-buffer'

/** What makes a line a heading, an item, a quote or a note, as often as they stand in each other. */
const blockSigns = /^(?:[ \t]*(?:>|(?:#{1,6}|[-+*](?:[ \t]+\[[ xX]\])?|\d{1,9}[.)]|\[\^[^\]\s]+\]:)(?=[ \t])))+/
/** Rules, the lines below headings, and where links lead. */
const wordless = /^[ \t>]*(?:[-*_=][-*_= \t]*|\[[^\]^][^\]]*\]:[ \t].*)$/
const tableRule = /^(?=.*\|)[ \t>]*[|:-][ \t|:-]*-[ \t|:-]*$/
const fence = /^[ \t>]*(`{3,}|~{3,}|\$\$)/
const cell = /(?:\\.|[^|\\])+/g

/** How far above a place code or a table may begin that it lies in. */
const LONGEST_ABOVE = 200_000

/**
 * The words in a part of a text that a mark can stand around: paragraphs, headings, items and cells, without white space and
 * without the signs that make them so. Code and formulas have none. Counted from where the part begins.
 */
export function wordStretches(text: SourceText, { start, end }: SourceRange): readonly SourceRange[] {
  const from = Math.max(0, start - LONGEST_ABOVE)
  // The line below tells whether one is the head of a table.
  const [below] = /^[^\n]*(?:\n[^\n]*)?/.exec(text.slice(end, end + 2000))!
  const above = from > 0 ? text.slice(from - 1, from) : ''
  return stretchesOf(text.slice(from, end) + below, above).flatMap((stretch) => {
    const first = Math.max(start, from + stretch.start)
    const words = text.slice(first, Math.min(end, from + stretch.end))
    if (first >= end || !words.trim()) return []
    const at = first - start + words.length - words.trimStart().length
    return [{ start: at, end: at + words.trim().length }]
  })
}

/** `before` is the character before the text, empty at its start. */
function stretchesOf(source: string, before: string): readonly SourceRange[] {
  const stretches: SourceRange[] = []
  const lines = Array.from(source.matchAll(/([^\r\n]*)(?:\r\n|\r|\n|$)/g), ({ index, 1: line }) => ({
    index,
    line: line!,
  }))
  const settingsEnd = before ? 0 : (splitFrontMatter(source)?.range.end ?? 0)
  let closing: string | undefined
  let isInTable = false
  let goesOn = false
  for (const [number, { index, line }] of lines.entries()) {
    const isWhole = index > 0 || !before || /[\r\n]/.test(before)
    const add = (from: number, to: number) => {
      const words = line.slice(from, to)
      const start = index + from + words.length - words.trimStart().length
      const end = index + from + words.trimEnd().length
      if (end <= start) return
      if (goesOn) stretches.push({ start: stretches.pop()!.start, end })
      else stretches.push({ start, end })
    }
    if (index < settingsEnd) continue
    const opening = isWhole ? fence.exec(line)?.[1] : undefined
    if (closing !== undefined || opening) {
      if (closing === undefined) closing = opening === '$$' && /\$\$.*\$\$[ \t]*$/.test(line) ? undefined : opening
      else if (opening?.startsWith(closing) || (closing === '$$' && line.trimEnd().endsWith('$$'))) closing = undefined
      goesOn = false
      continue
    }
    if (!line.trim() || (isWhole && (wordless.test(line) || tableRule.test(line)))) {
      isInTable = tableRule.test(line)
      goesOn = false
      continue
    }
    isInTable ||= isWhole && (/^[ \t>]*\|.*\|[ \t]*$/.test(line) || tableRule.test(lines[number + 1]?.line ?? ''))
    if (isInTable) {
      goesOn = false
      for (const { index: at, 0: words } of line.matchAll(cell)) add(at, at + words.length)
      continue
    }
    const [signs = ''] = (isWhole && blockSigns.exec(line)) || []
    if (signs) goesOn = false
    const isHeading = signs.endsWith('#')
    add(signs.length, isHeading ? line.replace(/[ \t]#+[ \t]*$/, '').length : line.length)
    goesOn = !isHeading && stretches.length > 0
  }
  return stretches
}
