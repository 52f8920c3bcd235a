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

/** Answers before each input whether somebody has paused for so many milliseconds since the one before. */
export function pausesAfter(longest: number): () => boolean {
  let last = typedAt()
  return () => {
    const before = last
    last = typedAt()
    return last - before > longest
  }
}
