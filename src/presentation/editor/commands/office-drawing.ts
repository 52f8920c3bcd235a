import { isChartMarkup, portableChartMarkup } from '@/graphics/charts'
import {
  OFFICE_DRAWING_VERSION,
  type OfficeChart,
  type OfficeDiagram,
  type OfficeDrawingPayload,
  portableLink,
} from '@/graphics/payloads'
import {
  type Box,
  canvasGeometryOf,
  customGeometryOf,
  cutOutline,
  drawnBounds,
  type DrawingElement,
  type DrawingGradient,
  type DrawingTextFormat,
  type DrawingTextRun,
  mirroredGeometry,
  type Point,
  presetOutline,
  rotatePoint,
  scaleWithText,
} from '@/graphics/shapes'
import { seenPart } from '@/graphics/pictures'
import { createDrawingmlSmartArt, portableSmartArt, requestOfPortableSmartArt } from '@/graphics/smartart'
import { writtenSymbols } from '@/text/fonts'
import { beginsRightToLeft } from '@/text/scripts'
import { normalizeHexColor } from '@/ui/base'
import {
  alphaOf,
  type EditorAction,
  gluedEnd,
  isPptxShapeName,
  nearestSite,
  type PptxChartElement,
  type PptxConnectorEnd,
  type PptxDiagramElement,
  type PptxElement,
  type PptxGradient,
  type PptxImageElement,
  type PptxLineEnd,
  type PptxPaint,
  type PptxParagraph,
  type PptxRun,
  type PptxRunStyle,
  type PptxShapeElement,
  type PptxTableElement,
  type PptxTextElement,
  type PptxTheme,
  withEnds,
} from '../../model'
import {
  autoNumberLabels,
  croppedBox,
  recoloringSteps,
  showsBullet,
  withSharedCut,
  withWrittenSymbols,
  writtenFamily,
} from '../../render'
import { INSETS, measureText } from '../../session'
import { writtenText } from '../text/equations'
import { legibleTexts } from './legible-texts'

/*
 * Shapes, lines, pictures, diagrams and charts as every editor of the suite takes them. Tables among them become boxes;
 * tables alone go another way.
 */

const defined = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T

const dashOf = (dash = '') => (/dot/i.test(dash) ? 'dot' : /dash/i.test(dash) ? 'dash' : 'solid')

/** Shared drawings have colours of six digits; how far one lets through stands beside it. */
const plainColor = (css: string | undefined): string | undefined => normalizeHexColor(css ?? '') ?? css
const opacityOfColor = (css: string | undefined): number | undefined => {
  const alpha = alphaOf(css)
  return alpha === 1 ? undefined : alpha
}

function textFormat(given: Partial<PptxRun>): DrawingTextFormat {
  const run = withWrittenSymbols(given)
  const style = { ...run, fontFamily: writtenFamily(run) }
  const { fontFamily, fontSize, bold, italic, underline, strike, color } = withSharedCut(style)
  return defined({
    fontFamily,
    fontSizePt: fontSize,
    bold,
    italic,
    underline: underline ? 'single' : undefined,
    strikethrough: strike ? true : undefined,
    color: plainColor(color),
  })
}

/** What a run doesn't say, it has from the first one. */
const PLAIN: DrawingTextFormat = { bold: false, italic: false, underline: 'none' }
const runFormat = (run: PptxRun): DrawingTextFormat => ({ ...PLAIN, ...textFormat(run) })

/** Of these fonts the letters are pictures. */
const PICTURE_FONTS = /wingdings|webdings|symbol/i

/** Shapes and cells of other editors have no lists: what stands before an item becomes a part of its text. */
export function markersOf(paragraphs: readonly PptxParagraph[]): readonly string[] {
  const numbers = autoNumberLabels(paragraphs)
  const levels = paragraphs.flatMap((paragraph) => (showsBullet(paragraph) ? [paragraph.level ?? 0] : []))
  const outermost = Math.min(...levels)
  return paragraphs.map((paragraph, index) => {
    if (!showsBullet(paragraph)) return ''
    const { level = 0, bulletChar = '•', bulletFontFamily = '' } = paragraph
    // Diagrams write theirs twice.
    const sign = String.fromCodePoint(bulletChar.codePointAt(0) ?? 0x2022)
    const common = writtenSymbols(bulletFontFamily, sign) ?? sign
    const written = PICTURE_FONTS.test(bulletFontFamily) && /[\0-ÿ\uE000-\uF8FF]/.test(common) ? '•' : common
    return `${'    '.repeat(level - outermost)}${numbers[index] ?? written} `
  })
}

/** Of a usual line, as a share of the size of its letters. */
const LINE_HEIGHT = 1.2

/** The line of a link runs below its letters only. */
function markerFormat({ runs: [first] }: PptxParagraph): DrawingTextFormat {
  const { underline: _, strikethrough: __, ...format } = textFormat(first ?? {})
  return { ...PLAIN, ...format }
}

