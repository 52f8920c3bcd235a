/** Keys that aren't for a text field alone, whoever types there: for saving, finding, showing and the list of commands. */
export function isForDocument(event: KeyboardEvent): boolean {
  const letter = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : ''
  return letter === 's' || letter === 'f' || (letter === 'p' && event.shiftKey) || event.key === 'F5'
}
