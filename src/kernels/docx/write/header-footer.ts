/*
 * Writes the headers and footers of a section as parts of their own, and the references by which
 * the section finds them. writeReferences compares each side and variant with what was read:
 * unchanged ones keep their old reference, while others pass through contentOf and
 * writeHeaderPart, which turn text into runs, runs into blocks and blocks into a part. Words
 * across the page live in the header's markup, so they are compared and written along with it.
 * withRoomForWatermark stands apart and only adjusts a section's margins.
 */
import { attributeText, declaredPrefixes } from '@/ooxml'
import {
  controlledNodes,
  createParagraph,
  fieldOfRun,
  type FieldNode,
  type HeaderFooter,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  headerFooterVariant,
  holdsAny,
  type InlineNode,
  lacksPageNumber,
  linePropertiesOf,
  markupMatchesRuns,
  type ParagraphBlock,
  resolveHeaderFooterVariant,
  resolveParagraphFormats,
  withPageNumber,
  type WordBlock,
  type WordSection,
  type WordStyle,
} from '@/word/model'
import { NAMESPACES } from '../package/new-package'
import { openPart } from '../read/context'
import { childrenNamed, parseElement, type XmlElement } from '../xml/element'
import { BlockWriter } from './block-writer'
import { withHeaderSource } from './kept-source'
import { PartWriter } from './part-writer'
import { tag } from './property-table'
import { trackedNode } from './rich-text'
import { saysTheSame } from './source'

/**
 * Offsets in the element are used to cut pieces out of the source, so both must come from the same
 * reading.
 */
export interface SectionSourceRecord {
  readonly element: XmlElement
  readonly source: string
  readonly value: WordSection
}

/**
 * New references share one place in the sort below, so this order is also the order in which they
 * are written.
 */
const VARIANTS = ['default', 'first', 'even'] as const
const TYPES = 'application/vnd.openxmlformats-officedocument.wordprocessingml'

type Side = 'header' | 'footer'

/** Whether some pages of the section have this header. */
const isShown = ({ header, footer }: WordSection, variant: (typeof VARIANTS)[number]): boolean =>
  variant === 'default' ||
  [header, footer].some((one) => (variant === 'first' ? one?.differentFirstPage : one?.differentOddEven))

/** The references to a section's headers and footers. Those with other content than before get it written. */
export function writeReferences(
  part: PartWriter,
  section: WordSection,
  known: SectionSourceRecord | undefined,
  isFirst: boolean,
): string {
  const references: { readonly xml: string; readonly place: number }[] = []
  for (const side of ['header', 'footer'] as const) {
    for (const variant of VARIANTS) {
      const now = headerFooterVariant(section[side], variant)
      // Empty text is not bare: it stands for a header that is blank on purpose, and it gets a
      // part and a reference.
      const isBare = now.text === undefined && now.content === undefined
      // A reference without a type counts as the default one.
      const reference = childrenNamed(known?.element, `w:${side}Reference`).find(
        ({ attributes }) => (attributes['w:type'] ?? 'default') === variant,
      )
      // A first page that has no words across it in the file stays so until somebody changes them.
      const isLeft =
        known !== undefined &&
        variant !== 'default' &&
        !reference &&
        known.value.watermark === section.watermark &&
        isShown(known.value, variant)
      // Later ones have the header of the section before, and with it the words across its pages.
      const needsHeader =
        isFirst && side === 'header' && section.watermark !== undefined && isShown(section, variant) && !isLeft
      // Without a reference, a section takes over the header of the section before it. A linked
      // variant therefore writes none, even if the file had one.
      if (now.link === true || (isBare && !needsHeader)) continue
      const before = headerFooterVariant(known?.value[side], variant)
      const watermark = side === 'header' ? section.watermark : undefined
      const isSame =
        saysTheSame([now.text, now.content], [before.text, before.content]) &&
        !holdsAny(now.content ?? [], part.save.changedControls) &&
        (side === 'footer' || known?.value.watermark === watermark)
      // A new reference has no place in the file yet; Infinity sorts it behind those that were
      // read.
      const place = reference?.start ?? Infinity
      if (isSame && reference) {
        references.push({ xml: known!.source.slice(reference.start, reference.end), place })
        continue
      }
      // If this gives a path, writeHeaderPart overwrites that part; otherwise it adds a new one.
      const path = part.target(reference?.attributes['r:id'])
      const content = contentOf(isBare ? { ...now, content: [WATERMARK_LINE] } : now, section[side])
      const id = writeHeaderPart(part, side, path, content, before.content ?? [], watermark)
      references.push({ xml: tag(`w:${side}Reference`, { 'w:type': variant, 'r:id': id }), place })
    }
  }
  // They stand as they did, so that another text in a header changes nothing here.
  const inOrder = references.toSorted((one, other) => (one.place < other.place ? -1 : one.place > other.place ? 1 : 0))
  return inOrder.map(({ xml }) => xml).join('')
}