/** As high as a gap of the text is: an empty line with the distances around it. Nothing where that is a usual line. */
function gapFormat(paragraphs: readonly PptxParagraph[], index: number, scale: number): DrawingTextFormat | undefined {
  const { runs, lineSpacing, spaceBefore, spaceAfter, endRunStyle } = paragraphs[index]!
  if (runs.length) return undefined
  const usual = paragraphs.find((one) => one.runs.length)?.runs[0]?.fontSize ?? 18
  const size = (endRunStyle?.fontSize ?? usual / scale) * scale
  const pointsOf = (measure: PptxParagraph['spaceBefore']) =>
    !measure ? 0 : measure.unit === 'pt' ? measure.value * scale : (measure.value / 100) * size * LINE_HEIGHT
  const [above, below] = [paragraphs[index - 1], paragraphs[index + 1]]
  const around = [
    spaceBefore,
    spaceAfter,
    above?.runs.length && above.spaceAfter,
    below?.runs.length && below.spaceBefore,
  ]
  const line = lineSpacing ? pointsOf(lineSpacing) : size * LINE_HEIGHT
  const height = around.reduce((sum, one) => sum + pointsOf(one || undefined), line)
  const fontSizePt = Math.round((height / LINE_HEIGHT) * 2) / 2
  return Math.abs(fontSizePt - usual) < usual / 10 ? undefined : { fontSizePt }
}

/**
 * Other editors know no tab stops. Where words end at one or have their middle there, as in a table of contents, a blank
 * keeps them in their line.
 */
function withBlanksForTabs(paragraph: PptxParagraph): PptxParagraph {
  if (!paragraph.tabStops?.some(({ align = 'l' }) => align !== 'l')) return paragraph
  let isBegun = false
  const runs = paragraph.runs.map((run) => {
    const text = (isBegun ? run.text : run.text.replace(/^\t+/, '')).replaceAll('\t', ' ')
    isBegun ||= text !== ''
    return { ...run, text }
  })
  return { ...paragraph, runs }
}

function textOf({
  paragraphs: given,
  verticalAlign,
  ...fit
}: Pick<PptxTextElement, 'paragraphs' | 'verticalAlign' | 'autoFit'>): Partial<DrawingElement> {
  const scale = fontScaleOf(fit)
  const shrunk = (run: PptxRun): PptxRun =>
    scale === 1 || !run.fontSize ? run : { ...run, fontSize: Math.round(run.fontSize * scale * 2) / 2 }
  const paragraphs = given.map(withBlanksForTabs).map((one) => ({ ...one, runs: one.runs.map(shrunk) }))
  const [first] = paragraphs
  const markers = markersOf(paragraphs)
  const gaps = paragraphs.map((_, index) => gapFormat(paragraphs, index, scale))
  const runs = paragraphs.flatMap((paragraph, index) => [
    { text: (index > 0 ? '\n' : '') + markers[index]!, format: { ...markerFormat(paragraph), ...gaps[index] } },
    ...paragraph.runs.map((run) =>
      defined({
        text: writtenText([run]),
        format: runFormat(run),
        hyperlink: portableLink(run.hyperlink),
        equation: run.math?.tree,
      }),
    ),
  ])
  const textRuns = runs.filter(({ text }) => text !== '')
  const looks = new Set(textRuns.filter(({ text }) => text.trim()).map(({ format }) => JSON.stringify(format)))
  const isMoreThanText = textRuns.some((run) => 'hyperlink' in run || 'equation' in run) || gaps.some(Boolean)
  const { lineSpacing: { unit, value: spacing } = { unit: 'percent', value: 100 } } = first ?? {}
  const lines = unit === 'pt' ? 100 : Math.max(10, spacing - (fit.autoFit?.lineSpacingReduction ?? 0))
  const alignment = { l: 'left', left: 'left', ctr: 'center', center: 'center', r: 'right', right: 'right' } as const
  return defined({
    text: textRuns.map(({ text }) => text).join(''),
    ...((looks.size > 1 || isMoreThanText) && { textRuns }),
    textFormat: textFormat(first?.runs[0] ?? {}),
    // Other editors don't justify lines.
    textAlignment: alignment[first?.align as keyof typeof alignment] ?? 'left',
    verticalAlignment: verticalAlign === 'ctr' ? 'middle' : verticalAlign === 'b' ? 'bottom' : 'top',
    lineSpacing: lines === 100 ? undefined : lines / 100,
  } as const)
}

