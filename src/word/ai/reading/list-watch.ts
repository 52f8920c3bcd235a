import { collectGeneratedLists, documentOutline, paragraphsOf, paragraphText, type WordDocument } from '@/word/model'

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
  isStale(document: WordDocument, updatedLists: readonly unknown[] | 'all' = []): boolean {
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
      const isUpdated = updatedLists === 'all' || updatedLists.includes(id)
      return [id, isUpdated || known?.text !== text ? { text, sources } : known]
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
