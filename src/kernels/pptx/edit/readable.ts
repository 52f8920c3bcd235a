import { isEqual } from '@/schema'
import {
  isElementHidden,
  isUnder,
  type PptxDocument,
  type PptxElement,
  type PptxParagraph,
  type PptxRunStyle,
  type PptxSlide,
  type PptxTextElement,
  type PptxTheme,
  themeColorDigits,
  themeOfSlide,
} from '@/presentation/model'
import { rethemedDiagram, scopeOnGround } from '../smart-art/slide-diagram'
import { withReadableLetters } from './chart-letters'
import type { DeckEdit } from './deck-edit'
import { colorsIn, type Ground, groundOf, groundOfFill, isLostOn, lightness, styleOnGround } from './legible'
import { ownElements } from './placeholders'

/** Nobody knows how light pictures are: letters on them are as dark or light as somebody chose them for that. */
const PICTURE = 'picture'

/** What an element paints its place with; nothing where the ground shows through. */
function paintOf(element: PptxElement): string | undefined {
  if (element.type === 'text' || element.type === 'shape') return element.fillImage ? PICTURE : groundOfFill(element)
  if (element.type === 'chart') return element.chart?.chartFill
  if (element.type !== 'table') return element.type === 'image' ? PICTURE : undefined
  const fills = element.rows.flatMap(({ cells }) => cells.map(groundOfFill))
  return fills.includes(undefined) ? undefined : fills[Math.floor(fills.length / 2)]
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

/** What the letters of an element stand on: its own fill, that of something below it, or the slide. None for pictures. */
function groundUnder(deck: PptxDocument, slide: PptxSlide, element: PptxElement): Ground | undefined {
  const below = slide.elements.slice(
    0,
    slide.elements.findIndex(({ id }) => id === element.id),
  )
  const own = element.type === 'table' ? undefined : paintOf(element)
  const painted = below.filter((one) => !isElementHidden(one) && isUnder(one, element)).map(paintOf)
  const found = own ?? painted.findLast((one) => one !== undefined)
  return found === undefined ? groundBehind(deck, slide, element) : found === PICTURE ? undefined : found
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
      ...paragraph,
      runs: paragraph.runs.map((run, at) => painted(run, was?.runs[at])),
      ...(paragraph.endRunStyle && { endRunStyle: painted(paragraph.endRunStyle, was?.endRunStyle) }),
    }
  })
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
    const [from, to] = [groundUnder(deckBefore, before, old), groundUnder(edit.deck, ground ?? slide, element)]
    const grounds = [from, to, isOtherPicture] as const
    let next = element
    if (element.type === 'text') {
      const text = old.type === 'text' ? old.paragraphs : element.paragraphs
      next = { ...element, paragraphs: textOnGround(element.paragraphs, text, grounds, theme) }
    } else if (element.type === 'table') {
      const rows = element.rows.map((row, index) => ({
        ...row,
        cells: row.cells.map((cell, column) => {
          const was = (old.type === 'table' ? old.rows[index]?.cells[column] : undefined) ?? cell
          const under = [groundOfFill(was) ?? from, groundOfFill(cell) ?? to, grounds[2]] as const
          return { ...cell, text: textOnGround(cell.text, was.text, under, theme) }
        }),
      }))
      next = { ...element, rows }
    } else if (element.type === 'chart') {
      next = withReadableLetters(element, to, edit)
    } else if (element.type === 'diagram' && (!isEqual(from, to) || theme !== themeBefore)) {
      const [was, now] = [inTheme(deckBefore, themeBefore), inTheme(edit.deck, theme)]
      next = rethemedDiagram(element, scopeOnGround(was, oneOf(from)), scopeOnGround(now, oneOf(to)))
    }
    edit.updateElement(slide.id, element, next)
  }
}
