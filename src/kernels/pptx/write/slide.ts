/*
 * Writes the part of one slide and supplies helpers for blank parts, backgrounds and copied
 * shapes. `writeSlide` opens the slide's own text, a copy of another slide or a blank one, settles
 * the layout, and then changes only what differs from the record. Shapes go through a
 * `TreeWriter`, with `modelFinder` supplying the markup of elements copied from elsewhere. Timing
 * comes after the shapes, because it is given the writer that knows their numbers.
 */
import { declaredPrefixes } from '@/ooxml'
import { isEqual } from '@/schema'
import type { Steps } from '@/kernels/frame'
import { isInheritedProjection, type PptxBackground, type PptxElement, type PptxSlide } from '@/presentation/model'
import { readBackground } from '../read/background'
import type { DeckReader } from '../read/deck'
import { namesOf } from '../read/facts'
import { shapeTreeOf } from '../read/slide'
import { type EditableElement, EditablePart, fragment } from '../xml/editable'
import { childNamed, chosenBranch, flagOf } from '../xml/element'
import { copyPart, withIds } from './copy-part'
import { fillXml } from './markup'
import { PartWriter, type SaveContext } from './part-writer'
import { type FindModel, type ShapeMarkup, TreeWriter } from './slide-tree'
import { writeTags } from './tags'
import { writeTiming } from './timing'
import { writeTransition } from './transition'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const NAMESPACES = declaredPrefixes('a r p')
/**
 * The tree itself has number 1, so the first new shape without a preferred number gets 2.
 */
export const EMPTY_TREE =
  '<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/></p:spTree>'

/** The element of a slide, layout or master with an empty list of shapes. */
export const emptyRoot = (name: string, attributes = '', rest = ''): string =>
  `<p:${name}${NAMESPACES}${attributes}><p:cSld>${EMPTY_TREE}</p:cSld>${rest}</p:${name}>`

/** A part of presentation markup with an empty list of shapes. */
export const emptyPart = (name: string, attributes = '', rest = ''): string => HEAD + emptyRoot(name, attributes, rest)

export const emptySlide = (): string => emptyPart('sld', '', '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>')

/** Makes a part's background that of a record. */
export function writeBackground(root: EditableElement, wanted: PptxBackground, part: PartWriter): void {
  // Compared as records, so a background that already reads the same keeps its markup untouched.
  const now = readBackground(root, part.scope)
  if (isEqual(now.backgroundFill, wanted.backgroundFill) && now.background === wanted.background) return
  const slide = root.ensure('p:cSld')
  slide.remove('p:bg')
  const { backgroundFill: fill } = wanted
  // The old background is already removed here: without a fill the slide has none of its own and
  // shows that of its layout or master.
  if (!fill) return
  const markup = fillXml(fill, fill.themeRefs, { color: 'color', gradient: 'gradient' }, (image) =>
    part.relateMedia(image),
  )
  slide.insert(fragment(`<p:bg><p:bgPr>${markup}<a:effectLst/></p:bgPr></p:bg>`))
}

