import type { PptxRect } from './paint'

interface Size {
  readonly width: number
  readonly height: number
}

/** What is cut off a picture, in parts of it, so that the rest covers a frame in its own proportions. */
export function coveringCrop(frame: Size, picture: Size): PptxRect {
  const [wanted, given] = [frame.width / frame.height, picture.width / picture.height]
  const side = wanted > given ? (1 - given / wanted) / 2 : (1 - wanted / given) / 2
  if (side < 1e-6) return {}
  return wanted > given ? { top: side, bottom: side } : { left: side, right: side }
}
