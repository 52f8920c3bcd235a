/*
 * Defines the actions that change a drawing twice over: as types for the compiler, and as field
 * descriptions to check values against at run time. The fields are built from small to large:
 * plain values, looks, elements, pages, then whole actions. This order matters, as each constant
 * uses ones that must exist before it. Elements within elements are referred to by name and looked
 * up in `VSDX_DEFINITIONS`, which a checker needs along with the fields. A new action needs an
 * entry in `ActionMembers`, in `VSDX_ACTION_DESCRIPTORS` and in `VSDX_ACTION_FIELDS`.
 */
import type { Point } from '@/graphics/shapes'
import {
  anyOf,
  choice,
  type Field,
  flag as flagField,
  list as listField,
  map,
  number as numberField,
  record as recordField,
  recordOf,
  shared,
  text as textField,
  whole as wholeField,
} from '@/schema'
import type {
  ShapeDataField,
  ShapeGeometry,
  ShapeGeometryPath,
  ShapeTextSlot,
  VsdxComment,
  VsdxConnector,
  VsdxConnectorTextBox,
  VsdxDataField,
  VsdxJoinedPart,
  VsdxDataGraphic,
  VsdxElement,
  VsdxElementChanges,
  VsdxGradient,
  VsdxHyperlink,
  VsdxImage,
  VsdxParagraphFormat,
  VsdxShadow,
  VsdxShape,
  VsdxTextContent,
  VsdxTextFormat,
  VsdxTextMargins,
  VsdxTextRun,
} from './element'
import type { VsdxPage, VsdxPageTheme } from './page'

/**
 * `VSDX_ALIGNMENTS` repeats these values, because a type is gone at run time. A new alignment has
 * to go into both.
 */
export type VsdxAlignment =
  | 'left'
  | 'center'
  | 'right'
  | 'top'
  | 'middle'
  | 'bottom'
  | 'distributeHorizontal'
  | 'distributeVertical'

/**
 * The field of `elements.arrange` spells out the same four modes, so a fifth has to be added
 * there, too.
 */
export type VsdxArrangement = 'bringToFront' | 'bringForward' | 'sendBackward' | 'sendToBack'
export type VsdxAxis = 'horizontal' | 'vertical'

/** Ids settled beforehand, as when several people write in one drawing. `sourceShapeId` is below 0. */
export interface CarriedIdentity {
  readonly id: string
  readonly sourceShapeId: number
}

/** `id` and `sourceShapeId` of an element on the page that it moves to. */
export interface CarriedMove extends Partial<CarriedIdentity> {
  readonly elementId: string
  /**
   * `Partial` makes both inherited members optional, and this line makes `sourceShapeId` required
   * again. What remains optional is `id`.
   */
  readonly sourceShapeId: number
}

/**
 * Carried by `elements.duplicate` in `groupIds`. `validateVsdxAction` refuses an entry where
 * either ID is empty.
 */
export interface CarriedGroup {
  readonly from: string
  readonly to: string
}

/**
 * A page has more than this, such as its `elements`, `comments` and `isBackground`, but those have
 * no place in a `page.update`. All members are optional, so an action names just what it changes.
 */
export type VsdxPageChanges = Partial<
  Pick<VsdxPage, 'name' | 'width' | 'height' | 'backgroundPageId' | 'theme' | 'description'>
>

interface OnPage {
  /**
   * The `id` of a page and not its position: `textIn` looks a page up by comparing this with `id`.
   * Positions go by the name `index`, as in `page.move`.
   */
  readonly pageId: number
}

interface OnElement extends OnPage {
  readonly elementId: string
}

/**
 * `elements.delete` and `elements.ungroup` need nothing beyond this; the other actions on several
 * elements add their own members to it.
 */
interface OnElements extends OnPage {
  readonly elementIds: readonly string[]
}

