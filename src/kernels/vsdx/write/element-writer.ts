/*
 * Makes or changes the file's element for one shape, line or picture, so that the file shows what
 * the page shows. `writeElement` compares the element with the one its origin was read as, and
 * rewrites just the groups of cells whose fields differ; without an origin it starts a new
 * `Shape`. It then hands over by kind, and groups come back to it for their members with a frame
 * of their own. A frame turns pixels of the page into inches of the parent and back. Elements of
 * the file are changed in place and returned, so what nobody touched keeps its text and formulas.
 */
import { type EditableElement, newEditableElement, officeNamespace, tag } from '@/ooxml'
import {
  formatPathData,
  isBareGroup,
  isRoundedRectangle,
  isTextBeside,
  ownBand,
  type Matrix,
  multiply,
  parsePathData,
  parseSvgTransform,
  presetOutline,
  roundLength,
  type ShapeGeometry,
  type ShapeGeometryPath,
  transformPath,
  VSDX_TEXT_MARGINS,
  vsdxCornerRadius,
  vsdxDeepEqual,
  vsdxLooksEqual,
  type VsdxConnector,
  type VsdxElement,
  type VsdxImage,
  type VsdxPage,
  type VsdxShape,
  shiftElement,
} from '@/diagram/model'
import { cellsWithText, goesOn, isFittedName } from '../read/fitted-text'
import { type Frame, type Placement, placeShape } from '../read/frame'
import { lawfulColors } from '../read/guarded-paint'
import type { Paints } from '../read/paint'
import { layoutOf } from '../read/shape'
import type { Origin } from './origin'

import type { ShapeCells } from '../sheet/shape-cells'
import { type Follows, isSameScale, UNSEEN, writeBox, writeEnds } from './box-cells'
import {
  type ConnectorGlue,
  hasLabelBox,
  writeConnectorLook,
  writeLabelWidth,
  writeRoute,
  writeRouting,
} from './connector-cells'
import { writeConnectionPoints, writeHyperlink, writeNotes, writeShapeData } from './notes'
import { outlineSection } from './outline-rows'
import { writeFill, writeLine, writeShadow } from './paint-cells'
import { resizeCells } from './resize'
import { SheetEditor, shapesIn } from './sheet-editor'
import { changeText, writeNoText, writeText, writeTextFormat } from './text-cells'
import { fieldsWrittenWith } from '../element-fields'
import { isNoPaint, parseCssColor } from '../sheet/palette'

/** The styles on which new shapes rest, with nothing to inherit. */
export interface PlainStyle {
  /**
   * Goes into both `LineStyle` and `FillStyle` of a new shape.
   */
  readonly look: string
  readonly text: string
}

/**
 * What an element needs from its page and drawing, such as free numbers, relationships and layers.
 * The same context goes down to members at any depth.
 */
export interface ElementContext {
  readonly pages: readonly VsdxPage[]
  /** Pages with a new name, which links have to follow. */
  readonly renamed: ReadonlySet<number>
  /** A free number for a shape of this page; members without one of their own ask too. */
  newNumber(wanted: number): number
  /** The number of a new member, which lines beside it may have asked for before. */
  numberOfMember(member: VsdxElement): number
  glueOf(connector: VsdxConnector): ConnectorGlue
  /** The relationship by which the page shows a picture, and the attributes that its kind needs. */
  picture(image: VsdxImage): { readonly relationshipId: string; readonly svgId?: string; readonly type: string }
  /** The cells of a bus line that reaches shapes elsewhere than in the file. */
  controlsOf(shape: VsdxShape): ShapeCells | undefined
  /** The layer whose shapes aren't shown. */
  hiddenLayer(): string
  /** A shape's own style number, unless the drawing has none to offer. */
  readonly plainStyle: PlainStyle | undefined
  /** The origin of a group's member, which stands at that place in the group. */
  originOf(member: VsdxElement, index: number, group: Origin): Origin | undefined
  /**
   * Needed to tell which colours of a group's members follow from a rule of the file.
   */
  readonly paints: Paints
  /** Whose look a new shape inherits. */
  masterOf(masterId: number): ShapeCells | undefined
}

/**
 * Without `a`, a field differs as soon as `b` has a value for it. A new element without a shadow
 * therefore shows no difference, which is why callers add `!before` where cells have to be written
 * in any case.
 */
const differ = (a: object | undefined, b: object, names: readonly string[]) =>
  names.some(
    (name) => !vsdxDeepEqual((a as Record<string, unknown> | undefined)?.[name], (b as Record<string, unknown>)[name]),
  )

const BOX = fieldsWrittenWith('box')
const FILL = fieldsWrittenWith('fill')
const LINE = fieldsWrittenWith('line')
const OUTLINE = fieldsWrittenWith('outline')
/**
 * A line's way depends on its box, its path and what it is glued to, so a change of any of these
 * writes the route anew.
 */
const ROUTE = [...BOX, 'path', ...fieldsWrittenWith('glue')]
const ARROWS = fieldsWrittenWith('arrows')
const ROUTING = fieldsWrittenWith('routing')
const TEXT_FORMAT = fieldsWrittenWith('textFormat')
const TEXT_BACKGROUND = fieldsWrittenWith('textBackground')
const BLOCK = fieldsWrittenWith('textBlock')

