/*
 * Works out what a worksheet's XML says around its rows once the sheet has changed. Each entry of
 * `sheetElementWriters` gets the same read-only context, compares the opened sheet with the
 * present one, and returns undefined, an empty string or new text, which `writeSheetPart` then
 * puts in place. Settings are compared by identity, so a change must arrive as a new value or
 * object, not as an edit inside the old one. Where a writer starts from the file's own element, it
 * sets just the attributes and children it knows. Columns and links are handled by separate
 * functions, which take the sheet itself and not the context.
 */
import type { CellHyperlink, HeaderFooter, PageMargins, PrintOptions } from '@/spreadsheet/session/model'
import { attributeText, escapeXml10Text } from '@/ooxml'
import type { KeptList, RowFormatTable, Sheet, SheetSettings } from '../../store'
import { toFileWidth } from '../../styles/digit-width'
import type { FileIndices } from '../bytes/file-indices'
import { passwordHashAttributes } from '../password-hash'
import { areaName, cellName, parseArea } from '../references'
import { fileWidthFromCharacters, SHEET_PROTECTION_FLAGS } from '../read/sheet-settings'
import { sourceElement } from './source-element'
import { childOf, type XmlNode } from '../xml-tree'

/** The order in which a sheet's elements must stand. */
export const SHEET_ELEMENT_ORDER = [
  'sheetPr',
  'dimension',
  'sheetViews',
  'sheetFormatPr',
  'cols',
  'sheetData',
  'sheetCalcPr',
  'sheetProtection',
  'protectedRanges',
  'scenarios',
  'autoFilter',
  'sortState',
  'dataConsolidate',
  'customSheetViews',
  'mergeCells',
  'phoneticPr',
  'conditionalFormatting',
  'dataValidations',
  'hyperlinks',
  'printOptions',
  'pageMargins',
  'pageSetup',
  'headerFooter',
  'rowBreaks',
  'colBreaks',
  'customProperties',
  'cellWatches',
  'ignoredErrors',
  'smartTags',
  'drawing',
  'legacyDrawing',
  'legacyDrawingHF',
  'drawingHF',
  'picture',
  'oleObjects',
  'controls',
  'webPublishItems',
  'tableParts',
  'extLst',
] as const

/** What an element's writer needs: the sheet's text and root as they were opened, and the sheet as it is now. */
export interface SheetElementContext {
  /**
   * Belongs together with `root`: writers cut the source of nodes out of this very text.
   */
  readonly text: string
  readonly root: XmlNode
  /**
   * Without the colon, and empty when the file uses none; `p` adds the colon for markup written by
   * hand.
   */
  readonly prefix: string
  readonly sheet: Sheet
  readonly before: Sheet
  /**
   * Serves both `sheet` and `before`, so the format numbers of the opened rows must still resolve
   * in it.
   */
  readonly rowFormats: RowFormatTable
  /** Pixels of a digit in the default font. */
  readonly digitWidth: number
}

/**
 * Starts from the file's element if the root has one, otherwise from a blank one.
 */
const element = ({ text, root, prefix }: SheetElementContext, name: string) =>
  sourceElement(text, childOf(root, name), name, prefix)

/**
 * Gives 'x:' for the prefix 'x', and an empty string when there is none.
 */
const p = (context: SheetElementContext) => context.prefix && `${context.prefix}:`

/** How deep rows and columns are grouped: other programs leave so much room for the buttons of groups. */
function outlineDepths({ cells, columns }: Sheet, formats: RowFormatTable): readonly [rows: number, columns: number] {
  let deepest = 0
  for (const block of cells.blocks) {
    // Neighbouring rows often share a format, so a run of equal numbers is looked up once.
    // Starting at 0 also skips rows without a format: for the numbers 0, 0, 3, 3, 5 just 3 and 5
    // are looked up.
    let last = 0
    for (const number of block?.rows ?? []) {
      if (number === last) continue
      last = number
      deepest = Math.max(deepest, formats.get(number).outline ?? 0)
    }
  }
  return [deepest, columns.reduce((most, { outline = 0 }) => Math.max(most, outline), 0)]
}

/** Whether one of these settings differs from the opened sheet's. */
function differs({ sheet, before }: SheetElementContext, ...names: readonly (keyof SheetSettings)[]): boolean {
  // Compares with `!==`: an equal object that was built anew counts as a change, and its element
  // is written again.
  return names.some((name) => sheet.settings[name] !== before.settings[name])
}

