import type { PptxTransition } from '../model'
import type { PartCache } from '../render'

/** Runs a command of a slide's timeline on the film or sound in an element. */
export function runMediaCommand(node: HTMLElement, command = '', delayMs = 0): void {
  const player = node.querySelector<HTMLMediaElement>('video, audio')
  if (!player) return
  const run = () => {
    const from = /^playFrom\(([\d.]+)\)/.exec(command)?.[1]
    if (from !== undefined) player.currentTime = Number(from)
    if (command === 'pause' || command === 'stop') player.pause()
    else if (command === 'togglePause' && !player.paused) player.pause()
    else startPlaying(player)
    if (command === 'stop') player.currentTime = 0
  }
  if (delayMs > 0) setTimeout(() => node.isConnected && run(), delayMs)
  else run()
}

/** Browsers refuse sound before people have touched the page: then it plays silently instead of not at all. */
export function startPlaying(player: HTMLMediaElement): void {
  player.play().catch((error: unknown) => {
    if (!(error instanceof DOMException) || error.name !== 'NotAllowedError' || player.muted) return
    player.muted = true
    player.play().catch(() => {})
  })
}

/** Plays or pauses what was clicked; false when it is neither film nor sound. */
export function toggleMedia(target: EventTarget | null): boolean {
  const element = target instanceof Element ? target.closest('.qrn-kit-pptx-media') : null
  const player = element?.querySelector<HTMLMediaElement>('video, audio')
  if (!player || player.hidden) return false
  // Players with controls answer to clicks by themselves.
  if (player.controls && player === target) return true
  if (player.paused) startPlaying(player)
  else player.pause()
  return true
}

export interface SlideSound {
  stop(): void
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
