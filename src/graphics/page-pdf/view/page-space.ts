import type { Rectangle } from '../plan'

const POINTS_PER_PIXEL = 0.75

/** Turns places on the screen into places on one page, however large the page is shown. */
export class PageSpace {
  readonly width: number
  readonly height: number
  private readonly left: number
  private readonly top: number
  /** Points for each pixel of the screen. */
  readonly scale: number

  constructor(page: HTMLElement) {
    const { left, top, width, height } = page.getBoundingClientRect()
    if (!(width > 0) || !(height > 0)) {
      throw new Error('The page has no visible layout. Show the document before exporting PDF.')
    }
    this.left = left
    this.top = top
    this.scale = ((page.offsetWidth || width) / width) * POINTS_PER_PIXEL
    this.width = width * this.scale
    this.height = height * this.scale
  }

  readonly x = (left: number): number => (left - this.left) * this.scale
  readonly y = (top: number): number => (top - this.top) * this.scale

  rectangle({ left, top, width, height }: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>): Rectangle {
    return { x: this.x(left), top: this.y(top), width: width * this.scale, height: height * this.scale }
  }
}
