/** What stands on the slide for a film or sound until it plays. */
export interface MediaPoster {
  readonly src: string
  /** Of the film itself, in pixels. */
  readonly width: number
  readonly height: number
}

/** Slides need no more. */
const LARGEST = 1280
const PATIENCE_MS = 8000

function once(target: EventTarget, event: string): Promise<void> {
  return new Promise((resolve, reject) => {
    target.addEventListener(event, () => resolve(), { once: true })
    target.addEventListener('error', () => reject(new Error('The film can’t be shown here.')), { once: true })
    setTimeout(() => reject(new Error('The film took too long.')), PATIENCE_MS)
  })
}

/** An early picture of a film; nothing where this browser can't play it. */
export async function filmPoster(file: Blob): Promise<MediaPoster | undefined> {
  const url = URL.createObjectURL(file)
  const film = document.createElement('video')
  film.muted = true
  film.preload = 'auto'
  try {
    const isLoaded = once(film, 'loadeddata')
    film.src = url
    await isLoaded
    const { videoWidth: width, videoHeight: height, duration } = film
    if (!width || !height) return undefined
    // Many begin in black.
    const isThere = once(film, 'seeked')
    film.currentTime = Number.isFinite(duration) ? Math.min(0.5, duration / 4) : 0
    await isThere
    const scale = Math.min(1, LARGEST / Math.max(width, height))
    const canvas = document.createElement('canvas')
    canvas.width = Math.round(width * scale)
    canvas.height = Math.round(height * scale)
    canvas.getContext('2d')!.drawImage(film, 0, 0, canvas.width, canvas.height)
    return { src: canvas.toDataURL('image/jpeg', 0.85), width, height }
  } catch {
    // It's inserted all the same: other programs may play it.
    return undefined
  } finally {
    film.removeAttribute('src')
    film.load()
    URL.revokeObjectURL(url)
  }
}

/** A loudspeaker. */
export function soundPoster(): MediaPoster {
  const size = 256
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = size
  const context = canvas.getContext('2d')!
  context.scale(size / 24, size / 24)
  context.fillStyle = context.strokeStyle = '#475569'
  context.lineWidth = 1.8
  context.lineCap = context.lineJoin = 'round'
  const speaker = new Path2D('M3 9.5v5h3.5L11.5 19V5L6.5 9.5z')
  context.fill(speaker)
  context.stroke(speaker)
  context.stroke(new Path2D('M15 9a4.2 4.2 0 0 1 0 6M17.8 6.2a8.2 8.2 0 0 1 0 11.6'))
  return { src: canvas.toDataURL('image/png'), width: size, height: size }
}
