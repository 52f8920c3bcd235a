/*
 * Carries changed themes, masters and layouts from the deck record into the parts of the package.
 * Themes have an entry of their own, `writeThemes`, while `writeTemplates` adds missing masters,
 * then missing layouts, rewrites the records that differ from `base`, and at the end sorts the
 * layout list of each master. The functions share state through the editor of `save`: a part is
 * read from it as text, changed as a tree and written back. So a step must have written its part
 * before the next one reads it.
 */
import { tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type { Steps } from '@/kernels/frame'
import type { PptxDocument, PptxElement, PptxLayout, PptxMaster, PptxTheme, PptxThemeFont } from '@/presentation/model'
import { THEME_COLOR_NAMES } from '@/presentation/model'
import type { DeckReader } from '../read/deck'
import { shapeTreeOf, templateName } from '../read/slide'
import { colorMapOf } from '../theme/theme'
import { type EditableElement, EditablePart, fragment, newElement } from '../xml/editable'
import { copyPart } from './copy-part'
import { PartWriter, type SaveContext } from './part-writer'
import { emptyPart, modelFinder, writeBackground } from './slide'
import { TreeWriter } from './slide-tree'

/**
 * Start of the content types; the additions below complete it with `.slideMaster+xml` or
 * `.slideLayout+xml`.
 */
const TYPES = 'application/vnd.openxmlformats-officedocument.presentationml'

/** Whether anything from which slides inherit is another than in the file. */
export const hasOtherTemplates = (base: PptxDocument, deck: PptxDocument): boolean =>
  (['layouts', 'masters', 'theme'] as const).some(
    (name) => deck[name] !== base[name] && !isEqual(deck[name], base[name]),
  )

/** Writes the themes of masters that are in the file. False when these are the same as before. */
export function writeThemes(save: SaveContext, reader: DeckReader, base: PptxDocument, deck: PptxDocument): boolean {
  // Theme by master id as it was in `base`. An id that is missing here marks a master that is new
  // in the deck.
  const old = new Map(base.masters?.map(({ id, theme }) => [id, theme]))
  // The theme of the deck stands for the first master and comes first, so a changed theme that
  // this master carries itself is written after it. New masters get `undefined` in place of an id:
  // they count as a change for the result, but their theme is left to `addMaster`.
  const changed = [
    [reader.firstMaster, deck.theme, base.theme] as const,
    ...(deck.masters ?? []).map(({ id, theme }) => [old.has(id) ? id : undefined, theme, old.get(id)] as const),
  ].filter(([, theme, before]) => theme && !isEqual(theme, before))
  for (const [master, theme, before] of changed) {
    // Empty for a new master and for one that has no theme part; both are passed over.
    const path = master && save.editor.relatedPart(master, 'theme')
    if (!path) continue
    writeTheme(save, path, theme!, before)
    writeColorMap(save, master, theme!)
  }
  return changed.length > 0
}

/** Writes masters and layouts: what slides inherit from, before the slides themselves. */
export function* writeTemplates(
  save: SaveContext,
  reader: DeckReader,
  base: PptxDocument,
  deck: PptxDocument,
  isGenerated = false,
): Steps<void> {
  const { editor } = save
  // Masters and layouts share one map because both are keyed by the path of their part, which is
  // also their id.
  const known = new Map<string, PptxMaster | PptxLayout>(
    [...(base.masters ?? []), ...(base.layouts ?? [])].map((one) => [one.id, one]),
  )
  // Masters go before layouts: `addLayout` looks for its master in the editor, and would hang the
  // layout on the first master if its own weren't added yet.
  for (const master of deck.masters ?? []) {
    if (!editor.has(master.id)) addMaster(save, reader, master)
    const before = known.get(master.id)
    // The same object is settled without a deep comparison. A record that was just added has no
    // `before`, so it goes on to be written in full.
    if (before === master || isEqual(before, master)) continue
    yield* writeTemplate(save, master, before, reader.masterInheritance(master.copyOf ?? master.id))
  }
  for (const layout of deck.layouts ?? []) {
    if (!editor.has(layout.id)) addLayout(save, reader, layout)
    const before = known.get(layout.id)
    if (before === layout || isEqual(before, layout)) continue
    // A layout of a copied master takes its inheritance from the master that was copied, just as
    // the copy itself does above.
    const master = deck.masters?.find(({ id }) => id === layout.masterId)
    yield* writeTemplate(save, layout, before, reader.masterInheritance(master?.copyOf ?? layout.masterId))
  }
  // Comes last because `listed` appends new layouts at the end of the list, wherever they stand in
  // the deck.
  for (const { id } of deck.masters ?? []) orderLayouts(save, id, deck, isGenerated)
}

/** Lists the layouts of a master in the order of the deck, in a new package only those. */
function orderLayouts(
  { editor }: SaveContext,
  master: string,
  { layouts = [] }: PptxDocument,
  isGenerated: boolean,
): void {
  const part = new EditablePart(editor.text(master)!)
  const list = part.root.child('p:sldLayoutIdLst')
  if (!list) return
  // From relationship id to the path of the layout, since the entries of the list name a
  // relationship and the deck names paths.
  const paths = new Map(editor.relationshipsOf(master, 'slideLayout'))
  const places = new Map(layouts.map(({ id }, index) => [id, index]))
  // An entry that the deck doesn't know gets the place after the last one: with three layouts the
  // known ones have 0 to 2 and a stranger has 3. The sort is stable, so strangers keep their order
  // among themselves.
  const placeOf = (one: EditableElement) => places.get(paths.get(one.attributes['r:id'] ?? '') ?? '') ?? layouts.length
  const listed = list.children.toSorted((one, other) => placeOf(one) - placeOf(other))
  const next = isGenerated ? listed.filter((one) => placeOf(one) < layouts.length) : listed
  // An entry that leaves the list takes its relationship along, otherwise the master would still
  // point to the layout.
  for (const one of listed) if (!next.includes(one)) editor.unrelate(master, one.attributes['r:id']!)
  // Compares the nodes themselves, place by place, so that a master whose list is in order already
  // isn't written again.
  if (next.length === list.children.length && next.every((one, index) => one === list.children[index])) return
  list.setChildren(next)
  editor.write(master, part.write())
}

/**
 * Brings one part in line with its record. The part must be in the editor by now, with theme,
 * colour map and lists written, because `PartWriter` starts from the text that is there.
 */
function* writeTemplate(
  save: SaveContext,
  record: PptxLayout | PptxMaster,
  before: PptxLayout | PptxMaster | undefined,
  inheritance: ConstructorParameters<typeof PartWriter>[3],
): Steps<void> {
  const part = new PartWriter(save, record.id, save.editor.text(record.id)!, inheritance)
  const { root } = part
  const common = root.ensure('p:cSld')
  if (record.name !== undefined && record.name !== before?.name) common.set('name', record.name)
  // Masters have no type in their record; the check of the root's name keeps the attribute to
  // layouts.
  const { type } = record as PptxLayout
  if (root.name === 'p:sldLayout' && type !== undefined && root.attributes.type !== type) root.set('type', type)
  // Has to run before the elements are written: it goes through all list styles under the root,
  // and would also scale those that the tree writer puts in.
  scaleTextStyles(root, before, record)
  writeBackground(root, record, part)
  // Elements count as kept by identity, not by content. A changed element must therefore be a new
  // object; one that was altered in place would pass for unchanged.
  const kept = new Set(before?.elements)
  const tree = shapeTreeOf(root) as EditableElement
  const writer = new TreeWriter(tree, templateName(record.id), part, modelFinder(part), record.copyOf ?? record.id)
  yield* writer.write(record.elements, (one) => kept.has(one))
  part.finish()
}

/**
 * Attributes of text styles that hold lengths. Others, such as spacing in percent, don't depend on
 * the size of the slide.
 */
const SIZED = ['sz', 'marL', 'marR', 'indent']

/** Lengths of the texts that follow a master, by which it tells how much larger these have become. */
const lengthsOf = ({ textStyles }: PptxMaster): readonly (number | undefined)[] =>
  Object.values(textStyles ?? {})
    .flat()
    .flatMap(({ paragraph: { marginLeft, defaultTabSize }, run }) => [marginLeft, defaultTabSize, run.fontSize])

/** How much larger all texts of a template have become with their places; 1 when these weren't stretched together. */
function textScale(before: PptxLayout | PptxMaster | undefined, after: PptxLayout | PptxMaster): number {
  // Layouts have no `textStyles`, so their list is empty and the boxes further down decide.
  const [lengths, present] = [before && lengthsOf(before), lengthsOf(after)]
  if (lengths?.length) {
    // Both lists are compared by index, and the first pair with a length on either side decides:
    // 20 before and 30 after give 1.5. Absent and zero lengths are skipped, which also keeps zero
    // out of the division.
    const at = lengths.findIndex((old, index) => old && present[index])
    return at < 0 ? 1 : present[at]! / lengths[at]!
  }
  // The first run speaks for the whole text; a paragraph without runs speaks through the style at
  // its end.
  const sizeOf = (element: PptxElement) =>
    element.type === 'text'
      ? (element.paragraphs[0]?.runs[0] ?? element.paragraphs[0]?.endRunStyle)?.fontSize
      : undefined
  // One entry for each text that is there before and after, matched by id, with a known size of
  // letters in both. Boxes without width or height are left out because they would divide by zero.
  const ratios = (before?.elements ?? []).flatMap((one) => {
    const next = after.elements.find(({ id }) => id === one.id)
    const [old, now] = [sizeOf(one), next && sizeOf(next)]
    return next && old && now && one.width > 0 && one.height > 0
      ? [{ across: next.width / one.width, down: next.height / one.height, size: now / old }]
      : []
  })
  const [first] = ratios
  if (!first) return 1
  // Places must agree almost exactly, while letters may be off by two percent of the ratio. If
  // boxes grew 1.5 times across and 1.2 times down and text went from 18 to 27, the answer is 1.5.
  // If letters follow neither direction, it is 1.
  const isNear = (one: number, other: number, by = 1e-6) => Math.abs(one - other) < by
  const isTogether = ratios.every(({ across, down }) => isNear(across, first.across) && isNear(down, first.down))
  if (!isTogether) return 1
  // Sizes of letters are rounded.
  return [first.across, first.down].find((one) => ratios.every(({ size }) => isNear(size, one, 0.02 * one))) ?? 1
}

/** A slide of another size has text of another size: lists of styles follow the boxes. */
function scaleTextStyles(
  root: EditableElement,
  before: PptxLayout | PptxMaster | undefined,
  after: PptxLayout | PptxMaster,
): void {
  const scale = textScale(before, after)
  if (scale === 1) return
  // `isStyle` is handed down, so everything below a list of styles is scaled, however deep, and
  // the properties of runs outside one stay as they are.
  const visit = (node: EditableElement, isStyle: boolean) => {
    const inStyle = isStyle || node.name === 'a:lstStyle' || node.name === 'p:txStyles'
    if (inStyle) {
      for (const attribute of SIZED) {
        const value = Number(node.attributes[attribute])
        // Files have no letters below a point.
        const least = attribute === 'sz' ? 100 : -Infinity
        // Absent and zero values are skipped. At a scale of 0.5 a size of 1800 becomes 900, and
        // one of 150 becomes 100 instead of 75, as `sz` counts hundredths of a point.
        if (value) node.set(attribute, String(Math.max(least, Math.round(value * scale))))
      }
    }
    for (const child of node.children) visit(child, inStyle)
  }
  visit(root, false)
}

/** Ids of masters and layouts are counted together, above two thousand million. */
function nextTemplateId({ editor }: SaveContext, presentation: string): string {
  // Looks through the presentation and its masters, because a new id must differ from those of
  // both lists. Without any id the result is 2147483648; with 2147483660 as the highest it is
  // 2147483661.
  const parts = [presentation, ...editor.relationshipsOf(presentation, 'slideMaster').map(([, path]) => path)]
  const ids = parts.flatMap((path) =>
    Array.from(
      (editor.text(path) ?? '').matchAll(/<(?:\w+:)?sld(?:Master|Layout)Id\b[^>]*?\sid\s*=\s*"(\d+)"/g),
      ([, id]) => Number(id),
    ),
  )
  return String(Math.max(2_147_483_647, ...ids) + 1)
}

/**
 * Appends an entry to a list of the owner and writes the owner at once, so the next call of
 * `nextTemplateId` sees the id that was given here.
 */
function listed(save: SaveContext, owner: string, list: string, item: string, id: string, relationship: string): void {
  const part = new EditablePart(save.editor.text(owner)!)
  const holder = part.root.ensure(list)
  holder.setChildren([...holder.children, newElement(item, { id, 'r:id': relationship })])
  save.editor.write(owner, part.write())
}

/**
 * Starts from a copy of another master, the one named by `copyOf` or else the first, and gives it
 * relationships, theme and a place in the presentation. What the record says beyond that is
 * written later by `writeTemplate`.
 */
function addMaster(save: SaveContext, reader: DeckReader, { id, copyOf, theme }: PptxMaster): void {
  const { editor } = save
  const presentation = reader.presentation.path
  const source = copyOf !== undefined && editor.has(copyOf) ? copyOf : reader.firstMaster
  if (!source) return
  const text = new EditablePart(editor.text(source)!)
  // The layouts belong to the source. Their relationships aren't copied below, so the entries of
  // this list would point to nothing.
  text.root.remove('p:sldLayoutIdLst')
  editor.add({ path: id, contentType: `${TYPES}.slideMaster+xml`, content: text.write() })
  // The markup names them by the same ids.
  for (const { id: old, type, kind, target, isExternal, partPath } of editor.relationships(source)) {
    if (kind === 'slideLayout') continue
    // The theme is copied so that changing it leaves the source alone; other parts, such as
    // pictures, are shared.
    const linked = kind === 'theme' && partPath ? copyPart(editor, partPath) : (partPath ?? target)
    editor.relate(id, type, linked, isExternal, old)
  }
  const own = editor.relatedPart(id, 'theme')
  // Without a `before` every colour and font that the record has is compared with nothing and so
  // written.
  if (theme && own) writeTheme(save, own, theme, undefined)
  if (theme) writeColorMap(save, id, theme)
  listed(
    save,
    presentation,
    'p:sldMasterIdLst',
    'p:sldMasterId',
    nextTemplateId(save, reader.presentation.path),
    editor.relate(presentation, 'slideMaster', id),
  )
}

function addLayout(save: SaveContext, reader: DeckReader, { id, copyOf, masterId, type, name = '' }: PptxLayout): void {
  const { editor } = save
  const source = copyOf !== undefined && editor.has(copyOf) ? copyOf : undefined
  // Markup for a layout that copies none; the replacement puts the name on its `p:cSld`.
  const fresh = emptyPart(
    'sldLayout',
    `${type ? ` type="${type}"` : ''} preserve="1"`,
    '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>',
  ).replace('<p:cSld>', tag('p:cSld', { name }).replace('/>', '>'))
  const content = source ? editor.text(source)! : fresh
  editor.add({ path: id, contentType: `${TYPES}.slideLayout+xml`, content })
  for (const one of source ? editor.relationships(source) : []) {
    // The link to the master is left out because the copy may belong to another one; it is set
    // below. The other links keep their ids, by which the copied markup names them.
    if (one.kind !== 'slideMaster') editor.relate(id, one.type, one.partPath ?? one.target, one.isExternal, one.id)
  }
  const master = masterId !== undefined && editor.has(masterId) ? masterId : reader.firstMaster!
  editor.relate(id, 'slideMaster', master)
  listed(
    save,
    master,
    'p:sldLayoutIdLst',
    'p:sldLayoutId',
    nextTemplateId(save, reader.presentation.path),
    editor.relate(master, 'slideLayout', id),
  )
}

/** Which slots of its theme a master has for text and background. */
function writeColorMap({ editor }: SaveContext, master: string, theme: PptxTheme): void {
  const part = new EditablePart(editor.text(master)!)
  const map = part.root.child('p:clrMap')
  if (!map) return
  for (const [name, slot] of Object.entries(colorMapOf(theme, map.attributes))) {
    if (map.attributes[name] !== slot) map.set(name, slot)
  }
  const text = part.write()
  if (text !== editor.text(master)) editor.write(master, text)
}

/**
 * These names double as element names: a slot is written as `a:` and its name.
 */
const SLOTS = THEME_COLOR_NAMES.slice(0, 12)

/** Colours and fonts of a theme; what is the same already stays. */
export function writeTheme(
  { editor }: SaveContext,
  path: string,
  wanted: PptxTheme,
  before: PptxTheme | undefined,
): void {
  const part = new EditablePart(editor.text(path)!)
  const { root } = part
  if (wanted.name !== undefined && wanted.name !== before?.name) root.set('name', wanted.name)
  const elements = root.ensure('a:themeElements')
  const scheme = elements.ensure('a:clrScheme')
  for (const slot of SLOTS) {
    // Both sides are brought to one form, so `#aa5500` and `AA5500` are the same colour. A slot
    // that the wanted theme doesn't have stays as the file has it.
    const color = wanted.colors[slot]?.replace('#', '').toUpperCase()
    if (!color || color === before?.colors[slot]?.replace('#', '').toUpperCase()) continue
    scheme.put(newElement(`a:${slot}`, {}, [newElement('a:srgbClr', { val: color })]))
  }
  const fonts = elements.child('a:fontScheme')
  const writeFont = (name: string, font: PptxThemeFont | undefined, old: PptxThemeFont | undefined) => {
    // A theme without a font scheme gets none here: the holder was looked up with `child`, not
    // made with `ensure`.
    if (!fonts || !font || isEqual(font, old)) return
    const holder = fonts.ensure(name)
    for (const face of ['latin', 'ea', 'cs'] as const) {
      if (font[face] !== old?.[face]) holder.put(newElement(`a:${face}`, { typeface: font[face] ?? '' }))
    }
  }
  writeFont('a:majorFont', wanted.majorFont, before?.majorFont)
  writeFont('a:minorFont', wanted.minorFont, before?.minorFont)
  // The format scheme is kept as markup, so it is compared as text and put in whole.
  if (wanted.formatScheme && wanted.formatScheme !== before?.formatScheme) elements.put(fragment(wanted.formatScheme))
  const text = part.write()
  if (text !== editor.text(path)) editor.write(path, text)
}
