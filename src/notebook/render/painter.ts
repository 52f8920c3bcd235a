/*
 * Paints a notebook page onto a 2D canvas whose units are page points. The page colour comes
 * first, then a background photo, the ruling and the visible elements in their order. Whether a
 * page is drawn at once or in slices, the same generator does the work, so both give the same
 * picture. Strokes take their outlines from a cache of ready paths, while photos may still be
 * loading and are then skipped until a callback asks for another drawing. The text measures, font
 * names and darkness test are exported, so that SVG export and text editing agree with the canvas.
 */
import { beginsRightToLeft } from '@/text/scripts'
import {
  type Box,
  boxCenter,
  type BrushDefinition,
  type BrushPass,
  elementBounds,
  growBox,
  type ImageElement,
  type NotebookElement,
  type NotebookPage,
  type Point,
  polygonPathData,
  rectsIntersect,
  type StrokeElement,
  type TextElement,
  visibleElements,
} from '../model'
import { grainPattern } from './grain'
import { brushOf, erasureCapsulePath, strokeRenderPasses } from './outline'
import { PagePhotos } from './photos'

/**
 * The path data of a pass is parsed into Path2D once, so that drawing it again needs no parsing.
 */
interface PreparedPass extends Omit<BrushPass, 'path' | 'clip'> {
  readonly path: Path2D
  readonly clip?: Path2D
}

/**
 * The brush is kept beside the ink because the same stroke record may later resolve to another
 * brush.
 */
interface PreparedStroke {
  readonly brush: BrushDefinition
  readonly passes: readonly PreparedPass[]
  readonly weight: number
}

/**
 * Weight is an estimate: 128 for a pass and 4 for each character of its path data. A stroke of one
 * pass with 1000 characters weighs 4128, so about 12,000 of them fit.
 */
const MOST_WEIGHT = 48 * 2 ** 20
/** Milliseconds of drawing between two pauses. */
const SLICE = 5

/** Ink that was made before. Records never change, so the same record has the same ink. */
export class InkCache {
  /**
   * A Map walks its keys in order of insertion, and each hit is inserted anew, so the entry unused
   * for longest comes first.
   */
  private readonly strokes = new Map<StrokeElement, PreparedStroke>()
  private weight = 0

  passes(stroke: StrokeElement): readonly PreparedPass[] {
    const brush = brushOf(stroke)
    const known = this.strokes.get(stroke)
    if (known) {
      this.strokes.delete(stroke)
      // Brushes are compared by identity: another object means that the ink is made again.
      if (known.brush === brush) {
        this.strokes.set(stroke, known)
        return known.passes
      }
      // The entry itself has gone already; its weight must follow, or the total would drift
      // upwards and push out ink too early.
      this.weight -= known.weight
    }
    const drawn = strokeRenderPasses(stroke)
    const weight = drawn.reduce((sum, { path, clip = '' }) => sum + 128 + 4 * (path.length + clip.length), 0)
    const passes = drawn.map(({ path, clip, ...pass }) => ({
      ...pass,
      path: new Path2D(path),
      ...(clip !== undefined && { clip: new Path2D(clip) }),
    }))
    // A stroke heavier than the whole limit is handed out but not kept, since it would empty the
    // cache and still not fit.
    if (weight <= MOST_WEIGHT) {
      for (const [oldest, { weight: freed }] of this.strokes) {
        if (this.weight + weight <= MOST_WEIGHT) break
        this.strokes.delete(oldest)
        this.weight -= freed
      }
      this.strokes.set(stroke, { brush, passes, weight })
      this.weight += weight
    }
    return passes
  }
}

const boxPath = ({ x, y, width, height }: Box) => {
  const path = new Path2D()
  path.rect(x, y, width, height)
  return path
}

