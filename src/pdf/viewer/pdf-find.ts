/*
 * Finds words on the pages of a document and tells where they stand. A query becomes a pattern
 * that tolerates line ends, hyphens and accents drawn apart from their letters. The blocks of a
 * page are joined into one text, and each match in it is cut back into parts of blocks, with some
 * text around it for the list of results. The source goes through the pages in order and gives up
 * when a newer search has begun. Boxes are worked out later from the parts, once somebody wants to
 * show a match.
 */
import { patternOfWords } from '@/text/search'
import type { EditorFindSource } from '@/ui/tools'
import type { PdfBox } from '../document/box'
import { edgesOfLetters, type PdfLetterWidths } from '../document/letter-widths'
import { dotless, loneMarks } from '../document/lone-marks'
import type { PdfViewerDocument } from '../document/open-document'
import { type PdfTextBlock, withBullets } from '../document/text-blocks'

/** Some letters of a block. */
interface PdfFoundPart {
  readonly block: PdfTextBlock
  /**
   * Counted in the joined text of the block's spans, with the end excluded.
   */
  readonly from: number
  readonly to: number
}

/** Found text: a part of each line that it stands on. */
export interface PdfFoundText {
  readonly parts: readonly PdfFoundPart[]
}

export interface PdfFindMatch extends PdfFoundText {
  readonly id: string
  readonly pageNumber: number
  /** The text around it, and where it stands there. */
  readonly line: string
  /**
   * Both count within the line above, not within the page or the block.
   */
  readonly start: number
  readonly end: number
}

/** Where found text stands on the page; about there as long as nobody knows how wide its letters are. */
export const boxesOfFound = ({ parts }: PdfFoundText, widths?: PdfLetterWidths): PdfBox[] =>
  parts.flatMap((part) => boxesOfPart(part, widths))

function boxesOfPart({ block, from, to }: PdfFoundPart, widths?: PdfLetterWidths): PdfBox[] {
  const boxes: PdfBox[] = []
  let offset = 0
  for (const span of block.spans) {
    const { text, bbox, isRightToLeft = false } = span
    const { dx, dy } = span.baseline
    const isUpright = Math.abs(dy) > Math.abs(dx)
    // Letters run towards smaller coordinates when exactly one of the two holds: the script runs
    // from right to left, or the baseline points to the negative side.
    const isBackwards = isRightToLeft !== (isUpright ? dy < 0 : dx < 0)
    // The part cut down to this span. For letters 12 to 20 and a span of 5 letters that begins at
    // 10, this gives 2 and 5. A span outside the part gets an end that isn't greater than its
    // first.
    const [first, end] = [Math.max(from, offset) - offset, Math.min(to, offset + text.length) - offset]
    if (end > first) {
      const edges = edgesOfLetters(span, widths)
      const share = edges[end]! - edges[first]!
      // Edges are shares of the span in reading order. Edges of 0.2 and 0.5 begin at 0.2 of the
      // box, or at 0.5 when the letters run backwards.
      const before = isBackwards ? 1 - edges[end]! : edges[first]!
      const { x, y, width, height } = bbox
      if (share > 0 && isUpright) boxes.push({ ...bbox, y: y + before * height, height: share * height })
      else if (share * width > 0) boxes.push({ ...bbox, x: x + before * width, width: share * width })
    }
    offset += text.length
  }
  return boxes
}

const textOfSpans = ({ spans }: PdfTextBlock) => spans.map(({ text }) => text).join('')
const isIdeograph = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u

function patternOfCharacter(character: string): string {
  // Decomposed, "é" is a letter and one mark. A character with several marks goes the ordinary
  // way.
  const [letter = '', mark = '', ...more] = character.normalize('NFD')
  const lone = more.length ? undefined : loneMarks[mark]
  if (!lone) return patternOfWords(character)
  const plain = dotless[letter] ? `[${letter}${dotless[letter]}]` : letter
  // Accepts the composed character, the letter with its combining mark, and the separate accent
  // before or after the letter, each with at most one blank on either side of the accent or
  // between the two.
  return `(?:${character}|${plain}${mark}|\\s?${lone}\\s?${plain}|${plain}\\s?${lone})`
}

/** Finds words where a line ends between them, too, or within one of them. */
function patternOf(query: string): RegExp | undefined {
  const words = query.normalize('NFC').trim().split(/\s+/).filter(Boolean)
  if (!words.length) return undefined
  const patternOfWord = (word: string) =>
    [...word]
      .map((character, at, all) => {
        const pattern = patternOfCharacter(character)
        if (at === all.length - 1) return pattern
        // Lets "compared" match "com-" and "pared" on two lines. After a hyphen of the query
        // itself, or an ideograph, a bare line break will do.
        return pattern + (character === '-' || isIdeograph.test(character) ? '\\n?' : '(?:[-\u00ad]\\n)?')
      })
      .join('')
  return new RegExp(words.map(patternOfWord).join('\\s+'), 'giu')
}

