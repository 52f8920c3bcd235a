import { createHighlightPainter, type HighlightPainter } from '@/ui/tools'
import { type ParagraphBlock, paragraphText, type WordBlock, type WordDocument } from '@/word/model'
import { wordAttributes } from '@/word/render'
import { codeSyntaxTokens, type SyntaxKind, type SyntaxToken } from '../render/code-syntax'
import { markdownStyleIds } from './styles'

/** How the style sheet of the page calls each colour. */
const highlights: Readonly<Record<SyntaxKind, string>> = {
  comment: 'vornix-markdown-comment',
  string: 'vornix-markdown-string',
  number: 'vornix-markdown-number',
  literal: 'vornix-markdown-literal',
  attr: 'vornix-markdown-attr',
  keyword: 'vornix-markdown-keyword',
  title: 'vornix-markdown-title',
}

const isCode = (block: WordBlock): block is ParagraphBlock =>
  block.type === 'paragraph' && block.styleId === markdownStyleIds.code && block.sourceType !== 'markdown:html'

const known = new WeakMap<ParagraphBlock, readonly SyntaxToken[]>()

function tokensOf(code: ParagraphBlock): readonly SyntaxToken[] {
  let tokens = known.get(code)
  if (!tokens) {
    const language = code.sourceType ? (code.sourcePath ?? '').split(/\s+/, 1)[0]! : ''
    known.set(code, (tokens = codeSyntaxTokens(paragraphText(code), language)))
  }
  return tokens
}

/**
 * Colours the code of a page. Markdown has no words for colours, so they lie over the text: in the document, code is
 * plain, and a letter more changes one of its runs.
 */
export function createCodePainter(
  root: () => Element | null,
  document: () => WordDocument | undefined,
): HighlightPainter {
  return createHighlightPainter(Object.values(highlights), () => {
    const ranges = new Map(Object.values(highlights).map((name) => [name, [] as StaticRange[]]))
    for (const code of document()?.blocks.filter(isCode) ?? []) {
      const tokens = tokensOf(code)
      let first = 0
      for (const { node, start } of textsOf(root(), code.id)) {
        const end = start + node.length
        while (first < tokens.length && tokens[first]!.end <= start) first++
        for (let index = first; index < tokens.length && tokens[index]!.start < end; index++) {
          const token = tokens[index]!
          const startOffset = Math.max(0, token.start - start)
          const endOffset = Math.min(node.length, token.end - start)
          const range = new StaticRange({ startContainer: node, startOffset, endContainer: node, endOffset })
          ranges.get(highlights[token.kind])!.push(range)
        }
      }
    }
    return ranges
  })
}

/** The texts of a paragraph as far as it is drawn, in order, with their places in it. */
function* textsOf(root: Element | null, id: string): Generator<{ readonly node: Text; readonly start: number }> {
  const { blockId, inlineOffsetStart } = wordAttributes
  for (const run of root?.querySelectorAll(`[${blockId}="${CSS.escape(id)}"] [${inlineOffsetStart}]`) ?? []) {
    let start = Number(run.getAttribute(inlineOffsetStart))
    const walker = run.ownerDocument.createTreeWalker(run, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) {
      const node = walker.currentNode as Text
      yield { node, start }
      start += node.length
    }
  }
}
