/** Keys that aren't for a text field alone, whoever types there: to save, find, replace, print, show, and list commands. */
export function isForDocument(event: KeyboardEvent): boolean {
  const letter = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : ''
  return ['s', 'f', 'h', 'p'].includes(letter) || event.key === 'F5'
}
