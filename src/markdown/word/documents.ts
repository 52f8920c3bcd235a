import type { WordBlock } from '@/word/model'
import type { DocumentKind } from '../../../tools/documents/kind'
import { smallestChange } from '../model'
import { projectMarkdownToWord } from './projection'
import { markdownStyleIds } from './styles'
import { blockToMarkdown } from './to-markdown'
import { WrittenMarkdown } from './written-markdown'

interface Projected {
  readonly source: string
  readonly blocks: readonly WordBlock[]
}

/** What a block says, whatever its ids are and where its text was cut. */
function saying(block: WordBlock): string {
  const left = new Set(['id', 'listId', 'format', 'sourcePath', 'sourceType', 'outlineLevel', 'ast', 'mathMl'])
  const text = JSON.stringify(block, (key, value: unknown) => (left.has(key) ? undefined : value))
  return text.replaceAll(/"type":"text",?|"text":"|[\s"{}[\],\\]/g, '')
}

/** Every document comes back from its Word view as it was; a block that is written anew says the same. */
export const documents: DocumentKind<Projected> = {
  extensions: ['md', 'markdown'],
  open(bytes) {
    const source = new TextDecoder().decode(bytes)
    return { source, blocks: projectMarkdownToWord(source, { createdAt: 0 }).document.blocks }
  },
  checks: {
    'an untouched document stays as it is'({ source }) {
      const projection = projectMarkdownToWord(source, { createdAt: 0 })
      const { blocks } = projection.document
      const written = new WrittenMarkdown(source, projection, blocks)
      if (written.text !== source) throw new Error('the pieces don’t make up the source')
      const edit = written.update(blocks.map((block) => ({ ...block })))
      if (!edit) return
      const { start, end, insert } = smallestChange(source.slice(edit.start, edit.end), edit.text)
      const before = source.slice(Math.max(0, edit.start + start - 40), edit.start + end)
      throw new Error(`would change ${JSON.stringify(before)} to ${JSON.stringify(insert)}`)
    },
    'blocks written anew say the same'({ blocks }) {
      const wrong: string[] = []
      for (const block of blocks) {
        if (block.type === 'paragraph' && (block.format.listType || block.styleId === markdownStyleIds.quote)) continue
        const text = blockToMarkdown(block)
        const [first, ...others] = projectMarkdownToWord(text, { createdAt: 0 }).document.blocks
        if (others.length || saying(first!) !== saying(block)) wrong.push(text)
      }
      if (wrong.length)
        throw new Error(`${wrong.length} of ${blocks.length}, such as ${JSON.stringify(wrong[0]!.slice(0, 300))}`)
    },
  },
}
