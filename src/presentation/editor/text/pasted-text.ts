import { readClipboardHtmlToken } from '@/graphics/payloads'
import {
  askedSize,
  createWrittenLists,
  darkenLetters,
  equationOf,
  isDisplayedEquation,
  isWrittenMarker,
  listOf,
  pageFont,
  type PictureSides,
  writeOutPage,
  writtenListOf,
} from '@/ui/canvas'
import type { PptxLinks, PptxParagraph, PptxRun } from '../../model'
import { equationRun } from './equations'
import type { TextPoint } from './text-dom'

/** A stretch of pasted text that looks different, by its places in that text. */
export interface TextMark {
  readonly start: number
  readonly end: number
  readonly fields: Readonly<Record<string, unknown>>
}

export interface MarkedText {
  /** Line feeds end paragraphs, vertical tabs break lines. */
  readonly text: string
  readonly marks: readonly TextMark[]
  readonly listItems?: readonly ListItem[]
  /** For each paragraph, of a text that goes back to where it was. */
  readonly paragraphFormats?: readonly Readonly<Record<string, unknown>>[]
  readonly alignments?: readonly { readonly paragraphIndex: number; readonly align: Alignment }[]
  /** In reading order; the text has their plain form. */
  readonly equations?: readonly { readonly start: number; readonly run: PptxRun }[]
  /** Slides have them beside their texts. */
  readonly pictures?: readonly PastedPicture[]
}

/** A picture whose bytes came along, with the size that the page asked for. */
export interface PastedPicture {
  readonly src: string
  readonly description: string
  readonly size: PictureSides
}

type Alignment = 'left' | 'center' | 'right' | 'justify'

/** A paragraph that is an item of a list; levels count from 0. */
export interface ListItem {
  readonly paragraphIndex: number
  readonly level: number
  readonly isNumbered: boolean
  /** Of the first item of its list; without it, the list begins with 1. */
  readonly start?: number
  /** How its list counts, if not in digits. */
  readonly scheme?: string
}

/** What makes a paragraph that item. */
export const listFields = ({ level, isNumbered, start, scheme = 'arabicPeriod' }: ListItem) => ({
  ...(isNumbered ? { autoNumber: scheme } : { bullet: true, bulletChar: '•' }),
  ...(start !== undefined && { autoNumberStart: start }),
  ...(level > 0 && { level }),
  marginLeft: 24 * (level + 1),
  indent: -24,
})

function pictureOf(image: Element): PastedPicture | undefined {
  const src = image.getAttribute('src') ?? ''
  if (!/^data:image\/(?:png|jpeg|gif|webp|bmp|svg\+xml);base64,/i.test(src)) return undefined
  return { src, description: image.getAttribute('alt') ?? '', size: askedSize(image) }
}

const BLOCKS = 'address,article,blockquote,dd,div,dl,dt,h1,h2,h3,h4,h5,h6,li,ol,p,pre,section,table,tr,ul'

interface Look {
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: boolean
  readonly strike?: boolean
  /** In percent of the letters' height; negative is below the line. */
  readonly baseline?: number
  readonly hyperlink?: string
  readonly hyperlinkAction?: string
  readonly fontFamily?: string
  /** In points. */
  readonly fontSize?: number
  readonly color?: string
  readonly highlight?: string
}

let probe: OffscreenCanvasRenderingContext2D | undefined

/** Any colour that a page understands; nothing for those that one can see through. */
export function hexOf(color: string): string | undefined {
  probe ??= new OffscreenCanvas(1, 1).getContext('2d')!
  probe.fillStyle = 'transparent'
  probe.fillStyle = color
  const { fillStyle } = probe
  return fillStyle.startsWith('#') ? fillStyle.toUpperCase() : undefined
}

export function pointsOf(size: string): number | undefined {
  const [, digits, unit] = /^([\d.]+)(px|pt)$/.exec(size.trim()) ?? []
  return Number(digits) > 0 ? Math.round(Number(digits) * (unit === 'px' ? 0.75 : 1) * 10) / 10 : undefined
}

const headingLevel = ({ localName, className }: Element) =>
  Number(/^h([1-6])$/.exec(localName)?.[1] ?? /(?:^|\s)MsoHeading([1-6])(?:\s|$)/i.exec(className)?.[1] ?? 0)

/** Of the headings of pages, beside the text around them. */
const HEADING_SIZES = [2, 1.5, 1.17, 1, 0.83, 0.67]

