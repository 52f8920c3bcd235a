/*
 * Pairs each animation preset with its icon and builds the patch that turns an existing animation
 * into another preset while keeping its timing where possible.
 */
import type { IconName } from '@/ui/base'
import { type AnimationPreset, animationPresetFields, type PptxAnimation, type PptxPatch } from '../../model'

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

/**
 * A duration of 1 on either side makes the patch carry the preset's usual one: 1 would otherwise
 * linger under a fade, while 1200 stays between two longer effects.
 */
const INSTANT = 1

/** What makes an animation one of the presets. Its timing stays, unless the effect would not be seen. */
export function presetFields(preset: AnimationPreset, { durationMs }: PptxAnimation): PptxPatch<PptxAnimation> {
  const { durationMs: usual, presetClass, presetId, presetSubtype = null } = animationPresetFields(preset)
  return {
    presetClass,
    presetId,
    presetSubtype,
    transition: presetClass === 'entr' ? 'in' : presetClass === 'exit' ? 'out' : null,
    rotationBy: preset === 'spin' ? 360 : null,
    ...((usual === INSTANT || durationMs === INSTANT) && { durationMs: usual }),
  }
}
