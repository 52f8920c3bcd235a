/*
 * Reads two things from the font table of the main part. One is a rough kind for each font, for
 * choosing a substitute; the other is the list of font files embedded in the package. Both return
 * quietly without a font table, as undefined or as an empty list.
 */
import type { OpenXmlPackage } from '@/ooxml'
import type { WordDocument } from '@/word/model'
import type { EmbeddedFontRecord } from '@/word/session/model'
import { childrenNamed, parseElement, valueOf } from '../xml/element'

const FACES = {
  'w:embedRegular': 'regular',
  'w:embedBold': 'bold',
  'w:embedItalic': 'italic',
  'w:embedBoldItalic': 'boldItalic',
} as const

/**
 * Families without an entry, such as "script" or "decorative", give no kind, and the font is left
 * out.
 */
const KINDS: Readonly<Record<string, 'serif' | 'sans' | 'mono'>> = { roman: 'serif', swiss: 'sans', modern: 'mono' }

/** What the document tells of the looks of its fonts, for those that nobody has. */
export function readFontKinds(file: OpenXmlPackage): WordDocument['__fontKinds'] {
  const path = file.relatedPart(file.mainPart ?? null, 'fontTable')
  const source = path && file.load(path)
  if (!source) return undefined
  const found = childrenNamed(parseElement(source), 'w:font').flatMap((font) => {
    const kind = KINDS[valueOf(font, 'w:family') ?? '']
    const name = font.attributes['w:name']
    // Fixed letters are those of typewriters; East Asian ones are called "modern" for other reasons.
    const isSure = kind !== 'mono' || valueOf(font, 'w:pitch') === 'fixed'
    return name && kind && isSure ? [[name, kind] as const] : []
  })
  // Where a name occurs twice, the later entry wins.
  return found.length > 0 ? Object.fromEntries(found) : undefined
}

/** The fonts that the document brings along. */
export function readEmbeddedFonts(file: OpenXmlPackage): EmbeddedFontRecord[] {
  const path = file.relatedPart(file.mainPart ?? null, 'fontTable')
  const source = path && file.load(path)
  if (!source) return []
  // Ids in the font table are resolved by the table's own relationships, not by those of the main
  // part.
  const parts = new Map(file.loadRelationships(path).map((one) => [one.id, one.partPath]))
  return childrenNamed(parseElement(source), 'w:font').flatMap((font) => {
    const embedFontRefs = font.children.flatMap(({ name, attributes }) => {
      // Children that are no embedded face have no type here and are dropped below, as are faces
      // whose id leads to no part.
      const type = FACES[name as keyof typeof FACES]
      const { 'r:id': id = '', 'w:fontKey': key } = attributes
      const partPath = parts.get(id)
      return type && partPath ? [{ type, id, ...(key !== undefined && { key }), partPath }] : []
    })
    if (embedFontRefs.length === 0) return []
    // Alternate names stand in one attribute, divided by commas or semicolons: "A;B" gives two
    // names.
    const alternateNames = valueOf(font, 'w:altName')?.split(/[,;]/)
    return [{ name: font.attributes['w:name'] ?? '', ...(alternateNames && { alternateNames }), embedFontRefs }]
  })
}