/** The box that a text really takes: what runs over its edge here would be hidden elsewhere. */
function boxOfText(element: PptxTextElement): Pick<DrawingElement, 'y' | 'height'> {
  const { y, height, rotation, verticalAlign, paragraphs } = element
  // Parts of an illustration are often lower than a line of letters.
  if (!paragraphs.some(({ runs }) => runs.some(({ text }) => text))) return { y, height }
  const { shownHeight, availableHeight } = measureText(element)
  const more = rotation ? 0 : shownHeight - availableHeight
  if (more <= 1) return { y, height }
  return { y: y - (verticalAlign === 'b' ? more : verticalAlign === 'ctr' ? more / 2 : 0), height: height + more }
}

/** Other editors break lines at the margins, also where words run over them here: those get the whole width. */
function marginsOf({ padding, wrap, paragraphs: [first] }: PptxTextElement): DrawingElement['textMargins'] {
  if (wrap !== 'none') return padding
  const { align = 'l' } = first ?? {}
  return { ...INSETS, ...padding, ...(align !== 'r' && { right: 0 }), ...(/^(?:ctr|r)$/.test(align) && { left: 0 }) }
}

/** Letters that shrink to fit are as small elsewhere. */
const fontScaleOf = ({ autoFit }: Partial<Pick<PptxTextElement, 'autoFit'>>): number =>
  autoFit?.type === 'normal' ? (autoFit.fontScale ?? 100) / 100 : 1

/** What is seen of a picture: other editors know no crop, no colour that lets through, and no other colours. */
function seenSource(
  src: string,
  { width, height, flipH, flipV }: PptxElement,
  { crop, fillRect, imageEffects }: Pick<PptxImageElement, 'crop' | 'fillRect' | 'imageEffects'>,
): string {
  const { colorChange, opacity = 1 } = imageEffects ?? {}
  const { from = '', to } = colorChange ?? {}
  const recoloring = recoloringSteps(imageEffects)
  const clearColor = to === 'transparent' || alphaOf(to) === 0 ? normalizeHexColor(from) : undefined
  const isCut = [crop, fillRect].some((rect) => Object.values(rect ?? {}).some((side) => side !== 0))
  if (!isCut && !flipH && !flipV && !clearColor && !recoloring && opacity === 1) return src
  const whole = croppedBox(crop, fillRect)
  const picture = {
    x: whole.left * width,
    y: whole.top * height,
    width: whole.width * width,
    height: whole.height * height,
  }
  return seenPart(src, defined({ width, height, picture, flipH, flipV, clearColor, recoloring, opacity })) ?? src
}

/** The same for programs that take one picture and nothing else. */
export function seenPicture(element: PptxImageElement): string {
  const { src = '', width, height } = element
  const seen = seenSource(src, element, element)
  const outline = cutOutline({ ...outlineFields(element), width, height })
  return (outline && seenPart(seen, { width, height, outline })) ?? seen
}

/** These look the same in a mirror. */
const EVEN = /^(?:rect|roundRect|ellipse|diamond|line)$/

/** The outline of a shape or picture, written out where it isn't the usual one of its name. */
function outlineFields({
  shapeType,
  shapeAdjustments = [],
  customGeometry,
  width,
  height,
  flipH,
  flipV,
}: PptxTextElement | PptxShapeElement | PptxImageElement): Pick<DrawingElement, 'shapeType' | 'geometry'> {
  const isFlipped = (flipH || flipV) && (customGeometry !== undefined || !EVEN.test(shapeType ?? 'rect'))
  const isOwn = shapeType !== undefined && (isFlipped || shapeAdjustments.length > 0)
  const outline = customGeometry ?? (isOwn && presetOutline(shapeType, width, height, shapeAdjustments))
  if (!outline) return defined({ shapeType })
  return defined({ shapeType, geometry: mirroredGeometry(canvasGeometryOf(outline), { flipH, flipV }) })
}

/** A picture in a shape goes as a picture with the shape's outline, its words as a box over it. */
function drawingElements(element: PptxElement): DrawingElement[] {
  const drawn = drawingElement(element)
  const { fillImage } = element as PptxPaint
  if (drawn?.kind !== 'shape' || !fillImage?.src) return drawn ? [drawn] : []
  const { text, textRuns: _runs, textFormat: _format, fill: _fill, fillGradient: _gradient, ...look } = drawn
  const src = seenSource(fillImage.src, element, defined({ ...fillImage, imageEffects: fillImage.effects }))
  const picture: DrawingElement = { ...look, kind: 'image', src, altText: '' }
  const words = { ...drawn, id: `${drawn.id}-text`, fill: 'none', stroke: 'none', fillGradient: undefined }
  return [picture, ...(text ? [words] : [])].map(defined)
}

