import {
  childrenOf,
  collectTextSpans,
  type ContentControl,
  type InlineNode,
  inlineText,
  paragraphsOf,
  tickedBy,
  walkNodes,
  type WordBlock,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { type ChangeAuthor, deleteTracked, insertTracked, isOwn } from './changes'

type Nodes = readonly InlineNode[]

/** What a check box shows. Somebody may have written words beside it. */
const signIn = (nodes: Nodes, control: ContentControl) =>
  collectTextSpans(nodes).find(({ text }) => tickedBy([...text][0] ?? '', control) !== undefined)

/** Another sign in a check box beside the struck one. Coming back to that ends the change. */
export function changeSign(
  nodes: Nodes,
  sign: Nodes,
  control: ContentControl,
  by: ChangeAuthor,
): InlineNode[] | undefined {
  const shown = signIn(nodes, control)
  if (!shown) return undefined
  const { start, text } = shown
  const struck = deleteTracked(nodes, start, start + [...text][0]!.length, by)
  const back = struck.findIndex((node) => isOwn(node, by, 'delete') && inlineText(node.children) === inlineText(sign))
  return back < 0 ? insertTracked(struck, start, sign, by) : struck.toSpliced(back, 1, ...childrenOf(struck[back]!)!)
}

/** Check boxes whose sign came or went with a decision are ticked as they show it. */
export function settleTicks(edit: DocumentEdit, blocks: readonly WordBlock[]): void {
  const controls = edit.get('contentControls')
  if (!controls.some(({ checkBox }) => checkBox)) return
  const contents = new Map<string, Nodes>()
  for (const { id, children } of paragraphsOf({ blocks })) {
    contents.set(id, children)
    walkNodes(children, (node) => {
      if (node.type === 'inlineGroup' && node.contentControlId) contents.set(node.id, node.children)
    })
  }
  const settled = controls.map((control) => {
    const { checkBox, inlineNodeId, blockIds = [] } = control
    const nodes = checkBox && contents.get(inlineNodeId ?? (blockIds.length === 1 ? blockIds[0]! : ''))
    const sign = nodes && signIn(nodes, control)
    const checked = sign && tickedBy([...sign.text][0]!, control)
    if (checked === undefined || checked === (checkBox!.checked ?? false)) return control
    return { ...control, checkBox: { ...checkBox, checked } }
  })
  if (settled.some((control, index) => control !== controls[index])) edit.set('contentControls', settled)
}
