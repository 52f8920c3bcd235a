/*
 * Walks the inline nodes of a document and compares each field's stored text with a newly worked
 * out result. Fields without a result, and those in generated lists, are passed over.
 */
import type { WordDocument } from '../records/document'
import { fieldTypeOf } from '../fields'
import { inlineText } from '../text/text'
import { FieldResults } from '../references'
import { walkInlineNodes } from '../text/walk'

export interface FieldIssue {
  readonly fieldId: string
  readonly blockId: string
  readonly fieldType: string
  readonly kind: 'missingTarget' | 'missingStyle' | 'unknownProperty' | 'staleResult' | 'lockedStaleResult'
  readonly currentText: string
  /** What the field would show if it were updated. */
  readonly expectedText?: string
  /**
   * False for a missing target and for a locked field, as an update would change neither.
   */
  readonly repairableByUpdate: boolean
}

const MISSING_KINDS: Readonly<Record<string, FieldIssue['kind']>> = {
  REF: 'missingTarget',
  PAGEREF: 'missingTarget',
  NOTEREF: 'missingTarget',
  STYLEREF: 'missingStyle',
}

/** Fields that point nowhere, or whose results are out of date. Generated lists are left to their own updates. */
export function documentFieldIssues(document: WordDocument): FieldIssue[] {
  const issues: FieldIssue[] = []
  // Made at the first field that needs it and then shared by the rest, so a document without such
  // fields doesn't pay for it.
  let results: FieldResults | undefined
  walkInlineNodes(document.blocks, (node, paragraph) => {
    if (node.type !== 'field' || paragraph.generatedList) return
    const result = (results ??= new FieldResults(document)).of(node)
    if (!result) return
    const currentText = inlineText(node.children)
    const fieldType = fieldTypeOf(node)
    const issue = { fieldId: node.id, blockId: paragraph.id, fieldType, currentText }
    // Missing comes before stale: such a field gets no expected text. Types outside the table
    // count as an unknown property.
    if (result.missing) {
      issues.push({ ...issue, kind: MISSING_KINDS[fieldType] ?? 'unknownProperty', repairableByUpdate: false })
    } else if (result.text !== currentText) {
      const kind = node.locked ? 'lockedStaleResult' : 'staleResult'
      issues.push({ ...issue, kind, expectedText: result.text, repairableByUpdate: !node.locked })
    }
  })
  return issues
}
