import { isEqual } from '@/schema'
import {
  isElementHidden,
  isTitle,
  isUnder,
  middleOfWords,
  type PptxDocument,
  type PptxElement,
  type PptxLayout,
  type PptxMaster,
  type PptxParagraph,
  type PptxRunStyle,
  type PptxSlide,
  type PptxTableElement,
  type PptxTextElement,
  type PptxTheme,
  themeColorDigits,
  themeOfLayout,
  themeOfSlide,
} from '@/presentation/model'
import { rethemedDiagram, scopeOnGround } from '../smart-art/slide-diagram'
import { withReadableLetters } from './chart-letters'
import type { DeckEdit } from './deck-edit'
import { colorsIn, type Ground, groundOf, groundOfFill, isLostOn, lightness, styleOnGround } from './legible'
import { FOOTERS, layoutOf, ownElements } from './placeholders'

/** Nobody knows how light pictures are: letters on them are as dark or light as somebody chose them for that. */
const PICTURE = 'picture'

/** Which of some sizes, one after the other, reaches so far. */
function indexAt(sizes: readonly number[], far: number): number {
  let end = 0
  return sizes.findIndex((size) => (end += size) >= far)
}

/** The cell of a table at a point of the slide. */
function cellAt({ x, y, rows, colWidths }: PptxTableElement, [across, down]: readonly [number, number]) {
  const heights = rows.map(({ height }) => height)
  const { cells = [] } = rows[indexAt(heights, down - y)] ?? {}
  return cells.slice(0, indexAt(colWidths, across - x) + 1).findLast(({ merged }) => !merged)
}

/** What an element paints a point of the slide with; nothing where the ground shows through. */
function paintOf(element: PptxElement, point: readonly [number, number]): string | undefined {
  if (element.type === 'text' || element.type === 'shape') return element.fillImage ? PICTURE : groundOfFill(element)
  if (element.type === 'chart') return element.chart?.chartFill
  if (element.type !== 'table') return element.type === 'image' ? PICTURE : undefined
  return groundOfFill(cellAt(element, point) ?? {})
}

/** The ground of a slide behind an element. */
function groundBehind(
  { masters, theme, slideSize }: PptxDocument,
  slide: PptxSlide,
  element: PptxElement,
): Ground | undefined {
  // Decks that were never written have no master yet, whose ground will be the theme's.
  if (!masters && slide.background === undefined) return `#${themeColorDigits(theme, 'bg1')}`
  const { backgroundFill, inheritedBackgroundFill } = slide
  const inherited = slide.background === undefined ? inheritedBackgroundFill : undefined
  const { gradient } = backgroundFill ?? inherited ?? {}
  return gradient ? colorsIn(gradient, { x: 0, y: 0, ...slideSize }, element) : groundOf(slide)
}

/** What paints the place of an element's letters: its own fill or something below it. Nothing where the slide shows. */
function paintUnder(slide: PptxSlide, element: PptxElement): string | undefined {
  const below = slide.elements.slice(
    0,
    slide.elements.findIndex(({ id }) => id === element.id),
  )
  const point = middleOfWords(element)
  const own = element.type === 'table' ? undefined : paintOf(element, point)
  const painted = below
    .filter((one) => !isElementHidden(one) && isUnder(one, element))
    .map((one) => paintOf(one, point))
  return own ?? painted.findLast((one) => one !== undefined)
}

/** What the letters of an element stand on. None for pictures. */
function groundUnder(deck: PptxDocument, slide: PptxSlide, element: PptxElement): Ground | undefined {
  const found = paintUnder(slide, element)
  return found === undefined ? groundBehind(deck, slide, element) : found === PICTURE ? undefined : found
}

/** How light the picture of a layout or master is below an element: the letters that the layout has there tell. */
function groundByLayout(deck: PptxDocument, slide: PptxSlide, element: PptxElement): Ground | undefined {
  if (slide.backgroundFill?.type === 'image' || paintUnder(slide, element) !== undefined) return undefined
  const layout = layoutOf(deck, slide)
  const master = deck.masters?.find(({ id }) => id === layout?.masterId)
  const isPlace = (one: PptxElement): one is PptxTextElement =>
    one.type === 'text' && one.placeholder !== undefined && !FOOTERS.has(one.placeholder.type)
  const places = layout?.elements.filter(isPlace) ?? []
  const usual = [...places, ...(master?.elements.filter(isPlace) ?? [])].find((one) => !isTitle(one))
  const place = places.find((one) => isUnder(one, element)) ?? usual
  const { runs, endRunStyle } = place?.paragraphs[0] ?? {}
  const letters = lightness((runs?.[0] ?? endRunStyle)?.color ?? 'none')
  return letters === undefined ? undefined : letters > 0.5 ? '#000000' : '#FFFFFF'
}

