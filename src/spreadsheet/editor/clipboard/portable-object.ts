/*
 * Turns drawings placed on a sheet into what other programs can take: a payload of portable
 * elements from portableObject, or plain HTML from objectHtml. Both get a picture through
 * pictureOf, which yields a data URL with the crop applied, or nothing. For the payload,
 * drawnElement builds each element at the origin and portableObject then moves it to the place of
 * its member. Sizes of lines change from points to pixels on the way, and defaults of the sheet
 * are written out, so the element carries its whole look.
 */
import { OFFICE_DRAWING_VERSION, type OfficeDrawingPayload } from '@/graphics/payloads'
import { croppedPlace, seenPart, turnedPicture } from '@/graphics/pictures'
import {
  canvasGeometryOf,
  type DrawingElement,
  inReadingOrder,
  mirroredGeometry,
  presetOutline,
  translateElements,
} from '@/graphics/shapes'
import { escapeHtml } from '@/ooxml'
import { drawingAssets, type DrawingRecord, isLineShape, roomAroundWords } from '../../session'
import type { PlacedDrawing } from '../grid/objects/object-group'
import { presetShapeName } from '../grid/objects/preset-shape-name'

/**
 * Drops keys whose value is undefined, while null, false, 0 and empty text stay. The result is
 * still typed as T, so a key that T requires can be missing.
 */
const present = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T

/** What is seen of a picture, as others know no crop; nothing where its bytes are held elsewhere. */
function pictureOf({ type, data = '', anchor, style }: DrawingRecord): string | undefined {
  const src = type === 'image' ? drawingAssets.displaySrc(data) : ''
  // Only a data URL carries the bytes along. For anything else drawnElement leaves the picture
  // out, and objectHtml falls back on words or a name.
  if (!src.startsWith('data:')) return undefined
  const { width, height } = anchor
  const picture = croppedPlace(style?.crop ?? {}, anchor)
  // Where no cropped place or no seen part comes back, the whole picture goes.
  return (picture && seenPart(src, { width, height, picture })) ?? src
}