/** Where a line with corners turns; nothing for the usual way with two of them in its middle, which others find, too. */
function bendsOf(line: PptxShapeElement): readonly Point[] | undefined {
  const { x, y, width, height, flipH, flipV, rotation = 0, shapeAdjustments, connector } = line
  if (connector?.type !== 'elbow' || (!connector.preset && !shapeAdjustments?.length)) return undefined
  const share = (name: string) => (shapeAdjustments?.find((one) => one.name === name)?.value ?? 50_000) / 100_000
  const [first, second, third] = ['adj1', 'adj2', 'adj3'].map(share) as [number, number, number]
  const shares: Readonly<Record<string, readonly (readonly [number, number])[]>> = {
    bentConnector2: [[1, 0]],
    bentConnector3: [first, first].map((along, i) => [along, i] as const),
    bentConnector4: [
      [first, 0],
      [first, second],
      [1, second],
    ],
    bentConnector5: [
      [first, 0],
      [first, second],
      [third, second],
      [third, 1],
    ],
  }
  const middle = { x: x + width / 2, y: y + height / 2 }
  return shares[connector.preset ?? 'bentConnector3']?.map(([along, across]) => {
    const point = { x: x + width * (flipH ? 1 - along : along), y: y + height * (flipV ? 1 - across : across) }
    return rotatePoint(point, middle, rotation)
  })
}

/** From where to where a line runs; nothing for other shapes, and for those with words. */
function lineOf(element: PptxTextElement | PptxShapeElement): Partial<DrawingElement> | undefined {
  if (element.type === 'shape' && element.connector) {
    const { type, start, end } = element.connector
    return {
      x: start.x,
      y: start.y,
      width: end.x - start.x,
      height: end.y - start.y,
      connectorType: type,
      routePoints: bendsOf(element),
      fromElementId: start.elementId,
      toElementId: end.elementId,
      fromConnectionSite: start.connectionIndex,
      toConnectionSite: end.connectionIndex,
    }
  }
  const { shapeType, x, y, width, height, flipH, flipV, rotation = 0 } = element
  const hasWords =
    element.type === 'text' && element.paragraphs.some(({ runs }) => runs.some(({ text }) => text.trim()))
  if (shapeType !== 'line' || hasWords) return undefined
  const middle = { x: x + width / 2, y: y + height / 2 }
  const start = rotatePoint({ x: flipH ? x + width : x, y: flipV ? y + height : y }, middle, rotation)
  return { ...start, width: 2 * (middle.x - start.x), height: 2 * (middle.y - start.y) }
}

function drawingElement(element: PptxElement): DrawingElement | undefined {
  const { id, name, hidden, x, y, width, height, opacity, rotation } = element
  const hyperlink = portableLink(element.hyperlink)
  const common = defined({ id, name, hidden, x, y, width, height, opacity, rotation, hyperlink })
  if (element.type !== 'shape' && element.type !== 'text' && element.type !== 'image') return undefined
  const { border, borderWidth, line } = element
  const lineColor = line?.color ?? border
  const stroke = defined({
    stroke: plainColor(lineColor),
    strokeOpacity: opacityOfColor(lineColor),
    strokeWidth: line?.width ?? borderWidth,
  })
  if (element.type === 'image') {
    const { src, description, title } = element
    const frame = outlineFields(element)
    const altText = description ?? title ?? name ?? ''
    return src
      ? { ...common, kind: 'image', src: seenSource(src, element, element), altText, ...frame, ...stroke }
      : undefined
  }
  const way = lineOf(element)
  if (way) {
    return defined({
      ...common,
      kind: 'connector' as const,
      rotation: undefined,
      ...way,
      ...stroke,
      dashPattern: dashOf(line?.dash),
      startArrow: line?.headEnd?.type,
      endArrow: line?.tailEnd?.type,
    })
  }
  const isBox = element.type === 'text' && element.isTextBox
  const { shapeType, geometry } = outlineFields(element)
  const fill = element.fillGradient?.stops[0]?.color ?? element.fill ?? 'none'
  return defined({
    ...common,
    kind: 'shape' as const,
    shapeType: shapeType ?? (isBox ? 'textBox' : 'rect'),
    geometry,
    fill: plainColor(fill),
    fillOpacity: opacityOfColor(fill),
    fillGradient: element.fillGradient && sharedGradient(element.fillGradient),
    ...stroke,
    // Other canvases would draw a line of their own.
    stroke: stroke.stroke ?? 'none',
    ...(element.type === 'text' && { ...boxOfText(element), textMargins: marginsOf(element), ...textOf(element) }),
  })
}

/** Shared drawings count angles from left to right, and places from 0 to 1. */
const sharedGradient = ({ type, angle = 90, stops }: PptxGradient): DrawingGradient => ({
  type: type === 'linear' ? 'linear' : 'radial',
  ...(type === 'linear' && { angle: (angle + 270) % 360 }),
  stops: stops.map(({ position, color }) =>
    defined({ offset: position / 100, color: plainColor(color)!, opacity: opacityOfColor(color) }),
  ),
})

