/** The key under which family names are compared everywhere: without outer quotes, in lower case, with single spaces. */
export function normalizeFontFamilyKey(family: string): string {
  return unquoted(family.trim()).trim().replace(/\s+/g, ' ').toLowerCase()
}

/** A text without one pair of matching quotes around it. */
export function unquoted(text: string): string {
  return /^(["'])[^]*\1$/.test(text) && text.length > 1 ? text.slice(1, -1) : text
}
