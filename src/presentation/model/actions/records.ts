/*
 * Builds the records for whole elements and slides. Common members are gathered in base, paint and
 * body, then spread into one record for each element type in ELEMENTS. RECORD_DEFINITIONS joins
 * these under the name Element, the name that `element` refers to, so slides, notes and diagrams
 * can hold lists of elements. Most members written here take plain text and numbers, but fields
 * taken from definitions.ts, such as transition and line, keep their ranges and patterns.
 * slideRecord brings elements, notes, comments, transition and animations together.
 */
import type { CustomGeometryCommand, CustomGeometryPath } from '@/graphics/shapes'
import type {
  DrawingmlDiagramApplication,
  DrawingmlDiagramConnection,
  DrawingmlDiagramData,
  DrawingmlDiagramNode,
  DrawingmlLayoutDefinition,
} from '@/graphics/smartart'
import { map, recordOf, shared } from '@/schema'
import type {
  PptxChartElement,
  PptxConnector,
  PptxConnectorEnd,
  PptxContentPartElement,
  PptxControlElement,
  PptxCustomGeometry,
  PptxDiagramElement,
  PptxElement,
  PptxElementBase,
  PptxImageElement,
  PptxMediaElement,
  PptxObjectElement,
  PptxOutlined,
  PptxPaint,
  PptxPlaceholder,
  PptxShapeElement,
  PptxTableElement,
  PptxTextElement,
} from '../element'
import type { PptxFillPattern, PptxThreeD } from '../paint'
import type { PptxComment, PptxCustomXmlPart, PptxForeignSlide, PptxNotesSlide, PptxTagPart } from '../slide'
import type { PptxTableRow } from '../table'
import type { PptxTextBody } from '../text'
import type { PptxAnimation } from '../timing'
import { chartRecord } from './chart-record'
import {
  animationFields,
  autoFit,
  fill,
  fillImage,
  glow,
  gradient,
  inheriting,
  line,
  locks,
  paragraph,
  pictureEffects,
  rect,
  reflection,
  runStyle,
  shadow,
  tableCell,
  transition,
} from './definitions'
import { either, type Field, flag, list, name, number, oneOf, record, text } from './schema'
import { smartArtAppearance } from './smart-art'

/**
 * Whole records of a deck, as copied elements and slides bring them along. Their members are those of the deck's types;
 * what stands in them may be whatever a file has said.
 */

const texts = map('', text)
/**
 * Says whether a picture or media file is embedded or linked; images, media and the icons of
 * objects share it.
 */
const source = oneOf('embed', 'link')
const side = oneOf('top', 'right', 'bottom', 'left')

/**
 * `-?` turns optional members into required keys, so an object of this type must name a field for
 * every member of T. When the deck's type gains a member, the compiler points here. Exclude drops
 * `undefined`, as a field describes a value that is there.
 */
type Members<T> = { readonly [Name in keyof T]-?: Field<Exclude<T[Name], undefined>> }

/**
 * Unlike the `links` of definitions.ts, these do not take null: a whole record leaves a missing
 * link out, and there is nothing to clear. The hover links stand beside the click links.
 */
const links = {
  hyperlink: text,
  hyperlinkAction: text,
  hyperlinkTooltip: text,
  hoverHyperlink: text,
  hoverHyperlinkAction: text,
  hoverHyperlinkTooltip: text,
}

const bevel = record({}, { width: number, height: number, type: text })

/**
 * The object is checked as a whole against PptxElementBase and then split: id and the four
 * measures become constants of their own, and all the rest goes to `base`. This lets each element
 * require the first five and leave the others optional. A new member lands in `base`, and so in
 * every element type, without further work.
 */
const { id, x, y, width, height, ...base }: Members<PptxElementBase> = {
  id: name,
  x: number,
  y: number,
  width: number,
  height: number,
  ...inheriting,
  ...links,
  shadow,
  innerShadow: shadow,
  glow,
  softEdge: number,
  reflection,
  sourceElementId: text,
  sourcePath: text,
  sourceShapeOwner: text,
  creationId: text,
  diagramShapeId: text,
  name: text,
  title: text,
  description: text,
  decorative: flag,
  rotation: number,
  flipH: flag,
  flipV: flag,
  opacity: number,
  hidden: flag,
  inheritedHidden: flag,
  locks,
  lockKind: oneOf('shape', 'connector', 'picture', 'graphic-frame'),
  placeholder: recordOf<PptxPlaceholder>()(
    '',
    { type: text },
    { idx: number, orient: text, size: text, hasCustomPrompt: flag },
  ),
  sourceTransform: record({}, { inheritedProjection: flag, inherited: flag }),
  tags: texts,
  groupPath: list(text),
  threeD: recordOf<PptxThreeD>()(
    '',
    {},
    {
      camera: text,
      rotateX: number,
      rotateY: number,
      rotateZ: number,
      fieldOfView: number,
      zoom: number,
      lightRig: text,
      lightDirection: text,
      material: text,
      extrusionHeight: number,
      extrusionColor: text,
      contourWidth: number,
      contourColor: text,
      bevelTop: bevel,
      bevelBottom: bevel,
    },
  ),
  userDrawn: flag,
  useBackgroundFill: flag,
}
/**
 * Spread into the required members of every element type, so no element passes without an id, a
 * position and a size.
 */