/** Letters as somebody wants them, whatever they stand on. */
function asWanted<Style extends PptxRunStyle>(style: Style): Style {
  const { wantedPaint, color: _, fillGradient: __, themeRefs, ...rest } = style
  if (!wantedPaint) return style
  const { color: ___, ...others } = themeRefs ?? {}
  const refs = { ...others, ...wantedPaint.themeRefs }
  const { themeRefs: ____, ...paint } = wantedPaint
  return { ...rest, ...paint, ...(Object.keys(refs).length > 0 && { themeRefs: refs }) } as Style
}

/** A text in the colours that somebody wants for it. */
export const withWantedLetters = (element: PptxTextElement): PptxTextElement => ({
  ...element,
  paragraphs: element.paragraphs.map(({ runs, endRunStyle, ...paragraph }) => ({
    ...paragraph,
    runs: runs.map(asWanted),
    ...(endRunStyle && { endRunStyle: asWanted(endRunStyle) }),
  })),
})

/** Letters of another layout are made for its own picture. */
type Grounds = readonly [before: Ground | undefined, now: Ground | undefined, isOtherPicture: boolean]

/**
 * Letters that came from one ground to another, or got other colours there: as somebody wants them, or dark or light where
 * nobody could read that. `old` is how they were.
 */
function onGround<Style extends PptxRunStyle>(
  style: Style,
  old: PptxRunStyle,
  [before, now, isOtherPicture]: Grounds,
  theme: PptxTheme | undefined,
): Style {
  if (isEqual(before, now) && style.color === old.color) return style
  // What was hidden before is so on purpose.
  if (!old.wantedPaint && before !== undefined && isLostOn(old, before)) return style
  const wanted = asWanted(style)
  const isOnPicture = before === undefined && now === undefined && !isOtherPicture
  const ground = isOnPicture ? ((lightness(old.color ?? '#000000') ?? 0) > 0.5 ? '#000000' : '#FFFFFF') : now
  const legible = styleOnGround(wanted, ground, theme)
  if (legible === wanted) return wanted
  const { color, fillGradient, themeRefs } = wanted
  return {
    ...legible,
    wantedPaint: {
      ...(color !== undefined && { color }),
      ...(fillGradient && { fillGradient }),
      ...(themeRefs?.color && { themeRefs: { color: themeRefs.color } }),
    },
  }
}

/** The same for the colour that a bullet has of its own. */
function bulletOnGround(
  paragraph: PptxParagraph,
  old: PptxParagraph,
  grounds: Grounds,
  theme: PptxTheme | undefined,
): PptxParagraph {
  if (!paragraph.bullet || paragraph.bulletColor === undefined) return paragraph
  const letters = ({ bulletColor, wantedBulletPaint, themeRefs }: PptxParagraph): PptxRunStyle => ({
    ...(bulletColor !== undefined && { color: bulletColor }),
    ...(themeRefs?.bulletColor && { themeRefs: { color: themeRefs.bulletColor } }),
    ...(wantedBulletPaint && { wantedPaint: wantedBulletPaint }),
  })
  const before = letters(paragraph)
  const next = onGround(before, letters(old), grounds, theme)
  if (next === before) return paragraph
  const { wantedBulletPaint: _, themeRefs, ...rest } = paragraph
  const { bulletColor: __, ...others } = themeRefs ?? {}
  const refs = { ...others, ...(next.themeRefs?.color && { bulletColor: next.themeRefs.color }) }
  return {
    ...rest,
    ...(next.color !== undefined && { bulletColor: next.color }),
    ...(Object.keys(refs).length > 0 && { themeRefs: refs }),
    ...(next.wantedPaint && { wantedBulletPaint: next.wantedPaint }),
  }
}

function textOnGround(
  text: readonly PptxParagraph[],
  old: readonly PptxParagraph[],
  grounds: Grounds,
  theme: PptxTheme | undefined,
): readonly PptxParagraph[] {
  const painted = <Style extends PptxRunStyle>(style: Style, was: PptxRunStyle = style) =>
    onGround(style, was, [was.highlight ?? grounds[0], style.highlight ?? grounds[1], grounds[2]], theme)
  return text.map((paragraph, index) => {
    const was = old[index]
    return {
      ...bulletOnGround(paragraph, was ?? paragraph, grounds, theme),
      runs: paragraph.runs.map((run, at) => painted(run, was?.runs[at])),
      ...(paragraph.endRunStyle && { endRunStyle: painted(paragraph.endRunStyle, was?.endRunStyle) }),
    }
  })
}

