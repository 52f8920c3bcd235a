/*
 * Draws one page of a presentation for the look tool: the kernel parses the bytes into a model,
 * and a RenderedSlide turns one of its slides into a node in the page. Pptx and pptm share this
 * path.
 */
import { loadKernel, OfficeKernelInstance } from '@/core/kernels'
import { installOpenFonts } from '@/text/fonts/view'
import type { Drawings } from '../../../tools/look/drawing'
import type { PptxRenderAnswer, PptxResource } from '../model'
import { createPartSource, PartCache, settleTexts, RenderedSlide } from '.'

const draw: Drawings[string] = async (bytes, { page }) => {
  await installOpenFonts()
  const kernel = await OfficeKernelInstance.create(await loadKernel('pptx-kernel'))
  kernel.request({ op: 'configure', renderSnapshot: { detached: true } })
  const { model } = kernel.open<PptxRenderAnswer>(bytes)
  const parts = new PartCache(
    createPartSource((request) => kernel.request<PptxResource | null>({ op: 'readResource', ...request })),
  )
  // Pages count from 1, and a page past the end gives the last slide: page 9 of 5 becomes index 4.
  const index = Math.min(page, model.slides.length) - 1
  const { firstSlideNumber } = model.properties?.presentation ?? {}
  const slide = new RenderedSlide(model.slides[index]!, {
    slideSize: model.slideSize,
    parts,
    index,
    firstSlideNumber,
    media: 'poster',
  })
  document.body.append(slide.node)
  await slide.ready()
  await document.fonts.ready
  // Texts settle last, once the slide is attached and ready and the fonts have loaded.
  settleTexts(slide.node)
  return slide.node
}

export const drawings: Drawings = { pptx: draw, pptm: draw }
