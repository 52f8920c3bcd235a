/** What an editor can do with the selected picture. */
export interface ImageCapabilities {
  readonly replace: boolean
  readonly adjustments: boolean
  readonly optimize: boolean
  readonly crop: boolean
  readonly cropPresets: boolean
  readonly removeBackground: boolean
  readonly resetCrop: boolean
  readonly fitModes: boolean
  readonly rotate: boolean
  readonly flip: boolean
  readonly resetSize: boolean
  readonly aspectLock: boolean
  readonly opacity: boolean
  readonly altText: boolean
  /** All pictures of the document can be optimised together. */
  readonly documentOptimize: boolean
}

/** What an editor doesn't name it can't do; cropping can be taken back wherever there is a crop tool. */
export function normalizeImageCapabilities(given: Partial<ImageCapabilities> | null | undefined): ImageCapabilities {
  const can = (name: keyof ImageCapabilities) => given?.[name] === true
  return {
    replace: can('replace'),
    adjustments: can('adjustments'),
    optimize: can('optimize'),
    crop: can('crop'),
    cropPresets: can('cropPresets'),
    removeBackground: can('removeBackground'),
    resetCrop: given?.resetCrop === undefined ? can('crop') : can('resetCrop'),
    fitModes: can('fitModes'),
    rotate: can('rotate'),
    flip: can('flip'),
    resetSize: can('resetSize'),
    aspectLock: can('aspectLock'),
    opacity: can('opacity'),
    altText: can('altText'),
    documentOptimize: can('documentOptimize'),
  }
}
