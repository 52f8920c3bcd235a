import { fetchedAhead } from '@/ui/base'

/** The show is a page of its own: it loads when somebody presents. */
export const loadPresentationPlayer = fetchedAhead(() => import('./PresentationPlayer.vue'))

export { offersPresenterView, type PresentationHost } from './audience'
export { effectNameOf } from './effects'
export { type AnimationStep, resolveAnimationSchedule, type SlideTimeline } from './steps'
export { previewSlide, type SlidePreview } from './preview'
export { speakerNotesText } from './slide-show'
