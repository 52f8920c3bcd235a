/*
 * Turns a Word document into one Markdown string. The exported function makes a writer for the
 * document; the writer first fixes a name for each note, then writes the blocks and sets the note
 * texts after them. Blocks lead to paragraphs and paragraphs to inline nodes, which are marked
 * here or handed to the model's general inlinesToMarkdown. References in the text and definitions
 * at the end read the same map of names, and so they match.
 */
import { serializeMathLinear } from '@/text/equations'
import {
  blocksToMarkdown,
  childrenOf,
  escapeMarkdown,
  headingLevelOf,
  type InlineNode,
  inlinesToMarkdown,
  isDeletion,
  linkTargetOf,
  type ParagraphBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { blocksInDrawings } from './drawing-text'
import { notesInOrder } from './export'

/** Texts of one kind in a row are marked together: Markdown has no way to end and begin emphasis between two letters. */
function joined(nodes: readonly InlineNode[]): InlineNode[] {
  const out: InlineNode[] = []
  const look = (node: InlineNode) =>
    node.type === 'text' ? `${node.format.bold ?? false} ${node.format.italic ?? false}` : ''
  for (const node of nodes) {
    const last = out.at(-1)
    if (node.type === 'text' && last?.type === 'text' && look(last) === look(node)) {
      // A copy takes the place of the last entry, because the node pushed earlier belongs to the
      // document and must not change. Bold "Wo" and bold "rd" thus give **Word** and not
      // **Wo****rd**.
      out[out.length - 1] = { ...last, text: last.text + node.text }
    } else out.push(node)
  }
  return out
}

class MarkdownWriter {
  /** Numbers on pages may begin anew, and some notes have none: here each note has a name of its own. */
  private readonly noteNames: ReadonlyMap<string, string>

  constructor(private readonly document: WordDocument) {
    // Each kind counts for itself: two footnotes and an endnote become ^1, ^2 and ^e1.
    const counts = { footnote: 0, endnote: 0 }
    this.noteNames = new Map(
      notesInOrder(document).map(({ kind, note }) => [note.id, `^${kind === 'endnote' ? 'e' : ''}${++counts[kind]}`]),
    )
  }

  private inlines(nodes: readonly InlineNode[]): string {
    return joined(nodes)
      .map((node) => {
        if (node.type === 'text') return this.text(node.text, node.format)
        if (node.type === 'math') {
          const tex = node.ast && serializeMathLinear(node.ast, 'latex')
          return tex === undefined ? escapeMarkdown(node.textFallback) : node.display ? `$$${tex}$$` : `$${tex}$`
        }
        if (node.type === 'footnoteReference') return `[${this.noteNames.get(node.footnoteId)}]`
        if (node.type === 'endnoteReference') return `[${this.noteNames.get(node.endnoteId)}]`
        // Links must be caught before the general case for children below, which would write the
        // label and lose the target.
        if (node.type === 'hyperlink' || linkTargetOf(node)) {
          return inlinesToMarkdown([{ ...node, children: joined(childrenOf(node) ?? []) } as InlineNode])
        }
        const children = childrenOf(node)
        if (!children) return inlinesToMarkdown([node])
        // Deleted text is left out, while other containers vanish around their content.
        return isDeletion(node) ? '' : this.inlines(children)
      })
      .join('')
  }

  /** Marks stand at the letters, never beside a blank. */
  private text(text: string, { bold, italic, hidden }: { bold?: boolean; italic?: boolean; hidden?: boolean }): string {
    if (hidden) return ''
    // Splits off the blanks at both ends, so bold " word " becomes " **word** ". Text of blanks
    // alone has an empty core and gets no marks.
    const [, before = '', core = '', after = ''] = /^(\s*)([\s\S]*?)(\s*)$/.exec(text) ?? []
    const mark = (bold ? '**' : '') + (italic ? '*' : '')
    if (!core || !mark) return escapeMarkdown(text)
    return before + mark + escapeMarkdown(core) + mark.split('').toReversed().join('') + after
  }

  private paragraph(block: ParagraphBlock): string {
    const text = this.inlines(block.children).trim()
    const level = headingLevelOf(this.document, block)
    return level !== undefined && level <= 6 && text ? `${'#'.repeat(level)} ${text.replace(/\s*\n\s*/g, ' ')}` : text
  }

  blocks(blocks: readonly WordBlock[]): string {
    let out = ''
    let wasItem = false
    const all = blocks.flatMap((block) => (block.type === 'paragraph' ? [block, ...blocksInDrawings(block)] : [block]))
    for (const block of all) {
      const { numbering } = block.type === 'paragraph' ? block : {}
      let text = block.type === 'paragraph' ? this.paragraph(block) : blocksToMarkdown([block])
      // Leaving wasItem as it is lets two list items stay together when an empty paragraph stands
      // between them.
      if (text.trim() === '') continue
      const isItem = numbering !== undefined && !text.startsWith('#')
      if (isItem) {
        // The first digits of the marker count, so "3)" gives "3.", and a marker without digits,
        // such as "a)", gives "1.". An item at level 1 is indented by four spaces, and its further
        // lines by eight, which keeps them inside the item.
        const marker = numbering.format === 'bullet' ? '-' : `${/\d+/.exec(numbering.marker)?.[0] ?? 1}.`
        const indent = ' '.repeat(4 * numbering.level)
        text = `${indent}${marker} ${text.replaceAll('\n', `\n${indent}    `)}`
      }
      out += (out === '' ? '' : isItem && wasItem ? '\n' : '\n\n') + text
      wasItem = isItem
    }
    return out
  }

  notes(): string {
    return notesInOrder(this.document)
      .map(({ note }) => `\n\n[${this.noteNames.get(note.id)}]: ${escapeMarkdown(note.text).replaceAll('\n', ' ')}`)
      .join('')
  }
}

/** The text with its headings, lists, tables, links, equations and notes. */
export function documentAsMarkdown(document: WordDocument): string {
  const writer = new MarkdownWriter(document)
  return `${writer.blocks(document.blocks)}${writer.notes()}\n`
}
