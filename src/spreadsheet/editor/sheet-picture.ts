import { capturePages, drawPlanPage } from '@/graphics/page-pdf/view'

/** Pixels for each point, which is twice as sharp as a usual screen. */
const DENSITY = (96 / 72) * 2

/**
 * The top left of the open sheet as a picture, as far as cells in view have something in them. Nothing for an empty sheet.
 */
export async function sheetPicture(
  grid: HTMLElement,
): Promise<{ readonly blob: Blob; readonly widthPx: number; readonly heightPx: number } | undefined> {
  const scroller = grid.querySelector('.qrn-kit-xlsx-scroller')
  if (scroller && (scroller.scrollLeft > 0 || scroller.scrollTop > 0)) {
    scroller.scrollTo(0, 0)
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  }
  const pane = grid.querySelector<HTMLElement>('.qrn-kit-xlsx-pane:has([data-address])')
  if (!pane) return undefined
  const frame = pane.getBoundingClientRect()
  const view = grid.getBoundingClientRect()
  const cells = Array.from(pane.querySelectorAll<HTMLElement>('[data-address]')).filter((cell) => cell.textContent)
  const boxes = cells
    .map((cell) => cell.getBoundingClientRect())
    .filter(({ left, top }) => left < view.right && top < view.bottom)
  if (boxes.length === 0) return undefined
  const scale = pane.offsetWidth / frame.width || 1
  const [left, top] = [Math.max(frame.left, view.left), Math.max(frame.top, view.top)]
  const widthPx = (Math.max(...boxes.map(({ right }) => right)) - left) * scale
  const heightPx = (Math.max(...boxes.map(({ bottom }) => bottom)) - top) * scale
  // Lines of the grid help to write, and are no part of what is written.
  const hadLines = pane.classList.replace('has-grid-lines', 'had-grid-lines')
  const { pages } = await capturePages([pane], {
    leaveOut: '.qrn-kit-xlsx-overlay, .qrn-kit-xlsx-pane__line',
  }).finally(() => hadLines && pane.classList.replace('had-grid-lines', 'has-grid-lines'))
  const points = (pixels: number) => pixels * scale * 0.75
  const canvas = await drawPlanPage(pages[0]!, DENSITY, {
    x: points(left - frame.left),
    top: points(top - frame.top),
    width: widthPx * 0.75,
    height: heightPx * 0.75,
  })
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  return blob ? { blob, widthPx, heightPx } : undefined
}
