/*
 * Turns an animation of the file into keyframes for the browser, and says whether they bring the
 * element in, take it away or leave its visibility alone. effectOf splits the effect's text into a
 * name and a direction. Entrances then come from a table by name, and exits are the same frames
 * played backwards. Emphasis, motion paths and changes of single attributes go to emphasisOf,
 * which looks for a known name first and otherwise builds frames from what the file says is
 * changed. Nothing is kept between calls.
 */
import type { AppearingEffect, EmphasisEffect, PptxAnimation, PptxTimingNode } from '../model'
import {
  blindsClips,
  checkerboardClips,
  inset,
  shapeClips,
  sideOf,
  splitClips,
  stripsClips,
  wheelClips,
  wipeClips,
} from './clips'
import { type EffectPlace, motionFrames } from './motion-path'

/**
 * `frames` may be empty: then only the visibility changes. A single frame is an end state, which
 * the browser reaches from whatever the element looks like.
 */
export interface Effect {
  readonly frames: Keyframe[]
  readonly easing?: string
  /** What happens to the element's visibility: entrances show, exits hide, others keep it. */
  readonly kind: 'entrance' | 'exit' | 'other'
  /** Which parts of the element are animated; all of it when absent. */
  readonly part?: 'outline' | 'text'
  /** What changes at the same time. */
  readonly also?: readonly Effect[]
}

/** How something comes into view, from hidden to shown. */
type Entrance = (
  direction: string,
  place: EffectPlace,
  name: string,
) => Keyframe[] | { frames: Keyframe[]; easing: string }

const clips = ([from, to]: readonly [string, string]): Keyframe[] => [{ clipPath: from }, { clipPath: to }]
const px = (x: number, y: number) => `${Math.round(x)}px ${Math.round(y)}px`

/** The way out of the slide on the side, or corner, that the direction names. */
function outOfSlide(direction: string, { x, y, width, height, slideWidth, slideHeight }: EffectPlace): string {
  // Corners come as two letters in either order, such as 'ld' or 'dl', or as words such as
  // 'top-right'. One of the three groups then holds the horizontal half.
  const corner = /^([lr])[ud]$|^[ud]([lr])$|^(?:top|bottom)-?(left|right)$/.exec(direction)
  // Groups that didn't match join as empty text, so an l can only come from 'l' or 'left'.
  const isLeft = corner ? /l/.test(corner.slice(1).join('').replace('right', 'r')) : sideOf(direction) === 'left'
  const isRight = corner ? !isLeft : sideOf(direction) === 'right'
  const isUp = corner ? /u|top/.test(direction) : sideOf(direction) === 'up'
  // Distances from its own place: with x 100 and width 300 it goes -400px to the left, or 860px to
  // the right of a slide 960 wide.
  const across = isLeft ? -x - width : isRight ? slideWidth - x : 0
  const down = corner || !(isLeft || isRight) ? (isUp ? -y - height : slideHeight - y) : 0
  return px(across, down)
}

const fly: Entrance = (direction, place) => ({
  frames: [{ translate: outOfSlide(direction, place) }, { translate: '0px 0px' }],
  easing: 'ease-out',
})

const fade: Entrance = () => [{ opacity: 0 }, { opacity: 1 }]

/** Comes out from behind its own edge. */
const peek: Entrance = (direction) => {
  // Shift and clip must keep step. Halfway from the left the element stands 50% too far left with
  // its left half cut off, so its right half shows, within its own edge.
  const side = sideOf(direction)
  const from = {
    left: { translate: '-100% 0%', clipPath: inset(0, 0, 0, 100) },
    right: { translate: '100% 0%', clipPath: inset(0, 100, 0, 0) },
    up: { translate: '0% -100%', clipPath: inset(100, 0, 0, 0) },
    down: { translate: '0% 100%', clipPath: inset(0, 0, 100, 0) },
  }[side]
  return [from, { translate: '0% 0%', clipPath: inset(0, 0, 0, 0) }]
}

