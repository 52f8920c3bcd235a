import { nextTick, onBeforeUnmount, shallowRef, watch } from 'vue'
import type { CSSProperties, Ref } from 'vue'

export interface Rectangle {
  left: number
  top: number
  right: number
  bottom: number
}

export interface PopoverPlacement {
  left: number
  top: number
  visibility: 'visible' | 'hidden'
}

/** Pixels to the anchor and to the edges of the window. */
const distance = 8

const overlap = (a: Rectangle, b: Rectangle) =>
  a.bottom > b.top && a.top < b.bottom && a.right > b.left && a.left < b.right
const intersection = (a: Rectangle, b: Rectangle): Rectangle => ({
  left: Math.max(a.left, b.left),
  top: Math.max(a.top, b.top),
  right: Math.min(a.right, b.right),
  bottom: Math.min(a.bottom, b.bottom),
})

/** Puts a box beside an anchor, on the preferred side if there is room, and inside the viewport in any case. */
export function placeAnchoredPopover(
  anchor: Rectangle,
  viewport: Rectangle,
  width: number,
  height: number,
  side: 'top' | 'bottom',
): PopoverPlacement {
  const left = Math.max(viewport.left + distance, Math.min(anchor.left, viewport.right - width - distance))

  const above = anchor.top - height - distance
  const below = anchor.bottom + distance
  const fitsAbove = above >= viewport.top + distance
  const fitsBelow = below + height <= viewport.bottom - distance
  const wanted = side === 'bottom' ? (fitsBelow || !fitsAbove ? below : above) : fitsAbove ? above : below
  const top = Math.max(viewport.top + distance, Math.min(wanted, viewport.bottom - height - distance))

  return { left, top, visibility: overlap(anchor, viewport) ? 'visible' : 'hidden' }
}

export interface AnchoredPopoverOptions {
  floating: Readonly<Ref<HTMLElement | null | undefined>>
  /** In viewport coordinates; nothing hides the box. */
  anchor: () => Rectangle | null | undefined
  /** Values whose change means another anchor. */
  source?: () => unknown
  /** The box shows only while the anchor lies inside this element as well. */
  clip?: () => Element | null | undefined
  /** Further elements whose size moves the anchor. */
  observe?: () => readonly (Element | null | undefined)[]
  /** Whether somebody writes in the box: hidden, it would lose the keyboard. It waits at the edge for its anchor. */
  stays?: () => boolean
  side?: 'top' | 'bottom'
}

const hidden: CSSProperties = { left: '0px', top: '0px', visibility: 'hidden' }

/** The style that keeps a fixed box beside its anchor while the page scrolls and anything changes size. */
export function useAnchoredPopoverPosition(options: AnchoredPopoverOptions): Readonly<Ref<CSSProperties>> {
  const { floating, anchor, source, clip, observe, stays = () => false, side = 'top' } = options
  const style = shallowRef<CSSProperties>(hidden)
  let stop: (() => void) | undefined
  let setup = 0

  function place() {
    const element = floating.value
    const target = anchor()
    if (!element || !target) {
      if (!stays()) style.value = { ...style.value, visibility: 'hidden' }
      return
    }
    const { clientWidth, clientHeight } = element.ownerDocument.documentElement
    const maxWidth = `${Math.max(0, clientWidth - 2 * distance)}px`
    element.style.maxWidth = maxWidth
    const viewport = { left: 0, top: 0, right: clientWidth, bottom: clientHeight }
    const clipping = clip?.()?.getBoundingClientRect()
    const shown = overlap(target, viewport) && (!clipping || overlap(target, clipping))
    const room = !shown && clipping ? intersection(viewport, clipping) : viewport
    const { left, top } = placeAnchoredPopover(target, room, element.offsetWidth, element.offsetHeight, side)
    style.value = { left: `${left}px`, top: `${top}px`, maxWidth, visibility: shown || stays() ? 'visible' : 'hidden' }
  }

  watch(
    [floating, () => source?.()],
    async () => {
      stop?.()
      stop = undefined
      if (!stays()) style.value = hidden
      const current = ++setup
      await nextTick()
      const element = floating.value
      if (current !== setup || !element) return
      const view = element.ownerDocument.defaultView
      const resized = typeof ResizeObserver === 'undefined' ? undefined : new ResizeObserver(place)
      for (const observed of [element, ...(observe?.() ?? [])]) if (observed) resized?.observe(observed)
      element.ownerDocument.addEventListener('scroll', place, true)
      view?.addEventListener('resize', place)
      stop = () => {
        resized?.disconnect()
        element.ownerDocument.removeEventListener('scroll', place, true)
        view?.removeEventListener('resize', place)
      }
      place()
    },
    { immediate: true, deep: true, flush: 'post' },
  )
  onBeforeUnmount(() => {
    setup++
    stop?.()
  })
  return style
}
