import { textPlaceAt } from './text-place'

/** Pixels that a pointer moves in a click, too. */
const STILL = 3

/**
 * For the pointer going down on a text. Where it is pressed on a letter's very middle, as can be on enlarged screens,
 * browsers forget where the drag began, and take the caret along instead of selecting.
 */
export function keepDragStart({ clientX: x, clientY: y, button, pointerType, shiftKey, currentTarget }: PointerEvent) {
  const text = currentTarget as HTMLElement
  if (button || shiftKey || pointerType === 'touch') return
  const drag = new AbortController()
  const { signal } = drag
  const keep = (event: PointerEvent) => {
    if (event.type !== 'pointermove') drag.abort()
    const selection = document.getSelection()
    const { focusNode, focusOffset = 0, isCollapsed } = selection ?? {}
    if (!isCollapsed || !text.contains(focusNode!) || Math.hypot(event.clientX - x, event.clientY - y) <= STILL) return
    const [node, offset] = textPlaceAt(x, y) ?? []
    // Half a letter's width may lie between two ways to find a place.
    const isNear = node === focusNode && Math.abs(offset! - focusOffset) < 2
    if (node && !isNear && text.contains(node)) selection!.setBaseAndExtent(node, offset!, focusNode!, focusOffset)
  }
  for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const) addEventListener(type, keep, { signal })
}