const ownGradient = ({ type, angle = 0, stops }: DrawingGradient): PptxGradient => ({
  ...(type === 'radial'
    ? { type: 'path', path: 'circle', fillToRect: MIDDLE }
    : { type: 'linear', angle: (angle + 90) % 360 }),
  stops: stops.map(({ offset, color, opacity = 1 }) => ({ position: offset * 100, color: faded(color, opacity) })),
})
/** Six hexadecimal digits and an opacity as one colour. */
function faded(color: string, opacity: number): string {
  const digits = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(color)
  if (!digits || opacity >= 1) return color
  return `rgba(${digits
    .slice(1)
    .map((pair) => parseInt(pair, 16))
    .join(', ')}, ${Math.round(opacity * 1000) / 1000})`
}
/** How far copies stand from what they would cover, in pixels. */
export const STEP = 24
const MIDDLE = { left: 0.5, top: 0.5, right: 0.5, bottom: 0.5 }

const total = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0)

/** Rows are as high as their texts need, whatever the file says. */
export const drawnRowHeights = ({ rows, colWidths }: Pick<PptxTableElement, 'rows' | 'colWidths'>): number[] =>
  rows.map(({ height, cells }) =>
    Math.max(
      height,
      ...cells.map(({ text, merged, rowSpan = 1, colSpan = 1, padding }, column) => {
        if (merged || rowSpan > 1) return 0
        const box = { x: 0, y: 0, width: total(colWidths.slice(column, column + colSpan)), height }
        return measureText({ id: '', type: 'text', ...box, paragraphs: text, ...(padding && { padding }) })
          .suggestedHeight
      }),
    ),
  )

/** One box for each cell that isn't covered. */
function tableBoxes(table: PptxTableElement): DrawingElement[] {
  const { id, x, y, colWidths, rightToLeft } = table
  const rows = table.rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell) => ({ ...cell, text: cell.text.map(withBlanksForTabs) })),
  }))
  const heights = drawnRowHeights({ rows, colWidths })
  return rows.flatMap(({ cells }, row) =>
    cells.flatMap(({ text, rowSpan = 1, colSpan = 1, merged, fill, borders, verticalAlign, padding }, column) => {
      if (merged) return []
      // A box has one line for all sides: that between the rows, as the one around the table would stand out.
      const isLast = row > 0 && row + rowSpan >= rows.length
      const border = isLast ? (borders?.top ?? borders?.bottom) : (borders?.bottom ?? borders?.top)
      const width = total(colWidths.slice(column, column + colSpan))
      const before = total(colWidths.slice(0, column))
      return defined({
        id: `${id}-${row + 1}-${column + 1}`,
        kind: 'shape' as const,
        shapeType: 'rect',
        x: x + (rightToLeft ? total(colWidths) - before - width : before),
        y: y + total(heights.slice(0, row)),
        width,
        height: total(heights.slice(row, row + rowSpan)),
        fill: plainColor(fill ?? 'none'),
        fillOpacity: opacityOfColor(fill),
        stroke: plainColor(border?.color),
        strokeWidth: border?.width,
        textMargins: padding,
        ...textOf({ paragraphs: text, verticalAlign: verticalAlign === 'mid' ? 'ctr' : verticalAlign }),
      })
    }),
  )
}

function officeDiagram(element: PptxDiagramElement): OfficeDiagram | undefined {
  const { id, name, title, x, y, width, height, diagram, diagramLayout, appearance } = element
  const content = diagram && portableSmartArt(diagram, diagramLayout, appearance)
  const shapes = legibleTexts(element.diagramDrawingElements ?? []).flatMap((shape) => {
    // Their texts fit already.
    return drawingElements(shape).map((drawn) =>
      drawn.kind === 'shape' ? { ...drawn, y: shape.y, height: shape.height } : drawn,
    )
  })
  const look = shapes.length > 0 && { shapes }
  return (
    content && ({ id, ...defined({ name: name ?? title }), x, y, width, height, ...content, ...look } as OfficeDiagram)
  )
}

/** Its markup must have come along (`portableRecords`), or it is written anew from what is shown. */
function officeChart({ id, name, description, x, y, width, height, chart, chartXml }: PptxChartElement) {
  const markup = portableChartMarkup(chartXml, chart)
  return markup && ({ id, ...defined({ name, altText: description }), x, y, width, height, markup } as OfficeChart)
}

