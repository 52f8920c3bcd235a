/**
 * The effects of transitions that the file format has, by the prefix of the namespace that each stands in. Those of
 * "p15" share one element and differ in an attribute.
 */
export const TRANSITION_NAMES = {
  p: [
    'blinds',
    'checker',
    'circle',
    'comb',
    'cover',
    'cut',
    'diamond',
    'dissolve',
    'fade',
    'newsflash',
    'plus',
    'pull',
    'push',
    'random',
    'randomBar',
    'split',
    'strips',
    'wedge',
    'wheel',
    'wipe',
    'zoom',
  ],
  p14: [
    'vortex',
    'switch',
    'flip',
    'ripple',
    'honeycomb',
    'prism',
    'doors',
    'window',
    'ferris',
    'gallery',
    'conveyor',
    'pan',
    'glitter',
    'warp',
    'flythrough',
    'flash',
    'shred',
    'reveal',
    'wheelReverse',
  ],
  p15: [
    'fallOver',
    'drape',
    'curtains',
    'wind',
    'prestige',
    'fracture',
    'crush',
    'peelOff',
    'pageCurlDouble',
    'pageCurlSingle',
    'airplane',
    'origami',
  ],
  p159: ['morph'],
} as const

export type TransitionType = (typeof TRANSITION_NAMES)[keyof typeof TRANSITION_NAMES][number]

export const TRANSITION_TYPES: readonly TransitionType[] = Object.values(TRANSITION_NAMES).flat()
