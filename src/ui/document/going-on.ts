import { isInField } from '@/ui/shell'
import type { TypedTexts } from './typed-texts'

export type TextsAtWork = Pick<TypedTexts<unknown>, 'flush' | 'ownSteps' | 'carets'>

/**
 * Tells later whether the person has gone on since, as while a large photo is read. What arrives then leaves the selection,
 * the caret and the keyboard where they are. `place` gives another text once something else is chosen.
 */
export function followGoingOn(texts: TextsAtWork, place: () => string): () => boolean {
  const here = () => {
    texts.flush()
    return JSON.stringify([texts.ownSteps(), texts.carets(), place()])
  }
  const before = here()
  return () => here() !== before || isInField()
}
