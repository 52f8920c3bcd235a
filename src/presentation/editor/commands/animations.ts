import { computed, type ComputedRef, onScopeDispose, ref, watch } from 'vue'
import type { Command } from '@/ui/commands'
import {
  ANIMATION_PRESETS,
  type AnimationPreset,
  animationPresetOf,
  animatedElements,
  type EditorAction,
  type EditorActions,
  type PptxAnimation,
  type PptxElement,
  type PptxPatch,
  type PptxSlide,
  visibleAnimations,
} from '../../model'
import { previewSlide, type SlidePreview } from '../../player'
import { keepConnected } from '../stage/animated-connectors'
import type { DeckBinding } from '../deck-binding'
import { type DeckSelection, groupOf } from '../deck-selection'
import type { PresentationEditor } from '../editor-context'
import type { StageView } from '../stage/stage-view'
import type { TextEditing } from '../text/text-editing'
import { ANIMATION_ICONS, presetFields } from './animation-names'
import { deckCommands, isWritable, selects } from './conditions'

export type AnimationStart = 'clickEffect' | 'withEffect' | 'afterEffect'

/** An animation of the current slide, with its place in the course of the slide. */
export interface AnimationStep {
  readonly animation: PptxAnimation
  readonly index: number
  /** The click that brings it, from 1. */
  readonly sequence: number
  readonly start: AnimationStart
  readonly preset: AnimationPreset | undefined
  /** Several when it moves a group, none when the element is gone. */
  readonly targets: readonly PptxElement[]
  /** Milliseconds from the start of the first one, as if every click came at once. */
  readonly startMs: number
  readonly durationMs: number
  /** It takes no time, so its duration can't be chosen. */
  readonly isInstant: boolean
}

/** How elements of the current slide come, go and draw the eye. */
export interface SlideAnimations {
  readonly steps: ComputedRef<readonly AnimationStep[]>
  /** The one that the timing commands mean: the chosen one, else the first of the selection or of the slide. */
  readonly active: ComputedRef<AnimationStep | undefined>
  /** Those that change together with the active one, and itself. */
  readonly meant: ComputedRef<readonly AnimationStep[]>
  /** Selects what it moves, too. */
  activate(animationId: string): void
  /** Gives the selected elements one more animation. */
  add(preset: AnimationPreset): void
  /** Another effect for the selected elements that have one; a first one for the others. */
  choose(preset: AnimationPreset): void
  /**
   * The active one changes together with its like of the other selected elements. Nothing happens without a step: a menu
   * may outlive what it was opened for.
   */
  change(step: AnimationStep | undefined, patch: PptxPatch<PptxAnimation>): void
  /** `by` places later; earlier when negative. */
  move(step: AnimationStep, by: number): void
  remove(step: AnimationStep): void
  /** The active one and its like of the other selected elements. */
  removeActive(): void
  play(animationIds?: readonly string[]): void
}

/** What an animation without a duration takes. */
export const USUAL_DURATION = 700
const SHORTEST = 50

const startOf = ({ nodeType }: PptxAnimation): AnimationStart =>
  nodeType === 'withEffect' || nodeType === 'afterEffect' ? nodeType : 'clickEffect'

export const delayOf = ({ delayMs, startConditions }: PptxAnimation): number => {
  const delay = delayMs ?? startConditions?.[0]?.delayMs
  return typeof delay === 'number' ? delay : 0
}

export function animationSteps(slide: Pick<PptxSlide, 'id' | 'elements' | 'animations'>): readonly AnimationStep[] {
  let sequence = 0
  let previousStart = 0
  let latestEnd = 0
  return visibleAnimations(slide).map((animation, index) => {
    const start = startOf(animation)
    if (start === 'clickEffect' || sequence === 0) sequence++
    const given = typeof animation.durationMs === 'number' ? animation.durationMs : USUAL_DURATION
    const durationMs = Math.max(SHORTEST, given)
    const startMs = (start === 'withEffect' ? previousStart : latestEnd) + Math.max(0, delayOf(animation))
    previousStart = startMs
    latestEnd = Math.max(latestEnd, startMs + durationMs)
    const preset = animationPresetOf(animation)
    return {
      animation,
      index,
      sequence,
      start,
      preset,
      targets: animatedElements(slide, animation.targetElementId),
      startMs,
      durationMs,
      isInstant: preset === 'appear' || preset === 'disappear',
    }
  })
}

