/*
 * Turns the masters of a stencil into the presets that can be offered as shapes. Drawn stencils
 * and icon stencils come in through separate functions, but both go through `presetsOf`, which
 * asks `fieldsOf` for identity, type and size and then adds what is common to all. Stencils with a
 * fixed table offer only the masters listed there, basic shapes derive their type from their name,
 * and the rest get a type made of stencil and number. Icon presets have their fill and text
 * position set last, so these win over anything set before.
 */
import { type ShapePreset, vsdxMasterGuid, type VsdxTextMargins } from '../model'
import type { StencilEntry } from './catalog'
import type { IconStencil } from './icon-catalog'
import { iconMasters, type IconRow } from './icon-masters'
import { type Master, readMasters } from './master-text'

/** What a panel calls the stencils that are there from the start. */
export const BUILT_IN_STENCIL_IDS: Readonly<Record<string, string>> = {
  basflo_u: 'basic-flowchart',
  xfunc_u: 'cross-functional',
  basic_u: 'basic-shapes',
}

/**
 * The part of a preset that depends on the kind of stencil; `presetsOf` fills in the rest the same
 * way for all kinds.
 */
type Fields = Pick<ShapePreset, 'id' | 'shapeType' | 'icon' | 'defaultText' | 'width' | 'height'>

/** Number, id, shape type, icon, text, width and height in pixels. */
const FIXED: Readonly<Record<string, readonly (readonly [number, string, string, string, string, number, number])[]>> =
  {
    basflo_u: [
      [2, 'process', 'flowChartProcess', 'shape-rect', 'Process', 144, 108],
      [4, 'decision', 'flowChartDecision', 'shape-decision', 'Decision', 144, 108],
      [5, 'subprocess', 'flowChartSubprocess', 'shape-rect', 'Subprocess', 144, 108],
      [6, 'start-end', 'flowChartTerminator', 'shape-round-rect', 'Start/End', 144, 54],
      [7, 'document', 'flowChartDocument', 'shape-document', 'Document', 144, 108],
      [8, 'data', 'flowChartData', 'shape-parallelogram', 'Data', 144, 108],
      [9, 'database', 'cylinder', 'data-edit', 'Database', 144, 108],
      [10, 'external-data', 'flowChartExternalData', 'data-edit', 'External Data', 144, 108],
      [11, 'custom-1', 'flowChartCustom1', 'shape', 'Custom 1', 144, 108],
      [12, 'custom-2', 'flowChartCustom2', 'shape-trapezoid', 'Custom 2', 144, 108],
      [13, 'custom-3', 'flowChartCustom3', 'shape', 'Custom 3', 144, 108],
      [14, 'custom-4', 'flowChartCustom4', 'shape-hexagon', 'Custom 4', 144, 108],
      [15, 'on-page-reference', 'flowChartConnector', 'shape-ellipse', '', 72, 72],
      [16, 'off-page-reference', 'flowChartOffpageConnector', 'shape-pentagon', '', 84, 84],
    ],
    xfunc_u: [
      [2, 'swimlane', 'crossFunctionalSwimlane', 'pane-table', 'Function', 420, 105],
      [4, 'separator', 'crossFunctionalSeparator', 'line', 'Phase', 8, 360],
      [5, 'swimlane-vertical', 'crossFunctionalSwimlaneVertical', 'pane-table', 'Function', 120, 600],
      [6, 'separator-vertical', 'crossFunctionalSeparatorVertical', 'line', 'Phase', 360, 8],
    ],
  }

/**
 * Lanes have their names in the band at their beginning, separators beside them, subprocesses between their bars. In
 * decisions and data lines break before they touch the slanted or round sides.
 */
const TEXT_PLACES: Readonly<Record<string, Pick<ShapePreset, 'textMargins' | 'textRotation'>>> = {
  crossFunctionalSwimlane: { textMargins: { left: -35.7, right: 350.7, top: 35.7, bottom: 35.7 }, textRotation: 270 },
  crossFunctionalSeparator: { textMargins: { left: -46, right: -46, top: -24, bottom: 360 } },
  crossFunctionalSeparatorVertical: { textMargins: { left: 0, right: 260, top: -20, bottom: 8 } },
  crossFunctionalSwimlaneVertical: { textMargins: { left: 4, right: 4, top: 0, bottom: 564 } },
  flowChartSubprocess: { textMargins: { left: 18, right: 18, top: 7, bottom: 7 } },
  flowChartDecision: { textMargins: { left: 22, right: 22, top: 7, bottom: 7 } },
  flowChartData: { textMargins: { left: 22, right: 22, top: 7, bottom: 7 } },
  flowChartExternalData: { textMargins: { left: 7, right: 27, top: 7, bottom: 7 } },
}

/** The margins that the words of a new shape of this type have, if they are its own. */
export const presetTextMargins = (shapeType: string): VsdxTextMargins | undefined => TEXT_PLACES[shapeType]?.textMargins

/** Basic shapes whose type isn't their name. */
const SHAPE_TYPES: Readonly<Record<string, string>> = {
  Rectangle: 'rect',
  Square: 'rect',
  Circle: 'ellipse',
  'Center Drag Circle': 'ellipse',
  Can: 'cylinder',
  Cross: 'plus',
  Drop: 'teardrop',
  'Semi Circle': 'semicircle',
  'Semi Ellipse': 'semicircle',
  '4-Point Star': 'star4',
  '5-Point Star': 'star5',
  '6-Point Star': 'star6',
  '16-Point Star': 'starburst',
  '24-Point Star': 'starburst',
  '32-Point Star': 'starburst',
}

