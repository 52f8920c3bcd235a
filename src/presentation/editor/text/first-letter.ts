import { beginsRightToLeft, firstLetter } from '@/text/scripts'
import type { EditorAction, PptxParagraph } from '../../model'
import type { TextPlace } from './typed-texts'

/**
 * Paragraphs without letters take the direction of the first one that is typed or pasted there. `before` and `after` are
 * the texts of all paragraphs; the actions are for the new ones.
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
  if (before.slice(start, before.length - end).some((text) => firstLetter(text) !== undefined)) return []
  // New paragraphs are like one of those beside them.
  const near = paragraphs.slice(Math.max(0, start - 1), before.length - end + 1)
  let above: boolean | undefined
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
