import { pictureBitmap } from '@/graphics/pictures/view'
import type { PackedPixels, PageItem, PlanPage } from '../plan'
import { packPixels, pixelsOf, type Redrawing, redrawn } from '../write/pixels'
import type { PictureAnswer, PictureRequest, PictureWork } from './picture-worker'

/** Does beside the page's own thread what takes some tenths of a second for each picture. */
export interface PicturePacker {
  /** Brings a picture into the form of a file. */
  pack(picture: Blob | ImageBitmap): Promise<PackedPixels>
  redraw(picture: Blob, redrawing: Redrawing): Promise<Blob>
  dispose(): void
}

const startWorker = () =>
  new Worker(new URL('./picture-worker.ts', import.meta.url), { type: 'module', name: 'pdf-pictures' })

export function createPicturePacker(): PicturePacker {
  /** Told nothing where no worker starts. */
  const waiting = new Map<number, (answer?: PictureAnswer) => void>()
  let worker: Worker | undefined
  let canStart = typeof Worker === 'function' && typeof OffscreenCanvas === 'function'
  let last = 0
  function ask(request: PictureWork): Promise<PictureAnswer | undefined> {
    if (!worker) {
      worker = startWorker()
      worker.onmessage = ({ data }: MessageEvent<PictureAnswer>) => {
        waiting.get(data.id)?.(data)
        waiting.delete(data.id)
      }
      worker.onerror = (event) => {
        event.preventDefault()
        canStart = false
        for (const tell of waiting.values()) tell()
        waiting.clear()
      }
    }
    return new Promise((resolve) => {
      waiting.set(++last, resolve)
      worker!.postMessage({ ...request, id: last } satisfies PictureRequest)
    })
  }
  async function done<Result>(request: PictureWork, onPage: () => Promise<Result>): Promise<Result> {
    const answer = canStart ? await ask(request) : undefined
    // A page can read what is left of a damaged picture, a worker can't.
    return answer && 'result' in answer ? (answer.result as Result) : onPage()
  }
  return {
    async pack(picture) {
      const result = await done({ picture }, async () =>
        pixelsOf(picture instanceof Blob ? await pictureBitmap(picture) : picture),
      )
      if (!(picture instanceof Blob)) picture.close()
      return result
    },
    redraw: (picture, redrawing) =>
      done({ picture, redrawing }, async () => redrawn(await pictureBitmap(picture), redrawing)),
    dispose() {
      worker?.terminate()
      for (const tell of waiting.values()) tell()
    },
  }
}

async function packCanvas(canvas: HTMLCanvasElement, packer: PicturePacker): Promise<PackedPixels> {
  if (typeof OffscreenCanvas !== 'function') return packPixels(canvas.getContext('2d', { willReadFrequently: true })!)
  return packer.pack(await createImageBitmap(canvas))
}

async function packed(items: readonly PageItem[], packer: PicturePacker): Promise<readonly PageItem[]> {
  const all: PageItem[] = []
  for (const item of items) {
    if (item.kind === 'group') all.push({ ...item, items: await packed(item.items, packer) })
    else if (item.kind === 'image' && item.canvas) {
      const { canvas, ...image } = item
      all.push({ ...image, packed: await packCanvas(canvas, packer) })
      // Browsers are slow to take back what canvases hold.
      canvas.width = canvas.height = 0
    } else all.push(item)
  }
  return all
}

const holdsCanvas = (items: readonly PageItem[]): boolean =>
  items.some((item) => (item.kind === 'group' ? holdsCanvas(item.items) : item.kind === 'image' && item.canvas))

/** What was painted for a page takes a fraction of the room once it is packed as the file will hold it. */
export const packPictures = async (page: PlanPage, packer: PicturePacker): Promise<PlanPage> =>
  holdsCanvas(page.items) ? { ...page, items: await packed(page.items, packer) } : page
