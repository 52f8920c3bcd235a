/**
 * Reads plain text as a cell value: true, false, a decimal number, or a whole number with the prefix 0x, 0o or 0b.
 * Anything else stays text, and so does white space alone; an empty text gives null in mode "null".
 */
export function parseCellInputText(
  text: string,
  mode: 'preserve' | 'null' = 'preserve',
): string | number | boolean | null {
  if (text === '' && mode === 'null') return null
  const trimmed = text.trim()
  if (trimmed === '') return text
  const lower = text.toLowerCase()
  if (lower === 'true') return true
  if (lower === 'false') return false
  const value = Number(trimmed)
  return Number.isFinite(value) ? value : text
}
