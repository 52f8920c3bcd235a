/*
 * Paints the items of a page plan onto a canvas, in their order, so later ones cover earlier ones.
 * The canvas is first scaled and shifted so that items can be drawn in points of the page. Groups
 * lead back into the same loop, which lets their transform, clip and blend mode hold for what they
 * contain. All items share one context and pictures are decoded asynchronously, so each item has
 * to be finished before the next one starts.
 */
import { pictureBitmap } from '@/graphics/pictures/view'
import type { GradientPaint, PageItem, PlanPage, Rectangle, TextItem } from '../plan'

/** Beyond every page, in the coordinates of any gradient. */
const FAR = 100_000
/**
 * Expects a share from 0 to 1: 0.4 gives 102, which is "66".
 */
const byte = (share: number) =>
  Math.round(share * 255)
    .toString(16)
    .padStart(2, '0')

/** What was captured of a page as a picture, or a part of it. `scale`: pixels for each point. */
export async function drawPlanPage(page: PlanPage, scale: number, part?: Rectangle): Promise<HTMLCanvasElement> {
  const { x, top, width, height } = part ?? { x: 0, top: 0, width: page.width, height: page.height }
  const canvas = document.createElement('canvas')
  // A part 0.2 points wide at scale 2 would round to no pixels at all, so it gets one.
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas is unavailable.')
  context.fillStyle = page.background ?? '#ffffff'
  // Filled before scaling, in whole pixels of the canvas, so that rounding leaves no bare edge.
  context.fillRect(0, 0, canvas.width, canvas.height)
  // Thin lines of large pictures would fall to pieces.
  context.imageSmoothingQuality = 'high'
  context.scale(scale, scale)
  // Comes after scaling, so the shift is in points: for a part at x 100, point 100 lands on pixel
  // 0.
  context.translate(-x, -top)
  await drawItems(context, page.items)
  return canvas
}

export async function drawItems(context: CanvasRenderingContext2D, items: readonly PageItem[]): Promise<void> {
  for (const item of items) {
    // Drawing an item changes transform, clip and alpha without setting them back; this pair keeps
    // that from the next item.
    context.save()
    await drawItem(context, item)
    context.restore()
  }
}

async function drawItem(context: CanvasRenderingContext2D, item: PageItem): Promise<void> {
  switch (item.kind) {
    case 'group':
      if (item.transform) context.transform(...item.transform)
      // Read after the transform, so outline and rectangle are both in the group's coordinates. If
      // a group has both, only their overlap shows.
      if (item.outline !== undefined) context.clip(new Path2D(item.outline), item.isEvenOdd ? 'evenodd' : 'nonzero')
      if (item.clip) {
        const { x, top, width, height } = item.clip
        context.beginPath()
        context.rect(x, top, width, height)
        context.clip()
      }
      if (item.blend) context.globalCompositeOperation = item.blend.toLowerCase() as GlobalCompositeOperation
      return drawItems(context, item.items)
    case 'text':
      return drawText(context, item)
    case 'rectangle':
      context.globalAlpha = item.opacity
      context.fillStyle = item.fill
      return context.fillRect(item.x, item.top, item.width, item.height)
    case 'line':
      context.globalAlpha = item.opacity
      context.strokeStyle = item.color
      context.lineWidth = item.thickness
      context.setLineDash([...(item.dashArray ?? [])])
      context.beginPath()
      context.moveTo(item.x1, item.top1)
      context.lineTo(item.x2, item.top2)
      return context.stroke()
    case 'path': {
      const path = new Path2D(item.path)
      // Set before stroking, so the matrix scales the line width and dashes too.
      context.transform(...item.transform)
      if (item.fill) {
        context.globalAlpha = item.fillOpacity
        const rule = item.isEvenOdd ? 'evenodd' : 'nonzero'
        if (typeof item.fill === 'string') {
          context.fillStyle = item.fill
          context.fill(path, rule)
        } else fillWithGradient(context, path, rule, item.fill)
      }
      if (!item.stroke) return
      context.globalAlpha = item.strokeOpacity
      context.strokeStyle = item.stroke
      context.lineWidth = item.strokeWidth
      context.lineCap = item.lineCap ?? 'butt'
      context.lineJoin = item.lineJoin ?? 'miter'
      context.setLineDash([...(item.dashArray ?? [])])
      return context.stroke(path)
    }
    case 'image': {
      context.globalAlpha = item.opacity
      // A canvas needs no decoding, and the bytes beside it may be empty.
      if (item.canvas) return context.drawImage(item.canvas, item.x, item.top, item.width, item.height)
      const blob = new Blob([item.bytes as Uint8Array<ArrayBuffer>], { type: item.mimeType })
      const image = await pictureBitmap(blob)
      context.globalAlpha = item.opacity
      context.drawImage(image, item.x, item.top, item.width, item.height)
      return image.close()
    }
  }
}

