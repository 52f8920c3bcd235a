import { beginsRightToLeft, directionOf, firstLetter, isLatinSentence, RIGHT_TO_LEFT } from '@/text/scripts'
import {
  type DocxCommand,
  endsWithPage,
  findParagraph,
  hasLockedContents,
  paragraphText,
  resolveParagraphFormats,
  type TextRange,
  type WordDocument,
} from '@/word/model'

/** Whether one may write there without changing how the paragraph looks, as in forms. */
const keepsItsLook = ({ documentProtection, contentControls }: WordDocument, blockId: string): boolean =>
  documentProtection?.enforcement === true ||
  contentControls.some((control) => control.blockIds?.includes(blockId) && hasLockedContents(control))

const isAllRightToLeft = (text: string): boolean =>
  firstLetter(text) !== undefined && (text.match(/\p{L}/gu) ?? []).every((letter) => RIGHT_TO_LEFT.test(letter))

/** A line that was typed before the text of another script runs its own way once Enter has parted them. */
function partedDirection(text: string, offset: number): boolean | undefined {
  const rest = text.slice(offset)
  const isRightToLeft = directionOf(text.slice(0, offset))
  return firstLetter(rest) === undefined || beginsRightToLeft(rest) === isRightToLeft ? undefined : isRightToLeft
}

/** Headings and names above a paragraph that begin what is written in its language. */
function latinLinesAbove({ blocks, styles }: WordDocument, blockId: string): string[] {
  const lines: string[] = []
  for (let index = blocks.findIndex(({ id }) => id === blockId) - 1; index >= 0; index--) {
    const block = blocks[index]!
    const text = block.type === 'paragraph' ? paragraphText(block) : ''
    if (block.type !== 'paragraph' || !/\p{L}/u.test(text) || RIGHT_TO_LEFT.test(text)) break
    if (!resolveParagraphFormats(styles, block).paragraphFormat.rightToLeft) break
    lines.push(block.id)
  }
  return lines
}

/** Latin words in the place of Arabic ones are a translation where the line above runs from left to right. */
function isLatinTranslation({ blocks, styles }: WordDocument, { anchor, focus }: TextRange, text: string): boolean {
  const index = blocks.findIndex(({ id }) => id === anchor.blockId)
  const [above, paragraph] = [blocks[index - 1], blocks[index]]
  if (paragraph?.type !== 'paragraph' || above?.type !== 'paragraph' || anchor.blockId !== focus.blockId) return false
  const [from, to] = [anchor.offset, focus.offset].toSorted((one, other) => one - other)
  return (
    firstLetter(text) !== undefined &&
    RIGHT_TO_LEFT.test(paragraphText(paragraph).slice(from, to)) &&
    firstLetter(paragraphText(above)) !== undefined &&
    !resolveParagraphFormats(styles, above).paragraphFormat.rightToLeft
  )
}

/** Whether a paragraph begins a new page, behind one that ends from right to left. Another language may begin there. */
function beginsPageBehindTurned({ blocks, styles }: WordDocument, blockId: string): boolean {
  const index = blocks.findIndex(({ id }) => id === blockId)
  const [paragraph, before] = [blocks[index], blocks[index - 1]]
  const last = blocks.slice(0, Math.max(0, index)).findLast((block) => block.type !== 'sectionBreak')
  if (paragraph?.type !== 'paragraph' || last?.type !== 'paragraph') return false
  const beginsSection =
    before?.type === 'sectionBreak' && (before.section.sectionType ?? before.section.type) !== 'continuous'
  const hasBreak = resolveParagraphFormats(styles, paragraph).paragraphFormat.pageBreakBefore || endsWithPage(last)
  return (beginsSection || hasBreak) && resolveParagraphFormats(styles, last).paragraphFormat.rightToLeft === true
}

/** Addresses are in no language. */
const withoutAddresses = (text: string): string => text.replaceAll(/\S*[@/]\S*/g, '')

/**
 * What typing writes, with the direction that the first letter gives to its paragraph. A letter that others stand beside
 * changes nothing, unless it replaces the last words that ran the other way, and neither does a Latin one.
 */
export function withDirection(
  document: WordDocument | undefined,
  commands: readonly DocxCommand[],
): readonly DocxCommand[] {
  const split = commands.find((command) => command.type === 'paragraph.split')
  const parted = split && document && findParagraph(document, split.at.blockId)
  if (parted && !keepsItsLook(document, parted.id)) {
    const text = paragraphText(parted)
    const { paragraphFormat } = resolveParagraphFormats(document.styles, parted)
    if (paragraphFormat.rightToLeft && split.at.offset === text.length && isLatinSentence(text)) {
      // What comes next is begun in the same language.
      const blockIds = [parted.id, ...latinLinesAbove(document, parted.id)]
      return [{ type: 'paragraph.format', blockIds, format: { rightToLeft: false } }, ...commands]
    }
    const rightToLeft = partedDirection(text, split.at.offset)
    if (rightToLeft === undefined || rightToLeft === (paragraphFormat.rightToLeft === true)) return commands
    return [...commands, { type: 'paragraph.format', blockIds: [parted.id], format: { rightToLeft } }]
  }
  const typed = commands.find((command) => command.type === 'text.insert')
  const gone = commands.find((command) => command.type === 'text.delete')?.range
  // Who takes out the last words of another language has translated the line.
  const isInLine = gone !== undefined && gone.anchor.blockId === gone.focus.blockId
  const beginsPage = typed && document && beginsPageBehindTurned(document, typed.at.blockId)
  const isLatin =
    typed &&
    document &&
    (gone ? isLatinTranslation(document, gone, typed.text) : beginsPage && firstLetter(typed.text) !== undefined)
  const isRightToLeft = typed ? (beginsRightToLeft(typed.text) ?? (isLatin ? false : undefined)) : isInLine || undefined
  if (isRightToLeft === undefined) return commands
  const paragraph = document && findParagraph(document, (typed?.at ?? gone!.anchor).blockId)
  if (!paragraph) return commands
  const { paragraphFormat } = resolveParagraphFormats(document.styles, paragraph)
  if (isRightToLeft === (paragraphFormat.rightToLeft === true)) return commands
  const places = gone ? [gone.anchor, gone.focus] : [typed!.at]
  const offsets = places.map(({ blockId, offset }) => (blockId === paragraph.id ? offset : Infinity))
  const text = paragraphText(paragraph)
  const [from, to] = [Math.min(...offsets), Math.max(...offsets)]
  const [kept, replaced] = [withoutAddresses(text.slice(0, from) + text.slice(to)), text.slice(from, to)]
  // Who translates a paragraph in pieces, around a note, has come to the last one.
  const isTranslated =
    firstLetter(replaced) !== undefined &&
    beginsRightToLeft(replaced) !== isRightToLeft &&
    (typed ? directionOf(kept) === isRightToLeft : isAllRightToLeft(kept))
  // There, what a name began may turn out to be in the language of the page before.
  const isBegun =
    typed !== undefined &&
    (firstLetter(kept) === undefined || (beginsPage && isRightToLeft && !RIGHT_TO_LEFT.test(kept)))
  if ((!isBegun && !isTranslated) || keepsItsLook(document, paragraph.id)) return commands
  const format = { rightToLeft: isRightToLeft }
  return [{ type: 'paragraph.format', blockIds: [paragraph.id], format }, ...commands]
}
