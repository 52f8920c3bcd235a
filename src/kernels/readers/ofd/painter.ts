/*
 * Turns the object elements of a container into SVG markup and, on the same walk, collects text
 * runs and clickable regions. Painter.draw goes through the elements, and drawObject builds a
 * Frame with the matrices of one object and hands it to the method for its kind. Page blocks and
 * composites lead back to draw one level deeper. Those methods may still change the frame's clip
 * and matrix, so the surrounding element is written only after they return. Clips, masks, pictures
 * and what paints need gather in one shared map, so definitions has to be read after the drawing
 * is done.
 */
import { attributeText, escapeXml10Text } from '@/ooxml'
import type { FontProgram } from '@/text/glyphs'
import { actionsByRegion, type OfdAction } from './actions'
import type { Colours } from './colours'
import {
  type Box,
  boxAround,
  boxOf,
  identity,
  type Matrix,
  matrixOf,
  moved,
  scaleOf,
  short,
  transformOf,
  within,
} from './geometry'
import {
  attribute,
  booleanOf,
  child,
  children,
  elementsOf,
  numberOf,
  numbersOf,
  type OfdElement,
  ownText,
} from './markup'
import { type Paint, readPaint } from './paint'
import { readPathData } from './path-data'
import { type TextRun, textRun } from './reading'
import type { Resources } from './resources'
import { layOutText, type PlacedGlyph } from './text-layout'

/**
 * Region and transform belong together: the region counts from the corner of the object's box, and
 * the object's CTM isn't part of the transform.
 */
export interface Hotspot {
  /** SVG path data. */
  readonly region: string
  /** From the region to millimetres of the page. */
  readonly transform: Matrix
  readonly actions: readonly OfdAction[]
}

/** What holds for the objects of a layer, a unit or an annotation. */
export interface Scope {
  /**
   * Looked up by id for fonts, pictures, drawing parameters and composite units.
   */
  readonly resources: Resources
  readonly colours: Colours
  /** The layer's drawing parameters, for what the objects leave open. */
  readonly parameters: readonly OfdElement[]
  /** False for watermarks, which nobody reads as text. */
  readonly isRead: boolean
  /**
   * Grows by one for a page block, a composite or the cell of a pattern; draw stops when it passes
   * the limit.
   */
  readonly depth: number
}

export interface PainterOptions {
  /** Begins the ids of shared elements. */
  readonly prefix: string
  /** False where only texts and what can be clicked are wanted. */
  readonly isDrawn: boolean
  /** Millimetres of one device pixel: no line is thinner. */
  readonly pixel: number
  /**
   * Prefers the picture that an image names as its Substitution; the image's own resource is still
   * used when that one can't be had.
   */
  readonly useSubstitutions: boolean
  /**
   * Called for a visible object of a known kind before any work is done on it. An error with the
   * code LimitExceeded thrown here ends the whole drawing, because draw passes it on.
   */
  countObject(): void
  /**
   * Called at every occurrence, so the same code can arrive many times for one document.
   */
  report(code: string, message: string): void
}

/**
 * Depth 24 is still drawn, 25 gives nothing. Without the limit a composite that contains itself
 * would recurse until the stack is full.
 */
const deepest = 24

/**
 * Other names find nothing here, so the attribute is left out and SVG's own default, a butt cap,
 * applies.
 */
const caps: Readonly<Record<string, string>> = { Round: 'round', Square: 'square' }
const joins: Readonly<Record<string, string>> = { Round: 'round', Bevel: 'bevel' }

/** Draws objects as SVG, and notes what they say and what can be clicked. */
export class Painter {
  /**
   * In drawing order, not in reading order, and filled even when nothing is drawn.
   */
  readonly runs: TextRun[] = []
  readonly hotspots: Hotspot[] = []
  /**
   * Markup by id. An empty string marks an element that is still being made.
   */
  private readonly shared = new Map<string, string>()

  constructor(private readonly options: PainterOptions) {}

  get isDrawn(): boolean {
    return this.options.isDrawn
  }

  /** Elements that others refer to. */
  get definitions(): string {
    return this.shared.size ? `<defs>${[...this.shared.values()].join('')}</defs>` : ''
  }

