import { chartRows, chartRowsHtml } from '@/graphics/charts'
import { type ListNumerals, withLists } from '@/graphics/payloads'
import { turnedPicture } from '@/graphics/pictures'
import { inReadingOrder } from '@/graphics/shapes'
import { drawingmlSmartArtOutline } from '@/graphics/smartart'
import { escapeHtml } from '@/ooxml'
import { equationHtml } from '@/text/equations'
import { sharedFontFamily } from '@/text/fonts'
import { isLostOn } from './legible-texts'
import { seenPicture } from './office-drawing'
import {
  isInheritedProjection,
  paragraphText,
  type PptxDiagramElement,
  type PptxElement,
  type PptxParagraph,
  type PptxRun,
} from '../../model'
import { withSharedCut, withWrittenSymbols } from '../../render'
import { DECK_LINK } from '../text/pasted-text'

function runHtml(given: PptxRun, ground?: string) {
  const run = withWrittenSymbols(given)
  const { text, italic, underline, strike, color, fontSize, highlight, math, baseline } = run
  const { fontFamily, bold } = withSharedCut(run)
  if (math?.tree) {
    const equation = equationHtml(math.tree, math.display)
    return fontSize ? `<span style="font-size:${fontSize}pt">${equation}</span>` : equation
  }
  const lines = [underline && 'underline', strike && 'line-through'].filter(Boolean).join(' ')
  const style = Object.entries({
    'font-family': fontFamily && sharedFontFamily(fontFamily),
    'font-size': fontSize && `${fontSize}pt`,
    'font-weight': bold && '700',
    'font-style': italic && 'italic',
    'text-decoration': lines,
    // Pages are white where slides may be dark.
    color: isLostOn(color, highlight ?? ground) ? undefined : color,
    'background-color': highlight,
  })
    .flatMap(([name, value]) => (value ? [`${name}:${value}`] : []))
    .join(';')
  const words = escapeHtml(text).replaceAll('\n', '<br>')
  const raised = baseline ? (baseline > 0 ? `<sup>${words}</sup>` : `<sub>${words}</sub>`) : words
  const styled = style ? `<span style="${escapeHtml(style)}">${raised}</span>` : raised
  const { hyperlink = '', hyperlinkAction } = run
  if (/^(?:https?|mailto|tel):/i.test(hyperlink)) return `<a href="${escapeHtml(hyperlink)}">${styled}</a>`
  if (!hyperlinkAction) return styled
  // It means something in this deck only.
  return `<a ${DECK_LINK}="${escapeHtml(`${hyperlink} ${hyperlinkAction}`)}">${styled}</a>`
}

const ALIGNMENTS: Readonly<Record<string, string>> = { ctr: 'center', r: 'right', just: 'justify' }

const NUMERALS: Readonly<Record<string, ListNumerals>> = { alphaLc: 'a', alphaUc: 'A', romanLc: 'i', romanUc: 'I' }

const isBlank = ({ runs }: PptxParagraph) => runs.every(({ text, math }) => !math && !text.trim())
const listOf = ({ autoNumber, bullet, bulletChar }: PptxParagraph) =>
  autoNumber ? 'ol' : bullet || bulletChar ? 'ul' : undefined

/** Slides show neither numbers nor bullets of empty lines. Those between points are left out, so that these count on. */
export const paragraphsHtml = (paragraphs: readonly PptxParagraph[], ground?: string): string =>
  withLists(
    paragraphs.flatMap((paragraph, index) => {
      const { runs, align, autoNumber, autoNumberStart, level, rtl } = paragraph
      const isEmpty = isBlank(paragraph)
      const next = isEmpty && paragraphs.slice(index).find((one) => !isBlank(one))
      if (listOf(paragraph) && next && listOf(next)) return []
      const list = isEmpty ? undefined : listOf(paragraph)
      const style = ALIGNMENTS[align ?? ''] ? ` style="text-align:${ALIGNMENTS[align!]}"` : ''
      const tag = list ? 'li' : 'p'
      return {
        html: `<${tag}${rtl ? ' dir="rtl"' : ''}${style}>${runs.map((run) => runHtml(run, ground)).join('') || '<br>'}</${tag}>`,
        list,
        isRightToLeft: rtl,
        level,
        number: autoNumberStart,
        numerals: NUMERALS[/^(?:alpha|roman)[LU]c/.exec(autoNumber ?? '')?.[0] ?? ''],
      }
    }),
  )

/** What a diagram says, as its author wrote it: what is drawn first may stand below what covers it. */
export function diagramLines({ diagram, diagramDrawingElements = [] }: PptxDiagramElement) {
  const entries = diagram
    ? drawingmlSmartArtOutline(diagram)
    : diagramDrawingElements
        .filter((one) => one.type === 'text')
        .map(({ paragraphs }) => ({ text: paragraphs.map(paragraphText).join(' '), level: 0 }))
  return entries.map(({ text, level }) => ({ text: text.trim(), level })).filter(({ text }) => text)
}

