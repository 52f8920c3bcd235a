import { holdKey, holdKeys, holdText, keepPasted, putKeysAside } from '@/ui/base'
import { focusHome } from '@/ui/shell'

const SURFACE = '[data-document-id]'
/** Takes text, as the sheet, page or slide of an editor does. */
const TEXT_TARGET = 'textarea, [contenteditable]:not([contenteditable="false"]), [role="application"]'
const FAILED = '.qrn-kit-ui-document-open-error'
/** What has keys of its own. */
const TAKING = `${TEXT_TARGET}, input, select, :is(dialog, [data-ui-overlay]) *`
/** Has keys of its own, or opens something that has, once it is pressed. */
const CONTROL = 'button:not([role="tab"]), input, select, a[href]'
/** Over a slow line an editor takes its time: what still loads after this, in milliseconds, is waited for once more. */
const LONGEST = 60_000
/** The longest that a browser's clock can count. */
export const WHILE_IT_LOADS = 2 ** 31 - 1

const LOADING = '.qrn-kit-ui-loading-overlay, .vornix-text-stage:not(:has([role="textbox"], [role="alert"]))'

/** Unsaved work may still take the file's place: its editor asks, or is about to. */
const UNDECIDED = '[data-undecided]'
const QUESTION = '[data-ui-overlay="dialog"] [data-state="open"]'

const isLoading = (surface: Element) => !surface.childElementCount || surface.querySelector(LOADING) !== null

/**
 * Whoever makes a new document writes at once, though its editor may still be on its way: keys wait until it has the
 * keyboard, whatever is pressed meanwhile. Only what was pressed and has keys of its own gets those that follow.
 *
 * `isOpening` says whether the document is on its way as long as it isn't in the page. What this gives is for one that
 * couldn't be opened: nothing that was typed may land in the next. One that `isRestored` is empty until unsaved work takes
 * its place.
 */
export function keepEarlyTyping(isOpening: () => boolean, isRestored = false): () => void {
  const openBefore = new Set(document.querySelectorAll(SURFACE))
  const opened = () => [...document.querySelectorAll(SURFACE)].find((surface) => !openBefore.has(surface))
  /** Was there before, or was opened since, as by Ctrl+O. */
  const isOther = (surface: Element) => surface !== opened()
  const listening = new AbortController()
  let release: ReturnType<typeof holdKeys> | undefined = holdKeys(WHILE_IT_LOADS)
  let giveBack: (() => void) | undefined
  function pause() {
    if (!release) return
    giveBack = putKeysAside()
    release(false)
    release = undefined
  }
  function holdAgain() {
    release ??= holdKeys(WHILE_IT_LOADS)
    giveBack?.()
    giveBack = undefined
  }
  function give(surface: Element) {
    // Whoever has pressed something else since takes nothing of it along, and finds it here later.
    if (listening.signal.aborted || (isRestored && !release)) return
    const isEmpty = isRestored && surface.querySelector(UNDECIDED) && !document.querySelector(QUESTION)
    if (isEmpty) return void setTimeout(give, 50, surface)
    listening.abort()
    release?.()
    giveBack?.()
  }
  const onFocus = ({ target }: FocusEvent) => {
    const surface = target instanceof Element && target.matches(TEXT_TARGET) && target.closest(SURFACE)
    if (!surface) return
    // A menu that closes gives the keyboard back to the document behind it. Only who has left the new one means that.
    if (isOther(surface)) return opened()?.checkVisibility() === false ? pause() : undefined
    if (isRestored) holdAgain()
    give(surface)
  }
  const onPress = ({ target }: PointerEvent) => {
    const pressed = target instanceof Element ? target : undefined
    const surface = pressed?.closest(SURFACE)
    // There is nothing to press in a page that isn't there yet.
    if (!surface || isOther(surface) || pressed!.closest(CONTROL)) pause()
  }
  // Nobody else lets keys wait if they come as far as the document.
  const onKey = (event: KeyboardEvent) => {
    // Those of input methods come although keys wait, and so does Ctrl+O.
    if (release) return
    const surface = opened()
    const isComing = surface ? surface.checkVisibility() && !surface.querySelector(FAILED) : isOpening()
    if (!isComing || document.activeElement?.matches(TAKING)) return
    holdAgain()
    holdKey(event)
  }
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('focusin', onFocus, options)
  window.addEventListener('pointerdown', onPress, options)
  document.addEventListener('keydown', onKey, options)
  const end = () => {
    if (listening.signal.aborted) return
    const surface = opened()
    if (surface ? isLoading(surface) : isOpening()) return void setTimeout(end, LONGEST)
    listening.abort()
    release?.()
  }
  setTimeout(end, LONGEST)
  return () => {
    if (listening.signal.aborted) return
    listening.abort()
    release?.(false)
  }
}

