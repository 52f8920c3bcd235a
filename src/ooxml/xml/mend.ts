/** Whatever a sound document may hold between two texts. */
const TOKEN =
  /<!--[^]*?-->|<!\[CDATA\[[^]*?\]\]>|<\?[^]*?\?>|<\/([^\s<>/=]+)\s*>|<([^\s<>/=!?"']+)((?:\s+[^\s<>/="']+\s*=\s*(?:"[^"<]*"|'[^'<]*'))*)\s*(\/?)>/y
const BROKEN_TAG = /<(\/?)([^\s<>/=!?"']*)([^<>]*)>?/y
const NAME = /^[\p{L}_][\p{L}\p{N}_.-]*(?::[\p{L}_][\p{L}\p{N}_.-]*)?$/u
const ATTRIBUTE = /\s([^\s<>/="']+)\s*=\s*("[^"<]*"|'[^'<]*')/g

// oxlint-disable-next-line no-control-regex -- these are what XML forbids
const FORBIDDEN = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g
const LOOSE_AMPERSAND = /&(?!(?:amp|lt|gt|quot|apos|#\d+|#x[\da-f]+);)/gi

interface MendXmlOptions {
  readonly untilBroken?: boolean
  readonly depths?: ReadonlyMap<string, number> | undefined
}

/**
 * Makes a damaged document well-formed with as much of it as can be read: tags that are broken lose what is broken of
 * them, elements that nothing closes end with those around them. Nothing when there isn't even a root.
 *
 * With `untilBroken` all that follows the first broken tag is left out: it only looks like a document. Elements named in
 * `depths` have that many around them: whatever else is still open ends before them.
 */
export function mendXml(source: string, { untilBroken = false, depths }: MendXmlOptions = {}): string | undefined {
  const open: string[] = []
  let hasRoot = false
  let out = ''
  let at = 0
  const start = (name: string, attributes: string, isEmpty: boolean) => {
    hasRoot = true
    const depth = depths?.get(name) ?? Infinity
    while (open.length > depth) out += `</${open.pop()}>`
    if (!isEmpty) open.push(name)
    out += `<${name}${attributes}${isEmpty ? '/' : ''}>`
  }
  const end = (name: string) => {
    const depth = open.lastIndexOf(name)
    if (depth < 0) return
    while (open.length > depth) out += `</${open.pop()}>`
  }
  while (at < source.length && !(hasRoot && open.length === 0)) {
    const tag = source.indexOf('<', at)
    const text = source.slice(at, tag < 0 ? source.length : tag)
    if (open.length > 0) out += mendText(text)
    if (tag < 0) break
    TOKEN.lastIndex = tag
    const token = TOKEN.exec(source)
    if (token) {
      const [whole, ended, started, attributes = '', slash] = token
      at = tag + whole.length
      const isBroken = ended === undefined ? started !== undefined && !NAME.test(started) : ended !== open.at(-1)
      if (untilBroken && isBroken) break
      if (ended !== undefined) end(ended)
      else if (started !== undefined) {
        if (NAME.test(started)) start(started, mendText(withoutRepeats(attributes)), slash === '/')
      } else if (open.length > 0 || whole.startsWith('<?')) out += whole.replace(FORBIDDEN, '')
      continue
    }
    if (untilBroken) break
    BROKEN_TAG.lastIndex = tag
    const [whole, slash, name, rest] = BROKEN_TAG.exec(source)!
    at = tag + whole.length
    if (!NAME.test(name!)) continue
    if (slash) end(name!)
    else start(name!, mendText(withoutRepeats(rest!)), /\/\s*$/.test(rest!))
  }
  while (open.length > 0) out += `</${open.pop()}>`
  return hasRoot ? out : undefined
}

const mendText = (text: string) => text.replace(FORBIDDEN, '').replace(LOOSE_AMPERSAND, '&amp;')

/** The attributes that are whole and have a name, each once. */
function withoutRepeats(attributes: string): string {
  const names = new Set<string>()
  return Array.from(attributes.matchAll(ATTRIBUTE), ([, name, value]) => {
    if (names.has(name!) || !NAME.test(name!)) return ''
    names.add(name!)
    return ` ${name}=${value}`
  }).join('')
}
