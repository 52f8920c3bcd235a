import type { VsdxPage } from '../../model'
import { exportVsdxPageImage, resolveVsdxPageImageExportPage } from '../../render'

/** A page as it is seen where the drawing stands in another document. Sizes are CSS pixels. */
export async function pagePicture(pages: readonly VsdxPage[], pageId: number | undefined) {
  const page = pages.find(({ id }) => id === pageId) ?? pages.find(({ isBackground }) => !isBackground)
  if (!page) return undefined
  const blob = await exportVsdxPageImage(resolveVsdxPageImageExportPage(pages, page.id), { format: 'png' })
  return { blob, widthPx: page.width, heightPx: page.height }
}
