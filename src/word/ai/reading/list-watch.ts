import type { AiCommandInput } from '@/core/ai'
import { collectGeneratedLists, documentOutline, paragraphsOf, paragraphText, type WordDocument } from '@/word/model'

const MAKES_LISTS: ReadonlySet<string> = new Set([
  'toc.insert',
  'toc.options',
  'toc.update',
  'index.insert',
  'index.update',
  'authorities.update',
])

/** The generated lists that a call has made or made anew. */
export function renewedLists(
  before: WordDocument,
  after: WordDocument,
  commands: readonly AiCommandInput[],
): readonly string[] {
  const named = commands.filter(({ type }) => MAKES_LISTS.has(type)).map(({ listId }) => listId)
  const isAll = commands.some((command) => command.type === 'field.updateAll' && command['includeGeneratedLists'])
  const known = new Set(collectGeneratedLists(before).map(({ id }) => id))
  return collectGeneratedLists(after)
    .map(({ id }) => id)
    .filter((id) => isAll || named.includes(id) || !known.has(id))
}

interface ListState {
  readonly text: string
  /** What the document offered to list when the list was made. */
  readonly sources: string
}

/** What tables of contents and of figures are made of. */
function generatedListInputSignature(document: WordDocument): string {
  const headings = documentOutline(document).map(({ level, marker = '', text }) => `${level}:${marker}:${text}`)
  const captions = paragraphsOf(document).filter(({ styleId }) => styleId?.toLowerCase() === 'caption')
  return JSON.stringify([headings, captions.map(paragraphText)])
}

/** Tells when a table of contents no longer shows what the document says. */
export class GeneratedListWatch {
  private known = new Map<string, ListState>()

  /** Looks at the document again. Lists that were just updated are right, also when that changed nothing. */
  isStale(document: WordDocument, updatedLists: readonly string[] = []): boolean {
    const lists = collectGeneratedLists(document)
    if (lists.length === 0) {
      this.known.clear()
      return false
    }
    const blocks = new Map(document.blocks.map((block) => [block.id, block]))
    const sources = generatedListInputSignature(document)
    const now = lists.map(({ id, blockIds }): [string, ListState] => {
      const text = blockIds
        .map((blockId) => blocks.get(blockId))
        .map((block) => (block?.type === 'paragraph' ? paragraphText(block) : ''))
        .join('\n')
      const known = this.known.get(id)
      return [id, updatedLists.includes(id) || known?.text !== text ? { text, sources } : known]
    })
    this.known = new Map(now)
    return now.some(([, list]) => list.sources !== sources)
  }

  /** Another document took the place of this one. */
  restart(document: WordDocument): void {
    this.known.clear()
    this.isStale(document)
  }
}
