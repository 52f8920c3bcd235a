/*
 * Brings the styles part of a document in line with the model, and builds the defaults of a new
 * document. writeStyles compares each style with the one that was read, leaves equal ones
 * untouched, and replaces, inserts or drops the rest in an EditablePart. Paragraph and character
 * styles go through writeStyle, which merges the model's values with the element that the file
 * already has. Table styles are built from the model alone, where their looks are CSS declarations
 * that the css helpers turn into borders, shading and text properties. The document's language is
 * settled before the styles, which leave it out where it equals that of the document.
 */
import { type EditableElement, EditablePart } from '@/ooxml'
import {
  type CssDeclarations,
  isGridStyle,
  type ParagraphFormat,
  stableStringify,
  type TableStyleRegion,
  type TextFormat,
  type WordDocument,
  type WordStyle,
  type WordTableStyle,
} from '@/word/model'
import { childOf, isOn, valueOf, type XmlElement } from '../xml/element'
import { ListSheet } from '../lists/labels'
import { type ParagraphProperties, paragraphRules } from './paragraph-format'
import type { SaveContext } from './part-writer'
import {
  cssPoints,
  hex,
  type PropertySource,
  tag,
  units,
  valueTag,
  writeAttributes,
  writeProperties,
} from './property-table'
import { textRules } from './text-format'

/** Built-in styles are stored in small letters where other programs look for them so. */
const storedName = ({ name, builtIn }: { readonly name: string; readonly builtIn?: boolean }) =>
  builtIn && /^(Heading|TOC \d|Header|Footer|Caption|Table of Figures|Index|Footnote|Endnote)/.test(name)
    ? name.toLowerCase()
    : name

/** Numbers are read with four decimals. */
const isAsRead = (value: unknown, read: unknown): boolean =>
  typeof value === 'number' && typeof read === 'number'
    ? Math.abs(value - read) < 1e-4
    : stableStringify(value) === stableStringify(read)

/**
 * The style as the file has it to say: values that stem from the document's defaults, and still are what they were, are
 * left out.
 */
function ownFormats(
  style: WordStyle,
  before: WordStyle | undefined,
  language: string | undefined,
): { paragraph: ParagraphFormat; text: TextFormat } {
  // A style that wasn't there before gets an empty set, so that its values are all written,
  // wherever they came from.
  const defaults = new Set(before && style.__docxTableDefaultKeys)
  const own = <Format extends object>(format: Format | undefined, old: Format | undefined) =>
    Object.fromEntries(
      Object.entries(format ?? {}).filter(([key, value]) => {
        // Keys that aren't listed as defaults belong to the style itself and stay, changed or not.
        if (!defaults.has(key)) return true
        // The document's defaults state this language already. Repeated in the style, it would
        // hold there even after the document's language changes.
        const isLanguage = key === 'language' && value === language
        return !isLanguage && !isAsRead(value, old?.[key as keyof Format])
      }),
    ) as Format
  return {
    paragraph: own(style.paragraphFormat, before?.paragraphFormat),
    text: own(style.textFormat, before?.textFormat),
  }
}

/**
 * Joins the paragraph format with what a style keeps beside it, so that one call of
 * writeProperties handles both. Keys without a value are left out rather than set to undefined.
 */
function propertiesOf(style: WordStyle, paragraph: ParagraphFormat, isNew = false): ParagraphProperties {
  // By their names some programs don't take them for headings.
  const heading = isNew && style.builtIn ? /^heading ([1-9])$/i.exec(style.name)?.[1] : undefined
  // A new built-in "heading 2" gets level 1, as levels count from 0. A level that the style itself
  // names wins, 0 included.
  const outlineLevel = style.outlineLevel ?? (heading === undefined ? undefined : Number(heading) - 1)
  return {
    format: paragraph,
    ...(outlineLevel !== undefined && { outlineLevel }),
    ...(style.listId !== undefined && { listId: style.listId }),
    ...(style.listLevel !== undefined && { listLevel: style.listLevel }),
    ...(style.__paragraphBorders && { __paragraphBorders: style.__paragraphBorders }),
  }
}

/**
 * Writes the entire element anew: what the model knows comes from the style, other children are
 * copied from the source. Without an element the style counts as new, which also lets its outline
 * level follow from its name.
 */
