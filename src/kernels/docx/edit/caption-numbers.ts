import { isEqual } from '@/schema'
import {
  bookmarkOffsets,
  captionParts,
  type FieldNode,
  FieldResults,
  fieldTypeOf,
  type InlineNode,
  inlinePlainText,
  mapNodes,
  paragraphsOf,
  parseFieldInstruction,
  parseSeqInstruction,
  walkInlineNodes,
  withBoxedCaptions,
  type WordBlock,
} from '@/word/model'
import type { Snapshot } from './block-list'
import { mapBoxedParagraphs } from './boxed-captions'
import type { BodyDifference } from './difference'
import type { DocumentEdit } from './document-edit'

const labelOf = (field: FieldNode) => parseSeqInstruction(field.instruction)?.identifier.toLowerCase()

/** The numbers among some blocks in order, by what they count. */
function numbersIn(blocks: readonly WordBlock[]): Map<string, string[]> {
  const found = new Map<string, string[]>()
  walkInlineNodes(withBoxedCaptions({ blocks }).blocks, (node) => {
    const label = node.type === 'field' ? labelOf(node) : undefined
    if (label !== undefined) found.set(label, [...(found.get(label) ?? []), node.id])
  })
  return found
}

/**
 * Where captions came, went or changed places, the others count anew, and so does the text that names them. Results that
 * weren't up to date before stay as they are, and so do references to what is gone. Answers whether one changed. What
 * changes keeps its ids, so that all participants have the same.
 */
export function updateCaptionNumbers(edit: DocumentEdit, before: Snapshot, { span }: BodyDifference): boolean {
  const [old, next] = [numbersIn(span[0]), numbersIn(span[1])]
  const labels = new Set([...old.keys(), ...next.keys()].filter((label) => !isEqual(old.get(label), next.get(label))))
  if (labels.size === 0) return false
  const known = new FieldResults(before.document)
  const isCounted = (field: FieldNode) => labels.has(labelOf(field) ?? '')
  const hasNumbers = update(edit, known, isCounted)
  const captions = paragraphsOf(withBoxedCaptions(edit.document)).filter((paragraph) =>
    labels.has(captionParts(paragraph)?.label.toLowerCase() ?? ''),
  )
  const names = new Set(captions.flatMap((paragraph) => [...bookmarkOffsets(paragraph).keys()]))
  const isNaming = (field: FieldNode) =>
    fieldTypeOf(field) === 'REF' && names.has(field.target ?? parseFieldInstruction(field.instruction).target ?? '')
  return update(edit, known, isNaming) || hasNumbers
}

function update(edit: DocumentEdit, known: FieldResults, isMeant: (field: FieldNode) => boolean): boolean {
  const results = new FieldResults(edit.document)
  const updated = (node: InlineNode): InlineNode => {
    if (node.type !== 'field' || node.locked || !isMeant(node)) return node
    const text = results.of(node)?.text
    const shown = inlinePlainText(node.children)
    const last = known.of(node)
    const first = node.children.find((child) => child.type === 'text')
    const isCurrent = last === undefined || last.missing || last.text === shown
    if (text === undefined || text === shown || !first || !isCurrent) return node
    return { ...node, children: [{ ...first, text }] }
  }
  let isChanged = false
  for (const paragraph of paragraphsOf(edit.document)) {
    if (paragraph.generatedList) continue
    const own = mapNodes(paragraph.children, updated)
    const children = mapBoxedParagraphs(own, (text) => {
      const inner = mapNodes(text.children, updated)
      return inner === text.children ? text : { ...text, children: inner }
    })
    if (children === paragraph.children) continue
    edit.blocks.replace({ ...paragraph, children })
    isChanged = true
  }
  return isChanged
}