/** Names of fields to remove, for actions that travel as JSON. */
interface Unsetting {
  /**
   * A member set to `undefined` vanishes when it is written as JSON, and the receiver couldn't
   * tell a removal from a field left alone. `withUnsetFields` fills this list from `changes`.
   */
  readonly unset?: readonly string[]
}

/**
 * The one place that says which action types exist: `VsdxActionType` is made of these keys. The
 * `type` member itself is left out here and added by `VsdxActionOf`.
 */
interface ActionMembers {
  /** `copyOf` is where it was copied from in this drawing, for what the file knows of that beyond its record. */
  'element.add': OnPage & { readonly element: VsdxElement; readonly copyOf?: OnElement }
  'element.update': OnElement & Unsetting & { readonly changes: VsdxElementChanges }
  'elements.update': OnPage & { readonly elements: readonly VsdxElement[] }
  'elements.delete': OnElements
  'elements.move': OnElements & { readonly dx: number; readonly dy: number }
  'elements.align': OnElements & { readonly alignment: VsdxAlignment }
  'elements.arrange': OnElements & { readonly mode: VsdxArrangement }
  'elements.rotate': OnElements & { readonly degrees: number }
  'elements.flip': OnElements & { readonly axis: VsdxAxis }
  'elements.space': OnElements & { readonly axis: VsdxAxis; readonly spacing?: number }
  'elements.group': OnElements & { readonly groupId?: string }
  'elements.ungroup': OnElements
  'elements.duplicate': OnElements & {
    readonly offsetX?: number
    readonly offsetY?: number
    readonly identities?: readonly CarriedIdentity[]
    readonly groupIds?: readonly CarriedGroup[]
  }
  'image.insert': OnPage & { readonly image: VsdxImage }
  'text-box.insert': OnPage & { readonly textBox: VsdxShape }
  'shape-data.set': OnElement & { readonly field: ShapeDataField }
  'shape-data.remove': OnElement & { readonly fieldName: string }
  'comment.add': OnPage & { readonly elementId?: string; readonly comment: VsdxComment }
  'comment.update': OnPage &
    Unsetting & {
      /**
       * Left out when the comment belongs to the page itself and not to an element.
       */
      readonly elementId?: string
      readonly commentId: string
      readonly changes: Partial<Pick<VsdxComment, 'text' | 'resolved'>>
    }
  'comment.delete': OnPage & { readonly elementId?: string; readonly commentId: string }
  'hyperlink.set': OnElement & { readonly hyperlink?: VsdxHyperlink }
  'elements.move-to-page': OnElements & {
    /**
     * The page that the elements go to. The inherited `pageId` is the one where they are now.
     */
    readonly targetPageId: number
    readonly identities?: readonly CarriedMove[]
  }
  'page.add': { readonly page: VsdxPage; readonly index?: number }
  'page.update': OnPage & Unsetting & { readonly changes: VsdxPageChanges }
  'page.move': OnPage & { readonly index: number }
  'page.delete': OnPage
}

export type VsdxActionType = keyof ActionMembers
/**
 * `VsdxAction` applies this to one type at a time and joins the results. Given the whole union at
 * once, it would lose the tie between a `type` and its members, and checking `type` would no
 * longer narrow an action.
 */
export type VsdxActionOf<T extends VsdxActionType> = { readonly type: T } & ActionMembers[T]
/** One change to a drawing. Several that are applied together succeed or fail as one. */
export type VsdxAction = { [T in VsdxActionType]: VsdxActionOf<T> }[VsdxActionType]

export interface VsdxActionDescriptor {
  readonly type: VsdxActionType
  readonly title: string
  readonly description: string
  /** Members that must be there. */
  readonly required: readonly string[]
  /**
   * The type is `true` and not `boolean`, so a descriptor of something that only reads wouldn't
   * compile.
   */
  readonly mutates: true
}

/**
 * `required` holds names with exactly one space between them: "pageId elementIds dx dy" becomes
 * four names. A second space in a row would put an empty name into the list.
 */
