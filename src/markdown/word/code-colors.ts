/*
 * Colours code paragraphs in two ways from the same tokens. One returns a document whose text runs
 * are split and given colours in their format; the other leaves the document alone and collects
 * ranges over the drawn text for a highlight painter. Both count in offsets from the start of the
 * paragraph, so tokens, runs and DOM texts can be compared directly. Tokens are kept per paragraph
 * object and shared by both ways.
 */
import { createHighlightPainter, type HighlightPainter } from '@/ui/tools'
import {
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  paragraphText,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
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

/**
 * The key is the object, not its id or text: a changed paragraph has to be a new object, or it
 * would keep its old tokens.
 */
const known = new WeakMap<ParagraphBlock, readonly SyntaxToken[]>()

function tokensOf(code: ParagraphBlock): readonly SyntaxToken[] {
  let tokens = known.get(code)
  if (!tokens) {
    // The first word of the source path names the language, so 'js demo' gives 'js'. Without a
    // source type the language is empty.
    const language = code.sourceType ? (code.sourcePath ?? '').split(/\s+/, 1)[0]! : ''
    known.set(code, (tokens = codeSyntaxTokens(paragraphText(code), language)))
  }
  return tokens
}

/** The same for documents that leave the page, whose text has its colours itself. */
const colors: Readonly<Record<SyntaxKind, string>> = {
  comment: '656D76',
  string: '0F6B4F',
  number: '9A4A00',
  literal: '9A4A00',
  attr: '8A5A00',
  keyword: '8430A6',
  title: '1A56B8',
}

export function withCodeColors(document: WordDocument): WordDocument {
  const blocks = document.blocks.map((block) => (isCode(block) ? colored(block) : block))
  return { ...document, blocks }
}

function colored(code: ParagraphBlock): ParagraphBlock {
  const tokens = tokensOf(code)
  let end = 0
  const children = code.children.flatMap((node): readonly InlineNode[] => {
    const start = end
    // Nodes that aren't text move the offset on too, otherwise every token behind a line break
    // would be shifted.
    end += inlineText([node]).length
    if (node.type !== 'text') return [node]
    const within = tokens.filter((token) => token.start < end && token.end > start)
    // Cuts the run wherever a token begins or ends: 'x = 1' at 0 with a number token from 4 to 5
    // gives the places 0, 4, 5 and so the pieces 'x = ' and '1'.
    const cuts = new Set([start, ...within.flatMap((token) => [token.start, token.end]), end])
    // A token may reach over the edges of the run; its cuts outside are dropped here. An empty run
    // has a single place left and yields no piece.
    const places = [...cuts].filter((place) => place >= start && place <= end).sort((a, b) => a - b)
    return places.slice(0, -1).map((from, index) => {
      const kind = within.find((token) => token.start <= from && token.end > from)?.kind
      const text = node.text.slice(from - start, places[index + 1]! - start)
      return {
        ...node,
        id: `${node.id}-${index}`,
        text,
        format: { ...node.format, ...(kind && { color: colors[kind] }) },
      }
    })
  })
  return { ...code, children }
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
    // Every highlight name gets its list up front, so the lookup by token kind below finds one.
    const ranges = new Map(Object.values(highlights).map((name) => [name, [] as StaticRange[]]))
    for (const code of document()?.blocks.filter(isCode) ?? []) {
      const tokens = tokensOf(code)
      let first = 0
      for (const { node, start } of textsOf(root(), code.id)) {
        const end = start + node.length
        // Passes over tokens that end before this text. This relies on tokens and texts both
        // coming in order; a token that reaches into the next text isn't passed over yet.
        while (first < tokens.length && tokens[first]!.end <= start) first++
        for (let index = first; index < tokens.length && tokens[index]!.start < end; index++) {
          const token = tokens[index]!
          // A token over several texts gets a range in each: one from 3 to 9 over texts at 0–5 and
          // 5–12 becomes 3–5 in the first and 0–4 in the second.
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
    // Each run states its own offset, so runs missing from the page don't shift those behind them.
    let start = Number(run.getAttribute(inlineOffsetStart))
    const walker = run.ownerDocument.createTreeWalker(run, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) {
      const node = walker.currentNode as Text
      yield { node, start }
      start += node.length
    }
  }
}
