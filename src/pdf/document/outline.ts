import type { PDFDocumentProxy } from 'pdfjs-dist'

export interface PdfOutlineEntry {
  /** Its position, such as "1.2". */
  readonly id: string
  readonly title: string
  /** 1 at the top. */
  readonly level: number
  readonly pageNumber?: number
  readonly url?: string
}

type OutlineNode = Awaited<ReturnType<PDFDocumentProxy['getOutline']>>[number]

/** The bookmarks of a document, each followed by those below it. */
export async function readOutline(proxy: PDFDocumentProxy): Promise<readonly PdfOutlineEntry[]> {
  const entries: PdfOutlineEntry[] = []
  const read = async (nodes: readonly OutlineNode[], prefix: string, level: number) => {
    for (const [index, { title, url, dest, items }] of nodes.entries()) {
      const id = `${prefix}${index + 1}`
      const pageNumber = await pageOfDestination(proxy, dest)
      entries.push({
        id,
        title: title.trim() || `Section ${id}`,
        level,
        ...(pageNumber && { pageNumber }),
        ...(url && { url }),
      })
      await read(items, `${id}.`, level + 1)
    }
  }
  await read((await proxy.getOutline()) ?? [], '', 1)
  return entries
}

/** A destination by name, or the list that a name stands for. */
export async function pageOfDestination(proxy: PDFDocumentProxy, destination: unknown): Promise<number | undefined> {
  const explicit = typeof destination === 'string' ? await proxy.getDestination(destination) : destination
  const [target] = Array.isArray(explicit) ? (explicit as unknown[]) : []
  if (typeof target === 'number') return target + 1
  if (typeof target !== 'object' || target === null) return undefined
  try {
    return (await proxy.getPageIndex(target as Parameters<PDFDocumentProxy['getPageIndex']>[0])) + 1
  } catch {
    // It names a page that isn't there.
    return undefined
  }
}
