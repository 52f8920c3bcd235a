import { decodeXmlEntities } from '@/ooxml'

/** An element of a book's own files, without its prefix. */
export interface MarkupElement {
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly MarkupElement[]
  /** All text inside, with white space run together. */
  readonly text: string
}

interface OpenElement {
  readonly name: string
  readonly attributes: Record<string, string>
  readonly children: MarkupElement[]
  text: string
}

const localName = (name: string): string => name.slice(name.lastIndexOf(':') + 1).toLowerCase()
const tokens =
  /<!--[\s\S]*?-->|<!\[CDATA\[([\s\S]*?)\]\]>|<[!?][^>]*>|<(\/?)([a-z_][\w:.-]*)((?:"[^"]*"|'[^']*'|[^"'>])*)>/gi
const attributePairs = /([a-z_][\w:.-]*)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/gi
const maxDepth = 512

/**
 * Reads markup that others have written carelessly: unknown entities, bare ampersands, missing prefixes and ends that
 * match nothing do no harm. Attributes keep their prefixes, in lower case.
 */
export function readMarkup(source: string): MarkupElement {
  const root: OpenElement = { name: '', attributes: {}, children: [], text: '' }
  const open = [root]
  const addText = (raw: string, isLiteral = false) => {
    const text = isLiteral ? raw : decodeXmlEntities(raw)
    for (const element of open) element.text += text
  }
  const close = () => {
    const { name, attributes, children, text } = open.pop()!
    open.at(-1)!.children.push({ name, attributes, children, text: text.replace(/\s+/g, ' ').trim() })
  }
  let end = 0
  for (const match of source.matchAll(tokens)) {
    if (match.index > end) addText(source.slice(end, match.index))
    end = match.index + match[0].length
    const [, literal, slash, tag, rest = ''] = match
    if (literal !== undefined) addText(literal, true)
    if (!tag) continue
    const name = localName(tag)
    if (slash) {
      const index = open.findLastIndex((element) => element.name === name)
      if (index > 0) while (open.length > index) close()
      continue
    }
    const attributes = Object.fromEntries(
      [...rest.matchAll(attributePairs)].map(([, key, double, single, bare]): [string, string] => [
        key!.toLowerCase(),
        decodeXmlEntities(double ?? single ?? bare ?? ''),
      ]),
    )
    open.push({ name, attributes, children: [], text: '' })
    if (rest.endsWith('/') || open.length > maxDepth) close()
  }
  addText(source.slice(end))
  while (open.length > 1) close()
  return { ...root, text: root.text.trim() }
}

/** Every element of that name below another, in the order of the file. */
export function findAll(element: MarkupElement, name: string): MarkupElement[] {
  return element.children.flatMap((child) => [...(child.name === name ? [child] : []), ...findAll(child, name)])
}

export const findFirst = (element: MarkupElement, name: string): MarkupElement | undefined => findAll(element, name)[0]

/** A reference as the path of an entry and the place in it; nothing for an address outside the book. */
export function resolveEntry(
  reference: string,
  basePath: string,
): { readonly path: string; readonly fragment?: string } | undefined {
  if (/^[a-z][a-z\d+.-]*:/i.test(reference)) return undefined
  const hash = reference.indexOf('#')
  const target = (hash < 0 ? reference : reference.slice(0, hash)).replace(/\?.*$/, '')
  const fragment = hash < 0 ? '' : decodeSafely(reference.slice(hash + 1))
  const place = fragment ? { fragment } : {}
  if (!target) return { path: basePath, ...place }
  const segments = target.startsWith('/') ? [] : basePath.split('/').slice(0, -1)
  for (const segment of decodeSafely(target).split('/')) {
    if (segment === '..') segments.pop()
    else if (segment !== '.' && segment !== '') segments.push(segment)
  }
  return { path: segments.join('/'), ...place }
}

function decodeSafely(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
