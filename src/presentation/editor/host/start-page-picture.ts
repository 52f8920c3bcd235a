import { previewMarks } from '@/core/host'
import { deckSlideOptions, settleTexts, RenderedSlide } from '../../render'
import type { PresentationEditor } from '../editor-context'

/**
 * Draws the current slide unseen for the start page's picture where the stage shows it otherwise: a text that is typed in
 * stands above the slide there, and empty placeholders say what belongs into them. The answer ends that.
 */
export function drawForPicture({ deck, selection, text, view }: PresentationEditor): () => void {
  const { value: slide } = selection.slide
  const { value: scroller } = view.scroller
  const { value: document } = deck.document
  const { value: parts } = deck.parts
  const isOtherwise = text.place.value !== undefined || !!view.sheet.value?.querySelector('[data-prompt]')
  if (!slide || !scroller || !document || !parts || !isOtherwise) return () => {}

  const { width, height } = document.slideSize
  const drawn = new RenderedSlide(slide, {
    ...deckSlideOptions(document, selection.slideIndex.value, parts),
    media: 'poster',
  })
  // The address of a slide belongs to the one that people read.
  drawn.node.removeAttribute('id')
  const page = window.document.createElement('div')
  page.className = 'qrn-kit-pptx-slide-view'
  for (const [name, value] of Object.entries(previewMarks.page)) page.setAttribute(name, value)
  page.style.cssText = `width: ${width}px; height: ${height}px`
  page.append(drawn.node)
  const unseen = window.document.createElement('div')
  unseen.inert = true
  unseen.style.cssText = 'position: fixed; top: 0; left: -10000px'
  unseen.append(page)
  // The first page of an editor is taken. Beside the stage, no assistant finds its words there twice.
  scroller.before(unseen)
  settleTexts(drawn.node)
  return () => unseen.remove()
}
