import { Fragment, type FunctionalComponent, h, type VNode } from 'vue'
import { type InlineNode, inlineText } from '@/word/model'
import { drawInlines, emptyLineHeight } from './draw-inlines'
import type { InlineContext } from './inline-context'
import { drawParts, type PartedLines } from './line-parts'

export interface InlineRunsProps {
  nodes: readonly InlineNode[]
  /** The place of the first node in its paragraph. */
  offsetStart: number
  context: InlineContext
  /** The paragraph ends in these nodes. */
  paragraphEnds?: boolean
  parted?: PartedLines
}

/** The content of a paragraph's lines. */
export const WordInlineRuns: FunctionalComponent<InlineRunsProps> = ({
  nodes,
  offsetStart,
  context,
  paragraphEnds,
  parted,
}) => {
  const floating: VNode[] = []
  const text = paragraphEnds ? inlineText(nodes) : ''
  // Several are a blank to be filled in.
  const endsInOneSpace = /(^|[^ ]) $/.test(text)
  const hangsFrom = endsInOneSpace ? offsetStart + text.length - 1 : undefined
  const own: InlineContext = { ...context, floating, ...(hangsFrom && { hangsFrom }) }
  const ending = (isStruck = false): VNode[] =>
    paragraphEnds ? endOf(text, text.length === floating.length, context, isStruck) : []
  // What is drawn adds to `floating`.
  const lines = parted ? drawParts(nodes, offsetStart, own, parted, ending) : drawInlines(nodes, offsetStart, own)
  if (parted) return h(Fragment, [...floating, ...lines])
  const isStruck =
    text.length === floating.length &&
    lines.some(({ props }) => props?.role === 'deletion') &&
    nodes.some(hasDeletedLetters)
  return h(Fragment, [...floating, ...lines, ...ending(isStruck)])
}
WordInlineRuns.props = ['nodes', 'offsetStart', 'context', 'paragraphEnds', 'parted']

const LAST_LINE = { key: 'trailing-break-line', 'data-word-trailing-break-line': '' }

const hasDeletedLetters = (node: InlineNode): boolean =>
  node.type === 'revision' && node.changeType === 'delete' && inlineText(node.children).trim() !== ''

/** What follows a paragraph's text on its last line. `isStruck`: deleted letters are seen there, and give it its height. */
function endOf(text: string, isEmpty: boolean, { lines, nonPrinting }: InlineContext, isStruck: boolean): VNode[] {
  // A line without letters is only as high as the paragraph's when the page has something to put into it.
  const endsEmpty = isEmpty || /(^|\n)[\t ]*$/.test(text)
  const lineHeight = endsEmpty && !isStruck ? emptyLineHeight(lines) : undefined
  const style = { lineHeight }
  const mark = { class: 'qrn-kit-docx-word-paragraph-mark', 'data-word-formatting-mark': 'paragraph', style }
  return [
    // The paragraph's mark stands before the break that keeps that line open.
    ...(nonPrinting.paragraphMarks ? [h('span', { key: 'paragraph-mark', ...mark, contenteditable: 'false' })] : []),
    // Such a line has the height of the element round its break.
    ...(endsEmpty ? [lineHeight ? h('span', { ...LAST_LINE, style }, [h('br')]) : h('br', LAST_LINE)] : []),
  ]
}