  /** All objects of a container, which lies on the page as `place` says. */
  draw(container: OfdElement, place: Matrix, scope: Scope): string {
    if (scope.depth > deepest) return ''
    let markup = ''
    for (const element of elementsOf(container)) {
      // One broken object costs only its own markup. Runs and hotspots that it had added before
      // the error stay.
      try {
        markup += this.drawObject(element, place, scope)
      } catch (error) {
        if ((error as { code?: string }).code === 'LimitExceeded') throw error
        this.options.report('damaged-object', 'A damaged object of this document is left out.')
      }
    }
    return markup
  }

  /** Objects within a box that cuts off what lies outside. */
  drawInside(container: OfdElement, box: Box, place: Matrix, scope: Scope): string {
    // The corner is used twice: within the place, so that runs and hotspots land right on the
    // page, and on the group, so that the markup does.
    const corner = moved(box.x, box.y)
    const content = this.draw(container, within(place, corner), scope)
    // The clip starts at 0 0 because it is read in the group's space, which is already moved to
    // the corner. A box without width or height gets no clip, as an empty one would hide
    // everything.
    const clip = box.width && box.height ? ` clip-path="url(#${this.boxClip(box.width, box.height, 0)})"` : ''
    return content && `<g${transformOf(corner)}${clip}>${content}</g>`
  }

  /** Keeps an element under a name and gives its id. */
  define(make: (id: string) => string, name = `d${this.shared.size}`): string {
    // The map never shrinks, so a default name made from its size isn't given twice. The empty
    // entry set below raises the size before make runs: while d3 is being made, an element defined
    // inside it becomes d4.
    const id = this.options.prefix + name
    // A known id isn't made again, so a caller that passes a name must derive it from everything
    // that shapes the content.
    if (!this.shared.has(id)) {
      // Holds the place while the element defines others.
      this.shared.set(id, '')
      this.shared.set(id, make(id))
    }
    return id
  }

  private drawObject(element: OfdElement, place: Matrix, scope: Scope): string {
    // These closures use frame before it is declared, which works because none of them runs until
    // it has been set.
    const draw = {
      PathObject: () => this.path(element, frame),
      TextObject: () => this.text(element, frame),
      ImageObject: () => this.image(element, frame),
      CompositeObject: () => this.composite(element, frame),
      PageBlock: () => this.draw(element, frame.full, { ...scope, depth: scope.depth + 1 }),
    }[element.local]
    // Unknown kinds and hidden objects end here, before they are counted, and so leave no text or
    // hotspot either.
    if (!draw || !booleanOf(attribute(element, 'Visible'), true)) return ''
    this.options.countObject()
    const boundary = boxOf(attribute(element, 'Boundary'))
    const corner = moved(boundary?.x ?? 0, boundary?.y ?? 0)
    const matrix = matrixOf(attribute(element, 'CTM')) ?? identity
    // Read from the inside out: the object's units go through its CTM, then to the corner of its
    // box, then through the container's place.
    const frame: Frame = { boundary, corner, matrix, full: within(place, within(corner, matrix)), scope, clip: '' }
    // Has to come before the early return below, so that paths and images can be clicked even when
    // nothing is drawn.
    this.findHotspots(element, boundary, within(place, corner))
    if (this.isDrawn) frame.clip = this.objectClip(element, matrix, scope)
    else if (element.local === 'PathObject' || element.local === 'ImageObject') return ''
    // May set frame.clip and replace frame.matrix, so neither is used for the markup before this
    // call.
    const content = draw()
    if (!content) return ''
    // Alpha runs from 0 to 255: 51 becomes an opacity of 0.2, negative values count as 0, and 255
    // or more writes no attribute.
    const alpha = numberOf(attribute(element, 'Alpha'))
    const opacity = alpha !== undefined && alpha < 255 ? ` opacity="${short(Math.max(0, alpha) / 255)}"` : ''
    const clip = frame.clip && ` clip-path="url(#${frame.clip})"`
    // The clip is given in the space of the box, so it sits on a group that has only the corner;
    // the object's matrix follows on a group inside.
    if (clip) return `<g${transformOf(corner)}${clip}${opacity}><g${transformOf(frame.matrix)}>${content}</g></g>`
    const transform = transformOf(within(corner, frame.matrix))
    if (content.startsWith('<path ') && content.indexOf('<', 1) < 0)
      return `<path${transform}${opacity} ${content.slice(6)}`
    return `<g${transform}${opacity}>${content}</g>`
  }

