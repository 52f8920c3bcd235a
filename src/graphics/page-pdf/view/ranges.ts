let shared: Range | undefined

/**
 * A part of the page's text, or all of a node, to be measured at once. There is one range for all measuring: the browser
 * mends every range that lives whenever an element leaves the page.
 */
export function rangeOf(node: Node, start?: number, end?: number): Range {
  shared ??= document.createRange()
  if (start === undefined || end === undefined) shared.selectNodeContents(node)
  else {
    shared.setStart(node, start)
    shared.setEnd(node, end)
  }
  return shared
}

/** Pages that were read are free to go. */
export const releaseRange = (): void => shared?.selectNodeContents(document.createComment(''))
