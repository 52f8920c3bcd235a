import type { Point, ShapeGeometry, VsdxElement, VsdxShape, VsdxTextFormat, VsdxTextMargins } from './element'
import { shiftElement } from './moving'
import type { VsdxPage } from './page'

const MORE_LOOKS = [
  'cornerRadius',
  'fillOpacity',
  'fillGradient',
  'fillPatternCode',
  'fillBackground',
  'fillBackgroundOpacity',
  'strokeOpacity',
  'dashPattern',
  'linePatternCode',
  'lineCap',
  'shadow',
  'textRuns',
  'textAlignment',
  'textBackground',
  'textBackgroundOpacity',
  'textDirection',
] as const

/** How a shape looks that is more than an outline with a fill, a line and a text. */
export type PresetLook = Pick<VsdxShape, (typeof MORE_LOOKS)[number]>

/** Nothing where a preset says it all. */
export function presetLook(shape: VsdxShape): PresetLook | undefined {
  const own = MORE_LOOKS.flatMap((name) => (shape[name] === undefined ? [] : [[name, shape[name]] as const]))
  return own.length ? (Object.fromEntries(own) as PresetLook) : undefined
}

/** A shape that can be placed on a page, as a shapes panel lists it. */
export interface ShapePreset {
  /** Unique in its stencil. */
  readonly id: string
  readonly label: string
  readonly shapeType: string
  /** The stencil that lists it. */
  readonly stencilId?: string
  readonly icon?: string
  readonly defaultText?: string
  readonly width: number
  readonly height: number
  readonly geometry?: ShapeGeometry
  readonly path?: string
  /** What it consists of, in its own box, where outlines don't say it all. `geometry` has only those then. */
  readonly members?: readonly VsdxElement[]
  /** As of shapes: containers and lists are ones once they are placed. */
  readonly semanticRole?: string
  readonly connectionPoints?: readonly Point[]
  readonly shapeData?: VsdxShape['shapeData']
  readonly previewAspectRatio?: number
  /** Where the text stands when not in the whole shape. */
  readonly textMargins?: VsdxTextMargins
  readonly textRotation?: number
  readonly verticalAlignment?: VsdxShape['verticalAlignment']
  readonly textFormat?: VsdxTextFormat
  readonly fill?: string
  readonly stroke?: string
  readonly strokeWidth?: number
  readonly look?: PresetLook
  readonly sourceStencilId?: string
  readonly sourceMasterId?: number
  readonly sourceMasterGuid?: string
  /** Of presets made from the drawing's own masters. */
  readonly masterId?: number
}

export interface VsdxStencil {
  readonly id: string
  readonly label: string
  readonly shapes: readonly ShapePreset[]
}

/** What a group consists of as a preset, in its own box. Its own outline counts as the lowest of its members. */
export function presetMembers(group: VsdxShape): readonly VsdxElement[] {
  const { children = [], text: _text, textRuns: _runs, connectionPoints: _points, rotation: _turn, ...rest } = group
  const {
    comments: _comments,
    hyperlink: _link,
    shapeData: _data,
    dataGraphic: _graphic,
    groupId: _group,
    semanticRole: _role,
    ...own
  } = rest
  const members = group.geometry || group.path ? [own, ...children] : children
  return members.map((member) => shiftElement(member, -group.x, -group.y))
}

/** A shape keeps this far from the upper and left edge of the page; it may reach past the others. */
const EDGE = 20

/** The letters that look different are those of the shape's own text, which may have become another one. */
export function lookFor({ textRuns, ...look }: PresetLook, text: string): PresetLook {
  const isOwn = textRuns?.map((run) => run.text).join('') === text
  return isOwn ? { ...look, textRuns: textRuns! } : look
}

/** The shape that a preset makes on the page, with its middle at the point or in the middle of the page. */
export function shapeFromPreset(
  preset: ShapePreset,
  page: VsdxPage,
  identity: { readonly id: string; readonly sourceShapeId: number },
  { x = page.width / 2, y = page.height / 2 }: Partial<Point> = {},
): VsdxElement {
  const { label, shapeType, width, height, geometry, path, connectionPoints, textMargins, textRotation } = preset
  const { masterId, sourceStencilId, sourceMasterId, sourceMasterGuid, semanticRole, verticalAlignment } = preset
  const { shapeData, textFormat } = preset
  const { fill = '#FFFFFF', stroke = '#000000', strokeWidth = 1 } = preset
  const text = preset.defaultText ?? label
  const name = label || text || shapeType
  const [left, top] = [Math.max(EDGE, x - width / 2), Math.max(EDGE, y - height / 2)]
  const zIndex = page.elements.length
  const members = preset.members?.map((member) => shiftElement(member, left, top))
  const [only] = members ?? []
  if (only && only.kind !== 'shape' && members!.length === 1) return { ...only, ...identity, name, zIndex }
  return {
    ...identity,
    kind: 'shape',
    shapeType,
    name,
    x: left,
    y: top,
    width,
    height,
    ...(members ? { children: members, fill: 'none', stroke: 'none' } : { fill, stroke, strokeWidth }),
    ...(text && { text }),
    ...(preset.look && lookFor(preset.look, text)),
    ...(semanticRole && { semanticRole }),
    ...(geometry && !members && { geometry }),
    ...(path && !members && { path }),
    ...(connectionPoints && { connectionPoints: connectionPoints.map((point) => ({ ...point })) }),
    ...(shapeData && { shapeData }),
    ...(textFormat && { textFormat }),
    ...(textMargins && { textMargins }),
    ...(textRotation && { textRotation }),
    ...(verticalAlignment && { verticalAlignment }),
    ...(masterId !== undefined && !members && { masterId }),
    ...(sourceStencilId && { sourceStencilId }),
    ...(sourceMasterId !== undefined && { sourceMasterId }),
    ...(sourceMasterGuid && { sourceMasterGuid }),
    zIndex,
  }
}

/** Numbers made of a text: the same stencil gives the same ids each time. */
function hash(text: string, seed: number): string {
  let value = seed
  for (let i = 0; i < text.length; i++) value = Math.imul(value ^ text.charCodeAt(i), 16_777_619) >>> 0
  return value.toString(16).padStart(8, '0')
}

/** The unique id of a master with this name, in braces. */
export function vsdxMasterGuid(text: string): string {
  const digits = [2_166_136_261, 97, 1_009, 65_537]
    .map((seed) => hash(text, seed))
    .join('')
    .toUpperCase()
  return `{${digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5')}}`
}
