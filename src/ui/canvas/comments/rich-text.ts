/*
 * Turns HTML, edited or pasted, into paragraphs of formatted runs, and those back into HTML or
 * plain text. Pasted HTML first has its white space collapsed as a page would show it; then the
 * same walk as for an editable node passes formats down the tree and joins neighbouring runs of
 * one format. Mention offsets count along the plain text, so reader and plain text writer must
 * agree that a paragraph break is one character. Colours and links are filtered on reading, and
 * links once more on writing.
 */
import { safeCssColor } from '@/graphics/payloads'
import { escapeHtml } from '@/ooxml'

/** Who or what is mentioned in a text, and where. Offsets are UTF-16 units. */
export interface MentionRange {
  readonly kind: string
  readonly id: string
  /** The text that stands there. */
  readonly label: string
  readonly start: number
  readonly end: number
}

/** A mention as it is shown. */
export interface ResolvedMention {
  readonly label: string
  readonly avatarUrl?: string
}

export interface CommentFormat {
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: boolean
  readonly strikethrough?: boolean
  readonly color?: string
  readonly highlight?: string
  readonly href?: string
}

export interface CommentRun extends CommentFormat {
  readonly text: string
  /** Only for display; such a run has no format. */
  readonly mention?: ResolvedMention
}

export interface CommentParagraph {
  readonly runs: readonly CommentRun[]
}

export const richTextToPlain = (paragraphs: readonly CommentParagraph[]): string =>
  paragraphs.map(({ runs }) => runs.map(({ text }) => text).join('')).join('\n')

/**
 * An empty line becomes a paragraph without runs, so an empty text still gives one paragraph.
 */
export const plainTextToRich = (text: string): CommentParagraph[] =>
  text.split('\n').map((line) => ({ runs: line ? [{ text: line }] : [] }))