/** The element of the file for an element of the page. What didn't change keeps its text. */
export function writeElement(
  element: VsdxElement,
  frame: Frame,
  number: number,
  context: ElementContext,
  origin?: Origin,
  follows?: Follows,
): EditableElement {
  const before = origin?.element
  // False when the parent was moved, resized or mirrored in a way that shifts this element, even
  // if the element itself is the same object.
  const isPlaced = !origin || sameFrame(origin.frame, frame)
  const isStale = context.renamed.size > 0 && opensOneOf(element, context.renamed)
  // The shortcut by which untouched shapes keep their text. It needs the same object, the same
  // frame and no link to a renamed page; failing one of these, the cells are compared.
  if (before === element && isPlaced && !isStale) return origin!.piece
  // An existing piece is changed in place, so whoever holds it sees the changes without putting it
  // back.
  const piece = origin?.piece ?? newShape(element, number, context)
  const editor = new SheetEditor(piece)
  // A name that was taken away is left in the file, since there is nothing to write in its stead.
  if (element.name !== before?.name && element.name !== undefined) {
    piece.set('NameU', element.name).set('Name', element.name)
    piece.set('IsCustomNameU', 1).set('IsCustomName', 1)
  }
  if (!before || differ(before, element, LINE)) writeLine(editor, element)
  if (differ(before, element, ['shadow'])) writeShadow(editor, element)
  if (element.locked !== before?.locked) {
    // One flag of the page stands for three cells, so unlocking clears all three.
    for (const cell of ['LockDelete', 'LockMoveX', 'LockMoveY']) editor.set(cell, element.locked ? 1 : 0)
  }
  if (element.hidden !== before?.hidden) writeHidden(editor, element, origin, context)
  // A stale link is written although it is equal, because the page that it leads to has a new
  // name.
  if (isStale || !vsdxDeepEqual(element.hyperlink, before?.hyperlink)) writeHyperlink(editor, element, context.pages)
  writeNotes(editor, element, before)
  if (element.kind === 'connector') {
    writeConnector(editor, element, frame, context, origin, isPlaced)
  } else if (element.kind === 'image') writeImage(editor, element, frame, context, origin, isPlaced, follows)
  else writeShape(editor, element, frame, number, context, origin, isPlaced, follows)
  return piece
}

/** Whether the element or a member of it links to one of these pages. */
export function opensOneOf(element: VsdxElement, pages: ReadonlySet<number>): boolean {
  const target = element.hyperlink?.targetPageId
  if (target !== undefined && pages.has(target)) return true
  return element.kind === 'shape' && (element.children?.some((member) => opensOneOf(member, pages)) ?? false)
}

/**
 * Places that differ by less than `UNSEEN` count as equal, so that rounding alone doesn't rewrite
 * a shape.
 */
const sameFrame = (a: Frame, b: Frame) =>
  a === b || (isSameScale(a, b) && Math.abs(a.x - b.x) < UNSEEN && Math.abs(a.y - b.y) < UNSEEN)

/** Members that travelled with their group stand where they were, for the file. */
const asStoodIn = (frame: Frame, { element, frame: old }: Origin): VsdxElement =>
  isSameScale(old, frame) ? shiftElement(element, frame.x - old.x, frame.y - old.y) : element

function newShape(element: VsdxElement, number: number, { plainStyle, masterOf }: ElementContext): EditableElement {
  // The type has to be right from the start for groups, including shapes whose paths are split
  // into members later.
  const type = element.kind === 'image' ? 'Foreign' : isGroup(element) ? 'Group' : 'Shape'
  return newEditableElement('Shape', {
    ID: number,
    Type: type,
    LineStyle: plainStyle?.look,
    FillStyle: plainStyle?.look,
    TextStyle: plainStyle?.text,
    Master: element.kind === 'shape' && inheritedLook(element, masterOf) ? element.masterId : undefined,
  })
}

/** Groups are written whole, without their master. */
function inheritedLook(shape: VsdxShape, masterOf: ElementContext['masterOf']): ShapeCells | undefined {
  const master = shape.masterId === undefined || isGroup(shape) ? undefined : masterOf(shape.masterId)
  // A master that has member shapes of its own isn't inherited from either, so such a shape is
  // written without it.
  return master?.sheet.shapes.length ? undefined : master
}

/**
 * An empty list of children makes a group, too.
 */
const isGroup = (element: VsdxElement) =>
  element.kind === 'shape' && (element.children !== undefined || needsMembers(element))

function writeHidden(
  editor: SheetEditor,
  { hidden }: VsdxElement,
  origin: Origin | undefined,
  context: ElementContext,
) {
  // Hiding swaps layers: a shape in `0;2` moves to the hidden layer and keeps `0;2` in the row
  // `QrnLayers`. Showing it again puts that value back and clears the row.
  const layers = origin?.cells.text('LayerMember') ?? ''
  if (hidden) {
    editor.set('LayerMember', context.hiddenLayer())
    editor.setUserRow('QrnLayers', layers || undefined)
    return
  }
  // Without a remembered value the shape ends up in no layer, which also takes it out of the
  // hidden one.
  editor.set('LayerMember', origin?.cells.rowText('User', 'QrnLayers', 'Value') ?? '')
  editor.setUserRow('QrnLayers', undefined)
}

