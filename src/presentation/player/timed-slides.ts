import { onScopeDispose, watch } from 'vue'
import type { SlideShow } from './slide-show'
import { timelineOf } from './steps'
import { slideChangeOf } from './transitions'

/** How often a film that outlasts its slide's time is looked at. */
const PATIENCE = 250

/**
 * Lets slides go on by themselves after the time that the file gives them, but not before what plays on them has ended.
 * What waits for clicks comes in even parts of that time.
 */
export function useTimedSlides(show: SlideShow): void {
  let waiting: ReturnType<typeof setTimeout> | undefined
  const goOnAfter = (milliseconds: number) => {
    waiting = setTimeout(() => (show.isFilmRunning ? goOnAfter(PATIENCE) : show.next()), milliseconds)
  }
  watch(
    () => [show.current, show.state.step, show.state.isPaused, show.state.blackout],
    () => {
      clearTimeout(waiting)
      const { current, advanceAfterMs, state } = show
      if (!current || advanceAfterMs === undefined || state.isPaused || state.blackout) return
      const { automatic, clicks } = timelineOf(current.slide)
      const playing = state.step === 0 ? automatic : (clicks[state.step - 1] ?? [])
      const change = state.step === 0 ? slideChangeOf(current.slide.transition) : undefined
      const share = advanceAfterMs / (clicks.length + 1)
      goOnAfter((change?.durationMs ?? 0) + Math.max(share, ...playing.map(({ endMs }) => endMs)))
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(waiting))
}
