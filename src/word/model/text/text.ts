import type { ParagraphBlock, WordBlock } from '../records/block'
import {
  childrenOf,
  type DrawingNode,
  formSignText,
  isDeletion,
  isFormSign,
  type InlineNode,
  type TextNode,
} from '../records/inline'

/**
 * Text and length of inline content. Offsets count UTF-16 units of text, 1 for a tab, a line break and an object, 0 for
 * page and column breaks, the sum of the children for containers, and 0 for deleted revisions.
 */

/** Stands for an object in a paragraph's text. */
export const OBJECT_CHARACTER = '\uFFFC'

/**
 * "offsets": every unit is one character, so that an offset is an index into the text. "caption": without objects, page
 * and column breaks as spaces. "text": without either.
 */
export type InlineTextMode = 'offsets' | 'caption' | 'text'

export function inlineText(
  nodes: readonly InlineNode[],
  mode: InlineTextMode = 'offsets',
  textOf: (node: TextNode) => string = (node) => node.text,
): string {
  let text = ''
  for (const node of nodes) {
    switch (node.type) {
      case 'text':
        text += textOf(node)
        break
      case 'tab':
        text += '\t'
        break
      case 'break':
        if (node.breakType === 'line') text += '\n'
        else if (mode === 'caption') text += ' '
        break
      default: {
        const children = childrenOf(node)
        if (!children) text += mode === 'offsets' && isObject(node) ? OBJECT_CHARACTER : ''
        else if (!isDeletion(node)) text += inlineText(children, mode, textOf)
      }
    }
  }
  return text
}

const OBJECTS: ReadonlySet<string> = new Set<InlineNode['type']>([
  'inlinePicture',
  'inlineShape',
  'inlineDrawing',
  'math',
  'footnoteReference',
  'endnoteReference',
])

const isObject = (node: InlineNode) => OBJECTS.has(node.type) || isFormSign(node)

export function inlineNodeLength(node: InlineNode): number {
  if (node.type === 'text') return node.text.length
  if (node.type === 'tab') return 1
  if (node.type === 'break') return node.breakType === 'line' ? 1 : 0
  const children = childrenOf(node)
  if (!children) return isObject(node) ? 1 : 0
  return isDeletion(node) ? 0 : inlineLength(children)
}

export function inlineLength(nodes: readonly InlineNode[]): number {
  let length = 0
  for (const node of nodes) length += inlineNodeLength(node)
  return length
}

/** The text that a paragraph's offsets count. */
export function paragraphText(paragraph: ParagraphBlock): string {
  return inlineText(paragraph.children)
}

/** Whether nothing but blanks stands behind a place of a paragraph: who chooses its text leaves them out. */
export function isAtTextEnd(paragraph: ParagraphBlock, offset: number): boolean {
  return paragraphText(paragraph).slice(offset).trim() === ''
}

export function blockText(block: WordBlock): string {
  if (block.type === 'paragraph') return paragraphText(block)
  if (block.type === 'opaque') return block.textFallback
  if (block.type === 'sectionBreak') return ''
  return block.rows
    .flatMap((row) => row.cells)
    .flatMap((cell) => cell.blocks)
    .map(blockText)
    .join('\n')
}

/** Without the paragraphs that a pending deletion takes whole: read elsewhere, they would be empty lines. */
export const withoutStruckParagraphs = (blocks: readonly WordBlock[]): readonly WordBlock[] =>
  blocks.filter(
    (block) =>
      !(block.type === 'paragraph' && block.markRevision?.type === 'delete' && inlineLength(block.children) === 0),
  )

/** Text for reading: objects by their alternative text, a table's cells between tabs. */
export function blockPlainText(block: WordBlock): string {
  if (block.type === 'paragraph') return inlinePlainText(block.children)
  if (block.type === 'opaque') return block.textFallback
  if (block.type === 'sectionBreak') return ''
  return block.rows
    .map((row) => row.cells.map((cell) => cell.blocks.map(blockPlainText).join('\n')).join('\t'))
    .join('\n')
}

/** What the shapes of a drawing and the points of a diagram say. */
export function drawingWords({ advancedObject, elements }: DrawingNode): readonly string[] {
  if (advancedObject?.kind === 'chart') return []
  const { data } = (advancedObject ?? {}) as { data?: { readonly nodes?: readonly { readonly text?: string }[] } }
  const words =
    data?.nodes?.map(({ text }) => text) ??
    elements.map(({ text, textBlocks }) => text ?? textBlocks?.map(blockPlainText).join('\n'))
  return words.flatMap((text) => text?.trim() || [])
}

export function inlinePlainText(nodes: readonly InlineNode[]): string {
  return nodes.map(nodePlainText).join('')
}

function nodePlainText(node: InlineNode): string {
  switch (node.type) {
    case 'text':
      return node.text
    case 'tab':
      return '\t'
    case 'break':
      return node.breakType === 'line' ? '\n' : ''
    case 'inlineShape':
      return node.text ?? ''
    case 'inlineDrawing':
      return drawingWords(node).join('\n') || `[${node.altText || 'Drawing canvas'}]`
    case 'math':
      return node.textFallback
    case 'inlinePicture':
      return node.altText ? `[${node.altText}]` : ''
    case 'footnoteReference':
      return '[Footnote]'
    case 'endnoteReference':
      return '[Endnote]'
    default:
      if (isFormSign(node)) return formSignText(node)
      return isDeletion(node) ? '' : inlinePlainText(childrenOf(node) ?? [])
  }
}

/** Whether there is nothing but empty text, plain groups of it included. */
export function isEmptyInlines(nodes: readonly InlineNode[]): boolean {
  return nodes.every(
    (node) =>
      (node.type === 'text' && node.text === '') || (node.type === 'inlineGroup' && isEmptyInlines(node.children)),
  )
}

/** Whether some leaf, however deep, is more than an empty text. */
export function hasVisibleContent(nodes: readonly InlineNode[]): boolean {
  return nodes.some((node) => {
    const children = childrenOf(node)
    return children ? hasVisibleContent(children) : node.type !== 'text' || node.text !== ''
  })
}

/** Whether a paragraph has a bullet or number, from a list of its own or from its style. */
export const isListItem = ({ format, numbering }: ParagraphBlock): boolean =>
  Boolean(format.listType) || numbering !== undefined

export function createParagraph(id: string, text = ''): ParagraphBlock {
  const children: InlineNode[] = text ? [{ id: `${id}-text-0`, type: 'text', text, format: {} }] : []
  return { id, type: 'paragraph', children, format: {} }
}