export function useSlideAnimations(
  deck: DeckBinding,
  selection: DeckSelection,
  view: StageView,
  text: TextEditing,
): SlideAnimations {
  const chosen = ref<string>()
  const steps = computed(() => (selection.slide.value ? animationSteps(selection.slide.value) : []))
  const ofSelection = computed(() => {
    const ids = new Set(selection.elementIds.value)
    return ids.size ? steps.value.filter(({ targets }) => targets.some(({ id }) => ids.has(id))) : steps.value
  })
  const active = computed(
    () => ofSelection.value.find(({ animation }) => animation.id === chosen.value) ?? ofSelection.value[0],
  )
  const slideId = () => selection.slide.value!.id
  // Slides number their animations alike, and a text that is selected anew is meant as a whole.
  watch(
    [() => selection.slide.value?.id, selection.elementIds] as const,
    ([slide, ids], [before]) => {
      const targets = steps.value.find(({ animation }) => animation.id === chosen.value)?.targets ?? []
      if (slide !== before || (targets.length && !targets.some(({ id }) => ids.includes(id)))) chosen.value = undefined
    },
    { flush: 'sync' },
  )

  /**
   * What changes with a step: for each other selected element the same effect, else its first one. A text whose lines
   * come one by one changes as a whole unless one of them was chosen.
   */
  function together(step: AnimationStep): readonly AnimationStep[] {
    if (step !== active.value || !selection.elementIds.value.length) return [step]
    const isLine = ({ animation }: AnimationStep) => animation.targetParagraphs !== undefined
    const withLines = (one: AnimationStep, own: readonly AnimationStep[]) =>
      isLine(one) && step.animation.id !== chosen.value
        ? own.filter((other) => isLine(other) && other.animation.presetClass === one.animation.presetClass)
        : [one]
    const targetOf = ({ animation }: AnimationStep) => animation.targetElementId
    const isLike = ({ animation: { presetClass, presetId } }: AnimationStep) =>
      presetClass === step.animation.presetClass && presetId === step.animation.presetId
    return [...new Set(ofSelection.value.map(targetOf))].flatMap((target) => {
      const own = ofSelection.value.filter((one) => targetOf(one) === target)
      return withLines(own.includes(step) ? step : (own.find(isLike) ?? own[0]!), own)
    })
  }

  /** Animations of single members, where their whole group is selected and has none: another effect is meant for it as one. */
  function ofMembers(): readonly AnimationStep[] {
    const [{ value: slide }, { value: elements }] = [selection.slide, selection.elements]
    const ids = new Set(elements.map(({ id }) => id))
    const targets = new Set(steps.value.map(({ animation }) => animation.targetElementId))
    const isWhole = (group: string | undefined) =>
      group !== undefined && !targets.has(group) && animatedElements(slide!, group).every(({ id }) => ids.has(id))
    const members = new Set(elements.filter((one) => isWhole(groupOf(one))).map(({ id }) => id))
    return steps.value.filter(({ animation }) => members.has(animation.targetElementId ?? ''))
  }

  let preview: SlidePreview | undefined
  function play(animationIds?: readonly string[]) {
    preview?.stop()
    const { value: slide } = selection.slide
    const { value: rendered } = view.rendered
    if (!slide || !rendered) return
    text.showElement()
    const playing = previewSlide(rendered, slide, deck.document.value!.slideSize, {
      transition: false,
      ...(animationIds && { animationIds }),
    })
    preview = playing
    void playing.finished.then(() => preview === playing && text.follow())
    const isCurrent = () => view.rendered.value === rendered && selection.slide.value === slide
    keepConnected(rendered, slide, { isCurrent, finished: playing.finished })
  }
  onScopeDispose(() => preview?.stop())

  function give(elementIds: readonly string[], preset: AnimationPreset, more: readonly EditorAction[] = []) {
    const before = new Set(steps.value.map(({ animation }) => animation.id))
    const action: EditorActions['addElementAnimation'] & { readonly type: 'addElementAnimation' } = {
      type: 'addElementAnimation',
      slideId: slideId(),
      elementIds,
      preset,
    }
    if (!elementIds.length || !deck.run([...more, action])) return
    const added = steps.value.flatMap(({ animation }) => (before.has(animation.id) ? [] : [animation.id]))
    chosen.value = added.at(-1)
    // The slide is drawn anew first.
    requestAnimationFrame(() => play(added))
  }
  function change(step: AnimationStep | undefined, patch: PptxPatch<PptxAnimation>) {
    if (step) deck.run(together(step).map((one) => changing(one, patch)))
  }
  const changing = ({ animation }: AnimationStep, patch: PptxPatch<PptxAnimation>): EditorAction => {
    return { type: 'updateSlideAnimation', slideId: slideId(), animationId: animation.id, patch }
  }
  function removeAll(removed: readonly AnimationStep[]) {
    const animationIds = removed.map(({ animation }) => animation.id)
    if (!deck.run([{ type: 'removeElementAnimations', slideId: slideId(), animationIds }])) return
    const next = removed.length === 1 ? steps.value[Math.min(removed[0]!.index, steps.value.length - 1)] : undefined
    chosen.value = next?.animation.id
  }

  return {
    steps,
    active,
    meant: computed(() => (active.value ? together(active.value) : [])),
    activate(id) {
      chosen.value = id
      const targets = steps.value.find(({ animation }) => animation.id === id)?.targets ?? []
      if (targets.length)
        selection.select(
          targets.map((target) => target.id),
          { single: true },
        )
    },
    add: (preset) => give(selection.elementIds.value, preset),
    choose(preset) {
      const { value: step } = active
      if (!step || (selection.elementIds.value.length > 0 && !ofSelection.value.length)) {
        return give(selection.elementIds.value, preset)
      }
      const replaced = ofMembers()
      const changed = together(step).filter((one) => !replaced.includes(one))
      const moved = new Set(changed.flatMap(({ targets }) => targets.map(({ id }) => id)))
      const actions: EditorAction[] = changed.map((one) => changing(one, presetFields(preset, one.animation)))
      if (replaced.length) {
        const animationIds = replaced.map(({ animation }) => animation.id)
        actions.push({ type: 'removeElementAnimations', slideId: slideId(), animationIds })
      }
      const others = selection.elementIds.value.filter((id) => !moved.has(id))
      if (others.length) return give(others, preset, actions)
      deck.run(actions)
      requestAnimationFrame(() => play(changed.map(({ animation }) => animation.id)))
    },
    change,
    move({ animation, index }, by) {
      const to = index + by
      const { [to]: neighbour } = steps.value
      if (!neighbour) return
      const place = selection.slide.value!.animations!.indexOf(neighbour.animation)
      chosen.value = animation.id
      deck.run([
        { type: 'updateSlideAnimation', slideId: slideId(), animationId: animation.id, patch: {}, index: place },
      ])
    },
    remove: (step) => removeAll([step]),
    removeActive() {
      if (active.value) removeAll(together(active.value))
    },
    play,
  }
}