function writeConnector(
  editor: SheetEditor,
  connector: VsdxConnector,
  frame: Frame,
  context: ElementContext,
  origin: Origin | undefined,
  isPlaced: boolean,
): void {
  const before = origin?.element
  // When only the parent moved, the old line is shifted along before comparing. If a group and its
  // line both went 20 pixels to the right, a line that stood at 100 is compared as standing at
  // 120, shows no difference and keeps its route. Another scale always writes the route.
  const hasRoute =
    !origin ||
    !(isPlaced || isSameScale(origin.frame, frame)) ||
    differ(isPlaced ? before : asStoodIn(frame, origin), connector, ROUTE)
  if (hasRoute) writeRoute(editor, connector, frame, origin?.cells, context.glueOf(connector))
  if (!before || differ(before, connector, ARROWS)) {
    writeConnectorLook(editor, connector, !before)
  }
  if (!before || differ(before, connector, ROUTING)) writeRouting(editor, connector)
  writeWords(editor, connector, before as VsdxConnector | undefined, origin?.cells)
  const isBoxed = hasLabelBox(origin?.cells)
  // Without a label box in the file this is true as well, so that a label written along with a new
  // route counts as typed.
  const isTyped = !isBoxed || differ(before, connector, ['text', 'textFormat'])
  // The width follows a new route, or new words in a box that the file has. Otherwise the label's
  // cells stay.
  if (hasRoute || (isBoxed && isTyped)) {
    writeLabelWidth(editor, connector, frame, isBoxed ? origin?.cells : undefined, isTyped)
  }
  // A pattern of 0 means no fill; a bent line could otherwise be painted like an area.
  if (!before) editor.set('FillPattern', 0)
  if (connector.children) writeBesideLine(editor, connector, frame, hasRoute, context, origin)
}

/** The line's own inches begin at its start once its route was written here. */
function writeBesideLine(
  { piece }: SheetEditor,
  connector: VsdxConnector,
  frame: Frame,
  hasRoute: boolean,
  context: ElementContext,
  origin: Origin | undefined,
): void {
  const before = origin?.element
  if (!hasRoute && before?.kind === 'connector' && before.children === connector.children) return
  // An untouched route still has the file's own inches, so its members are placed from the old
  // cells. After a new route they count from the line's start.
  const inner =
    origin && !hasRoute ? placeShape(origin.cells, origin.frame).inner : { ...frame, x: connector.x, y: connector.y }
  // Members that the file has are changed in place by `writeElement`, so just the new ones are
  // gathered for inserting.
  const added = connector.children!.flatMap((child, index) => {
    const own = origin && context.originOf(child, index, origin)
    const written = writeElement(child, inner, own ? own.cells.id : context.newNumber(0), context, own)
    return own ? [] : written
  })
  // With no new member the piece keeps its type and its `Shapes`.
  if (!added.length) return
  piece.set('Type', 'Group')
  const holder = piece.child('Shapes')
  if (holder) for (const one of added) holder.insert(one)
  else piece.insert(tag('Shapes', {}, added.join('')))
}

function writeWords(
  editor: SheetEditor,
  element: VsdxShape | VsdxConnector,
  before: VsdxShape | VsdxConnector | undefined,
  cells: ShapeCells | undefined,
): void {
  // A missing text and an empty one are the same here.
  const hasText = (element.text ?? '') !== (before?.text ?? '')
  // New words in a shape that hides its text would stay out of sight.
  if (hasText && cells?.isOn('HideText')) editor.set('HideText', 0)
  if (hasText || differ(before, element, ['textRuns'])) {
    // An existing text is changed against its old cells, while a new one is written from scratch.
    if (before && cells) changeText(editor, before, element, cells)
    else writeText(editor, element)
  } else if (differ(before, element, TEXT_FORMAT)) {
    if (before) writeTextFormat(editor, before, element)
    else writeText(editor, element)
  }
  if (!before || element.verticalAlignment !== before.verticalAlignment) {
    editor.set('VerticalAlign', { top: 0, middle: 1, bottom: 2 }[element.verticalAlignment ?? 'middle'])
  }
  if (element.textDirection !== before?.textDirection) {
    editor.set('TextDirection', element.textDirection === 'vertical' ? 1 : 0)
  }
  if (element.defaultTabStopPx !== before?.defaultTabStopPx) {
    // The cell is in inches: the usual 48 pixels give 0.5.
    editor.set('DefaultTabStop', (element.defaultTabStopPx ?? 48) / 96)
  }
  if (differ(before, element, TEXT_BACKGROUND)) {
    const { textBackground = 'none', textBackgroundOpacity = 1 } = element
    const parsed = isNoPaint(textBackground) ? { color: 0, opacity: 0 } : parseCssColor(textBackground)
    // A new shape without a background needs no cells, but an existing one does, to cancel the
    // colour that it had. A colour of opacity 0.5 under a background opacity of 0.5 gives a
    // transparency of 0.75.
    if (before || parsed.opacity) {
      editor.set('TextBkgnd', parsed.color)
      // Without a colour, some programs would show black.
      editor.set('TextBkgndTrans', 1 - parsed.opacity * textBackgroundOpacity)
    }
  }
}

