import { opaque } from '@/graphics/colour'
import {
  boxOfWords,
  type EditorAction,
  isContentPlace,
  isElementHidden,
  isInheritedProjection,
  isPainted as isPaintedElement,
  middleOfWords,
  paintedUnder,
  type PptxDocument,
  type PptxElement,
  type PptxForeignSlide,
  type PptxLayout,
  type PptxSlide,
  type PptxTextElement,
  type PptxTheme,
  themeColorDigits,
  titlePageLayouts,
} from '../../model'
import type { PptxKernelSession } from '../../session'
import { fittingPlaces } from './fitted-places'
import { withFittedTables } from './fitted-tables'
import { fixedChart } from './fixed-chart'
import { belowMasterArt, paintedBy } from './master-art'
import { lookOnTheWay, withFontOfTheme, withRelativeSizes, withSizesOf } from './own-look'

type Box = Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>

/** Slides on their way into another presentation, with the places that their layouts have for them. */
export interface ForeignSlides extends Pick<PptxDocument, 'slideSize' | 'theme' | 'layouts'> {
  readonly slides: readonly PptxForeignSlide[]
  /** The ids of their layouts that are for title pages. */
  readonly titlePages?: readonly string[]
}

/** Those of title pages stand elsewhere. */
const isHeading = ({ placeholder }: Pick<PptxElement, 'placeholder'>) => placeholder?.type === 'title'

/** The look that foreign slides get: their own, or that of the presentation that they come into. */
export type SlideLook = 'source' | 'destination'

