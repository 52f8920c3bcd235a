/*
 * Computes inline styles and path data for shapes, pictures, connector labels and connect buttons
 * from the geometry and formats of drawing elements. Shapes and pictures start from the same
 * positioned box with its rotation, opacity and effects, and add their own text or picture styles.
 * Labels are centred on a point instead, either that of their text box or the middle of the
 * connector's route. Undefined or omitted values leave the decision to the style sheet.
 */
import type { CSSProperties } from 'vue'
import { connectorRoutePoints, drawingmlCustomGeometrySvgPath, presetGeometry } from '@/graphics/shapes'
import type { Box, DrawingElement, Point, TextMargins } from '@/graphics/shapes'
import { fontFamily, points, TEXT_COLOR, textDecoration, writingStyle } from './text-styles'

export const FILL_COLOR = '#ffffff'
export const LINE_COLOR = '#4472c4'

const two = (value: number) => Math.round(value * 100) / 100

/** A colour that lets through what is behind it. */
export const withOpacity = (color: string, opacity: number | undefined): string =>
  opacity === undefined ? color : `color-mix(in srgb, ${color} ${Math.round(opacity * 100)}%, transparent)`

/** Shadow and glow; nothing for an element with neither. */
export function effectsFilter({ shadow, glow }: Pick<DrawingElement, 'shadow' | 'glow'>): string | undefined {
  const parts: string[] = []
  if (shadow) {
    // With the defaults the offset is 3 px at 45 degrees, so 2.12px both ways after rounding: to
    // the right and down, as y grows downwards.
    const { angle = 45, distancePx = 3, blurPx = 4, color = '#000000', opacity = 0.35 } = shadow
    const radians = (angle * Math.PI) / 180
    const offset = `${two(Math.cos(radians) * distancePx)}px ${two(Math.sin(radians) * distancePx)}px`
    parts.push(`drop-shadow(${offset} ${blurPx}px ${withOpacity(color, opacity)})`)
  }
  if (glow) {
    const { color = '#4472c4', radiusPx = 4, opacity = 0.5 } = glow
    parts.push(`drop-shadow(0 0 ${radiusPx}px ${withOpacity(color, opacity)})`)
  }
  return parts.length ? parts.join(' ') : undefined
}

/**
 * What remains after the named fields goes to effectsFilter, which picks out shadow and glow. Full
 * opacity is left unset, as any lower value makes the element a stacking context.
 */
const boxStyle = ({
  x,
  y,
  width,
  height,
  rotation,
  opacity = 1,
  zIndex,
  ...effects
}: DrawingElement): CSSProperties => ({
  left: `${x}px`,
  top: `${y}px`,
  width: `${width}px`,
  height: `${height}px`,
  transform: rotation ? `rotate(${rotation}deg)` : undefined,
  opacity: opacity === 1 ? undefined : opacity,
  filter: effectsFilter(effects),
  zIndex,
})

const padding = ({ top = 0, right = 0, bottom = 0, left = 0 }: TextMargins) =>
  `${top}px ${right}px ${bottom}px ${left}px`

/** A box is never smaller than its padding: where the margins need more than there is, they share it. */
function marginsWithin({ top = 0, right = 0, bottom = 0, left = 0 }: TextMargins, { width, height }: DrawingElement) {
  // Factors of at most 1, one for each direction: margins of 8 and 8 in a width of 10 give 10 / 16
  // = 0.625, so 5 and 5. Without margins the divisor becomes 1, which avoids dividing by zero.
  const [across, down] = [Math.min(1, width / (left + right || 1)), Math.min(1, height / (top + bottom || 1))]
  return { top: top * down, right: right * across, bottom: bottom * down, left: left * across }
}

/** Those that the style sheet gives shapes. */
const USUAL_MARGINS: TextMargins = { top: 4, right: 4, bottom: 4, left: 4 }

