import type { PptxAnimation } from '@/presentation/model'

/** Whether an effect is one of those that clicks go through, not a player or the answer to a click on something. */
export function isStepEffect({ triggerTargetElementId, type, containerNodeType, nodeType }: PptxAnimation): boolean {
  const isInteractive = triggerTargetElementId !== undefined || containerNodeType === 'interactiveSeq'
  return !isInteractive && type !== 'audio' && type !== 'video' && nodeType !== undefined
}

/** Whether an effect begins a film or sound without a click. */
export const startsByItself = ({ command, nodeType, triggerEvent }: PptxAnimation): boolean =>
  command?.startsWith('play') === true && nodeType !== 'clickEffect' && triggerEvent === undefined

/** As files have them: first what clicks go through, then everything else. */
export function inTimelineOrder(animations: readonly PptxAnimation[]): PptxAnimation[] {
  const ordered = [...animations.filter(isStepEffect), ...animations.filter((one) => !isStepEffect(one))]
  return ordered.map((one, timelineIndex) => (one.timelineIndex === timelineIndex ? one : { ...one, timelineIndex }))
}
