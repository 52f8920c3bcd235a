import { OBJECT_CHARACTER, type ParagraphFormat, type RichInsertParagraph, type TextFormat } from '@/word/model'
import { cssLengthPt, parseCssColorHex } from './css-values'

/** The list that a pasted paragraph belongs to. */
export interface PastedList {
  readonly kind: 'bullet' | 'numbering'
  readonly level: number
  readonly format: string
  readonly levelText?: string
  readonly markerFontFamily?: string
  readonly start?: number
}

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
  }[]
  readonly list?: PastedList
}

/** Visits tables that stand between paragraphs; without one they are read as text. */
type OnTable = (table: HTMLTableElement, before: readonly PastedParagraph[]) => void

const LONGEST_HTML = 2_000_000
const MOST_PARAGRAPHS = 1000
const PICTURE_BYTES = /data:image\/(?:png|jpeg|gif|webp|bmp);base64,[\w+/=]+/g
const ACTIVE = 'script, style, iframe, object, embed, svg, math, form, template, noscript'
const BLOCKS =
  /^(address|article|aside|blockquote|body|dd|div|dl|dt|fieldset|figcaption|figure|footer|h[1-6]|header|hr|li|main|nav|ol|p|pre|section|table|tbody|td|tfoot|th|thead|tr|ul)$/i

/** The content of clipboard HTML without scripts and foreign markup; nothing when it is too long to read. */
export function parseClipboardHtml(html: string): HTMLElement | undefined {
  if (html.replace(PICTURE_BYTES, '').length > LONGEST_HTML) return undefined
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const element of body.querySelectorAll(ACTIVE)) element.remove()
  return body
}

export function importClipboardHtml(html: string): readonly PastedParagraph[] {
  const body = parseClipboardHtml(html)
  return body ? readParagraphs(body) : []
}

const inline = (element: Element): CSSStyleDeclaration | undefined =>
  element instanceof HTMLElement ? element.style : undefined

