import {
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  type TableBlock,
  type TextNode,
  type WordBlock,
} from '@/word/model'
import {
  aroundAddresses,
  attributesAtEnd,
  codeSpan,
  escapeMarkdown,
  writeDestination,
  writeMarked,
  joinInline,
} from '../model'
import { tagAround, tagOf, withoutTag } from './html-tags'
import { checkBoxes, htmlPictureType, type LinkReference, rawTextType, softBreakType } from './inline-nodes'
import { isListText } from './list-items'
import { codeFont, headingLevel, markdownStyleIds } from './styles'

const marks = [
  ['strikethrough', { sign: '~~', element: 'del' }],
  ['italic', { sign: '*', element: 'em' }],
  ['bold', { sign: '**', element: 'strong' }],
] as const

const isCode = (node: InlineNode): boolean => node.type === 'text' && node.format.fontFamily === codeFont

const titleOf = (text: string | undefined) => (text ? ` "${text.replaceAll(/["\\]/g, String.raw`\$&`)}"` : '')
/**
 * The names by which links can be written short in this source. Other words in brackets are no links; where the names
 * aren't known, any may be one.
 */
export type LinkNames = ReadonlySet<string>

export const linkName = (text: string): string => text.trim().replaceAll(/\s+/g, ' ').toLowerCase()

export const linkNamesIn = (source: string): LinkNames =>
  new Set(Array.from(source.matchAll(/^[ \t>]*\[([^\]]+)\]:/gm), ([, name]) => linkName(name!)))

/** Dollar signs would begin a formula. */
function escapeText(text: string, before: string, names?: LinkNames, isFollowed = true): string {
  if (before.startsWith(withinLink)) return escapeWords(text, before, names, isFollowed)
  return aroundAddresses(text, (part, at) => {
    const isLast = at + part.length === text.length
    return escapeWords(part, before + text.slice(0, at), names, isFollowed || !isLast)
  })
}

