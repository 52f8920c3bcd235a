import {
  childrenOf,
  type FieldNode,
  FieldResults,
  fieldTypeOf,
  formulaOf,
  inlinePlainText,
  type InlineNode,
  isFormList,
  isFormOnly,
  isFormText,
  namesBookmarks,
  parseFieldInstruction,
  walkInlineNodes,
} from '@/word/model'
import type { BodyDifference } from './difference'
import type { DocumentEdit } from './document-edit'
import { findNode, replaceNode } from './inline-nodes'

const isAnswer = (node: InlineNode) => isFormText(node) || isFormList(node)

/** The names by which other places repeat answers of older forms. */
function answerNames(blocks: BodyDifference['blocks']): ReadonlySet<string> {
  const names = new Set<string>()
  walkInlineNodes(blocks, (node) => {
    if (node.type === 'bookmark' && childrenOf(node)?.some(isAnswer)) names.add(node.name)
  })
  return names
}

/**
 * In a protected form nobody can update sums, or places that repeat an answer: they follow what is filled in. Answers
 * whether one did. What changes keeps its ids, so that all participants have the same.
 */
export function updateFormSums(edit: DocumentEdit, { blocks }: BodyDifference): boolean {
  if (!isFormOnly({ documentProtection: edit.get('documentProtection') })) return false
  const formulas: FieldNode[] = []
  walkInlineNodes(blocks, (node) => {
    if (node.type === 'field' && !node.locked && formulaOf(node)) formulas.push(node)
  })
  const names = answerNames(blocks)
  if (names.size > 0)
    walkInlineNodes(edit.blocks.blocks, (node) => {
      if (node.type !== 'field' || node.locked || formulas.includes(node)) return
      const repeats = fieldTypeOf(node) === 'REF' && names.has(parseFieldInstruction(node.instruction).target ?? '')
      if (repeats || namesBookmarks(node)) formulas.push(node)
    })
  if (formulas.length === 0) return false
  const results = new FieldResults(edit.document)
  const { selection } = edit
  let isChanged = false
  for (const field of formulas) {
    const text = results.of(field)?.text
    const first = field.children.find((node) => node.type === 'text')
    if (text === undefined || !first || text === inlinePlainText(field.children)) continue
    replaceNode(edit, findNode(edit, field.id, 'Field', 'field'), [{ ...field, children: [{ ...first, text }] }])
    isChanged = true
  }
  edit.selection = selection
  return isChanged
}
