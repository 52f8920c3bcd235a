import type { PptxAnimation } from './timing'

/**
 * The animation effects that have a name, one row each. The kernel reads and writes them, the editor offers those with a
 * `preset`, and the player draws all of them: a new row asks for its drawing and its texts by type errors.
 */
interface EffectRow {
  /** Entrances and exits share their numbers. */
  readonly group: 'appearing' | 'emphasis'
  /** Numbers in the file. New animations get the first. */
  readonly ids: readonly [number, ...number[]]
  /** Of new animations, in milliseconds. */
  readonly durationMs: number
  /** The file's number for each direction. */
  readonly directions?: Readonly<Record<number, string>>
  /** Of new animations. */
  readonly direction?: number
  /**
   * How the file plays it: by a picture filter with the direction, or by "motion", for which the kernel writes changes of
   * place, size or angle. Effects without either can be played, but not chosen.
   */
  readonly playedBy?: string
  /** Ends where it began: its changes run there and back in the file, each in half of the time. */
  readonly returns?: true
  /** Under which names editors and actions offer it. */
  readonly presets?: { readonly entr?: string; readonly emph?: string; readonly exit?: string }
}

const SIDES = { 1: 'top', 2: 'right', 4: 'bottom', 8: 'left' } as const
const WAYS = { ...SIDES, 9: 'lu', 3: 'ru', 12: 'ld', 6: 'rd' } as const
const IN_OUT = { 16: 'in', 32: 'out' } as const
const BANDS = { 10: 'horizontal', 5: 'vertical' } as const
const filter = (playedBy: string, directions: Readonly<Record<number, string>>, direction: number) =>
  ({ group: 'appearing', durationMs: 500, playedBy, directions, direction }) as const

export const ANIMATION_EFFECTS = {
  appear: {
    group: 'appearing',
    ids: [1],
    durationMs: 1,
    playedBy: 'motion',
    presets: { entr: 'appear', exit: 'disappear' },
  },
  fade: { group: 'appearing', ids: [10], durationMs: 500, playedBy: 'fade', presets: { entr: 'fade' } },
  fly: {
    group: 'appearing',
    ids: [2],
    durationMs: 500,
    directions: WAYS,
    direction: 4,
    playedBy: 'motion',
    presets: { entr: 'flyIn' },
  },
  wipe: { ids: [22], ...filter('wipe', { 1: 'up', 2: 'right', 4: 'down', 8: 'left' }, 4), presets: { entr: 'wipe' } },
  zoom: {
    group: 'appearing',
    ids: [23, 53],
    durationMs: 500,
    directions: { ...IN_OUT, 272: 'in', 288: 'out', 528: 'in' },
    direction: 16,
    playedBy: 'motion',
    presets: { entr: 'zoom' },
  },
  blinds: { ids: [3], ...filter('blinds', BANDS, 10) },
  box: { ids: [4], ...filter('box', IN_OUT, 16) },
  checkerboard: { ids: [5], ...filter('checkerboard', { 10: 'across', 5: 'down' }, 10) },
  circle: { ids: [6], ...filter('circle', IN_OUT, 16) },
  diamond: { ids: [8], ...filter('diamond', IN_OUT, 16) },
  dissolve: { group: 'appearing', ids: [9], durationMs: 500, playedBy: 'dissolve' },
  plus: { ids: [13], ...filter('plus', IN_OUT, 16) },
  randombar: { ids: [14], ...filter('randombar', BANDS, 10) },
  split: {
    ids: [16],
    ...filter('barn', { 21: 'inVertical', 37: 'outVertical', 26: 'inHorizontal', 42: 'outHorizontal' }, 21),
  },
  strips: { ids: [18], ...filter('strips', { 12: 'downLeft', 6: 'downRight', 9: 'upLeft', 3: 'upRight' }, 12) },
  wedge: { group: 'appearing', ids: [20], durationMs: 500, playedBy: 'wedge' },
  wheel: { ids: [21], ...filter('wheel', { 1: '1', 2: '2', 3: '3', 4: '4', 8: '8' }, 1) },
  crawl: { group: 'appearing', ids: [7], durationMs: 500, directions: SIDES },
  peek: { group: 'appearing', ids: [12], durationMs: 500, directions: SIDES },
  spiral: { group: 'appearing', ids: [15], durationMs: 500 },
  stretch: { group: 'appearing', ids: [17], durationMs: 500, directions: { ...SIDES, 10: 'across' } },
  swivel: { group: 'appearing', ids: [19, 45], durationMs: 500, directions: BANDS },
  random: { group: 'appearing', ids: [24], durationMs: 500 },
  boomerang: { group: 'appearing', ids: [25], durationMs: 500 },
  bounce: { group: 'appearing', ids: [26], durationMs: 500 },
  growturn: { group: 'appearing', ids: [31], durationMs: 500 },
  ascend: { group: 'appearing', ids: [42], durationMs: 500 },
  descend: { group: 'appearing', ids: [47], durationMs: 500 },
  float: { group: 'appearing', ids: [30], durationMs: 500 },
  rise: { group: 'appearing', ids: [37], durationMs: 500 },
  lightspeed: { group: 'appearing', ids: [34], durationMs: 500 },
  swish: { group: 'appearing', ids: [38], durationMs: 500 },
  pinwheel: { group: 'appearing', ids: [35], durationMs: 500 },
  compress: { group: 'appearing', ids: [50], durationMs: 500 },
  expand: { group: 'appearing', ids: [55], durationMs: 500 },
  flip: { group: 'appearing', ids: [56, 40, 58], durationMs: 500 },

  pulse: {
    group: 'emphasis',
    ids: [26],
    durationMs: 500,
    playedBy: 'motion',
    returns: true,
    presets: { emph: 'pulse' },
  },
  spin: { group: 'emphasis', ids: [8], durationMs: 2000, playedBy: 'motion', presets: { emph: 'spin' } },
  growshrink: { group: 'emphasis', ids: [6], durationMs: 2000, playedBy: 'motion' },
  teeter: { group: 'emphasis', ids: [32], durationMs: 1000 },
} as const satisfies Readonly<Record<string, EffectRow>>

