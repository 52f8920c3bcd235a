/*
 * Adds volume, mute, loop and autoplay to media elements by matching animation targets with
 * element ids, so ids must be final by then.
 */
import type { PptxAnimation, PptxElement } from '@/presentation/model'
import { startsByItself } from '../edit/timeline'
import { defined } from '../xml/element'

/** Media with what the timeline says about how they play. */
export function withPlayback(elements: PptxElement[], animations: readonly PptxAnimation[]): PptxElement[] {
  // Without media the same array comes back, not a copy.
  if (!elements.some(({ type }) => type === 'media')) return elements
  return elements.map((element) => {
    if (element.type !== 'media') return element
    const own = animations.filter(({ targetElementId }) => targetElementId === element.id)
    // The first audio or video animation sets the volume; autoplay looks at every animation of the
    // element.
    const player = own.find(({ type }) => type === 'audio' || type === 'video')
    return {
      ...element,
      ...defined({
        volume: player?.mediaVolume,
        muted: player?.mediaMuted,
        loop: player?.repeatCount === 'indefinite' || undefined,
        autoplay: own.some(startsByItself) || undefined,
      }),
    }
  })
}