  private findHotspots(element: OfdElement, boundary: Box | undefined, transform: Matrix): void {
    if (!child(element, 'Actions')) return
    for (const [region, actions] of actionsByRegion(element)) {
      // An empty region stands for the whole box: 20 by 5 gives M0 0H20V5H0Z. With neither region
      // nor box there is nothing to click.
      const own = region || (boundary && `M0 0H${short(boundary.width)}V${short(boundary.height)}H0Z`)
      if (own) this.hotspots.push({ region: own, transform, actions })
    }
  }

  /** The areas of one clip are united; several clips cut one another. */
  private objectClip(element: OfdElement, matrix: Matrix, scope: Scope): string {
    const clips = child(element, 'Clips')
    // Decides whether the object's CTM also applies to the clip areas. If not, they are measured
    // in the box directly.
    const isMoved = booleanOf(attribute(clips, 'TransFlag'), true)
    let inner = ''
    for (const clip of children(clips, 'Clip')) {
      const areas = children(clip, 'Area').map((area) => {
        const own = within(isMoved ? matrix : identity, matrixOf(attribute(area, 'CTM')) ?? identity)
        return elementsOf(area)
          .map((shape) => this.clipShape(shape, own, scope))
          .join('')
      })
      const outer = inner && ` clip-path="url(#${inner})"`
      // Each clipPath is itself cut by the one before it, so the last id carries them all. With
      // two clips, the second refers to the first and only the second is returned; without clips
      // the result is an empty string.
      inner = this.define((id) => `<clipPath id="${id}"${outer}>${areas.join('')}</clipPath>`)
    }
    return inner
  }

  private clipShape(shape: OfdElement, area: Matrix, scope: Scope): string {
    const { x = 0, y = 0 } = boxOf(attribute(shape, 'Boundary')) ?? {}
    // From the inside out: the shape's CTM, the corner of its own box, then the area.
    const matrix = within(area, within(moved(x, y), matrixOf(attribute(shape, 'CTM')) ?? identity))
    if (shape.local === 'Path' || shape.local === 'PathObject') {
      const rule = attribute(shape, 'Rule') === 'Even-Odd' ? ' clip-rule="evenodd"' : ''
      return `<path${transformOf(matrix)}${rule} d="${readPathData(ownText(child(shape, 'AbbreviatedData'))).data}"/>`
    }
    const font = scope.resources.font(attribute(shape, 'Font'))
    const size = numberOf(attribute(shape, 'Size')) ?? 3.53
    return layOutText(shape, font)
      .flatMap(({ glyphs }) => glyphs)
      .map(({ glyph, x: left, y: top }) => {
        if (glyph === undefined || !font.program) return ''
        const scale = size / font.program.unitsPerEm
        // Font outlines point upwards and the page downwards, hence the negative scale. At size 10
        // and 1000 units per em, a point 700 units high lies 7 above the baseline.
        const own = within(matrix, [scale, 0, 0, -scale, left, top])
        return `<path${transformOf(own)} d="${font.program.outline(glyph)}"/>`
      })
      .join('')
  }

  private boxClip(width: number, height: number, margin: number): string {
    // The margin is added on both sides: a box of 10 by 5 with a margin of 0.5 becomes 11 by 6,
    // starting at -0.5.
    const [w, h, m] = [short(width + 2 * margin), short(height + 2 * margin), short(-margin)]
    // Made from the measures, so objects with equal boxes share one clip.
    const name = `c${w}_${h}_${m}`.replaceAll(/[^\w]/g, '-')
    return this.define(
      (id) => `<clipPath id="${id}"><rect x="${m}" y="${m}" width="${w}" height="${h}"/></clipPath>`,
      name,
    )
  }

  /**
   * Everything is cut at the object's box. Producers draw the box tight around their lines, so that a line may reach over
   * it by its own width.
   */
  private cutAtBoundary(frame: Frame, content: Box | undefined, margin: number): void {
    const { boundary, matrix } = frame
    // A clip that the object brings itself takes precedence, and a missing box cuts nothing.
    if (!boundary || !content || frame.clip) return
    const { x, y, width, height } = boxAround(matrix, content)
    // With a box 10 wide and a margin of 0.5, content from -0.3 to 10.4 stays uncut, while content
    // up to 10.6 gets a clip. A path's box includes the control points of its curves, so it may be
    // larger than what is seen; that costs at most a clip without effect.
    const isInside =
      x >= -margin && y >= -margin && x + width <= boundary.width + margin && y + height <= boundary.height + margin
    if (!isInside) frame.clip = this.boxClip(boundary.width, boundary.height, margin)
  }

