/*
 * Flattens a document into its paragraphs, those in table cells included, and holds them against
 * the rules of a house style. `reviewFindings` makes its passes over the same flat list, and each
 * pass adds to one shared array, so findings come out by kind of rule and not by place in the
 * document. The passes for abbreviations and references first gather what is defined anywhere and
 * judge only afterwards.
 */
import { childrenOf, type InlineNode, paragraphText, type WordBlock, type WordDocument } from '@/word/model'
import type { ReviewRules } from './review-workflow'

export interface ReviewFinding {
  readonly id: string
  readonly category: 'placeholders' | 'terminology' | 'units' | 'abbreviations' | 'values' | 'references'
  /** Empty for a label that stands nowhere. */
  readonly blockId: string
  readonly text: string
  /** A code, or what should stand there instead. */
  readonly message: string
}

export interface ReviewParagraph {
  readonly id: string
  readonly text: string
  /** All of the row of the table that it stands in. */
  readonly rowText?: string
  readonly children: readonly InlineNode[]
}

export function reviewParagraphs({ blocks }: Pick<WordDocument, 'blocks'>): ReviewParagraph[] {
  const visit = (list: readonly WordBlock[], rowText?: string): ReviewParagraph[] =>
    list.flatMap((block): ReviewParagraph[] => {
      if (block.type === 'paragraph') {
        const { id, children } = block
        return [{ id, text: paragraphText(block), children, ...(rowText !== undefined && { rowText }) }]
      }
      if (block.type !== 'table') return []
      return block.rows.flatMap(({ cells }) => {
        const inside = cells.flatMap((cell) => cell.blocks)
        // The row is walked twice: once for its text, then again to hand that text to each
        // paragraph in it. A nested table gives its paragraphs the text of their own inner row,
        // not of the outer one.
        const row = visit(inside).map(({ text }) => text)
        return visit(inside, row.join(' '))
      })
    })
  return visit(blocks)
}

const itemsOf = (text: string) =>
  text
    .split(/[,\n]/)
    .map((item) => item.trim())
    .filter(Boolean)
/**
 * Keeps blank parts, unlike `itemsOf`: a blank rule still yields one line with one empty part, so
 * the loops below must skip lines without a first part.
 */
const linesOf = (text: string) => text.split('\n').map((line) => line.split('|').map((part) => part.trim()))
const ABBREVIATION = /\b[A-Z][A-Z0-9-]{1,9}\b/g
const DEFINED = /\(([A-Z][A-Z0-9-]{1,9})\)/g
const REFERENCE = /^\s*(?:REF|PAGEREF|NOTEREF)\s+(?:"([^"]+)"|([^\s\\"]+))/i

/** What the rules of a house style find in a text. */
export function reviewFindings(document: WordDocument, rules: ReviewRules): ReviewFinding[] {
  const paragraphs = reviewParagraphs(document)
  const found: ReviewFinding[] = []
  // The position in the list ends the id. Two findings of one category in one paragraph therefore
  // differ, but an id can shift when an earlier finding comes or goes.
  const add = (category: ReviewFinding['category'], blockId: string, text: string, message: string) =>
    found.push({ id: `${category}:${blockId}:${found.length}`, category, blockId, text, message })

  const placeholders = itemsOf(rules.placeholders)
  for (const { id, text } of paragraphs) {
    const lower = text.toLowerCase()
    for (const item of placeholders)
      if (lower.includes(item.toLowerCase())) add('placeholders', id, item, 'placeholder')
  }
  for (const category of ['terminology', 'units'] as const) {
    for (const [preferred, ...variants] of linesOf(rules[category])) {
      if (!preferred) continue
      for (const { id, text } of paragraphs) {
        for (const variant of variants) if (variant && text.includes(variant)) add(category, id, variant, preferred)
      }
    }
  }
  const known = new Set(itemsOf(rules.allowedAbbreviations))
  // Runs over the whole document before anything is judged, so an abbreviation explained in
  // brackets in the last paragraph is known in the first one too.
  for (const { text } of paragraphs) for (const [, abbreviation] of text.matchAll(DEFINED)) known.add(abbreviation!)
  for (const { id, text } of paragraphs) {
    for (const abbreviation of new Set(text.match(ABBREVIATION))) {
      if (!known.has(abbreviation)) add('abbreviations', id, abbreviation, 'checkDefinition')
    }
  }
  for (const [label, value, unit = ''] of linesOf(rules.values)) {
    if (!label || !value) continue
    // A letter, digit or full stop next to the value rules a match out: 230 isn't found in 2300 or
    // 230.5. Escaping keeps the stop in 4.5 from matching any character.
    const isWhole = new RegExp(
      `(?<![\\p{L}\\p{N}.])${value.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}(?![\\p{L}\\p{N}.])`,
      'u',
    )
    const labelled = paragraphs.filter(({ text }) => text.toLowerCase().includes(label.toLowerCase()))
    if (labelled.length === 0) add('values', '', label, 'labelMissing')
    // In a table, label and value may stand in different cells, so the whole row is searched;
    // elsewhere it is the paragraph's own text.
    for (const { id, text, rowText = text } of labelled) {
      if (!isWhole.test(rowText) || !rowText.includes(unit))
        add('values', id, text, `${label}: ${value} ${unit}`.trimEnd())
    }
  }
  const bookmarks = new Set<string>()
  const fields: (readonly [blockId: string, name: string])[] = []
  for (const { id, children } of paragraphs) {
    const visit = (nodes: readonly InlineNode[]) => {
      for (const node of nodes) {
        const { name } = node as { readonly name?: string }
        if ((node.type === 'bookmark' || node.type === 'inlineGroup') && name) bookmarks.add(name)
        const target = node.type === 'field' ? REFERENCE.exec(node.instruction) : null
        if (target) fields.push([id, (target[1] ?? target[2])!])
        visit(childrenOf(node) ?? [])
      }
    }
    visit(children)
  }
  // Waits until the walk is over, since a reference may come before its bookmark.
  for (const [blockId, name] of fields) if (!bookmarks.has(name)) add('references', blockId, name, 'referenceMissing')
  return found
}
