import { normalizeHexColor } from '@/ui/base'
import { writeOutSlant } from '@/ui/canvas'
import { escapeMarkdown, HeadingIds } from '../model'
import {
  collapse,
  htmlInlineToMarkdown,
  inlineNodesToMarkdown,
  inlineText,
  withoutEnd,
  isElement,
  isReference,
  type HtmlConversionOptions,
} from './inline'
import { htmlTableToHtml, htmlTableToPipeTable, isBlock, ownSide, readTableStructure } from './table'

/** Rich text, as from the clipboard, as the Markdown that this document can carry. */
export function htmlToMarkdown(html: string, options: HtmlConversionOptions = {}): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const element of body.querySelectorAll('script, style, meta, link, title')) element.remove()
  writeOutSlant(body)
  nameMarks(body)
  joinLines(body)
  pointToPlaces(body)
  return blocksToMarkdown(body, options)
}

/**
 * Headings are called after their text here: links to a place in one follow, such as those of a contents list. Other
 * paragraphs to which links lead say their name.
 */
function pointToPlaces(body: HTMLElement): void {
  const links = [...body.querySelectorAll('a[href^="#"]')]
  if (links.length === 0) return
  const ids = new HeadingIds()
  const names = new Map<string, string>()
  for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const text = collapse(heading.textContent).trim()
    if (!text) continue
    const name = ids.next(text)
    for (const { id } of [heading, ...heading.querySelectorAll('[id]')]) if (id) names.set(`#${id}`, `#${name}`)
  }
  for (const link of links) {
    const address = link.getAttribute('href')!
    const name = names.get(address)
    if (name) link.setAttribute('href', name)
    else if (/^#[^\s{}%]+$/.test(address)) {
      const place = body.querySelector(`[id="${CSS.escape(address.slice(1))}"]`)
      const paragraph = place?.closest<HTMLElement>('li, td, th, pre') ?? place?.closest('p')
      if (paragraph && /^(?:li|p)$/.test(paragraph.localName)) paragraph.dataset.place ??= address
      // A paragraph has one name.
      if (paragraph?.dataset.place) link.setAttribute('href', paragraph.dataset.place)
    }
  }
}

const placeOf = ({ dataset: { place } }: HTMLElement) => (place === undefined ? '' : ` {${place}}`)

/** To which side the elements around a text make it keep, as Markdown says it behind the text. */
function sideAround(node: Node, { sides }: HtmlConversionOptions): string {
  if (!sides) return ''
  for (let element = isElement(node) ? node : null; element; element = element.parentElement) {
    const side = element.localName === 'center' ? 'center' : ownSide(element)
    if (side) return /^(?:left|center|right)$/.test(side) ? ` {align=${side}}` : ''
  }
  return ''
}

const STYLED_MARKS: readonly (readonly [
  tag: string,
  around: string,
  isMeant: (style: CSSStyleDeclaration) => boolean,
])[] = [
  [
    'b',
    'b, strong, th, h1, h2, h3, h4, h5, h6',
    ({ fontWeight }) => fontWeight === 'bold' || Number(fontWeight) >= 600,
  ],
  ['i', 'i, em', ({ fontStyle }) => fontStyle === 'italic'],
  ['s', 's, del, strike', ({ textDecoration }) => textDecoration.includes('line-through')],
]

/** Sheets say of a whole cell how its words look. The first row of Markdown's own tables is bold anyway. */
function styleWords(cell: HTMLTableCellElement): void {
  const { fontWeight, fontStyle, textDecoration } = cell.style
  if (![fontWeight, fontStyle, textDecoration].some(Boolean) || [...cell.childNodes].some(isBlock)) return
  const table = cell.closest('table')
  const isTitle = table?.rows[0]?.contains(cell) && !needsHtml(table)
  const words = document.createElement('span')
  Object.assign(words.style, { fontWeight: isTitle ? '' : fontWeight, fontStyle, textDecoration })
  words.append(...cell.childNodes)
  cell.append(words)
}

/** A `div` without room above and below, as verses and the lines of mails are; a blank one parts others. */
const isLine = (node: Element | null): node is HTMLElement =>
  node?.localName === 'div' &&
  !!node.textContent.trim() &&
  ![...node.children].some(isBlock) &&
  !/(?:margin|padding)[^:;]*:[^;]*[1-9]/.test(node.getAttribute('style') ?? '')