/** Gives the new text of an element, empty to leave it out; undefined keeps what the file has. */
export type SheetElementWriter = (context: SheetElementContext) => string | undefined

/**
 * A key must also stand in SHEET_ELEMENT_ORDER. One that doesn't gets the index -1 in
 * `writeSheetPart`, and its new element would go ahead of the others. The order of the keys here
 * has no effect on the file.
 */
export const sheetElementWriters: Readonly<Record<string, SheetElementWriter>> = {
  // Three children of one element depend on different settings, so each is replaced only if its
  // own settings changed. `pageSetup` matters here too, because the switch for fitting to pages is
  // a child of this element and not of `pageSetup`.
  sheetPr(context) {
    if (!differs(context, 'tabColor', 'summaryBelow', 'summaryRight', 'pageSetup')) return undefined
    const { text, root, prefix, sheet } = context
    const { tabColor, summaryBelow, summaryRight, pageSetup } = sheet.settings
    const properties = element(context, 'sheetPr')
    const source = childOf(root, 'sheetPr')
    const order = ['tabColor', 'outlinePr', 'pageSetUpPr']
    // The first character of the colour is cut off and full opacity put in front: '#3366CC'
    // becomes 'FF3366CC'.
    if (differs(context, 'tabColor')) {
      properties.setMarkup('tabColor', tabColor ? `<${p(context)}tabColor rgb="FF${tabColor.slice(1)}"/>` : '', order)
    }
    if (differs(context, 'summaryBelow', 'summaryRight')) {
      const outline = sourceElement(text, childOf(source, 'outlinePr'), 'outlinePr', prefix)
      // The schema takes a missing attribute as true, so only false is written; true and unset
      // both leave it out.
      outline.set('summaryBelow', summaryBelow === false ? false : undefined)
      outline.set('summaryRight', summaryRight === false ? false : undefined)
      properties.setMarkup('outlinePr', outline.isBare ? '' : String(outline), order)
    }
    if (differs(context, 'pageSetup')) {
      const page = sourceElement(text, childOf(source, 'pageSetUpPr'), 'pageSetUpPr', prefix)
      // Zero counts as a given number of pages, so the test is against undefined and not for
      // truth.
      const fits = pageSetup?.fitToWidth !== undefined || pageSetup?.fitToHeight !== undefined
      page.set('fitToPage', fits ? true : undefined)
      properties.setMarkup('pageSetUpPr', page.isBare ? '' : String(page), order)
    }
    return properties.isBare ? '' : String(properties)
  },

  // Runs without a check for changes, since the used area follows from the cells and not from a
  // setting. An empty sheet gets 'A1'.
  dimension(context) {
    const used = context.sheet.cells.usedArea()
    return `<${p(context)}dimension ref="${used ? areaName(used) : 'A1'}"/>`
  },

  sheetViews(context) {
    const { text, root, prefix, sheet } = context
    if (!differs(context, 'frozenRows', 'frozenColumns', 'showGridLines', 'showRowColHeaders', 'zoom')) return undefined
    const views = childOf(root, 'sheetViews')
    const source = childOf(views, 'sheetView')
    const view = sourceElement(text, source, 'sheetView', prefix)
    const { frozenRows, frozenColumns, showGridLines, showRowColHeaders = true, zoom } = sheet.settings
    // The schema requires this attribute. It is set only on a view made here, so that a view from
    // the file keeps its own number.
    if (!source) view.set('workbookViewId', 0)
    view.set('showGridLines', showGridLines ? undefined : false)
    view.set('showRowColHeaders', showRowColHeaders ? undefined : false)
    if (differs(context, 'zoom')) view.set('zoomScale', zoom)
    if (differs(context, 'frozenRows', 'frozenColumns')) {
      // With two frozen rows and no frozen columns, `ySplit` is 2, the active pane is 'bottomLeft'
      // and the top left cell is the one at row index 2, column index 0, the first that scrolls.
      // With nothing frozen `active` comes out as 'topRight', which has no effect because the pane
      // is left out.
      const isFrozen = frozenRows > 0 || frozenColumns > 0
      const active = frozenRows && frozenColumns ? 'bottomRight' : frozenRows ? 'bottomLeft' : 'topRight'
      const pane = sourceElement(text, childOf(source, 'pane'), 'pane', prefix)
        .set('xSplit', frozenColumns || undefined)
        .set('ySplit', frozenRows || undefined)
        .set('topLeftCell', cellName(frozenRows, frozenColumns))
        .set('activePane', active)
        .set('state', 'frozen')
      // The list is the order of the view's children in the schema; a new pane must come before
      // the selections.
      view.setMarkup('pane', isFrozen ? String(pane) : '', ['pane', 'selection', 'pivotSelection', 'extLst'])
      // Selections belong to panes that may be gone.
      view.setMarkup('selection', '')
    }
    return String(sourceElement(text, views, 'sheetViews', prefix).setMarkup('sheetView', String(view)))
  },

  sheetFormatPr(context) {
    const { sheet, before, rowFormats, digitWidth } = context
    // Outline depths follow from rows and columns, not from settings, so they are worked out for
    // both states of the sheet and compared. Grouping rows alone is thus enough to have this
    // element written.
    const [rows, columns] = outlineDepths(sheet, rowFormats)
    const [rowsBefore, columnsBefore] = outlineDepths(before, rowFormats)
    const isOther = differs(context, 'defaultRowHeight', 'defaultColumnWidth')
    if (!isOther && rows === rowsBefore && columns === columnsBefore) return undefined
    const { defaultRowHeight = 21, defaultColumnWidth = 15.29 } = sheet.settings
    const format = element(context, 'sheetFormatPr')
    // The schema requires a row height, also when only the depth of groups changed and the file
    // had no such element.
    if (format.isBare) format.set('defaultRowHeight', defaultRowHeight)
    if (isOther) {
      format
        .set('defaultRowHeight', defaultRowHeight)
        .set('customHeight', true)
        .set('defaultColWidth', toFileWidth(fileWidthFromCharacters(defaultColumnWidth), digitWidth))
    }
    // A depth of 0 becomes undefined, so no level is given once the last group is gone.
    if (rows !== rowsBefore) format.set('outlineLevelRow', rows || undefined)
    if (columns !== columnsBefore) format.set('outlineLevelCol', columns || undefined)
    return String(format)
  },

  sheetProtection(context) {
    if (!differs(context, 'protection')) return undefined
    const { protection } = context.sheet.settings
    // Switching protection off removes the whole element, and the password hash with it.
    if (!protection?.enabled) return ''
    // Starts from nothing instead of the file's element, so that no flag or hash of the earlier
    // protection stays behind.
    const protector = sourceElement('', undefined, 'sheetProtection', context.prefix)
    for (const [name, value] of Object.entries(passwordHashAttributes(protection.hash))) protector.set(name, value)
    protector.set('sheet', true)
    for (const [name, absent] of Object.entries(SHEET_PROTECTION_FLAGS)) {
      // A flag that isn't given takes the value that its absence stands for, and such values
      // aren't written. A flag whose absence means true therefore appears only when it is false.
      const value = protection[name as keyof typeof SHEET_PROTECTION_FLAGS] ?? absent
      if (value !== absent) protector.set(name, value)
    }
    return String(protector)
  },

  scenarios(context) {
    if (!differs(context, 'scenarios')) return undefined
    const prefix = p(context)
    const list = context.sheet.settings.scenarios ?? []
    if (!list.length) return ''
    // The element is built wholly from the settings. `count` is taken from the cells just made, so
    // two values give count="2"; a null value becomes an empty `val`.
    const items = list.map(({ name, values, comment }) => {
      const cells = Object.entries(values).map(
        ([address, value]) =>
          `<${prefix}inputCells r="${attributeText(address)}" val="${attributeText(String(value ?? ''))}"/>`,
      )
      const note = comment ? ` comment="${attributeText(comment)}"` : ''
      return `<${prefix}scenario name="${attributeText(name)}" count="${cells.length}"${note}>${cells.join('')}</${prefix}scenario>`
    })
    return `<${prefix}scenarios>${items.join('')}</${prefix}scenarios>`
  },

  mergeCells(context) {
    const { sheet, before } = context
    // Merges lie on the sheet and not in its settings, so they are compared directly, again by
    // identity.
    if (sheet.merges === before.merges) return undefined
    // The schema wants at least one item in the list, so an empty list drops the element.
    if (!sheet.merges.length) return ''
    const items = sheet.merges.map((area) => `<${p(context)}mergeCell ref="${areaName(area)}"/>`)
    return `<${p(context)}mergeCells count="${items.length}">${items.join('')}</${p(context)}mergeCells>`
  },

  printOptions(context) {
    if (!differs(context, 'printOptions')) return undefined
    const options: PrintOptions = context.sheet.settings.printOptions ?? {}
    // Each of these is false when missing, so false becomes undefined; if nothing remains, the
    // element goes.
    const written = element(context, 'printOptions')
      .set('horizontalCentered', options.horizontalCentered || undefined)
      .set('verticalCentered', options.verticalCentered || undefined)
      .set('headings', options.printHeadings || undefined)
      .set('gridLines', options.printGridLines || undefined)
    return written.isBare ? '' : String(written)
  },

  pageMargins(context) {
    if (!differs(context, 'pageMargins')) return undefined
    // The schema requires all six margins, so those not given are filled in: { left: 1 } is
    // written with left 1, right 0.7, top and bottom 0.75, header and footer 0.3.
    const defaults: Required<PageMargins> = { left: 0.7, right: 0.7, top: 0.75, bottom: 0.75, header: 0.3, footer: 0.3 }
    const written = element(context, 'pageMargins')
    for (const [name, value] of Object.entries({ ...defaults, ...context.sheet.settings.pageMargins })) {
      written.set(name, value)
    }
    return String(written)
  },

  pageSetup(context) {
    if (!differs(context, 'pageSetup')) return undefined
    const { orientation, paperSize, scale, fitToWidth, fitToHeight } = context.sheet.settings.pageSetup ?? {}
    const written = element(context, 'pageSetup').set('orientation', orientation).set('paperSize', paperSize)
    // The other kind of scaling keeps its numbers in the file.
    if (fitToWidth !== undefined || fitToHeight !== undefined) {
      // One page is what a missing attribute means, so 1 is left out, while 0, for as many pages
      // as needed, is written. Width 1 with height 0 thus sets only `fitToHeight`. These numbers
      // take effect through `fitToPage`, which the `sheetPr` writer sets from the same settings.
      written.set('fitToWidth', fitToWidth === 1 ? undefined : fitToWidth)
      written.set('fitToHeight', fitToHeight === 1 ? undefined : fitToHeight)
    } else written.set('scale', scale === 100 ? undefined : scale)
    return written.isBare ? '' : String(written)
  },

  headerFooter(context) {
    if (!differs(context, 'headerFooter')) return undefined
    const value: HeaderFooter = context.sheet.settings.headerFooter ?? {}
    const written = element(context, 'headerFooter')
      .set('differentOddEven', value.differentOddEven || undefined)
      .set('differentFirst', value.differentFirst || undefined)
      .set('scaleWithDoc', value.scaleWithDoc === false ? false : undefined)
      .set('alignWithMargins', value.alignWithMargins === false ? false : undefined)
    // The names serve as keys of the settings, as tags and as the sequence that the schema
    // demands. An empty text removes its element.
    const order = ['oddHeader', 'oddFooter', 'evenHeader', 'evenFooter', 'firstHeader', 'firstFooter'] as const
    for (const name of order) {
      const text = value[name]
      const tag = p(context) + name
      written.setMarkup(name, text ? `<${tag}>${escapeXml10Text(text)}</${tag}>` : '', order)
    }
    return written.isBare ? '' : String(written)
  },

  // 16383 is the index of the last column, so each break reaches across the full width of the
  // sheet.
  rowBreaks: (context) =>
    differs(context, 'rowPageBreaks')
      ? breaks(context, 'rowBreaks', context.sheet.settings.rowPageBreaks, 16383)
      : undefined,
  // 1048575 is the index of the last row, so each break reaches down the full height.
  colBreaks: (context) =>
    differs(context, 'columnPageBreaks')
      ? breaks(context, 'colBreaks', context.sheet.settings.columnPageBreaks, 1048575)
      : undefined,
  // The name is needed only for an element made anew, as the schema requires one; items from the
  // file keep theirs.
  protectedRanges: (context) =>
    keptList(context, 'protectedRanges', 'protectedRange', context.sheet.settings.openAreas, 'name="Range1"'),
  ignoredErrors: (context) =>
    keptList(
      context,
      'ignoredErrors',
      'ignoredError',
      context.sheet.settings.ignoredNumberAsText,
      'numberStoredAsText="1"',
    ),
}

