import type { OpenXmlPackage } from '@/ooxml'
import type { EmbeddedFontRecord } from '@/word/session/model'
import { childrenNamed, parseElement, valueOf } from '../xml/element'

const FACES = {
  'w:embedRegular': 'regular',
  'w:embedBold': 'bold',
  'w:embedItalic': 'italic',
  'w:embedBoldItalic': 'boldItalic',
} as const

/** The fonts that the document brings along. */
export function readEmbeddedFonts(file: OpenXmlPackage): EmbeddedFontRecord[] {
  const path = file.relatedPart(file.mainPart ?? null, 'fontTable')
  const source = path && file.load(path)
  if (!source) return []
  const parts = new Map(file.loadRelationships(path).map((one) => [one.id, one.partPath]))
  return childrenNamed(parseElement(source), 'w:font').flatMap((font) => {
    const embedFontRefs = font.children.flatMap(({ name, attributes }) => {
      const type = FACES[name as keyof typeof FACES]
      const { 'r:id': id = '', 'w:fontKey': key } = attributes
      const partPath = parts.get(id)
      return type && partPath ? [{ type, id, ...(key !== undefined && { key }), partPath }] : []
    })
    if (embedFontRefs.length === 0) return []
    const alternateNames = valueOf(font, 'w:altName')?.split(/[,;]/)
    return [{ name: font.attributes['w:name'] ?? '', ...(alternateNames && { alternateNames }), embedFontRefs }]
  })
}