export function shapeBoxStyle(element: DrawingElement): CSSProperties {
  const { textFormat: format = {}, textAlignment = 'center', verticalAlignment } = element
  // Below 8 px the usual margins of 4 and 4 no longer fit. They are then written inline so that
  // they can shrink: a height of 4 leaves 2 above and 2 below. Larger shapes without margins of
  // their own get no inline padding.
  const isFlat = Math.min(element.width, element.height) < 8
  const textMargins = element.textMargins ?? (isFlat ? USUAL_MARGINS : undefined)
  return {
    ...boxStyle(element),
    fontFamily: fontFamily(format.fontFamily),
    fontSize: points(format.fontSizePt),
    fontWeight: format.bold ? 700 : 400,
    fontStyle: format.italic ? 'italic' : 'normal',
    textDecoration: textDecoration(format),
    fontVariantCaps: format.smallCaps ? 'small-caps' : 'normal',
    color: format.color || TEXT_COLOR,
    textAlign: textAlignment,
    padding: textMargins && padding(marginsWithin(textMargins, element)),
    alignContent: writingStyle(element.textDirection).style.writingMode ? 'stretch' : placeOfText(verticalAlignment),
  }
}

/**
 * With "safe", text that is too tall starts at the top edge instead of overflowing on both sides,
 * so its beginning stays visible.
 */
const placeOfText = (alignment: DrawingElement['verticalAlignment']) =>
  alignment === 'top' ? 'safe start' : alignment === 'bottom' ? 'safe end' : 'safe center'

export function imageBoxStyle(element: DrawingElement): CSSProperties {
  const { imageFit = 'fill', pictureOutline, shapeType = 'rect', width, height } = element
  // Pictures can fill other shapes than a rectangle.
  const outline = shapeType === 'rect' ? undefined : presetGeometry(shapeType, width, height)?.paths[0]
  // The rotation is taken out of the box so that the mirroring can be joined to it in one
  // transform.
  const { transform = '', ...box } = boxStyle(element)
  // Written after the rotation and therefore applied first: the picture is flipped along its own
  // axes and then turned.
  const mirror = element.flipH || element.flipV ? `scale(${element.flipH ? -1 : 1}, ${element.flipV ? -1 : 1})` : ''
  // The outline is moved inwards by half its width, so a 4 px line lies 2 px on either side of the
  // edge.
  return {
    ...box,
    transform: `${transform} ${mirror}`.trim() || undefined,
    objectFit: imageFit,
    ...(outline && { clipPath: `path('${drawingmlCustomGeometrySvgPath(outline.commands)}')` }),
    ...(pictureOutline && {
      outline: `${pictureOutline.widthPx}px solid #${pictureOutline.color}`,
      outlineOffset: `${-pictureOutline.widthPx / 2}px`,
    }),
  }
}

/** Half way along a line of several segments. */
function midpointOf(route: readonly Point[]): Point {
  const lengths = route.slice(1).map((point, i) => Math.hypot(point.x - route[i]!.x, point.y - route[i]!.y))
  // Half the length is used up segment by segment. For (0,0), (10,0), (10,30) it is 20: the first
  // segment takes 10, and the other 10 are a third of the second, which gives (10,10).
  let rest = lengths.reduce((sum, length) => sum + length, 0) / 2
  for (const [i, length] of lengths.entries()) {
    // The last segment is taken in any case, so a remainder from rounding can't run past the end.
    if (rest <= length || i === lengths.length - 1) {
      const share = length ? rest / length : 0
      const [from, to] = [route[i]!, route[i + 1]!]
      return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }
    }
    rest -= length
  }
  // Reached only by a route without segments, which has to hold at least one point.
  return route[0]!
}