/** The file keeps words across the page in a header, which has a line for them even where the page shows none. */
const WATERMARK_LINE: HeaderFooterMarkup = {
  runs: [],
  format: { spaceBeforePt: 0, spaceAfterPt: 0, lineSpacing: 1 },
}

/** A section whose header has room for that line above the text, which would move down otherwise. */
export function withRoomForWatermark(
  sections: readonly WordSection[],
  section: WordSection,
  styles: readonly WordStyle[],
): WordSection {
  const { watermark, pageMargins: margins } = section
  if (watermark === undefined || !margins) return section
  // The section is looked up by identity, so it has to be the very object in the list and not a
  // changed copy.
  const { text, content } = resolveHeaderFooterVariant(sections, sections.indexOf(section), 'header', 'default')
  const [{ header }] = sections as [WordSection]
  // Text or a page number already takes up a line in the header, so the words across the page add
  // none.
  if (text !== undefined || content !== undefined || (header && lacksPageNumber(header))) return section
  const { fontSizePt = 10 } = resolveParagraphFormats(styles, createParagraph('')).textFormat
  // A line takes about one and a half times its letters' size, which is two pixels for each point.
  const most = Math.max(0, margins.top - 2 * fontSizePt)
  return (margins.header ?? 48) <= most ? section : { ...section, pageMargins: { ...margins, header: most } }
}

type Variant = ReturnType<typeof headerFooterVariant>

/** A header's paragraphs, made from its text when it has nothing else. */
function contentOf(
  { text = '', content, format }: Variant,
  record: HeaderFooter | undefined,
): readonly HeaderFooterMarkup[] {
  // Content wins over text. Empty text still splits into one line, which becomes a paragraph
  // without runs.
  const given = content ?? text.split('\n').map((line): HeaderFooterMarkup => ({ runs: templateRuns(line, format) }))
  return record && lacksPageNumber(record) ? withPageNumber(given, format) : given
}

function templateRuns(line: string, format: HeaderFooter['format']): HeaderFooterRun[] {
  const common = format ? { format } : {}
  // The group in the pattern makes split keep the separators: "Page {{PAGE}}" and a tab give a
  // text, a field and a tab. Empty pieces between neighbouring separators are dropped.
  return line.split(/(\{\{\w+\}\}|\t)/).flatMap((piece): HeaderFooterRun[] => {
    const field = /^\{\{(\w+)\}\}$/.exec(piece)?.[1]
    if (field) return [{ type: 'field', fieldType: field, instruction: field, ...common }]
    if (piece === '\t') return [{ type: 'tab', ...common }]
    return piece ? [{ type: 'text', text: piece, ...common }] : []
  })
}

