/*
 * Turns a diagram model into what a package stores: a data part and the text of a layout part.
 * newDiagramData starts from an empty data model and lets synchronizeDrawingmlDiagramData fill it,
 * handing over the names of the definitions in use and the application's own notes. The layout
 * text comes from the catalog where it has one; otherwise a small definition is put together from
 * the layout's hint.
 */
import { attributeText, declaredPrefixes, EditablePart } from '@/ooxml'
import { BUILT_IN_DIAGRAMS } from '../catalog/layout-catalog'
import { drawingmlOfficeSmartArtLayoutXml } from '../catalog/layout-xml'
import { type DiagramSynchronization, synchronizeDrawingmlDiagramData } from '../model/data-writer'
import type { DrawingmlDiagramApplication } from '../model/diagram-data'
import { present } from '../model/diagram-xml'
import { layoutIdOf } from './create'
import { OWN_LAYOUT } from './editability'
import type { DrawingmlSmartArt } from './smart-art'

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>'
const NAMESPACES = declaredPrefixes('dgm a quarnel')

/** How a diagram's own point names the definitions in use. */
export function drawingmlSmartArtDocumentProperties({
  layout,
  appearance,
}: Pick<DrawingmlSmartArt, 'layout' | 'appearance'>): Record<string, string> {
  // Either id can be missing, for example after an edit of single colours has dropped it, and its
  // entry below then starts as an empty string.
  const { colorDefinitionId: colors, quickStyleDefinitionId: style } = appearance
  // The name of 3d8 lies under another version than those of the other styles, so the version has
  // to be picked for each style.
  const styleVersion = style === '3d8' ? '2009/2' : '2005/8'
  return present({
    loTypeId: layout.uniqueId ?? '',
    loCatId: layout.category ?? '',
    qsTypeId: style ? `${BUILT_IN_DIAGRAMS}${styleVersion}/quickstyle/${style}` : '',
    csTypeId: colors ? `${BUILT_IN_DIAGRAMS}2005/8/colors/${colors}` : '',
  })
}

/** What the application notes about a diagram that it made or changed. */
export const drawingmlSmartArtApplicationData = ({
  layout,
  appearance,
}: Pick<DrawingmlSmartArt, 'layout' | 'appearance'>): DrawingmlDiagramApplication =>
  present({
    owned: true,
    appearance,
    layoutId: layoutIdOf(layout),
    colorDefinitionId: appearance.colorDefinitionId,
    quickStyleDefinitionId: appearance.quickStyleDefinitionId,
  })

/** A whole data part. */
export function newDiagramData(
  model: DrawingmlSmartArt,
  relatePicture: DiagramSynchronization['relatePicture'],
): EditablePart {
  const empty = `<dgm:dataModel${NAMESPACES}><dgm:ptLst/><dgm:cxnLst/><dgm:bg/><dgm:whole/></dgm:dataModel>`
  const part = new EditablePart(DECLARATION + empty)
  // Fills the tree of part in place, which is why the result of the call isn't used and part
  // itself is returned.
  synchronizeDrawingmlDiagramData(part.root, model.data, {
    relatePicture,
    removeMissing: true,
    documentProperties: drawingmlSmartArtDocumentProperties(model),
    application: drawingmlSmartArtApplicationData(model),
  })
  return part
}

/**
 * Kinds that aren't listed, such as process or list, get lin.
 */
const ALGORITHMS: Readonly<Record<string, string>> = {
  hierarchy: 'hierRoot',
  cycle: 'cycle',
  radial: 'cycle',
  matrix: 'snake',
}
const ROUND = ['cycle', 'radial', 'relationship', 'venn', 'target']

/** The text of a whole layout part; for layouts that nobody else knows, one that only says what kind they are. */
export function drawingmlSmartArtLayoutXml({ layout }: Pick<DrawingmlSmartArt, 'layout'>): string {
  const builtIn = drawingmlOfficeSmartArtLayoutXml(layout.uniqueId)
  if (builtIn) return builtIn
  // A missing or unknown hint counts as list. A cycle thus gets the cycle algorithm with ellipses,
  // segmented gets lin with chevrons, and a list gets lin with rounded rectangles.
  const kind = layout.hint && layout.hint !== 'unknown' ? layout.hint : 'list'
  const preset = ROUND.includes(kind) ? 'ellipse' : kind === 'segmented' ? 'chevron' : 'roundRect'
  return (
    `${DECLARATION}<dgm:layoutDef${NAMESPACES} uniqueId="${attributeText(layout.uniqueId ?? OWN_LAYOUT + kind)}" quarnel:editable="1">` +
    `<dgm:title val="${attributeText(layout.title ?? kind)}"/><dgm:catLst><dgm:cat type="${kind}" pri="1000"/></dgm:catLst>` +
    `<dgm:layoutNode name="diagram"><dgm:alg type="${ALGORITHMS[kind] ?? 'lin'}"/><dgm:forEach axis="ch" ptType="node">` +
    `<dgm:layoutNode name="node"><dgm:alg type="tx"/><dgm:shape type="${preset}"><dgm:adjLst/></dgm:shape>` +
    '<dgm:presOf axis="desOrSelf" ptType="node"/></dgm:layoutNode></dgm:forEach></dgm:layoutNode></dgm:layoutDef>'
  )
}
