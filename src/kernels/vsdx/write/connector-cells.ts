/*
 * Writes what is special to connectors: the line with its glue, the place and width of its label,
 * arrows and routing. Positions on the page are turned from pixels into inches through the frame,
 * and the line's own cells then count from its beginning, which the label's place relies on as
 * well. Where a file already exists, its cells decide which formulas stay. Writing the route also
 * places the label, while label width, look and routing are separate steps for the caller.
 */
import { newEditableElement } from '@/ooxml'
import {
  connectorLine,
  connectorMiddle,
  type Matrix,
  multiply,
  roundLength,
  type VsdxArrow,
  type VsdxConnector,
  WIDEST_LABEL,
  widestLabel,
} from '@/diagram/model'
import type { Frame } from '../read/frame'
import { isLimitedWidth } from '../read/shape'
import { widthOf } from '../read/text-size'
import type { ShapeCells } from '../sheet/shape-cells'
import { outlineSection } from './outline-rows'
import { setCell, type SheetEditor } from './sheet-editor'

/** The shape in the file that an end holds on to, and the row of its connection point. */
export interface GlueTarget {
  /**
   * Number of the shape within its page; the row counts from 0.
   */
  readonly sheet: number
  readonly row?: number
}

export interface ConnectorGlue {
  readonly from?: GlueTarget
  readonly to?: GlueTarget
}

/**
 * Each end's trigger comes first in its glue formula and the other end's second, so the two
 * entries mirror each other.
 */
const ENDS = [
  { key: 'from', cell: 'Begin', trigger: 'BegTrigger', other: 'EndTrigger' },
  { key: 'to', cell: 'End', trigger: 'EndTrigger', other: 'BegTrigger' },
] as const

/** Writes a connector's line: its ends, its box between them, and the outline through all bends. */
export function writeRoute(
  editor: SheetEditor,
  connector: VsdxConnector,
  frame: Frame,
  cells: ShapeCells | undefined,
  glue: ConnectorGlue,
): void {
  const place = (x: number, y: number) => [(x - frame.x) / frame.scaleX, (y - frame.y) / frame.scaleY] as const
  const [beginX, beginY] = place(connector.x, connector.y)
  const [endX, endY] = place(connector.x + connector.width, connector.y + connector.height)
  const values = { Begin: [beginX, beginY], End: [endX, endY] } as const
  for (const { key, cell, trigger, other } of ENDS) {
    const target = glue[key]
    // Three cases: a free end has no formula, an end glued to a shape as a whole may walk around
    // it, and an end glued to a connection point stays there. Formulas count points from 1, so row
    // 0 becomes Connections.X1.
    const formula = !target
      ? undefined
      : target.row === undefined
        ? `_WALKGLUE(${trigger},${other},WalkPreference)`
        : `PAR(PNT(Sheet.${target.sheet}!Connections.X${target.row + 1},Sheet.${target.sheet}!Connections.Y${target.row + 1}))`
    const [x, y] = values[cell]
    for (const [axis, value] of [
      ['X', x],
      ['Y', y],
    ] as const) {
      const name = `${cell}${axis}`
      editor.set(name, value)
      editor.cell(name)!.set('F', formula)
    }
    // The trigger refers to the target's transform, so moving the target sets off the glue. A free
    // end must lose it, or it would stay tied to the old shape.
    if (target) editor.set(trigger, 2, { formula: `_XFTRIGGER(Sheet.${target.sheet}!EventXFMod)` })
    else editor.remove(trigger)
  }
  // Signed on purpose: from (1, 4) to (3, 3) the width is 2 and the height -1, with the pin at (2,
  // 3.5). As flips are held at 0, the sign alone tells the direction, and pin minus local pin is
  // always the beginning of the line.
  const [width, height] = [endX - beginX, endY - beginY]
  editor.set('PinX', (beginX + endX) / 2, { formula: 'GUARD((BeginX+EndX)/2)' })
  editor.set('PinY', (beginY + endY) / 2, { formula: 'GUARD((BeginY+EndY)/2)' })
  editor.set('Width', width, { formula: 'GUARD(EndX-BeginX)' })
  editor.set('Height', height, { formula: 'GUARD(EndY-BeginY)' })
  editor.set('LocPinX', width / 2, { formula: 'GUARD(Width*0.5)' })
  editor.set('LocPinY', height / 2, { formula: 'GUARD(Height*0.5)' })
  editor.set('Angle', 0, { formula: 'GUARD(0DA)' })
  editor.set('FlipX', 0, { formula: 'GUARD(FALSE)' })
  editor.set('FlipY', 0, { formula: 'GUARD(FALSE)' })

  // From page pixels to inches from the beginning of the line.
  const toInches: Matrix = multiply(
    [1, 0, 0, 1, -beginX, -beginY],
    [1 / frame.scaleX, 0, 0, 1 / frame.scaleY, -frame.x / frame.scaleX, -frame.y / frame.scaleY],
  )
  const path = connectorLine(connector)
  // Only paths with curves or arcs hand on the size, and only when neither side is 0, as for a
  // level or upright line.
  const share = /[ACQST]/i.test(path) && width && height ? ([width, height] as const) : undefined
  // Old outlines go first, otherwise they would remain beside the new one.
  editor.removeSections('Geometry')
  const inherited = cells?.master?.rows('Geometry0')
  editor.addSection(outlineSection(0, path, toInches, { noFill: true }, share, inherited))
  writeLabelPlace(editor, connector, frame, [beginX, beginY], cells)
}