  private paint(colour: OfdElement | undefined, { scope, full }: Frame): Paint | undefined {
    // The density is device pixels for one unit of the object: a scale of 2 with pixels of 0.25
    // gives 8. Text in cells isn't read, as it is part of a paint and not of the page's words.
    return readPaint(colour, {
      colours: scope.colours,
      density: scaleOf(full) / this.options.pixel,
      define: (make) => this.define(make),
      drawCell: (cell) => this.draw(cell, full, { ...scope, isRead: false, depth: scope.depth + 1 }),
    })
  }

  /** Attributes for how an object's lines and areas look. */
  private look(element: OfdElement, frame: Frame, fills: boolean, strokes: boolean, unit = 1): string {
    // The first source that has an answer wins, so the order of this list decides what overrides
    // what.
    const sources = this.sources(element, frame.scope)
    const colour = (name: string) => sources.map((source) => child(source, name)).find(Boolean)
    const value = (name: string) => sources.map((source) => attribute(source, name)).find((text) => text !== undefined)
    const isText = element.local === 'TextObject'
    const black: Paint = { value: '#000000', alpha: 1 }
    // Text without a usable fill colour turns black, but a path without one stays unfilled.
    // Strokes fall back to black for both.
    const fill = fills ? (this.paint(colour('FillColor'), frame) ?? (isText ? black : undefined)) : undefined
    const stroke = strokes ? (this.paint(colour('StrokeColor'), frame) ?? black) : undefined
    let look = fill ? opaque('fill', fill) : ' fill="none"'
    if (!stroke) return look
    // A matrix that flattens everything has scale 0, which would make the division below fail.
    const scale = scaleOf(frame.full) || 1
    // Measured on the page, to be compared with a device pixel, and then turned back into the
    // units of the drawn shape. LineWidth 0.1 at scale 2 is 0.2; with pixels of 0.5 it is raised
    // to 0.5 and written as 0.25.
    const width = (numberOf(value('LineWidth')) ?? 0.353) * scale
    // Letters would clog with wider lines than their own.
    const drawn = (isText ? width : Math.max(width, this.options.pixel)) / (scale * unit)
    look += `${opaque('stroke', stroke)} stroke-width="${short(drawn)}"`
    // Keeps the page width from before it was raised to a pixel; data-k below keeps the scale,
    // which the written width no longer shows.
    if (!isText) look += ` data-w="${short(width)}"`
    if (!isText && scale !== 1) look += ` data-k="${short(scale)}"`
    const [cap, join] = [caps[value('Cap') ?? ''], joins[value('Join') ?? '']]
    if (cap) look += ` stroke-linecap="${cap}"`
    look += join
      ? ` stroke-linejoin="${join}"`
      : ` stroke-miterlimit="${short(numberOf(value('MiterLimit')) ?? 4.234)}"`
    // SVG rejects negative dashes. Glyph outlines are drawn in font units, so with a unit of 0.01
    // a dash of 3 becomes 300.
    const dashes = numbersOf(value('DashPattern')).map((dash) => Math.abs(dash) / unit)
    // An empty pattern or one of zeros only means a solid line.
    if (dashes.some((dash) => dash > 0)) {
      look += ` stroke-dasharray="${dashes.map(short).join(' ')}"`
      const offset = numberOf(value('DashOffset'))
      if (offset) look += ` stroke-dashoffset="${short(offset / unit)}"`
    }
    return look
  }

  private sources(element: OfdElement, { resources, parameters }: Scope): readonly OfdElement[] {
    // Own attributes come first, then the chain of parameters that the object names, then those of
    // the layer.
    const id = attribute(element, 'DrawParam')
    return id === undefined ? [element, ...parameters] : [element, ...resources.drawParamChain(id), ...parameters]
  }

  private path(element: OfdElement, frame: Frame): string {
    const { data, box } = readPathData(ownText(child(element, 'AbbreviatedData')))
    if (!data) return ''
    const strokes = booleanOf(attribute(element, 'Stroke'), true)
    const fills = booleanOf(attribute(element, 'Fill'), false)
    const width =
      numberOf(
        this.sources(element, frame.scope)
          .map((s) => attribute(s, 'LineWidth'))
          .find(Boolean),
      ) ?? 0.353
    // The margin is in the space of the box, so the width goes through the CTM's scale: width 2 at
    // scale 1.5 gives 3, and thin lines still get 0.5.
    this.cutAtBoundary(frame, box, strokes ? Math.max(0.5, width * scaleOf(frame.matrix)) : 0.2)
    const rule = fills && attribute(element, 'Rule') === 'Even-Odd' ? ' fill-rule="evenodd"' : ''
    return `<path d="${data}"${this.look(element, frame, fills, strokes)}${rule}/>`
  }

