import { installLettersOf } from '@/text/fonts/view'
import { walkInlineNodes, type WordDocument } from '@/word/model'

/** What the first pages show, or most of it. */
const FIRST_BLOCKS = 60
const LONGEST_WAIT_MS = 1000

/** Settles when the page knows the fonts for the letters that the document begins with, whose files it then loads. */
export async function installFirstLetters({ blocks }: WordDocument): Promise<void> {
  const texts: string[] = []
  walkInlineNodes(blocks.slice(0, FIRST_BLOCKS), (node) => {
    if (node.type === 'text') texts.push(node.text)
  })
  const installed = installLettersOf(texts.join(''))
  if (installed) await Promise.race([installed, new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS))])
}
