import { Fragment, type FunctionalComponent, h, type VNode } from 'vue'
import { type InlineNode, inlineText } from '@/word/model'
import { drawInlines, emptyLineHeight } from './draw-inlines'
import type { InlineContext } from './inline-context'

export interface InlineRunsProps {
  nodes: readonly InlineNode[]
  /** The place of the first node in its paragraph. */
  offsetStart: number
  context: InlineContext
  /** The paragraph ends in these nodes. */
  paragraphEnds?: boolean
}

/** The content of a paragraph's lines. */
export const WordInlineRuns: FunctionalComponent<InlineRunsProps> = ({
  nodes,
  offsetStart,
  context,
  paragraphEnds,
}) => {
  const floating: VNode[] = []
  const text = paragraphEnds ? inlineText(nodes) : ''
  const shownLength = text.replace(/ +$/, '').length
  const hangsFrom = shownLength < text.length ? offsetStart + shownLength : undefined
  const children = drawInlines(nodes, offsetStart, { ...context, floating, ...(hangsFrom && { hangsFrom }) })
  // A line without letters is only as high as the paragraph's when the page has something to put into it.
  const isEmpty = text.length === floating.length
  if (paragraphEnds && (isEmpty || text.endsWith('\n'))) {
    const style = { lineHeight: emptyLineHeight(context.lines) }
    children.push(h('br', { key: 'trailing-break-line', 'data-word-trailing-break-line': '', style }))
  }
  return h(Fragment, [...floating, ...children])
}
WordInlineRuns.props = ['nodes', 'offsetStart', 'context', 'paragraphEnds']