/** Whoever types on without such a pause hasn't seen the question yet, in milliseconds. */
const PAUSE = 800

/** A key, or what was pasted. */
type Early = KeyboardEvent | DataTransfer

const isPasted = (early: Early) => early instanceof DataTransfer
const isSearch = (early: Early) =>
  early instanceof KeyboardEvent && (early.ctrlKey || early.metaKey) && /^[fh]$/i.test(early.key)
/** In a text, whose line number follows, or a workbook, whose cell follows. Elsewhere the keys do something else. */
const isGoTo = (early: Early) =>
  early instanceof KeyboardEvent &&
  (((early.ctrlKey || early.metaKey) && early.key.toLowerCase() === 'g') || early.key === 'F5')
const isSave = (early: Early | undefined) =>
  early instanceof KeyboardEvent && (early.ctrlKey || early.metaKey) && early.key.toLowerCase() === 's'
/** Whoever goes there first writes on at the end of a text. */
const isToEnd = (early: Early) =>
  early instanceof KeyboardEvent && (early.ctrlKey || early.metaKey) && !early.shiftKey && early.key === 'End'
const isBreak = (early: Early) => early instanceof KeyboardEvent && (early.key === 'Enter' || early.key === 'Tab')

const hasCells = (format: string | undefined) => format === 'xlsx' || format === 'jmp'
const isText = (format: string | undefined) => format === 'docx' || format === 'markdown' || format === 'text'

/** What of the keys that were pressed while a file opened is meant for it, and changes nothing unseen. */
function meantFor(format: string | undefined, pressed: readonly Early[]): readonly Early[] {
  if (format === 'text') return pressed
  const place = hasCells(format) ? pressed.findLastIndex(isGoTo) : -1
  if (place >= 0) {
    // Entering it fills no cell.
    const next = pressed.findIndex((early, index) => index > place && isBreak(early)) + 1 || pressed.length
    const way = pressed.slice(place, next).filter((early) => !isSave(early))
    return [...way, ...meantFor(format, pressed.slice(next))]
  }
  const keys = pressed.filter((early) => !isGoTo(early) && (isText(format) || !isToEnd(early)))
  if (isText(format)) return keys
  const search = keys.findIndex(isSearch)
  if (search >= 0) return keys.slice(search)
  // Slides and drawings take letters only once something in them is chosen, but objects at any time.
  if (format !== 'xlsx') return keys.filter((early) => isPasted(early) || isSave(early))
  // Cells may be filled: nothing is entered, as saving would do, too, and the last entry stands open.
  const begun = keys.slice(keys.findLastIndex(isBreak) + 1).filter((early) => !isSave(early))
  const first = begun.findIndex((early) => !isPasted(early))
  return first < 0 ? [] : begun.slice(first)
}

/**
 * What is written while a file opens stands at its caret once it is there, and the person has decided whether unsaved work
 * takes its place. A file may need a while, and has something to lose: only text, the way to its end, searches and saving
 * what was written wait, not other commands or ways through the document, which nobody expects any more after seconds.
 *
 * `isOpening` says whether the file is on its way as long as it isn't in the page. What this gives is for one that couldn't
 * be opened.
 */
