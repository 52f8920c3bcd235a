import { onBeforeUnmount, onMounted } from 'vue'
import { isNumberTyped } from '@/ui/controls'

/** A place on the page that has keys of its own, such as a document in its editor. */
export interface KeyboardHome {
  element: () => HTMLElement | undefined
  /** Gives the keys to the document, its caret or selection as it was. */
  focus: () => void
  /** Where a focused text would open the keyboard on the screen. */
  isOff?: () => boolean
}

interface KnownHome extends KeyboardHome {
  /** The list within the home in which the person works, marked with `data-own-keys`. */
  list?: Element | null
  /** Where the person worked before; text in a dialog gives the keys back to it. */
  before?: KnownHome
}

/* Fields that somebody types into keep the keyboard; these don't. */
const CONTROLS = [
  'button',
  'a[href]',
  'summary',
  'select',
  ...['button', 'checkbox', 'color', 'file', 'radio', 'range', 'reset', 'submit'].map(
    (type) => `input[type="${type}"]`,
  ),
  ...['button', 'checkbox', 'link', 'option', 'radio', 'slider', 'switch', 'tab', 'treeitem'].map(
    (role) => `[role="${role}"]`,
  ),
].join()
/** The search stands in the ribbon too, but one goes from match to match in it, and replaces one after the other. */
const RIBBON_FIELD = '.qrn-kit-ui-ribbon-surface input:not(.qrn-kit-ui-search-box *)'
const KEEPING = '[data-own-keys], .qrn-kit-ui-search-box button:not([data-find-result])'
/** Their own lists open over the page and close when the keyboard leaves. */
const OPENING = 'select, input[type="color"]'
const OPEN_OVERLAY = ['menu', 'popover', 'dialog']
  .map((kind) => `[data-ui-overlay="${kind}"] [data-state="open"]`)
  .join()

/** Groups of a narrow ribbon or toolbar stay open after a choice from one of their menus, for the next one. */
const FOLDED_GROUP = ':is(.qrn-kit-ui-folded-group, .qrn-kit-ui-overflow-toolbar__menu)'
const RIBBON_NUMBER = `:is(.qrn-kit-ui-ribbon-surface, ${FOLDED_GROUP}) input[type="number"]`
/** What is done with a control; all other keys are meant for the document. */
const CONTROL_KEYS = /^(Tab|Enter|Escape| |Arrow.*|Home|End|Page.*|F\d+|Control|Shift|Alt.*|Meta|CapsLock)$/

const VANISHING = '[data-ui-overlay] [data-state="closed"]'
/** Menus and dialogs give the focus to what opened them once they have vanished, in milliseconds at most. */
const VANISHED = 600

/** Searches do their work with every letter. */
const FIELD = 'input:not(.qrn-kit-ui-search-box *), textarea'
const STAGE = '[data-workspace-region="stage"]'
const SCOPE = '[data-keyboard-scope]'

const homes = new Set<KnownHome>()
/** Where the person works. */
let current: KnownHome | undefined
/** The workspace around a document that was closed: the one that comes into view there takes its place. */
let left: Element | null = null
/** The keys go back once what was opened or pressed is done with them. */
let isOwed = false
/** The person goes from control to control with the keyboard. */
let isWalking = false
let isPressed = false
/** What was done last was done by keyboard. */
let isTyped = false
/** Until then nothing that a menu or dialog leaves behind takes the keys from the document again. */
let quietUntil = 0
let timer: ReturnType<typeof setTimeout> | undefined

const isShown = (home: KnownHome | undefined) => home?.element()?.checkVisibility() === true
const isIn = (element: Element, selector: string) => element.closest(selector) !== null
/** In a menu, popover or dialog, not in a document that itself lies over the page. */
const isInOverlay = (element: Element) => isIn(element, '[data-ui-overlay]') && !homeOf(element)

/** The innermost home around an element, else the document of the workspace around it. */
function homeOf(element: Element): KnownHome | undefined {
  const shown = [...homes].filter(isShown)
  const isAround = (one: KnownHome, other: KnownHome) => one.element()!.contains(other.element()!)
  const around = shown.filter((home) => home.element()!.contains(element))
  if (around.length) return around.reduce((found, home) => (isAround(found, home) ? home : found))
  const scope = element.closest(SCOPE)
  const within = shown.filter((home) => scope?.contains(home.element()!))
  return within.length ? within.reduce((found, home) => (isAround(home, found) ? home : found)) : undefined
}

