import { computed, ref } from 'vue'

const KEY = 'vornhall.notes.fingers'

function stored(): 'draw' | 'move' | undefined {
  try {
    const use = localStorage.getItem(KEY)
    return use === 'draw' || use === 'move' ? use : undefined
  } catch {
    return undefined
  }
}

/** In all notebooks, and the next day, too: a hand lies down before the pen comes. */
const use = ref(stored())

function set(next: 'draw' | 'move') {
  use.value = next
  try {
    localStorage.setItem(KEY, next)
  } catch {
    // Without storage it holds until the page closes.
  }
}

/** Until somebody decides, fingers draw where no pen does; beside one they move the page, and a resting hand is none. */
export const fingerDraw = computed({
  get: () => use.value !== 'move',
  set: (draws) => set(draws ? 'draw' : 'move'),
})

/** A pen has come near a notebook. */
export function notePen(): void {
  if (!use.value) set('move')
}