const rise =
  (distance: string): Entrance =>
  () => [
    { opacity: 0, translate: `0px ${distance}` },
    { opacity: 1, translate: '0px 0px' },
  ]

const zoom: Entrance = (direction) => [
  { opacity: 0, scale: /out/.test(direction) ? '2.5' : '0.01' },
  { opacity: 1, scale: '1' },
]

const stretch: Entrance = (direction) => {
  const from = { left: '-50% 0%', right: '50% 0%', up: '0% -50%', down: '0% 50%' }[sideOf(direction)]
  if (!/left|right|top|up|bottom|down/.test(direction)) return [{ scale: '0 1' }, { scale: '1 1' }]
  // Scaling works around the centre: a width of 0 together with a shift of -50% is a line at the
  // left edge, which therefore stays put while the rest grows.
  const isAcross = /^-?50% 0%$/.test(from)
  return [
    { translate: from, scale: isAcross ? '0 1' : '1 0' },
    { translate: '0% 0%', scale: '1 1' },
  ]
}

const spiral: Entrance = (_, { slideWidth, slideHeight }) => {
  const steps = 16
  // `rest` falls from 1 to 0 over 17 frames. On a slide of 960 by 540 the element starts 216px
  // below its place with no size; halfway it is 136px left of it and 76px above, at half size.
  return Array.from({ length: steps + 1 }, (_, i) => {
    const rest = 1 - i / steps
    const angle = rest * 2.5 * Math.PI
    const away = px(Math.cos(angle) * rest * slideWidth * 0.4, Math.sin(angle) * rest * slideHeight * 0.4)
    return { translate: away, scale: String(1 - rest) }
  })
}

const bounce: Entrance = (_, { slideWidth, slideHeight }) => {
  // Heights are parts of 60% of the slide: 540 high, it falls from 324px, then jumps to 113px,
  // 39px and 10px. The offsets below must have as many entries. A frame's easing holds until the
  // next one: falls speed up, jumps slow down.
  const heights = [1, 0, 0.35, 0, 0.12, 0, 0.03, 0]
  return heights.map((height, i) => ({
    offset: [0, 0.36, 0.5, 0.64, 0.75, 0.86, 0.93, 1][i],
    opacity: i === 0 ? 0 : 1,
    translate: px((-slideWidth / 6) * (1 - i / 7), -slideHeight * 0.6 * height),
    easing: height > 0 ? 'ease-in' : 'ease-out',
  }))
}

/** Leans over while it rushes in. */
const lightspeed: Entrance = (direction) => {
  const side = sideOf(direction) === 'left' ? -1 : 1
  // 'add' puts the shift and the slant on top of the transforms that the element has, which they
  // would otherwise replace while it plays.
  return [
    { translate: `${110 * side}% 0%`, transform: `skewX(${-18 * side}deg)`, composite: 'add' },
    { translate: '0% 0%', transform: 'skewX(0deg)', composite: 'add' },
  ]
}

const swish: Entrance = (direction) => {
  const side = sideOf(direction) === 'left' ? -1 : 1
  return [
    { opacity: 0, translate: `${90 * side}% 45%`, rotate: `${18 * side}deg` },
    { opacity: 1, translate: '0% 0%', rotate: '0deg' },
  ]
}

const turn =
  (degrees: number): Entrance =>
  () => [
    { opacity: 0, rotate: `${degrees}deg`, scale: '0.1' },
    { opacity: 1, rotate: '0deg', scale: '1' },
  ]

