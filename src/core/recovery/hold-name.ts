/**
 * Takes a name for this window, so that no other one uses what it stands for at the same time. Gives the function that
 * lets it go, or nothing when another holder has it. The browser lets go by itself when the page ends.
 */
export function holdName(name: string): Promise<(() => void) | undefined> {
  // Only secure pages have locks, and browsers may refuse them in frames. One window is all that can be expected there.
  if (!globalThis.navigator?.locks) return Promise.resolve(() => {})
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(name, { ifAvailable: true }, (lock) => {
        if (!lock) return resolve(undefined)
        return new Promise<void>((release) => resolve(release))
      })
      .catch((error: unknown) =>
        error instanceof DOMException && error.name === 'SecurityError' ? resolve(() => {}) : reject(error),
      )
  })
}
