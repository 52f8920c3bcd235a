/**
 * Fills a region with nodes that an editor built itself. Called once with the region's element, after it is in
 * the document; what it returns is called when the region leaves.
 */
export type RegionAttach = (element: HTMLElement) => (() => void) | void

/** Regions that a component has filled, by name, so that it can empty them in the order it wants. */
export function useRegionAttachments() {
  const detachers = new Map<string, () => void>()
  return {
    attach(name: string, element: HTMLElement | null | undefined, attach: RegionAttach | undefined): void {
      const detach = element && attach?.(element)
      if (detach) detachers.set(name, detach)
    },
    cleanup(names: readonly string[]): void {
      for (const name of names) {
        const detach = detachers.get(name)
        detachers.delete(name)
        detach?.()
      }
    },
  }
}