export function keepEarlyText(isOpening: () => boolean): () => void {
  const openBefore = new Set(document.querySelectorAll(SURFACE))
  const opened = () => [...document.querySelectorAll<HTMLElement>(SURFACE)].find((one) => !openBefore.has(one))
  const isUndecided = (surface = opened()) => !!surface?.checkVisibility() && surface.querySelector(UNDECIDED) !== null
  const isComing = (surface: HTMLElement | undefined) =>
    surface ? isLoading(surface) || surface.querySelector(UNDECIDED) !== null : isOpening()
  /** Still has the keyboard though the person has gone on to the file, until something is pressed. */
  let left = document.activeElement
  const kept: Early[] = []
  let lastKey = -Infinity
  const listening = new AbortController()

  function keep(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, isTrusted, isComposing } = event
    if (!isTrusted || isComposing) return
    lastKey = event.timeStamp
    const hasBegun = kept.length > 0
    const isLetter = key.length === 1 && !ctrlKey && !metaKey && (key !== ' ' || kept.some((early) => !isToEnd(early)))
    // Elsewhere it loads the page anew.
    const isWay = isGoTo(event) && (key !== 'F5' || hasCells(opened()?.dataset.format))
    if (isLetter || isSearch(event) || isWay || isToEnd(event) || (hasBegun && (isBreak(event) || isSave(event))))
      kept.push(event)
    else if (hasBegun && key === 'Backspace') {
      const last = kept.at(-1)!
      if (!isSave(last) && !isToEnd(last)) kept.pop()
    } else return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const isWritten = (surface: HTMLElement | undefined): surface is HTMLElement =>
    !!surface?.contains(document.activeElement) && document.activeElement!.matches(TEXT_TARGET)
  /** `press` comes behind it. */
  function give({ dataset }: HTMLElement, press?: MouseEvent): void {
    listening.abort()
    const release = holdKeys()
    for (const early of meantFor(dataset.format, kept)) {
      if (early instanceof DataTransfer) holdText(early)
      else holdKey(early)
    }
    if (press) holdKey(press)
    release()
  }
  const giveKept = () => {
    const surface = opened()
    if (listening.signal.aborted || !isWritten(surface)) return
    // The keyboard may just stay there.
    if (isComing(surface)) return void setTimeout(giveKept, 50)
    give(surface)
  }
  const onFocus = () => {
    const { activeElement } = document
    const surface = activeElement?.closest(SURFACE)
    // What closes gives the keyboard back to the document behind it, where nobody means to write.
    if (left && surface && openBefore.has(surface) && !opened()) left = activeElement
    giveKept()
  }
  const onPress = (event: PointerEvent) => {
    left = null
    const surface = opened()
    const pressed = event.target instanceof Element ? event.target : undefined
    // Whoever goes on in the document works in it, and has written at the place before.
    const goesOn = !isComing(surface) || (surface?.contains(pressed!) && !isLoading(surface))
    if (kept.length > 0 && goesOn && isWritten(surface) && !pressed?.closest(QUESTION)) return give(surface, event)
    if (surface?.checkVisibility() !== false && !isComing(surface)) listening.abort()
  }
  /** Before the question itself hears of it, for which a space would be an answer. */
  const onKeyUndecided = (event: KeyboardEvent) => {
    if (!isUndecided()) return
    const isTypedOn = event.timeStamp - lastKey < PAUSE
    const isLetter = event.key.length === 1 && (event.key !== ' ' || kept.length > 0)
    if (isTypedOn || isLetter || !document.activeElement?.closest(QUESTION)) keep(event)
  }
  const onKey = (event: KeyboardEvent) => {
    const surface = opened()
    const { activeElement } = document
    // The question leaves the keyboard only once it has vanished.
    const isVanishing = kept.length > 0 && activeElement?.closest('[data-ui-overlay] [data-state="closed"]')
    const isTaken = activeElement !== left && activeElement?.matches(TAKING) === true && !isVanishing
    // What was written stays for the file while somebody looks at another one.
    if (surface?.checkVisibility() === false) return
    if (surface && kept.length > 0 && !isComing(surface)) {
      // On a busy machine this key can come before the file has what was written, or even the keyboard.
      const shell = surface.querySelector('[data-editor-shell]')
      if (isTaken) giveKept()
      else if (!shell || !focusHome(shell)) return listening.abort()
      if (listening.signal.aborted) holdKey(event)
      return
    }
    if (isTaken) return
    if (isComing(surface)) keep(event)
    else listening.abort()
  }
  const onPaste = (event: ClipboardEvent) => {
    const surface = opened()
    const { activeElement } = document
    const format = surface?.dataset.format
    // Nobody writes on past the question there, and an object would come unseen, maybe right over the one it was copied from.
    const isForQuestion = !isText(format) && format !== 'xlsx'
    const isTaken =
      activeElement !== left && activeElement?.matches(TAKING) && (isForQuestion || !activeElement.closest(QUESTION))
    if (isTaken || surface?.checkVisibility() === false || !isComing(surface)) return
    const pasted = keepPasted(event)
    if (pasted) kept.push(pasted)
  }
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('focusin', onFocus, options)
  window.addEventListener('pointerdown', onPress, options)
  window.addEventListener('keydown', onKeyUndecided, options)
  window.addEventListener('paste', onPaste, options)
  document.addEventListener('keydown', onKey, options)
  const end = () => {
    if (listening.signal.aborted) return
    if (isComing(opened())) setTimeout(end, LONGEST)
    else listening.abort()
  }
  setTimeout(end, LONGEST)
  return () => listening.abort()
}