/** Keeps ink away from where tape lay, and where an eraser went. */
function clipInk(context: CanvasRenderingContext2D, stroke: StrokeElement): void {
  const { cutouts = [], erasures = [], width } = stroke
  if (!cutouts.length && !erasures.length) return
  // The frame has to reach beyond the ink, because each clip also cuts off what lies outside it.
  const frame = growBox(elementBounds(stroke), 3 * width)
  const leaveOut = (area: string) => {
    const path = boxPath(frame)
    path.addPath(new Path2D(area))
    // By the even-odd rule a point in the frame alone counts once and stays, while one that is in
    // the area too counts twice and drops out. Each area needs its own clip: in one shared path,
    // two overlapping areas would count three times and show ink again.
    context.clip(path, 'evenodd')
  }
  for (const corners of cutouts) leaveOut(polygonPathData(corners))
  for (const { width: across, height, points } of erasures) {
    // A single point is a capsule from the point to itself; otherwise n points give n - 1
    // capsules, one for each stretch.
    if (points.length === 1) leaveOut(erasureCapsulePath(points[0]!, points[0]!, across, height))
    for (let index = 1; index < points.length; index++) {
      leaveOut(erasureCapsulePath(points[index - 1]!, points[index]!, across, height))
    }
  }
}

/** Ink below a marker stays dark; on dark paper the marker covers as paint does. */
export const isDark = ({ color }: Pick<NotebookPage, 'color'>): boolean =>
  [1, 3, 5].every((at) => parseInt(color.slice(at, at + 2), 16) < 128)

export function drawNotebookStroke(
  context: CanvasRenderingContext2D,
  stroke: StrokeElement,
  cache: InkCache,
  page: Pick<NotebookPage, 'color'>,
): void {
  const { color, opacity, width, points, tool } = stroke
  // Clips can only shrink, so the restore at the end is what frees the next element from this
  // one's clip, opacity and blending.
  context.save()
  clipInk(context, stroke)
  context.fillStyle = context.strokeStyle = color
  if (tool === 'highlighter') {
    const [first] = points
    context.globalAlpha = opacity
    if (!isDark(page)) context.globalCompositeOperation = 'multiply'
    // A line of one point with butt ends would show nothing, so a square stands in: width 12 at
    // (50, 50) fills 44 to 56 both ways.
    if (points.length === 1) context.fillRect(first!.x - width / 2, first!.y - width / 2, width, width)
    else {
      context.lineWidth = width
      context.lineCap = 'butt'
      context.lineJoin = 'round'
      context.beginPath()
      for (const { x, y } of points) context.lineTo(x, y)
      // One stroke call for the whole line keeps the opacity even where the line crosses itself.
      context.stroke()
    }
  } else {
    for (const pass of cache.passes(stroke)) {
      if (pass.clip) {
        // The clip belongs to this pass alone and must be gone before the next one.
        context.save()
        context.clip(pass.clip)
      }
      context.globalAlpha = pass.opacity
      const ink = pass.color ?? color
      // Without grain, or when no pattern can be had, the plain colour fills the pass.
      context.fillStyle = (pass.grain && grainPattern(context, ink, pass.texture)) || ink
      context.fill(pass.path)
      if (pass.clip) context.restore()
    }
  }
  context.restore()
}

export const LINE_HEIGHT = 1.35

export const fontFamilyOf = (font = 'sans-serif') => `"${font.replaceAll(/["\\]/g, '')}", sans-serif`

export const fontOf = ({ size, font }: Pick<TextElement, 'size' | 'font'>): string =>
  `${size}px ${font ? fontFamilyOf(font) : 'sans-serif'}`

/** How far each line stands from the left edge of its text: those from right to left begin at the right one. */
export function lineInsets(text: string, widthOf: (piece: string) => number): readonly number[] {
  const lines = text.split('\n')
  // Widths are measured only if there are several lines and one of them runs from right to left.
  if (lines.length === 1 || !lines.some(beginsRightToLeft)) return lines.map(() => 0)
  const widths = lines.map((line) => widthOf(line.trimEnd()))
  const widest = Math.max(...widths)
  // With widths of 300 and 60, a second line from right to left is moved in by 240, so that both
  // end at the same right edge.
  return lines.map((line, index) => (beginsRightToLeft(line) ? widest - widths[index]! : 0))
}