/** Lines right below each other become those of one paragraph. */
function joinLines(body: HTMLElement): void {
  for (const line of body.querySelectorAll('div')) {
    if (!line.parentElement || !isLine(line) || line.closest('li, td, th')) continue
    for (let next = line.nextSibling; next && (isElement(next) || !next.textContent?.trim()); next = line.nextSibling) {
      if (isElement(next)) {
        if (!isLine(next)) break
        // A break at its end only ends the line.
        const isEnded = isElement(line.lastChild) && line.lastChild.localName === 'br'
        line.append(...(isEnded ? [] : [document.createElement('br')]), ...next.childNodes)
      }
      next.remove()
    }
  }
}

/** Marks that programs write as styles become elements, and neighbours with the same mark one. */
function nameMarks(body: HTMLElement): void {
  for (const cell of body.querySelectorAll<HTMLTableCellElement>('td[style]')) styleWords(cell)
  for (const [tag, around, isMeant] of STYLED_MARKS) {
    for (const span of body.querySelectorAll<HTMLElement>('span[style]')) {
      if (!isMeant(span.style) || span.closest(around)) continue
      const mark = document.createElement(tag)
      span.replaceWith(mark)
      mark.append(span)
    }
    for (const mark of body.querySelectorAll(tag)) {
      for (let next = mark.nextSibling; isElement(next) && next.localName === tag; next = mark.nextSibling) {
        mark.append(...next.childNodes)
        next.remove()
      }
    }
  }
}

/** The rows of HTML that is one table, with the Markdown of each cell; nothing for other HTML. */
export function readHtmlTable(html: string) {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const [table, ...others] = body.children
  if (table?.localName !== 'table' || others.length) return undefined
  const rows = readTableStructure(table).map(({ header, cells }) => ({
    isHeader: header,
    cells: cells.map(({ node, colSpan: columnSpan, rowSpan }) => {
      const alignment = /^(?:left|center|right|justify)$/.exec(node.style.textAlign || node.getAttribute('align') || '')
      const shading = normalizeHexColor(node.style.backgroundColor || node.getAttribute('bgcolor') || '')
      return {
        markdown: blocksToMarkdown(node, { inlineHtml: true }),
        columnSpan,
        rowSpan,
        ...(alignment && { alignment: alignment[0] }),
        ...(shading && { shading: shading.slice(1) }),
      }
    }),
  }))
  return rows.some(({ cells }) => cells.some(({ markdown }) => markdown)) ? rows : []
}

/** Blocks apart, and text that stands between them together. */
function blocksToMarkdown(parent: Node, options: HtmlConversionOptions): string {
  const blocks: string[] = []
  let inline: Node[] = []
  /** The list right above, and whether it has other marks than usual. */
  let above: { readonly name: string; readonly isOther: boolean } | undefined
  const closeInline = () => {
    const text = withoutEnd(inlineNodesToMarkdown(inline, options))
    if (text) {
      blocks.push(text + sideAround(parent, options))
      above = undefined
    }
    inline = []
  }
  for (const node of parent.childNodes) {
    if (!isBlock(node) && !(isElement(node) && [...node.childNodes].some(isBlock))) {
      inline.push(node)
      continue
    }
    closeInline()
    const block = isBlock(node) ? htmlBlockToMarkdown(node, options) : blocksToMarkdown(node, options)
    if (!block.trim()) continue
    const name = isElement(node) && /^[uo]l$/.test(node.localName) ? node.localName : undefined
    // With the same marks, it would go on with the list above.
    const isOther = name !== undefined && above?.name === name && !above.isOther
    blocks.push(
      isOther ? block.replaceAll(/^(?:-|(\d+)\.)(?= )/gm, (_, number) => (number ? `${number})` : '*')) : block,
    )
    above = name === undefined ? undefined : { name, isOther }
  }
  closeInline()
  return blocks.join('\n\n')
}

