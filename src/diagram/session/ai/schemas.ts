/*
 * Declares as data what the commands that change a drawing accept and what fields mean. Small
 * builders make pieces of JSON schema; forms that several commands need are kept as named
 * definitions, to which the commands refer. Each writing command is then a row with its group, its
 * texts and its required and optional fields. Field texts are keyed by name, or by command and
 * name where the meaning differs: `from` is an offset in lists but a source element in
 * line.insert. All of it is built once as the module loads, so constants must stand above the
 * tables that use them.
 */
import type { AiSchema, AiSchemaDefinitions, AiSchemaRecord } from '@/core/ai'
import { nullable } from '@/schema'
import { VSDX_ALIGNMENTS, VSDX_LOOKS } from '../../model'

/**
 * Maps field names to schemas. Whether a field has to be given is not said here but by where the
 * map is used, so the same map can be required in one place and optional in another.
 */
type Fields = Readonly<Record<string, AiSchema>>

/**
 * Empty strings are refused unless 0 is passed as the minimum: text(256) suits ids, while
 * text(256, 0) lets a name be set to nothing. Only the length is checked, so blanks alone pass.
 */
const text = (maxLength: number, minLength = 1): AiSchemaRecord => ({ type: 'string', minLength, maxLength })
/**
 * Both bounds belong to the range, so number(0, 1) takes 0 and 1 themselves. Fractions pass; where
 * they mustn't, use integer.
 */
const number = (minimum: number, maximum: number): AiSchemaRecord => ({ type: 'number', minimum, maximum })
/**
 * Starts at 0 unless told otherwise, which fits page IDs and places in the page order. There is no
 * upper bound, so whether such a page or place exists can only be checked against the drawing.
 */
const integer = (minimum = 0): AiSchemaRecord => ({ type: 'integer', minimum })
/**
 * Takes exactly the given spellings, capitals included: dashDot passes and dashdot fails.
 */
const oneOf = (...values: readonly string[]): AiSchemaRecord => ({ enum: values })
const flag: AiSchemaRecord = { type: 'boolean' }
/**
 * Unknown fields make the input fail instead of being dropped, so a misspelled name is noticed.
 * With no required names, the length 0 is spread, which adds nothing; an empty object then passes,
 * as it does for theme or shapeStyle.
 */
const record = (properties: Fields, required: readonly string[] = []): AiSchemaRecord => ({
  type: 'object',
  additionalProperties: false,
  properties,
  ...(required.length && { required }),
})
/**
 * Points into the shared definitions: size becomes #/$defs/size. The name is a plain string, so
 * the compiler doesn't notice a wrong one. Whoever renames a key of VSDX_AI_DEFINITIONS has to
 * change the uses here and in the read commands, which take their clip and element ids from it.
 */
export const ref = (name: string): AiSchemaRecord => ({ $ref: `#/$defs/${name}` })

/**
 * Holds for the texts of elements and of comments. An element's text may be empty, because its
 * definition passes 0 as the minimum; a comment needs at least one character.
 */
const LONGEST_TEXT = 20_000
/**
 * Limits elementIds for reading and writing alike. It is more than one answer holds: elements.get
 * with 500 ids gives the first 100 unless told otherwise, and at 200 an answer it takes three
 * calls to get them all.
 */
const MOST_IDS = 500
/**
 * Accepted beside the codes, which are made as strings from 0 to 45: "4" passes and the number 4
 * fails. The description is built from the same list, so a name added here is accepted and
 * described at once, but the code that applies arrowheads has to know it too.
 */
const ARROWS = ['none', 'open', 'triangle', 'stealth', 'oval', 'square', 'diamond']
/**
 * One object for shape styles, edge styles, element changes and connector.connect, so a pattern
 * added here is accepted in all of them.
 */
const dash = oneOf('solid', 'dash', 'dot', 'dashDot')
/**
 * Shared in the same way, except that connector.connect takes it only inside its style.
 */
