import { writeAsTypedAt } from '@/core/host'
import { hasOptionKey } from './option-key'
import { textPlaceAt } from './text-place'

/** What opens without taking the keyboard gives the keys back after this time, in milliseconds. */
const LONGEST = 10_000
/** That time is counted in so many steps: a page that is busy for long uses up one of them, and may open the thing next. */
const STEPS = 20
/** In milliseconds. Editors may also hear keys while nothing has the keyboard. */
const REDRAWING = 20
const LONGEST_REDRAWING = 500

/** What a copy that waits, too, puts on the clipboard: the browser still pastes what was there before. */
const COPIED = Symbol('copied')
let copied: DataTransfer | undefined

/** Keys, text that came without one, as from a list of symbols, what was pasted, and presses. */
type Held = KeyboardEvent | string | DataTransfer | MouseEvent | typeof COPIED
let held: Held[] = []
let openings = 0
/** Those of them whose keys wait for a moment only. */
let over = 0
let isRepeating = false
/** What ends the waiting for works on what is selected: a press meanwhile would change where they end. */
const works = new Map<() => void, number>()
/** How many of the openings are texts, into which people write before they press elsewhere. */
let texts = 0
/** So long people wait for what they have pressed, in milliseconds. */
const PATIENCE = 1000

/** While an input method writes, no other letter may come between. */
let composition: Promise<void> | undefined
let resolveComposition: (() => void) | undefined

/** It began to write after the press that opens something, or after a Tab or the like that still waits, and means that. */
let isForOpening = false

function holdComposition(): void {
  composition ??= new Promise((resolve) => (resolveComposition = resolve))
  // The text that they are meant for may have opened only after its key.
  giveLetters()
  isForOpening = openings > over || held.length > 0
}

function endComposition(): void {
  resolveComposition?.()
  composition = undefined
  // Editors take over what was written right after its end. On a busy machine the next word has begun by then.
  setTimeout(() => composition || (isForOpening = false))
}

/** Gives up what the keys wait for. */
let giveUp: (() => void) | undefined

function hold(event: KeyboardEvent): void {
  if (!event.isTrusted || event.isComposing) return
  if (event.key === 'Escape' && giveUp) {
    event.preventDefault()
    event.stopImmediatePropagation()
    return giveUp()
  }
  // Input methods keep their keys to themselves, and begin to write after this one.
  if (event.keyCode === 229) return giveLetters()
  // What it wrote into may have gone, and the end with it.
  endComposition()
  // Files can only be chosen at the press itself, and that is about other documents anyway.
  if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'o') return
  event.stopImmediatePropagation()
  // What lies on the clipboard comes with the browser's own event only.
  if ((event.ctrlKey || event.metaKey) && !event.altKey && event.key.toLowerCase() === 'v') return
  event.preventDefault()
  held.push(event)
}

/** An event's own data is gone after it. */
function copyOf(data: DataTransfer): DataTransfer {
  const kept = new DataTransfer()
  for (const type of data.types) if (type !== 'Files') kept.setData(type, data.getData(type))
  for (const file of data.files) kept.items.add(file)
  return kept
}

/** Takes what is pasted away from the page, for `holdText`. */
export function keepPasted(event: ClipboardEvent): DataTransfer | undefined {
  const { clipboardData: data } = event
  if (!data) return undefined
  event.preventDefault()
  event.stopImmediatePropagation()
  return copyOf(data)
}

const isCopy = (event: Held) =>
  event instanceof KeyboardEvent && (event.ctrlKey || event.metaKey) && /^[cx]$/i.test(event.key) && !event.altKey

function holdPaste(event: ClipboardEvent): void {
  const kept = isRepeating ? undefined : keepPasted(event)
  if (kept) held.push(held.some(isCopy) ? COPIED : kept)
}

function copyAgain(command: 'copy' | 'cut'): void {
  const { activeElement: field } = document
  const {
    value = '',
    selectionStart = 0,
    selectionEnd = 0,
  } = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field : {}
  copied = new DataTransfer()
  copied.setData('text/plain', value.slice(selectionStart ?? 0, selectionEnd ?? 0) || String(getSelection()))
  // What a page has put there can't be read again: its own words are noted on their way.
  const note = (event: ClipboardEvent) => {
    const { clipboardData: data, target } = event
    const given = new DataTransfer()
    data!.setData = (type, text) => {
      copied = given
      given.setData(type, text)
      DataTransfer.prototype.setData.call(data, type, text)
    }
    // Where no letters are selected, as in a sheet, browsers tell the page, or whatever had some before.
    if (!field || field.contains(target as Node) || !event.isTrusted) return
    event.stopImmediatePropagation()
    const own = new ClipboardEvent(command, { bubbles: true, cancelable: true, composed: true })
    Object.defineProperty(own, 'clipboardData', { value: data })
    if (!field.dispatchEvent(own)) event.preventDefault()
  }
  window.addEventListener(command, note, true)
  document.execCommand(command)
  window.removeEventListener(command, note, true)
}

