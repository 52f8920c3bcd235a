export {
  type DiagramConnection,
  type DiagramData,
  type DiagramPoint,
  type DiagramSemanticTree,
  drawingmlDiagramSemanticTree,
  drawingmlDiagramVisualNodes,
} from './outline'
