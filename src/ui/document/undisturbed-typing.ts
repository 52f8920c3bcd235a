import { aiError, PERSON_WRITING_PAUSE, personStaysConflict } from '@/core/ai'

let lastTyped = -Infinity

/** The first letter in a cell comes as a key only, that of an input method as input only. */
function noteTyping(event: Event) {
  const isCommand = event instanceof KeyboardEvent && (event.key.length > 1 || event.ctrlKey || event.metaKey)
  if (!isCommand) lastTyped = performance.now()
}

/** Tells whether somebody types on this page, or has just paused. */
export function watchTyping(): () => boolean {
  // The page hears of it once, however many editors ask.
  for (const type of ['keydown', 'beforeinput', 'compositionupdate']) window.addEventListener(type, noteTyping, true)
  return () => performance.now() - lastTyped <= PERSON_WRITING_PAUSE
}

/**
 * A way to show places, or to insert something there, that connected applications may call: it fails while somebody types,
 * whose next letters would go to that place, or replace what is there.
 */
export function unlessSomebodyTypes<Args extends readonly unknown[], Answer>(
  show: (...args: Args) => Answer,
  done?: 'inserted',
): (...args: Args) => Answer {
  const isTyping = watchTyping()
  return (...args) => {
    if (isTyping()) throw personStaysConflict(aiError, done)
    return show(...args)
  }
}
