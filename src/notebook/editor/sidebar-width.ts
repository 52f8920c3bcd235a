/*
 * Keeps the width of the list from two values: what people want and what the editor has room for.
 * The lesser one is shown, so a narrow editor shrinks the list and a wider one gives the wanted
 * width back. Changes go through `set`, which measures the room first. A drag runs through
 * `press`, `follow` and `lift`, and only the last of them writes to storage.
 */
import { computed, ref } from 'vue'
import { clamp } from '../model'

const LEAST = 160
const MOST = 440
const KEY = 'vornhall.notes.sidebarWidth'

const usual = () => (innerWidth < 760 ? 206 : 184)

function stored(): number {
  try {
    // A missing entry becomes 0 and an unreadable one NaN; both fail the comparison and lead to
    // the usual width.
    const width = Number(localStorage.getItem(KEY) ?? '')
    return width >= LEAST && width <= MOST ? width : usual()
  } catch {
    return usual()
  }
}

/** How wide people want the list of pages; it is remembered. */
export function useSidebarWidth(editor: () => HTMLElement | null) {
  const wanted = ref(stored())
  const room = ref(MOST)
  const measure = () => {
    room.value = clamp((editor()?.clientWidth ?? innerWidth) - (innerWidth <= 760 ? 72 : 360), LEAST, MOST)
  }
  function set(width: number, isFinal = true) {
    measure()
    wanted.value = Math.round(clamp(width, LEAST, room.value))
    if (!isFinal) return
    try {
      localStorage.setItem(KEY, String(wanted.value))
    } catch {
      // Without storage the width holds until the editor closes.
    }
  }

  let drag: { readonly id: number; readonly x: number; readonly width: number } | undefined
  const width = computed(() => Math.min(wanted.value, room.value))
  return {
    width,
    least: LEAST,
    most: room,
    clampToViewport: measure,
    press(event: PointerEvent) {
      if (event.button !== 0 || drag) return
      event.preventDefault()
      ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
      // The drag starts from the width shown, not the wanted one, so that the edge doesn't jump
      // when room is short.
      drag = { id: event.pointerId, x: event.clientX, width: width.value }
    },
    follow(event: PointerEvent) {
      if (drag?.id === event.pointerId) set(drag.width + event.clientX - drag.x, false)
    },
    lift() {
      if (!drag) return
      drag = undefined
      set(wanted.value)
    },
    reset: () => set(usual()),
    key(event: KeyboardEvent) {
      const step = event.shiftKey ? 24 : 8
      const widths: Readonly<Record<string, number>> = {
        ArrowLeft: width.value - step,
        ArrowRight: width.value + step,
        Home: LEAST,
        End: MOST,
        Enter: usual(),
      }
      const next = widths[event.key]
      if (next === undefined) return
      event.preventDefault()
      event.stopPropagation()
      set(next)
    },
  }
}
