import type { PageItem, PlanPage } from '../plan'

async function packed(items: readonly PageItem[]): Promise<readonly PageItem[]> {
  const { packPixels } = await import('../write/pictures')
  const all: PageItem[] = []
  for (const item of items) {
    if (item.kind === 'group') all.push({ ...item, items: await packed(item.items) })
    else if (item.kind === 'image' && item.canvas) {
      const { canvas, ...image } = item
      all.push({ ...image, packed: await packPixels(canvas.getContext('2d', { willReadFrequently: true })!) })
      // Browsers are slow to take back what canvases hold.
      canvas.width = canvas.height = 0
    } else all.push(item)
  }
  return all
}

const holdsCanvas = (items: readonly PageItem[]): boolean =>
  items.some((item) => (item.kind === 'group' ? holdsCanvas(item.items) : item.kind === 'image' && item.canvas))

/** What was painted for a page takes a fraction of the room once it is packed as the file will hold it. */
export const packPictures = async (page: PlanPage): Promise<PlanPage> =>
  holdsCanvas(page.items) ? { ...page, items: await packed(page.items) } : page