/** What programs outside of the suite take of an element; nothing for what only a slide can show. */
export function elementHtml(element: PptxElement): string {
  if (element.type === 'text') {
    // Empty placeholders and plain shapes would be empty lines and bullets.
    return element.paragraphs.every(isBlank) ? '' : paragraphsHtml(element.paragraphs)
  }
  if (element.type === 'image' && element.src) {
    const { description = '' } = element
    const { src, width, height } = turnedPicture({ ...element, src: seenPicture(element) }, element.rotation)
    const size = `width="${Math.round(width)}" height="${Math.round(height)}"`
    return `<p><img src="${escapeHtml(src)}" alt="${escapeHtml(description)}" ${size}></p>`
  }
  if (element.type === 'chart' && element.chart) return chartRowsHtml(chartRows(element.chart))
  if (element.type === 'diagram') {
    return withLists(
      diagramLines(element).map(({ text, level }) => ({ html: `<li>${escapeHtml(text)}</li>`, list: 'ul', level })),
    )
  }
  if (element.type !== 'table') return ''
  const rows = element.rows.map(({ cells }) => {
    const shown = cells
      .filter(({ merged }) => !merged)
      .map(({ text, rowSpan = 1, colSpan = 1, fill }) => {
        const spans = `${rowSpan > 1 ? ` rowspan="${rowSpan}"` : ''}${colSpan > 1 ? ` colspan="${colSpan}"` : ''}`
        const paint = fill && fill !== 'none' ? ` style="background-color:${escapeHtml(fill)}"` : ''
        return `<td${spans}${paint}>${paragraphsHtml(text, fill)}</td>`
      })
    return `<tr>${shown.join('')}</tr>`
  })
  // Hebrew words would turn the columns round, which slides show from the left.
  const isMixed = element.rows.some(({ cells }) => cells.some(({ text }) => text.some(({ rtl }) => rtl)))
  const direction = isMixed ? ' dir="ltr"' : ''
  return `<table${direction} border="1" cellpadding="4" style="border-collapse:collapse"><tbody>${rows.join('')}</tbody></table>`
}

const TITLES: ReadonlySet<string | undefined> = new Set(['title', 'ctrTitle'])
/** What a slide shows of the deck. */
const FURNITURE: ReadonlySet<string | undefined> = new Set(['dt', 'ftr', 'sldNum', 'hdr'])

/** What leaves the deck when much of a slide is copied: its number and footer mean nothing elsewhere. */
export function withoutFurniture(elements: readonly PptxElement[]): readonly PptxElement[] {
  const content = elements.filter(({ placeholder }) => !FURNITURE.has(placeholder?.type))
  return content.length > 0 ? content : elements
}

/** Texts as they are read elsewhere, where nobody knows the number of their slide. */
export const withSlideNumber = (paragraphs: readonly PptxParagraph[], number: number): readonly PptxParagraph[] =>
  paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => (run.fieldType === 'slidenum' ? { ...run, text: `${number}` } : run)),
  }))

export const numberedElements = (elements: readonly PptxElement[], number: number): readonly PptxElement[] =>
  elements.map((one) => (one.type === 'text' ? { ...one, paragraphs: withSlideNumber(one.paragraphs, number) } : one))

/** Colours and sizes suit the slide, not the page that the text comes to. */
const plainly = (paragraphs: readonly PptxParagraph[]): readonly PptxParagraph[] =>
  paragraphs
    .filter(({ runs }) => runs.some(({ text }) => text.trim()))
    .map((paragraph) => ({
      ...paragraph,
      runs: paragraph.runs.map(
        ({ text, bold, italic, strike, baseline, hyperlink, math }) =>
          ({ text, bold, italic, strike, baseline, hyperlink, math }) as PptxRun,
      ),
    }))

/**
 * A slide as a piece of text: its title is a heading. `wordsOf` gives what else than texts and tables says. Pictures leave
 * it where it has nothing else to say.
 */
export function slideHtml(elements: readonly PptxElement[], wordsOf: (element: PptxElement) => string): string {
  const isTitle = ({ placeholder }: PptxElement) => TITLES.has(placeholder?.type)
  const titles = elements.filter(isTitle).map((title) => wordsOf(title).replaceAll(/\s+/g, ' ').trim())
  const content = inReadingOrder(elements).filter(
    (element) => !isTitle(element) && !FURNITURE.has(element.placeholder?.type),
  )
  const isPicture = ({ type }: PptxElement) => type === 'image'
  const areSeen = content.every((element) => isPicture(element) || !wordsOf(element).trim())
  const rest = content.map((element) => {
    const picture = areSeen && isPicture(element) && !isInheritedProjection(element) && elementHtml(element)
    if (picture) return picture
    if (element.type === 'text') return paragraphsHtml(plainly(element.paragraphs))
    // Numbers and points of charts and diagrams stay in their columns and levels.
    if (element.type !== 'image') return elementHtml(element)
    const words = wordsOf(element)
    return words ? `<p>${escapeHtml(words).replaceAll('\n', '<br>')}</p>` : ''
  })
  return [...titles.filter(Boolean).map((title) => `<h2>${escapeHtml(title)}</h2>`), ...rest].join('')
}
