import { OFFICE_PREFIXES, scanOfficeXml } from './namespaces'

const WORD_ROOT = /["']http:[^"']*\/wordprocessingml\/(?:2006\/)?main["']/

/**
 * A part of a text document under the customary prefixes, for writers that put markup together by its letters. Scripts
 * write others, such as `ns0:p`. The text stays the same where its root element has the customary one.
 */
export function withCustomaryPrefixes(text: string): string {
  const root = /<([^\s/>!?]+)[^>]*>/.exec(text)
  if (!root || root[1]!.startsWith('w:') || !WORD_ROOT.test(root[0])) return text
  const xml = scanOfficeXml(text)
  /** What the text calls a namespace, and what it is called customarily. */
  const customary = new Map<string, string>()
  const namespaces = new Map<string, string>()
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
      const [, prefix] = /^xmlns(?::(.*))?$/.exec(xml.attributeName(at)) ?? []
      const known = OFFICE_PREFIXES[xml.attributeValue(at)]
      if (prefix === undefined || !known) continue
      customary.set(prefix, known)
      namespaces.set(known, xml.attributeValue(at))
    }
    for (let at = 0; at < xml.attributeCount; at++) {
      const name = xml.attributeName(at)
      const value = xml.attributeValue(at)
      // Declared once, at the root.
      if (/^xmlns(?::|$)/.test(name) && OFFICE_PREFIXES[value]) continue
      const written = /^\s*([^\s=]+)/.exec(text.slice(xml.attributeStart(at), xml.attributeValueStart(at)))![1]!
      const raw = text.slice(xml.attributeValueStart(at) - 1, xml.attributeValueEnd(at) + 1)
      // These name prefixes. Other programs refuse those that nothing declares.
      const isList = name === 'mc:Ignorable' || name === 'mc:MustUnderstand' || name === 'Requires'
      const prefixes = isList ? value.split(/\s+/).flatMap((one) => customary.get(one) ?? []) : []
      out += ` ${nameOf(name, written)}=${isList ? `"${prefixes.join(' ')}"` : raw}`
    }
    if (rootEnd === 0) rootEnd = out.length
    out += xml.selfClosing ? '/>' : '>'
  }
  const declarations = Array.from(namespaces, ([prefix, uri]) => ` xmlns:${prefix}="${uri}"`)
  return out.slice(0, rootEnd) + declarations.join('') + out.slice(rootEnd)
}

/** Names of namespaces that nobody knows come with the namespace itself. */
const nameOf = (reported: string, written: string): string => (reported.startsWith('{') ? written : reported)
