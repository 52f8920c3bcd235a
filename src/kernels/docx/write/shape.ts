import {
  curveBends,
  type DrawingElement,
  drawingmlCustomGeometryXml,
  type DrawingGradient,
  presetGeometry,
  presetName,
} from '@/graphics/shapes'
import { EMU_PER_PIXEL } from '@/ooxml'
import type { CustomGeometry, ParagraphBlock, TextFormat, WordDrawingElement } from '@/word/model'
import { presetOfElbow, sideOf } from '../read/connector-preset'
import type { XmlElement } from '../xml/element'
import type { PartWriter } from './part-writer'
import { hex, type PropertyRules, type PropertySource, tag, writeAttributes, writeProperties } from './property-table'
import { linksOf, type ShapeNumbers, writeLinks } from './shape-links'
import { saysTheSame } from './source'

export const emu = (pixels: number | undefined) => Math.round((pixels ?? 0) * EMU_PER_PIXEL)

/** A colour with its opacity, as it stands in a fill. */
function color(value: string | undefined, opacity: number | undefined): string {
  const alpha = opacity === undefined || opacity >= 1 ? '' : `<a:alpha val="${Math.round(opacity * 100_000)}"/>`
  return `<a:srgbClr val="${hex(value) ?? '000000'}">${alpha}</a:srgbClr>`
}

const solid = (value: string | undefined, opacity: number | undefined) =>
  hex(value) ? `<a:solidFill>${color(value, opacity)}</a:solidFill>` : '<a:noFill/>'

function gradient({ type, angle = 0, stops }: DrawingGradient): string {
  const list = stops
    .map((stop) => `<a:gs pos="${Math.round(stop.offset * 100_000)}">${color(stop.color, stop.opacity)}</a:gs>`)
    .join('')
  const direction =
    type === 'radial'
      ? '<a:path path="circle"><a:fillToRect l="50000" t="50000" r="50000" b="50000"/></a:path>'
      : `<a:lin ang="${Math.round(angle * 60_000)}" scaled="0"/>`
  return `<a:gradFill><a:gsLst>${list}</a:gsLst>${direction}</a:gradFill>`
}

export const isConnector = ({ kind }: WordDrawingElement) => kind === 'connector' || kind === 'line'

/** The preset of a connector, and where it bends. */
function presetOfLine(line: WordDrawingElement) {
  const { connectorType } = line
  if (connectorType !== 'elbow' && connectorType !== 'curved') return { preset: 'straightConnector1', adjustments: [] }
  const elbow = { ...line, kind: 'connector', connectorType: 'elbow' } as DrawingElement
  if (connectorType === 'elbow') return presetOfElbow(elbow)
  const { preset, adjustments } = presetOfElbow({ ...elbow, routePoints: curveBends(elbow) })
  return { preset: preset.replace('bent', 'curved'), adjustments }
}

/** Other programs refuse files with names that they don't know. */
function fileName(shapeType: string): string {
  const name = presetName(shapeType)
  return presetGeometry(name, 1, 1) ? name : 'rect'
}

function geometry(element: WordDrawingElement): string {
  const own = element.customGeometry && drawingmlCustomGeometryXml(pathsOf(element.customGeometry))
  if (own) return own
  const { shapeType = 'rect', shapeAdjustments = [] } = element
  const { preset, adjustments } = isConnector(element)
    ? presetOfLine(element)
    : { preset: fileName(shapeType), adjustments: shapeAdjustments }
  const handles = adjustments.map(({ name, value }) => tag('a:gd', { name, fmla: `val ${Math.round(value)}` }))
  return `<a:prstGeom prst="${preset}"><a:avLst>${handles.join('')}</a:avLst></a:prstGeom>`
}

/** What the preset or the paths of an element say, wherever it stands. */
const outlineOf = (element: WordDrawingElement) =>
  isConnector(element) ? [presetOfLine(element)] : [element.shapeType, element.customGeometry, element.shapeAdjustments]

type GeometryInput = Parameters<typeof drawingmlCustomGeometryXml>[0]

/** The same outline with named numbers. */
function pathsOf({ width, height, paths }: CustomGeometry): GeometryInput {
  const list = paths.map(({ commands, fill, stroke }) => ({
    ...(typeof fill === 'string' && { fill }),
    ...(stroke === false && { stroke }),
    commands: commands.map(([type, a = 0, b = 0, c = 0, d = 0, e = 0, f = 0]) => {
      if (type === 'quad') return { type, x1: a, y1: b, x: c, y: d }
      if (type === 'cubic') return { type, x1: a, y1: b, x2: c, y2: d, x: e, y: f }
      return type === 'close' ? { type } : { type, x: a, y: b }
    }),
  })) as unknown as NonNullable<GeometryInput['paths']>
  return { width, height, commands: list[0]?.commands ?? [], paths: list }
}

