import { isEqual } from '@/schema'
import type { EditorAction } from './actions'
import type { PptxDocument } from './deck'
import type { PptxDiagramElement, PptxElement, PptxLockKind, PptxLockName, PptxTextElement } from './element'
import type { PptxLayout, PptxSlide } from './slide'
import type { PptxLinks, PptxParagraph, PptxTextBody } from './text'
import type { PptxTheme } from './theme'

/** Shapes of layout or master that show through: not part of the slide itself. */
export const isInheritedProjection = ({ sourceTransform }: Pick<PptxElement, 'sourceTransform'>): boolean =>
  sourceTransform?.inheritedProjection === true

/** What has a text and its box fit together again, where the deck wants that. */
export function fittingActions(slideId: string, { id, autoFit }: PptxTextElement): readonly EditorAction[] {
  const target = { slideId, elementIds: [id] }
  if (autoFit?.type === 'shape') return [{ type: 'autoFitBoxToText', ...target }]
  return autoFit?.type === 'normal' ? [{ type: 'autoFitTextToBox', ...target }] : []
}

/** The same for texts that get other sizes. Boxes keep a height that is given to them. */
export function fittingSizes(
  slideId: string,
  elements: readonly PptxElement[],
  sizes: ReadonlyMap<string, { readonly width?: number; readonly height?: number }>,
): readonly EditorAction[] {
  return elements.flatMap((element) => {
    if (element.type !== 'text' || element.paragraphs.every(({ runs }) => runs.length === 0)) return []
    const { width = element.width, height = element.height } = sizes.get(element.id) ?? {}
    const isHigher = height !== element.height
    const isOther =
      element.autoFit?.type === 'shape' ? !isHigher && width !== element.width : isHigher || width !== element.width
    return isOther ? fittingActions(slideId, element) : []
  })
}

/**
 * The same for texts on these slides that were only moved, over an edge of the slide or back: those that shrink do so to
 * what it shows of their boxes.
 */
export function fittingMoves(
  before: PptxDocument,
  after: PptxDocument,
  slideIds: ReadonlySet<string>,
): readonly EditorAction[] {
  return after.slides.flatMap(({ id: slideId, elements }) => {
    if (!slideIds.has(slideId)) return []
    const old = new Map(before.slides.find(({ id }) => id === slideId)?.elements.map((one) => [one.id, one]))
    return elements.flatMap((text) => {
      const was = old.get(text.id)
      if (text === was || text.type !== 'text' || was?.type !== 'text' || text.autoFit?.type !== 'normal') return []
      if (text.width !== was.width || text.height !== was.height) return []
      const isSame = onSlide(text, after).height === onSlide(was, before).height
      return isSame || text.paragraphs.every(({ runs }) => runs.length === 0) ? [] : fittingActions(slideId, text)
    })
  })
}

/** The same for texts that others than people have written or changed. Boxes only grow: their height may be on purpose. */
export function fittingTexts(
  before: PptxDocument,
  after: PptxDocument,
  spillsOver: (slide: PptxSlide, text: PptxTextElement) => boolean,
): readonly EditorAction[] {
  const slides = new Map(before.slides.map((slide) => [slide.id, slide]))
  return after.slides.flatMap((slide) => {
    const old = slides.get(slide.id)
    if (slide === old) return []
    const texts = new Map(old?.elements.map((one) => [one.id, one]))
    return slide.elements.flatMap((text) => {
      const was = texts.get(text.id)
      if (text === was || text.type !== 'text' || text.paragraphs.every(({ runs }) => runs.length === 0)) return []
      // Who says how a text is to fit has chosen.
      if (was?.type === 'text' && (isEqual(was.paragraphs, text.paragraphs) || !isEqual(was.autoFit, text.autoFit)))
        return []
      return text.autoFit?.type === 'shape' && !spillsOver(slide, text) ? [] : fittingActions(slide.id, text)
    })
  })
}

/** With the part of its box in which its lines can grow without leaving the slide. */
export function onSlide(element: PptxTextElement, { slideSize }: Pick<PptxDocument, 'slideSize'>): PptxTextElement {
  const { y, height, verticalAlign = 't' } = element
  if (element.rotation || element.textDirection) return element
  const [above, below] = [Math.max(0, -y), Math.max(0, y + height - slideSize.height)]
  const cut = { t: below, b: above }[verticalAlign as string] ?? 2 * Math.max(above, below)
  // Hardly any of the others is seen.
  return cut > 0 && cut < height * 0.7 ? { ...element, height: height - cut } : element
}

/**
 * By how many percent lines stand closer when letters shrink to `fontScale` percent. Lines of a fixed height shrink with
 * their letters: smaller letters alone would gain no room.
 */
export function lineReductionAt(
  { paragraphs, autoFit }: Pick<PptxTextBody, 'paragraphs' | 'autoFit'>,
  fontScale: number,
): number | undefined {
  const own = autoFit?.type === 'normal' ? autoFit.lineSpacingReduction : undefined
  const isFixed = ({ lineSpacing }: PptxParagraph) => lineSpacing?.unit === 'pt'
  if (!paragraphs.some(isFixed)) return own
  // Other lines among them would run into one another.
  return Math.max(own ?? 0, Math.min(100 - fontScale, paragraphs.every(isFixed) ? 90 : 20))
}

/**
 * To how many percent letters shrink until their text is no higher than `room`: the most that fits in steps of five, and
 * never below 25. `heightAt` lays out the whole text, so it is asked near the answer only.
 */
