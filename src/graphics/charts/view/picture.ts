import { parseXmlElement } from '@/ooxml'
import { readRenderChart } from '../model'
import { renderChartNode } from '../slides'

/** Pixels for each of the page's, so that prints are sharp. */
const SCALE = 3

/** What new documents call their accents. */
const ACCENTS = ['156082', 'E97132', '196B24', '0F9ED5', 'A02B93', '4EA72E']
const accentOf = (name: string) => ACCENTS[Number(/^accent(\d)$/.exec(name)?.[1]) - 1]

/** A chart part as a PNG picture, in an address that holds it. Nothing for a chart that can't be drawn. */
export async function chartPicture(
  markup: string,
  { width, height }: { readonly width: number; readonly height: number },
): Promise<string | undefined> {
  try {
    const chart = readRenderChart(parseXmlElement(markup), accentOf)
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
