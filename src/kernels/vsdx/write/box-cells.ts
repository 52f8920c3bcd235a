import { type Matrix, rotationAbout, transformPoint, type VsdxElement } from '@/diagram/model'
import type { Frame } from '../read/frame'
import type { ShapeCells } from '../sheet/shape-cells'
import type { Origin } from './origin'
import type { SheetEditor } from './sheet-editor'

/** Where a group's members stand when the group is written by itself: their sizes follow the group's. */
export interface Follows {
  readonly sheet: number
  readonly width: number
  readonly height: number
  /** Whether the group itself has one. */
  readonly hasText?: boolean
}

const toInches = (frame: Frame, x: number, y: number): [number, number] => [
  (x - frame.x) / frame.scaleX,
  (y - frame.y) / frame.scaleY,
]

/** Pixels that nobody sees: records of the model are rounded, cells aren't. */
export const UNSEEN = 0.001

export const isSameScale = (a: Frame, b: Frame): boolean =>
  Math.abs(a.scaleX - b.scaleX) < 1e-6 && Math.abs(a.scaleY - b.scaleY) < 1e-6

/**
 * Writes position, size and angle of a shape or picture. `origin` is how it stands in the file: its own point of
 * reference and mirroring stay, and so do cells that say the same already, with their formulas.
 */
export function writeBox(
  editor: SheetEditor,
  element: VsdxElement,
  frame: Frame,
  origin: Pick<Origin, 'cells' | 'frame' | 'keepsFormulas' | 'expected'> | undefined,
  follows?: Follows,
  /** The file's cells as its formulas have them in the new size. */
  resized?: ShapeCells,
): { readonly width: number; readonly height: number } {
  const scale = Math.abs(frame.scaleX)
  const cells = origin?.cells
  // Inches of another scale say something else.
  const keeps = origin !== undefined && isSameScale(origin.frame, frame)
  const kept = (cell: string, value: number): number | undefined => {
    const known = keeps ? cells!.number(cell) : undefined
    return known !== undefined && Math.abs(known - value) * scale < UNSEEN ? known : undefined
  }
  const side = (cell: string, value: number) => kept(cell, value) ?? value
  const [width, height] = [side('Width', element.width / scale), side('Height', element.height / scale)]
  const [oldWidth, oldHeight] = [cells?.number('Width') ?? width, cells?.number('Height') ?? height]
  const reference = (cell: string, before: number, now: number) =>
    resized?.numberAt('', '', cell) ??
    ((cells?.numberAt('', '', cell) ?? before / 2) / (before || 1)) * (before ? now : 1)
  const [locX, locY] = [reference('LocPinX', oldWidth, width), reference('LocPinY', oldHeight, height)]
  const [flipX, flipY] = [cells?.isOn('FlipX') ? -1 : 1, cells?.isOn('FlipY') ? -1 : 1]
  const turn = frame.scaleX > 0 === frame.scaleY < 0 ? -1 : 1
  const angle = ((element.rotation ?? 0) * Math.PI * turn) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const [dx, dy] = [flipX * (width / 2 - locX), flipY * (height / 2 - locY)]
  const [centreX, centreY] = toInches(frame, element.x + element.width / 2, element.y + element.height / 2)
  const [pinX, pinY] = [centreX - dx * cos + dy * sin, centreY - dx * sin - dy * cos]
  const part = (value: number, side: 'Width' | 'Height') => {
    const whole = follows && (side === 'Width' ? follows.width : follows.height)
    return whole ? { formula: `Sheet.${follows.sheet}!${side}*${Number((value / whole).toPrecision(12))}` } : {}
  }
  const places = [
    ['PinX', pinX, 'Width'],
    ['PinY', pinY, 'Height'],
    ['Width', width, 'Width'],
    ['Height', height, 'Height'],
  ] as const
  for (const [cell, value, along] of places) {
    const isExpected = Math.abs((origin?.expected?.number(cell) ?? Infinity) - value) * scale < UNSEEN
    const own = editor.cell(cell)
    const isOfText = (cell === 'Width' || cell === 'Height') && cells?.isSizedToText(cell)
    const isByWidths = cell === 'PinX' && cells?.isPlacedByWidths
    const keepsFormula = isExpected || origin?.keepsFormulas || isOfText || isByWidths || isBetweenEnds(cells, cell)
    const formula = keepsFormula ? (own ? own.attributes.F : 'Inh') : undefined
    if (kept(cell, value) === undefined) editor.set(cell, value, formula ? { formula } : part(value, along))
  }
  if (!cells) {
    editor.set('LocPinX', width / 2, { formula: 'Width*0.5' })
    editor.set('LocPinY', height / 2, { formula: 'Height*0.5' })
  }
  const oldAngle = cells?.number('Angle') ?? 0
  // Turns that end where they began are no change.
  const isSameAngle = Math.abs(Math.sin((angle - oldAngle) / 2)) < 1e-6
  if (!cells || !isSameAngle) {
    const formula = isBetweenEnds(cells, 'Angle') ? (editor.cell('Angle')?.attributes.F ?? 'Inh') : undefined
    editor.set('Angle', normalAngle(angle), { formula })
  }
  return { width, height }
}

/** Computed from both ends of the shape, which are written with its box. */
function isBetweenEnds(cells: ShapeCells | undefined, cell: string): boolean {
  if (cells?.numberAt('', '', 'BeginX') === undefined) return false
  return /Begin[XY].*End[XY]|End[XY].*Begin[XY]/.test(cells.formulaAt('', '', cell) ?? '')
}

const normalAngle = (angle: number) => Math.atan2(Math.sin(angle), Math.cos(angle))

/** Shapes between two ends keep them where they lie in the shape. */
export function writeEnds(
  editor: SheetEditor,
  before: VsdxElement,
  after: VsdxElement,
  cells: ShapeCells,
  frameBefore: Frame,
  frame: Frame,
): void {
  const middle = ({ x, y, width, height }: VsdxElement) => [x + width / 2, y + height / 2] as const
  const [oldX, oldY] = middle(before)
  const [newX, newY] = middle(after)
  const back: Matrix = rotationAbout(-(before.rotation ?? 0), oldX, oldY)
  const forth: Matrix = rotationAbout(after.rotation ?? 0, newX, newY)
  for (const end of ['Begin', 'End']) {
    const [x, y] = [cells.numberAt('', '', `${end}X`), cells.numberAt('', '', `${end}Y`)]
    if (x === undefined || y === undefined) continue
    const [pageX, pageY] = [frameBefore.x + x * frameBefore.scaleX, frameBefore.y + y * frameBefore.scaleY]
    const [innerX, innerY] = transformPoint(back, pageX, pageY)
    const scaled = [
      newX + (innerX - oldX) * (before.width ? after.width / before.width : 1),
      newY + (innerY - oldY) * (before.height ? after.height / before.height : 1),
    ] as const
    const [inchX, inchY] = toInches(frame, ...transformPoint(forth, ...scaled))
    const isKept = isSameScale(frameBefore, frame) && Math.hypot(inchX - x, inchY - y) * Math.abs(frame.scaleX) < UNSEEN
    if (isKept) continue
    editor.set(`${end}X`, inchX)
    editor.set(`${end}Y`, inchY)
  }
}
