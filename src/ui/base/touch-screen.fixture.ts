import { onTestFinished, vi } from 'vitest'

/**
 * Until the test ends, the page takes itself for one that is used by touch, or by no touch at all. Some of it asks only once
 * and then listens: it must hear of the end.
 */
export function takeForTouchScreen(matches = true): void {
  const ask = matchMedia.bind(window)
  const answered: MediaQueryList[] = []
  const asked = vi.spyOn(window, 'matchMedia').mockImplementation((query) => {
    const list = ask(query)
    if (!query.includes('coarse')) return list
    answered.push(list)
    return Object.defineProperty(list, 'matches', { value: matches, configurable: true })
  })
  onTestFinished(() => {
    asked.mockRestore()
    for (const list of answered) {
      Reflect.deleteProperty(list, 'matches')
      list.dispatchEvent(new Event('change'))
    }
  })
}
