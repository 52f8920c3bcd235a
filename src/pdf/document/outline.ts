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

/** Where the entry with this id leads. */
export async function destinationOfEntry(proxy: PDFDocumentProxy, id: string): Promise<unknown> {
  let items = (await proxy.getOutline()) ?? []
  let destination: unknown
  for (const position of id.split('.')) {
    const node = items[Number(position) - 1]
    destination = node?.dest
    items = node?.items ?? []
  }
  return destination
}

/** A destination by name, or the list that a name stands for. */
async function explicitDestination(proxy: PDFDocumentProxy, destination: unknown): Promise<readonly unknown[]> {
  const explicit = typeof destination === 'string' ? await proxy.getDestination(destination) : destination
  return Array.isArray(explicit) ? (explicit as unknown[]) : []
}

async function pageOfDestination(proxy: PDFDocumentProxy, destination: unknown): Promise<number | undefined> {
  const [target] = await explicitDestination(proxy, destination)
  if (typeof target === 'number') return target + 1
  if (typeof target !== 'object' || target === null) return undefined
  try {
    return (await proxy.getPageIndex(target as Parameters<PDFDocumentProxy['getPageIndex']>[0])) + 1
  } catch {
    // It names a page that isn't there.
    return undefined
  }
}

export interface PdfDestinationPlace {
  readonly pageNumber: number
  /** How far down the page it is, as a share of its height. */
  readonly top: number
}

/** Which of a destination's numbers say how far up and how far right it is. */
const coordinates: Readonly<Record<string, { readonly up: number; readonly right?: number }>> = {
  XYZ: { up: 3, right: 2 },
  FitH: { up: 2 },
  FitBH: { up: 2 },
  FitR: { up: 5, right: 2 },
}

export async function placeOfDestination(
  proxy: PDFDocumentProxy,
  destination: unknown,
): Promise<PdfDestinationPlace | undefined> {
  const pageNumber = await pageOfDestination(proxy, destination)
  if (!pageNumber || pageNumber > proxy.numPages) return undefined
  const explicit = await explicitDestination(proxy, destination)
  const { up, right = -1 } = coordinates[(explicit[1] as { readonly name?: string } | null)?.name ?? ''] ?? {}
  const [x, y] = [explicit[right], up && explicit[up]]
  if (typeof y !== 'number') return { pageNumber, top: 0 }
  const viewport = (await proxy.getPage(pageNumber)).getViewport({ scale: 1 })
  const [, top] = viewport.convertToViewportPoint(typeof x === 'number' ? x : 0, y) as [number, number]
  return { pageNumber, top: Math.min(1, Math.max(0, top / viewport.height)) }
}
