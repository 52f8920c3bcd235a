import { h, type VNode } from 'vue'
import { type InlineNode, inlineLength } from '@/word/model'
import { inlineOffsetText, type LinePart, splitInlinesAt } from '../../layout'
import { cssText, px } from '../declarations'
import { drawInlines } from './draw-inlines'
import type { InlineContext } from './inline-context'

/** Lines of a paragraph that stand at both sides of an object. */
export interface PartedLines {
  readonly parts: readonly LinePart[]
  /** The text reaches from edge to edge. */
  readonly isJustified: boolean
}

/** Measured text may need a little more room on the page; it mustn't break there for that. Pixels. */
const SLACK = 0.5

const endsLine = (nodes: readonly InlineNode[]): boolean => {
  const last = nodes.at(-1)
  return last?.type === 'break' || (last?.type === 'text' && last.text.endsWith('\n'))
}

/** Each part of a line is a box of its own. `tail` is what follows the paragraph's text. */
export function drawParts(
  nodes: readonly InlineNode[],
  offset: number,
  context: InlineContext,
  { parts, isJustified }: PartedLines,
  tail: () => readonly VNode[],
): VNode[] {
  const drawn: VNode[] = []
  const view = context.rendering.revisionsView
  let [rest, shown, at] = [nodes, 0, offset]
  const draw = (taken: readonly InlineNode[]): VNode[] => {
    const elements = drawInlines(taken, at, context)
    at += inlineLength(taken)
    return elements
  }
  const takeTo = (end: number): readonly InlineNode[] => {
    const [taken, left] = splitInlinesAt(rest, end - shown, view)
    rest = left
    shown = end
    return taken
  }
  /** The spaces that a line ends with take no room. */
  const drawLine = (taken: readonly InlineNode[]): VNode[] => {
    const text = inlineOffsetText(taken, view)
    const length = text.replace(/ +$/, '').length
    if (length === text.length) return draw(taken)
    const [seen, spaces] = splitInlinesAt(taken, length, view)
    return [...draw(seen), h('span', { key: 'spaces', style: 'position:absolute' }, draw(spaces))]
  }
  for (const [index, { start, end, gap, width, above, rest: after = 0 }] of parts.entries()) {
    if (start > shown) drawn.push(...draw(takeTo(start)))
    const taken = takeTo(end)
    const isEnd = index === parts.length - 1 && rest.length === 0
    const style = cssText({
      display: 'inline-block',
      width: px(width + SLACK),
      'margin-inline-start': gap > 0 ? px(gap) : undefined,
      'margin-inline-end': px(after - SLACK),
      'margin-top': above ? px(above) : undefined,
      'text-indent': '0',
      'text-align-last': isJustified && !isEnd && !endsLine(taken) ? 'justify' : undefined,
    })
    drawn.push(h('span', { key: `part-${index}`, style }, [...drawLine(taken), ...(isEnd ? tail() : [])]))
  }
  return rest.length > 0 || parts.length === 0 ? [...drawn, ...draw(rest), ...tail()] : drawn
}
