/** A place in a list of texts. */
interface Place {
  readonly paragraph: number
  readonly offset: number
}

/** The text between two places, paragraph by paragraph. */
export function spanText(texts: readonly string[], start: Place, end: Place): string {
  const covered = texts.slice(start.paragraph, end.paragraph + 1)
  if (covered.length === 0) return ''
  covered[covered.length - 1] = covered.at(-1)!.slice(0, end.offset)
  covered[0] = covered[0]!.slice(start.offset)
  return covered.join('\n')
}
