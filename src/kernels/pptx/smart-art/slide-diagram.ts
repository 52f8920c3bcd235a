import { rethemedSmartArtAppearance } from '@/graphics/smartart'
import type { PptxDiagramElement, PptxDocument, PptxElement, PptxSlide, PptxTheme } from '@/presentation/model'
import { plainRunStyle, scopeOfDeck } from '../edit/deck-styles'
import { styleOnGround } from '../edit/legible'
import { groundAt } from '../edit/words-ground'
import { fittedDiagram } from '../edit/scaled'
import { diagramColors, themePaint } from '../read/diagram'
import type { Scope } from '../read/scope'
import { withBlendedColours } from './blended-colours'
import { diagramElements } from './diagram-elements'
import { inNewColours, inNewFonts, isAsDrawn, withLegibleTexts, withOldLooks } from './kept-shapes'

/** Its shapes as the theme and the layout have them. */
export const drawnDiagram = (element: PptxDiagramElement, scope: Scope) =>
  diagramElements(element, diagramColors(scope), themePaint(scope))

/** The theme as diagrams take it on a ground of a slide: with other letters where the usual would be lost. */
export function scopeOnGround(deck: PptxDocument, ground: string | undefined): Scope {
  const { theme = { colors: {} } } = deck
  const usual = plainRunStyle(deck)
  const { color } = styleOnGround(usual, ground, theme)
  if (!ground || !color || color === usual.color) return scopeOfDeck(deck)
  const colors = { ...theme.colors, tx1: color.slice(1), bg1: ground.slice(1) }
  return scopeOfDeck({ ...deck, theme: { ...theme, colors } })
}

/**
 * A diagram after the theme or its ground changed, whose colours its drawing doesn't name. `was` is how it looked. Those
 * that it names are the ones of `themes`, whatever its ground is.
 */
export function rethemedDiagram(
  element: PptxElement,
  was: PptxElement,
  before: Scope,
  now: Scope,
  themes: readonly [before: PptxTheme | undefined, now: PptxTheme | undefined],
): PptxElement {
  if (element.type !== 'diagram' || !element.diagram || !element.diagramDrawingElements) return element
  const appearance =
    element.appearance && rethemedSmartArtAppearance(element.appearance, diagramColors(before), diagramColors(now))
  const next = { ...element, ...(appearance && { appearance }) }
  const [old, theme] = [before, now].map(({ inheritance }) => inheritance.palette.theme)
  const [named, namedNow] = [themes[0] ?? old!, themes[1] ?? theme!]
  const blended = withBlendedColours(inNewFonts(element.diagramDrawingElements, named), named, namedNow)
  const shapes = inNewColours(blended, drawnDiagram(element, before), drawnDiagram(next, now))
  const { diagramDrawingElements: seen = [] } = was.type === 'diagram' ? was : element
  return { ...next, diagramDrawingElements: withLegibleTexts(shapes, theme!, seen, old!) }
}

/**
 * A diagram in a new frame. It is laid out anew as long as nobody has moved its shapes; an arrangement by hand, or one that
 * came with the file, grows as it is.
 */
export function resizedDiagram(
  deck: PptxDocument,
  slide: PptxSlide,
  diagram: PptxDiagramElement,
  before: PptxDiagramElement,
): PptxDiagramElement {
  const fitted = fittedDiagram(diagram, before)
  const { diagramDrawingElements: shapes = [] } = before
  if (fitted === diagram || !before.diagram) return fitted
  const scope = scopeOnGround(deck, groundAt(deck, slide, before))
  const drawn = drawnDiagram(before, scope)
  return isAsDrawn(shapes, drawn)
    ? { ...diagram, diagramDrawingElements: withOldLooks(drawnDiagram(diagram, scope), shapes, drawn) }
    : fitted
}
