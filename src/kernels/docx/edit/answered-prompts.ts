import { type ContentControl, contentControlText, isControlInBody, type WordDocument } from '@/word/model'
import type { DocumentEdit } from './document-edit'
import type { BodyDifference } from './difference'

/**
 * A control that asked for its text, and now has another one, was answered, however the text came there, and a date that
 * was typed isn't the day that was chosen before. Commands that fill in a control say so themselves.
 */
export function noteAnswers(
  edit: DocumentEdit,
  { blocks, before }: BodyDifference,
  controlsBefore: readonly ContentControl[],
): void {
  const controls = edit.get('contentControls')
  const open = controls.filter(
    (control) => (control.importedShowingPlaceholder || control.date?.value) && controlsBefore.includes(control),
  )
  if (open.length === 0 || blocks.length === 0) return
  const [now, then] = [blocks, before].map((some): WordDocument => ({ ...edit.document, blocks: some }))
  const answered = new Set(
    open.filter((control) => {
      if (!isControlInBody(now!, control)) return false
      const text = contentControlText(now!, control)
      return text !== '' && text !== contentControlText(then!, control)
    }),
  )
  if (answered.size === 0) return
  const filled = controls.map((control) => {
    if (!answered.has(control)) return control
    const { importedShowingPlaceholder: _, date, ...rest } = control
    const { value: __, ...looks } = date ?? {}
    return { ...rest, ...(date && { date: looks }) }
  })
  edit.set('contentControls', filled)
}