/** Headings that say nothing of their size; `around` is that of the text. */
const headingSize = (level: number, around: number | undefined): number =>
  around ? Math.round(around * HEADING_SIZES[level - 1]! * 2) / 2 : Math.max(18, 36 - 3 * level)

/** The size of most letters that have one, in points. */
function usualSize(body: HTMLElement): number | undefined {
  const counts = new Map<number, number>()
  for (const part of body.querySelectorAll<HTMLElement>(':is(p, ul, ol, div, section)[style*="font"]')) {
    const size = pointsOf(part.style.fontSize)
    if (size) counts.set(size, (counts.get(size) ?? 0) + part.textContent.length)
  }
  return [...counts].toSorted(([, one], [, other]) => other - one)[0]?.[0]
}

/** Font, size and colours, as the page or the word processor wrote them. */
function paintOf(node: Element, around: number | undefined): Look {
  const { fontFamily = '', fontSize = '', color = '', backgroundColor = '' } = (node as HTMLElement).style ?? {}
  const level = headingLevel(node)
  const isFont = node.localName === 'font'
  const fields = {
    fontFamily: pageFont(fontFamily || (isFont && node.getAttribute('face')) || ''),
    fontSize: pointsOf(fontSize) ?? (level ? headingSize(level, around) : undefined),
    color: hexOf(color || (isFont && node.getAttribute('color')) || ''),
    highlight: hexOf(backgroundColor),
  }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}

const alignmentOf = (node: Element): Alignment | undefined => {
  const { textAlign } = (node as HTMLElement).style ?? {}
  return /^(?:left|center|right|justify)$/.test(textAlign) ? (textAlign as Alignment) : undefined
}

const BASELINES: Readonly<Record<string, number>> = { sub: -25, sup: 30, super: 30 }

function lookOf(node: Element, outer: Look): Look {
  const { fontWeight, fontStyle, textDecorationLine, textDecoration, verticalAlign } = (node as HTMLElement).style ?? {}
  const name = node.localName
  const line = `${textDecorationLine ?? ''} ${textDecoration ?? ''}`
  const address = name === 'a' ? node.getAttribute('href') : null
  const baseline = BASELINES[verticalAlign || name]
  const isBold = fontWeight
    ? fontWeight.startsWith('bold') || Number(fontWeight) >= 600
    : /^(?:b|strong|h[1-6])$/.test(name)
  return {
    ...outer,
    // What is set to normal inside bold text is not bold.
    ...((isBold || fontWeight) && { bold: isBold }),
    ...((fontStyle || /^(?:i|em)$/.test(name)) && { italic: fontStyle ? fontStyle === 'italic' : true }),
    ...((line.includes('underline') || name === 'u') && { underline: true }),
    ...((line.includes('line-through') || /^(?:s|del|strike)$/.test(name)) && { strike: true }),
    ...(baseline && { baseline }),
    ...(address && /^(?:https?|mailto|tel):/i.test(address) && { hyperlink: address }),
  }
}

/** On words that lead to another place of their deck: the slide's path, and what a click does. */
export const DECK_LINK = 'data-deck-link'

function deckLinkOf(node: Element): PptxLinks | undefined {
  const [hyperlink, hyperlinkAction] = node.getAttribute(DECK_LINK)?.split(' ') ?? []
  return hyperlinkAction ? { ...(hyperlink && { hyperlink }), hyperlinkAction } : undefined
}

const SCHEMES: Readonly<Record<string, string>> = {
  lowerLetter: 'alphaLcPeriod',
  upperLetter: 'alphaUcPeriod',
  lowerRoman: 'romanLcPeriod',
  upperRoman: 'romanUcPeriod',
}

/** Of the items of a slide's list. */
const LARGEST_NUMBER = 32_767

/** From which number the items count up to this one: an item may name its own, and the next ones go on from there. */
function firstNumberOf(item: Element): number | undefined {
  for (let one: Element | null = item; one; one = one.previousElementSibling) {
    const { value } = one as Partial<HTMLLIElement>
    if (value) return value
  }
  const { start = 1 } = item.parentElement as Partial<HTMLOListElement>
  return start > 1 ? start : undefined
}

