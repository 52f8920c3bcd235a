import { EditablePart, newEditableElement, type OpenXmlPackage, readXmlElement, XmlScanner } from '@/ooxml'
import type { ContentControlBinding } from '@/word/model'

/** Where the value of a bound control stands in the package. */

const PROPERTY_PARTS: Readonly<Record<string, readonly string[]>> = {
  '{6C3C8BC8-F283-45AE-878A-BAB7291924A1}': ['core-properties', 'coreProperties'],
  '{6668398D-A668-4E3E-A5EB-62B293D839F1}': ['extended-properties', 'extendedProperties'],
}

interface Step {
  /** Empty for names without one. */
  readonly namespace: string
  readonly localName: string
  readonly isAttribute: boolean
  /** From 1. */
  readonly place: number
}

/** The path from the root element of a part; nothing for expressions that say more than that. */
export function stepsOf({ xpath = '', prefixMappings = '' }: ContentControlBinding): Step[] | undefined {
  const namespaces = new Map(
    [...prefixMappings.matchAll(/xmlns:([\w.-]+)\s*=\s*(["'])(.*?)\2/g)].map(([, prefix, , uri]) => [prefix!, uri!]),
  )
  const steps: Step[] = []
  for (const step of xpath
    .replace(/^\//, '')
    .replace(/\/text\(\)(\[1\])?$/, '')
    .split('/')) {
    const [, at, prefix, localName, place = '1'] = /^(@)?(?:([\w.-]+):)?([\w.-]+)(?:\[(\d+)\])?$/.exec(step) ?? []
    const namespace = prefix === undefined ? '' : namespaces.get(prefix)
    if (localName === undefined || namespace === undefined) return undefined
    steps.push({ namespace, localName, isAttribute: at !== undefined, place: Number(place) })
  }
  return steps
}

/** The prefixes of these namespaces: the part's own, or others that it doesn't have. What has no namespace has none. */
function prefixesFor(xml: string, steps: readonly Step[]): Readonly<Record<string, string>> {
  const declared = new Map(
    [...xml.matchAll(/\sxmlns:([\w.-]+)\s*=\s*(["'])(.*?)\2/g)].map(([, one, , uri]) => [uri!, one!]),
  )
  const used = new Set(steps.map(({ namespace }) => namespace).filter(Boolean))
  return { none: '', ...Object.fromEntries([...used].map((uri, index) => [uri, declared.get(uri) ?? `bound${index}`])) }
}

/** The part with another value at the end of a path. What holds no plain text there stays as it is. */
export function withValue(xml: string, steps: readonly Step[], valueFor: (before: string) => string): string {
  const prefixes = prefixesFor(xml, steps)
  const scanner = new XmlScanner(xml, { prefixes })
  while (scanner.next() && scanner.kind !== 'start');
  const part = new EditablePart(xml, readXmlElement(scanner))
  let at = part.root
  for (const [index, { namespace, localName, isAttribute, place }] of steps.entries()) {
    const isLast = index === steps.length - 1
    const prefix = prefixes[namespace]
    const name = prefix ? `${prefix}:${localName}` : localName
    if (index === 0) {
      if (at.name !== name) return xml
      continue
    }
    if (isAttribute) {
      const { [name]: before } = at.attributes
      if (!isLast || before === undefined) return xml
      at.set(name, valueFor(before))
      return part.write()
    }
    const matches = at.all(name)
    const found = matches[place - 1]
    if (found) {
      at = found
      continue
    }
    if (!isLast || matches.length !== place - 1) return xml
    const isDeclared = !prefix || at.name.startsWith(`${prefix}:`) || xml.includes(`xmlns:${prefix}`)
    at.insert(newEditableElement(name, isDeclared ? {} : { [`xmlns:${prefix}`]: namespace }, [], valueFor('')))
    return part.write()
  }
  // Text with formats is kept as a whole document in there.
  if (at.children.length > 0 || /^\s*</.test(at.text)) return xml
  at.setText(valueFor(at.text))
  return part.write()
}

/** The part that a binding leads to. */
export function storeOf(file: OpenXmlPackage, storeItemId: string | undefined, root: Step): string | undefined {
  const id = storeItemId?.toUpperCase()
  for (const kind of PROPERTY_PARTS[id ?? ''] ?? []) {
    const path = file.relatedPart(null, kind)
    if (path) return path
  }
  const parts = file
    .loadRelationships(file.mainPart!)
    .flatMap(({ kind, partPath }) => (kind === 'customXml' && partPath ? [partPath] : []))
  const isNamed = (path: string) => {
    const properties = file.relatedPart(path, 'customXmlProps')
    return (
      id !== undefined &&
      file
        .load(properties ?? '')
        ?.toUpperCase()
        .includes(`"${id}"`)
    )
  }
  const hasRoot = (path: string) => {
    const xml = new XmlScanner(file.load(path) ?? '')
    while (xml.next() && xml.kind !== 'start');
    return xml.localName === root.localName && (xml.namespace ?? '') === root.namespace
  }
  // Some programs leave the number out, or change it.
  return parts.find(isNamed) ?? parts.find(hasRoot)
}