export function drawNotebookText(context: CanvasRenderingContext2D, text: TextElement): void {
  context.fillStyle = text.color
  context.font = fontOf(text)
  context.textAlign = 'left'
  // Measuring uses the font of the context, which therefore has to be set before.
  const insets = lineInsets(text.text, (piece) => context.measureText(piece).width)
  for (const [index, line] of text.text.split('\n').entries()) {
    context.direction = beginsRightToLeft(line) ? 'rtl' : 'ltr'
    // Size 20 at y 50 puts the baselines at 70, 97 and so on.
    const baseline = text.y + text.size + index * text.size * LINE_HEIGHT
    context.fillText(line.trimEnd(), text.x + insets[index]!, baseline)
  }
}

/** Distance of the lines in page points: 20, doubled until they stand at least 8 pixels apart. */
export const rulingPitch = (scale: number): number => 20 * 2 ** Math.max(0, Math.ceil(Math.log2(8 / (20 * scale))))

function drawPaper(context: CanvasRenderingContext2D, page: NotebookPage, area: Box, scale: number, isWhole: boolean) {
  const { paper } = page
  if (paper === 'plain') return
  // At scale 0.1 the pitch becomes 80 points, which are 8 pixels; at scale 1 it stays 20.
  const pitch = rulingPitch(scale)
  // Below scale 1 the marks grow in page points and so keep their thickness in pixels.
  const thickness = 1 / Math.min(1, scale)
  const positions = (start: number, length: number, least: number) => {
    const all: number[] = []
    // Multiples of the pitch keep the ruling in place whatever part is drawn: from 35 with pitch
    // 20, the first is 40.
    for (let at = Math.ceil(start / pitch) * pitch; at <= start + length; at += pitch) {
      // Only a whole sheet has a margin without lines; a viewport may begin anywhere.
      if (!isWhole || at >= least) all.push(at)
    }
    return all
  }
  const rows = positions(area.y, area.height, paper === 'ruled' ? 40 : pitch)
  const columns = positions(area.x, area.width, pitch)
  context.beginPath()
  if (paper === 'dotted') {
    context.fillStyle = '#c1c9d7'
    for (const y of rows) {
      for (const x of columns) {
        // Without this move, a straight line would join each dot to the one before.
        context.moveTo(x, y)
        context.arc(x, y, 0.8 * thickness, 0, 2 * Math.PI)
      }
    }
    context.fill()
    return
  }
  context.strokeStyle = '#cdd4df'
  context.lineWidth = 0.5 * thickness
  for (const y of rows) {
    context.moveTo(area.x, y)
    context.lineTo(area.x + area.width, y)
  }
  if (paper === 'grid') {
    for (const x of columns) {
      context.moveTo(x, area.y)
      context.lineTo(x, area.y + area.height)
    }
  }
  context.stroke()
}

/**
 * The viewport decides which area gets paper, whereas the region only narrows the choice of
 * elements.
 */
export interface PageDrawing {
  /** Ids of elements to leave out. */
  readonly omitted?: ReadonlySet<string>
  /** What to draw; the whole sheet unless stated. */
  readonly viewport?: Box
  /** Pixels for a page point, which decides about lines and dots. */
  readonly scale?: number
  /** Draws only what lies in this part; the caller clips. */
  readonly region?: Box | undefined
}

/** Draws pages on canvases that are scaled to page points already. It keeps the ink it made and the photos it loaded. */
export class PagePainter {
  readonly ink = new InkCache()
  /**
   * Undefined until a colour is first asked for; null if the browser gave no context, so that it
   * isn't tried again.
   */
  private sampler: CanvasRenderingContext2D | null | undefined

  constructor(
    private readonly photoReady?: () => void,
    readonly photos = new PagePhotos(),
  ) {}

  page(context: CanvasRenderingContext2D, page: NotebookPage, drawing: PageDrawing = {}): void {
    const steps = this.steps(context, page, drawing)
    while (!steps.next().done);
  }

  /** The same in small slices, for pictures that nobody waits for. False when it was given up in between. */
  async pageInSlices(
    context: CanvasRenderingContext2D,
    page: NotebookPage,
    drawing: PageDrawing,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const steps = this.steps(context, page, drawing)
    for (;;) {
      const end = performance.now() + SLICE
      // The clock is read between elements, so one slow element can overrun its slice.
      while (performance.now() < end) if (steps.next().done) return true
      await new Promise((resolve) => setTimeout(resolve, 4))
      // This is asked only after a pause: a page done within its first slice counts as drawn, and
      // one given up leaves its canvas half painted.
      if (!isCurrent()) return false
    }
  }

