/*
 * Reads the tag and custom data references that hang on a slide part, resolving them through the
 * part's relationships. Tag parts are loaded and parsed, and can then be merged into one record in
 * which a later part wins over an earlier one; custom data is only pointed at, not loaded.
 */
import type { OpenXmlPackage } from '@/ooxml'
import type { PptxCustomXmlPart, PptxTagPart } from '@/presentation/model'
import { childrenNamed, defined, parseElement, type XmlElement } from '../xml/element'
import type { SourcePart } from './source-part'

/** The parts with names and values that other programs hang on slides. */
export function tagPartsOf(
  file: OpenXmlPackage,
  part: SourcePart,
  list: XmlElement | undefined,
): readonly PptxTagPart[] | undefined {
  const parts = childrenNamed(list, 'p:tags').map(({ attributes }): PptxTagPart => {
    const relId = attributes['r:id'] ?? ''
    const target = part.relationships.get(relId)?.partPath
    const source = target === undefined ? undefined : file.load(target)
    // A reference that leads nowhere stays in the list and is marked, so the caller still learns
    // of it.
    if (source === undefined) return defined({ relId, target, partMissing: true })
    // When a name occurs twice in a part, the later value stays.
    const tags = childrenNamed(parseElement(source), 'p:tag').map((tag) => [tag.attributes.name, tag.attributes.val])
    return { relId, target: target!, tags: Object.fromEntries(tags) as Record<string, string> }
  })
  return parts.length > 0 ? parts : undefined
}

/** The values of all parts together, as a slide's record has them. */
export const mergedTags = (parts: readonly PptxTagPart[] | undefined): Readonly<Record<string, string>> | undefined =>
  parts && (Object.assign({}, ...parts.map(({ tags }) => tags)) as Record<string, string>)

export function customXmlOf(part: SourcePart, list: XmlElement | undefined): readonly PptxCustomXmlPart[] | undefined {
  const parts = childrenNamed(list, 'p:custData').map(({ attributes }): PptxCustomXmlPart => {
    const relId = attributes['r:id'] ?? ''
    const relationship = part.relationships.get(relId)
    // Where no part path is known, the target stands as the relationship has it.
    return defined({
      relId,
      target: relationship?.partPath ?? relationship?.target,
      targetMode: relationship?.isExternal ? 'External' : undefined,
    })
  })
  return parts.length > 0 ? parts : undefined
}