function line(element: WordDrawingElement): string {
  const { stroke = '000000', strokeOpacity, strokeWidth = 1, strokeDash, startArrow, endArrow } = element
  const arrow = (end: string, type: string | undefined) =>
    type && type !== 'none' ? tag(end, { type: type === 'open' ? 'arrow' : type }) : ''
  return (
    `<a:ln w="${emu(strokeWidth)}">${solid(stroke, strokeOpacity)}${strokeDash ? tag('a:prstDash', { val: strokeDash }) : ''}` +
    `${arrow('a:headEnd', startArrow)}${arrow('a:tailEnd', endArrow)}</a:ln>`
  )
}

function effects({ shadow, glow }: WordDrawingElement): string {
  if (!shadow && !glow) return ''
  const light = glow ? `<a:glow rad="${emu(glow.radiusPx)}">${color(glow.color, glow.opacity)}</a:glow>` : ''
  const { angle = 0, distancePx, blurPx } = shadow ?? {}
  const shade = shadow
    ? `<a:outerShdw blurRad="${emu(blurPx)}" dist="${emu(distancePx)}" dir="${Math.round(angle * 60_000)}">` +
      `${color(shadow.color, shadow.opacity)}</a:outerShdw>`
    : ''
  return `<a:effectLst>${light}${shade}</a:effectLst>`
}

/** How a shape looks. What nobody changed keeps its markup: colours of the theme, pictures as fills, kinds of bevels. */
const LOOK: PropertyRules<WordDrawingElement> = {
  properties: [
    {
      names: ['a:prstGeom', 'a:custGeom'],
      of: outlineOf,
      write: geometry,
    },
    {
      names: ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill'],
      of: ({ fill, fillOpacity, fillGradient }) => [fill, fillOpacity, fillGradient],
      write: (element) =>
        isConnector(element) || element.kind === 'image'
          ? ''
          : element.fillGradient
            ? gradient(element.fillGradient)
            : solid(element.fill ?? 'FFFFFF', element.fillOpacity),
    },
    {
      names: ['a:ln'],
      of: ({ stroke, strokeOpacity, strokeWidth, strokeDash, startArrow, endArrow }) => [
        stroke,
        strokeOpacity,
        strokeWidth,
        strokeDash,
        startArrow,
        endArrow,
      ],
      write: (element) => (element.kind === 'image' && element.stroke === undefined ? '' : line(element)),
    },
    { names: ['a:effectLst', 'a:effectDag'], of: ({ shadow, glow }) => [shadow, glow], write: effects },
    {
      names: ['a:sp3d'],
      of: ({ bevel }) => [bevel],
      write: ({ bevel }) => (bevel ? '<a:sp3d><a:bevelT/></a:sp3d>' : ''),
    },
  ],
  order:
    'a:xfrm a:custGeom a:prstGeom a:noFill a:solidFill a:gradFill a:blipFill a:pattFill a:grpFill a:ln a:effectLst a:effectDag a:scene3d a:sp3d a:extLst'.split(
      ' ',
    ),
  left: ['a:xfrm'],
}

/** Where the element stands, in the drawing's own measures. `isOnEnd` is a connector whose box is turned by a right angle. */
function transform(element: WordDrawingElement, before: XmlElement | undefined, isOnEnd: boolean): string {
  const { x, y, width, height, rotation, flipH, flipV } = element
  const isLine = isConnector(element)
  const attributes = {
    rot: isOnEnd ? 5_400_000 : rotation ? Math.round(rotation * 60_000) : undefined,
    flipH: isLine ? (isOnEnd ? height : width) < 0 || undefined : flipH || undefined,
    flipV: isLine ? (isOnEnd ? width > 0 : height < 0) || undefined : flipV || undefined,
  }
  const isBent = isLine && presetOfLine(element).adjustments.length > 0
  const [across, down] = [width, height].map((side) => Math.abs(isBent ? sideOf(side) : side)) as [number, number]
  const [wide, high] = isOnEnd ? [down, across] : [across, down]
  const [left, top] = [x + (width - wide) / 2, y + (height - high) / 2]
  return (
    `<a:xfrm${writeAttributes(attributes)}><a:off x="${emu(left)}" y="${emu(top)}"/>` +
    `<a:ext cx="${emu(wide)}" cy="${emu(high)}"/></a:xfrm>`
  )
}