const cap = oneOf('round', 'square', 'extended')

/** Forms that several commands share. */
export const VSDX_AI_DEFINITIONS: AiSchemaDefinitions = {
  coordinate: number(-1_000_000, 1_000_000),
  size: number(0, 1_000_000),
  color: { ...text(32), description: 'CSS color, for example #1D4ED8.' },
  arrowhead: {
    enum: [...Array.from({ length: 46 }, (_, code) => String(code)), ...ARROWS],
    description: `Visio arrowhead code 0 through 45, or one of the common names: ${ARROWS.join(', ')}.`,
  },
  theme: record({
    themeIndex: integer(),
    colorSchemeIndex: integer(),
    effectSchemeIndex: integer(),
    connectorSchemeIndex: integer(),
    fontSchemeIndex: integer(),
    variationColorIndex: integer(),
    variationStyleIndex: integer(),
  }),
  text: text(LONGEST_TEXT, 0),
  elementId: text(256),
  elementIds: { type: 'array', items: text(256), minItems: 1, maxItems: MOST_IDS },
  textFormat: record({
    fontFamily: text(128),
    fontSizePt: number(1, 400),
    bold: flag,
    italic: flag,
    underline: oneOf('none', 'single', 'double'),
    color: ref('color'),
  }),
  textMargins: record(
    { left: number(0, 10_000), right: number(0, 10_000), top: number(0, 10_000), bottom: number(0, 10_000) },
    ['left', 'right', 'top', 'bottom'],
  ),
  shapeStyle: record({
    fill: ref('color'),
    stroke: ref('color'),
    strokeWidth: number(0, 100),
    fillOpacity: number(0, 1),
    strokeOpacity: number(0, 1),
    dashPattern: dash,
    lineCap: cap,
    rotation: number(-360, 360),
    textFormat: ref('textFormat'),
    textAlignment: oneOf('left', 'center', 'right'),
    verticalAlignment: oneOf('top', 'middle', 'bottom'),
    textMargins: ref('textMargins'),
    textBackground: ref('color'),
    textBackgroundOpacity: number(0, 1),
  }),
  point: record({ x: ref('coordinate'), y: ref('coordinate') }, ['x', 'y']),
  edgeStyle: record({
    stroke: ref('color'),
    strokeWidth: number(0, 100),
    dashPattern: dash,
    startArrow: ref('arrowhead'),
    endArrow: ref('arrowhead'),
    arrowSize: oneOf('small', 'medium', 'large'),
    lineCap: cap,
    lineJoin: oneOf('round', 'bevel', 'miter'),
    opacity: number(0, 1),
    textMargins: ref('textMargins'),
    textBackground: ref('color'),
    textBackgroundOpacity: number(0, 1),
  }),
  connectorEndpoint: record({
    elementId: text(256),
    clientId: text(256),
    side: oneOf('top', 'right', 'bottom', 'left'),
    connectionPointId: { type: ['integer', 'null'], minimum: 0 },
    offset: number(0, 1),
  }),
  shapeDataField: record(
    {
      name: text(128),
      label: text(256),
      type: oneOf('string', 'number', 'date', 'boolean'),
      value: { anyOf: [text(1024, 0), { type: 'number' }, flag] },
      prompt: text(512, 0),
      format: text(128, 0),
    },
    ['name', 'label', 'type', 'value'],
  ),
}

