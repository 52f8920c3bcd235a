import {
  blockPlainText,
  childrenOf,
  type InlineNode,
  paragraphStyleId,
  paragraphText,
  parseSeqInstruction,
  type PictureNode,
  type WordBlock,
  type WordDocument,
} from '@/word/model'

/** A table or picture of the document as a list shows it. */
export interface DocumentObject {
  readonly id: string
  /** The paragraph of a picture; the table itself. */
  readonly blockId: string
  readonly caption?: string
  readonly altText?: string
  /** Of a drawing. */
  readonly name?: string
  readonly detail: string
  /** Text around it, to find it by. */
  readonly context?: string
  /** A drawing has none. */
  readonly picture?: PictureNode
}

type Kind = 'figure' | 'table'

export const plain = (text: string) => text.replaceAll('\uFFFC', '').replace(/\s+/g, ' ').trim()
export const short = (text: string, most = 100) => (text.length > most ? `${text.slice(0, most - 1)}…` : text)

const COUNTERS: Readonly<Record<Kind, readonly string[]>> = {
  figure: ['figure', 'fig', '图', '圖'],
  table: ['table', '表'],
}
/** Numbers that were typed. */
const TYPED: Readonly<Record<Kind, RegExp>> = {
  figure: /^(?:(?:figure|fig)\.?\s+(?:\d+|[ivxlcdm]+\b)|[图圖]\s*[\d０-９])/i,
  table: /^(?:table\s+(?:\d+|[ivxlcdm]+\b)|表\s*[\d０-９])/i,
}

const sequencesIn = (nodes: readonly InlineNode[]): string[] =>
  nodes.flatMap((node) => {
    const counter = node.type === 'field' ? parseSeqInstruction(node.instruction)?.identifier : undefined
    return [...(counter ? [counter.toLowerCase()] : []), ...sequencesIn(childrenOf(node) ?? [])]
  })

/** The text of a paragraph that is the caption of a figure or table. */
export function detectCaptionText(block: WordBlock | undefined, kind: Kind): string | undefined {
  if (block?.type !== 'paragraph') return undefined
  const text = plain(paragraphText(block))
  if (!text) return undefined
  const counters = sequencesIn(block.children)
  if (counters.length > 0) return counters.some((counter) => COUNTERS[kind].includes(counter)) ? text : undefined
  const isCaption = TYPED[kind].test(text) || /caption/i.test(paragraphStyleId(block) ?? '')
  return isCaption ? text : undefined
}

/** The caption in the blocks beside one, unless another object has it. */
export function neighbourCaption(blocks: readonly WordBlock[], index: number, kind: Kind, taken: Set<string>) {
  // Captions of tables stand above them, those of figures below.
  const order = kind === 'table' ? [index - 1, index + 1] : [index + 1, index - 1]
  for (const place of order) {
    const block = blocks[place]
    const caption = block && !taken.has(block.id) ? detectCaptionText(block, kind) : undefined
    if (!caption) continue
    taken.add(block!.id)
    return caption
  }
  return undefined
}

export function documentTables({ blocks: body }: Pick<WordDocument, 'blocks'>): DocumentObject[] {
  const tables: DocumentObject[] = []
  const taken = new Set<string>()
  const collect = (blocks: readonly WordBlock[]) =>
    blocks.forEach((block, index) => {
      if (block.type !== 'table') return
      const first = block.rows[0]?.cells ?? []
      const inside = first.flatMap((cell) => cell.blocks).find((one) => detectCaptionText(one, 'table'))
      const caption = detectCaptionText(inside, 'table') ?? neighbourCaption(blocks, index, 'table', taken)
      const columns = Math.max(0, ...block.rows.map(({ cells }) => cells.length))
      const preview = plain(first.map((cell) => cell.blocks.map(blockPlainText).join(' ')).join(' · '))
      const hasText = /[^\s·]/.test(preview)
      tables.push({
        id: block.id,
        blockId: block.id,
        ...(caption && { caption: short(caption) }),
        detail: `${block.rows.length} × ${columns}${hasText ? ` · ${short(preview)}` : ''}`,
      })
      for (const { cells } of block.rows) for (const cell of cells) collect(cell.blocks)
    })
  collect(body)
  return tables
}
