/** Plain text that Markdown reads as just that text. */
export function escapeMarkdown(text: string): string {
  return text
    .replaceAll(/[\\`*[\]<]|~(?=~)|(?<=~)~|&(?=#?\w+;)|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu, String.raw`\$&`)
    .replace(/^(\s*)(#{1,6}(?=\s)|[-+>](?=\s|$)|=+$|-{3,}$)/, String.raw`$1\$2`)
    .replace(/^(\s*\d{1,9})([.)](?=\s|$))/, String.raw`$1\$2`)
}
