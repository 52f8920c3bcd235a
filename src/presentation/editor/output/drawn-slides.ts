import type { PptxDocument } from '../../model'
import { deckSlideOptions, type PartCache, placeTabs, RenderedSlide } from '../../render'

/** Slides beside the editor, in their own size; hidden ones are left out. The container is the caller’s to take away. */
export async function drawSlides(
  deck: PptxDocument,
  parts: PartCache,
  container: HTMLElement,
): Promise<readonly HTMLElement[]> {
  const drawn = deck.slides.flatMap((slide, index) =>
    slide.hidden ? [] : [new RenderedSlide(slide, { ...deckSlideOptions(deck, index, parts), media: 'poster' })],
  )
  container.append(...drawn.map(({ node }) => node))
  await Promise.all([document.fonts.ready, ...drawn.map((slide) => slide.ready())])
  for (const { node } of drawn) placeTabs(node)
  return drawn.map(({ node }) => node)
}