/** The effects that have numbers in files, and others that go by the names of picture filters. */
const ENTRANCES: Readonly<Record<AppearingEffect, Entrance>> & Readonly<Record<string, Entrance>> = {
  appear: () => [],
  fade,
  dissolve: () => ({ frames: [{ opacity: 0 }, { opacity: 1 }], easing: 'steps(6, end)' }),
  fly,
  // The way of `fly`, but at an even speed, as effectOf gives bare lists 'linear'.
  crawl: (direction, place) => [{ translate: outOfSlide(direction, place) }, { translate: '0px 0px' }],
  wipe: (direction) => clips(wipeClips(direction)),
  uncover: (direction) => clips(wipeClips(direction)),
  split: (direction) => clips(splitClips(direction)),
  circle: (direction) => clips(shapeClips('circle', /in/.test(direction))),
  diamond: (direction) => clips(shapeClips('diamond', /in/.test(direction))),
  box: (direction) => clips(shapeClips('box', /in/.test(direction))),
  plus: (direction) => clips(shapeClips('plus', /in/.test(direction))),
  // 'wheel(4)' passes 4 on; only the first digit counts, and 1 is taken without one.
  wheel: (direction) => wheelClips(Number(/\d/.exec(direction)?.[0] ?? 1)).map((clipPath) => ({ clipPath })),
  wedge: () => wheelClips(1, 'both').map((clipPath) => ({ clipPath })),
  blinds: (direction) => clips(blindsClips(direction, 6)),
  randombar: (direction) => clips(blindsClips(direction, 24)),
  checkerboard: (direction) => clips(checkerboardClips(direction)),
  strips: (direction) => clips(stripsClips(direction)),
  peek,
  zoom,
  magnify: zoom,
  stretch,
  expand: stretch,
  compress: () => [
    { opacity: 0, scale: '1.4 1' },
    { opacity: 1, scale: '1 1' },
  ],
  contract: () => [
    { opacity: 0, scale: '1.25' },
    { opacity: 1, scale: '1' },
  ],
  lightspeed,
  swish,
  // At -1 the element is mirrored, so it seems to turn round its upright axis and show its back.
  swivel: () => ['0 1', '-1 1', '0 1', '1 1'].map((scale) => ({ scale })),
  flip: () => [
    { opacity: 0, scale: '0 1' },
    { opacity: 1, scale: '1 1' },
  ],
  spin: turn(360),
  growturn: turn(90),
  pinwheel: turn(720),
  boomerang: turn(-180),
  spiral,
  bounce,
  float: rise('10%'),
  rise: rise('10%'),
  ascend: rise('10%'),
  descend: rise('-10%'),
  drop: rise('-200%'),
  random: fade,
}

/** "Fly In", "fly-in" and "fly" are the same. */
const ALIASES: Readonly<Record<string, string>> = {
  show: 'appear',
  pull: 'uncover',
  strip: 'strips',
  checker: 'checkerboard',
  randombars: 'randombar',
  floatup: 'float',
  floatdown: 'descend',
  riseup: 'rise',
  falldown: 'descend',
  flipin: 'flip',
  unfold: 'flip',
  fold: 'flip',
  lightspeedin: 'lightspeed',
  flyin: 'fly',
  flyout: 'fly',
  fadein: 'fade',
}

export interface EffectName {
  readonly name: string
  readonly direction: string
}

export function effectNameOf(effect = ''): EffectName {
  // The pattern also matches empty text, and does without the closing bracket. 'Fly In(Bottom)'
  // becomes 'fly in' and 'bottom', then 'flyin', then 'fly' by its alias.
  const [, first = '', direction = ''] = /^([^(]*)(?:\(([^)]*)\)?)?/.exec(effect.toLowerCase()) ?? []
  const name = first.replaceAll(/[\s_/-]+/g, '')
  return { name: ALIASES[name] ?? name, direction: direction.trim() }
}

type Emphasis = (animation: PptxAnimation, direction: string) => Keyframe[]

const EMPHASES: Readonly<Record<EmphasisEffect, Emphasis>> & Readonly<Record<string, Emphasis>> = {
  // scaleY follows scaleX: 2 alone gives '2 2', and nothing at all gives 1.5 both ways.
  growshrink: ({ scaleX = 1.5, scaleY = scaleX }) => [{ scale: '1 1' }, { scale: `${scaleX} ${scaleY}` }],
  spin: ({ rotationBy = 360 }) => [{ rotate: '0deg' }, { rotate: `${rotationBy}deg` }],
  pulse: () => [{ scale: '1' }, { scale: '1.08', opacity: 0.75 }, { scale: '1' }],
  teeter: () => [0, 6, -6, 4, -4, 0].map((angle) => ({ rotate: `${angle}deg` })),
  flash: () => [1, 0, 1].map((opacity) => ({ opacity })),
  flicker: () => [1, 0.4, 1, 0.4, 1].map((opacity) => ({ opacity })),
}

