import type { EditorFindSource } from '@/ui/tools'
import type { PdfBox } from '../document/box'
import { edgesOfLetters, type PdfLetterWidths } from '../document/letter-widths'
import type { PdfViewerDocument } from '../document/open-document'
import type { PdfTextBlock } from '../document/text-blocks'

/** Some letters of a block. */
export interface PdfFoundText {
  readonly block: PdfTextBlock
  readonly from: number
  readonly to: number
}

export interface PdfFindMatch extends PdfFoundText {
  readonly id: string
  readonly pageNumber: number
  /** The text around it, and where it stands there. */
  readonly line: string
  readonly start: number
  readonly end: number
}

/** Folds case without changing the length, so that offsets stay true. */
const fold = (text: string): string =>
  [...text]
    .map((character) => (character.toLowerCase().length === character.length ? character.toLowerCase() : character))
    .join('')

/** Where found text stands on the page; about there as long as nobody knows how wide its letters are. */
export function boxesOfFound({ block, from, to }: PdfFoundText, widths?: PdfLetterWidths): PdfBox[] {
  const boxes: PdfBox[] = []
  let offset = 0
  for (const span of block.spans) {
    const { text, bbox, isRightToLeft } = span
    const [first, end] = [Math.max(from, offset) - offset, Math.min(to, offset + text.length) - offset]
    if (end > first) {
      const edges = edgesOfLetters(span, widths)
      const width = (edges[end]! - edges[first]!) * bbox.width
      const before = (isRightToLeft ? 1 - edges[end]! : edges[first]!) * bbox.width
      if (width > 0) boxes.push({ ...bbox, x: bbox.x + before, width })
    }
    offset += text.length
  }
  return boxes
}

export function findInBlock(block: PdfTextBlock, query: string): Omit<PdfFindMatch, 'id' | 'pageNumber'>[] {
  const text = block.spans.map((span) => span.text).join('')
  const [folded, words] = [fold(text), fold(query.trim())]
  if (!words) return []
  const matches: Omit<PdfFindMatch, 'id' | 'pageNumber'>[] = []
  for (let at = folded.indexOf(words); at >= 0; at = folded.indexOf(words, at + words.length)) {
    const lead = Math.max(0, at - 32)
    const line = `${lead > 0 ? '…' : ''}${text.slice(lead, at + words.length + 48)}`
    const start = at - lead + (lead > 0 ? 1 : 0)
    matches.push({ block, from: at, to: at + words.length, line, start, end: start + words.length })
  }
  return matches
}

export interface PdfFindPort {
  document(): PdfViewerDocument | undefined
  reveal(match: PdfFindMatch): void
  highlight(matches: readonly PdfFindMatch[], activeId: string): void
  pageLabel(pageNumber: number): string
}

/** Searches the text of all pages, page by page. */
export function createPdfFindSource(port: PdfFindPort): EditorFindSource<PdfFindMatch> {
  let latest = 0
  return {
    async search(query, { limit }) {
      const run = ++latest
      const matches: PdfFindMatch[] = []
      let total = 0
      const pdf = port.document()
      for (let pageNumber = 1; pdf && pageNumber <= pdf.pageCount; pageNumber++) {
        const { blocks } = await pdf.getPage(pageNumber)
        if (run !== latest) break
        for (const block of blocks) {
          for (const match of findInBlock(block, query)) {
            if (matches.length < limit)
              matches.push({ ...match, id: `${block.id}-${match.start}-${total}`, pageNumber })
            total++
          }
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
    reveal: port.reveal,
    highlight: port.highlight,
    revision: port.document,
  }
}