export function fittingFontScale(room: number, fullHeight: number, heightAt: (fontScale: number) => number): number {
  const [smallest, step, largest] = [25, 5, 95]
  const fits = (scale: number) => heightAt(scale) <= room
  // Smaller letters are lower, and need fewer lines.
  const guess = Math.ceil((Math.sqrt(Math.max(0, room) / fullHeight) * 100) / step) * step
  let scale = Math.min(largest, Math.max(smallest, guess))
  if (fits(scale)) {
    while (scale < largest && fits(scale + step)) scale += step
    return scale
  }
  while (scale > smallest) {
    scale -= step
    if (fits(scale)) break
  }
  return scale
}

/** Search, replacing and counts of ids leave these elements out. */
export const isExcludedFromSearch = isInheritedProjection

export const isElementHidden = ({
  hidden,
  inheritedHidden,
}: Pick<PptxElement, 'hidden' | 'inheritedHidden'>): boolean => hidden === true || inheritedHidden === true

export function elementLockKind(element: PptxElement): PptxLockKind {
  switch (element.type) {
    case 'text':
      return 'shape'
    case 'shape':
      return element.lockKind ?? (element.connector || element.shapeType === 'line' ? 'connector' : 'shape')
    case 'image':
    case 'media':
      return 'picture'
    default:
      return 'graphic-frame'
  }
}

const general = ['noGrouping', 'noSelection', 'noChangeAspect', 'noMove', 'noResize'] as const
const drawn = [
  ...general,
  'noRotation',
  'noEditPoints',
  'noAdjustHandles',
  'noChangeArrowheads',
  'noChangeShapeType',
] as const

const LOCKS: Readonly<Record<PptxLockKind, readonly PptxLockName[]>> = {
  shape: [...drawn, 'noTextEdit'],
  connector: drawn,
  picture: [...drawn, 'noCrop'],
  'graphic-frame': [...general, 'noDrilldown'],
}

/** The locks that people can set on an element; none for what only shows through. */
export const allowedElementLocks = (element: PptxElement): readonly PptxLockName[] =>
  isInheritedProjection(element) || element.type === 'control' || element.type === 'contentPart'
    ? []
    : LOCKS[elementLockKind(element)]

export const isConnector = (element: PptxElement): boolean =>
  element.sourceShapeOwner === 'cxnSp' ||
  (element.type === 'shape' && (element.lockKind === 'connector' || element.connector !== undefined))

const RESHAPEABLE: ReadonlySet<PptxElement['type']> = new Set(['text', 'shape', 'image'])

export const canChangeShapeType = (element: PptxElement): boolean =>
  RESHAPEABLE.has(element.type) && !isInheritedProjection(element) && !isConnector(element)

export const paragraphText = ({ runs }: Pick<PptxParagraph, 'runs'>): string => runs.map(({ text }) => text).join('')

/** The entries of a diagram in which something is written. */
export const writtenNodes = ({ diagram }: PptxDiagramElement) =>
  (diagram?.nodes ?? []).flatMap(({ id, text, type }) =>
    text && (type === undefined || type === 'node' || type === 'asst') ? [{ id, text }] : [],
  )

/** What a film or sound says of a click: that it plays, which is no link. */
export const PLAYED_BY_CLICK = 'ppaction://media'

/** Whether a click on the letters leads somewhere. They have an underline then, unless they say otherwise. */
export const isLinked = ({ hyperlink, hyperlinkAction }: PptxLinks): boolean =>
  hyperlink !== undefined || (hyperlinkAction !== undefined && hyperlinkAction !== PLAYED_BY_CLICK)

export const isTitle = ({ placeholder }: PptxElement): boolean =>
  placeholder?.type === 'title' || placeholder?.type === 'ctrTitle'

/** What stands in the slide's title; empty without one. */
export function slideTitle({ elements }: Pick<PptxSlide, 'elements'>): string {
  const title = elements.find(isTitle)
  return title?.type === 'text' ? title.paragraphs.map(paragraphText).join(' ').trim() : ''
}

/** Where equations stand in a paragraph's text. */
export function mathRanges({ runs }: Pick<PptxParagraph, 'runs'>): { start: number; end: number }[] {
  const ranges: { start: number; end: number }[] = []
  let start = 0
  for (const run of runs) {
    const end = start + run.text.length
    if (run.math) ranges.push({ start, end })
    start = end
  }
  return ranges
}

/** The colours and fonts that a layout has from its master. */
export const themeOfLayout = (
  { theme, masters }: Pick<PptxDocument, 'theme' | 'masters'>,
  layout: Pick<PptxLayout, 'masterId'> | undefined,
): PptxTheme | undefined => masters?.find(({ id }) => id === layout?.masterId)?.theme ?? theme

export const themeOfSlide = (
  deck: Pick<PptxDocument, 'theme' | 'masters' | 'layouts'>,
  slide: Pick<PptxSlide, 'layoutId'> | undefined,
): PptxTheme | undefined =>
  themeOfLayout(
    deck,
    deck.layouts?.find(({ id }) => id === slide?.layoutId),
  )

/** Where in the package the bytes of a picture are; nothing for other elements, and for pictures that aren't in it. */
export const pptxPictureMediaPath = (element: PptxElement): string | undefined =>
  element.type === 'image' ? element.mediaPath : undefined