/** The elements stay as they are, but go along with their cells. The copy of a sheet has those that are understood. */
function keptList(
  context: SheetElementContext,
  name: KeptList,
  item: string,
  understood: readonly string[] | undefined,
  attributes: string,
): string | undefined {
  // Holds one list of areas for each of the file's items that has a `sqref`, in the same order.
  // The same object as before means that no area moved.
  const places = context.sheet.settings.keptAreas?.[name]
  if (!places || places === context.before.settings.keptAreas?.[name]) return undefined
  // Without an element to start from, one item is made that names all understood areas together,
  // separated by spaces.
  if (!childOf(context.root, name)) {
    if (!understood?.length) return undefined
    const sqref = attributeText(understood.join(' '))
    return `<${p(context)}${name}><${p(context)}${item} sqref="${sqref}" ${attributes}/></${p(context)}${name}>`
  }
  const list = element(context, name)
  // Positions in `places` count only children with a `sqref`, so others, such as an extension
  // list, must not shift them.
  const items = list.children.filter((child) => 'sqref' in child.attributes)
  // An empty list means that the item's cells are gone, and the item with them. For a child
  // without `sqref` the index is -1, the lookup gives undefined, and the child stays.
  const left = list.children.filter((child) => places[items.indexOf(child)]?.length !== 0)
  items.forEach((child, index) => child.set('sqref', places[index]!.join(' ')))
  // Children without areas can't hold up the element alone. With places [['A1:B2'], []] the first
  // item and an extension list remain; with [[], []] the whole element goes.
  return left.some((child) => items.includes(child)) ? String(list.setChildren(left)) : ''
}