/** Nothing when none of the elements has such a form. */
export function officeDrawingOf(
  elements: readonly PptxElement[],
  { width, height }: { readonly width: number; readonly height: number },
  theme?: PptxTheme,
): OfficeDrawingPayload | undefined {
  if (elements.every(({ type }) => type === 'table')) return undefined
  const parts = legibleTexts(elements).map((element) =>
    element.type === 'table' ? tableBoxes(element) : drawingElements(element),
  )
  const drawn = parts.flat()
  const stacked = <One extends OfficeDiagram | OfficeChart>(one: One | '' | undefined, index: number): One[] =>
    one ? [{ ...one, elementsBelow: parts.slice(0, index).flat().length }] : []
  const diagrams = elements.flatMap((element, index) =>
    element.type === 'diagram' ? stacked(officeDiagram(element), index) : [],
  )
  const charts = elements.flatMap((element, index) =>
    element.type === 'chart'
      ? stacked(officeChart(element), index).map((chart) => ({ ...chart, ...(theme && { themeColors: theme.colors }) }))
      : [],
  )
  if (!drawn.length && !diagrams.length && !charts.length) return undefined
  return {
    kind: 'office-drawing',
    version: OFFICE_DRAWING_VERSION,
    source: 'pptx',
    canvasWidthPx: width,
    canvasHeightPx: height,
    elements: drawn,
    ...(diagrams.length > 0 && { diagrams }),
    ...(charts.length > 0 && { charts }),
  }
}

const lineEnd = (name: string | undefined): PptxLineEnd | undefined => {
  if (!name || name === 'none') return undefined
  const known = ['triangle', 'stealth', 'diamond', 'oval', 'arrow'] as const
  return { type: known.find((one) => one === name) ?? (name === 'open' ? 'arrow' : 'triangle') }
}

const ALIGNMENTS = { left: 'l', center: 'ctr', right: 'r' } as const

function paragraphsOf({
  text = '',
  textRuns,
  textFormat = {},
  textAlignment,
  shapeType,
}: DrawingElement): PptxParagraph[] {
  const usual = shapeType === 'textBox' ? 'left' : 'center'
  const align = ALIGNMENTS[textAlignment ?? usual]
  const style = ({ fontFamily, fontSizePt, bold, italic, underline, color } = textFormat): PptxRunStyle =>
    defined({
      fontFamily,
      fontSize: fontSizePt,
      bold,
      italic,
      underline: underline && underline !== 'none' ? true : undefined,
      color,
    })
  const pieces = textRuns?.length
    ? textRuns.map((run) => {
        const { hyperlink } = run
        return { ...run, style: { ...style({ ...textFormat, ...run.format }), ...(hyperlink && { hyperlink }) } }
      })
    : [{ text, style: style() }]
  const lines: { runs: { text: string }[]; align: typeof align }[] = [{ runs: [], align }]
  for (const { text: words, style: look, textAlignment: own } of pieces as (DrawingTextRun & { style: object })[]) {
    for (const [index, part] of words.split('\n').entries()) {
      if (index > 0) lines.push({ runs: [], align })
      const line = lines.at(-1)!
      if (own) line.align = ALIGNMENTS[own]
      if (part) line.runs.push({ text: part, ...look })
    }
  }
  return lines.map((line) => {
    const isRightToLeft = beginsRightToLeft(line.runs.map(({ text: words }) => words).join(''))
    return defined({ ...line, rtl: isRightToLeft || undefined })
  })
}

/** An end of a line, on the shape that it holds on to where it meets one of its sides in the middle. */
function connectorEnd(
  at: { readonly x: number; readonly y: number },
  target: PptxElement | undefined,
  site: number | undefined,
  next: { readonly x: number; readonly y: number } | undefined,
  other: { readonly x: number; readonly y: number },
): PptxConnectorEnd {
  const [dx, dy] = next ? [next.x - at.x, next.y - at.y] : [0, 0]
  const towards = Math.abs(dx) > Math.abs(dy) ? (dx > 0 ? 'right' : 'left') : dy > 0 ? 'bottom' : 'top'
  const side = next ? towards : undefined
  if (!target) return defined({ ...at, side })
  // From the middle of a shape a line leaves on the side of its other end.
  const { x, y, width, height } = target
  const isInMiddle = Math.abs(at.x - x - width / 2) < width / 4 && Math.abs(at.y - y - height / 2) < height / 4
  const nearest = gluedEnd(target, nearestSite(target, isInMiddle ? other : at))
  const glued = site === undefined ? nearest : gluedEnd(target, site)
  const isThere = Math.hypot(glued.x - at.x, glued.y - at.y) < 1
  // Other programs draw the line to the side that the file names.
  return isThere ? glued : defined({ ...at, elementId: target.id, side, site: nearest.site })
}

