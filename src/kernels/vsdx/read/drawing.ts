/*
 * Turns the bytes of a Visio package into one `DrawingFile` that holds the drawing's themes,
 * styles, colours, fonts, page list and masters, and from which pages are then read. The
 * constructor loads what concerns the whole drawing, `open` adds the masters, and `readPages`
 * comes last, because shapes on pages inherit from both. Inheritance is settled in `cellsOf`,
 * which links a shape to its master and its parent and enters it in the map of its `CellsContext`,
 * where members look each other up by number. Long work runs as generators, so the caller can
 * pause between steps. Damage to themes, master contents or comments is tolerated, while a missing
 * page list stops the opening unless the file is a stencil.
 */
import type { VsdxSource, VsdxSourceMaster, VsdxSourceMasterShape, VsdxSourceShape } from '@/diagram/model'
import { isSoundPart, type OpenXmlPackage } from '@/ooxml'
import { KernelFailure, type Steps } from '@/kernels/frame'
import { cellColor } from '../sheet/palette'
import {
  attributesOf,
  NO_CONTENTS,
  openVisioXml,
  readContents,
  readContentsInSteps,
  readSheet,
  type ShapeSheet,
  type Sheet,
  type SheetContents,
} from '../sheet/sheet'
import { type CellsContext, ShapeCells } from '../sheet/shape-cells'
import { Styles } from '../sheet/styles'
import { DrawingTheme } from '../sheet/theme'
import { readComments } from './comments'
import { type DrawingKind, inOwnWords, inOwnWordsInSteps, openDrawingPackage } from './package'
import { Pictures } from './picture'
import { type PageEntry, type ReadPage, readPageInSteps } from './page'
import { presetOfMaster } from './shape'
import type { TextPaints } from './text'

/**
 * One record shared by all entries without a sheet of their own, so its maps must stay empty.
 */
const NO_SHEET: Sheet = { attributes: {}, cells: new Map(), sections: new Map() }
const MOST_PAGES = 5000
/**
 * Compared with the sum of `page.elements` over all pages; children held inside an element are not
 * added.
 */
const MOST_ELEMENTS = 200_000

/**
 * `shapes` is empty when the master has no part or its part can't be read. Instances of it then
 * find no master and keep what their own cells say.
 */
export interface MasterEntry {
  readonly id: number
  readonly sheet: Sheet
  readonly partPath: string | undefined
  readonly attributes: Readonly<Record<string, string>>
  /** Its shapes with their cells; the first is the one that is placed on pages. */
  readonly shapes: readonly ShapeCells[]
}

/** A file as it was opened. It never changes: edits are written into a copy of the package. */
export class DrawingFile {
  readonly file: OpenXmlPackage
  readonly mainPart: string
  readonly kind: DrawingKind
  readonly pagesPart: string | undefined
  readonly pages: readonly PageEntry[]
  /**
   * Empty until `readMasters` has run; before that `cellsOf` finds no master for any shape.
   */
  readonly masters = new Map<number, MasterEntry>()
  /**
   * In the order of the relationships, without those that failed to load, so an index here need
   * not match a position in the file.
   */
  readonly themes: readonly DrawingTheme[]
  readonly paints: TextPaints
  readonly styles: Styles
  /** The drawing's own sheet. */
  readonly sheet: Sheet
  readonly pictures: Pictures

  /** Without its masters. */
  private constructor(
    bytes: Uint8Array,
    readonly power: (base: number, exponent: number) => number,
    kinds: readonly DrawingKind[],
  ) {
    // The order of these steps matters: the readers below need `file` and `mainPart`, `paints`
    // takes the finished themes, and `readPageList` looks at `pagesPart` and `kind`.
    const opened = openDrawingPackage(bytes, kinds)
    this.file = opened.file
    this.mainPart = opened.mainPart
    this.kind = opened.kind
    this.pictures = new Pictures(this.file)
    this.themes = inOwnWords(() => this.readThemes())
    const { styles, colors, fonts, sheet } = inOwnWords(() => this.readDocument())
    this.styles = new Styles(styles)
    this.sheet = sheet
    this.paints = { colors, fonts, themes: this.themes }
    this.pagesPart = inOwnWords(() => this.file.relatedPart(this.mainPart, 'pages'))
    // A stencil may do without pages, since its masters are its content.
    if (!this.pagesPart && this.kind !== 'stencil') {
      throw new KernelFailure('MalformedDocument', 'The drawing has no list of pages.')
    }
    this.pages = inOwnWords(() => this.readPageList())
  }

