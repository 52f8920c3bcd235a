/*
 * Describes the writes on pictures, equations, drawings, charts and diagrams as schemas, along
 * with those that bring content in by path or by handle. The pieces build on each other from the
 * top down: sized goes into placement, placement into the formats of pictures and drawings, and
 * elementFields through element into the commands that take elements. As they are evaluated on
 * import, a piece has to stand above its first use. Names that are passed to shared here have to
 * be keys of objectDefinitions. index.ts offers pathCommands and transferInsertCommand only to
 * hosts that can serve them.
 */
import type { AiSchema, AiSchemaDefinitions } from '@/core/ai'
import { MADE_CHART_KINDS } from '@/graphics/charts'
import { LINE_DASHES } from '@/graphics/shapes'
import type { DrawingChartSpec, ObjectPlacement, PictureNode, WordDrawingElement } from '@/word/model'
import {
  fieldsOf,
  flag,
  listOf,
  name,
  names,
  number,
  oneOf,
  position,
  record,
  shared,
  text,
  textFormat,
  whole,
} from '../schemas'
import { newId, write } from './row'

/**
 * An inline object sits in its line like a letter; the other six float, and places across and down
 * the page matter for those.
 */
const WRAPS = ['inline', 'square', 'tight', 'through', 'topBottom', 'behindText', 'inFrontText'] as const
/**
 * One list for both ends of a line. "none" is needed to take a head away, because an update leaves
 * fields that aren't named as they are.
 */
const ARROWS = ['none', 'triangle', 'stealth', 'diamond', 'oval', 'arrow'] as const
/**
 * Sides count clockwise from the top. To join two boxes that stand side by side, the connector
 * leaves the left one at 1 and reaches the right one at 3.
 */
const site = whole('Side at which it is held: 0 above, 1 right, 2 below, 3 left, or a point of the form.', 0, 100)
/**
 * Accepts "1A2B3C", "#1a2b3c", "none" and "transparent". Short forms such as "#abc" and names such
 * as "red" don't match.
 */
const color = (description: string) => text(description, { pattern: '^(?:#?[0-9a-fA-F]{6}|none|transparent)$' })
/**
 * Used for the four sides of distanceFromTextPx and textMargins. The record around them carries
 * the description, so it isn't said four times.
 */
const side = { type: 'number', minimum: 0 } as const
/**
 * One coordinate of wrapPolygon, with 21600 for the full width or height. The middle is 10800, so
 * a triangle is (10800, 0), (21600, 21600), (0, 21600).
 */
const corner = { type: 'number', minimum: 0, maximum: 21_600 } as const
/**
 * Page and margin serve both directions, while the caller adds what fits only one: column and
 * character across, paragraph and line down. A place is given by offsetPx or by align, so neither
 * is required. The distance may be negative, which puts the object before its origin.
 */
const place = (description: string, origins: readonly string[], sides: readonly string[]) =>
  record(
    {
      relativeTo: oneOf('What the distance counts from.', 'page', 'margin', ...origins),
      offsetPx: number('Distance in pixels.', -10_000, 10_000),
      align: oneOf('In place of a distance.', ...sides, 'center', 'inside', 'outside'),
    },
    [],
    description,
  )

/**
 * A reason, not a schema: it goes into the second map of fieldsOf, for fields that applications
 * don't set because other fields lead to them.
 */
const notWritten = 'Follows from the rest.'
/**
 * The reason for withholding flipH and flipV, on pictures and on elements alike.
 */
const keptMirror = 'Opened documents have it.'
/**
 * Limits for a whole picture or drawing, at least 8 pixels each way. Elements inside a drawing
 * have limits of their own in elementFields, where a width or height of 0 is allowed.
 */
