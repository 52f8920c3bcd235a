/*
 * Writes the markup for pictures and shapes in a text document. A picture or shape element is made
 * first and then passed as `content` to the inline or the floating drawing, which adds size, name
 * and position. The same `Placed` should go to both steps, since each writes its size and id.
 * Lengths come in as twentieths of a point and are turned into EMU here.
 */
import { attributeText, officeNamespace } from '@/ooxml'
import type { Picture } from './docx-package'

const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006'
const SHAPE = officeNamespace('wps')
/**
 * EMU in a twentieth of a point: 12700 to the point, divided by 20.
 */
const EMU = 635

interface Placed {
  /** Unique among the drawings of the document. */
  readonly id: number
  readonly name: string
  /** In twentieths of a point. */
  readonly width: number
  readonly height: number
}

/**
 * At least 1 each way, so that a size of 0 or less doesn't reach the markup.
 */
const extentOf = ({ width, height }: Placed) =>
  `cx="${Math.max(1, Math.round(width * EMU))}" cy="${Math.max(1, Math.round(height * EMU))}"`

/** A picture's own element; `relationship` names its file. */
export function pictureElement(placed: Placed, relationship: string, { crop }: Picture): string {
  // Shares become thousandths of a percent, under the first letter of the side: left 0.25 gives
  // l="25000". Sides without a cut are left out, and with no cut at all there is no `srcRect`.
  const cut = Object.entries(crop).flatMap(([side, share]) =>
    share ? [` ${side[0]}="${Math.round(share * 100_000)}"`] : [],
  )
  return (
    `<a:graphicData uri="${DRAWING}/picture"><pic:pic><pic:nvPicPr>` +
    `<pic:cNvPr id="${placed.id}" name="${attributeText(placed.name)}"/><pic:cNvPicPr/></pic:nvPicPr>` +
    `<pic:blipFill><a:blip r:embed="${relationship}"/>${cut.length ? `<a:srcRect${cut.join('')}/>` : ''}` +
    `<a:stretch><a:fillRect/></a:stretch></pic:blipFill>` +
    `<pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${extentOf(placed)}/></a:xfrm>` +
    `<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr></pic:pic></a:graphicData>`
  )
}

const frameElement = (placed: Placed, content: string) =>
  `<wp:docPr id="${placed.id}" name="${attributeText(placed.name)}"/><wp:cNvGraphicFramePr/><a:graphic>${content}</a:graphic>`

/** A drawing in the line of text. */
export const inlineDrawing = (placed: Placed, content: string): string =>
  `<w:drawing><wp:inline distT="0" distB="0" distL="0" distR="0"><wp:extent ${extentOf(placed)}/>` +
  `${frameElement(placed, content)}</wp:inline></w:drawing>`

/** Where a drawing stands that text flows around. */
export interface ShapePlace {
  /**
   * Distances are in twentieths of a point, measured from what `horizontal` and `vertical` name.
   */
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  readonly horizontal: string
  readonly vertical: string
  /**
   * The name of a wrap element without its prefix, such as "wrapSquare"; it is written into the
   * markup as it stands.
   */
  readonly wrap: string
  readonly isBehind: boolean
  /** Such as "center", in place of a distance. */
  readonly alignX?: string | undefined
  readonly alignY?: string | undefined
  /** Shapes with higher numbers cover others. */
  readonly order?: number
}

/**
 * The place in the list is the stored number. 0 means no alignment, so the distance counts.
 */
const POSITIONS_X = [undefined, 'left', 'center', 'right', 'inside', 'outside']
const POSITIONS_Y = [undefined, 'top', 'center', 'bottom', 'inside', 'outside']

/** Where a shape stands by properties that newer programs write beside its anchor. */
export function placeByProperties(properties: ReadonlyMap<string, string>): Partial<ShapePlace> {
  // A missing property gives -1, which is in none of the lists and so ends as undefined.
  const number = (name: string) => Number(properties.get(name) ?? -1)
  const horizontal = ['margin', 'page', 'column', 'character'][number('posrelh')]
  const vertical = ['margin', 'page', 'paragraph', 'line'][number('posrelv')]
  // The first two keys are left out when unknown, so spreading the result over another place keeps
  // its values. The alignments are there even when undefined and would replace earlier ones.
  return {
    ...(horizontal ? { horizontal } : {}),
    ...(vertical ? { vertical } : {}),
    alignX: POSITIONS_X[number('posh')],
    alignY: POSITIONS_Y[number('posv')],
  }
}

/**
 * An alignment takes precedence, and the distance is then not written.
 */
const positionOf = (align: string | undefined, distance: number) =>
  align ? `<wp:align>${align}</wp:align>` : `<wp:posOffset>${Math.round(distance * EMU)}</wp:posOffset>`

