import { isEqual } from '@/schema'
import {
  isInheritedProjection,
  isPainted,
  isUnder,
  paintedUnder,
  type PptxDocument,
  type PptxElement,
  type PptxLayout,
  type PptxMaster,
  type PptxParagraph,
  type PptxRunStyle,
  type PptxSlide,
  type PptxTextElement,
  type PptxTheme,
  themeOfLayout,
  themeOfSlide,
} from '@/presentation/model'
import { rethemedDiagram, scopeOnGround } from '../smart-art/slide-diagram'
import { withReadableLetters } from './chart-letters'
import type { DeckEdit } from './deck-edit'
import { asWanted, contrast, type Ground, groundOfFill, insteadOf, isLostOn, lightness, styleOnGround } from './legible'
import { isEmptyElement, layoutOf, ownElements } from './placeholders'
import { groundUnder } from './words-ground'

/** A text in the colours that somebody wants for it. */
export const withWantedLetters = (element: PptxTextElement): PptxTextElement => ({
  ...element,
  paragraphs: element.paragraphs.map(({ runs, endRunStyle, ...paragraph }) => ({
    ...paragraph,
    runs: runs.map(asWanted),
    ...(endRunStyle && { endRunStyle: asWanted(endRunStyle) }),
  })),
})

type Grounds = readonly [before: Ground | undefined, now: Ground | undefined, made?: ReadonlySet<string>]

/** The colours that a layout has for a place on its own picture. */
function colorsMadeFor(deck: PptxDocument, slide: PptxSlide, element: PptxElement): ReadonlySet<string> | undefined {
  const { background, backgroundFill, inheritedBackgroundFill } = slide
  if (!element.placeholder || background !== undefined || backgroundFill) return undefined
  if (inheritedBackgroundFill?.type !== 'image') return undefined
  const { type, idx } = element.placeholder
  const place = layoutOf(deck, slide)?.elements.find(
    (one) => one.placeholder?.type === type && one.placeholder.idx === idx && isUnder(one, element),
  )
  if (place?.type !== 'text') return undefined
  const styles = place.paragraphs.flatMap(({ runs, endRunStyle }) => [...runs, endRunStyle])
  return new Set([...styles, place.defaultRunStyle].flatMap((style) => style?.color ?? []))
}

/** The contrast of the palest accents that themes have for words and lines on white. */
const PALE = 2.5

/**
 * Letters that came from one ground to another, or got other colours there: as somebody wants them, or dark or light where
 * nobody could read that. `old` is how they were.
 */
