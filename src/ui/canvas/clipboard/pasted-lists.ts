import { LIST_FACT } from '@/graphics/payloads'
import { fixedLetterSize, readableSymbol } from '@/text/fonts'
import { formatListNumber, readOtherLetter, romanValue } from '@/text/numerals'

/** The list that a pasted paragraph belongs to. */
export interface PastedList {
  readonly kind: 'bullet' | 'numbering'
  readonly level: number
  readonly format: string
  readonly levelText?: string
  readonly markerFontFamily?: string
  readonly start?: number
  /** The item's own number, for where another list has to begin with it. */
  readonly number?: number
}

const styleOf = (element: Element, name: string) =>
  element instanceof HTMLElement ? element.style.getPropertyValue(name) : ''

const NUMBER_FORMATS: Readonly<Record<string, string>> = {
  a: 'lowerLetter',
  'lower-alpha': 'lowerLetter',
  'lower-latin': 'lowerLetter',
  A: 'upperLetter',
  'upper-alpha': 'upperLetter',
  'upper-latin': 'upperLetter',
  i: 'lowerRoman',
  'lower-roman': 'lowerRoman',
  I: 'upperRoman',
  'upper-roman': 'upperRoman',
}
const BULLETS: Readonly<Record<string, string>> = { circle: '○', square: '▪' }
/** Tasks have a box instead of a bullet. */
const isTask = (item: Element) => /^\s*[☐☑]\s/.test(item.textContent)

const numberAttribute = (element: Element | null | undefined, name: string): number | undefined => {
  const value = element?.getAttribute(name)
  return value && Number.isFinite(Number(value)) ? Number(value) : undefined
}

/** The list of an item. */
export function listOf(item: Element): PastedList {
  const list = item.closest('ol, ul')
  // Some programs name the kind on the item.
  const kind = styleOf(item, 'list-style-type') || (list && styleOf(list, 'list-style-type')) || ''
  let level = -1
  for (let around: Element | null | undefined = list; around; around = around.parentElement?.closest('ol, ul')) level++
  level = Math.max(0, level)
  if (list?.tagName !== 'OL') {
    if (kind === 'none' && isTask(item)) return { kind: 'bullet', level, format: 'bullet', levelText: '' }
    const levelText = BULLETS[kind]
    return { kind: 'bullet', level, format: 'bullet', ...(levelText && { levelText, markerFontFamily: 'Aptos' }) }
  }
  const format = NUMBER_FORMATS[list.getAttribute('type') ?? ''] ?? NUMBER_FORMATS[kind] ?? 'decimal'
  const isFirst = list.firstElementChild === item
  const start = numberAttribute(item, 'value') ?? (isFirst ? numberAttribute(list, 'start') : undefined)
  const items = [...list.children].filter(({ tagName }) => tagName === 'LI')
  const counted = items.slice(0, items.indexOf(item) + 1)
  const named = counted.findLastIndex((one) => numberAttribute(one, 'value') !== undefined)
  const first = numberAttribute(counted[named], 'value') ?? numberAttribute(list, 'start') ?? 1
  const number = first + counted.length - 1 - Math.max(0, named)
  const levelText = `%${Math.min(level, 8) + 1}.`
  return { kind: 'numbering', level, format, levelText, number, ...(start !== undefined && { start }) }
}

/** What stands before the words of an item, for texts that have no lists. */
export function markOfItem(item: Element): string {
  const { format, number, levelText } = listOf(item)
  const [, own] = /^"(.*)"$/.exec(styleOf(item, 'list-style-type')) ?? []
  if (own) return own
  if (number !== undefined) return `${formatListNumber(number, format)}. `
  return levelText === '' ? '' : '• '
}

/*
 * Word processors write list items as paragraphs, with the marker in their text. What they say beside it names the list
 * and the level: "l0 level2 lfo1".
 */

