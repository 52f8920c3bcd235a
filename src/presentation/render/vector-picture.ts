/*
 * Turns a part of the page into an image, and an image into canvas pixels. Pictures are first
 * replaced by data URLs, then the markup and its styles are wrapped in an SVG that the browser
 * loads as an image of its own.
 */
import { fontsDrawn } from '@/graphics/pictures/view'
import slideStyles from './slide.css?inline'

/**
 * Draws a part of the page as a picture that needs nothing from outside. The copy may hold pictures of the page; fonts
 * must be among the styles, since pictures don't see those of the page.
 */
export async function pictureOf(
  content: HTMLElement | SVGElement,
  { width, height }: { readonly width: number; readonly height: number },
  styles = '',
): Promise<HTMLImageElement> {
  // Changes the content itself, so callers pass a copy, and must be done before the markup is
  // written out.
  await inlinePictures(content)
  const markup = new XMLSerializer().serializeToString(content)
  // The styles go into XML as text. The ampersand comes first, or the one in &lt; would be escaped
  // again.
  const css = `${styles}\n${slideStyles}`.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">` +
    `<foreignObject width="100%" height="100%"><div xmlns="http://www.w3.org/1999/xhtml"><style>${css}</style>${markup}</div></foreignObject></svg>`
  const image = new Image()
  // Encoding is needed because a bare # would end the data URL.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
  await image.decode()
  if (styles.includes('@font-face')) await fontsDrawn(image)
  return image
}

/** Pixels of a picture, drawn `scale` times as large. */
export function canvasOf(image: HTMLImageElement, width: number, height: number, scale: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  // Rounded, but at least 1 pixel, since a canvas without a side can't be read as a picture.
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas is unavailable')
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas
}

async function inlinePictures(root: HTMLElement | SVGElement): Promise<void> {
  // Holds promises rather than results, so pictures that share a URL also share one request while
  // it is still running.
  const known = new Map<string, Promise<string>>()
  const inline = (url: string) => {
    let loading = known.get(url)
    if (!loading) known.set(url, (loading = dataUrlOf(url)))
    return loading
  }
  const images = [...root.querySelectorAll('img')].map(async (image) => {
    if (!image.src.startsWith('data:')) image.src = await inline(image.src)
  })
  // The root is added by hand, as querySelectorAll finds descendants only.
  const nodes = [root, ...root.querySelectorAll<HTMLElement>('[style*="url("]')]
  const painted = nodes.map(async (node) => {
    const { backgroundImage } = node.style
    const url = /url\("(blob:[^"]+|https?:[^"]+)"\)/.exec(backgroundImage)?.[1]
    if (url) node.style.backgroundImage = backgroundImage.replace(url, await inline(url))
  })
  // One picture that fails to load makes the whole call fail, instead of leaving a gap.
  await Promise.all([...images, ...painted])
}

async function dataUrlOf(url: string): Promise<string> {
  const response = await fetch(url)
  // A fetch doesn't reject on HTTP errors, so an error page would otherwise be embedded as a
  // picture.
  if (!response.ok) throw new Error(`A picture of the slide can’t be read: HTTP ${response.status}.`)
  const blob = await response.blob()
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(reader.result as string))
    reader.addEventListener('error', () => reject(reader.error ?? new Error('A picture of the slide can’t be read.')))
    reader.readAsDataURL(blob)
  })
}
