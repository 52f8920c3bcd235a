/*
 * Makes shapes to place out of a drawing's masters. `presetsOf` walks through the masters and
 * pauses after each visible one, while `presetOf` reads a master as an element and gathers its
 * size, label, paint and outline. `foldedGeometry` flattens the element and its members into one
 * list of paths; members are kept beside it where paths alone would lose pictures or texts.
 * `readStencil` puts an id and a label around the presets of a whole file.
 */
import type {
  ShapeGeometry,
  ShapeGeometryPath,
  ShapePreset,
  VsdxElement,
  VsdxShape,
  VsdxStencil,
  VsdxTextMargins,
} from '@/diagram/model'
import {
  formatPathData,
  type Matrix,
  multiply,
  parsePathData,
  presetLook,
  presetMembers,
  rotationAbout,
  roundLength,
  seenBoundsOf,
  shiftElement,
  transformPath,
} from '@/diagram/model'
import type { Steps } from '@/kernels/frame'
import { parseXmlElement, xmlChild } from '@/ooxml'
import type { DrawingFile, MasterEntry } from '../read/drawing'
import { withoutGaps } from '../read/record'
import { presetOfMaster } from '../read/shape'
import { readMasterElement } from './master-element'

/** The masters of a stencil file as shapes to place. */
export function* readStencil(drawing: DrawingFile, fileName: string | undefined): Steps<VsdxStencil> {
  // Folders and the stencil's ending are cut off: "C:\x\Network Gear.vssx" gives "Network Gear",
  // and from that the id "network-gear". Letters and digits of any script stay.
  const base = fileName?.replace(/^.*[\\/]/, '').replace(/\.vss[xm]$/i, '') ?? ''
  const slug = base
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, '-')
    .replaceAll(/^-+|-+$/g, '')
  // An empty title is passed over like a missing one, then the file name is tried, then a fixed
  // word.
  return { id: slug || 'stencil', label: titleOf(drawing) || base || 'Stencil', shapes: yield* presetsOf(drawing) }
}

function titleOf({ file }: DrawingFile): string | undefined {
  const part = file.relatedPart(null, 'core-properties')
  return part && xmlChild(parseXmlElement(file.load(part)!), 'dc:title')?.text.trim()
}

/** Presets of all masters that people may see. With `isOwn` they name the master of the open drawing. */
export function* presetsOf(drawing: DrawingFile, isOwn = false): Steps<ShapePreset[]> {
  const presets: ShapePreset[] = []
  for (const master of drawing.masters.values()) {
    if (master.attributes.Hidden === '1') continue
    const preset = presetOf(drawing, master, isOwn)
    if (preset) presets.push(isOwn ? { ...preset, masterId: master.id } : preset)
    yield
  }
  return presets
}

function presetOf(drawing: DrawingFile, master: MasterEntry, isOwn: boolean): ShapePreset | undefined {
  const element = readMasterElement(drawing, master)
  if (!element) return undefined
  const { Name, NameU = '', UniqueID } = master.attributes
  // Undefined for pictures and connectors, so what only shapes have is left undefined for them
  // below.
  const shape = element.kind === 'shape' ? element : undefined
  // Notes are user cells of the master's first shape; an empty one counts as missing.
  const note = (name: string) => master.shapes[0]?.rowText('User', name, 'Value') || undefined
  const source = noteRecord(note('QrnSource'))
  const width = Math.abs(element.width)
  const height = Math.abs(element.height)
  // An id noted in the master goes before one made from its number, and a noted guid before the
  // master's `UniqueID`. A line or picture becomes its own single member, since it has no members
  // to take over.
  return withoutGaps<ShapePreset>({
    id: note('QrnPresetId') ?? `master-${master.id}`,
    label: Name || NameU || `Master ${master.id}`,
    shapeType: shape?.shapeType === 'Shape' || !shape ? presetOfMaster(NameU) || 'Shape' : shape.shapeType,
    defaultText: element.kind === 'image' ? '' : (element.text ?? ''),
    width,
    height,
    geometry: foldedGeometry(element),
    members: !shape ? [inItsBox(element)] : isMoreThanOutlines(shape) ? presetMembers(shape) : undefined,
    semanticRole: shape?.semanticRole,
    connectionPoints: shape?.connectionPoints,
    shapeData: shape?.shapeData,
    textMargins: shape && labelMargins(shape),
    textRotation: shape?.textRotation,
    verticalAlignment: shape?.verticalAlignment,
    // Names of new devices look like those of the others in the drawing, or as their stencil says.
    textFormat: isOwn || master.shapes[0]?.sheet.sections.has('Character') ? shape?.textFormat : undefined,
    fill: shape?.fill,
    stroke: element.stroke,
    strokeWidth: element.strokeWidth,
    look: shape && !shape.children?.length ? presetLook(shape) : undefined,
    sourceStencilId: source?.stencilId,
    sourceMasterId: source?.masterId,
    sourceMasterGuid: source?.masterGuid ?? UniqueID,
  })
}

