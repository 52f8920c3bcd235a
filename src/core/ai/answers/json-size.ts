/** Bytes of a text in UTF-8, counted without encoding it. */
export function utf8Length(text: string): number {
  let bytes = text.length
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if (unit < 0x80) continue
    if (unit < 0x800) bytes += 1
    // Each half of a surrogate pair gives two of the pair's four bytes; a lone half becomes three.
    else if (unit < 0xd800 || unit > 0xdfff) bytes += 2
    else if (unit < 0xdc00 && isLowSurrogate(text.charCodeAt(index + 1))) {
      bytes += 2
      index++
    } else bytes += 2
  }
  return bytes
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff
}

/**
 * The size of a value on the AI interface: UTF-8 bytes of its compact JSON text. 0 for a value without a JSON form,
 * infinite for one that can't be written.
 */
export function aiResponseByteLength(value: unknown): number {
  try {
    const text = JSON.stringify(value) as string | undefined
    return text === undefined ? 0 : utf8Length(text)
  } catch {
    return Infinity
  }
}

/** The answer for as many items as fit the budget, halving their number until it does; nothing when none fits. */
export function shrinkAiResponsePage<Item, Answer>(
  items: readonly Item[],
  maxBytes: number,
  render: (items: readonly Item[]) => Answer,
): Answer | undefined {
  for (let count = items.length; count > 0; count = Math.floor(count / 2)) {
    const answer = render(items.slice(0, count))
    if (aiResponseByteLength(answer) <= maxBytes) return answer
  }
  return undefined
}