const describe = (
  type: VsdxActionType,
  title: string,
  description: string,
  required: string,
): VsdxActionDescriptor => ({
  type,
  title,
  description,
  required: required.split(' '),
  mutates: true,
})

/**
 * `validateVsdxAction` finds types through this list, so an action that isn't here is refused as
 * unknown, and the compiler doesn't notice that it is missing. The last argument must name the
 * members that aren't optional in `ActionMembers`. `hyperlink.set` therefore asks for `pageId` and
 * `elementId` alone, as its `hyperlink` may be left out.
 */
export const VSDX_ACTION_DESCRIPTORS: readonly VsdxActionDescriptor[] = [
  describe('element.add', 'Add element', 'Add a shape, connector, or image to a page.', 'pageId element'),
  describe('element.update', 'Update element', 'Update one drawing element by stable ID.', 'pageId elementId changes'),
  describe(
    'elements.update',
    'Update elements',
    'Replace geometry and formatting for multiple elements.',
    'pageId elements',
  ),
  describe('elements.delete', 'Delete elements', 'Delete drawing elements by stable IDs.', 'pageId elementIds'),
  describe('elements.move', 'Move elements', 'Move elements by a CSS-pixel delta.', 'pageId elementIds dx dy'),
  describe('elements.align', 'Align elements', 'Align or distribute drawing elements.', 'pageId elementIds alignment'),
  describe('elements.arrange', 'Arrange elements', 'Change drawing z-order.', 'pageId elementIds mode'),
  describe(
    'elements.rotate',
    'Rotate elements',
    'Rotate selected elements around their shared center.',
    'pageId elementIds degrees',
  ),
  describe(
    'elements.flip',
    'Flip elements',
    'Flip selected elements around their shared center.',
    'pageId elementIds axis',
  ),
  describe(
    'elements.space',
    'Space elements',
    'Apply equal or precise spacing between selected elements.',
    'pageId elementIds axis',
  ),
  describe('elements.group', 'Group elements', 'Assign selected elements to one semantic group.', 'pageId elementIds'),
  describe(
    'elements.ungroup',
    'Ungroup elements',
    'Remove semantic grouping from selected elements.',
    'pageId elementIds',
  ),
  describe(
    'elements.duplicate',
    'Duplicate elements',
    'Duplicate selected elements with stable new IDs.',
    'pageId elementIds',
  ),
  describe('image.insert', 'Insert picture', 'Insert an embedded picture on a page.', 'pageId image'),
  describe('text-box.insert', 'Insert text box', 'Insert an editable text box on a page.', 'pageId textBox'),
  describe(
    'shape-data.set',
    'Set shape data',
    'Create or update one typed Shape Data field.',
    'pageId elementId field',
  ),
  describe('shape-data.remove', 'Remove shape data', 'Remove one Shape Data field.', 'pageId elementId fieldName'),
  describe('comment.add', 'Add comment', 'Add a shape or page comment.', 'pageId comment'),
  describe('comment.update', 'Update comment', 'Update or resolve a comment.', 'pageId commentId changes'),
  describe('comment.delete', 'Delete comment', 'Delete a comment.', 'pageId commentId'),
  describe('hyperlink.set', 'Set hyperlink', 'Set an external or page hyperlink.', 'pageId elementId'),
  describe(
    'elements.move-to-page',
    'Move to page',
    'Move selected elements and internal connectors to another page.',
    'pageId targetPageId elementIds',
  ),
  describe('page.add', 'Add page', 'Add a drawing page.', 'page'),
  describe('page.update', 'Update page', 'Update page name, dimensions, or background.', 'pageId changes'),
  describe('page.move', 'Move page', 'Move a drawing page to a new position.', 'pageId index'),
  describe('page.delete', 'Delete page', 'Delete a page and its elements.', 'pageId'),
]

