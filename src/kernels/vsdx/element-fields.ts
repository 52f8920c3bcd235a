import type { VsdxElementField } from '@/diagram/model'

interface FieldRow {
  /** With which cells the field is written: a group is written anew when one of its fields changed. */
  readonly written: Group
  /** It belongs to what an element looks like, and so is replaced when elements take over a look. */
  readonly isLook: boolean
}

const look = <const Written extends Group>(written: Written) => ({ written, isLook: true })
const content = <const Written extends Group>(written: Written) => ({ written, isLook: false })

/** Every field of elements. One without a place here doesn't compile, so that none is lost on saving. */
const FIELDS = {
  x: look('box'),
  y: look('box'),
  width: look('box'),
  height: look('box'),
  rotation: look('box'),

  fill: look('fill'),
  fillOpacity: look('fill'),
  fillGradient: look('fill'),
  fillPatternCode: look('fill'),
  fillBackground: look('fill'),
  fillBackgroundOpacity: look('fill'),

  stroke: look('line'),
  strokeWidth: look('line'),
  strokeOpacity: look('line'),
  dashPattern: look('line'),
  linePatternCode: look('line'),
  lineCap: look('line'),

  geometry: look('outline'),
  path: look('outline'),
  cornerRadius: look('outline'),

  fromShapeId: look('glue'),
  toShapeId: look('glue'),
  fromConnectionSite: look('glue'),
  toConnectionSite: look('glue'),
  fromConnectionPosition: look('glue'),
  toConnectionPosition: look('glue'),
  fromConnectionPointIndex: look('glue'),
  toConnectionPointIndex: look('glue'),
  textBox: look('glue'),

  startArrow: look('arrows'),
  endArrow: look('arrows'),
  arrowSize: look('arrows'),
  connectorType: look('routing'),
  edgeKind: content('routing'),
  routeMode: look('routing'),

  textFormat: look('textFormat'),
  textAlignment: look('textFormat'),
  textBackground: look('textBackground'),
  textBackgroundOpacity: look('textBackground'),
  textMargins: look('textBlock'),
  textRotation: look('textBlock'),

  name: content('alone'),
  hidden: content('alone'),
  unprinted: content('alone'),
  locked: content('alone'),
  comments: content('alone'),
  hyperlink: content('alone'),
  altText: content('alone'),
  shadow: look('alone'),
  text: content('alone'),
  textRuns: content('alone'),
  verticalAlignment: look('alone'),
  textDirection: look('alone'),
  defaultTabStopPx: look('alone'),
  shapeType: content('alone'),
  connectionPoints: content('alone'),
  shapeData: content('alone'),
  children: content('alone'),
  src: content('alone'),
  imageFit: look('alone'),
  opacity: look('alone'),

  // Rows of the shape's own.
  groupId: content('note'),
  semanticRole: content('note'),
  clientId: content('note'),
  dataGraphic: content('note'),
  lineJoin: look('note'),
  sourceStencilId: content('alone'),
  sourceMasterId: content('alone'),
  sourceMasterGuid: content('alone'),

  // They say what the element is, and where it stands among the others.
  id: content('identity'),
  kind: content('identity'),
  sourceShapeId: content('identity'),
  masterId: content('identity'),
  zIndex: content('identity'),
  relationshipId: content('identity'),
  // The drawn line has the bends in it.
  routePoints: look('identity'),
} satisfies Readonly<Record<VsdxElementField, FieldRow>>

/** Fields that drawings have no cells for. Each has a row of our own, named in `read/shape.ts`. */
export type NotedField = {
  [Field in VsdxElementField]: (typeof FIELDS)[Field]['written'] extends 'note' ? Field : never
}[VsdxElementField]

/** "alone" has code of its own. */
type Group =
  | 'box'
  | 'fill'
  | 'line'
  | 'outline'
  | 'glue'
  | 'arrows'
  | 'routing'
  | 'textFormat'
  | 'textBackground'
  | 'textBlock'
  | 'note'
  | 'alone'
  | 'identity'

const fieldsThat = (test: (row: FieldRow) => boolean): readonly string[] =>
  Object.entries(FIELDS).flatMap(([field, row]) => (test(row) ? [field] : []))

export const fieldsWrittenWith = (group: Exclude<Group, 'alone' | 'identity'>) =>
  fieldsThat(({ written }) => written === group)

/** Fields that `elements.update` replaces exactly; all others change only where they are given. */
export const REPLACED_FIELDS = fieldsThat(({ isLook }) => isLook)