const sized = {
  name: name('Name.'),
  altText: text('What it shows, for people who can’t see it.'),
  widthPx: number('Width in pixels.', 8, 10_000),
  heightPx: number('Height in pixels.', 8, 10_000),
}
/** Where an object stands on its page and how text goes around it. */
const placement = {
  ...sized,
  ...fieldsOf<ObjectPlacement>()(
    {
      wrap: oneOf('How text goes around it.', ...WRAPS),
      wrapText: oneOf('Sides on which text goes on.', 'bothSides', 'left', 'right', 'largest'),
      alignment: oneOf('Side of the text.', 'left', 'center', 'right'),
      horizontalPosition: place('Place across.', ['column', 'character'], ['left', 'right']),
      verticalPosition: place('Place down.', ['paragraph', 'line'], ['top', 'bottom']),
      moveWithText: flag('Moves with its paragraph.'),
      lockAnchor: flag('Keeps its paragraph.'),
      allowOverlap: flag('May cover other objects.'),
      layoutInCell: flag('Counts from the table cell around it.'),
      distanceFromTextPx: record({ top: side, right: side, bottom: side, left: side }, [], 'Room around it.'),
      wrapPolygon: {
        ...listOf(record({ x: corner, y: corner }, ['x', 'y']), 'Outline that text follows, in shares of 21600.', 3),
        maxItems: 256,
      },
    },
    {},
  ),
}

/** Files count lengths in 32 bits: so many pixels at most. */
const FARTHEST = 225_000
/**
 * Shared by pictures and elements. It goes below zero and past a full turn, so -90 and 270 are
 * both accepted and show the same.
 */
const rotation = number('Degrees clockwise.', -35_000, 35_000)
/**
 * A share of the full width or height: 0.25 at left and at right keeps the middle half, so 200 of
 * 400 pixels are spread over widthPx. The limit keeps a single cut from taking the whole picture.
 */
const cut = { type: 'number', minimum: 0, maximum: 0.98 } as const
/**
 * Serves picture.insert, picture.format and picture.insertFromPath. No field is required, so {
 * rotation: 90 } is a complete format. The keys of placement are taken out of PictureNode, as they
 * are dealt with above; a field added there needs no entry here. Which picture is shown isn't part
 * of the look: picture.replace changes it.
 */
const pictureFormat = record(
  {
    ...placement,
    ...fieldsOf<Omit<PictureNode, keyof typeof placement>>()(
      {
        rotation,
        crop: record(
          { top: cut, right: cut, bottom: cut, left: cut },
          [],
          'What is cut off at each side, in shares of the picture. What is left fills widthPx and heightPx.',
        ),
      },
      {
        src: 'Pictures are registered, or come by path.',
        assetId: 'picture.replace sets it.',
        runHidden: 'text.format hides it.',
        mediaReplacement: notWritten,
        flipH: keptMirror,
        flipV: keptMirror,
        embeddedObject: 'Files come by path.',
        extendedChart: notWritten,
      },
    ),
  },
  [],
  'Look of the picture; only what is named changes.',
)

/**
 * 0 can't be seen and 0.5 lets half through. It belongs to single parts, namely fill, line,
 * gradient stops, shadow and glow; the opacity of an element as a whole is withheld.
 */
const opacity = number('1 covers what is behind it.', 0, 1)
/**
 * Only for shadow and glow. The function of the same name in layout-and-review.ts is another one,
 * with a default text and a higher limit.
 */
const pixels = (description: string) => number(description, 0, 1000)
/**
 * For the angles of gradients and shadows. Unlike rotation it takes no negative numbers, so -45
 * has to be given as 315.
 */
const degrees = number('Degrees clockwise.', 0, 360)
/**
 * Offers the fields of all three kinds in one flat list, without saying which kind uses which;
 * kind tells them apart. Applications get what stands in the first map, and the second gives the
 * reason for the rest. Left and top edges may be negative. Width and height may be 0, as in a
 * connector that runs level. A connector names the elements at its ends by id and the sides by
 * number, while its route isn't offered.
 */
