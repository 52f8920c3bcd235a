import { isOneLetterOff } from '../xml/characters'
import type { ZipEntry } from '../zip/entry'
import { readOtherNames } from '../zip/reader'
import { OpenXmlPackage } from './open-package'
import { relationshipPartPathForSourcePart, resolveInternalRelationshipTarget } from './part-paths'
import { renamed, sourceOf } from './renamed-parts'

/** What every package has; nothing else tells these names. */
const ALWAYS = ['[Content_Types].xml', relationshipPartPathForSourcePart(null)]

/** The entries with right names, and which those are; nothing where all names were right. */
export function rightlyNamed(bytes: Uint8Array, entries: ReadonlyMap<string, ZipEntry>) {
  const names = wrongNames(bytes, entries)
  if (names.size === 0) return undefined
  const all = Array.from(entries.values(), (entry) => {
    const name = names.get(entry.name)
    return name === undefined ? entry : renamed(entry, name)
  })
  return { entries: new Map(all.map((entry) => [entry.name, entry])), names: [...names.values()] }
}

/**
 * Names with a wrong letter in the list of an archive, and the right ones: those that stand before the data, if the
 * package knows a part by them and misses it.
 */
function wrongNames(bytes: Uint8Array, entries: ReadonlyMap<string, ZipEntry>): ReadonlyMap<string, string> {
  const names = new Map<string, string>()
  const file = new OpenXmlPackage(entries)
  const others = [...readOtherNames(bytes)].filter(([, other]) => !file.get(other))
  const known = others.length > 0 ? linkedParts(file) : new Set<string>()
  for (const [name, other] of others) {
    const source = sourceOf(other)
    if (known.has(other) || ALWAYS.includes(other) || (source && file.get(source))) names.set(name, other)
  }
  for (const part of ALWAYS) {
    if (file.get(part) || [...names.values()].includes(part)) continue
    const similar = [...entries.keys()].find((name) => isOneLetterOff(name, part))
    if (similar !== undefined) names.set(similar, part)
  }
  return names
}

/** All that relationships lead to, whether it is there or not. */
function linkedParts(file: OpenXmlPackage): ReadonlySet<string> {
  const parts = new Set<string>()
  for (const list of file.entries.keys()) {
    const source = sourceOf(list)
    if (source === undefined) continue
    for (const { isExternal, target } of file.loadRelationships(source || null)) {
      if (isExternal) continue
      try {
        parts.add(resolveInternalRelationshipTarget(source || null, target))
      } catch {
        // It leads out of the package.
      }
    }
  }
  return parts
}
