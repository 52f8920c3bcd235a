/*
 * Turns the transition record of a slide into keyframes and plays them with the Web Animations
 * API. framesOf maps the transition's type and direction to frames, and slideChangeOf adds
 * duration and easing. The resulting SlideChange goes to playSlideChange, which animates the two
 * slide nodes as wholes, or lets morph pair up their elements. Nothing is kept between calls: the
 * animations that were started go back to the caller.
 */
import type { PptxElement, PptxSlide, PptxTransition } from '../model'
import type { RenderedSlide } from '../render'
import {
  blindsClips,
  cellClips,
  checkerboardClips,
  shapeClips,
  sideOf,
  splitClips,
  stripsClips,
  wheelClips,
  wipeClips,
} from './clips'

/** How the new slide comes, and how the one before it goes. Frames run from the start of the change to its end. */
export interface SlideChange {
  /**
   * At least 1 as slideChangeOf builds it, even when the file gives 0.
   */
  readonly durationMs: number
  readonly easing: string
  readonly next: Keyframe[]
  readonly previous: Keyframe[]
  /** The slide before lies on top while it leaves. */
  readonly isUncovering?: boolean
  /**
   * Makes playSlideChange pair elements instead of using the frames here, provided that there is a
   * slide before.
   */
  readonly isMorph?: boolean
}

/**
 * Milliseconds, used when a transition has no duration of its own. Other speed names end up at
 * 700.
 */
const SPEEDS: Readonly<Record<string, number>> = { fast: 400, slow: 1000 }

/**
 * Keyed by the side from which the new slide comes, as parts of the slide's own size. TO has the
 * same keys: with "right", the new slide starts at 100% and the old one leaves to -100%.
 */
const FROM = { left: '-100% 0%', right: '100% 0%', up: '0% -100%', down: '0% 100%' } as const
const TO = { left: '100% 0%', right: '-100% 0%', up: '0% 100%', down: '0% -100%' } as const

/** How far a slide that moves towards a side or corner lies before it, or behind it. */
function away(way: string, isBehind = false): string {
  // Two letters name a corner. For "lu" the slide starts at "100% 100%", below on the right, and
  // moves left and up; with isBehind the signs turn, and it ends at "-100% -100%".
  const corner = /^([lr])([ud])$/.exec(way)
  if (!corner) {
    const side = OPPOSITE[way === '' ? 'left' : sideOf(way)]
    return isBehind ? TO[side] : FROM[side]
  }
  const [, across, down] = corner
  const sign = isBehind ? -1 : 1
  return `${across === 'l' ? 100 * sign : -100 * sign}% ${down === 'u' ? 100 * sign : -100 * sign}%`
}

/** Files name the way of the movement: "l" comes from the right. */
const OPPOSITE = { left: 'right', right: 'left', up: 'down', down: 'up' } as const

const clips = ([from, to]: readonly [string, string]): Keyframe[] => [{ clipPath: from }, { clipPath: to }]
/**
 * Only for the slide that comes in; reversed, the same frames make a slide leave.
 */
const turned = (from: string): Keyframe[] => [
  { transform: from, opacity: 0 },
  { transform: 'none', opacity: 1 },
]

type Frames = Pick<SlideChange, 'next'> & Partial<SlideChange>