  private text(element: OfdElement, frame: Frame): string {
    const { resources, isRead } = frame.scope
    const font = resources.font(attribute(element, 'Font'))
    const size = numberOf(attribute(element, 'Size')) ?? 3.53
    const stretch = numberOf(attribute(element, 'HScale')) ?? 1
    const turn = numberOf(attribute(element, 'CharDirection')) ?? 0
    const fills = booleanOf(attribute(element, 'Fill'), true)
    const strokes = booleanOf(attribute(element, 'Stroke'), false)
    // Glyphs of all lines are gathered per font program, so that each program needs just one group
    // at the end.
    const drawn: PlacedGlyph[] = []
    const lent: PlacedGlyph[] = []
    let markup = ''
    for (const { glyphs: placed, isFree } of layOutText(element, font)) {
      // Comes before the check for drawing, since the text is wanted even when no markup is.
      const run = isRead ? textRun(placed, frame.full, size) : undefined
      if (run) this.runs.push(run)
      if (!this.isDrawn) continue
      const glyphs = placed.map((one) => {
        const isMissing = one.glyph === undefined && one.text >= FIRST_EAST_ASIAN
        const glyph = isMissing && font.standIn?.glyphOf(one.text.codePointAt(0)!)
        // Glyph 0 is a font's sign for a missing character, so it counts as not found, like
        // undefined.
        if (!glyph) return one
        lent.push({ ...one, glyph })
        return lent.at(-1)!
      })
      drawn.push(...placed.filter(({ glyph }) => glyph !== undefined))
      const others = glyphs.filter(({ glyph, text }) => glyph === undefined && text.trim())
      if (!others.length) continue
      this.options.report('missing-font', 'Fonts that the document doesn’t bring are replaced by similar ones.')
      // Only the first place is then written and the system font spaces the rest by its own
      // widths. A line that shares its object with outlined glyphs keeps the given places.
      const isWhole = isFree && !drawn.length && !lent.length && stretch === 1
      markup += isWhole
        ? textElement(glyphs.map(({ text }) => text).join(''), [glyphs[0]!])
        : systemText(narrowed(glyphs, size), stretch, turn)
    }
    if (markup) {
      const weight = (numberOf(attribute(element, 'Weight')) ?? 400) >= 600 || font.isBold ? ' font-weight="bold"' : ''
      const style = booleanOf(attribute(element, 'Italic'), false) || font.isItalic ? ' font-style="italic"' : ''
      // The attribute itself stands in double quotes, so quoted names change over to single ones:
      // "A B", serif becomes 'A B', serif.
      const family = attributeText(font.family.replaceAll("'", '').replaceAll('"', "'"))
      const look = this.look(element, frame, fills, strokes)
      markup = `<g font-family="${family}" font-size="${short(size)}"${weight}${style}${look}>${markup}</g>`
    }
    const shapes = (program: FontProgram | undefined, placed: readonly PlacedGlyph[]) => {
      if (!placed.length || !program) return ''
      const unit = size / program.unitsPerEm
      const scale: Matrix = [unit * stretch, 0, 0, -unit, 0, 0]
      // The group is scaled to font units, so line widths must be given in them too: at size 5 and
      // 1000 units per em, a width of 0.353 is written as 70.6.
      const look = this.look(element, frame, fills, strokes, unit)
      return `<g${transformOf(scale)}${look}>${outlines(program, placed, unit, stretch, turn)}</g>`
    }
    return markup + shapes(font.program, drawn) + shapes(font.standIn, lent)
  }

