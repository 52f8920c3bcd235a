/*
 * Renders EMF and WMF bytes alike to a PNG on white, after the open fonts have been installed.
 */
import { installOpenFonts } from '@/text/fonts/view'
import type { Drawings } from '../../../../tools/look/drawing'
import { renderMetafileToPng } from './index'

const draw: Drawings[string] = async (bytes) => {
  await installOpenFonts()
  const { blob } = await renderMetafileToPng(bytes, { errorMode: 'warn', backgroundColor: 'white' })
  return blob
}

export const drawings: Drawings = { emf: draw, wmf: draw }
