import type { MarkdownIt, Token } from 'markdown-it'
import { splitFrontMatter } from './front-matter'
import { countLineBreaks } from './line-breaks'
import { createMarkdownParser, plainTextOf } from './parser'

export interface MarkdownHeading {
  /** As in the preview, so that it can be scrolled to. */
  readonly id: string
  /** 1 to 6. */
  readonly level: number
  readonly text: string
  /** From 1, in the whole source. */
  readonly line: number
}

/** Gives each heading its id: its explicit one, else one made from its text, numbered when that comes again. */
export class HeadingIds {
  readonly #counts = new Map<string, number>()

  next(text: string, explicitId?: string): string {
    const slug = slugOf(text)
    const count = (this.#counts.get(slug) ?? 0) + 1
    this.#counts.set(slug, count)
    return explicitId || (count === 1 ? slug : `${slug}-${count}`)
  }
}

/** Letters and digits of any script in lower case, words joined by hyphens. */
function slugOf(text: string): string {
  const slug = text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}\s_-]/gu, '')
    .trim()
    .replaceAll(/\s+/g, '-')
  return slug || 'heading'
}

/** The outline of a document. Blocks are read throughout, but inline text only in headings. */
export function extractMarkdownHeadings(source: string, parser = outlineParser()): MarkdownHeading[] {
  const frontMatter = splitFrontMatter(source)
  const linesBefore = frontMatter ? countLineBreaks(source, frontMatter.range.end) : 0
  return headingsOf(parseHeadings(parser, frontMatter?.body ?? source), linesBefore)
}

export function headingsOf(tokens: readonly Token[], linesBefore: number): MarkdownHeading[] {
  const ids = new HeadingIds()
  const headings: MarkdownHeading[] = []
  for (const [index, token] of tokens.entries()) {
    if (token.type !== 'heading_open') continue
    const text = plainTextOf(tokens[index + 1]?.children ?? [])
    headings.push({
      id: ids.next(text, String(token.attrGet('id') ?? '')),
      level: Number(token.tag.slice(1)) || 1,
      text,
      line: (token.map?.[0] ?? 0) + 1 + linesBefore,
    })
  }
  return headings
}

let sharedParser: MarkdownIt | undefined

function outlineParser(): MarkdownIt {
  return (sharedParser ??= createMarkdownParser())
}

const droppedRules = new WeakSet<MarkdownIt>()

/** Reads the blocks, keeps the headings, and reads on in these alone: inline text takes most of the time. */
function parseHeadings(parser: MarkdownIt, body: string): Token[] {
  if (!droppedRules.has(parser)) {
    parser.core.ruler.after('block', 'qrn_only_headings', (state) => {
      if (!(state.env as { onlyHeadings?: boolean }).onlyHeadings) return
      state.tokens = state.tokens.filter(
        (token, index, tokens) =>
          token.type.startsWith('heading_') || (token.type === 'inline' && tokens[index - 1]?.type === 'heading_open'),
      )
    })
    droppedRules.add(parser)
  }
  return parser.parse(body, { onlyHeadings: true })
}
