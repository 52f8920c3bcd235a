import type { PptxTransition } from './timing'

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

const SIDES = ['l', 'r', 'u', 'd'] as const
const LEFT_RIGHT = ['l', 'r'] as const
const CORNERS = ['lu', 'ru', 'ld', 'rd'] as const
const AXES = ['horz', 'vert'] as const
const IN_OUT = ['out', 'in'] as const
const SWITCH = ['0', '1', 'false', 'true'] as const
const SPOKES = /^[1-9]\d{0,3}$/

type Attributes = Readonly<Record<string, readonly string[] | RegExp>>

/** The attributes of effects in the file, and what may stand in them. Those without a row have none. */
const ATTRIBUTES: { readonly [Type in TransitionType]?: Attributes } = {
  blinds: { dir: AXES },
  checker: { dir: AXES },
  comb: { dir: AXES },
  randomBar: { dir: AXES },
  cover: { dir: [...SIDES, ...CORNERS] },
  pull: { dir: [...SIDES, ...CORNERS] },
  push: { dir: SIDES },
  wipe: { dir: SIDES },
  strips: { dir: CORNERS },
  split: { dir: IN_OUT, orient: AXES },
  zoom: { dir: IN_OUT },
  wheel: { spokes: SPOKES },
  cut: { thruBlk: SWITCH },
  fade: { thruBlk: SWITCH },
  vortex: { dir: SIDES },
  switch: { dir: LEFT_RIGHT },
  flip: { dir: LEFT_RIGHT },
  ripple: { dir: ['center', ...CORNERS] },
  prism: { dir: SIDES, isContent: SWITCH, isInverted: SWITCH },
  doors: { dir: AXES },
  window: { dir: AXES },
  ferris: { dir: LEFT_RIGHT },
  gallery: { dir: LEFT_RIGHT },
  conveyor: { dir: LEFT_RIGHT },
  pan: { dir: SIDES },
  glitter: { dir: SIDES, pattern: ['diamond', 'hexagon'] },
  warp: { dir: IN_OUT },
  flythrough: { dir: ['in', 'out'], hasBounce: SWITCH },
  shred: { dir: ['in', 'out'], pattern: ['strip', 'rectangle'] },
  reveal: { dir: LEFT_RIGHT, thruBlk: SWITCH },
  wheelReverse: { spokes: SPOKES },
  morph: { option: ['byObject', 'byWord', 'byChar'] },
}

const SHARED: Attributes = { prst: TRANSITION_NAMES.p15, invX: SWITCH, invY: SWITCH }

/** The ways in which a transition can go; the first is what it does when the file names none. */
export function transitionDirections(type: string | undefined): readonly string[] {
  const { dir } = ATTRIBUTES[type as TransitionType] ?? {}
  return Array.isArray(dir) ? dir : []
}

/** What the file's effect can't have of a transition, in words; nothing when all is well. */
export function transitionFault({
  type,
  direction,
  throughBlack,
  effectAttributes,
}: PptxTransition): string | undefined {
  const isShared = (TRANSITION_NAMES.p15 as readonly string[]).includes(type ?? '')
  const known = isShared ? SHARED : (ATTRIBUTES[type as TransitionType] ?? {})
  const given = { ...effectAttributes, ...(direction && { dir: direction }), ...(throughBlack && { thruBlk: '1' }) }
  const names = { dir: 'direction', thruBlk: 'throughBlack' } as Readonly<Record<string, string>>
  for (const [name, value] of Object.entries(given)) {
    if (name.startsWith('xmlns')) continue
    const allowed = known[name]
    if (!allowed) return `The transition ${type ?? 'none'} has no ${names[name] ?? name}.`
    if (allowed instanceof RegExp ? allowed.test(value) : allowed.includes(value)) continue
    const list = allowed instanceof RegExp ? 'a whole number from 1' : `one of ${allowed.join(', ')}`
    return `The ${names[name] ?? name} of the transition ${type} must be ${list}, not ${value}.`
  }
  return undefined
}
