import { OBJECT_CHARACTER, type ParagraphFormat, type RichInsertParagraph, type TextFormat } from '@/word/model'
import { cssLengthPt, parseCssColorHex } from './css-values'
import type { MathAst } from '@/text/equations'
import {
  askedSize,
  createWrittenLists,
  darkenLetters,
  equationOf,
  isDisplayedEquation,
  isTurnedTable,
  isWrittenMarker,
  listOf,
  type PastedList,
  writeCellStyles,
  writeOutPage,
  writtenListOf,
} from '@/ui/canvas'
import { beginsRightToLeft } from '@/text/scripts'

/** A picture whose bytes came along. Without a size it has its own. */
export interface PastedPicture {
  readonly src: string
  readonly altText: string
  readonly widthPx?: number
  readonly heightPx?: number
}

export interface PastedParagraph extends RichInsertParagraph {
  readonly runs: readonly {
    readonly text: string
    readonly format: TextFormat
    readonly hyperlink?: { readonly url: string }
    readonly picture?: PastedPicture
    readonly equation?: MathAst
  }[]
  readonly list?: PastedList
}

/** Visits tables that stand between paragraphs; without one they are read as text. */
type OnTable = (table: HTMLTableElement, before: readonly PastedParagraph[]) => void

const LONGEST_HTML = 2_000_000
const PICTURE_BYTES = /data:image\/(?:png|jpeg|gif|webp|bmp);base64,[\w+/=]+/g
const LEFT_OUT = 'script, style, iframe, object, embed, svg, form, template, noscript'
const BLOCKS =
  /^(address|article|aside|blockquote|body|dd|div|dl|dt|fieldset|figcaption|figure|footer|h[1-6]|header|hr|li|main|nav|ol|p|pre|section|table|tbody|td|tfoot|th|thead|tr|ul)$/i

/** The content of clipboard HTML without scripts and foreign markup; nothing when it is too long to read. */
export function parseClipboardHtml(html: string): HTMLElement | undefined {
  if (html.replace(PICTURE_BYTES, '').length > LONGEST_HTML) return undefined
  const page = new DOMParser().parseFromString(html, 'text/html')
  writeCellStyles(page)
  const { body } = page
  for (const element of body.querySelectorAll(LEFT_OUT)) element.remove()
  writeOutPage(body, true)
  darkenLetters(body)
  return body
}

export function importClipboardHtml(html: string): readonly PastedParagraph[] {
  const body = parseClipboardHtml(html)
  return body ? readParagraphs(body) : []
}

const inline = (element: Element): CSSStyleDeclaration | undefined =>
  element instanceof HTMLElement ? element.style : undefined

