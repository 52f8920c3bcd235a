import type { PptxDocument } from '../../model'
import { deckSlideOptions, type PartCache, settleTexts, RenderedSlide } from '../../render'

/** Slides beside the editor, in their own size; without a choice of them, all but hidden ones. The container is the caller’s to take away. */
export async function drawSlides(
  deck: PptxDocument,
  parts: PartCache,
  container: HTMLElement,
  slides = deck.slides.filter(({ hidden }) => !hidden),
): Promise<readonly HTMLElement[]> {
  const drawn = slides.map(
    (slide) =>
      new RenderedSlide(slide, { ...deckSlideOptions(deck, deck.slides.indexOf(slide), parts), media: 'poster' }),
  )
  container.append(...drawn.map(({ node }) => node))
  await Promise.all([document.fonts.ready, ...drawn.map((slide) => slide.ready())])
  for (const { node } of drawn) settleTexts(node)
  return drawn.map(({ node }) => node)
}