function framesOf({ type = '', direction, effectAttributes = {}, throughBlack }: PptxTransition): Frames | undefined {
  // The transition's own direction wins over the attribute. When both are missing, the way counts
  // as "left", so the side becomes "right".
  const way = (direction ?? effectAttributes.dir ?? '').toLowerCase()
  const side = OPPOSITE[way === '' ? 'left' : sideOf(way)]
  const orientation = `${way} ${effectAttributes.orient ?? ''}`.toLowerCase()
  const fade: Frames = { next: [{ opacity: 0 }, { opacity: 1 }] }
  switch (type.toLowerCase()) {
    case '':
    case 'cut':
      return undefined
    case 'fade':
      // Three frames without offsets lie at 0, 0.5 and 1. The old slide is gone at the middle, and
      // only then does the new one begin to show.
      return throughBlack
        ? {
            next: [{ opacity: 0 }, { opacity: 0 }, { opacity: 1 }],
            previous: [{ opacity: 1 }, { opacity: 0 }, { opacity: 0 }],
          }
        : fade
    case 'push':
    case 'pan':
    case 'conveyor':
    case 'ferris':
    case 'gallery':
      return {
        next: [{ translate: FROM[side] }, { translate: '0% 0%' }],
        previous: [{ translate: '0% 0%' }, { translate: TO[side] }],
      }
    case 'cover':
      // Gives no frames for the slide before, which therefore stays in place while the new one
      // moves over it.
      return { next: [{ translate: away(way) }, { translate: '0% 0%' }] }
    case 'uncover':
    case 'pull':
    case 'peeloff':
    case 'pagecurldouble':
    case 'fallover':
    case 'drape':
    case 'curtains':
      // The empty list means that the new slide isn't animated at all; it lies still while the old
      // one moves off.
      return { next: [], previous: [{ translate: '0% 0%' }, { translate: away(way, true) }], isUncovering: true }
    case 'wipe':
    case 'reveal':
      return { next: clips(wipeClips(side)) }
    case 'split':
    case 'doors':
    case 'window':
      return { next: clips(splitClips(`${/in/.test(way) ? 'in' : 'out'} ${orientation}`)) }
    case 'circle':
    case 'diamond':
    case 'plus':
      return { next: clips(shapeClips(type.toLowerCase(), false)) }
    case 'box':
    case 'zoom':
      return { next: clips(shapeClips('box', way.startsWith('in'))) }
    case 'wedge':
      return { next: wheelClips(1, 'both').map((clipPath) => ({ clipPath })) }
    case 'wheel':
    case 'wheelreverse': {
      // A missing, zero or unreadable number of spokes gives 4.
      const spokes = Number(effectAttributes.spokes ?? 4) || 4
      const turn = type.toLowerCase() === 'wheel' ? 'clockwise' : 'counterclockwise'
      // Each clip path becomes a frame of its own, spread evenly over the change.
      return { next: wheelClips(spokes, turn).map((clipPath) => ({ clipPath })) }
    }
    case 'blinds':
      return { next: clips(blindsClips(orientation, 8)) }
    case 'randombar':
    case 'comb':
      return { next: clips(blindsClips(orientation, 24)) }
    case 'checker':
    case 'checkerboard':
      return { next: clips(checkerboardClips(orientation)) }
    case 'strips':
    case 'strip':
      return { next: clips(stripsClips(way)) }
    case 'honeycomb':
      return { next: cellClips('middle').map((clipPath) => ({ clipPath })) }
    case 'glitter':
      return { next: cellClips(side).map((clipPath) => ({ clipPath })) }
    case 'dissolve':
      // This easing replaces the usual one in slideChangeOf, so that opacity rises in six jumps
      // instead of smoothly.
      return { ...fade, easing: 'steps(6, end)' }
    case 'newsflash':
      return { next: turned('rotate(-720deg) scale(0.1)') }
    case 'vortex':
    case 'warp':
    case 'shred':
    case 'flythrough':
      return {
        next: turned('scale(0.35)'),
        previous: [
          { transform: 'none', opacity: 1 },
          { transform: 'scale(2)', opacity: 0 },
        ],
      }
    case 'cube':
    case 'flip':
    case 'switch':
    case 'rotate':
    case 'orbit':
    case 'box3d':
      // The new slide turns from 90 degrees to flat. The reversed list takes the old one from flat
      // to -90 degrees, fading as it goes.
      return {
        next: turned('perspective(1800px) rotateY(90deg)'),
        previous: turned('perspective(1800px) rotateY(-90deg)').toReversed(),
      }
    case 'morph':
      // The fade frames still matter: they play when a show opens with this slide and there is
      // nothing to morph from.
      return { ...fade, isMorph: true }
    default:
      // Types without a case of their own fade.
      return fade
  }
}

/** What a slide's transition looks like; nothing when the slide is just there. */
export function slideChangeOf(transition: PptxTransition | undefined): SlideChange | undefined {
  const frames = transition && framesOf(transition)
  if (!frames) return undefined
  const { durationMs, speed = '' } = transition
  // The frames come last so that their easing and previous list override the defaults. A "slow"
  // transition without durationMs takes 1000 ms; with durationMs 300 it takes 300.
  return {
    durationMs: Math.max(1, durationMs ?? SPEEDS[speed] ?? 700),
    easing: speed === 'fast' ? 'ease-out' : 'ease-in-out',
    previous: [],
    ...frames,
  }
}

/**
 * Plays the change between two slides that lie over one another, or that with which a show opens. Gives the animations
 * that run.
 */