/** An element's markup as it was read. */
export interface ShapeSource extends PropertySource<WordDrawingElement> {}

const local = (element: XmlElement | undefined, name: string) =>
  element?.children.find((child) => child.name.endsWith(`:${name}`))

const sourceText = ({ source }: ShapeSource, { start, end }: XmlElement) => source.slice(start, end)

export function writeLook(element: WordDrawingElement, name: string, known: ShapeSource | undefined): string {
  const properties = local(known?.element, 'spPr')
  const source = known && properties && { ...known, element: properties }
  const before = local(properties, 'xfrm')
  // The bends of a line that keeps its markup are those of its turned box.
  const isOnEnd =
    isConnector(element) &&
    Math.round(Number(before?.attributes.rot ?? 0) / 5_400_000) % 2 !== 0 &&
    saysTheSame(outlineOf(element), outlineOf(known!.value))
  const place = transform(element, before, isOnEnd)
  const mode = properties?.attributes.bwMode
  return `<${name}${writeAttributes({ bwMode: mode })}>${writeProperties(LOOK, element, source, place)}</${name}>`
}

/** What a shape says of all its letters, as texts have it. */
export function letterFormat({ underline, strikethrough, ...format }: NonNullable<WordDrawingElement['textFormat']>) {
  const { opacity: _, overline: __, ...rest } = format
  return {
    ...rest,
    ...(underline !== undefined && { underline: underline === true ? 'single' : underline || 'none' }),
    ...(strikethrough !== undefined && { strikethrough: strikethrough !== false && strikethrough !== 'none' }),
  } satisfies TextFormat
}

/** The text of a shape that has no blocks yet, as paragraphs. */
export function plainTextBlocks({ id, text, textFormat = {}, textAlignment }: WordDrawingElement): ParagraphBlock[] {
  const format: TextFormat = letterFormat(textFormat)
  return (text ?? '').split('\n').map((part, index) => ({
    id: `${id}-text-${index}`,
    type: 'paragraph',
    format: textAlignment && textAlignment !== 'left' ? { alignment: textAlignment } : {},
    children: part === '' ? [] : [{ id: `${id}-text-${index}-run`, type: 'text', text: part, format }],
  }))
}

const DIRECTIONS: Readonly<Record<string, string>> = { vertical: 'vert', vertical270: 'vert270', horizontal: 'horz' }
const ANCHORS = { top: 't', middle: 'ctr', bottom: 'b' } as const

/** How text lies in its shape. */
function textFrame(element: WordDrawingElement, known: ShapeSource | undefined): string {
  const frame = local(known?.element, 'bodyPr')
  const members = ({ textMargins, verticalAlignment, textDirection, textWrap, textFit }: WordDrawingElement) => [
    textMargins,
    verticalAlignment,
    textDirection,
    textWrap,
    textFit,
  ]
  if (frame && known && saysTheSame(members(element), members(known.value))) return sourceText(known, frame)
  const { textMargins: margins, verticalAlignment = 'top', textDirection, textWrap, textFit } = element
  const attributes = {
    ...frame?.attributes,
    ...(textDirection !== undefined && { vert: DIRECTIONS[textDirection] ?? textDirection }),
    ...(textWrap !== undefined && { wrap: textWrap === false || textWrap === 'none' ? 'none' : 'square' }),
    ...(margins && {
      lIns: emu(margins.left),
      tIns: emu(margins.top),
      rIns: emu(margins.right),
      bIns: emu(margins.bottom),
    }),
    anchor: ANCHORS[verticalAlignment],
  }
  const fit = textFit === 'shrink' ? '<a:normAutofit/>' : textFit === 'resize' ? '<a:spAutoFit/>' : ''
  return `<wps:bodyPr${writeAttributes(attributes)}>${fit}</wps:bodyPr>`
}

function names(
  part: PartWriter,
  element: WordDrawingElement,
  known: ShapeSource | undefined,
  name: string,
  numbers?: ShapeNumbers,
): string {
  const facts = local(known?.element, name.slice(name.indexOf(':') + 1))
  const members = (one: WordDrawingElement) => [one.name, one.altText, one.hidden]
  if (known && saysTheSame(members(element), members(known.value))) return facts ? sourceText(known, facts) : ''
  const { name: own = element.kind === 'image' ? 'Picture' : 'Shape', altText, hidden } = element
  return tag(name, {
    id: numbers?.of(element) ?? facts?.attributes.id ?? part.drawingId(),
    name: own,
    descr: altText,
    hidden,
  })
}

