import type { PptxAnimation, PptxParagraph, PptxSlide, PptxTimingNode } from '@/presentation/model'

/** Whether an effect is one of those that clicks go through, not a player or the answer to a click on something. */
export function isStepEffect({ triggerTargetElementId, type, containerNodeType, nodeType }: PptxAnimation): boolean {
  const isInteractive = triggerTargetElementId !== undefined || containerNodeType === 'interactiveSeq'
  return !isInteractive && type !== 'audio' && type !== 'video' && nodeType !== undefined
}

/** Whether an effect is the answer to a click on something. */
export const isAnswer = ({ triggerTargetElementId, type }: PptxAnimation): boolean =>
  triggerTargetElementId !== undefined && type !== 'audio' && type !== 'video'

/** Whether an effect begins a film or sound. */
export const isPlaying = ({ command }: PptxAnimation): boolean => command?.startsWith('play') === true

/** Whether it does so without a click. */
export const startsByItself = (animation: PptxAnimation): boolean =>
  isPlaying(animation) && animation.nodeType !== 'clickEffect' && animation.triggerEvent === undefined

/** As files have them: first what clicks go through, then everything else. */
export function inTimelineOrder(animations: readonly PptxAnimation[]): PptxAnimation[] {
  const ordered = [...animations.filter(isStepEffect), ...animations.filter((one) => !isStepEffect(one))]
  return ordered.map((one, timelineIndex) => (one.timelineIndex === timelineIndex ? one : { ...one, timelineIndex }))
}

/**
 * An id for one more animation of what it is aimed at. It is called after that, so that people who animate different things
 * of a slide at once never give the same.
 */
export function newAnimationId(animations: readonly PptxAnimation[], targetElementId = ''): string {
  const beginning = `${targetElementId}:`
  const numbers = animations.map(({ id }) => (id.startsWith(beginning) ? Number(id.slice(beginning.length)) || 0 : 0))
  return `${beginning}${Math.max(0, ...numbers) + 1}`
}

/** The list with further animations, each with an id of its own. */
export function withNewAnimations(
  animations: readonly PptxAnimation[],
  added: readonly Omit<PptxAnimation, 'id'>[],
): readonly PptxAnimation[] {
  const next = [...animations]
  for (const one of added) next.push({ ...one, id: newAnimationId(next, one.targetElementId) })
  return next
}

interface Range {
  readonly start: number
  readonly end: number
}

const aimedNode = (node: PptxTimingNode, { start, end }: Range): PptxTimingNode => ({
  ...node,
  ...(node.name === 'p:pRg' && { attributes: { st: String(start), end: String(end) } }),
  ...(node.children && { children: node.children.map((one) => aimedNode(one, { start, end })) }),
})

function aimedAt(animation: PptxAnimation, range: Range): PptxAnimation {
  const { start, end } = animation.targetParagraphs!
  if (start === range.start && end === range.end) return animation
  const { children } = animation
  return {
    ...animation,
    targetParagraphs: range,
    ...(children && { children: children.map((one) => aimedNode(one, range)) }),
  }
}

/**
 * The animations of a slide after paragraphs came or went in a text. Each goes with its paragraph; a new paragraph comes
 * as the one before it does.
 */
export function withMovedParagraphs(
  animations: readonly PptxAnimation[],
  elementId: string,
  before: readonly PptxParagraph[],
  after: readonly PptxParagraph[],
): readonly PptxAnimation[] {
  const most = Math.min(before.length, after.length)
  let head = 0
  while (head < most && before[head] === after[head]) head++
  let tail = 0
  while (tail < most - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  const added = after.length - before.length
  const [oldEnd, newEnd] = [before.length - tail, after.length - tail]
  const placeOf = (index: number) => (index < head ? index : index >= oldEnd ? index + added : index)
  const isGone = (index: number) => index >= newEnd && index < oldEnd
  /** New paragraphs follow this one. */
  const model = oldEnd - 1
  const known = [...animations]
  return animations.flatMap((animation) => {
    const { targetParagraphs: range } = animation
    if (animation.targetElementId !== elementId || !range) return [animation]
    const left = before.flatMap((_, index) =>
      index >= range.start && index <= range.end && !isGone(index) ? [placeOf(index)] : [],
    )
    if (left.length === 0) return []
    const [start, end] = [left[0]!, left.at(-1)!]
    if (added <= 0 || range.end !== model) return [aimedAt(animation, { start, end })]
    if (range.start < range.end) return [aimedAt(animation, { start, end: end + added })]
    const copies = Array.from({ length: added }, (_, step) => {
      const place = end + 1 + step
      const copy = { ...aimedAt(animation, { start: place, end: place }), id: newAnimationId(known, elementId) }
      known.push(copy)
      return copy
    })
    return [aimedAt(animation, { start, end }), ...copies]
  })
}

/** What animations can be aimed at: elements, and the groups that these are in. */
export function animatedIds({ id, elements }: PptxSlide): ReadonlySet<string> {
  return new Set(
    elements.flatMap((element) => [
      element.id,
      ...(element.tags?.editorGroupId === undefined ? [] : [element.tags.editorGroupId]),
      ...(element.groupPath ?? []).map((number) => `${id}.${number}`),
    ]),
  )
}
