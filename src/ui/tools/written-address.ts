const ADDRESS = /^(?:(?:https?|ftp|mailto|tel):\S+|www\.\S+\.\S+|[^\s@/:]+@[^\s@/:]+\.[^\s@/:]+)$/i

/** The address that words to be linked are themselves; empty for other words. */
export function writtenAddress(words: string): string {
  const text = words.trim()
  return ADDRESS.test(text) ? text : ''
}