  static *open(
    bytes: Uint8Array,
    power: (base: number, exponent: number) => number,
    kinds: readonly DrawingKind[] = ['drawing', 'template'],
  ): Steps<DrawingFile> {
    // As this is a generator, nothing is opened before the first step is asked for, and failures
    // of the constructor surface there too. The drawing is handed out after its masters are in, so
    // callers never hold one that is half read.
    const drawing = new DrawingFile(bytes, power, kinds)
    yield
    yield* inOwnWordsInSteps(drawing.readMasters())
    return drawing
  }

  *readPages(): Steps<ReadPage[]> {
    // Read once for the whole drawing and handed to each page. If the comments can't be read, the
    // pages open without them.
    const comments = attempt(() => readComments(this.file, this.mainPart, this.sheet)) ?? []
    const pages: ReadPage[] = []
    for (const entry of this.pages) pages.push(yield* inOwnWordsInSteps(readPageInSteps(this, entry, comments)))
    const count = pages.reduce((sum, { page }) => sum + page.elements.length, 0)
    if (count > MOST_ELEMENTS) {
      throw new KernelFailure(
        'LimitExceeded',
        `The drawing has ${count} shapes; at most ${MOST_ELEMENTS} can be opened.`,
      )
    }
    return pages
  }

  /** What the application wants to know about the file itself. */
  describe(pages: readonly ReadPage[]): VsdxSource {
    return {
      themeColors: this.themes[0]?.colors ?? {},
      themes: this.themes.map((theme) => theme.describe()),
      masters: [...this.masters.values()].map(describeMaster),
      pages: pages.map(({ page, sheets }) => ({ id: page.id, name: page.name, shapes: sheets.map(describeShape) })),
    }
  }

  /** Parts beside the drawing that every save writes anew, with what can be read of them. */
  get damagedParts(): readonly string[] {
    const part = this.file.relatedPart(null, 'custom-properties')
    return part === undefined || isSoundPart(this.file.get(part)!) ? [] : [part]
  }

  private readThemes(): DrawingTheme[] {
    // `?? []` lets `flatMap` drop a theme that failed, so one bad theme doesn't cost the others.
    return this.file
      .loadRelationships(this.mainPart)
      .filter(({ kind, partPath }) => kind === 'theme' && partPath)
      .flatMap(({ partPath }) => attempt(() => new DrawingTheme(this.file.get(partPath!)!.bytes())) ?? [])
  }

  private readDocument() {
    const styles = new Map<string, Sheet>()
    const colors: (string | undefined)[] = []
    const fonts = new Map<string, string>()
    let sheet = NO_SHEET
    const xml = openVisioXml(this.file.get(this.mainPart)!.bytes())
    while (xml.next()) {
      if (xml.kind !== 'start') continue
      if (xml.name === 'ColorEntry') {
        const { IX, RGB } = attributesOf(xml)
        // Stored under its `IX`, not in order of appearance: an entry with `IX` 24 fills slot 24
        // and may leave holes before it. The palette passed along is empty because this loop is
        // still building it.
        colors[Number(IX)] = cellColor(RGB, [])
      } else if (xml.name === 'FaceName') {
        const { ID, NameU, Name } = attributesOf(xml)
        // A face without an `ID` is numbered by how many are known so far: after two faces it
        // becomes "2".
        fonts.set(ID ?? String(fonts.size), Name ?? NameU ?? '')
      } else if (xml.name === 'StyleSheet') {
        const style = readSheet(xml)
        styles.set(style.attributes.ID ?? '', style)
      } else if (xml.name === 'DocumentSheet') sheet = readSheet(xml)
    }
    return { styles, colors, fonts, sheet }
  }

