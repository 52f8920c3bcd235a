import type { IconName } from '@/ui/base'
import type { EditorActions, PptxAnimation, PptxPatch } from '../../model'

export type AnimationPreset = EditorActions['addElementAnimation']['preset']

export const ANIMATION_PRESETS: readonly AnimationPreset[] = [
  'appear',
  'fade',
  'flyIn',
  'wipe',
  'zoom',
  'pulse',
  'spin',
  'disappear',
]

export const ANIMATION_ICONS: Readonly<Record<AnimationPreset, IconName>> = {
  appear: 'eye',
  fade: 'transition-fade',
  flyIn: 'transition-push',
  wipe: 'transition-wipe',
  zoom: 'zoom-in',
  pulse: 'effects',
  spin: 'rotate-right',
  disappear: 'eye-off',
}

const KNOWN: Readonly<Record<string, AnimationPreset>> = {
  'entr:1': 'appear',
  'entr:10': 'fade',
  'entr:2': 'flyIn',
  'entr:22': 'wipe',
  'entr:23': 'zoom',
  'emph:26': 'pulse',
  'emph:8': 'spin',
  'exit:1': 'disappear',
}

/** The preset that an animation was made with; nothing for those that can only be played. */
export const presetOf = ({ presetClass, presetId }: PptxAnimation): AnimationPreset | undefined =>
  KNOWN[`${presetClass}:${presetId}`]

/** Where directions begin: from below, and out of the middle. */
const SUBTYPES: Readonly<Partial<Record<AnimationPreset, number>>> = { flyIn: 4, wipe: 4, zoom: 16 }

const isInstant = (preset: AnimationPreset) => preset === 'appear' || preset === 'disappear'

/** What makes an animation one of the presets. Its timing stays, unless the effect would not be seen. */
export function presetFields(preset: AnimationPreset, { durationMs }: PptxAnimation): PptxPatch<PptxAnimation> {
  const [key] = Object.entries(KNOWN).find(([, name]) => name === preset)!
  const [presetClass, id] = key.split(':') as [string, string]
  return {
    presetClass,
    presetId: Number(id),
    presetSubtype: SUBTYPES[preset] ?? null,
    transition: presetClass === 'entr' ? 'in' : presetClass === 'exit' ? 'out' : null,
    rotationBy: preset === 'spin' ? 360 : null,
    ...(isInstant(preset) && { durationMs: 1 }),
    ...(!isInstant(preset) && durationMs === 1 && { durationMs: preset === 'spin' ? 2000 : 500 }),
  }
}
