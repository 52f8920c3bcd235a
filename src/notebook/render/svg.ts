/*
 * Writes a notebook page as one SVG string, using the same brush passes, line insets and darkness
 * test as the canvas. Each element becomes markup through one small tag builder, which rounds
 * numbers and escapes attribute values. While strokes are turned into markup, the grain patterns
 * they need are gathered by id, so the elements have to be made before the definitions are joined.
 * A single stroke can also be written alone, with its patterns beside it.
 */
import { attributeText, escapeXml10Text } from '@/ooxml'
import { beginsRightToLeft } from '@/text/scripts'
import {
  type Box,
  boxCenter,
  type BrushPass,
  elementBounds,
  type GrainTexture,
  growBox,
  type ImageElement,
  type NotebookElement,
  type NotebookPage,
  pageContentBounds,
  polygonPathData,
  type StrokeElement,
  type TextElement,
  visibleElements,
} from '../model'
import { GRAIN_TILE, grainMarks } from './grain'
import { strokeRenderPasses } from './outline'
import { fontFamilyOf, isDark, LINE_HEIGHT, lineInsets } from './painter'
import { ruler } from './text-lines'

type Attributes = Readonly<Record<string, string | number | undefined>>

/**
 * At most three decimals and no trailing zeros: 2.5 stays 2.5, and 0.0004 becomes 0.
 */
const number = (value: number) => String(Number(value.toFixed(3)))

/**
 * Attributes that are undefined are left out. The content goes in as it is, so text must be
 * escaped before it gets here.
 */
function tag(name: string, attributes: Attributes, content = ''): string {
  const list = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${typeof value === 'number' ? number(value) : attributeText(value!)}"`)
  return content ? `<${name}${list.join('')}>${content}</${name}>` : `<${name}${list.join('')}/>`
}

/**
 * The prefix carries the colour on a page, so strokes of the same colour and texture share one
 * pattern.
 */
const grainIdOf = (prefix: string, texture?: GrainTexture) => `${prefix}-grain${texture ? `-${texture}` : ''}`

/**
 * The colour is part of the pattern, which is why each ink colour needs a definition of its own.
 * Angles come in radians, while SVG wants degrees.
 */
function grainDefinition(color: string, id: string, texture?: GrainTexture): string {
  const marks = grainMarks(texture).map(({ x, y, rx, ry, angle, opacity }) =>
    rx === ry
      ? tag('circle', { cx: x, cy: y, r: rx, opacity })
      : tag('ellipse', {
          cx: x,
          cy: y,
          rx,
          ry,
          opacity,
          transform: `rotate(${number((angle * 180) / Math.PI)} ${number(x)} ${number(y)})`,
        }),
  )
  const size = { width: GRAIN_TILE, height: GRAIN_TILE }
  return tag('pattern', { id, ...size, patternUnits: 'userSpaceOnUse' }, tag('g', { fill: color }, marks.join('')))
}

/** Wraps the ink in a mask that leaves out taped and erased areas. */
function masked(stroke: StrokeElement, content: string): string {
  const { cutouts = [], erasures = [], width, id } = stroke
  if (!cutouts.length && !erasures.length) return content
  // Nothing shows outside the mask's frame, so it must be wider than the ink.
  const frame = growBox(elementBounds(stroke), 3 * width)
  const areas = [
    tag('rect', { ...frame, fill: '#fff' }),
    ...cutouts.map((corners) => tag('path', { d: polygonPathData(corners), fill: '#000' })),
    ...erasures.map(({ width: across, height = across, points }) => {
      // An eraser may be higher than wide, but an SVG line has one thickness. The points are
      // divided by the radii, drawn with radius 1 and scaled back: at 10 by 20, the point (50, 40)
      // is written as 10,4 and scale(5 10) returns it to its place.
      const [rx, ry] = [across / 2, height / 2]
      const [first] = points
      // A path of a single move paints nothing, so one point becomes an ellipse.
      if (points.length === 1) return tag('ellipse', { cx: first!.x, cy: first!.y, rx, ry, fill: '#000' })
      return tag('path', {
        d: `M${points.map(({ x, y }) => `${number(x / rx)},${number(y / ry)}`).join('L')}`,
        transform: `scale(${number(rx)} ${number(ry)})`,
        fill: 'none',
        stroke: '#000',
        'stroke-width': 2,
        'stroke-linecap': 'round',
        'stroke-linejoin': 'round',
      })
    }),
  ]
  // White keeps ink and black hides it, however many areas overlap. The id comes from the stroke,
  // so a stroke may be written only once in a document.
  const mask = tag(
    'mask',
    { id: `tape-${id}`, maskUnits: 'userSpaceOnUse', ...frame, style: 'mask-type:luminance' },
    areas.join(''),
  )
  return mask + tag('g', { mask: `url(#tape-${id})` }, content)
}

/**
 * A caller that passes false for the definitions must provide patterns under the same ids itself.
 * Handing over passes saves computing them again.
 */