/** Against how it stands in the file. */
const isResized = ({ width, height }: VsdxElement, frame: Frame, origin: Origin | undefined): boolean =>
  origin !== undefined &&
  (width !== origin.element.width || height !== origin.element.height || !isSameScale(origin.frame, frame))

function writeImage(
  editor: SheetEditor,
  image: VsdxImage,
  frame: Frame,
  context: ElementContext,
  origin: Origin | undefined,
  isPlaced: boolean,
  follows: Follows | undefined,
): void {
  const before = origin?.element as VsdxImage | undefined
  // From pixels to inches: 192 pixels at a scale of 96 are 2. The scale is negative in a mirrored
  // parent, hence the absolute value.
  let size = { width: image.width / Math.abs(frame.scaleX), height: image.height / Math.abs(frame.scaleX) }
  if (!before || !isPlaced || differ(before, image, BOX)) {
    const resized = isResized(image, frame, origin) ? origin!.cells.resized(size.width, size.height) : undefined
    // From here on the size is the one that the box was really given, which the picture's cells
    // below have to match.
    size = writeBox(editor, image, frame, origin, follows, resized)
    if (origin) writeEnds(editor, before!, image, origin.cells, origin.frame, frame)
    if (resized) resizeCells(editor, origin!.cells, resized, false)
  }
  if (image.opacity !== before?.opacity) editor.set('Transparency', 1 - (image.opacity ?? 1))
  // The rest belongs to the picture itself, so moving or resizing an image doesn't touch its data.
  if (image.src === before?.src) return
  const { relationshipId, svgId, type } = context.picture(image)
  editor.set('ImgOffsetX', 0, { formula: 'ImgWidth*0' })
  editor.set('ImgOffsetY', 0, { formula: 'ImgHeight*0' })
  // The formulas tie the picture to its box, so that it keeps filling the box when that is resized
  // in another program.
  editor.set('ImgWidth', size.width, { formula: 'Width*1' })
  editor.set('ImgHeight', size.height, { formula: 'Height*1' })
  editor.setUserRow('QrnSvg', svgId)
  // A new picture gets a frame with neither fill nor line, drawn as a square of side 1.
  if (!origin) {
    const frameOfPicture = 'M 0 0 L 1 0 L 1 1 L 0 1 Z'
    editor.addSection(outlineSection(0, frameOfPicture, [1, 0, 0, 1, 0, 0], { noFill: true, noLine: true }, [1, 1]))
  }
  const { piece } = editor
  // The old data has to go first, or the shape would hold two pictures.
  piece.drop(piece.child('ForeignData'))
  const data = tag(
    'ForeignData',
    type.endsWith('MetaFile') ? { ForeignType: type } : { ForeignType: 'Bitmap', CompressionType: type },
    tag('Rel', {
      'xmlns:r': officeNamespace('r'),
      'r:id': relationshipId,
    }),
  )
  piece.insert(data)
}