export function htmlBlockToMarkdown(node: Node, options: HtmlConversionOptions = {}): string {
  if (node.nodeType === Node.TEXT_NODE) return escapeMarkdown(collapse(node.textContent)).trim()
  if (!isElement(node)) return ''
  if (isReference(node)) return htmlInlineToMarkdown(node, options).trim()
  const name = node.localName
  switch (name) {
    case 'h1':
    case 'h2':
    case 'h3':
    case 'h4':
    case 'h5':
    case 'h6': {
      // A heading has one line, and number signs at its end would only close it.
      const text = inlineText(node, options)
        .replaceAll(/\s*\\\n\s*/g, options.inlineHtml ? '<br>' : ' ')
        .replace(/(^|\s)(#+)$/, String.raw`$1\$2`)
      return text && `${'#'.repeat(Number(name[1]))} ${text}${sideAround(node, options)}`
    }
    case 'hr':
      return '---'
    case 'ul':
    case 'ol':
      return htmlListToMarkdown(node, options)
    case 'pre':
      return writeCode(node).join('\n')
    case 'table':
      return needsHtml(node) && !options.plainTables
        ? htmlTableToHtml(node, options)
        : htmlTableToPipeTable(node, options)
    case 'blockquote': {
      // A paragraph selected as a whole brings the beginning of what comes below it along.
      const lines = blocksToMarkdown(node, options).split('\n')
      return lines.some(Boolean) ? lines.map((line) => (line ? `> ${line}` : '>')).join('\n') : ''
    }
    default: {
      if ([...node.childNodes].some(isBlock)) return blocksToMarkdown(node, options)
      const text = inlineText(node, options)
      return text && text + (placeOf(node) || sideAround(node, options))
    }
  }
}

/** Markdown's own cells are one line each: merged ones and lists have no place there. */
function needsHtml(table: Element): boolean {
  return readTableStructure(table).some(({ cells }) =>
    cells.some(({ node, colSpan, rowSpan }) => colSpan > 1 || rowSpan > 1 || node.querySelector('ul, ol')),
  )
}

/** What stands below the text of an item, not in it. */
const isNested = (node: Node): node is HTMLElement =>
  isElement(node) && ['ul', 'ol', 'pre', 'table', 'blockquote'].includes(node.localName)

/** What stands in an item; paragraphs and the like count as text, a blank apart. */
function itemContent(node: Node): Node[] {
  if (!isBlock(node) || isNested(node)) return [node]
  return [new Text(' '), ...[...node.childNodes].flatMap(itemContent), new Text(' ')]
}

/** `indent` stands before each line: nested items begin below the text of the item around them. */
export function htmlListToMarkdown(list: Element, options: HtmlConversionOptions = {}, indent = ''): string {
  const isOrdered = list.localName === 'ol'
  const lines: string[] = []
  let number = isOrdered ? Math.max(0, (list as HTMLOListElement).start - 1) : 0
  let inside = indent
  for (const item of list.children) {
    if (item.localName !== 'li') {
      // Some programs put a nested list beside the items instead of into one.
      if (item.localName === 'ul' || item.localName === 'ol') lines.push(htmlListToMarkdown(item, options, inside))
      continue
    }
    const content = [...item.childNodes].flatMap(itemContent)
    const first = content.findIndex(isNested)
    const textOf = (nodes: readonly Node[]) => inlineNodesToMarkdown(nodes, options).replaceAll(/ {2,}/g, ' ').trim()
    const text = textOf(first < 0 ? content : content.slice(0, first)).replace(/^[☐☑☒](?= )/, (box) =>
      box === '☐' ? '[ ]' : '[x]',
    )
    const mark = isOrdered ? `${++number}. ` : '- '
    inside = indent + ' '.repeat(mark.length)
    lines.push(indent + mark + text + placeOf(item as HTMLElement))
    // Nothing below a blank line belongs to an item without words.
    const part = () => lines.at(-1) !== indent + mark && lines.push('')
    const addApart = (block: string) => {
      if (!block) return
      part()
      lines.push(...block.split('\n').map((line) => line && inside + line))
    }
    let further: Node[] = []
    for (const node of first < 0 ? [] : content.slice(first)) {
      if (!isNested(node)) {
        further.push(node)
        continue
      }
      addApart(textOf(further))
      further = []
      if (node.localName === 'pre') lines.push(...writeCode(node).map((line) => inside + line))
      else if (node.matches('ul, ol')) {
        const inner = htmlListToMarkdown(node, options, inside)
        // Right below words, only a list that begins with 1, and with words, is one.
        const isOther =
          (node instanceof HTMLOListElement && node.start !== 1) || /^\s*(?:-|\d+\.) *(?:\n|$)/.test(inner)
        if (isOther) part()
        lines.push(inner)
      } else addApart(htmlBlockToMarkdown(node, options))
    }
    addApart(textOf(further))
  }
  return lines.join('\n')
}

function writeCode(pre: HTMLElement): string[] {
  const code = pre.querySelector('code')
  const language = /\b(?:language|lang)-([\w+#-]+)/.exec(`${code?.className ?? ''} ${pre.className}`)?.[1] ?? ''
  const text = (pre.textContent ?? '').replace(/\n$/, '')
  const runs = text.match(/`{3,}/g) ?? []
  const fence = '`'.repeat(Math.max(3, ...runs.map((run) => run.length + 1)))
  return [fence + language, ...text.split('\n'), fence]
}
