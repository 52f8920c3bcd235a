import type { PptxAnimation, PptxElement, PptxRepeat, PptxSlide } from '../model'
import { pieceCount, pieceInterval } from './text-pieces'

export interface TimedEffect {
  readonly animation: PptxAnimation
  /** Milliseconds from the beginning of the step. */
  readonly startMs: number
  readonly endMs: number
}

export type AnimationStep = readonly TimedEffect[]

export interface SlideTimeline {
  /** Plays as soon as the slide is there. */
  readonly automatic: AnimationStep
  /** One for each click. */
  readonly clicks: readonly AnimationStep[]
  /** Played by clicks on an element, by its id. */
  readonly triggered: ReadonlyMap<string, readonly AnimationStep[]>
}

const DEFAULT_DURATION = 500
/** Effects that repeat without end count as one round when others wait for them. */
const finite = (value: PptxRepeat | undefined, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.max(0, value) : otherwise

export const effectDuration = ({ type, durationMs, effect }: PptxAnimation): number =>
  type === 'set' || effect?.startsWith('appear')
    ? 1
    : // A film takes as long as the file says: what comes after it waits for its end.
      Math.max(1, finite(durationMs, type === 'cmd' ? 1 : DEFAULT_DURATION))

/** Until the last letter or word is through, when they move one after the other. */
function effectLength(animation: PptxAnimation, pieces: number): number {
  const { iteration, repeatCount, autoReverse } = animation
  const duration = effectDuration(animation)
  const waiting = iteration ? (pieces - 1) * pieceInterval(iteration, duration) : 0
  return waiting + duration * Math.max(1, finite(repeatCount, 1)) * (autoReverse ? 2 : 1)
}

type CountPieces = (animation: PptxAnimation) => number

/** Nodes that only describe a sound or film have no start of their own, and to clicks on it the film itself answers. */
const isPlayed = ({ type, nodeType, delayMs, targetElementId, triggerTargetElementId }: PptxAnimation) =>
  type === 'audio' || type === 'video'
    ? nodeType !== undefined && delayMs !== 'indefinite'
    : type !== 'cmd' || targetElementId === undefined || triggerTargetElementId !== targetElementId

/** Puts the effects of one step after and beside one another. */
function timed(animations: readonly PptxAnimation[], countPieces: CountPieces): AnimationStep {
  let [previousStart, latestEnd] = [0, 0]
  return animations.map((animation) => {
    const from = animation.nodeType === 'withEffect' ? previousStart : latestEnd
    const startMs = from + finite(animation.delayMs, 0)
    const endMs = startMs + effectLength(animation, countPieces(animation))
    previousStart = startMs - finite(animation.delayMs, 0)
    latestEnd = Math.max(latestEnd, endMs)
    return { animation, startMs, endMs }
  })
}

/**
 * When the animations of a slide play: at once, with the clicks, or when something on the slide is clicked. Texts that come
 * letter by letter take as long as they have letters, which `countPieces` tells.
 */
export function resolveAnimationSchedule(
  animations: readonly PptxAnimation[] = [],
  countPieces: CountPieces = () => 1,
): SlideTimeline {
  const time = (step: readonly PptxAnimation[]) => timed(step, countPieces)
  const ordered = animations
    .filter(isPlayed)
    .toSorted((a, b) => (a.timelineIndex ?? Infinity) - (b.timelineIndex ?? Infinity) || 0)
  const automatic: PptxAnimation[] = []
  const clicks: PptxAnimation[][] = []
  const triggered = new Map<string, PptxAnimation[][]>()
  for (const animation of ordered) {
    const { triggerTargetElementId: trigger, nodeType } = animation
    const steps = trigger === undefined ? clicks : (triggered.get(trigger) ?? [])
    if (trigger !== undefined) triggered.set(trigger, steps)
    if (nodeType === 'clickEffect' || (trigger !== undefined && steps.length === 0)) steps.push([animation])
    else (steps.at(-1) ?? automatic).push(animation)
  }
  return {
    automatic: time(automatic),
    clicks: clicks.map(time),
    triggered: new Map([...triggered].map(([id, steps]) => [id, steps.map(time)])),
  }
}

/** A line that was emptied or left empty among those that come one by one. */
function movesNothing({ targetParagraphs }: PptxAnimation, element: PptxElement | undefined): boolean {
  if (!targetParagraphs || element?.type !== 'text') return false
  const lines = element.paragraphs.slice(targetParagraphs.start, targetParagraphs.end + 1)
  return lines.every(({ runs }) => runs.every(({ text, math }) => !text.trim() && !math))
}

/** The schedule of a slide with its texts. No click is spent on nothing. */
export function timelineOf({ animations, elements }: PptxSlide): SlideTimeline {
  const byId = new Map(elements.map((element) => [element.id, element]))
  const elementOf = ({ targetElementId = '' }: PptxAnimation) => byId.get(targetElementId)
  const timeline = resolveAnimationSchedule(animations, (one) => pieceCount(one, elementOf(one)))
  const isSeen = (step: AnimationStep) => !step.every(({ animation: one }) => movesNothing(one, elementOf(one)))
  return { ...timeline, clicks: timeline.clicks.filter(isSeen) }
}