function breaks(context: SheetElementContext, name: string, indices: readonly number[] = [], max: number): string {
  if (!indices.length) return ''
  const prefix = p(context)
  // Indices count from 0 and ids from 1, so index 9 becomes id 10. All breaks are marked as
  // manual, which is why both counts below are equal.
  const items = indices.map((index) => `<${prefix}brk id="${index + 1}" max="${max}" man="1"/>`)
  return `<${prefix}${name} count="${items.length}" manualBreakCount="${items.length}">${items.join('')}</${prefix}${name}>`
}

/** The `cols` element. */
export function writeColumns(
  { columns, settings }: Sheet,
  prefix: string,
  styles: FileIndices,
  digitWidth: number,
): string {
  // Here `prefix` already ends in its colon, unlike the one in SheetElementContext. The schema
  // allows no empty `cols`, so without columns there is no element.
  if (!columns.length) return ''
  // A column may have a format but no width of its own; it is then written with the sheet's
  // default.
  const usual = fileWidthFromCharacters(settings.defaultColumnWidth ?? 15.29)
  const items = columns.map((format) => {
    // `first` and `last` count from 0 and include both ends: 0 and 2 become min 1 and max 3. A
    // `style` of 0 means none, and others are one too high, so 5 asks for style 4. `attributes`
    // goes in as it is and must bring its leading space.
    const { first, last, width, customWidth, hidden, style, outline, collapsed, attributes = '' } = format
    return (
      `<${prefix}col min="${first + 1}" max="${last + 1}"` +
      ` width="${toFileWidth(width ?? usual, digitWidth)}"` +
      (style ? ` style="${styles.of(style - 1)}"` : '') +
      (hidden ? ' hidden="1"' : '') +
      (customWidth ? ' customWidth="1"' : '') +
      (outline ? ` outlineLevel="${outline}"` : '') +
      (collapsed ? ' collapsed="1"' : '') +
      `${attributes}/>`
    )
  })
  return `<${prefix}cols>${items.join('')}</${prefix}cols>`
}

/**
 * A cell with its link, both indices counted from 0. Cells may share one link object, and
 * `writeHyperlinks` groups them by that identity.
 */
export interface PlacedLink {
  readonly row: number
  readonly column: number
  readonly link: CellHyperlink
}

/** All links of a sheet, row by row. */
export function linksOf(sheet: Sheet): PlacedLink[] {
  const links: PlacedLink[] = []
  sheet.cells.blocks.forEach((block, blockIndex) => {
    block?.pages.forEach((page, column) => {
      page?.extras?.forEach(({ hyperlink }, index) => {
        // A block holds 256 rows: index 5 in block 2 is row 517, counted from 0.
        if (hyperlink) links.push({ row: blockIndex * 256 + index, column, link: hyperlink })
      })
    })
  })
  // The loops run through a block column by column, so sorting is what gives the order by rows.
  // Comparing two lists and joining neighbours in `writeHyperlinks` both rely on it.
  return links.sort((one, other) => one.row - other.row || one.column - other.column)
}

export { parseArea }