/** What an animation of the file looks like; nothing for those that can't be shown. */
export function effectOf(animation: PptxAnimation, place: EffectPlace): Effect | undefined {
  const { type, presetClass, transition } = animation
  const { name, direction } = effectNameOf(animation.effect)
  // Whatever else is known of them: entrances are hidden first, and exits afterwards.
  const comesOrGoes = presetClass === 'entr' || presetClass === 'exit'
  if (!comesOrGoes) {
    // Without a class, only filters and sets can be about visibility; other types change something
    // else.
    if (presetClass === 'emph' || presetClass === 'path' || (type !== 'animEffect' && type !== 'set')) {
      return emphasisOf(animation, name, direction, place)
    }
    if (type === 'set') {
      const value = String(animation.value ?? animation.to ?? '').trim()
      if (!/^(?:visible|hidden)$/i.test(value)) return undefined
      return { frames: [], kind: /^v/i.test(value) ? 'entrance' : 'exit' }
    }
  }
  // A set only switches visibility, so it needs no frames. An unknown name fades, so that the
  // element still comes or goes.
  const made = type === 'set' ? [] : (ENTRANCES[name] ?? fade)(direction, place, name)
  const { frames, easing } = Array.isArray(made) ? { frames: made, easing: 'linear' } : made
  // Played backwards, slowing down on arrival becomes speeding up on leaving. Without a class,
  // `transition` alone tells an exit.
  return presetClass === 'exit' || (!comesOrGoes && transition === 'out')
    ? { frames: reversed(frames), easing: easing === 'ease-out' ? 'ease-in' : easing, kind: 'exit' }
    : { frames, easing, kind: 'entrance' }
}

/**
 * Offsets have to rise, or the browser refuses the frames, so they are mirrored as well: 0.36
 * becomes 0.64.
 */
const reversed = (frames: Keyframe[]): Keyframe[] =>
  frames.toReversed().map((frame) => (frame.offset === undefined ? frame : { ...frame, offset: 1 - frame.offset! }))

const SIZE = /^ppt_[wh]$/
/**
 * Takes the last number, with or without the size before it: 'ppt_w*1.5' and '1.5' both give 1.5.
 */
const FACTOR = /(?:ppt_[wh]\s*\*\s*)?(\d*\.?\d+)\s*$/

/** By how much a change of width or height enlarges; 1 when there is none. */
function growthOf({ children = [] }: PptxAnimation, attribute: 'ppt_w' | 'ppt_h'): number {
  // Puts a node before what is in it, so the first of a list is the child itself.
  const all = (node: PptxTimingNode): PptxTimingNode[] => [node, ...(node.children ?? []).flatMap(all)]
  const nodes = children.map(all).find((list) => list.some(({ text }) => text === attribute)) ?? []
  const last = nodes[0]?.attributes?.to ?? nodes.findLast(({ name }) => /:(?:str|flt)Val$/.test(name))?.attributes?.val
  return Number(FACTOR.exec(last ?? '')?.[1] ?? 1)
}

/** Changes of letters, by the names that files have for them. */
const LETTERS: readonly (readonly [attribute: RegExp, frame: (value: string) => Keyframe])[] = [
  [/fontWeight/i, (value) => ({ fontWeight: value })],
  [/fontStyle/i, (value) => ({ fontStyle: value })],
  [/textDecorationUnderline/i, (value) => ({ textDecorationLine: value === 'true' ? 'underline' : 'none' })],
]