  private image(element: OfdElement, frame: Frame): string {
    const { resources } = frame.scope
    const small = this.options.useSubstitutions ? attribute(element, 'Substitution') : undefined
    const id = attribute(element, 'ResourceID')
    const url = (small && resources.picture(small)) || resources.picture(id)
    const { width = 1, height = 1 } = frame.boundary ?? {}
    // Pictures are drawn as a square of 1 by 1, which the CTM normally stretches. Without one the
    // box does. The test is for the very constant that drawObject puts in, and it must come before
    // the cut below, which uses the matrix.
    if (frame.matrix === identity) frame.matrix = [width, 0, 0, height, 0, 0]
    if (!url) {
      this.options.report('missing-picture', 'A picture is missing or can’t be read; an empty frame shows its place.')
      const box = `d="M0 0H1V1H0Z" fill="none" stroke="#b0b0b0"`
      // The non-scaling stroke keeps the frame's line thin although the unit square is stretched.
      return `<path ${box} stroke-width="1" vector-effect="non-scaling-stroke"/>`
    }
    this.cutAtBoundary(frame, { x: 0, y: 0, width: 1, height: 1 }, 0.2)
    // The image is kept once per address and referred to from each place, so a repeated picture
    // doesn't repeat its data.
    const picture = (address: string) =>
      `<use href="#${this.define(
        (name) => `<image id="${name}" width="1" height="1" preserveAspectRatio="none" href="${address}"/>`,
        `i${this.pictureName(address)}`,
      )}"/>`
    const maskUrl = resources.picture(attribute(element, 'ImageMask'))
    if (!maskUrl) return picture(url) + this.border(element, frame)
    const content = picture(maskUrl)
    // SVG masks by brightness unless told otherwise: white parts of the mask picture show and
    // black ones hide. The border is added outside the masked group and so stays whole.
    const mask = this.define((name) => `<mask id="${name}" maskContentUnits="userSpaceOnUse">${content}</mask>`)
    return `<g mask="url(#${mask})">${picture(url)}</g>${this.border(element, frame)}`
  }

  private readonly pictureNames = new Map<string, number>()

  private pictureName(url: string): number {
    // Numbers follow the order of first use: 0, 1, 2. They keep long addresses out of the ids.
    const name = this.pictureNames.get(url) ?? this.pictureNames.size
    this.pictureNames.set(url, name)
    return name
  }

  private border(element: OfdElement, frame: Frame): string {
    const border = child(element, 'Border')
    if (!border) return ''
    const width = numberOf(attribute(border, 'LineWidth')) ?? 0.353
    const paint = this.paint(child(border, 'BorderColor'), frame) ?? { value: '#000000', alpha: 1 }
    const scale = scaleOf(frame.matrix) || 1
    // Drawn in the picture's unit square, so the width is divided by its scale: 0.4 on a square
    // picture 40 wide becomes 0.01.
    return `<path d="M0 0H1V1H0Z" fill="none"${opaque('stroke', paint)} stroke-width="${short(width / scale)}"/>`
  }

  private composite(element: OfdElement, frame: Frame): string {
    const { scope, boundary, full } = frame
    const id = attribute(element, 'ResourceID')
    const unit = scope.resources.compositeUnit(id)
    const content = child(unit, 'Content')
    if (!content) {
      this.options.report('missing-unit', 'A drawing that this document uses is missing.')
      return ''
    }
    // The extent of the content isn't known before it is drawn, so a box with an area cuts without
    // a test, unless the object has its own clip.
    if (boundary && !frame.clip && boundary.width && boundary.height) {
      frame.clip = this.boxClip(boundary.width, boundary.height, 0.5)
    }
    return this.draw(content, full, { ...scope, depth: scope.depth + 1 })
  }
}

/**
 * State of one object, made anew by drawObject. Only matrix and clip may change: image sets the
 * first, the cuts at the box the second.
 */
interface Frame {
  readonly boundary: Box | undefined
  /** To the object's box in its container. */
  readonly corner: Matrix
  /** Within the box. */
  matrix: Matrix
  /** From the object's own units to the page. */
  readonly full: Matrix
  readonly scope: Scope
  /** Id of the shape that cuts the object, in the space of its box. */
  clip: string
}

/**
 * Starts with a blank, so that results can be strung together inside a tag.
 */
const opaque = (name: string, { value, alpha }: Paint) =>
  ` ${name}="${value}"${alpha < 1 ? ` ${name}-opacity="${short(alpha)}"` : ''}`

function turned(x: number, y: number, degrees: number): string {
  return `transform="translate(${short(x)} ${short(y)}) rotate(${short(degrees)})"`
}

/** One shape for all glyphs: browsers take much longer for one element each. */
const FIRST_EAST_ASIAN = '\u2e80'

