import type { PptxTextElement } from '../../model'
import { deckSlideOptions, type PartCache, RenderedSlide } from '../../render'
import type { TextMeasurer } from '../../session'

/** Shrunken text never gets smaller than this, in percent. */
const SMALLEST = 25

/** Draws a text out of sight to see how much room it takes. */
export function createTextMeasurer(parts: () => PartCache | undefined): TextMeasurer {
  return (deck, slide, element) => {
    const { value: cache } = { value: parts() }
    if (!cache) return undefined
    const place = document.createElement('div')
    Object.assign(place.style, { position: 'fixed', left: '0', top: '0', visibility: 'hidden', pointerEvents: 'none' })
    document.body.append(place)
    const index = Math.max(
      0,
      deck.slides.findIndex(({ id }) => id === slide.id),
    )
    const heightAt = (fontScale: number) => {
      const autoFit: PptxTextElement['autoFit'] = { type: 'normal', fontScale }
      const probe: PptxTextElement = { ...element, rotation: 0, autoFit }
      const drawn = new RenderedSlide({ ...slide, elements: [probe] }, deckSlideOptions(deck, index, cache))
      place.replaceChildren(drawn.node)
      const body = drawn.node.querySelector<HTMLElement>('.qrn-kit-pptx-text-body')
      const flow = body?.querySelector<HTMLElement>('.qrn-kit-pptx-text')
      if (!body || !flow) return undefined
      // What the outline leaves free around the text belongs to the box.
      const around = element.height - body.clientHeight
      const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(body)
      const written = document.createRange()
      written.selectNodeContents(flow)
      const padding = parseFloat(paddingTop) + parseFloat(paddingBottom)
      return {
        text: flow.offsetHeight + padding,
        padding,
        around,
        requiredWidth: written.getBoundingClientRect().width,
        availableWidth: body.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight),
      }
    }
    try {
      const full = heightAt(100)
      if (!full) return undefined
      const room = element.height - full.around
      const overflowsY = full.text > room + 1
      let suggestedFontScale = 100
      for (let scale = 95; overflowsY && scale >= SMALLEST; scale -= 5) {
        suggestedFontScale = scale
        if (heightAt(scale)!.text <= room + 1) break
      }
      const hundredths = (value: number) => Math.round(value * 100) / 100
      return {
        suggestedHeight: hundredths(full.text + full.around),
        requiredHeight: hundredths(full.text - full.padding),
        availableHeight: Math.max(0, hundredths(room - full.padding)),
        overflowsY,
        suggestedFontScale,
        requiredWidth: hundredths(full.requiredWidth),
        availableWidth: hundredths(full.availableWidth),
      }
    } finally {
      place.remove()
    }
  }
}
