import {
  type EditorAction,
  isInheritedProjection,
  type PptxDocument,
  type PptxElement,
  type PptxForeignSlide,
  type PptxLayout,
  type PptxParagraph,
  type PptxRun,
  type PptxRunStyle,
  type PptxSlide,
  type PptxTextElement,
} from '../../model'
import type { PptxKernelSession } from '../../session'
import { fittingPlaces } from './fitted-places'
import { fixedChart } from './fixed-chart'
import { legibleTexts } from './legible-texts'

type Box = Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>

interface CarriedSlide extends PptxForeignSlide {
  /** Where the slide's layout has its texts. */
  readonly places?: readonly Pick<PptxElement, keyof Box | 'placeholder'>[]
}

/** Slides on their way into another presentation, with what they need to look the same there. */
export interface ForeignSlides extends Pick<PptxDocument, 'slideSize' | 'theme'> {
  readonly slides: readonly CarriedSlide[]
}

/** Those of title pages stand elsewhere. */
const isHeading = ({ placeholder }: Pick<PptxElement, 'placeholder'>) => placeholder?.type === 'title'

/** The look that foreign slides get: their own, or that of the presentation that they come into. */
export type SlideLook = 'source' | 'destination'

export function foreignSlides(
  { slideSize, theme, layouts = [] }: PptxDocument,
  slides: readonly PptxSlide[],
): ForeignSlides {
  return {
    slideSize,
    ...(theme && { theme }),
    slides: slides.map((slide) => {
      const layout = layouts.find(({ id }) => id === slide.layoutId)
      const places = layout?.elements.flatMap(({ placeholder, x, y, width, height }) =>
        placeholder ? [{ placeholder, x, y, width, height }] : [],
      )
      return {
        ...slide,
        ...(layout && { layoutName: layout.name ?? '', layoutType: layout.type }),
        ...(places && { places }),
      }
    }),
  }
}

/** How much of what two boxes cover together both do, from 0 to 1. */
function sharedPart(one: Box, other: Box): number {
  const across = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)
  const down = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y)
  const both = Math.max(0, across) * Math.max(0, down)
  return both / (one.width * one.height + other.width * other.height - both || 1)
}

/**
 * Titles that were only nudged or widened stand where this presentation has its titles, and so do the texts that stand
 * where their own layout has them, though their slide says it once more.
 */
function withTextsInPlace(slide: PptxForeignSlide, places: CarriedSlide['places'] = []): PptxForeignSlide {
  const isInPlace = (element: PptxElement): boolean => {
    if (isHeading(element)) return places.some((one) => isHeading(one) && sharedPart(element, one) > 0.5)
    const { type, idx } = element.placeholder ?? {}
    return places.some(
      (one) => one.placeholder?.type === type && one.placeholder?.idx === idx && sharedPart(element, one) > 0.98,
    )
  }
  const elements = slide.elements.map((element) =>
    element.placeholder && isInPlace(element)
      ? { ...element, sourceTransform: { ...element.sourceTransform, inherited: true } }
      : element,
  )
  return { ...slide, elements }
}

/** The picture behind a slide as one on it: what stands there was made for its lights and darks. */
function withPictureBehind(slide: PptxForeignSlide, { slideSize, theme }: ForeignSlides): PptxForeignSlide {
  const { backgroundFill, inheritedBackgroundFill, background: _, inheritedBackground: __, ...rest } = slide
  const { image } = backgroundFill ?? inheritedBackgroundFill ?? {}
  if (!image || image.tile) return slide
  const { src, crop, fillRect, effects } = image
  const { width, height } = slideSize
  const numbers = slide.elements.map(({ id }) => Number(id.slice(slide.id.length + 1)) || 0)
  const picture: PptxElement = {
    id: `${slide.id}.${Math.max(0, ...numbers) + 1}`,
    type: 'image',
    x: 0,
    y: 0,
    width,
    height,
    ...(src !== undefined && { src }),
    ...(crop && { crop }),
    ...(fillRect && { fillRect }),
    ...(effects && { imageEffects: effects }),
  }
  return {
    ...rest,
    background: `#${theme?.colors.bg1 ?? theme?.colors.lt1 ?? 'FFFFFF'}`,
    elements: [picture, ...slide.elements],
  }
}

/**
 * Upright slides stay together in the middle of broad ones, and the other way round: no title goes away from its texts.
 * With their own look, slides bring what their master shows. Only bands across the slide still reach from edge to edge,
 * where there is room beyond them.
 */
