/** Whether XML 1.0 allows the code point in a document. */
export function isXml10CodePoint(codePoint: number): boolean {
  return (
    (codePoint >= 0x20 && codePoint <= 0xd7ff) ||
    codePoint === 0x9 ||
    codePoint === 0xa ||
    codePoint === 0xd ||
    (codePoint >= 0xe000 && codePoint <= 0xfffd) ||
    (codePoint >= 0x10000 && codePoint <= 0x10ffff)
  )
}

// With the `u` flag an unpaired surrogate is a code point of its own, and so is found by the class.
const forbidden = /[^\t\n\r\u{20}-\u{d7ff}\u{e000}-\u{fffd}\u{10000}-\u{10ffff}]/u
const allForbidden = new RegExp(forbidden.source, 'gu')

/** False for control characters, unpaired surrogates and the two non-characters U+FFFE and U+FFFF. */
export function isValidXml10String(text: string): boolean {
  return !forbidden.test(text)
}

/** The text as an XML document can hold it. Texts copied from PDF files often have characters that none can. */
export function withoutForbiddenCharacters(text: string): string {
  return isValidXml10String(text) ? text : text.replace(allForbidden, '')
}

/** Fails when the text can't stand in an XML document; the label says in the message what was checked. */
export function assertValidXml10String(text: string, label = 'XML value'): void {
  if (!isValidXml10String(text)) throw new Error(`${label} contains a character forbidden by XML 1.0`)
}

const attributeEscapes: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '\t': '&#x9;',
  '\n': '&#xA;',
  '\r': '&#xD;',
  '"': '&quot;',
  "'": '&apos;',
}

/**
 * The value as it stands between the given quotes. White space is written as references, or readers would turn it
 * into blanks; the other quote character stays as it is.
 */
export function escapeXml10Attribute(value: string, quote: '"' | "'" = '"'): string {
  assertValidXml10String(value, 'XML attribute value')
  // Most values need nothing, and looking is much cheaper than replacing nothing.
  if (!/[&<>\t\n\r"']/.test(value)) return value
  return value.replace(quote === '"' ? /[&<>\t\n\r"]/g : /[&<>\t\n\r']/g, (character) => attributeEscapes[character]!)
}

/**
 * The value in double quotes, without characters that XML forbids: for names, descriptions and addresses that people
 * give, as a single such character would keep the whole document from being saved.
 */
export function attributeText(value: string | number): string {
  return escapeXml10Attribute(withoutForbiddenCharacters(String(value)))
}

const textEscapes: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '\r': '&#xD;' }

/**
 * The text as element content. Characters that XML forbids are left out: a single one would make the whole document
 * unreadable. Who must not lose any asks `assertValidXml10String` first.
 */
export function escapeXml10Text(text: string): string {
  const allowed = withoutForbiddenCharacters(text)
  return /[&<>\r]/.test(allowed) ? allowed.replace(/[&<>\r]/g, (character) => textEscapes[character]!) : allowed
}

/** The text for HTML, between tags or in double quotes. */
export function escapeHtml(text: string): string {
  return /[&<>"]/.test(text) ? text.replace(/[&<>"]/g, (character) => attributeEscapes[character]!) : text
}

const namedReferences: Record<string, string> = { quot: '"', apos: "'", lt: '<', gt: '>', amp: '&' }

/**
 * Replaces the five predefined references and character references. Anything else (entities of a document type,
 * references to forbidden characters, a lone ampersand) stays as written.
 */
export function decodeXmlEntities(raw: string): string {
  if (!raw.includes('&')) return raw
  return raw.replace(/&(?:(quot|apos|lt|gt|amp)|#([0-9]+)|#x([0-9a-fA-F]+));/g, (reference, name, decimal, hex) => {
    if (name) return namedReferences[name]!
    const codePoint = decimal ? Number.parseInt(decimal, 10) : Number.parseInt(hex, 16)
    return isXml10CodePoint(codePoint) ? String.fromCodePoint(codePoint) : reference
  })
}

/** Line ends as an XML reader gives them: each a single line feed. */
export function withLineFeeds(text: string): string {
  return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
}

/** Whether two texts are as long and differ in a single letter, as a wrong bit leaves them. */
export function isOneLetterOff(one: string, other: string): boolean {
  if (one.length !== other.length) return false
  let differences = 0
  for (let at = 0; at < one.length && differences < 2; at++) if (one[at] !== other[at]) differences++
  return differences === 1
}
