export {
  DRAWINGML_SMARTART_COLOR_DEFINITIONS,
  DRAWINGML_SMARTART_DEFAULT_COLORS,
  DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE,
  DRAWINGML_SMARTART_QUICK_STYLES,
  type SmartArtColorDefinition,
} from './catalog/color-catalog'
export { drawingmlOfficeSmartArtColorsXml } from './catalog/color-xml'
export {
  DRAWINGML_SMARTART_CATALOG,
  DRAWINGML_SMARTART_CATEGORIES,
  drawingmlDiagramLayoutFamilyId,
  type SmartArtCategory,
  type SmartArtLayoutCatalog,
  smartArtLayoutEntry,
} from './catalog/layout-catalog'
export { drawingmlOfficeSmartArtLayoutXml } from './catalog/layout-xml'
export { drawingmlOfficeSmartArtQuickStyleXml } from './catalog/quick-style-xml'
export { type DrawingmlLayoutDefinition, parseDrawingmlDiagramLayout } from './definition/layout-definition'
export { type DiagramLayoutKind, inferDrawingmlDiagramLayoutKind } from './definition/layout-kind'
export {
  createDrawingmlSmartArt,
  drawingmlSmartArtOfficeAppearance,
  rethemedSmartArtAppearance,
  type SmartArtItem,
  type SmartArtRequest,
} from './edit/create'
export {
  type DiagramEditability,
  DRAWINGML_DIAGRAM_LAYOUT_CAPACITY,
  drawingmlDiagramEditability,
  drawingmlDiagramLayoutCapacity,
  type SmartArtDiagnostic,
  validateDrawingmlSmartArt,
} from './edit/editability'
export { isUnwrittenNode, newSmartArtItems, unwrittenNode } from './edit/new-items'
export { type DrawingmlSmartArtNodeFormat, drawingmlSmartArtNodeFormat, NODE_FORMAT_KEYS } from './edit/node-format'
export {
  applyDrawingmlSmartArtOperation,
  drawingmlSmartArtAddPositions,
  type SmartArtOperation,
  type SmartArtOperationResult,
} from './edit/operation'
export {
  drawingmlSmartArtApplicationData,
  drawingmlSmartArtDocumentProperties,
  drawingmlSmartArtLayoutXml,
} from './edit/package-parts'
export {
  elementsOfPortableSmartArt,
  portableSmartArt,
  type PortableSmartArt,
  portableSmartArtLayout,
  requestOfPortableSmartArt,
} from './edit/portable'
export {
  drawingmlSmartArtColorSwatch,
  drawingmlSmartArtFormatTargets,
  drawingmlSmartArtNodeCommands,
  drawingmlSmartArtOutline,
  drawingmlSmartArtShapeFormat,
} from './edit/queries'
export {
  completeSmartArtAppearance,
  drawingmlDiagramApplicationFor,
  readSmartArtAppearance,
  readSmartArtLayout,
  readSmartArtParts,
  type SmartArtParts,
} from './edit/read-parts'
export { type SavedSmartArt, saveSmartArt, saveSmartArtDrawing, type SmartArtOwner } from './edit/save-parts'
export type { DrawingmlSmartArt } from './edit/smart-art'
export { changeDrawingTexts } from './edit/stored-drawing'
export {
  changedParagraphs,
  paragraphsOfNodes,
  SharedSizes,
  showChanges,
  shrunkBy,
  shrunkSize,
  type WrittenText,
} from './edit/stored-shapes'
export { changedPieces } from './model/changed-pieces'
export {
  type DrawingmlDiagramApplication,
  type DrawingmlDiagramConnection,
  type DrawingmlDiagramData,
  type DrawingmlDiagramNode,
  nodesOfShape,
  parseDrawingmlDiagramData,
} from './model/diagram-data'
export { drawingmlDiagramModelId } from './model/model-id'
export {
  type DiagramConnection,
  type DiagramData,
  type DiagramPoint,
  type DiagramSemanticTree,
  drawingmlDiagramSemanticTree,
  drawingmlDiagramVisualNodes,
} from './model/outline'
export { type SmartArtElement, smartArtElements, type SmartArtPolygon } from './placement/drawing-elements'
export { layoutDrawingmlDiagram, resolveDrawingmlDiagramLayoutKind } from './placement/layout-diagram'
export type { DrawingmlDiagramScene, DrawingmlDiagramSceneNode } from './placement/scene'
export { drawingmlSmartArtShapes, inDrawingOrder as smartArtInDrawingOrder } from './placement/shapes'
export type { DrawingmlSmartArtSceneLine } from './placement/projection'
export type { DrawingmlSmartArtSceneShape, DrawingmlSmartArtShapeScene } from './placement/projection'
export { hasAddress, type MeasureText } from './placement/text-fit'
export type { DrawingmlSmartArtAppearance } from './style/appearance'
export { parseDrawingmlDiagramColors } from './style/color-definition'
export { type DrawingmlColorOptions, resolveDrawingmlColorElement } from './style/color-element'
export { parseDrawingmlDiagramQuickStyle } from './style/quick-style'
