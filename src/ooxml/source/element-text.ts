/*
 * Edits the text of elements that hold no child elements, addressing it by its decoded value. The
 * raw content is cut into gapless tokens, each pairing a raw range with the text it stands for.
 * Decoded offsets are then mapped through these tokens to raw places, and only the stretch between
 * them is rewritten. After an edit the element may also get `xml:space="preserve"`, judged by its
 * whole new text. When the decoded text would stay the same, the input text is returned as it is.
 */
import {
  assertValidXml10String,
  decodeXmlEntities,
  escapeXml10Text,
  isXml10CodePoint,
  withLineFeeds,
} from '../xml/characters'
import { XML_NAMESPACE_URI } from '../xml/scanner'
import { replaceContent, replaceStretch, setXmlAttribute } from './edits'
import { parseSourceXmlRanges, type SourceXmlElement } from './elements'
import { elementPathOf, resolveXmlSelector, type XmlSelector } from './selector'

/** One indivisible piece of an element's content; a comment or a processing instruction stands for no text. */
export interface XmlTextToken {
  /** Offsets from the start of the content. */
  readonly rawStart: number
  readonly rawEnd: number
  /**
   * Also empty for a CDATA section without content, which is then treated as zero-width like a
   * comment.
   */
  readonly decoded: string
}

