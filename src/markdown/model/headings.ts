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
  private readonly counts = new Map<string, number>()

  next(text: string, explicitId?: string): string {
    const slug = slugOf(text)
    const count = (this.counts.get(slug) ?? 0) + 1
    this.counts.set(slug, count)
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

/** A heading as it reads by itself. */
export interface ReadHeading extends Omit<MarkdownHeading, 'id'> {
  readonly explicitId: string
}

/** Their lines count from 0 in what was parsed. */
export function readHeadings(tokens: readonly Token[]): ReadHeading[] {
  const headings: ReadHeading[] = []
  for (const [index, token] of tokens.entries()) {
    if (token.type !== 'heading_open') continue
    headings.push({
      level: Number(token.tag.slice(1)) || 1,
      text: plainTextOf(tokens[index + 1]?.children ?? []),
      line: token.map?.[0] ?? 0,
      explicitId: String(token.attrGet('id') ?? ''),
    })
  }
  return headings
}