function emphasisOf(animation: PptxAnimation, name: string, direction: string, place: EffectPlace): Effect | undefined {
  const known = EMPHASES[name]
  if (known) return { frames: known(animation, direction), kind: 'other' }
  const { id, behaviours, children } = animation
  if (!behaviours) return behaviourOf(animation, place)
  // Width and height change together.
  const sizes = behaviours.filter(({ attributeNames = [] }) => attributeNames.some((one) => SIZE.test(one)))
  // growthOf reads both sizes from the shared `children`, so the first size change already has
  // both and later ones are left out. Fields of the change itself win, as they are spread last.
  // Changes that can't be shown drop out.
  const [first, ...also] = behaviours.flatMap(
    (one) => (sizes.indexOf(one) > 0 ? undefined : behaviourOf({ id, children, ...one }, place)) ?? [],
  )
  return first && { ...first, also }
}

/** What a single change of the file looks like. */
function behaviourOf(animation: PptxAnimation, place: EffectPlace): Effect | undefined {
  const { type, effect, scaleX, rotationBy, rotationFrom = 0, rotationTo, attributeNames = [], attributes } = animation
  if (type === 'animMotion') {
    const frames = motionFrames(effect, place)
    return frames && { frames, kind: 'other', easing: 'ease-in-out' }
  }
  if (type === 'animScale' && scaleX !== undefined) {
    return { frames: EMPHASES.growshrink(animation, ''), kind: 'other' }
  }
  if (type === 'animRot') {
    // An end angle wins over a difference: from 30 by 90 ends at 120.
    const to = rotationTo ?? rotationFrom + (rotationBy ?? 0)
    return { frames: [{ rotate: `${rotationFrom}deg` }, { rotate: `${to}deg` }], kind: 'other' }
  }
  const changes = (pattern: RegExp) => attributeNames.some((one) => pattern.test(one))
  const { toColor, valueColor = toColor, colorBy, valueKeyframes = [] } = animation
  const [isFill, isLine] = [changes(/fill/i), changes(/stroke/i)]
  const part = isFill || isLine ? 'outline' : 'text'
  if (valueColor) {
    // One frame is enough: the browser starts from the present colour.
    return { frames: [isFill ? { fill: valueColor } : isLine ? { stroke: valueColor } : { color: valueColor }], kind: 'other', part } // prettier-ignore
  }
  if (colorBy) {
    const { hue, saturation, lightness } = colorBy
    // Changes are relative and 0 leaves things alone: a lightness of -0.25 gives brightness(0.75).
    const filter = `hue-rotate(${hue}deg) saturate(${1 + saturation}) brightness(${1 + lightness})`
    return { frames: [{ filter }], kind: 'other', part }
  }
  const last = animation.to ?? animation.value ?? valueKeyframes.at(-1)?.value
  const to = Number(last)
  // Opacity in the property list counts first; `to` counts only when opacity is what changes, and
  // NaN lets the next cases have their turn.
  const opacity = /opacity:\s*([\d.]+)/.exec(attributes?.prLst ?? '')?.[1] ?? (changes(/opacity/i) ? to : NaN)
  if (Number.isFinite(Number(opacity))) return { frames: [{ opacity: Number(opacity) }], kind: 'other' }
  if (changes(/fontSize/i) && to > 0) return { frames: [{ zoom: to }], kind: 'other', part: 'text' }
  if (changes(SIZE)) {
    return { frames: [{ scale: `${growthOf(animation, 'ppt_w')} ${growthOf(animation, 'ppt_h')}` }], kind: 'other' }
  }
  if (changes(/visibility/i) && valueKeyframes.length > 1) {
    // Times are percentages: 50 becomes 0.5. 'step-end' holds a value until the next one, as
    // visibility has no values in between.
    const blink = valueKeyframes.map(({ time = 0, value }) => ({
      offset: time / 100,
      visibility: String(value),
      easing: 'step-end',
    }))
    return { frames: blink, kind: 'other' }
  }
  const letters = LETTERS.find(([attribute]) => changes(attribute))
  if (letters && last !== undefined) return { frames: [letters[1](String(last))], kind: 'other', part: 'text' }
  return undefined
}
