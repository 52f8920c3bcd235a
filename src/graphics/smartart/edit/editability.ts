import { drawingmlDiagramLayoutFamilyId } from '../catalog/layout-catalog'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type { DrawingmlDiagramData } from '../model/diagram-data'
import { drawingmlDiagramVisualNodes } from '../model/outline'
import type { DrawingmlSmartArt } from './smart-art'

/** How the application's own layouts are named. */
export const OWN_LAYOUT = 'urn:quarnel:smartart:'

const FAMILIES =
  'arrow5 bList2 bProcess2 bProcess3 bProcess4 process5 StepDownProcess StepUpProcess process1 process2 hChevron3 vList6 ' +
  'hList6 venn3 equation1 NumberedDotsHorizontal SmallDotsHorizontal chevron1 cycle2 cycle4 cycle7 default hierarchy4 ' +
  'hList1 hList3 hProcess3 hProcess9 list1 lProcess2 orgChart1 pList2 process3 pyramid1 radial3 vList4 vList5 vProcess5 ' +
  'arrow3 arrow4 cycle1 cycle5 cycle6 hList7 hProcess11 matrix2 matrix3 pList1 pyramid4 radial1 radial5 radial6 target2 ' +
  'target3 venn2 AlternatingPictureBlocks BendingPictureCaption BendingPictureSemiTransparentText BubblePictureList ' +
  'FramedTextPicture PictureLineup PlusandMinus SmallDotsVertical VerticalActionList VerticalCurvedList'

/** The layouts that people can edit; others are shown as they are. */
export const DRAWINGML_DIAGRAM_IMPLEMENTED_LAYOUTS: readonly RegExp[] = [
  new RegExp(`^${OWN_LAYOUT}`, 'i'),
  /BracketList\+Icon$/i,
  /picture\s*strips?/i,
  ...FAMILIES.split(' ').map((family) => new RegExp(`/${family}$`, 'i')),
]

/** Layouts that show only so many nodes. */
export const DRAWINGML_DIAGRAM_LAYOUT_CAPACITY: readonly (readonly [RegExp, number])[] = [[/\/cycle4$/i, 4]]

export function drawingmlDiagramLayoutCapacity(uniqueId: string | undefined): number {
  const family = drawingmlDiagramLayoutFamilyId(uniqueId)
  return DRAWINGML_DIAGRAM_LAYOUT_CAPACITY.find(([pattern]) => pattern.test(family))?.[1] ?? Infinity
}

export const isImplementedLayout = (uniqueId: string | undefined) =>
  DRAWINGML_DIAGRAM_IMPLEMENTED_LAYOUTS.some((pattern) => pattern.test(drawingmlDiagramLayoutFamilyId(uniqueId)))

export type DiagramEditability =
  | { readonly editable: true }
  | { readonly editable: false; readonly reason: 'unsupported-layout' | 'layout-drops-nodes' }

export function drawingmlDiagramEditability(
  data: DrawingmlDiagramData,
  { uniqueId, applicationOwned }: DrawingmlLayoutDefinition = {},
): DiagramEditability {
  if (uniqueId && !applicationOwned && !isImplementedLayout(uniqueId)) {
    return { editable: false, reason: 'unsupported-layout' }
  }
  const count = drawingmlDiagramVisualNodes(data.nodes ?? [], data.connections).length
  return count > drawingmlDiagramLayoutCapacity(uniqueId)
    ? { editable: false, reason: 'layout-drops-nodes' }
    : { editable: true }
}

export interface SmartArtDiagnostic {
  readonly kind: 'duplicate-node-id' | 'missing-node-id' | 'dangling-connection' | 'unknown-layout'
  readonly message: string
}

/** What is wrong with a diagram; nothing when it is sound. */
export function validateDrawingmlSmartArt({ data, layout }: DrawingmlSmartArt): SmartArtDiagnostic[] {
  const ids = new Set<string>()
  const found: SmartArtDiagnostic[] = []
  for (const { id } of data.nodes ?? []) {
    if (!id) found.push({ kind: 'missing-node-id', message: 'SmartArt node is missing modelId.' })
    else if (ids.has(id)) found.push({ kind: 'duplicate-node-id', message: `Duplicate SmartArt node: ${id}` })
    else ids.add(id)
  }
  for (const { id = '(unnamed)', sourceId = '', targetId = '' } of data.connections ?? []) {
    if (ids.has(sourceId) && ids.has(targetId)) continue
    found.push({ kind: 'dangling-connection', message: `SmartArt connection ${id} has a missing endpoint.` })
  }
  if (layout.hint === 'unknown')
    found.push({ kind: 'unknown-layout', message: 'The layout is preserved as read-only.' })
  return found
}
