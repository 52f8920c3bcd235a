import { workInSlices } from '@/core/artifacts'
import { type RenderChart, type ThemeFonts, withThemeFonts } from '@/graphics/charts'
import {
  collectFontRequirements,
  fontLineHeightRatios,
  type FontRequirement,
  normalizeFontFamilyKey,
  readableSymbol,
} from '@/text/fonts'
import { splitGraphemes } from '@/text/scripts'
import {
  drawnSettings,
  fontRuns,
  layoutSettings,
  namedFontRuns,
  splitSymbolRuns,
  withLayoutSettings,
} from '@/word/layout'
import {
  type AdvancedObject,
  type ExtendedChart,
  type HeaderFooter,
  type InlineNode,
  type ParagraphBlock,
  resolveParagraphFormats,
  resolveRunTextFormat,
  type RichTextParagraph,
  type TextFormat,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
  type WordStyle,
} from '@/word/model'

/** One face that a document uses, with what it has to show. */
interface FaceUse {
  readonly family: string
  readonly weight: 400 | 700
  readonly style: 'normal' | 'italic'
  readonly languages: Set<string>
  readonly characters: Set<string>
}

const isGeneric = (family: string) =>
  /^(?:serif|sans-serif|monospace|cursive|fantasy|system-ui)$/i.test(family) || family.startsWith('var(')

const IDEOGRAPH = /\p{Unified_Ideograph}/u

/** Characters are those that a reader sees as one; white space needs no font. */
class FaceUses {
  readonly faces = new Map<string, FaceUse>()
  /** Ideographs by the faces that the document names for them, which needn't have them. */
  readonly ideographs = new Map<string, FaceUse>()

  add(family: string | undefined, { bold, italic, language }: TextFormat, text: string): void {
    const name = family?.trim()
    if (!name || isGeneric(name)) return
    const [weight, style] = [bold ? 700 : 400, italic ? 'italic' : 'normal'] as const
    const face = faceIn(this.faces, name, weight, style)
    if (language) face.languages.add(language)
    for (const character of splitGraphemes(text)) if (character.trim()) face.characters.add(character)
  }

  addIdeographs(family: string, { bold, italic, language }: TextFormat, text: string): void {
    const face = faceIn(this.ideographs, family, bold ? 700 : 400, italic ? 'italic' : 'normal')
    if (language) face.languages.add(language)
    for (const character of text) if (IDEOGRAPH.test(character)) face.characters.add(character)
  }

  merge(other: FaceUses): void {
    mergeFaces(this.faces, other.faces)
    mergeFaces(this.ideographs, other.ideographs)
  }
}

type Faces = Map<string, FaceUse>

/** "+mj-lt" and "+mn-lt" stand for the fonts of the document's theme. */
const isThemeName = ({ family }: Pick<FaceUse, 'family'>) => family.startsWith('+')

function faceIn(faces: Faces, family: string, weight: FaceUse['weight'], style: FaceUse['style']): FaceUse {
  const key = `${family.toLowerCase()}\0${weight}\0${style}`
  let face = faces.get(key)
  if (!face) {
    face = { family, weight, style, languages: new Set(), characters: new Set() }
    faces.set(key, face)
  }
  return face
}

function mergeFaces(faces: Faces, others: Faces): void {
  for (const { family, weight, style, languages, characters } of others.values()) {
    const face = faceIn(faces, family, weight, style)
    for (const language of languages) face.languages.add(language)
    for (const character of characters) face.characters.add(character)
  }
}

interface KnownUses {
  readonly styles: readonly WordStyle[]
  readonly language: string | undefined
  readonly uses: FaceUses
}
/** The uses of one block. They hold as long as block and styles are the same records, and ideographs read the same. */
const knownBlocks = new WeakMap<WordBlock, KnownUses>()

function blockUses(block: WordBlock, styles: readonly WordStyle[]): FaceUses {
  const known = knownBlocks.get(block)
  const { ideographLanguage: language } = layoutSettings()
  if (known?.styles === styles && known.language === language) return known.uses
  const uses = new FaceUses()
  walkInlineNodes([block], (node, paragraph) => addNode(uses, styles, paragraph, node))
  knownBlocks.set(block, { styles, language, uses })
  return uses
}

