import {
  childrenOf,
  collectTextSpans,
  type ContentControl,
  contentControlText,
  findInlineNode,
  findParagraph,
  type InlineNode,
  isControlInBody,
  isDeletion,
  tickedBy,
  typedControlDay,
  type TextFormat,
  walkBlocks,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { DocumentEdit } from './document-edit'
import type { BodyDifference } from './difference'
import { isSameFormat, patchTextFormat } from './inline-edit'
import { findNode, replaceNode } from './inline-nodes'

/** What a control holds, the struck words too. */
function contentOf(document: WordDocument, { inlineNodeId, blockIds = [] }: ContentControl): readonly InlineNode[] {
  const node = inlineNodeId === undefined ? undefined : findInlineNode(document, inlineNodeId)?.node
  if (inlineNodeId !== undefined) return (node && childrenOf(node)) ?? []
  return blockIds.flatMap((id) => findParagraph(document, id)?.children ?? [])
}

/** A box or a list that lost its text: nobody could write in it any more. */
function isLost(control: ContentControl, now: WordDocument, then: WordDocument): boolean {
  const { type, checkBox, lock, inlineNodeId } = control
  if (inlineNodeId === undefined || lock?.startsWith('sdt') || !(checkBox || type === 'dropDownList')) return false
  return contentOf(now, control).length === 0 && contentOf(then, control).length > 0
}

/** The control with another text than before. */
function answered(control: ContentControl, text: string): ContentControl {
  const { importedShowingPlaceholder: _, date, checkBox, ...rest } = control
  const { value: __, ...looks } = date ?? {}
  const day = date && typedControlDay(text, date)
  return {
    ...rest,
    ...(date && { date: { ...looks, ...(day && { value: `${day}T00:00:00Z` }) } }),
    ...(checkBox && { checkBox: { ...checkBox, checked: tickedBy(text, control) ?? checkBox.checked } }),
  }
}

/** What is filled in looks as its control asks or like the text around it, not like the question that it answers. */
export function answerFormat(question: TextFormat, control: ContentControl): TextFormat {
  const { characterStyleId, ...looks } = control.__docxAnswerFormat ?? {}
  // Some files name the question's own style there.
  const own = characterStyleId === question.characterStyleId ? undefined : characterStyleId
  return patchTextFormat(question, { color: null, ...looks, characterStyleId: own ?? null })
}

/** An answer that came in among the letters of its question doesn't look like this. */
function showAsAnswer(edit: DocumentEdit, control: ContentControl, question: TextFormat | undefined): boolean {
  const plain = question && answerFormat(question, control)
  if (!plain || isSameFormat(plain, question)) return false
  const { inlineNodeId, blockIds = [] } = control
  const restyle = (nodes: readonly InlineNode[], isHeld: boolean): readonly InlineNode[] =>
    nodes.map((node) => {
      if (isHeld && node.type === 'text') return isSameFormat(node.format, question) ? { ...node, format: plain } : node
      const children = isDeletion(node) ? undefined : childrenOf(node)
      return children
        ? ({ ...node, children: restyle(children, isHeld || node.id === inlineNodeId) } as InlineNode)
        : node
    })
  for (const id of blockIds) {
    const block = edit.blocks.find(id)
    if (block?.type !== 'paragraph') continue
    edit.setContent(block, restyle(block.children, inlineNodeId === undefined))
  }
  return true
}

/** Which blocks differ, by their ids: most of what stands in a long table is as it was. */
function changedIds(now: readonly WordBlock[], then: readonly WordBlock[]): ReadonlySet<string> {
  const [after, before] = [now, then].map((some) => {
    const found = new Set<WordBlock>()
    walkBlocks(some, (block) => void found.add(block))
    return found
  }) as [Set<WordBlock>, Set<WordBlock>]
  const isNew = (others: Set<WordBlock>) => (block: WordBlock) => !others.has(block)
  const changed = [...[...after].filter(isNew(before)), ...[...before].filter(isNew(after))]
  return new Set(changed.map(({ id }) => id))
}

/**
 * Brings controls into agreement with their text, however that came there; commands that fill in a control say so
 * themselves. One that asked for its text, and now has another one, was answered, a date that was typed is the day that it
 * names instead of the one chosen before, and a box with another sign was ticked. Answers whether text has changed by that.
 */
export function noteAnswers(
  edit: DocumentEdit,
  { blocks, before }: BodyDifference,
  controlsBefore: readonly ContentControl[],
): boolean {
  const controls = edit.get('contentControls')
  const open = controls.filter((control) => {
    const { importedShowingPlaceholder: isAsking, date, checkBox, choices } = control
    return (isAsking || date || checkBox || choices) && controlsBefore.includes(control)
  })
  if (open.length === 0 || blocks.length === 0) return false
  const [now, then] = [blocks, before].map((some): WordDocument => ({ ...edit.document, blocks: some })) as [
    WordDocument,
    WordDocument,
  ]
  const next = new Map<ContentControl, ContentControl | undefined>()
  const changed = changedIds(blocks, before)
  for (const control of open) {
    if (!control.blockIds?.some((id) => changed.has(id)) || !isControlInBody(now, control)) continue
    const text = contentControlText(now, control)
    if (isLost(control, now, then)) next.set(control, undefined)
    else if (text !== '' && text !== contentControlText(then, control)) next.set(control, answered(control, text))
  }
  if (next.size === 0) return false
  edit.set(
    'contentControls',
    controls.flatMap((control) => (next.has(control) ? (next.get(control) ?? []) : [control])),
  )
  const { selection } = edit
  let hasNewText = false
  for (const [control, after] of next) {
    const [question] = control.importedShowingPlaceholder ? collectTextSpans(contentOf(then, control)) : []
    if (after) hasNewText = showAsAnswer(edit, control, question?.format) || hasNewText
    else {
      replaceNode(edit, findNode(edit, control.inlineNodeId!, 'Content control', 'inlineGroup'), [])
      hasNewText = true
    }
  }
  edit.selection = selection
  return hasNewText
}
