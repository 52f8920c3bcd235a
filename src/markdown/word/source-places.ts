import { changesBetween, placeAfter } from '@/text/differences'
import { paragraphsOf, paragraphText, type WordBlock, type WordPosition } from '@/word/model'

const openingFence = /^(?:`{3,}|~{3,}).*\n/

/** Which letter of a block's Markdown is which letter on the page. */
export class SourcePlaces {
  private readonly paragraphs: { readonly id: string; readonly start: number; readonly end: number }[] = []
  private readonly words: string
  private readonly changes
  private readonly start: number

  constructor(block: WordBlock, source: string) {
    let words = ''
    const add = (own: WordBlock, behind = '') => {
      for (const paragraph of paragraphsOf({ blocks: [own] })) {
        const start = words.length
        words += paragraphText(paragraph)
        this.paragraphs.push({ id: paragraph.id, start, end: words.length })
      }
      words += behind
    }
    if (block.type === 'table') {
      for (const { cells } of block.rows) {
        for (const { blocks } of cells) blocks.forEach((own) => add(own, '|'))
        words += '\n'
      }
    } else add(block)
    this.words = words
    // The name of a language may begin like the code.
    this.start = openingFence.exec(source)?.[0].length ?? 0
    this.changes = changesBetween(words, source.slice(this.start))
  }

  private sourceAt(place: number): number {
    // Marks before the first letter belong to the paragraph, those behind the last one to what follows.
    const isFirst = place < this.words.length && this.paragraphs.some(({ start }) => start === place)
    return this.start + (isFirst ? placeAfter(place + 1, this.changes) - 1 : placeAfter(place, this.changes))
  }

  toSource({ blockId, offset }: WordPosition): number {
    const paragraph = this.paragraphs.find(({ id }) => id === blockId)
    return paragraph ? this.sourceAt(Math.min(paragraph.start + offset, paragraph.end)) : 0
  }

  /** Nothing in a block without paragraphs. */
  toPage(offset: number): WordPosition | undefined {
    let [low, high] = [0, this.words.length]
    while (low < high) {
      const middle = Math.ceil((low + high) / 2)
      if (this.sourceAt(middle) <= offset) low = middle
      else high = middle - 1
    }
    const paragraph = this.paragraphs.findLast(({ start }) => start <= low)
    return paragraph && { blockId: paragraph.id, offset: Math.min(low, paragraph.end) - paragraph.start }
  }
}