/** What `page.update` may change. */
export const pageUpdateFields: readonly (keyof VsdxPageChanges)[] = [
  'name',
  'width',
  'height',
  'backgroundPageId',
  'theme',
  'description',
]

/** Ids are those of top-level elements, and "page-" with the number for pages. */
export interface VsdxTransactionResult {
  readonly revision: number
  /** Nothing changed. */
  readonly noop: boolean
  /**
   * A page with number 3 appears in these lists as "page-3", next to plain element IDs. A created
   * element that lies within another isn't listed by itself.
   */
  readonly createdIds: readonly string[]
  readonly affectedIds: readonly string[]
  readonly deletedIds: readonly string[]
  readonly transactionId?: string
  readonly source?: VsdxTransactionSource
  readonly actorId?: string
  /** Why a shared drawing didn't take the change. */
  readonly refused?: { readonly reason: string; readonly holder?: string }
}

export type VsdxTransactionSource = 'user' | 'ai' | 'system' | 'collaboration'

/** What actions hold, field by field: one that nobody knows, or of another type, would come back damaged from the file. */

const text = textField()
/**
 * These short forms carry no description and no limits, apart from `index`. One field can stand in
 * many records, so each is made once.
 */
const flag = flagField()
const number = numberField()
/**
 * Has no minimum, unlike `index`, because it also describes `sourceShapeId`, which is negative in
 * carried identities.
 */
const whole = wholeField()
/**
 * Serves for positions and for page IDs, as both are whole numbers from 0.
 */
const index = wholeField('', { minimum: 0 })
const list = <T>(items: Field<T>) => listField('', items)
/**
 * The `const` type parameter keeps the literal values: `oneOf('left', 'right')` is a field of
 * `'left' | 'right'` and not of `string`, without `as const` at each call.
 */
const oneOf = <const T extends string>(...values: readonly T[]) => choice('', values)
/**
 * Passes no optional members on, so all that is given here must be there. Records with optional
 * members call `recordField` or `recordOf` with a third argument.
 */
const record = <const R extends Parameters<typeof recordField>[1]>(members: R) => recordField('', members)

/**
 * `-?` asks for a field for optional members as well, and `Exclude` takes `undefined` out of their
 * types. A member added to `T` then stops the compiler until it is described.
 */
type Members<T> = { readonly [Name in keyof T]-?: Field<Exclude<T[Name], undefined>> }

const point = record({ x: number, y: number }) as Field<Point>
const dataValue = anyOf('', text, number, flag)
/**
 * Shapes and connectors hold children that are elements again, so the description would need
 * itself before it is finished. This refers to it by name, and the entry `Element` in
 * `VSDX_DEFINITIONS` must bear the same name.
 */
const element = shared<VsdxElement>('Element')
/**
 * The first object holds members that must be there, the second those that may be missing. The
 * other records here follow the same order.
 */
const comment = recordOf<VsdxComment>()(
  '',
  { id: text, author: text, createdAt: text, text },
  { parentId: text, resolved: flag },
)
/**
 * No member is required, since a link leads either to an address or to a page, and the record
 * doesn't say which of them must be there.
 */
const hyperlink = recordOf<VsdxHyperlink>()('', {}, { address: text, targetPageId: index, description: text })

/**
 * Used for the text of an element as a whole and for single runs in it, so both accept the same
 * values.
 */
const textAlignment = oneOf('left', 'center', 'right')
const dataGraphic = recordOf<VsdxDataGraphic>()('', { type: text, fieldName: text }, { label: text, value: dataValue })

