import { ANIMATION_PRESETS } from '../animation-effects'
import type { SmartArtOperation } from '@/graphics/smartart'
import type { PptxCustomShow, PptxSlideShow, PptxView } from '../deck'
import type { PptxElement, PptxLockName } from '../element'
import type { PptxTableCell } from '../table'
import type { PptxTheme } from '../theme'
import type { PptxAnimation, PptxTransition } from '../timing'
import type { PptxLayoutPlaceholder, PptxSlide } from '../slide'
import type { PptxPatch } from '../transaction'
import {
  anchor,
  area,
  bodyFields,
  box,
  cellRange,
  chartSeries,
  color,
  connectorEnd,
  fill,
  glow,
  ids,
  line,
  links,
  paragraphFields,
  paragraphs,
  paragraphStyle,
  point,
  rect,
  reflection,
  runFields,
  runStyle,
  shadow,
  slideOrArea,
} from './definitions'
import {
  anyRecord,
  clearable,
  count,
  field,
  type Fields,
  flag,
  index,
  length,
  list,
  name,
  number,
  oneOf,
  positive,
  record,
  share,
  text,
} from './schema'

/** The members that an action must and may have, `type` left out. */
const action = <const R extends Fields, const O extends Fields>(required: R, optional: O) => ({ required, optional })

