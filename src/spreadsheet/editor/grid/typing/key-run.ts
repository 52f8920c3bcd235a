/** Keys that follow one another faster than this belong together, in milliseconds. */
const PAUSE = 1500

export interface KeyRun {
  note(): void
  /** What is typed from now on is meant for what is there now. */
  end(): void
  /** Whether a key is one of those that were begun in a cell that is gone. Undo is meant for whatever has just happened. */
  isAstray(key: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey'>): boolean
}

/**
 * Whoever types into a row while others take it away goes on typing for a moment. That would go into the cell that stands
 * there now, and write over what it has.
 */
export function createKeyRun(lostAt: () => number): KeyRun {
  let [began, last] = [0, -Infinity]
  return {
    note() {
      const now = performance.now()
      if (now - last > PAUSE) began = now
      last = now
    },
    end: () => (last = -Infinity),
    isAstray: ({ key, ctrlKey, metaKey }) => lostAt() > began && !((ctrlKey || metaKey) && /^[zy]$/i.test(key)),
  }
}
