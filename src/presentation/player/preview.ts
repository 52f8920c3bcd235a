import type { PptxSlide } from '../model'
import type { RenderedSlide } from '../render'
import { SlideStage } from './stage'
import { slideChangeOf } from './transitions'

export interface SlidePreview {
  /** Resolves when everything has played or was stopped; the slide then looks as before. */
  readonly finished: Promise<void>
  stop(): void
}

/** Between the steps that a show would start with clicks. */
const PAUSE = 300

/**
 * Plays the transition and the animations of a slide where it stands, one click after the other. With `animationIds` only
 * these play.
 */
export function previewSlide(
  rendered: RenderedSlide,
  slide: PptxSlide,
  size: { readonly width: number; readonly height: number },
  parts: {
    readonly transition?: boolean
    readonly animations?: boolean
    readonly animationIds?: readonly string[]
  } = {},
): SlidePreview {
  const { transition = false, animations = true, animationIds } = parts
  const chosen = slide.animations?.filter(({ id }) => animations && (!animationIds || animationIds.includes(id))) ?? []
  const stage = new SlideStage(rendered, { ...slide, animations: chosen }, size)
  let isStopped = false
  let stopWaiting = () => {}
  const wait = (milliseconds: number) =>
    new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, milliseconds)
      stopWaiting = () => {
        clearTimeout(timer)
        resolve()
      }
    })

  const play = async () => {
    const change = transition ? slideChangeOf(slide.transition) : undefined
    if (chosen.length > 0) stage.prepare()
    if (change && change.next.length > 0) {
      const { durationMs: duration, easing, next } = change
      rendered.node.animate(next, { duration, easing })
      await wait(duration)
    }
    if (chosen.length === 0) return
    for (let click = 0; click <= stage.timeline.clicks.length && !isStopped; click += 1) {
      const step = click === 0 ? stage.timeline.automatic : stage.timeline.clicks[click - 1]!
      stage.showAfter(click)
      if (step.length > 0) await wait(Math.max(...step.map(({ endMs }) => endMs)) + PAUSE)
    }
  }
  const finished = play().finally(() => stage.release())
  return {
    finished,
    stop() {
      isStopped = true
      stopWaiting()
    },
  }
}
