import type { TextRun } from '@/spreadsheet/session/model'
import type { TextTable } from '../../store'
import { writeFontContent } from '../../styles/font'
import { textElement } from '../cell-text'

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

/** The shared texts part around the place of the added texts. */
export interface SharedStringsFrame {
  readonly prefix: string
  /** The root's start tag and what stands before it, when so many texts are added. */
  readonly start: (added: number) => string
  /** The file's own texts. */
  readonly own: string
  readonly end: string
}

/** Places of the file's own texts that nobody uses any more, those in `removed`, hold an empty text. */
export function frameSharedStrings(source: string, own: number, removed: ReadonlySet<number>): SharedStringsFrame {
  const match = /<((?:[\w.-]+:)?)sst\b[^>]*?(\/?)>/.exec(source)
  if (!match) throw new Error('The list of shared texts has no root')
  const [tag, prefix = '', isEmpty] = match
  // Written as UTF-8, whatever the file had.
  const before = source.slice(0, match.index).replace(/\s+encoding=["'](?!utf-8)[^"']*["']/i, '')
  const open = isEmpty ? `${tag.slice(0, -2)}>` : tag
  const start = (added: number) =>
    before +
    open
      .replace(/\sunique[cC]ount="\d*"/, ` uniqueCount="${own + added}"`)
      .replace(/\scount="(\d*)"/, (_, count: string) => ` count="${Number(count) + added}"`)
  const after = withoutItems(source.slice(match.index + tag.length), prefix, removed, own)
  if (isEmpty) return { prefix, start, own: '', end: `</${prefix}sst>${after}` }
  const end = after.lastIndexOf(`</${prefix}sst`)
  const extensions = after.lastIndexOf(`<${prefix}extLst`)
  const at = extensions > after.lastIndexOf(`</${prefix}si>`) ? extensions : end
  return { prefix, start, own: after.slice(0, at), end: after.slice(at) }
}

/** A text as it stands in the list; one that nobody uses any more is empty. */
export function writeSharedString(table: TextTable, number: number, isUsed: boolean, prefix: string): string {
  if (!isUsed) return `<${prefix}si><${prefix}t/></${prefix}si>`
  const runs = table.runsOf(number)
  return `<${prefix}si>${runs ? writeRuns(runs, prefix) : textElement(table.get(number), prefix)}</${prefix}si>`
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
