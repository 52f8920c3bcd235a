/*
 * Turns the bytes of a Xournal notebook, gzipped or plain, into a validated NotebookDocument. The
 * bytes are unpacked and decoded, the XML becomes one element tree, and that tree is read page by
 * page, layer by layer, element by element. Without an `onDamage` callback, the first failure ends
 * the import. With one, damage found while unpacking or parsing sets a flag that the readers share
 * through `attempt`, and what fails afterwards is left out instead of ending everything. So both
 * steps have to be over before the first page is read.
 */
import { Gunzip } from 'fflate'
import { crc32, joinChunks, mendXml, readXmlElement, type XmlElement, xmlChild, xmlChildren, XmlScanner } from '@/ooxml'
import { NotebookFailure } from './failure'
import {
  createNotebookPage,
  newNotebookId,
  NOTEBOOK_LIMITS,
  type NotebookDocument,
  type NotebookElement,
  type NotebookPage,
  type Paper,
  type StrokeElement,
} from './records'
import { validateNotebook } from './validate'

/**
 * Input bytes given to the decompressor at a time. The small size serves only the second try at a
 * damaged file, where less is lost with the slice that fails; the large one needs far fewer calls.
 */
const SMALL_SLICE = 64
const SLICE = 16384

/** Stops the import at something that a notebook can't hold. */
const unsupported = (what: string, message: string) => new NotebookFailure('XournalUnsupported', message, { what })

const damaged = (message: string, options?: ErrorOptions) =>
  new NotebookFailure('XournalDamaged', message, undefined, options)

/**
 * Other bytes than gzip's come back as they are. Stops as soon as more comes out than a notebook may hold. Of damaged
 * ones `onDamage` is told, and what could be unpacked comes back: behind a wrong bit, part of it is nonsense.
 */
export function expandGzip(bytes: Uint8Array, onDamage?: () => void): Uint8Array {
  // Gzip data starts with these two bytes. Empty input has neither and comes back as it is.
  if (bytes[0] !== 0x1f || bytes[1] !== 0x8b) return bytes
  let { content, failure } = unpack(bytes, SLICE)
  // What a slice gives is lost with it.
  if (failure && onDamage) ({ content } = unpack(bytes, SMALL_SLICE))
  // Without a callback a failure is final. With one it is final only if nothing at all came out.
  if (failure && !(onDamage && content.length)) throw damaged('The notebook can’t be unpacked.', { cause: failure })
  // A wrong bit can still unpack without an error, so the checksum is compared as well. `failure`
  // is the first try's, which the second try leaves untouched.
  if (failure || checksumOf(bytes) !== crc32(content)) onDamage?.()
  return content
}

/** The file ends with the checksum and the length of what it holds. */
const checksumOf = ({ buffer, byteOffset, length }: Uint8Array) =>
  length < 8 ? undefined : new DataView(buffer, byteOffset + length - 8).getUint32(0, true)

/**
 * Returns a failure beside the chunks that came out before it, so that the caller can decide what
 * they are worth. Only the size limit is thrown.
 */
function unpack(bytes: Uint8Array, slice: number): { content: Uint8Array; failure?: unknown } {
  const chunks: Uint8Array[] = []
  let size = 0
  const gunzip = new Gunzip((chunk) => {
    size += chunk.length
    // The running sum is checked in the callback, so a small file that expands enormously ends at
    // the first chunk beyond the limit, not after it has been unpacked whole.
    if (size > NOTEBOOK_LIMITS.bytes)
      throw new NotebookFailure('TooLarge', 'Expanded notebook exceeds the 64 MB editing limit.')
    chunks.push(chunk)
  })
  try {
    for (let start = 0; start < bytes.length; start += slice) {
      // The second argument marks the last slice. Of 20000 bytes in slices of 16384, the first
      // push ends at 16384 and passes false; the second would reach 32768 and passes true.
      gunzip.push(bytes.subarray(start, start + slice), start + slice >= bytes.length)
    }
  } catch (failure) {
    // What the chunk callback throws comes out of `push` and lands here too. It must not pass for
    // damage, or a notebook that is too large would be cut short instead of refused.
    if (failure instanceof NotebookFailure) throw failure
    return { content: joinChunks(chunks), failure }
  }
  return { content: joinChunks(chunks) }
}

const papers: Readonly<Record<string, Paper>> = {
  plain: 'plain',
  lined: 'ruled',
  ruled: 'ruled',
  graph: 'grid',
  dotted: 'dotted',
}

/**
 * Ink and paper need tables of their own, because the same name means different colours: blue ink
 * is #3333cc, blue paper #a0e8ff.
 */
const inkColors: Readonly<Record<string, string>> = {
  black: '#000000',
  blue: '#3333cc',
  red: '#ff0000',
  green: '#008000',
  gray: '#808080',
  lightblue: '#00c0ff',
  lightgreen: '#00ff00',
  magenta: '#ff00ff',
  orange: '#ff8000',
  yellow: '#ffff00',
  white: '#ffffff',
}

