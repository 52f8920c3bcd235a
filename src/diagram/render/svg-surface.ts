/*
 * Collects a page as pieces of SVG markup, in the order in which the painter calls. Shadows,
 * gradients and patterns need definitions with ids, which are pushed just ahead of the element
 * that refers to them. Groups nest through their draw callbacks, and the sum of their turns is
 * kept meanwhile, so that shadows can be turned back. Whoever uses the surface joins `markup` once
 * painting is done.
 */
import { attributeText, escapeXml10Text } from '@/ooxml'
import { formatPathData, type Matrix, parsePathData, roundLength, transformPath, type VsdxShadow } from '../model'
import { decorationLines } from './canvas-surface'
import type {
  FillPaint,
  GroupOptions,
  PageSurface,
  PathPaint,
  PlacedPicture,
  PlacedText,
  StrokePaint,
  TextStyle,
} from './surface'
import { shadowLook } from './surface'

type Attributes = Readonly<Record<string, string | number | undefined>>

/**
 * Numbers are rounded and texts escaped here, so callers of svgTag pass raw values.
 */
const written = (value: string | number) =>
  typeof value === 'number' ? String(roundLength(value)) : attributeText(value)

/**
 * An undefined attribute is left out, which is how callers skip SVG's defaults. Empty content
 * still gives a closing tag; only missing content gives a tag that closes itself.
 */
export function svgTag(name: string, attributes: Attributes, content?: string): string {
  const list = Object.entries(attributes).map(([key, value]) =>
    value === undefined ? '' : ` ${key}="${written(value)}"`,
  )
  return content === undefined ? `<${name}${list.join('')}/>` : `<${name}${list.join('')}>${content}</${name}>`
}

const matrixText = (matrix: Matrix) => `matrix(${matrix.map(roundLength).join(' ')})`
const unlessOne = (value: number | undefined) => (value === 1 ? undefined : value)

/**
 * Writes a page as SVG markup. `pictureSrc` gives the address that a picture is shown by. Where `isMeasured`, texts keep
 * their width on machines that lack their fonts: letters of another one would run into the next words.
 */
export class SvgSurface implements PageSurface {
  readonly markup: string[] = []
  private definitions = 0
  /** How far the group that is being drawn is turned, in radians: shadows fall the same way everywhere. */
  private turn = 0

  constructor(
    private readonly pictureSrc: (src: string) => string,
    private readonly isMeasured = false,
  ) {}

  group({ matrix, marks }: GroupOptions, draw: () => void): void {
    const attributes = { ...dataAttributes(marks), transform: matrix && matrixText(matrix) }
    // The closing tag is cut off, as it follows after drawing. push returns the new length: if
    // that hasn't changed after draw, the group is empty and its opening tag is taken out again.
    const start = this.markup.push(svgTag('g', attributes, '').replace('</g>', ''))
    const { turn } = this
    // The first two numbers of a turn are its cosine and sine, so a turn of 90 adds atan2(1, 0),
    // half of pi. Nested groups add up, and the saved value is put back afterwards.
    if (matrix) this.turn += Math.atan2(matrix[1], matrix[0])
    draw()
    this.turn = turn
    if (this.markup.length === start) this.markup.pop()
    else this.markup.push('</g>')
  }

  path(d: string, { fill, fillOpacity, stroke, shadow, marks }: PathPaint, place?: Matrix): void {
    // The points themselves are rewritten instead of giving the path a transform, which would
    // stretch the width of its line along with them.
    const data = place ? formatPathData(transformPath(parsePathData(d), place)) : d
    const filter = shadow && this.shadow(shadow)
    this.markup.push(
      svgTag('path', {
        ...dataAttributes(marks),
        d: data,
        fill: fill === undefined ? 'none' : this.paint(fill),
        'fill-opacity': unlessOne(fillOpacity),
        ...(stroke && strokeAttributes(stroke)),
        filter,
      }),
    )
  }

  text({ text, x, baseline, anchor, width, style, isRightToLeft }: PlacedText): void {
    // There a text's start is the side where one begins to read.
    const held = !isRightToLeft ? anchor : anchor === 'start' ? 'end' : anchor === 'end' ? 'start' : anchor
    // With isMeasured, textLength makes the viewer fit the letters into the measured width; a
    // width of 0 is left out.
    this.markup.push(
      svgTag(
        'text',
        {
          x,
          y: baseline,
          direction: isRightToLeft ? 'rtl' : undefined,
          'text-anchor': held === 'start' ? undefined : held,
          ...fontAttributes(style),
          ...(this.isMeasured && width > 0 && { textLength: width, lengthAdjust: 'spacingAndGlyphs' }),
          'xml:space': 'preserve',
        },
        escapeXml10Text(text),
      ),
    )
    // Counts from the anchor as given, not the swapped one, because it names sides and not the way
    // of reading. A text 40 wide with its middle at 100 starts at 80.
    const left = anchor === 'middle' ? x - width / 2 : anchor === 'end' ? x - width : x
    // Decorations are bars of their own, placed relative to the baseline and in the colour of the
    // text.
    for (const [top, thickness] of decorationLines(style)) {
      const { color: fill, opacity } = style
      this.markup.push(
        svgTag('rect', {
          x: left,
          y: baseline + top,
          width,
          height: thickness,
          fill,
          'fill-opacity': unlessOne(opacity),
        }),
      )
    }
  }