/** How elements look, with the numbers that a caller may give. */
function looksWith(within: (minimum: number, maximum: number) => Field<number>) {
  // The limits are only asked for here; `within` decides whether they count. For `VSDX_LOOKS`,
  // `within(1, 400)` is a number field from 1 to 400, so a font size of 500 lies outside it. For
  // the fields of actions, the same call gives a plain number, and 500 fits.
  const [share, degrees, length] = [within(0, 1), within(-360, 360), within(0, 10_000)]
  // Reaches below 0, unlike `length`, because a first line may hang out to the left:
  // `indentFirstPx` of -18 beside `indentLeftPx` of 18.
  const indent = within(-10_000, 10_000)
  const textFormat = recordOf<VsdxTextFormat>()(
    '',
    {},
    {
      fontFamily: text,
      fontSizePt: within(1, 400),
      bold: flag,
      italic: flag,
      underline: oneOf('none', 'single', 'double'),
      strikethrough: flag,
      overline: flag,
      smallCaps: flag,
      color: text,
      opacity: share,
      fontScale: within(0.01, 6),
      caps: oneOf('all', 'initial'),
      position: oneOf('superscript', 'subscript'),
    },
  )
  const paragraphFormat = recordOf<VsdxParagraphFormat>()(
    '',
    {},
    { bullet: text, indentLeftPx: indent, indentRightPx: indent, indentFirstPx: indent },
  )
  // `textFormat` is returned by itself and is also part of each run, so a format allowed for a
  // whole text is allowed for a piece of it.
  return {
    textFormat,
    textRuns: list(
      recordOf<VsdxTextRun>()(
        '',
        { text },
        {
          format: textFormat,
          paragraphFormat,
          textAlignment,
          pageField: oneOf('number', 'name', 'count'),
          dataField: recordOf<VsdxDataField>()(
            '',
            { name: text },
            {
              ofGroup: flag,
              format: text,
              unit: text,
              date: text,
              joined: list(recordOf<VsdxJoinedPart>()('', {}, { text, name: text })),
            },
          ),
        },
      ),
    ),
    shadow: recordOf<VsdxShadow>()(
      '',
      {},
      { angle: degrees, distancePx: length, blurPx: length, color: text, opacity: share },
    ),
    fillGradient: recordOf<VsdxGradient>()(
      '',
      { stops: list(recordField('', { position: share, color: text }, { opacity: share })) },
      { angle: degrees },
    ),
    dataGraphic,
  }
}

/** For whoever describes new looks. What files hold goes beyond these limits, and must stay. */
export const VSDX_LOOKS = looksWith((minimum, maximum) => numberField('', { minimum, maximum }))
/**
 * The callback ignores both limits, so actions can carry looks read from a file that exceed those
 * of `VSDX_LOOKS`. `dataGraphic` isn't taken from the result, as it has no limits and is the
 * constant from above.
 */
const { textFormat, textRuns, shadow, fillGradient } = looksWith(() => number)

/**
 * Spread into shapes and connectors, but not into images, which have no text. `textDirection`
 * knows the single value "vertical", so text in the usual direction leaves it out.
 */
const textFields: Members<VsdxTextContent> = {
  text,
  textRuns,
  textFormat,
  textAlignment,
  verticalAlignment: oneOf('top', 'middle', 'bottom'),
  textMargins: recordOf<VsdxTextMargins>()('', {}, { left: number, right: number, top: number, bottom: number }),
  textRotation: number,
  textBackground: text,
  textBackgroundOpacity: number,
  textDirection: oneOf('vertical'),
  defaultTabStopPx: number,
}

/**
 * Required in every element but absent from `changes`: an update may not turn one element into
 * another. `validateVsdxAction` refuses these two and `kind` with a message of its own.
 */
const identity = { id: text, sourceShapeId: whole }
/**
 * Required in a whole element, optional in `changes`, where moving something may need no more than
 * `x` and `y`.
 */
const box = { x: number, y: number, width: number, height: number, zIndex: number }

/**
 * Shared by shapes, connectors and images, and optional in each. A field added here is at once
 * allowed in all three, in `changes` and in `VSDX_FIELDS_OF_KIND`.
 */