/** The character that one reference stands for. */
export function decodeXmlReference(reference: string): string | undefined {
  // Accepts the five predefined names and numeric references with a lowercase `x`; `&nbsp;` gives
  // undefined because its meaning would depend on a declaration.
  if (!/^&(?:quot|apos|lt|gt|amp|#[0-9]+|#x[0-9a-fA-F]+);$/.test(reference)) return undefined
  const decoded = decodeXmlEntities(reference)
  return decoded === reference ? undefined : decoded
}

/** The content of a text-only element, piece by piece and without gaps. */
export function readXmlTextTokens(content: string): XmlTextToken[] {
  const tokens: XmlTextToken[] = []
  let rawStart = 0
  // Every token starts where the one before ended, because `add` alone moves `rawStart`. That is
  // what keeps the list free of gaps.
  const add = (rawEnd: number, decoded: string) => {
    tokens.push({ rawStart, rawEnd, decoded })
    rawStart = rawEnd
  }
  const after = (terminator: string, openerLength: number, what: string) => {
    // The search starts behind the opener, so its own characters cannot close it: in `<!-->` the
    // `-->` at index 2 overlaps the opener and does not count.
    const at = content.indexOf(terminator, rawStart + openerLength)
    if (at < 0) throw new Error(`Unterminated ${what} in text element`)
    return at + terminator.length
  }
  // Each round adds one token or throws. A carriage return with its line feed is a single token,
  // two raw characters long and decoded as one `\n`, so no offset can fall between them.
  while (rawStart < content.length) {
    const character = content[rawStart]!
    // The longer openers must be tried before the plain `<`, which stands for a nested tag and is
    // an error.
    if (content.startsWith('<!--', rawStart)) add(after('-->', 4, 'XML comment'), '')
    else if (content.startsWith('<?', rawStart)) add(after('?>', 2, 'processing instruction'), '')
    else if (content.startsWith('<![CDATA[', rawStart)) {
      const end = after(']]>', 9, 'CDATA section')
      // 9 and 3 are the lengths of `<![CDATA[` and `]]>`. The section stays one token, so an
      // offset inside it is later refused rather than splitting it.
      const text = withLineFeeds(content.slice(rawStart + 9, end - 3))
      assertValidXml10String(text, 'XML CDATA text')
      add(end, text)
    } else if (character === '<') throw new Error('XML text splice cannot cross nested markup')
    else if (character === '&') {
      const end = after(';', 1, 'XML entity')
      const reference = content.slice(rawStart, end)
      const decoded = decodeXmlReference(reference)
      if (decoded === undefined) throw new Error(`Unsupported XML entity in text element: ${reference}`)
      add(end, decoded)
    } else if (character === '\r') add(rawStart + (content[rawStart + 1] === '\n' ? 2 : 1), '\n')
    else {
      // Reads a whole code point, so that a surrogate pair becomes one token of length 2 and
      // cannot be cut in half.
      const codePoint = content.codePointAt(rawStart)!
      if (!isXml10CodePoint(codePoint)) throw new Error('Invalid XML 1.0 character in XML text element')
      const text = String.fromCodePoint(codePoint)
      add(rawStart + text.length, text)
    }
  }
  return tokens
}

/** The raw places around the zero-width tokens that stand at a decoded offset. */
export interface DecodedBoundary {
  readonly beforeZeroWidth: number
  readonly afterZeroWidth: number
}

/**
 * Walks the tokens while adding up decoded lengths. For `ab<!--c-->cd` and offset 2, the `b` ends
 * there and sets both places to raw 2; the comment then moves the later place to raw 10. The
 * result is 2 and 10, and the caller picks the side it needs.
 */
export function locateDecodedOffset(tokens: readonly XmlTextToken[], offset: number): DecodedBoundary {
  let position = 0
  let before: number | undefined
  let after = 0
  for (const { rawStart, rawEnd, decoded } of tokens) {
    const end = position + decoded.length
    // Both comparisons are strict, so the edges of a token are valid places and a zero-width token
    // can never contain an offset.
    if (position < offset && offset < end) {
      throw new Error('XML text splice offset falls inside an indivisible lexical token')
    }
    if (!decoded && position === offset) {
      // With several zero-width tokens in a row, the first fixes the near side and each further
      // one pushes the far side on.
      before ??= rawStart
      after = rawEnd
    } else if (before === undefined && (position === offset || end === offset)) {
      before = after = position === offset ? rawStart : rawEnd
    }
    position = end
  }
  if (offset > position) throw new Error('XML text splice offset is outside the decoded text')
  // Content without tokens leaves both places at 0, the only offset it has.
  return { beforeZeroWidth: before ?? 0, afterZeroWidth: after }
}

export function assertTextOnly(element: SourceXmlElement): void {
  if (element.children.length) throw new Error(`XML element must hold text only: ${element.qName}`)
}

/** Replaces the decoded text of a text-only element. */
export function setXmlElementText(text: string, selector: XmlSelector, value: string): string {
  assertValidXml10String(value, 'XML element text')
  const elements = parseSourceXmlRanges(text)
  const element = resolveXmlSelector(elements, selector)
  assertTextOnly(element)
  const tokens = readXmlTextTokens(text.slice(element.startTagEnd, element.endTagStart))
  // Compares decoded text, so a value that is merely written differently is left alone.
  if (decodedText(tokens) === value) return text
  return keepOuterSpace(replaceContent(text, element, escapeXml10Text(value)), elements, element, value)
}

export interface XmlTextSplice {
  /** Offsets count UTF-16 units of the decoded text. */
  readonly start: number
  /**
   * Exclusive; equal to `start` for a pure insertion.
   */
  readonly end: number
  readonly value: string
  /** The whole decoded text that the element must still have. */
  readonly expectedText?: string | null
}

/** Replaces a range of a text-only element's decoded text. Whatever is written around the range stays as it is. */
export function spliceXmlElementText(text: string, selector: XmlSelector, splice: XmlTextSplice): string {
  const { start, end, value, expectedText } = splice
  assertValidXml10String(value, 'XML text splice value')
  if (!Number.isSafeInteger(start) || !Number.isSafeInteger(end) || start < 0 || end < start) {
    throw new Error('Invalid decoded XML text splice range')
  }
  const elements = parseSourceXmlRanges(text)
  const element = resolveXmlSelector(elements, selector)
  assertTextOnly(element)
  const tokens = readXmlTextTokens(text.slice(element.startTagEnd, element.endTagStart))
  const decoded = decodedText(tokens)
  // Undefined skips the comparison, whereas null is compared and never matches.
  if (expectedText !== undefined && expectedText !== decoded) {
    throw new Error('XML text splice expected value does not match')
  }
  // Checking the end is enough, since `start` is known not to exceed it.
  if (end > decoded.length) throw new Error('XML text splice range is outside the decoded text')
  // Both offsets are located before the test for an equal value, so one inside a token fails even
  // if nothing would change.
  const from = locateDecodedOffset(tokens, start)
  const to = locateDecodedOffset(tokens, end)
  if (decoded.slice(start, end) === value) return text
  assertNoMarkupInside(tokens, start, end)
  const result = decoded.slice(0, start) + value + decoded.slice(end)
  // A self-closing element has no content to splice into, so it is opened up. Its decoded text was
  // empty, which makes the value its whole new text.
  if (element.selfClosing)
    return keepOuterSpace(replaceContent(text, element, escapeXml10Text(value)), elements, element, result)
  const rawStart = from.afterZeroWidth
  // A range shrinks away from the markup at both of its ends. In `ab<!--c-->cd`, 0 to 2 gives raw
  // 0 to 2, and 2 to 4 gives raw 10 to 12. An insertion must use one place twice, as the near side
  // would lie before `rawStart`.
  const rawEnd = start === end ? rawStart : to.beforeZeroWidth
  if (rawStart > rawEnd) throw new Error('XML text splice range crosses ambiguous lexical markup')
  const contentStart = element.startTagEnd
  const spliced = replaceStretch(text, contentStart + rawStart, contentStart + rawEnd, escapeXml10Text(value))
  // The whole result is passed, not just the value: removing `b` from `a b` inserts nothing, yet
  // leaves a blank at the end.
  return keepOuterSpace(spliced, elements, element, result)
}

function assertNoMarkupInside(tokens: readonly XmlTextToken[], start: number, end: number): void {
  let position = 0
  for (const { decoded } of tokens) {
    // Markup exactly at either end of the range is allowed, because it is not removed.
    if (!decoded && start < position && position < end) {
      throw new Error('XML text splice cannot remove text around interstitial lexical markup')
    }
    position += decoded.length
  }
}

function decodedText(tokens: readonly XmlTextToken[]): string {
  return tokens.map((token) => token.decoded).join('')
}

/**
 * Each of the three vocabularies appears under its transitional and its strict URI, so files of
 * either form are handled.
 */
const spaceTrimmingNamespaces = new Set([
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  'http://purl.oclc.org/ooxml/wordprocessingml/main',
  'http://schemas.openxmlformats.org/spreadsheetml/2006/main',
  'http://purl.oclc.org/ooxml/spreadsheetml/main',
  'http://schemas.openxmlformats.org/officeDocument/2006/math',
  'http://purl.oclc.org/ooxml/officeDocument/math',
])

/**
 * Whether readers would drop blanks at the ends of this text. Word and spreadsheet texts need `xml:space="preserve"`
 * for them; others, such as those of drawings, may not have that attribute.
 */
export function losesOuterSpace(element: SourceXmlElement, namespaceUri: string | null, value: string): boolean {
  // All four conditions must hold: `a ` in a word-processing `t` qualifies, but not in a drawing
  // `t`, nor where the attribute already says `preserve`. An element without a namespace is looked
  // up as an empty string, which is not in the set.
  return (
    /^\s|\s$/.test(value) &&
    /^(?:t|delText|instrText|delInstrText)$/.test(element.localName) &&
    spaceTrimmingNamespaces.has(namespaceUri ?? '') &&
    !element.attributes.some((attribute) => attribute.qName === 'xml:space' && attribute.value === 'preserve')
  )
}

/**
 * An expanded name, so that an existing `xml:space` with another value is found and overwritten
 * instead of being written twice.
 */
const space = { namespaceUri: XML_NAMESPACE_URI, localName: 'space' }

/** Marks the element, as it stood before the text was edited, to keep the blanks at the ends of its new value. */
function keepOuterSpace(
  edited: string,
  elements: readonly SourceXmlElement[],
  element: SourceXmlElement,
  value: string,
): string {
  if (!losesOuterSpace(element, element.namespaceUri, value)) return edited
  // The path comes from the elements parsed before the edit. It still fits the edited text,
  // because escaped text adds or removes no elements.
  const selector = { name: element.qName, elementPath: elementPathOf(elements, element) }
  return setXmlAttribute(edited, selector, space, 'preserve')
}
