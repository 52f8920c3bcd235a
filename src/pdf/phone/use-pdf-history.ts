import { computed, shallowRef } from 'vue'
import type { PdfFieldStep } from '../editing/records'

const mostSnapshots = 20
const mostBytes = 32 * 2 ** 20

/** What to go back to: a whole file, or what one field of its form held. */
export type PdfStep = Uint8Array | PdfFieldStep

const isFile = (step: PdfStep): step is Uint8Array => step instanceof Uint8Array

/** The steps of a document, whole files within bounds. */
export function usePdfHistory() {
  const undoStack = shallowRef<readonly PdfStep[]>([])
  const redoStack = shallowRef<readonly PdfStep[]>([])
  const trimmed = (stack: readonly PdfStep[]) => {
    const kept = [...stack]
    const files = kept.filter(isFile)
    const size = () => files.reduce((sum, { length }) => sum + length, 0)
    while (files.length > 1 && (files.length > mostSnapshots || size() > mostBytes)) {
      kept.splice(0, kept.indexOf(files.shift()!) + 1)
    }
    return kept
  }
  /** Typing on in a field is no step of its own. */
  const isTypedOn = (step: PdfStep) => {
    const last = undoStack.value.at(-1)
    if (!last || isFile(last) || isFile(step)) return false
    return step.typing !== undefined && step.typing === last.typing && step.name === last.name
  }
  return {
    canUndo: computed(() => undoStack.value.length > 0),
    canRedo: computed(() => redoStack.value.length > 0),
    /** A change was made; this was there before. */
    push(before: PdfStep) {
      if (!isTypedOn(before)) undoStack.value = trimmed([...undoStack.value, before])
      redoStack.value = []
    },
    /** What to go back or forward to; `done` notes that it has happened. */
    peek: (by: -1 | 1) => (by < 0 ? undoStack : redoStack).value.at(-1),
    done(by: -1 | 1, left: PdfStep) {
      const [from, to] = by < 0 ? [undoStack, redoStack] : [redoStack, undoStack]
      from.value = from.value.slice(0, -1)
      to.value = trimmed([...to.value, left])
    },
    clear() {
      undoStack.value = redoStack.value = []
    },
  }
}
