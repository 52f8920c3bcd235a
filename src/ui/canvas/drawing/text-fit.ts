/*
 * Finds one shared scale for shrinking texts by trying ever smaller ones against the rendered
 * page. A change of such shapes or of fonts calls refit, which hands fit to whenShown; fit sets
 * the scale, lets Vue render it through the two style functions, and measures again with
 * overflows.
 */
import { nextTick, onBeforeUnmount, onMounted, ref, watch } from 'vue'
import type { CSSProperties } from 'vue'
import { whenShown } from '@/ui/base'
import type { DrawingElement, DrawingTextRun } from '@/graphics/shapes'

const LEAST = 0.25
const STEP = 0.05

export type DrawingTextFit = ReturnType<typeof useDrawingTextFit>

/**
 * One scale for the texts of all shapes that shrink theirs to fit, so that they keep their sizes to one another. Found
 * anew whenever such a shape changes or fonts have arrived.
 */
export function useDrawingTextFit(canvas: () => HTMLElement | undefined, elements: () => readonly DrawingElement[]) {
  const scale = ref(1)
  let latestRun = 0

  async function fit() {
    // A newer run or the unmount raises the counter, so an older loop stops after its await
    // instead of writing the scale too.
    const run = ++latestRun
    scale.value = 1
    await nextTick()
    while (run === latestRun && scale.value > LEAST && overflows(canvas())) {
      // Rounding keeps floating-point remains out of the steps 1, 0.95, 0.9 and so on; after at
      // most 15 of them the scale is 0.25 and the loop ends, even if a text still overflows.
      scale.value = Math.max(LEAST, Math.round((scale.value - STEP) * 100) / 100)
      await nextTick()
    }
  }

  watch(
    () => elements().filter(({ textFit }) => textFit === 'shrink'),
    (now, before) => {
      // filter gives a new array each time, so only comparing the elements themselves tells
      // whether a shrinking shape has changed.
      if (now.length !== before.length || now.some((element, i) => element !== before[i])) refit()
    },
    { flush: 'post' },
  )
  let leave = () => {}
  function refit() {
    leave()
    const shown = canvas()
    if (shown) leave = whenShown(shown, () => void fit())
  }
  onMounted(() => {
    refit()
    void document.fonts.ready.then(refit)
    document.fonts.addEventListener('loadingdone', refit)
  })
  onBeforeUnmount(() => {
    latestRun++
    leave()
    document.fonts.removeEventListener('loadingdone', refit)
  })

  function sizeFor(element: DrawingElement, size: number | undefined): CSSProperties {
    if (element.textFit !== 'shrink' || !size || scale.value >= 1) return {}
    // 11 at a scale of 0.85 gives 9.35pt.
    return { fontSize: `${Math.round(size * scale.value * 100) / 100}pt` }
  }
  return {
    textFitShapeStyle: (element: DrawingElement) => sizeFor(element, element.textFormat?.fontSizePt),
    textFitRunStyle: (element: DrawingElement, run: DrawingTextRun) => sizeFor(element, run.format?.fontSizePt),
  }
}

/** Whether a text that shrinks still needs more room than its shape has. */
function overflows(canvas: HTMLElement | undefined): boolean {
  return [...(canvas?.querySelectorAll<HTMLElement>('[data-ui-drawing-text-fit]') ?? [])].some((box) => {
    const text = box.querySelector<HTMLElement>('.qrn-kit-ui-drawing-canvas__shape-text')
    if (!text) return false
    const style = getComputedStyle(box)
    const height = box.clientHeight - parseFloat(style.paddingTop) - parseFloat(style.paddingBottom)
    const width = box.clientWidth - parseFloat(style.paddingLeft) - parseFloat(style.paddingRight)
    // Scroll and client sizes are whole pixels, so a difference of one may be mere rounding. A box
    // without measurable room is passed over, or it would push the scale to its least.
    return (height > 0 && text.scrollHeight > height + 1) || (width > 0 && text.scrollWidth > width + 1)
  })
}
