import { widthEstimate } from '@/text/fonts'
import { type DrawingmlDiagramData, type DrawingmlDiagramNode, nodesOfShape } from '../model/diagram-data'
import { lineCount } from '../placement/text-fit'

/** Whether shapes with these names show all texts that have changed. */
export function showChanges(
  before: DrawingmlDiagramData,
  after: DrawingmlDiagramData,
  shapeIds: readonly (string | undefined)[],
): boolean {
  const texts = new Map(after.nodes?.map(({ id, text }) => [id, text]))
  const shown = new Set(shapeIds.flatMap((id) => nodesOfShape(before, id).map((node) => node.id)))
  return (before.nodes ?? []).every(({ id, text }) => text === texts.get(id) || shown.has(id))
}

export interface ShapeParagraph {
  readonly text: string
  /** The paragraph that it takes its look from. */
  readonly from: number
}

export interface NodeParagraphs {
  readonly node: DrawingmlDiagramNode
  readonly from: number
  /** Behind the last one. */
  readonly end: number
}

/** Which paragraphs of a stored shape are of which node. Nothing where it says something else than its nodes. */
export function paragraphsOfNodes(
  data: DrawingmlDiagramData,
  shapeId: string | undefined,
  paragraphs: readonly string[],
): readonly NodeParagraphs[] | undefined {
  const found: NodeParagraphs[] = []
  let from = 0
  for (const node of nodesOfShape(data, shapeId)) {
    const { text = '' } = node
    let end = from + 1
    const said = () => paragraphs.slice(from, end).join('\n')
    while (end < paragraphs.length && said().length < text.length) end++
    if (from >= paragraphs.length || said() !== text) return undefined
    found.push({ node, from, end })
    from = end
  }
  return found
}

/**
 * The paragraphs of a stored shape after a change of texts alone. Nothing where the shape says something else than its
 * nodes, so that nobody can tell what belongs to whom.
 */
export function changedParagraphs(
  before: DrawingmlDiagramData,
  after: DrawingmlDiagramData,
  shapeId: string | undefined,
  paragraphs: readonly string[],
): readonly ShapeParagraph[] | undefined {
  const texts = new Map(after.nodes?.map(({ id, text = '' }) => [id, text]))
  const kept = paragraphs.map((text, from) => ({ text, from }))
  if (nodesOfShape(before, shapeId).every(({ id, text = '' }) => texts.get(id) === text)) return kept
  const shown = paragraphsOfNodes(before, shapeId, paragraphs)
  if (!shown) return undefined
  const changed = shown.flatMap(({ node: { id, text: old = '' }, from, end }): readonly ShapeParagraph[] => {
    const next = texts.get(id) ?? ''
    if (next === old) return kept.slice(from, end)
    // A single paragraph may hold several lines.
    const lines = end - from === 1 && old.includes('\n') ? [next] : next.split('\n')
    return lines.map((text, line) => ({ text, from: Math.min(from + line, end - 1) }))
  })
  return [...changed, ...kept.slice(shown.at(-1)?.end ?? 0)]
}

/** What a shape says, or one paragraph of it. Lengths are in pixels. */
export interface WrittenText {
  readonly text: string
  readonly fontSize: number
  readonly fontFamily?: string
  readonly isBold?: boolean
  readonly indent?: number
  /** Compared with usual lines. */
  readonly lineSpacing?: number
}

interface TextRoom {
  readonly width: number
  readonly height: number
}

const SMALLEST = 0.4

/** How much smaller letters must be for all paragraphs to fit. */
function shareThatFits(paragraphs: readonly WrittenText[], { width, height }: TextRoom): number {
  const heightAt = (share: number) =>
    paragraphs.reduce((sum, { text, fontSize, fontFamily, isBold = false, indent = 0, lineSpacing = 1 }) => {
      const size = fontSize * share
      const widthOf = (part: string) => widthEstimate(part, fontFamily, isBold) * size
      return sum + (lineCount(text, width - indent, widthOf) ?? Infinity) * size * 1.2 * lineSpacing
    }, 0)
  for (let share = 1; share > SMALLEST; share -= 0.05) if (heightAt(share) <= height) return share
  return SMALLEST
}

/** How much smaller the letters of a shape become when it says something else or in another font; those that fit stay. */
export const shrunkBy = (old: readonly WrittenText[], now: readonly WrittenText[], room: TextRoom): number =>
  Math.min(1, shareThatFits(now, room) / shareThatFits(old, room))

/**
 * How much smaller the letters of shapes become: those that were as large as one another in shapes of one kind, such as the
 * headings of a list, stay so.
 */
export class SharedSizes {
  private readonly shares = new Map<string, number>()
  private readonly kinds: ReadonlyMap<string | undefined, string>

  constructor(data?: DrawingmlDiagramData) {
    // Kinds are named by the layout, which may number them.
    const kindOf = ({ presentationName = '' }: DrawingmlDiagramNode) => presentationName.replaceAll(/\d+/g, '')
    this.kinds = new Map(data?.nodes?.map((node) => [node.id, kindOf(node)]))
  }

  /** Letters of that size in that shape need such a share. */
  shrink(shapeId: string | undefined, size: number, share: number): void {
    this.shares.set(this.keyOf(shapeId, size), Math.min(this.shareOf(shapeId, size), share))
  }

  shareOf(shapeId: string | undefined, size: number): number {
    return this.shares.get(this.keyOf(shapeId, size)) ?? 1
  }

  private keyOf(shapeId: string | undefined, size: number): string {
    return `${size} ${this.kinds.get(shapeId)}`
  }
}

/** Letters of that size with such a share, in whole points: rounded up, their words might break. */
export const shrunkSize = (size: number, share: number): number =>
  share === 1 ? size : Math.max(1, Math.floor(size * share + 0.01))
