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
  const endsEmpty = paragraphEnds && (isEmpty || text.endsWith('\n'))
  const style = endsEmpty ? { lineHeight: emptyLineHeight(context.lines) } : undefined
  // The paragraph's mark stands on its last line, before the break that keeps that line open.
  if (paragraphEnds && context.nonPrinting.paragraphMarks) {
    const mark = { class: 'qrn-kit-docx-word-paragraph-mark', 'data-word-formatting-mark': 'paragraph', style }
    children.push(h('span', { key: 'paragraph-mark', ...mark, contenteditable: 'false' }))
  }
  if (endsEmpty) {
    children.push(h('br', { key: 'trailing-break-line', 'data-word-trailing-break-line': '', style }))
  }
  return h(Fragment, [...floating, ...children])
}
WordInlineRuns.props = ['nodes', 'offsetStart', 'context', 'paragraphEnds']
