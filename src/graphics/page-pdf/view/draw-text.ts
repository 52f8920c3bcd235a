import type { ImageItem, TextItem } from '../plan'

/** Pixels for each point: sharp on paper. */
const DENSITY = 4

/** Draws a text as a picture, where no font that may go into a file has its letters but the device has one. */
export async function drawTextAsImage(item: TextItem): Promise<ImageItem | undefined> {
  const { text, x, baseline, width, fontSize, fontStyle, fontWeight, fontFamily, cssFontFamily, color } = item
  const [above, below, side] = [fontSize * 1.4, fontSize * 0.8, fontSize * 0.3]
  const canvas = document.createElement('canvas')
  canvas.width = Math.ceil((width + 2 * side) * DENSITY)
  canvas.height = Math.ceil((above + below) * DENSITY)
  const context = canvas.getContext('2d')
  if (!context) return undefined
  context.font = `${fontStyle} ${fontWeight} ${fontSize * DENSITY}px ${cssFontFamily ?? JSON.stringify(fontFamily)}`
  context.fillStyle = color
  const natural = context.measureText(text).width
  context.translate(side * DENSITY, above * DENSITY)
  if (natural > 0 && width > 0) context.scale((width * DENSITY) / natural, 1)
  context.textAlign = 'left'
  context.fillText(text, 0, 0)
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!blob) return undefined
  const bytes = new Uint8Array(await blob.arrayBuffer())
  const box = { x: x - side, top: baseline - above, width: canvas.width / DENSITY, height: canvas.height / DENSITY }
  return { kind: 'image', ...box, bytes, mimeType: 'image/png', opacity: item.opacity }
}
