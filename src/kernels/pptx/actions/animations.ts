/*
 * Adds, changes, moves and removes the animations of a slide, and keeps the timeline in step with
 * the films and sounds on it. Each change reads the slide's current list, builds a new one and
 * hands it to `setAnimations`, which sorts and stores it and then corrects the autoplay flags of
 * media elements. The timeline therefore decides whether media begins by itself, and the flag on
 * the element follows it.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  animatedElements,
  ANIMATION_EFFECTS,
  animationEffectText,
  animationPlayedBy,
  type AnimationPreset,
  animationPresetFields,
  isInheritedProjection,
  type PptxAnimation,
  type PptxMediaElement,
} from '@/presentation/model'
import type { DeckEdit } from '../edit/deck-edit'
import { withFields } from '../edit/themed'
import {
  inTimelineOrder,
  isPlaying,
  isStepEffect,
  newAnimationId,
  startsByItself,
  withNewAnimations,
} from '../edit/timeline'
import type { ActionTable } from './action'

/**
 * From the words of an action to the node types that the timeline stores.
 */
const STARTS = { onClick: 'clickEffect', withPrevious: 'withEffect', afterPrevious: 'afterEffect' } as const

function newAnimation(
  targetElementId: string,
  preset: AnimationPreset,
  nodeType: string,
  durationMs: number | undefined,
): Omit<PptxAnimation, 'id'> {
  // The preset's own duration is taken out of the numbers, so that it counts only where the caller
  // gives none. Emphasis effects get no transition; of the others, entrances go "in" and the rest
  // "out".
  const { durationMs: usual, ...numbers } = animationPresetFields(preset)
  const { presetClass } = numbers
  return {
    targetElementId,
    type: 'animEffect',
    effect: animationEffectText(numbers)!,
    ...numbers,
    ...(presetClass !== 'emph' && { transition: presetClass === 'entr' ? 'in' : 'out' }),
    nodeType,
    durationMs: durationMs ?? usual,
    fill: 'hold',
    ...(preset === 'spin' && { rotationBy: 360 }),
  }
}

export function setAnimations(edit: DeckEdit, slideId: string, animations: readonly PptxAnimation[]): void {
  // An empty list is stored as null, not as an empty array.
  edit.updateSlide(slideId, { animations: animations.length > 0 ? inTimelineOrder(animations) : null })
  // The flags are worked out from the list just stored, so whoever changes the timeline through
  // here needn't touch autoplay. Elements whose flag is right already aren't written, and a flag
  // that goes off becomes null, not false.
  const started = new Set(animations.filter(startsByItself).map(({ targetElementId }) => targetElementId))
  for (const element of edit.slide(slideId).elements) {
    if (element.type === 'media' && Boolean(element.autoplay) !== started.has(element.id))
      edit.updateElement(slideId, element, withFields(element, { autoplay: !element.autoplay || null }, undefined))
  }
}

/** Groups that are chosen whole move as one. */
function animatedUnits(edit: DeckEdit, slideId: string, elementIds: readonly string[]): readonly string[] {
  const chosen = edit.elements(slideId, elementIds)
  const ids = new Set(chosen.map(({ id }) => id))
  // A group counts as whole when each of its animated elements is among the chosen. Its members
  // then all give the group's id, which the Set reduces to one: with a group g of a and b,
  // choosing a, b and c gives g and c, but choosing a and c gives a and c.
  const isWhole = (group: string) => animatedElements(edit.slide(slideId), group).every(({ id }) => ids.has(id))
  return [
    ...new Set(
      chosen.map(({ id, tags }) => (tags?.editorGroupId && isWhole(tags.editorGroupId) ? tags.editorGroupId : id)),
    ),
  ]
}

/** Each film and sound has an entry in the timeline that says how it is played; saving writes it. */
export function addPlayers(edit: DeckEdit, slideId: string): void {
  const { elements, animations = [] } = edit.slide(slideId)
  const isPlayer = ({ type }: PptxAnimation) => type === 'audio' || type === 'video'
  // Elements that have a player entry already are passed over, so a second call adds nothing and
  // leaves the list unwritten.
  const known = new Set(animations.flatMap((one) => (isPlayer(one) ? [one.targetElementId] : [])))
  const added = elements
    .filter((one) => one.type === 'media' && !isInheritedProjection(one) && !known.has(one.id))
    .map((one) => {
      // Where the element names no volume the entry gets 0.8. The muted field is present only when
      // it is true.
      const { id, kind, volume = 0.8, muted } = one as PptxMediaElement
      return { targetElementId: id, type: kind, mediaVolume: volume, ...(muted && { mediaMuted: true }) }
    })
  if (added.length > 0) setAnimations(edit, slideId, withNewAnimations(animations, added))
}

const PLAY = 'playFrom(0.0)'

