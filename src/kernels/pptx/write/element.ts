/*
 * Makes the markup of one element say what its record says, and builds the stored drawing of a
 * diagram with the same means. `emptyShape` gives a bare node; `writeElement` reads a node back as
 * a record and hands both records to the writers for facts, box, look and content, which is how
 * unchanged markup can stay. A node that can't be read back gets nothing beyond its placeholder
 * and table. A diagram's drawing has a `PartWriter` of its own: first only changed texts are put
 * into the stored drawing, and if that isn't enough, the shapes go through `writeElement` and are
 * renamed to `dsp` markup.
 */
import { isExtendedChart } from '@/graphics/charts'
import { presetGeometry } from '@/graphics/shapes'
import { declaredPrefixes, EMU_PER_PIXEL, officeNamespace, tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type { PptxDiagramElement, PptxElement, PptxElementBase, PptxImageElement } from '@/presentation/model'
import { ElementReader, type FoundGroup } from '../read/elements'
import { inheritedShapes, placeholderOf, placeholderRole } from '../read/placeholders'
import { shapeCascade } from '../read/shape'
import { DEFAULT_PADDING } from '../text/body'
import { shownStyle } from '../text/run-style'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { childNamed, childOf, descendant, type XmlElement } from '../xml/element'
import { writeChart } from './chart'
import { writeDiagram } from './diagram'
import { boxOf, inGroups, isSameBox, transformElement, writeFacts, writePlaceholder, writeTransform } from './facts'
import { writeLook } from './look'
import { writeParagraphs } from './paragraphs'
import { PartWriter } from './part-writer'
import { writeImage, writeMedia } from './picture'
import { writeRunStyle } from './run-style'
import { writeTable } from './table'
import { writeTextFrame } from './text-body'

/** What the elements of one slide need to know of one another. */
export interface ElementNames {
  /** The shape number of an element or group in the file. */
  shapeIdOf(elementId: string): string | undefined
}

const CHARTS = officeNamespace('c')
const TABLES = 'http://schemas.openxmlformats.org/drawingml/2006/table'
const DIAGRAMS = officeNamespace('dgm')

const frame = (uri: string, content: string) =>
  `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="0" name=""/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr>` +
  '<p:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></p:xfrm>' +
  `<a:graphic><a:graphicData uri="${uri}">${content}</a:graphicData></a:graphic></p:graphicFrame>`

/** A new shape of the right kind, which says nothing yet. */
export function emptyShape(element: PptxElement): EditableElement | undefined {
  switch (element.type) {
    case 'text':
      return fragment(
        `<p:sp><p:nvSpPr><p:cNvPr id="0" name=""/>${tag('p:cNvSpPr', { txBox: element.isTextBox ? 1 : undefined })}<p:nvPr/></p:nvSpPr>` +
          '<p:spPr/><p:txBody><a:bodyPr/><a:lstStyle/><a:p/></p:txBody></p:sp>',
      )
    case 'shape':
      // A connector needs a `p:cxnSp`, because `writeConnections` passes over any other node.
      return element.connector
        ? fragment(
            '<p:cxnSp><p:nvCxnSpPr><p:cNvPr id="0" name=""/><p:cNvCxnSpPr/><p:nvPr/></p:nvCxnSpPr><p:spPr/></p:cxnSp>',
          )
        : fragment('<p:sp><p:nvSpPr><p:cNvPr id="0" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr/></p:sp>')
    case 'image':
    case 'media':
      return fragment(
        `<p:pic><p:nvPicPr><p:cNvPr id="0" name="">${element.type === 'media' ? '<a:hlinkClick r:id="" action="ppaction://media"/>' : ''}</p:cNvPr>` +
          '<p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr/></p:pic>',
      )
    case 'table':
      return fragment(frame(TABLES, '<a:tbl><a:tblPr/><a:tblGrid/></a:tbl>'))
    case 'chart':
      // Extended charts are referred to in a namespace of their own. A chart without known markup
      // counts as an ordinary one.
      return element.chartXml !== undefined && isExtendedChart(element.chartXml)
        ? fragment(frame(officeNamespace('cx'), '<cx:chart r:id=""/>'))
        : fragment(frame(CHARTS, '<c:chart r:id=""/>'))
    case 'diagram':
      return fragment(frame(DIAGRAMS, '<dgm:relIds r:dm="" r:lo="" r:qs="" r:cs=""/>'))
    default:
      // A caller has to expect undefined for other kinds; `diagramDrawing` leaves such elements
      // out.
      return undefined
  }
}

/** Reads one shape as it now stands. */
export function readBack(
  node: EditableElement,
  groups: readonly FoundGroup[],
  prefix: string,
  part: PartWriter,
): PptxElement | undefined {
  // The reader takes a shape tree, so the node is listed in a plain copy of an empty one. It isn't
  // inserted there, which would be a change to the tree it belongs to.
  const holder = { ...newElement('p:spTree'), children: [node] } as unknown as XmlElement
  return new ElementReader(part.scope, prefix).readAll(holder, groups).found[0]?.element
}

/**
 * Ties the ends of a connector to shapes by their numbers. An end without an element, or with one
 * that has no number in `names`, loses its tie. A missing site counts as 0, and a tie that already
 * says the same stays as it is.
 */
function writeConnections(node: EditableElement, wanted: PptxElement, names: ElementNames): void {
  if (wanted.type !== 'shape' || !wanted.connector || !node.name.endsWith(':cxnSp')) return
  const holder = node.children.find(({ name }) => name.endsWith(':nvCxnSpPr'))?.ensure('p:cNvCxnSpPr')
  if (!holder) return
  const { start, end } = wanted.connector
  for (const [name, one] of [
    ['a:stCxn', start],
    ['a:endCxn', end],
  ] as const) {
    const id = one.elementId === undefined ? undefined : names.shapeIdOf(one.elementId)
    if (id === undefined) {
      holder.remove(name)
      continue
    }
    const idx = one.site ?? 0
    const present = holder.child(name)
    if (present?.attributes.id === id && present.attributes.idx === String(idx)) continue
    holder.put(newElement(name, { id, idx: String(idx) }))
  }
}

/** Makes a shape's markup say what an element says. What is the same already stays as it was written. */
export function writeElement(
  node: EditableElement,
  wanted: PptxElement,
  groups: readonly FoundGroup[],
  prefix: string,
  names: ElementNames,
  part: PartWriter,
): void {
  writePlaceholder(node, wanted.placeholder)
  // The table is written before the node is read back, so that `found` already shows what this
  // changed when the facts and the box are compared. The switch below therefore has no case for
  // tables.
  const table = wanted.type === 'table' ? (descendant(node, 'a:tbl') as EditableElement | undefined) : undefined
  if (table && wanted.type === 'table') writeTable(table, wanted, part)
  const found = readBack(node, groups, prefix, part)
  if (!found) return
  writeFacts(node, wanted, found, part)
  writeBox(node, wanted, found, groups, part)
  writeConnections(node, wanted, names)
  const inherited = inheritedOf(node, part)
  switch (wanted.type) {
    case 'text':
      // Both kinds are a `p:sp` in the file, so a node that is about to get its first text may
      // still read back as a shape.
      if (found.type !== 'text' && found.type !== 'shape') return
      writeLook(node, wanted, found, inherited, part)
      return writeText(node, wanted, inherited, part)
    case 'shape':
      if (found.type === 'shape' || found.type === 'text') writeLook(node, wanted, found, inherited, part)
      return
    case 'image':
      if (found.type !== 'image') return
      writeImage(node, wanted, found, part)
      return writeLook(node, wanted, found, inherited, part)
    case 'media': {
      // A node that reads back as another kind has nothing to compare with, so the writer gets an
      // empty record. Charts and diagrams do the same.
      const before = found.type === 'media' ? found : {}
      writeMedia(node, wanted, before, part)
      return writeLook(node, wanted, found as PptxElementBase, inherited, part)
    }
    case 'chart':
      return writeChart(node, wanted, found.type === 'chart' ? found : {}, part)
    case 'diagram': {
      const before: Partial<PptxDiagramElement> = found.type === 'diagram' ? found : {}
      const { diagramDrawingElements: shapes = [] } = wanted
      // The callback runs only when `writeDiagram` has a drawing to save. Undefined from the first
      // attempt means that more than texts differ, and the drawing is then built anew.
      return writeDiagram(
        node,
        wanted,
        before,
        part,
        (path) =>
          drawingWithTexts(shapes, before.diagramDrawingElements ?? [], path, part) ??
          diagramDrawing(shapes, path, part),
      )
    }
  }
}

/**
 * The node's own markup decides here, not the record, so this has to run after `writePlaceholder`.
 * A shape that is no placeholder inherits nothing.
 */
function inheritedOf(node: EditableElement, { scope }: PartWriter): readonly XmlElement[] {
  const placeholder = placeholderOf(node)
  return placeholder ? inheritedShapes(scope.inheritance, placeholder) : []
}

function writeBox(
  node: EditableElement,
  wanted: PptxElement,
  found: PptxElement,
  groups: readonly FoundGroup[],
  { root }: PartWriter,
): void {
  const takesLayout = wanted.sourceTransform?.inherited === true
  // Other programs look for charts, diagrams and tables at the place that these say themselves.
  if (takesLayout && !found.sourceTransform?.inherited && node.name !== 'p:graphicFrame') {
    // Without a place of its own it stands where the layout has it.
    ;(childNamed(node, 'spPr') as EditableElement | undefined)?.remove('a:xfrm')
    return
  }
  const [now, next] = [boxOf(found), boxOf(wanted)]
  // Records of layouts and masters don't say whether a place is their own.
  const isTemplate = root.name === 'p:sldLayout' || root.name === 'p:sldMaster'
  // An equal box is still written where the place was inherited and the element now wants its own.
  // Without that, a placeholder pinned exactly where its layout has it would go on following the
  // layout.
  if (isSameBox(now, next) && (takesLayout || isTemplate || !found.sourceTransform?.inherited)) return
  writeTransform(
    transformElement(node),
    inGroups(
      next,
      groups.map(({ frame: one }) => one),
    ),
  )
}

function writeText(
  node: EditableElement,
  wanted: Extract<PptxElement, { type: 'text' }>,
  inherited: readonly XmlElement[],
  part: PartWriter,
): void {
  // The body takes the prefix of its shape: `p:sp` gets `p:txBody`.
  const name = `${node.name.slice(0, node.name.indexOf(':'))}:txBody`
  const body =
    node.child(name) ??
    node.insert(newElement(name, {}, [newElement('a:bodyPr'), newElement('a:lstStyle'), newElement('a:p')]))
  const frames = inherited
    .map((one) => childOf(childNamed(one, 'txBody'), 'a:bodyPr'))
    .filter((one) => one !== undefined)
  writeTextFrame(body.ensure('a:bodyPr'), wanted, frames)
  const role = wanted.placeholder && placeholderRole(wanted.placeholder.type)
  // This is a function because the list style changes below: each call reads the cascade as the
  // markup stands at that moment.
  const cascade = () => shapeCascade(node, inherited, role, part.scope)
  const { defaultRunStyle } = wanted
  if (defaultRunStyle && !isEqual(shownStyle(cascade().level(0).run), defaultRunStyle)) {
    // Some programs shade the colour of a list style as the layout shades its own: the letters say theirs themselves.
    if (inherited.length > 0) writeParagraphs(body, wanted.paragraphs, cascade(), part)
    // A list style of its own is where a shape keeps how its next text looks.
    const style = body.ensure('a:lstStyle').ensure('a:lvl1pPr').ensure('a:defRPr')
    // The style is taken out while the cascade is read, so `below` is what the shape would have
    // without it. Left in, it would be measured against itself, and what it has to say could seem
    // to be inherited already.
    body.child('a:lstStyle')!.child('a:lvl1pPr')!.drop(style)
    const below = cascade().level(0).run
    writeRunStyle(style, defaultRunStyle, below, part)
    // It goes back only if it says something, so no empty `a:defRPr` is left behind.
    if (style.children.length > 0 || Object.keys(style.attributes).length > 0)
      body.child('a:lstStyle')!.child('a:lvl1pPr')!.insert(style)
  }
  writeParagraphs(body, wanted.paragraphs, cascade(), part)
}

/**
 * Gives a `PartWriter` a root to begin with. `diagramDrawing` joins its shapes as text and doesn't
 * put them under this root.
 */
const EMPTY_DRAWING = `<dsp:drawing${declaredPrefixes('dsp')}/>`

const withoutConnector = (element: PptxElement): PptxElement =>
  element.type === 'shape' ? { ...element, connector: undefined } : element

/** Drawings of diagrams know shapes only: a picture is what fills one. */
function pictureShape({ src, relId, sourcePath, fillRect, ...element }: PptxImageElement): PptxElement {
  const { mediaPath: _, sourceMode: __, crop: ___, ...frame } = element
  const fillImage = { ...(src && { src }), ...(relId && { relId, sourcePath }), ...(fillRect && { fillRect }) }
  return { ...frame, type: 'shape', fillImage } as PptxElement
}

type TextElement = Extract<PptxElement, { type: 'text' }>

/** A shape of a diagram's drawing, and the markup of where its text stands. */
interface DrawnShape {
  readonly element: PptxElement
  readonly textPlace?: string
}

/**
 * Turns pixels into whole EMUs and degrees into 60,000ths: a turn of 90 is written as 5400000, and
 * a turn of 0 leaves `rot` out.
 */
function textPlace(box: Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>, turn: number): string {
  const [x, y, cx, cy] = [box.x, box.y, box.width, box.height].map((pixels) => Math.round(pixels * EMU_PER_PIXEL))
  const rot = turn ? Math.round(turn * 60_000) : undefined
  return tag('dsp:txXfrm', { rot }, tag('a:off', { x, y }) + tag('a:ext', { cx, cy }))
}

/** Where a text stands, as seen from its shape before that is turned. */
function placeInShape(shape: PptxElement, text: TextElement): string {
  const angle = ((shape.rotation ?? 0) * Math.PI) / 180
  const middleOf = ({ x, y, width, height }: PptxElement) => [x + width / 2, y + height / 2] as const
  const [[x, y], [textX, textY]] = [middleOf(shape), middleOf(text)]
  const [dx, dy] = [textX - x, textY - y]
  const { width, height, rotation = 0 } = text
  // The way from the middle of the shape to that of the text is turned back by the shape's angle.
  // With the shape's middle at (100, 100) and a rotation of 90, a 40 by 20 text centred at (100,
  // 120) gets left 100 and top 90: its middle is now at (120, 100), which the shape's own turn
  // brings back to where it was.
  const left = x + dx * Math.cos(angle) + dy * Math.sin(angle) - width / 2
  const top = y - dx * Math.sin(angle) + dy * Math.cos(angle) - height / 2
  return textPlace({ x: left, y: top, width, height }, rotation - (shape.rotation ?? 0))
}

/** The room that the outline of a shape takes from its text, clockwise from the top, in pixels. */
function outlineRoom({
  width,
  height,
  shapeType = 'rect',
  shapeAdjustments,
  customGeometry,
}: TextElement): readonly number[] {
  const geometry = customGeometry ?? presetGeometry(shapeType, width, height, shapeAdjustments)
  if (!geometry?.textRect) return [0, 0, 0, 0]
  const { left, top, right, bottom } = geometry.textRect
  // The text rectangle is in the geometry's own units. If a geometry 200 wide fills 100 pixels, a
  // left of 20 takes 10 pixels, and so does a right of 180. A size of 0 is divided as 1.
  const [across, down] = [width / (geometry.width || 1), height / (geometry.height || 1)]
  return [top * down, width - right * across, height - bottom * down, left * across]
}

/**
 * The padding of a diagram's text holds its outline's room, too. Other programs add that by themselves: they get the rest
 * as padding, and the place that the outline leaves.
 */
function drawnShape(element: PptxElement): DrawnShape {
  // Sides can be matched only at quarter turns. At any other angle the element goes on unchanged
  // and without a place for its text.
  if (element.type !== 'text' || (element.textRotation ?? 0) % 90 !== 0) return { element }
  const { textRotation: turn = 0, x, y, width, height } = element
  const { top, right, bottom, left } = { ...DEFAULT_PADDING, ...element.padding }
  const room = outlineRoom(element)
  // A remainder keeps its sign in JavaScript, so 4 is added to bring it into 0 to 3: a turn of -90
  // gives 3.
  const quarters = (((turn / 90) % 4) + 4) % 4
  // The sides of the text are matched with the sides of the outline that they face: after a
  // quarter turn the text's top lies at the shape's right. The place takes no more than the
  // padding holds: of a padding of 10 with an outline room of 6, 6 go to the place and 4 stay as
  // padding.
  const [above, after, below, before] = [top, right, bottom, left].map((side, index) =>
    Math.max(0, Math.min(side, room[(index + quarters) % 4]!)),
  ) as [number, number, number, number]
  // At an odd number of quarter turns width and height change places around the same middle. A box
  // of 200 by 100 at (0, 0) has an `aside` of 50 and becomes 100 by 200 at (50, -50).
  const aside = turn % 180 === 0 ? 0 : (width - height) / 2
  const box = {
    x: x + aside + before,
    y: y - aside + above,
    width: width - 2 * aside - before - after,
    height: height + 2 * aside - above - below,
  }
  const padding = { top: top - above, right: right - after, bottom: bottom - below, left: left - before }
  return { element: { ...element, textRotation: undefined, padding }, textPlace: textPlace(box, turn) }
}

/** A text and the shape behind it are one, so that they come and go together. */
function drawnShapes(elements: readonly PptxElement[]): readonly DrawnShape[] {
  const all: DrawnShape[] = []
  for (const element of elements) {
    const behind = all.at(-1)?.element
    const name = element.diagramShapeId
    // Three or more elements with one name are not joined, as it would be unclear which text
    // belongs to which shape.
    const isPair = name !== undefined && elements.filter((one) => one.diagramShapeId === name).length === 2
    const turn = ((element.rotation ?? 0) - (behind?.rotation ?? 0)) % 90
    if (isPair && element.type === 'text' && behind?.type === 'shape' && behind.diagramShapeId === name && !turn) {
      // The shape's fields win, so place, size and rotation are its own, and the text adds what
      // the shape doesn't have, such as its paragraphs. Where the text stood is kept in
      // `textPlace`.
      const whole = { ...element, ...behind, type: 'text' } as TextElement
      all.splice(-1, 1, { element: whole, textPlace: placeInShape(behind, element) })
    } else all.push(drawnShape(element.type === 'image' ? pictureShape(element) : withoutConnector(element)))
  }
  return all
}

/** The stored drawing of a diagram with other texts, where nothing else has changed. All else in it stays as it is. */
function drawingWithTexts(
  elements: readonly PptxElement[],
  before: readonly PptxElement[],
  path: string,
  part: PartWriter,
): string | undefined {
  // Elements are compared with the earlier ones by index, which makes sense only if there are
  // equally many.
  const source = before.length === elements.length ? part.save.editor.text(path) : undefined
  if (!source) return undefined
  const drawing = new PartWriter(part.save, path, source, part.scope.inheritance)
  const nodes = drawing.root.child('dsp:spTree')?.all('dsp:sp') ?? []
  for (const [index, element] of elements.entries()) {
    // The ids are left out, so elements that differ in nothing else count as unchanged.
    const [now, old] = [element, before[index]!].map((one) => ({ ...one, id: undefined }))
    if (isEqual(now, old)) continue
    const [node, another] = nodes.filter(({ attributes }) => attributes.modelId === element.diagramShapeId)
    const body = node?.child('dsp:txBody')
    const isSameShape = isEqual({ ...now, paragraphs: undefined }, { ...old, paragraphs: undefined })
    // One element that can't be handled ends the whole attempt: it differs in more than its
    // paragraphs, or its name doesn't lead to exactly one shape with a text body.
    if (element.type !== 'text' || !body || another || !isSameShape) return undefined
    writeParagraphs(body, element.paragraphs, shapeCascade(node!, [], undefined, drawing.scope), drawing)
  }
  return drawing.part.write()
}

/** The drawing that shows a diagram to programs that don't lay it out themselves. */
function diagramDrawing(elements: readonly PptxElement[], path: string, part: PartWriter): string {
  // Pictures in it are the drawing's own.
  const drawing = new PartWriter(part.save, path, EMPTY_DRAWING, part.scope.inheritance)
  const drawn = drawnShapes(elements)
  const all = drawn.map(({ element }) => element)
  const texts = all.filter(({ type }) => type === 'text')
  // A text has to be the only one of its name among the texts, another shape the only one among
  // all. Where a shape and its text stay apart, the text thus keeps the name they share, and the
  // shape gets one from `modelId`.
  const isOnly = (name: string, among: readonly PptxElement[]) =>
    among.filter(({ diagramShapeId }) => diagramShapeId === name).length === 1
  // A shape keeps its name, by which animations know it, as long as it alone shows its texts.
  const nameOf = ({ id, type, diagramShapeId: name }: PptxElement) =>
    name && isOnly(name, type === 'text' ? texts : all) ? name : modelId(id)
  const used = new Set(['dgm', 'dsp', 'a', 'r'])
  const shapes = drawn.flatMap(({ element, textPlace: place = '' }) => {
    const node = emptyShape(element)
    if (!node) return []
    writeElement(node, element, [], 'drawing', { shapeIdOf: () => undefined }, drawing)
    // The writers work on `p:` nodes, so the prefix is changed only in the finished text. The
    // text's place goes right before the end tag, as the last child of the shape.
    const markup = node
      .write(used)
      .replaceAll(/(<\/?)p:/g, '$1dsp:')
      .replace('<dsp:nvPr/>', '')
      .replace(/<\/dsp:sp>$/, (end) => place + end)
    return [markup.replace(/^<dsp:sp/, `<dsp:sp modelId="${nameOf(element)}"`)]
  })
  // The set is passed to `write` for each shape, so it is read only after the last one. `p` is
  // dropped because its elements are called `dsp` by now.
  const prefixes = [...used].filter((prefix) => prefix !== 'p' && officeNamespace(prefix) !== undefined)
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
    `<dsp:drawing${declaredPrefixes(prefixes.join(' '))}><dsp:spTree>` +
    '<dsp:nvGrpSpPr><dsp:cNvPr id="0" name=""/><dsp:cNvGrpSpPr/></dsp:nvGrpSpPr><dsp:grpSpPr/>' +
    `${shapes.join('')}</dsp:spTree></dsp:drawing>`
  )
}

/**
 * Makes a name in the form of a GUID from an element's id, the same one at every save. The id "a"
 * gives 7 * 31 + 97 = 314, hence {0000013A-0000-4000-8000-00000000013A}. The hash has 32 bits, so
 * different ids are very likely, but not certain, to get different names.
 */
const modelId = (id: string) => {
  let hash = 7
  for (const letter of id) hash = (Math.imul(hash, 31) + letter.charCodeAt(0)) >>> 0
  const digits = hash.toString(16).padStart(8, '0').toUpperCase()
  return `{${digits}-0000-4000-8000-${digits.padStart(12, '0')}}`
}