const paperColors: Readonly<Record<string, string>> = {
  blue: '#a0e8ff',
  pink: '#ffc0d4',
  green: '#80ffc0',
  orange: '#ffc080',
  yellow: '#ffff80',
  white: '#ffffff',
}

/** An unknown colour stays as it is written, and the notebook is refused for it. */
function readColor(text = '', names: Readonly<Record<string, string>>): { color: string; opacity: number } {
  const hex = /^(#[0-9a-f]{6})([0-9a-f]{2})?$/i.exec(text)
  // '#ff000080' gives '#ff0000' with an opacity of 128 / 255, about 0.5. An alpha of '00' is a
  // non-empty string and so gives 0, not 1.
  if (hex) return { color: hex[1]!, opacity: hex[2] ? Number.parseInt(hex[2], 16) / 255 : 1 }
  return { color: Object.hasOwn(names, text) ? names[text]! : text, opacity: 1 }
}

/**
 * Presence alone counts: an attribute with an empty value is refused as well. The error names the
 * first match in the order of `refused`.
 */
function refuseAttributes({ name, attributes }: XmlElement, refused: readonly string[]): void {
  const found = refused.find((attribute) => attribute in attributes)
  if (found) throw unsupported(`${name} ${found}`, `Unsupported Xournal ${name} attribute: ${found}.`)
}

/**
 * Empty text gives [0], not an empty list, and a word that is no number gives NaN.
 */
const readNumbers = (text: string) => text.trim().split(/\s+/).map(Number)

function readText(element: XmlElement): NotebookElement {
  refuseAttributes(element, ['matrix', 'wrap', 'align', 'justify', 'audioFilename'])
  const { x, y, size, font, color: written } = element.attributes
  const { color, opacity } = readColor(written, inkColors)
  // The text element made below has no field for opacity. An alpha of 'ff' gives exactly 1 and
  // passes.
  if (opacity !== 1) throw unsupported('text opacity', 'Translucent Xournal text is not supported.')
  const place = { x: Number(x), y: Number(y), size: Number(size) }
  return { id: newNotebookId(), kind: 'text', color, ...place, text: element.text, font: font ?? 'sans-serif' }
}

function readStroke(element: XmlElement): StrokeElement {
  const { attributes, text } = element
  refuseAttributes(element, ['fill', 'lineStyle', 'style', 'audioFilename'])
  if ((attributes.capStyle ?? 'round') !== 'round')
    throw unsupported('capStyle', 'Unsupported Xournal stroke cap style.')
  const isHighlighter = attributes.tool === 'highlighter'
  const widths = readNumbers(attributes.width ?? '')
  const coordinates = readNumbers(text)
  const count = coordinates.length / 2
  // Coordinates come in pairs, so six numbers are three points and go with one width or three. An
  // odd number leaves half a point, and empty text counts as 0.5; both are refused.
  if (count < 2 || !Number.isInteger(count) || (widths.length !== 1 && widths.length !== count)) {
    throw damaged('Invalid Xournal stroke coordinates or widths.')
  }
  const isVariable = widths.length > 1
  if (isVariable && isHighlighter)
    throw unsupported('highlighter width', 'Variable-width Xournal highlighters are not supported.')
  const { color, opacity } = readColor(attributes.color, inkColors)
  // With several widths, the first is the stroke's own and the rest belong to its segments. '2 1
  // 3' on three points gives the stroke 2 and the points 1, 1 and 3, as the first point takes the
  // first segment's width. A highlighter gets an opacity of 0.5 whatever alpha was written.
  return {
    id: newNotebookId(),
    kind: 'stroke',
    tool: isHighlighter ? 'highlighter' : 'pen',
    color,
    width: widths[0]!,
    opacity: isHighlighter ? 0.5 : opacity,
    pressure: false,
    points: Array.from({ length: count }, (_, index) => ({
      x: coordinates[2 * index]!,
      y: coordinates[2 * index + 1]!,
      pressure: 0.5,
      // A pen that barely touches the paper gives a segment without width.
      ...(isVariable && { width: widths[Math.max(1, index)]! || 0.01 }),
    })),
  }
}

function readElement(element: XmlElement, countPoints: (points: number) => void): NotebookElement {
  if (element.name === 'text') return readText(element)
  if (element.name === 'stroke' && ['pen', 'highlighter'].includes(element.attributes.tool ?? '')) {
    const stroke = readStroke(element)
    countPoints(stroke.points.length)
    return stroke
  }
  const message = `Unsupported Xournal content: ${element.name}. Import stopped to preserve your original file.`
  throw unsupported(element.name, message)
}

/** Gives a list with what could be read. In damaged files it may be empty; in others, failures pass through. */
type Attempt = <T>(read: () => T) => T[]

function readPage(page: XmlElement, countPoints: (points: number) => void, attempt: Attempt): NotebookPage {
  const background = xmlChild(page, 'background')
  // A page without a background fails this test too.
  if (background?.attributes.type !== 'solid') {
    throw new NotebookFailure(
      'XournalBackground',
      'Xournal PDF and image backgrounds are not supported yet. Open the original in Xournal++ and export a PDF.',
    )
  }
  const { config, style = 'plain', color } = background.attributes
  if (config !== undefined) throw unsupported('paper config', 'Custom Xournal paper configurations are not supported.')
  if (!Object.hasOwn(papers, style)) throw unsupported(`paper ${style}`, 'Unsupported Xournal paper style.')
  // Each element has its own `attempt`, so in a damaged file a bad stroke costs that stroke and
  // not its layer. Layers without a name are numbered from 1.
  const layers = xmlChildren(page, 'layer').map((layer, index) => ({
    id: newNotebookId(),
    name: layer.attributes.name ?? `Layer ${index + 1}`,
    visible: true,
    elements: layer.children.flatMap((element) => attempt(() => readElement(element, countPoints))),
  }))
  // The layers above were picked by name, so other children would vanish unnoticed without this
  // test.
  if (page.children.some(({ name }) => name !== 'background' && name !== 'layer')) {
    throw unsupported('page content', 'Unsupported Xournal page content.')
  }
  return {
    ...createNotebookPage({
      paper: papers[style]!,
      width: Number(page.attributes.width),
      height: Number(page.attributes.height),
      color: readColor(color, paperColors).color,
    }),
    layers,
  }
}

/** All that ends before the file does. */
function mendEnd(text: string): string | undefined {
  // The greedy match runs to the last closing tag: of '<a><b>x</b><c>y' it keeps '<a><b>x</b>',
  // and mendXml gets that to work on.
  const whole = /^[^]*<\/\w+>/.exec(text)
  return whole ? mendXml(whole[0], { untilBroken: true }) : undefined
}

function readRoot(text: string, onDamage?: () => void): XmlElement {
  try {
    const scanner = new XmlScanner(text)
    while (scanner.next()) {
      if (scanner.kind !== 'start') continue
      const root = readXmlElement(scanner)
      // Reads on behind the root, so that an error there is raised inside this `try` too.
      while (scanner.next());
      return root
    }
    throw new Error('no element')
  } catch (error) {
    const mended = onDamage && mendEnd(text)
    if (mended) {
      onDamage()
      // Called without `onDamage`, so text that still can't be read after mending throws instead
      // of being mended again.
      return readRoot(mended)
    }
    throw damaged(`Invalid notebook XML: ${(error as Error).message}`)
  }
}

/**
 * Stops at the first thing that a notebook can't hold, so that nothing is lost in silence. Of a damaged file, `onDamage` is
 * told, and what can be read of it comes back.
 */
export function importXournal(bytes: Uint8Array, title = 'Imported notebook', onDamage?: () => void): NotebookDocument {
  let isDamaged = false
  // Stays undefined without a callback, which keeps unpacking and parsing strict. The callback can
  // run twice, once for the gzip data and once for the XML.
  const noteDamage = onDamage && (() => ((isDamaged = true), onDamage()))
  const text = new TextDecoder().decode(expandGzip(bytes, noteDamage))
  // Plain XML never went through the limit in `unpack`, so its length is checked here. Document
  // types and entity declarations are refused before any parsing.
  if (text.length > NOTEBOOK_LIMITS.bytes || /<!(?:DOCTYPE|ENTITY)/i.test(text)) {
    throw damaged('Unsupported notebook XML.')
  }
  const root = readRoot(text, noteDamage)
  if (root.name !== 'xournal') throw damaged('Expected a Xournal notebook.')
  const pages = xmlChildren(root, 'page')
  if (pages.length < 1 || pages.length > NOTEBOOK_LIMITS.pages) throw damaged('Invalid notebook page count.')
  // Counted over all pages. Once the limit is passed, the sum stays above it, so in a damaged file
  // every later stroke is left out.
  let points = 0
  const countPoints = (more: number) => {
    points += more
    if (points > NOTEBOOK_LIMITS.points) throw damaged('Too many notebook ink points.')
  }
  const notebookOf = (content: readonly NotebookPage[]) =>
    validateNotebook({ format: 'vornhall-notebook', version: 1, title, pages: content })
  // The list has one item or none, so `flatMap` keeps or drops it. Failures in an undamaged file
  // are thrown on.
  const attempt: Attempt = (read) => {
    try {
      return [read()]
    } catch (error) {
      if (isDamaged) return []
      throw error
    }
  }
  const read = pages.flatMap((page) => attempt(() => readPage(page, countPoints, attempt)))
  if (!isDamaged) return notebookOf(read)
  // Each element is first validated alone on its page, then the page with the elements that
  // passed, and last the whole notebook. That last check has no `attempt` around it, so its
  // failure still ends the import.
  return notebookOf(
    read.flatMap((page) => {
      const holding = (layers: NotebookPage['layers']) => attempt(() => notebookOf([{ ...page, layers }]).pages[0]!)
      const layers = page.layers.map((layer) => ({
        ...layer,
        elements: layer.elements.filter((element) => holding([{ ...layer, elements: [element] }]).length > 0),
      }))
      return holding(layers)
    }),
  )
}
