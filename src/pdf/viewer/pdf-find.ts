import type { EditorFindSource } from '@/ui/tools'
import type { PdfBox } from '../document/box'
import type { PdfViewerDocument } from '../document/open-document'
import type { PdfTextBlock } from '../document/text-blocks'

export interface PdfFindMatch {
  readonly id: string
  readonly pageNumber: number
  readonly boxes: readonly PdfBox[]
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

/** Where a stretch of a block stands on the page: shares of its pieces, by the number of letters. */
function boxesOf({ spans }: PdfTextBlock, start: number, end: number): PdfBox[] {
  const boxes: PdfBox[] = []
  let offset = 0
  for (const { text, bbox } of spans) {
    const [from, to] = [Math.max(start, offset) - offset, Math.min(end, offset + text.length) - offset]
    if (to > from) {
      const letter = bbox.width / text.length
      boxes.push({ ...bbox, x: bbox.x + from * letter, width: (to - from) * letter })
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
    const from = Math.max(0, at - 32)
    const line = `${from > 0 ? '…' : ''}${text.slice(from, at + words.length + 48)}`
    const start = at - from + (from > 0 ? 1 : 0)
    matches.push({ boxes: boxesOf(block, at, at + words.length), line, start, end: start + words.length })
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
