import { selectionBounds } from '@/graphics/shapes'
import { animatedElements, type PptxAnimatedPart, type PptxEffectSound, type PptxSlide } from '../model'
import type { RenderedSlide } from '../render'
import { type Effect, effectOf } from './effects'
import { playersIn, runMediaCommand } from './media'
import type { EffectPlace } from './motion-path'
import { type AnimationStep, effectDuration, type SlideTimeline, type TimedEffect, timelineOf } from './steps'
import { pieceInterval, splitText } from './text-pieces'

/** Curves for effects that speed up or slow down by themselves. */
function easingOf({ accelerate = 0, decelerate = 0 }: TimedEffect['animation'], usual = 'linear'): string {
  if (accelerate > 0 && decelerate > 0) return 'ease-in-out'
  return accelerate > 0 ? 'ease-in' : decelerate > 0 ? 'ease-out' : usual
}

/**
 * A slide in a show. It always knows how many clicks it has had: going forward by one plays, every other change shows
 * the result at once. All views of a show follow the same number.
 */
export class SlideStage {
  readonly timeline: SlideTimeline
  private played = -1
  private running: Animation[] = []
  private readonly untilClick = new WeakSet<Animation>()
  private readonly left = new Map<HTMLElement, readonly Animation[]>()
  /** What follows effects that still run. */
  private readonly endings = new Map<Animation, () => void>()
  /** What comes or goes on this slide. */
  private touched: ReadonlySet<HTMLElement> = new Set()
  private readonly triggers = new Map<string, number>()
  /** Texts that stand apart as letters or words while they appear. */
  private readonly takenApart = new Set<() => void>()

  constructor(
    private readonly rendered: RenderedSlide,
    private readonly slide: PptxSlide,
    private readonly size: { readonly width: number; readonly height: number },
    private readonly playSound?: (sound: PptxEffectSound) => void,
  ) {
    this.timeline = timelineOf(slide)
  }

  /** The last click of the slide has been. */
  get isFinished(): boolean {
    return this.played >= this.timeline.clicks.length
  }

  /** The slide as it comes into view, while the change to it still runs. */
  prepare(): void {
    this.reset()
    this.played = -1
  }

  /** Shows the slide after that many clicks. */
  showAfter(clicks: number): void {
    const { automatic, clicks: steps } = this.timeline
    if (clicks === this.played) return
    const goesOn = clicks === this.played + 1
    if (!goesOn || this.played < 0) this.reset()
    this.finish()
    const all = [automatic, ...steps]
    for (const step of all.slice(goesOn ? Math.max(0, clicks - 1) : 0, clicks)) {
      if (!goesOn) {
        this.play(step, true)
        this.finish()
      }
      for (const { animation } of step) if (animation.afterwards?.withNextClick) this.leaveBehind(animation)
    }
    const next = all[clicks]
    if (next) this.play(next, !goesOn && clicks > 0)
    this.played = clicks
  }

  /** Plays what a click on the element starts. False when it starts nothing. */
  trigger(elementId: string): boolean {
    const steps = this.timeline.triggered.get(elementId)
    if (!steps) return false
    const next = this.triggers.get(elementId) ?? 0
    this.triggers.set(elementId, (next + 1) % steps.length)
    this.play(steps[next]!, false)
    return true
  }

  /** Leaves the slide as it was before it was played. */
  release(): void {
    this.reset()
    for (const player of playersIn(this.rendered.node)) {
      if (player.paused) continue
      player.pause()
      player.currentTime = 0
    }
    for (const node of this.touched) node.style.visibility = ''
  }

  /** Effects that still run jump to their end. */
  finish(): void {
    for (const animation of this.running.splice(0)) {
      // What has settled was cancelled, and would begin to hold its last frame again.
      if (animation.playState === 'idle') continue
      // At once: the next click may bring the same thing back.
      this.endings.get(animation)?.()
      if (this.untilClick.has(animation)) animation.cancel()
      else if (animation.effect?.getTiming().iterations !== Infinity) animation.finish()
    }
  }

  /** As the slide is before anything has played: what comes in later isn't there yet. */
  private reset(): void {
    for (const animation of this.rendered.node.getAnimations({ subtree: true })) animation.cancel()
    this.running = []
    this.left.clear()
    this.endings.clear()
    for (const join of this.takenApart) join()
    this.takenApart.clear()
    this.triggers.clear()
    const { automatic, clicks, triggered } = this.timeline
    const seen = new Set<HTMLElement>()
    this.touched = seen
    for (const { animation } of [automatic, ...clicks, ...[...triggered.values()].flat()].flat()) {
      const place = this.placeOf(animation.targetElementId)
      const effect = place && effectOf(animation, place)
      if (!effect || effect.kind === 'other') continue
      for (const node of this.targets(animation)) {
        // The first effect decides: what leaves first must have been there.
        if (!seen.has(node)) node.style.visibility = effect.kind === 'entrance' ? 'hidden' : ''
        seen.add(node)
      }
    }
  }