function writeShape(
  editor: SheetEditor,
  shape: VsdxShape,
  frame: Frame,
  number: number,
  context: ElementContext,
  origin: Origin | undefined,
  isPlaced: boolean,
  follows: Follows | undefined,
): void {
  const before = origin?.element as VsdxShape | undefined
  const scale = Math.abs(frame.scaleX)
  const size = [shape.width / scale, shape.height / scale] as const
  // Whether the shape has just the size that the file's formulas give it after its group was
  // resized. The difference is taken in pixels. Without an expected size, `Infinity` makes this
  // false.
  const isExpected = (['Width', 'Height'] as const).every(
    (side, i) => Math.abs((origin?.expected?.number(side) ?? Infinity) - size[i]!) * scale < UNSEEN,
  )
  // Cells as the formulas give them at the new size: those expected from the group if they fit,
  // else computed for this shape alone. Undefined means that the size is still the one in the
  // file.
  const resized = isExpected
    ? origin!.expected
    : isResized(shape, frame, origin)
      ? origin!.cells.resized(...size)
      : undefined
  const controlled = before && context.controlsOf(shape)
  // The first of these that exists is what the cells should come to. A bus with moved lines goes
  // before a box fitted to its text, and that before a mere resize.
  const known = controlled ?? (before && cellsWithText(resized ?? origin!.cells, before, shape)) ?? resized
  const layout = known && layoutOf(known, frame)
  // If reading those cells would already give the wanted outline, the file's own formulas may stay
  // and no geometry is written.
  const isOutlineKnown = layout?.geometry !== undefined && vsdxLooksEqual(layout.geometry, shape.geometry)
  // On the screen it may be stretched where the formulas would not.
  const isStretched = resized !== undefined && shape.geometry && !isSameOutline(layout?.geometry, shape.geometry)
  // An outline is written for new shapes, for changed or stretched ones that the formulas don't
  // reach, and for another shape type without a geometry.
  const hasOutline =
    !before ||
    ((isStretched || differ(before, shape, OUTLINE)) && !isOutlineKnown) ||
    (shape.shapeType !== before.shapeType && !shape.geometry)
  if (!before || !isPlaced || differ(before, shape, BOX)) {
    writeBox(editor, shape, frame, origin, follows, known)
    if (origin) writeEnds(editor, before!, shape, origin.cells, origin.frame, frame)
  }
  if (origin && known) resizeCells(editor, origin.cells, known, hasOutline)
  if (!before || hasOutline || differ(before, shape, FILL)) writeFill(editor, shape)
  // A new shape had its line written in `writeElement` already. An existing one gets it again,
  // because its geometry is replaced.
  if (before && hasOutline) writeLine(editor, shape)
  if (hasOutline) writeOutline(editor, shape, size, number, context, origin)
  // In inches: a radius of 12 pixels becomes 0.125. The outline of such a rectangle is written
  // with square corners, so that it isn't rounded twice.
  if (hasOutline) editor.set('Rounding', isRoundedRectangle(shape) ? vsdxCornerRadius(shape) / 96 : 0)
  if (differ(before, shape, ['connectionPoints'])) {
    const master = origin ? origin.cells.master : inheritedLook(shape, context.masterOf)
    writeConnectionPoints(editor, shape, {
      size,
      before: before?.connectionPoints,
      rows: origin?.cells.rows('Connection') ?? [],
      inherited: master?.rows('Connection').length ?? 0,
      placement: origin && placeShape(origin.cells, origin.frame),
    })
  }
  if (shape.shapeData !== before?.shapeData) writeShapeData(editor, shape, before)
  // Some programs write a group's text in the look that a member has for its own.
  if (!before && !shape.text && follows?.hasText) writeNoText(editor)
  else writeWords(editor, shape, before, origin?.cells)
  // Text margins that the formulas already give at the new size need no cells, as long as the
  // rotation is the old one.
  const isBlockKnown = layout
    ? vsdxLooksEqual(layout.textMargins, shape.textMargins) && before?.textRotation === shape.textRotation
    : before && !differ(before, shape, BLOCK)
  // The file's styles have other margins than the screen gives to new shapes, so that words would break elsewhere.
  if ((!before || shape.textMargins || differ(before, shape, BLOCK)) && !isBlockKnown) {
    const inherited = origin?.cells ?? inheritedLook(shape, context.masterOf)
    const placement = origin && placeShape(origin.cells, origin.frame)
    // A block that the file or the master sets has to be overwritten even if plain margins would
    // do.
    writeBlock(editor, shape, size, inherited?.localCell('TxtWidth') !== undefined, placement)
  }
  // Also needed when the children were taken away, so that the old members leave the file.
  if (shape.children || before?.children) writeMembers(editor, shape, frame, number, context, origin, controlled)
}

/** Whether both give the same picture in one box. */
function isSameOutline(one: ShapeGeometry | undefined, other: ShapeGeometry): boolean {
  if (!one) return !other.paths.length
  // Both outlines are brought into a box of 1000 by 1000 before comparing. A point at 50 in a
  // width of 200 and one at 25 in a width of 100 both come to 250.
  const shares = ({ paths, width, height, minX = 0, minY = 0 }: ShapeGeometry) => {
    const [a, d] = [1000 / (width || 1), 1000 / (height || 1)]
    return paths.map(({ d: path }) =>
      formatPathData(transformPath(parsePathData(path), [a, 0, 0, d, -minX * a, -minY * d])),
    )
  }
  return vsdxLooksEqual(shares(one), shares(other), 1)
}

