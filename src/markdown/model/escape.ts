import { createMarkdownParser } from './parser'

/** Plain text that Markdown reads as just that text. Within a line no sign can begin a list, a heading or a quote. */
export function escapeMarkdown(text: string, isLineStart = true): string {
  const escaped = text.replaceAll(
    /\[\^[^\s[\]]+\](?![([])|[\\`[\]]|\*(?!(?<=\S[ \t]+\*)[ \t])|<(?=[a-zA-Z/!?]|$)|~(?=~)|(?<=~)~|&(?=#?\w+;)|\{(?=[^{}]*[.#=][^{}]*\})|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu,
    // Marks of notes are for the programs that know them.
    (sign) => (sign.startsWith('[^') ? sign : `\\${sign}`),
  )
  if (!isLineStart) return escaped
  return escaped
    .replace(/^(\s*)(#{1,6}(?=\s|$)|[-+](?=\s|$)|>|=+$|\|?[ \t]*:?-[-|: \t]*$)/, String.raw`$1\$2`)
    .replace(/^(\s*\d{1,9})([.)](?=\s|$))/, String.raw`$1\$2`)
}

let addresses: ReturnType<typeof createMarkdownParser>['linkify'] | undefined

/**
 * Writes the parts of a text around its web addresses, each with its place there. Signs in an address are read as they
 * stand, and so are backslashes before them.
 */
export function aroundAddresses(text: string, write: (part: string, at: number) => string): string {
  let written = ''
  let from = 0
  for (const { index } of text.matchAll(/(?<![a-z\d.+-])[a-z][a-z\d.+-]*:\/\//gi)) {
    if (index < from) continue
    addresses ??= createMarkdownParser().linkify
    const { raw } = addresses.matchAtStart(text.slice(index)) ?? {}
    if (!raw) continue
    written += write(text.slice(from, index), from) + raw
    from = index + raw.length
  }
  return written + write(text.slice(from), from)
}

/** Code as a span: with more backticks than it holds. */
export function codeSpan(text: string): string {
  const longest = Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(longest + 1)
  const room = /^`|`$/.test(text) || (/^ .* $/.test(text) && text.trim()) ? ' ' : ''
  return fence + room + text + room + fence
}
