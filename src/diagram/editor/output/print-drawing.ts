import { printSheets } from '@/ui/document'
import type { VsdxPage } from '../../model'
import { drawPages } from './drawn-pages'

/** Opens the system's print dialog with each page on a sheet of its size. */
export const printDrawing = (pages: readonly VsdxPage[]): Promise<void> =>
  printSheets(async (layer) => {
    const drawn = await drawPages(pages, layer)
    return drawn.map(({ page: { width, height }, svg }) => ({ node: svg, width, height }))
  })