/**
 * Keyed by the master's name, not by its shape type, and consulted only for basic shapes. Names
 * missing here fall back to the tests in `fieldsOf`.
 */
const ICONS: Readonly<Record<string, string>> = {
  Rectangle: 'shape-rect',
  Square: 'shape-rect',
  Frame: 'shape-rect',
  Circle: 'shape-ellipse',
  Ellipse: 'shape-ellipse',
  'Center Drag Circle': 'shape-ellipse',
  Triangle: 'shape-triangle',
  'Right Triangle': 'shape-right-triangle',
  Pentagon: 'shape-pentagon',
  Hexagon: 'shape-hexagon',
  Parallelogram: 'shape-parallelogram',
  Trapezoid: 'shape-trapezoid',
  Diamond: 'shape-diamond',
  Chevron: 'shape-chevron',
  Cross: 'shape-plus',
}

/**
 * Each run of other characters becomes one hyphen, and hyphens at the ends are cut off: "5-Point
 * Star" gives "5-point-star". Only ASCII letters and digits survive.
 */
const slug = (name: string) =>
  name
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-+|-+$/g, '')

/** "Round Corner Rectangle" as "roundCornerRectangle". */
function camelCase(name: string): string {
  // Only the first letter of each word changes, so capitals inside a word stay. Empty parts, as
  // from a leading sign, add nothing.
  const words = name.split(/[^A-Za-z0-9]+/).map((word) => word.charAt(0).toUpperCase() + word.slice(1))
  const whole = words.join('')
  return whole.charAt(0).toLowerCase() + whole.slice(1)
}

/**
 * The minimum of 8 also keeps the height above zero, by which `presetsOf` divides for the aspect
 * ratio. 28.8 becomes 29, and 3 becomes 8.
 */
const inPixels = (length: number) => Math.max(8, Math.round(length))

/**
 * Returns undefined for a master that must not be offered, which `presetsOf` then drops.
 */
function fieldsOf(stencil: string, { id, name, width, height }: Master): Fields | undefined {
  const fixed = FIXED[stencil]
  if (fixed) {
    // The match is by master number, so a changed name in the stencil does no harm here.
    const known = fixed.find(([master]) => master === id)
    // The others serve only inside these stencils.
    if (!known) return undefined
    // Size and type come from the table, and the master's own width and height are ignored.
    const [, preset, shapeType, icon, defaultText, wide, high] = known
    return { id: preset, shapeType, icon, defaultText, width: wide, height: high }
  }
  const isBasic = stencil === 'basic_u'
  // A width or height of 0 becomes 96 outside the basic shapes, because `||` replaces it before
  // the minimum applies. In basic shapes it becomes 8.
  const size = isBasic
    ? { width: inPixels(width), height: inPixels(height) }
    : { width: inPixels(width || 96), height: inPixels(height || 96) }
  if (!isBasic) {
    // The number keeps ids apart when names repeat within a stencil. Button 1 with number 37 in
    // `timelinebutton_u` gets the id "button-1-37" and the type "visio:timelinebutton_u:37", so a
    // new number means a new type.
    return { id: `${slug(name)}-${id}`, shapeType: `visio:${stencil}:${id}`, icon: 'shape', defaultText: '', ...size }
  }
  // The table goes first, then "Star" before "Round". Both tests are case-sensitive.
  const icon =
    ICONS[name] ?? (name.includes('Star') ? 'shape-star' : name.includes('Round') ? 'shape-round-rect' : 'shape')
  // The id has no number here, so names of basic shapes have to be unique. Types may repeat: the
  // stars with 16, 24 and 32 points are all "starburst" and differ in their geometry.
  return { id: slug(name), shapeType: SHAPE_TYPES[name] ?? camelCase(name), icon, defaultText: '', ...size }
}

/** The shapes that a stencil offers. */
export const stencilPresets = ({ id, size, paint }: StencilEntry, lines: string): ShapePreset[] =>
  presetsOf(id, readMasters(lines, size, paint))

/** Pictures are black, and their texts stand below them, however many lines they have. */
export const iconPresets = ({ id, numbers }: IconStencil, rows: readonly IconRow[]): ShapePreset[] =>
  presetsOf(id, iconMasters(numbers, rows)).map((preset) => ({
    ...preset,
    fill: '#000000',
    textMargins: { left: -24, right: -24, top: preset.height + 2, bottom: -22 },
    verticalAlignment: 'top',
  }))

/**
 * Keeps the order of the masters.
 */
function presetsOf(stencil: string, masters: readonly Master[]): ShapePreset[] {
  return masters.flatMap((master) => {
    const fields = fieldsOf(stencil, master)
    if (!fields) return []
    // This `id` is the master's number, while the preset's own id comes from `fields`.
    const { id, name, geometry, connectionPoints } = master
    // Spreading false, 0 or undefined adds nothing, so geometry, text places and connection points
    // are absent rather than empty when there are none. `stencilId` may be the panel's name, such
    // as "basic-flowchart", but the source fields keep "basflo_u", and the GUID is made from
    // "basflo_u:2" for Process.
    return [
      {
        ...fields,
        label: name,
        stencilId: BUILT_IN_STENCIL_IDS[stencil] ?? stencil,
        // Corners of this one can be changed, which an outline of its own would hinder.
        ...(fields.shapeType !== 'roundedRectangle' && { geometry }),
        ...TEXT_PLACES[fields.shapeType],
        ...(connectionPoints.length && { connectionPoints }),
        previewAspectRatio: fields.width / fields.height,
        sourceStencilId: stencil,
        sourceMasterId: id,
        sourceMasterGuid: vsdxMasterGuid(`${stencil}:${id}`),
      },
    ]
  })
}
