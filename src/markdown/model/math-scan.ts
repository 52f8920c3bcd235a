export interface MathMatch {
  readonly content: string
  /** "$" for a formula in a line, "$$" for one that stands out. */
  readonly markup: '$' | '$$'
  /** Behind the closing sign. */
  readonly end: number
}

/** The formula that begins at an offset, if one does: a price isn't one. */
export function scanMath(text: string, start: number, limit = text.length): MathMatch | undefined {
  if (text[start] !== '$') return undefined
  const isDisplay = text[start + 1] === '$' && start + 1 < limit
  const open = start + (isDisplay ? 2 : 1)
  if (!isDisplay && (open >= limit || /[ \t\r\n\d]/.test(text[open]!))) return undefined
  for (let index = open; index < limit; index++) {
    const character = text[index]
    if (character === '\\') index++
    else if (!isDisplay && (character === '\n' || character === '\r')) return undefined
    else if (character === '$') {
      const closes = isDisplay
        ? text[index + 1] === '$' && index + 1 < limit
        : text[index - 1] !== ' ' && text[index - 1] !== '\t'
      if (!closes) continue
      const content = text.slice(open, index)
      if (!content.trim()) return undefined
      return { content, markup: isDisplay ? '$$' : '$', end: index + (isDisplay ? 2 : 1) }
    }
  }
  return undefined
}

/** A formula as `scanMath` finds it again: without the empty group, one that begins with a number would be a price. */
export function writeMath(latex: string, isDisplay: boolean): string {
  const content = latex.replaceAll(/\s+/g, ' ').trim()
  if (isDisplay) return `$$${content}$$`
  return `$${/^\d/.test(content) ? '{}' : ''}${content}$`
}
