import { svgSource } from '@/graphics/pictures/view'
import type { ClipboardReadResult } from './clipboard-content'

const VECTOR = 'img[src^="data:image/svg+xml" i]'
const MOST_PICTURES = 100
/** On each side, in pixels. */
const LARGEST = 4096
/** Sharp enough for paper. */
const DENSITY = 3

async function draw(image: HTMLImageElement): Promise<void> {
  const source = image.getAttribute('src')!
  const drawn = new Image()
  drawn.src = await svgSource(await (await fetch(source)).blob())
  await drawn.decode()
  const size = (name: 'width' | 'height') =>
    Number.parseFloat(image.style[name] || (image.getAttribute(name) ?? '')) || undefined
  const [own, asked] = [{ width: drawn.naturalWidth || 300, height: drawn.naturalHeight || 150 }, size('width')]
  const width = asked ?? own.width
  const height = (asked && size('height')) || (width * own.height) / own.width
  const density = Math.min(DENSITY, LARGEST / width, LARGEST / height)
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: Math.ceil(width * density), height: Math.ceil(height * density) })
  canvas.getContext('2d')!.drawImage(drawn, 0, 0, canvas.width, canvas.height)
  image.src = canvas.toDataURL('image/png')
  image.setAttribute('width', String(Math.round(width)))
  image.setAttribute('height', String(Math.round(height)))
  image.style.removeProperty('width')
  image.style.removeProperty('height')
}

type Copied = Pick<ClipboardReadResult, 'html'>

export const hasVectorPictures = ({ html }: Copied): boolean => /<img\b[^>]*data:image\/svg/i.test(html)

/** What was copied, with drawn pixels for its vector pictures: not every document can hold these. */
export async function withDrawnPictures<Read extends Copied>(read: Read): Promise<Read> {
  const page = new DOMParser().parseFromString(read.html, 'text/html')
  const images = [...page.querySelectorAll<HTMLImageElement>(VECTOR)].slice(0, MOST_PICTURES)
  // One that can't be drawn is left as it is, and out by whoever can't hold it.
  await Promise.all(images.map((image) => draw(image).catch(() => undefined)))
  return { ...read, html: page.documentElement.outerHTML }
}