const LOCKED = { noRot: true, noMove: true, noResize: true }

/** What may be done with an element, and what a connector holds on to. */
function writeSettings(element: WordDrawingElement, known: ShapeSource | undefined, numbers?: ShapeNumbers): string {
  const facts = local(known?.element, 'cNvSpPr') ?? local(known?.element, 'cNvCnPr')
  const members = (one: WordDrawingElement) => [one.locked ?? false, linksOf(one)]
  if (facts && known && saysTheSame(members(element), members(known.value))) return sourceText(known, facts)
  const isLine = isConnector(element)
  const name = isLine ? 'wps:cNvCnPr' : 'wps:cNvSpPr'
  const attributes = facts?.name === name ? facts.attributes : {}
  const locks = element.locked ? tag(isLine ? 'a:cxnSpLocks' : 'a:spLocks', LOCKED) : ''
  return `<${name}${writeAttributes(attributes)}>${locks}${isLine ? writeLinks(element, numbers) : ''}</${name}>`
}

/** A shape or connector. `namespace` is that of its own elements. */
export function writeShape(
  part: PartWriter,
  element: WordDrawingElement,
  namespace: string,
  source?: ShapeSource,
  numbers?: ShapeNumbers,
): string {
  const known = source?.element.name === 'wps:wsp' ? source : undefined
  const kept = (name: string) => {
    const child = local(known?.element, name)
    return child && known ? sourceText(known, child) : ''
  }
  // Strict documents name shapes by another namespace, in which their style says the same.
  const style = source?.element.name.endsWith(':wsp') && local(source.element, 'style')
  const refs = style ? style.children.map((child) => sourceText(source!, child)).join('') : ''
  const before = known?.value
  const hasSameText =
    before &&
    saysTheSame([before.textBlocks, before.text], [element.textBlocks, element.text]) &&
    !element.textBlocks?.some((block) => part.save.isDirty(block))
  const blocks = element.textBlocks ?? (element.text ? plainTextBlocks(element) : undefined)
  const text = hasSameText
    ? kept('txbx') || kept('linkedTxbx')
    : blocks
      ? // The next box of a chain names it, to go on with its text.
        `<wps:txbx${writeAttributes(local(known?.element, 'txbx')?.attributes ?? {})}><w:txbxContent>${part.save.writeBlocks(part, blocks)}</w:txbxContent></wps:txbx>`
      : ''
  return (
    `<wps:wsp xmlns:wps="${namespace}">${names(part, element, known, 'wps:cNvPr', numbers)}${writeSettings(element, known, numbers)}` +
    `${writeLook(element, 'wps:spPr', known)}${refs && `<wps:style>${refs}</wps:style>`}${text}${textFrame(element, known)}</wps:wsp>`
  )
}

/** A picture among shapes. `writeBlip` gives the markup that leads to its bytes. */
export function writePictureElement(
  part: PartWriter,
  element: WordDrawingElement,
  namespace: string,
  writeBlip: () => string,
  source?: ShapeSource,
  numbers?: ShapeNumbers,
): string {
  const known = source?.element.name === 'pic:pic' ? source : undefined
  const members = (one: WordDrawingElement) => [one.assetId, one.relationshipId]
  const fill = local(known?.element, 'blipFill')
  const isSame = fill && known && saysTheSame(members(element), members(known.value))
  const picture = isSame
    ? sourceText(known, fill)
    : `<pic:blipFill>${writeBlip()}<a:stretch><a:fillRect/></a:stretch></pic:blipFill>`
  const frame = local(known?.element, 'nvPicPr')
  const facts = names(part, element, known && frame && { ...known, element: frame }, 'pic:cNvPr', numbers)
  const locks = element.locked ? `<pic:cNvPicPr>${tag('a:picLocks', LOCKED)}</pic:cNvPicPr>` : '<pic:cNvPicPr/>'
  const look = writeLook({ ...element, shapeType: element.shapeType ?? 'rect' }, 'pic:spPr', known)
  return `<pic:pic xmlns:pic="${namespace}"><pic:nvPicPr>${facts}${locks}</pic:nvPicPr>${picture}${look}</pic:pic>`
}
