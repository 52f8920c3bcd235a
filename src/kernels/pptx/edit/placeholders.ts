import type {
  PptxDocument,
  PptxElement,
  PptxLayout,
  PptxPlaceholder,
  PptxSlide,
  PptxTextElement,
} from '@/presentation/model'
import { isInheritedProjection, paragraphText } from '@/presentation/model'
import { projected } from '../read/slide'
import { plainRunStyle } from './deck-styles'

export const FOOTERS: ReadonlySet<string> = new Set(['dt', 'ftr', 'sldNum'])
const TITLES: ReadonlySet<string> = new Set(['title', 'ctrTitle'])

/** Placeholders that can stand for one another: titles, subtitles and content. */
export const roleOf = (type: string): string =>
  TITLES.has(type) ? 'title' : FOOTERS.has(type) || type === 'hdr' || type === 'sldImg' ? type : 'content'

export const layoutOf = (deck: PptxDocument, slide: Pick<PptxSlide, 'layoutId'>): PptxLayout | undefined =>
  deck.layouts?.find(({ id }) => id === slide.layoutId)

/** An empty placeholder of a layout as an element of a slide: it looks as the layout says. */
export function emptyPlaceholder(source: PptxElement, id: string, deck: PptxDocument): PptxElement {
  const {
    sourceElementId: _,
    sourcePath: __,
    creationId: ___,
    tags: ____,
    groupPath: _____,
    hidden: ______,
    locks,
    ...rest
  } = source
  const element = {
    ...rest,
    id,
    sourceTransform: { inherited: true },
    ...(locks && { locks }),
  } as PptxElement
  if (element.type !== 'text') {
    // A picture or table is put into the empty place later.
    return {
      ...element,
      type: 'text',
      defaultRunStyle: plainRunStyle(deck),
      paragraphs: [{ runs: [], endRunStyle: plainRunStyle(deck) }],
    } as PptxTextElement
  }
  const [first] = element.paragraphs
  const { runs: _runs, anchors: _anchors, ...format } = first ?? { runs: [] }
  const {
    text: _text,
    fieldType: _type,
    fieldId: _id,
    math: _math,
    ...run
  } = first?.runs[0] ?? {
    text: '',
    ...(first?.endRunStyle ?? element.defaultRunStyle),
  }
  const { placeholder } = element
  const { hasCustomPrompt: _prompt, ...kept } = placeholder!
  return { ...element, placeholder: kept, paragraphs: [{ ...format, runs: [], endRunStyle: run }] }
}

export const isEmptyElement = (element: PptxElement): boolean =>
  element.type === 'text' && element.paragraphs.every((paragraph) => paragraphText(paragraph) === '')

/** What the slide inherits from a layout, besides its placeholders. */
export function layoutFields(
  deck: PptxDocument,
  layout: PptxLayout,
  slide: Pick<PptxSlide, 'id' | 'showMasterShapes'> & Partial<Pick<PptxSlide, 'elements'>>,
) {
  const master = deck.masters?.find(({ id }) => id === layout.masterId)
  const source = layout.backgroundFill ? layout : master
  const shown =
    slide.showMasterShapes === false
      ? []
      : [
          ...(layout.showMasterShapes === false || !master ? [] : projected(master.elements, slide.id)),
          ...projected(layout.elements, slide.id),
        ]
  const behind = [...shown, ...(slide.elements?.filter(({ type }) => type === 'control') ?? [])]
  return {
    fields: {
      layoutId: layout.id,
      layoutPath: layout.path ?? layout.id,
      masterPath: layout.masterPath ?? null,
      inheritedBackground: source?.background ?? null,
      inheritedBackgroundFill: source?.backgroundFill ?? null,
    },
    behind,
  }
}

export const ownElements = (slide: Pick<PptxSlide, 'elements'>): readonly PptxElement[] =>
  slide.elements.filter((element) => !isInheritedProjection(element))

const holdsText = (type: string) => /^(?:title|ctrTitle|subTitle|body|obj)$/.test(type)

/** The places of a slide's layout that pasted elements can take, because nothing or only an empty text is there. */
export function freePlaces(
  deck: PptxDocument,
  slide: PptxSlide,
  pasted: readonly PptxElement[],
): ReadonlyMap<PptxElement, { readonly place: PptxElement; readonly empty: PptxElement | undefined }> {
  const places = layoutOf(deck, slide)?.elements.filter(({ placeholder }) => placeholder) ?? []
  const present = pairedPlaceholders(ownElements(slide), places)
  const holders = new Map([...present].map(([element, place]) => [place, element]))
  const free = places.filter((place) => {
    const holder = holders.get(place)
    return !holder || isEmptyElement(holder)
  })
  const pairs = [...pairedPlaceholders(pasted, free)].filter(
    ([{ type, placeholder }, place]) =>
      place.placeholder!.type === placeholder!.type ||
      (type === 'text' ? holdsText(place.placeholder!.type) : place.placeholder!.type === 'obj'),
  )
  return new Map(pairs.map(([element, place]) => [element, { place, empty: holders.get(place) }]))
}

