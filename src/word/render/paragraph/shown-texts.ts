import {
  childrenOf,
  type InlineNode,
  isHiddenHyperlinkField,
  isTcField,
  resolveRunTextFormat,
  revisionChildrenForView,
  type TextFormat,
  type TextNode,
  type WordStyle,
} from '@/word/model'

export interface ShownText {
  readonly node: TextNode
  readonly text: string
  /** The run's own format and that of its character style. */
  readonly format: TextFormat
}

/** The texts of a paragraph that are seen in a view. */
export function* shownTexts(
  nodes: readonly InlineNode[],
  view: string,
  styles: readonly WordStyle[],
): Generator<ShownText> {
  for (const node of nodes) {
    if (node.type === 'text') {
      const format = resolveRunTextFormat(styles, node.format)
      if (!format.hidden) yield { node, text: node.text, format }
    } else if (node.type === 'revision') {
      yield* shownTexts(revisionChildrenForView(node, view), view, styles)
    } else if (!isTcField(node) && !isHiddenHyperlinkField(node)) {
      yield* shownTexts(childrenOf(node) ?? [], view, styles)
    }
  }
}
