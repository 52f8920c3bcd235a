import { OFFICE_PREFIXES, officeNamespace, scanOfficeXml } from './namespaces'

const WORD_ROOT = /["']http:[^"']*\/wordprocessingml\/(?:2006\/)?main["']/

/** Prefixes of elements that writers begin parts with. */
const OF_ROOTS: ReadonlySet<string | undefined> = new Set(['a', 'c', 'cx', 'dgm', 'dsp', 'p', 'xdr'])

/** Whether a part that begins so is written otherwise than is customary. */
function isOdd(tag: string, name: string): boolean {
  const isQuotedOddly = /=\s*'|\s=/.test(tag)
  if (WORD_ROOT.test(tag)) return isQuotedOddly || !name.startsWith('w:')
  const [, prefix = ''] = /^([^:]*):/.exec(name) ?? []
  const declaration = new RegExp(`\\sxmlns${prefix && `:${prefix}`}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(tag)
  const known = OFFICE_PREFIXES[declaration?.[1] ?? declaration?.[2] ?? '']
  return (isQuotedOddly || known !== prefix) && OF_ROOTS.has(known)
}

/**
 * A part of a text document, a presentation or a drawing under the customary prefixes, for writers that put markup
 * together by its letters. Scripts write others, such as `ns0:p`, or none. Values come in double quotes. The text stays
 * the same where its root element is written so.
 */
export function withCustomaryPrefixes(text: string): string {
  const root = /<([^\s/>!?]+)[^>]*>/.exec(text)
  if (!root || !isOdd(root[0], root[1]!)) return text
  const xml = scanOfficeXml(text)
  /** What the text calls a namespace, and what it is called customarily. */
  const customary = new Map<string, string>()
  const namespaces = new Map<string, string>()
  /** Prefixes of namespaces that nobody knows. */
  const others = new Set<string>()
  const named = (prefix: string, isNeeded: boolean): readonly string[] => {
    const known = customary.get(prefix) ?? (others.has(prefix) ? prefix : undefined)
    if (known !== undefined) return [known]
    // Scripts rename prefixes, but not where an attribute speaks of them.
    const namespace = isNeeded ? officeNamespace(prefix) : undefined
    if (namespace !== undefined) namespaces.set(prefix, namespace)
    return namespace === undefined ? [] : [prefix]
  }
  let out = ''
  let rootEnd = 0
  while (xml.next()) {
    if (xml.kind === 'end') {
      // The end of an empty element has no text of its own.
      if (xml.end > xml.start) out += `</${nameOf(xml.name, xml.writtenName)}>`
      continue
    }
    if (xml.kind !== 'start') {
      out += xml.source
      continue
    }
    out += `<${nameOf(xml.name, xml.writtenName)}`
    for (let at = 0; at < xml.attributeCount; at++) {
      const declaration = /^xmlns(?::(.*))?$/.exec(xml.attributeName(at))
      const known = OFFICE_PREFIXES[xml.attributeValue(at)]
      if (!declaration) continue
      const [, prefix] = declaration
      if (known) namespaces.set(known, xml.attributeValue(at))
      if (prefix === undefined) continue
      if (known) customary.set(prefix, known)
      else others.add(prefix)
    }
    for (let at = 0; at < xml.attributeCount; at++) {
      const name = xml.attributeName(at)
      const value = xml.attributeValue(at)
      // Declared once, at the root.
      if (/^xmlns(?::|$)/.test(name) && OFFICE_PREFIXES[value]) continue
      const written = /^\s*([^\s=]+)/.exec(text.slice(xml.attributeStart(at), xml.attributeValueStart(at)))![1]!
      const raw = text.slice(xml.attributeValueStart(at), xml.attributeValueEnd(at)).replaceAll('"', '&quot;')
      // These name prefixes. Other programs refuse those that nothing declares.
      const isList = name === 'mc:Ignorable' || name === 'mc:MustUnderstand' || name === 'Requires'
      const prefixes = isList ? value.split(/\s+/).flatMap((one) => named(one, name === 'Requires')) : []
      out += ` ${nameOf(name, written)}="${isList ? prefixes.join(' ') : raw}"`
    }
    if (rootEnd === 0) rootEnd = out.length
    out += xml.selfClosing ? '/>' : '>'
  }
  const declarations = Array.from(namespaces, ([prefix, uri]) => ` xmlns:${prefix}="${uri}"`)
  return out.slice(0, rootEnd) + declarations.join('') + out.slice(rootEnd)
}

/** Names of namespaces that nobody knows, or that have no customary prefix, stay as they are. */
const nameOf = (reported: string, written: string): string =>
  reported.startsWith('{') || !reported.includes(':') ? written : reported
