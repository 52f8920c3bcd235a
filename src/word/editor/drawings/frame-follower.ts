import { onBeforeUnmount, onMounted, shallowRef } from 'vue'

export interface FollowedFrame {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  /** How far the ruler, the status bar and the window's sides reach into it; negative is the room beside it. */
  readonly hidden: Sides
}

interface Sides {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** The part of the window in which pages are seen, below the ruler. */
export function pageArea(object: Element): Sides | undefined {
  const canvas = object.closest('.qrn-kit-docx-word-canvas')
  if (!canvas) return undefined
  const { left, top, right, bottom } = canvas.getBoundingClientRect()
  const ruler = canvas.querySelector('.qrn-kit-docx-word-ruler')?.getBoundingClientRect().bottom ?? -Infinity
  return { left, top: Math.max(top, ruler), right, bottom }
}

/** What lies over a page ends where the page does. `scale` is that of the overlay itself. */
export const clippedToPage = ({ top, right, bottom, left }: Sides, scale = 1) =>
  `inset(${[top, right, bottom, left].map((side) => `${side / scale}px`).join(' ')})`

const isSame = (one: FollowedFrame, other: FollowedFrame) =>
  (['left', 'top', 'width', 'height'] as const).every((name) => Math.abs(one[name] - other[name]) < 0.5) &&
  (['left', 'top', 'right', 'bottom'] as const).every((side) => Math.abs(one.hidden[side] - other.hidden[side]) < 0.5)

/** Where an object of the page stands in an overlay's own container, while the page scrolls or is laid out anew. */
export function useFrameFollower(
  overlay: () => HTMLElement | null | undefined,
  object: () => Element | null | undefined,
) {
  const frame = shallowRef<FollowedFrame>()
  let request = 0
  function follow() {
    const outer = overlay()?.offsetParent?.getBoundingClientRect()
    const node = object()
    const own = node?.getBoundingClientRect()
    if (node && own && outer) {
      const [left, top] = [own.left - outer.left, own.top - outer.top]
      const area = pageArea(node) ?? outer
      const hidden = {
        left: area.left - own.left,
        top: area.top - own.top,
        right: own.right - area.right,
        bottom: own.bottom - area.bottom,
      }
      const next = { left, top, width: own.width, height: own.height, hidden }
      const { value: before } = frame
      if (!before || !isSame(before, next)) frame.value = next
    }
    request = requestAnimationFrame(follow)
  }
  onMounted(follow)
  onBeforeUnmount(() => cancelAnimationFrame(request))
  return frame
}