const baseFields = {
  clientId: text,
  name: text,
  rotation: number,
  hidden: flag,
  unprinted: flag,
  locked: flag,
  groupId: text,
  comments: list(comment),
  hyperlink,
  altText: text,
  shadow,
  fill: text,
  stroke: text,
  strokeWidth: number,
  strokeOpacity: number,
  dashPattern: oneOf('solid', 'dash', 'dot', 'dashDot'),
  linePatternCode: number,
  lineCap: oneOf('round', 'square', 'extended'),
}

/**
 * Also the type of the values in `shapeData`. `shape-data.set` takes such a record whole, so
 * changing only the label still means sending `name`, `type` and `value`.
 */
const dataField = recordOf<ShapeDataField>()(
  '',
  { name: text, label: text, type: oneOf('string', 'number', 'date', 'boolean'), value: dataValue },
  { prompt: text, format: text },
)

/**
 * Works before shapes and connectors are described, because `element` is just a reference by name.
 */
const children = list(element)

/**
 * All optional for a shape. Within `geometry`, though, the size and `paths` must be there, so a
 * change to one text slot has to send the whole outline, as `textChangesAt` does. The `text` of a
 * slot may be missing, which `textAt` reads as empty.
 */
const shapeFields = {
  masterId: number,
  sourceStencilId: text,
  sourceMasterId: number,
  sourceMasterGuid: text,
  semanticRole: text,
  cornerRadius: number,
  path: text,
  geometry: recordOf<ShapeGeometry>()(
    '',
    {
      width: number,
      height: number,
      paths: list(
        recordOf<ShapeGeometryPath>()(
          '',
          { d: text },
          {
            transform: text,
            fill: text,
            noFill: flag,
            fillOpacity: number,
            stroke: text,
            noLine: flag,
            strokeOpacity: number,
            strokeWidth: number,
          },
        ),
      ),
    },
    {
      minX: number,
      minY: number,
      textSlots: list(
        recordOf<ShapeTextSlot>()('', { id: text, x: number, y: number, width: number, height: number }, { text }),
      ),
    },
  ),
  fillOpacity: number,
  fillGradient,
  fillPatternCode: number,
  fillBackground: text,
  fillBackgroundOpacity: number,
  children,
  connectionPoints: list(point),
  shapeData: map('', dataField),
  dataGraphic,
}

/**
 * An arrowhead may be given as text or as a number, and both ends accept either.
 */
const arrow = anyOf('', text, number)
const connectorType = oneOf('straight', 'elbow', 'curved')
/**
 * `connectorType` and `path` are missing here because a connector must have them, whereas all of
 * these are optional. Its ends refer to shapes by number, not by the text in `id`.
 */
const connectorFields = {
  edgeKind: oneOf('connector', 'line'),
  routeMode: oneOf('straight', 'manual', 'auto'),
  routePoints: list(point),
  fromShapeId: number,
  toShapeId: number,
  fromConnectionSite: number,
  toConnectionSite: number,
  fromConnectionPosition: point,
  toConnectionPosition: point,
  fromConnectionPointIndex: number,
  toConnectionPointIndex: number,
  startArrow: arrow,
  endArrow: arrow,
  arrowSize: oneOf('small', 'medium', 'large'),
  lineJoin: oneOf('round', 'bevel', 'miter'),
  textBox: recordOf<VsdxConnectorTextBox>()(
    '',
    { x: number, y: number },
    { width: number, height: number, rotation: number, background: text, backgroundOpacity: number },
  ),
  children,
}

/**
 * `src` isn't among these, as an image can't do without it. The `opacity` here is that of the
 * picture; shapes have `fillOpacity` and `strokeOpacity` instead.
 */
const imageFields = { imageFit: oneOf('fill', 'contain', 'cover'), opacity: number, relationshipId: text }

/**
 * `kind` has a single choice, which is what tells the three records apart in `VSDX_DEFINITIONS`.
 * `text-box.insert` uses this record directly, so a connector or an image doesn't fit there.
 */