  private *readMasters(): Steps<void> {
    const part = this.file.relatedPart(this.mainPart, 'masters')
    if (!part) return
    const relations = new Map(this.file.loadRelationships(part).map((one) => [one.id, one.partPath]))
    for (const { attributes, sheet, relationshipId } of readSheetList(this.file.get(part)!.bytes(), 'Master')) {
      const partPath = relations.get(relationshipId ?? '')
      const id = Number(attributes.ID)
      // Shapes are read before their master is entered, so they can inherit from masters listed
      // earlier. A repeated `ID` replaces the earlier entry.
      const shapes = this.readMasterShapes(partPath, sheet, attributes)
      this.masters.set(id, { id, attributes, sheet, partPath, shapes })
      yield
    }
  }

  private readMasterShapes(
    partPath: string | undefined,
    page: Sheet,
    attributes: Readonly<Record<string, string>>,
  ): readonly ShapeCells[] {
    const entry = partPath && this.file.get(partPath)
    const contents = entry ? attempt(() => readContents(entry.bytes())) : undefined
    if (!contents) return []
    // All shapes of the master share this context; `masterMember` relies on that to find any of
    // them, however deeply nested, by number.
    const context = this.contextOf(page, partPath!, contents.shapes)
    // A master's first shape goes by the master's name.
    return contents.shapes.map((sheet, index) =>
      this.cellsOf(
        index === 0
          ? { ...sheet, attributes: { ...sheet.attributes, Name: attributes.Name!, NameU: attributes.NameU! } }
          : sheet,
        undefined,
        context,
      ),
    )
  }

  /** `sheets` are the shapes that it is for. */
  contextOf(page: Sheet, partPath: string, sheets: readonly ShapeSheet[]): CellsContext {
    // Members that are made up later count on from here: if the highest number in use is 12, the
    // first gets 13, so none collides with a shape of the file.
    const implied = { last: highestNumber(sheets) }
    return { styles: this.styles, page, partPath, power: this.power, shapes: new Map(), implied }
  }

  /** The shape's cells with what it inherits, and those of its members. */
  cellsOf(sheet: ShapeSheet, parent: ShapeCells | undefined, context: CellsContext): ShapeCells {
    const { Master, MasterShape } = sheet.attributes
    // `Master` points to the first shape of that master, `MasterShape` to a member of the master
    // that an enclosing group comes from. With both given, `Master` wins if it can be found.
    const instance = Master === undefined ? undefined : this.masters.get(Number(Master))?.shapes[0]
    const member = MasterShape === undefined ? undefined : masterMember(parent, Number(MasterShape))
    const master = instance ?? member
    // Members written in the file take precedence; the master's are used when there are none.
    // Implied members have no members themselves, so the recursion below fills in deeper levels in
    // the same way.
    const shapes = sheet.shapes.length ? sheet.shapes : impliedMembers(sheet, master, context)
    const cells = new ShapeCells(shapes.length ? { ...sheet, shapes } : sheet, master, parent, context)
    // Members are not part of the return value as such: they are registered in `context.shapes`,
    // the parent before its children.
    context.shapes.set(sheet.id, cells)
    for (const child of shapes) this.cellsOf(child, cells, context)
    return cells
  }

  private readPageList(): PageEntry[] {
    if (!this.pagesPart) return []
    const relations = new Map(this.file.loadRelationships(this.pagesPart).map((one) => [one.id, one.partPath]))
    const pages = readSheetList(this.file.get(this.pagesPart)!.bytes(), 'Page').map(
      ({ attributes, sheet, relationshipId }): PageEntry => ({
        id: Number(attributes.ID),
        attributes,
        sheet,
        partPath: relations.get(relationshipId ?? ''),
      }),
    )
    // Checked on the list alone, before the contents of any page are read.
    if (pages.length > MOST_PAGES) {
      throw new KernelFailure(
        'LimitExceeded',
        `The drawing has ${pages.length} pages; at most ${MOST_PAGES} can be opened.`,
      )
    }
    if (!pages.length && this.kind !== 'stencil')
      throw new KernelFailure('MalformedDocument', 'The drawing has no pages.')
    return pages
  }

  *contentsOf(partPath: string | undefined): Steps<SheetContents> {
    // A page without a part counts as empty. A part that is there but fails to parse throws,
    // unlike one of a master.
    const entry = partPath === undefined ? undefined : this.file.get(partPath)
    return entry ? yield* readContentsInSteps(entry.bytes()) : NO_CONTENTS
  }
}