function goTo(home: KnownHome | undefined): void {
  if (home && current && home !== current && home.element()?.closest('[data-ui-overlay]')) home.before = current
  current = home
}

/** A menu, popover or dialog is open, other than the one that the home itself stands in. */
function isCovered(home: KnownHome): boolean {
  const isAround = (open: Element) => open.closest('[data-ui-overlay]')!.contains(home.element()!)
  return [...document.querySelectorAll(OPEN_OVERLAY)].some((open) => !isAround(open))
}

/** Nothing has the keyboard, or what vanishes after it was used. */
function isLost({ activeElement } = document) {
  return !activeElement || activeElement === document.body || (isOwed && isIn(activeElement, VANISHING))
}

/** What a list with keys of its own is at. */
export const currentItem = (list: Element): HTMLElement | null =>
  list.querySelector<HTMLElement>('[data-active="true"], [aria-selected="true"], [tabindex="0"]')

function giveKeys(home: KnownHome): void {
  if (document.activeElement && isIn(document.activeElement, VANISHING)) quietUntil = performance.now() + VANISHED
  isOwed = false
  const item = home.list?.isConnected ? currentItem(home.list) : undefined
  if (item) return item.focus({ preventScroll: true })
  home.focus()
  const root = home.element()
  if (!isLost() || !root) return
  // Nothing is left to type into; commands by keys still work.
  root.tabIndex = -1
  root.focus({ preventScroll: true })
}

/** Gives the keys to the document around an element, its caret or selection as it was; false where there is none. */
export function focusHome(element: Element): boolean {
  const home = homeOf(element)
  if (!home || home.isOff?.()) return false
  home.focus()
  return !isLost()
}

/** Whether the person's last deed was a key, not a press of the mouse or a finger. */
export const isByKeys = (): boolean => isTyped

/** Whether the keyboard is in a field beside the document's own text, such as notes, a comment or a search. */
export function isInField(): boolean {
  const { activeElement } = document
  // Hidden ones only take what is pasted for the document.
  const isField = activeElement?.matches(':is(input, textarea):not([aria-hidden="true"])') === true
  return isField && !activeElement.matches(CONTROLS)
}

/** Takes the keyboard to a control, as if the person had gone there by Tab: it stays there. */
export function walkTo(control: HTMLElement): void {
  isWalking = true
  isOwed = false
  quietUntil = 0
  control.focus()
}

function settle(): void {
  timer = undefined
  // Another document came in its place.
  const around = isLost() && left?.isConnected ? left : document.activeElement
  if (!isShown(current) && around) goTo(homeOf(around))
  if (isPressed || !current || !isShown(current) || current.isOff?.()) return
  const { activeElement } = document
  if (!isLost() && activeElement) {
    if (!isOwed || isInOverlay(activeElement)) return
    const isControl = activeElement.matches(CONTROLS) && !isIn(activeElement, KEEPING)
    if (!isControl || homeOf(activeElement) !== current) {
      isOwed = false
      return
    }
  }
  if (!isCovered(current)) giveKeys(current)
}

/** After whoever hears of the event did what it does. */
const settleSoon = () => (timer ??= setTimeout(settle))

/** A document has opened: it gets the keys that the menu or button was left with, unless somebody walks there. */
export function claimKeys(): void {
  isOwed ||= !isWalking
  const root = current?.element()
  // Whoever pressed the page before it was there left the keys where nothing could be typed.
  if (root && document.activeElement === root) root.blur()
  settleSoon()
}

/** What was typed into a field is meant for what is selected until the press selects something else. */
function finishField(pressed: Element): void {
  const field = document.activeElement
  if (!(field instanceof HTMLElement) || !field.matches(FIELD)) return
  const popover = field.closest('[data-ui-overlay="popover"]')
  if (popover ? !popover.contains(pressed) : isIn(pressed, STAGE) && !isIn(field, STAGE)) field.blur()
}

function onPointerDown({ target }: Event): void {
  if (!(target instanceof Element)) return
  isPressed = isOwed = true
  finishField(target)
  isTyped = false
  quietUntil = 0
  isWalking = false
  if (!isInOverlay(target)) goTo(homeOf(target))
}

function onPointerUp(): void {
  isPressed = false
  settleSoon()
}

function onClick({ target, detail }: MouseEvent): void {
  // A finger's press focuses the control only after it ended. Clicks by keyboard have no count.
  isOwed ||= detail > 0
  if (!(target instanceof Element && target.matches(OPENING))) settleSoon()
}