function textFormatOf(element: Element, inherited: TextFormat): TextFormat {
  const tag = element.tagName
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
    ...(tag === 'SUP' && { superscript: true }),
    ...(tag === 'SUB' && { subscript: true }),
    ...(family && { fontFamily: family.replace(/["']/g, '').split(',')[0]!.trim() }),
    ...(size !== undefined && { fontSizePt: size }),
    ...(color && { color }),
    ...(highlight && { highlight }),
  }
}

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

const numberAttribute = (element: Element | null | undefined, name: string): number | undefined => {
  const value = element?.getAttribute(name)
  return value && Number.isFinite(Number(value)) ? Number(value) : undefined
}

function listOf(item: Element): PastedList {
  const list = item.closest('ol, ul')
  const kind = inline(list ?? item)?.listStyleType ?? ''
  let level = -1
  for (let around: Element | null | undefined = list; around; around = around.parentElement?.closest('ol, ul')) level++
  level = Math.max(0, level)
  if (list?.tagName !== 'OL') {
    const levelText = BULLETS[kind]
    return { kind: 'bullet', level, format: 'bullet', ...(levelText && { levelText, markerFontFamily: 'Aptos' }) }
  }
  const format = NUMBER_FORMATS[list.getAttribute('type') ?? ''] ?? NUMBER_FORMATS[kind] ?? 'decimal'
  const isFirst = list.firstElementChild === item
  const start = numberAttribute(item, 'value') ?? (isFirst ? numberAttribute(list, 'start') : undefined)
  return { kind: 'numbering', level, format, levelText: '%1.', ...(start !== undefined && { start }) }
}

/** Word processors write list items as paragraphs, with the marker in their text. */
const isWrittenList = (element: Element): boolean =>
  element.classList.contains('MsoListParagraph') || /mso-list\s*:/i.test(element.getAttribute('style') ?? '')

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
  readonly isWrittenList?: boolean
  readonly isPreformatted?: boolean
}

function lookOf(element: Element, around: Look): Look {
  const level = headingLevel(element)
  const styleId = level ? `Heading${level}` : element.tagName === 'BLOCKQUOTE' ? 'Quote' : around.styleId
  const align = inline(element)?.textAlign || element.getAttribute('align') || ''
  const alignment = /^(left|center|right|justify)$/.test(align) ? align : around.alignment
  const list = element.tagName === 'LI' ? listOf(element) : around.list
  return {
    ...(styleId && { styleId }),
    ...(alignment && { alignment }),
    ...(list && { list }),
    isWrittenList: isWrittenList(element) || around.isWrittenList === true,
    isPreformatted:
      element.tagName === 'PRE' || inline(element)?.whiteSpace.startsWith('pre') || around.isPreformatted === true,
  }
}

const WRITTEN_NUMBER = /^\s*(?:\d+|[a-z]|[ivxlcdm]+)[.)]\s/i

type Run = { text: string; format: TextFormat; hyperlink?: { url: string }; picture?: PastedPicture }

/** Other programs' files and the network are out of reach. */
function readPicture(image: Element): PastedPicture | undefined {
  const src = image.getAttribute('src') ?? ''
  if (src.replace(PICTURE_BYTES, '') !== '' || src === '') return undefined
  const size = (name: 'width' | 'height') => {
    const points = cssLengthPt(inline(image)?.[name] || `${image.getAttribute(name) ?? ''}px`)
    return points ? points / 0.75 : undefined
  }
  const [widthPx, heightPx] = [size('width'), size('height')]
  return { src, altText: image.getAttribute('alt') ?? '', ...(widthPx && heightPx && { widthPx, heightPx }) }
}

/** Paragraphs in reading order: every innermost block is one, and so is the text between blocks. */
export function readParagraphs(root: HTMLElement, onTable?: OnTable): readonly PastedParagraph[] {
  const paragraphs: PastedParagraph[] = []
  let runs: Run[] = []
  let usedItem: Element | undefined

  function finish(look: Look, element: Element, isEmptyLine = false) {
    const found = look.isPreformatted ? runs : trimmed(runs)
    runs = []
    if ((found.length === 0 && !isEmptyLine) || paragraphs.length >= MOST_PARAGRAPHS) return
    const text = found.map((run) => run.text).join('')
    let { list } = look
    if (!list && look.isWrittenList) {
      const isNumber = WRITTEN_NUMBER.test(text)
      list = isNumber
        ? { kind: 'numbering', level: 0, format: 'decimal', levelText: '%1.' }
        : { kind: 'bullet', level: 0, format: 'bullet' }
    }
    // An item of several paragraphs has one marker.
    const item = element.closest('li') ?? undefined
    if (item && item === usedItem) list = undefined
    usedItem = item
    const listType = list && (list.kind === 'bullet' ? 'bullet' : 'decimal')
    const format = {
      ...(look.alignment && { alignment: look.alignment }),
      ...(list && { listType, listLevel: list.level }),
    } as ParagraphFormat
    paragraphs.push({ runs: found, format, ...(look.styleId && { styleId: look.styleId }), ...(list && { list }) })
  }

  function addText(text: string, format: TextFormat, url: string | undefined) {
    const last = runs.at(-1)
    if (last && !last.picture && last.hyperlink?.url === url && JSON.stringify(last.format) === JSON.stringify(format))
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
    const format = textFormatOf(element, inherited)
    if (!BLOCKS.test(element.tagName)) {
      const link = element.tagName === 'A' ? safeLink(element.getAttribute('href')) : undefined
      return walk(element, link ? { characterStyleId: 'Hyperlink', ...format } : format, look, link ?? url)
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

  const look = lookOf(root, {})
  // The ground of a cell is its own matter.
  const { highlight: _, ...format } = textFormatOf(root, {})
  walk(root, format, look, undefined)
  finish(look, root)
  return paragraphs
}

const safeLink = (href: string | null): string | undefined =>
  href && /^(https?:|mailto:|tel:|#)/i.test(href) ? href : undefined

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
