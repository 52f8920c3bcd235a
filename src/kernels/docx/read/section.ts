import {
  blockPlainText,
  controlsRound,
  type HeaderFooter,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  headerFooterRunsFromInlines,
  type InlineNode,
  inlineText,
  linePropertiesOf,
  type NoteSettings,
  type ParagraphBlock,
  type SectionPropertyRevision,
  type SectionSetup,
  type SectionType,
  type TableBlock,
  type WordBlock,
  type WordSection,
} from '@/word/model'
import {
  childOf,
  childrenNamed,
  isOn,
  numberOf,
  parseElement,
  pointsOf,
  switchOf,
  valueOf,
  type XmlElement,
} from '../xml/element'
import { BlockReader } from './blocks'
import { nodeId, openHeader, type ReadContext, type SourcePart } from './context'
import { defined, readColor } from './formats'
import { controlIdsRound, markupRevision, paragraphChanges } from './rich-text'
import type { WordTheme } from './theme'

const px = (value: string | undefined) => {
  const points = pointsOf(value)
  return points === undefined ? undefined : Math.round((points / 0.75) * 1000) / 1000
}

export function readNoteSettings(properties: XmlElement | undefined): NoteSettings | undefined {
  if (!properties) return undefined
  const settings = defined<NoteSettings>({
    position: valueOf(properties, 'w:pos'),
    numberingFormat: valueOf(properties, 'w:numFmt'),
    numberingStart: numberOf(valueOf(properties, 'w:numStart')),
    numberingRestart: valueOf(properties, 'w:numRestart') as NoteSettings['numberingRestart'],
  })
  return Object.keys(settings).length > 0 ? settings : undefined
}

export interface SectionSource {
  readonly properties: XmlElement | undefined
  readonly path: string
}

const readPageNumbers = (properties: XmlElement | undefined) => {
  const numbers = childOf(properties, 'w:pgNumType')?.attributes
  return defined({ pageNumberFormat: numbers?.['w:fmt'], pageNumberStart: numberOf(numbers?.['w:start']) })
}

function readSetup(theme: WordTheme, properties: XmlElement | undefined): SectionSetup {
  const size = childOf(properties, 'w:pgSz')?.attributes ?? {}
  const margin = childOf(properties, 'w:pgMar')?.attributes ?? {}
  const columns = childOf(properties, 'w:cols')
  const tracks = childrenNamed(columns, 'w:col').map(({ attributes }) => ({
    width: px(attributes['w:w']) ?? 0,
    ...(attributes['w:space'] !== undefined && { space: px(attributes['w:space']) ?? 0 }),
  }))
  const grid = childOf(properties, 'w:docGrid')?.attributes
  const hasGrid = grid?.['w:type'] !== undefined && grid['w:type'] !== 'default'
  const type = (valueOf(properties, 'w:type') ?? 'nextPage') as SectionType
  const lines = childOf(properties, 'w:lnNumType')?.attributes
  const borders = childOf(properties, 'w:pgBorders')
  const border = borders?.children.find((one) => !/^(none|nil)$/.test(one.attributes['w:val'] ?? 'none'))
  const width = px(size['w:w']) ?? 816
  const height = px(size['w:h']) ?? 1056
  return defined<SectionSetup>({
    type,
    sectionType: type,
    pageSize: {
      width,
      height,
      orientation: size['w:orient'] === 'landscape' || width > height ? 'landscape' : 'portrait',
    },
    pageMargins: {
      top: px(margin['w:top']) ?? 96,
      right: px(margin['w:right']) ?? 96,
      bottom: px(margin['w:bottom']) ?? 96,
      left: px(margin['w:left']) ?? 96,
      header: px(margin['w:header']) ?? 48,
      footer: px(margin['w:footer']) ?? 48,
      gutter: px(margin['w:gutter']) ?? 0,
    },
    columnCount: Math.max(1, numberOf(columns?.attributes['w:num']) ?? 1, tracks.length),
    columnGap: px(columns?.attributes['w:space']) ?? 48,
    columnTracks: tracks.length > 0 ? tracks : undefined,
    columnSeparator: isOn(columns?.attributes['w:sep'] ?? '0') || undefined,
    rightToLeft: switchOf(properties, 'w:bidi') || undefined,
    textDirection: /^(?:tbRlV?|rlV?)$/.test(valueOf(properties, 'w:textDirection') ?? '') ? 'vertical-rl' : undefined,
    docGridLinePitch: hasGrid ? px(grid['w:linePitch']) : undefined,
    pageBorder: border && {
      preset: 'box',
      color: readColor(theme, border, ['w:color', 'w:themeColor']) ?? '000000',
      sizePt: (numberOf(border.attributes['w:sz']) ?? 4) / 8,
    },
    footnoteSettings: readNoteSettings(childOf(properties, 'w:footnotePr')),
    endnoteSettings: readNoteSettings(childOf(properties, 'w:endnotePr')),
    suppressEndnotes: switchOf(properties, 'w:noEndnote') || undefined,
    isOpenInForms: switchOf(properties, 'w:formProt') === false || undefined,
    lineNumbers:
      lines &&
      defined({
        countBy: numberOf(lines['w:countBy']),
        start: numberOf(lines['w:start']),
        restart: lines['w:restart'],
        distance: px(lines['w:distance']),
      }),
  })
}

