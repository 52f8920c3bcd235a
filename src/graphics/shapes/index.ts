export {
  type AlignmentMode,
  type Box,
  type HandleDirection,
  alignElements,
  commonLength,
  elementBounds,
  resizeKeepingAspect,
  rotateElements,
  rotatePoint,
  scaleElements,
  scaleWithText,
  selectionBounds,
  translateElements,
  withoutHeldLines,
} from './arrangement'
export { arrowheadNames, arrowheadPath } from './arrowheads'
export { type ConnectableShape, connectionSites, nearestSite, SIDE_MIDDLES } from './connection-sites'
export {
  connectorPath,
  connectorRoutePoints,
  curveBends,
  moveElbowSegment,
  roundedPolylinePath,
  routeConnectorEndpoints,
  snapElbowSegment,
} from './connectors'
export {
  canvasGeometryOf,
  customGeometryOf,
  type CustomGeometryCommand,
  type CustomGeometryPath,
  type DrawingmlCustomGeometry,
  drawingmlCustomGeometrySvgPath,
  drawingmlCustomGeometryXml,
  parseDrawingmlCustomGeometry,
} from './custom-geometry'
export { cutOutline } from './cut-outline'
export { cutPath } from './cut-path'
export { detour, type LeavingEnd, runsThrough } from './detour'
export type * from './drawing-element'
export { isEmptyFrame, LINE_DASHES } from './drawing-element'
export { groupRunsIntoParagraphs, replaceRunsText, type RunParagraph, runsText } from './run-text'
export {
  arcBetweenPoints,
  boxGuides,
  evaluateGuides,
  FULL_TURN,
  type Guide,
  guideValue,
  type GuideValues,
} from './guides'
export { inReadingOrder } from './reading-order'
export { mirroredGeometry, mirroredPlace, type Mirroring } from './mirrored'
export {
  circleArc,
  formatPathData,
  IDENTITY,
  type Matrix,
  multiply,
  parsePathData,
  parseSvgTransform,
  pathBounds,
  type PathSegment,
  pointsAlongPath,
  rotation,
  rotationAbout,
  roundLength,
  transformPath,
  transformPoint,
  inverse,
} from './path-data'
export { presetName, presetShapeNames, presetShapePath, roundRectPath } from './preset-shapes'
export {
  drawnBounds,
  type Frame,
  frameOf,
  outerBox,
  type ResizeRules,
  resizeFrame,
  scaledInto,
  snappedRotation,
  turnedAround,
} from './frame'
export { type PresetGeometry, presetGeometry } from './presets'
export { EDGE_LIGHT } from './edge-light'
export { presetOutline } from './preset-outline'
