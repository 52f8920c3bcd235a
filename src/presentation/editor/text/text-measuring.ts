/*
 * Measures a text element by drawing a copy of it in a hidden place on the page, letting its texts
 * settle, reading the layout and removing it again. One drawing at full font size gives most of
 * the numbers. The shown height and the suggested scale are getters, which draw again only when
 * they are read and the first drawing can't answer them. Without a part cache or a text body there
 * is no result.
 */
import { fittingFontScale, lineReductionAt, type PptxTextElement } from '../../model'
import { deckSlideOptions, type PartCache, RenderedSlide, settleTexts } from '../../render'
import type { TextMeasurer } from '../../session'

/** Draws a text out of sight to see how much room it takes. */
export function createTextMeasurer(parts: () => PartCache | undefined): TextMeasurer {
  return (deck, slide, element) => {
    const cache = parts()
    if (!cache) return undefined
    // A slide that isn't in the deck gives -1, which becomes the first index.
    const index = Math.max(
      0,
      deck.slides.findIndex(({ id }) => id === slide.id),
    )
    const { fontScale: shownScale = 100, lineSpacingReduction } =
      element.autoFit?.type === 'normal' ? element.autoFit : {}
    const heightAt = (fontScale: number, reduction?: number) => {
      const autoFit: PptxTextElement['autoFit'] = {
        type: 'normal',
        fontScale,
        ...(reduction !== undefined && { lineSpacingReduction: reduction }),
      }
      // The bounding rectangle of a turned text would be that of its turned outline, so the copy
      // stands upright.
      const probe: PptxTextElement = { ...element, rotation: 0, autoFit }
      const drawn = new RenderedSlide({ ...slide, elements: [probe] }, deckSlideOptions(deck, index, cache))
      const place = document.createElement('div')
      // A hidden place still takes part in layout, whereas one with display none would measure
      // zero everywhere.
      Object.assign(place.style, {
        position: 'fixed',
        left: '0',
        top: '0',
        visibility: 'hidden',
        pointerEvents: 'none',
      })
      place.append(drawn.node)
      document.body.append(place)
      // The place leaves the page even if settling or measuring throws, so no drawings pile up.
      try {
        settleTexts(drawn.node)
        return roomOf(drawn.node, element)
      } finally {
        place.remove()
      }
    }
    const full = heightAt(100)
    if (!full) return undefined
    const room = element.height - full.around
    // One pixel of tolerance keeps rounding from counting as overflow: with a room of 130, a text
    // of 131 fits and one of 132 doesn't.
    const overflowsY = full.text > room + 1
    const hundredths = (value: number) => Math.round(value * 100) / 100
    return {
      suggestedHeight: hundredths(full.text + full.around),
      requiredHeight: hundredths(full.text - full.padding),
      // Draws again only if the element is shown with a scale other than 100 or with reduced line
      // spacing.
      get shownHeight() {
        const isFull = shownScale === 100 && !lineSpacingReduction
        const shown = isFull ? full : heightAt(shownScale, lineSpacingReduction)!
        return shown.text - shown.padding
      },
      availableHeight: Math.max(0, hundredths(room - full.padding)),
      overflowsY,
      get suggestedFontScale() {
        if (!overflowsY) return 100
        // Looks for a scale under the same tolerance as above. Each scale that is tried is drawn
        // with the line reduction that goes with it.
        return fittingFontScale(room + 1, full.text, (scale) => heightAt(scale, lineReductionAt(element, scale))!.text)
      },
      requiredWidth: hundredths(full.requiredWidth),
      availableWidth: hundredths(full.availableWidth),
    }
  }
}

/**
 * The text height includes the padding, so callers subtract it where they want the lines alone.
 */
function roomOf(node: HTMLElement, { height, wrap }: PptxTextElement) {
  const body = node.querySelector<HTMLElement>('.qrn-kit-pptx-text-body')
  const flow = body?.querySelector<HTMLElement>('.qrn-kit-pptx-text')
  if (!body || !flow) return undefined
  // Columns are as high as their box, and tell how much of it they need only where they are equally long.
  if (flow.dataset.columns) flow.dataset.overflows = 'true'
  const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(body)
  const padding = parseFloat(paddingTop) + parseFloat(paddingBottom)
  const text = flow.offsetHeight + padding
  // Lines that never break may be shorter than the box.
  if (wrap === 'none') Object.assign(flow.style, { inlineSize: 'max-content', minInlineSize: '0' })
  // A range over the contents also takes in lines that stick out of the flow, which the flow's own
  // width would miss.
  const written = document.createRange()
  written.selectNodeContents(flow)
  return {
    text,
    padding,
    // What the outline leaves free around the text belongs to the box.
    around: height - body.clientHeight,
    requiredWidth: written.getBoundingClientRect().width,
    availableWidth: body.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight),
  }
}
