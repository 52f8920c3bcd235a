/*
 * Finds the tickable boxes in a paragraph, with their state, place and lock, and finds a command's
 * box again in the present document. collectInlineControls returns a single box where a check box
 * control surrounds the paragraph; otherwise it walks the inline nodes, carrying the text offset
 * and the locks downwards. findInlineControl repeats that collection for each lookup, so it
 * reports current state and not what an earlier result held.
 */
import type { ContentControl } from '../records/annotation'
import type { ParagraphBlock } from '../records/block'
import type { DocxCommand } from '../commands'
import { hasLockedContents } from '../review/content-control-guard'
import type { WordDocument } from '../records/document'
import { symbolCheckState } from '../looks/box-sign'
import { childrenOf, type InlineNode } from '../records/inline'
import { inlineLength, inlineNodeLength } from '../text/text'
import { findParagraph, paragraphsOf } from '../text/walk'

export type InlineControlTarget = DocxCommand<'checkBox.update'>['target']

/** A box that can be ticked: a form field, a content control, or a symbol that looks like one. */
export interface InlineControl {
  readonly kind: InlineControlTarget['kind']
  readonly target: InlineControlTarget
  readonly checked: boolean
  readonly blockId: string
  /**
   * Counted from the start of the paragraph's text, in the units of inlineNodeLength; for a symbol
   * it is the place of the character, not of its text node.
   */
  readonly offset: number
  readonly length: number
  /** The field, the control's group or paragraph, or the text that holds the symbol. */
  readonly nodeId: string
  readonly locked: boolean
}

const isCheckBox = ({ type, checkBox }: ContentControl) => type === 'checkBox' || checkBox !== undefined

/** The check box that a paragraph consists of, as forms have them. */
export const checkBoxAround = (document: WordDocument, paragraphId: string): ContentControl | undefined =>
  document.contentControls.find(
    (control) =>
      isCheckBox(control) &&
      control.inlineNodeId === undefined &&
      control.blockIds?.length === 1 &&
      control.blockIds[0] === paragraphId,
  )

export function collectInlineControls(document: WordDocument, paragraph: ParagraphBlock): InlineControl[] {
  const controls: InlineControl[] = []
  const blockId = paragraph.id
  const around = checkBoxAround(document, blockId)
  // The surrounding control stands for the whole paragraph, so boxes inside it aren't listed
  // separately.
  if (around) {
    const target = { kind: 'contentControl', id: around.id } as const
    const place = { blockId, offset: 0, length: inlineLength(paragraph.children), nodeId: blockId }
    const checked = around.checkBox?.checked ?? false
    return [{ kind: 'contentControl', target, checked, ...place, locked: hasLockedContents(around) }]
  }
  const contentControls = new Map(document.contentControls.map((control) => [control.id, control]))
  // Controls with locked contents that hold this paragraph as a block. Those on inline nodes are
  // left out here, as the walk meets them itself.
  const locks = document.contentControls.filter(
    (control) =>
      control.inlineNodeId === undefined && hasLockedContents(control) && control.blockIds?.includes(paragraph.id),
  )
  /** What was grouped is locked but for the controls in it: boxes elsewhere belong to a label. */
  const walk = (nodes: readonly InlineNode[], from: number, isAllLocked: boolean, isLabel: boolean) => {
    // Form fields and symbols are locked by either flag. A check box control uses isLocked below
    // instead, which leaves isLabel out, so it can still be ticked inside a locked group.
    const locked = isAllLocked || isLabel
    let offset = from
    for (const node of nodes) {
      const length = inlineNodeLength(node)
      const control = node.type === 'inlineGroup' ? contentControls.get(node.contentControlId ?? '') : undefined
      // A lock is handed down to everything inside the control and isn't lifted by a control
      // further in.
      const isLocked = isAllLocked || (control !== undefined && hasLockedContents(control))
      const place = { blockId, offset, length, nodeId: node.id }
      if (node.type === 'field') {
        const { checkBox, enabled } = node.formField ?? {}
        if (checkBox) {
          const target = { kind: 'formField', fieldId: node.id } as const
          const checked = checkBox.checked ?? checkBox.defaultChecked ?? false
          controls.push({ kind: 'formField', target, checked, ...place, locked: locked || enabled === false })
        }
      } else if (control && isCheckBox(control) && control.inlineNodeId === node.id) {
        // This branch doesn't go into the control's children, so the sign that it shows isn't also
        // listed as a symbol.
        const target = { kind: 'contentControl', id: control.id } as const
        const checked = control.checkBox?.checked ?? false
        controls.push({ kind: 'contentControl', target, checked, ...place, locked: isLocked })
      } else if (node.type === 'text') {
        // The loop goes by code points, but places count UTF-16 units, so a character outside the
        // basic plane moves the place on by 2. In a text at offset 5, a box after one plain letter
        // is at 6.
        let at = offset
        for (const character of node.text) {
          const checked = symbolCheckState(character, node.format.fontFamily ?? node.__wordSymbolSource?.font)
          if (checked !== undefined) {
            const target = { kind: 'symbol', at: { blockId, offset: at } } as const
            controls.push({ kind: 'symbol', target, checked, ...place, offset: at, length: character.length, locked })
          }
          at += character.length
        }
      } else if (length > 0) {
        // Inside a content control the label rule ends, so symbols there are locked only if
        // isLocked says so. Nodes without length are passed over.
        walk(childrenOf(node) ?? [], offset, isLocked, isLabel && !control)
      }
      offset += length
    }
  }
  // A locked control of type group makes the paragraph a label, with the controls in it left open;
  // one of another type locks them all.
  const isAllLocked = locks.some(({ type }) => type !== 'group')
  walk(paragraph.children, 0, isAllLocked, locks.length > 0)
  return controls
}

/** The box that a command addresses, as the document holds it now. */
export function findInlineControl(document: WordDocument, target: InlineControlTarget): InlineControl | undefined {
  if (target.kind === 'symbol') {
    const paragraph = target.at && findParagraph(document, target.at.blockId)
    const controls = paragraph ? collectInlineControls(document, paragraph) : []
    // A symbol has no id, so its offset must still match: if a letter was put in before it, the
    // old target finds nothing or another box.
    return controls.find((control) => control.kind === 'symbol' && control.offset === target.at!.offset)
  }
  const id = target.kind === 'contentControl' ? target.id : target.fieldId
  for (const paragraph of paragraphsOf(document)) {
    // A field is matched by nodeId, which for form fields is the field's own id. The first match
    // in paragraph order is returned.
    const found = collectInlineControls(document, paragraph).find((control) =>
      target.kind === 'contentControl' ? control.target.id === id : control.nodeId === id,
    )
    if (found) return found
  }
  return undefined
}
