/** The key under which family names are compared everywhere: without outer quotes, in lower case, with single spaces. */
export function normalizeFontFamilyKey(family: string): string {
  return unquoted(family.trim()).trim().replace(/\s+/g, ' ').toLowerCase()
}

/** A text without one pair of matching quotes around it, and without the signs that were written for CSS. */
export function unquoted(text: string): string {
  if (!/^(["'])[^]*\1$/.test(text) || text.length < 2) return text
  return text
    .slice(1, -1)
    .replace(/\\(?:([\da-f]{1,6}) ?|([^]))/gi, (_, code?: string, sign = '') =>
      code ? String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10ffff)) : (sign as string),
    )
}