export function floatingDrawing(placed: Placed, place: ShapePlace, content: string): string {
  // `wrapSquare` needs to say on which sides text may stand; the other kinds are written as empty
  // elements.
  const wrap = place.wrap === 'wrapSquare' ? '<wp:wrapSquare wrapText="bothSides"/>' : `<wp:${place.wrap}/>`
  return (
    `<w:drawing><wp:anchor distT="0" distB="0" distL="114300" distR="114300" simplePos="0" relativeHeight="${place.order ?? placed.id}" ` +
    `behindDoc="${place.isBehind ? 1 : 0}" locked="0" layoutInCell="1" allowOverlap="1"><wp:simplePos x="0" y="0"/>` +
    `<wp:positionH relativeFrom="${place.horizontal}">${positionOf(place.alignX, place.left)}</wp:positionH>` +
    `<wp:positionV relativeFrom="${place.vertical}">${positionOf(place.alignY, place.top)}</wp:positionV>` +
    `<wp:extent ${extentOf(placed)}/><wp:effectExtent l="0" t="0" r="0" b="0"/>${wrap}` +
    `${frameElement(placed, content)}</wp:anchor></w:drawing>`
  )
}

/**
 * Keys are the stored shape numbers; both 1 and 202 are drawn as rectangles.
 */
const SHAPES: Readonly<Record<string, string>> = {
  1: 'rect',
  2: 'roundRect',
  3: 'ellipse',
  4: 'diamond',
  5: 'triangle',
  20: 'line',
  202: 'rect',
}

/** A shape, with the text in it. Nothing for kinds that can't be drawn and hold no text. */
export function shapeElement(
  placed: Placed,
  properties: ReadonlyMap<string, string>,
  text: string | undefined,
): string | undefined {
  // A kind that isn't listed becomes a rectangle if it has text, so the text isn't lost. Empty
  // text counts as text here; only undefined doesn't.
  const shape = SHAPES[properties.get('shapeType') ?? ''] ?? (text === undefined ? undefined : 'rect')
  if (!shape) return undefined
  // Colours are numbers with red in the lowest byte.
  const color = (name: string, otherwise: number) => {
    // Only the lower 24 bits are colour. The bytes are then turned round, as the markup wants red
    // first: 0x0000ff becomes FF0000.
    const value = Number(properties.get(name) ?? otherwise) & 0xffffff
    const hex = [value & 255, (value >> 8) & 255, value >> 16].map((part) => part.toString(16).padStart(2, '0'))
    return `<a:solidFill><a:srgbClr val="${hex.join('').toUpperCase()}"/></a:solidFill>`
  }
  // A line has no area, so it gets no fill whatever its properties say. Other shapes are white
  // unless they name a colour or turn the fill off.
  const fill = properties.get('fFilled') === '0' || shape === 'line' ? '<a:noFill/>' : color('fillColor', 0xffffff)
  const line = properties.get('fLine') === '0' ? '<a:noFill/>' : color('lineColor', 0)
  const isTurned = ['fFlipV', 'fFlipH'].map((name) =>
    properties.get(name) === '1' ? ` ${name === 'fFlipV' ? 'flipV' : 'flipH'}="1"` : '',
  )
  // Stored degrees have 16 bits of fraction, and the markup counts in 60000ths of a degree:
  // 5898240 is 90 degrees and gives 5400000.
  const turn = Math.round((Number(properties.get('rotation') ?? 0) / 65_536) * 60_000)
  const body = properties.get('fFitShapeToText') === '1' ? '<wps:bodyPr><a:spAutoFit/></wps:bodyPr>' : '<wps:bodyPr/>'
  const box = text === undefined ? '' : `<wps:txbx><w:txbxContent>${text}</w:txbxContent></wps:txbx>`
  // The order of the elements is set by the schema: outline, fill and line first, then the text
  // box, then its body properties. A line width of 0, or one that isn't a number, falls back to
  // 9525 EMU, three quarters of a point.
  return (
    `<a:graphicData uri="${SHAPE}"><wps:wsp><wps:cNvSpPr${box ? ' txBox="1"' : ''}/><wps:spPr>` +
    `<a:xfrm${turn ? ` rot="${turn}"` : ''}${isTurned.join('')}><a:off x="0" y="0"/><a:ext ${extentOf(placed)}/></a:xfrm>` +
    `<a:prstGeom prst="${shape}"><a:avLst/></a:prstGeom>${fill}` +
    `<a:ln w="${Number(properties.get('lineWidth') ?? 9525) || 9525}">${line}</a:ln></wps:spPr>${box}${body}</wps:wsp></a:graphicData>`
  )
}