const elementFields = fieldsOf<WordDrawingElement>()(
  {
    kind: oneOf('Kind.', 'shape', 'connector', 'image'),
    name: name('Name.'),
    altText: text('What it shows.'),
    x: number('Left edge in pixels.', -FARTHEST, FARTHEST),
    y: number('Top edge in pixels.', -FARTHEST, FARTHEST),
    width: number('Width in pixels.', 0, FARTHEST),
    height: number('Height in pixels.', 0, FARTHEST),
    rotation,
    zIndex: number('Elements with higher numbers cover others.'),
    hidden: flag('Not shown.'),
    locked: flag('People can neither move nor change it.'),
    shapeType: name('Form, such as "rect", "roundRect", "ellipse" or "rightArrow".'),
    shapeAdjustments: listOf(
      record({ name: name('Handle, such as "adj".'), value: number('Place, mostly from 0 to 100000.') }, [
        'name',
        'value',
      ]),
      'Handles of the form, such as how round its corners are.',
    ),
    text: text('Text inside.'),
    textFormat,
    textAlignment: oneOf('Side of the text.', 'left', 'center', 'right'),
    verticalAlignment: oneOf('Height of the text.', 'top', 'middle', 'bottom'),
    textMargins: record({ top: side, right: side, bottom: side, left: side }, [], 'Room around the text in pixels.'),
    textDirection: oneOf('How the text runs.', 'horizontal', 'vertical', 'vertical270'),
    textWrap: flag('Lines end at its sides; on without it.'),
    textFit: oneOf('What gives way to much text.', 'none', 'shrink', 'resize'),
    fill: color('Colour inside.'),
    fillOpacity: opacity,
    fillGradient: record(
      {
        type: oneOf('Kind.', 'linear', 'radial'),
        angle: degrees,
        stops: listOf(
          record({ offset: number('Place from 0 to 1.', 0, 1), color: color('Colour.'), opacity }, ['offset', 'color']),
          'Colours along the way.',
          2,
        ),
      },
      ['stops'],
      'In the place of one colour.',
    ),
    stroke: color('Colour of the line.'),
    strokeOpacity: opacity,
    strokeWidth: number('Width of the line in pixels.', 0, 2112),
    strokeDash: oneOf('Kind of line.', ...LINE_DASHES),
    shadow: record(
      {
        angle: degrees,
        distancePx: pixels('Distance.'),
        blurPx: pixels('Softness.'),
        color: color('Colour.'),
        opacity,
      },
      [],
      'Shadow.',
    ),
    glow: record({ color: color('Colour.'), radiusPx: pixels('Width.'), opacity }, ['radiusPx'], 'Glow.'),
    connectorType: oneOf('How a connector runs.', 'straight', 'elbow', 'curved'),
    startArrow: oneOf('Head at the beginning.', ...ARROWS),
    endArrow: oneOf('Head at the end.', ...ARROWS),
    fromElementId: name('Element at which a connector begins.'),
    fromConnectionSite: site,
    toElementId: name('Element at which it ends.'),
    toConnectionSite: site,
    assetId: name('Registered picture.'),
    clientKey: name('A key of your own, by which drawing.applyPatch finds it.'),
  },
  {
    groupId: 'drawing.elements.group sets it.',
    src: 'Pictures are registered.',
    textBlocks: 'text and textFormat make them.',
    textChain: 'Other programs link boxes.',
    textRuns: notWritten,
    defaultTabStopPx: notWritten,
    customGeometry: 'Forms go by their names.',
    flipH: keptMirror,
    flipV: keptMirror,
    geometry: notWritten,
    connectionPoints: notWritten,
    routePoints: 'Connectors find their way.',
    fromConnectionPosition: 'Sites do.',
    toConnectionPosition: 'Sites do.',
    startDirection: notWritten,
    endDirection: notWritten,
    diagramShapeId: notWritten,
    bevel: 'The style of a SmartArt graphic has it.',
    // Only canvases of other editors have these.
    hyperlink: notWritten,
    opacity: notWritten,
    cornerRadius: notWritten,
    dataGraphic: notWritten,
    textBox: notWritten,
    textBackground: notWritten,
    textBackgroundOpacity: notWritten,
    imageFit: notWritten,
    pictureOutline: notWritten,
  },
)
/**
 * An empty list of required fields marks a change to an element that exists:
 * drawing.element.update names it by elementId, so no id is offered among the changes. With
 * required fields the element may be new and can bring its own id. Spreading false adds nothing,
 * which is what leaves the id out.
 */