function outlines(program: FontProgram, glyphs: readonly PlacedGlyph[], unit: number, stretch: number, turn: number) {
  // Places change from the object's units to font units, and y turns its sign because the group
  // flips it back. With a unit of 0.01, 5 and 20 become 500 and -2000. Blanks have no outline and
  // drop out.
  const shapes = glyphs.flatMap(({ glyph, x, y }) => {
    const data = program.outline(glyph!)
    return data ? [{ data, x: x / unit, y: -y / unit }] : []
  })
  // Parts of one path can't be turned separately, so each glyph gets its own. The angle is negated
  // because the flipped group reverses the sense of turning.
  if (turn) return shapes.map(({ data, x, y }) => `<path ${turned(x, y, -turn)} d="${data}"/>`).join('')
  // The pen moves to the glyph's place and the outline follows, which fits only while outlines use
  // relative commands. The group stretches x again, so it is divided first: 500 at a stretch of
  // 0.5 is written as 1000.
  const joined = shapes.map(({ data, x, y }) => `M${short(x / stretch)} ${short(y)}${data}`).join('')
  return joined && `<path d="${joined}"/>`
}

interface SystemGlyph extends PlacedGlyph {
  /** The room that the character must fit into, where it would be wider. */
  readonly room?: number
}

/** Letters that are wider than half their size in most fonts, as parts of it. */
const wideLetters: readonly (readonly [pattern: RegExp, width: number])[] = [
  [/[MW@%—…]/, 0.92],
  [/[ABCDGHKNOQRUVXYmw&+=<>~]/, 0.72],
  [/[EFLPSTZ]/, 0.62],
]

/**
 * Chinese fonts have letters of half their size, all alike. The fonts that stand in for them don't, and their wide
 * letters would lie over the next ones.
 */
function narrowed(glyphs: readonly PlacedGlyph[], size: number): SystemGlyph[] {
  // Filters while mapping, because glyphs that are drawn elsewhere, and blanks, must still count
  // as neighbours for measuring the room.
  return glyphs.flatMap((glyph, index) => {
    if (glyph.glyph !== undefined || !glyph.text.trim()) return []
    const width = wideLetters.find(([pattern]) => pattern.test(glyph.text))?.[1]
    const next = glyphs[index + 1]
    const room = next?.y === glyph.y ? next.x - glyph.x : size / 2
    // At size 10 an M is taken as 9.2 wide. With the next character 5 away it is squeezed into 5;
    // at 7 it stays, as more than 0.6 of the size isn't the narrow spacing meant here.
    return width && room > 0 && room < width * size * 0.95 && room <= size * 0.6 ? { ...glyph, room } : glyph
  })
}

/** Characters at the places that the document gives them. Each outside the basic plane is an element of its own. */
function systemText(glyphs: readonly SystemGlyph[], stretch: number, turn: number): string {
  // A list of places needs one entry per character, and a squeezed letter needs a length of its
  // own; both exceptions leave the common element.
  const isPlain = (glyph: SystemGlyph) => glyph.text.length === 1 && !glyph.room
  if (stretch === 1 && !turn) {
    const plain = glyphs.filter(isPlain)
    const others = glyphs
      .filter((glyph) => !isPlain(glyph))
      .map((glyph) => textElement(glyph.text, [glyph], glyph.room))
    return (plain.length ? textElement(plain.map(({ text }) => text).join(''), plain) : '') + others.join('')
  }
  return glyphs
    .map(({ text, x, y }) => {
      // SVG applies the list from the right: the character is stretched, then turned, then moved.
      // The angle keeps its sign here, as nothing is flipped.
      const scale = stretch === 1 ? '' : ` scale(${short(stretch)} 1)`
      const rotation = turn ? ` rotate(${short(turn)})` : ''
      return `<text transform="translate(${short(x)} ${short(y)})${rotation}${scale}">${escapeXml10Text(text)}</text>`
    })
    .join('')
}

function textElement(text: string, places: readonly PlacedGlyph[], room?: number): string {
  // With fewer places than characters, the browser sets the remaining ones after the last place.
  const xs = places.map(({ x }) => short(x)).join(' ')
  const ys = places.every(({ y }) => y === places[0]!.y)
    ? short(places[0]!.y)
    : places.map(({ y }) => short(y)).join(' ')
  const length = room ? ` textLength="${short(room)}" lengthAdjust="spacingAndGlyphs"` : ''
  return `<text x="${xs}" y="${ys}"${length}>${escapeXml10Text(text)}</text>`
}
