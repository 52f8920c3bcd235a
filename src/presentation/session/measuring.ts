import { isEqual } from '@/schema'
import {
  type EditorAction,
  isExcludedFromSearch,
  onSlide,
  paragraphText,
  type PptxDocument,
  type PptxSlide,
  type PptxTextElement,
} from '../model'
import { createTextPattern } from './text-search'

/** How much room a text takes that is drawn at its full size. */
export interface TextMeasurement {
  /** The box would have to be this high. */
  readonly suggestedHeight: number
  /** What all lines take, and what the box has for them, in pixels. */
  readonly requiredHeight: number
  /** What all lines take as they are shown: shrunken, if the text is. */
  readonly shownHeight: number
  readonly availableHeight: number
  readonly overflowsY: boolean
  /** Percent by which the text fits. */
  readonly suggestedFontScale: number
  /** What the longest line takes, and what the box has for it, in pixels. */
  readonly requiredWidth: number
  readonly availableWidth: number
}

/** Measures texts where they are drawn; the kernel can't. */
export type TextMeasurer = (
  deck: PptxDocument,
  slide: PptxSlide,
  element: PptxTextElement,
) => TextMeasurement | undefined

const MEASURED: ReadonlySet<EditorAction['type']> = new Set(['replaceText', 'autoFitTextToBox', 'autoFitBoxToText'])

/**
 * What the kernel has to be told about each action before it can plan it. Every measured action sees the deck as those
 * before it leave it; `after` works that out.
 */
export function measureActions(
  deck: PptxDocument,
  actions: readonly EditorAction[],
  measure: TextMeasurer | undefined,
  after: (deck: PptxDocument, action: EditorAction, measurement: unknown) => PptxDocument,
): readonly unknown[] {
  const last = actions.findLastIndex(({ type }) => MEASURED.has(type))
  let now = deck
  return actions.map((action, index) => {
    const measurement = index > last ? {} : measureAction(now, action, measure, deck)
    if (index < last) now = after(now, action, measurement)
    return measurement
  })
}

const findElement = ({ slides }: PptxDocument, slideId: string, id: string) =>
  slides.find((slide) => slide.id === slideId)?.elements.find((element) => element.id === id)

/**
 * Whether a text that fits itself to its box takes as much room as before it was changed. It keeps its size then: other
 * programs have found that with other fonts.
 */
function takesSameRoom(
  element: PptxTextElement,
  before: PptxDocument,
  slide: PptxSlide,
  now: TextMeasurement,
  measure: TextMeasurer,
): boolean {
  const was = findElement(before, slide.id, element.id)
  if (was?.type !== 'text' || was === element || !isEqual(was.autoFit, element.autoFit)) return false
  if (was.width !== element.width || onSlide(was, before).height !== onSlide(element, before).height) return false
  const then = measure(before, slide, was)
  if (!then) return false
  const fields = isLine(element) ? (['shownHeight', 'requiredWidth'] as const) : (['shownHeight'] as const)
  return fields.every((field) => Math.abs(then[field] - now[field]) < 0.5)
}

/** Text that never breaks is as wide as its longest line. */
const isLine = ({ wrap, textDirection }: PptxTextElement): boolean => wrap === 'none' && !textDirection

/** Percent by which such a line fits into its box. Letters that are a little wider than elsewhere may hang over. */
const scaleAcross = ({ requiredWidth, availableWidth }: TextMeasurement): number =>
  requiredWidth > availableWidth * 1.05 + 2 ? Math.max(25, Math.floor((availableWidth / requiredWidth) * 20) * 5) : 100

function measureAction(
  deck: PptxDocument,
  action: EditorAction,
  measure: TextMeasurer | undefined,
  before: PptxDocument,
): unknown {
  switch (action.type) {
    case 'replaceText':
      return { replacements: replacementsIn(deck, action) }
    case 'autoFitTextToBox':
    case 'autoFitBoxToText': {
      const slide = deck.slides.find(({ id }) => id === action.slideId)
      const elements: Record<string, unknown> = {}
      for (const element of slide?.elements ?? []) {
        if (element.type !== 'text' || !action.elementIds.includes(element.id)) continue
        const fitsText = action.type === 'autoFitTextToBox'
        const found = measure?.(deck, slide!, fitsText ? onSlide(element, deck) : element)
        if (!found) continue
        if (fitsText && takesSameRoom(element, before, slide!, found, measure!)) continue
        const { suggestedHeight, overflowsY, suggestedFontScale, requiredWidth, availableWidth } = found
        const across = isLine(element) ? scaleAcross(found) : 100
        const suggestedWidth = Math.round((element.width + requiredWidth - availableWidth) * 100) / 100
        elements[element.id] = {
          suggestedHeight,
          ...(isLine(element) && { suggestedWidth }),
          full: {
            overflowsY: overflowsY || across < 100,
            suggestedFontScale: Math.min(suggestedFontScale, across),
          },
        }
      }
      return { elements }
    }
    default:
      return {}
  }
}

function replacementsIn(deck: PptxDocument, action: Extract<EditorAction, { readonly type: 'replaceText' }>) {
  const pattern = createTextPattern(action.query, action)
  const writtenFor = (found: string) =>
    action.regex ? found.replace(createTextPattern(action.query, action), action.replacement) : action.replacement
  return deck.slides.flatMap((slide) => {
    if (action.slideIds && !action.slideIds.includes(slide.id)) return []
    return slide.elements.flatMap((element) => {
      if (isExcludedFromSearch(element)) return []
      if (action.elementIds && !action.elementIds.includes(element.id)) return []
      if (element.type === 'table') {
        const cells = element.rows.flatMap(({ cells: row }, rowIndex) =>
          row.flatMap(({ text: paragraphs }, columnIndex) => {
            const before = paragraphs.map(paragraphText)
            const after = before.map((line) => line.replace(pattern, (found) => (found ? writtenFor(found) : found)))
            if (isEqual(before, after)) return []
            // Lines within a paragraph stay in it.
            return [{ rowIndex, columnIndex, text: after.map((line) => line.replaceAll('\n', '\v')).join('\n') }]
          }),
        )
        return cells.length ? [{ slideId: slide.id, elementId: element.id, paragraphs: [], cells }] : []
      }
      if (element.type !== 'text') return []
      const paragraphs = element.paragraphs.flatMap((paragraph, paragraphIndex) => {
        const hits = Array.from(paragraphText(paragraph).matchAll(pattern))
          .filter(([found]) => found !== '')
          .map(({ index, 0: found }) => ({
            start: index,
            end: index + found.length,
            replacement: writtenFor(found),
          }))
        return hits.length ? [{ paragraphIndex, hits }] : []
      })
      return paragraphs.length ? [{ slideId: slide.id, elementId: element.id, paragraphs }] : []
    })
  })
}
