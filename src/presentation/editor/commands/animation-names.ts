import type { EditorActions, PptxAnimation } from '../../model'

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