const element = (description: string, required: readonly string[]) =>
  record({ ...(required.length > 0 && { id: newId }), ...elementFields }, required, description)

/**
 * Only values are required. null keeps the place of a value that is lacking: for Q1, Q2 and Q3 the
 * values 4, null, 6 leave 6 at Q3, while 4, 6 would move it to Q2.
 */
const series = listOf(
  record(
    {
      name: text('Name.'),
      categories: listOf({ type: ['string', 'number'] }, 'Categories.'),
      values: listOf({ type: ['number', 'null'] }, 'Values.'),
      color: color('Colour.'),
    },
    ['values'],
  ),
  'Series.',
)
/**
 * Names come from the charts module, so a kind added to MADE_CHART_KINDS is offered here without a
 * change.
 */
const chartKind = oneOf('Kind.', ...MADE_CHART_KINDS.map((kind) => kind.name))
/**
 * The same shape for both axes, with no field required. From 0 to 100, a majorUnit of 25 puts
 * marks at 0, 25, 50, 75 and 100; the format "0.0%" writes 0.125 as 12.5%.
 */
const axis = record(
  {
    title: text('Title.'),
    min: number('Least value.'),
    max: number('Greatest value.'),
    majorUnit: number('Step between marks.', 0),
    numberFormat: name('Number format, such as "0.0%".'),
  },
  [],
  'Axis.',
)
/**
 * Used for a new chart and for the patch of drawing.chart.update, which differ only in what they
 * require. Legend and labels are on unless visible says otherwise, so { position: "bottom" } is
 * enough for a legend. Colours go to each series, as the style of the whole isn't offered.
 */
const chartFields = fieldsOf<DrawingChartSpec>()(
  {
    kind: chartKind,
    title: text('Title.'),
    series,
    legend: record(
      {
        visible: flag('Shown; on without it.'),
        position: oneOf('Place.', 'top', 'right', 'bottom', 'left', 'topRight'),
        overlay: flag('Lies over the chart.'),
      },
      [],
      'Legend.',
    ),
    categoryAxis: axis,
    valueAxis: axis,
    dataLabels: record(
      {
        visible: flag('Shown; on without it.'),
        showValue: flag('Values.'),
        showCategoryName: flag('Categories.'),
        showSeriesName: flag('Names of series.'),
        showPercent: flag('Shares.'),
      },
      [],
      'What stands at the values.',
    ),
  },
  { style: 'Colours stand at the series.' },
)
/**
 * A new chart can't do without kind and series. The patch of drawing.chart.update requires
 * neither, so it can change a title alone.
 */
const chart = record(chartFields, ['kind', 'series'], 'A chart.')

/** A diagram as it is written: a layout and its entries. */
export const objectDefinitions: AiSchemaDefinitions = {
  smartArtAppearance: record({
    colorDefinitionId: name('Colours.'),
    quickStyleDefinitionId: name('Style.'),
    colors: listOf(color('Colour.'), 'Colours that the entries take in turn.'),
    textColor: color('Colour of the texts.'),
  }),
  smartArtDefinition: record(
    {
      layout: name('Layout, such as "process1", "hierarchy1", "cycle2" or "default".'),
      items: {
        ...listOf(
          record(
            {
              id: name('Local id for parentId in this list.'),
              text: text('Text.'),
              parentId: name('id of an earlier or later item here.'),
              picture: record({ source: text('Data URL.'), altText: text('What it shows.') }, [], 'Picture.'),
            },
            ['text'],
          ),
          'Entries.',
        ),
        maxItems: 64,
      },
      appearance: shared('smartArtAppearance', 'Colours and style.'),
    },
    ['layout'],
  ),
}

/**
 * Spread into commands on a drawing that exists. The field called drawing in drawing.insert is
 * something else: it holds the content of a new one, which has no drawingId yet.
 */
const drawing = { drawingId: name('Drawing.') }
/**
 * Includes the drawing, so an entry is named by both ids. drawing.smartArt.node.add takes only the
 * drawing, because the new entry gets its id from the answer.
 */
