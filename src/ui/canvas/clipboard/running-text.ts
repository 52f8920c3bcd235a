import { escapeHtml } from '@/ooxml'
import { type CopiedLine, IDEOGRAPH, ITEM_MARK, joined } from './copied-line'
import { tablesIn } from './copied-tables'

/** In Latin letters. What is shorter may be a name in a list or a cell of a table. */
const SHORTEST = 30
const BEGINS_ITEM = new RegExp(String.raw`${ITEM_MARK}\s`, 'u')
/** Clauses are numbered over several levels. A line that goes on may begin with such a figure, too. */
const CLAUSE_MARK = String.raw`^\s*\d{1,2}(?:\.\d{1,2})+\.?\s*`
const BEGINS_CLAUSE = new RegExp(String.raw`${CLAUSE_MARK}\p{L}`, 'u')
const IS_CLAUSE_MARK = new RegExp(`${CLAUSE_MARK}$`, 'u')
/** Dots lead to the end of a line in contents lists and forms. */
const LEADER = /(?:[.·…]\s?){5}/

/** Han characters are as wide as two Latin letters. */
const lettersOf = (text: string) => [...text].reduce((sum, letter) => sum + (IDEOGRAPH.test(letter) ? 2 : 1), 0)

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

/** Whether a line has nothing but its number far before the words, below which the next one begins. */
function isClauseAbove({ parts = [], box }: CopiedLine, next: CopiedLine): boolean {
  const [mark, words] = parts
  const isClause = parts.length === 2 && IS_CLAUSE_MARK.test(mark!.text)
  return isClause && Math.abs(next.box.left - words!.left) < 0.5 * box.height
}

function isSameParagraph(line: CopiedLine, next: CopiedLine, end: number): boolean {
  const { box } = line
  if ((line.isRow && !isClauseAbove(line, next)) || next.isRow) return false
  if (lettersOf(line.text) < SHORTEST || BEGINS_ITEM.test(next.text) || LEADER.test(line.text)) return false
  const hangs = BEGINS_ITEM.test(line.text) || BEGINS_CLAUSE.test(line.text)
  if (next.box.left > box.left + 0.7 * box.height && !hangs) return false
  // A paragraph has ended where the next word would have found room.
  const first = next.text.trim().split(/\s/)[0]!.length / next.text.length
  return box.right + (next.box.right - next.box.left) * first > end - 0.5 * box.height
}

/** Lines without tables among them. */
function paragraphsIn(lines: readonly CopiedLine[]): string {
  let text = ''
  let end = 0
  for (const [index, line] of lines.entries()) {
    const last = lines[index - 1]
    if (!last || !followsClosely(last, line)) {
      const apart = lines.findIndex((one, at) => at > index && !followsClosely(lines[at - 1]!, one))
      end = Math.max(...lines.slice(index, apart < 0 ? undefined : apart).map(({ box }) => box.right))
      text += (last ? '\n' : '') + line.text
      continue
    }
    const runsOn = isSameParagraph(last, line, end) && !standsApart(lines[index - 2], last, line)
    text = runsOn ? joined(text, line.text) : `${text}\n${line.text}`
  }
  return text
}

/** The text of lines in which paragraphs run on, words that were cut at their ends are whole, and tabs part columns. */
export function runningText(lines: readonly CopiedLine[]): string {
  const texts: string[] = []
  let next = 0
  for (const { start, end, rows } of tablesIn(lines)) {
    if (start > next) texts.push(paragraphsIn(lines.slice(next, start)))
    texts.push(...rows.map((row) => row.join('\t')))
    next = end
  }
  if (next < lines.length) texts.push(paragraphsIn(lines.slice(next)))
  return texts.join('\n')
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
