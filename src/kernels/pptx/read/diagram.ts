/*
 * Builds a diagram's element from the parts that its ids name. The drawing stored in the file is
 * tried first. If it yields no shapes, the shapes are laid out from the diagram's data in the
 * slide's colours, and the written texts are then put into them. Both routes fill
 * diagramDrawingElements, so the element has the same form either way. Trouble with the data and
 * trouble with the drawing are reported in separate fields.
 */
import { type DrawingmlColorOptions, readSmartArtParts } from '@/graphics/smartart'
import {
  type PptxDiagramElement,
  type PptxElement,
  type PptxParagraph,
  THEME_COLOR_NAMES,
  themeColorDigits,
} from '@/presentation/model'
import { childOf, defined, findIn, type XmlElement } from '../xml/element'
import type { ElementContext } from './element-context'
import { openPart, type Scope } from './scope'
import { diagramElements, type ThemePaint } from '../smart-art/diagram-elements'
import { withWrittenTexts } from '../smart-art/kept-shapes'
import { cascadeOver } from '../text/cascade'
import { readParagraphs } from '../text/paragraphs'
import { readThemeFill } from './look'

/** The slide's colours and fonts, as diagrams refer to them. */
export function diagramColors({ inheritance: { palette, theme } }: Scope): DrawingmlColorOptions {
  const { majorFont, minorFont } = theme.record
  // The colours come from the slide's palette, so a colour map of its own counts, while the fonts
  // come from the theme's record. Names are put in lower case to serve as keys.
  const colors = THEME_COLOR_NAMES.map((name) => [name.toLowerCase(), themeColorDigits(palette.theme, name)])
  return {
    schemeColors: Object.fromEntries(colors) as Record<string, string>,
    ...(majorFont?.latin && { majorFontFamily: majorFont.latin }),
    minorFontFamily: minorFont?.latin ?? 'Arial',
  }
}

/** How the slide's theme paints the shapes of diagrams. */
export const themePaint =
  (scope: Scope): ThemePaint =>
  (style, css) => {
    // The diagram's colour is passed in as the one that the theme's fill is to be painted with.
    // Where the theme gives no fill, the result is undefined.
    const fill = readThemeFill(style, { css }, scope)
    return fill && defined({ fill: fill.color, fillGradient: fill.gradient })
  }

/** The texts of a diagram's points with their links and looks. */
function readTexts(path: string | undefined, scope: Scope): PptxParagraph[] {
  const part = path === undefined ? undefined : openPart(scope.deck.file, path)
  const points = findIn(part?.root, 'dgm:ptLst')?.children ?? []
  // Relationship ids hold only within their own part, so links in these texts need the data part
  // in the scope instead of the slide.
  const inner: Scope = { ...scope, part: part ?? scope.part }
  const cascade = cascadeOver(undefined, undefined, inner)
  return points.flatMap((point) => readParagraphs(childOf(point, 'dgm:t'), cascade, inner))
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** A diagram, shown by the drawing that its program has stored with it, or laid out anew where there is none. */
export function readDiagramElement(ids: XmlElement, context: ElementContext): PptxElement {
  const { base, scope } = context
  const { part, deck } = scope
  const { 'r:dm': relId, 'r:lo': layoutRelId, 'r:qs': quickStyleRelId, 'r:cs': colorRelId } = ids.attributes
  const pathOf = (id: string | undefined) => part.relationships.get(id ?? '')?.partPath
  const textOf = (path: string | undefined) => (path === undefined ? undefined : deck.file.load(path))
  const [diagramPath, layoutPath, quickStylePath, colorPath] = [relId, layoutRelId, quickStyleRelId, colorRelId].map(
    pathOf,
  )
  const data = textOf(diagramPath)
  // The data's markup names the stored drawing: `relId="rId6"` gives `rId6`. That id belongs to
  // the slide's relationships, so pathOf can resolve it.
  const diagramDrawingRelId = /\srelId\s*=\s*"([^"]*)"/.exec(data ?? '')?.[1]
  const diagramDrawingPath = pathOf(diagramDrawingRelId)
  const element: PptxDiagramElement = {
    ...base,
    type: 'diagram',
    ...defined({
      relId,
      diagramPath,
      layoutRelId,
      layoutPath,
      quickStyleRelId,
      quickStylePath,
      colorRelId,
      colorPath,
      diagramDrawingRelId: diagramDrawingPath && diagramDrawingRelId,
      diagramDrawingPath,
    }),
  }
  // Read before the data is checked, so that a diagram whose data is missing or damaged can still
  // show its stored shapes.
  const drawing = readStored(diagramDrawingPath, element.id, context)
  if (data === undefined) return { ...element, diagramLoadError: 'The diagram is missing from the file.', ...drawing }
  try {
    const parts = defined({
      data,
      layout: textOf(layoutPath),
      colors: textOf(colorPath),
      quickStyle: textOf(quickStylePath),
    })
    // True only if the stored drawing gave at least one shape. An empty or damaged one leads to a
    // new layout below.
    const isShown = drawing?.diagramDrawingElements !== undefined
    const { data: diagram, layout, appearance } = readSmartArtParts(parts, diagramColors(scope), isShown)
    const read = { ...element, diagram, diagramLayout: layout, appearance, ...drawing }
    if (isShown) return read
    const shapes = diagramElements(read, diagramColors(scope), themePaint(scope))
    return { ...read, diagramDrawingElements: withWrittenTexts(shapes, readTexts(diagramPath, scope)) }
  } catch (error) {
    // The stored drawing is kept beside the message, so a failure in the data doesn't remove
    // shapes that were read.
    return { ...element, ...drawing, diagramLoadError: messageOf(error) }
  }
}

function readStored(
  path: string | undefined,
  id: string,
  { scope, readTree }: ElementContext,
): Pick<PptxDiagramElement, 'diagramDrawingElements' | 'diagramDrawingLoadError'> | undefined {
  if (path === undefined) return undefined
  try {
    const part = openPart(scope.deck.file, path)!
    const inner: Scope = {
      ...scope,
      part,
      // Replaced along with the part, because the offsets of these elements count in the drawing's
      // source and would cut the wrong text from the slide's.
      markup: ({ start, end }) => part.source!.slice(start, end),
    }
    const diagramDrawingElements = readTree(findIn(part.root, 'dsp:spTree'), inner, id)
    // An empty drawing counts as none, which makes the caller lay the diagram out itself.
    return diagramDrawingElements.length > 0 ? { diagramDrawingElements } : undefined
  } catch (error) {
    return { diagramDrawingLoadError: messageOf(error) }
  }
}