/** As the browser raises it for the keys. */
export function pasteEvent(clipboardData: DataTransfer): ClipboardEvent {
  const event = new ClipboardEvent('paste', { bubbles: true, cancelable: true, composed: true })
  // Firefox takes no data when it makes the event.
  Object.defineProperty(event, 'clipboardData', { value: clipboardData })
  return event
}

/** Pastes letters into a field as the browser does it by keys: its editor hears of them before. */
export function pasteInto(target: Element | null, clipboardData: DataTransfer): void {
  if (target?.dispatchEvent(pasteEvent(clipboardData)))
    document.execCommand('insertText', false, clipboardData.getData('text/plain'))
}

function holdInput(event: InputEvent): void {
  if (isRepeating || !event.isTrusted || event.inputType !== 'insertText' || !event.data) return
  event.preventDefault()
  event.stopImmediatePropagation()
  held.push(event.data)
}

const isMove = ({ type }: MouseEvent) => type.endsWith('move')

/**
 * Whoever presses something while what was typed still comes in means that to come after it: the press waits in the same
 * line, and a drag with it. While something opens, nobody has seen yet what could be pressed there.
 */
function holdPress(event: MouseEvent): void {
  // The button was released where the page doesn't hear of it.
  if (isMove(event) && !event.buttons) return void (dragged = undefined)
  const isPress = event.type === 'pointerdown'
  if (isPress) for (const [end, from] of works) if (performance.now() - from > PATIENCE) end()
  const isPressed = dragged !== undefined || held.some((before) => before instanceof MouseEvent)
  // What ends the work is pressed at once, whatever waits.
  if (giveUp && (event.target as Element).closest?.('[aria-keyshortcuts="Escape"]')) return
  // The press that began the work may still end.
  const isEarly = works.size > 0 && isPress
  const isFollowing = isPressed || isEarly || (openings - over <= texts && held.length > 0 && !isMove(event))
  // What an input method writes ends with the press.
  if (!event.isTrusted || !isFollowing || composition) return
  event.stopImmediatePropagation()
  // Without it the mouse's own events wouldn't follow.
  if (event.type !== 'pointerdown') event.preventDefault()
  held.push(event)
}

/** As browsers do, the mouse says nothing after a pointer that was taken. */
let isPointerTaken = false
/** What a press that came back was aimed at, until it is released: the browser itself knows of no drag. */
let dragged: Element | undefined
let isSelecting = false

function press(event: MouseEvent): void {
  const { type, clientX, clientY } = event
  if (isPointerTaken && type.startsWith('mouse')) return
  const Kind = event.constructor as typeof MouseEvent
  const pressed = isMove(event) && dragged ? dragged : (event.target as Element)
  // What it was aimed at may have been drawn anew.
  const target = pressed.isConnected ? pressed : document.elementFromPoint(clientX, clientY)
  const isTaken = target?.dispatchEvent(new Kind(type, event)) === false
  if (type === 'pointerdown') {
    isPointerTaken = isTaken
    dragged = target ?? undefined
  } else if (type === 'pointerup' || type === 'pointercancel') dragged = undefined
  else if (type === 'mousedown') {
    isSelecting = !isTaken && event.button === 0
    if (!isTaken) takeKeys(target, event)
  } else if (type === 'mousemove' && isSelecting && !isTaken) selectTo(event)
}

/** Selects from where the pointer was pressed. */
function selectTo({ clientX, clientY }: MouseEvent): void {
  const { activeElement } = document
  const place = (activeElement as HTMLElement | null)?.isContentEditable && textPlaceAt(clientX, clientY)
  if (place && activeElement!.contains(place[0])) getSelection()!.extend(...place)
}

