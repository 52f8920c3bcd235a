/*
 * Builds the table of editor actions, in which each key leads to two maps of fields: the members
 * the action must have and those it may have. No edit runs here; `action` merely pairs the two
 * maps. Shared pieces such as slide and element addresses are spread into the maps, so a change to
 * one reaches each action that uses it, and a key written after a spread replaces the same key
 * from it. The constants must stand above EDITOR_ACTIONS, because the object is evaluated once,
 * when the module loads. ATTRIBUTION_FIELDS stays outside the table, so its members are not
 * repeated in the entries.
 */
import { CHART_KINDS, MIXED_CHART_ELEMENTS } from '@/graphics/charts'
import { internal, map, number as numberField } from '@/schema'
import { ANIMATION_PRESETS } from '../animation-effects'
import { SLIDE_LAYOUT_TYPES } from '../format-names'
import { PPTX_SHAPE_NAMES } from '../preset-names'
import {
  anchor,
  animationPatch,
  area,
  bodyFields,
  box,
  cell,
  cellRange,
  chartSeries,
  color,
  connectorEnd,
  customShowId,
  fill,
  glow,
  ids,
  layoutPlaceholder,
  line,
  lineDash,
  lineEndType,
  lineWidth,
  links,
  locks,
  paragraphFields,
  paragraphs,
  paragraphStyle,
  placeholderType,
  point,
  rect,
  reflection,
  runFields,
  runStyle,
  shadow,
  slideOrArea,
  slideShow,
  theme,
  transition,
  view,
} from './definitions'
import {
  angle,
  clearable,
  count,
  type Field,
  type Fields,
  flag,
  index,
  length,
  list,
  milliseconds,
  name,
  nameAmong,
  number,
  oneOf,
  place,
  positive,
  record,
  share,
  text,
  within,
} from './schema'
import { animations, element, slideRecord } from './records'
import { smartArtAppearance, smartArtOperation } from './smart-art'

/** The members that an action must and may have, `type` left out. */
const action = <const R extends Fields, const O extends Fields>(required: R, optional: O) => ({ required, optional })

/**
 * The address of a slide, used whole or spread among further required members: `{ ...slide, index
 * }` in `moveSlide` demands both `slideId` and `index`. Since it goes into the required half, an
 * action that uses it has no fallback to some current slide; the caller must name one. `name` asks
 * for at least one character, so an empty id does not fit. An action that can reach several
 * slides, such as `replaceText` or `restyleDeck`, takes an optional `slideIds` list instead.
 */
const slide = { slideId: name } as const
/**
 * The address of a single element. The slide id is demanded along with the element id, so a caller
 * that knows only the element must first find its slide. Actions whose further members make sense
 * for one target use this, such as text offsets in `insertText`, a series index in
 * `updateChartSeriesFormat` or a new `index` in `reorderElement`. For `placeRelative` it names the
 * element being placed, while `relativeTo` names the other one.
 */
const one = { slideId: name, elementId: name } as const
/**
 * The address of several elements on one slide; a selection that spans two slides needs two
 * actions. A single element still goes in as a list. The other members are given once for the
 * whole list: `nudgeSelection` has one `dx` and one `dy` however many ids there are. Where values
 * differ from element to element, this shape does not serve, which is why `updateElementGeometry`
 * takes a list of records, each with its own `elementId`.
 */
const many = { slideId: name, elementIds: ids } as const
/**
 * The very same object as `one`, under a name that reads better in the table actions: a table is
 * addressed as an element by `elementId`, and a change to `one` changes these too. Cells are then
 * found by position. `rowIndex`, `columnIndex` and `index` start at 0, while `count` starts at 1,
 * so the first row is deleted with `index: 0`, and `count: 0` is refused.
 */