function onChange({ target }: Event): void {
  if (!(target instanceof Element)) return
  // What a chosen file brings is new in the document, also for those who came to the button by keyboard.
  const isFile = target.matches('input[type="file"]')
  isOwed ||= isFile
  if (isFile || target.matches(OPENING)) settleSoon()
}

function onFocusIn({ target }: Event): void {
  if (!(target instanceof Element)) return
  const home = homeOf(target)
  if (isInOverlay(target)) isOwed ||= !isWalking
  else if (home) {
    goTo(home)
    const list = target.closest('[data-own-keys]')
    if (list || !target.matches(CONTROLS)) home.list = list
  }
  const isLeftBehind = performance.now() < quietUntil && !isPressed && target.matches(CONTROLS)
  if (isLeftBehind && current && home === current) giveKeys(current)
  else if (isOwed) settleSoon()
}

function onFocusOut({ relatedTarget }: FocusEvent): void {
  if (!relatedTarget) settleSoon()
}

/** The last thing done with a number of the ribbon was a change of the document, such as a press of its small arrows. */
const undoesNumber = (field: Element, { key, ctrlKey, metaKey }: KeyboardEvent) =>
  (ctrlKey || metaKey) && /^[zy]$/i.test(key) && field.matches(RIBBON_NUMBER) && !isNumberTyped(field)

/** To what has the keys now. */
function handOn(event: KeyboardEvent): void {
  const { activeElement } = document
  // Keys can't be handed into a frame: its owner hears them here.
  if (isLost() || !activeElement || activeElement instanceof HTMLIFrameElement) return
  event.stopImmediatePropagation()
  if (!activeElement.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
}

function onKeyDown(event: KeyboardEvent): void {
  const { target, key } = event
  isTyped = true
  if (!(target instanceof Element)) return
  // What was typed while a command took its time comes before the timer.
  if (event.isTrusted && timer !== undefined) {
    clearTimeout(timer)
    settle()
    if (document.activeElement !== target) return handOn(event)
  }
  const isDone =
    isOwed && isIn(target, FOLDED_GROUP) && target.matches(CONTROLS) && !event.altKey && !CONTROL_KEYS.test(key)
  if ((isDone || undoesNumber(target, event)) && event.isTrusted && current && !current.isOff?.()) {
    giveKeys(current)
    return handOn(event)
  }
  if (isInOverlay(target)) {
    if (key === 'Enter' || key === ' ') isOwed = true
    settleSoon()
  } else if (key === 'Tab' || key === 'F6') {
    isWalking = true
    isOwed = false
    quietUntil = 0
  }
  if (key === 'Enter' && isIn(target, RIBBON_FIELD)) leaveField(target)

  // What had the keyboard is gone: the key goes where it belongs.
  if (!event.isTrusted || !isLost() || !current || !isShown(current) || current.isOff?.()) return
  if (isCovered(current)) return
  giveKeys(current)
  handOn(event)
}

/** What was typed into the ribbon is a command, which Enter gives. */
function leaveField(field: Element): void {
  setTimeout(() => {
    if (document.activeElement === field && current && !isCovered(current)) giveKeys(current)
  })
}

const listeners = {
  pointerdown: onPointerDown,
  pointerup: onPointerUp,
  pointercancel: onPointerUp,
  // The menu that opens keeps the end of the press for itself.
  contextmenu: onPointerUp,
  click: onClick,
  change: onChange,
  focusin: onFocusIn,
  focusout: onFocusOut,
  keydown: onKeyDown,
} as const

function listen(isListening: boolean): void {
  const act = isListening ? document.addEventListener : document.removeEventListener
  for (const [type, listener] of Object.entries(listeners)) act.call(document, type, listener as EventListener, true)
}

/**
 * The keyboard belongs to the document: after a command by pointer, menu, dialog or panel, and when the element that had
 * it is gone, it goes back to where the person worked. Who walks through controls by keyboard stays there.
 *
 * Elements around a document that belong to it, such as a workspace, carry `data-keyboard-scope`.
 */
export function useKeyboardHome(given: KeyboardHome): void {
  const home: KnownHome = { ...given }
  onMounted(() => {
    if (!homes.size) listen(true)
    homes.add(home)
  })
  onBeforeUnmount(() => {
    homes.delete(home)
    if (current === home) {
      const around = home.element()?.parentElement
      current = (around && homeOf(around)) || home.before
      left = around?.closest(SCOPE) ?? null
      if (around) settleSoon()
    }
    if (!homes.size) {
      listen(false)
      clearTimeout(timer)
      timer = undefined
      isOwed = isPressed = false
    }
  })
}
