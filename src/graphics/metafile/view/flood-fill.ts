/*
 * Fills by rows: a seed grows into a span of free pixels, and the rows above and below give
 * further seeds. The pixels are read once at the start and the spans gathered in one path, which
 * the current brush paints at the end.
 */
import { parseRgbColor } from '../color'
import type { CommandOf } from '../command'
import { MetafileParseError } from '../parse-error'
import type { MetafileCanvasRenderer } from './renderer'

const MAX_SPANS = 1_000_000
const SURFACE = 1

/** Fills the area round a place: all of one colour, or all up to a border of that colour. */
export function fillFlood(renderer: MetafileCanvasRenderer, command: CommandOf<'flood-fill'>): void {
  const { context, width, height, paints } = renderer
  const seed = renderer.map(command.point)
  const start = { x: Math.floor(seed.x), y: Math.floor(seed.y) }
  if (start.x < 0 || start.y < 0 || start.x >= width || start.y >= height) return
  const image = renderer.readPixels({ left: 0, top: 0, right: width, bottom: height })
  if (!image) return
  const { data } = image
  const [red, green, blue] = parseRgbColor(command.color)
  const visited = new Uint8Array(width * height)
  const isFree = (x: number, y: number): boolean => {
    const index = y * width + x
    const isColor = data[index * 4] === red && data[index * 4 + 1] === green && data[index * 4 + 2] === blue
    // In SURFACE mode pixels of the given colour are free; in other modes those of any other
    // colour are. Alpha isn't compared.
    return visited[index] === 0 && isColor === (command.mode === SURFACE)
  }
  const path = new Path2D()
  const seeds = [start]
  let spans = 0
  while (seeds.length > 0) {
    const { x, y } = seeds.pop()!
    // An earlier span may have covered this seed since it was pushed.
    if (!isFree(x, y)) continue
    let left = x
    while (left > 0 && isFree(left - 1, y)) left--
    let right = left
    while (right < width && isFree(right, y)) visited[y * width + right++] = 1
    path.rect(left, y, right - left, 1)
    if (++spans > MAX_SPANS) {
      // Leaves before the fill, so nothing at all is painted.
      if (!renderer.options.strict) return
      throw new MetafileParseError('Flood fill span limit exceeded', 0, 'limit-exceeded')
    }
    for (const row of [y - 1, y + 1]) {
      if (row < 0 || row >= height) continue
      // Pushes one seed for each run of free pixels: free columns 2, 3 and 6 give seeds at 2 and
      // 6.
      for (let column = left, wasFree = false; column < right; column++) {
        const free = isFree(column, row)
        if (free && !wasFree) seeds.push({ x: column, y: row })
        wasFree = free
      }
    }
  }
  if (paints.applyBrush()) context.fill(path)
}