/** What elements can do without: null takes it away. */
const optionalFields: Fields = {
  rotation: number(-360, 360),
  name: text(256, 0),
  text: ref('text'),
  altText: text(2000, 0),
  semanticRole: text(128, 0),
  cornerRadius: number(0, 10_000),
  hidden: flag,
  locked: flag,
  fill: ref('color'),
  fillOpacity: number(0, 1),
  stroke: ref('color'),
  strokeWidth: number(0, 100),
  strokeOpacity: number(0, 1),
  opacity: number(0, 1),
  dashPattern: dash,
  lineCap: cap,
  lineJoin: oneOf('round', 'bevel', 'miter'),
  startArrow: ref('arrowhead'),
  endArrow: ref('arrowhead'),
  arrowSize: oneOf('small', 'medium', 'large'),
  imageFit: oneOf('fill', 'contain', 'cover'),
  textAlignment: oneOf('left', 'center', 'right'),
  verticalAlignment: oneOf('top', 'middle', 'bottom'),
  textMargins: ref('textMargins'),
  textBackground: ref('color'),
  textBackgroundOpacity: number(0, 1),
  ...VSDX_LOOKS,
}
/**
 * What element.update can change; no field is required. The fields of optionalFields go through
 * nullable, so a fill of null passes and removes the fill. Those written out here are not wrapped,
 * so an x of null fails: an element can't be without place, size or form. A new field belongs in
 * one list or the other by that rule. Width and height take the range of coordinates, so values
 * below 0 pass here, whereas the size used for inserting starts at 0.
 */
const changes = record({
  x: ref('coordinate'),
  y: ref('coordinate'),
  width: ref('coordinate'),
  height: ref('coordinate'),
  shapeType: text(128),
  connectorType: oneOf('straight', 'elbow', 'curved'),
  ...Object.fromEntries(
    Object.entries(optionalFields).map(([name, field]) => [name, nullable(field as AiSchemaRecord)]),
  ),
})

/**
 * Since 0 passes, code that asks whether a page ID was given has to compare with undefined and not
 * test for truth.
 */
const pageId = integer()
/**
 * The reference checks only that the ID has 1 to 256 characters, not that such an element exists
 * on the page.
 */
const elementId = ref('elementId')
/**
 * At least one id is needed. The same id may come twice, as uniqueItems isn't set, so code that
 * takes the list has to cope with repeats. The order can matter: elements.align keeps the first
 * one in place.
 */
const elementIds = ref('elementIds')
/**
 * Required as a whole by shape.insert, text-box.insert and image.insertFromPath. Lines and
 * connectors take points or endpoints instead of a box. A width or height of 0 passes.
 */
const placement: Fields = { x: ref('coordinate'), y: ref('coordinate'), width: ref('size'), height: ref('size') }
/**
 * Extras that shapes and text boxes have in common, all of them optional. A clientId given here
 * can stand in a connectorEndpoint in place of an elementId, so one call can insert a shape and
 * connect it before its real ID is known.
 */
const added: Fields = {
  clientId: text(256),
  name: text(256, 0),
  text: ref('text'),
  altText: text(2000, 0),
  semanticRole: text(128, 0),
  cornerRadius: number(0, 10_000),
  style: ref('shapeStyle'),
}
/**
 * No field of the definition is required, so an endpoint that names neither elementId nor clientId
 * passes the schema, and code that takes endpoints can't count on finding either. A
 * connectionPointId may also be null.
 */
const endpoint = ref('connectorEndpoint')
/**
 * Holds only the bends, as the ends come from start and end or from the endpoints. An empty list
 * passes, but each point in it needs both x and y.
 */
const points: AiSchemaRecord = { type: 'array', items: ref('point'), maxItems: 200 }
/**
 * Optional in page.add, beside the name that it requires, and used again inside the changes of
 * page.update, where none of them has to be given. Width and height start at 1, so a page can't be
 * left without extent.
 */
const pageFields: Fields = {
  name: text(256),
  width: number(1, 1_000_000),
  height: number(1, 1_000_000),
  description: text(2000, 0),
  theme: ref('theme'),
}

/**
 * Plain data without a function: a row says what a command takes and how it is presented, and
 * carrying it out is left to other code.
 */