function fillWithGradient(
  context: CanvasRenderingContext2D,
  path: Path2D,
  rule: CanvasFillRule,
  { kind, coordinates, transform, stops }: GradientPaint,
): void {
  // Linear gradients have only four numbers, x and y of the start and of the end. The third and
  // fourth then sit in `r1` and `x2`, which is why these are passed as the end point.
  const [x1 = 0, y1 = 0, r1 = 0, x2 = 0, y2 = 0, r2 = 0] = coordinates
  const gradient =
    kind === 'linear'
      ? context.createLinearGradient(x1, y1, r1, x2)
      : context.createRadialGradient(x1, y1, r1, x2, y2, r2)
  for (const { offset, color, opacity } of stops) {
    // The opacity is appended as two more digits, so the colour must have six: "#ff0000" at 0.5
    // becomes "#ff000080".
    gradient.addColorStop(offset, `${color}${byte(opacity)}`)
  }
  context.save()
  // The clip must precede the transform, which is meant for the gradient alone and would otherwise
  // distort the path as well.
  context.clip(path, rule)
  context.transform(...transform)
  context.fillStyle = gradient
  context.fillRect(-FAR, -FAR, 2 * FAR, 2 * FAR)
  context.restore()
}

/** The letters are stretched to the width that they had on the screen. */
function drawText(context: CanvasRenderingContext2D, item: TextItem): void {
  const { text, x, baseline, width, fontSize, fontStyle, fontWeight, fontFamily, cssFontFamily, color, opacity } = item
  context.font = `${fontStyle} ${fontWeight} ${fontSize}px ${cssFontFamily ?? JSON.stringify(fontFamily)}`
  context.fillStyle = color
  context.globalAlpha = opacity
  // Measured in the item's font, which must be set by now; the stretching below rests on it.
  const natural = context.measureText(text).width
  context.translate(x, baseline)
  const thickness = Math.max(0.5, fontSize / 16)
  // Lines are drawn before the letters are stretched, as their lengths are already final. At font
  // size 16 this one is 1 thick and starts 1.92 below the baseline.
  if (item.underline) context.fillRect(0, fontSize * 0.12, item.underline, thickness)
  if (item.strikethrough) context.fillRect(0, -fontSize * 0.28, item.strikethrough, thickness)
  if (item.grown) {
    const { x: left, top, width: across, height } = item.grown
    const { actualBoundingBoxAscent: up, actualBoundingBoxDescent: down } = context.measureText(text)
    context.translate(left - x, top - baseline)
    context.scale(across / natural, height / (up + down))
    // The ink of the letters fills the given box: its height is `up + down`, and a baseline at
    // `up` puts its top edge on the top of the box.
    return context.fillText(text, 0, up)
  }
  // A text that measures 50 here but was 55 wide is stretched by 1.1.
  if (natural > 0 && width > 0 && !item.place) context.scale(width / natural, 1)
  if (item.outline) {
    context.strokeStyle = item.outline.color
    context.lineWidth = item.outline.width
    // Stroked first, so that the fill covers the inner half of the outline.
    context.strokeText(text, 0, 0)
  }
  if (color) context.fillText(text, 0, 0)
}