/** The dots that lead to a page's number in a contents list would leave no room for its words. */
const readable = (piece: string) => withBullets(piece.replaceAll('\n', ' ')).replace(/(?:[.·…_] ?){4,}/g, '… ')

/** Finds text on a page, whose blocks are lines or pieces of lines. */
export function findInBlocks(
  blocks: readonly PdfTextBlock[],
  query: string,
): Omit<PdfFindMatch, 'id' | 'pageNumber'>[] {
  const pattern = patternOf(query)
  if (!pattern) return []
  const lines: { readonly block: PdfTextBlock; readonly from: number; readonly to: number }[] = []
  let text = ''
  for (const block of blocks) {
    const from = text.length
    text += textOfSpans(block)
    lines.push({ block, from, to: text.length })
    // The line break parts the blocks, and the patterns rely on it. It belongs to no block: the
    // next one begins one character later.
    text += '\n'
  }
  let first = 0
  return Array.from(text.matchAll(pattern), ({ 0: words, index: at }) => {
    const after = at + words.length
    // Matches come in rising order, so this index never has to go back. With "com-" at 0 to 4 and
    // "pared" at 5 to 10, a match from 0 to 10 touches both, as the letters 0 to 4 and 0 to 5.
    while (lines[first]!.to <= at) first++
    let last = first
    while (lines[last]!.to < after) last++
    const touched = lines.slice(first, last + 1)
    // At most 32 characters before the match are shown, and none from an earlier line.
    const lead = Math.max(lines[first]!.from, at - 32)
    const isCut = lead > lines[first]!.from
    const before = (isCut ? '…' : '') + readable(text.slice(lead, at))
    // The end of the range below is reckoned from the length of the match, so a line break is
    // replaced by just one blank.
    const found = withBullets(words.replaceAll('\n', ' '))
    const line = before + found + readable(text.slice(after, Math.min(lines[last]!.to, after + 48)))
    const parts = touched.map(({ block, from, to }) => ({
      block,
      from: Math.max(at, from) - from,
      to: Math.min(after, to) - from,
    }))
    return { parts, line, start: before.length, end: before.length + words.length }
  })
}

export interface PdfFindPort {
  document(): PdfViewerDocument | undefined
  /** What people wrote onto a page. */
  written(pdf: PdfViewerDocument, pageNumber: number): Promise<readonly PdfTextBlock[]>
  reveal(match: PdfFindMatch): void
  highlight(matches: readonly PdfFindMatch[], activeId: string): void
  pageLabel(pageNumber: number): string
  nearest(matches: readonly PdfFindMatch[]): PdfFindMatch | undefined
}

/** Searches the text of all pages, page by page. */
export function createPdfFindSource(port: PdfFindPort): EditorFindSource<PdfFindMatch> {
  let latest = 0
  return {
    async search(query, { limit }) {
      // Each search takes a number. After every page it compares it with the latest, and an
      // outdated search returns only what it had found by then.
      const run = ++latest
      const matches: PdfFindMatch[] = []
      let total = 0
      const pdf = port.document()
      for (let pageNumber = 1; pdf && pageNumber <= pdf.pageCount; pageNumber++) {
        const [{ blocks }, written] = await Promise.all([pdf.getPage(pageNumber), port.written(pdf, pageNumber)])
        if (run !== latest) break
        // Written text is searched by itself, so no match runs from the page's own text into it.
        for (const match of [...findInBlocks(blocks, query), ...findInBlocks(written, query)]) {
          if (matches.length < limit) {
            const { block, from } = match.parts[0]!
            // The running total keeps ids apart where two matches begin in blocks with the same id
            // and at the same letter.
            matches.push({ ...match, id: `${block.id}-${from}-${total}`, pageNumber })
          }
          // Matches beyond the limit are counted too, so the total can be greater than the list.
          total++
        }
      }
      return { matches, total }
    },
    describe: ({ id, line, start, end, pageNumber }) => ({
      id,
      label: line,
      labelRange: [start, end],
      description: port.pageLabel(pageNumber),
    }),
    capability: () => ({ replace: false }),
    nearest: port.nearest,
    reveal: port.reveal,
    highlight: port.highlight,
    revision: port.document,
  }
}