/** Films and sounds begin by themselves because the timeline begins them. */
export function setAutoplay(edit: DeckEdit, slideId: string, elementId: string, isOn: boolean): void {
  const animations = edit.slide(slideId).animations ?? []
  // Takes out the entries that start this element by themselves. That is all there is to do for
  // switching off, and for switching on it prevents a second start beside the new one.
  const others = animations.filter((one) => one.targetElementId !== elementId || !startsByItself(one))
  if (!isOn) return setAnimations(edit, slideId, others)
  // One that waits for a click needn't wait; a second one would play it again.
  const waiting = others.findIndex((one) => one.targetElementId === elementId && isStepEffect(one) && isPlaying(one))
  // Only the node type of the waiting entry changes, so it keeps its id, its place and its other
  // fields.
  if (waiting >= 0) {
    return setAnimations(edit, slideId, others.with(waiting, { ...others[waiting]!, nodeType: 'afterEffect' }))
  }
  const behaviour = [
    { name: 'p:cTn', attributes: { id: '0', dur: '1', fill: 'hold' } },
    { name: 'p:tgtEl', children: [{ name: 'p:spTgt', attributes: { spid: '' } }] },
  ]
  // The id is chosen against the full old list, including entries that were just taken out. The
  // command stands both in the entry's fields and in its child node, and the two have to agree.
  const start: PptxAnimation = {
    id: newAnimationId(animations, elementId),
    targetElementId: elementId,
    type: 'cmd',
    commandType: 'call',
    command: PLAY,
    presetClass: 'mediacall',
    presetId: 1,
    nodeType: 'afterEffect',
    durationMs: 1,
    fill: 'hold',
    children: [
      { name: 'p:cmd', attributes: { type: 'call', cmd: PLAY }, children: [{ name: 'p:cBhvr', children: behaviour }] },
    ],
  }
  setAnimations(edit, slideId, [...others, start])
}

function assertCanBeWritten(animation: PptxAnimation): void {
  // An effect that can be played passes. Otherwise the error lists the first id of each playable
  // effect on the same side, emphasis or not, so that the caller can choose another.
  if (animationPlayedBy(animation) !== undefined) return
  const { presetClass, presetId } = animation
  const known = Object.entries(ANIMATION_EFFECTS).flatMap(([name, row]) => {
    const isOfClass = (row.group === 'emphasis') === (presetClass === 'emph')
    return isOfClass && 'playedBy' in row ? [`${row.ids[0]} (${name})`] : []
  })
  const message = `No effect of the class "${presetClass}" can be made with the presetId ${presetId}. Allowed: ${known.join(', ')}.`
  throw new KernelFailure('InvalidArgument', message)
}

export const animationActions: ActionTable = {
  addElementAnimation(edit, { slideId, elementIds, preset, start = 'onClick', durationMs }) {
    const old = edit.slide(slideId).animations ?? []
    // Only the first unit starts as asked; the others start with it. Three shapes added with
    // `onClick` thus need one click, not three.
    const added = animatedUnits(edit, slideId, elementIds).map((target, index) =>
      newAnimation(target, preset, index === 0 ? STARTS[start] : 'withEffect', durationMs),
    )
    setAnimations(edit, slideId, withNewAnimations(old, added))
  },

  updateSlideAnimation(edit, { slideId, animationId, patch, index }) {
    const old = edit.slide(slideId).animations ?? []
    const at = old.findIndex(({ id }) => id === animationId)
    if (at < 0) throw new KernelFailure('NotFound', `The slide "${slideId}" has no animation "${animationId}".`)
    // Works on a copy, because the next lines change the fields and the action's patch must stay
    // as it was.
    const fields: Record<string, unknown> = { ...patch }
    if (fields.repeatCount === '') fields.repeatCount = null
    // The id stays the same whatever the patch says, since later actions find the animation by it.
    delete fields.id
    const isOther = ['presetId', 'presetClass'].some((name) => name in fields)
    // Turning and scaling belong to the old effect. They are cleared first and the patch is laid
    // over them, so values that the patch brings itself survive.
    const usual = isOther ? { rotationBy: null, scaleX: null, scaleY: null } : {}
    let next = withFields(old[at]!, { ...usual, ...fields }, edit.deck.theme)
    // A changed direction, angle or scale also makes the stored behaviours stale, even if the
    // effect is the same. The check comes before they are dropped, so an effect that can't be made
    // throws and leaves the slide untouched.
    if (isOther || ['presetSubtype', 'rotationBy', 'scaleX', 'scaleY'].some((name) => name in fields)) {
      assertCanBeWritten(next)
      // Another effect has other behaviours.
      next = withFields(
        next,
        { children: null, behaviours: null, effect: animationEffectText(next), type: 'animEffect' },
        undefined,
      )
    }
    // The index counts in the list without the moved animation. In a list of four, index 9 becomes
    // 3, the end; without an index it returns to its old place. `setAnimations` then puts the list
    // in timeline order.
    const rest = old.toSpliced(at, 1)
    setAnimations(edit, slideId, rest.toSpliced(Math.min(index ?? at, rest.length), 0, next))
  },

  removeElementAnimations(edit, { slideId, animationIds }) {
    const gone = new Set(animationIds)
    const old = edit.slide(slideId).animations ?? []
    const left = old.filter(({ id }) => !gone.has(id))
    // Unknown ids are passed over, and if none matches the slide isn't written.
    if (left.length !== old.length) setAnimations(edit, slideId, left)
  },
}