function writeStyle(
  save: SaveContext,
  style: WordStyle,
  before: WordStyle | undefined,
  element: XmlElement | undefined,
  source: string,
  language: string | undefined,
): string {
  // Pairs a child of the old element with the value it stood for, for writeProperties to work
  // from. A child that the file lacks gives undefined, as if there were nothing to compare with.
  const known = <Value>(name: string, value: Value): PropertySource<Value> | undefined => {
    const child = childOf(element, name)
    return child && { element: child, source, value }
  }
  // Any type but 'character' is treated as a paragraph style.
  const isParagraph = style.type !== 'character'
  const now = ownFormats(style, before, language)
  // Compared with itself, the old style loses its default values, so this is what the file itself
  // said. A default that has since changed therefore stands in `now` but not in `old`.
  const old = before && ownFormats(before, before, undefined)
  const paragraph = isParagraph
    ? writeProperties(
        save.paragraphRules,
        propertiesOf(style, now.paragraph, !element),
        old && known('w:pPr', propertiesOf(before, old.paragraph)),
      )
    : ''
  const text = writeProperties(textRules, now.text, old && known('w:rPr', old.text))
  // The mark of the default style is taken over from the file where it has one. Otherwise just the
  // style with the id Normal gets it.
  const attributes = {
    'w:type': isParagraph ? 'paragraph' : 'character',
    'w:default': element?.attributes['w:default'] ?? (style.id === 'Normal' ? '1' : undefined),
    'w:customStyle': style.builtIn ? undefined : '1',
    'w:styleId': style.id,
  }
  // An unchanged name keeps the letters that the file has.
  const name = element && before?.name === style.name ? valueOf(element, 'w:name') : storedName(style)
  // The keys serve twice: they name the children that the model decides about, and they give each
  // piece its place in the sort below.
  const written: Readonly<Record<string, string>> = {
    'w:name': valueTag('w:name', name),
    'w:basedOn': valueTag('w:basedOn', style.basedOn),
    'w:next': valueTag('w:next', style.nextStyleId),
    'w:link': valueTag('w:link', style.linkedStyleId),
    'w:qFormat': style.quickStyle ? '<w:qFormat/>' : '',
    'w:pPr': wrap('w:pPr', paragraph),
    'w:rPr': wrap('w:rPr', text),
  }
  // An empty entry counts as written too. A style that lost its `basedOn` has '' here, and the old
  // w:basedOn isn't copied back in.
  const kept = (element?.children ?? []).filter((child) => !(child.name in written))
  // Other children, such as w:uiPriority, are cut from the source letter by letter, so the offsets
  // must belong to this very text.
  const parts = [
    ...Object.entries(written),
    ...kept.map((child) => [child.name, source.slice(child.start, child.end)] as const),
  ]
  // indexOf gives -1 for an unlisted name, which becomes 0 and then Infinity, so such children go
  // last. w:name gets 1.
  const place = ([child]: readonly [string, string]) => STYLE_CHILDREN.indexOf(child) + 1 || Infinity
  // Equal places are caught first, since Infinity minus Infinity is NaN. The sort is stable, so
  // unlisted children keep their order among themselves.
  parts.sort((a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)))
  return `<w:style${writeAttributes(attributes)}>${parts.map(([, xml]) => xml).join('')}</w:style>`
}

/** What a style holds, in the order that the format demands. */
const STYLE_CHILDREN = [
  'w:name',
  'w:aliases',
  'w:basedOn',
  'w:next',
  'w:link',
  'w:autoRedefine',
  'w:hidden',
  'w:uiPriority',
  'w:semiHidden',
  'w:unhideWhenUsed',
  'w:qFormat',
  'w:locked',
  'w:personal',
  'w:personalCompose',
  'w:personalReply',
  'w:rsid',
  'w:pPr',
  'w:rPr',
]

/**
 * CSS line styles whose names differ in the format. Others are passed on under their own name.
 */
const CSS_LINES: Readonly<Record<string, string>> = { solid: 'single', none: 'nil' }

const SIDES = ['top', 'left', 'bottom', 'right'] as const

/**
 * Reads a declaration of the form "1pt solid #ff0000" and gives an empty string for any other form
 * or a missing one. `name` lets the line of one side be written as another element, such as
 * insideH.
 */