const table = one
/**
 * A list of ids that the caller supplies, each at least one character long. No `minItems` is
 * passed, so an empty list fits: `createSection` accepts `slideIds: []`, and `newElementIds: []`
 * is valid too. The schema cannot tie the length of such a list to the number of things an action
 * creates, so code that reads the new ids has to cope with a list that is shorter or longer than
 * it needs.
 */
const given = list(name)
/** The records were copied in this deck, whose package still holds what they refer to. */
const fromThisDeck = flag
/** Letters that stand on the ground itself turn light or dark where the new one would hide them. */
const keepLegible = flag

/** The format holds slides from 1 to 56 inches. */
const slideLength = within(96, 5376)
/**
 * Goes with the measures and does not replace them: `updateSlideSize` demands `width` and `height`
 * even when `sizeType` is given. For example, `{ width: 960, height: 720, sizeType: 'screen4x3' }`
 * fits, being 10 by 7.5 inches at 96 pixels to the inch, but `{ sizeType: 'screen4x3' }` alone
 * does not. Nothing in the schema compares the name with the two lengths. Built with `nameAmong`,
 * so the value is typed as a plain string while the choice still lists the names.
 */
const slideSizeType = nameAmong(
  'screen4x3',
  'screen16x9',
  'screen16x10',
  'letter',
  'ledger',
  'A3',
  'A4',
  'B4ISO',
  'B5ISO',
  'B4JIS',
  'B5JIS',
  'hagakiCard',
  '35mm',
  'overhead',
  'banner',
  'custom',
)

/**
 * For the axis units of a chart, which are steps in the chart's own values and not pixels. That is
 * why `positive` does not serve here: it stops at 225,000, whereas a major unit of 1,000,000 is
 * quite ordinary for large figures. Zero is refused because steps of zero would never get along
 * the axis; 0.001 fits. The axis ends `min` and `max` use plain `number` instead, since they may
 * be zero or negative.
 */
const aboveZero = numberField('', { exclusiveMinimum: 0 })
/**
 * The pattern wants an opening brace, 36 characters that are hex digits or hyphens, and a closing
 * brace, 38 in all. That is the length of a GUID in its usual form: 32 digits in groups of 8, 4,
 * 4, 4 and 12, plus 4 hyphens. An id without its braces is refused, and either letter case fits.
 * The pattern looks at the form alone, so a value that fits may still name a style that the deck
 * does not have.
 */
const tableStyleId: Field<string> = {
  type: 'string',
  title: 'the id of a table style, in braces',
  pattern: '^\\{[\\dA-Fa-f-]{36}\\}$',
}
/**
 * Shared by `addShape` and `updateShapeType`, so a shape that can be added can also be chosen as
 * the new type of an existing one. Both require it, and neither wraps it in `clearable`, so `null`
 * is no way to take a shape's type away. The choices are spread from the imported list when the
 * module loads; a name added there reaches both actions without an edit here.
 */
const shapeType = oneOf(...PPTX_SHAPE_NAMES)
/** A kind of chart by its own name, or by that of its element in the file. */
const chartType = oneOf(
  ...new Set(CHART_KINDS.flatMap(({ settings, name: kind, element }) => (settings ? [kind, element] : []))),
)
/**
 * Used for `marker` in `updateChartSeriesFormat`, where two values are easily confused. `marker: {
 * symbol: 'none' }` picks one of the symbols in this list, whereas `marker: null` clears the
 * setting as a whole. The symbol is optional there, so `{ size: 7 }` alone fits as well. The size
 * beside it runs from 2 to 72, both ends included: 2 fits and 1 does not.
 */
const markerSymbol = oneOf(
  'none',
  'auto',
  'circle',
  'dash',
  'diamond',
  'dot',
  'plus',
  'square',
  'star',
  'triangle',
  'x',
)
/**
 * Each member is optional, so a caller can send `{ showValue: true }` without stating the other
 * flags, and even `{}` fits. In `updateChartFormat` the record is wrapped in `clearable`, which
 * gives three distinct cases to keep apart: the member left out, `null` to clear, and a record
 * with settings. The place of the labels is not in here but in `dataLabelPosition` next to it.
 * `numberFormat` also exists on the chart action and on its `axis`, so mind which of the three is
 * meant.
 */
