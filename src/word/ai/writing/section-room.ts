/*
 * Refuses a section format whose margins would leave fewer than 48 pixels for text across or down,
 * taking size and margins from the command, else from the section, else from the usual page.
 */
import type { DocxCommand, WordDocument } from '@/word/model'
import { invalid } from '../errors'

const USUAL = { width: 816, height: 1056, margin: 96 }
/** Pixels that text needs in each direction. */
const LEAST_ROOM = 48

/** Margins may not take the whole page. */
export function assertRoomForText(document: WordDocument, { sectionId, format }: DocxCommand<'section.format'>): void {
  const section = document.sections.find(({ id }) => id === sectionId)
  const { width, height } = format.pageSize ?? section?.pageSize ?? USUAL
  const marginOf = (side: 'top' | 'right' | 'bottom' | 'left', given: number | undefined) =>
    given ?? section?.pageMargins?.[side] ?? USUAL.margin
  // On the usual page, side margins of 400 leave 816 − 800 = 16 and are refused, while 384 each
  // leave exactly 48 and pass.
  const across = width - marginOf('left', format.marginLeft) - marginOf('right', format.marginRight)
  const down = height - marginOf('top', format.marginTop) - marginOf('bottom', format.marginBottom)
  if (across >= LEAST_ROOM && down >= LEAST_ROOM) return
  throw invalid(
    `These margins leave ${Math.round(across)} × ${Math.round(down)} pixels for text, which needs ${LEAST_ROOM} in each direction. Choose smaller margins or a larger page.`,
    { path: 'format' },
  )
}
