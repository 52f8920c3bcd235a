/**
 * Takes a draft for this window, so that no other one writes it at the same time. Gives the function that lets it go, or
 * nothing when another window has it. The browser lets go by itself when the page ends.
 */
export function holdDraft(id: string): Promise<(() => void) | undefined> {
  // Only secure pages have locks. Elsewhere one window is all that can be expected.
  if (!navigator.locks) return Promise.resolve(() => {})
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(`vornhall.draft.${id}`, { ifAvailable: true }, (lock) => {
        if (!lock) return resolve(undefined)
        return new Promise<void>((release) => resolve(release))
      })
      .catch(reject)
  })
}
