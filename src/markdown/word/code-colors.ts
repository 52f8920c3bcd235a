import type { InlineNode, ParagraphBlock, TextNode, WordBlock, WordDocument } from '@/word/model'
import { codeSyntaxTokens, type SyntaxKind, type SyntaxToken } from '../render/code-syntax'
import { markdownStyleIds } from './styles'

/** Of the source view's light colours, as the page is always white. */
const colors: Readonly<Record<SyntaxKind, string>> = {
  comment: '656D76',
  string: '0F6B4F',
  number: '9A4A00',
  literal: '9A4A00',
  attr: '8A5A00',
  keyword: '8430A6',
  title: '1A56B8',
}

/** What didn't change stays the same objects, so that nobody lays it out again: paragraphs, and lines within them. */
const colored = new WeakMap<ParagraphBlock, ParagraphBlock>()
const cut = new WeakMap<TextNode, { readonly places: string; readonly pieces: readonly TextNode[] }>()

/** The document with colours in its code. Only for showing: Markdown has no words for them. */
export function withCodeColors(document: WordDocument): WordDocument {
  if (!document.blocks.some(isCode)) return document
  return { ...document, blocks: document.blocks.map((block) => (isCode(block) ? colorParagraph(block) : block)) }
}

const isCode = (block: WordBlock): block is ParagraphBlock =>
  block.type === 'paragraph' && block.styleId === markdownStyleIds.code && block.sourceType !== 'markdown:html'

function colorParagraph(paragraph: ParagraphBlock): ParagraphBlock {
  const known = colored.get(paragraph)
  if (known) return known
  const texts = paragraph.children.map((node) => (node.type === 'text' ? node.text : node.type === 'break' ? '\n' : ''))
  const language = paragraph.sourceType ? (paragraph.sourcePath ?? '').split(/\s+/, 1)[0]! : ''
  const tokens = codeSyntaxTokens(texts.join(''), language)
  const children: InlineNode[] = []
  let offset = 0
  let first = 0
  for (const [index, node] of paragraph.children.entries()) {
    const end = offset + texts[index]!.length
    while (first < tokens.length && tokens[first]!.end <= offset) first++
    if (node.type === 'text') children.push(...splitRun(node, offset, tokens, first))
    else children.push(node)
    offset = end
  }
  const result = tokens.length ? { ...paragraph, children } : paragraph
  colored.set(paragraph, result)
  return result
}

/** A run that begins at an offset of the code, cut where its colour changes. Tokens before the first lie before it. */
function splitRun(run: TextNode, start: number, tokens: readonly SyntaxToken[], first: number): readonly TextNode[] {
  const end = start + run.text.length
  let places = ''
  for (let index = first; index < tokens.length && tokens[index]!.start < end; index++) {
    const { start: from, end: to, kind } = tokens[index]!
    places += `${from - start} ${to - start} ${kind} `
  }
  const known = cut.get(run)
  if (known?.places === places) return known.pieces
  const pieces: TextNode[] = []
  let done = start
  const take = (to: number, kind?: SyntaxKind) => {
    if (to <= done) return
    const text = run.text.slice(done - start, to - start)
    const format = kind ? { ...run.format, color: colors[kind] } : run.format
    pieces.push({ ...run, id: `${run.id}-syntax-${pieces.length}`, text, format })
    done = to
  }
  for (let index = first; index < tokens.length && tokens[index]!.start < end; index++) {
    const token = tokens[index]!
    take(token.start)
    take(Math.min(token.end, end), token.kind)
  }
  if (done === start) pieces.push(run)
  else take(end)
  cut.set(run, { places, pieces })
  return pieces
}
