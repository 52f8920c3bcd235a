import { defineComponent, h, render, shallowRef } from 'vue'
import type { Directive } from 'vue'
import { fetchedAhead } from '../lazy-part'

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left'

export interface TooltipOptions {
  text?: string
  side?: TooltipSide
  /** Milliseconds of rest before it opens; 500 unless given. */
  delayDuration?: number
  disabled?: boolean
}

interface ShownTooltip {
  trigger: HTMLElement
  text: string
  side: TooltipSide
  open: boolean
}

/*
 * A ribbon holds a hundred elements with a tooltip, so none of them has anything of its own: each page listens once,
 * and there is one bubble, made when a pointer or the keyboard first rests on such an element.
 */
const tooltips = new WeakMap<Element, TooltipOptions>()
const listening = new WeakSet<Document>()
const shown = shallowRef<ShownTooltip>()

/** Once a tooltip has closed, the next one opens at once for this many milliseconds. */
const skipDelay = 250
let lastClosed = -Infinity
/** After which a closed bubble has faded for certain, and goes. */
const fadeTime = 300
let opening: ReturnType<typeof setTimeout> | undefined
let fading: ReturnType<typeof setTimeout> | undefined
/** What the pointer rests on, also after a press has closed its tooltip. */
let rested: HTMLElement | undefined
let bubble: Promise<void> | undefined

const fetchBubble = fetchedAhead(() => import('./TooltipBubble.vue'))

function loadBubble(): Promise<void> {
  bubble ??= fetchBubble().then(({ default: TooltipBubble }) => {
    const host = defineComponent(
      () => () =>
        shown.value && h(TooltipBubble, { ...shown.value, 'onUpdate:open': (open: boolean) => open || close() }),
    )
    render(h(host), document.createElement('div'))
  })
  return bubble
}

function usable(element: HTMLElement): (TooltipOptions & { text: string }) | undefined {
  const tooltip = tooltips.get(element)
  return tooltip?.text && !tooltip.disabled && element.isConnected ? { ...tooltip, text: tooltip.text } : undefined
}

function show(trigger: HTMLElement) {
  const tooltip = usable(trigger)
  if (!tooltip) return
  clearTimeout(opening)
  clearTimeout(fading)
  shown.value = { trigger, text: tooltip.text, side: tooltip.side ?? 'bottom', open: true }
  loadBubble().catch((error: unknown) => {
    bubble = undefined
    console.error('Tooltips could not be loaded.', error)
  })
}

function close() {
  clearTimeout(opening)
  if (!shown.value?.open) return
  lastClosed = performance.now()
  shown.value = { ...shown.value, open: false }
  fading = setTimeout(() => (shown.value = undefined), fadeTime)
}

function ownerOf(target: EventTarget | null): HTMLElement | undefined {
  for (let element = target instanceof Element ? target : null; element; element = element.parentElement) {
    if (tooltips.has(element)) return element as HTMLElement
  }
  return undefined
}

/** The pointer that opened a menu lies on its rounded corner, and so on what is behind. */
const isBehindMenu = (element: HTMLElement): boolean =>
  !element.closest('[role="menu"]') && element.ownerDocument.querySelector('[role="menu"][data-state="open"]') !== null

function rest(event: PointerEvent) {
  const element = event.pointerType === 'touch' ? undefined : ownerOf(event.target)
  if (element === rested) return
  rested = element
  close()
  // Whoever drags something across it doesn't ask what it is.
  if (!element || event.buttons) return
  const soon = performance.now() - lastClosed < skipDelay
  opening = setTimeout(
    () => isBehindMenu(element) || show(element),
    soon ? 0 : (tooltips.get(element)?.delayDuration ?? 500),
  )
}

function focus(event: FocusEvent) {
  const element = ownerOf(event.target)
  if (element && element === event.target && element.matches(':focus-visible')) show(element)
}

/** Menus move the focus from entry to entry while the pointer rests on a grey one. */
function blur({ target }: FocusEvent) {
  if (target === shown.value?.trigger) close()
}

/** Who types reads elsewhere, and what the words change may come to lie under the pointer. */
function press({ key }: KeyboardEvent) {
  close()
  // It doesn't fade: as long as there is a bubble, the menu or dialog below it would leave the key to that.
  if (key === 'Escape') shown.value = undefined
}

function listen(page: Document) {
  if (listening.has(page)) return
  listening.add(page)
  page.addEventListener('pointerover', rest, { passive: true })
  page.addEventListener('pointerdown', close, { capture: true, passive: true })
  page.addEventListener('click', close, { capture: true, passive: true })
  page.addEventListener('focusin', focus)
  page.addEventListener('focusout', blur)
  page.addEventListener('keydown', press, { capture: true, passive: true })
  page.documentElement.addEventListener('pointerleave', (event) => rest(event))
}

/** Explains an element to whoever rests on it: `v-tooltip="text"`, or with options. */
export const vTooltip: Directive<HTMLElement, string | TooltipOptions | undefined> = {
  created(element, { value }) {
    listen(element.ownerDocument)
    tooltips.set(element, typeof value === 'object' ? value : { text: value })
  },
  updated(element, { value }) {
    tooltips.set(element, typeof value === 'object' ? value : { text: value })
    if (shown.value?.trigger !== element || !shown.value.open) return
    if (usable(element)) show(element)
    else close()
  },
  beforeUnmount(element) {
    tooltips.delete(element)
    if (shown.value?.trigger === element) close()
  },
}
