/*
 * Draws one page of a drawing's bytes as a picture, with the open fonts installed first so that
 * texts find them.
 */
import { installOpenFonts } from '@/text/fonts/view'
import type { Drawings } from '../../../tools/look/drawing'
import { openVsdxEditing } from '../session'
import { exportVsdxPageImage, resolveVsdxPageImageExportPage } from './page-image'

const draw: Drawings[string] = async (bytes, { page }) => {
  await installOpenFonts()
  const { session } = await openVsdxEditing(bytes)
  const pages = session.peekPages()
  // Pages count from 1 and backgrounds are left out; a number beyond the last gives the first
  // page.
  const shown = pages.filter(({ isBackground }) => !isBackground)[page - 1] ?? pages[0]!
  return exportVsdxPageImage(resolveVsdxPageImageExportPage(pages, shown.id), { width: shown.width * 2 })
}

export const drawings: Drawings = { vsdx: draw, vsdm: draw }