/** Whether the file says how large a connector's label may be. Without that, some programs give it no width at all. */
export const hasLabelBox = (cells: ShapeCells | undefined): boolean => cells?.localCell('TxtWidth') !== undefined

/**
 * Expects the line's box to be written already, since the label's pin is measured from the
 * beginning of the line.
 */
function writeLabelPlace(
  editor: SheetEditor,
  connector: VsdxConnector,
  frame: Frame,
  [beginX, beginY]: readonly [number, number],
  cells: ShapeCells | undefined,
): void {
  // Without a text box of its own, the label sits at the middle of the connector.
  const anchor = connector.textBox ?? connectorMiddle(connector)
  const x = (anchor.x - frame.x) / frame.scaleX - beginX
  const y = (anchor.y - frame.y) / frame.scaleY - beginY
  // A control row named TextPosition lets users drag the label. The pin then refers to that row,
  // so row and pin have to hold the same values.
  const row = cells?.rows('Control').find(({ key }) => key === 'TextPosition')
  const formula = (axis: string) => (row ? { formula: `SETATREF(Controls.TextPosition${axis})` } : {})
  editor.set('TxtPinX', x, formula(''))
  editor.set('TxtPinY', y, formula('.Y'))
  if (row) {
    const section = editor.ensureSection('Control')
    // The row may exist only in the master; a local one is then made to hold this connector's
    // place.
    const own = section.child('Row', 'N', row.key) ?? section.insert(newEditableElement('Row', { N: row.key }))
    setCell(own, 'X', x)
    setCell(own, 'Y', y)
  }
  const { width, height, rotation } = connector.textBox ?? {}
  const scale = Math.abs(frame.scaleX)
  if (width !== undefined) {
    const wide = width / scale
    editor.set('TxtWidth', wide)
    editor.set('TxtLocPinX', wide / 2, { formula: 'TxtWidth*0.5' })
  }
  // A box the file lacks gets a height even if the model has none: 20 pixels, about 0.21 inches at
  // 96 pixels per inch.
  if (height !== undefined || !hasLabelBox(cells)) {
    const high = (height ?? 20) / scale
    editor.set('TxtHeight', high)
    editor.set('TxtLocPinY', high / 2, { formula: 'TxtHeight*0.5' })
  }
  // Degrees become radians with the sign reversed, so 90 is about -1.571. An angle already in the
  // file is overwritten with 0 when the model has no rotation.
  if (rotation || cells?.numberAt('', '', 'TxtAngle')) editor.set('TxtAngle', (-(rotation ?? 0) * Math.PI) / 180)
}

const TEXT_WIDTH = 'TEXTWIDTH(TheText)'
const LABEL_MARGINS = 10

/**
 * A label whose box the file fits to its text is as wide as its longest line, up to what the screen gives it. Programs
 * with fonts measure that themselves; others break its lines by this estimate. Where only the line changed, the file's
 * own measure stays unless the label has to break.
 */
