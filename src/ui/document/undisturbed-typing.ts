import { aiError, PERSON_WRITING_PAUSE, personStaysConflict } from '@/core/ai'

let lastTyped = -Infinity

/** The first letter in a cell comes as a key only, that of an input method as input only. */
function noteTyping(event: Event) {
  const isCommand = event instanceof KeyboardEvent && (event.key.length > 1 || event.ctrlKey || event.metaKey)
  if (!isCommand) lastTyped = performance.now()
}

/**
 * A way to show places that connected applications may call: it fails while somebody types, whose next letters would go
 * to the place that is shown, or replace it.
 */
export function unlessSomebodyTypes<Args extends readonly unknown[], Answer>(
  show: (...args: Args) => Answer,
): (...args: Args) => Answer {
  // The page hears of it once, however many editors ask.
  for (const type of ['keydown', 'beforeinput', 'compositionupdate']) window.addEventListener(type, noteTyping, true)
  return (...args) => {
    if (performance.now() - lastTyped <= PERSON_WRITING_PAUSE) throw personStaysConflict(aiError)
    return show(...args)
  }
}
