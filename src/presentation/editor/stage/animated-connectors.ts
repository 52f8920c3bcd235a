/*
 * Redraws a slide frame by frame while its animations play, so that connectors follow the shapes
 * they are attached to. Each frame measures the attached elements that are moving, has
 * followingConnectors work out the connectors from that, and updates the rendered slide. The loop
 * ends without drawing once the slide is no longer current, or with one last update from the
 * unchanged slide once the animations have finished.
 */
import { followingConnectors, type PptxElement, type PptxSlide } from '../../model'
import type { RenderedSlide } from '../../render'

/** Connectors that animations move themselves are left to them. */
const isStill = (slide: PptxSlide, { id }: PptxElement) =>
  slide.animations?.every(({ targetElementId }) => targetElementId !== id) !== false

/** While animations play on the slide, connectors stay at what they hold on to. They stand as before when all is over. */
export function keepConnected(
  rendered: RenderedSlide,
  slide: PptxSlide,
  { isCurrent, finished }: { readonly isCurrent: () => boolean; readonly finished: Promise<void> },
): void {
  const held = new Set(
    slide.elements.flatMap((one) =>
      one.type === 'shape' && one.connector && isStill(slide, one)
        ? [one.connector.start.elementId, one.connector.end.elementId]
        : [],
    ),
  )
  // An end that holds on to nothing has no id. Without this, loose connectors alone would keep the
  // loop running.
  held.delete(undefined)
  if (!held.size) return
  let isOver = false
  void finished.finally(() => (isOver = true))

  /** Where an element stands on the screen now, in the slide's pixels. */
  function shown(element: PptxElement): PptxElement | undefined {
    const node = rendered.elementNode(element.id)
    if (!node?.getAnimations({ subtree: false }).some(({ playState }) => playState === 'running')) return undefined
    const [whole, box] = [rendered.node.getBoundingClientRect(), node.getBoundingClientRect()]
    const scale = whole.width / Math.max(1, rendered.node.offsetWidth)
    if (!(scale > 0)) return undefined
    // The box around a turned element is larger than the element, so its own size is kept. The
    // middle is the same for both, which is why the place is taken from there.
    const [width, height] = element.rotation ? [element.width, element.height] : [box.width / scale, box.height / scale]
    // At a scale of 0.5, a box 100 from the slide's left and 50 wide has its middle at 125, thus
    // 250 on the slide; with a width of 100, x is 200.
    const [x, y] = [box.left + box.width / 2 - whole.left, box.top + box.height / 2 - whole.top]
    return { ...element, x: x / scale - width / 2, y: y / scale - height / 2, width, height }
  }

  function draw() {
    if (!isCurrent()) return
    if (isOver) return rendered.update(slide)
    const changes = slide.elements.flatMap((element): [PptxElement, PptxElement][] => {
      const now = held.has(element.id) ? shown(element) : undefined
      return now ? [[element, now]] : []
    })
    const following = followingConnectors(slide.elements, changes)
    const next = (one: PptxElement) => (isStill(slide, one) && following.get(one)) || one
    rendered.update(following.size ? { ...slide, elements: slide.elements.map(next) } : slide)
    requestAnimationFrame(draw)
  }
  requestAnimationFrame(draw)
}
