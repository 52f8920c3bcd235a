import type { InlineNode, ParagraphBlock, WordStyle } from '@/word/model'
import { type ParagraphPlan, planParagraph, type PlannedLine } from '../lines/line-planner'
import type { LayoutPiece } from '../piece'
import { layoutSettings } from '../settings'

/** Below that, a paragraph is planned as fast as its lines are compared. */
const LEAST_NODES = 64

interface Remembered {
  readonly nodes: readonly InlineNode[]
  readonly key: readonly unknown[]
  readonly plan: ParagraphPlan
}

/** The last plan of each line, by its first node. */
const known = new WeakMap<InlineNode, Remembered>()

const isSame = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((part, index) => part === b[index])

/** Whether nothing but its own text decides how a line of the paragraph breaks. */
function hasLinesOfTheirOwn(paragraph: LayoutPiece<ParagraphBlock>): boolean {
  const { children } = paragraph
  return (
    children.length >= LEAST_NODES &&
    !paragraph.numbering &&
    !paragraph.generatedList &&
    !paragraph.__docxSourceSoftBreakFormats &&
    !layoutSettings().automaticHyphenation &&
    children.every((node) => node.type === 'text' || (node.type === 'break' && node.breakType === 'line'))
  )
}

/**
 * Plans a long text with breaks of its own, such as code, one line after the other: a letter more in one of them leaves
 * the others as they are. Nothing for other paragraphs. `key` is what all plans depend on.
 */
export function planLineByLine(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  styles: readonly WordStyle[],
  view: string,
  gridPitch: number | undefined,
  key: readonly unknown[],
): ParagraphPlan | undefined {
  if (!hasLinesOfTheirOwn(paragraph)) return undefined
  const { children, ...rest } = paragraph
  // Its parts on further pages have no space above them; the lines are the same.
  const format = Object.entries(paragraph.format).filter(([name]) => !/space(?:Before|After)/i.test(name))
  const own = [...key, paragraph.styleId, JSON.stringify([format, paragraph.__paragraphMarkFormat])]
  const lines: PlannedLine[] = []
  const punctuation = new Map<number, number>()
  let [height, offset, first] = [0, 0, 0]
  while (first <= children.length) {
    let end = first
    while (end < children.length && children[end]!.type === 'text') end++
    const nodes = children.slice(first, end)
    const isFirst = first === 0 && !paragraph.__layoutContinuation
    const lineKey = [...own, isFirst]
    const last = nodes[0] && known.get(nodes[0])
    const isKnown = last && isSame(last.nodes, nodes) && isSame(last.key, lineKey)
    const line = { ...rest, children: nodes, ...(!isFirst && { __layoutContinuation: true }) }
    const plan = isKnown ? last.plan : planParagraph(line, width, styles, view, gridPitch)
    if (nodes[0] && !isKnown) known.set(nodes[0], { nodes, key: lineKey, plan })
    for (const { start, end: stop, ...room } of plan.lines) {
      lines.push({ ...room, start: offset + start, end: offset + stop })
      height += room.height
    }
    for (const [at, given] of plan.punctuation ?? []) punctuation.set(offset + at, given)
    const length = nodes.reduce((sum, node) => sum + (node.type === 'text' ? node.text.length : 0), 0)
    offset += length + 1
    // The break belongs to the line that it ends.
    if (end < children.length) lines.push({ ...lines.pop()!, end: offset })
    first = end + 1
  }
  return { lines, height, exclusions: [], ...(punctuation.size > 0 && { punctuation }) }
}
