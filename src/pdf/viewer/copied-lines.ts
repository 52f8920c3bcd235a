import { directionOf, RIGHT_TO_LEFT } from '@/text/scripts'
import { type CopiedLine, lineWith, runningText } from '@/ui/canvas'
import type { PdfViewerDocument } from '../document/open-document'
import { needsSpace, withBullets } from '../document/text-blocks'

/**
 * The renderer leaves out the blanks of text that runs from right to left, and files those between columns. Such text may
 * stand in a line of the other way: what counts is the room beside the last piece.
 */
function withPiece(line: CopiedLine | undefined, text: string, box: CopiedLine['box'], last = line?.box): CopiedLine {
  const gap = last ? Math.max(last.left - box.right, box.left - last.right) : 0
  const hasBlank = line && gap > 0 && needsSpace(line.text, text, gap, box.height)
  return lineWith(line, { text: hasBlank ? ` ${text}` : text, box })
}

type Piece = Pick<CopiedLine, 'text' | 'box'>

/** Lines from right to left lie as in a mirror: they and their tables begin with the smallest number. */
const boxOf = ({ left, right, top, height }: CopiedLine['box'], isFromRight: boolean): CopiedLine['box'] =>
  isFromRight ? { left: -right, right: -left, top, height } : { left, right, top, height }

/** The renderer takes lines for one whose letters nearly touch: the next one begins below, and further back. */
const isBelow = (last: CopiedLine['box'], { left, top }: CopiedLine['box']): boolean =>
  top > last.top + last.height / 2 && left < last.left - last.height

/** Each line has its own direction; figures and names go with the lines around them. */
function linesOf(rows: readonly (readonly Piece[])[]): CopiedLine[] {
  const texts = rows.map((pieces) => pieces.map(({ text }) => text).join(' '))
  const isMostlyFromRight = directionOf(texts.join(' ')) === true
  const ways = texts.map(directionOf)
  return rows.flatMap((pieces, index) => {
    const goesOn = ways[index - 1] === true && (ways[index + 1] === true || RIGHT_TO_LEFT.test(texts[index]!))
    const isFromRight = ways[index] ?? (goesOn || isMostlyFromRight)
    const lines: CopiedLine[] = []
    /** Of each line the piece with the largest letters: they say how high it is, not a small number at its beginning. */
    const highest: CopiedLine['box'][] = []
    let last: CopiedLine['box'] | undefined
    for (const { text, box: drawn } of pieces) {
      const box = boxOf(drawn, isFromRight)
      const line = last && !isBelow(last, box) ? lines.pop() : undefined
      const high = line && highest.pop()!
      lines.push(withPiece(line, text, box, last))
      highest.push(high && high.height >= box.height ? high : box)
      last = box
    }
    return lines.map((line, at) => {
      const { top, height } = highest[at]!
      return { ...line, box: { ...line.box, top, height } }
    })
  })
}

/** The selected lines of pages whose letters lie in these layers over their pictures. */
function linesIn(range: Range, layers: Iterable<Element>): CopiedLine[] {
  const rows: Piece[][] = []
  for (const layer of layers) {
    let isNew = true
    for (const piece of range.intersectsNode(layer) ? layer.querySelectorAll('span, br') : []) {
      if (!range.intersectsNode(piece)) continue
      if (piece.localName === 'br') isNew = true
      const letters = piece.firstChild
      // A selection of whole lines may end at the next one, before its letters.
      if (!(letters instanceof Text) || !range.intersectsNode(letters)) continue
      const to = letters === range.endContainer ? range.endOffset : letters.length
      const text = withBullets(letters.data.slice(letters === range.startContainer ? range.startOffset : 0, to))
      if (!text) continue
      if (isNew) rows.push([])
      rows.at(-1)!.push({ text, box: piece.getBoundingClientRect() })
      isNew = false
    }
  }
  return linesOf(rows)
}

/** What is selected on pages, as text for others: without the ends that lines have only there. */
export function copiedText(selection: Selection, layers: Iterable<Element>): string {
  const words = withBullets(selection.toString())
  const lines = selection.rangeCount === 1 ? linesIn(selection.getRangeAt(0), layers) : []
  const bare = (text: string) => text.replaceAll(/\s/g, '')
  return bare(lines.map(({ text }) => text).join('')) === bare(words) ? runningText(lines) : words
}

/** The text of all pages, also of those that aren't drawn. */
export async function textOfPages(pdf: Pick<PdfViewerDocument, 'pageCount' | 'getPage'>): Promise<string> {
  const texts: string[] = []
  for (let number = 1; number <= pdf.pageCount; number++) {
    const { blocks, width, height } = await pdf.getPage(number)
    const rows = new Map<number, Piece[]>()
    for (const { line, spans } of blocks) {
      for (const { text, bbox, fontSizePt } of spans) {
        const [left, top] = [bbox.x * width, bbox.y * height]
        const box = { left, right: left + bbox.width * width, top, height: fontSizePt }
        rows.set(line, [...(rows.get(line) ?? []), { text: withBullets(text), box }])
      }
    }
    if (rows.size > 0) texts.push(runningText(linesOf([...rows.values()])))
  }
  return texts.join('\n')
}