function writeHeaderPart(
  main: PartWriter,
  side: Side,
  known: string | undefined,
  content: readonly HeaderFooterMarkup[],
  before: readonly HeaderFooterMarkup[],
  watermark: string | undefined,
): string {
  const { editor, file } = main.save
  const path = known ?? editor.freePath(`word/${side}%.xml`)
  const source = openPart(file, path)
  // The part has relationships of its own, so links and pictures in the header are related here
  // and not in the main part.
  const part = new PartWriter(main.save, path, source.source, source.relationships)
  // At least one paragraph is needed, also because the words across the page go in before a
  // paragraph's closing tag.
  const lines = content.length > 0 ? content : [{ runs: [] }]
  const blocks = lines.map((one, index) => headerBlock(one, `${path} ${index}`))
  let xml = BlockWriter.writeLines(part, lines, blocks)
  if (known && !watermark && !source.source.includes('WaterMark'))
    xml = withHeaderSource(source.source, xml, before, lines)
  // The words go into the first paragraph, preferably as the run that the file already had, which
  // keeps its look. The replacement is a function because a dollar sign in the words would have a
  // special meaning in a replacement string.
  if (watermark) xml = xml.replace(/<\/w:p>/, (end) => (artIn(source.source, watermark) ?? textArt(watermark)) + end)
  const name = side === 'header' ? 'hdr' : 'ftr'
  const rootTag = /<(?:[\w.-]+:)?(?:hdr|ftr)\b[^>]*>/.exec(source.source)?.[0] ?? `<w:${name}${NAMESPACES}>`
  // The closing tag takes its name from the opening one, since a file that was read may use
  // another prefix than w.
  const close = `</${/^<([^\s>]+)/.exec(rootTag)![1]}>`
  const text = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${part.startTag(rootTag)}${xml}${close}`
  if (known) editor.write(path, text)
  else editor.add({ path, contentType: `${TYPES}.${side}+xml`, content: text })
  // The relationship belongs to the main part, where the reference with this id stands.
  return main.relate(side, path)
}

/** The run of a header that holds these words across the page. */
function artIn(header: string, text: string): string | undefined {
  if (!header.includes('WaterMark')) return undefined
  // Goes down to the outermost runs and takes the first that matches. The words are compared in
  // their escaped form, because the search runs over raw markup: R&D stands there as R&amp;D.
  const find = (element: XmlElement): XmlElement | undefined => {
    if (element.name !== 'w:r') return element.children.map(find).find((one) => one !== undefined)
    const xml = header.slice(element.start, element.end)
    return xml.includes('WaterMark') && xml.includes(attributeText(text)) ? element : undefined
  }
  const run = find(parseElement(header))
  return run && header.slice(run.start, run.end)
}

/** Words across the page, as other programs write and find them. */
function textArt(text: string): string {
  const style =
    'position:absolute;margin-left:0;margin-top:0;width:468pt;height:117pt;rotation:315;z-index:-251658752;mso-position-horizontal:center;mso-position-horizontal-relative:margin;mso-position-vertical:center;mso-position-vertical-relative:margin'
  // The shape's id contains WaterMark, which is what artIn and writeHeaderPart search for. Under
  // another id the words would not be found again at the next save.
  return (
    `<w:r><w:pict${declaredPrefixes('v o')}>` +
    '<v:shapetype id="_x0000_t136" coordsize="21600,21600" o:spt="136" adj="10800" path="m@7,l@8,m@5,21600l@6,21600e"><v:path textpathok="t"/><v:textpath on="t" fitshape="t"/></v:shapetype>' +
    `<v:shape id="PowerPlusWaterMarkObject1" type="#_x0000_t136" style="${style}" fillcolor="silver" stroked="f"><v:fill opacity=".5"/>` +
    `<v:textpath style="font-family:&quot;Calibri&quot;;font-size:1pt" string="${attributeText(text)}"/></v:shape></w:pict></w:r>`
  )
}

/** A header's paragraph as a block, so that it is written like any other. */
export function headerBlock(markup: HeaderFooterMarkup, id: string): WordBlock {
  if (markup.table) return markup.table
  // The richer markup counts only while it still agrees with the runs; after an edit of the runs
  // alone, these are written instead.
  const runs = markup.markup && markupMatchesRuns(markup) ? markup.markup : markup.runs
  const { format = {}, alignment, tabStops, textFormat, changes, __frame } = markup
  const block: ParagraphBlock = {
    id,
    type: 'paragraph',
    children: controlledNodes(runs, id, (run, index) => {
      // Ids are built from the block's id and the run's index, which keeps them distinct within
      // the block.
      const node = nodeOf(run, `${id} ${index}`)
      return [run.revision ? trackedNode(node, run.revision) : node]
    }),
    format: { ...format, ...(alignment !== undefined && { alignment }), ...(tabStops && { tabStops }) },
    ...linePropertiesOf(markup),
    ...(__frame && { __frame }),
    ...(textFormat && { __paragraphMarkFormat: textFormat }),
    ...changes,
  }
  return block
}

function nodeOf(run: HeaderFooterRun, id: string): InlineNode {
  if (run.type === 'object') return run.node
  if (run.type === 'tab') {
    const { controls: _, hyperlink: __, ...tab } = run
    return { ...tab, id } as InlineNode
  }
  const format = run.format ?? {}
  if (run.type === 'field') {
    // A field without a stored result shows 1, as fits a page number, but a date, time or file
    // name stays empty until a program works it out.
    const isNumber = !/^(?:DATE|TIME|FILENAME)$/.test(run.fieldType)
    const { fieldType, instruction = fieldType, cachedText = isNumber ? '1' : '', locked } = run
    const field: FieldNode = {
      id,
      type: 'field',
      fieldType,
      instruction: ` ${instruction.trim()} `,
      syntax: 'complex',
      ...(locked && { locked }),
      children: [{ id: `${id} text`, type: 'text', text: cachedText, format }],
    }
    return field
  }
  // Built from the inside out: the text, then the field around it, then the link around both.
  const words: InlineNode = { id, type: 'text', text: run.text, format }
  const text = run.field ? fieldOfRun(run.field, `${id} field`, [words]) : words
  if (!run.hyperlink) return text
  return { id: `${id} link`, type: 'hyperlink', ...run.hyperlink, children: [text] }
}