  /** Pauses after each element. */
  private *steps(
    context: CanvasRenderingContext2D,
    page: NotebookPage,
    { omitted, viewport, scale = 1, region }: PageDrawing,
  ): Generator<void, void> {
    // Runs at the first step of the generator, not when it is made.
    this.photos.keepOnly(page)
    const area = viewport ?? { x: 0, y: 0, width: page.width, height: page.height }
    context.fillStyle = page.color
    context.fillRect(area.x, area.y, area.width, area.height)
    if (page.background) this.photo(context, page.background)
    drawPaper(context, page, area, scale, !viewport)
    // A region takes precedence over the viewport; with neither, no element is tested for its
    // place.
    const near = region ? growBox(region, 20) : viewport && growBox(viewport, 200)
    for (const element of visibleElements(page)) {
      if (omitted?.has(element.id) || (near && !rectsIntersect(elementBounds(element), near))) continue
      this.element(context, element, page)
      yield
    }
  }

  element(context: CanvasRenderingContext2D, element: NotebookElement, page: NotebookPage): void {
    if (element.kind === 'stroke') drawNotebookStroke(context, element, this.ink, page)
    else if (element.kind === 'image') this.photo(context, element)
    else drawNotebookText(context, element)
  }

  /** A photo that isn't there yet is drawn once it is. */
  photo(context: CanvasRenderingContext2D, image: ImageElement): void {
    const picture = this.photos.get(image.src, this.photoReady)
    if (!picture) return
    const center = boxCenter(image)
    context.save()
    context.globalAlpha = image.opacity
    // The origin moves to the centre first, so that the photo turns about its middle.
    context.translate(center.x, center.y)
    context.rotate(((image.angle ?? 0) * Math.PI) / 180)
    context.drawImage(picture, -image.width / 2, -image.height / 2, image.width, image.height)
    context.restore()
  }

  /** The photo's colour below a page point. */
  samplePhoto(image: ImageElement, point: Point): string | undefined {
    const picture = this.photos.get(image.src, this.photoReady)
    if (this.sampler === undefined) {
      const surface = document.createElement('canvas')
      surface.width = surface.height = 1
      this.sampler = surface.getContext('2d', { willReadFrequently: true })
    }
    return picture && this.sampler ? samplePhotoColour(image, picture, point, this.sampler) : undefined
  }
}

/**
 * Turns the point back about the centre, then scales it to the picture. For a 100 by 50 image at
 * the origin, turned by 90 degrees, the point (50, 65) becomes (90, 25), which is column 180 and
 * row 50 of a 200 by 100 picture.
 */
export function samplePhotoColour(
  image: ImageElement,
  picture: ImageBitmap | HTMLImageElement,
  point: Point,
  surface: CanvasRenderingContext2D,
): string | undefined {
  const center = boxCenter(image)
  const angle = (-(image.angle ?? 0) * Math.PI) / 180
  const [dx, dy] = [point.x - center.x, point.y - center.y]
  const x = dx * Math.cos(angle) - dy * Math.sin(angle) + image.width / 2
  const y = dx * Math.sin(angle) + dy * Math.cos(angle) + image.height / 2
  if (x < 0 || y < 0 || x >= image.width || y >= image.height) return undefined
  const [width, height] = [picture.width, picture.height]
  // Rounding could otherwise reach one past the last column.
  const column = Math.min(width - 1, Math.floor((x / image.width) * width))
  const row = Math.min(height - 1, Math.floor((y / image.height) * height))
  // A translucent pixel would blend with the previous sample if that were still there.
  surface.clearRect(0, 0, 1, 1)
  surface.drawImage(picture, column, row, 1, 1, 0, 0, 1, 1)
  const [red, green, blue, alpha] = surface.getImageData(0, 0, 1, 1).data
  return alpha ? colorOfChannels([red!, green!, blue!]) : undefined
}

/**
 * Expects whole numbers from 0 to 255: 255, 8, 0 gives #ff0800.
 */
export const colorOfChannels = (channels: readonly number[]): string =>
  `#${channels.map((value) => value.toString(16).padStart(2, '0')).join('')}`
