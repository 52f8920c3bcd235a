/*
 * Lays out a page in two stages: a proposal is worked out and kept in editor.layoutPreview, and
 * the drawing changes only once that preview is applied. The preview holds finished elements as
 * the session's probe returned them, so applying writes them without computing the layout again.
 * Applying and cancelling both end by emptying the same ref, which also tells the layout commands
 * which of them is on.
 */
import type { IconName } from '@/ui/base'
import { containerOf, type VsdxElement, type VsdxPage } from '../../model'
import { inFlowOrder, laidOutIds, proposeVsdxLayout, type VsdxLayoutKind, withWhatTheyHold } from '../../session'
import type { DiagramEditor } from '../editor-context'
import { growthActions } from '../stage/page-growth'
import { drawingCommands, type DrawingFacts, hasElements, isWritable } from './conditions'
import { inRoomOf, makeRoomBelow } from './layout-room'

/** Lanes keep their steps; all else makes way for what stays. */
function onPage(pages: readonly VsdxPage[], page: VsdxPage, elements: readonly VsdxElement[]): readonly VsdxElement[] {
  const ids = new Set(elements.map(({ id }) => id))
  // Looks at where the element stands on the page now, not at where the proposal would put it.
  const isInLane = (one: VsdxElement) =>
    one.kind !== 'connector' && ids.has(one.id) && containerOf(page.elements, one) !== undefined
  // A single step in a lane is enough to leave the whole proposal where it is, since shifting it
  // would carry steps out of their lanes.
  return page.elements.some(isInLane) ? elements : inRoomOf(pages, page, elements)
}

/** Shows how the page could be laid out; the drawing stays as it is. */
export function previewLayout(editor: DiagramEditor, kind: VsdxLayoutKind): void {
  const { value: page } = editor.page
  const { value: session } = editor.session
  if (!page || !session) return
  const chosen = editor.selection.elements.value.filter((one) => one.kind !== 'connector')
  const proposal = proposeVsdxLayout(page, kind, laidOutIds(page, chosen))
  // An earlier preview stays on show in this case.
  if (!proposal.elements.length) return
  const update = {
    type: 'elements.update',
    pageId: page.id,
    elements: withWhatTheyHold(page, onPage(editor.pages.value, page, inFlowOrder(page, proposal))),
  } as const
  // Room is made below only if the page may grow by itself; otherwise nothing but the proposal
  // moves.
  const below = editor.view.autoSizePage.value ? makeRoomBelow(page, update.elements) : undefined
  // As it will be, with connectors on their new ways.
  const laidOut = session.probe([update, ...(below?.actions ?? [])]).pages.find(({ id }) => id === page.id)
  // Whatever was moved to make room must be among these ids too: applying writes just the elements
  // kept in the preview.
  const ids = new Set([...proposal.elementIds, ...update.elements.map(({ id }) => id), ...(below?.elementIds ?? [])])
  const elements = laidOut?.elements.filter(({ id }) => ids.has(id)) ?? []
  editor.layoutPreview.value = { ...proposal, elements }
}

/** Nothing when no layout is shown. */
export function applyLayoutPreview(editor: DiagramEditor): void {
  const { value: preview } = editor.layoutPreview
  if (!preview || editor.isReadOnly.value) return
  const { pageId, elements } = preview
  // Looked up by the id in the preview, since another page may have been opened meanwhile.
  const page = editor.pages.value.find(({ id }) => id === pageId)
  const growth = page && editor.view.autoSizePage.value ? growthActions(page, elements) : []
  // If the page is gone or nothing is to be written, the preview is simply dropped. If the run
  // yields nothing, it stays, so that it can be applied again.
  const isDone = !page || !elements.length || editor.run([{ type: 'elements.update', pageId, elements }, ...growth])
  if (isDone) editor.layoutPreview.value = undefined
}

/**
 * Nothing was written to the drawing, so there is nothing to undo.
 */
export function cancelLayoutPreview(editor: DiagramEditor): void {
  editor.layoutPreview.value = undefined
}

const layout = (kind: VsdxLayoutKind, icon: IconName): DrawingFacts => ({
  text: `drawing.layout.${kind}`,
  icon,
  can: [hasElements],
  // Lit only while a preview of this very kind is shown, and off again once it is applied or
  // cancelled.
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
        // One group with every kind, in the order in which they are defined above.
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
