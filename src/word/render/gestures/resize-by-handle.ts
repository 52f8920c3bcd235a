/** A compass word: "n", "se", … */
export type HandleDirection = 'n' | 'ne' | 'e' | 'se' | 's' | 'sw' | 'w' | 'nw'

export const handleDirections: readonly HandleDirection[] = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w']

export interface ResizeRequest {
  readonly direction: HandleDirection
  readonly dx: number
  readonly dy: number
  readonly proportional: boolean
  readonly width: number
  readonly height: number
  readonly minimumWidth: number
  readonly minimumHeight: number
}

/** The size that an object takes when one of its handles is moved. */
export function resizeByHandle(request: ResizeRequest): { width: number; height: number } {
  const { direction, dx, dy, proportional, width, height, minimumWidth, minimumHeight } = request
  // Pulling the west or north handle outwards gives a negative movement, so its sign is turned to
  // make the object grow: "w" with dx -10 adds 10 to the width. A direction without a letter for
  // an axis leaves that axis at 0.
  const across = direction.includes('e') ? dx : direction.includes('w') ? -dx : 0
  const down = direction.includes('s') ? dy : direction.includes('n') ? -dy : 0
  if (!proportional) {
    return { width: Math.max(minimumWidth, width + across), height: Math.max(minimumHeight, height + down) }
  }
  const ratioX = (width + across) / width
  const ratioY = (height + down) / height
  // The side that changed by the larger share leads. A 200 by 100 object moved by 20 and 30 has
  // ratios 1.1 and 1.3, so it becomes 260 by 130.
  const wanted = Math.abs(ratioX - 1) >= Math.abs(ratioY - 1) ? ratioX : ratioY
  // Neither side may fall below its minimum, so the larger minimum ratio is the floor, also when
  // the pull went past the opposite edge and the wanted ratio is negative.
  const scale = Math.max(minimumWidth / width, minimumHeight / height, wanted)
  return { width: width * scale, height: height * scale }
}

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** What an arrow key moves: 8 pixels, or 1 for the fine step. */
export function arrowStep({ key }: KeyboardEvent, isFine: boolean): readonly [x: number, y: number] | undefined {
  const arrow = ARROWS[key]
  const step = isFine ? 1 : 8
  // Other keys have no entry and give undefined.
  return arrow && [arrow[0] * step, arrow[1] * step]
}
