import { namesAnyOf } from '@/text/fonts'
import type { EquationSize } from './equation-size'
import type { FontWidths } from './word-widths'

export interface DrawnExtent {
  readonly ascent: number
  readonly descent: number
}

/** What has been measured for one document of the page. Nothing of it outlives the loading of a font. */
export interface MeasurementState {
  /** Another one after fonts have loaded: caches elsewhere compare it. */
  epoch: symbol
  /** Measurers by their content. */
  readonly values: Map<string, unknown>
  /** The last measurer of a list of runs. */
  runs: WeakMap<object, unknown>
  readonly widths: Map<string, number>
  /** By font, kerning and spacing. */
  readonly fonts: Map<string, FontWidths>
  /** Characters of all their keys. */
  widthCharacters: number
  readonly inlineKerning: Map<string, number>
  /** How high and deep fonts are drawn. */
  readonly extents: Map<string, DrawnExtent>
  readonly hyphenation: Map<string, readonly number[]>
  readonly equations: Map<string, EquationSize>
  /** Lists of fonts that anything was measured in. */
  readonly stacks: Set<string>
  readonly listeners: Set<() => void>
}

const states = new WeakMap<Document, MeasurementState>()

export function measurementState(page: Document = document): MeasurementState {
  const known = states.get(page)
  if (known) return known
  const state: MeasurementState = {
    epoch: Symbol('fonts'),
    values: new Map(),
    runs: new WeakMap(),
    widths: new Map(),
    fonts: new Map(),
    widthCharacters: 0,
    inlineKerning: new Map(),
    extents: new Map(),
    hyphenation: new Map(),
    equations: new Map(),
    stacks: new Set(),
    listeners: new Set(),
  }
  states.set(page, state)
  page.fonts?.addEventListener('loadingdone', ({ fontfaces }) => {
    if (concerns(state, fontfaces)) forget(state)
  })
  return state
}

/** Fonts also load for menus and other documents; measuring a long text anew takes seconds. */
function concerns({ stacks, equations }: MeasurementState, faces: readonly FontFace[] | undefined): boolean {
  return !faces?.length || equations.size > 0 || namesAnyOf(stacks, faces)
}

function forget(state: MeasurementState): void {
  state.epoch = Symbol('fonts')
  const { values, widths, fonts, inlineKerning, extents, equations, hyphenation, stacks } = state
  const caches = [values, widths, fonts, inlineKerning, extents, equations, hyphenation, stacks]
  for (const cache of caches) cache.clear()
  state.runs = new WeakMap()
  state.widthCharacters = 0
  for (const listener of state.listeners) listener()
}

/** Measures anew from here on. The page tells of fonts that it loads, but not of those that come to it loaded. */
export const forgetMeasurements = (): void => forget(measurementState())

export const currentFontEpoch = (): symbol | undefined =>
  typeof document === 'undefined' ? undefined : measurementState().epoch

/** Calls back whenever all must be measured anew, as fonts have loaded, until the answer is called. */
export function onFontsLoaded(listener: () => void): () => void {
  const { listeners } = measurementState()
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Adds an entry, and drops the oldest when there are too many. */
export function remember<Value>(cache: Map<string, Value>, key: string, value: Value, most: number): Value {
  if (cache.size >= most && !cache.has(key)) cache.delete(cache.keys().next().value!)
  cache.set(key, value)
  return value
}