function connectorOf(drawn: DrawingElement, common: object, shapes: ReadonlyMap<string, PptxElement>): PptxElement {
  const { x, y, width, height, stroke, strokeWidth, connectorType = 'straight', routePoints = [] } = drawn
  const [start, end] = [
    { x, y },
    { x: x + width, y: y + height },
  ]
  const targetOf = (id: string | undefined) => (id === undefined ? undefined : shapes.get(id))
  // Without a bend the line leads to its other end.
  const isLevel = Math.abs(width) < 1 || Math.abs(height) < 1
  const [first, last] =
    connectorType === 'straight'
      ? []
      : isLevel && !routePoints.length
        ? [end, start]
        : [routePoints[0], routePoints.at(-1)]
  const from = connectorEnd(start, targetOf(drawn.fromElementId), drawn.fromConnectionSite, first, end)
  const to = connectorEnd(end, targetOf(drawn.toElementId), drawn.toConnectionSite, last, start)
  const line = {
    ...common,
    type: 'shape',
    shapeType: 'line',
    line: defined({
      color: stroke,
      width: strokeWidth,
      dash: drawn.dashPattern === 'solid' ? undefined : drawn.dashPattern,
      headEnd: lineEnd(drawn.startArrow),
      tailEnd: lineEnd(drawn.endArrow),
    }),
    connector: { type: connectorType, start: from, end: to },
  } as PptxShapeElement
  // As many bends as other programs know names for.
  const isKnown =
    routePoints.length > 0 && first && routePoints.length <= 4 && leadsTo(from, first) && leadsTo(to, last!)
  return withEnds(line, from, to, connectorType, [], isKnown ? routePoints : undefined)
}

/** Whether a line leaves its end for the next bend by the side that the file names. */
function leadsTo({ x, y, side }: PptxConnectorEnd, next: Point): boolean {
  const [dx, dy] = [next.x - x, next.y - y]
  return side === 'left' ? dx < 0 : side === 'right' ? dx > 0 : side === 'top' ? dy < 0 : side === 'bottom' && dy > 0
}

/** Members of a group lie together on a slide, where the front-most of them was. */
function groupedTogether(elements: readonly DrawingElement[]): DrawingElement[] {
  const groups = new Map<string, DrawingElement[]>()
  for (const element of elements) {
    const { groupId } = element
    if (groupId !== undefined) groups.set(groupId, [...(groups.get(groupId) ?? []), element])
  }
  return elements.flatMap((element) => {
    const { groupId, ...single } = element
    const members = groupId === undefined ? [] : groups.get(groupId)!
    if (members.length < 2) return [single]
    return members.at(-1) === element ? members : []
  })
}

/** `shapes` are those that lines may hold on to. */
function elementOf(drawn: DrawingElement, shapes: ReadonlyMap<string, PptxElement>): PptxElement {
  const { id, kind, name, hidden, x, y, width, height, opacity, rotation, stroke, strokeWidth, shapeType } = drawn
  const { hyperlink, groupId } = drawn
  // Pasting numbers the group.
  const group = groupId !== undefined && { tags: { editorGroupId: groupId }, groupPath: ['1'] }
  const common = { ...defined({ id, name, hidden, x, y, width, height, opacity, hyperlink }), ...group }
  if (kind === 'image') {
    const { src, altText: description } = drawn
    const customGeometry = customGeometryOf(drawn.geometry)
    const frame = customGeometry ? { customGeometry } : shapeType && isPptxShapeName(shapeType) ? { shapeType } : {}
    const line = stroke && stroke !== 'none' ? defined({ color: stroke, width: strokeWidth }) : undefined
    const picture = { type: 'image', rotation, src, description, line, sourceMode: 'embed' } as const
    return defined({ ...common, ...frame, ...picture })
  }
  if (kind === 'connector') return connectorOf(drawn, common, shapes)
  const geometry = customGeometryOf(drawn.geometry)
  const isTextBox = shapeType === 'textBox'
  const fill = drawn.fill ?? (isTextBox ? undefined : '#FFFFFF')
  const shape = defined({
    ...common,
    rotation,
    ...(geometry ? { customGeometry: geometry } : shapeType && isPptxShapeName(shapeType) ? { shapeType } : {}),
    fill: drawn.fill === 'none' ? undefined : fill && faded(fill, drawn.fillOpacity ?? 1),
    fillGradient: drawn.fillGradient && ownGradient(drawn.fillGradient),
    line:
      stroke && stroke !== 'none'
        ? defined({
            color: stroke,
            width: strokeWidth,
            dash: drawn.dashPattern === 'solid' ? undefined : drawn.dashPattern,
          })
        : undefined,
  })
  const text = drawn.text || drawn.textRuns?.length
  if (!text && !isTextBox) return { ...shape, type: 'shape' }
  const { verticalAlignment = 'middle' } = drawn
  return {
    ...shape,
    type: 'text',
    ...(isTextBox && { isTextBox }),
    ...(drawn.textMargins && { padding: drawn.textMargins }),
    paragraphs: paragraphsOf(drawn),
    verticalAlign: ({ top: 't', middle: 'ctr', bottom: 'b' } as const)[verticalAlignment],
  }
}

/** People type into shapes that came without text, as into others. */
const withRoomForText = (element: PptxElement): PptxElement =>
  element.type === 'shape' && !element.connector && element.shapeType !== 'line'
    ? { ...element, type: 'text', verticalAlign: 'ctr', paragraphs: [{ align: 'ctr', runs: [] }] }
    : element

