import { textWith } from '@/text/search'
import {
  collectReferenceTargets,
  fieldTypeOf,
  type GeneratedList,
  inlineLength,
  inlineOffsetOf,
  inlineText,
  parseFieldInstruction,
  paragraphText,
  REFERENCE_FIELD_TYPES,
  walkInlineNodes,
  type WordDocument,
} from '@/word/model'

/** A cross-reference as a list shows it. */
export interface ReferenceListing {
  readonly id: string
  readonly blockId: string
  readonly fieldType: string
  readonly instruction: string
  /** The paragraph around it. */
  readonly preview: string
  /** What it points to: a text, else the name of the place; nothing when there is neither. */
  readonly source?: string
  readonly isBroken: boolean
  /** The kind of the list that holds it, such as "tableOfContents"; nothing in the text itself. */
  readonly listKind?: GeneratedList['kind']
  /** Offsets in its paragraph. */
  readonly start: number
  readonly end: number
}

export type ReferenceFilter = 'all' | 'document' | 'generated' | 'broken'

const MOST = 180
const collapsed = (text: string) => text.replace(/\s+/g, ' ').trim()
const short = (text: string) => (text.length > MOST ? `${text.slice(0, MOST - 3).trimEnd()}…` : text)
/** What word processors write where a target is gone. */
const ERROR_RESULT = /^(error!|fehler!|erreur\s*!|错误[!！]|錯誤[!！])/i

export function listReferences(document: WordDocument): ReferenceListing[] {
  const names = new Map(
    collectReferenceTargets(document).flatMap(({ bookmarkName, label }) =>
      bookmarkName ? [[bookmarkName, label]] : [],
    ),
  )
  const found: ReferenceListing[] = []
  walkInlineNodes(document.blocks, (node, paragraph) => {
    if (node.type !== 'field' || !REFERENCE_FIELD_TYPES.includes(fieldTypeOf(node))) return
    const target = node.target ?? parseFieldInstruction(node.instruction).target
    const text = collapsed(inlineText(node.children))
    const source = (target && collapsed(names.get(target) ?? '')) || target
    const start = inlineOffsetOf(paragraph.children, node.id) ?? 0
    found.push({
      id: node.id,
      blockId: paragraph.id,
      fieldType: fieldTypeOf(node),
      instruction: node.instruction,
      preview: short(collapsed(paragraphText(paragraph)) || text || `${fieldTypeOf(node)} ${source ?? ''}`.trim()),
      ...(source && { source }),
      isBroken: node.missing === true || ERROR_RESULT.test(text),
      ...(paragraph.generatedList && { listKind: paragraph.generatedList.kind }),
      start,
      end: start + inlineLength(node.children),
    })
  })
  return found
}

export function filterReferences(
  references: readonly ReferenceListing[],
  filter: ReferenceFilter,
  search: string,
): readonly ReferenceListing[] {
  const isFound = textWith(search)
  const passes = ({ listKind, isBroken }: ReferenceListing) =>
    filter === 'all' || (filter === 'broken' ? isBroken : (listKind === undefined) === (filter === 'document'))
  return references.filter(
    (one) => passes(one) && [one.preview, one.fieldType, one.source, one.instruction].some(isFound),
  )
}