type Table = typeof ANIMATION_EFFECTS
export type AnimationEffect = keyof Table
type Having<Fields> = { [Name in AnimationEffect]: Table[Name] extends Fields ? Name : never }[AnimationEffect]

/** Effects by which objects come and go. */
export type AppearingEffect = Having<{ readonly group: 'appearing' }>
export type EmphasisEffect = Having<{ readonly group: 'emphasis' }>
/** Effects whose changes the kernel writes itself. */
export type MotionEffect = Having<{ readonly playedBy: 'motion' }>

type PresetsOf<Row> = Row extends { readonly presets: infer Presets } ? Presets[keyof Presets] : never
export type AnimationPreset = PresetsOf<Table[AnimationEffect]>

type PresetClass = 'entr' | 'emph' | 'exit'

interface Preset {
  readonly name: AnimationPreset
  readonly effect: AnimationEffect
  readonly presetClass: PresetClass
}

const rows = Object.entries(ANIMATION_EFFECTS) as readonly (readonly [AnimationEffect, EffectRow])[]

const presets: readonly Preset[] = (['entr', 'emph', 'exit'] as const).flatMap((presetClass) =>
  rows.flatMap(([effect, row]) => {
    const name = row.presets?.[presetClass] as AnimationPreset | undefined
    return name ? [{ name, effect, presetClass }] : []
  }),
)

/** In the order in which people are offered them: what comes, what moves, what goes. */
export const ANIMATION_PRESETS: readonly AnimationPreset[] = presets.map(({ name }) => name)

type Numbers = Pick<PptxAnimation, 'presetClass' | 'presetId' | 'presetSubtype'>

/** The effect that the file's numbers mean; nothing for those without a row. */
export function animationEffectOf({ presetClass, presetId = -1 }: Numbers): AnimationEffect | undefined {
  const group =
    presetClass === 'emph' ? 'emphasis' : presetClass === 'entr' || presetClass === 'exit' ? 'appearing' : undefined
  return rows.find(([, row]) => row.group === group && row.ids.includes(presetId))?.[0]
}

/** Whether an effect ends where it began, without being reversed. */
export function animationReturns(numbers: Numbers): boolean {
  const name = animationEffectOf(numbers)
  return name !== undefined && (ANIMATION_EFFECTS[name] as EffectRow).returns === true
}

/** An effect with its direction, such as "fly(left)". */
export function animationEffectText(numbers: Numbers): string | undefined {
  const name = animationEffectOf(numbers)
  const direction = name && (ANIMATION_EFFECTS[name] as EffectRow).directions?.[numbers.presetSubtype ?? 0]
  return direction ? `${name}(${direction})` : name
}

/** The picture filter that plays an effect in the file, or "motion"; nothing for effects that can't be chosen. */
export function animationPlayedBy(numbers: Numbers): string | undefined {
  const name = animationEffectOf(numbers)
  const { playedBy, directions, direction = 0 }: Partial<EffectRow> = name ? ANIMATION_EFFECTS[name] : {}
  if (playedBy === undefined || playedBy === 'motion' || !directions) return playedBy
  return `${playedBy}(${directions[numbers.presetSubtype ?? 0] ?? directions[direction]})`
}

/** The preset that an animation was made with; nothing for those that can only be played. */
export function animationPresetOf(animation: Numbers): AnimationPreset | undefined {
  const effect = animationEffectOf(animation)
  return presets.find((one) => one.effect === effect && one.presetClass === animation.presetClass)?.name
}

/** What a preset is in the file. */
export function animationPresetFields(preset: AnimationPreset) {
  const { effect, presetClass } = presets.find(({ name }) => name === preset)!
  const { ids, direction, durationMs }: EffectRow = ANIMATION_EFFECTS[effect]
  return { presetClass, presetId: ids[0], durationMs, ...(direction !== undefined && { presetSubtype: direction }) }
}