const hasActive = ({ animations }: PresentationEditor) =>
  animations.active.value !== undefined || 'pptx.cannot.noAnimation'
const move =
  (by: 1 | -1) =>
  ({ animations }: PresentationEditor) =>
    animations.move(animations.active.value!, by)

export const animationCommands = deckCommands(
  {
    'show.playAnimations': {
      text: 'pptx.animation.play',
      icon: 'animation-start',
      can: [({ animations }) => animations.steps.value.length > 0 || 'pptx.cannot.noAnimations'],
      run: ({ animations }) => animations.play(),
    },
    'show.animateEarlier': {
      text: 'pptx.animation.earlier',
      icon: 'arrow-up',
      can: [isWritable, hasActive, ({ animations }) => animations.active.value!.index > 0 || 'pptx.cannot.playsFirst'],
      run: move(-1),
    },
    'show.animateLater': {
      text: 'pptx.animation.later',
      icon: 'arrow-down',
      can: [
        isWritable,
        hasActive,
        ({ animations: { active, steps } }) => active.value!.index < steps.value.length - 1 || 'pptx.cannot.playsLast',
      ],
      run: move(1),
    },
    'show.removeAnimation': {
      text: 'pptx.animation.remove',
      icon: 'trash',
      can: [isWritable, hasActive],
      run: ({ animations }) => animations.removeActive(),
    },
  },
  { isUnlisted: true },
)

/** Gives the selected elements the effect, or changes the one that is chosen beside the slide. */
export const ANIMATIONS = ANIMATION_PRESETS.map((preset): Command<PresentationEditor> => ({
  id: `show.animation:${preset}`,
  text: `pptx.animation.${preset}`,
  icon: ANIMATION_ICONS[preset],
  can: [isWritable, (editor) => hasActive(editor) === true || selects(1)(editor)],
  isOn: ({ animations }) => animations.active.value?.preset === preset,
  run({ animations, regions }) {
    animations.choose(preset)
    regions.dock.value = 'animations'
  },
}))
