/** The parts of the screen in their order: what belongs to them, and what takes the focus. */
const regions = [
  { area: '.harmony-app__strip', target: '[role="tab"][aria-selected="true"]' },
  { area: '.qrn-kit-ui-ribbon-surface', target: '[role="tab"][aria-selected="true"], button' },
  {
    area: '.qrn-kit-ui-editor-workspace, .start-page',
    target: '[contenteditable="true"], textarea, [tabindex="0"], button',
  },
  { area: '.qrn-kit-ui-status-bar', target: 'button:enabled, input:enabled' },
] as const

/** The place of the document among them. */
const DOCUMENT = 2

const isShown = (element: Element) => element.checkVisibility() && element.getClientRects().length > 0
const shownIn = (root: ParentNode, selector: string) => [...root.querySelectorAll<HTMLElement>(selector)].find(isShown)

/** Where a document had the focus last: one comes back to the text where one left it. */
const left = new WeakMap<Element, HTMLElement>()

/**
 * F6 takes the focus to the next part of the screen, with Shift to the one before. Texts take the Tab key for themselves:
 * this is the way out of them. Answers whether the key was meant for this.
 */
export function handleRegionKey(event: KeyboardEvent): boolean {
  if (event.key !== 'F6' || event.ctrlKey || event.altKey || event.metaKey) return false
  const areas = regions.map(({ area }) => shownIn(document, area))
  const { activeElement } = document
  const from = areas.findIndex((area) => area?.contains(activeElement))
  if (from === DOCUMENT && activeElement instanceof HTMLElement) left.set(areas[from]!, activeElement)
  const step = event.shiftKey ? -1 : 1
  for (let count = 1; count <= regions.length; count++) {
    const index = (Math.max(from, 0) + step * count + regions.length * 2) % regions.length
    const area = areas[index]
    const last = area && left.get(area)
    const target = last && area.contains(last) && isShown(last) ? last : area && shownIn(area, regions[index]!.target)
    if (!target) continue
    event.preventDefault()
    target.focus()
    return true
  }
  return false
}