/** Lists of web pages, and those that word processors write as paragraphs with the marker in the text. */
function listItemOf(node: Element): Omit<ListItem, 'paragraphIndex'> | undefined {
  const written = /\blevel(\d)/i.exec(writtenListOf(node) ?? '')
  // Mails say so of items of usual lists, too.
  if (written && node.localName !== 'li') {
    const marker = [...node.querySelectorAll('span')].find(isWrittenMarker)?.textContent ?? ''
    const { kind } = createWrittenLists().item('', marker, '')
    return { level: Math.min(8, Number(written[1]) - 1), isNumbered: kind === 'numbering' }
  }
  // Tasks have their box in the text.
  if (node.localName !== 'li' || listOf(node).levelText === '') return undefined
  let depth = 0
  for (let list = node.parentElement; list; list = list.parentElement) if (list.matches('ul, ol')) depth++
  const level = (Number(node.getAttribute('aria-level')) || depth) - 1
  const { listStyleType } = (node as HTMLElement).style
  const isNumbered = node.parentElement?.localName === 'ol' || /decimal|alpha|latin|roman/.test(listStyleType)
  const start = isNumbered ? firstNumberOf(node) : undefined
  const isKnown = start !== undefined && start > 0 && start <= LARGEST_NUMBER
  const scheme = isNumbered ? SCHEMES[listOf(node).format] : undefined
  return { level: Math.min(8, Math.max(0, level)), isNumbered, ...(isKnown && { start }), ...(scheme && { scheme }) }
}

/** Longer markup takes too long to read; its plain text is taken then. The bytes of its pictures don't count. */
const MOST_HTML = 4_000_000
export const isReadable = (html: string): boolean =>
  html.length <= MOST_HTML || html.replaceAll(/data:image\/[\w.+-]+;base64,[\w+/=]+/g, '').length <= MOST_HTML

/** A heading by itself looks as the place does where it is put: most pages have theirs bold, most slides don't. */
function unwrapLoneHeading(body: HTMLElement): void {
  const heading = body.querySelector('h1,h2,h3,h4,h5,h6')
  if (heading?.textContent.trim() === body.textContent.trim()) heading?.replaceWith(...heading.childNodes)
}

/**
 * Text from another place. It keeps emphasis, links and lists; `isPlain` leaves the rest to where it is put, otherwise it
 * brings fonts, sizes, colours and alignment too. `isPart` of a page, it says nothing of the ground that it stands on. Text
 * `isOfDeck` into which it comes leads to the same slides as before.
 */