function addNode(uses: FaceUses, styles: readonly WordStyle[], paragraph: ParagraphBlock, node: InlineNode): void {
  if (node.type === 'text') {
    const format = resolveRunTextFormat(styles, node.format, resolveParagraphFormats(styles, paragraph).textFormat)
    addText(uses, format, node.text)
    for (const { symbol } of splitSymbolRuns(node, format) ?? []) {
      if (symbol) uses.add(symbol.format.fontFamily, symbol.format, symbol.text)
    }
  } else if (node.type === 'inlinePicture' && node.extendedChart) {
    addExtendedChart(uses, node.extendedChart)
  } else if (node.type === 'inlineDrawing') {
    for (const element of node.elements) {
      for (const block of element.textBlocks ?? []) uses.merge(blockUses(block, styles))
    }
    const { advancedObject, ...drawing } = node
    if (advancedObject?.kind === 'chart') addChart(uses, advancedObject)
    addRecords(uses, advancedObject?.kind === 'chart' ? drawing : node)
  }
}

/** The signs of numbers on axes and at points. */
const NUMBERS = '0123456789.,-%'

function addExtendedChart(uses: FaceUses, chart: ExtendedChart): void {
  const { title, rows = [], categories = [], series = [], category_axis: across, value_axis: up, style = {} } = chart
  const names = [...categories, ...rows.flatMap((row) => row.categories), ...series.map(({ name }) => name)]
  // The legend of a waterfall names its kinds of steps.
  const text = [title, across?.title, up?.title, ...names, NUMBERS, 'IncreaseDecreaseTotal'].join('')
  for (const look of Object.values(style)) uses.add(look.fontFamily, look, text)
}

/** Any of a chart's fonts may have to show any of its texts. */
function addChart(uses: FaceUses, object: AdvancedObject): void {
  const { data, themeFonts = {} } = object as { data?: { drawing?: RenderChart }; themeFonts?: ThemeFonts }
  const { drawing } = data ?? {}
  if (!drawing) return
  const { title, axes = {}, series } = drawing
  const titles = [title, ...Object.values(axes).map((axis) => axis?.title)]
  const names = series.flatMap(({ name, categories = [] }) => [name, ...categories])
  const text = [...titles, ...names, NUMBERS].join('')
  const { major = '+mj-lt', minor = '+mn-lt' } = themeFonts
  for (const { family, weight, style } of collectFontRequirements(withThemeFonts(drawing, { major, minor }))) {
    uses.add(family, { bold: weight === 700, italic: style === 'italic' }, text)
  }
}

function addText(uses: FaceUses, format: TextFormat, text: string): void {
  for (const run of fontRuns(text, format, {})) uses.add(run.family, format, run.text)
  if (!IDEOGRAPH.test(text)) return
  for (const run of namedFontRuns(text, format, {})) {
    if (IDEOGRAPH.test(run.text) && hasKnownLines(run.family)) uses.addIdeographs(run.family, format, run.text)
  }
}

/** Whether lines of a family have a height of their own, whatever font is drawn. */
export function hasKnownLines(family: string): boolean {
  const key = normalizeFontFamilyKey(family)
  return fontLineHeightRatios.primary.has(key) || fontLineHeightRatios.secondary.has(key)
}

/** Charts and shapes name their fonts in records of many kinds. */
function addRecords(uses: FaceUses, value: unknown): void {
  for (const { family, weight, style, language, characters = '' } of collectFontRequirements(value)) {
    const format = { bold: weight === 700, italic: style === 'italic', ...(language !== undefined && { language }) }
    if (!isThemeName({ family })) uses.add(family, format, characters)
  }
}

function addRichText(
  uses: FaceUses,
  styles: readonly WordStyle[],
  paragraphs: readonly RichTextParagraph[] = [],
): void {
  for (const { runs, styleId } of paragraphs) {
    const paragraph: ParagraphBlock = {
      id: '',
      type: 'paragraph',
      children: [],
      format: {},
      ...(styleId && { styleId }),
    }
    const { textFormat } = resolveParagraphFormats(styles, paragraph)
    for (const { text, format } of runs) addText(uses, resolveRunTextFormat(styles, format, textFormat), text)
  }
}

