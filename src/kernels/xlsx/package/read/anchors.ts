import { decodeXmlEntities } from '@/ooxml'

/** Attributes by which other documents refer to cells. The caller names them; files keep them as they are. */

export type Anchors = Readonly<Record<string, string>>

/** The named attributes in a piece of XML, as written, each after a space. */
export function anchorAttributesIn(source: string, names: readonly string[]): string {
  const tags = names.length ? (source.match(/<[^>]*>/g) ?? []) : []
  return tags.flatMap((tag) => attributesIn(tag).flatMap(([all, name]) => (names.includes(name!) ? all : []))).join('')
}

export function anchorsOf(attributes: string, names: readonly string[]): Anchors | undefined {
  if (!names.length) return undefined
  const found = attributesIn(attributes).flatMap(([, name, double, single]) =>
    names.includes(name!) ? [[name!, decodeXmlEntities(double ?? single ?? '')]] : [],
  )
  return found.length ? Object.fromEntries(found) : undefined
}

const attributesIn = (text: string) => [...text.matchAll(/\s([^\s=<>"']+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g)]
