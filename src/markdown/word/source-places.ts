import { changesBetween, placeAfter, type TextChange } from '@/text/differences'
import { paragraphsOf, paragraphText, type WordBlock, type WordPosition } from '@/word/model'

const openingFence = /^(?:`{3,}|~{3,}).*\n/

const dashes = /^(?=.*-)[ \t>|:-]+\r?$/

/**
 * What makes the source of a table of its words, line by line: as one text, many rows would differ too much to find their
 * letters again. Nothing for a table that isn't written in lines.
 */
function changesByRow(words: string, rows: readonly number[], source: string): readonly TextChange[] | undefined {
  const [header = '', below = '', ...others] = source.split('\n')
  if (others.length !== rows.length - 1 || !dashes.test(below)) return undefined
  return [header, ...others].flatMap((line, row) => {
    const start = rows[row]!
    const next = rows[row + 1] ?? words.length
    const changes = changesBetween(words.slice(start, next - 1), line)
    const own = changes.map((change) => ({ ...change, start: start + change.start, end: start + change.end }))
    return row ? own : [...own, { start: next, end: next, text: `${below}\n` }]
  })
}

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
    const rows: number[] = []
    if (block.type === 'table') {
      for (const { cells } of block.rows) {
        rows.push(words.length)
        for (const { blocks } of cells) blocks.forEach((own) => add(own, '|'))
        words += '\n'
      }
    } else add(block)
    this.words = words
    // The name of a language may begin like the code.
    this.start = openingFence.exec(source)?.[0].length ?? 0
    this.changes = changesByRow(words, rows, source) ?? changesBetween(words, source.slice(this.start))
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