const frame = { id, x, y, width, height }

/**
 * The word in `type` picks the branch and with it the numbers that are needed: 'quad' wants one
 * control point and an end, 'cubic' two control points and an end, 'close' nothing more. { type:
 * 'line', x: 10, y: 20 } fits the first branch, which 'move' shares. The cast gives the joined
 * branches the type of the geometry module.
 */
const commands = list(
  either(
    record({ type: oneOf('move', 'line'), x: number, y: number }, {}),
    record({ type: oneOf('quad'), x1: number, y1: number, x: number, y: number }, {}),
    record({ type: oneOf('cubic'), x1: number, y1: number, x2: number, y2: number, x: number, y: number }, {}),
    record({ type: oneOf('arc'), rx: number, ry: number, largeArc: flag, sweep: flag, x: number, y: number }, {}),
    record({ type: oneOf('close') }, {}),
  ) as Field<CustomGeometryCommand>,
)

/**
 * Kept apart from paint because images and media have an outline but do not take the other paint
 * members.
 */
const outlined: Members<PptxOutlined> = { border: text, borderWidth: number, line }
/**
 * Name and value go together in each entry. Shape adjustments and text warps both use this list.
 */
const adjustments = list(record({ name, value: number }, {}))
/**
 * A custom geometry must have its size and `commands` even if `paths` is given as well; each path
 * then brings its own commands and may set its fill and stroke. textRect needs all four sides,
 * unlike the rect used for crops.
 */
const shape = {
  shapeType: text,
  shapeAdjustments: adjustments,
  customGeometry: recordOf<PptxCustomGeometry>()(
    '',
    { width: number, height: number, commands },
    {
      paths: list(recordOf<CustomGeometryPath>()('', { commands }, { fill: text, stroke: flag, extrusionOk: flag })),
      pathCount: number,
      textRect: record({ left: number, top: number, right: number, bottom: number }, {}),
    },
  ),
}

/**
 * For text and shape elements. Images spread outlined and shape themselves and add only a text
 * fill. A pattern fill needs all four members, including the `mean` colour beside foreground and
 * background.
 */
const paint: Members<PptxPaint> = {
  ...outlined,
  ...shape,
  fill: text,
  fillGradient: gradient,
  fillImage,
  fillImageCrop: rect,
  fillPattern: recordOf<PptxFillPattern>()('', { preset: text, foreground: text, background: text, mean: text }, {}),
}

/**
 * Split like the base above: paragraphs is taken out so that a text element can require it, while
 * the other body members stay optional. The list has no minimum, so a text element without
 * paragraphs passes. Limits such as 1 to 16 columns, which bodyFields sets for actions, are absent
 * here.
 */
const { paragraphs, ...body }: Members<PptxTextBody> = {
  paragraphs: list(paragraph),
  defaultRunStyle: runStyle,
  padding: rect,
  verticalAlign: oneOf('t', 'ctr', 'mid', 'b'),
  anchorCenter: flag,
  textDirection: text,
  wrap: oneOf('none'),
  horizontalOverflow: text,
  verticalOverflow: text,
  autoFit,
  textRotation: number,
  columns: number,
  columnGap: number,
  rtlColumns: flag,
  upright: flag,
  fromWordArt: flag,
  forceAntiAlias: flag,
  spaceFirstLastParagraph: flag,
  isTextBox: flag,
  textWarp: record({ type: text }, { adjustments }),
}

/**
 * Position is required and the link to an element is not, so an unattached end is valid. It also
 * has a `site` number, which the connectorEnd of definitions.ts lacks.
 */
const connectorEnd = recordOf<PptxConnectorEnd>()(
  '',
  { x: number, y: number },
  { elementId: text, side, connectionIndex: number, site: number },
)

/**
 * Shared by images and media, whose still picture can be cropped in the same way.
 */
const picture = { crop: rect, fillRect: rect, imageEffects: pictureEffects }

/**
 * Every member is optional, the id too, so a reader must not count on any of them. Colours and
 * font names are plain text here.
 */