/** Gives the keyboard to what was pressed, and the caret to the place in its text. */
function takeKeys(pressed: Element | null, { clientX, clientY }: MouseEvent): void {
  let element = pressed
  for (; element; element = element.parentElement) {
    if (element instanceof HTMLElement) element.focus({ preventScroll: true })
    if (document.activeElement === element) break
  }
  const { activeElement } = document
  if (!(activeElement instanceof HTMLElement)) return
  if (!element) activeElement.blur()
  const place = activeElement.isContentEditable && textPlaceAt(clientX, clientY)
  // Parts of a text may take no letters, such as the headers of pages. As after a true press, the caret stays out of them.
  if (place && activeElement.contains(place[0]) && isWritable(place[0])) getSelection()!.collapse(...place)
}

const isWritable = (node: Node): boolean =>
  !!(node instanceof HTMLElement ? node : node.parentElement)?.isContentEditable

/** Changes a text as a true key does: its editor hears of it before, and may do it in its own way. */
function edit(target: Element | null, inputType: string, command: string, data: string | null = null): void {
  const input = { inputType, data, bubbles: true, cancelable: true, composed: true }
  if (target?.dispatchEvent(new InputEvent('beforeinput', input))) document.execCommand(command, false, data ?? '')
}

const insert = (target: Element | null, data: string): void => edit(target, 'insertText', 'insertText', data)

/** What keys that move the caret do in a text whose editor leaves them to the browser. */
const CARET_MOVES: Readonly<Partial<Record<string, readonly [direction: string, unit: string]>>> = {
  ArrowLeft: ['left', 'character'],
  ArrowRight: ['right', 'character'],
  ArrowUp: ['backward', 'line'],
  ArrowDown: ['forward', 'line'],
  Home: ['backward', 'lineboundary'],
  End: ['forward', 'lineboundary'],
}

const CONTROLS = ':is(input, textarea, select, button):enabled, a[href], [tabindex]'

/** Goes from a field to the control beside it, as Tab does; all text there gives way to what is typed. */
function leaveField(field: HTMLElement, step: 1 | -1): void {
  const around = field.closest('[role="dialog"], form') ?? document.body
  const controls = [...around.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (control) => control === field || (control.tabIndex >= 0 && control.checkVisibility()),
  )
  const next = controls.at((controls.indexOf(field) + step) % controls.length)
  next?.focus()
  if (next instanceof HTMLInputElement) next.select()
}

const takesLetters = (target: Element | null): boolean =>
  target instanceof HTMLInputElement ||
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLElement && target.isContentEditable)