export function foreignSlides(
  { slideSize, theme, layouts = [] }: PptxDocument,
  slides: readonly PptxSlide[],
): ForeignSlides {
  const used = layouts.filter(({ id }) => slides.some(({ layoutId }) => layoutId === id))
  return {
    slideSize,
    titlePages: [...titlePageLayouts(layouts)],
    ...(theme && { theme }),
    layouts: used.map(({ id, elements }) => ({ id, elements: elements.filter(({ placeholder }) => placeholder) })),
    slides: slides.map((slide) => {
      const layout = used.find(({ id }) => id === slide.layoutId)
      return { ...slide, ...(layout && { layoutName: layout.name ?? '', layoutType: layout.type }) }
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
 * Texts that stand where their own layout has them go with what is around them there, though their slide says it once more.
 * In the look here, titles that were only nudged or widened stand where this presentation has its titles.
 */
function withTextsInPlace(
  slide: PptxForeignSlide,
  look: SlideLook,
  places: readonly PptxElement[] = [],
): PptxForeignSlide {
  const isInPlace = (element: PptxElement): boolean => {
    if (look === 'destination' && isHeading(element))
      return places.some((one) => isHeading(one) && sharedPart(element, one) > 0.5)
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
    locks: { noSelection: true },
  }
  return {
    ...rest,
    background: `#${theme?.colors.bg1 ?? theme?.colors.lt1 ?? 'FFFFFF'}`,
    elements: [picture, ...slide.elements],
  }
}

const isPlain = (element: PptxElement) => /^(?:shape|image)$/.test(element.type) || !holdsSomething(element)

/** What a master shows behind all can't be chosen here, either: nobody means it by a press beside the objects. */
function withFixedGround(slide: PptxForeignSlide, { width, height }: PptxDocument['slideSize']): PptxForeignSlide {
  const isGround = (one: PptxElement) =>
    isInheritedProjection(one) && isPlain(one) && one.width * one.height > (width * height) / 2
  const elements = slide.elements.map((one): PptxElement =>
    isGround(one) ? { ...one, locks: { ...one.locks, noSelection: true } } : one,
  )
  return { ...slide, elements }
}

/**
 * Upright slides stay together in the middle of broad ones, and the other way round: no title goes away from its texts.
 * With their own look, slides bring what their master shows. Only bands across the slide still reach from edge to edge,
 * where there is room beyond them.
 */
function withAllPlaces(slide: PptxForeignSlide, look: SlideLook, foreign: ForeignSlides): PptxForeignSlide {
  const { width, height } = foreign.slideSize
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

function isLight(theme: PptxTheme, name: string): boolean {
  const [red, green, blue] = opaque(themeColorDigits(theme, name)).rgb
  return 0.299 * red + 0.587 * green + 0.114 * blue > 127
}

const SECOND = /^theme:(tx|bg|text|background)(?=2)/
const TURNED: Readonly<Record<string, string>> = { tx: 'bg', bg: 'tx', text: 'background', background: 'text' }

/**
 * Masters differ in which of the second colours they call that of texts, and which that of grounds. What was dark on a
 * light ground has the theme's dark one here, too.
 */
function withNamesOf<T>(own: PptxTheme, theme: PptxTheme, value: T): T {
  const isSeen = (one: PptxTheme, name: string) => isLight(one, name) !== isLight(one, 'bg1')
  const isTurned = ['tx2', 'bg2'].every((name) => isSeen(theme, name) !== isSeen(own, name))
  if (!isTurned || isSeen(own, 'tx2') === isSeen(own, 'bg2')) return value
  const renamed = (one: unknown, isNames = false): unknown => {
    if (typeof one === 'string' && isNames) return one.replace(SECOND, (_, name: string) => `theme:${TURNED[name]}`)
    if (Array.isArray(one)) return one.map((item) => renamed(item))
    if (typeof one !== 'object' || one === null) return one
    const fields = Object.entries(one).map(([name, item]) => [name, renamed(item, isNames || name === 'themeRefs')])
    return Object.fromEntries(fields)
  }
  return renamed(value) as T
}

/**
 * Programs differ in what a text takes from a layout without a place of its number: it gets one of its kind that nobody
 * else on the slide has, or stays without.
 */
function placeholderIn(
  layout: PptxLayout,
  { placeholder }: PptxElement,
  taken: Set<number | undefined>,
): PptxElement['placeholder'] {
  if (!placeholder || /^(?:title|ctrTitle|dt|ftr|sldNum)$/.test(placeholder.type)) return placeholder
  const places = layout.elements.flatMap((one) => one.placeholder ?? [])
  if (places.some(({ idx = -1 }) => idx === placeholder.idx)) return placeholder
  const alike = places.filter(({ type }) => type === placeholder.type)
  const free = alike.find(({ idx }) => !taken.has(idx))
  taken.add(free?.idx)
  return free ? { ...placeholder, idx: free.idx } : alike.length > 0 ? placeholder : undefined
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
  const taken = new Set(slide.elements.map(({ placeholder }) => placeholder?.idx))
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
      const place = layout ? placeholderIn(layout, element, taken) : placeholder
      return { ...own, ...(place && { placeholder: place }) } as PptxElement
    }),
  })
}

/** Some people begin on a title page and put a table there: lines that others draw across theirs would run through it. */
const hasData = ({ elements }: PptxSlide) => elements.some(({ type }) => /^(?:table|chart|diagram)$/.test(type))

/** Whether a layout has something of its own in the middle of its slides, where others say something. */
function hasArtInMiddle({ elements }: PptxLayout, { width, height }: PptxDocument['slideSize']): boolean {
  const isWhole = (one: PptxElement) => one.width * one.height > 0.9 * width * height
  return elements.some(
    (one) =>
      !one.placeholder &&
      !isInheritedProjection(one) &&
      !isWhole(one) &&
      Math.abs(one.x + one.width / 2 - width / 2) < one.width / 2 &&
      Math.abs(one.y + one.height / 2 - height / 2) < one.height / 2,
  )
}

/**
 * The layout that does the same here as the slide's did, else the one that most slides have, if that has room for what the
 * slide says. It is of the master that the slide before has, unless that has none for such slides.
 */
function layoutFor(
  slide: PptxForeignSlide,
  { layouts: all = [], slides, slideSize }: Pick<PptxDocument, 'layouts' | 'slides' | 'slideSize'>,
  before: PptxSlide | undefined,
  wasTitlePage: boolean,
): PptxLayout | undefined {
  const { layoutName, layoutType, elements } = slide
  const titlePages = titlePageLayouts(all)
  const isTitlePage = ({ id }: PptxLayout) => titlePages.has(id)
  const master = all.find(({ id }) => id === before?.layoutId)?.masterId
  const siblings = master === undefined ? all : all.filter(({ masterId }) => masterId === master)
  // Some masters are for the pages alone with which parts begin.
  const isForParts = layoutType !== 'secHead' && siblings.every(({ type }) => type === 'secHead')
  const known = isForParts ? all : siblings
  const ordinary = hasData(slide) ? known.filter((layout) => !isTitlePage(layout)) : known
  const layouts = ordinary.length > 0 ? ordinary : known
  const count = (layout: PptxLayout) => slides.filter(({ layoutId }) => layoutId === layout.id).length
  const isCrossed = (layout: PptxLayout) => Number(hasArtInMiddle(layout, slideSize))
  const usual = layouts
    .filter((layout) => !isTitlePage(layout))
    .toSorted((one, other) => count(other) - count(one) || isCrossed(one) - isCrossed(other))
  const same = usual.filter(({ type }) => type !== undefined && type === layoutType)
  const hasTexts = elements.some((element) => isContentPlace(element) && holdsSomething(element))
  const roomy = hasTexts
    ? usual.find((layout) => layout.elements.some((one) => isContentPlace(one) && !isPainted(one)))
    : undefined
  return (
    layouts.find(({ name, type }) => name === layoutName && type === layoutType) ??
    (wasTitlePage ? layouts.find(isTitlePage) : undefined) ??
    same[0] ??
    roomy ??
    usual[0] ??
    layouts[0]
  )
}

const FOOTER = /^(?:dt|ftr|sldNum)$/
const isPainted = (element: PptxElement): boolean =>
  element.type === 'text' &&
  (Boolean(element.fillGradient ?? element.fillImage) || !/^(?:none|transparent)?$/.test(element.fill ?? ''))

/**
 * The slide with what stays where it was, because the layout has only narrow columns for it. So does everything if
 * there are only painted places, such as a badge or a coloured strip for a few letters.
 */
function withRoomForTexts(slide: PptxForeignSlide, layout: PptxLayout | undefined): PptxForeignSlide {
  const places = layout?.elements.filter(isContentPlace) ?? []
  if (places.length === 0) return slide
  const hasBadges = places.every(isPainted)
  // One narrow place is how texts look here; charts and tables would only be squeezed.
  const isTooWide = ({ type, width }: PptxElement) =>
    (type !== 'text' || places.length > 1) && places.every((place) => place.width < width * 0.75)
  const elements = slide.elements.map((element): PptxElement => {
    if (isInheritedProjection(element) || !isContentPlace(element)) return element
    const { sourceTransform: _, ...placed } = element
    if (!hasBadges) return isTooWide(element) ? placed : element
    if (isPainted(element)) return element
    const { placeholder: __, ...free } = placed
    return free
  })
  return { ...slide, elements }
}

const holdsSomething = (element: PptxElement) =>
  element.type !== 'text' || element.paragraphs.some(({ runs }) => runs.length > 0)

/** Whether an element belongs elsewhere than its layout says. Footers stand where each presentation has them. */
const isMoved = ({ type, placeholder, sourceTransform, width, height }: PptxElement): boolean =>
  placeholder !== undefined &&
  !FOOTER.test(placeholder.type) &&
  !sourceTransform?.inherited &&
  // The rows of a table may be as low as their texts allow, which is nothing in the file.
  width > 0 &&
  (height > 0 || type === 'table')

/** The place of its layout that an element has its look from: titles by what they are, others by their number. */
function placeOf({ placeholder }: PptxElement, places: readonly PptxElement[]): PptxElement | undefined {
  const { type, idx } = placeholder ?? {}
  return (
    places.find((one) => one.placeholder?.type === type && one.placeholder?.idx === idx) ??
    places.find((one) => idx !== undefined && one.placeholder?.idx === idx) ??
    places.find((one) => one.placeholder?.type === type)
  )
}

/** Layouts of two presentations have the same names. */
const foreignId = (id: string | undefined) => `foreign/${id}`

/** An element ready for another layout. Tables, charts and pictures that were moved take no place there. */
function onTheWay(element: PptxElement, place: PptxElement | undefined): PptxElement {
  const { placeholder, ...free } = element
  if (isInheritedProjection(element) || !placeholder || FOOTER.test(placeholder.type)) return element
  if (element.type === 'text') return lookOnTheWay(element, place)
  return isMoved(element) ? (free as PptxElement) : element
}

const SPARE = 90_000
const STAND_IN = '.stand-in'

/**
 * The elements, with a text for each table, chart or picture that stays where it is in the place of its layout: that keeps
 * a place in the next layout, so that no text goes there and lies behind it.
 */
function withStandIns(elements: readonly PptxElement[], places: readonly PptxElement[]): readonly PptxElement[] {
  const all = [...elements]
  for (const element of elements) {
    const { id, type, placeholder, x, y, width, height } = element
    if (type === 'text' || !placeholder || !isContentPlace(element) || !isMoved(element)) continue
    const place = placeOf(element, places)
    const across = place && (x + width / 2 - place.x) / place.width
    const down = place && (y + height / 2 - place.y) / place.height
    if (!across || !down || across < 0 || across > 1 || down < 0 || down > 1) continue
    const paragraphs = [{ runs: [{ text: '-' }] }]
    const standIn: PptxElement = { id: `${id}${STAND_IN}`, type: 'text', placeholder, x, y, width, height, paragraphs }
    // Places are given in the order of the elements, which may be another one than that of the columns.
    const next = all.findIndex((one) => isContentPlace(one) && (one.placeholder!.idx ?? 0) > (placeholder.idx ?? 0))
    all.splice(next === -1 ? all.length : next, 0, standIn)
  }
  return all
}

/** The layout with places enough to give each of so many texts its letters, if not a place of their own. */
function withSparePlaces(layout: PptxLayout, count: number): PptxLayout {
  const model = layout.elements.find((one) => isContentPlace(one) && one.type === 'text' && !isPainted(one))
  if (!model) return layout
  const spare = Array.from({ length: count }, (_, index) => ({
    ...model,
    id: `${model.id}.${index}`,
    placeholder: { ...model.placeholder!, idx: SPARE + index },
  }))
  return { ...layout, elements: [...layout.elements, ...spare] }
}

/** Letters that can't have the colour of their layout are as before, until it is known where they stand. */
const withColorsSeen = (before: PptxTextElement, text: PptxTextElement): PptxTextElement => ({
  ...text,
  paragraphs: text.paragraphs.map((paragraph, index) => ({
    ...paragraph,
    runs: paragraph.runs.map((run, at) => {
      const { color } = before.paragraphs[index]?.runs[at] ?? {}
      if (!run.wantedPaint || color === undefined) return run
      const { color: _, ...refs } = run.themeRefs ?? {}
      return { ...run, color, themeRefs: refs }
    }),
  })),
})

const isSpareIn = ({ placeholder }: PptxElement) => (placeholder?.idx ?? 0) >= SPARE

/** The column that stood beside a text, in letters of the same size, and has got a place: both still look alike then. */
function columnBeside(
  text: PptxElement,
  changed: readonly PptxElement[],
  before: ReadonlyMap<string, PptxElement>,
): PptxElement | undefined {
  const sizeIn = (one: PptxElement | undefined) =>
    one?.type === 'text' && !isMoved(one) ? one.paragraphs[0]?.runs[0]?.fontSize : undefined
  const size = sizeIn(text)
  if (size === undefined) return undefined
  return changed.find((one) => {
    const was = before.get(one.id)
    if (!was || was === text || isSpareIn(one) || !isContentPlace(one)) return false
    return sizeIn(was) === size && was.y === text.y && was.height === text.height
  })
}

/**
 * A line in its own colour again, over something that came with it: what lay between them on the way, where it would have
 * been lost, is elsewhere by now.
 */
function withOwnLine(changed: PptxElement, before: PptxElement): PptxElement {
  const hasLine = (one: PptxElement) => one.type === 'text' || one.type === 'shape'
  if (!hasLine(changed) || !hasLine(before) || !changed.line?.wantedPaint || !before.line) return changed
  const { border: _, themeRefs: refs, ...rest } = changed
  const { border: __, 'line.color': ___, ...others } = refs ?? {}
  const { border, 'line.color': color } = before.themeRefs ?? {}
  const themeRefs = { ...others, ...(border && { border }), ...(color && { 'line.color': color }) }
  return {
    ...rest,
    line: before.line,
    ...(before.border !== undefined && { border: before.border }),
    ...(Object.keys(themeRefs).length > 0 && { themeRefs }),
  }
}

/**
 * Whether the place of its new layout puts a text's lines on a picture, table or chart that stood beside them. `linesOf` has
 * the box of its lines.
 */
function meetsOthers(
  text: PptxElement,
  others: readonly PptxElement[],
  before: ReadonlyMap<string, PptxElement>,
  linesOf: (text: PptxTextElement) => Box,
): boolean {
  const was = before.get(text.id)
  if (text.type !== 'text' || was?.type !== 'text' || !isContentPlace(text) || !holdsSomething(text)) return false
  return others.some((one) => {
    const old = before.get(one.id)
    if (!old || one.placeholder || /^(?:text|shape)$/.test(one.type)) return false
    return sharedPart(linesOf(text), one) > 0 && sharedPart(linesOf(was), old) === 0
  })
}

/** An element that got another layout, where it was if it has to stay, somebody had moved it or there is no place for it. */
function arrived(
  changed: PptxElement,
  before: PptxElement,
  beside: PptxElement | undefined,
  hasToStay: boolean,
): PptxElement {
  if (changed.type !== 'text' || before.type !== 'text' || !changed.placeholder) return changed
  const element = withColorsSeen(before, changed)
  const isSpare = isSpareIn(changed)
  if (isSpare && beside) {
    const { sourceTransform: _, placeholder: __, ...own } = withRelativeSizes(before, element)
    return { ...own, x: before.x, width: before.width, y: beside.y, height: beside.height }
  }
  if (!isSpare && !isMoved(before) && !hasToStay) {
    return FOOTER.test(changed.placeholder.type) ? element : withRelativeSizes(before, element)
  }
  const { sourceTransform: _, placeholder, ...own } = withSizesOf(before, element)
  const { x, y, width, height } = before
  return { ...own, ...(!isSpare && placeholder && { placeholder }), x, y, width, height }
}

/**
 * Slides as if somebody had given them another layout, one of this presentation: they take its places, letters and ground,
 * and keep what they were given themselves. What had been moved stays where it is, since other things stand around it.
 */
function inLayouts(
  slides: readonly PptxForeignSlide[],
  own: PptxDocument['layouts'] = [],
  layouts: readonly (PptxLayout | undefined)[],
  deck: PptxDocument,
  session: PptxKernelSession,
): readonly PptxForeignSlide[] {
  // A slide may come twice.
  const given = new Map(slides.map((slide, at) => [slide.id, { slide, layout: layouts[at] }]))
  const left: PptxLayout[] = []
  const prepared = Array.from(given.values(), ({ slide, layout }): PptxSlide => {
    const { layoutName: _, layoutType: __, ...rest } = slide
    const layoutId = foreignId(slide.id)
    const places = own.find(({ id }) => id === foreignId(slide.layoutId))?.elements ?? []
    const taken = new Set<PptxElement>()
    const more: PptxElement[] = []
    const elements = withStandIns(withRoomForTexts(slide, layout).elements, places).map((element): PptxElement => {
      const place = placeOf(element, places)
      const ready = onTheWay(element, place)
      if (!place || !ready.placeholder || isInheritedProjection(element)) return ready
      const isFirst = !taken.has(place) && place.placeholder!.type === element.placeholder!.type
      taken.add(place)
      if (isFirst) return ready
      // Some programs give several texts one place, whose look all of them have.
      const placeholder = { ...ready.placeholder, idx: 2 * SPARE + more.length }
      more.push({ ...place, id: `${place.id}.${more.length}`, placeholder })
      return { ...ready, placeholder }
    })
    left.push({ id: layoutId, elements: [...places, ...more] })
    return { ...rest, layoutId, elements }
  })
  const most = Math.max(0, ...prepared.map(({ elements }) => elements.filter(isContentPlace).length))
  const { id, version, slideSize, theme, masters } = deck
  const made: PptxDocument = {
    id,
    version,
    slideSize,
    slides: prepared,
    layouts: [...(deck.layouts ?? []).map((layout) => withSparePlaces(layout, most)), ...left],
    ...(theme && { theme }),
    ...(masters && { masters }),
  }
  const changes = Array.from(given, ([slideId, { layout }]): EditorAction[] =>
    layout ? [{ type: 'applySlideLayout', slideId, layout: layout.id }] : [],
  )
  const { document } = session.planActionsOnDocument(made, changes.flat())
  const done = document.slides.map((slide): PptxForeignSlide => {
    const linesOf = (text: PptxTextElement) => {
      const height = session.measureText(document, slide, text)?.suggestedHeight ?? 0
      const share = { t: 0, ctr: 0.5, mid: 0.5, b: 1 }[text.verticalAlign ?? 't']
      return { ...text, y: text.y + (text.height - height) * share, height }
    }
    const before = new Map(given.get(slide.id)!.slide.elements.map((element) => [element.id, element]))
    const elements = slide.elements.flatMap((element): PptxElement[] => {
      const old = before.get(element.id)
      if (old) {
        const hasToStay = meetsOthers(element, slide.elements, before, linesOf)
        return [arrived(element, old, columnBeside(old, slide.elements, before), hasToStay)]
      }
      // There is something else where the empty texts of a new layout would be.
      return holdsSomething(element) && !element.id.endsWith(STAND_IN) ? [element] : []
    })
    const seen = elements.map((element) => {
      const [old, under] = [before.get(element.id), paintedUnder(elements, element)]
      return old && under && !isInheritedProjection(under) ? withOwnLine(element, old) : element
    })
    return { ...slide, elements: seen }
  })
  return slides.map((slide) => done.find(({ id }) => id === slide.id)!)
}

const isTitle = ({ placeholder }: PptxElement) => /^(?:title|ctrTitle)$/.test(placeholder?.type ?? '')

/** The highest part of a box through which no edge of a band runs, so that words don't stand half on one. */
function besideEdges({ x, y, width, height }: Box, painted: readonly PptxElement[]): Box {
  const bands = painted.filter((one) => one.x <= x && one.x + one.width >= x + width)
  const edges = bands.flatMap((band, at) => {
    const isSeen = (edge: number) => !bands.slice(at + 1).some((one) => one.y < edge && one.y + one.height > edge)
    return [band.y, band.y + band.height].filter((edge) => edge > y && edge < y + height && isSeen(edge))
  })
  const cuts = [y, ...edges, y + height].toSorted((one, other) => one - other)
  const parts = cuts.slice(1).map((end, at) => ({ x, y: cuts[at]!, width, height: end - cuts[at]! }))
  return parts.reduce((best, part) => (part.height > best.height ? part : best))
}

/**
 * Things stand higher on some slides than titles end here: these make room, where their words would reach under what was
 * below them. Without any room they stay where they were.
 */
function withTitleAbove(
  slide: PptxForeignSlide,
  before: PptxForeignSlide,
  painted: readonly PptxElement[],
): PptxForeignSlide {
  const known = new Map(before.elements.map((element) => [element.id, element]))
  const elements = slide.elements.map((element): PptxElement => {
    const old = known.get(element.id)
    if (element.type !== 'text' || !old || !isTitle(element) || isInheritedProjection(element)) return element
    const { sourceTransform: _, ...title } = element
    const { y, height } = element
    const words = boxOfWords(element)
    const [, middle] = middleOfWords(old)
    const tops = slide.elements
      .filter((one) => !isInheritedProjection(one) && !isElementHidden(one) && known.has(one.id))
      .filter((one) => isPaintedElement(one) || holdsSomething(one))
      .filter((one) => known.get(one.id)!.y > middle && one.x < words.x + words.width && one.x + one.width > words.x)
      .map((one) => one.y)
    const end = Math.min(y + height, ...tops)
    if (end >= words.y + words.height) return element
    const place = besideEdges(old, painted)
    const [first] = element.paragraphs
    const spread = first?.lineSpacing?.unit === 'percent' ? Math.max(1, first.lineSpacing.value / 100) : 1
    const line = ((first?.runs[0]?.fontSize ?? 18) / 0.75) * spread
    const above = { ...title, height: end - y, autoFit: { type: 'normal' as const } }
    if (above.height > line) return above
    // A title in much smaller letters isn't seen as one.
    const padding = { ...element.padding, top: 0, bottom: 0 }
    if (above.height <= place.height) return { ...above, ...place, padding }
    const lineSpacing = { unit: 'percent', value: 100 } as const
    return {
      ...above,
      padding,
      paragraphs: title.paragraphs.map((one) => (spread > 1 ? { ...one, lineSpacing } : one)),
    }
  })
  return { ...slide, elements }
}

/** Foreign elements in the colours and fonts of the presentation that they come into. */
export function adoptedElements(
  elements: readonly PptxElement[],
  theme: PptxDocument['theme'],
  session: PptxKernelSession,
): readonly PptxElement[] {
  const { theme: own, slideSize } = session.peekDocument()
  if (!own || !theme) return elements
  const slides = [{ id: '256', elements: withNamesOf(own, theme, elements) }]
  const made: PptxDocument = { id: 'foreign', version: 1, slideSize, theme, slides }
  return session.planActionsOnDocument(made, [{ type: 'restyleDeck', theme: own }]).document.slides[0]!.elements
}

/** Elements as all of their slide would be shown on one that is smaller by `scale`. */
export function scaledElements(
  elements: readonly PptxElement[],
  scale: number,
  session: PptxKernelSession,
): readonly PptxElement[] {
  const { width, height } = session.peekDocument().slideSize
  const slideSize = { width: width / scale, height: height / scale }
  const made: PptxDocument = { id: 'foreign', version: 1, slideSize, slides: [{ id: '256', elements }] }
  const actions = [{ type: 'updateSlideSize', width, height }] as const
  return session.planActionsOnDocument(made, actions).document.slides[0]!.elements
}

/** The slides of an earlier state of the presentation, in the theme that it has by now. */
export function inPresentTheme(before: PptxDocument, session: PptxKernelSession): readonly PptxSlide[] {
  const { theme } = session.peekDocument()
  if (!theme || theme === before.theme) return before.slides
  return session.planActionsOnDocument(before, [{ type: 'restyleDeck', theme }]).document.slides
}

/** The edits that bring foreign slides, what these look like then but for what fits them to their places, and their ids. */
export function adoptingActions(
  foreign: ForeignSlides,
  look: SlideLook,
  session: PptxKernelSession,
  index: number,
): {
  readonly actions: readonly EditorAction[]
  readonly slides: readonly PptxSlide[]
  readonly slideIds: readonly string[]
} {
  const deck = session.peekDocument()
  const { width, height, type: sizeType } = deck.slideSize
  const isResized = foreign.slideSize.width !== width || foreign.slideSize.height !== height
  const usesTheme = look === 'destination' && deck.theme !== undefined && foreign.theme !== undefined
  const isTurned = width > height !== foreign.slideSize.width > foreign.slideSize.height
  const placesOf = ({ layoutId }: PptxSlide) => foreign.layouts?.find(({ id }) => id === layoutId)?.elements
  const inOneFont = (one: PptxElement) => (one.type === 'text' ? withFontOfTheme(one) : one)
  const given = foreign.slides.map((slide) =>
    look === 'source'
      ? withFixedGround(slide, foreign.slideSize)
      : { ...slide, elements: slide.elements.map(inOneFont) },
  )
  const placed = given.map((slide) =>
    isTurned ? withAllPlaces(slide, look, foreign) : withTextsInPlace(slide, look, placesOf(slide)),
  )
  const left = foreign.layouts?.map((layout) => ({ ...layout, id: foreignId(layout.id) }))
  // Without masters, slides would stand on the theme's ground.
  const { titlePages, ...rest } = foreign
  const made = { id: 'foreign', version: 1, ...rest, masters: [], layouts: left, slides: placed } as PptxDocument
  const resizing: EditorAction = { type: 'updateSlideSize', width, height, ...(sizeType && { sizeType }) }
  const sized = isResized ? session.planActionsOnDocument(made, [resizing]).document : made
  const themed = usesTheme
    ? session.planActionsOnDocument(withNamesOf(deck.theme!, foreign.theme!, sized), [
        { type: 'restyleDeck', theme: deck.theme! },
      ]).document
    : sized
  const slides = usesTheme
    ? themed.slides.map((slide, at) => withFittedTables(slide, sized.slides[at]!, themed, session))
    : themed.slides
  const { layouts: own } = themed
  const highest = Math.max(255, ...deck.slides.map(({ id }) => (/^\d+$/.test(id) ? Number(id) : 0)))
  const slideIds = slides.map((_, at) => String(highest + 1 + at))
  const isTitlePage = ({ layoutId = '' }: PptxSlide) => titlePages?.includes(layoutId) === true
  const layouts = slides.map((slide) => layoutFor(slide, deck, deck.slides[index - 1], isTitlePage(slide)))
  if (look === 'source') {
    const adopted = slides.map((slide, at) => selfContained(slide, layouts[at], foreign.theme))
    return {
      slideIds,
      slides: adopted,
      actions: [{ type: 'pasteSlides', slides: adopted, index, newSlideIds: slideIds }],
    }
  }
  const adopted = inLayouts(slides, own, layouts, deck, session).map((slide, at) =>
    withTitleAbove(
      belowMasterArt(slide, layouts[at], deck, session),
      slides[at]!,
      paintedBy(layouts[at], deck.masters),
    ),
  )
  const pasting: EditorAction = {
    type: 'pasteSlides',
    slides: adopted,
    index,
    newSlideIds: slideIds,
    keepLegible: true,
  }
  const { id, version, slideSize, theme, masters, layouts: all } = deck
  const empty = { id, version, slideSize, slides: [], ...(theme && { theme }), ...(masters && { masters }) }
  const { document: planned } = session.planActionsOnDocument({ ...empty, ...(all && { layouts: all }) }, [pasting])
  const before = slides.flatMap(({ id, elements }, at) =>
    elements.map((element) => [slideIds[at]! + element.id.slice(id.length), element] as const),
  )
  return { slideIds, slides: planned.slides, actions: [pasting, ...fittingPlaces(planned.slides, new Map(before))] }
}