export function strokeToSvg(
  stroke: StrokeElement,
  prefix: string,
  withDefinitions = true,
  passes: readonly BrushPass[] = strokeRenderPasses(stroke),
): string {
  // The set may hold undefined, which stands for grain without a named texture.
  const textures = new Set(passes.filter(({ grain }) => grain).map(({ texture }) => texture))
  const definitions = withDefinitions
    ? [...textures].map((texture) => grainDefinition(stroke.color, grainIdOf(prefix, texture), texture))
    : []
  const ink = passes.map(({ path, opacity, color, grain, texture, clip }, index) => {
    // The index keeps apart the clips of several passes of one stroke.
    const clipId = `${prefix}-${stroke.id}-clip-${index}`
    return (
      (clip === undefined ? '' : tag('clipPath', { id: clipId }, tag('path', { d: clip }))) +
      tag('path', {
        d: path,
        fill: grain ? `url(#${grainIdOf(prefix, texture)})` : (color ?? stroke.color),
        opacity,
        'clip-path': clip === undefined ? undefined : `url(#${clipId})`,
      })
    )
  })
  return masked(stroke, definitions.join('') + ink.join(''))
}

function imageToSvg(image: ImageElement): string {
  const { src, x, y, width, height, opacity, angle } = image
  const center = boxCenter(image)
  const transform = angle ? `rotate(${number(angle)} ${number(center.x)} ${number(center.y)})` : undefined
  // The picture is stretched to its box, as drawImage does on the canvas.
  return tag('image', { href: src, x, y, width, height, opacity, preserveAspectRatio: 'none', transform })
}

function textToSvg({ x, y, size, color, font, text }: TextElement): string {
  const insets = lineInsets(text, (piece) => ruler({ size, ...(font && { font }) })(piece))
  const lines = text.split('\n').map((line, index) => {
    // Its end is at the left.
    const way = beginsRightToLeft(line) && { direction: 'rtl', 'unicode-bidi': 'embed', 'text-anchor': 'end' }
    // The x is absolute for each line, but dy adds to the line above: at size 20, each line after
    // the first goes down by 27.
    const place = { x: x + insets[index]!, dy: index ? size * LINE_HEIGHT : 0 }
    // An empty line gets a blank, because a tspan without characters would lose its dy and pull
    // the following lines up.
    return tag('tspan', { ...place, ...way }, escapeXml10Text(line) || ' ')
  })
  const family = font ? fontFamilyOf(font) : 'sans-serif'
  const attributes = { x, y: y + size, fill: color, 'font-size': size, 'font-family': family, 'xml:space': 'preserve' }
  return tag('text', attributes, lines.join(''))
}

function highlighterToSvg(stroke: StrokeElement): string {
  const { points, width, color, opacity } = stroke
  const [first] = points
  // A polyline of one point would be invisible, so it becomes a square as on the canvas.
  if (points.length === 1) {
    const square = { x: first!.x - width / 2, y: first!.y - width / 2, width, height: width }
    return masked(stroke, tag('rect', { ...square, fill: color, opacity }))
  }
  const line = {
    points: points.map(({ x, y }) => `${number(x)},${number(y)}`).join(' '),
    fill: 'none',
    stroke: color,
    'stroke-width': width,
    'stroke-opacity': opacity,
    'stroke-linejoin': 'round',
  }
  return masked(stroke, tag('polyline', line))
}

/**
 * Plain paper is an empty string, which makes pageToSvg leave out both the pattern and the
 * rectangle that it fills.
 */
const paperPatterns = {
  plain: '',
  dotted: tag('circle', { cx: 10, cy: 10, r: 0.8, fill: '#b8c2d2' }),
  ruled: tag('path', { d: 'M0 20H20', fill: 'none', stroke: '#cdd4df', 'stroke-width': 0.5 }),
  grid: tag('path', { d: 'M0 20H20M20 0V20', fill: 'none', stroke: '#cdd4df', 'stroke-width': 0.5 }),
}

/** The whole page as one SVG document. */
export function pageToSvg(page: NotebookPage): string {
  const frame: Box = pageContentBounds(page)
  const prefixOf = ({ color }: StrokeElement) => `ink-${color.slice(1)}`
  const grains = new Map<string, string>()
  const style = isDark(page) ? undefined : 'mix-blend-mode:multiply'
  const draw = (element: NotebookElement) => {
    if (element.kind === 'image') return imageToSvg(element)
    if (element.kind === 'text') return textToSvg(element)
    // The blending sits on the outermost group: a masked group is composed by itself, so blending
    // inside it would not reach the ink below.
    if (element.tool === 'highlighter') return tag('g', { style }, highlighterToSvg(element))
    const passes = strokeRenderPasses(element)
    for (const { grain, texture } of passes) {
      const id = grainIdOf(prefixOf(element), texture)
      // The first stroke with an id defines its pattern, and later ones refer to it.
      if (grain && !grains.has(id)) grains.set(id, grainDefinition(element.color, id, texture))
    }
    return strokeToSvg(element, prefixOf(element), false, passes)
  }
  // This fills the grains, so it must run before the definitions are put together below.
  const elements = visibleElements(page).map(draw)
  const pattern = paperPatterns[page.paper]
  const paper =
    pattern && tag('pattern', { id: 'paper', width: 20, height: 20, patternUnits: 'userSpaceOnUse' }, pattern)
  const viewBox = [frame.x, frame.y, frame.width, frame.height].map(number).join(' ')
  // Later children cover earlier ones: page colour, background photo, ruling, then elements.
  return tag(
    'svg',
    { xmlns: 'http://www.w3.org/2000/svg', viewBox, width: frame.width, height: frame.height },
    [
      tag('defs', {}, [...grains.values(), paper].join('')),
      tag('rect', { ...frame, fill: page.color }),
      page.background ? imageToSvg(page.background) : '',
      pattern && tag('rect', { ...frame, fill: 'url(#paper)' }),
      ...elements,
    ].join(''),
  )
}
