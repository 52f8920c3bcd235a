/*
 * Keeps brushes by ID for as long as the module lives, and works out from them which settings are
 * valid and how wide ink is. Each brush is checked completely before it enters the map, and
 * listeners hear of it afterwards. The built-in ones take the same path while the module loads, so
 * lookups find them right after the import. An ID can be neither replaced nor removed.
 */
import type { BrushParameters, StrokeElement, StrokePoint } from '../records'
import type { BrushDefinition, BrushParameter, FindBrush } from './brush'
import { BUILT_IN_BRUSHES } from './catalogue'

const brushes = new Map<string, BrushDefinition>()
const listeners = new Set<() => void>()

/**
 * Lower case with at most one namespace: `my-plugin:soft-pen` passes, while `Soft` and `a:b:c`
 * don't.
 */
const idPattern = /^[a-z][a-z0-9-]*(:[a-z][a-z0-9-]*)?$/
/**
 * Parameter names become keys of settings objects, where these would collide with what objects
 * bring along. `constructor` would otherwise pass the pattern for names.
 */
const reservedNames = new Set(['constructor', 'prototype', '__proto__'])

/**
 * NaN fails both comparisons, so it is refused without a test of its own.
 */
const isWithin = (value: unknown, min: number, max: number): value is number =>
  typeof value === 'number' && value >= min && value <= max

/** Adds a brush for as long as the page lives. Ids of plugins have a namespace, those of built-in brushes none. */
export function registerBrushPlugin(brush: BrushDefinition, isBuiltIn = false): void {
  const { id, parameters = [], strength, quickWidths, maxWidth } = brush
  if (id.length > 128 || !idPattern.test(id) || (!isBuiltIn && !id.includes(':')) || brushes.has(id)) {
    throw new Error(`Invalid or duplicate brush plugin ID: ${id}`)
  }
  if (!isSoundDefinition(brush)) throw new Error(`Invalid brush plugin definition: ${id}`)
  const names = new Set<string>()
  for (const parameter of parameters) {
    if (names.has(parameter.id) || !isSoundParameter(parameter)) {
      throw new Error(`Invalid brush parameter: ${id}.${parameter.id}`)
    }
    names.add(parameter.id)
  }
  if (strength && !(isWithin(strength.min, 0.01, 1) && isWithin(strength.step, 0.01, 1))) {
    throw new Error('Invalid brush strength control')
  }
  // Only three pressures are tried here, so `pointWidth` tests the factor again for the points it
  // is asked about.
  if (![0, 0.5, 1].every((pressure) => isWithin(brush.pressureFactor(pressure), 0.01, 2))) {
    throw new Error('Invalid brush pressure response')
  }
  if (quickWidths && !(quickWidths.length && quickWidths.every((width) => isWithin(width, 0.1, maxWidth)))) {
    throw new Error('Invalid brush width presets')
  }
  // The copy is frozen at its top level only; objects inside, such as `defaults`, are not.
  // Spreading takes own properties, so a brush must hold `render` and `pressureFactor` itself
  // instead of inheriting them from a class.
  brushes.set(id, Object.freeze({ ...brush }))
  for (const listener of listeners) listener()
}

function isSoundDefinition(brush: BrushDefinition): boolean {
  const { version = 1, label, labelEn, defaults, maxWidth } = brush
  return (
    Number.isInteger(version) &&
    isWithin(version, 1, 1000) &&
    !!label &&
    !!labelEn &&
    /^#[0-9a-f]{6}$/i.test(defaults.color) &&
    isWithin(maxWidth, 1, 100) &&
    isWithin(defaults.width, 0.1, maxWidth) &&
    isWithin(defaults.opacity, 0, 1) &&
    [defaults.pressure, brush.supportsPressure, brush.xournal, brush.usesGrain].every(
      (flag) => typeof flag === 'boolean',
    ) &&
    typeof brush.render === 'function' &&
    typeof brush.pressureFactor === 'function'
  )
}

/**
 * The maximum lies at least 0.001 above the minimum, which leaves room for a step that is no
 * larger than the whole range.
 */
const isSoundParameter = ({ id, min, max, step, default: initial }: BrushParameter): boolean =>
  /^[a-z][a-zA-Z0-9]*$/.test(id) &&
  !reservedNames.has(id) &&
  isWithin(min, -10000, 10000) &&
  isWithin(max, min + 0.001, 10000) &&
  isWithin(step, 0.001, max - min) &&
  isWithin(initial, min, max)

export const listBrushPlugins = (): readonly BrushDefinition[] => [...brushes.values()]

export const getBrushPlugin = (id: string): BrushDefinition | undefined => brushes.get(id)

/** The listener is called after each registration; the answer ends that. */
export function subscribeBrushPlugins(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export const defaultBrushSettings = (id: string): BrushParameters =>
  Object.fromEntries((brushes.get(id)?.parameters ?? []).map((parameter) => [parameter.id, parameter.default]))

/**
 * Settings may be incomplete, and an empty object is valid. A name that the brush doesn't know
 * makes all of them invalid.
 */
export function isValidBrushSettings(id: string, value: unknown, findBrush: FindBrush = getBrushPlugin): boolean {
  const brush = findBrush(id)
  if (!brush || typeof value !== 'object' || value === null || Array.isArray(value)) return false
  return Object.entries(value).every(([name, setting]) => {
    const parameter = brush.parameters?.find((candidate) => candidate.id === name)
    return !!parameter && isWithin(setting, parameter.min, parameter.max)
  })
}

/** The ink's width at one of the stroke's points, or at one between them. */
export function pointWidth(stroke: StrokeElement, point: StrokePoint, findBrush: FindBrush = getBrushPlugin): number {
  // A width kept at the point itself comes before everything else, even for strokes without
  // pressure.
  if (point.width !== undefined) return point.width
  if (!stroke.pressure) return stroke.width
  const brush = stroke.penStyle === undefined ? undefined : findBrush(stroke.penStyle)
  // Compared with false on purpose: an unknown brush gives undefined here and goes on to the
  // general formula.
  if (brush?.supportsPressure === false) return stroke.width
  // Without a brush's own curve, pressures of 0, 0.5 and 1 give factors of 0.3, 1 and 1.7.
  const factor = brush?.pressureFactor?.(point.pressure) ?? 0.3 + 1.4 * point.pressure
  // Written as a negation so that NaN throws as well.
  if (!(factor > 0 && factor <= 2)) throw new Error('Invalid brush pressure response.')
  return stroke.width * factor
}

// Has to stay below the constants above, which registration uses and which can't be read before
// they are initialized.
for (const brush of BUILT_IN_BRUSHES) registerBrushPlugin(brush, true)