/**
 * Members count too, at any depth; without shapes the result is 0.
 */
const highestNumber = (sheets: readonly ShapeSheet[]): number =>
  sheets.reduce((highest, { id, shapes }) => Math.max(highest, id, highestNumber(shapes)), 0)

/** Some programs write an instance of a group without its members. */
const impliedMembers = (
  { withoutMembers }: ShapeSheet,
  master: ShapeCells | undefined,
  { implied }: CellsContext,
): readonly ShapeSheet[] =>
  (master?.sheet.shapes ?? [])
    .filter(({ id }) => !withoutMembers?.has(id))
    .map(({ id, attributes: { Type } }) => ({
      id: ++implied.last,
      attributes: { MasterShape: String(id), ...(Type && { Type }) },
      cells: new Map(),
      sections: new Map(),
      shapes: [],
      text: undefined,
      foreign: undefined,
      start: -1,
      end: -1,
    }))

/** The shape of that number in the master that a group's members come from. */
function masterMember(parent: ShapeCells | undefined, id: number): ShapeCells | undefined {
  // The nearest ancestor comes first. Those without a master, or whose master lacks the number,
  // are passed over, so a member inside a plain subgroup still finds the master of the outer
  // group.
  for (let one = parent; one; one = one.parent) {
    const found = one.master?.context.shapes.get(id)
    if (found) return found
  }
  return undefined
}

/**
 * `relationshipId` is resolved by the caller, against the relationships of the list's own part.
 */
interface ListedSheet {
  readonly attributes: Readonly<Record<string, string>>
  readonly sheet: Sheet
  readonly relationshipId: string | undefined
}

/** The pages or masters that a list names, each with its own sheet. */
function readSheetList(bytes: Uint8Array, name: 'Page' | 'Master'): ListedSheet[] {
  const found: ListedSheet[] = []
  const xml = openVisioXml(bytes)
  while (xml.next()) {
    const isListed = xml.kind === 'start' && xml.name === name
    if (!isListed) continue
    const attributes = attributesOf(xml)
    let sheet = NO_SHEET
    let relationshipId: string | undefined
    // Taken before the cursor moves on, as it marks the entry whose children the inner loop
    // visits.
    const { depth } = xml
    while (xml.nextChild(depth)) {
      // Masters keep their sheet under `PageSheet` as pages do, so one reader serves both lists.
      if (xml.name === 'PageSheet') sheet = readSheet(xml)
      else if (xml.name === 'Rel') relationshipId = xml.attribute('r:id')
    }
    found.push({ attributes, sheet, relationshipId })
  }
  return found
}

/** What is damaged beside the pages costs only itself. */
function attempt<T>(read: () => T): T | undefined {
  // Swallows whatever is thrown, so it suits parts that the drawing can do without; callers supply
  // the fallback for `undefined`.
  try {
    return read()
  } catch {
    return undefined
  }
}

function describeMaster({ id, attributes, shapes }: MasterEntry): VsdxSourceMaster {
  const { Name, NameU, UniqueID, Hidden } = attributes
  // Spreading `false` adds nothing, so a missing attribute leaves its key out instead of setting
  // it to `undefined`.
  return {
    id,
    name: Name ?? NameU ?? '',
    ...(NameU !== undefined && { nameU: NameU }),
    ...(UniqueID !== undefined && { uniqueId: UniqueID }),
    ...(Hidden === '1' && { hidden: true }),
    shapes: shapes.map((shape, index) => describeMasterShape(shape.sheet, index === 0 ? NameU : undefined)),
  }
}

function describeMasterShape(sheet: ShapeSheet, name: string | undefined): VsdxSourceMasterShape {
  // The master's name is passed for its first shape alone; members go by their own `NameU`, and
  // without one they get no `shapeType` either.
  const nameU = name ?? sheet.attributes.NameU
  return {
    id: sheet.id,
    ...(nameU !== undefined && { nameU, shapeType: presetOfMaster(nameU) }),
    ...(sheet.shapes.length && { children: sheet.shapes.map((one) => describeMasterShape(one, undefined)) }),
  }
}

function describeShape(sheet: ShapeSheet): VsdxSourceShape {
  return { id: sheet.id, ...(sheet.shapes.length && { children: sheet.shapes.map(describeShape) }) }
}
