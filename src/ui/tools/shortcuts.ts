import type { HistoryTarget } from './history-menu'

/*
 * Keys that mean the same in every editor. Each function answers whether the key was meant for it; an editor asks them
 * in the order undo and redo, find, command palette, and stops at the first that says so.
 */

const hasCommandKey = ({ ctrlKey, metaKey }: KeyboardEvent) => ctrlKey || metaKey
const letterOf = ({ key }: KeyboardEvent) => key.toLocaleLowerCase()

/** A step that isn't possible is taken all the same, or the browser would undo something of its own. */
export function handleUndoRedoShortcut(
  event: KeyboardEvent,
  target: HistoryTarget | null | undefined,
  isReadonly = false,
): boolean {
  if (isReadonly || !target || event.altKey || !hasCommandKey(event)) return false
  const letter = letterOf(event)
  const isRedo = (letter === 'z' && event.shiftKey) || (letter === 'y' && !event.shiftKey)
  if (!isRedo && letter !== 'z') return false
  event.preventDefault()
  event.stopPropagation()
  if (isRedo) {
    if (target.canRedo()) target.redo()
  } else if (target.canUndo()) target.undo()
  return true
}

interface ShortcutOptions {
  readonly stopPropagation?: boolean
}

const opener =
  (isMeant: (event: KeyboardEvent) => boolean) =>
  (event: KeyboardEvent, open: () => void, { stopPropagation = false }: ShortcutOptions = {}): boolean => {
    if (!hasCommandKey(event) || event.altKey || !isMeant(event)) return false
    event.preventDefault()
    if (stopPropagation) event.stopPropagation()
    open()
    return true
  }

/** Ctrl or Cmd with F, and Ctrl with H, for replacing is done in the same place. */
export const handleFindShortcut = /* @__PURE__ */ opener(
  (event) => !event.shiftKey && (letterOf(event) === 'f' || (event.ctrlKey && letterOf(event) === 'h')),
)
/** Ctrl or Cmd with Shift and P. */
export const handleCommandPaletteShortcut = /* @__PURE__ */ opener((event) => event.shiftKey && letterOf(event) === 'p')
