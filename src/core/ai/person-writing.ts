import type { AiErrorFactory } from './answers/error'
import { markUnchanged } from './answers/error-projection'

/** So long after a letter a person counts as still writing, in milliseconds. */
export const PERSON_WRITING_PAUSE = 5000

/**
 * The refusal of a change that would take a text away in which a person is writing: the sentence would be lost, and the
 * rest of it go elsewhere. Callers know the code. They read again, and find the sentence. With `isOpen` the text is edited
 * apart from the document, and a change beneath it would be lost as long as it is open. With `isWhole` no other place can
 * be changed meanwhile either.
 */
export function personWritingConflict(
  error: AiErrorFactory,
  { isOpen = false, isWhole = false }: { readonly isOpen?: boolean; readonly isWhole?: boolean } = {},
): Error {
  const pause = `paused for ${PERSON_WRITING_PAUSE / 1000} seconds`
  const [what, advice] = isWhole
    ? ['is writing, which holds the whole document', `Wait until they have ${pause}`]
    : isOpen
      ? ['has a text open that this call would change', 'Change other places first, until they have closed it']
      : [
          'is writing in a text that this call would take away',
          `Change other places first, until they have left that text or ${pause}`,
        ]
  const conflict = error(
    'RevisionConflict',
    `Somebody ${what}, so nothing was changed. ${advice}; then read it again before you decide.`,
    { details: { reason: 'PersonIsWriting', retryAfterMs: PERSON_WRITING_PAUSE } },
  )
  // What they have typed may have moved the revision.
  markUnchanged(conflict)
  return conflict
}

/**
 * The refusal to show a place, or to put something there as a person pastes it, while somebody writes at another one: what
 * they type next would go there.
 */
export function personStaysConflict(error: AiErrorFactory, done: 'shown' | 'inserted' = 'shown'): Error {
  const conflict = error(
    'RevisionConflict',
    `Somebody is writing, so nothing was ${done}. Try again when they have paused for ${PERSON_WRITING_PAUSE / 1000} seconds.`,
    { details: { reason: 'PersonIsWriting', retryAfterMs: PERSON_WRITING_PAUSE } },
  )
  markUnchanged(conflict)
  return conflict
}

/** Whether a call was refused because somebody writes. */
export const isPersonWritingConflict = (failure: unknown): boolean =>
  (failure as { readonly details?: { readonly reason?: unknown } } | null)?.details?.reason === 'PersonIsWriting'

/**
 * The refusal of a change while somebody is asked for unsaved work: if they restore it, it takes the document's place. Once
 * it `isAnswered`, waiting doesn't help any more, only reading.
 */
export function personDecidingConflict(error: AiErrorFactory, isAnswered = false): Error {
  const conflict = isAnswered
    ? error(
        'RevisionConflict',
        'Somebody has answered whether to restore unsaved changes of this document, so it may be another one than you read. Nothing was changed: read it anew first.',
        { details: { reason: 'PersonHasDecided' } },
      )
    : error(
        'RevisionConflict',
        'Somebody was asked whether to restore unsaved changes of this document, so nothing was changed. Try again when they have answered, and read the document anew before: it may be another one.',
        { details: { reason: 'PersonIsDeciding', retryAfterMs: PERSON_WRITING_PAUSE } },
      )
  markUnchanged(conflict)
  return conflict
}