const node = { ...drawing, nodeId: name('Entry of the diagram; context.get lists them under drawings.') }
/**
 * For commands that take several elements at once, such as align and group. Those for a single one
 * take elementId.
 */
const elementIds = names('Elements.')
/**
 * Counts from the original, not from the edge of the page: an offsetX of -20 puts the copy 20
 * pixels further left.
 */
const shift = { offsetX: number('Pixels to the right.'), offsetY: number('Pixels down.') }
/**
 * Left open on purpose: the schema asks for an object and says nothing of its parts. Callers have
 * to start from a tree that they have read.
 */
const tree: AiSchema = { type: 'object', description: 'Tree as context.get gives it.' }
/**
 * Shared by math.insert and math.replace. kind decides which other field is required: text for
 * linear, root for ast. The notation may be left out.
 */
const equationInput: AiSchema = {
  description: 'The equation.',
  anyOf: [
    record(
      {
        kind: { const: 'linear' },
        syntax: oneOf('Notation.', 'unicodeMath', 'latex'),
        text: name('Equation as text.'),
      },
      ['kind', 'text'],
    ),
    record({ kind: { const: 'ast' }, root: tree }, ['kind', 'root']),
  ],
}

/**
 * Stands for a place in insert, for what goes away in delete, and for the matrix in the matrix
 * operations.
 */
const part = name('Part; context.get gives the tree of each equation.')
/**
 * Four shapes that type tells apart. The matrix operations share one, since all of them need a
 * matrix and an index; their type is an enum, and withAllowedValues adds no sentence to fields of
 * that name.
 */
const equationOperation: AiSchema = {
  anyOf: [
    record({ type: { const: 'replace' }, root: tree }, ['type', 'root']),
    record({ type: { const: 'insert' }, node: tree, nodeId: part }, ['type', 'node'], 'After nodeId, or at the end.'),
    record({ type: { const: 'delete' }, nodeId: part }, ['type', 'nodeId']),
    record(
      {
        type: oneOf('Change.', 'matrix.insertRow', 'matrix.insertColumn', 'matrix.deleteRow', 'matrix.deleteColumn'),
        matrixId: part,
        index: whole('Row or column from 0.'),
      },
      ['type', 'matrixId', 'index'],
    ),
  ],
}

/**
 * Commands on what exists name it by id, and those that insert take a position instead. Types
 * matter beyond this list: index.ts finds the prerequisite of picture.insert, picture.replace and
 * drawing.element.add by them, and its LEFT_OUT has to name each model command that isn't offered.
 * Taking a command away here therefore needs a reason there. A new one also needs an example, or a
 * mention in OTHERS, for commands.test.ts to pass.
 */
