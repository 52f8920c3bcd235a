/** A part of a page as it's displayed: fractions of its width and height from its top left corner. */
export interface PdfBox {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A part of one of the pages. */
export interface PdfPlace {
  readonly pageNumber: number
  readonly rect: PdfBox
}

/** What is on its way onto a page, as it will stand there. */
export interface PdfPlacedPicture extends PdfPlace {
  /** Its address. */
  readonly picture: string
}

/** Where something stands that lies over the page. */
export const styleOfBox = ({ x, y, width, height }: PdfBox) => ({
  left: `${x * 100}%`,
  top: `${y * 100}%`,
  width: `${width * 100}%`,
  height: `${height * 100}%`,
})

interface Edges {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

const share = (value: number) => Math.round(Math.min(1, Math.max(0, value)) * 1e6) / 1e6

/** Keeps a box inside the page. */
export function normalizePdfBoundingBox({ x, y, width, height }: PdfBox): PdfBox {
  const [left, top, right, bottom] = [share(x), share(y), share(x + width), share(y + height)]
  return { x: left, y: top, width: share(right - left), height: share(bottom - top) }
}

export function boxOfEdges({ left, top, right, bottom }: Edges, width: number, height: number): PdfBox {
  return normalizePdfBoundingBox({
    x: Math.min(left, right) / width,
    y: Math.min(top, bottom) / height,
    width: Math.abs(right - left) / width,
    height: Math.abs(bottom - top) / height,
  })
}

/** Whether two boxes overlap, or continue one another on a line. */
function belongTogether(first: PdfBox, second: PdfBox): boolean {
  const gap = 0.002
  const isBeside = first.x <= second.x + second.width + gap && second.x <= first.x + first.width + gap
  const overlap = Math.min(first.y + first.height, second.y + second.height) - Math.max(first.y, second.y)
  return isBeside && overlap >= Math.min(first.height, second.height) / 2
}

/** Boxes that overlap become one. */
export function mergePdfRedactionRects(boxes: readonly PdfBox[]): PdfBox[] {
  const merged: PdfBox[] = []
  const sorted = boxes
    .map(normalizePdfBoundingBox)
    .filter(({ width, height }) => width > 0 && height > 0)
    .toSorted((first, second) => first.y - second.y || first.x - second.x)
  for (const box of sorted) {
    const index = merged.findIndex((other) => belongTogether(other, box))
    if (index < 0) {
      merged.push(box)
      continue
    }
    const other = merged[index]!
    const [x, y] = [Math.min(other.x, box.x), Math.min(other.y, box.y)]
    const right = Math.max(other.x + other.width, box.x + box.width)
    const bottom = Math.max(other.y + other.height, box.y + box.height)
    merged[index] = { x, y, width: right - x, height: bottom - y }
  }
  return merged.map(normalizePdfBoundingBox)
}

/** The parts of rectangles on screen that lie inside a page; slivers are left out. */
export function pdfClientRectsToBoundingBoxes(
  rectangles: Iterable<Edges>,
  page: Edges & { readonly width: number; readonly height: number },
  least = 2,
): PdfBox[] {
  if (!(page.width > 0 && page.height > 0)) return []
  const parts = [...rectangles].flatMap(({ left, top, right, bottom }) => {
    const part = {
      left: Math.max(left, page.left) - page.left,
      top: Math.max(top, page.top) - page.top,
      right: Math.min(right, page.right) - page.left,
      bottom: Math.min(bottom, page.bottom) - page.top,
    }
    const isSeen = part.right - part.left >= least && part.bottom - part.top >= least
    return isSeen ? [boxOfEdges(part, page.width, page.height)] : []
  })
  return mergePdfRedactionRects(parts)
}
