/*
 * Turns drawing nodes of the document model into plain records for callers. `drawingReadModel` is
 * the entry: it copies the geometry and placement, adds a diagram or chart record if the advanced
 * object is of that kind, and maps the elements through `elementRecord`. `diagramNodeIds` walks
 * the same semantic tree as the diagram record, so both name entries by the same ids. Nothing here
 * writes to the drawing.
 */
import { chartKind, type DrawingmlChartModel } from '@/graphics/charts'
import { drawingmlDiagramSemanticTree } from '@/graphics/smartart'
import { type AdvancedObject, blockPlainText, type DrawingNode, type WordDrawingElement } from '@/word/model'
import { defined } from './table-layout'

type Fields = Readonly<Record<string, unknown>>
type DiagramData = Parameters<typeof drawingmlDiagramSemanticTree>[0]

/** The entries of a diagram; none for other drawings. */
export function diagramNodeIds({ advancedObject }: Pick<DrawingNode, 'advancedObject'>): readonly string[] {
  if (advancedObject?.kind !== 'smartArt') return []
  const { data } = advancedObject as AdvancedObject & { readonly data?: DiagramData }
  return drawingmlDiagramSemanticTree(data ?? {}).nodes.map(({ id }) => id)
}

/** Diagrams as a tree of texts, the way that commands change them. */
function smartArtRecord({ advancedObject }: DrawingNode): Fields | undefined {
  if (advancedObject?.kind !== 'smartArt') return undefined
  const { editable, unsupportedReason, layout, appearance, data } = advancedObject as AdvancedObject & {
    readonly layout?: { readonly uniqueId?: string }
    readonly appearance?: { readonly colorDefinitionId?: string; readonly quickStyleDefinitionId?: string }
    readonly data?: DiagramData
  }
  // A diagram without data is read as an empty one instead of failing.
  const { documentId, nodes, edges } = drawingmlDiagramSemanticTree(data ?? {})
  // Edges run from parent to child, so the map is keyed by target to find the parent of a node. A
  // second edge to the same target would replace the first.
  const parents = new Map(edges.map(({ sourceId, targetId }) => [targetId, sourceId]))
  // The layout is cut to its last path segment without the number after it: `a/b/process1#3`
  // becomes `process1`. Empty strings for the reason and the style ids become undefined.
  return defined({
    layout: layout?.uniqueId?.split('/').at(-1)?.replace(/#\d+$/, ''),
    editable,
    readOnlyReason: unsupportedReason || undefined,
    colorDefinitionId: appearance?.colorDefinitionId || undefined,
    quickStyleDefinitionId: appearance?.quickStyleDefinitionId || undefined,
    nodes: nodes.map(({ id, text = '', type }) => {
      // Entries directly under the document node carry no `parentId`. With edges doc→a and a→b,
      // only b gets one, namely a.
      const parentId = parents.get(id)
      return {
        id,
        text,
        ...(parentId !== documentId && { parentId }),
        ...(type === 'asst' && { assistant: true }),
      }
    }),
  })
}

/** So many values of a chart are told: more would fill the answer. */
const MOST_VALUES = 500

/** What `drawing.chart.update` takes: whoever changes one value names all of its series. */
function chartRecord({ advancedObject }: DrawingNode): Fields | undefined {
  if (advancedObject?.kind !== 'chart') return undefined
  const { kind, rawType, title, series = [] } = (advancedObject.data ?? {}) as Partial<DrawingmlChartModel>
  // The limit applies to the chart as a whole. Three series of 200 values make 600, so each of
  // them tells `valueCount: 200` and drops its categories as well; a chart with exactly 500 values
  // is still listed in full.
  const count = series.reduce((sum, { values }) => sum + values.length, 0)
  // For an unsupported chart the kind is looked up from its raw type, and the raw type itself is
  // given if that has no name.
  return defined({
    kind: kind === 'unsupported' ? (chartKind(rawType)?.name ?? rawType) : kind,
    title,
    series: series.map(({ name, categories, values }) =>
      defined({ name, ...(count > MOST_VALUES ? { valueCount: values.length } : { categories, values }) }),
    ),
  })
}

/** A drawing's element without its source and without the bytes of its picture. */
export function elementRecord(element: WordDrawingElement): Fields {
  // Names the fields to leave out, so a new field of an element shows up in the record unless it
  // is added here or starts with two underscores.
  const {
    textBlocks,
    sourcePath: _,
    relationshipId: __,
    partPath: ___,
    src: ____,
    ...rest
  } = element as unknown as Fields & {
    readonly textBlocks?: WordDrawingElement['textBlocks']
  }
  // The element's own text wins, even an empty one; the text blocks, joined by line breaks, serve
  // only where it is null or undefined.
  const text = rest['text'] ?? textBlocks?.map(blockPlainText).join('\n')
  return defined({
    ...Object.fromEntries(Object.entries(rest).filter(([key]) => !key.startsWith('__'))),
    text,
  })
}

/** A drawing as callers see it. `blockId` is its paragraph, or the section of its header or footer. */
export function drawingReadModel(
  drawing: DrawingNode,
  blockId: string,
): Fields & { readonly elements: readonly Fields[] } {
  const { id, name, altText, widthPx, heightPx, wrap, alignment, horizontalPosition, verticalPosition } = drawing
  const { moveWithText, lockAnchor, allowOverlap, layoutInCell, distanceFromTextPx, elements } = drawing
  const { normalizationRotation } = drawing as { readonly normalizationRotation?: number }
  // `elements` stays outside of `defined` and is an array even for a drawing that has none.
  return {
    ...defined({
      id,
      blockId,
      name,
      altText,
      widthPx,
      heightPx,
      normalizationRotation,
      wrap,
      alignment,
      horizontalPosition,
      verticalPosition,
      moveWithText,
      lockAnchor,
      allowOverlap,
      layoutInCell,
      distanceFromTextPx,
      smartArt: smartArtRecord(drawing),
      chart: chartRecord(drawing),
    }),
    elements: elements.map(elementRecord),
  }
}