/** A diagram as it looked where it was copied: its direction, pictures, colours and links stay. */
function diagramOf(
  { id, name, shapes = [], isReversed, ...content }: OfficeDiagram,
  box: Box,
  factor: number,
): PptxDiagramElement {
  const { data, layout, appearance } = createDrawingmlSmartArt(id, requestOfPortableSmartArt(content))
  return {
    ...defined({ id, name }),
    ...box,
    type: 'diagram',
    diagram: { ...data, ...(isReversed && { direction: 'rev' }) },
    diagramLayout: layout,
    appearance: { ...appearance, ...content.appearance },
    diagramDrawingElements: shapes.map((shape) => elementOf(scaleWithText(shape, factor), new Map())),
  }
}

/** The edits that bring what another editor copied, no larger than the slide and on it. */
export function pastedDrawing(
  { elements, diagrams = [], charts = [], source }: OfficeDrawingPayload,
  slideId: string,
  slide: { readonly width: number; readonly height: number },
  /** What stands on the slide: its title isn't to be covered, nor anything else whole. */
  others: readonly PptxElement[] = [],
): EditorAction[] {
  const parts = [...elements, ...diagrams, ...charts]
  const { x: left = 0, y: top = 0, width: across = 0, height: down = 0 } = drawnBounds(parts) ?? {}
  // Objects in a text or on a sheet have no place that a slide could keep.
  const hasPlace = source !== 'docx' && source !== 'xlsx'
  const ends = others.filter(({ placeholder }) => placeholder?.type === 'title').map((one) => one.y + one.height)
  const titleEnd = Math.max(0, ...ends.filter((end) => end < slide.height * 0.35))
  const end = Math.max(top, titleEnd) + down
  const fits = hasPlace && left >= 0 && top >= 0 && left + across <= slide.width && end <= slide.height
  // Drawings come from larger sheets than slides are. A single picture may fill the slide.
  const margin = fits || parts.length < 2 ? 0 : STEP
  const room = { width: slide.width - 2 * margin, height: slide.height - margin - Math.max(titleEnd, margin) }
  const factor = Math.min(1, room.width / (across || 1), room.height / (down || 1))
  const [width, height] = [across * factor, down * factor]
  const place = {
    x: fits ? left : (slide.width - width) / 2,
    y: Math.max(titleEnd, fits ? top : (slide.height - height) / 2),
  }
  const isNear = (one: number, other: number) => Math.abs(one - other) < 1
  // A single thing as it is drawn, several by the first of them.
  const [first] = parts.length > 1 ? parts : []
  const seen = first
    ? {
        x: (first.x - left) * factor,
        y: (first.y - top) * factor,
        width: first.width * factor,
        height: first.height * factor,
      }
    : { x: 0, y: 0, width, height }
  const isCovered = (one: PptxElement) =>
    isNear(one.x, place.x + seen.x) &&
    isNear(one.y, place.y + seen.y) &&
    isNear(one.width, seen.width) &&
    isNear(one.height, seen.height)
  while (others.some(isCovered)) {
    place.x += STEP
    place.y += STEP
  }
  const [dx, dy] = [place.x - left * factor, place.y - top * factor]
  const scaled = groupedTogether(elements).map((element) => scaleWithText(element, factor))
  const shapes = new Map<string, PptxElement>()
  for (const one of scaled) if (one.kind !== 'connector') shapes.set(one.id, elementOf(one, shapes))
  const pasted = scaled.map((one) => withRoomForText(shapes.get(one.id) ?? elementOf(one, shapes)))
  const boxOf = ({ x, y, width, height }: OfficeDiagram | OfficeChart) => {
    return { x: x * factor + dx, y: y * factor + dy, width: width * factor, height: height * factor }
  }
  const drawnCharts = charts.flatMap((chart): PptxElement[] => {
    const { id, name, altText: description, markup } = chart
    // Its record is read from the markup, in the colours of the slide.
    return isChartMarkup(markup)
      ? [defined({ id, type: 'chart', name, description, ...boxOf(chart), chartXml: markup } as const)]
      : []
  })
  return [
    ...(pasted.length
      ? [
          {
            type: 'pasteElements',
            slideId,
            elements: pasted,
            offsetX: dx,
            offsetY: dy,
            keepLegible: true,
          } as EditorAction,
        ]
      : []),
    ...(drawnCharts.length ? [{ type: 'pasteElements', slideId, elements: drawnCharts } as EditorAction] : []),
    ...diagrams.map((diagram) => {
      if (diagram.shapes?.length) {
        const elements = [diagramOf(diagram, boxOf(diagram), factor)]
        return { type: 'pasteElements', slideId, elements } as EditorAction
      }
      return { type: 'addSmartArt', slideId, ...requestOfPortableSmartArt(diagram), ...boxOf(diagram) } as EditorAction
    }),
  ]
}
