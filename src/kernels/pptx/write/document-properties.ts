import { escapeXml10Text } from '@/ooxml'
import type { PptxDocument } from '@/presentation/model'
import type { SaveContext } from './part-writer'

/** Puts a text into an element of a small part, in the spelling that the part has. */
function withText(part: string, name: string, text: string, attributes = ''): string {
  const element = new RegExp(`(<((?:[\\w.-]+:)?${name})\\b[^>]*?)(?:/>|>[\\s\\S]*?</\\2>)`)
  if (element.test(part))
    return part.replace(element, (_, start: string, tag: string) => `${start.trimEnd()}>${text}</${tag}>`)
  if (!attributes) return part
  return part.replace(
    /<\/(?:[\w.-]+:)?coreProperties>\s*$/,
    (end) => `<${attributes}>${text}</${attributes.split(' ')[0]}>${end}`,
  )
}

/** Who saved the deck and when, and how many slides it has. */
export function writeDocumentProperties(
  { editor }: SaveContext,
  deck: PptxDocument,
  modified: string | undefined,
): void {
  const core = editor.relationships(null).find(({ kind }) => kind === 'core-properties')?.partPath
  if (core && modified !== undefined) {
    const text = editor.text(core)!
    const time = escapeXml10Text(modified.replace(/\.\d+Z$/, 'Z'))
    const next = withText(text, 'modified', time, 'dcterms:modified xsi:type="dcterms:W3CDTF"')
    if (next !== text && /xmlns:dcterms/.test(next)) editor.write(core, next)
  }
  const extended = editor
    .relationships(null)
    .find(({ kind }) => kind === 'extended-properties' || kind === 'extendedProperties')?.partPath
  if (!extended) return
  const text = editor.text(extended)!
  const counts = {
    Slides: deck.slides.length,
    HiddenSlides: deck.slides.filter(({ hidden }) => hidden).length,
    Notes: deck.slides.filter(({ notes }) => notes !== undefined).length,
  }
  let next = text
  for (const [name, count] of Object.entries(counts)) next = withText(next, name, String(count))
  // The list of titles would have to be the deck's own; without it nobody is misled.
  if (next !== text) {
    next = next
      .replace(/<((?:[\w.-]+:)?TitlesOfParts)\b[\s\S]*?<\/\1>/, '')
      .replace(/<((?:[\w.-]+:)?HeadingPairs)\b[\s\S]*?<\/\1>/, '')
    editor.write(extended, next)
  }
}