/** Margins go into their cells while the text stands in the shape; else its block is placed. */
function writeBlock(
  editor: SheetEditor,
  shape: VsdxShape,
  [width, height]: readonly [number, number],
  hasBlock: boolean,
  placement: Placement | undefined,
): void {
  const { isMirroredX = false, isMirroredY = false } = placement ?? {}
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...shape.textMargins }
  // The page turns clockwise with y running down, the file has y running up, so the sign changes.
  // The cell takes radians.
  const angle = (-(shape.textRotation ?? 0) * Math.PI) / 180
  const band = ownBand(shape)
  // Margins below zero put the text partly outside the shape, which margin cells don't express
  // here; a band or a turned text needs a placed block as well.
  const isInside = !band && left >= 0 && right >= 0 && top >= 0 && bottom >= 0 && !shape.textRotation
  const inside = isInside ? { left: 0, right: 0, top: 0, bottom: 0 } : { left, right, top, bottom }
  // Inches for each pixel, taken from the width, else from the height, else the usual 96 to an
  // inch.
  const scale = shape.width ? width / shape.width : shape.height ? height / shape.height : 1 / 96
  // A shape of 192 pixels and 2 inches with its text to the right may have a left margin of 192
  // and a right one of -96. The block is then 2 - 1 = 1 inch wide, and its middle lies at 2 + 0.5
  // = 2.5.
  const [across, along] = [width - (inside.left + inside.right) * scale, height - (inside.top + inside.bottom) * scale]
  // Margins may leave less than nothing. Other programs turn the text of such a block upside down.
  const [blockWidth, blockHeight] = [Math.max(0, across), Math.max(0, along)]
  const margins = { Left: left, Right: right, Top: top, Bottom: bottom }
  // A placed block already leaves out the margins, so its cells have to be 0 or the space would
  // count twice.
  for (const [side, value] of Object.entries(margins)) editor.set(`${side}Margin`, isInside ? value / 96 : 0)
  // Without a block in the way, the text fills the shape by default and the margins are enough.
  if (isInside && !hasBlock) return
  // On a fixed axis the block keeps its size in inches when the shape is resized; on the other it
  // takes a share of the side.
  const isFixed = {
    Width: band?.axis === 'x' || (!angle && isTextBeside(shape.width, left, right)),
    Height: band?.axis === 'y' || (!angle && isTextBeside(shape.height, top, bottom)),
  }
  const set = (cell: string, value: number, isAcross: boolean) => {
    const [name, side] = isAcross ? (['Width', width] as const) : (['Height', height] as const)
    if (!isFixed[name]) {
      // Shares of lines without a width say nothing.
      return editor.set(cell, value, side > 0.01 ? { formula: `${name}*${roundLength(value / side)}` } : {})
    }
    // From the end of the side, where the text is nearer to that.
    const isBehind = cell.startsWith('TxtPin') && value > side / 2
    // A pin at 2.5 on a side of 2 gives `Width+0.5IN`, and one at 1.5 gives `Width-0.5IN`: a
    // negative number brings its own sign.
    const beyond = roundLength(value - side)
    editor.set(cell, value, isBehind ? { formula: `${name}${beyond < 0 ? '' : '+'}${beyond}IN` } : {})
  }
  // Text turned by 90 or 270 degrees runs along the height, so its width has to follow `Height`
  // and the other way round.
  const isUpright = Math.round((shape.textRotation ?? 0) / 90) % 2 !== 0
  // Other programs fit it to the next name, too.
  const isFitted = !placement && isFittedName(shape)
  if (isFitted) editor.set('TxtWidth', blockWidth, { formula: 'TEXTWIDTH(TheText)' })
  else set('TxtWidth', blockWidth, !isUpright)
  set('TxtHeight', blockHeight, isUpright)
  const [fromLeft, fromBottom] = [inside.left * scale + across / 2, inside.bottom * scale + along / 2]
  // In a mirrored shape the inches count from the other side, so the distance is taken from there.
  set('TxtPinX', isMirroredX ? width - fromLeft : fromLeft, true)
  set('TxtPinY', isMirroredY ? height - fromBottom : fromBottom, false)
  if (isFitted && goesOn(shape)) {
    // Text that goes on is pinned at its left end, so that a longer one grows to the right instead
    // of to both sides.
    editor.set('TxtPinX', inside.left * scale)
    editor.set('TxtLocPinX', 0, { formula: 'TxtWidth*0' })
  } else editor.set('TxtLocPinX', blockWidth / 2, { formula: 'TxtWidth*0.5' })
  editor.set('TxtLocPinY', blockHeight / 2, { formula: 'TxtHeight*0.5' })
  // An angle of 0 is written just to cancel one that the shape has.
  if (angle || editor.cell('TxtAngle')) editor.set('TxtAngle', angle)
}

/** Paths that are painted differently can't stand in one shape of the file. */
function needsMembers({ geometry }: VsdxShape): boolean {
  const paths = geometry?.paths ?? []
  // Five missing values join to `,,,,`, which marks a path that takes the paint of its shape.
  const look = ({ fill, fillOpacity, stroke, strokeOpacity, strokeWidth }: ShapeGeometryPath) =>
    [fill, fillOpacity, stroke, strokeOpacity, strokeWidth].join()
  // A single path with a stroke of its own can still stay in the shape; a single path with its own
  // fill can't.
  return (
    Boolean(geometry?.textSlots?.length) ||
    paths.some((path) => look(path) !== ',,,,' && (paths.length > 1 || path.fill))
  )
}

function outlinePaths(shape: VsdxShape): { readonly paths: readonly ShapeGeometryPath[]; readonly matrix: Matrix } {
  const { geometry, width, height } = shape
  if (!geometry?.paths.length) {
    // Other programs round the corners of a plain rectangle.
    const own = isRoundedRectangle(shape) ? { ...shape, cornerRadius: 0 } : shape
    // These paths are in pixels of the box already, so the matrix changes nothing.
    return { paths: [{ d: shape.path || presetOutline(own) }], matrix: [1, 0, 0, 1, 0, 0] }
  }
  // A geometry 200 wide in a shape 100 wide gives 0.5, and a `minX` of 20 then moves everything by
  // -10. A geometry without a size is taken in pixels.
  const [scaleX, scaleY] = [geometry.width ? width / geometry.width : 1, geometry.height ? height / geometry.height : 1]
  const { minX = 0, minY = 0 } = geometry
  return { paths: geometry.paths, matrix: [scaleX, 0, 0, scaleY, -minX * scaleX, -minY * scaleY] }
}