const shape = recordOf<VsdxShape>()(
  '',
  { ...identity, ...box, kind: oneOf('shape'), shapeType: text },
  { ...baseFields, ...textFields, ...shapeFields },
)
/**
 * Here `path` is required, while a shape may do without one.
 */
const connector = recordOf<VsdxConnector>()(
  '',
  { ...identity, ...box, kind: oneOf('connector'), connectorType, path: text },
  { ...baseFields, ...textFields, ...connectorFields },
)
/**
 * Takes no `textFields` and no `children`, so neither fits an image.
 */
const image = recordOf<VsdxImage>()(
  '',
  { ...identity, ...box, kind: oneOf('image'), src: text },
  { ...baseFields, ...imageFields },
)

/**
 * Only the keys count, which is why callers can pass `{ kind: 0 }` for a name that has no field
 * constant. Names that occur in several objects end up in the set once.
 */
const namesOf = (...members: readonly object[]): ReadonlySet<string> => new Set(members.flatMap(Object.keys))

/** What an element of each kind may have. */
export const VSDX_FIELDS_OF_KIND: Readonly<Record<VsdxElement['kind'], ReadonlySet<string>>> = {
  shape: namesOf(identity, box, { kind: 0, shapeType: 0 }, baseFields, textFields, shapeFields),
  connector: namesOf(identity, box, { kind: 0, connectorType: 0, path: 0 }, baseFields, textFields, connectorFields),
  image: namesOf(identity, box, { kind: 0, src: 0 }, baseFields, imageFields),
}

/** What the fields of actions refer to. */
export const VSDX_DEFINITIONS = { Element: anyOf('', shape, connector, image) as Field<VsdxElement> }

const theme = recordOf<VsdxPageTheme>()(
  '',
  {},
  {
    themeIndex: number,
    colorSchemeIndex: number,
    effectSchemeIndex: number,
    connectorSchemeIndex: number,
    fontSchemeIndex: number,
    variationColorIndex: number,
    variationStyleIndex: number,
  },
)
/**
 * `Members` makes the compiler ask for each name in `VsdxPageChanges`. It doesn't ask that of
 * `pageUpdateFields`, so a new page field must be added to that list by hand.
 */
const pageFields: Members<VsdxPageChanges> = {
  name: text,
  width: number,
  height: number,
  backgroundPageId: index,
  theme,
  description: text,
}
/**
 * A new page must have a name and a size, and the rest may be missing. `page.add` therefore needs
 * the two groups apart, whereas `page.update` takes `pageFields` whole, as optional members.
 */
const { name, width, height, ...pageOptions } = pageFields

/**
 * Mixes the fields of all kinds, because an update names an element by ID and doesn't tell its
 * kind; `VSDX_FIELDS_OF_KIND` says which names suit which. `shapeType`, `connectorType` and `src`
 * are added by hand, as they are required in their records and so not part of the spread groups.
 * The `path` of a connector needs no line of its own: the one in `shapeFields` covers it.
 */
const changes = recordOf<VsdxElementChanges>()(
  '',
  {},
  {
    ...box,
    ...baseFields,
    ...textFields,
    ...shapeFields,
    ...connectorFields,
    ...imageFields,
    shapeType: text,
    connectorType,
    src: text,
  },
)

/**
 * These three mirror `OnPage`, `OnElement` and `OnElements`. They are plain objects and not
 * fields, so that they can be spread into the record of an action.
 */
const onPage = { pageId: index }
const onElement = { ...onPage, elementId: text }
const onElements = { ...onPage, elementIds: list(text) }
/**
 * Accepts any text as a name; whether a field of that name exists isn't part of this description.
 */
const unset = list(text)
const axis = oneOf('horizontal', 'vertical')

/**
 * Exported on its own, so that other code can describe an alignment with the same values that
 * `elements.align` accepts.
 */
