import type { TextRun } from '@/spreadsheet/session/model'
import type { TextTable } from '../store'
import { writeFontContent } from '../styles/font'
import { textElement } from './cell-text'
import type { FileIndices } from './file-indices'

/** The runs of a formatted text as `r` elements. */
export function writeRuns(runs: readonly TextRun[], prefix: string): string {
  return runs
    .map(({ text, font }) => {
      const properties = font && writeFontContent(font, 'rFont')
      const format = properties ? `<${prefix}rPr>${withPrefix(properties, prefix)}</${prefix}rPr>` : ''
      return `<${prefix}r>${format}${textElement(text, prefix)}</${prefix}r>`
    })
    .join('')
}

/** Puts the prefix before the names of elements that were written without. */
export function withPrefix(xml: string, prefix: string): string {
  return prefix ? xml.replace(/<(\/?)(?=[A-Za-z])/g, `<$1${prefix}`) : xml
}

/**
 * The shared texts part with the added texts at its end. Places that nobody uses any more, those of the file's own
 * texts in `removed` among them, hold an empty text.
 */
export function writeSharedStrings(
  source: string,
  table: TextTable,
  indices: FileIndices,
  isUsed: (number: number) => boolean,
  removed: ReadonlySet<number>,
): string {
  const added = indices.added()
  const match = /<((?:[\w.-]+:)?)sst\b[^>]*?(\/?)>/.exec(source)
  if (!match) throw new Error('The list of shared texts has no root')
  const [tag, prefix = '', isEmpty] = match
  const items = added
    .map((number) => {
      if (!isUsed(number)) return `<${prefix}si><${prefix}t/></${prefix}si>`
      const runs = table.runsOf(number)
      return `<${prefix}si>${runs ? writeRuns(runs, prefix) : textElement(table.get(number), prefix)}</${prefix}si>`
    })
    .join('')
  const total = indices.own + added.length
  const counted = tag
    .replace(/\sunique[cC]ount="\d*"/, ` uniqueCount="${total}"`)
    .replace(/\scount="(\d*)"/, (_, count: string) => ` count="${Number(count) + added.length}"`)
  const before = source.slice(0, match.index)
  const after = withoutItems(source.slice(match.index + tag.length), prefix, removed, indices.own)
  if (isEmpty) return `${before}${counted.slice(0, -2)}>${items}</${prefix}sst>${after}`
  const end = after.lastIndexOf(`</${prefix}sst`)
  const extensions = after.lastIndexOf(`<${prefix}extLst`)
  const at = extensions > after.lastIndexOf(`</${prefix}si>`) ? extensions : end
  return before + counted + after.slice(0, at) + items + after.slice(at)
}

/** Empties items, which keep their places. `count` is the number of all. */
function withoutItems(text: string, prefix: string, removed: ReadonlySet<number>, count: number): string {
  if (!removed.size) return text
  let number = 0
  const item = new RegExp(`<${prefix}si\\b(?:[^>]*/>|[^>]*>[^]*?</${prefix}si\\s*>)`, 'g')
  const next = text.replace(item, (all) => (removed.has(number++) ? `<${prefix}si><${prefix}t/></${prefix}si>` : all))
  // Another number of items means that some of them are hidden in comments or the like.
  return number === count ? next : text
}
