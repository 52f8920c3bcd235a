import { type NotebookPage, visibleElements } from '../model'

/** The decoded photos of a page, by their address. */
export class PagePhotos {
  private readonly loaded = new Map<string, HTMLImageElement>()
  private readonly loading = new Map<string, Promise<void>>()

  /** The photo, or nothing while it loads; then `ready` is called when it is there. */
  get(src: string, ready?: () => void): HTMLImageElement | undefined {
    const picture = this.loaded.get(src)
    if (!picture) void this.load(src).then(ready)
    return picture
  }

  async loadAll(page: NotebookPage): Promise<void> {
    await Promise.all(sourcesOf(page).map((src) => this.load(src)))
  }

  /** Forgets the photos that the page doesn't show. */
  keepOnly(page: NotebookPage): void {
    if (!this.loaded.size) return
    const used = new Set(sourcesOf(page))
    for (const src of this.loaded.keys()) if (!used.has(src)) this.loaded.delete(src)
  }

  clear(): void {
    this.loaded.clear()
  }

  private load(src: string): Promise<void> {
    if (this.loaded.has(src)) return Promise.resolve()
    let loading = this.loading.get(src)
    if (!loading) {
      const picture = new Image()
      picture.src = src
      loading = picture
        .decode()
        .then(
          () => void this.loaded.set(src, picture),
          // A broken picture leaves its place empty, as it would in a browser.
          () => undefined,
        )
        .finally(() => this.loading.delete(src))
      this.loading.set(src, loading)
    }
    return loading
  }
}

const sourcesOf = (page: NotebookPage): string[] =>
  [...(page.background ? [page.background] : []), ...visibleElements(page)].flatMap((element) =>
    element.kind === 'image' ? [element.src] : [],
  )
