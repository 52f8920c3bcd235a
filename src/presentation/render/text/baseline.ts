import { entryOfFont } from '@/text/fonts'
import { LINE_HEIGHT } from './fonts'

/** How far a font reaches above and below its baseline, in font sizes. */
type Reach = readonly [above: number, below: number]

const USUAL: Reach = [0.905, 0.212]

const REACHES: ReadonlyMap<string, Reach> = new Map(
  (
    [
      [USUAL, 'arial', 'liberation sans', 'arimo', 'helvetica'],
      [[0.952, 0.269], 'calibri', 'carlito', 'calibri light'],
      [[0.891, 0.216], 'times new roman', 'liberation serif', 'tinos'],
      [[0.833, 0.3], 'courier new', 'liberation mono', 'cousine'],
      [[0.9, 0.25], 'caladea'],
      [[0.928, 0.342], 'gelasio'],
      [[0.878, 0.21], 'archivo black'],
      [[1.069, 0.293], 'noto sans', 'noto serif', 'open sans'],
      [[1.16, 0.288], 'noto sans sc', 'noto sans tc', 'noto sans jp', 'noto sans kr'],
      [[1.151, 0.286], 'noto serif sc', 'noto serif tc', 'noto serif jp', 'noto serif kr'],
    ] satisfies [Reach, ...string[]][]
  ).flatMap(([reach, ...families]) => families.map((family) => [family, reach] as const)),
)

const reachOf = (fontStack: string): Reach => {
  for (const family of fontStack.split(',')) {
    const reach = entryOfFont(REACHES, family)
    if (reach) return reach
  }
  return USUAL
}

const SAMPLE_SIZE = 1000
const onDevice = new Map<string, Reach | undefined>()

/**
 * With which reach the browser sets a font of the device. Files of fonts hold several, of which each system takes
 * another: Calibri is one fifth higher under Windows than elsewhere.
 */
function reachOnDevice(family: string): Reach | undefined {
  if (typeof OffscreenCanvas === 'undefined') return undefined
  if (onDevice.has(family)) return onDevice.get(family)
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  const measure = (stack: string) => {
    context.font = `${SAMPLE_SIZE}px ${stack}`
    return context.measureText('Quay 17, mill')
  }
  const isInstalled = ['monospace', 'serif'].every(
    (other) => measure(`${family}, ${other}`).width !== measure(other).width,
  )
  const { fontBoundingBoxAscent: above, fontBoundingBoxDescent: below } = measure(family)
  const reach: Reach | undefined = isInstalled && above > 0 ? [above / SAMPLE_SIZE, below / SAMPLE_SIZE] : undefined
  onDevice.set(family, reach)
  return reach
}

export interface LineOfText {
  /** CSS families of its letters. */
  readonly fontStack: string
  /** Pixels. */
  readonly fontSize: number
  readonly lineHeight: number
}

/**
 * How far text must be moved down in its line, in pixels, to stand where the usual program sets it. Measured on the
 * papers of that program: the font decides how a line is parted at the baseline, closer lines lose height above it
 * only, and at least three quarters of any line are above it.
 */
export function baselineShift({ fontStack, fontSize, lineHeight }: LineOfText): number {
  const [above, below] = reachOf(fontStack)
  const single = LINE_HEIGHT * fontSize
  const ofFont = (single * above) / (above + below) - Math.max(0, single - lineHeight)
  const wanted = Math.max(ofFont, 0.75 * lineHeight)
  // Browsers round both reaches, and what is left above them, to whole pixels.
  const [top, bottom] = (reachOnDevice(fontStack.split(',')[0]!) ?? [above, below]).map((reach) =>
    Math.round(reach * fontSize),
  ) as [number, number]
  return wanted - (top + Math.floor((lineHeight - top - bottom) / 2))
}
