import { beginsRightToLeft, firstLetter, isLatinSentence, RIGHT_TO_LEFT } from '@/text/scripts'
import type { EditorAction, PptxParagraph } from '../../model'
import type { TextPlace } from './typed-texts'

/** The last text of a shape ends without Enter: its stop tells that it is over, unless that may stand behind initials. */
const isOver = (text: string) => isLatinSentence(text) && /[^\s.]{3}[.!?…]["”’)]?\s*$/u.test(text)

/** Where Latin lines among others from right to left begin, once a sentence has ended there. */
function latinLines(
  paragraphs: readonly PptxParagraph[],
  before: readonly string[],
  after: readonly string[],
  [start, end]: readonly [start: number, end: number],
): number | undefined {
  const isBroken = before.length < after.length
  const line = isBroken && start === end ? start - 1 : start
  const [written, text = ''] = [before[line], after[line]]
  const isRightToLeft = (index: number) => paragraphs[index]?.rtl === true
  if (!isRightToLeft(line) || written === undefined || !text.startsWith(written)) return undefined
  // Who goes on behind a sentence that was there leaves it where it is.
  if (!(isBroken ? isLatinSentence(text) : isOver(text) && !isLatinSentence(written))) return undefined
  const isLatin = (one = '') => firstLetter(one) !== undefined && !RIGHT_TO_LEFT.test(one)
  let first = line
  while (isRightToLeft(first - 1) && isLatin(after[first - 1])) first--
  return first
}

/**
 * Paragraphs without letters take the direction of the first one that is typed or pasted there, and so do those that are
 * written anew in another script. `before` and `after` are the texts of all paragraphs; the actions are for the new ones.
 */
export function directionActions(
  { slideId, elementId, cell }: TextPlace,
  paragraphs: readonly PptxParagraph[],
  before: readonly string[],
  after: readonly string[],
): EditorAction[] {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  let end = 0
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++
  // The empty line that was there has become the one behind the new text, and goes on like that.
  if (start === before.length - end && before.length < after.length && before[start] === '') end--
  const latin = latinLines(paragraphs, before, after, [start, before.length - end])
  const [old, text] = [before, after].map((texts) => texts.slice(start, texts.length - end).join(''))
  const isKept = (letter: string) => text!.includes(letter) || beginsRightToLeft(letter) === beginsRightToLeft(text!)
  // Names in Latin letters stay as they are in a translation.
  const letters = old!.match(/(?!\p{Script=Latin})\p{L}/gu) ?? old!.match(/\p{L}/gu)
  if (latin === undefined && letters?.some(isKept)) return []
  start = latin ?? start
  // New paragraphs are like one of those beside them.
  const near = paragraphs.slice(Math.max(0, start - 1), before.length - end + 1)
  let above = latin === undefined ? undefined : false
  return after.slice(start, after.length - end).flatMap((text, index): EditorAction[] => {
    // Latin letters below a line from left to right go on so, and empty lines like any.
    const rtl = beginsRightToLeft(text) ?? (above === false || text === '' ? above : undefined)
    above = rtl
    if (rtl === undefined || near.every((one) => (one.rtl ?? false) === rtl)) return []
    const paragraphIndex = start + index
    if (!cell)
      return [{ type: 'updateParagraphStyle', slideId, elementIds: [elementId], ranges: [{ paragraphIndex }], rtl }]
    const { row, column } = cell
    const range = { startRow: row, endRow: row, startColumn: column, endColumn: column }
    const ranges = [{ paragraphIndex, startOffset: 0, endOffset: 0 }]
    return [{ type: 'updateTableCellStyle', slideId, elementId, range, ranges, paragraphStyle: { rtl } }]
  })
}
