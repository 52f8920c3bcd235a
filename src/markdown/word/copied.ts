import type { ClipboardFragment } from '@/word/model'
import { isLines } from './command-filter'
import { projectMarkdownToWord } from './projection'
import { inlineNodesToMarkdown, plainLines } from './to-markdown'
import { WrittenMarkdown } from './written-markdown'

/** What was copied on the page as it would stand in the source. */
export function copiedMarkdown({ blocks, numberingDefinitions, isPart }: ClipboardFragment): string {
  const [first] = blocks
  // Some words of a paragraph don't take its mark along.
  if (isPart && first?.type === 'paragraph') {
    return isLines(first) ? plainLines(first.children) : inlineNodesToMarkdown(first.children)
  }
  const written = new WrittenMarkdown('', projectMarkdownToWord(''), [])
  return written.update(blocks, numberingDefinitions)?.text.trim() ?? ''
}
