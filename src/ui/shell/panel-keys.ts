import type { Ref } from 'vue'
import { focusHome, isByKeys, walkTo } from './keyboard-home'

/** What takes the Tab key. */
export const FOCUSABLE = [
  ':is(button, input, textarea, select):enabled',
  'a[href]',
  'iframe',
  '[contenteditable="true"]',
  '[tabindex]',
]
  .map((control) => `${control}:not([tabindex="-1"])`)
  .join()
/** What a list shows as chosen comes before its first item. */
const CHOSEN = ':is([aria-current="true"], [aria-selected="true"]:not([role="tab"]), [data-active="true"])'

export const isOnScreen = (element: Element) => element.checkVisibility() && element.getClientRects().length > 0

/** Where the keyboard enters a part of the page. */
export function entranceOf(area: Element): HTMLElement | undefined {
  const open = [area, ...area.querySelectorAll(FOCUSABLE)].filter(
    (one): one is HTMLElement => one instanceof HTMLElement && one.matches(FOCUSABLE) && isOnScreen(one),
  )
  // Nobody goes into a panel to close it.
  const isClosing = (one: Element) => one.matches('.qrn-kit-ui-editor-dock__close')
  return open.find((one) => one.matches(CHOSEN)) ?? open.find((one) => !isClosing(one)) ?? open[0]
}

/** Contents of panels load with their first use. */
const PATIENCE = 2000

export type PanelSide = 'left' | 'right'

/** The panels at one side of the document, for `enterPanel`. */
export const dockAt = (side: PanelSide): string => `.qrn-kit-ui-editor-dock[data-side="${side}"]`

/**
 * After a command that opens a panel: who gave it by keyboard goes on in the panel, and Escape leads back. With a mouse
 * the caret stays in the text.
 */
export async function enterPanel(selector: string): Promise<void> {
  if (!isByKeys()) return
  let tab: HTMLElement | undefined
  for (const end = performance.now() + PATIENCE; performance.now() < end;) {
    await new Promise(requestAnimationFrame)
    if (!isByKeys() || (tab && document.activeElement !== tab)) return
    const panel = [...document.querySelectorAll(selector)].find(isOnScreen)
    const inside = panel && entranceOf(panel.querySelector('.qrn-kit-ui-editor-dock__body') ?? panel)
    if (inside) return walkTo(inside)
    // Until then nothing that is typed shall land in the document.
    tab ??= panel && entranceOf(panel)
    if (tab && document.activeElement !== tab) walkTo(tab)
  }
}

/** Shows a panel to somebody who asked for it; `open` holds the one that is shown at that side. */
export function openPanel<Id>(open: Ref<Id | undefined>, id: Id, side: PanelSide = 'right'): void {
  open.value = id
  void enterPanel(dockAt(side))
}

/** Closes the panel if it's the one that is shown, else as above. */
export function switchPanel<Id>(open: Ref<Id | undefined>, id: Id, side?: PanelSide): void {
  if (open.value === id) open.value = undefined
  else openPanel(open, id, side)
}

/** Escape leads from a panel back to the document, unless something in the panel was closed or given up by it. */
export function leavePanel(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing || !(event.target instanceof Element)) return
  if (focusHome(event.target)) event.preventDefault()
}