export const objectCommands = [
  write(
    'objects',
    'picture.insert',
    'Insert a picture that was registered.',
    { at: position(), assetId: name('Registered picture.') },
    { id: newId, format: pictureFormat },
  ),
  write(
    'objects',
    'picture.replace',
    'Show another registered picture in the place of one.',
    { pictureId: name('Picture.'), assetId: name('Registered picture.') },
    { altText: text('What it shows.') },
  ),
  write('objects', 'picture.format', 'Format a picture.', { pictureId: name('Picture.'), format: pictureFormat }),
  write('objects', 'picture.delete', 'Delete a picture.', { pictureId: name('Picture.') }),
  write(
    'objects',
    'math.insert',
    'Insert an equation.',
    { at: position(), input: equationInput },
    { display: flag('Stands on a line of its own.') },
  ),
  write('objects', 'math.replace', 'Replace an equation.', { mathId: name('Equation.'), input: equationInput }),
  write('objects', 'math.edit', 'Change parts of an equation.', {
    mathId: name('Equation.'),
    operations: listOf(equationOperation, 'Changes, one after another.'),
  }),
  write('objects', 'math.setDisplay', 'Put an equation on a line of its own, or into the text.', {
    mathId: name('Equation.'),
    display: flag('Stands on a line of its own.'),
  }),
  write('objects', 'math.move', 'Move an equation.', { mathId: name('Equation.'), at: position() }),
  write('objects', 'math.delete', 'Delete an equation.', { mathId: name('Equation.') }),
  write(
    'objects',
    'drawing.insert',
    'Insert a drawing: shapes, a chart or a diagram. In line with the text it needs an empty paragraph.',
    {
      at: position(),
      drawing: record(
        {
          ...placement,
          elements: listOf(element('Element.', ['kind', 'x', 'y', 'width', 'height']), 'Shapes and connectors.'),
          smartArt: shared('smartArtDefinition', 'A diagram.'),
          chart,
        },
        [],
        'Elements, a chart or a diagram.',
      ),
    },
    { id: newId },
  ),
  write('objects', 'drawing.format', 'Change size and place of a drawing.', {
    ...drawing,
    format: record(placement, [], 'Only what is named changes.'),
  }),
  write('objects', 'drawing.delete', 'Delete a drawing.', drawing),
  write('objects', 'page.normalizeOrientation', 'Turn a picture or drawing that shows a whole page.', {
    ...drawing,
    rotation: { enum: [90, 180, 270], description: 'Degrees clockwise.' },
  }),
  write('objects', 'drawing.element.add', 'Add an element to a drawing.', {
    ...drawing,
    element: element('Element.', ['kind', 'x', 'y', 'width', 'height']),
  }),
  write('objects', 'drawing.element.update', 'Change an element of a drawing.', {
    ...drawing,
    elementId: name('Element.'),
    changes: element('Only what is named changes.', []),
  }),
  write('objects', 'drawing.element.delete', 'Delete an element of a drawing.', {
    ...drawing,
    elementId: name('Element.'),
  }),
  write(
    'objects',
    'drawing.applyPatch',
    'Change a drawing by keys of your own: elements whose clientKey it has are changed, others are added.',
    drawing,
    {
      upsert: listOf(element('Element.', ['clientKey', 'kind', 'x', 'y', 'width', 'height']), 'Elements.'),
      deleteKeys: names('Keys of elements to delete.'),
    },
  ),
  write('objects', 'drawing.canvas.fit', 'Make a drawing as large as what is in it.', drawing, {
    padding: number('Pixels around.', 0, 1000),
  }),
  write(
    'objects',
    'drawing.elements.align',
    'Align elements of a drawing.',
    {
      ...drawing,
      elementIds,
      mode: oneOf('Edge.', 'left', 'center', 'right', 'top', 'middle', 'bottom'),
    },
    { relativeTo: oneOf('What to.', 'selection', 'canvas') },
  ),
  write('objects', 'drawing.elements.arrange', 'Put elements before or behind others.', {
    ...drawing,
    elementIds,
    mode: oneOf('Where to.', 'bringToFront', 'bringForward', 'sendBackward', 'sendToBack'),
  }),
  write(
    'objects',
    'drawing.elements.group',
    'Group elements of a drawing.',
    { ...drawing, elementIds },
    {},
    { without: { groupId: 'The document names groups.' } },
  ),
  write('objects', 'drawing.elements.ungroup', 'Part the groups that elements belong to.', { ...drawing, elementIds }),
  write(
    'objects',
    'drawing.elements.duplicate',
    'Copy elements within their drawing.',
    { ...drawing, elementIds },
    shift,
  ),
  write('objects', 'drawing.duplicate', 'Copy a drawing.', drawing, { at: position(), ...shift }),
  write('objects', 'drawing.move', 'Move a drawing to another place in the text.', { ...drawing, at: position() }),
  write(
    'objects',
    'drawing.chart.update',
    'Change a chart; context.get tells its values under drawings. series takes the place of all that it has.',
    {
      ...drawing,
      patch: record(chartFields, [], 'Only what is named changes.'),
    },
    {},
    { without: { allowCachedSeriesOnly: 'Numbers that only the picture shows would be lost.' } },
  ),
  write('objects', 'drawing.smartArt.node.update', 'Change the text of an entry of a diagram.', {
    ...node,
    text: text('New text.'),
  }),
  write('objects', 'drawing.smartArt.node.format', 'Format an entry of a diagram.', {
    ...node,
    format: record(
      {
        fillColor: color('Colour inside.'),
        lineColor: color('Colour of the line.'),
        lineWidth: number('Width of the line in points.', 0),
        textColor: color('Colour of the text.'),
        fontFamily: name('Font.'),
        fontSize: number('Size in points.', 1),
        bold: flag('Bold.'),
      },
      [],
      'Only what is named changes.',
    ),
  }),
  write('objects', 'drawing.smartArt.format', 'Change colours and style of a diagram.', drawing, {
    appearance: shared('smartArtAppearance', 'Colours and style.'),
    reset: flag('Takes formats of single entries away first.'),
  }),
  write(
    'objects',
    'drawing.smartArt.node.add',
    'Add an entry to a diagram.',
    drawing,
    {
      text: text('Its text.'),
      parentNodeId: name('Entry below which it goes.'),
      afterNodeId: name('Entry after which it goes.'),
    },
    {
      without: {
        id: 'The answer names it.',
        position: 'parentNodeId and afterNodeId say where.',
        referenceNodeId: 'parentNodeId and afterNodeId say where.',
      },
    },
  ),
  write('objects', 'drawing.smartArt.node.delete', 'Delete an entry of a diagram.', node),
  write('objects', 'drawing.smartArt.node.move', 'Move an entry of a diagram.', {
    ...node,
    direction: oneOf('Where to.', 'up', 'down'),
  }),
  write('objects', 'drawing.smartArt.node.promote', 'Raise an entry of a diagram by one level.', node),
  write('objects', 'drawing.smartArt.node.demote', 'Lower an entry of a diagram by one level.', node),
  write('objects', 'drawing.smartArt.layout.change', 'Give a diagram another layout.', {
    ...drawing,
    layout: name('Layout.'),
  }),
]