const writtenFact = (element: Element) =>
  element.getAttribute(LIST_FACT) ?? /mso-list\s*:\s*([^;"]+)/i.exec(element.getAttribute('style') ?? '')?.[1]?.trim()

/** What a paragraph says of its list; empty when only its style is that of items. */
export function writtenListOf(element: Element): string | undefined {
  const fact = writtenFact(element)
  if (fact !== undefined) return /^none$/i.test(fact) ? undefined : fact
  return /(?:^|\s)MsoListParagraph/.test(element.className) ? '' : undefined
}

/** Mails that were copied from a browser say nothing of it, but have the marker and its room before the words. */
function isBeforeWords(element: Element): boolean {
  const paragraph = element.closest('[class*="MsoListParagraph"]')
  if (!paragraph || paragraph === element) return false
  const written = element.textContent.trimStart()
  return /^\S{1,6}\u00A0{2,}\s*$/.test(written) && paragraph.textContent.trimStart().startsWith(written)
}

export const isWrittenMarker = (element: Element): boolean => {
  const fact = writtenFact(element)
  return fact === undefined ? isBeforeWords(element) : /^ignore$/i.test(fact)
}

const MARKER_GLYPHS: Readonly<Record<string, string>> = { o: '○', '§': '▪' }
const NUMBERS = /^(.*?)((?:(?:\d+|[a-z])[.-])*(?:\d+|[a-z]|[ivxlcdm]+))([.):\]-]*)$/i

/** One letter of another script, with the signs around it. */
const OTHER = /^([^\p{L}\p{N}]*)(\p{L}|\p{N})([^\p{L}\p{N}]*)$/u

/** Reads the markers of one text in order: an "i" may be a letter or a number. */
export function createWrittenLists() {
  const formats = new Map<string, string>()

  function numberOf(text: string, key: string): { readonly format: string; readonly number: number } {
    if (/^\d/.test(text)) return { format: 'decimal', number: Number(text) }
    const isUpper = text === text.toUpperCase()
    const known = formats.get(key)
    const isRoman =
      /^[ivxlcdm]+$/i.test(text) && (text.length > 1 || known?.endsWith('Roman') || (!known && /i/i.test(text)))
    if (isRoman) return { format: isUpper ? 'upperRoman' : 'lowerRoman', number: romanValue(text) }
    return { format: isUpper ? 'upperLetter' : 'lowerLetter', number: text.toLowerCase().charCodeAt(0) - 96 }
  }

  return {
    item(fact: string, written: string, fontFamily: string): PastedList {
      const level = Math.min(8, Math.max(0, Number(/level(\d+)/i.exec(fact)?.[1] ?? 1) - 1))
      const marker = written.replaceAll('\u00A0', ' ').trim()
      const [, opening = '', letter = '', closing = ''] = OTHER.exec(marker) ?? []
      const other = readOtherLetter(letter)
      if (other) return { kind: 'numbering', level, ...other, levelText: `${opening}%${level + 1}${closing}` }
      const [, before = '', numbers = '', after = ''] = NUMBERS.exec(marker) ?? []
      if (!numbers || (!/\d/.test(numbers) && !after)) {
        const sign = readableSymbol(fontFamily, marker)?.text ?? MARKER_GLYPHS[marker] ?? marker
        const isUsual = /^[•·●\uF0B7]?$/.test(sign)
        return {
          kind: 'bullet',
          level,
          format: 'bullet',
          ...(!isUsual && { levelText: sign, markerFontFamily: 'Aptos' }),
        }
      }
      const key = `${/\bl\d+/i.exec(fact)?.[0] ?? ''} ${level}`
      const parts = numbers.split(/([.-])/)
      const { format, number } = numberOf(parts.at(-1)!, key)
      formats.set(key, format)
      const depth = (parts.length - 1) / 2
      const levelText = parts
        .map((part, index) => (index % 2 || depth > level ? part : `%${level + 1 - depth + index / 2}`))
        .with(-1, `%${level + 1}`)
        .join('')
      return { kind: 'numbering', level, format, levelText: before + levelText + after, number }
    },
  }
}

