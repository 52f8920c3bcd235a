import { decodeXmlEntities, escapeXml10Attribute } from '../xml/characters'
import { decodeXmlBytes, encodeXmlTextLike } from '../xml/encoding'
import { createZipEntry, encodedName, ZipEntry } from '../zip/entry'
import { writeZip } from '../zip/writer'
import { OpenXmlPackage } from './open-package'
import {
  relationshipPartPathForSourcePart,
  relationshipTargetForPart,
  resolveInternalRelationshipTarget,
  sourcePartPathForRelationshipPart,
} from './part-paths'

const NOTHING = new Uint8Array(0)

/** The part whose relationships these are, null for the package. Archives may have folders and files that are no parts. */
export const sourceOf = (name: string) =>
  /(?:^|\/)_rels\/[^/\\]*\.rels$/i.test(name) ? sourcePartPathForRelationshipPart(name) : undefined

/**
 * The same package with other names for some of its parts: `names` has the new ones by those that the package lists.
 * Parts may change names with one another. Everything that leads to them follows.
 */
export function withRenamedParts(bytes: Uint8Array, names: ReadonlyMap<string, string>): Uint8Array {
  const file = new OpenXmlPackage(bytes)
  const nameNow = (name: string): string => {
    const source = sourceOf(name)
    const moved = names.get(source ?? name)
    if (moved === undefined) return name
    return source ? relationshipPartPathForSourcePart(moved) : moved
  }
  /** What an address in a list stands for, when that has another name now, or is seen from elsewhere. */
  const moved = (source: string | null, target: string): string | undefined => {
    try {
      const part = file.get(resolveInternalRelationshipTarget(source, target))
      return part && (names.get(part.name) ?? (names.has(source ?? '') ? part.name : undefined))
    } catch {
      // It leads out of the package.
      return undefined
    }
  }
  const readdress = (text: string, attribute: string, next: (target: string) => string | undefined) =>
    text.replaceAll(new RegExp(`(\\s${attribute}\\s*=\\s*)(["'])([^"']*)\\2`, 'g'), (whole, head, quote, target) => {
      const address = next(decodeXmlEntities(target))
      return address === undefined ? whole : `${head}${quote}${escapeXml10Attribute(address)}${quote}`
    })
  const entries = Array.from(file.entries.values(), (entry) => {
    const { name } = entry
    const source = sourceOf(name)
    const isTypes = name === '[Content_Types].xml'
    if (source !== undefined || isTypes) {
      const now = source ? nameNow(source) : null
      const content = entry.bytes()
      const text = decodeXmlBytes(content)
      const next = isTypes
        ? readdress(text, 'PartName', (part) => {
            const path = moved(null, part)
            return path && `/${path}`
          })
        : text.replaceAll(/<(?:[\w.-]+:)?Relationship\b[^>]*>/g, (element) => {
            if (/\sTargetMode\s*=\s*["']External/.test(element)) return element
            return readdress(element, 'Target', (target) => {
              const path = moved(source ?? null, target)
              return path && relationshipTargetForPart(now, path)
            })
          })
      if (next !== text) {
        return createZipEntry(nameNow(name), encodeXmlTextLike(next, content), { modified: entry.modified })
      }
    }
    return nameNow(name) === name ? entry : renamed(entry, nameNow(name))
  })
  return writeZip(entries)
}

/** Its data stays packed. What archives say beside a name may be the name once more. */
export function renamed(entry: ZipEntry, name: string): ZipEntry {
  const data = () => {
    const { extra: _, ...packed } = entry.pack()
    return packed
  }
  const header = { ...entry.header, nameBytes: encodedName(name).nameBytes, extra: NOTHING }
  return new ZipEntry(name, entry.size, data, header)
}