/**
 * Passed on as it is: nothing here looks into it or expects a certain form. The commands that take
 * it are offered only when resolvesPaths is true.
 */
const path = name('Opaque path of the host’s; never picture bytes.')
/**
 * The name of this field and its anyOf are what withTagSchema in index.ts looks for. There the
 * record gets the host's form of tag, while the shape for true has no properties and stays as it
 * is. Renaming either would leave the plain text field in place.
 */
const contentControl = {
  description: 'Wraps what is inserted in a content control: true, or what it is to say of itself.',
  anyOf: [{ const: true }, record({ id: newId, tag: text('Tag.'), title: text('Title.') })],
}
/**
 * Goes to the commands that fetch content from outside the call, by path or by handle, and keeps
 * them from being batched with others.
 */
const alone = { batchable: false }
/**
 * For the two commands that replace or set a picture by path. picture.insertFromPath has no need
 * of it, because pictureFormat brings altText along.
 */
const altText = text('What it shows.')

/** Content that the host reads, so that no bytes travel in commands. */
export const pathCommands = [
  write(
    'objects',
    'picture.insertFromPath',
    'Insert a picture that the host reads.',
    { at: position(), path },
    { format: pictureFormat },
    alone,
  ),
  write(
    'objects',
    'picture.replaceFromPath',
    'Replace a picture by one that the host reads.',
    { pictureId: name('Picture.'), path },
    { altText },
    alone,
  ),
  write(
    'objects',
    'drawing.smartArt.node.pictureFromPath',
    'Give an entry of a diagram a picture that the host reads.',
    { ...node, path },
    { altText },
    alone,
  ),
  write(
    'text',
    'document.insertFromPath',
    'Insert a Word document that the host reads.',
    { at: position(), path },
    { documentName: name('Its name.'), contentControl },
    alone,
  ),
]

/**
 * A single command, not a list, so index.ts wraps it in one when the host keeps captured content.
 * It is the second half of a pair: content.transfer.capture has to run first and give the handle,
 * which index.ts states as its prerequisite.
 */
export const transferInsertCommand = write(
  'transfer',
  'content.transfer.insert',
  'Insert captured content: pass the handle of content.transfer.capture unchanged.',
  { handle: name('Handle ← content.transfer.capture.'), at: position() },
  { documentName: name('Name of the source.'), contentControl },
  alone,
)
