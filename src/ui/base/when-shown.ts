/** Calls what measures an element: at once, or as soon as it is shown, as hidden ones have no size. Answers with an end to the wait. */
export function whenShown(element: HTMLElement, measure: () => void): () => void {
  const sizes = new ResizeObserver(() => {
    if (element.offsetWidth === 0) return
    sizes.disconnect()
    measure()
  })
  if (element.offsetWidth > 0) measure()
  else sizes.observe(element)
  return () => sizes.disconnect()
}
