import { NEW_THEME_COLORS } from '@/graphics/colour'
import { parseXmlElement } from '@/ooxml'
import { readRenderChart } from '../model'
import { renderChartNode } from '../slides'

/** Pixels for each of the page's, so that prints are sharp. */
const SCALE = 3

/** What drawings call the colours of a theme besides their own names. */
const SLOTS: Readonly<Record<string, string>> = { tx1: 'dk1', bg1: 'lt1', tx2: 'dk2', bg2: 'lt2' }

/** Any other colour that a theme of another document has is none. */
const isColor = (color: string | undefined) => /^#?[\da-f]{6}$/i.test(color ?? '')

/**
 * A chart part as a PNG picture, in an address that holds it. Nothing for a chart that can't be drawn. Without
 * `themeColors` it looks as in a new document.
 */
export async function chartPicture(
  markup: string,
  {
    width,
    height,
    themeColors = {},
  }: { readonly width: number; readonly height: number; readonly themeColors?: Readonly<Record<string, string>> },
): Promise<string | undefined> {
  const themeColor = (name: string) => {
    const slot = SLOTS[name] ?? name
    const color = [themeColors[slot], themeColors[name], NEW_THEME_COLORS[slot]].find(isColor)
    return color?.replace('#', '')
  }
  try {
    const chart = readRenderChart(parseXmlElement(markup), themeColor)
    const paper = document.createElement('div')
    paper.style.cssText = `width: ${width}px; height: ${height}px; background: #fff`
    paper.append(renderChartNode({ document }, { chart, width, height }))
    const size = `width="${width}" height="${height}"`
    const image = new Image()
    image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(
      `<svg xmlns="http://www.w3.org/2000/svg" ${size}><foreignObject width="100%" height="100%">` +
        `${new XMLSerializer().serializeToString(paper)}</foreignObject></svg>`,
    )}`
    await image.decode()
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: Math.round(width * SCALE), height: Math.round(height * SCALE) })
    canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/png')
  } catch {
    return undefined // The other forms of what was copied still say what it shows.
  }
}
