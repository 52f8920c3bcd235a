/*
 * Edits a slide's animations and comments through a DeckEdit, which holds the deck and takes the
 * changes. The animation actions read the current list, build a new one and pass it to
 * setAnimations, which stores it in timeline order and then brings the autoplay flags of media
 * elements into line with it. The comment actions look up what they refer to before they write, so
 * an unknown id ends in a KernelFailure with the deck unchanged.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  ANIMATION_EFFECTS,
  animationEffectText,
  animationPlayedBy,
  type AnimationPreset,
  animationPresetFields,
  type PptxAnimation,
  type PptxComment,
  type PptxElement,
  type PptxSlide,
} from '@/presentation/model'
import type { DeckEdit } from '../edit/deck-edit'
import { withFields } from '../edit/themed'
import { inTimelineOrder, startsByItself } from '../edit/timeline'
import type { ActionTable } from './action'

const STARTS = { onClick: 'clickEffect', withPrevious: 'withEffect', afterPrevious: 'afterEffect' } as const

/**
 * A given durationMs goes before the preset's usual one, and 0 counts as given. Emphasis effects
 * get no transition, since the element neither enters nor leaves.
 */
function newAnimation(
  id: string,
  element: PptxElement,
  preset: AnimationPreset,
  nodeType: string,
  durationMs: number | undefined,
): PptxAnimation {
  const { durationMs: usual, ...numbers } = animationPresetFields(preset)
  const { presetClass } = numbers
  return {
    id,
    targetElementId: element.id,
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

/**
 * Only digits at the end of an id count. The ids "5" and "a12" give 13, an empty list gives 3.
 */
const nextNumber = (animations: readonly PptxAnimation[]) =>
  Math.max(2, ...animations.map(({ id }) => Number(/(\d+)$/.exec(id)?.[1] ?? 0))) + 1

function setAnimations(edit: DeckEdit, slideId: string, animations: readonly PptxAnimation[]): void {
  edit.updateSlide(slideId, { animations: animations.length > 0 ? inTimelineOrder(animations) : null })
  const started = new Set(animations.filter(startsByItself).map(({ targetElementId }) => targetElementId))
  for (const element of edit.slide(slideId).elements) {
    // Only flags that disagree with the timeline are flipped: true becomes null rather than false,
    // a missing flag becomes true.
    if (element.type === 'media' && Boolean(element.autoplay) !== started.has(element.id))
      edit.updateElement(slideId, element, withFields(element, { autoplay: !element.autoplay || null }, undefined))
  }
}

const PLAY = 'playFrom(0.0)'

/** Films and sounds begin by themselves because the timeline begins them. */
export function setAutoplay(edit: DeckEdit, slideId: string, elementId: string, isOn: boolean): void {
  const animations = edit.slide(slideId).animations ?? []
  // Effects of the element that wait for something else stay; only what starts it by itself is
  // dropped, also when a new start follows.
  const others = animations.filter((one) => one.targetElementId !== elementId || !startsByItself(one))
  if (!isOn) return setAnimations(edit, slideId, others)
  const behaviour = [
    { name: 'p:cTn', attributes: { id: '0', dur: '1', fill: 'hold' } },
    { name: 'p:tgtEl', children: [{ name: 'p:spTgt', attributes: { spid: '' } }] },
  ]
  const start: PptxAnimation = {
    id: String(nextNumber(animations)),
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
  // The new id was counted over the old list, dropped entries included. If a dropped one had the
  // highest number 7, this one has 8.
  setAnimations(edit, slideId, [...others, start])
}

function commentOf(slide: PptxSlide, commentId: string): PptxComment {
  const comment = slide.comments?.find(({ id }) => id === commentId)
  if (!comment) throw new KernelFailure('NotFound', `The slide "${slide.id}" has no comment "${commentId}".`)
  return comment
}

/** The highest comment number of one author in the deck. */
function nextCommentNumber({ deck }: DeckEdit, authorId: string): number {
  // A comment may carry its number as index, in its id, or both, so the larger counts: index 2
  // with the id "0:5" is 5, and the next comment gets 6.
  const numbers = deck.slides.flatMap(({ comments = [] }) =>
    comments
      .filter((one) => one.authorId === authorId)
      .map(({ id, index = 0 }) => Math.max(index, Number(/:(\d+)$/.exec(id)?.[1] ?? 0))),
  )
  return Math.max(0, ...numbers) + 1
}

/** The id of an author by the name, or the next free one. */
function authorIdOf({ deck }: DeckEdit, name: string): string {
  const authors = deck.commentAuthors ?? {}
  const known = Object.values(authors).find((one) => one.name === name)
  if (known) return known.id
  // Ids that aren't plain numbers count as -1. The keys "0", "3" and "x" give "4", and a deck
  // without authors gives "0".
  const numbers = Object.keys(authors).map((id) => (/^\d+$/.test(id) ? Number(id) : -1))
  return String(Math.max(-1, ...numbers) + 1)
}

/**
 * "one two three four" gives "OTT".
 */
const initialsOf = (name: string) =>
  name
    .split(/\s+/)
    .map((word) => word.charAt(0))
    .join('')
    .slice(0, 3)
    .toUpperCase()

function assertCanBeWritten(animation: PptxAnimation): void {
  if (animationPlayedBy(animation) !== undefined) return
  const { presetClass, presetId } = animation
  // Entrance and exit effects share their rows, so the class only has to agree on being emphasis
  // or not.
  const known = Object.entries(ANIMATION_EFFECTS).flatMap(([name, row]) => {
    const isOfClass = (row.group === 'emphasis') === (presetClass === 'emph')
    return isOfClass && 'playedBy' in row ? [`${row.ids[0]} (${name})`] : []
  })
  const message = `No effect of the class "${presetClass}" can be made with the presetId ${presetId}. Allowed: ${known.join(', ')}.`
  throw new KernelFailure('InvalidArgument', message)
}

export const effectActions: ActionTable = {
  addElementAnimation(edit, { slideId, elementIds, preset, start = 'onClick', durationMs }) {
    const elements = edit.elements(slideId, elementIds)
    const old = edit.slide(slideId).animations ?? []
    const first = nextNumber(old)
    // The first element takes the chosen start and the others run along with it, so one click
    // plays the whole group. With first = 5, three elements get the ids 5, 6 and 7.
    const added = elements.map((element, index) =>
      newAnimation(String(first + index), element, preset, index === 0 ? STARTS[start] : 'withEffect', durationMs),
    )
    setAnimations(edit, slideId, [...old, ...added])
  },

  updateSlideAnimation(edit, { slideId, animationId, patch, index }) {
    const old = edit.slide(slideId).animations ?? []
    const at = old.findIndex(({ id }) => id === animationId)
    if (at < 0) throw new KernelFailure('NotFound', `The slide "${slideId}" has no animation "${animationId}".`)
    const fields: Record<string, unknown> = { ...patch }
    if (fields.repeatCount === '') fields.repeatCount = null
    // The animation keeps its id, whatever the patch says.
    delete fields.id
    const isOther = ['presetId', 'presetClass'].some((name) => name in fields)
    // Turn and scale belong to the old effect and would linger in the new one. Values in the patch
    // come later in the spread and win.
    const usual = isOther ? { rotationBy: null, scaleX: null, scaleY: null } : {}
    let next = withFields(old[at]!, { ...usual, ...fields }, edit.deck.theme)
    if (isOther || ['presetSubtype', 'rotationBy', 'scaleX', 'scaleY'].some((name) => name in fields)) {
      // This throws before anything is stored, so a refused effect leaves the slide as it was.
      assertCanBeWritten(next)
      // Another effect has other behaviours.
      next = withFields(next, { children: null, effect: animationEffectText(next), type: 'animEffect' }, undefined)
    }
    const rest = old.toSpliced(at, 1)
    // The index counts in the list without the moved entry and is capped at its end: of four
    // animations, index 9 puts it at 3, the last place.
    setAnimations(edit, slideId, rest.toSpliced(Math.min(index ?? at, rest.length), 0, next))
  },

  removeElementAnimations(edit, { slideId, animationIds }) {
    const gone = new Set(animationIds)
    const old = edit.slide(slideId).animations ?? []
    const left = old.filter(({ id }) => !gone.has(id))
    // Unknown ids are ignored, and nothing is written if none matched.
    if (left.length !== old.length) setAnimations(edit, slideId, left)
  },

  addSlideComment(edit, action) {
    const { slideId, text, x, y, parentId, authorName = 'Author', date } = action
    const slide = edit.slide(slideId)
    const authorId = action.authorId ?? authorIdOf(edit, authorName)
    const parent = parentId === undefined ? undefined : commentOf(slide, parentId)
    const index = nextCommentNumber(edit, authorId)
    const { timestamp } = { timestamp: action.timestamp ?? edit.facts.timestamp }
    // A given date wins over the timestamp; without either, the comment has no date field.
    const written = date ?? (timestamp === undefined ? undefined : new Date(timestamp).toISOString())
    const initials = action.initials ?? edit.deck.commentAuthors?.[authorId]?.initials ?? initialsOf(authorName)
    const comment: PptxComment = {
      id: action.id ?? `${authorId}:${index}`,
      // Replies have the place of what they answer.
      x: parent?.x ?? x ?? 10,
      y: parent?.y ?? y ?? 10,
      authorId,
      authorName,
      initials,
      text,
      index,
      ...(written !== undefined && { date: written }),
      ...(parentId !== undefined && { parentId }),
    }
    // An author already on record keeps the stored name and initials, even if this comment brings
    // others.
    if (!edit.deck.commentAuthors?.[authorId]) {
      edit.updateDeck({
        commentAuthors: { ...edit.deck.commentAuthors, [authorId]: { id: authorId, name: authorName, initials } },
      })
    }
    edit.updateSlide(slideId, { comments: [...(slide.comments ?? []), comment] })
  },

  updateSlideComment(edit, { slideId, commentId, patch }) {
    const slide = edit.slide(slideId)
    const comment = commentOf(slide, commentId)
    const fields = { ...patch, ...('done' in patch && { done: patch.done || null }) }
    const next = withFields(comment, fields, undefined)
    // Direct replies share the place of their comment, so they move with it.
    const isMoved = next.x !== comment.x || next.y !== comment.y
    const comments = slide.comments!.map((one) =>
      one === comment ? next : isMoved && one.parentId === commentId ? { ...one, x: next.x, y: next.y } : one,
    )
    edit.updateSlide(slideId, { comments })
  },

  removeSlideComment(edit, { slideId, commentId }) {
    const slide = edit.slide(slideId)
    commentOf(slide, commentId)
    const gone = new Set([commentId])
    // The set grows during the pass, so replies to replies go too, provided each stands after what
    // it answers. Appending new comments keeps that order.
    for (const { id, parentId } of slide.comments!) if (parentId !== undefined && gone.has(parentId)) gone.add(id)
    const comments = slide.comments!.filter(({ id }) => !gone.has(id))
    edit.updateSlide(slideId, { comments: comments.length > 0 ? comments : null })
  },
}