function writeOutline(
  editor: SheetEditor,
  shape: VsdxShape,
  size: readonly [number, number],
  number: number,
  context: ElementContext,
  origin: Origin | undefined,
): void {
  const master = origin ? origin.cells.master : inheritedLook(shape, context.masterOf)
  // Sections of the master show through unless they are written over or deleted, so their names
  // are kept for the end.
  const inherited = master?.sectionNames().filter((name) => name.startsWith('Geometry')) ?? []
  editor.removeSections('Geometry')
  const isEmpty = isBareGroup(shape)
  const isFolded = needsMembers(shape)
  const { paths, matrix } = outlinePaths(shape)
  // Pixels in the box to the shape's inches; mirrored shapes of the file stay mirrored.
  const [width, height] = size
  const placement = origin ? placeShape(origin.cells, origin.frame) : undefined
  const pixels = shape.width ? width / shape.width : shape.height ? height / shape.height : 1 / 96
  // For a shape 192 pixels and 2 inches high, y = 0 becomes 2 and y = 192 becomes 0, since the
  // file counts upwards. A mirrored side starts from the opposite edge with the opposite sign.
  const toInches: Matrix = [
    placement?.isMirroredX ? -pixels : pixels,
    0,
    0,
    placement?.isMirroredY ? pixels : -pixels,
    placement?.isMirroredX ? width : 0,
    placement?.isMirroredY ? 0 : height,
  ]
  // Both steps in one: first from the geometry's units to pixels, then to inches.
  const full: Matrix = [
    toInches[0] * matrix[0],
    0,
    0,
    toInches[3] * matrix[3],
    toInches[0] * matrix[4] + toInches[4],
    toInches[3] * matrix[5] + toInches[5],
  ]
  const band = ownBand(shape)
  // A folded shape draws nothing itself, because its members carry the paths.
  const written = isEmpty || isFolded ? [] : paths
  for (const [index, path] of written.entries()) {
    const rows = master?.rows(`Geometry${index}`)
    const place = path.transform ? multiply(full, parseSvgTransform(path.transform)) : full
    editor.addSection(
      outlineSection(index, path.d, place, path, size, rows, band && { ...band, depth: band.depth * pixels }),
    )
  }
  for (const name of inherited) {
    const index = Number(name.slice('Geometry'.length))
    // A master with three sections and one path written leaves `Geometry1` and `Geometry2` to be
    // marked as deleted.
    if (index >= written.length) editor.addSection(tag('Section', { N: 'Geometry', IX: index, Del: 1 }))
  }
  // The mark is cleared when a shape needs no members for its paint any more.
  editor.setUserRow('QrnFolded', isFolded ? '1' : undefined)
  if (isFolded) writeFoldedMembers(editor, shape, paths, size, number, context)
}

/** One member for each paint and for each text of its own. */
function writeFoldedMembers(
  editor: SheetEditor,
  shape: VsdxShape,
  paths: readonly ShapeGeometryPath[],
  size: readonly [number, number],
  group: number,
  context: ElementContext,
): void {
  const { piece } = editor
  piece.set('Type', 'Group')
  // The members are made anew each time, so the earlier ones have to go first.
  piece.drop(piece.child('Shapes'))
  const follows: Follows = { sheet: group, width: size[0], height: size[1] }
  // Inches count up from the group's lower left corner: in a group of 192 pixels and 2 inches, 0
  // is at y = 192 and 2 at y = 0. A side of zero would give a scale of 0 or NaN, so 96 steps in.
  const frame: Frame = {
    x: 0,
    y: shape.height,
    scaleX: shape.width / size[0] || 96,
    scaleY: -(shape.height / size[1] || 96),
  }
  const { geometry, textFormat } = shape
  // Every path member has the whole box of the shape, so the paths keep their places to each
  // other.
  const box = { x: 0, y: 0, width: shape.width, height: shape.height }
  const { lineCap, dashPattern, linePatternCode, fillGradient, fillPatternCode, fillBackground } = shape
  // The paint moves from the path to the member, and the text slots are left out. A member
  // therefore needs no members of its own, and writing it doesn't fold again.
  const members = paths.map(({ fill, fillOpacity, stroke, strokeOpacity, strokeWidth, ...path }) => {
    const member: VsdxShape = {
      id: '',
      sourceShapeId: 0,
      kind: 'shape',
      zIndex: 0,
      shapeType: 'Shape',
      ...box,
      geometry: { ...geometry!, paths: [path], textSlots: undefined },
      fill: fill ?? shape.fill,
      fillOpacity: fillOpacity ?? shape.fillOpacity,
      ...(fill === undefined && { fillGradient, fillPatternCode, fillBackground }),
      stroke: stroke ?? shape.stroke,
      strokeOpacity: strokeOpacity ?? shape.strokeOpacity,
      strokeWidth: strokeWidth ?? shape.strokeWidth,
      lineCap,
      dashPattern,
      linePatternCode,
    }
    return writeElement(member, frame, context.newNumber(0), context, undefined, { ...follows, hasText: true })
  })
  // Slots are in the geometry's units and are scaled to the box. Their members come after the
  // paths, so that the text lies on top.
  for (const slot of geometry?.textSlots ?? []) {
    const [scaleX, scaleY] = [shape.width / geometry!.width, shape.height / geometry!.height]
    const member: VsdxShape = {
      id: '',
      sourceShapeId: 0,
      kind: 'shape',
      zIndex: 0,
      shapeType: 'Shape',
      x: (slot.x - (geometry!.minX ?? 0)) * scaleX,
      y: (slot.y - (geometry!.minY ?? 0)) * scaleY,
      width: slot.width * scaleX,
      height: slot.height * scaleY,
      fill: 'none',
      stroke: 'none',
      text: slot.text,
      textFormat,
      // As the page shows it.
      textMargins: { left: 0, right: 0, top: 0, bottom: 0 },
    }
    members.push(writeElement(member, frame, context.newNumber(0), context, undefined, follows))
  }
  piece.insert(tag('Shapes', {}, members.join('')))
}

