import { KernelFailure } from '@/kernels/frame'
import type { PdfFile } from './file'
import { isDict, PdfDict, PdfRef, type PdfValue } from './objects'

const mostPages = 200_000

/** Left, bottom, right, top in the page's own coordinates. */
export type Box = readonly [number, number, number, number]

export interface PdfPage {
  /** Absent for a page that is written inside of its parent. */
  readonly ref: PdfRef | undefined
  readonly dict: PdfDict
  /** The page's entries that its parents give it. */
  readonly inherited: PdfDict
}

const inheritable = ['Resources', 'MediaBox', 'CropBox', 'Rotate']

/** All pages in order. A broken tree gives the page objects in the order of the file. */
export function readPages(file: PdfFile): PdfPage[] {
  const pages: PdfPage[] = []
  const seen = new Set<number>()
  const walk = (value: PdfValue, inherited: PdfDict, depth: number) => {
    if (value instanceof PdfRef) {
      if (seen.has(value.number)) return
      seen.add(value.number)
    }
    const dict = file.get(value)
    if (!isDict(dict) || depth > 100) return
    const kids = file.get(dict.raw('Kids'))
    if (!Array.isArray(kids) || file.name(dict.raw('Type')) === 'Page') {
      if (file.name(dict.raw('Type')) === 'Pages') return
      if (pages.length >= mostPages) {
        throw new KernelFailure('LimitExceeded', `The PDF has more than ${mostPages} pages.`)
      }
      pages.push({ ref: value instanceof PdfRef ? value : undefined, dict, inherited })
      return
    }
    const passed = inheritable.some((key) => dict.has(key)) ? inherited.copy() : inherited
    for (const key of inheritable) if (dict.has(key)) passed.entries.set(key, dict.raw(key))
    for (const kid of kids as readonly PdfValue[]) walk(kid, passed, depth + 1)
  }
  walk(file.catalog.raw('Pages'), new PdfDict(), 0)
  if (pages.length === 0 && !file.isLocked) {
    for (let number = 0; number < file.size; number++) {
      const ref = new PdfRef(number)
      const dict = file.has(number) ? file.get(ref) : null
      if (isDict(dict) && file.name(dict.raw('Type')) === 'Page') pages.push({ ref, dict, inherited: new PdfDict() })
    }
  }
  return pages
}

export const pageEntry = ({ dict, inherited }: PdfPage, key: string): PdfValue =>
  dict.has(key) ? dict.raw(key) : inherited.raw(key)

/** A rectangle with its corners in order. */
export function readBox(file: PdfFile, value: PdfValue): Box | undefined {
  const numbers = file.numbers(value, 4)
  if (!numbers) return undefined
  const [a, b, c, d] = numbers as [number, number, number, number]
  return [Math.min(a, c), Math.min(b, d), Math.max(a, c), Math.max(b, d)]
}

const isEmpty = ([left, bottom, right, top]: Box) => right <= left || top <= bottom

export interface NormalizedRect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** Maps between the page's own coordinates and the page as it is shown: turned, from its top left corner. */
export class PageGeometry {
  readonly box: Box
  readonly rotation: 0 | 90 | 180 | 270
  /** As shown, in the page's own units. */
  readonly width: number
  readonly height: number
  /** Points that such a unit is long: more than one on large plans. */
  readonly unit: number

  constructor(file: PdfFile, page: PdfPage) {
    const media = readBox(file, pageEntry(page, 'MediaBox'))
    const whole: Box = media && !isEmpty(media) ? media : [0, 0, 612, 792]
    const crop = readBox(file, pageEntry(page, 'CropBox'))
    const cut: Box = crop
      ? [
          Math.max(whole[0], crop[0]),
          Math.max(whole[1], crop[1]),
          Math.min(whole[2], crop[2]),
          Math.min(whole[3], crop[3]),
        ]
      : whole
    this.box = isEmpty(cut) ? whole : cut
    const turn = (((file.number(pageEntry(page, 'Rotate')) ?? 0) % 360) + 360) % 360
    this.rotation = turn === 90 || turn === 180 || turn === 270 ? turn : 0
    const [left, bottom, right, top] = this.box
    const isUpright = this.rotation % 180 === 0
    this.width = isUpright ? right - left : top - bottom
    this.height = isUpright ? top - bottom : right - left
    const unit = file.number(page.dict.raw('UserUnit')) ?? 1
    this.unit = unit > 0 ? unit : 1
  }

  /** A point of the page, in points from the top left corner of what is shown. */
  toShown(x: number, y: number): [number, number] {
    const [left, bottom, right, top] = this.box
    switch (this.rotation) {
      case 90:
        return [y - bottom, x - left]
      case 180:
        return [right - x, y - bottom]
      case 270:
        return [top - y, right - x]
      default:
        return [x - left, top - y]
    }
  }

  toPage(shownX: number, shownY: number): [number, number] {
    const [left, bottom, right, top] = this.box
    switch (this.rotation) {
      case 90:
        return [left + shownY, bottom + shownX]
      case 180:
        return [right - shownX, bottom + shownY]
      case 270:
        return [right - shownY, top - shownX]
      default:
        return [left + shownX, top - shownY]
    }
  }

  normalize(box: Box): NormalizedRect {
    const [ax, ay] = this.toShown(box[0], box[1])
    const [bx, by] = this.toShown(box[2], box[3])
    const round = (value: number) => Math.round(value * 1e6) / 1e6
    return {
      x: round(Math.min(ax, bx) / this.width),
      y: round(Math.min(ay, by) / this.height),
      width: round(Math.abs(ax - bx) / this.width),
      height: round(Math.abs(ay - by) / this.height),
    }
  }

  /** The rectangle in the page's coordinates, cut to the page; undefined where it lies outside. */
  denormalize({ x, y, width, height }: NormalizedRect): Box | undefined {
    const clamp = (value: number) => Math.min(1, Math.max(0, value))
    const [left, top, right, bottom] = [clamp(x), clamp(y), clamp(x + width), clamp(y + height)]
    if (right <= left || bottom <= top) return undefined
    const [ax, ay] = this.toPage(left * this.width, top * this.height)
    const [bx, by] = this.toPage(right * this.width, bottom * this.height)
    const round = (value: number) => Math.round(value * 1e4) / 1e4
    return [round(Math.min(ax, bx)), round(Math.min(ay, by)), round(Math.max(ax, bx)), round(Math.max(ay, by))]
  }
}