  image({ src, x, y, width, height, fit, opacity, shadow, marks }: PlacedPicture): void {
    // meet shows the whole picture, slice fills the box and cuts off the rest, none stretches it.
    const ratio = fit === 'contain' ? 'xMidYMid meet' : fit === 'cover' ? 'xMidYMid slice' : 'none'
    const filter = shadow && this.shadow(shadow)
    this.markup.push(
      svgTag('image', {
        ...dataAttributes(marks),
        href: this.pictureSrc(src),
        x,
        y,
        width,
        height,
        preserveAspectRatio: ratio,
        opacity: unlessOne(opacity),
        filter,
      }),
    )
  }

  /**
   * Pushes the definition at once, so it must be called before the element that uses it is pushed.
   * The count runs through the whole surface, and no id comes twice within it.
   */
  private define(markup: (id: string) => string): string {
    const id = `vsdx-${++this.definitions}`
    this.markup.push(`<defs>${markup(id)}</defs>`)
    return `url(#${id})`
  }

  private shadow(shadow: VsdxShadow): string {
    const { dx, dy, blur, color, opacity } = shadowLook(shadow)
    // Turns the offset back by the turn of the group. In a group turned by 90, an offset of 3, 0
    // becomes 0, -3, which the group turns into 3, 0 again on the page.
    const [cos, sin] = [Math.cos(-this.turn), Math.sin(-this.turn)]
    // The blur is halved because feDropShadow takes a standard deviation, while a canvas blur is
    // twice that.
    return this.define((id) =>
      svgTag(
        'filter',
        { id, x: '-50%', y: '-50%', width: '200%', height: '200%' },
        svgTag('feDropShadow', {
          dx: dx * cos - dy * sin,
          dy: dx * sin + dy * cos,
          stdDeviation: blur / 2,
          'flood-color': color,
          'flood-opacity': opacity,
        }),
      ),
    )
  }

  private paint(fill: FillPaint): string {
    if (typeof fill === 'string') return fill
    if (fill.kind === 'gradient') {
      const { x1, y1, x2, y2, stops } = fill
      const marks = stops.map(({ position, color, opacity }) =>
        svgTag('stop', { offset: position, 'stop-color': color, 'stop-opacity': unlessOne(opacity) }),
      )
      // With userSpaceOnUse the ends are coordinates like those of the path, not fractions of its
      // box.
      return this.define((id) =>
        svgTag('linearGradient', { id, gradientUnits: 'userSpaceOnUse', x1, y1, x2, y2 }, marks.join('')),
      )
    }
    const { spacing, angles, lineWidth } = fill.pattern
    const ground = svgTag('rect', {
      width: spacing,
      height: spacing,
      fill: fill.background,
      'fill-opacity': unlessOne(fill.backgroundOpacity),
    })
    const lines = angles.map((angle) => {
      // Slanting lines must meet the tile's edges one spacing apart for the tiles to join. At 45
      // degrees that takes a distance of spacing / √2: 5.66 for a spacing of 8.
      const step = angle % 90 ? spacing * Math.SQRT1_2 : spacing
      // Seven lines, each five tiles long, still cover the corners of the tile once they are
      // turned; what lies outside it is cut off.
      const d = [-3, -2, -1, 0, 1, 2, 3].map(
        (line) => `M ${-2 * spacing} ${roundLength(spacing / 2 + line * step)} H ${3 * spacing}`,
      )
      // SVG turns clockwise for positive angles, so the minus makes a line of 45 degrees rise to
      // the right.
      return svgTag('path', {
        d: d.join(' '),
        transform: `rotate(${-angle} ${spacing / 2} ${spacing / 2})`,
        fill: 'none',
        stroke: fill.color,
        'stroke-width': lineWidth,
        'stroke-opacity': unlessOne(fill.opacity),
      })
    })
    return this.define((id) =>
      svgTag(
        'pattern',
        { id, patternUnits: 'userSpaceOnUse', width: spacing, height: spacing },
        ground + lines.join(''),
      ),
    )
  }
}

/**
 * The prefix makes them data attributes, as in data-qrn-kit-vsdx-shape-id. Without marks the
 * result is empty.
 */
const dataAttributes = (marks: Readonly<Record<string, string>> = {}): Attributes =>
  Object.fromEntries(Object.entries(marks).map(([name, value]) => [`data-${name}`, value]))

function strokeAttributes({ color, width, opacity, dash, cap, join }: StrokePaint): Attributes {
  // Butt ends, mitred corners and undashed lines are SVG's defaults and are left out.
  return {
    stroke: color,
    'stroke-width': width,
    'stroke-opacity': unlessOne(opacity),
    'stroke-dasharray': dash.length ? dash.map(roundLength).join(' ') : undefined,
    'stroke-linecap': cap === 'butt' ? undefined : cap,
    'stroke-linejoin': join === 'miter' ? undefined : join,
  }
}

function fontAttributes({
  family,
  size,
  isBold,
  isItalic,
  isSmallCaps,
  stretch,
  color,
  opacity,
}: TextStyle): Attributes {
  // Underlines and strikes are missing here on purpose of layout: the text method draws
  // decorations as rectangles.
  return {
    fill: color,
    'fill-opacity': unlessOne(opacity),
    'font-family': family,
    'font-size': size,
    'font-weight': isBold ? 700 : undefined,
    'font-style': isItalic ? 'italic' : undefined,
    'font-variant': isSmallCaps ? 'small-caps' : undefined,
    'font-stretch': stretch === 'normal' ? undefined : stretch,
  }
}