/** Labels that are as wide as their text have no room in a master without one: they get the width of the shape. */
function labelMargins({ width, text, textMargins, textRotation }: VsdxShape): VsdxTextMargins | undefined {
  const { left = 0, right = 0 } = textMargins ?? {}
  // Margins that leave the text a tenth of the width or less are replaced, unless there is a text
  // or a rotation.
  if (text || textRotation || left + right < width * 0.9) return textMargins
  // The new margins add up to 0, which gives the label the full width around the same centre. With
  // a width of 100, margins of 80 and 40 become 20 and -20: the centre stays at 70.
  return { ...textMargins, left: roundLength((left - right) / 2), right: roundLength((right - left) / 2) }
}

/** Lines are read from where they begin. */
function inItsBox(element: VsdxElement): VsdxElement {
  const { x, y } = seenBoundsOf([element])!
  return shiftElement(element, -x, -y)
}

/** Pictures, and texts of members. */
const isMoreThanOutlines = (element: VsdxElement): boolean =>
  element.kind === 'image' ||
  (element.children?.some((member) => isMoreThanOutlines(member) || (member.kind !== 'image' && member.text)) ?? false)

interface SourceNote {
  readonly stencilId?: string
  readonly masterId?: number
  readonly masterGuid?: string
}

function noteRecord(text: string | undefined): SourceNote | undefined {
  // A note that isn't valid JSON counts as none, so the master can still be offered.
  try {
    return text ? (JSON.parse(text) as SourceNote) : undefined
  } catch {
    return undefined
  }
}

/** A shape with all its members as one outline, each path with its own paint. */
export function foldedGeometry(element: VsdxElement): ShapeGeometry | undefined {
  const paths: ShapeGeometryPath[] = []
  // Decides in `placedPath` whether paths need their shape's paint written into them; a shape
  // without members keeps it outside the outline.
  const isAlone = element.kind !== 'shape' || !element.children?.length
  const visit = (one: VsdxElement, turned: Matrix) => {
    // Leaves out the members of a hidden shape as well.
    if (one.hidden) return
    const matrix = one.rotation
      ? multiply(turned, rotationAbout(one.rotation, one.x + one.width / 2, one.y + one.height / 2))
      : turned
    if (one.kind === 'connector') {
      // A connector's path needs no box of its own: it is already in the coordinates of its
      // surroundings and is only turned with them.
      const { stroke, strokeWidth, strokeOpacity } = one
      const d = formatPathData(transformPath(parsePathData(one.path), matrix))
      paths.push(withoutGaps({ d, noFill: true, stroke, strokeWidth, strokeOpacity }))
    } else if (one.kind === 'shape') {
      // A shape's own paths come before those of its members, which keeps the order of painting.
      // Pictures add no path.
      for (const path of one.geometry?.paths ?? []) paths.push(placedPath(one, path, matrix, isAlone))
      // Only rotations are handed down, not the parent's position, since members are placed in the
      // same coordinates as their parent.
      one.children?.forEach((child) => visit(child, matrix))
    }
  }
  // The outermost rotation is left out of the outline; those of members are worked into their
  // paths.
  visit({ ...element, rotation: undefined } as VsdxElement, [1, 0, 0, 1, 0, 0])
  if (!paths.length) return undefined
  // A level or upright line has no height or width; 1 keeps the outline's box from being empty.
  return { width: Math.abs(element.width) || 1, height: Math.abs(element.height) || 1, paths }
}

function placedPath(shape: VsdxShape, path: ShapeGeometryPath, matrix: Matrix, isAlone: boolean): ShapeGeometryPath {
  const { x, y, width, height, fill, fillOpacity, stroke, strokeOpacity, strokeWidth } = shape
  const { width: ownWidth, height: ownHeight } = shape.geometry!
  // Stretches the outline from its own size to that of the shape and moves it into place. At x 10,
  // with an outline 200 wide and a shape 50 wide, 100 becomes 100 × 0.25 + 10 = 35. A size of 0 is
  // not divided by, the factor is 1 then.
  const box: Matrix = [ownWidth ? width / ownWidth : 1, 0, 0, ownHeight ? height / ownHeight : 1, x, y]
  const d = formatPathData(transformPath(parsePathData(path.d), multiply(matrix, box)))
  if (isAlone) return { ...path, d }
  // The order decides: a path's own paint overrides that of its shape, and the moved outline
  // replaces the old one.
  return withoutGaps({ fill, fillOpacity, stroke, strokeOpacity, strokeWidth, ...path, d })
}
