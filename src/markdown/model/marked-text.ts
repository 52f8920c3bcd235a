import { createMarkdownParser, plainTextOf } from './parser'

let parser: ReturnType<typeof createMarkdownParser> | undefined
const inlineParser = () => (parser ??= createMarkdownParser({ allowHtml: true, attrs: false }))

/** What people read of inline Markdown. */
export const readText = (source: string): string => plainTextOf(inlineParser().parseInline(source, {}))

/** The signs on both sides of marked text, and the element that says the same. */
export interface MarkSigns {
  readonly sign: string
  readonly element: string
}

/**
 * Text with a mark, between `before` and `after`. The signs can't stand next to a blank, which goes before or after them.
 * Where they would be read as letters, as between a bracket and a word, an element says the same.
 */
export function writeMarked(text: string, { sign, element: name }: MarkSigns, before: string, after: string): string {
  const [, start, inner, end] = /^(\s*)([^]*?)(\s*)$/.exec(text)!
  if (!inner) return text
  const signs = sign + inner + sign
  const [beside, next] = [/(?:`[^`]*`|[^\s`])*$/.exec(before + start)![0], end || after]
  // Within other marks of the same letter, signs may find another partner.
  const isAround = inner.includes(sign.charAt(0))
  if (!beside && !next.trim() && !isAround) return start + signs + end
  const element = `<${name}>${inner}</${name}>`
  const read = isAround ? (source: string) => inlineParser().renderInline(source) : readText
  const isRead = read(beside + signs + next) === read(beside + element + next)
  return start + (isRead ? signs : element) + end
}

/** What comes next in a line: an exclamation mark right before a link would make a picture of it. */
export const joinInline = (before: string, next: string): string =>
  (next.startsWith('[') ? before.replace(/(?<!\\)!$/, String.raw`\!`) : before) + next
