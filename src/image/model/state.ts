/** Fractions of the picture that are cut away from each side. */
export interface ImageCrop {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

export interface ImageAdjustments {
  /** The first four go from -1 to 1, the next two from 0 to 1. */
  readonly brightness: number
  readonly contrast: number
  readonly saturation: number
  readonly temperature: number
  readonly grayscale: number
  readonly sepia: number
  /** Radius in pixels of the full-size picture, 0 to 20. */
  readonly blur: number
}

export type ImageOutputFormat = 'png' | 'jpeg' | 'webp'

/** What has been decided about a picture. The pixels themselves never change before a file is made of them. */
export interface ImageEditState {
  readonly adjustments: ImageAdjustments
  readonly crop: ImageCrop
  /** Degrees clockwise, from 0 to below 360, of the cropped picture. */
  readonly rotation: number
  readonly flipHorizontal: boolean
  readonly flipVertical: boolean
  readonly format: 'original' | ImageOutputFormat
  /** Of JPEG and WebP, 0.1 to 1. */
  readonly quality: number
  /** Longest side of the output in pixels; 0 sets no limit. */
  readonly maxDimension: number
}

/** A state of which some fields are given; the rest are as usual. */
export type PartialImageState = Partial<Omit<ImageEditState, 'adjustments' | 'crop'>> & {
  readonly adjustments?: Partial<ImageAdjustments>
  readonly crop?: Partial<ImageCrop>
}

export interface ImageSize {
  readonly width: number
  readonly height: number
}

export const noCrop: ImageCrop = { left: 0, top: 0, right: 0, bottom: 0 }

export const defaultImageAdjustments: ImageAdjustments = {
  brightness: 0,
  contrast: 0,
  saturation: 0,
  temperature: 0,
  grayscale: 0,
  sepia: 0,
  blur: 0,
}

export const adjustmentRanges: Readonly<Record<keyof ImageAdjustments, readonly [least: number, most: number]>> = {
  brightness: [-1, 1],
  contrast: [-1, 1],
  saturation: [-1, 1],
  temperature: [-1, 1],
  grayscale: [0, 1],
  sepia: [0, 1],
  blur: [0, 20],
}

export const imageOutputFormats: readonly ImageEditState['format'][] = ['original', 'png', 'jpeg', 'webp']
export const defaultImageQuality = 0.9

/** The share of each side that a crop leaves at least. */
export const smallestCropWindow = 0.02

/** What is no number becomes the least value of its range. */
const within = (value: unknown, least: number, most: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(most, Math.max(least, value)) : least

/** Valid insets; nothing for a crop that says nothing usable. */
export function normalizeImageCrop(crop: unknown): ImageCrop | undefined {
  if (typeof crop !== 'object' || crop === null) return undefined
  const { left, top, right, bottom } = crop as Partial<ImageCrop>
  if (![left, top, right, bottom].every((inset) => typeof inset === 'number' && Number.isFinite(inset)))
    return undefined
  const pair = (first: number, second: number): readonly [number, number] => {
    const [start, end] = [within(first, 0, 0.99), within(second, 0, 0.99)]
    const factor = Math.min(1, (1 - smallestCropWindow) / (start + end))
    return factor < 1 ? [start * factor, end * factor] : [start, end]
  }
  const [cutLeft, cutRight] = pair(left!, right!)
  const [cutTop, cutBottom] = pair(top!, bottom!)
  return { left: cutLeft, top: cutTop, right: cutRight, bottom: cutBottom }
}

export function normalizeImageRotation(degrees: unknown): number {
  if (typeof degrees !== 'number' || !Number.isFinite(degrees)) return 0
  const turned = ((degrees % 360) + 360) % 360
  // A tiny negative angle rounds up to a whole turn.
  return turned === 360 ? 0 : turned
}

/** Puts every field into its range. Gaps become the least value: fill them first, with `defaultImageState`. */
export function normalizeImageState(candidate: unknown): ImageEditState {
  const state = (typeof candidate === 'object' && candidate !== null ? candidate : {}) as PartialImageState
  const adjustment = (name: keyof ImageAdjustments) => within(state.adjustments?.[name], ...adjustmentRanges[name])
  const { maxDimension = 0 } = state
  return {
    adjustments: {
      brightness: adjustment('brightness'),
      contrast: adjustment('contrast'),
      saturation: adjustment('saturation'),
      temperature: adjustment('temperature'),
      grayscale: adjustment('grayscale'),
      sepia: adjustment('sepia'),
      blur: adjustment('blur'),
    },
    crop: normalizeImageCrop(state.crop) ?? noCrop,
    rotation: normalizeImageRotation(state.rotation),
    flipHorizontal: !!state.flipHorizontal,
    flipVertical: !!state.flipVertical,
    format: imageOutputFormats.includes(state.format!) ? state.format! : 'original',
    quality: within(state.quality, 0.1, 1),
    maxDimension: Number.isFinite(maxDimension) && maxDimension > 0 ? Math.max(1, Math.round(maxDimension)) : 0,
  }
}

/** The usual state with the given fields in it. */
export function defaultImageState(given: PartialImageState = {}): ImageEditState {
  return normalizeImageState({
    rotation: 0,
    flipHorizontal: false,
    flipVertical: false,
    format: 'original',
    quality: defaultImageQuality,
    maxDimension: 0,
    ...given,
    adjustments: { ...defaultImageAdjustments, ...given.adjustments },
    crop: { ...noCrop, ...given.crop },
  })
}

const isAnySet = (values: object): boolean => Object.values(values).some((value) => value !== 0)

/** Whether a file made by this state would differ from its source. */
export function imageStateHasEdits(state: ImageEditState): boolean {
  const { adjustments, crop, rotation, flipHorizontal, flipVertical, format, quality, maxDimension } = state
  const isTurned = rotation !== 0 || flipHorizontal || flipVertical
  const isWrittenOtherwise = maxDimension > 0 || format !== 'original' || quality !== defaultImageQuality
  return isAnySet(adjustments) || isAnySet(crop) || isTurned || isWrittenOtherwise
}

/** Equal for two states that say the same. */
export const imageStateKey = (state: unknown): string => JSON.stringify(normalizeImageState(state))

/** The size of the file that a state makes of a picture. */
export function imageOutputSize({ width, height }: ImageSize, state: ImageEditState): ImageSize {
  const { left, top, right, bottom } = normalizeImageCrop(state.crop) ?? noCrop
  const cropped = { width: Math.max(1, width * (1 - left - right)), height: Math.max(1, height * (1 - top - bottom)) }
  const angle = (normalizeImageRotation(state.rotation) * Math.PI) / 180
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  const box = {
    width: cropped.width * cos + cropped.height * sin,
    height: cropped.width * sin + cropped.height * cos,
  }
  const scale = state.maxDimension > 0 ? Math.min(1, state.maxDimension / Math.max(box.width, box.height)) : 1
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  return { width: side(box.width), height: side(box.height) }
}

/** From one rotation to another the short way round, above -180 up to 180 degrees. */
export function rotationDelta(from: number, to: number): number {
  const delta = ((normalizeImageRotation(to) - normalizeImageRotation(from) + 540) % 360) - 180
  return delta === -180 ? 180 : delta
}
