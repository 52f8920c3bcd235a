import type { IconName } from '@/ui/base'
import { containerOf, type Point, type VsdxElement, type VsdxPage } from '../../model'
import { inFlowOrder, proposeVsdxLayout, type VsdxLayoutKind } from '../../session'
import type { DiagramEditor } from '../editor-context'
import { growthActions } from '../stage/page-growth'
import { drawingCommands, type DrawingFacts, hasElements, isWritable } from './conditions'

const EDGE = 20

/** What a layout is about: the selected shapes, else those that connectors hold on to. Titles and frames stay. */
function laidOutIds(editor: DiagramEditor, { elements }: VsdxPage): readonly string[] | undefined {
  const selected = editor.selection.elements.value.filter(({ kind }) => kind !== 'connector')
  if (selected.length > 1) return selected.map(({ id }) => id)
  const numbers = new Set(elements.flatMap((one) => (one.kind === 'connector' ? [one.fromShapeId, one.toShapeId] : [])))
  const connected = elements.filter(({ kind, sourceShapeId }) => kind !== 'connector' && numbers.has(sourceShapeId))
  return connected.length > 1 ? connected.map(({ id }) => id) : undefined
}

/** Moved as far as needed to lie on the page. What is too large for it begins at the edge; lanes keep their steps. */
function onPage(
  { width, height, elements: before }: VsdxPage,
  elements: readonly VsdxElement[],
): readonly VsdxElement[] {
  const moved = elements.filter(({ kind }) => kind !== 'connector')
  const ids = new Set(moved.map(({ id }) => id))
  if (before.some((one) => ids.has(one.id) && containerOf(before, one))) return elements
  const shift = (low: number, high: number, most: number) => Math.max(EDGE - low, Math.min(0, most - EDGE - high))
  const left = Math.min(...moved.map(({ x }) => x))
  const top = Math.min(...moved.map(({ y }) => y))
  const dx = shift(left, Math.max(...moved.map((one) => one.x + one.width)), width)
  const dy = shift(top, Math.max(...moved.map((one) => one.y + one.height)), height)
  if (!dx && !dy) return elements
  const shifted = ({ x, y }: Point): Point => ({ x: x + dx, y: y + dy })
  return elements.map((one): VsdxElement => {
    if (one.kind !== 'connector') return { ...one, ...shifted(one) }
    return one.routePoints ? { ...one, ...shifted(one), routePoints: one.routePoints.map(shifted) } : one
  })
}

/** Shows how the page could be laid out; the drawing stays as it is. */
export function previewLayout(editor: DiagramEditor, kind: VsdxLayoutKind): void {
  const { value: page } = editor.page
  const { value: session } = editor.session
  if (!page || !session) return
  const proposal = proposeVsdxLayout(page, kind, laidOutIds(editor, page))
  if (!proposal.elements.length) return
  const update = {
    type: 'elements.update',
    pageId: page.id,
    elements: onPage(page, inFlowOrder(page, proposal)),
  } as const
  // As it will be, with connectors on their new ways.
  const laidOut = session.probe([update]).pages.find(({ id }) => id === page.id)
  const ids = new Set([...proposal.elementIds, ...update.elements.map(({ id }) => id)])
  const elements = laidOut?.elements.filter(({ id }) => ids.has(id)) ?? []
  editor.layoutPreview.value = { ...proposal, elements }
}

/** Nothing when no layout is shown. */
export function applyLayoutPreview(editor: DiagramEditor): void {
  const { value: preview } = editor.layoutPreview
  if (!preview || editor.isReadOnly.value) return
  const { pageId, elements } = preview
  const page = editor.pages.value.find(({ id }) => id === pageId)
  const growth = page && editor.view.autoSizePage.value ? growthActions(page, elements) : []
  const isDone = !page || !elements.length || editor.run([{ type: 'elements.update', pageId, elements }, ...growth])
  if (isDone) editor.layoutPreview.value = undefined
}

export function cancelLayoutPreview(editor: DiagramEditor): void {
  editor.layoutPreview.value = undefined
}

const layout = (kind: VsdxLayoutKind, icon: IconName): DrawingFacts => ({
  text: `drawing.layout.${kind}`,
  icon,
  can: [hasElements],
  isOn: ({ layoutPreview }) => layoutPreview.value?.kind === kind,
  run: (editor) => previewLayout(editor, kind),
})
const layouts = drawingCommands(
  {
    'arrange.flowchart': layout('flowchart', 'layout-flowchart'),
    'arrange.hierarchy': layout('hierarchy', 'layout-hierarchy'),
    'arrange.radial': layout('radial', 'layout-radial'),
    'arrange.ring': layout('ring', 'layout-circular'),
  },
  { isUnlisted: true },
)
export const layoutCommands = {
  ...layouts,
  ...drawingCommands(
    {
      'arrange.layout': {
        text: 'drawing.layout.label',
        icon: 'layout-flowchart',
        can: [hasElements],
        children: () => [Object.values(layouts)],
      },
      'arrange.applyLayout': {
        text: 'drawing.layout.apply',
        icon: 'check',
        can: [isWritable],
        run: applyLayoutPreview,
      },
      'arrange.cancelLayout': { text: 'drawing.command.cancel', icon: 'close', run: cancelLayoutPreview },
    },
    { isUnlisted: true },
  ),
}
