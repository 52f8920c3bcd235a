import { paragraphsOf, paragraphText } from '@/word/model'
import type { SourceRange } from '../model'
import { projectMarkdownToWord } from './projection'
import { inlineNodesToMarkdown } from './to-markdown'

/** Letters of nobody's texts, by which a place of the source is found on the page. */
const [placeStart, textStart, textEnd] = ['\u{F0000}', '\u{F0001}', '\u{F0002}'] as const

/**
 * How the source has to say a text that comes in the place of each range, so that the page shows just that text. Code,
 * addresses and whatever else isn't text take it as it is.
 */
export function spellTyped(source: string, ranges: readonly SourceRange[], text: string): readonly string[] {
  const spelled = (before: string) =>
    inlineNodesToMarkdown([{ id: '', type: 'text', text, format: {} }], undefined, before)
  if (spelled('') === text && !text.includes('|')) return ranges.map(() => text)
  const { document, pieces } = projectMarkdownToWord(source)
  const tables = pieces.filter((_, index) => document.blocks[index]!.sourceType === 'markdown:table')
  const spellings = ranges.map(({ start, end }) => {
    const isInTable = tables.some((table) => table.start <= start && end <= table.end)
    const before = isInTable ? '|' : source.slice(source.lastIndexOf('\n', start - 1) + 1, start)
    const forCell = (words: string) => (isInTable ? words.replaceAll(/(?<!\\)\|/g, String.raw`\|`) : words)
    return { start, end, typed: forCell(spelled(before)), plain: forCell(text) }
  })
  let [marked, last] = ['', 0]
  for (const [index, { start, end, typed }] of spellings.entries()) {
    marked += `${source.slice(last, start)}${placeStart}${index}${textStart}${typed}${textEnd}`
    last = end
  }
  const page = paragraphsOf(projectMarkdownToWord(marked + source.slice(last)).document)
    .map(paragraphText)
    .join('\n')
  const shown = new Set(
    Array.from(page.matchAll(/\u{F0000}(\d+)\u{F0001}([^\u{F0002}]*)\u{F0002}/gu), ([, index, words]) =>
      words === text ? Number(index) : -1,
    ),
  )
  return spellings.map(({ typed, plain }, index) => (shown.has(index) ? typed : plain))
}