function escapeWords(text: string, before: string, names: LinkNames | undefined, isFollowed: boolean): string {
  const escaped = escapeMarkdown(text, isLineStart(before)).replaceAll(/\$(?=\S)/g, '\\$')
  if (!names) return escaped
  return escaped.replaceAll(/\\\[([^\\[\]]+)\\\](?!\(|\\\[|:)/g, (brackets, inner: string, at: number) => {
    const isTask = at === 0 && isLineStart(before) && /^[ xX]$/.test(inner)
    const isAtEnd = at + brackets.length === escaped.length
    return isTask || (isAtEnd && isFollowed) || names.has(linkName(inner)) ? brackets : `[${inner}]`
  })
}

/** What the page doesn't show of a block, a link, a picture or marked text. */
function attributesOf({ sourceAnchors }: Pick<InlineNode, 'sourceAnchors'>): string {
  const [attributes] = sourceAnchors ?? []
  return typeof attributes === 'string' && attributesAtEnd(attributes) === attributes ? attributes : ''
}

/**
 * What follows the text of a link or a picture: the name that its address has in this source, as it was written, or the
 * address itself. Nothing that comes next may be taken for a part of it.
 */
function targetOf(
  { sourceAnchors }: Pick<InlineNode, 'sourceAnchors'>,
  text: string,
  { address, title = '' }: { readonly address: string; readonly title?: string | undefined },
  { names, next, before }: { readonly names: LinkNames | undefined; readonly next: string; readonly before: string },
): string {
  const reference = sourceAnchors?.[1] as LinkReference | undefined
  const isNamed = reference?.address === address && reference.title === title && names?.has(linkName(reference.name))
  if (!isNamed) return `(${writeDestination(address)}${titleOf(title)})`
  if (linkName(text) !== linkName(reference.name)) return `[${reference.name}]`
  const isTaken = /^[([]/.test(next) || (next.startsWith(':') && isLineStart(before))
  return reference.written || (isTaken ? '[]' : '')
}

/** A dollar sign at the end of words would begin a formula with the signs of the next ones. */
const withoutFormula = (text: string) => text.replace(/(?<!\\)\$$/, String.raw`\$`)

/** After nothing else on a line, signs may begin a list, a heading or a quote. */
const isLineStart = (before: string) => /(?:^|\n)[\s\d#>+\-=|:.)]*$/.test(before)
/** What stands before text that can't begin a line. */
const withinLine = '['
/** What stands before the words of a link, where web addresses are words like others. */
const withinLink = '[['

/** Of another kind than the words around it. */
const isOwnKind = ({ sourceType }: TextNode) => sourceType === rawTextType || sourceType === softBreakType

/** Somebody may have typed behind the end of a line: the words are no part of it. */
function apartFromBreak(node: InlineNode): readonly InlineNode[] {
  if (!isSoftBreak(node) || node.text === ' ') return [node]
  const { sourceType: _, ...typed } = node
  if (!node.text.startsWith(' ')) return [typed]
  return [
    { ...node, text: ' ' },
    { ...typed, text: node.text.slice(1) },
  ]
}

/**
 * Code right behind code is one piece of it: the signs around each would be read as a part of it. So are words: the signs
 * that they hold may have a meaning only together.
 */
function withJoinedTexts(nodes: readonly InlineNode[]): readonly InlineNode[] {
  const joined: InlineNode[] = []
  for (const node of nodes.flatMap(apartFromBreak)) {
    const last = joined.at(-1)
    const areTexts = last?.type === 'text' && node.type === 'text' && !isOwnKind(last) && !isOwnKind(node)
    const isNext = areTexts && isCode(last) === isCode(node) && !attributesOf(last)
    const isAlike = (mark: Mark) => isMarked(last!, mark) === isMarked(node, mark)
    if (isNext && tagAround(last) === tagAround(node) && marks.every(([mark]) => isAlike(mark))) {
      joined[joined.length - 1] = { ...node, text: last.text + node.text }
    } else joined.push(node)
  }
  return joined
}

/** A list of nodes as inline Markdown. Neighbours of one format share their marks. `before` is what they go on from. */
export function inlineNodesToMarkdown(given: readonly InlineNode[], names?: LinkNames, before = ''): string {
  const nodes = withJoinedTexts(given)
  const inside = before.startsWith(withinLink) ? withinLink : withinLine
  let text = ''
  for (let index = 0; index < nodes.length;) {
    const node = nodes[index]!
    const mark = marks.find(([name]) => isMarked(node, name))
    const tag = tagAround(node)
    const endOf = (isWithin: (node: InlineNode) => boolean) => {
      const end = nodes.findIndex((other, at) => at > index && !isWithin(other))
      return end < 0 ? nodes.length : end
    }
    const markEnd = mark ? endOf((other) => isMarked(other, mark[0])) : index
    const tagEnd = tag === undefined ? index : endOf((other) => tagAround(other) === tag)
    // Whatever reaches farther stands around the other.
    if (tag !== undefined && tagEnd >= markEnd) {
      const inner = nodes.slice(index, tagEnd).flatMap((part) => withoutTag(part, tag))
      const { source, name } = tagOf(tag)
      text += `${source}${inlineNodesToMarkdown(inner, names, before + text + source)}</${name}>`
      index = tagEnd
      continue
    }
    if (!mark) {
      // After a break the source may go on in a new line, which says nothing more.
      const isSaid = text.endsWith('\n') && isSoftBreak(node) && node.text === ' '
      const own = isSaid ? '' : nodeToMarkdown(node, before + text, nodes[index + 1], names)
      text = node.type === 'hyperlink' ? joinInline(text, own) : text + own
      index++
      continue
    }
    const inner = nodes.slice(index, markEnd).map((part) => withoutMark(part, mark[0]))
    const last = inner.at(-1)!
    const hasOwn = last.type !== 'text' || isCode(last)
    const { sourceAnchors: _, ...bare } = last
    const own = inlineNodesToMarkdown(hasOwn ? inner : inner.with(-1, bare as InlineNode), names, inside)
    const words = hasOwn ? own : withoutFormula(own)
    const next = nodes[markEnd]
    const [after = ''] = next ? (/^[*~]*[^]/u.exec(inlineNodesToMarkdown([next], names, withinLine)) ?? []) : []
    text += writeMarked(words, mark[1], before + text, after) + (hasOwn ? '' : attributesOf(last))
    index = markEnd
  }
  return text
}

/** A blank that the source has as the end of a line. */
const isSoftBreak = (node: InlineNode): node is TextNode => node.type === 'text' && node.sourceType === softBreakType

type Mark = (typeof marks)[number][0]

/** An address that reads as it is written has no room for marks: they stand around it. */
const isAddress = (node: InlineNode): node is Extract<InlineNode, { readonly type: 'hyperlink' }> =>
  node.type === 'hyperlink' &&
  (node.sourceType === 'markdown:bare-link' || inlineText(node.children, 'text') === node.url)

/** Blanks that Markdown made of line breaks stand with or without a mark. */
const isMarked = (node: InlineNode, mark: Mark): boolean =>
  isAddress(node)
    ? node.children.length > 0 && node.children.every((child) => isMarked(child, mark))
    : node.type === 'text' && node.sourceType !== rawTextType && node.format[mark] === true

const withoutMark = (node: InlineNode, mark: Mark): InlineNode => {
  if (isAddress(node)) return { ...node, children: node.children.map((child) => withoutMark(child, mark)) }
  return node.type === 'text' ? { ...node, format: { ...node.format, [mark]: false } } : node
}

function nodeToMarkdown(node: InlineNode, before: string, next?: InlineNode, names?: LinkNames): string {
  const context = { names, before, next: next?.type === 'text' ? next.text : next?.type === 'hyperlink' ? '[' : '' }
  switch (node.type) {
    case 'text': {
      if (node.sourceType === rawTextType) return node.text
      if (node.sourceType === softBreakType) {
        // Where a paragraph was split at the end of a line, the next one begins with the blank.
        return /(?:^|\n)$/.test(before) ? '' : '\n'
      }
      if (isCode(node)) return codeSpan(node.text) + attributesOf(node)
      const isFollowed = !!next && !(next.type === 'text' && /^[^([:]/.test(next.text))
      // An address right before a link or a formula would take in the signs of that.
      const isOpen = next && next.type !== 'text' && next.type !== 'break' && !before.startsWith(withinLink)
      const escaped = escapeText(node.text, before, names, isFollowed)
      const words = isOpen ? escaped.replace(/\bhttps?:\/\/[^\s<>]+$/, '<$&>') : escaped
      return next && !(next.type === 'text' && /^\s/.test(next.text)) ? withoutFormula(words) : words
    }
    case 'tab':
      return '\t'
    case 'break':
      return node.breakType === 'line' ? '  \n' : ''
    case 'hyperlink': {
      const url = node.url ?? (node.anchor ? `#${node.anchor}` : '')
      const text = inlineText(node.children, 'text')
      // An address without brackets ends only at a blank.
      const isPlain = node.children.every(
        (child) => child.type === 'text' && !isCode(child) && !marks.some(([mark]) => isMarked(child, mark)),
      )
      const isOpen = !next || next.type === 'break' || (next.type === 'text' && !isCode(next) && /^\s/.test(next.text))
      const isBare = node.sourceType === 'markdown:bare-link' && url.endsWith(text)
      // What reads as an address leads there, perhaps without saying how.
      if (isPlain && isBare && isOpen && /^(?:http:\/\/|mailto:)?$/.test(url.slice(0, -text.length))) return text
      if (isPlain && text === url && /^[a-z][a-z\d+.-]+:/i.test(url)) return `<${url}>`
      const label = inlineNodesToMarkdown(node.children, undefined, withinLink)
      const target = targetOf(node, label, { address: url, title: node.tooltip }, context)
      return `[${label}]${target}${attributesOf(node)}`
    }
    case 'inlinePicture': {
      if (node.sourceType === htmlPictureType) return node.sourcePath ?? ''
      // An empty line would end the picture.
      const label = escapeText((node.altText ?? '').replaceAll(/\n\s*\n/g, '\n'), withinLine)
      const target = targetOf(node, label, { address: node.src ?? '', title: node.sourcePath }, context)
      return `![${label}]${target}${attributesOf(node)}`
    }
    case 'math':
      return node.sourcePath ?? escapeText(node.textFallback, before)
    case 'inlineGroup':
    case 'bookmark':
    case 'field':
    case 'commentAnchor':
    case 'revision':
      return inlineNodesToMarkdown(node.children, names, before)
    default:
      return ''
  }
}

/** The characters themselves, breaks as line ends; formulas and pictures by their source. */
export const plainLines = (nodes: readonly InlineNode[]): string =>
  nodes
    .map((node) => {
      if (node.type === 'break') return '\n'
      const hasSource = node.type === 'math' || (node.type === 'inlinePicture' && !isDrawing(node))
      return hasSource ? inlineNodesToMarkdown([node]) : inlineText([node], 'text')
    })
    .join('')

function fenced(info: string, text: string): string {
  const longest = Math.max(2, ...(text.match(/`{3,}/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(longest + 1)
  return `${fence}${info}\n${text}\n${fence}`
}

export const isRule = ({ sourceType, format, children }: ParagraphBlock): boolean =>
  !plainLines(children).trim() && (sourceType === 'markdown:horizontal-rule' || format.borderPreset === 'bottom')

const isDrawing = (node: InlineNode) => node.type === 'inlinePicture' && !!node.src?.startsWith('data:image/svg+xml')

/** Where the drawing was deleted, the paragraph is one like others. */
export const isDiagram = (block: WordBlock): boolean =>
  block.type === 'paragraph' && block.sourceType === 'markdown:mermaid' && block.children.some(isDrawing)

/** A paragraph without the marks of the lists and quotes around it. */
export function paragraphToMarkdown(paragraph: ParagraphBlock, names?: LinkNames): string {
  const { children, styleId, sourceType, sourcePath = '' } = paragraph
  if (sourceType === 'markdown:frontmatter') return `---\n${plainLines(children)}\n${sourcePath || '---'}`
  if (sourceType === 'markdown:html') return plainLines(children)
  const level = headingLevel(styleId)
  if (level) {
    // Number signs at the end would only close the heading.
    const text = inlineNodesToMarkdown(children, names, withinLine)
      .replace(/(?:[ \t]*\n)+$/, '')
      .replaceAll(/ {2}\n/g, '<br>')
      .replaceAll(/\s*\n/g, ' ')
      .replace(/(^|\s)(#+\s*)$/, String.raw`$1\$2`)
    return text.trim() ? `${'#'.repeat(level)} ${text}${attributesOf(paragraph)}` : '#'.repeat(level)
  }
  const drawing = sourceType === 'markdown:mermaid' && sourcePath ? children.findIndex(isDrawing) : -1
  if (drawing >= 0) {
    const lineEnd = sourcePath.indexOf('\n')
    const diagram = fenced(sourcePath.slice(0, lineEnd), sourcePath.slice(lineEnd + 1).replace(/\n$/, ''))
    // What was written beside it becomes paragraphs of its own.
    const [before, after] = [children.slice(0, drawing), children.slice(drawing + 1)].map((nodes) =>
      withoutBlankLines(inlineNodesToMarkdown(nodes, names)).trim(),
    )
    return [before, diagram, after].filter(Boolean).join('\n\n')
  }
  if (styleId === markdownStyleIds.code) {
    // Code in the place of a diagram may still have that one's source.
    const hasName = sourceType === 'markdown:code-block' && !sourcePath.includes('\n')
    return fenced(hasName ? sourcePath : '', plainLines(children))
  }
  if (isRule(paragraph)) return '---'
  const words = withoutBlankLines(inlineNodesToMarkdown(children, names))
  const written = paragraph.format.listType ? words.replace(taskMark, writeTask) : words
  // So many blanks before it would make code of the paragraph, and any move the items below an item.
  const isWithinItem = !!paragraph.format.listType || isListText(paragraph)
  const text = written.replace(isWithinItem ? /^[ \t]+(?=\S)/ : /^(?: {4}| *\t)[ \t]*(?=\S)/, '')
  // Alone, they would belong to the block before.
  return text.trim() ? text + attributesOf(paragraph) : text
}

/** A blank line would end the paragraph. */
const withoutBlankLines = (text: string) =>
  text
    .replace(/(?:[ \t]*\n)+$/, '')
    .split('\n')
    .map((line, index, lines) => (/[^ \t]/.test(line) || lines.length === 1 ? line : '<br>'))
    .join('\n')
    // Alone on the first line, the sign would make HTML of the paragraph, which nobody can write in.
    .replace(/^(?:<br>\n)+/, (breaks) => breaks.replaceAll('\n', ''))

const taskMark = new RegExp(`^(${checkBoxes[' ']}|${checkBoxes.x})(?=\\s)`)
const writeTask = (box: string) => (box === checkBoxes.x ? '[x]' : '[ ]')

/** Words that a reader of settings would take for more than one, or for signs of its own, stand between quotes. */
function settingToMarkdown(value: string): string {
  const isQuoted = /^"(?:[^"\\]|\\.)*"|^'(?:[^']|'')*'/.exec(value)
  const isOther = isQuoted ? /^\s*[^\s#]/.test(value.slice(isQuoted[0].length)) : /^["'@`%]/.test(value)
  // Behind a blank, a number sign begins a comment: "Issue #12" would be "Issue".
  const isPair = !isQuoted && !/^[[{]/.test(value) && /:(?:\s|$)|\s#\S/.test(value)
  return isOther || isPair ? JSON.stringify(value) : value
}

const separators: Readonly<Record<string, string>> = { left: ':---', center: ':---:', right: '---:' }

export function tableToMarkdown({ rows, columns = [], sourceType, sourcePath }: TableBlock, names?: LinkNames): string {
  const cellText = (blocks: readonly WordBlock[] = []) =>
    blocks
      .map((block) =>
        block.type === 'paragraph'
          ? inlineNodesToMarkdown(block.children, names, withinLine) + attributesOf(block)
          : '',
      )
      .filter(Boolean)
      .join('<br>')
      .replaceAll(/ {2}\n/g, '<br>')
      .replaceAll(/\s*\n\s*/g, ' ')
      .replaceAll(/(?<!\\)((?:\\\\)*)\|/g, String.raw`$1\|`)
      .trim()
  if (sourceType === 'markdown:frontmatter') {
    const lines = rows.map(({ cells }) => cells.slice(0, 2).map(({ blocks }) => plainBlocks(blocks)))
    return [
      '---',
      // A new line that nobody has written in is none yet.
      ...lines
        .filter((line) => line.some(Boolean))
        .map(([key = '', value = '']) => `${key}: ${settingToMarkdown(value)}`.trimEnd()),
      sourcePath || '---',
    ].join('\n')
  }
  const count = Math.max(1, columns.length, ...rows.map(({ cells }) => cells.length))
  const line = (texts: readonly string[]) => `| ${texts.join(' | ')} |`
  const lines = rows.map(({ cells }) => line(Array.from({ length: count }, (_, at) => cellText(cells[at]?.blocks))))
  const alignmentAt = (at: number) => {
    const [first] = rows[0]?.cells[at]?.blocks ?? []
    return (first?.type === 'paragraph' && first.format.alignment) || ''
  }
  const separator = line(Array.from({ length: count }, (_, at) => separators[alignmentAt(at)] ?? '---'))
  return [lines[0] ?? line(Array<string>(count).fill('')), separator, ...lines.slice(1)].join('\n')
}

const plainBlocks = (blocks: readonly WordBlock[]): string =>
  blocks
    .map((block) => (block.type === 'paragraph' ? plainLines(block.children).replaceAll('\n', ' ') : ''))
    .join(' ')
    .trim()

/** A block without the marks of the lists and quotes around it; empty for what Markdown can't say. */
export function blockToMarkdown(block: WordBlock, names?: LinkNames): string {
  if (block.type === 'paragraph') return paragraphToMarkdown(block, names)
  if (block.type === 'table') return tableToMarkdown(block, names)
  return block.type === 'opaque' ? block.textFallback : ''
}
