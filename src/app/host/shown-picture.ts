/*
 * Draws an image onto a new canvas the way its surrounding frame shows it, scaled to the given
 * room. It waits for the frame's animations, then replays the frame's transform, its clipping and
 * the image's filter. Without a frame that has a size, or without a 2D context, the image comes
 * back at its natural size.
 */
import { previewMarks } from '@/core/host'

export interface ShownPicture {
  readonly source: CanvasImageSource
  readonly width: number
  readonly height: number
}

/**
 * Only the attribute's name is kept, so a frame matches whatever value it carries.
 */
const [frameMark] = Object.keys(previewMarks.pictureFrame)

/** A picture as it is seen: its frame cuts, turns and mirrors it, and a filter colours it. Its sides fit into the room. */
export async function shownPicture(image: HTMLImageElement, room: { width: number; height: number }) {
  const whole: ShownPicture = { source: image, width: image.naturalWidth, height: image.naturalHeight }
  const frame = image.closest<HTMLElement>(`[${frameMark}]`)
  // It may still be turning.
  await Promise.allSettled(frame?.getAnimations().map(({ finished }) => finished) ?? [])
  if (!frame?.offsetWidth || !frame.offsetHeight) return whole
  const { offsetWidth: width, offsetHeight: height } = frame
  const { a, b, c, d } = new DOMMatrix(getComputedStyle(frame).transform)
  // The box around the turned frame: at 90 degrees a and d are 0 and b and c are ±1, so 400 by 300
  // is seen as 300 by 400.
  const seen = { width: Math.abs(a) * width + Math.abs(c) * height, height: Math.abs(b) * width + Math.abs(d) * height }
  const scale = Math.min(room.width / seen.width, room.height / seen.height)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(seen.width * scale))
  canvas.height = Math.max(1, Math.round(seen.height * scale))
  const context = canvas.getContext('2d')
  if (!context) return whole
  context.setTransform(a * scale, b * scale, c * scale, d * scale, canvas.width / 2, canvas.height / 2)
  context.translate(-width / 2, -height / 2)
  context.beginPath()
  context.rect(0, 0, width, height)
  context.clip()
  context.filter = getComputedStyle(image).filter
  context.drawImage(image, image.offsetLeft, image.offsetTop, image.offsetWidth, image.offsetHeight)
  return { source: canvas, width: canvas.width, height: canvas.height } satisfies ShownPicture
}