const dataLabels = record(
  {},
  {
    showLegendKey: flag,
    showValue: flag,
    showCategoryName: flag,
    showSeriesName: flag,
    showPercent: flag,
    showBubbleSize: flag,
    numberFormat: name,
  },
)

/** All edits, in the order of the catalog. */
export const EDITOR_ACTIONS = {
  createSlide: action({}, { id: name, index, name: text, layoutId: name, newElementIds: given }),
  applySlideLayout: action({ ...slide, layout: name }, { newElementIds: given }),
  applyDeckLayout: action({ ...slide, layoutId: name }, { reconcile: flag, newElementIds: given }),
  duplicateSlideLayout: action({ layoutId: name }, { name: text }),
  duplicateSlideMaster: action({ masterId: name }, {}),
  updateSlideLayout: action(
    { layoutId: name },
    {
      name: text,
      layoutType: nameAmong(...SLIDE_LAYOUT_TYPES),
      background: clearable(color),
      placeholders: list(layoutPlaceholder),
      keepLegible,
    },
  ),
  updateSlideMaster: action({ masterId: name, name: text }, {}),
  fillPlaceholder: action(slide, {
    phType: placeholderType,
    idx: index,
    elementId: name,
    text,
    paragraphs,
    newElementIds: given,
  }),
  setSlideFooter: action(slide, {
    footerText: clearable(text),
    showDateTime: flag,
    dateTimeText: text,
    dateTimeType: name,
    showSlideNumber: flag,
    newElementIds: given,
  }),
  duplicateSlide: action(slide, {
    id: name,
    index,
    name: text,
    newElementIds: given,
    newGroupIds: given,
    newCommentIds: given,
  }),
  pasteSlides: action(
    { slides: list(slideRecord, { minItems: 1 }) },
    {
      index,
      fromThisDeck,
      newSlideIds: given,
      newElementIds: given,
      newGroupIds: given,
      newCommentIds: given,
      keepLegible,
    },
  ),
  deleteSlide: action(slide, {}),
  moveSlide: action({ ...slide, index }, {}),
  updateSlideSize: action(
    { width: slideLength, height: slideLength },
    { sizeType: slideSizeType, contentMode: oneOf('ensureFit', 'maximize', 'none') },
  ),
  updateDocumentProperties: action(
    {},
    {
      title: clearable(text),
      subject: clearable(text),
      creator: clearable(text),
      keywords: clearable(text),
      category: clearable(text),
      description: clearable(text),
    },
  ),
  updatePresentationView: action({ view }, {}),
  updateSlideShow: action(
    {},
    {
      settings: slideShow,
      customShows: list(record({ name: text, slideIds: given }, { id: customShowId, slideRelIds: internal(given) })),
    },
  ),

  addTextBox: action(slide, { id: name, text, fontFamily: name, fontSize: within(1, 4000), color, ...box }),
  addShape: action(
    { ...slide, shapeType },
    { id: name, fill: color, border: color, borderWidth: lineWidth, text, ...box },
  ),
  addImage: action(slide, {
    id: name,
    sourcePath: name,
    src: name,
    sourceMode: oneOf('embed', 'link'),
    name: text,
    description: text,
    placeholderId: name,
    ...box,
  }),
  addMedia: action(
    { ...slide, kind: oneOf('audio', 'video'), src: name },
    { id: name, mediaType: name, posterSrc: name, name: text, placeholderId: name, ...box },
  ),
  addLine: action(
    { ...slide, x1: place, y1: place, x2: place, y2: place },
    {
      id: name,
      color,
      width: lineWidth,
      connectorType: oneOf('straight', 'elbow', 'curved'),
      startAnchor: anchor,
      endAnchor: anchor,
    },
  ),
  updateConnector: action(one, {
    start: connectorEnd,
    end: connectorEnd,
    connectorType: oneOf('straight', 'elbow', 'curved'),
  }),
  addTable: action(slide, {
    id: name,
    values: list(list(text), { minItems: 1 }),
    cells: list(list(cell), { minItems: 1 }),
    placeholderId: name,
    ...box,
  }),
  addChart: action(
    { ...slide, categories: list(text), series: list(chartSeries, { minItems: 1 }) },
    { id: name, title: text, chartType, placeholderId: name, ...box },
  ),
  addSmartArt: action(
    { ...slide, layout: name },
    {
      id: name,
      appearance: smartArtAppearance,
      items: list(
        record({ text }, { id: name, parentId: name, picture: internal(record({ source: name }, { altText: text })) }),
      ),
      placeholderId: name,
      ...box,
    },
  ),
  updateSmartArt: action({ ...one, operation: smartArtOperation }, {}),

  // Paragraphs that have all of their looks take none from the old text.
  rewriteSlideText: action(one, { text, paragraphs, caret: index, hasLooks: internal(flag) }),
  updateTextStyle: action(many, runFields),
  updateParagraphStyle: action(many, { ...paragraphFields, ranges: list(record({ paragraphIndex: index }, {})) }),
  updateTextBoxFormat: action(many, bodyFields),
  updateTextRangeStyle: action(
    {
      ...one,
      ranges: list(record({ paragraphIndex: index, startOffset: index, endOffset: index }, {}), { minItems: 1 }),
    },
    runFields,
  ),
  insertText: action({ ...one, paragraphIndex: index, offset: index, text }, {}),
  deleteText: action(
    {
      ...one,
      ranges: list(record({ paragraphIndex: index, startOffset: index, endOffset: index }, {}), { minItems: 1 }),
    },
    {},
  ),
  replaceText: action(
    { query: name, replacement: text },
    { matchCase: flag, regex: flag, slideIds: given, elementIds: given },
  ),

  applyElementFormat: action(
    { ...slide, targetElementIds: ids },
    { sourceElementId: name, sourceElement: internal(element) },
  ),
  updateElementStyle: action(many, {
    fill: clearable(color),
    border: clearable(color),
    borderWidth: clearable(lineWidth),
    lineDash: clearable(lineDash),
    lineHeadEnd: clearable(lineEndType),
    lineTailEnd: clearable(lineEndType),
    opacity: clearable(share),
    keepLegible,
  }),
  updateElementFill: action({ ...many, fill }, { keepLegible }),
  updateElementEffects: action(many, {
    shadow: clearable(shadow),
    innerShadow: clearable(shadow),
    glow: clearable(glow),
    softEdge: clearable(length),
    reflection: clearable(reflection),
  }),
  updateElementLine: action({ ...many, line }, {}),
  updateShapeType: action({ ...many, shapeType }, {}),
  updateElementMetadata: action(many, {
    name: clearable(text),
    title: clearable(text),
    description: clearable(text),
    decorative: clearable(flag),
  }),
  updateElementLocks: action({ ...many, locks: clearable(locks) }, {}),
  updateElementVisibility: action({ ...many, hidden: flag }, {}),

  updateTableCell: action({ ...table, rowIndex: index, columnIndex: index, text }, { caret: index }),
  resizeTable: action(table, { rows: count, columns: count }),
  mergeTableCells: action({ ...table, range: cellRange }, {}),
  unmergeTableCells: action({ ...table, range: cellRange }, {}),
  pasteTableCells: action(
    { ...table, rowIndex: index, columnIndex: index },
    { cells: list(list(cell)), values: list(list(text)) },
  ),
  updateTableCellStyle: action(table, {
    range: cellRange,
    ranges: list(record({ paragraphIndex: index, startOffset: index, endOffset: index }, {}), { minItems: 1 }),
    textStyle: runStyle,
    paragraphStyle,
    fill: clearable(color),
    keepLegible,
    verticalAlign: clearable(oneOf('t', 'ctr', 'mid', 'b')),
    padding: clearable(rect),
    border: color,
    borderWidth: lineWidth,
    borderDash: lineDash,
    borderTarget: oneOf(
      'all',
      'outside',
      'inside',
      'inside-horizontal',
      'inside-vertical',
      'top',
      'right',
      'bottom',
      'left',
      'none',
    ),
    clearBorder: flag,
  }),
  insertTableRows: action({ ...table, index }, { count }),
  insertTableColumns: action({ ...table, index }, { count }),
  deleteTableRows: action({ ...table, index }, { count }),
  deleteTableColumns: action({ ...table, index }, { count }),
  updateTableLayout: action(table, {
    colWidths: list(positive, { minItems: 1 }),
    rowHeights: list(positive, { minItems: 1 }),
    cellPadding: rect,
  }),
  updateTableStyle: action(table, {
    firstRow: flag,
    lastRow: flag,
    firstColumn: flag,
    lastColumn: flag,
    bandedRows: flag,
    bandedColumns: flag,
    rightToLeft: flag,
    tableStyleId,
  }),

  replaceChartData: action(
    { ...one, series: list(chartSeries, { minItems: 1 }) },
    { title: text, categories: list(text) },
  ),
  updateChartFormat: action(one, {
    chartType,
    grouping: nameAmong('standard', 'clustered', 'stacked', 'percentStacked'),
    barDirection: oneOf('bar', 'col'),
    title: clearable(text),
    legendPosition: clearable(oneOf('b', 't', 'l', 'r', 'tr')),
    dataLabels: clearable(dataLabels),
    dataLabelPosition: clearable(nameAmong('bestFit', 'b', 'ctr', 'inBase', 'inEnd', 'l', 'outEnd', 'r', 't')),
    majorGridlines: flag,
    minorGridlines: flag,
    varyColors: flag,
    numberFormat: name,
    axis: record(
      { which: oneOf('value', 'secondaryValue', 'category', 'date') },
      {
        title: clearable(text),
        min: clearable(number),
        max: clearable(number),
        majorUnit: clearable(aboveZero),
        minorUnit: clearable(aboveZero),
        logBase: clearable(within(2, 1000)),
        visible: flag,
        majorGridlines: flag,
        minorGridlines: flag,
        numberFormat: name,
      },
    ),
  }),
  updateChartSeriesFormat: action(
    { ...one, seriesIndex: index },
    {
      pointIndex: index,
      chartType: oneOf(...MIXED_CHART_ELEMENTS),
      secondaryAxis: flag,
      fill: clearable(color),
      line: clearable(record({}, { color, width: lineWidth, dash: lineDash })),
      marker: clearable(record({}, { symbol: markerSymbol, size: within(2, 72), color, lineColor: color })),
    },
  ),

  replaceImage: action(one, {
    relId: name,
    sourcePath: name,
    src: name,
    sourceMode: oneOf('embed', 'link'),
  }),
  replacePictureMedia: action({ ...one, mediaPath: name, src: name }, {}),
  updateImageCrop: action(one, {
    crop: clearable(rect),
    fillRect: clearable(rect),
    mode: oneOf('reset', 'fill', 'fit', 'stretch'),
    imageWidth: positive,
    imageHeight: positive,
  }),
  updateMediaPlayback: action(one, {
    volume: share,
    trimStartMs: clearable(milliseconds),
    trimEndMs: clearable(milliseconds),
    autoplay: flag,
    loop: flag,
    muted: flag,
    showControls: flag,
  }),
  updateElementHyperlink: action(many, links),

  restyleDeck: action(
    {},
    {
      theme,
      slideIds: given,
      background: color,
      fill: color,
      color,
      fontFamily: name,
      keepLegible,
    },
  ),

  duplicateElements: action(many, { offsetX: place, offsetY: place, newElementIds: given, newGroupIds: given }),
  pasteElements: action(
    { ...slide, elements: list(element, { minItems: 1 }) },
    {
      offsetX: place,
      offsetY: place,
      animations,
      fromThisDeck,
      newElementIds: given,
      newGroupIds: given,
      keepLegible,
    },
  ),
  reorderElement: action({ ...one, index }, {}),
  groupElements: action(many, { id: name }),
  ungroupElements: action(many, { newGroupIds: given }),
  deleteSelection: action(many, {}),
  nudgeSelection: action({ ...many, dx: place, dy: place }, {}),
  transformSelection: action({ ...many, scaleX: positive, scaleY: positive }, { origin: point }),
  updateElementGeometry: action(
    {
      ...slide,
      elements: list(
        record({ elementId: name }, { x: place, y: place, width: length, height: length, rotation: angle }),
        { minItems: 1 },
      ),
    },
    {},
  ),
  matchElementSize: action({ ...many, mode: oneOf('width', 'height', 'both') }, { referenceElementId: name }),
  rotateSelection: action({ ...many, delta: angle }, {}),
  arrangeElements: action({ ...many, mode: oneOf('bringToFront', 'bringForward', 'sendBackward', 'sendToBack') }, {}),
  alignElements: action(
    {
      ...many,
      mode: oneOf('left', 'center', 'right', 'top', 'middle', 'bottom', 'distributeHorizontal', 'distributeVertical'),
    },
    { relativeTo: oneOf('slide', 'selection') },
  ),
  distributeInGrid: action(many, { columns: count, area }),
  stackElements: action({ ...many, direction: oneOf('horizontal', 'vertical') }, { area }),
  placeRelative: action({ ...one, relativeTo: name, edge: oneOf('right', 'left', 'bottom', 'top') }, {}),
  fitElementToArea: action(many, { area: slideOrArea, mode: oneOf('contain') }),
  applySlideMargins: action(slide, {}),
  autoFitTextToBox: action(many, {}),
  autoFitBoxToText: action(many, {}),

  updateSlideBackground: action({ ...slide, background: clearable(color) }, { keepLegible }),
  updateSlideBackgroundFill: action({ ...slide, fill: clearable(fill) }, { keepLegible }),
  updateSlideMetadata: action(slide, {
    name: clearable(text),
    showMasterShapes: flag,
    tags: clearable(map('', text)),
  }),
  updateSlideTransition: action({ ...slide, transition: clearable(transition) }, {}),
  addElementAnimation: action(
    {
      ...many,
      preset: oneOf(...ANIMATION_PRESETS),
    },
    { start: oneOf('onClick', 'withPrevious', 'afterPrevious'), durationMs: milliseconds },
  ),
  updateSlideAnimation: action({ ...slide, animationId: name, patch: animationPatch }, { index }),
  removeElementAnimations: action({ ...slide, animationIds: ids }, {}),
  updateSlideVisibility: action({ ...slide, hidden: flag }, {}),
  updateSpeakerNotes: action({ ...slide, text }, {}),

  addSlideComment: action(
    { ...slide, text },
    {
      id: name,
      x: place,
      y: place,
      authorId: name,
      authorName: text,
      initials: text,
      date: text,
      parentId: name,
    },
  ),
  updateSlideComment: action(
    { ...slide, commentId: name, patch: record({}, { text, done: flag, x: place, y: place }) },
    {},
  ),
  removeSlideComment: action({ ...slide, commentId: name }, {}),

  createSection: action({ name: text, slideIds: given }, { id: name, index }),
  renameSection: action({ sectionId: name, name: text }, {}),
  deleteSection: action({ sectionId: name }, { deleteSlides: flag }),
  moveSection: action({ sectionId: name, index }, {}),
  moveSectionSlides: action({ sectionId: name, slideIds: ids }, { index }),
} as const

/** Members that every action may carry. */
export const ATTRIBUTION_FIELDS = { actorId: text, timestamp: number } as const
