/*
 * Narrows an untyped value to a provenance with a source and one thread id, or throws
 * InvalidArgument.
 */
import { isValidXml10String } from '@/ooxml'
import { type RevisionProvenance, WordEditorError } from '@/word/model'

const LONGEST = 1024

const isName = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= LONGEST && isValidXml10String(value)

/** Why changes are made: for one thread of a review, or to mend what one found. */
export function readProvenance(value: unknown): RevisionProvenance {
  const { source, reviewThreadId, fixesThreadId } = (value ?? {}) as Readonly<Record<string, unknown>>
  // False when both ids are given or neither is. Null counts as given, so a null beside a real id
  // is refused.
  const isOne = (reviewThreadId === undefined) !== (fixesThreadId === undefined)
  if (isName(source) && isOne && isName(fixesThreadId ?? reviewThreadId)) {
    // A new object is built, so other fields of the value don't get through.
    return (fixesThreadId === undefined ? { source, reviewThreadId } : { source, fixesThreadId }) as RevisionProvenance
  }
  throw new WordEditorError(
    'InvalidArgument',
    'Tracked-change provenance needs a non-empty source and exactly one of reviewThreadId or fixesThreadId, each of at most 1024 XML characters.',
  )
}
