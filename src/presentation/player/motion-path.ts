/** Where the animated thing stands, in pixels of the slide. */
export interface EffectPlace {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly slideWidth: number
  readonly slideHeight: number
}

const SAMPLES = 24
const SVG = 'http://www.w3.org/2000/svg'

/** The way along a motion path, whose lengths are parts of the slide. */
export function motionFrames(
  path: string | undefined,
  { slideWidth, slideHeight }: EffectPlace,
): Keyframe[] | undefined {
  // Files end their paths with an "E", which drawings don't know.
  const data = path?.replaceAll(/[Ee](?![-+\d])/g, '').trim()
  if (!data || !/^[Mm]/.test(data)) return undefined
  const line = document.createElementNS(SVG, 'path')
  line.setAttribute('d', data)
  const length = line.getTotalLength()
  if (!(length > 0)) return undefined
  return Array.from({ length: SAMPLES + 1 }, (_, i) => {
    const { x, y } = line.getPointAtLength((length * i) / SAMPLES)
    return { translate: `${Math.round(x * slideWidth * 10) / 10}px ${Math.round(y * slideHeight * 10) / 10}px` }
  })
}