/** The letters of a text or table for what they came to stand on. */
function withTextOnGround(
  element: PptxElement,
  old: PptxElement,
  grounds: Grounds,
  theme: PptxTheme | undefined,
): PptxElement {
  if (element.type === 'text') {
    const text = old.type === 'text' ? old.paragraphs : element.paragraphs
    return { ...element, paragraphs: textOnGround(element.paragraphs, text, grounds, theme) }
  }
  if (element.type !== 'table') return element
  const rows = element.rows.map((row, index) => ({
    ...row,
    cells: row.cells.map((cell, column) => {
      const was = (old.type === 'table' ? old.rows[index]?.cells[column] : undefined) ?? cell
      const under = [groundOfFill(was) ?? grounds[0], groundOfFill(cell) ?? grounds[1], grounds[2]] as const
      return { ...cell, text: textOnGround(cell.text, was.text, under, theme) }
    }),
  }))
  return { ...element, rows }
}

const oneOf = (ground: Ground | undefined) =>
  typeof ground === 'object' ? ground[Math.floor(ground.length / 2)] : ground

const inTheme = (deck: PptxDocument, theme: PptxTheme | undefined) => ({ ...deck, ...(theme && { theme }) })

interface ReadableOptions {
  /** The deck as it was. */
  readonly deckBefore?: PptxDocument
  /** Has the ground, where that isn't the slide's. */
  readonly ground?: PptxSlide
  readonly isMeant?: ((element: PptxElement) => boolean) | undefined
}

/**
 * Keeps every word of a slide readable after its ground, its theme or what its texts stand on changed: letters that would
 * be lost turn dark or light, and get their own colour back where that can be read again. `before` is the slide as it was.
 */
export function keepReadable(
  edit: DeckEdit,
  before: PptxSlide,
  { deckBefore = edit.deck, ground, isMeant = () => true }: ReadableOptions = {},
): void {
  const slide = edit.slide(before.id)
  const [themeBefore, theme] = [themeOfSlide(deckBefore, before), themeOfSlide(edit.deck, slide)]
  const known = new Map(before.elements.map((element) => [element.id, element]))
  const isOtherPicture = before.layoutId !== slide.layoutId && slide.backgroundFill?.type !== 'image'
  for (const element of ownElements(slide)) {
    if (!isMeant(element)) continue
    const old = known.get(element.id) ?? element
    const from = groundUnder(deckBefore, before, old)
    const isNewPicture = from !== undefined || isOtherPicture
    const to =
      groundUnder(edit.deck, ground ?? slide, element) ??
      (isNewPicture ? groundByLayout(edit.deck, ground ?? slide, element) : undefined)
    const grounds = [from, to, isOtherPicture] as const
    let next = withTextOnGround(element, old, grounds, theme)
    if (element.type === 'chart') {
      next = withReadableLetters(element, to, edit)
    } else if (element.type === 'diagram' && (!isEqual(from, to) || theme !== themeBefore)) {
      const [was, now] = [inTheme(deckBefore, themeBefore), inTheme(edit.deck, theme)]
      next = rethemedDiagram(element, scopeOnGround(was, oneOf(from)), scopeOnGround(now, oneOf(to)))
    }
    edit.updateElement(slide.id, element, next)
  }
}

type Sheet = PptxLayout | PptxMaster

/** A layout or master as a slide that has nothing else. */
function slideOf({ masters }: PptxDocument, sheet: Sheet): PptxSlide {
  const master = 'masterId' in sheet ? masters?.find(({ id }) => id === sheet.masterId) : undefined
  const { background, backgroundFill } = sheet.backgroundFill ? sheet : (master ?? sheet)
  const behind = master?.elements.filter(({ placeholder }) => !placeholder) ?? []
  return {
    id: sheet.id,
    elements: [...behind, ...sheet.elements],
    ...(background !== undefined && { background }),
    ...(backgroundFill && { backgroundFill }),
  }
}

/**
 * The same for what layouts and masters say on all their slides. Gives the texts that got other letters, by their ids
 * there.
 */
export function keepTemplatesReadable(edit: DeckEdit, before: PptxDocument): ReadonlyMap<string, PptxElement> {
  const { deck } = edit
  const changed = new Map<string, PptxElement>()
  const readable = <One extends Sheet>(sheet: One, olds: readonly One[] = [], theme: PptxTheme | undefined): One => {
    const old = olds.find(({ id }) => id === sheet.id)
    if (!old || old === sheet) return sheet
    const [was, now] = [slideOf(before, old), slideOf(deck, sheet)]
    const elements = sheet.elements.map((element) => {
      const known = old.elements.find(({ id }) => id === element.id)
      if (element.placeholder || !known) return element
      const grounds = [groundUnder(before, was, known), groundUnder(deck, now, element), false] as const
      const next = withTextOnGround(element, known, grounds, theme)
      if (isEqual(next, element)) return element
      changed.set(element.id, next)
      return next
    })
    return { ...sheet, elements }
  }
  const masters = deck.masters?.map((one) => readable(one, before.masters, one.theme ?? deck.theme))
  const layouts = deck.layouts?.map((one) => readable(one, before.layouts, themeOfLayout(deck, one) ?? deck.theme))
  if (changed.size > 0) edit.updateDeck({ ...(masters && { masters }), ...(layouts && { layouts }) })
  return changed
}
