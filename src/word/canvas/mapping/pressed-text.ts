import { wordAttributes as marks, wordClasses } from '@/word/render'
import { paragraphSelector } from './caret-geometry'
import { blockFragments } from './dom-positions'
import { positionFromPoint } from './hit-mapping'
import { fragmentEnd } from './inline-places'

/** A place in the text of a note or shape, as it is drawn on the page. */
export interface PressedText {
  readonly blockId: string
  /** Counted from the paragraph's end: a note's text begins with its mark, which isn't edited. */
  readonly fromEnd: number
  /** Two mean the word, three the paragraph. */
  readonly clicks: number
  /** The content control of a check box that was pressed once. */
  readonly checkBoxId?: string
  /** As far as the pointer was dragged from there. */
  readonly to?: Pick<PressedText, 'blockId' | 'fromEnd'>
}

/** The letters under the pointer, for an editor that opens in their place. */
export function pressedText({
  target,
  clientX,
  clientY,
  detail,
}: Pick<MouseEvent, 'target' | 'clientX' | 'clientY' | 'detail'>): PressedText | undefined {
  const root = target instanceof Element ? target.closest<HTMLElement>('[role=textbox]') : null
  if (!root) return undefined
  // The pointer doesn't find the text of shapes: they are pressed whole.
  const shape = (target as Element).closest(`.${wordClasses.drawing}`)
  const texts = [...(shape?.querySelectorAll<HTMLElement>(`.${wordClasses.textBox}`) ?? [])]
  for (const text of texts) text.style.pointerEvents = 'auto'
  const found = positionFromPoint({ host: () => root }, clientX, clientY)
  const box = document.elementFromPoint(clientX, clientY)?.closest(`[${marks.checkBox}="content-control"]`)
  const checkBoxId = detail === 1 ? box?.getAttribute(marks.contentControlId) : undefined
  for (const text of texts) text.style.pointerEvents = ''
  const last = found && blockFragments(root, found.blockId).at(-1)
  if (!last?.matches(paragraphSelector) || (shape && !shape.contains(last))) return undefined
  const place = { blockId: found!.blockId, fromEnd: fragmentEnd(last) - found!.offset, clicks: detail }
  return { ...place, ...(checkBoxId && { checkBoxId }) }
}