export function writeLabelWidth(
  editor: SheetEditor,
  connector: VsdxConnector,
  frame: Frame,
  cells: ShapeCells | undefined,
  isTyped: boolean,
): void {
  const { text = '', textFormat, textBox } = connector
  // A width set by hand was written with the label's place, and a box in the file that isn't
  // fitted to its text is left alone by the next check.
  if (textBox?.width !== undefined) return
  if (cells && !cells.formulaAt('', '', 'TxtWidth')?.includes('TEXTWIDTH(')) return
  const scale = Math.abs(frame.scaleX)
  // Points to pixels: 12 points are 16 pixels.
  const letter = ((textFormat?.fontSizePt ?? 12) * 4) / 3
  const lines = text.split('\n')
  const widest = (parts: readonly string[]) =>
    Math.max(...parts.map((part) => widthOf(part, letter, textFormat?.fontFamily) + LABEL_MARGINS))
  // Never narrower than the longest word with its margins, because breaking happens only between
  // words.
  const room = Math.max(widestLabel(connector), widest(text.split(/\s+/)))
  const known = cells?.sheet.cells.get('TxtWidth')?.formula
  const wasLimited = isLimitedWidth(known)
  // The label has to break, so the formula carries the limit in inches: at 96 pixels per inch, 96
  // pixels of room give a limit of 1.
  if (room < WIDEST_LABEL && widest(lines) > room) {
    const wide = room / scale
    editor.set('TxtWidth', wide, { formula: `TEXTWIDTH(TheText,${roundLength(wide)})` })
    editor.set('TxtLocPinX', wide / 2, { formula: 'TxtWidth*0.5' })
    return
  }
  // Nothing breaks now. Unless the text was edited or a former limit has to go, the file's own
  // measure stands.
  if (!isTyped && !wasLimited) return
  // Rough width by character: signs below U+2E80 count 0.65 of the letter size, later ones such as
  // Chinese the whole. Ten Latin letters at 16 pixels make 10 + 10 × 10.4 = 114 pixels.
  const roomy = lines.map((line) =>
    Array.from(line).reduce((width, sign) => width + letter * (sign < '\u2e80' ? 0.65 : 1), LABEL_MARGINS),
  )
  const longest = Math.min(WIDEST_LABEL, Math.max(80, ...roomy)) / scale
  const height = (lines.length * letter * 1.2) / scale
  // Works out the file's own formulas with this estimate, so that anything they add to the text's
  // width is kept in the value.
  const fitted = cells?.withTextSize({ width: (most = Infinity) => Math.min(most, longest), height: () => height })
  const wide = fitted?.numberAt('', '', 'TxtWidth') ?? longest
  const inherited = cells?.master?.formulaAt('', '', 'TxtWidth') ? 'Inh' : TEXT_WIDTH
  // A dropped limit falls back to the master's formula, or to a plain fit if it has none.
  // Otherwise the file's formula stays.
  const formula = cells ? (wasLimited ? inherited : (known ?? 'Inh')) : TEXT_WIDTH
  editor.set('TxtWidth', wide, { formula })
  if (!cells || cells.formulaAt('', '', 'TxtLocPinX') === 'TxtWidth*0.5') {
    editor.set('TxtLocPinX', wide / 2, { formula: 'TxtWidth*0.5' })
  }
}

const NAMED_ARROWS: Readonly<Record<string, number>> = {
  none: 0,
  open: 1,
  triangle: 4,
  stealth: 5,
  oval: 10,
  square: 11,
  diamond: 22,
}

/**
 * Names are matched without regard to case, and numbers pass through: Triangle gives 4, 13 stays
 * 13, and an unknown name gives 0, the same as none.
 */
const arrowCode = (arrow: VsdxArrow | undefined): number =>
  arrow === undefined ? 0 : (NAMED_ARROWS[String(arrow).toLowerCase()] ?? (Number(arrow) || 0))

const SIZES = { small: 1, medium: 2, large: 3 }

export function writeConnectorLook(editor: SheetEditor, connector: VsdxConnector, isNew: boolean): void {
  editor.set('BeginArrow', arrowCode(connector.startArrow))
  editor.set('EndArrow', arrowCode(connector.endArrow))
  const size = SIZES[connector.arrowSize ?? 'medium']
  // Without a size in the model, an existing connector keeps the file's arrow sizes; a new one
  // gets medium.
  if (isNew || connector.arrowSize) {
    editor.set('BeginArrowSize', size)
    editor.set('EndArrowSize', size)
  }
}

/**
 * All four cells are written every time, so a connector changed back to an ordinary type loses its
 * earlier setting.
 */
export function writeRouting(editor: SheetEditor, { connectorType, edgeKind, routeMode }: VsdxConnector): void {
  editor.set('ConLineRouteExt', connectorType === 'curved' ? 2 : 1)
  editor.set('ShapeRouteStyle', connectorType === 'straight' ? 16 : 1)
  editor.set('ObjType', edgeKind === 'line' ? 0 : 2)
  editor.set('ConFixedCode', routeMode === 'manual' ? 2 : 0)
}