function addHeaderFooter(uses: FaceUses, styles: readonly WordStyle[], side: HeaderFooter | undefined): void {
  for (const content of [side?.content, side?.firstPageContent, side?.evenPageContent]) {
    for (const { table, runs, textFormat, styleId } of content ?? []) {
      if (table) uses.merge(blockUses(table, styles))
      const paragraph: ParagraphBlock = {
        id: '',
        type: 'paragraph',
        children: [],
        format: {},
        ...(styleId && { styleId }),
      }
      const base = { ...resolveParagraphFormats(styles, paragraph).textFormat, ...textFormat }
      for (const run of runs) {
        if (run.type === 'object') addNode(uses, styles, paragraph, run.node)
        // Fields show numbers above all.
        else if (run.type === 'field') addText(uses, { ...base, ...run.format }, `0123456789${run.cachedText ?? ''}`)
        else if (run.type !== 'tab') addText(uses, resolveRunTextFormat(styles, run.format, base), run.text)
      }
    }
  }
}

/**
 * The fonts of an open document, each with the characters that it has had to show since the document was opened. After an
 * edit only blocks that are new are looked at.
 */
export class WordFontUsage {
  private readonly uses = new FaceUses()
  /** Blocks that were looked at with these styles, and with ideographs of this language. */
  private seen = new WeakSet<WordBlock>()
  private styles: readonly WordStyle[] | undefined
  private language: string | undefined
  private characters = ''

  /** The fonts that are needed now. */
  collect(document: WordDocument): FontRequirement[] {
    return withLayoutSettings(drawnSettings(document), () => this.collectUses(document))
  }

  /** The same in parts, between which the page lives on. The document may change meanwhile. */
  async collectInSteps(document: () => WordDocument, signal?: AbortSignal): Promise<FontRequirement[]> {
    const { blocks, styles } = document()
    const settings = drawnSettings(document())
    let next = 0
    const addNext = () => {
      if (next < blocks.length) this.addBlock(blocks[next]!, styles)
      return ++next < blocks.length
    }
    await workInSlices(() => withLayoutSettings(settings, addNext), signal)
    return this.collect(document())
  }

  private addBlock(block: WordBlock, styles: readonly WordStyle[]): void {
    const { ideographLanguage: language } = layoutSettings()
    if (styles !== this.styles || language !== this.language) this.seen = new WeakSet()
    this.styles = styles
    this.language = language
    if (this.seen.has(block)) return
    this.seen.add(block)
    this.uses.merge(blockUses(block, styles))
  }

  private collectUses(document: WordDocument): FontRequirement[] {
    const { uses } = this
    const { blocks, styles, numberingDefinitions, sections, footnotes, endnotes } = document
    for (const block of blocks) this.addBlock(block, styles)
    for (const { levels } of numberingDefinitions) {
      for (const { markerFontFamily, levelText = '' } of levels) {
        uses.add(markerFontFamily, {}, levelText)
        const symbol = markerFontFamily && levelText.length === 1 && readableSymbol(markerFontFamily, levelText)
        if (symbol) uses.add(symbol.family, {}, symbol.text)
      }
    }
    for (const { header, footer } of sections) {
      addHeaderFooter(uses, styles, header)
      addHeaderFooter(uses, styles, footer)
    }
    for (const { body } of [...footnotes, ...endnotes]) addRichText(uses, styles, body)
    const { major, minor } = document.themeFonts ?? {}
    for (const use of Array.from(uses.faces.values()).filter(isThemeName)) {
      const family = use.family.startsWith('+mj') ? major : minor
      if (family) mergeFaces(uses.faces, new Map([[family, { ...use, family }]]))
    }
    const usage = [...uses.faces.values()]
      .filter((use) => !isThemeName(use))
      .map(requirementOf)
      .sort((a, b) => a.family.localeCompare(b.family))
    this.characters = usage.map((one) => one.characters ?? '').join('')
    return usage
  }

  /**
   * The faces that ideographs are set in, as collected last: a host's fonts say which other face has those that they lack.
   */
  get ideographs(): FontRequirement[] {
    return Array.from(this.uses.ideographs.values(), (use) => ({ ...requirementOf(use), purpose: 'measure' }))
  }

  /** Whether a typed text has characters that no font was asked for yet. */
  hasNewCharacters(text: string): boolean {
    return Array.from(text).some((character) => character.trim() !== '' && !this.characters.includes(character))
  }
}

function requirementOf({ family, weight, style, languages, characters }: FaceUse): FontRequirement {
  const [language] = languages
  return {
    family,
    weight,
    style,
    purpose: 'render',
    ...(characters.size > 0 && { characters: [...characters].join('') }),
    ...(language !== undefined && { language }),
  }
}

/** The fonts that a document uses, each with its characters. */
export const collectWordFontUsage = (document: WordDocument): FontRequirement[] => new WordFontUsage().collect(document)