function withAllPlaces(slide: PptxForeignSlide, look: SlideLook, foreign: ForeignSlides): PptxForeignSlide {
  const { width, height } = foreign.slideSize
  const isPlain = (one: PptxElement) => /^(?:shape|image)$/.test(one.type) || !holdsSomething(one)
  const isBand = (one: PptxElement) =>
    isPlain(one) && (width > height ? one.height > 0.9 * height : one.width > 0.9 * width)
  const { elements, ...rest } = look === 'source' ? withPictureBehind(slide, foreign) : slide
  const placed = elements.map((element): PptxElement => {
    const isPlaced = isInheritedProjection(element)
      ? look === 'source' && !isBand(element)
      : element.sourceTransform?.inherited
    if (!isPlaced) return element
    const { sourceTransform: _, ...own } = element
    return own
  })
  return { ...rest, elements: placed }
}

/** Values without the theme's names for them, so that another theme leaves them alone. */
function withoutTheme<T>(value: T): T {
  if (Array.isArray(value)) return value.map((one: unknown) => withoutTheme(one)) as T
  if (typeof value !== 'object' || value === null) return value
  const { themeRefs: _, ...fields } = value as Record<string, unknown>
  return Object.fromEntries(Object.entries(fields).map(([name, one]) => [name, withoutTheme(one)])) as T
}

/** Programs differ in what a text takes from a layout without a place for it. */
function hasPlace({ placeholder }: PptxElement, layout: PptxLayout): boolean {
  if (!placeholder || /^(?:title|ctrTitle|dt|ftr|sldNum)$/.test(placeholder.type)) return true
  return layout.elements.some(
    ({ placeholder: one }) => one && (one.type === placeholder.type || (one.idx ?? -1) === placeholder.idx),
  )
}

/** The slide with everything that it has from its layout as its own. */
function selfContained(
  foreign: PptxForeignSlide,
  layout: PptxLayout | undefined,
  theme: PptxDocument['theme'],
): PptxForeignSlide {
  const { layoutName: _, layoutType: __, ...slide } = foreign
  const { background, backgroundFill, inheritedBackground, inheritedBackgroundFill } = slide
  const [color, fill] = [background ?? inheritedBackground, backgroundFill ?? inheritedBackgroundFill]
  return withoutTheme({
    ...slide,
    ...(color !== undefined && { background: color }),
    ...(fill && { backgroundFill: fill }),
    ...(layout && { layoutId: layout.id }),
    showMasterShapes: false,
    elements: slide.elements.map((element): PptxElement => {
      const {
        sourceTransform: ___,
        placeholder,
        ...own
      } = element.type === 'chart' ? fixedChart(element, theme) : element
      return { ...own, ...(placeholder && (!layout || hasPlace(element, layout)) && { placeholder }) } as PptxElement
    }),
  })
}

/** Not every layout of title pages says that it is one. */
const isTitlePage = ({ type = 'cust', elements }: Pick<PptxLayout, 'type' | 'elements'>) =>
  type === 'title' || (type === 'cust' && elements.some(({ placeholder }) => placeholder?.type === 'ctrTitle'))

/**
 * The layouts whose titles can be read for all that is known. A picture behind a master has colours of its own: titles are
 * made for the places where slides have them, and may be lost elsewhere.
 */
function legibleLayouts(
  layouts: readonly PptxLayout[],
  { masters = [], slides }: Pick<PptxDocument, 'masters' | 'slides'>,
): readonly PptxLayout[] {
  const titleOf = ({ elements }: PptxLayout) => elements.find(isHeading)
  const used = layouts.filter(({ id }) => slides.some(({ layoutId }) => layoutId === id))
  const legible = layouts.filter((layout) => {
    const master = masters.find(({ id }) => id === layout.masterId)
    const painted = [layout, master].find((one) => one?.backgroundFill ?? one?.background)
    const title = titleOf(layout)
    if (painted?.backgroundFill?.type !== 'image' || !title || used.includes(layout)) return true
    return used.some((one) => {
      const known = titleOf(one)
      return known !== undefined && sharedPart(known, title) > 0.5
    })
  })
  return used.length && legible.length ? legible : layouts
}

/**
 * The layout that does the same here as the slide's did, else the one that most slides have, if that has room for what the
 * slide says. It is of the master that the slide before has.
 */
