/** When the key was pressed that the page works on now, as `Date.now` counts. */
let pressed: number | undefined

function noteKey({ timeStamp }: Event): void {
  const time = Date.now() - Math.max(0, performance.now() - timeStamp)
  pressed = time
  // What the key writes comes before any timer that begins now.
  setTimeout(() => {
    if (pressed === time) pressed = undefined
  })
}
// A page may do other things between a key and the letter that it writes.
for (const type of ['keydown', 'keypress']) {
  globalThis.window?.addEventListener(type, noteKey, { capture: true, passive: true })
}

/** The time of what had to wait for its document, while that is written. */
let waited: number | undefined

/**
 * When the key was pressed that the page works on, else the present time, as `Date.now` counts. A busy page hears of keys
 * late: by its own clock, somebody who types on seems to pause, and one undo would take back half of a word.
 */
export const typedAt = (): number => waited ?? pressed ?? Date.now()

/** Writes something as if it were typed at that time, which is one of events. */
export async function writeAsTypedAt(timeStamp: number, write: () => Promise<void>): Promise<void> {
  waited = performance.timeOrigin + timeStamp
  try {
    await write()
  } finally {
    waited = undefined
  }
}

const WHOLE = /^(?:insertFrom(?:Paste|Drop|Yank)|deleteBy(?:Cut|Drag))/

/**
 * Answers before each input whether it begins an undo step: after a pause of so many milliseconds, and around what is
 * pasted, dropped or cut, which one takes back without the words that were typed just before.
 */
export function stepsAfter(longestPause: number): (input: Pick<InputEvent, 'inputType'>) => boolean {
  let last = typedAt()
  let typeBefore = ''
  return ({ inputType }) => {
    const [before, previous] = [last, typeBefore]
    last = typedAt()
    typeBefore = inputType
    // Words that are dragged leave one place and come to the other.
    if (previous === 'deleteByDrag' && inputType === 'insertFromDrop') return false
    return last - before > longestPause || WHOLE.test(inputType) || WHOLE.test(previous)
  }
}
