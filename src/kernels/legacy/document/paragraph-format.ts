/*
 * Turns the layout of a paragraph into WordprocessingML elements keyed by name, so that they can
 * be compared one by one with those of a style. paragraphElements leaves out whatever is at its
 * default, and a missing key therefore means "default". When a style sets something that its
 * paragraph lacks, differenceOf fetches the text that takes it back from PARAGRAPH_DEFAULTS.
 * PARAGRAPH_ORDER decides the order of the output.
 */
import { type Border, borderElement } from './borders'
import type { Colors } from './look'
import type { Elements } from './text-format'

export interface TabStop {
  readonly position: number
  readonly kind: string
  readonly leader: string | undefined
}

/** Distances are in twentieths of a point. */
export interface ParagraphFormat {
  style: number
  align?: string
  /** Whether "left" means where lines begin, also where they run from right to left. */
  isAlignLogical?: boolean
  left?: number
  right?: number
  first?: number
  before?: number
  after?: number
  line?: number
  isLineMultiple?: boolean
  keepNext?: boolean
  keepLines?: boolean
  pageBreakBefore?: boolean
  contextualSpacing?: boolean
  rightToLeft?: boolean
  outline?: number
  background?: number
  list?: number
  level?: number
  tabs: readonly TabStop[]
  borders: Readonly<Record<string, Border>>
  /** How deep in tables it stands; 0 outside. */
  depth: number
  isInTable?: boolean
}

/**
 * Gives a new object on each call, so a caller may change its fields without touching other
 * paragraphs.
 */
export const plainParagraph = (): ParagraphFormat => ({ style: 0, tabs: [], borders: {}, depth: 0 })

/** The newer format counts from where lines begin. */
function alignOf({ align, isAlignLogical, rightToLeft }: ParagraphFormat): string | undefined {
  // A side given as seen on the page is swapped in right-to-left paragraphs: "right" becomes
  // "left", where lines begin. Centred and other values stay.
  if (!rightToLeft || isAlignLogical) return align
  return align === 'right' ? 'left' : align === 'left' ? 'right' : align
}

/** In the newer format zero means no list; here it may be one. */
export const listNumber = (list: number): number => list + 1

export function paragraphElements(format: ParagraphFormat, colors: Colors): Elements {
  const elements = new Map<string, string>()
  const turn = (name: string, isOn: boolean | undefined) => {
    if (isOn) elements.set(name, `<w:${name}/>`)
  }
  turn('keepNext', format.keepNext)
  turn('keepLines', format.keepLines)
  turn('pageBreakBefore', format.pageBreakBefore)
  const { list, level = 0 } = format
  // Compared with undefined because list 0 is a real list; listNumber writes it as 1, since a
  // numId of 0 takes numbering away.
  if (list !== undefined) {
    elements.set('numPr', `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${listNumber(list)}"/></w:numPr>`)
  }
  const borders = ['top', 'left', 'bottom', 'right', 'between', 'bar'].flatMap((side) => {
    const border = format.borders[side]
    return border?.kind ? [borderElement(side, border, colors)] : []
  })
  if (borders.length) elements.set('pBdr', `<w:pBdr>${borders.join('')}</w:pBdr>`)
  const background = colors.hex(format.background)
  if (background) elements.set('shd', `<w:shd w:val="clear" w:color="auto" w:fill="${background}"/>`)
  if (format.tabs.length) {
    // Sorting works in place, so it is done on a copy and the format's own tabs keep their order.
    const tabs = [...format.tabs].sort((one, other) => one.position - other.position)
    const list = tabs.map(
      ({ position, kind, leader }) =>
        `<w:tab w:val="${kind}"${leader ? ` w:leader="${leader}"` : ''} w:pos="${position}"/>`,
    )
    elements.set('tabs', `<w:tabs>${list.join('')}</w:tabs>`)
  }
  turn('bidi', format.rightToLeft)
  const { before = 0, after = 0, line = 0 } = format
  // The element is compared and replaced as a whole, so a zero before or after is written out once
  // one of the three is set. A line of -240 gives 240 with the rule "exact", while 360 as a
  // multiple counts in 240ths and means one and a half lines.
  if (before || after || line) {
    // Negative distances are exact, positive ones the least.
    const rule = format.isLineMultiple ? 'auto' : line < 0 ? 'exact' : 'atLeast'
    const lines = line ? ` w:line="${Math.abs(line)}" w:lineRule="${rule}"` : ''
    elements.set('spacing', `<w:spacing w:before="${before}" w:after="${after}"${lines}/>`)
  }
  const { left = 0, right = 0, first = 0 } = format
  if (left || right || first) {
    // A negative first line hangs: left 720 with first -360 gives a hanging indent of 360, so the
    // first line starts at 360.
    const indent = first < 0 ? `w:hanging="${-first}"` : `w:firstLine="${first}"`
    elements.set('ind', `<w:ind w:left="${left}" w:right="${right}" ${indent}/>`)
  }
  turn('contextualSpacing', format.contextualSpacing)
  const align = alignOf(format)
  // Left is the default and is not written here; if the style aligns otherwise, the entry in
  // PARAGRAPH_DEFAULTS restores it.
  if (align && align !== 'left') elements.set('jc', `<w:jc w:val="${align}"/>`)
  const { outline } = format
  // Levels 0 to 8 are headings; 9 means body text, which is the default.
  if (outline !== undefined && outline < 9) elements.set('outlineLvl', `<w:outlineLvl w:val="${outline}"/>`)
  return elements
}

export const PARAGRAPH_DEFAULTS: Readonly<Record<string, string>> = {
  keepNext: '<w:keepNext w:val="0"/>',
  keepLines: '<w:keepLines w:val="0"/>',
  pageBreakBefore: '<w:pageBreakBefore w:val="0"/>',
  numPr: '<w:numPr><w:numId w:val="0"/></w:numPr>',
  shd: '<w:shd w:val="clear" w:color="auto" w:fill="auto"/>',
  bidi: '<w:bidi w:val="0"/>',
  spacing: '<w:spacing w:before="0" w:after="0" w:line="240" w:lineRule="auto"/>',
  ind: '<w:ind w:left="0" w:right="0" w:firstLine="0"/>',
  contextualSpacing: '<w:contextualSpacing w:val="0"/>',
  jc: '<w:jc w:val="left"/>',
  outlineLvl: '<w:outlineLvl w:val="9"/>',
}

/**
 * This is the sequence that the schema demands within paragraph properties. A new element must be
 * listed here as well, or differenceOf will not write it.
 */
export const PARAGRAPH_ORDER = [
  'keepNext',
  'keepLines',
  'pageBreakBefore',
  'numPr',
  'pBdr',
  'shd',
  'tabs',
  'bidi',
  'spacing',
  'ind',
  'contextualSpacing',
  'jc',
  'outlineLvl',
]
