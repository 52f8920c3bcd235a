/*
 * Sets or removes properties on the runs that carry a range of an element's decoded text. The
 * stream's elements are grouped by their enclosing run, and each run that the range touches yields
 * one replacement: a fully covered run just gets its properties changed, a partly covered one is
 * split, and the split uses the same property change for its middle part. The replacements all
 * refer to offsets in the text as first parsed, so they are collected and applied together at the
 * end. The functions that work on one run take its source alone and parse it again, so element
 * indexes and paths in them count from the run.
 */
import { escapeXml10Text } from '../xml/characters'
import { upsertXmlElementChild, upsertXmlElementChildOrdered } from './edits'
import { losesOuterSpace } from './element-text'
import {
  matchesXmlName,
  type NamespaceBindings,
  parseSourceXmlRanges,
  resolveNamespacePrefix,
  type SourceXmlElement,
} from './elements'
import { ancestorsOf, descendantsOf, resolveXmlSelector, type XmlSelector } from './selector'
import {
  assertReadable,
  assertStreamRange,
  atomicTextOf,
  hasName,
  readXmlTextStream,
  replaceStretches,
  type SourceStretch,
  type StreamElement,
  type XmlTextStreamNames,
  type XmlTextStreamRange,
} from './text-stream'

export interface XmlRunFormat {
  /** The element that holds a run's properties, as it is written when a run has none yet. */
  readonly propertyContainerName: string
  /** Property element name to the fragment that sets it, or null to remove it. */
  readonly properties: Readonly<Record<string, string | null>>
  /** The names of property elements in the order that the schema asks for. */
  readonly propertyOrder?: readonly string[]
}

export interface XmlTextStreamFormat extends XmlTextStreamNames, XmlTextStreamRange, XmlRunFormat {
  readonly runElementNames: readonly string[]
}

/** Applies the properties to the runs that carry a range of the text; a run that lies partly in it is split. */
export function formatXmlTextStream(text: string, selector: XmlSelector, format: XmlTextStreamFormat): string {
  const { start, end } = format
  // An empty or reversed range returns before anything is parsed, so a bad selector or an offset
  // beyond the text goes unreported here.
  if (end <= start) return text
  const elements = parseSourceXmlRanges(text)
  const stream = readXmlTextStream(text, elements, resolveXmlSelector(elements, selector), format)
  const runs = new Map<SourceXmlElement, StreamElement[]>()
  for (const part of stream) {
    // Ancestors come from the parent upwards, so this picks the innermost run. A stream element
    // without a run fails the call even when it lies outside the range.
    const run = ancestorsOf(elements, part.element).find((ancestor) => hasName(ancestor, format.runElementNames))
    if (!run) throw new Error(`XML text element has no editable run ancestor: ${part.element.qName}`)
    const parts = runs.get(run)
    if (parts) parts.push(part)
    else runs.set(run, [part])
  }
  assertStreamRange(stream, format, 'format')
  const stretches: SourceStretch[] = []
  for (const [run, parts] of runs) {
    const runStart = parts[0]!.start
    const runEnd = parts.at(-1)!.end
    // Ranges are half-open: a run that merely touches the range at either end is left alone.
    if (runEnd <= start || runStart >= end) continue
    const source = text.slice(run.startTagStart, run.end)
    const whole = start <= runStart && runEnd <= end
    // The split wants offsets within the run. For the range 1-3 and a run at 2-4 they are max(0, 1
    // - 2) = 0 and min(4, 3) - 2 = 1.
    const replacement = whole
      ? applyXmlRunProperties(source, format.propertyContainerName, format.properties, format.propertyOrder)
      : splitXmlRunForFormatting(
          source,
          format,
          Math.max(0, start - runStart),
          Math.min(runEnd, end) - runStart,
          run.namespaceBindings,
        )
    stretches.push({ start: run.startTagStart, end: run.end, replacement })
  }
  if (!stretches.length) throw new Error('XML text format range did not intersect an editable run')
  // The map holds runs by their first text, so a nested run can come before the run around it.
  // Sorting puts the outer one first, and the check between neighbours then finds the overlap,
  // which could not be replaced piecewise.
  stretches.sort((a, b) => a.start - b.start)
  if (stretches.some((stretch, i) => i > 0 && stretch.start < stretches[i - 1]!.end)) {
    throw new Error('XML text format range covers a run inside another run')
  }
  return replaceStretches(text, stretches)
}

function findContainer(elements: readonly SourceXmlElement[], containerName: string): SourceXmlElement | undefined {
  return elements[0]?.children.map((index) => elements[index]!).find((child) => matchesXmlName(child, containerName))
}

/** The source of a run with its properties changed. */
export function applyXmlRunProperties(
  run: string,
  containerName: string,
  properties: Readonly<Record<string, string | null>>,
  order?: readonly string[],
): string {
  const elements = parseSourceXmlRanges(run)
  const container = findContainer(elements, containerName)
  if (!container) {
    // Removing properties from a run that has no container must not leave an empty container
    // behind.
    if (Object.values(properties).every((fragment) => fragment === null)) return run
    const empty = `<${containerName}></${containerName}>`
    const root = { name: elements[0]!.qName, elementPath: [] }
    return applyXmlRunProperties(
      upsertXmlElementChild(run, root, containerName, empty, true),
      containerName,
      properties,
      order,
    )
  }
  // The path holds the position among the run's children, not the index in the element list. It
  // stays valid through the reduction below because each step edits inside the container.
  const selector = { name: container.qName, elementPath: [elements[0]!.children.indexOf(container.index)] }
  // Names that the order lacks rank -1 and go first. Without an order all ranks are 0, and the
  // stable sort keeps the order of the keys.
  const rank = (name: string) => order?.indexOf(name) ?? 0
  const names = Object.keys(properties).sort((a, b) => rank(a) - rank(b))
  return names.reduce(
    (source, name) =>
      order
        ? upsertXmlElementChildOrdered(source, selector, name, properties[name]!, { schemaOrder: order })
        : upsertXmlElementChild(source, selector, name, properties[name]!),
    run,
  )
}