function layoutFor(
  { layoutName, layoutType, elements }: PptxForeignSlide,
  { layouts: all = [], masters, slides }: Pick<PptxDocument, 'layouts' | 'masters' | 'slides'>,
  before: PptxSlide | undefined,
): PptxLayout | undefined {
  const master = all.find(({ id }) => id === before?.layoutId)?.masterId
  const own = master === undefined ? all : all.filter(({ masterId }) => masterId === master)
  const layouts = legibleLayouts(own, { slides, ...(masters && { masters }) })
  const count = (layout: PptxLayout) => slides.filter(({ layoutId }) => layoutId === layout.id).length
  const usual = layouts.filter((layout) => !isTitlePage(layout)).toSorted((one, other) => count(other) - count(one))
  const same = usual.filter(({ type }) => type !== undefined && type === layoutType)
  const hasTexts = elements.some((element) => isContent(element) && holdsSomething(element))
  const roomy = hasTexts
    ? usual.find((layout) => layout.elements.some((one) => isContent(one) && !isPainted(one)))
    : undefined
  return (
    layouts.find(({ name, type }) => name === layoutName && type === layoutType) ??
    (isTitlePage({ type: layoutType, elements }) ? layouts.find(isTitlePage) : undefined) ??
    same[0] ??
    roomy ??
    usual[0] ??
    layouts[0]
  )
}

const FOOTER = /^(?:dt|ftr|sldNum)$/
/** Places for more than a title. */
const isContent = ({ placeholder }: PptxElement) =>
  placeholder !== undefined && !FOOTER.test(placeholder.type) && !/title$/i.test(placeholder.type)
const isPainted = (element: PptxElement): boolean =>
  element.type === 'text' &&
  (Boolean(element.fillGradient ?? element.fillImage) || !/^(?:none|transparent)?$/.test(element.fill ?? ''))

/**
 * The slide with texts that stay where they were, if the layout has only narrow columns for them. So does everything if
 * there are only painted places, such as a badge or a coloured strip for a few letters.
 */
function withRoomForTexts(slide: PptxForeignSlide, layout: PptxLayout | undefined): PptxForeignSlide {
  const places = layout?.elements.filter(isContent) ?? []
  if (places.length === 0) return slide
  const hasBadges = places.every(isPainted)
  const isInColumns = (text: PptxElement) => places.length > 1 && places.every(({ width }) => width < text.width * 0.75)
  const elements = slide.elements.map((element): PptxElement => {
    if (isInheritedProjection(element) || !isContent(element)) return element
    const { sourceTransform: _, ...placed } = element
    if (!hasBadges) return element.type === 'text' && isInColumns(element) ? placed : element
    if (isPainted(element)) return element
    const { placeholder: __, ...free } = placed
    return free
  })
  return { ...slide, elements }
}

/** The slide with texts that can be read on the ground that it gets. */
function legibleOn(
  slide: PptxForeignSlide,
  layout: PptxLayout | undefined,
  { masters = [] }: Pick<PptxDocument, 'masters'>,
): PptxForeignSlide {
  const master = masters.find(({ id }) => id === layout?.masterId)
  const painted = [slide, layout, master].find((one) => one?.backgroundFill ?? one?.background)
  if (!/^(?:none|solid)$/.test(painted?.backgroundFill?.type ?? 'none')) return slide
  const shapes = [...(master?.elements ?? []), ...(layout?.elements ?? [])].filter(({ placeholder }) => !placeholder)
  const own = slide.elements.filter((element) => !isInheritedProjection(element))
  const elements = legibleTexts([...shapes, ...own], painted?.background).slice(shapes.length)
  return { ...slide, elements }
}

const holdsSomething = (element: PptxElement) =>
  element.type !== 'text' || element.paragraphs.some(({ runs }) => runs.length > 0)

type RunLook = Pick<PptxRunStyle, 'fontSize' | 'color' | 'highlight'>

/** The letters of a text with what is to be kept of their look. */
function keptLetters(
  slideId: string,
  elementId: string,
  { paragraphs }: PptxTextElement,
  lookOf: (run: PptxRun, paragraph: PptxParagraph) => RunLook,
): EditorAction[] {
  const ranges = new Map<string, { paragraphIndex: number; startOffset: number; endOffset: number }[]>()
  paragraphs.forEach((paragraph, paragraphIndex) => {
    let endOffset = 0
    for (const run of paragraph.runs) {
      const startOffset = endOffset
      endOffset += run.text.length
      const look = JSON.stringify(lookOf(run, paragraph))
      if (look === '{}' || run.text === '') continue
      ranges.set(look, [...(ranges.get(look) ?? []), { paragraphIndex, startOffset, endOffset }])
    }
  })
  return Array.from(ranges, ([look, own]) => ({
    type: 'updateTextRangeStyle',
    slideId,
    elementId,
    ranges: own,
    ...(JSON.parse(look) as RunLook),
  }))
}