export const VSDX_ALIGNMENTS = oneOf(
  'left',
  'center',
  'right',
  'top',
  'middle',
  'bottom',
  'distributeHorizontal',
  'distributeVertical',
)

/** An action of each type. One without its fields here doesn't compile. */
export const VSDX_ACTION_FIELDS: { readonly [T in VsdxActionType]: Field<VsdxActionOf<T>> } = {
  'element.add': recordField('', { type: oneOf('element.add'), ...onPage, element }, { copyOf: record(onElement) }),
  'element.update': recordField('', { type: oneOf('element.update'), ...onElement, changes }, { unset }),
  'elements.update': record({ type: oneOf('elements.update'), ...onPage, elements: list(element) }),
  'elements.delete': record({ type: oneOf('elements.delete'), ...onElements }),
  'elements.move': record({ type: oneOf('elements.move'), ...onElements, dx: number, dy: number }),
  'elements.align': record({
    type: oneOf('elements.align'),
    ...onElements,
    alignment: VSDX_ALIGNMENTS,
  }),
  'elements.arrange': record({
    type: oneOf('elements.arrange'),
    ...onElements,
    mode: oneOf('bringToFront', 'bringForward', 'sendBackward', 'sendToBack'),
  }),
  'elements.rotate': record({ type: oneOf('elements.rotate'), ...onElements, degrees: number }),
  'elements.flip': record({ type: oneOf('elements.flip'), ...onElements, axis }),
  'elements.space': recordField('', { type: oneOf('elements.space'), ...onElements, axis }, { spacing: number }),
  'elements.group': recordField('', { type: oneOf('elements.group'), ...onElements }, { groupId: text }),
  'elements.ungroup': record({ type: oneOf('elements.ungroup'), ...onElements }),
  'elements.duplicate': recordField(
    '',
    { type: oneOf('elements.duplicate'), ...onElements },
    {
      offsetX: number,
      offsetY: number,
      identities: list(record(identity)),
      groupIds: list(record({ from: text, to: text })),
    },
  ),
  'image.insert': record({ type: oneOf('image.insert'), ...onPage, image }),
  'text-box.insert': record({ type: oneOf('text-box.insert'), ...onPage, textBox: shape }),
  'shape-data.set': record({ type: oneOf('shape-data.set'), ...onElement, field: dataField }),
  'shape-data.remove': record({ type: oneOf('shape-data.remove'), ...onElement, fieldName: text }),
  'comment.add': recordField('', { type: oneOf('comment.add'), ...onPage, comment }, { elementId: text }),
  'comment.update': recordField(
    '',
    {
      type: oneOf('comment.update'),
      ...onPage,
      commentId: text,
      changes: recordField('', {}, { text, resolved: flag }),
    },
    { elementId: text, unset },
  ),
  'comment.delete': recordField('', { type: oneOf('comment.delete'), ...onPage, commentId: text }, { elementId: text }),
  'hyperlink.set': recordField('', { type: oneOf('hyperlink.set'), ...onElement }, { hyperlink }),
  'elements.move-to-page': recordField(
    '',
    { type: oneOf('elements.move-to-page'), ...onElements, targetPageId: index },
    { identities: list(recordField('', { elementId: text, sourceShapeId: whole }, { id: text })) },
  ),
  'page.add': recordField(
    '',
    {
      type: oneOf('page.add'),
      page: recordOf<VsdxPage>()(
        '',
        { id: index, name, width, height, elements: list(element) },
        { ...pageOptions, isBackground: flag, comments: list(comment) },
      ),
    },
    { index },
  ),
  'page.update': recordField(
    '',
    { type: oneOf('page.update'), ...onPage, changes: recordField('', {}, pageFields) },
    { unset },
  ),
  'page.move': record({ type: oneOf('page.move'), ...onPage, index }),
  'page.delete': record({ type: oneOf('page.delete'), ...onPage }),
}