/** What an element was for its layout, unless the slide has one of the kind: titles count as one, others by their numbers. */
export function unusedPlaceholder(slide: PptxSlide, { placeholder }: PptxElement): PptxPlaceholder | undefined {
  const isTaken = ownElements(slide).some(
    ({ placeholder: one }) =>
      one && placeholder && (one.idx === placeholder.idx || (TITLES.has(one.type) && TITLES.has(placeholder.type))),
  )
  return isTaken ? undefined : placeholder
}

/**
 * Some programs write captions as text boxes with the number of a placeholder, to have its letters: they belong below
 * their picture, wherever that is.
 */
export const isCaption = (element: PptxElement): boolean =>
  element.type === 'text' &&
  element.placeholder !== undefined &&
  roleOf(element.placeholder.type) === 'content' &&
  element.isTextBox === true &&
  !element.locks?.noGrouping &&
  !element.sourceTransform?.inherited

type Box = Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>

/** The area that two boxes have in common. */
export function sharedArea(one: Box, other: Box): number {
  const across = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)
  const down = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y)
  return Math.max(0, across) * Math.max(0, down)
}

const ONLY_TEXT: ReadonlySet<string> = new Set(['title', 'ctrTitle', 'subTitle', 'body'])

/**
 * Which element of a slide takes which placeholder of a layout: the same type and number, then the same role in order,
 * then any content for the rest, though no words where a picture belongs, and no chart or table where words do. The same
 * number may be another column elsewhere: it only counts if all content finds its own. For another layout, captions have
 * the place in which they stand with their picture.
 */
export function pairedPlaceholders(
  all: readonly PptxElement[],
  places: readonly PptxElement[],
  { withCaptions = false } = {},
): ReadonlyMap<PptxElement, PptxElement> {
  const captions = new Set(withCaptions ? all.filter(isCaption) : [])
  const pairs = new Map<PptxElement, PptxElement>()
  const taken = new Set<PptxElement>()
  const isContent = ({ type }: PptxPlaceholder) => roleOf(type) === 'content'
  for (const caption of captions) {
    const [around] = places
      .filter((place) => !taken.has(place) && isContent(place.placeholder!) && holdsText(place.placeholder!.type))
      .filter((place) => sharedArea(caption, place) > 0)
      .toSorted((one, other) => sharedArea(caption, other) - sharedArea(caption, one))
    if (!around) continue
    pairs.set(caption, around)
    taken.add(around)
  }
  const elements = all.filter((one) => !captions.has(one))
  const countContent = (some: readonly PptxElement[]) =>
    some.filter(({ placeholder }) => placeholder && isContent(placeholder)).length
  const pair = (some: readonly PptxElement[], fits: (one: PptxPlaceholder, other: PptxPlaceholder) => boolean) => {
    for (const element of some) {
      if (!element.placeholder || pairs.has(element)) continue
      const { placeholder } = element
      const hasWords = holdsText(placeholder.type) && element.type === 'text' && !isEmptyElement(element)
      const takes = ({ type }: PptxPlaceholder) =>
        element.type === 'text' ? !hasWords || holdsText(type) : type === placeholder.type || !ONLY_TEXT.has(type)
      const place = places.find(
        (one) => !taken.has(one) && fits(placeholder, one.placeholder!) && takes(one.placeholder!),
      )
      if (!place) continue
      pairs.set(element, place)
      taken.add(place)
    }
  }
  const isSame = (one: PptxPlaceholder, other: PptxPlaceholder) => one.type === other.type && one.idx === other.idx
  const areNumbered = elements.every(
    ({ placeholder: one }) => !one || !isContent(one) || places.some((place) => isSame(one, place.placeholder!)),
  )
  // Where there are too few places, what says something comes first.
  const isCrowded = countContent(elements) > countContent(places.filter((place) => !taken.has(place)))
  // Columns stay in their order, though a layout between had another kind of place for one of them.
  const kinds = new Set(places.flatMap(({ placeholder }) => (isContent(placeholder!) ? placeholder!.type : [])))
  const areKindsTold = isCrowded || kinds.size > 1
  for (const some of isCrowded ? [elements.filter((one) => !isEmptyElement(one)), elements] : [elements]) {
    pair(some, (one, other) => isSame(one, other) && (areNumbered || !isContent(one)))
    pair(some, (one, other) => one.type === other.type && (areKindsTold || !isContent(one)))
    pair(some, (one, other) => roleOf(one.type) === roleOf(other.type))
  }
  return pairs
}
