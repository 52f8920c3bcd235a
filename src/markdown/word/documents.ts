/*
 * Checks that Markdown survives the way into Word blocks and back. The first two checks project
 * the source again, pass blocks through the writer and compare its text with the source exactly;
 * the last writes blocks one by one and compares only what they say. A check reports a difference
 * by throwing, and passes by returning.
 */
import { paragraphsOf, paragraphText, type WordBlock } from '@/word/model'
import { createWordEditorController } from '@/word/session'
import { evenly, LETTER, middleOf } from '../../../tools/documents/hands'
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

/** With HTML as the page shows it. */
const reading = { createdAt: 0, showHtml: () => ({}) }

/** What a block says, whatever its ids are and where its text was cut. */
function saying(block: WordBlock): string {
  // The replacer runs for nested values as well, so these keys are dropped at every depth and a
  // change in them goes unnoticed.
  const left = new Set([
    'id',
    'sourceId',
    'listId',
    'format',
    'sourcePath',
    'sourceType',
    'outlineLevel',
    'ast',
    'mathMl',
  ])
  const text = JSON.stringify(block, (key, value: unknown) => (left.has(key) ? undefined : value))
  // Removing the wrapping of text runs joins them: runs `ab` and `c` give the same `abc` as one
  // run. Whitespace goes too, so differences in spacing don't count.
  return text.replaceAll(/"type":"text",?|"text":"|[\s"{}[\],\\]/g, '')
}

/**
 * Each paragraph tried costs two edits and a projection of the whole document, so this bounds the
 * work on long ones.
 */
const MOST_PARAGRAPHS = 60

/** Every document comes back from its Word view as it was; a block that is written anew says the same. */
export const documents: DocumentKind<Projected> = {
  extensions: ['md', 'markdown'],
  kernels: ['compact-kernel'],
  // Decoding replaces malformed UTF-8 and drops a byte order mark, so the checks compare with the
  // decoded text, not with the bytes.
  open(bytes) {
    const source = new TextDecoder().decode(bytes)
    return { source, blocks: projectMarkdownToWord(source, reading).document.blocks }
  },
  checks: {
    'an untouched document stays as it is'({ source }) {
      const projection = projectMarkdownToWord(source, reading)
      const { blocks } = projection.document
      const written = new WrittenMarkdown(source, projection, blocks)
      if (written.text !== source) throw new Error('the pieces don’t make up the source')
      // The copies are new objects with equal content, so an edit returned here means that
      // unchanged blocks were taken for changed ones.
      const edit = written.update(blocks.map((block) => ({ ...block })))
      if (!edit) return
      // The change is found within the edited slice, so its offsets need `edit.start` added. With
      // an edit at 100 and a change from 5 to 8, the message shows the source from 65 to 108.
      const { start, end, insert } = smallestChange(source.slice(edit.start, edit.end), edit.text)
      const before = source.slice(Math.max(0, edit.start + start - 40), edit.start + end)
      throw new Error(`would change ${JSON.stringify(before)} to ${JSON.stringify(insert)}`)
    },
    'a letter typed on the page and taken out again changes nothing else': async ({ source }) => {
      const projection = projectMarkdownToWord(source, reading)
      const editor = createWordEditorController({ document: projection.document })
      await editor.ready()
      const written = new WrittenMarkdown(source, projection, editor.getDocument().blocks)
      const wrong: string[] = []
      const said = projection.document.blocks.map(saying)
      // Beside a diagram a letter begins a paragraph of its own.
      const paragraphs = paragraphsOf(projection.document).filter((one) => /[^\s\uFFFC]/.test(paragraphText(one)))
      // One editor and one writer serve all paragraphs, so each round has to end with the source
      // restored. That is why a failed restoration throws at once, while differences with the
      // letter in place are collected.
      for (const paragraph of evenly(paragraphs, MOST_PARAGRAPHS)) {
        const at = { blockId: paragraph.id, offset: middleOf(paragraphText(paragraph)) }
        editor.execute({ type: 'text.insert', at, text: LETTER })
        written.update(editor.getDocument().blocks)
        // One letter splits the text in two; a third piece means it was written twice. Joining the
        // first two takes the letter out again, and the result is compared block by block with
        // what was said at the start.
        const [before = '', after, ...others] = written.text.split(LETTER)
        // The block that was typed in is spelled anew.
        const now = projectMarkdownToWord(before + (after ?? ''), reading).document.blocks.map(saying)
        const other = said.findIndex((block, index) => block !== now[index])
        if (others.length > 0) wrong.push('the letter came twice')
        else if (other >= 0) wrong.push(`${said[other]!.slice(0, 200)} became ${now[other]?.slice(0, 200)}`)
        const focus = { ...at, offset: at.offset + LETTER.length }
        editor.execute({ type: 'text.delete', range: { anchor: at, focus } })
        written.update(editor.getDocument().blocks)
        if (written.text !== source) {
          const { start, end, insert } = smallestChange(source, written.text)
          throw new Error(`${paragraphText(paragraph).slice(0, 60)}: ${source.slice(start, end)} became ${insert}`)
        }
      }
      if (wrong.length) throw new Error(`${wrong.length} with the letter, ${wrong.join('; ')}`)
    },
    'blocks written anew say the same'({ blocks }) {
      const wrong: string[] = []
      for (const block of blocks) {
        // List items and quotes are left out of this check; the untouched check still covers them.
        if (block.type === 'paragraph' && (block.format.listType || block.styleId === markdownStyleIds.quote)) continue
        const text = blockToMarkdown(block)
        const [first, ...others] = projectMarkdownToWord(text, reading).document.blocks
        // A block has to come back as exactly one: text that is read as two blocks is wrong even
        // if the first says the same.
        if (others.length || saying(first!) !== saying(block)) wrong.push(text)
      }
      if (wrong.length)
        throw new Error(`${wrong.length} of ${blocks.length}, such as ${JSON.stringify(wrong[0]!.slice(0, 300))}`)
    },
  },
}
