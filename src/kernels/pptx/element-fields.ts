import type { PptxElement } from '@/presentation/model'

type FieldOf<One> = One extends PptxElement ? keyof One : never
/** The name of a field of any kind of element. */
export type PptxElementField = FieldOf<PptxElement>

/**
 * Every field of elements, with what reads and writes it. One without a place here doesn't compile, and
 * `element-fields.test.ts` asks for an example of each that is written, so that none is lost on saving.
 */
const FIELDS = {
  // `read/facts.ts` and `write/facts.ts`
  name: 'facts',
  title: 'facts',
  description: 'facts',
  decorative: 'facts',
  hidden: 'facts',
  locks: 'facts',
  hyperlink: 'links',
  hyperlinkAction: 'links',
  hyperlinkTooltip: 'links',
  hoverHyperlink: 'links',
  hoverHyperlinkAction: 'links',
  hoverHyperlinkTooltip: 'links',
  placeholder: 'placeholder',

  // `drawing/box.ts`
  x: 'box',
  y: 'box',
  width: 'box',
  height: 'box',
  rotation: 'box',
  flipH: 'box',
  flipV: 'box',

  // `read/look.ts` and `write/look.ts`: a group is written anew when one of its fields changed.
  shapeType: 'outline',
  shapeAdjustments: 'outline',
  customGeometry: 'outline',
  fill: 'fill',
  fillGradient: 'fill',
  fillImage: 'fill',
  fillPattern: 'fill',
  useBackgroundFill: 'background',
  line: 'line',
  shadow: 'effects',
  innerShadow: 'effects',
  glow: 'effects',
  softEdge: 'effects',
  reflection: 'effects',
  threeD: 'depth',
  connector: 'connector',

  // `text/body.ts` and `write/text-body.ts`
  padding: 'textFrame',
  verticalAlign: 'textFrame',
  anchorCenter: 'textFrame',
  textDirection: 'textFrame',
  wrap: 'textFrame',
  horizontalOverflow: 'textFrame',
  verticalOverflow: 'textFrame',
  autoFit: 'textFrame',
  textRotation: 'textFrame',
  columns: 'textFrame',
  columnGap: 'textFrame',
  rtlColumns: 'textFrame',
  upright: 'textFrame',
  fromWordArt: 'textFrame',
  forceAntiAlias: 'textFrame',
  spaceFirstLastParagraph: 'textFrame',
  textWarp: 'textFrame',
  paragraphs: 'text',
  defaultRunStyle: 'text',

  // `read/picture.ts` and `write/picture.ts`; `write/timing.ts` how a film plays
  crop: 'picture',
  fillRect: 'picture',
  imageEffects: 'picture',
  showControls: 'media',
  trimStartMs: 'media',
  trimEndMs: 'media',
  loop: 'playback',
  muted: 'playback',
  volume: 'playback',

  // `read/table.ts` and `write/table.ts`
  rows: 'table',
  colWidths: 'table',
  tableStyleId: 'table',
  firstRow: 'table',
  lastRow: 'table',
  firstColumn: 'table',
  lastColumn: 'table',
  bandedRows: 'table',
  bandedColumns: 'table',
  rightToLeft: 'table',

  // Charts and diagrams are parts of their own, which are written whole.
  chart: 'part',
  chartXml: 'part',
  diagram: 'part',
  diagramXml: 'part',
  diagramLayout: 'part',
  diagramDrawingElements: 'part',
  appearance: 'part',

  // Said elsewhere: colours take over the opacity, a line has its colour and width, an animation starts a film.
  opacity: 'derived',
  border: 'derived',
  borderWidth: 'derived',
  fillImageCrop: 'derived',
  autoplay: 'derived',
  own: 'derived',
  themeRefs: 'derived',
  tags: 'derived',
  inheritedHidden: 'derived',
  sourceTransform: 'derived',
  groupPath: 'derived',

  // What the element is, and where its content lies in the file.
  id: 'source',
  type: 'source',
  kind: 'source',
  isTextBox: 'source',
  userDrawn: 'source',
  lockKind: 'source',
  creationId: 'source',
  diagramShapeId: 'source',
  sourceElementId: 'source',
  sourcePath: 'source',
  sourceShapeOwner: 'source',
  relId: 'source',
  relType: 'source',
  src: 'source',
  sourceMode: 'source',
  linkTarget: 'source',
  mediaPath: 'source',
  mediaType: 'source',
  fallbackRelId: 'source',
  fallbackSourceMode: 'source',
  posterSrc: 'source',
  posterRelId: 'source',
  posterSourcePath: 'source',
  svgRelId: 'source',
  svgSourceMode: 'source',
  svgPath: 'source',
  imageLayerRelId: 'source',
  imageLayerSourceMode: 'source',
  imageLayerPath: 'source',
  imageLayerRelType: 'source',
  chartPath: 'source',
  chartLoadError: 'source',
  diagramPath: 'source',
  diagramLoadError: 'source',
  layoutPath: 'source',
  layoutRelId: 'source',
  diagramLayoutLoadError: 'source',
  quickStylePath: 'source',
  quickStyleRelId: 'source',
  colorPath: 'source',
  colorRelId: 'source',
  diagramDrawingPath: 'source',
  diagramDrawingRelId: 'source',
  diagramDrawingLoadError: 'source',
  // Objects, controls and ink stay as they came.
  objectPath: 'source',
  objectType: 'source',
  progId: 'source',
  targetMode: 'source',
  iconRelId: 'source',
  iconPath: 'source',
  iconSourceMode: 'source',
  iconRelType: 'source',
  imageWidth: 'source',
  imageHeight: 'source',
  isLink: 'source',
  showAsIcon: 'source',
  controlPath: 'source',
  shapeId: 'source',
  controlName: 'source',
  controlType: 'source',
  contentPath: 'source',
  contentType: 'source',
} as const satisfies Readonly<Record<PptxElementField, string>>

type Fields = typeof FIELDS
type Group = Fields[keyof Fields]

export type FieldWrittenWith<Written extends Group> = {
  [Field in keyof Fields]: Fields[Field] extends Written ? Field : never
}[keyof Fields]

/** Fields that are written when an element changes. */
export type WrittenField = FieldWrittenWith<Exclude<Group, 'source' | 'derived' | 'part'>>

export const fieldsWrittenWith = <Written extends Group>(group: Written) =>
  Object.entries(FIELDS).flatMap(([field, written]) =>
    written === group ? [field] : [],
  ) as FieldWrittenWith<Written>[]
