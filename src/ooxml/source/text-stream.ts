import { assertValidXml10String, decodeXmlEntities, escapeXml10Text, withLineFeeds } from '../xml/characters'
import { type AlternateContentSupport, visibleStreamDescendants } from './alternate-content'
import { parseSourceXmlRanges, type SourceXmlElement } from './elements'
import { assertTextOnly, losesOuterSpace, readXmlTextTokens } from './element-text'
import { resolveXmlSelector, type XmlSelector } from './selector'

/** Which elements below the selected one make up its text. Names match qualified or local names. */
export interface XmlTextStreamNames {
  readonly textElementNames: readonly string[]
  /** Immutable elements and the text that each stands for, such as a tab. */
  readonly atomicElementText?: Readonly<Record<string, string | null>>
  /** Read only the active branch of alternate content; without it all branches are read. */
  readonly alternateContent?: AlternateContentSupport
  /** Property elements, left out with all they hold. */
  readonly propertyElementNames?: readonly string[]
}

export interface XmlTextStreamRange {
  /** Offsets count UTF-16 units of the stream's decoded text. */
  readonly start: number
  readonly end: number
  /** The whole text that the caller believes the stream has. */
  readonly expectedText?: string | null
}

export interface XmlTextStreamReplacement extends XmlTextStreamNames, XmlTextStreamRange {
  readonly value: string
}

/** An element of a stream and the span that its text takes in the whole. */
export interface StreamElement {
  readonly element: SourceXmlElement
  readonly atomic: boolean
  readonly text: string
  readonly start: number
  readonly end: number
}

export function readXmlTextStream(
  text: string,
  elements: readonly SourceXmlElement[],
  root: SourceXmlElement,
  names: XmlTextStreamNames,
): StreamElement[] {
  const stream: StreamElement[] = []
  let start = 0
  const descendants = visibleStreamDescendants(elements, root.index, names.alternateContent, names.propertyElementNames)
  for (const element of descendants) {
    const atomic = !hasName(element, names.textElementNames)
    const atomicText = atomic ? atomicTextOf(element, names) : undefined
    if (atomic && atomicText === undefined) continue
    if (!atomic) assertTextOnly(element)
    const own = atomicText ?? readContent(text.slice(element.startTagEnd, element.endTagStart))
    stream.push({ element, atomic, text: own, start, end: start + own.length })
    start += own.length
  }
  return stream
}

export function hasName(element: SourceXmlElement, names: readonly string[]): boolean {
  return names.includes(element.qName) || names.includes(element.localName)
}

/** The text that an atomic element stands for; undefined for any other element. */
export function atomicTextOf(element: SourceXmlElement, names: XmlTextStreamNames): string | undefined {
  const texts = names.atomicElementText ?? {}
  const name = [element.qName, element.localName].find((candidate) => Object.hasOwn(texts, candidate))
  return name === undefined ? undefined : (texts[name] ?? '')
}

function readContent(content: string): string {
  if (!content.includes('<')) return decodeXmlEntities(withLineFeeds(content))
  return readXmlTextTokens(content)
    .map((token) => token.decoded)
    .join('')
}

export function assertStreamRange(stream: readonly StreamElement[], range: XmlTextStreamRange, use: string): void {
  const { start, end, expectedText } = range
  const whole = stream.map((part) => part.text).join('')
  if (typeof expectedText === 'string' && expectedText !== whole) {
    throw new Error('XML text stream no longer matches the editor source text')
  }
  const valid = Number.isSafeInteger(start) && Number.isSafeInteger(end) && start >= 0 && start <= end
  if (!valid || end > whole.length) throw new Error(`XML text ${use} range is invalid: ${start}-${end}`)
}

/** Replaces a range of the text below the selected element. Emptied text elements stay in place. */
export function replaceXmlTextStream(text: string, selector: XmlSelector, change: XmlTextStreamReplacement): string {
  const { start, end, value } = change
  assertValidXml10String(value, 'XML text-stream replacement value')
  const elements = parseSourceXmlRanges(text)
  const stream = readXmlTextStream(text, elements, resolveXmlSelector(elements, selector), change)
  for (const { element, atomic } of stream) {
    if (!atomic && element.selfClosing) throw new Error(`Editable XML text element is self-closing: ${element.qName}`)
  }
  assertStreamRange(stream, change, 'stream')
  if (!stream.length) {
    if (!value) return text
    throw new Error('XML text stream has no editable text elements')
  }
  const texts = start === end ? insertInto(stream, start, value) : replaceIn(stream, start, end, value)
  const stretches: SourceStretch[] = []
  for (const [part, changed] of texts) if (changed !== part.text) stretches.push(contentStretch(text, part, changed))
  return replaceStretches(text, stretches)
}

/** At a boundary between two elements the text goes to the left one, unless only the right one can take it. */
function insertInto(stream: readonly StreamElement[], at: number, value: string): Map<StreamElement, string> {
  const holder = stream.find((part) => part.start < at && at <= part.end)
  const editable = stream.filter((part) => !part.atomic)
  const target =
    holder && !holder.atomic
      ? holder
      : (editable.findLast((part) => part.end === at) ?? editable.find((part) => part.start === at))
  if (!target) throw new Error('XML text stream insertion has no adjacent editable text element')
  const offset = at - target.start
  return new Map([[target, target.text.slice(0, offset) + value + target.text.slice(offset)]])
}

function replaceIn(
  stream: readonly StreamElement[],
  start: number,
  end: number,
  value: string,
): Map<StreamElement, string> {
  const touched = stream.filter((part) => part.start < end && part.end > start)
  if (!touched.length) throw new Error('XML text stream replacement did not intersect a text element')
  if (touched.some((part) => part.atomic)) {
    throw new Error('XML text stream replacement intersects an immutable inline element')
  }
  return new Map(
    touched.map((part, i) => {
      const before = i === 0 ? part.text.slice(0, start - part.start) + value : ''
      const after = i === touched.length - 1 ? part.text.slice(end - part.start) : ''
      return [part, before + after]
    }),
  )
}

/** Fails when the element holds references that would not be the same after its text was written anew. */
export function assertReadable(text: string, element: SourceXmlElement): void {
  readXmlTextTokens(text.slice(element.startTagEnd, element.endTagStart))
}

/** A stretch of the source and what comes in its place. */
export interface SourceStretch {
  readonly start: number
  readonly end: number
  readonly replacement: string
}

/** New content for a text element; its start tag is rewritten only where it must keep outer blanks from now on. */
function contentStretch(text: string, { element }: StreamElement, value: string): SourceStretch {
  assertReadable(text, element)
  const content = escapeXml10Text(value)
  if (!losesOuterSpace(element, element.namespaceUri, value)) {
    return { start: element.startTagEnd, end: element.endTagStart, replacement: content }
  }
  const start = element.startTagEnd - 1
  return { start, end: element.endTagStart, replacement: ` xml:space="preserve">${content}` }
}

/** The stretches stand in document order and don't overlap. */
export function replaceStretches(text: string, stretches: readonly SourceStretch[]): string {
  if (!stretches.length) return text
  const pieces: string[] = []
  let at = 0
  for (const { start, end, replacement } of stretches) {
    pieces.push(text.slice(at, start), replacement)
    at = end
  }
  return [...pieces, text.slice(at)].join('')
}