function writeMembers(
  editor: SheetEditor,
  shape: VsdxShape,
  frame: Frame,
  number: number,
  context: ElementContext,
  origin: Origin | undefined,
  /** The cells of a bus whose lines have to reach elsewhere. */
  controlled: ShapeCells | undefined,
): void {
  const { piece } = editor
  const inner = innerFrame(shape, frame, origin)
  // The frame in which the file has the members now. If it is still the same and the list is the
  // same object, nothing below is needed.
  const before = origin && placeShape(origin.cells, origin.frame).inner
  const isSame = shape.children === (origin?.element as VsdxShape | undefined)?.children
  const isStale = shape.children?.some((member) => opensOneOf(member, context.renamed))
  if (isSame && !isStale && before && sameFrame(before, inner)) return
  const scale = Math.abs(frame.scaleX)
  const size = { width: shape.width / scale, height: shape.height / scale }
  const follows: Follows = { sheet: number, ...size, hasText: Boolean(shape.text) }
  const holder = piece.child('Shapes')
  // `Shape` elements that `shapesIn` doesn't count as members. They are put back behind the
  // members, or `setChildren` would drop them.
  const marks = holder?.all('Shape').filter((one) => !shapesIn(holder).includes(one)) ?? []
  const old = origin?.element
  const isResized = old && (old.width !== shape.width || old.height !== shape.height)
  // Where the file's formulas put the members at the group's new size. Cells expected from an
  // outer group go before computing them here, and a bus with moved lines before both.
  const resized =
    controlled ??
    origin?.expected ??
    (isResized ? origin?.cells.withMembersResized(follows.width, follows.height) : undefined)
  const members = (shape.children ?? []).map((member, index) => {
    const known = origin && context.originOf(member, index, origin)
    // Hands each member the cells that the formulas give it. `writeShape` compares its size with
    // them, and a nested group passes them on to its own members.
    const own = known && resized ? { ...known, expected: resized.context.shapes.get(known.cells.id) } : known
    if (!own) return writeElement(member, inner, context.numberOfMember(member), context, undefined, follows)
    const lawful = own.element === member ? [] : lawfulColors(origin!.cells, shape, index, context.paints)
    // The formulas have to be remembered before writing, since a changed colour may replace them.
    // Afterwards they are put back beside the new value; a cell without one of its own gets `Inh`.
    const guards = lawful.map((name) => [name, new SheetEditor(own.piece).cell(name)?.attributes.F ?? 'Inh'] as const)
    const written = writeElement(member, inner, own.cells.id, context, own)
    for (const [name, formula] of guards) new SheetEditor(written).cell(name)?.set('F', formula)
    return written
  })
  // What the file leaves out stays out as long as all of it follows from the master.
  if (!holder && members.every(({ children }) => !children.length)) return
  piece.set('Type', 'Group')
  // The order of the children becomes the order in the file, and members that are gone are left
  // out.
  if (holder) holder.setChildren([...members, ...marks])
  else piece.insert(tag('Shapes', {}, members.join('')))
}

/** Where a group's members count their inches from. */
function innerFrame(shape: VsdxShape, frame: Frame, origin: Origin | undefined): Frame {
  const scale = Math.abs(frame.scaleX)
  const placement = origin && placeShape(origin.cells, origin.frame)
  const before = origin?.element
  // With the same size and scale the members' frame just moves along with the group, so members
  // that moved with it show no change.
  if (
    placement &&
    before!.width === shape.width &&
    before!.height === shape.height &&
    isSameScale(origin.frame, frame)
  ) {
    const { inner } = placement
    return { ...inner, x: inner.x + shape.x - before!.x, y: inner.y + shape.y - before!.y }
  }
  const [isMirroredX, isMirroredY] = [placement?.isMirroredX ?? false, placement?.isMirroredY ?? false]
  // A shape at 10, 20 of 100 by 50 pixels counts from its lower left corner at 10, 70 with y
  // upwards. Mirrored in x, it counts from 110 with a negative scale.
  return {
    x: shape.x + (isMirroredX ? shape.width : 0),
    y: shape.y + (isMirroredY ? 0 : shape.height),
    scaleX: isMirroredX ? -scale : scale,
    scaleY: isMirroredY ? scale : -scale,
  }
}