const diagramNode = recordOf<DrawingmlDiagramNode>()(
  '',
  {},
  {
    id: text,
    type: text,
    text,
    pictureSource: text,
    presentationName: text,
    fontSize: number,
    bold: flag,
    fontFamily: text,
    textColor: text,
    presentationAssociationId: text,
    styleLabel: text,
    styleIndex: number,
    preset: text,
    customScaleX: number,
    customScaleY: number,
    customShiftX: number,
    customShiftY: number,
    customNeighborX: number,
    customNeighborY: number,
    customRotation: number,
    connectionId: text,
    hierarchyBranch: oneOf('std', 'hang', 'l', 'r'),
    fillColor: text,
    lineColor: text,
    lineWidth: number,
    placeholder: flag,
    pictureRelationshipId: text,
    pictureFillRect: rect,
  },
)

/**
 * Only `points`, a list of texts, is required; nodes and connections may be missing. A reader that
 * wants the structure therefore needs a way to work from the texts alone.
 */
const diagram = recordOf<DrawingmlDiagramData>()(
  '',
  { points: list(text) },
  {
    nodes: list(diagramNode),
    connections: list(
      recordOf<DrawingmlDiagramConnection>()(
        '',
        {},
        { id: text, type: text, sourceId: text, targetId: text, sourceOrder: number, targetOrder: number },
      ),
    ),
    direction: text,
    backgroundColor: text,
    application: recordOf<DrawingmlDiagramApplication>()(
      '',
      {},
      {
        owned: flag,
        appearance: smartArtAppearance,
        layoutId: text,
        colorDefinitionId: text,
        quickStyleDefinitionId: text,
      },
    ),
  },
)

/**
 * `applicationOwned` accepts true and nothing else, so a layout that is not owned leaves the
 * member out; false would be refused. The cast on `hint` speaks to the compiler only: when data is
 * checked, any text passes.
 */
const diagramLayout = recordOf<DrawingmlLayoutDefinition>()(
  '',
  {},
  {
    uniqueId: text,
    applicationOwned: { const: true },
    title: text,
    description: text,
    category: text,
    hint: text as Field<NonNullable<DrawingmlLayoutDefinition['hint']>>,
    source: text,
  },
)

/**
 * Refers to its definition by name because elements can contain elements: a diagram lists its
 * drawing as diagramDrawingElements. The name must match the key in RECORD_DEFINITIONS.
 */
export const element = shared<PptxElement>('Element')
const elements = list(element)

/**
 * Spread into objects, controls and content parts, which may each be shown by an icon picture.
 */
const icon = { iconRelId: text, iconPath: text }

