import { directionOf } from '@/text/scripts'
import { type CopiedLine, lineWith, runningText } from '@/ui/canvas'
import type { PdfViewerDocument } from '../document/open-document'
import { needsSpace, withBullets } from '../document/text-blocks'

/** The renderer leaves out the blanks of text that runs from right to left, and files those between columns. */
function withPiece(line: CopiedLine | undefined, text: string, box: CopiedLine['box']): CopiedLine {
  const gap = line ? Math.max(line.box.left - box.right, box.left - line.box.right) : 0
  const hasBlank = line && gap > 0 && needsSpace(line.text, text, gap, box.height)
  return lineWith(line, { text: hasBlank ? ` ${text}` : text, box })
}

/** Where most text runs from right to left, boxes lie as in a mirror: lines and tables begin with the smallest number. */
const boxOf = ({ left, right, top, height }: CopiedLine['box'], isFromRight: boolean): CopiedLine['box'] =>
  isFromRight ? { left: -right, right: -left, top, height } : { left, right, top, height }

/** The selected lines of pages whose letters lie in these layers over their pictures. */
function linesIn(range: Range, layers: Iterable<Element>): CopiedLine[] {
  const lines: CopiedLine[] = []
  const isFromRight = directionOf(String(range)) === true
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
      const box = boxOf(piece.getBoundingClientRect(), isFromRight)
      lines.push(withPiece(isNew ? undefined : lines.pop(), text, box))
      isNew = false
    }
  }
  return lines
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
    const lines = new Map<number, CopiedLine>()
    const words = blocks.flatMap(({ spans }) => spans.map(({ text }) => text)).join(' ')
    const isFromRight = directionOf(words) === true
    for (const { line, spans } of blocks) {
      for (const { text, bbox, fontSizePt } of spans) {
        const [left, top] = [bbox.x * width, bbox.y * height]
        const box = boxOf({ left, right: left + bbox.width * width, top, height: fontSizePt }, isFromRight)
        lines.set(line, withPiece(lines.get(line), withBullets(text), box))
      }
    }
    if (lines.size > 0) texts.push(runningText([...lines.values()]))
  }
  return texts.join('\n')
}