function onGround<Style extends PptxRunStyle>(
  style: Style,
  old: PptxRunStyle,
  [before, now, made]: Grounds,
  theme: PptxTheme | undefined,
  isLine = false,
): Style {
  if (isEqual(before, now) && style.color === old.color && !style.wantedPaint) return style
  // What was hidden before is so on purpose; what was pale there may be gone now.
  const isHidden = before !== undefined && isLostOn(old, before)
  if (isHidden && !old.wantedPaint && (now === undefined || contrast(style, now) > contrast(old, before) * 0.75))
    return style
  const wanted = asWanted(style)
  // Whoever made the layout wanted them as pale as they are. Lines in a tint of an accent needn't be read.
  const isPale = made?.has(wanted.color ?? '') || (isLine && isEqual(before, now))
  if (isPale && now !== undefined && contrast(wanted, now) > 1.4) return wanted
  // Dark ones on a dark ground look closer to it than they are.
  const isDark = (lightness(wanted.color ?? 'none') ?? 1) < 0.25
  // A red arrow is seen where red words are hard to read, and means something.
  if (isLine && !isDark && now !== undefined && contrast(wanted, now) >= 2) return wanted
  // On the same ground a theme's own colours stay what they are unless they are paler than any that are meant to be read.
  const had = before === undefined ? Infinity : contrast(old, before)
  const least = isEqual(before, now) ? Math.min(PALE, had) : isDark ? 3 : 0
  const legible = styleOnGround(wanted, now, theme, least, old)
  return legible === wanted ? wanted : insteadOf(wanted, legible)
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

/** The same for lines, whose shape has no other paint. Filled shapes are seen by their fill. */
function lineOnGround(
  element: PptxElement,
  old: PptxElement,
  grounds: Grounds,
  theme: PptxTheme | undefined,
): PptxElement {
  const lineOf = (one: PptxElement): PptxRunStyle => {
    const { color, wantedPaint } = (one.type === 'text' || one.type === 'shape' ? one.line : undefined) ?? {}
    const ref = one.themeRefs?.['line.color']
    return {
      ...(color !== undefined && { color }),
      ...(ref !== undefined && { themeRefs: { color: ref } }),
      ...(wantedPaint && { wantedPaint }),
    }
  }
  if ((element.type !== 'text' && element.type !== 'shape') || !element.line?.color) return element
  if (element.line.gradient || isPainted(element)) return element
  const before = lineOf(element)
  const { color, wantedPaint, themeRefs } = onGround(before, lineOf(old), grounds, theme, true)
  if (color === before.color || color === undefined) return element
  const { wantedPaint: _, ...line } = element.line
  const { border: __, 'line.color': ___, ...others } = element.themeRefs ?? {}
  const refs = { ...others, ...(themeRefs?.color && { border: themeRefs.color, 'line.color': themeRefs.color }) }
  const { themeRefs: ____, ...rest } = element
  return {
    ...rest,
    border: color,
    line: { ...line, color, ...(wantedPaint && { wantedPaint }) },
    ...(Object.keys(refs).length > 0 && { themeRefs: refs }),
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
      const under = [groundOfFill(was) ?? grounds[0], groundOfFill(cell) ?? grounds[1]] as const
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
  /** For slides that come from elsewhere. */
  readonly isNew?: boolean
}

/** A slide with one element only: what lies below an empty text, as a photo from before it came, will hardly stay there. */
const alone = (slide: PptxSlide, element: PptxElement): PptxSlide => ({
  ...slide,
  elements: [...slide.elements.filter(isInheritedProjection), element],
})

/**
 * Keeps every word of a slide readable after its ground, its theme or what its texts stand on changed: letters that would
 * be lost turn dark or light, and get their own colour back where that can be read again. `before` is the slide as it was.
 */
export function keepReadable(
  edit: DeckEdit,
  before: PptxSlide,
  { deckBefore = edit.deck, ground, isMeant = () => true, isNew = false }: ReadableOptions = {},
): void {
  const slide = edit.slide(before.id)
  const [themeBefore, theme] = [themeOfSlide(deckBefore, before), themeOfSlide(edit.deck, slide)]
  const known = new Map(before.elements.map((element) => [element.id, element]))
  for (const element of ownElements(slide)) {
    if (!isMeant(element)) continue
    const old = known.get(element.id) ?? element
    const below = element.placeholder && isEmptyElement(element) ? alone : (sheet: PptxSlide) => sheet
    const from = isNew ? undefined : groundUnder(deckBefore, below(before, old), old, edit.tonesOf)
    // Diagrams below it have their new colours already.
    const to = groundUnder(edit.deck, below(ground ?? edit.slide(slide.id), element), element, edit.tonesOf)
    const made = !isNew && before.layoutId === slide.layoutId ? undefined : colorsMadeFor(edit.deck, slide, element)
    let next = withTextOnGround(element, old, [from, to, made], theme)
    // A line around something that came with it is seen there as well as before.
    const under = isNew ? paintedUnder(slide.elements, element) : undefined
    if (!under || isInheritedProjection(under)) next = lineOnGround(next, old, [from, to], theme)
    if (element.type === 'chart') {
      next = withReadableLetters(element, to, edit)
    } else if (element.type === 'diagram' && (!isEqual(from, to) || theme !== themeBefore)) {
      const [was, now] = [inTheme(deckBefore, themeBefore), inTheme(edit.deck, theme)]
      const scopes = [scopeOnGround(was, oneOf(from)), scopeOnGround(now, oneOf(to))] as const
      next = rethemedDiagram(element, old, ...scopes, [was.theme, now.theme])
    }
    edit.updateElement(slide.id, element, next)
  }
}

/** Letters that nobody would choose for a ground: dark ones on a dark one, or nearly its own colour. */
function isUnreadable(style: PptxRunStyle, ground: string): boolean {
  const isDark = (css = 'none', most: number) => (lightness(css) ?? 1) < most
  return contrast(style, ground) < (isDark(style.color, 0.25) && isDark(ground, 0.4) ? 3 : 1.5)
}

/**
 * The same for the empty places that a slide gets from its layout: on panels and bands that stayed light or dark when the
 * deck got other colours, their letters may be lost. Whatever can be read at all is as the layout wants it.
 */
export function keepPlacesReadable(edit: DeckEdit, slideId: string): void {
  const slide = edit.slide(slideId)
  const theme = themeOfSlide(edit.deck, slide)
  for (const element of ownElements(slide)) {
    if (element.type !== 'text' || !element.placeholder || !isEmptyElement(element)) continue
    const ground = groundUnder(edit.deck, alone(slide, element), element, edit.tonesOf)
    if (typeof ground !== 'string') continue
    const isLost = element.paragraphs.some(({ endRunStyle }) => endRunStyle && isUnreadable(endRunStyle, ground))
    if (isLost) edit.updateElement(slideId, element, withTextOnGround(element, element, [undefined, ground], theme))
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
      const grounds = [
        groundUnder(before, was, known, edit.tonesOf),
        groundUnder(deck, now, element, edit.tonesOf),
      ] as const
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