  private play(step: AnimationStep, isDone: boolean): void {
    for (const timed of step) {
      this.playEffect(timed, isDone)
      const { animation, startMs, endMs } = timed
      const { sound } = animation
      if (sound && !isDone) setTimeout(() => this.rendered.node.isConnected && this.playSound?.(sound), startMs)
      if (!animation.afterwards || animation.afterwards.withNextClick) continue
      if (isDone) this.leaveBehind(animation)
      else {
        const waiting = this.rendered.node.animate(null, { duration: endMs })
        const end = () => this.endings.delete(waiting) && this.leaveBehind(animation)
        this.endings.set(waiting, end)
        waiting.addEventListener('finish', end, { once: true })
        this.running.push(waiting)
      }
    }
  }

  /** After its effect a thing is gone or has another colour, until it comes again. */
  private leaveBehind(animation: TimedEffect['animation']): void {
    const { color } = animation.afterwards!
    for (const target of this.targets(animation)) {
      const texts = partsOf(target, 'text')
      const parts = color === undefined ? [target] : texts.length > 0 ? texts : partsOf(target, 'outline')
      const frame = color === undefined ? { visibility: 'hidden' } : texts.length > 0 ? { color } : { fill: color }
      const left = parts.map((part) => part.animate([frame, frame], { duration: 1, fill: 'forwards' }))
      this.left.set(target, [...(this.left.get(target) ?? []), ...left])
    }
  }

  private playEffect({ animation, startMs }: TimedEffect, isDone: boolean): void {
    if (animation.type === 'cmd') {
      const node = this.rendered.elementNode(animation.targetElementId ?? '')
      if (node && !isDone) runMediaCommand(node, animation.command, startMs)
      return
    }
    const place = this.placeOf(animation.targetElementId)
    const effect = place && effectOf(animation, place)
    if (!effect) return
    const { kind, easing, also = [] } = effect
    const repeats = animation.repeatCount === 'indefinite' ? Infinity : Math.max(1, animation.repeatCount ?? 1)
    const endsWithClick = repeats === Infinity && animation.endConditions?.some(({ event }) => event === 'onNext')
    const timing: KeyframeAnimationOptions = {
      duration: effectDuration(animation),
      delay: startMs,
      easing: easingOf(animation, easing),
      iterations: animation.autoReverse ? repeats * 2 : repeats,
      direction: animation.autoReverse ? 'alternate' : 'normal',
      fill: kind === 'other' && animation.fill === 'remove' ? 'backwards' : 'both',
    }
    const targets = this.targets(animation)
    if (!isDone && this.playPieces(animation, targets, effect, timing)) return
    const changes = targets.flatMap((target) =>
      [effect, ...also].flatMap(({ frames, part }) =>
        partsOf(target, part).map((node) => {
          const turned = targets.length > 1 && node === target ? aroundMiddle(frames, place, node) : frames
          return [target, node.animate(framesOrNone(turned), timing)] as const
        }),
      ),
    )
    if (kind === 'entrance') for (const target of targets) this.bringBack(target)
    for (const [target, played] of changes) {
      this.running.push(played)
      if (endsWithClick) this.untilClick.add(played)
      if (kind === 'other') {
        if (isDone && repeats !== Infinity) played.finish()
        continue
      }
      // Afterwards nothing of the effect is left but whether the element is there.
      const settle = () => {
        target.style.visibility = kind === 'entrance' ? '' : 'hidden'
        played.cancel()
      }
      if (isDone) settle()
      else {
        if (kind === 'entrance') this.showFrom(target, startMs)
        played.addEventListener('finish', settle, { once: true })
      }
    }
  }

