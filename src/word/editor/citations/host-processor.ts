import {
  type CitationCluster,
  type CitationLibrary,
  type DocxCommand,
  parseCitationField,
  walkInlineNodes,
  type WordDocument,
} from '@/word/model'

export interface CitationProcessorInput {
  readonly library: CitationLibrary
  /** Ids of the cited sources, by their first citation. */
  readonly citationOrder: readonly string[]
}

/** Words citations and bibliographies in place of the built-in styles. */
export interface HostCitationProcessor {
  formatCluster(cluster: CitationCluster, input: CitationProcessorInput): Promise<string>
  /** One entry for each work: a text, or stretches `{ text, italic }` of one. */
  formatBibliography(input: CitationProcessorInput): Promise<readonly unknown[]>
}

/** One for all styles, or what knows the one of a style. */
export type HostCitationProcessors =
  | HostCitationProcessor
  | ((styleId: string) => HostCitationProcessor | null | undefined)

export const processorOf = (
  processors: HostCitationProcessors | null | undefined,
  styleId: string,
): HostCitationProcessor | undefined =>
  (typeof processors === 'function' ? processors(styleId) : processors) ?? undefined

/** Writes all citations and bibliographies of a document with the host's words. */
export async function hostCitationCommands(
  processor: HostCitationProcessor,
  document: WordDocument,
  input: CitationProcessorInput,
): Promise<readonly DocxCommand[]> {
  const clusters: { readonly id: string; readonly cluster: CitationCluster }[] = []
  walkInlineNodes(document.blocks, (node) => {
    const cluster = node.type === 'field' ? parseCitationField(node.instruction) : undefined
    if (cluster) clusters.push({ id: node.id, cluster })
  })
  const [texts, renderedEntries] = await Promise.all([
    Promise.all(clusters.map(async ({ id, cluster }) => [id, await processor.formatCluster(cluster, input)] as const)),
    processor.formatBibliography(input),
  ])
  return [
    { type: 'citation.updateAll', renderedTextByFieldId: Object.fromEntries(texts) },
    { type: 'bibliography.update', renderedEntries },
  ]
}