/** Finds the markup of elements that were copied from other parts of the package. */
export function modelFinder(part: PartWriter): FindModel {
  // Each source is parsed once per finder. A source that couldn't be loaded is remembered as
  // undefined and not tried again.
  const sources = new Map<string, EditablePart | undefined>()
  return (element: PptxElement) => {
    const { sourcePath, sourceElementId } = element
    if (sourcePath === undefined || sourceElementId === undefined) return undefined
    if (!sources.has(sourcePath)) {
      // As it was opened: other shapes may have its numbers by now.
      const text = part.save.deck.file.load(sourcePath)
      sources.set(sourcePath, text === undefined ? undefined : new EditablePart(text))
    }
    const root = sources.get(sourcePath)?.root
    const found = root && shapeOf(root, element)
    if (!found) return undefined
    // Working on text leaves the cached source unchanged, so the same shape can be copied several
    // times.
    const markup = found.holder.write()
    const ids = new Map<string, string>()
    for (const { id, type, kind, target, isExternal, partPath } of part.save.deck.file.loadRelationships(sourcePath)) {
      // Only relationships whose id stands in quotes in this shape's markup are carried over.
      if (!markup.includes(`"${id}"`)) continue
      // A diagram that names no parts gets its own: its texts change alone.
      if (kind.startsWith('diagram') && element.type === 'diagram' && element.diagram) {
        ids.set(id, '')
        continue
      }
      const isChart = kind === 'chart' || kind === 'chartEx'
      // A chart gets a part of its own, so that changing the copy leaves the original alone. Other
      // targets are shared.
      const linked = isChart && partPath ? copyPart(part.save.editor, partPath) : (partPath ?? target)
      // Within the same part the old ids still hold, except for charts, whose id must lead to the
      // new copy.
      ids.set(id, sourcePath === part.path && !isChart ? id : part.relate(type, linked, isExternal))
    }
    // The fresh fragment is wrapped because `shapeOf` searches children, and the outermost element
    // may be the shape itself.
    return shapeOf({ children: [fragment(withIds(markup, ids))] }, element)
  }
}

type Parent = Pick<EditableElement, 'children'>

/** All shapes of a number: some files have several. */
function shapesOf({ children }: Parent, id: string): ShapeMarkup[] {
  return children.flatMap((child): ShapeMarkup[] => {
    if (child.name === 'mc:AlternateContent') {
      // Only the chosen branch is searched, so the fallback's shape with the same number doesn't
      // turn up as a second match.
      const branch = chosenBranch(child) as EditableElement | undefined
      const found = branch ? shapesOf(branch, id) : []
      const [only, another] = branch?.children ?? []
      // The choice is the holder only if the shape is all its branch has. With two shapes in the
      // branch, taking the choice along would bring the neighbour too.
      return only && !another && found[0]?.holder === only ? [{ node: only, holder: child }] : found
    }
    // A group is never the answer, even if its number matches; the search goes on among its
    // children.
    const isShape = !child.name.endsWith(':grpSp') && !child.name.endsWith(':spTree')
    return isShape && namesOf(child)?.attributes.id === id ? [{ node: child, holder: child }] : shapesOf(child, id)
  })
}

function shapeOf(root: Parent, { sourceElementId = '', name, type }: PptxElement): ShapeMarkup | undefined {
  const shapes = shapesOf(root, sourceElementId)
  // A missing name and an empty one count as the same.
  const named = shapes.filter(({ node }) => (namesOf(node)?.attributes.name || undefined) === name)
  const hasItsText = ({ node }: ShapeMarkup) => (childNamed(node, 'txBody') !== undefined) === (type === 'text')
  // Where shapes share a number, the best is one with the right name and a text body just when the
  // element is text; next comes the name alone, then the first of that number.
  return named.find(hasItsText) ?? named[0] ?? shapes[0]
}

/** Where a slide's part comes from: its own, or a new one. */
function openSlide(save: SaveContext, slide: PptxSlide, path: string, layoutPath: string | undefined): string {
  const { editor } = save
  if (slide.path !== undefined) return editor.text(path)!
  const original = slide.copyOf === undefined ? undefined : save.deck.file.load(slide.copyOf)
  // Stays undefined if the original can't be loaded; the slide then starts blank and no
  // relationships are copied.
  const source = original === undefined ? undefined : slide.copyOf!
  const text = original ?? emptySlide()
  editor.add({
    path,
    contentType: 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml',
    content: text,
  })
  if (layoutPath) editor.relate(path, 'slideLayout', layoutPath)
  if (!source) return text
  const ids = new Map<string, string>()
  for (const { id, type, kind, target, isExternal, partPath } of save.deck.file.loadRelationships(source)) {
    // Notes, comments and layout are written by what the slide says itself.
    if (kind === 'slideLayout' || kind === 'notesSlide' || kind === 'comments') continue
    // Charts and diagram parts are copied so that each slide can change its own; things like
    // pictures are shared.
    const isOwned = /^(?:chart|chartEx|diagram\w+)$/.test(kind) && partPath !== undefined
    ids.set(id, editor.relate(path, type, isOwned ? copyPart(editor, partPath) : (partPath ?? target), isExternal))
  }
  relinkDrawings(save, path, ids)
  return withIds(text, ids)
}