const slide = { slideId: name } as const
const one = { slideId: name, elementId: name } as const
const many = { slideId: name, elementIds: ids } as const
const table = one
const given = list(name)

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
      layoutType: name,
      background: clearable(color),
      placeholders: list(anyRecord<Partial<PptxLayoutPlaceholder> & Pick<PptxLayoutPlaceholder, 'phType'>>()),
    },
  ),
  updateSlideMaster: action({ masterId: name, name: text }, {}),
  fillPlaceholder: action(slide, {
    phType: name,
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
    { slides: list(anyRecord<PptxSlide>(), { minItems: 1 }) },
    { index, newSlideIds: given, newElementIds: given, newGroupIds: given, newCommentIds: given },
  ),
  deleteSlide: action(slide, {}),
  moveSlide: action({ ...slide, index }, {}),
  updateSlideSize: action(
    { width: positive, height: positive },
    { sizeType: name, contentMode: oneOf('ensureFit', 'maximize', 'none') },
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
  updatePresentationView: action({ view: anyRecord<PptxPatch<PptxView>>() }, {}),
  updateSlideShow: action(
    {},
    {
      settings: anyRecord<PptxSlideShow>(),
      customShows: list(anyRecord<Partial<PptxCustomShow> & Pick<PptxCustomShow, 'name' | 'slideIds'>>()),
    },
  ),

  addTextBox: action(slide, { id: name, text, fontFamily: name, fontSize: positive, color, ...box }),
  addShape: action(
    { ...slide, shapeType: name },
    { id: name, fill: color, border: color, borderWidth: length, text, ...box },
  ),
  addImage: action(slide, {
    id: name,
    sourcePath: name,
    src: name,
    sourceMode: oneOf('embed', 'link'),
    name: text,
    description: text,
    ...box,
  }),
  addMedia: action(
    { ...slide, kind: oneOf('audio', 'video'), src: name },
    { id: name, mediaType: name, posterSrc: name, name: text, ...box },
  ),
  addLine: action(
    { ...slide, x1: number, y1: number, x2: number, y2: number },
    {
      id: name,
      color,
      width: length,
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
    cells: list(list(anyRecord<Partial<PptxTableCell>>()), { minItems: 1 }),
    ...box,
  }),
  addChart: action(
    { ...slide, categories: list(text), series: list(chartSeries, { minItems: 1 }) },
    { id: name, title: text, chartType: name, ...box },
  ),
  addSmartArt: action(
    { ...slide, layout: name },
    {
      id: name,
      appearance: anyRecord<Readonly<Record<string, unknown>>>(),
      items: list(record({ text }, { id: name, parentId: name, picture: record({ source: name }, { altText: text }) })),
      ...box,
    },
  ),
  updateSmartArt: action({ ...one, operation: anyRecord<SmartArtOperation>() }, {}),

  rewriteSlideText: action(one, { text, paragraphs }),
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
    { sourceElementId: name, sourceElement: anyRecord<PptxElement>() },
  ),
  updateElementStyle: action(many, {
    fill: clearable(color),
    border: clearable(color),
    borderWidth: clearable(length),
    lineDash: clearable(name),
    lineHeadEnd: clearable(name),
    lineTailEnd: clearable(name),
    opacity: clearable(share),
  }),
  updateElementFill: action({ ...many, fill }, {}),
  updateElementEffects: action(many, {
    shadow: clearable(shadow),
    innerShadow: clearable(shadow),
    glow: clearable(glow),
    softEdge: clearable(length),
    reflection: clearable(reflection),
  }),
  updateElementLine: action({ ...many, line }, {}),
  updateShapeType: action({ ...many, shapeType: name }, {}),
  updateElementMetadata: action(many, {
    name: clearable(text),
    title: clearable(text),
    description: clearable(text),
    decorative: clearable(flag),
  }),
  updateElementLocks: action(
    { ...many, locks: clearable(anyRecord<Readonly<Partial<Record<PptxLockName, boolean>>>>()) },
    {},
  ),
  updateElementVisibility: action({ ...many, hidden: flag }, {}),

  updateTableCell: action({ ...table, rowIndex: index, columnIndex: index, text }, {}),
  resizeTable: action(table, { rows: count, columns: count }),
  mergeTableCells: action({ ...table, range: cellRange }, {}),
  unmergeTableCells: action({ ...table, range: cellRange }, {}),
  pasteTableCells: action(
    { ...table, rowIndex: index, columnIndex: index },
    { cells: list(list(anyRecord<Partial<PptxTableCell>>())), values: list(list(text)) },
  ),
  updateTableCellStyle: action(table, {
    range: cellRange,
    ranges: list(record({ paragraphIndex: index, startOffset: index, endOffset: index }, {}), { minItems: 1 }),
    textStyle: runStyle,
    paragraphStyle,
    fill: clearable(color),
    verticalAlign: clearable(oneOf('t', 'ctr', 'mid', 'b')),
    padding: clearable(rect),
    border: color,
    borderWidth: length,
    borderDash: name,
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
    tableStyleId: name,
  }),

  replaceChartData: action(
    { ...one, series: list(chartSeries, { minItems: 1 }) },
    { title: text, categories: list(text) },
  ),
  updateChartFormat: action(one, {
    chartType: name,
    grouping: name,
    barDirection: oneOf('bar', 'col'),
    title: clearable(text),
    legendPosition: clearable(oneOf('b', 't', 'l', 'r', 'tr')),
    dataLabels: clearable(anyRecord<Readonly<Record<string, unknown>>>()),
    dataLabelPosition: clearable(name),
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
        majorUnit: clearable(positive),
        minorUnit: clearable(positive),
        logBase: clearable(number),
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
      chartType: oneOf('barChart', 'lineChart'),
      secondaryAxis: flag,
      fill: clearable(color),
      line: clearable(record({}, { color, width: length, dash: name })),
      marker: clearable(record({}, { symbol: name, size: positive, color, lineColor: color })),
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
    trimStartMs: clearable(length),
    trimEndMs: clearable(length),
    autoplay: flag,
    loop: flag,
    muted: flag,
    showControls: flag,
  }),
  updateElementHyperlink: action(many, links),

  restyleDeck: action(
    {},
    {
      theme: anyRecord<PptxTheme>(),
      slideIds: given,
      background: color,
      fill: color,
      color,
      fontFamily: name,
    },
  ),

  duplicateElements: action(many, { offsetX: number, offsetY: number, newElementIds: given, newGroupIds: given }),
  pasteElements: action(
    { ...slide, elements: list(anyRecord<PptxElement>(), { minItems: 1 }) },
    { offsetX: number, offsetY: number, newElementIds: given, newGroupIds: given },
  ),
  reorderElement: action({ ...one, index }, {}),
  groupElements: action(many, { id: name }),
  ungroupElements: action(many, { newGroupIds: given }),
  deleteSelection: action(many, {}),
  nudgeSelection: action({ ...many, dx: number, dy: number }, {}),
  transformSelection: action({ ...many, scaleX: positive, scaleY: positive }, { origin: point }),
  updateElementGeometry: action(
    {
      ...slide,
      elements: list(
        record({ elementId: name }, { x: number, y: number, width: length, height: length, rotation: number }),
        { minItems: 1 },
      ),
    },
    {},
  ),
  matchElementSize: action({ ...many, mode: oneOf('width', 'height', 'both') }, { referenceElementId: name }),
  rotateSelection: action({ ...many, delta: number }, {}),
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
  fitElementToArea: action(one, { area: slideOrArea, mode: oneOf('contain') }),
  applySlideMargins: action(slide, {}),
  autoFitTextToBox: action(many, {}),
  autoFitBoxToText: action(many, {}),

  updateSlideBackground: action({ ...slide, background: clearable(color) }, {}),
  updateSlideBackgroundFill: action({ ...slide, fill: clearable(fill) }, {}),
  updateSlideMetadata: action(slide, {
    name: clearable(text),
    showMasterShapes: flag,
    tags: clearable(anyRecord<Readonly<Record<string, string>>>()),
  }),
  updateSlideTransition: action({ ...slide, transition: clearable(anyRecord<PptxTransition>()) }, {}),
  addElementAnimation: action(
    {
      ...many,
      preset: oneOf(...ANIMATION_PRESETS),
    },
    { start: oneOf('onClick', 'withPrevious', 'afterPrevious'), durationMs: length },
  ),
  updateSlideAnimation: action(
    { ...slide, animationId: name, patch: anyRecord<PptxPatch<PptxAnimation>>() },
    { index },
  ),
  removeElementAnimations: action({ ...slide, animationIds: ids }, {}),
  updateSlideVisibility: action({ ...slide, hidden: flag }, {}),
  updateSpeakerNotes: action({ ...slide, text }, {}),

  addSlideComment: action(
    { ...slide, text },
    {
      id: name,
      x: number,
      y: number,
      authorId: name,
      authorName: text,
      initials: text,
      date: text,
      parentId: name,
    },
  ),
  updateSlideComment: action(
    { ...slide, commentId: name, patch: record({}, { text, done: flag, x: number, y: number }) },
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
export const ATTRIBUTION_FIELDS = { actorId: text, timestamp: field<number>({ type: 'number' }) } as const
