/*
 * Turns Word blocks and their inline nodes into Markdown text. A paragraph's children go through
 * inlinesToMarkdown, while a table cell goes back to blocksToMarkdown, so tables within tables
 * recurse. Text is escaped where it is read from a node, before marks such as ** or # are put
 * round it, so those marks keep their effect.
 */
import type { WordBlock } from '../records/block'
import { childrenOf, formSignText, isDeletion, isFormSign, type InlineNode } from '../records/inline'
import { linkTargetOf, safeLinkTarget } from './html'

export const escapeMarkdown = (text: string) => text.replace(/[\\`*_[\]<>#|~]/g, '\\$&')

export function inlinesToMarkdown(nodes: readonly InlineNode[]): string {
  return nodes.map(inlineToMarkdown).join('')
}

function inlineToMarkdown(node: InlineNode): string {
  switch (node.type) {
    case 'text': {
      let text = escapeMarkdown(node.text)
      // An empty bold run would otherwise leave four bare asterisks.
      if (!text) return ''
      if (node.format.bold) text = `**${text}**`
      return node.format.italic ? `*${text}*` : text
    }
    case 'tab':
      return '\t'
    case 'break':
      return '  \n'
    case 'math':
      return escapeMarkdown(node.textFallback)
    case 'inlinePicture':
      return `![${escapeMarkdown((node.altText ?? '').replaceAll(/\s+/g, ' '))}](${node.src ?? ''})`
    case 'hyperlink':
      return `[${inlinesToMarkdown(node.children)}](${safeLinkTarget(node) ?? '#'})`
    default: {
      if (isFormSign(node)) return escapeMarkdown(formSignText(node))
      // Deleted content gives no words, and without words no link is written either.
      const words = isDeletion(node) ? '' : inlinesToMarkdown(childrenOf(node) ?? [])
      const target = linkTargetOf(node)
      return target && words ? `[${words}](${target})` : words
    }
  }
}

export function blocksToMarkdown(blocks: readonly WordBlock[]): string {
  return blocks.map(blockToMarkdown).join('\n\n')
}

function blockToMarkdown(block: WordBlock): string {
  if (block.type === 'opaque') return escapeMarkdown(block.textFallback)
  if (block.type === 'sectionBreak') return ''
  if (block.type === 'paragraph') {
    const text = inlinesToMarkdown(block.children)
    const { outlineLevel: level, numbering } = block
    // Level 0 gives "#" and level 5 gives "######", the deepest Markdown heading. A heading drops
    // its numbering; deeper levels fall through to it.
    if (level !== undefined && level >= 0 && level <= 5) return `${'#'.repeat(level + 1)} ${text}`
    return numbering ? `${numbering.format === 'bullet' ? '-' : '1.'} ${text}` : text
  }
  const rows = block.rows.map((row) =>
    row.cells.map((cell) =>
      blocksToMarkdown(cell.blocks)
        .replace(/\n+/g, '<br>')
        .replace(/(?<!\\)\|/g, '\\|'),
    ),
  )
  // The leading 0 keeps a table without rows from getting a width of -Infinity.
  const width = Math.max(0, ...rows.map((cells) => cells.length))
  const line = (cells: readonly string[]) =>
    `| ${Array.from({ length: width }, (_, column) => cells[column] ?? '').join(' | ')} |`
  // Markdown tables need a header, so the first row serves as one.
  const [first, ...rest] = rows
  return first ? [first, Array<string>(width).fill('---'), ...rest].map(line).join('\n') : ''
}