/** Diagrams name their drawing by a relationship of the slide. */
function relinkDrawings({ editor }: SaveContext, path: string, ids: ReadonlyMap<string, string>): void {
  for (const [, data] of editor.relationshipsOf(path, 'diagramData')) {
    const text = editor.text(data)!
    // Only the first `relId` is replaced. If rId4 became rId9, `relId="rId4"` turns into
    // `relId="rId9"`; an id that wasn't carried over stays.
    const next = text.replace(/(\srelId\s*=\s*")([^"]*)"/, (whole, start: string, id: string) =>
      ids.has(id) ? `${start}${ids.get(id)}"` : whole,
    )
    if (next !== text) editor.write(data, next)
  }
}

export interface SlideSave {
  readonly slide: PptxSlide
  readonly path: string
  /**
   * If undefined, the slide keeps the layout relationship it has.
   */
  readonly layoutPath: string | undefined
  /** Elements that are as the part says. */
  readonly kept: ReadonlySet<PptxElement>
}

/** Writes what a slide's own part holds, and answers whether anything in it changed. */
export function* writeSlide(
  save: SaveContext,
  reader: DeckReader,
  { slide, path, layoutPath, kept }: SlideSave,
): Steps<boolean> {
  const source = openSlide(save, slide, path, layoutPath)
  const [layout] = save.editor.relationships(path).filter(({ kind }) => kind === 'slideLayout')
  if (layoutPath && layout?.partPath !== layoutPath) {
    if (layout) save.editor.unrelate(path, layout.id)
    save.editor.relate(path, 'slideLayout', layoutPath)
  }
  const inheritance = reader.slideInheritance(layoutPath ?? layout?.partPath, new EditablePart(source).root)
  const part = new PartWriter(save, path, source, inheritance)
  const { root } = part
  // Flags are compared by meaning: a slide without the attribute counts as shown, and nothing is
  // written if the record agrees.
  if ((flagOf(root.attributes.show) === false) !== Boolean(slide.hidden))
    root.set('show', slide.hidden ? '0' : undefined)
  const hidesMaster = slide.showMasterShapes === false
  if ((flagOf(root.attributes.showMasterSp) === false) !== hidesMaster)
    root.set('showMasterSp', hidesMaster ? '0' : undefined)
  const common = root.ensure('p:cSld')
  if ((common.attributes.name || undefined) !== slide.name) common.set('name', slide.name)
  writeBackground(root, slide, part)
  writeTags(common, slide, part)
  const tree = shapeTreeOf(root) as EditableElement | undefined
  // Lets the writer tell shapes that were always here from ones brought in from another part under
  // the same number.
  const origin = slide.path ?? slide.copyOf
  const writer = new TreeWriter(tree ?? common.put(fragment(EMPTY_TREE)), slide.id, part, modelFinder(part), origin)
  yield* writer.write(slide.elements, (element) => kept.has(element))
  writeTransition(root, slide.transition, part)
  const own = slide.elements.filter((element) => !isInheritedProjection(element))
  writeTiming(root, slide.animations ?? [], own, slide.id, writer, part)
  const isNew = slide.path === undefined
  // `openSlide` added a copied slide with its old relationship ids. The text with the new ids is
  // only in this part, so it is written even if nothing else changed.
  if (isNew) save.editor.write(path, part.part.write())
  // `finish` stands first so that it also runs for new slides.
  return part.finish() || isNew
}
