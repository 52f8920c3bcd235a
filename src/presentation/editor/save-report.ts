/*
 * Turns the diagnostics of a save into one message, or none when there is nothing to say. Lost
 * notes are remembered between calls; other reasons are told at each save.
 */
import type { TextIn } from '@/ui/base'
import type { SaveDiagnostic } from '../session'
import type { DeckBinding } from './deck-binding'

/** Says what a save had to leave out; notes that have no place in the file only once. */
export function createSaveReport(
  { document }: Pick<DeckBinding, 'document'>,
  t: (key: TextIn<'pptx.message'>, values?: Readonly<Record<string, unknown>>) => string,
): (diagnostics: readonly SaveDiagnostic[]) => string | undefined {
  // Lives as long as the returned function, so a new report starts by telling everything again.
  const told = new Set<string>()
  return (diagnostics) => {
    const isNotes = ({ code }: SaveDiagnostic) => code === 'speakerNotesNotWritten'
    // `add` returns the set, which is truthy, so a key passes the first time and is recorded in
    // the same step.
    const lost = diagnostics.filter(isNotes).filter(({ slideId, notesPath, reason }) => {
      const key = [slideId, notesPath, reason].join('\n')
      return !told.has(key) && told.add(key)
    })
    // A set, so that a slide with two lost notes is numbered once.
    const numbers = new Set(
      lost.map(({ slideId }) => (document.value?.slides.findIndex(({ id }) => id === slideId) ?? -1) + 1),
    )
    const reasons = new Set(diagnostics.filter((one) => !isNotes(one)).map(({ message }) => message))
    const said = [
      ...(numbers.size > 0
        ? [t(numbers.size > 1 ? 'notesLost.several' : 'notesLost', { slides: [...numbers].join(', ') })]
        : []),
      ...(reasons.size > 0 ? [t('savedPartly', { reason: [...reasons].join(' ') })] : []),
    ]
    return said.length > 0 ? said.join(' ') : undefined
  }
}