function textFormatOf(element: Element, around: TextFormat): TextFormat {
  const tag = element.tagName
  // Headings are larger than the text around them, by their style.
  const { fontSizePt: _, ...withoutSize } = around
  const inherited = /^H[1-6]$/.test(tag) ? withoutSize : around
  const style = inline(element)
  const decoration = `${style?.textDecoration ?? ''} ${style?.textDecorationLine ?? ''}`
  const weight = style?.fontWeight ?? ''
  const family = style?.fontFamily || element.getAttribute('face') || ''
  const color = parseCssColorHex(style?.color || element.getAttribute('color') || '')
  const highlight = parseCssColorHex(style?.backgroundColor ?? '')
  const size = cssLengthPt(style?.fontSize ?? '')
  const isBold = /^(B|STRONG|TH)$/.test(tag) || /bold/.test(weight) || Number(weight) >= 600
  // Some programs wrap what they copy into a bold element that says it isn't.
  const isPlain = weight === 'normal' || weight === '400'
  return {
    ...inherited,
    ...(isPlain ? inherited.bold && { bold: false } : isBold && { bold: true }),
    ...((/^(I|EM)$/.test(tag) || /italic|oblique/.test(style?.fontStyle ?? '')) && { italic: true }),
    ...((tag === 'U' || decoration.includes('underline')) && { underline: 'single' }),
    ...((/^(S|STRIKE|DEL)$/.test(tag) || decoration.includes('line-through')) && { strikethrough: true }),
    ...((tag === 'SUP' || style?.verticalAlign === 'super') && { superscript: true }),
    ...((tag === 'SUB' || style?.verticalAlign === 'sub') && { subscript: true }),
    ...(family && { fontFamily: family.replace(/["']/g, '').split(',')[0]!.trim() }),
    // Files know half points only: the text would change its size when it is opened again.
    ...(size !== undefined && { fontSizePt: Math.round(size * 2) / 2 }),
    ...(color && { color }),
    ...(highlight && { highlight }),
  }
}

/** Links keep the colour of links, whatever the text around them has. */
function linkFormat(element: Element, { color, ...format }: TextFormat): TextFormat {
  const hasOwn = parseCssColorHex(inline(element)?.color || element.getAttribute('color') || '') !== undefined
  return { characterStyleId: 'Hyperlink', ...format, ...(hasOwn && { color }) }
}

function headingLevel(element: Element): string | undefined {
  return (
    /^H([1-6])$/.exec(element.tagName)?.[1] ??
    /(?:^|\s)MsoHeading([1-6])(?:\s|$)/.exec(element.className)?.[1] ??
    /mso-style-name\s*:\s*["']?\s*heading\s*([1-6])/i.exec(element.getAttribute('style') ?? '')?.[1]
  )
}

interface Look {
  readonly styleId?: string
  readonly alignment?: string
  readonly list?: PastedList
  /** What a word processor says of the list of a paragraph whose marker stands in its text. */
  readonly writtenList?: string
  readonly isPreformatted?: boolean
  /** Of explanations below their terms. */
  readonly leftIndentPt?: number
  /** As the page says; otherwise the first letter tells. */
  readonly isRightToLeft?: boolean
}

/** As pages show them. Points. */
const EXPLANATION_INDENT = 30

function lookOf(element: Element, around: Look): Look {
  const level = headingLevel(element)
  const isQuotation = element.tagName === 'BLOCKQUOTE'
  const styleId = level ? `Heading${level}` : isQuotation ? 'Quote' : around.styleId
  const list = element.tagName === 'LI' ? listOf(element) : around.list
  const writtenList = writtenListOf(element) ?? around.writtenList
  const direction = /^(?:ltr|rtl)$/i.exec(element.getAttribute('dir') || inline(element)?.direction || '')?.[0]
  const isRightToLeft = direction ? direction.toLowerCase() === 'rtl' : around.isRightToLeft
  const align = inline(element)?.textAlign || element.getAttribute('align') || ''
  // In mails and on pages quotations begin where other text does; the document's style for them may centre its text.
  const beginsAtEdge = isQuotation && (align === 'start' || element.getAttribute('type') === 'cite')
  const edge = beginsAtEdge ? (isRightToLeft ? 'right' : 'left') : around.alignment
  const alignment = /^(left|center|right|justify)$/.test(align) ? align : edge
  const leftIndentPt = (around.leftIndentPt ?? 0) + (element.tagName === 'DD' ? EXPLANATION_INDENT : 0)
  return {
    ...(leftIndentPt > 0 && { leftIndentPt }),
    ...(isRightToLeft !== undefined && { isRightToLeft }),
    ...(styleId && { styleId }),
    ...(alignment && { alignment }),
    ...(list && { list }),
    ...(writtenList !== undefined && { writtenList }),
    isPreformatted:
      element.tagName === 'PRE' || inline(element)?.whiteSpace.startsWith('pre') || around.isPreformatted === true,
  }
}

/** In the text itself, wide spaces follow a marker. */
const WRITTEN_MARKER = /^\s*(?:[^\s\p{L}\p{N}]|o|\(?(?:\d+|[a-z]|[ivxlcdm]+)(?:\.\d+)*[.)])\s+/iu

type Run = {
  text: string
  format: TextFormat
  hyperlink?: { url: string }
  picture?: PastedPicture
  equation?: MathAst
}

/** Other programs' files and the network are out of reach. */
function readPicture(image: Element): PastedPicture | undefined {
  const src = image.getAttribute('src') ?? ''
  if (src.replace(PICTURE_BYTES, '') !== '' || src === '') return undefined
  const { width: widthPx, height: heightPx } = askedSize(image)
  return { src, altText: image.getAttribute('alt') ?? '', ...(widthPx && { widthPx }), ...(heightPx && { heightPx }) }
}

/** Paragraphs in reading order: every innermost block is one, and so is the text between blocks. */
export function readParagraphs(root: HTMLElement, onTable?: OnTable): readonly PastedParagraph[] {
  const paragraphs: PastedParagraph[] = []
  let runs: Run[] = []
  const usedItems = new Set<Element>()
  const writtenLists = createWrittenLists()
  let marker: { readonly text: string; readonly fontFamily: string } | undefined

  function finish(look: Look, element: Element, isEmptyLine = false) {
    let found = look.isPreformatted ? runs : trimmed(runs)
    const written = marker
    runs = []
    marker = undefined
    if (found.length === 0 && !isEmptyLine && !written) return
    let { list } = look
    if (!list && look.writtenList !== undefined) {
      const text = found.map((run) => run.text).join('')
      const { length } = written ? '' : (WRITTEN_MARKER.exec(text)?.[0] ?? '')
      const given = written ?? { text: text.slice(0, length), fontFamily: found[0]?.format.fontFamily ?? '' }
      if (given.text) list = writtenLists.item(look.writtenList, given.text, given.fontFamily)
      found = trimmed(withoutStart(found, length))
    }
    // An item of several paragraphs has one marker.
    const item = element.closest('li')
    if (item && usedItems.has(item)) list = undefined
    if (item) usedItems.add(item)
    const listType = list && (list.kind === 'bullet' ? 'bullet' : 'decimal')
    const isRightToLeft = look.isRightToLeft ?? beginsRightToLeft(found.map(({ text }) => text).join(''))
    const format = {
      ...(isRightToLeft && { rightToLeft: true }),
      ...(look.alignment && { alignment: look.alignment }),
      ...(look.leftIndentPt && !list && { leftIndentPt: look.leftIndentPt }),
      ...(list && { listType, listLevel: list.level }),
    } as ParagraphFormat
    paragraphs.push({ runs: found, format, ...(look.styleId && { styleId: look.styleId }), ...(list && { list }) })
  }

  function addText(text: string, format: TextFormat, url: string | undefined) {
    const last = runs.at(-1)
    if (
      last &&
      !last.picture &&
      !last.equation &&
      last.hyperlink?.url === url &&
      JSON.stringify(last.format) === JSON.stringify(format)
    )
      last.text += text
    else runs.push({ text, format, ...(url && { hyperlink: { url } }) })
  }

  function walk(parent: Element, format: TextFormat, look: Look, url: string | undefined) {
    for (const node of parent.childNodes) {
      if (node instanceof Text) {
        const clean = node.data.replaceAll('\0', '')
        const text = look.isPreformatted ? clean.replace(/\r\n?/g, '\n') : clean.replace(/[ \t\r\n\f]+/g, ' ')
        if (text) addText(text, format, url)
      } else if (node instanceof Element) visit(node, format, look, url)
    }
  }

  function visit(element: Element, inherited: TextFormat, look: Look, url: string | undefined) {
    if (element.tagName === 'BR') return addText('\n', inherited, url)
    if (element.tagName === 'IMG') {
      const picture = readPicture(element)
      if (picture) runs.push({ text: OBJECT_CHARACTER, format: inherited, picture })
      return
    }
    const equation = equationOf(element)
    if (equation) {
      // Those with lines of their own have paragraphs of their own.
      const isApart = isDisplayedEquation(element)
      if (isApart) finish(look, element)
      runs.push({ text: OBJECT_CHARACTER, format: inherited, equation })
      if (isApart) finish(look, element)
      return
    }
    // The words of a formula by themselves would be another one.
    if (element.localName === 'math')
      return addText(element.getAttribute('alttext') ?? element.textContent, inherited, url)
    if (isWrittenMarker(element)) {
      marker = { text: element.textContent, fontFamily: inherited.fontFamily ?? '' }
      return
    }
    const format = textFormatOf(element, inherited)
    if (!BLOCKS.test(element.tagName)) {
      const link = element.tagName === 'A' ? safeLink(element.getAttribute('href')) : undefined
      return walk(element, link ? linkFormat(element, format) : format, look, link ?? url)
    }
    finish(look, element.parentElement ?? element)
    if (element instanceof HTMLTableElement && onTable) return onTable(element, paragraphs)
    const own = lookOf(element, look)
    const before = paragraphs.length
    walk(element, format, own, undefined)
    const isEmptyLine =
      /^(P|DIV)$/.test(element.tagName) && paragraphs.length === before && !element.querySelector('img')
    finish(own, element, isEmptyLine && element.childElementCount <= 1)
  }

  const table = root.closest('table')
  const look = lookOf(root, table && isTurnedTable(table) ? { isRightToLeft: true } : {})
  // The ground of a cell is its own matter.
  const { highlight: _, ...format } = textFormatOf(root, {})
  walk(root, format, look, undefined)
  finish(look, root)
  return paragraphs
}

const safeLink = (href: string | null): string | undefined =>
  href && /^(https?:|mailto:|tel:|#)/i.test(href) ? href : undefined

/** Without the first letters of the text. */
function withoutStart(runs: readonly Run[], length: number): readonly Run[] {
  let left = length
  return runs.map((run) => {
    const text = run.text.slice(left)
    left = Math.max(0, left - run.text.length)
    return { ...run, text }
  })
}

/** Without white space at the ends and around line breaks, and without a line break that only ends the paragraph. */
function trimmed(runs: readonly Run[]): Run[] {
  let isAtStart = true
  const kept = runs.map((run) => {
    let { text } = run
    text = text.replace(/ *\n */g, '\n').replace(/ {2,}/g, ' ')
    if (isAtStart) text = text.replace(/^ +/, '')
    isAtStart = text === '' ? isAtStart : /[ \n]$/.test(text)
    return { ...run, text }
  })
  while (kept.length > 0) {
    const last = kept.at(-1)!
    last.text = last.text.replace(/\n? *$/, '')
    if (last.text !== '') break
    kept.pop()
  }
  return kept.filter(({ text }) => text !== '')
}
