/**
 * Where the field with the keys has nothing left to undo, browsers go on in others of the page: a cell behind a dialog
 * would lose what was typed there. For `beforeinput`.
 */
export function keepUndoInField(event: Event): void {
  const { inputType, target } = event as InputEvent
  const focused = document.activeElement as HTMLElement | null
  if (!inputType.startsWith('history') || !(target instanceof Element)) return
  const isHere = target.contains(focused) || (focused?.isContentEditable && focused.contains(target))
  if (isHere) return
  event.preventDefault()
  // Editors that step back by themselves aren't meant either.
  event.stopImmediatePropagation()
}
