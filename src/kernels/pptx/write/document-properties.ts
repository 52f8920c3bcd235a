import { isEqual } from '@/schema'
import { escapeXml10Text } from '@/ooxml'
import type { PptxDocument } from '@/presentation/model'
import { EditablePart, newElement } from '../xml/editable'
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

const METADATA = 'http://schemas.openxmlformats.org/package/2006/metadata/core-properties'
const EMPTY_CORE = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<cp:coreProperties xmlns:cp="${METADATA}"/>`

/** What people say about a presentation, by the elements that hold it. */
const TOLD = {
  title: 'dc:title',
  subject: 'dc:subject',
  creator: 'dc:creator',
  keywords: 'cp:keywords',
  description: 'dc:description',
  category: 'cp:category',
} as const

function writeTold({ editor }: SaveContext, wanted: Readonly<Record<string, string>>): void {
  const known = editor.relationships(null).find(({ kind }) => kind === 'core-properties')?.partPath
  const part = new EditablePart((known && editor.text(known)) || EMPTY_CORE)
  for (const [field, name] of Object.entries(TOLD)) {
    const { [field]: text } = wanted
    const present = part.root.child(name)
    if (text === undefined) part.root.remove(name)
    else if (present) present.setText(text)
    else part.root.insert(newElement(name, {}, [], text))
  }
  if (known) return editor.write(known, part.write())
  const path = 'docProps/core.xml'
  const contentType = 'application/vnd.openxmlformats-package.core-properties+xml'
  editor.add({ path, contentType, content: part.write() })
  editor.relate(null, METADATA.replace('/metadata/', '/relationships/metadata/'), path)
}

/** Who saved the deck and when, how many slides it has, and what else differs from `before`. */
export function writeDocumentProperties(
  save: SaveContext,
  before: PptxDocument,
  deck: PptxDocument,
  modified: string | undefined,
): void {
  const { editor } = save
  const told = deck.properties?.core
  if (told && !isEqual(before.properties?.core, told)) writeTold(save, told)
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