/** Letters as large as they are shown, wherever the place of their text stays as large as it was. */
function keptSizes(slideId: string, elementId: string, element: PptxTextElement): EditorAction[] {
  const { autoFit } = element
  const scale = autoFit?.type === 'normal' ? (autoFit.fontScale ?? 100) / 100 : 1
  return keptLetters(slideId, elementId, element, ({ fontSize }) =>
    fontSize === undefined ? {} : { fontSize: Math.round(fontSize * scale * 10) / 10 },
  )
}

/** Links have a colour of their own everywhere. */
const colorName = ({ color, themeRefs, hyperlink, hyperlinkAction }: PptxRunStyle) =>
  (hyperlink ?? hyperlinkAction) ? undefined : (themeRefs?.color ?? color)

/** The colour that most letters of a level have. */
function usualColor({ paragraphs }: PptxTextElement, ofLevel = 0): string | undefined {
  const letters = new Map<string, number>()
  for (const { level = 0, runs } of paragraphs) {
    if (level !== ofLevel) continue
    for (const run of runs) {
      const color = colorName(run)
      if (color !== undefined) letters.set(color, (letters.get(color) ?? 0) + run.text.length)
    }
  }
  return [...letters].toSorted(([, one], [, other]) => other - one)[0]?.[0]
}

/** Words that stand out from their text by their colour do so here, too. */
function keptStress(slideId: string, elementId: string, element: PptxTextElement): EditorAction[] {
  return keptLetters(slideId, elementId, element, (run, { level }) => {
    const { highlight } = run
    const color = colorName(run)
    const isStressed = color !== usualColor(element, level)
    return { ...(isStressed && color && { color }), ...(highlight && { highlight }) }
  })
}

const sideOf = ({ align = 'l' }: PptxParagraph) => align

function mostly(values: readonly string[]): string | undefined {
  const count = (value: string) => values.filter((one) => one === value).length
  return values.toSorted((one, other) => count(other) - count(one))[0]
}

/** What a paragraph keeps beside the layout's bullets: its number, that it has neither, and a side of its own. */
function keptParagraph(
  paragraph: PptxParagraph,
  usualAlign: string | undefined,
): Partial<Extract<EditorAction, { type: 'updateParagraphStyle' }>> {
  const { bullet, autoNumber, autoNumberStart, marginLeft = 0, indent = 0 } = paragraph
  const align = sideOf(paragraph)
  return {
    ...(autoNumber && { autoNumber, ...(autoNumberStart !== undefined && { autoNumberStart }) }),
    ...(!bullet && !autoNumber && { bullet: false, marginLeft, indent }),
    ...(align !== usualAlign && { align }),
  } as Partial<Extract<EditorAction, { type: 'updateParagraphStyle' }>>
}

/**
 * A layout gives texts its places and bullets. Those that somebody had moved stay where they were, since other things
 * stand around them, and what stands out from its text still does.
 */
function keptArrangement(slideId: string, { id: before, elements }: PptxSlide): EditorAction[] {
  return elements.flatMap((element): EditorAction[] => {
    const { id, placeholder, sourceTransform, x, y, width, height } = element
    // Copies have the id of the new slide and the number that they had.
    if (isInheritedProjection(element) || !id.startsWith(`${before}.`)) return []
    const elementId = slideId + id.slice(before.length)
    if (!placeholder || FOOTER.test(placeholder.type) || !holdsSomething(element)) return []
    const content = element.type === 'text' && !/title$/i.test(placeholder.type) ? element : undefined
    // The rows of a table may be as low as their texts allow, which is nothing in the file.
    const isMoved = !sourceTransform?.inherited && width > 0 && (height > 0 || element.type === 'table')
    const usualAlign = mostly(content?.paragraphs.map(sideOf) ?? [])
    return [
      ...(isMoved
        ? [{ type: 'updateElementGeometry', slideId, elements: [{ elementId, x, y, width, height }] } as const]
        : []),
      ...(isMoved && content ? keptSizes(slideId, elementId, content) : []),
      ...(element.type === 'text' ? keptStress(slideId, elementId, element) : []),
      ...(content?.paragraphs ?? []).flatMap((paragraph, paragraphIndex): EditorAction[] => {
        const fields = keptParagraph(paragraph, usualAlign)
        const where = { slideId, elementIds: [elementId], ranges: [{ paragraphIndex }] }
        return Object.keys(fields).length > 0 ? [{ type: 'updateParagraphStyle', ...where, ...fields }] : []
      }),
    ]
  })
}

