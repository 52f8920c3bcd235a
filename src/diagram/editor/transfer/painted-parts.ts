/*
 * Splits one drawing element into several when its outline has paths with a fill or stroke of
 * their own, or slots that hold words. Paths are brought into the shape's box, and neighbours of
 * equal paint are gathered into one part. Each part takes the words that lie at its middle; words
 * left over become text boxes, and the shape's own text comes last. A shape with neither gives
 * undefined.
 */
import {
  type Box,
  type DrawingElement,
  formatPathData,
  type GeometryPath,
  type Matrix,
  multiply,
  parsePathData,
  parseSvgTransform,
  pathBounds,
  rotatePoint,
  transformPath,
} from '@/graphics/shapes'

const PAINTS = ['fill', 'fillOpacity', 'stroke', 'strokeOpacity', 'strokeWidth'] as const

type Paint = Pick<DrawingElement, (typeof PAINTS)[number] | 'fillGradient'>

/** As a shape of its own has it. */
const paintOf = (path: GeometryPath, shape: DrawingElement): Paint => ({
  ...Object.fromEntries(PAINTS.map((name) => [name, path[name] ?? shape[name]])),
  ...(path.noFill && { fill: 'none' }),
  ...(path.noLine && { stroke: 'none' }),
  ...(!path.noFill && path.fill === undefined && { fillGradient: shape.fillGradient }),
})

/**
 * Comparing gradients by identity is enough, as both paints take theirs from the same shape.
 */
const isSamePaint = (one: Paint, other: Paint) =>
  one.fillGradient === other.fillGradient && PAINTS.every((name) => one[name] === other[name])

/** Words in the middle of a part are its own. */
function isMeant(part: Box, words: Box): boolean {
  // A part 100 wide at 0 and words 60 wide at 20 give dx = 0 - 20 + 20 = 0: they share a middle.
  const [dx, dy] = [
    part.x - words.x + (part.width - words.width) / 2,
    part.y - words.y + (part.height - words.height) / 2,
  ]
  const hasRoom = part.width > words.width - 1 && part.height > words.height - 1
  return hasRoom && Math.abs(dx) < 1 && Math.abs(dy) < 1
}

/** Files of other editors hold no more in one outline. */
const MOST_PATHS = 64
/** Pixels. */
const THINNEST = 8
const NO_MARGINS = { left: 0, right: 0, top: 0, bottom: 0 }

/**
 * Outlines of stencils may have parts in colours of their own, and places for words in them. Other editors know one colour
 * and one text for a shape: each part becomes a shape. Nothing where the shape itself says it all.
 */
export function paintedParts(shape: DrawingElement): DrawingElement[] | undefined {
  const { geometry, text, textRuns: _runs, fillGradient: _gradient, textFormat, ...plain } = shape
  const words = (geometry?.textSlots ?? []).filter((slot) => slot.text?.trim())
  const isColoured = geometry?.paths.some(({ fill, stroke }) => fill !== undefined || stroke !== undefined)
  if (!geometry || (!isColoured && !words.length)) return undefined

  const { minX = 0, minY = 0 } = geometry
  const [wide, high] = [shape.width / (geometry.width || 1), shape.height / (geometry.height || 1)]
  // Takes outline coordinates to pixels from the shape's corner. With minX 10, width 100 and a
  // shape 200 wide, x 60 becomes 60 * 2 - 20 = 100.
  const toBox: Matrix = [wide, 0, 0, high, -minX * wide, -minY * high]
  const parts: { readonly paint: Paint; readonly paths: { readonly d: string }[] }[] = []
  for (const path of geometry.paths) {
    const place = path.transform ? multiply(toBox, parseSvgTransform(path.transform)) : toBox
    const d = formatPathData(transformPath(parsePathData(path.d), place))
    const paint = paintOf(path, shape)
    // Only the part just before is looked at: joining paths further apart would change which is
    // painted over which.
    const last = parts.at(-1)
    // Parts with words are taken singly.
    const isMore = last && last.paths.length < MOST_PATHS && !words.length && isSamePaint(last.paint, paint)
    if (isMore) last.paths.push({ d })
    else if (d) parts.push({ paint, paths: [{ d }] })
  }

  const placed = (name: string, { x, y, width, height }: Box, own: Partial<DrawingElement>): DrawingElement => {
    // The box comes as if the shape were not turned. Only its middle goes round, as plain carries
    // the rotation itself: with a 100 by 100 shape turned by half, a 20 by 20 box at 0, 0 lands at
    // 80, 80.
    const centre = { x: shape.x + x + width / 2, y: shape.y + y + height / 2 }
    const about = { x: shape.x + shape.width / 2, y: shape.y + shape.height / 2 }
    const middle = rotatePoint(centre, about, shape.rotation ?? 0)
    const box = { x: middle.x - width / 2, y: middle.y - height / 2, width, height }
    return { ...plain, textMargins: NO_MARGINS, ...box, ...own, id: `${shape.id}-${name}` }
  }
  const texts = words.map((slot) => ({
    box: { x: (slot.x - minX) * wide, y: (slot.y - minY) * high, width: slot.width * wide, height: slot.height * high },
    look: {
      text: slot.text,
      textFormat,
      textAlignment: 'center',
      verticalAlignment: 'middle',
    },
  })) satisfies readonly { box: Box; look: Partial<DrawingElement> }[]
  const drawn = parts.map(({ paint, paths }, index) => {
    const { left, top, right, bottom } = pathBounds(paths.flatMap(({ d }) => parsePathData(d)))!
    // Other editors make room for words in thin boxes.
    const isFlat = Math.min(right - left, bottom - top) < THINNEST
    const whole = { x: 0, y: 0, width: shape.width, height: shape.height }
    const box = isFlat ? whole : { x: left, y: top, width: right - left, height: bottom - top }
    const own = texts.findIndex((one) => isMeant(box, one.box))
    // Words taken out here belong to one part only. What remains in texts becomes the boxes of
    // beside, so drawn has to be worked out first.
    const [said] = own < 0 ? [] : texts.splice(own, 1)
    // Origin and size are those of the chosen box, so the paths need no shifting, flat or not.
    const outline = { minX: box.x, minY: box.y, width: box.width, height: box.height, paths }
    return placed(`part-${index + 1}`, box, { ...paint, ...said?.look, shapeType: 'rect', geometry: outline })
  })
  const bare = { shapeType: 'textBox', geometry: undefined, fill: 'none', stroke: 'none', shadow: undefined } as const
  const beside = texts.map(({ box, look }, index) => placed(`words-${index + 1}`, box, { ...bare, ...look }))
  // Spreading the shape keeps its full box and its own margins, unlike the parts.
  const own = text?.trim() ? [{ ...shape, ...bare, fillGradient: undefined, id: `${shape.id}-text` }] : []
  return [...drawn, ...beside, ...own]
}
