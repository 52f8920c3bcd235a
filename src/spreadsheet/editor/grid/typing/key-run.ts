/** Keys that follow one another faster than this belong together, in milliseconds. */
const PAUSE = 1500

export interface KeyRun {
  note(): void
  /** What is typed from now on is meant for what is there now. */
  end(): void
  /** Whether these keys were begun in a cell that is gone. */
  isAstray(): boolean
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
    isAstray: () => lostAt() > began,
  }
}