  /** Letters or words move one after the other. False when the effect takes the text as a whole. */
  private playPieces(
    animation: TimedEffect['animation'],
    targets: readonly HTMLElement[],
    { kind, frames, also = [] }: Effect,
    timing: KeyframeAnimationOptions,
  ): boolean {
    const { iteration } = animation
    if (!iteration) return false
    const isParagraph = (node: Element) => node.matches('p[data-paragraph-index]')
    const paragraphs = targets.flatMap((node) =>
      isParagraph(node) ? [node] : [...node.querySelectorAll<HTMLElement>('p[data-paragraph-index]')],
    )
    const { nodes, join } = splitText(paragraphs, iteration)
    if (nodes.length === 0) return false
    this.takenApart.add(join)
    // The shape around the text goes first.
    const around = targets.filter((node) => !isParagraph(node)).flatMap((node) => [...node.children])
    const outlines = around.filter((node) => !node.contains(paragraphs[0]!))
    const interval = pieceInterval(iteration, effectDuration(animation))
    const start = timing.delay as number
    const moved = [...outlines.map((node) => [node, 0] as const), ...nodes.map((node, at) => [node, at] as const)]
    const played = moved.flatMap(([node, at]) => {
      const delay = start + at * interval
      // Unseen until its turn, or from its end on.
      if (kind === 'entrance') this.hide(node, { duration: delay })
      if (kind === 'exit') this.hide(node, { delay: delay + Number(timing.duration), duration: 1, fill: 'forwards' })
      return [frames, ...also.map((one) => one.frames)].map((each) =>
        node.animate(framesOrNone(each), { ...timing, delay }),
      )
    })
    this.running.push(...played)
    if (kind === 'other') return true
    if (kind === 'entrance') for (const target of targets) target.style.visibility = ''
    let left = played.length
    const settle = () => {
      if (--left > 0) return
      if (kind === 'exit') for (const target of targets) target.style.visibility = 'hidden'
      for (const one of played) one.cancel()
      join()
      this.takenApart.delete(join)
    }
    for (const one of played) one.addEventListener('finish', settle, { once: true })
    return true
  }

  private bringBack(target: HTMLElement): void {
    for (const one of this.left.get(target) ?? []) one.cancel()
    this.left.delete(target)
  }

  private hide(node: Element, timing: KeyframeAnimationOptions): void {
    this.running.push(node.animate([{ visibility: 'hidden' }, { visibility: 'hidden' }], timing))
  }

  /** Waits unseen for its turn. */
  private showFrom(target: HTMLElement, startMs: number): void {
    this.hide(target, { duration: startMs })
    target.style.visibility = ''
  }

  private targets({ targetElementId, targetParagraphs, targetPart }: TimedEffect['animation']): HTMLElement[] {
    const elements = animatedElements(this.slide, targetElementId)
    const nodes = elements.flatMap(({ id }) => this.rendered.elementNode(id) ?? [])
    const [node] = nodes
    if (!node || nodes.length > 1) return nodes
    const parts = targetPart ? [...node.querySelectorAll<HTMLElement>(selectorOf(targetPart))] : []
    if (parts.length > 0) return parts
    if (!targetParagraphs) return [node]
    const { start, end } = targetParagraphs
    return [...node.querySelectorAll<HTMLElement>('p[data-paragraph-index]')].filter((paragraph) => {
      const index = Number(paragraph.dataset.paragraphIndex)
      return index >= start && index <= end
    })
  }

  private placeOf(elementId: string | undefined): EffectPlace | undefined {
    const elements = animatedElements(this.slide, elementId)
    const box = selectionBounds(elements)
    if (!box) return undefined
    const { x, y, width, height } = box
    return { x, y, width, height, slideWidth: this.size.width, slideHeight: this.size.height }
  }
}

/** Members of a group grow and turn about the middle of the group, unless they are turned themselves. */
function aroundMiddle(frames: Keyframe[], { x, y, width, height }: EffectPlace, node: HTMLElement): Keyframe[] {
  if (node.style.transform) return frames
  const transformOrigin = `${x + width / 2 - node.offsetLeft}px ${y + height / 2 - node.offsetTop}px`
  return frames.map((frame) => ({ ...frame, transformOrigin }))
}

const framesOrNone = (frames: Keyframe[]): Keyframe[] => (frames.length > 0 ? frames : [{}, {}])

/** Finds the drawn parts of a diagram or chart; nothing for what lies behind them. */
function selectorOf({ diagramShapeId, series, category }: PptxAnimatedPart): string {
  if (diagramShapeId !== undefined) return `[data-diagram-shape-id="${CSS.escape(diagramShapeId)}"]`
  const ofSeries = series === undefined ? '[data-chart-series-index]' : `[data-chart-series-index="${series}"]`
  if (category !== undefined) {
    return ['category', 'point'].map((name) => `${ofSeries}[data-chart-${name}-index="${category}"]`).join()
  }
  return series === undefined ? ':not(*)' : ofSeries
}

function partsOf(node: HTMLElement, part: Effect['part']): (HTMLElement | SVGElement)[] {
  if (part === 'outline') return [...node.querySelectorAll<SVGElement>('.qrn-kit-pptx-shape > path')]
  return part === 'text' ? [...node.querySelectorAll<HTMLElement>('p span')] : [node]
}
