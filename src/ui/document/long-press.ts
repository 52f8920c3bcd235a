/** Longer than browsers take that tell of a long press themselves. Milliseconds. */
const LONG_PRESS = 700
/** Pixels. */
const STILL = 10
/** There, a long press selects a word. */
const TEXT = 'input, textarea, [contenteditable="true"]'

/**
 * Opens menus by a finger that rests, also where the browser sends no `contextmenu` for it, as Safari doesn't. Gives the
 * undo.
 */
export function openMenusByLongPress(root: HTMLElement): () => void {
  const ended = new AbortController()
  let press: { readonly x: number; readonly y: number; readonly timer: ReturnType<typeof setTimeout> } | undefined
  let frame = 0
  /** The press became a menu, until the next one. */
  let menu: AbortController | undefined

  function end() {
    clearTimeout(press?.timer)
    cancelAnimationFrame(frame)
    press = undefined
  }

  function start({ target, clientX, clientY, pointerType, isPrimary }: PointerEvent) {
    end()
    menu?.abort()
    menu = undefined
    if (pointerType !== 'touch' || !isPrimary || !(target instanceof Element) || target.closest(TEXT)) return
    const open = () => {
      press = undefined
      menu = new AbortController()
      // The finger that lets go would tap the menu, unless it scrolls by now.
      const letGo = (event: Event) => event.cancelable && event.preventDefault()
      target.addEventListener('touchend', letGo, { passive: false, signal: menu.signal })
      const place = { clientX, clientY, button: 2, pointerType }
      target.dispatchEvent(new PointerEvent('contextmenu', { bubbles: true, cancelable: true, ...place }))
    }
    // A slow phone may hear only then that the finger has moved long since.
    const timer = setTimeout(() => (frame = requestAnimationFrame(open)), LONG_PRESS)
    press = { x: clientX, y: clientY, timer }
  }

  function move({ clientX, clientY }: PointerEvent) {
    if (press && Math.hypot(clientX - press.x, clientY - press.y) > STILL) end()
  }

  /** A browser that is slower, but does tell. */
  function hear(event: Event) {
    if (!event.isTrusted) return
    end()
    if (!menu) return
    event.preventDefault()
    event.stopPropagation()
  }

  const options = { capture: true, signal: ended.signal }
  root.addEventListener('pointerdown', start, options)
  root.addEventListener('pointermove', move, options)
  for (const type of ['pointerup', 'pointercancel']) root.addEventListener(type, end, options)
  root.addEventListener('contextmenu', hear, options)
  return () => {
    end()
    menu?.abort()
    ended.abort()
  }
}
