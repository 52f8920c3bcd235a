/**
 * What stays where it is while a button or a key zooms a stage: the middle of what is chosen, as far as it is in sight,
 * else that of the stage.
 */
export function zoomAnchor(stage: Element): { readonly clientX: number; readonly clientY: number } {
  const all = stage.getBoundingClientRect()
  const chosen = stage.querySelector('.qrn-kit-ui-selection-overlay')?.getBoundingClientRect() ?? all
  const left = Math.max(all.left, chosen.left)
  const top = Math.max(all.top, chosen.top)
  const right = Math.min(all.right, chosen.right)
  const bottom = Math.min(all.bottom, chosen.bottom)
  return left < right && top < bottom
    ? { clientX: (left + right) / 2, clientY: (top + bottom) / 2 }
    : { clientX: all.left + all.width / 2, clientY: all.top + all.height / 2 }
}
