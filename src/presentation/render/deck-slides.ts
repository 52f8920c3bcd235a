import { commonEastAsianLanguage, eastAsianLanguageOf } from '@/text/scripts'
import type { PptxDocument, PptxElement, PptxParagraph, PptxSlide } from '../model'
import type { SlideTarget } from './links'
import type { SlideOptions } from './slide'
import type { PartCache } from './source'

const targets = new WeakMap<readonly PptxSlide[], readonly SlideTarget[]>()

/** Where links of a deck's slides can lead. */
export function slideTargetsOf(slides: readonly PptxSlide[]): readonly SlideTarget[] {
  let known = targets.get(slides)
  if (!known) {
    known = slides.map(({ path, id }, index) => ({ index, id: `qrn-kit-pptx-slide-${index + 1}`, path: path ?? id }))
    targets.set(slides, known)
  }
  return known
}

const languages = new WeakMap<object, string | undefined>()

/** Calls for a record that never changes are answered once. */
function remembered<Item extends object>(item: Item, read: (item: Item) => string | undefined): string | undefined {
  if (!languages.has(item)) languages.set(item, read(item))
  return languages.get(item)
}

const languageOfText = (paragraphs: readonly PptxParagraph[]): string | undefined =>
  paragraphs
    .flatMap(({ runs }) => runs)
    .map(({ text }) => eastAsianLanguageOf(text))
    .reduce(commonEastAsianLanguage, undefined)

function languageOfElement(element: PptxElement): string | undefined {
  if (element.type === 'text') return languageOfText(element.paragraphs)
  if (element.type !== 'table') return undefined
  const cells = element.rows.flatMap((row) => row.cells)
  return cells.map(({ text }) => languageOfText(text)).reduce(commonEastAsianLanguage, undefined)
}

function languageOfSlide({ elements }: PptxSlide): string | undefined {
  try {
    return elements.map((element) => remembered(element, languageOfElement)).reduce(commonEastAsianLanguage, undefined)
  } catch {
    // A slide with unsound records says so where it is drawn; the others don't suffer from it.
    return undefined
  }
}

/** The East Asian language that the letters of a deck show, for ideographs of texts that name none. */
const languageOfDeck = (slides: readonly PptxSlide[]): string | undefined =>
  slides.map((slide) => remembered(slide, languageOfSlide)).reduce(commonEastAsianLanguage, undefined)

type Shown = Pick<PptxDocument, 'slides' | 'slideSize' | 'properties' | 'layouts'>

/** How a slide of a deck is drawn. */
export const deckSlideOptions = (deck: Shown, index: number, parts: PartCache): SlideOptions => ({
  slideSize: deck.slideSize,
  parts,
  index,
  firstSlideNumber: deck.properties?.presentation?.firstSlideNumber,
  targets: slideTargetsOf(deck.slides),
  ideographLanguage: remembered(deck.slides, languageOfDeck),
  fieldDate: parts.today?.date,
  fieldDateLocale: parts.today?.locale,
})

/** What the layout asks people to put into a placeholder that is still empty. */
export function placeholderPrompt(
  { layouts = [] }: Shown,
  { layoutId, layoutPath }: PptxSlide,
  placeholder: { readonly type: string; readonly idx?: number } | undefined,
  usual: (placeholderType: string) => string | undefined = () => undefined,
): string | undefined {
  if (!placeholder) return undefined
  const layout = layouts.find(({ id, path }) => id === layoutId || (path !== undefined && path === layoutPath))
  const isSame = (type: string, idx: number | undefined) =>
    idx !== undefined && placeholder.idx !== undefined ? idx === placeholder.idx : type === placeholder.type
  const source = layout?.elements.find((one) => one.placeholder && isSame(one.placeholder.type, one.placeholder.idx))
  const common = source?.placeholder?.hasCustomPrompt ? undefined : usual(placeholder.type)
  const found = layout?.placeholders?.find(({ phType, idx }) => isSame(phType, idx))
  return common ?? (found?.prompt?.trim() || undefined)
}
