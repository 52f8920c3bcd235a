import { escapeHtml } from '@/ooxml'

/** A line of text on a page that isn't set anew, and the box that it fills, also where only a part of it is copied. */
export interface CopiedLine {
  readonly text: string
  readonly box: { readonly left: number; readonly right: number; readonly top: number; readonly height: number }
  /** Parts with more than a blank between them, where some stand far from one another, as in a row of a table. */
  readonly cells?: readonly Cell[]
  /** The same of any line. */
  readonly parts?: readonly Cell[]
}

interface Cell {
  readonly text: string
  readonly left: number
  readonly right: number
}

/** In Latin letters. What is shorter may be a name in a list or a cell of a table. */
const SHORTEST = 30
const ITEM_MARK = String.raw`^\s*(?:[•▪◦●■*–—-]|\(?(?:\d{1,3}|\p{L})[.)])`
const BEGINS_ITEM = new RegExp(String.raw`${ITEM_MARK}\s`, 'u')
const IS_ITEM_MARK = new RegExp(String.raw`${ITEM_MARK}\s*$`, 'u')
/** Dots lead to the end of a line in contents lists and forms. */
const LEADER = /(?:[.·…]\s?){5}/
const IDEOGRAPH = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u

/** Han characters are as wide as two Latin letters. */
const lettersOf = (text: string) => [...text].reduce((sum, letter) => sum + (IDEOGRAPH.test(letter) ? 2 : 1), 0)

/** A line with one more piece, which stands to the right of the others. */
export function lineWith(line: CopiedLine | undefined, { text, box }: CopiedLine): CopiedLine {
  if (!line) return { text, box }
  const words = line.text + text
  // A blank has no place of its own: it fills the room before the next piece.
  if (!text.trim()) return { ...line, text: words }
  if (!line.text.trim()) return { text: words, box }
  const gap = box.left - line.box.right
  const isFar = gap > 1.5 * line.box.height && !IS_ITEM_MARK.test(line.text)
  const sides = { left: Math.min(line.box.left, box.left), right: Math.max(line.box.right, box.right) }
  const own = { text, left: box.left, right: box.right }
  const known = line.parts ?? [{ text: line.text, left: line.box.left, right: line.box.right }]
  const last = known.at(-1)!
  const longer = { text: last.text + text, left: Math.min(last.left, own.left), right: Math.max(last.right, own.right) }
  // Figures of neighbouring columns may nearly touch.
  const isApart = isFar || (gap > 0.5 * line.box.height && !IS_ITEM_MARK.test(line.text))
  const parts = isApart ? [...known, own] : [...known.slice(0, -1), longer]
  return { text: words, box: { ...line.box, ...sides }, parts, ...((isFar || line.cells) && { cells: parts }) }
}

/** The texts of lines, where rows that follow one another have tabs between their columns. */
function withColumns(lines: readonly CopiedLine[]): string[] {
  const texts = lines.map(({ text }) => text)
  for (let start = 0; start < lines.length; start++) {
    let end = start
    while (lines[end]?.cells) end++
    if (end - start > 1) {
      const rows = lines.slice(start, end).map(({ cells }) => cells!)
      const columns: { left: number; right: number }[] = []
      for (const { left, right } of rows.flat().toSorted((a, b) => a.left - b.left)) {
        const last = columns.at(-1)
        if (last && left < last.right) last.right = Math.max(last.right, right)
        else columns.push({ left, right })
      }
      const textIn = (row: readonly Cell[], column: { left: number; right: number }) =>
        row.filter(({ left }) => left >= column.left && left < column.right).map(({ text }) => text.trim())
      for (const [index, row] of rows.entries()) {
        texts[start + index] = columns.map((column) => textIn(row, column).join(' ')).join('\t')
      }
    }
    start = Math.max(start, end - 1)
  }
  return texts
}

/** Whether the second line stands right below the first, in letters of its size. */
function followsClosely({ box: above }: CopiedLine, { box: below }: CopiedLine): boolean {
  const step = (below.top - above.top) / above.height
  const overlaps = below.left < above.right && above.left < below.right
  return overlaps && step > 0.7 && step < 1.9 && Math.abs(below.height / above.height - 1) < 0.2
}

const stepOf = ({ box: above }: CopiedLine, { box: below }: CopiedLine) => below.top - above.top

/** Whether more room parts a line from the next than from the one before. */
const standsApart = (before: CopiedLine | undefined, line: CopiedLine, next: CopiedLine): boolean =>
  before !== undefined && followsClosely(before, line) && stepOf(line, next) > 1.25 * stepOf(before, line)

function isSameParagraph(line: CopiedLine, next: CopiedLine, end: number): boolean {
  const { box } = line
  if (line.cells || next.cells) return false
  if (lettersOf(line.text) < SHORTEST || BEGINS_ITEM.test(next.text) || LEADER.test(line.text)) return false
  if (next.box.left > box.left + 0.7 * box.height && !BEGINS_ITEM.test(line.text)) return false
  // A paragraph has ended where the next word would have found room.
  const first = next.text.trim().split(/\s/)[0]!.length / next.text.length
  return box.right + (next.box.right - next.box.left) * first > end - 0.5 * box.height
}

function joined(text: string, next: string): string {
  const before = text.trimEnd()
  const after = next.trimStart()
  if (/\p{Ll}[-\u00ad\u2010]$/u.test(before) && /^\p{Ll}/u.test(after)) return before.slice(0, -1) + after
  const runsOn = /[-\u2010/]$/.test(before) || (IDEOGRAPH.test(before.at(-1) ?? '') && IDEOGRAPH.test(after[0] ?? ''))
  return before + (runsOn ? '' : ' ') + after
}

/** The text of lines in which paragraphs run on, and words that were cut at their ends are whole. */
export function runningText(lines: readonly CopiedLine[]): string {
  let text = ''
  let end = 0
  const texts = withColumns(lines)
  for (const [index, line] of lines.entries()) {
    const last = lines[index - 1]
    if (!last || !followsClosely(last, line)) {
      const apart = lines.findIndex((one, at) => at > index && !followsClosely(lines[at - 1]!, one))
      end = Math.max(...lines.slice(index, apart < 0 ? undefined : apart).map(({ box }) => box.right))
      text += (last ? '\n' : '') + texts[index]!
      continue
    }
    const runsOn = isSameParagraph(last, line, end) && !standsApart(lines[index - 2], last, line)
    text = runsOn ? joined(text, line.text) : `${text}\n${texts[index]!}`
  }
  return text
}

/** Gives such a text to others. Some take its lines together unless they are told that these are paragraphs. */
export function copyRunningText(data: DataTransfer, text: string): void {
  data.setData('text/plain', text)
  const lines = text.split('\n').filter((line) => line.trim())
  if (lines.length < 2) return
  const paragraph = (line: string) => `<p>${escapeHtml(line)}</p>`
  const row = (line: string) => `<tr><td>${escapeHtml(line).split('\t').join('</td><td>')}</td></tr>`
  const html = lines.map((line) => (line.includes('\t') ? row(line) : paragraph(line))).join('')
  data.setData('text/html', html.replaceAll(/(?:<tr>.*?<\/tr>)+/gs, '<table>$&</table>'))
}
