/*
 * Describes the data that restyles or edits a diagram, as field schemas and not as code that
 * performs the change. `smartArtAppearance` has only optional members and also serves as the
 * payload of `appearance.patch`, so it must be defined before OPERATIONS. The entries there are
 * built through `operation`, mostly by way of `onNode`, and joined at the end into one union.
 */
import type { DrawingmlSmartArtAppearance, SmartArtOperation } from '@/graphics/smartart'
import { internal, map } from '@/schema'
import { either, type Field, type Fields, flag, list, name, number, oneOf, record, share, text, within } from './schema'

/**
 * Six hex digits with an optional `#`: `1A2b3C` and `#1A2b3C` fit, while `#fff` and eight digits
 * with alpha do not.
 */
const digits = { type: 'string', pattern: '^#?[\\da-fA-F]{6}$' } as Field<string>
/**
 * Each key leads to a list of colours, so one entry can hold several.
 */
const styleColors = internal(map('', list(digits)))

/** Colours and style of a diagram: those of the catalog by their ids, or single ones. */
export const smartArtAppearance = record(
  {},
  {
    colorDefinitionId: name,
    quickStyleDefinitionId: name,
    colors: list(digits),
    textColor: digits,
    connectionColor: digits,
    fontFamily: name,
    fontSize: within(1, 4000),
    minimumFontSize: within(1, 4000),
    textAutoFit: flag,
    lineWidth: within(0, 2112),
    shadow: flag,
    transparency: share,
    variant: oneOf('filled', 'subtle', 'outline'),
    fillMode: oneOf('solid', 'gradient'),
    effect: oneOf('none', 'subtle', 'moderate', 'intense'),
    styleFills: styleColors,
    styleLines: styleColors,
    styleTextFills: styleColors,
    rangeLabels: internal(list(text)),
    lineStyleIndex: internal(number),
    fillStyleIndex: internal(number),
    bevel: internal(record({ preset: text, widthPx: number, heightPx: number }, {})),
    shape3d: internal(record({}, { material: text, extrusionPx: number, contourPx: number, contourColor: text })),
    scene3d: internal(
      record(
        { camera: text },
        {
          zoom: number,
          lightRig: text,
          lightDirection: text,
          lightRotation: number,
          rotation: record({ latitude: number, longitude: number, revolution: number }, {}),
        },
      ),
    ),
  },
) as Field<DrawingmlSmartArtAppearance>

/**
 * `required` is spread after `type`, so a member named `type` in it would replace the tag that
 * tells the operations apart.
 */
const operation = <const R extends Fields, const O extends Fields>(type: string, required: R, optional: O) =>
  record({ type: oneOf(type), ...required }, optional)

/**
 * Adds the `nodeId` that a change to an existing node needs; `node.add` calls `operation` directly
 * because it has none to name.
 */
const onNode = (type: SmartArtOperation['type'], more: Fields = {}, optional: Fields = {}) =>
  operation(type, { nodeId: name, ...more }, optional)

/** One change of a diagram, by its type. */
const OPERATIONS: Readonly<Record<SmartArtOperation['type'], Field<unknown>>> = {
  'node.update': onNode('node.update', { text }),
  'node.format': onNode('node.format', {
    format: record(
      {},
      {
        fillColor: text,
        lineColor: text,
        lineWidth: within(0, 2112),
        textColor: text,
        fontFamily: name,
        fontSize: within(1, 4000),
        bold: flag,
      },
    ),
  }),
  'node.picture': internal(onNode('node.picture', {}, { source: text, altText: text })),
  'node.hierarchyLayout': onNode('node.hierarchyLayout', { branch: text }),
  'node.add': operation(
    'node.add',
    {},
    {
      id: name,
      text,
      position: oneOf('before', 'after', 'above', 'below', 'assistant'),
      referenceNodeId: name,
      parentNodeId: name,
      afterNodeId: name,
    },
  ),
  'node.delete': onNode('node.delete'),
  'node.move': onNode('node.move', { direction: oneOf('up', 'down') }),
  'node.promote': onNode('node.promote'),
  'node.demote': onNode('node.demote'),
  'layout.change': operation('layout.change', { layout: name }, {}),
  'layout.direction': operation('layout.direction', { reverse: flag }, {}),
  'appearance.patch': operation('appearance.patch', { appearance: smartArtAppearance }, {}),
  'format.reset': operation('format.reset', {}, {}),
}

/**
 * The Record type demands an entry for each operation type, so a new one fails to compile until it
 * is described above. The cast is needed because the entries are held as `Field<unknown>`.
 */
export const smartArtOperation = either(...Object.values(OPERATIONS)) as Field<SmartArtOperation>