export interface WriteRow {
  readonly group: string
  readonly title: string
  readonly description: string
  readonly required: Fields
  /**
   * Missing when a command takes nothing beyond its required fields, so readers have to allow for
   * undefined.
   */
  readonly optional?: Fields
}

/**
 * Arguments go by position. Group, title and description are all strings, so the compiler wouldn't
 * notice two of them swapped. Without optional fields the key is left out altogether and not set
 * to undefined.
 */
const row = (group: string, title: string, description: string, required: Fields, optional?: Fields): WriteRow => ({
  group,
  title,
  description,
  required,
  ...(optional && { optional }),
})

/** The commands that change a drawing, with their input. */
export const VSDX_WRITE_COMMANDS: Readonly<Record<string, WriteRow>> = {
  'shape.insert': row(
    'insert',
    'Insert shape',
    'Add a shape to a page.',
    { pageId, ...placement },
    { shapeType: text(128), masterId: text(256), ...added },
  ),
  'text-box.insert': row(
    'insert',
    'Insert text box',
    'Add a text without an outline to a page.',
    { pageId, ...placement },
    { shapeType: text(128), ...added },
  ),
  'image.insertFromPath': row(
    'insert',
    'Insert picture',
    'Add a picture that the host reads from a path.',
    { pageId, path: text(4096), ...placement },
    {
      clientId: text(256),
      altText: text(2000, 0),
      imageFit: oneOf('fill', 'contain', 'cover'),
      opacity: number(0, 1),
    },
  ),
  'line.insert': row(
    'insert',
    'Insert line',
    'Add a plain line, with its ends free or glued to shapes.',
    { pageId, start: ref('point'), end: ref('point') },
    {
      points,
      glue: oneOf('none', 'start', 'end', 'both'),
      from: endpoint,
      to: endpoint,
      clientId: text(256),
      style: ref('edgeStyle'),
    },
  ),
  'connector.connect': row(
    'insert',
    'Connect shapes',
    'Join two shapes by a connector that follows them.',
    { pageId },
    {
      from: endpoint,
      to: endpoint,
      fromElementId: elementId,
      toElementId: elementId,
      points,
      routeMode: oneOf('straight', 'manual', 'auto'),
      connectorType: oneOf('straight', 'elbow', 'curved'),
      clientId: text(256),
      text: ref('text'),
      style: ref('edgeStyle'),
      stroke: ref('color'),
      strokeWidth: number(0, 100),
      startArrow: ref('arrowhead'),
      endArrow: ref('arrowhead'),
      dashPattern: dash,
    },
  ),
  'element.update': row(
    'elements',
    'Update element',
    'Change fields of one element, or of a member of a group. A field set to null is removed.',
    {
      pageId,
      elementId,
      changes,
    },
  ),
  'elements.delete': row('elements', 'Delete elements', 'Remove elements; connectors keep a free end.', {
    pageId,
    elementIds,
  }),
  'elements.duplicate': row(
    'elements',
    'Duplicate elements',
    'Copy elements on their page.',
    { pageId, elementIds },
    { offsetX: ref('coordinate'), offsetY: ref('coordinate') },
  ),
  'elements.group': row('elements', 'Group elements', 'Make elements one group.', { pageId, elementIds }),
  'elements.ungroup': row('elements', 'Ungroup elements', 'Take elements out of their groups.', { pageId, elementIds }),
  'elements.move-to-page': row(
    'elements',
    'Move to page',
    'Move elements with the connectors between them to another page.',
    { pageId, targetPageId: integer(), elementIds },
  ),
  'elements.move': row(
    'arrange',
    'Move elements',
    'Shift elements by a distance in pixels. What stands on a lane or in a container only goes along when it is named.',
    {
      pageId,
      elementIds,
      dx: ref('coordinate'),
      dy: ref('coordinate'),
    },
  ),
  'elements.align': row(
    'arrange',
    'Align elements',
    'Align elements with the first one, which stays, or spread them evenly.',
    {
      pageId,
      elementIds,
      alignment: VSDX_ALIGNMENTS,
    },
  ),
  'elements.space': row(
    'arrange',
    'Space elements',
    'Give elements equal gaps, or gaps of a given width.',
    { pageId, elementIds, axis: oneOf('horizontal', 'vertical') },
    { spacing: number(0, 1_000_000) },
  ),
  'elements.arrange': row('arrange', 'Arrange elements', 'Bring elements forward or send them back.', {
    pageId,
    elementIds,
    mode: oneOf('bringToFront', 'bringForward', 'sendBackward', 'sendToBack'),
  }),
  'elements.rotate': row('arrange', 'Rotate elements', 'Turn elements about their common middle.', {
    pageId,
    elementIds,
    degrees: number(-360, 360),
  }),
  'elements.flip': row('arrange', 'Flip elements', 'Mirror elements about their common middle.', {
    pageId,
    elementIds,
    axis: oneOf('horizontal', 'vertical'),
  }),
  'layout.apply': row(
    'arrange',
    'Apply layout',
    'Arrange the shapes of a page. Read layout.propose first to see where they would go.',
    { pageId, kind: oneOf('flowchart', 'hierarchy', 'radial', 'ring') },
    { elementIds },
  ),
  'shape-data.set': row('data', 'Set shape data', 'Create or change one field of a shape’s data.', {
    pageId,
    elementId,
    field: ref('shapeDataField'),
  }),
  'shape-data.remove': row('data', 'Remove shape data', 'Remove one field of a shape’s data.', {
    pageId,
    elementId,
    fieldName: text(128),
  }),
  'hyperlink.set': row(
    'data',
    'Set hyperlink',
    'Link an element to an address or to a page of the drawing.',
    { pageId, elementId },
    { address: text(4096), targetPageId: integer(), description: text(1024, 0) },
  ),
  'hyperlink.clear': row('data', 'Remove hyperlink', 'Remove an element’s link.', { pageId, elementId }),
  'comment.add': row(
    'comments',
    'Add comment',
    'Comment on an element or on the page.',
    { pageId, text: text(LONGEST_TEXT) },
    { elementId, parentId: text(256) },
  ),
  'comment.update': row(
    'comments',
    'Update comment',
    'Change a comment’s text, or resolve it.',
    { pageId, commentId: text(256) },
    { elementId, text: text(LONGEST_TEXT), resolved: flag },
  ),
  'comment.delete': row(
    'comments',
    'Delete comment',
    'Delete a comment with its replies.',
    { pageId, commentId: text(256) },
    { elementId },
  ),
  'page.add': row(
    'pages',
    'Add page',
    'Add an empty page. Of `page-3` in createdIds, 3 is the pageId.',
    { name: text(256) },
    { ...pageFields, isBackground: flag, index: integer() },
  ),
  'page.update': row('pages', 'Update page', 'Change a page’s name, size, background, theme or description.', {
    pageId,
    changes: record({ ...pageFields, backgroundPageId: { type: ['integer', 'null'], minimum: 0 } }),
  }),
  'page.move': row('pages', 'Move page', 'Move a page to another place in the order.', { pageId, index: integer() }),
  'page.delete': row('pages', 'Delete page', 'Delete a page with all that is on it.', { pageId }),
}