export function playSlideChange(
  change: SlideChange,
  previous: { readonly rendered: RenderedSlide; readonly slide: PptxSlide } | undefined,
  next: { readonly rendered: RenderedSlide; readonly slide: PptxSlide },
): Animation[] {
  // Filling both ways holds the first frame through a delay and the last one after the end, so a
  // slide that has left doesn't jump back while its animation stays in effect.
  const timing = { duration: change.durationMs, easing: change.easing, fill: 'both' } as const
  if (change.isMorph && previous) return morph(previous, next, timing)
  return [
    ...(change.next.length > 0 ? [next.rendered.node.animate(change.next, timing)] : []),
    ...(previous && change.previous.length > 0 ? [previous.rendered.node.animate(change.previous, timing)] : []),
  ]
}

/**
 * Has the same three properties as movedTo, so that each runs smoothly between the two. They
 * combine with a transform that a node has already, rather than replace it.
 */
const HERE: Keyframe = { translate: '0px 0px', scale: '1 1', rotate: '0deg' }

/** A thing in the place of another one. */
function movedTo(thing: PptxElement, other: PptxElement): Keyframe {
  // Centres are compared, not corners. A thing at x 100, 200 wide, has its centre at 200; another
  // at x 400, 100 wide, has it at 450: the thing moves by 250px and scales by 0.5. Zero widths and
  // heights count as 1 in the division, as lines can be flat.
  const x = other.x + other.width / 2 - thing.x - thing.width / 2
  const y = other.y + other.height / 2 - thing.y - thing.height / 2
  return {
    translate: `${x}px ${y}px`,
    scale: `${other.width / (thing.width || 1)} ${other.height / (thing.height || 1)}`,
    rotate: `${(other.rotation ?? 0) - (thing.rotation ?? 0)}deg`,
  }
}

/** Things that are on both slides move to their new place and take on their new look; the rest fades. */
function morph(
  previous: { readonly rendered: RenderedSlide; readonly slide: PptxSlide },
  next: { readonly rendered: RenderedSlide; readonly slide: PptxSlide },
  timing: KeyframeAnimationOptions,
): Animation[] {
  const animations: Animation[] = []
  const duration = Number(timing.duration)
  // A copy, because matched elements are taken out of it. Each old element is thus paired once at
  // most, and two elements with the same name pair up in their order.
  const left = [...previous.slide.elements]
  for (const element of next.slide.elements) {
    const node = next.rendered.elementNode(element.id)
    if (!node) continue
    const at = left.findIndex(
      (one) =>
        one.type === element.type &&
        ((one.name?.startsWith('!!') && one.name === element.name) ||
          (one.creationId !== undefined && one.creationId === element.creationId) ||
          (one.name !== undefined && one.name === element.name)),
    )
    const [before] = at < 0 ? [] : left.splice(at, 1)
    // Without a partner the element stays hidden for the first 0.4 of the progress, then fades in.
    if (!before) {
      animations.push(node.animate([{ opacity: 0 }, { opacity: 0, offset: 0.4 }, { opacity: 1 }], timing))
      continue
    }
    const there = previous.rendered.elementNode(before.id)
    // The new element starts in the old one's place and moves home. The fade has a first frame
    // only; its end is the node's own opacity, so a half transparent node doesn't become opaque.
    animations.push(
      node.animate([movedTo(element, before), HERE], timing),
      // The old look goes along beneath, and leaves once the new one has covered it.
      node.animate([{ opacity: 0, offset: 0 }], { ...timing, duration: 0.6 * duration }),
    )
    if (!there) continue
    // With 1000 ms in all, the old look fades from 500 to 900 ms, while the new one has been
    // fading in since 0 and is complete at 600.
    animations.push(
      there.animate([HERE, movedTo(before, element)], timing),
      there.animate([{ opacity: 0, offset: 1 }], { ...timing, delay: 0.5 * duration, duration: 0.4 * duration }),
    )
  }
  // The slide before shines through until the new background has come.
  const { node } = next.rendered
  // Both frames are alike, which holds the colour clear for the whole change instead of blending
  // it.
  const clear = { backgroundColor: 'transparent' }
  animations.push(node.animate([clear, clear], timing))
  const background = node.querySelector(':scope > .qrn-kit-pptx-slide-background')
  if (background) animations.push(background.animate([{ opacity: 0 }, { opacity: 1 }], timing))
  return animations
}