function cssLine(css: CssDeclarations | undefined, side: (typeof SIDES)[number], name: string = side): string {
  const match = /^([\d.]+[a-z]*)\s+(\w+)\s+(#\w+)$/.exec(css?.[`border-${side}`] ?? '')
  if (!match) return ''
  // Widths count in eighths of a point, with 2 as the least: 1 point gives 8, and 0.1 points would
  // give 1 and is raised to 2.
  const width = Math.max(2, Math.round((cssPoints(match[1]) ?? 0.5) * 8))
  const style = CSS_LINES[match[2]!] ?? match[2]
  return tag(`w:${name}`, { 'w:val': style, 'w:sz': width, 'w:space': 0, 'w:color': hex(match[3]) })
}

const cssBorders = (css: CssDeclarations | undefined, name: string): string =>
  wrap(name, SIDES.map((side) => cssLine(css, side)).join(''))

/** The lines round a table, and those of its cells, which stand between them. */
function tableBorders({ tableCss, cellCss }: WordTableStyle): string {
  // In a grid style the cells draw the outer lines as well, so these are taken from the cell's
  // declarations.
  const outer = isGridStyle({ tableCss, cellCss }) ? cellCss : tableCss
  // Neighbouring cells share one inner line, so either side may state it. The top is asked first,
  // and the bottom steps in when cssLine gives an empty string.
  const across = cssLine(cellCss, 'top', 'insideH') || cssLine(cellCss, 'bottom', 'insideH')
  const down = cssLine(cellCss, 'left', 'insideV') || cssLine(cellCss, 'right', 'insideV')
  return wrap('w:tblBorders', SIDES.map((side) => cssLine(outer, side)).join('') + across + down)
}

const cssShading = (css: CssDeclarations | undefined) => {
  const fill = hex(css?.['background-color'])
  return fill ? tag('w:shd', { 'w:val': 'clear', 'w:color': 'auto', 'w:fill': fill }) : ''
}

function cssText(css: CssDeclarations | undefined): string {
  if (!css) return ''
  const weight = css['font-weight']
  // A weight that is present but light gives `bold: false`, not a missing key, so a region can
  // take back boldness: "normal" becomes NaN, which is not at least 600, and "400" is below it.
  const format: TextFormat = {
    ...(css.color && { color: css.color }),
    ...(weight && { bold: weight === 'bold' || Number(weight) >= 600 }),
    ...(css['font-style'] && { italic: css['font-style'] === 'italic' }),
    ...(css['font-size'] && { fontSizePt: cssPoints(css['font-size'])! }),
    ...(css['font-family'] && { fontFamily: css['font-family'] }),
  }
  return wrap('w:rPr', writeProperties(textRules, format, undefined))
}

const wrap = (name: string, xml: string) => (xml === '' ? '' : `<${name}>${xml}</${name}>`)

/**
 * Regions whose names are shortened in the format. writeRegion uses the model's own name for the
 * others.
 */
const REGIONS: Readonly<Record<string, string>> = {
  firstColumn: 'firstCol',
  lastColumn: 'lastCol',
  band1Horizontal: 'band1Horz',
  band2Horizontal: 'band2Horz',
  band1Vertical: 'band1Vert',
  band2Vertical: 'band2Vert',
}

/**
 * Lines of the table and of the cell go to different elements, w:tblBorders and w:tcBorders, and
 * the text properties must come before both.
 */
const writeRegion = ({ type, tableCss, cellCss, textCss }: TableStyleRegion) =>
  `<w:tblStylePr w:type="${REGIONS[type] ?? type}">${cssText(textCss)}${wrap('w:tblPr', cssBorders(tableCss, 'w:tblBorders'))}` +
  `${wrap('w:tcPr', cssBorders(cellCss, 'w:tcBorders') + cssShading(cellCss))}</w:tblStylePr>`

function writeTableStyle(save: SaveContext, style: WordTableStyle): string {
  const { paragraphDefaults, textDefaults, bandSizes, cellCss } = style
  // A side without a readable width is left out, while a width of 0 is written, because it says
  // that there is no padding.
  const padding = (['top', 'left', 'bottom', 'right'] as const)
    .map((side) => {
      const width = cssPoints(cellCss?.[`padding-${side}`])
      return width === undefined ? '' : tag(`w:${side}`, { 'w:w': units(width), 'w:type': 'dxa' })
    })
    .join('')
  const table =
    valueTag('w:tblStyleRowBandSize', bandSizes?.rows) +
    valueTag('w:tblStyleColBandSize', bandSizes?.columns) +
    tableBorders(style) +
    wrap('w:tblCellMar', padding)
  // Corners follow the other regions, each as an element of its own.
  const regions = [...(style.regions ?? []), ...(style.cornerRegions ?? [])].map(writeRegion)
  const attributes = {
    'w:type': 'table',
    'w:default': style.isDefault ? '1' : undefined,
    'w:customStyle': style.builtIn ? undefined : '1',
    'w:styleId': style.id,
  }
  return (
    `<w:style${writeAttributes(attributes)}>${valueTag('w:name', style.name)}${valueTag('w:basedOn', style.basedOn)}` +
    `${style.quickStyle ? '<w:qFormat/>' : ''}${wrap('w:pPr', writeProperties(save.paragraphRules, { format: paragraphDefaults ?? {} }, undefined))}` +
    `${wrap('w:rPr', writeProperties(textRules, textDefaults ?? {}, undefined))}${wrap('w:tblPr', table)}` +
    `${wrap('w:tcPr', cssShading(cellCss))}${regions.join('')}</w:style>`
  )
}

/** What paragraphs of a new document have unless a style says otherwise. The styles of tables win over that only. */
export function writeDocumentDefaults(styles: readonly WordStyle[]): string {
  const normal = styles.find(({ id }) => id === 'Normal')
  const { paragraphFormat = {}, textFormat = {}, __docxTableDefaultKeys: keys = [] } = normal ?? {}
  // Just the paragraph values marked as defaults go in here; the others belong to Normal itself.
  // The text format below is taken whole.
  const format = Object.fromEntries(Object.entries(paragraphFormat).filter(([key]) => keys.includes(key)))
  // A list sheet without lists will do, as the format handed over carries no list of its own.
  const properties = writeProperties(paragraphRules(new ListSheet([], [])), { format }, undefined)
  // Without paragraph values there is no defaults element at all, whatever the text format holds.
  if (properties === '') return ''
  // Some programs write text in tables with the size that stands here, whatever the paragraph's style says.
  const text = wrap('w:rPr', writeProperties(textRules, textFormat, undefined)) || '<w:rPr/>'
  return `<w:docDefaults><w:rPrDefault>${text}</w:rPrDefault><w:pPrDefault><w:pPr>${properties}</w:pPr></w:pPrDefault></w:docDefaults>`
}

/** Letters of these scripts don't go by the language of Latin ones. */
const OWN_LANGUAGES = [
  ['w:eastAsia', /^(?:ja|ko|zh)\b/i],
  ['w:bidi', /^(?:ar|ckb|dv|fa|he|ps|sd|syr|ug|ur|yi)\b/i],
] as const

/**
 * The language of text that names none stands in the document's defaults. It is that of Latin letters too, by which a
 * document's language is known.
 */
function writeLanguage(root: EditableElement, language: string | undefined): void {
  const run = root.ensure('w:docDefaults').ensure('w:rPrDefault').ensure('w:rPr')
  const element = run.ensure('w:lang')
  element.set('w:val', language)
  // "ja-JP" is written to w:val and w:eastAsia, "he-IL" to w:val and w:bidi, "en-US" to w:val
  // alone. The word boundary keeps "fao" from passing as "fa".
  for (const [attribute, pattern] of OWN_LANGUAGES)
    if (language !== undefined && pattern.test(language)) element.set(attribute, language)
}

/** Changed, new and deleted styles in the place of what the part says about them. */
export function writeStyles(save: SaveContext, document: WordDocument, original: WordDocument, source: string): string {
  const part = new EditablePart(source)
  const { root } = part
  // Of two with the same name, the first one holds.
  const elements = new Map(root.children.toReversed().map((element) => [element.attributes['w:styleId'], element]))
  // Paragraph, character and table styles share one map, as ids are looked up across all of them.
  const known = new Map([...original.styles, ...original.tableStyles].map((style) => [style.id, style]))
  const isKept = new Set([...document.styles, ...document.tableStyles].map((style) => style.id))
  // Takes a function for the XML, so that nothing is built for a style that stays. A style without
  // an element in the part is inserted, even if the model had it before.
  const write = <Style extends { readonly id: string }>(style: Style, make: () => string) => {
    const before = known.get(style.id)
    const element = elements.get(style.id)
    // The same object can't have changed, which spares the comparison of its text. An equal copy
    // is caught by the next line.
    if (element && (before as unknown) === style) return
    if (element && before && stableStringify(before) === stableStringify(style)) return
    if (element) root.replace(element, make())
    else root.insert(make())
  }
  const { language } = document.metadata
  if (language !== original.metadata.language) writeLanguage(root, language)
  for (const style of document.styles) {
    write(style, () =>
      writeStyle(save, style, known.get(style.id) as WordStyle | undefined, elements.get(style.id), source, language),
    )
  }
  for (const style of document.tableStyles) write(style, () => writeTableStyle(save, style))
  // Drops just what the model had read and no longer holds. Styles that it never knew stay, as do
  // default styles and children that aren't styles.
  for (const element of root.children) {
    const id = element.attributes['w:styleId']
    const isStyle = element.name === 'w:style' && id !== undefined && known.has(id)
    if (isStyle && !isKept.has(id) && !isOn(element.attributes['w:default'] ?? '0')) root.drop(element)
  }
  return part.write()
}