/** What fields mean, by name and, where they mean something of their own, by command and name. */
export const VSDX_FIELD_TEXTS: Readonly<Record<string, string>> = {
  pageId: 'Page ID, as pages.get gives it.',
  targetPageId: 'Page ID of another page of the drawing.',
  elementId: 'Element ID, as elements.get gives it.',
  elementIds: 'Element IDs on the page.',
  fromElementId: 'Element where the connector starts, on the side that faces the other.',
  toElementId: 'Element where the connector ends, on the side that faces the other.',
  x: 'Left edge in pixels from the left of the page.',
  y: 'Top edge in pixels from the top of the page.',
  width: 'Width in pixels, 96 to the inch.',
  height: 'Height in pixels, 96 to the inch.',
  start: 'Where the line starts, when that end is free.',
  end: 'Where the line ends, when that end is free.',
  points: 'Bends between both ends, in page pixels.',
  glue: 'Which ends hold on to shapes.',
  shapeType: 'Outline name, such as rect, ellipse or flowChartDecision.',
  masterId: 'Master shape ID, as stencils.get gives it.',
  clientId: 'Name of your own, by which later commands of the same call can refer to the element.',
  name: 'Name shown in lists.',
  text: 'Plain text; line feeds start new lines.',
  altText: 'What a screen reader says.',
  semanticRole: 'Role in the diagram, such as flowNode.',
  cornerRadius: 'Radius of rounded corners in pixels.',
  style: 'Colors, lines and text look.',
  path: 'Path that the host can resolve.',
  imageFit: 'How the picture fills its box.',
  opacity: 'Opacity from 0 to 1.',
  routeMode: 'Whether the route is straight, given by points, or found.',
  connectorType: 'Form of the connector’s line.',
  stroke: 'Line color.',
  strokeWidth: 'Line width in pixels.',
  startArrow: 'Arrowhead at the start.',
  endArrow: 'Arrowhead at the end.',
  dashPattern: 'Line dashes.',
  changes: 'Fields with their new values.',
  textRuns: 'Stretches of the text with looks of their own, in the place of text.',
  textFormat: 'Look of the letters.',
  shadow: 'Shadow; angle in degrees.',
  fillGradient: 'Colors along the shape, in the place of fill; positions from 0 to 1.',
  dataGraphic: 'Shows a field of the shape data beside the shape: type "text", "bar", "icon" or "color".',
  offsetX: 'Distance to the right in pixels; 16 when left out.',
  offsetY: 'Distance downwards in pixels; 16 when left out.',
  dx: 'Distance to the right in pixels.',
  dy: 'Distance downwards in pixels.',
  alignment: 'What to align, or along which axis to spread.',
  axis: 'Direction.',
  spacing: 'Gap between neighbours in pixels; equal gaps when left out.',
  mode: 'Where in the stacking order.',
  degrees: 'Angle, clockwise.',
  kind: 'Form of the layout.',
  field: 'The field with its value.',
  fieldName: 'Name of the field.',
  address: 'Web or mail address.',
  description: 'Text that explains it.',
  parentId: 'Comment that this one replies to.',
  commentId: 'Comment ID, as comments.get gives it.',
  resolved: 'Whether the comment is done with.',
  isBackground: 'Whether other pages show it beneath their own content.',
  theme: 'Theme numbers of the page.',
  index: 'Zero-based place in page order.',
  format: 'Format of the picture, or of the letters.',
  scale: 'Pixels of the picture for each pixel of the page.',
  clip: 'Part of the page, in page pixels.',
  delivery: 'How the resource is handed over.',
  padding: 'Room around the elements in pixels.',
  includeContext: 'Whether to show what else lies there.',
  include: 'Details to add to each element.',
  from: 'Zero-based offset at which to go on.',
  limit: 'Most items in one answer.',
  query: 'Text or regular expression to find.',
  matchCase: 'Whether capitals matter.',
  wholeWord: 'Whether only whole words match.',
  useRegExp: 'Whether the query is a regular expression.',
  preview: 'Whether to add some of the text around each match.',
  highlight: 'Whether to mark the elements.',
  'line.insert.from': 'Optional source element/site used to glue the line start.',
  'line.insert.to': 'Optional target element/site used to glue the line end.',
  'connector.connect.from': 'Source element ID and optional connection site.',
  'connector.connect.to': 'Target element ID and optional connection site.',
  'page.add.index': 'Zero-based insertion position; omit to append the page.',
  'page.move.index': 'Zero-based destination position in page order.',
}
