import type { Token } from 'markdown-it'
import { plainTextOf } from './parser'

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
