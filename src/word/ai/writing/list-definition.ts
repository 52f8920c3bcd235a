/*
 * Completes a partly written list definition, so that the resulting command carries all levels of
 * its base. Unusable combinations of action, list and definition throw first; a command without a
 * definition then passes through as it is.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  builtInNumberingDefinition,
  type DocxCommand,
  findParagraph,
  type NumberingDefinition,
  type NumberingLevel,
  type WordDocument,
} from '@/word/model'
import { invalid } from '../errors'

interface WrittenDefinition {
  readonly kind: NumberingDefinition['kind']
  readonly name?: string
  readonly levels: readonly (Partial<NumberingLevel> & Pick<NumberingLevel, 'level'>)[]
}

/** A change of lists. Callers name the levels that differ: from the usual ones, or from those that a list has. */
export function changeList(document: WordDocument, command: AiCommandInput): DocxCommand<'paragraph.list'> {
  const { definition, ...rest } = command as unknown as Omit<DocxCommand<'paragraph.list'>, 'definition'> & {
    readonly definition?: WrittenDefinition
  }
  const isUpdate = rest.action === 'updateDefinition'
  if (rest.action === 'apply' && rest.listId === undefined && !definition) {
    const message = 'apply needs a listId or a definition. To make a usual list, use paragraph.format with a listType.'
    throw invalid(message, { path: 'listId' })
  }
  if (isUpdate && !definition) throw invalid('updateDefinition needs a definition.', { path: 'definition' })
  if (!definition) return rest
  const { kind, levels, name } = definition
  // The first block alone decides which list is updated, even when the command names several.
  const first = findParagraph(document, rest.blockIds[0]!)
  const listId = first?.listId ?? first?.numbering?.id
  const old = isUpdate ? document.numberingDefinitions.find(({ id }) => id === listId) : undefined
  // Applying always starts from the built-in definition of the kind, as does an update whose list
  // has no definition in the document.
  const base = old ?? builtInNumberingDefinition('', kind, name ?? '')
  // Keyed by level number, so the order doesn't matter and a later duplicate wins. Naming just
  // level 2 changes its given fields and keeps the rest.
  const changes = new Map(levels.map((level) => [level.level, level]))
  return {
    ...rest,
    definition: {
      ...base,
      kind,
      ...(name !== undefined && { name }),
      levels: base.levels.map((level) => ({ ...level, ...changes.get(level.level) })),
    },
  }
}
