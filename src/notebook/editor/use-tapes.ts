import { ref } from 'vue'
import { type Box, NOTEBOOK_LIMITS, type Tape } from '../model'
import { newTapes } from './page-commands'
import type { OpenNotebook } from './use-notebook'

interface TapeSettings {
  viewBounds(): Box | undefined
  zoom(): number
  /** Pixels at the foot of the view that tools cover. */
  bottomRoom(): number
}

/** Masking tape, and whether it is being placed. */
export function useTapes({ page, selected, commitPage }: OpenNotebook, settings: TapeSettings) {
  const isEditing = ref(false)
  const active = ref<string>()
  const change = (edit: (tapes: readonly Tape[]) => readonly Tape[]) =>
    commitPage((draft) => void (draft.tapes = edit(draft.tapes ?? [])))

  function edit(id: string) {
    active.value = id
    selected.value = []
    isEditing.value = true
  }

  function addMaskingTape(isFrame = false) {
    const { value: current } = page
    const view = settings.viewBounds()
    if (!current || !view) return
    const tapes = newTapes(current, view, settings.zoom(), isFrame, settings.bottomRoom())
    if ((current.tapes?.length ?? 0) + tapes.length > NOTEBOOK_LIMITS.tapes) return
    if (change((list) => [...list, ...tapes])) edit(tapes[0]!.id)
  }

  return {
    isEditing,
    active,
    addMaskingTape,
    /** Shows the tapes to change, or puts the first one on the page. */
    toggle() {
      const last = page.value?.tapes?.at(-1)
      if (isEditing.value) isEditing.value = false
      else if (last) edit(last.id)
      else addMaskingTape()
    },
    update(id: string, changes: Partial<Tape>) {
      change((list) => list.map((tape) => (tape.id === id ? { ...tape, ...changes } : tape)))
    },
    /** The next one is chosen, so that a frame comes off tape by tape. */
    removeActive() {
      if (change((list) => list.filter(({ id }) => id !== active.value))) active.value = page.value?.tapes?.at(-1)?.id
    },
  }
}
