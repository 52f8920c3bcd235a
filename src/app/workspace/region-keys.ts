import { entranceOf, FOCUSABLE, focusHome, isOnScreen } from '@/ui/shell'

/** The parts of the screen, and what takes the focus in each. Panels and the document find their own. */
const BARS: readonly (readonly [area: string, target: string])[] = [
  ['.harmony-app__strip', '[role="tab"][aria-selected="true"]'],
  ['.qrn-kit-ui-ribbon-surface', '[role="tab"][aria-selected="true"], button'],
  ['.qrn-kit-ui-status-bar', 'button:enabled, input:enabled'],
]
const PANELS = ['aside', 'nav', '[role="complementary"]', '[role="navigation"]', '.qrn-kit-ui-editor-dock']
  .map((panel) => `.harmony-app__body ${panel}`)
  .join()
/** The first that is there: some documents have no frame around them. */
const DOCUMENTS = ['[data-workspace-region="stage"]', '.vornix-epub-stage', '.start-page', '.harmony-app__main']

interface Region {
  readonly area: Element
  focus(): boolean
}

const shownIn = (root: ParentNode, selector: string) =>
  [...root.querySelectorAll<HTMLElement>(selector)].find(isOnScreen)
const focusOn = (target: HTMLElement | undefined) => {
  target?.focus()
  return target !== undefined && target.contains(document.activeElement)
}

/** Where a part had the focus last: one comes back to where one left it. */
const left = new WeakMap<Element, HTMLElement>()
const lastIn = (area: Element) => {
  const last = left.get(area)
  return last && area.contains(last) && isOnScreen(last) ? last : undefined
}

/** In the order of the page. */
function regionsOnScreen(): readonly Region[] {
  const bars = BARS.flatMap(([selector, target]): Region[] => {
    const area = shownIn(document, selector)
    return area ? [{ area, focus: () => focusOn(shownIn(area, target)) }] : []
  })
  const panels = [...document.querySelectorAll(PANELS)]
    .filter((area, _, all) => isOnScreen(area) && !all.some((other) => other !== area && other.contains(area)))
    .map((area): Region => ({ area, focus: () => focusOn(lastIn(area) ?? entranceOf(area)) }))
  const stage = DOCUMENTS.map((selector) => shownIn(document, selector)).find(Boolean)
  const isBeside = (target: Element) => panels.some(({ area }) => area.contains(target))
  const text = (area: Element) =>
    lastIn(area) ?? [...area.querySelectorAll<HTMLElement>(FOCUSABLE)].find((one) => isOnScreen(one) && !isBeside(one))
  const documents = stage ? [{ area: stage, focus: () => focusHome(stage) || focusOn(text(stage)) }] : []
  return [...bars, ...panels, ...documents].toSorted((a, b) =>
    a.area.compareDocumentPosition(b.area) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1,
  )
}

/**
 * F6 takes the focus to the next part of the screen, with Shift to the one before: bars, panels and the document. Texts
 * take the Tab key for themselves: this is the way out of them. Answers whether the key was meant for this.
 */
export function handleRegionKey(event: KeyboardEvent): boolean {
  if (event.key !== 'F6' || event.ctrlKey || event.altKey || event.metaKey) return false
  const { activeElement } = document
  if (activeElement?.closest('[data-ui-overlay]')) return false
  const regions = regionsOnScreen()
  // Panels may lie in the area of the document.
  const from = regions.findLastIndex(({ area }) => area.contains(activeElement))
  if (from >= 0 && activeElement instanceof HTMLElement) left.set(regions[from]!.area, activeElement)
  const step = event.shiftKey ? -1 : 1
  for (let count = 1; count <= regions.length; count++) {
    const index = (Math.max(from, 0) + step * count + regions.length * 2) % regions.length
    if (!regions[index]!.focus()) continue
    event.preventDefault()
    return true
  }
  return false
}
