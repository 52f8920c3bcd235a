import {
  childrenOf,
  type FontSlots,
  type InlineNode,
  isDeletion,
  isHiddenHyperlinkField,
  isTcField,
  type ParagraphBlock,
  resolveParagraphFormats,
  resolveRunTextFormat,
  type RevisionNode,
  revisionChildrenForView,
  type TextFormat,
  type TextNode,
  type WordStyle,
} from '@/word/model'
import { isHiddenTextShown } from './line-metrics'

/** The size behind indents that count in characters: that of the first visible text, else of the paragraph's mark. */
export function paragraphFontSizePt(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  textFormat: TextFormat,
): number {
  const sizeOf = (format: TextFormat | undefined) => resolveRunTextFormat(styles, format, textFormat)
  const first = (nodes: readonly InlineNode[]): number | undefined => {
    for (const node of nodes) {
      if (isDeletion(node)) continue
      const format = node.type === 'text' && node.text.trim() ? sizeOf(node.format) : undefined
      const size = format ? (format.hidden ? undefined : (format.fontSizePt ?? 10)) : first(childrenOf(node) ?? [])
      if (size !== undefined) return size
    }
    return undefined
  }
  return first(paragraph.children) ?? sizeOf(paragraph.__paragraphMarkFormat).fontSizePt ?? 10
}

const SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const

/** The fonts of a run, with no slot left empty. */
export function resolveFontSlots(run: TextFormat, paragraph: TextFormat): Required<FontSlots> {
  const { ascii, hAnsi, cs, eastAsia } = paragraph.fontSlots ?? {}
  const fallback = ascii || hAnsi || cs || eastAsia || paragraph.fontFamily || 'Times New Roman'
  const own = run.fontSlots ? undefined : run.fontFamily
  const family = (slot: keyof FontSlots) => run.fontSlots?.[slot] || own || paragraph.fontSlots?.[slot] || fallback
  return Object.fromEntries(SLOTS.map((slot) => [slot, family(slot)])) as unknown as Required<FontSlots>
}

/** Answers true to stop. */
type RunVisitor = (format: TextFormat, text: string, node: TextNode) => boolean | void

/** Visits the texts that are seen, with their formats. Blank ones are passed over. */
export function visitParagraphTextRuns(
  paragraph: ParagraphBlock,
  view: string,
  styles: readonly WordStyle[],
  visit: RunVisitor,
  childView?: string,
): void {
  const { hidden, fontSlots, fontHint, language } = resolveParagraphFormats(styles, paragraph).textFormat
  const base: TextFormat = {
    ...(hidden !== undefined && { hidden }),
    ...(fontSlots && { fontSlots }),
    ...(fontHint && { fontHint }),
    ...(language && { language }),
  }
  const shownOf = (node: RevisionNode) => {
    if (childView !== undefined) return revisionChildrenForView(node, childView)
    if (view === 'original') return node.changeType === 'insert' ? [] : (node.previousChildren ?? node.children)
    return node.changeType === 'delete' ? [] : node.children
  }
  const walk = (nodes: readonly InlineNode[]): boolean =>
    nodes.some((node) => {
      if (isTcField(node) || (isHiddenHyperlinkField(node) && !isHiddenTextShown())) return false
      if (node.type === 'revision') return walk(shownOf(node))
      if (node.type !== 'text') return walk(childrenOf(node) ?? [])
      if (!node.text.trim()) return false
      const format = resolveRunTextFormat(styles, node.format, base)
      return (!format.hidden || isHiddenTextShown()) && visit(format, node.text, node) === true
    })
  walk(paragraph.children)
}
