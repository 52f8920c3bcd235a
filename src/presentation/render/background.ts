/*
 * Decides what lies behind a slide and builds the element that shows it. backgroundOf settles on
 * one fill, and renderBackground turns a fill into a layer with a colour, a gradient or a picture.
 */
import type { PptxFill, PptxSlide } from '../model'
import { isPainted } from './paint/colors'
import { gradientFillCss } from './paint/gradients'
import { createNode } from './nodes'
import { paintPicture } from './paint/picture-fill'
import type { SlideContext } from './rendering'

/** The fill behind a slide: its own, else what layout or master give. */
export function backgroundOf(
  slide: Pick<PptxSlide, 'background' | 'backgroundFill' | 'inheritedBackground' | 'inheritedBackgroundFill'>,
): PptxFill {
  const { backgroundFill, background, inheritedBackgroundFill, inheritedBackground } = slide
  // On each level a full fill record wins over a plain colour, and the slide's own level is asked
  // first.
  if (backgroundFill) return backgroundFill
  if (background) return { type: 'solid', color: background }
  return inheritedBackgroundFill ?? { type: 'solid', color: inheritedBackground ?? '#FFFFFF' }
}

/** The layer behind everything; slides without a fill are white. */
export function renderBackground(context: SlideContext, fill: PptxFill): HTMLElement {
  const { type, color, resolved, gradient, image } = fill
  // The colour under gradients and pictures. Values with a bracket, such as "rgba(…)", are passed
  // over here, though a solid fill may use them.
  const plain = [color, resolved].find((one) => isPainted(one) && !one.includes('('))
  const layer = createNode(context.document, 'div', 'slide-background', {
    'background-color': type === 'solid' && isPainted(color) ? color : (plain ?? '#FFFFFF'),
    'background-image': gradient && type === 'gradient' ? gradientFillCss(gradient, context.slideSize) : undefined,
  })
  if (type === 'image' && image) paintPicture(context, layer, image, context.slideSize, image.crop, 'Slide background')
  return layer
}