/** Does with a key what the browser would have done. */
async function repeat(event: Held): Promise<void> {
  if (event instanceof MouseEvent) return press(event)
  if (typeof event === 'string') {
    const { activeElement } = document
    // What a dialog's button can't take isn't meant for the text behind it either.
    const isLost = !takesLetters(activeElement) && activeElement?.closest('[data-ui-overlay]')
    return isLost ? undefined : insert(activeElement, event)
  }
  if (event === COPIED) return copied && pasteInto(document.activeElement, copied)
  if (event instanceof DataTransfer) return pasteInto(document.activeElement, event)
  if (!document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', event))) return
  // As after a true key, what this one has changed is known before its letter comes, such as where the caret is.
  await Promise.resolve()
  // The key may have opened a text, which takes its letter.
  const target = document.activeElement
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
  const { key: data, ctrlKey, metaKey } = event
  if (target instanceof HTMLButtonElement && (data === 'Enter' || data === ' ')) return target.click()
  if (isField && (ctrlKey || metaKey) && data.toLowerCase() === 'a') target.select()
  if (isField && data === 'Tab') return leaveField(target, event.shiftKey ? -1 : 1)
  // The browser itself copies and takes back after true keys only.
  const commands = { c: 'copy', x: 'cut', y: 'redo', z: event.shiftKey ? 'redo' : 'undo' }
  const command = (ctrlKey || metaKey) && !event.altKey && commands[data.toLowerCase() as keyof typeof commands]
  if (command === 'copy' || command === 'cut') return copyAgain(command)
  if (command) return void document.execCommand(command)
  if ((!isField && !(target as HTMLElement).isContentEditable) || ctrlKey || metaKey) return
  const move = CARET_MOVES[data]
  if (move) getSelection()!.modify(event.shiftKey ? 'extend' : 'move', ...move)
  else if (data === 'Backspace') edit(target, 'deleteContentBackward', 'delete')
  else if (data === 'Delete') edit(target, 'deleteContentForward', 'forwardDelete')
  else if (data === 'Enter' && target instanceof HTMLInputElement) target.form?.requestSubmit()
  else if (data === 'Enter') {
    const command = isField || event.shiftKey ? 'insertLineBreak' : 'insertParagraph'
    edit(target, command, command)
  } else if (isLetter(event)) insert(target, data)
}

/**
 * Takes out what waits, so that other keys can be pressed before it. The function that this gives types it into what has
 * the keyboard then.
 */
export function putKeysAside(): () => void {
  const kept = held
  held = []
  return () => {
    held.unshift(...kept)
    holdKeys()()
  }
}

/** What came back and opens something in its turn is still before all that waits. */
function keep(event: Held): void {
  if (isRepeating) held.unshift(event)
  else held.push(event)
}

/** Lets a key wait that has opened something by itself, or a press that follows such keys. */
export function holdKey(event: KeyboardEvent | MouseEvent): void {
  if (openings === 0) return
  if (event instanceof KeyboardEvent) {
    if (!isRepeating) return hold(event)
    event.preventDefault()
  }
  event.stopImmediatePropagation()
  keep(event)
}

/** Lets text wait that came without a key and has opened something by itself, or what was pasted earlier. */
export function holdText(text: string | DataTransfer): void {
  if (openings > 0) keep(text)
}

/**
 * What an input method has written into the text behind waits, too, if it began when something else was opening already, or
 * when keys that lead elsewhere waited: no key of it could be held. False when the text is meant for where it was written;
 * else the caller takes it out there.
 */
export function holdComposed(text: string): boolean {
  if (!isForOpening) return false
  isForOpening = false
  const release = holdKeys()
  held.push(text)
  release()
  return true
}

const isLetter = (event: Held): event is KeyboardEvent | string =>
  typeof event === 'string' ||
  (event instanceof KeyboardEvent &&
    event.key.length === 1 &&
    !event.ctrlKey &&
    !event.metaKey &&
    (!event.altKey || hasOptionKey()))

const textOf = (letter: KeyboardEvent | string) => (typeof letter === 'string' ? letter : letter.key)

/** Nothing is drawn meanwhile, so that letters only keep their order as one text; what follows another key waits. */
function giveLetters(isMeant: (event: Held) => boolean = isLetter): void {
  const { activeElement: target } = document
  // An input method that begins now would come before them.
  if (openings > over || !takesLetters(target)) return
  const end = held.findIndex((event) => !isMeant(event))
  const letters = held.splice(0, end < 0 ? held.length : end).filter(isLetter)
  if (letters.length === 0) return
  isRepeating = true
  try {
    insert(target, letters.map(textOf).join(''))
  } finally {
    isRepeating = false
  }
}

/** Signs and spaces may begin a list or a symbol. */
const isInWord = (event: Held) => isLetter(event) && /^[\p{L}\p{N}]+$/u.test(textOf(event))

let isGiving = false

/** One after the other: each key finds what the one before has done. */
async function giveBack(): Promise<void> {
  // A key that has opened something for a moment only is still on its way through the line.
  if (isGiving) return
  isGiving = true
  try {
    await giveInLine()
  } finally {
    isGiving = false
  }
  if (openings === 0) listen(false)
}

async function giveInLine(): Promise<void> {
  /** All that has waited until now counts as typed in one go, which one undo takes back. */
  const begin = performance.now()
  let isWordBegun = false
  let patience = LONGEST_REDRAWING / REDRAWING
  let isTogether = false
  while ((openings === 0 || isTogether) && (held.length > 0 || dragged)) {
    if (held.length === 0) {
      await new Promise((resolve) => setTimeout(resolve, REDRAWING))
      continue
    }
    if (composition) {
      await composition
      // What was composed comes into the text first.
      await new Promise((resolve) => setTimeout(resolve))
      continue
    }
    // A document that is drawn anew is without the keyboard for a moment.
    if (document.activeElement === document.body && !(held[0] instanceof MouseEvent) && patience-- > 0) {
      await new Promise((resolve) => setTimeout(resolve, REDRAWING))
      continue
    }
    const { timeStamp = 0 } = held[0] as Partial<Event>
    await writeAsTypedAt(Math.max(begin, timeStamp), async () => {
      const { length } = held
      // A slow machine takes its time for each step: the rest of a word comes at once.
      if (isWordBegun) giveLetters(isInWord)
      if (held.length < length) return
      const event = held.shift()!
      isWordBegun = isInWord(event)
      isRepeating = true
      try {
        await repeat(event)
      } finally {
        isRepeating = false
      }
    })
    const [next] = held
    // What a browser tells of in one go stays together: a busy page draws in between, which can take it seconds, and a text
    // that the press has opened by then would lose the keyboard to the rest of it.
    isTogether = next instanceof MouseEvent && !/^pointer(?:down|up)$/.test(next.type)
    if (isTogether) continue
    // A menu moves its focus only after each key.
    await new Promise((resolve) => setTimeout(resolve))
  }
}

const listeners = {
  keydown: hold,
  beforeinput: holdInput,
  paste: holdPaste,
  compositionstart: holdComposition,
  compositionend: endComposition,
  pointerdown: holdPress,
  pointermove: holdPress,
  pointerup: holdPress,
  pointercancel: holdPress,
  mousedown: holdPress,
  mousemove: holdPress,
  mouseup: holdPress,
  click: holdPress,
  dblclick: holdPress,
  contextmenu: holdPress,
} as const

function listen(isListening: boolean): void {
  const act = isListening ? window.addEventListener : window.removeEventListener
  for (const [type, listener] of Object.entries(listeners)) act.call(window, type, listener as EventListener, true)
}

/**
 * What is typed while something opens is meant for that, not for the document behind it: keys wait until the function that
 * this gives is called, once what opened has the keyboard, and then go there. With `false` nothing has opened: they are
 * forgotten. Escape waits, too, unless it is to end what takes so long.
 */
export function holdKeys(longest = LONGEST, onEscape?: () => void): (hasOpened?: boolean) => void {
  // The editors' commands also run where nobody types.
  if (typeof window === 'undefined') return () => {}
  if (openings++ === 0) listen(true)
  giveUp = onEscape ?? giveUp
  let isOver = false
  function release(hasOpened = true) {
    if (isOver) return
    isOver = true
    clearTimeout(timer)
    if (giveUp === onEscape) giveUp = undefined
    if (!hasOpened) {
      held = []
      // At once: the next key is already meant for something else, however long a busy page lets its timers wait.
      if (--openings === 0) listen(false)
      return
    }
    over++
    // What takes the keyboard may still select the text that it begins with, or open something in its turn.
    setTimeout(() => {
      openings--
      over--
      void giveBack()
    })
  }
  let steps = 0
  const wait = () => setTimeout(() => (++steps < STEPS ? (timer = wait()) : release()), longest / STEPS)
  let timer = wait()
  return release
}

/**
 * As `holdKeys`, for work on what is selected now: what is pressed meanwhile comes after it, too. Where that takes longer
 * than people wait, as when the browser asks them something first, the press ends the waiting.
 */
export function holdHands(): () => void {
  const release = holdKeys()
  const timer = setTimeout(() => held.some((event) => event instanceof MouseEvent) && end(), PATIENCE)
  function end() {
    clearTimeout(timer)
    works.delete(end)
    release()
  }
  works.set(end, performance.now())
  return end
}

/**
 * As `holdKeys`, for a text that opens by a press: whoever has typed by then and presses elsewhere means that to come after
 * what was typed.
 */
export function holdTyping(): ReturnType<typeof holdKeys> {
  const release = holdKeys()
  let isOver = false
  texts++
  return (hasOpened) => {
    if (!isOver) texts--
    isOver = true
    release(hasOpened)
  }
}

/** Does such work. What is typed or pressed until it has ended comes after it. */
export async function withHandsHeld<T>(work: () => Promise<T>): Promise<T> {
  // The editors' commands also run where nobody types.
  const release = typeof window === 'undefined' ? undefined : holdHands()
  try {
    return await work()
  } finally {
    release?.()
  }
}

/** So long a field may take to come, in frames. */
const LONGEST_COMING = 600

/**
 * Gives the keyboard to a field that may still be on its way, as in a panel that loads with its first use, and with it
 * what is typed until then: that would otherwise go into the document. Gives whether the field has the keyboard.
 */
export async function focusWhenThere(
  find: () => HTMLElement | null | undefined,
  isWanted: () => boolean = () => true,
  options?: FocusOptions,
): Promise<boolean> {
  const giveKeys = holdKeys()
  // Whoever closes the editor meanwhile types elsewhere.
  const editor = document.activeElement?.closest('[data-editor-shell]')
  const focus = () => {
    const field = find()
    field?.focus(options)
    if (!field || document.activeElement !== field) return false
    // Whoever comes back to a text goes on with it.
    if (field.isContentEditable) {
      getSelection()?.selectAllChildren(field)
      getSelection()?.collapseToEnd()
    }
    return true
  }
  let isThere = focus()
  const isOpen = () => editor?.isConnected !== false && isWanted()
  for (let frame = 0; frame < LONGEST_COMING && isOpen() && !isThere; frame++) {
    await new Promise(requestAnimationFrame)
    isThere = focus()
  }
  giveKeys(isThere)
  return isThere
}
