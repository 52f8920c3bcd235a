import { onBeforeUnmount, onMounted, shallowRef } from 'vue'

export interface FollowedFrame {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/** Where an object of the page stands in an overlay's own container, while the page scrolls or is laid out anew. */
export function useFrameFollower(
  overlay: () => HTMLElement | null | undefined,
  object: () => Element | null | undefined,
) {
  const frame = shallowRef<FollowedFrame>()
  let request = 0
  function follow() {
    const outer = overlay()?.offsetParent?.getBoundingClientRect()
    const own = object()?.getBoundingClientRect()
    if (own && outer) {
      const [left, top] = [own.left - outer.left, own.top - outer.top]
      const { value: before } = frame
      const isSame =
        before &&
        Math.abs(before.left - left) < 0.5 &&
        Math.abs(before.top - top) < 0.5 &&
        Math.abs(before.width - own.width) < 0.5 &&
        Math.abs(before.height - own.height) < 0.5
      if (!isSame) frame.value = { left, top, width: own.width, height: own.height }
    }
    request = requestAnimationFrame(follow)
  }
  onMounted(follow)
  onBeforeUnmount(() => cancelAnimationFrame(request))
  return frame
}