export function connectorLabelStyle(element: DrawingElement): CSSProperties {
  const { textBox, textMargins, textFormat: format = {}, textAlignment, verticalAlignment, zIndex } = element
  const { style, turn } = writingStyle(element.textDirection)
  // Either way the point is the centre of the label, because the transform moves it back by half
  // its own size.
  const place = textBox ?? midpointOf(connectorRoutePoints(element))
  const rotation = (textBox?.rotation ?? 0) + turn
  const background = element.textBackground ?? textBox?.background
  const opacity = element.textBackgroundOpacity ?? textBox?.backgroundOpacity
  // A text box without a background is made transparent explicitly; a label with neither box nor
  // background settings keeps that of the style sheet.
  const hasBackground = textBox || element.textBackground !== undefined || element.textBackgroundOpacity !== undefined
  return {
    ...style,
    left: `${place.x}px`,
    top: `${place.y}px`,
    transform: `translate(-50%, -50%)${rotation ? ` rotate(${rotation}deg)` : ''}`,
    zIndex,
    ...(textBox && {
      width: `${textBox.width}px`,
      height: `${textBox.height}px`,
      minWidth: '0',
      minHeight: '0',
      maxWidth: 'none',
    }),
    ...(hasBackground && { backgroundColor: background ? withOpacity(background, opacity) : 'transparent' }),
    ...(textMargins && { padding: padding(textMargins) }),
    ...(format.fontFamily && { fontFamily: fontFamily(format.fontFamily) }),
    ...(format.fontSizePt !== undefined && { fontSize: points(format.fontSizePt) }),
    ...(format.bold && { fontWeight: 700 }),
    ...(format.italic && { fontStyle: 'italic' }),
    ...(format.smallCaps && { fontVariantCaps: 'small-caps' }),
    ...(format.color !== undefined && { color: format.color || TEXT_COLOR }),
    ...(textAlignment && { textAlign: textAlignment }),
    ...(verticalAlignment && { alignContent: placeOfText(verticalAlignment) }),
  }
}

export type QuickConnectDirection = 'up' | 'right' | 'down' | 'left'

/** The centres of the buttons around a shape; how far away they stand is the style sheet's. */
export function autoConnectButtonPosition(
  { x, y, width, height }: Box,
  direction: QuickConnectDirection,
): { readonly left: string; readonly top: string } {
  const away = 'var(--qrn-kit-ui-drawing-auto-connect-offset, 32px)'
  const above = 'var(--qrn-kit-ui-drawing-auto-connect-up-offset, 56px)'
  // The sides not moved away from the shape are centred on it.
  const [middle, centre] = [`${x + width / 2}px`, `${y + height / 2}px`]
  switch (direction) {
    case 'up':
      return { left: middle, top: `calc(${y}px - ${above})` }
    case 'right':
      return { left: `calc(${x + width}px + ${away})`, top: centre }
    case 'down':
      return { left: middle, top: `calc(${y + height}px + ${away})` }
    case 'left':
      return { left: `calc(${x}px - ${away})`, top: centre }
  }
}

/** Path data of a line whose last stretch, as long as an arrowhead, runs straight. */
export function polylinePathWithStraightEnd(points: readonly Point[], length: number): string {
  // Repeated points go first, so that every segment has a length: the division below needs one,
  // and the last segment needs a direction.
  const line = points.filter((point, i) => i === 0 || point.x !== points[i - 1]!.x || point.y !== points[i - 1]!.y)
  const write = (route: readonly Point[]) => route.map(({ x, y }, i) => `${i ? 'L' : 'M'} ${x} ${y}`).join(' ')
  // A line of two points is straight already. The negated comparison also catches a length that is
  // not a number.
  if (line.length < 3 || !(length > 0)) return write(line)
  let rest = length
  // Walks back from the end until the length is used up. For (0,0), (20,0), (20,4) and a length of
  // 10, the last segment takes 4 and the other 6 are 0.3 of the one before, so the cut is at
  // (14,0) and the path runs straight from there to (20,4).
  for (let i = line.length - 2; i >= 0; i--) {
    const [from, to] = [line[i]!, line[i + 1]!]
    const segment = Math.hypot(to.x - from.x, to.y - from.y)
    if (rest > segment && i > 0) {
      rest -= segment
      continue
    }
    // The last segment is long enough by itself, so the line stays as it is.
    if (i === line.length - 2) break
    const share = Math.min(1, rest / segment)
    const cut = { x: to.x + (from.x - to.x) * share, y: to.y + (from.y - to.y) * share }
    // At a share of 1 the cut would fall on the point that already ends the kept part, so it is
    // left out. This also covers a line shorter than the length, which becomes one stretch from
    // first to last point.
    return write([...line.slice(0, i + 1), ...(share < 1 ? [cut] : []), line.at(-1)!])
  }
  return write(line)
}