/** Foreign elements in the colours and fonts of the presentation that they come into. */
export function adoptedElements(
  elements: readonly PptxElement[],
  theme: PptxDocument['theme'],
  session: PptxKernelSession,
): readonly PptxElement[] {
  const { theme: own, slideSize } = session.peekDocument()
  if (!own || !theme) return elements
  const made: PptxDocument = { id: 'foreign', version: 1, slideSize, theme, slides: [{ id: '256', elements }] }
  return session.planActionsOnDocument(made, [{ type: 'restyleDeck', theme: own }]).document.slides[0]!.elements
}

/** The slides of an earlier state of the presentation, in the theme that it has by now. */
export function inPresentTheme(before: PptxDocument, session: PptxKernelSession): readonly PptxSlide[] {
  const { theme } = session.peekDocument()
  if (!theme || theme === before.theme) return before.slides
  return session.planActionsOnDocument(before, [{ type: 'restyleDeck', theme }]).document.slides
}

/** The edits that bring foreign slides, and the ids that they get. */
export function adoptingActions(
  foreign: ForeignSlides,
  look: SlideLook,
  session: PptxKernelSession,
  index: number,
): { readonly actions: readonly EditorAction[]; readonly slideIds: readonly string[] } {
  const deck = session.peekDocument()
  const { width, height, type: sizeType } = deck.slideSize
  const isResized = foreign.slideSize.width !== width || foreign.slideSize.height !== height
  const usesTheme = look === 'destination' && deck.theme !== undefined && foreign.theme !== undefined
  const isTurned = width > height !== foreign.slideSize.width > foreign.slideSize.height
  const placed = foreign.slides.map(({ places, ...slide }) =>
    isTurned ? withAllPlaces(slide, look, foreign) : look === 'source' ? slide : withTextsInPlace(slide, places),
  )
  const made = { id: 'foreign', version: 1, ...foreign, slides: placed } as PptxDocument
  const changes: EditorAction[] = [
    ...(isResized ? [{ type: 'updateSlideSize', width, height, ...(sizeType && { sizeType }) } as const] : []),
    ...(usesTheme ? [{ type: 'restyleDeck', theme: deck.theme! } as const] : []),
  ]
  const { slides } = changes.length ? session.planActionsOnDocument(made, changes).document : made
  const highest = Math.max(255, ...deck.slides.map(({ id }) => (/^\d+$/.test(id) ? Number(id) : 0)))
  const slideIds = slides.map((_, at) => String(highest + 1 + at))
  const layouts = slides.map((slide) => layoutFor(slide, deck, deck.slides[index - 1]))
  const adopted =
    look === 'source'
      ? slides.map((slide, at) => selfContained(slide, layouts[at], foreign.theme))
      : slides.map((slide, at) => legibleOn(withRoomForTexts(slide, layouts[at]), layouts[at], deck))
  const actions: EditorAction[] = [
    { type: 'pasteSlides', slides: adopted, index, newSlideIds: slideIds },
    ...(look === 'destination' ? layouts : []).flatMap((layout, at): EditorAction[] =>
      // Slides without texts of a layout would only get empty ones.
      layout && adopted[at]!.elements.some(({ placeholder }) => placeholder)
        ? [
            { type: 'applyDeckLayout', slideId: slideIds[at]!, layoutId: layout.id, reconcile: true },
            ...keptArrangement(slideIds[at]!, adopted[at]!),
          ]
        : [],
    ),
  ]
  if (actions.length === 1) return { slideIds, actions }
  const { id, version, slideSize, theme, masters, layouts: all } = deck
  const empty = { id, version, slideSize, slides: [], ...(theme && { theme }), ...(masters && { masters }) }
  const { document: planned } = session.planActionsOnDocument({ ...empty, ...(all && { layouts: all }) }, actions)
  const unwanted = slides.flatMap((slide, at) => withoutNewPrompts(slide, planned.slides[at]!))
  const before = foreign.slides.flatMap(({ id, elements }, at) =>
    elements.map((element) => [slideIds[at]! + element.id.slice(id.length), element] as const),
  )
  const fitting = look === 'destination' ? fittingPlaces(planned.slides, new Map(before)) : []
  return { slideIds, actions: [...actions, ...unwanted, ...fitting] }
}

/** Takes away the empty texts that a slide gets from its new layout: there is something else where they would be. */
function withoutNewPrompts(
  { id: before, elements }: PptxSlide,
  { id: slideId, elements: now }: PptxSlide,
): EditorAction[] {
  const had = new Set(elements.map(({ id }) => id))
  const elementIds = now
    .filter((element) => element.placeholder && !isInheritedProjection(element) && !holdsSomething(element))
    .flatMap(({ id }) => (had.has(before + id.slice(slideId.length)) ? [] : id))
  return elementIds.length ? [{ type: 'deleteSelection', slideId, elementIds }] : []
}