/** A picture or shape of a sheet as other editors take it; nothing for a picture whose bytes are held elsewhere. */
function drawnElement(drawing: DrawingRecord): DrawingElement | undefined {
  const { id, type, name, altText, anchor, text, shapeType = 'rectangle', customGeometry, style = {} } = drawing
  const { flipH, flipV, startArrow, endArrow } = style
  const { opacity, rotation, fillEnabled, fill, fillGradient, lineEnabled, lineColor, lineWidth, lineDash } = style
  const { width, height } = anchor
  // The position stays at zero here because portableObject adds the member's x and y afterwards.
  const common = present({ id, name, opacity, rotation, x: 0, y: 0, width, height })
  if (type === 'image') {
    const src = pictureOf(drawing)
    // A picture has a frame only with a line colour of its own, unlike shapes, which fall back on
    // a default one. Points become pixels: 0.75 * 4 / 3 = 1. Without a frame the value is false or
    // undefined, and spreading that adds nothing.
    const frame = lineColor &&
      lineEnabled !== false && { stroke: lineColor, strokeWidth: ((lineWidth ?? 0.75) * 4) / 3 }
    return src
      ? (present({ ...common, kind: 'image', src, altText: altText ?? '', flipH, flipV, ...frame }) as DrawingElement)
      : undefined
  }
  // Widths are points in the sheet and pixels in the element: the default 1.5 gives 2. Pasting
  // multiplies by 0.75, which leads back to 1.5.
  const line = {
    stroke: lineEnabled === false ? 'none' : (lineColor ?? '#4EA72E'),
    strokeWidth: ((lineWidth ?? 1.5) * 4) / 3,
    dashPattern: lineDash && (lineDash === 'dot' ? 'dot' : 'dash'),
  } as const
  if (!customGeometry && isLineShape(shapeType)) {
    // A connector tells its direction by the sign of its size, not by flip flags. With a width of
    // 100, flipH gives x 100 and width -100, so the line runs from the right edge to the left.
    const across = flipH ? { x: width, width: -width } : { x: 0, width }
    const down = flipV ? { y: height, height: -height } : { y: 0, height }
    // An arrow has a triangle at its end only if the style names no head; an explicit endArrow
    // wins, whatever it says.
    const heads = { startArrow, endArrow: endArrow ?? (shapeType === 'arrow' ? 'triangle' : undefined) }
    const connectorType = shapeType.startsWith('bent')
      ? 'elbow'
      : shapeType.startsWith('curved')
        ? 'curved'
        : 'straight'
    // `across` and `down` must be spread after `common`, as they replace its x, y, width and
    // height.
    return present({
      ...common,
      ...line,
      ...across,
      ...down,
      ...heads,
      kind: 'connector',
      connectorType,
    }) as DrawingElement
  }
  const outlineOf = (name: string) => presetOutline(name, width, height)
  const { beside, above } = roomAroundWords(anchor)
  // An unmirrored preset is told by its name alone. A mirrored one needs its outline, looked up by
  // the sheet's own name first and then by the preset name.
  const preset = flipH || flipV ? (outlineOf(shapeType) ?? outlineOf(presetShapeName(shapeType))) : undefined
  const outline = customGeometry ?? preset
  // The first stop of a gradient doubles as the flat fill. The names of gradient types and fields
  // are the reverse of those that styleOf maps when a drawing is pasted, so a change here needs
  // one there.
  return present({
    ...common,
    ...line,
    kind: 'shape',
    shapeType: presetShapeName(shapeType),
    geometry: outline && mirroredGeometry(canvasGeometryOf(outline), { flipH, flipV }),
    fill: fillEnabled === false ? 'none' : (fillGradient?.stops[0]?.color ?? fill ?? '#E2F0D9'),
    fillGradient: fillGradient && {
      type: fillGradient.type === 'path' ? 'radial' : 'linear',
      angle: fillGradient.degree,
      stops: fillGradient.stops.map(({ position, color }) => ({ offset: position, color })),
    },
    text,
    // Larger shapes have the room that is usual elsewhere, too.
    textMargins: text && !(beside && above) ? { left: beside, right: beside, top: above, bottom: above } : undefined,
    textFormat: {
      color: style.textColor ?? '#242424',
      fontSizePt: style.fontSize ?? 14,
      bold: style.bold === true,
      ...(style.fontFamily && { fontFamily: style.fontFamily }),
    },
    textAlignment: style.textAlign ?? 'center',
    verticalAlignment: style.verticalAlign ?? 'middle',
  }) as DrawingElement
}

export function portableObject(members: readonly PlacedDrawing[]): OfficeDrawingPayload | undefined {
  const elements = members.flatMap(({ record, x, y }) => {
    const element = drawnElement(record)
    return element ? translateElements([element], x, y) : []
  })
  // A selection that yields no element gives undefined rather than a payload with an empty list.
  return elements.length > 0
    ? { kind: 'office-drawing', version: OFFICE_DRAWING_VERSION, source: 'xlsx', elements }
    : undefined
}

/** The shapes of a group in the order of their words. */
export const asRead = (members: readonly PlacedDrawing[]): readonly PlacedDrawing[] =>
  inReadingOrder(members.map((one) => ({ ...one, width: one.record.anchor.width, height: one.record.anchor.height })))

/** What programs that know no drawings take: pictures, and the words of shapes. One that has neither is named. */
export function objectHtml(members: readonly PlacedDrawing[]): string {
  const records = members.map(({ record }) => record)
  // Records with neither words nor a usable picture are left out as long as another has something
  // to tell. If none has, the first stands for all by its name; no members at all give an empty
  // string.
  const telling = records.filter((record) => record.text || pictureOf(record))
  return (telling.length > 0 ? telling : records.slice(0, 1))
    .map((record) => {
      const { text, name, altText = '', anchor, style } = record
      const source = pictureOf(record)
      // Escaping comes before the line breaks are put in, or the br tags would be escaped as well.
      if (!source) return `<p>${escapeHtml(text || name).replaceAll('\n', '<br>')}</p>`
      // Size and source are taken from the result together, since a turned picture can need
      // another box than its anchor.
      const { src, width, height } = turnedPicture({ ...anchor, src: source }, style?.rotation)
      const size = `width="${Math.round(width)}" height="${Math.round(height)}"`
      return `<p><img src="${escapeHtml(src)}" alt="${escapeHtml(altText)}" ${size}></p>`
    })
    .join('')
}
