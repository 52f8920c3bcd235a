export type * from './element'
export { pageFieldsOf, pageWithBackgrounds, type VsdxPage, type VsdxPageTheme } from './page'
export { withPageFields, withRuns, withRunTexts, withWords } from './text-fields'
export {
  type CarriedGroup,
  type CarriedIdentity,
  type CarriedMove,
  pageUpdateFields,
  VSDX_ACTION_DESCRIPTORS,
  VSDX_ALIGNMENTS,
  VSDX_FIELDS_OF_KIND,
  VSDX_LOOKS,
  type VsdxAction,
  type VsdxActionDescriptor,
  type VsdxActionOf,
  type VsdxActionType,
  type VsdxAlignment,
  type VsdxArrangement,
  type VsdxAxis,
  type VsdxPageChanges,
  type VsdxTransactionResult,
  type VsdxTransactionSource,
} from './action'
export { validateVsdxAction, withUnsetFields } from './action-validation'
export { applyVsdxChanges, type VsdxChanges, vsdxChangesBetween, type VsdxPageChange } from './changes'
export {
  connectorBends,
  connectorLine,
  connectorMiddle,
  connectorRoutePoints,
  WIDEST_LABEL,
  widestLabel,
} from './connector-route'
export {
  beneathShapes,
  copiesBeneathShapes,
  boxOf,
  containerOf,
  inPhase,
  isContainer,
  isDivider,
  isFloor,
  isTouching,
  isInside,
  isList,
  isSwimlane,
  isOnLaneFloor,
  isPhase,
  type LaneBand,
  laneBand,
  membersOfList,
  ownBand,
  rowAt,
  standingOn,
  withContents,
  withListMembers,
} from './containers'
export type * from './drawing-file'
export {
  heldMembers,
  heldShape,
  isCentre,
  isPainted,
  isPlaced,
  mountedIn,
  pointOn,
  positionOn,
  seenGroupBox,
} from './held-places'
export {
  changesWithin,
  gluedShape,
  isMadeGroup,
  movingElements,
  referencedVsdxAssets,
  vsdxAssetOf,
  withMembers,
} from './element-sets'
export { isBareGroup, isRoundedRectangle, presetOutline, vsdxCornerRadius } from './preset-outline'
export { vsdxDeepEqual, vsdxLooksEqual } from './equality'
export { assertFiniteNumbers, assertUniqueVsdxIds, copyVsdxPages } from './invariants'
export { middleOf, movePoint, placeRoute, shiftElement } from './moving'
export { VSDX_STATE_CODEC } from './shared-state'
export { isTextBeside, VSDX_TEXT_MARGINS, vsdxTextMarginsIn } from './text-block'
export { lineAxis, seenBounds, seenBoundsOf, seenFrame } from './seen-frame'
export {
  lookFor,
  presetLook,
  presetMembers,
  shapeFromPreset,
  type ShapePreset,
  vsdxMasterGuid,
  type VsdxStencil,
} from './stencil'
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
  rotation,
  rotationAbout,
  roundLength,
  transformPath,
  transformPoint,
  inverse,
} from '@/graphics/shapes'