/** Reads sections in order; headers and footers that a section doesn't name come from the one before. */
export class SectionReader {
  private readonly parts = new Map<string, PartContent | undefined>()

  constructor(
    private readonly context: ReadContext,
    private readonly main: SourcePart,
    private readonly settings: XmlElement | undefined,
    private readonly pageColor: string | undefined,
  ) {}

  read({ properties, path }: SectionSource, index: number): WordSection {
    const id = path === '' ? 'word-section-last' : nodeId('section', path)
    const header = this.side(properties, index, 'header', id)
    const footer = this.side(properties, index, 'footer', id)
    return defined<WordSection>({
      id,
      ...readSetup(this.context.theme, properties),
      pageColor: this.pageColor,
      watermark: this.watermark,
      header,
      footer,
      propertyRevision: this.change(childOf(properties, 'w:sectPrChange'), id),
    })
  }

  private change(element: XmlElement | undefined, section: string): SectionPropertyRevision | undefined {
    if (!element) return undefined
    const { 'w:author': author, 'w:date': date } = element.attributes
    const before = element.children[0]
    const header = { differentFirstPage: switchOf(before, 'w:titlePg') ?? false, ...readPageNumbers(before) }
    const id = this.context.revision(element, { type: 'format', section })
    return defined({ id, author, date, previous: { ...readSetup(this.context.theme, before), header } })
  }

  /** The text across the pages of the section that is being read, or of the one whose header it shares. */
  private watermark: string | undefined

  private side(
    properties: XmlElement | undefined,
    index: number,
    side: 'header' | 'footer',
    sectionId: string,
  ): HeaderFooter | undefined {
    const references = new Map(
      childrenNamed(properties, `w:${side}Reference`).map(({ attributes }) => [
        attributes['w:type'] ?? 'default',
        this.main.relationships.get(attributes['r:id'] ?? '')?.partPath,
      ]),
    )
    const content = (type: string) => {
      const path = references.get(type)
      return path === undefined ? undefined : this.part(path, side, type, sectionId)
    }
    const [own, first, even] = [content('default'), content('first'), content('even')]
    if (side === 'header' && (own || index === 0)) this.watermark = (own ?? first ?? even)?.watermark
    const differentFirstPage = switchOf(properties, 'w:titlePg') ?? false
    const differentOddEven = switchOf(this.settings, 'w:evenAndOddHeaders') ?? false
    const numbers = childOf(properties, 'w:pgNumType')?.attributes
    const isEmpty = !own && !first && !even && !numbers && !differentFirstPage && !differentOddEven
    if (isEmpty && index === 0) return undefined
    const linked = index > 0 ? true : undefined
    const all = [own, first, even].flatMap((one) => one?.content ?? [])
    return defined<HeaderFooter>({
      text: own?.text,
      content: own?.content,
      linkedToPrevious: own ? (index > 0 ? false : undefined) : linked,
      firstPageText: first?.text,
      firstPageContent: first?.content,
      firstPageLinkedToPrevious: first ? (index > 0 ? false : undefined) : linked,
      evenPageText: even?.text,
      evenPageContent: even?.content,
      evenPageLinkedToPrevious: even ? (index > 0 ? false : undefined) : linked,
      differentFirstPage,
      differentOddEven,
      includePageNumber: all.some((one) => one.runs.some((run) => run.type === 'field' && run.fieldType === 'PAGE')),
      ...readPageNumbers(properties),
    })
  }