export function readPastedHtml(
  html: string,
  { isPlain: isUnpainted = false, isPart = false, isOfDeck = false } = {},
): MarkedText {
  if (!isReadable(html)) return { text: '', marks: [] }
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  writeOutPage(body)
  // Slides have dark grounds of their own, from which letters may come.
  if (!isPart && readClipboardHtmlToken(html) === undefined) darkenLetters(body)
  if (isUnpainted) unwrapLoneHeading(body)
  const usual = isUnpainted ? undefined : usualSize(body)
  let text = ''
  const marks: TextMark[] = []
  const listItems: ListItem[] = []
  const alignments = new Map<number, Alignment>()
  const equations: { start: number; run: PptxRun }[] = []
  const sizes = new Map<number, number | undefined>()
  const pictures: PastedPicture[] = []
  // Searching the whole text at each paragraph would take minutes for a book.
  const endParagraph = () => {
    let end = text.length
    while (text[end - 1] === ' ') end--
    text = text.slice(0, end)
    if (text !== '' && !text.endsWith('\n')) text += '\n'
  }
  let [counted, paragraphs] = [0, 0]
  const paragraphAtEnd = () => {
    for (let next = text.indexOf('\n', counted); next >= 0; next = text.indexOf('\n', counted)) {
      counted = next + 1
      paragraphs++
    }
    return paragraphs
  }
  const visit = (parent: Node, look: Look, isPlain: boolean, align?: Alignment) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) {
        // Mails hold their empty lines open by a blank, which would have a bullet.
        const line = node.data.includes('\u00A0') ? node.parentElement?.closest(BLOCKS) : undefined
        if (line?.textContent.trim() === '') {
          if (!text.endsWith('\v')) text += '\v'
          continue
        }
        const isAtStart = text === '' || '\n\v '.includes(text.at(-1)!)
        const words = isPlain ? node.data.replaceAll('\r\n', '\n') : node.data.replaceAll(/[\t\n\r ]+/g, ' ')
        const shown = isAtStart && !isPlain ? words.replace(/^ /, '') : words
        // Black is nobody's choice on a ground that isn't theirs.
        const isChosen = (name: string) => name !== 'color' || look.highlight || look.color !== '#000000'
        const fields = Object.fromEntries(Object.entries(look).filter(([name, value]) => value && isChosen(name)))
        if (shown && Object.keys(fields).length)
          marks.push({ start: text.length, end: text.length + shown.length, fields })
        text += shown
      } else if (node instanceof Element) {
        if (/^(?:style|script|head|title|meta)$/.test(node.localName) || node.getAttribute('aria-hidden') === 'true')
          continue
        // The marker of a list that a word processor wrote into its text.
        if (isWrittenMarker(node)) continue
        if (node.localName === 'br') {
          text += '\v'
          continue
        }
        if (node.localName === 'img') {
          pictures.push(...[pictureOf(node)].filter((picture) => picture !== undefined))
          continue
        }
        const equation = equationOf(node)
        if (equation) {
          const run = equationRun(equation, isDisplayedEquation(node))
          equations.push({ start: text.length, run })
          sizes.set(text.length, look.fontSize)
          text += run.text
          continue
        }
        const isBlock = node.matches(BLOCKS)
        if (isBlock) endParagraph()
        const paragraphIndex = paragraphAtEnd()
        const item = listItemOf(node)
        if (item) listItems.push({ paragraphIndex, ...item })
        const side = (isBlock && alignmentOf(node)) || align
        if (isBlock && side) alignments.set(paragraphIndex, side)
        const keepsBlanks =
          isPlain || (node as HTMLElement).style?.whiteSpace.startsWith('pre') || node.localName === 'pre'
        const own = isUnpainted ? look : { ...look, ...paintOf(node, look.fontSize ?? usual) }
        const link = isOfDeck ? deckLinkOf(node) : undefined
        visit(node, { ...lookOf(node, own), ...link }, keepsBlanks, side)
        // The last break of a block makes no further line: it only holds an empty one open.
        if (isBlock && text.endsWith('\v')) text = `${text.slice(0, -1)}\n`
        if (isBlock) endParagraph()
        // Of a block with nothing but a picture, the next paragraph takes over neither side nor bullet.
        if (isBlock && paragraphAtEnd() === paragraphIndex) {
          alignments.delete(paragraphIndex)
          if (item) listItems.pop()
        }
      }
    }
  }
  visit(body, {}, false)
  const whole = text.replace(/[\n\v ]+$/, '')
  // Equations are as large as the words beside them.
  for (const { start, run } of equations) {
    const [from, to] = [text.lastIndexOf('\n', start - 1), text.indexOf('\n', start)]
    const beside = marks.find((mark) => mark.start > from && (to < 0 || mark.start < to) && mark.fields.fontSize)
    const fontSize = beside?.fields.fontSize ?? sizes.get(start)
    if (fontSize) marks.push({ start, end: start + run.text.length, fields: { fontSize } })
  }
  return {
    text: whole,
    marks: marks.filter(({ start }) => start < whole.length),
    ...(listItems.length > 0 && { listItems }),
    ...(equations.length > 0 && { equations }),
    ...(pictures.length > 0 && { pictures }),
    ...(alignments.size > 0 &&
      !isUnpainted && { alignments: Array.from(alignments, ([paragraphIndex, align]) => ({ paragraphIndex, align })) }),
  }
}

/** The marks as ranges of a text into which theirs was put at a place. */
export function markedRanges({ text, marks }: MarkedText, at: TextPoint) {
  return marks.map(({ start, end, fields }) => {
    const ranges: { paragraphIndex: number; startOffset: number; endOffset: number }[] = []
    let position = 0
    for (const [index, line] of text.split('\n').entries()) {
      const [from, to] = [Math.max(start, position), Math.min(end, position + line.length)]
      const shift = (index === 0 ? at.offset : 0) - position
      if (from < to) {
        ranges.push({ paragraphIndex: at.paragraph + index, startOffset: from + shift, endOffset: to + shift })
      }
      position += line.length + 1
    }
    return { ranges, fields }
  })
}

/** The text without its looks, with its equations. */
export function plainParagraphs({ text, equations = [] }: MarkedText): readonly PptxParagraph[] {
  let position = 0
  return text.split('\n').map((line) => {
    const start = position
    position += line.length + 1
    const runs: PptxRun[] = []
    let at = start
    for (const equation of equations.filter((one) => one.start >= start && one.start <= start + line.length)) {
      runs.push({ text: text.slice(at, equation.start) }, equation.run)
      at = equation.start + equation.run.text.length
    }
    runs.push({ text: text.slice(at, start + line.length) })
    return { runs: runs.filter((run) => run.text) }
  })
}
