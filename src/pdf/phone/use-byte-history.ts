import { computed, shallowRef } from 'vue'

const mostSnapshots = 20
const mostBytes = 32 * 2 ** 20

/** Whole files as steps to go back to, within bounds. */
export function useByteHistory() {
  const undoStack = shallowRef<readonly Uint8Array[]>([])
  const redoStack = shallowRef<readonly Uint8Array[]>([])
  const trimmed = (stack: readonly Uint8Array[]) => {
    const kept = [...stack]
    const size = () => kept.reduce((sum, { length }) => sum + length, 0)
    while (kept.length > 1 && (kept.length > mostSnapshots || size() > mostBytes)) kept.shift()
    return kept
  }
  return {
    canUndo: computed(() => undoStack.value.length > 0),
    canRedo: computed(() => redoStack.value.length > 0),
    /** A change was made to these bytes. */
    push(before: Uint8Array) {
      undoStack.value = trimmed([...undoStack.value, before])
      redoStack.value = []
    },
    /** The bytes to go back or forward to; `done` notes that it has happened. */
    peek: (by: -1 | 1) => (by < 0 ? undoStack : redoStack).value.at(-1),
    done(by: -1 | 1, left: Uint8Array) {
      const [from, to] = by < 0 ? [undoStack, redoStack] : [redoStack, undoStack]
      from.value = from.value.slice(0, -1)
      to.value = trimmed([...to.value, left])
    },
    clear() {
      undoStack.value = redoStack.value = []
    },
  }
}
