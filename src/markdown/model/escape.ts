/** Plain text that Markdown reads as just that text. Within a line no sign can begin a list, a heading or a quote. */
export function escapeMarkdown(text: string, isLineStart = true): string {
  const escaped = text.replaceAll(
    /\[\^[^\s[\]]+\](?![([])|[\\`[\]]|\*(?!(?<=\S[ \t]+\*)[ \t])|<(?=[a-zA-Z/!?]|$)|~(?=~)|(?<=~)~|&(?=#?\w+;)|\{(?=[^{}]*[.#=][^{}]*\})|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu,
    // Marks of notes are for the programs that know them.
    (sign) => (sign.startsWith('[^') ? sign : `\\${sign}`),
  )
  if (!isLineStart) return escaped
  return escaped
    .replace(/^(\s*)(#{1,6}(?=\s)|[-+>](?=\s|$)|=+$|\|?:?-[-|: ]*$)/, String.raw`$1\$2`)
    .replace(/^(\s*\d{1,9})([.)](?=\s|$))/, String.raw`$1\$2`)
}

/** Code as a span: with more backticks than it holds. */
export function codeSpan(text: string): string {
  const longest = Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(longest + 1)
  const room = /^`|`$/.test(text) || (/^ .* $/.test(text) && text.trim()) ? ' ' : ''
  return fence + room + text + room + fence
}