/** Stands for a run's property container until it is known which part of the split run gets which. */
const CONTAINER = Symbol('property container')

interface RunPart {
  readonly material: (string | typeof CONTAINER)[]
  hasText: boolean
}

/**
 * Up to three runs in place of one: before the range, in it and after it. Offsets count the run's own decoded text.
 * The run is read by itself, so the bindings tell what its prefixes stand for.
 */
export function splitXmlRunForFormatting(
  run: string,
  options: XmlTextStreamNames & XmlRunFormat,
  from: number,
  to: number,
  bindings: NamespaceBindings = new Map(),
): string {
  const elements = parseSourceXmlRanges(run)
  const root = elements[0]
  if (!root || root.selfClosing) throw new Error('Partial XML run formatting requires a non-empty run')
  const { propertyContainerName, properties, propertyOrder } = options
  const oldContainer = sourceOf(run, findContainer(elements, propertyContainerName))
  const formatted = applyXmlRunProperties(run, propertyContainerName, properties, propertyOrder)
  const newContainer = sourceOf(formatted, findContainer(parseSourceXmlRanges(formatted), propertyContainerName))

  const parts = [0, 1, 2].map((): RunPart => ({ material: [], hasText: false }))
  const placeContainer = () => parts.forEach((part) => part.material.push(CONTAINER))
  // Material without text joins the part that received the last text. Before any text that is part
  // 0, or part 1 when the range starts the run, since part 0 then gets no text and is dropped with
  // all it holds.
  let current = from === 0 ? 1 : 0
  const place = (source: string) => parts[current]!.material.push(source)
  const placeText = (part: number, source: string) => {
    current = part
    parts[part]!.hasText = true
    place(source)
  }
  // With no old container to mark the place, the new one goes ahead of all other content.
  if (!oldContainer && newContainer) placeContainer()

  const isStreamElement = (element: SourceXmlElement) =>
    hasName(element, options.textElementNames) || atomicTextOf(element, options) !== undefined
  const stream = new Map(readXmlTextStream(run, elements, root, options).map((part) => [part.element, part]))
  let at = root.startTagEnd
  for (const index of root.children) {
    const child = elements[index]!
    place(run.slice(at, child.startTagStart))
    at = child.end
    const source = run.slice(child.startTagStart, child.end)
    const carriesNested = descendantsOf(elements, child).some(isStreamElement)
    const part = stream.get(child)
    // Tested first, so that elements inside the container that look like stream elements do not
    // stop the split.
    if (matchesXmlName(child, propertyContainerName)) placeContainer()
    else if (!isStreamElement(child)) {
      if (carriesNested) throw new Error('Partial XML run formatting requires a branch-aware nested-stream splitter')
      place(source)
    } else if (carriesNested) throw new Error('Partial XML run formatting requires direct visible run children')
    else if (!part?.text) place(source)
    else if (part.atomic) {
      const isCut = (offset: number) => part.start < offset && offset < part.end
      if (isCut(from) || isCut(to)) throw new Error('Partial XML run formatting cannot split an atomic child')
      placeText(part.end <= from ? 0 : part.start >= to ? 2 : 1, source)
    } else {
      // Bounds of the three pieces within this element. For "a&b" at 0 and the range 1-3 they are
      // 0, 1, 3, 3, giving "a", "&b" and nothing. Bounds before the element are negative and must
      // be raised to 0, because `slice` would count them from the end.
      const cuts = [0, from - part.start, to - part.start, part.text.length]
      for (let i = 0; i < 3; i++) {
        const piece = part.text.slice(Math.max(0, cuts[i]!), Math.max(0, cuts[i + 1]!))
        // An uncut element keeps its source as written; a cut one is written anew from decoded
        // text.
        if (piece) placeText(i, piece === part.text ? source : copyTextElement(run, child, piece, bindings))
      }
    }
  }
  place(run.slice(at, root.endTagStart))

  const startTag = run.slice(root.startTagStart, root.startTagEnd)
  const endTag = run.slice(root.endTagStart, root.end)
  return parts
    .map(({ material, hasText }, i) => {
      // A part without text would be an extra run that carries nothing, as part 2 is when the
      // range reaches the run's end.
      if (!hasText) return ''
      const container = i === 1 ? newContainer : oldContainer
      return startTag + material.map((piece) => (piece === CONTAINER ? container : piece)).join('') + endTag
    })
    .join('')
}

function sourceOf(text: string, element: SourceXmlElement | undefined): string {
  return element ? text.slice(element.startTagStart, element.end) : ''
}

function copyTextElement(run: string, element: SourceXmlElement, value: string, bindings: NamespaceBindings): string {
  assertReadable(run, element)
  // The run's source alone may lack the declaration of this prefix, so it is looked up in the
  // bindings handed in.
  const namespaceUri = resolveNamespacePrefix(bindings, element.prefix, true)
  const startTag = run.slice(element.startTagStart, element.startTagEnd)
  // Cutting can bring a blank to the edge of a piece, as when "a b" becomes "a" and " b". The
  // slice takes off the closing bracket to make room for the attribute.
  const keeping = losesOuterSpace(element, namespaceUri, value)
    ? `${startTag.slice(0, -1)} xml:space="preserve">`
    : startTag
  return keeping + escapeXml10Text(value) + run.slice(element.endTagStart, element.end)
}
