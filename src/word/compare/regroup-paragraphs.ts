import { type InlineNode, type ParagraphBlock, paragraphText, splitInlines, type WordBlock } from '@/word/model'
import type { Regrouping } from './align-items'

/** One half of a paragraph that was cut in two, or one of two that were joined. */
export interface HalfStep {
  readonly kind: 'half'
  readonly original: ParagraphBlock
  readonly revised: ParagraphBlock
  /** What happened to the paragraph's end. */
  readonly mark?: 'insert' | 'delete'
  /** The revised paragraph's name belongs to its first half. */
  readonly isSecond?: boolean
}

/** Where a text ends and another one begins that together are the whole; only the space between them may have changed. */
function seamOf(whole: ParagraphBlock, first: ParagraphBlock, second: ParagraphBlock): number | undefined {
  const [text, start, end] = [whole, first, second].map(paragraphText) as [string, string, string]
  if (Math.abs(text.length - start.length - end.length) > 2 || !start.trim() || !end.trim()) return undefined
  const seam = start.trimEnd().length
  return text.startsWith(start.trimEnd()) && text.slice(seam).trim() === end.trim() ? seam : undefined
}

/** A paragraph in two, unless the seam lies inside something that can't be. */
function cutAt(paragraph: ParagraphBlock, seam: number): readonly [ParagraphBlock, ParagraphBlock] | undefined {
  const [left, right] = splitInlines(paragraph.children, seam)
  const isCut = (node: InlineNode | undefined, side: string) =>
    node !== undefined && node.type !== 'text' && node.id.endsWith(side)
  if (isCut(left.at(-1), '-left') && isCut(right[0], '-right')) return undefined
  return [
    { ...paragraph, children: left },
    { ...paragraph, children: right },
  ]
}

/** Finds a paragraph that became two, or two that became one. */
export function regroupParagraphs(
  originals: readonly WordBlock[],
  reviseds: readonly WordBlock[],
): Regrouping<HalfStep> | undefined {
  const [original, nextOriginal] = originals
  const [revised, nextRevised] = reviseds
  if (original?.type !== 'paragraph' || revised?.type !== 'paragraph') return undefined
  if (nextRevised?.type === 'paragraph') {
    const seam = seamOf(original, revised, nextRevised)
    const halves = seam === undefined ? undefined : cutAt(original, seam)
    if (halves) {
      const steps: readonly HalfStep[] = [
        { kind: 'half', original: halves[0], revised, mark: 'insert' },
        { kind: 'half', original: halves[1], revised: nextRevised },
      ]
      return { steps, originals: 1, reviseds: 2 }
    }
  }
  if (nextOriginal?.type !== 'paragraph') return undefined
  const seam = seamOf(revised, original, nextOriginal)
  const halves = seam === undefined ? undefined : cutAt(revised, seam)
  if (!halves) return undefined
  const steps: readonly HalfStep[] = [
    { kind: 'half', original, revised: halves[0], mark: 'delete' },
    { kind: 'half', original: nextOriginal, revised: halves[1], isSecond: true },
  ]
  return { steps, originals: 2, reviseds: 1 }
}