/** Web and mail addresses; anything else could run or read something. */
export function safeLink(address: string | null | undefined): string | undefined {
  const trimmed = address?.trim()
  // The whole trimmed address has to match: one with a space, quote or angle bracket inside gives
  // undefined, as does a relative one.
  return trimmed && /^(?:https?:\/\/|mailto:)[^\s<>"]+$/i.test(trimmed) ? trimmed : undefined
}

/** For an editable node: a line for each paragraph. */
export function richRunsToHtml(paragraphs: readonly CommentParagraph[]): string {
  // Without paragraphs there is still one line, and its br keeps an empty line from collapsing.
  const lines = paragraphs.length ? paragraphs : [{ runs: [] }]
  return lines.map(({ runs }) => `<div>${runs.map(runHtml).join('') || '<br>'}</div>`).join('')
}

function runHtml({ text, bold, italic, underline, strikethrough, color, highlight, href }: CommentRun): string {
  // Escaping comes before the tags are wrapped around the text; later it would turn the tags into
  // text as well.
  let html = escapeHtml(text)
  if (bold) html = `<b>${html}</b>`
  if (italic) html = `<i>${html}</i>`
  if (underline) html = `<u>${html}</u>`
  if (strikethrough) html = `<s>${html}</s>`
  const style = [color && `color:${escapeHtml(color)}`, highlight && `background-color:${escapeHtml(highlight)}`]
  if (color || highlight) html = `<span style="${style.filter(Boolean).join(';')}">${html}</span>`
  const link = safeLink(href)
  return link ? `<a href="${escapeHtml(link)}">${html}</a>` : html
}

const SKIPPED = new Set(
  'script style template noscript iframe object embed svg math audio video canvas head title meta link select'.split(
    ' ',
  ),
)
/**
 * Cells are missing here because they are parted by tabs; rows are listed, so each starts a line.
 */
const BLOCKS = new Set(
  'address article aside blockquote caption dd div dl dt figcaption figure footer h1 h2 h3 h4 h5 h6 header li main nav ol p pre section table tr ul'.split(
    ' ',
  ),
)
/**
 * Runs are joined when these keys are equal. A format missing here would be lost whenever its run
 * follows one that differs in nothing else.
 */
const FORMAT_KEYS = ['bold', 'italic', 'underline', 'strikethrough', 'color', 'highlight', 'href'] as const

/**
 * Reads what stands in an editable node, or in HTML from elsewhere once it is parsed. Only text and its formats come
 * through. Mentions are added to the list when there is one.
 */
export function htmlToRichRuns(editor: Element, mentions?: MentionRange[]): CommentParagraph[] {
  const paragraphs: { runs: CommentRun[] }[] = [{ runs: [] }]
  // Position in the plain text, one unit for each paragraph break: after a first line "ab", a
  // mention of four units at the start of the second runs from 3 to 7.
  let offset = 0
  // The end of a block only notes a break. It is made when more text or another block follows, so
  // the last block leaves no empty line behind.
  let isBreakPending = false
  /** The first line of a cell stands beside the cells before it. */
  let isCellStart = false
  let reading: { kind: string; id: string; label: string; start?: number } | undefined

  const current = () => paragraphs.at(-1)!
  function openParagraph() {
    paragraphs.push({ runs: [] })
    isBreakPending = false
    offset += 1
  }
  function addText(content: string, format: CommentFormat) {
    // A no-break space gives way to one plain space, so lengths and offsets stay the same.
    const text = content.replaceAll('\u00a0', ' ')
    if (!text) return
    if (isBreakPending) openParagraph()
    isCellStart = false
    // Set after a pending break has been made, so that the mention doesn't start on the break
    // before it.
    if (reading) reading.start ??= offset
    offset += text.length
    const { runs } = current()
    const last = runs.at(-1)
    if (last && FORMAT_KEYS.every((key) => last[key] === format[key]))
      runs[runs.length - 1] = { ...last, text: last.text + text }
    else runs.push({ ...format, text })
  }
  function walk(node: Node, format: CommentFormat) {
    if (node.nodeType === Node.TEXT_NODE) return addText(node.nodeValue ?? '', format)
    if (node.nodeType !== Node.ELEMENT_NODE) return
    const element = node as HTMLElement
    const name = element.localName
    if (SKIPPED.has(name)) return
    if (name === 'br') {
      // A br alone in its block only holds an empty line open. The block already accounts for that
      // line, and a break here would make it two.
      const isPlaceholder = element.parentNode !== editor && element.parentNode?.childNodes.length === 1
      if (!isPlaceholder) openParagraph()
      return
    }
    const isCell = name === 'td' || name === 'th'
    if (isCell) {
      // The tab goes first, since addText clears isCellStart.
      if (element.previousElementSibling) addText('\t', {})
      isCellStart = true
    }
    const isBlock = BLOCKS.has(name)
    // Nested blocks that start together share one line, because the inner one finds no runs and no
    // pending break.
    if (isBlock && !isCellStart && (current().runs.length || isBreakPending)) openParagraph()
    const mention = mentions && !reading ? mentionOf(element) : undefined
    if (mention) reading = mention
    const inner = { ...format, ...formatOf(element) }
    for (const child of element.childNodes) walk(child, inner)
    if (mention) {
      // A mention whose text was skipped has no start and isn't listed.
      if (reading?.start !== undefined) mentions!.push({ ...mention, start: reading.start, end: offset })
      reading = undefined
    }
    // Drops the break left by a last paragraph in the cell; otherwise the tab of the next cell
    // would start a new line.
    if (isCell) isBreakPending = isCellStart = false
    else if (isBlock) isBreakPending = true
  }
  for (const child of editor.childNodes) walk(child, {})
  // Empty lines at the end go, but one paragraph is left even for an empty node.
  while (paragraphs.length > 1 && !current().runs.length) paragraphs.pop()
  return paragraphs
}

/** Reads copied HTML: its white space is that of a page, where only code keeps line breaks. */
export function pastedRichRuns(html: string): CommentParagraph[] {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const texts = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  // No node at all counts as the end of a line, as do table parts that BLOCKS leaves out.
  const endsLine = (node: Node | null) => !node || /^(?:t[dh]|thead|tbody|tfoot|br)$/.test(node.nodeName.toLowerCase())
  const isAtLine = (node: Node | null) => endsLine(node) || BLOCKS.has(node!.nodeName.toLowerCase())
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (text.parentElement!.closest('pre')) continue
    const { previousSibling, nextSibling, parentNode } = text
    const isEdge = isAtLine(parentNode)
    let words = text.data.replaceAll(/[\t\n\r ]+/g, ' ')
    // Space is dropped only at the edge of a line: "How\n  to " before a b element becomes "How to
    // " and keeps its last space, which parts it from the bold word.
    if (previousSibling ? isAtLine(previousSibling) : isEdge) words = words.trimStart()
    if (nextSibling ? isAtLine(nextSibling) : isEdge) words = words.trimEnd()
    text.data = words
  }
  return htmlToRichRuns(body)
}

function mentionOf(element: HTMLElement) {
  // Once its text differs from the label, an element is read as ordinary text.
  const { mentionId: id, mentionKind: kind, mentionLabel: label } = element.dataset
  return id && kind && label && element.textContent === label ? { id, kind, label } : undefined
}

function formatOf(element: HTMLElement): CommentFormat {
  const { localName, style } = element
  const weight = style?.fontWeight
  // Both properties are searched, so a line set through either one counts.
  const decoration = `${style?.textDecorationLine ?? ''} ${style?.textDecoration ?? ''}`
  const color = safeCssColor(style?.color)
  const highlight = safeCssColor(style?.backgroundColor)
  const href = localName === 'a' ? safeLink(element.getAttribute('href')) : undefined
  return {
    ...((/^(?:b|strong)$/.test(localName) || weight === 'bold' || Number(weight) >= 600) && { bold: true }),
    ...((/^(?:i|em)$/.test(localName) || style?.fontStyle === 'italic') && { italic: true }),
    ...((localName === 'u' || decoration.includes('underline')) && { underline: true }),
    ...((/^(?:s|strike|del)$/.test(localName) || decoration.includes('line-through')) && { strikethrough: true }),
    ...(color && { color }),
    ...(highlight && { highlight }),
    ...(href && { href }),
  }
}