  private part(path: string, side: 'header' | 'footer', slot: string, sectionId: string): PartContent | undefined {
    if (!this.parts.has(path)) {
      this.parts.set(path, undefined)
      const part = openHeader(this.context.file, path, this.main)
      if (part.source) {
        this.context.place = { headerFooter: { sectionId, part: side, slot } }
        const root = parseElement(part.source)
        const before = this.context.contentControls.length
        const blocks = new BlockReader(this.context, part).readAll(root.children, path).finish()
        this.context.place = {}
        const around = controlsRound(this.context.contentControls.slice(before))
        const { content, watermark } = takeWatermark(markupOf(blocks, path, around))
        const text = content.map(templateText).join('\n')
        this.parts.set(path, { content, text, ...(watermark !== undefined && { watermark }) })
      }
    }
    return this.parts.get(path)
  }
}

interface PartContent {
  readonly text: string
  readonly watermark?: string
  readonly content: readonly HeaderFooterMarkup[]
}

/** A text that lies across the page stands in the header as a piece of text art; it belongs to the section. */
function takeWatermark(markup: readonly HeaderFooterMarkup[]) {
  let watermark: string | undefined
  const isOther = (run: HeaderFooterRun): boolean => {
    if (run.type !== 'object' || run.node.type !== 'inlineDrawing') return true
    const { elements, name: title = '' } = run.node
    const art = elements.find(({ name = title, text }) => name.includes('WaterMark') && text)
    watermark ??= art?.text
    return !art
  }
  const content = markup.map((one): HeaderFooterMarkup => {
    const runs = one.runs.filter(isOther)
    if (runs.length === one.runs.length) return one
    return { ...one, runs, ...(one.markup && { markup: one.markup.filter(isOther) }) }
  })
  return { content, watermark }
}

const holdsRevision = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => node.type === 'revision' || ('children' in node && holdsRevision(node.children)))

/** Blocks of a header or footer as its record has them. */
export function markupOf(
  blocks: readonly WordBlock[],
  partPath: string,
  around: ReturnType<typeof controlsRound>,
): HeaderFooterMarkup[] {
  return blocks.flatMap((block): HeaderFooterMarkup[] => {
    const ids = controlIdsRound(around, block.id)
    const controls = ids.length > 0 && { controls: ids }
    if (block.type === 'paragraph') return [{ ...paragraphMarkup(block, partPath), ...controls }]
    return block.type === 'table' ? [{ runs: [], table: block satisfies TableBlock, ...controls, partPath }] : []
  })
}

function paragraphMarkup(block: ParagraphBlock, partPath: string): HeaderFooterMarkup {
  const { format, __frame, __paragraphMarkFormat: textFormat } = block
  return {
    runs: headerFooterRunsFromInlines(block.children, partPath),
    ...(holdsRevision(block.children) && { markup: trackedRuns(block.children, partPath) }),
    format,
    ...(textFormat && { textFormat }),
    ...(format.alignment !== undefined && { alignment: format.alignment }),
    ...(format.tabStops && { tabStops: format.tabStops }),
    ...linePropertiesOf(block),
    ...(__frame && { __frame }),
    ...paragraphChanges(block),
    partPath,
  }
}

/** Changes inside of links, content controls and the like stand round their part of these instead. */
function withChangesOutside(node: InlineNode): readonly InlineNode[] {
  if (node.type === 'revision' || node.type === 'field' || !('children' in node) || !holdsRevision(node.children))
    return [node]
  return node.children
    .flatMap(withChangesOutside)
    .map((child): InlineNode =>
      child.type === 'revision'
        ? { ...child, children: [{ ...node, children: child.children }] }
        : { ...node, children: [child] },
    )
}

/** The runs with those that a pending change deletes, each naming its change. */
function trackedRuns(nodes: readonly InlineNode[], partPath: string): HeaderFooterRun[] {
  return nodes.flatMap(withChangesOutside).flatMap((node) => {
    if (node.type !== 'revision') return headerFooterRunsFromInlines([node], partPath)
    const revision = markupRevision(node)
    return headerFooterRunsFromInlines(node.children, partPath, { revision }).map((run) => ({ ...run, revision }))
  })
}

export function templateText({ runs, table }: HeaderFooterMarkup): string {
  if (table) return blockPlainText(table)
  return runs
    .map((run) => {
      if (run.type === 'field') return `{{${run.fieldType}}}`
      if (run.type === 'object') return inlineText([run.node])
      return run.type === 'tab' ? '\t' : run.text
    })
    .join('')
}