/** By their types. */
const ELEMENTS: { readonly [Type in PptxElement['type']]: Field<Extract<PptxElement, { type: Type }>> } = {
  text: recordOf<PptxTextElement>()('', { type: oneOf('text'), ...frame, paragraphs }, { ...base, ...paint, ...body }),
  shape: recordOf<PptxShapeElement>()(
    '',
    { type: oneOf('shape'), ...frame },
    {
      ...base,
      ...paint,
      connector: recordOf<PptxConnector>()(
        '',
        { type: oneOf('straight', 'elbow', 'curved'), start: connectorEnd, end: connectorEnd },
        { preset: text },
      ),
    },
  ),
  image: recordOf<PptxImageElement>()(
    '',
    { type: oneOf('image'), ...frame },
    {
      ...base,
      ...outlined,
      ...shape,
      ...picture,
      fill: text,
      src: text,
      relId: text,
      sourceMode: source,
      linkTarget: text,
      mediaPath: text,
      svgRelId: text,
      svgSourceMode: source,
      svgPath: text,
      imageLayerRelId: text,
      imageLayerSourceMode: source,
      imageLayerPath: text,
      imageLayerRelType: text,
    },
  ),
  media: recordOf<PptxMediaElement>()(
    '',
    { type: oneOf('media'), ...frame, kind: oneOf('audio', 'video') },
    {
      ...base,
      ...outlined,
      ...picture,
      src: text,
      relId: text,
      sourceMode: source,
      fallbackRelId: text,
      fallbackSourceMode: source,
      mediaPath: text,
      mediaType: text,
      posterSrc: text,
      posterRelId: text,
      posterSourcePath: text,
      showControls: flag,
      autoplay: flag,
      loop: flag,
      muted: flag,
      volume: number,
      trimStartMs: number,
      trimEndMs: number,
    },
  ),
  table: recordOf<PptxTableElement>()(
    '',
    {
      type: oneOf('table'),
      ...frame,
      rows: list(recordOf<PptxTableRow>()('', { height: number, cells: list(tableCell) }, {})),
      colWidths: list(number),
    },
    {
      ...base,
      firstRow: flag,
      lastRow: flag,
      firstColumn: flag,
      lastColumn: flag,
      bandedRows: flag,
      bandedColumns: flag,
      rightToLeft: flag,
      tableStyleId: text,
    },
  ),
  chart: recordOf<PptxChartElement>()(
    '',
    { type: oneOf('chart'), ...frame },
    {
      ...base,
      chart: chartRecord,
      chartPath: text,
      relId: text,
      chartLoadError: text,
      chartXml: text,
      posterSrc: text,
      posterRelId: text,
    },
  ),
  diagram: recordOf<PptxDiagramElement>()(
    '',
    { type: oneOf('diagram'), ...frame },
    {
      ...base,
      diagram,
      diagramPath: text,
      diagramXml: text,
      relId: text,
      diagramLoadError: text,
      diagramLayout,
      layoutPath: text,
      layoutRelId: text,
      diagramLayoutLoadError: text,
      quickStylePath: text,
      quickStyleRelId: text,
      colorPath: text,
      colorRelId: text,
      diagramDrawingPath: text,
      diagramDrawingRelId: text,
      diagramDrawingLoadError: text,
      diagramDrawingElements: elements,
      appearance: smartArtAppearance,
    },
  ),
  object: recordOf<PptxObjectElement>()(
    '',
    { type: oneOf('object'), ...frame },
    {
      ...base,
      ...icon,
      relId: text,
      objectPath: text,
      linkTarget: text,
      objectType: text,
      progId: text,
      relType: text,
      targetMode: text,
      iconSourceMode: source,
      iconRelType: text,
      imageWidth: number,
      imageHeight: number,
      isLink: flag,
      showAsIcon: flag,
    },
  ),
  control: recordOf<PptxControlElement>()(
    '',
    { type: oneOf('control'), ...frame },
    {
      ...base,
      ...icon,
      relId: text,
      controlPath: text,
      shapeId: text,
      controlName: text,
      controlType: text,
      relType: text,
    },
  ),
  contentPart: recordOf<PptxContentPartElement>()(
    '',
    { type: oneOf('contentPart'), ...frame },
    { ...base, ...icon, relId: text, contentPath: text, contentType: text, relType: text },
  ),
}

/** What whole records refer to, beside the definitions of all fields. */
export const RECORD_DEFINITIONS = { Element: either(...Object.values(ELEMENTS)) }

/**
 * Slides and notes slides both spread this pair: a background as text and, beside it, the fuller
 * Fill record.
 */
const background = { background: text, backgroundFill: fill }
const headerFooter = record({}, { sldNum: flag, hdr: flag, ftr: flag, dt: flag })

/**
 * The id is required here because animationFields leaves it out, so that animationPatch cannot
 * change it. The ranges of those fields still hold, for example -1000 to 1000 for scaleX.
 */
export const animations = list(recordOf<PptxAnimation>()('', { id }, animationFields))

/**
 * A slide needs only its id and its elements, and the list may be empty. Notes can come as bare
 * paragraphs, as a notes slide with elements of its own, or both. A comment must have an id, a
 * position and a text, while its author and date are optional. Tag and custom XML parts need a
 * relId, but their target may be missing.
 */
export const slideRecord = recordOf<PptxForeignSlide>()(
  '',
  { id, elements },
  {
    ...background,
    sourceId: text,
    path: text,
    copyOf: text,
    name: text,
    creationId: text,
    layoutId: text,
    layoutPath: text,
    layoutName: text,
    layoutType: text,
    masterPath: text,
    hidden: flag,
    loadError: text,
    partMissing: flag,
    notes: list(paragraph),
    notesSlide: recordOf<PptxNotesSlide>()(
      '',
      { elements },
      { ...background, path: text, name: text, masterPath: text, headerFooter },
    ),
    comments: list(
      recordOf<PptxComment>()(
        '',
        { id, x, y, text },
        {
          authorId: text,
          authorName: text,
          initials: text,
          date: text,
          done: flag,
          extensionId: text,
          parentId: text,
          index: number,
        },
      ),
    ),
    inheritedBackground: text,
    inheritedBackgroundFill: fill,
    showMasterShapes: flag,
    showMasterPlaceholderAnimations: flag,
    headerFooter,
    tags: texts,
    tagParts: list(recordOf<PptxTagPart>()('', { relId: text }, { target: text, tags: texts, partMissing: flag })),
    customXml: list(recordOf<PptxCustomXmlPart>()('', { relId: text }, { target: text, targetMode: text })),
    transition,
    animations,
  },
)