/** In pixels, with its sign. */
const lengthOf = (text: string) => (fixedLetterSize(text.replace('-', '')) ?? 0) * (text.startsWith('-') ? -1 : 1)

/**
 * Makes list items of word processors, as above, of those that presentation programs write. These name the marker only; the
 * level follows from its place.
 */
export function readSlideItems(page: ParentNode): void {
  const items = Array.from(page.querySelectorAll<HTMLElement>('[style*="mso-special-format"]'), (marker) => {
    const block = marker.closest<HTMLElement>('div, p')
    const place = block ? Math.round(lengthOf(block.style.marginLeft) + lengthOf(block.style.textIndent)) : 0
    return { marker, block, place }
  })
  const places = [...new Set(items.map(({ place }) => place))].toSorted((one, other) => one - other)
  for (const { marker, block, place } of items) {
    if (!block) continue
    const written = block.ownerDocument.createElement('span')
    written.setAttribute('style', 'mso-list:Ignore')
    written.append(...marker.childNodes)
    marker.append(written)
    // Without the name, which browsers don't know.
    marker.setAttribute('style', marker.style.cssText)
    const paragraph = block.ownerDocument.createElement('p')
    const side = block.style.textAlign
    paragraph.setAttribute('style', `mso-list:l0 level${places.indexOf(place) + 1}${side && `;text-align:${side}`}`)
    paragraph.append(...block.childNodes)
    block.replaceWith(paragraph)
  }
}

const LIST_TYPES: Readonly<Record<string, string>> = {
  lowerLetter: 'a',
  upperLetter: 'A',
  lowerRoman: 'i',
  upperRoman: 'I',
}

function listFor({ kind, format, number = 1 }: PastedList): HTMLElement {
  if (kind === 'bullet') return document.createElement('ul')
  const list = document.createElement('ol')
  if (number !== 1) list.start = number
  if (LIST_TYPES[format]) list.type = LIST_TYPES[format]
  return list
}

/** A list and those at its end, which an item of an inner level goes on. */
function openLists(element: Element | null | undefined): HTMLElement[] {
  if (!(element instanceof HTMLElement) || !element.matches('ol, ul')) return []
  return [element, ...openLists(element.lastElementChild?.lastElementChild)]
}

/** Makes lists of the paragraphs that stand for their items, for texts that read those of web pages. */
export function makeWrittenLists(body: ParentNode): void {
  readSlideItems(body)
  const written = createWrittenLists()
  /** The open list of each level. */
  let open: HTMLElement[] = []
  for (const paragraph of body.querySelectorAll('p')) {
    const fact = writtenListOf(paragraph)
    const marker = fact === undefined ? undefined : [...paragraph.querySelectorAll('span')].find(isWrittenMarker)
    if (!marker) continue
    const said = written.item(fact!, marker.textContent, marker.style.fontFamily)
    const { kind, level, format } = said
    marker.remove()
    const before = paragraph.previousElementSibling
    if (before !== open[0]) open = level > 0 ? openLists(before) : []
    open.length = Math.min(open.length, level + 1)
    if (open[level] && open[level].localName !== (kind === 'bullet' ? 'ul' : 'ol')) open.length = level
    while (open.length <= level) {
      const list = listFor(said)
      const outer = open.at(-1)
      if (outer) (outer.lastElementChild ?? outer).append(list)
      else paragraph.before(list)
      open.push(list)
    }
    const item = open[level]!.appendChild(document.createElement('li'))
    if (kind === 'numbering' && format !== 'decimal' && !LIST_TYPES[format]) {
      item.style.listStyleType = `"${marker.textContent.trim()} "`
    }
    item.append(...paragraph.childNodes)
    paragraph.remove()
  }
}
