/** Whether a key asks for a step back (false) or for one done again (true); nothing for other keys. */
export function isRedoKey({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean | undefined {
  if (!(ctrlKey || metaKey) || altKey) return undefined
  const letter = key.toLowerCase()
  return letter === 'z' ? shiftKey : letter === 'y' && !shiftKey ? true : undefined
}
