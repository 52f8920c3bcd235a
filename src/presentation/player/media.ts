import type { PptxEffectSound, PptxSlide, PptxTransition } from '../model'
import type { PartCache, RenderedSlide } from '../render'

const MEDIA = 'video, audio'

/** The films and sounds in a node; without those that still load, or that can't be played. */
export const playersIn = (node: Element | undefined): readonly HTMLMediaElement[] =>
  [...(node?.querySelectorAll<HTMLMediaElement>(MEDIA) ?? [])].filter(({ hidden }) => !hidden)

/** Runs a command of a slide's timeline on the film or sound in an element, as soon as that is there. */
export function runMediaCommand(node: HTMLElement, command = '', delayMs = 0): void {
  const run = () => {
    const [player] = playersIn(node)
    if (!player) return
    const from = /^playFrom\(([\d.]+)\)/.exec(command)?.[1]
    if (from !== undefined) player.currentTime = Number(from)
    if (command === 'pause' || command === 'stop') player.pause()
    else if (command === 'togglePause' && !player.paused) player.pause()
    else startPlaying(player)
    if (command === 'stop') player.currentTime = 0
  }
  const runInTime = () => {
    if (delayMs > 0) setTimeout(() => node.isConnected && run(), delayMs)
    else run()
  }
  if (node.querySelector(MEDIA)) return runInTime()
  // Its file is still read: nobody has seen this slide before.
  const arrival = new MutationObserver(() => {
    if (!node.querySelector(MEDIA)) return
    arrival.disconnect()
    if (node.isConnected) runInTime()
  })
  arrival.observe(node, { childList: true, subtree: true })
}

/** Browsers refuse sound before people have touched the page: then it plays silently instead of not at all. */
export function startPlaying(player: HTMLMediaElement): void {
  player.play().catch((error: unknown) => {
    if (!(error instanceof DOMException) || error.name !== 'NotAllowedError' || player.muted) return
    player.muted = true
    player.play().catch(() => {})
  })
}

/** Music that the file lets play on while the show goes to the slides behind its own. */
export class LastingSounds {
  private readonly playing = new Map<HTMLMediaElement, { readonly slideId: string; left: number }>()

  /** The show leaves a slide for another one: what lasts moves into `place`, where it goes on. */
  follow(from: { readonly slide: PptxSlide; readonly rendered: RenderedSlide }, to: PptxSlide, place: HTMLElement) {
    for (const { type, targetElementId = '', mediaSlideCount = 1 } of from.slide.animations ?? []) {
      const [player] = type === 'audio' ? playersIn(from.rendered.elementNode(targetElementId)) : []
      if (!player || player.paused || mediaSlideCount <= 1) continue
      player.hidden = true
      place.append(player)
      this.playing.set(player, { slideId: from.slide.id, left: mediaSlideCount })
    }
    for (const [player, sound] of this.playing) {
      sound.left -= 1
      // On its own slide it begins again.
      if (sound.left > 0 && sound.slideId !== to.id) continue
      player.remove()
      this.playing.delete(player)
    }
  }
}

export interface SlideSound {
  stop(): void
}

/** Plays the sound that comes with an effect. */
export function startEffectSound({ sourcePath, relId }: PptxEffectSound, parts: PartCache): void {
  void parts.load(sourcePath, relId).then((resource) => resource?.url && startPlaying(new Audio(resource.url)))
}

/** Plays the sound that comes with a slide. One that plays already goes on when the slide has none of its own. */
export function startSlideSound(
  transition: PptxTransition | undefined,
  parts: PartCache,
  playing: SlideSound | undefined,
): SlideSound | undefined {
  const { soundRelId, soundSourcePath, soundTarget, soundLoop, stopPreviousSound } = transition ?? {}
  // A sound that was chosen since the file was opened has no place in it yet.
  const own = soundTarget?.startsWith('data:') ? (parts.source.assetUrl?.(soundTarget) ?? soundTarget) : undefined
  const found = own
    ? Promise.resolve({ url: own })
    : soundRelId && soundSourcePath
      ? parts.load(soundSourcePath, soundRelId)
      : undefined
  if (!found) {
    if (!stopPreviousSound) return playing
    playing?.stop()
    return undefined
  }
  playing?.stop()
  const player = new Audio()
  player.loop = soundLoop === true
  let isStopped = false
  void found.then((resource) => {
    if (isStopped || !resource?.url) return
    player.src = resource.url
    startPlaying(player)
  })
  return {
    stop() {
      isStopped = true
      player.pause()
    },
  }
}
