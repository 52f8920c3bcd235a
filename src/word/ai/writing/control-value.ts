/*
 * Brings a value written to a content control into the form the control takes, or refuses it.
 * fillControl finds the control by id and works through the kinds in turn: rows with inner
 * controls, check boxes, lists, then dates. Values that need no change come back as the command
 * that was given. assertNoName also serves commands that address a control without filling it.
 */
import {
  type ContentControl,
  controlsWithin,
  type DocxCommand,
  findBlock,
  formatControlDate,
  isTypedIn,
  paragraphsOf,
  type WordDocument,
} from '@/word/model'
import { invalid, refusal } from '../errors'

type FillControl = DocxCommand<'contentControl.data.set'>

/** Controls are addressed by their ids, though callers may know them by their tags. */
export function assertNoName({ contentControls }: WordDocument, wanted: string | undefined, path: string): void {
  if (wanted === undefined || contentControls.some(({ id }) => id === wanted)) return
  // An id that is neither tag nor title passes here; fillControl then returns the command
  // unchanged.
  if (!contentControls.some(({ tag, title }) => tag === wanted || title === wanted)) return
  const message = `Content control ${wanted} not found: this is a tag or title. Give the id, which context.get lists.`
  throw refusal('NotFound', message, { path })
}

/** Then no single value can stand for a row. */
function rowsHoldControls(document: WordDocument, { rowIds, blockIds }: ContentControl): boolean {
  // The first block id names the table whose rows the control holds.
  const table = rowIds && findBlock(document, blockIds![0]!)
  if (table?.type !== 'table') return false
  const cells = table.rows.filter(({ id }) => rowIds!.includes(id)).flatMap((row) => row.cells)
  return paragraphsOf({ blocks: cells.flatMap(({ blocks }) => blocks) }).some(
    (paragraph) => controlsWithin(document, paragraph).length > 0,
  )
}

/** What a caller writes into a control as the control says it: a list's choice, or a day in the control's own format. */
export function fillControl(document: WordDocument, command: FillControl): FillControl {
  const { contentControls, metadata } = document
  assertNoName(document, command.id, 'id')
  const control = contentControls.find(({ id }) => id === command.id)
  const [first] = command.values
  // A control with a sensitive binding leaves before the checks below, so that none of their
  // messages quotes its choices.
  if (!control || control.binding?.sensitive || !first) return command
  if (rowsHoldControls(document, control)) {
    const message =
      'The rows of this content control hold content controls of their own. Fill those; table.row.insert adds rows.'
    throw invalid(message, { path: 'values' })
  }
  const { choices, date, checkBox } = control
  const say = (text: string, day?: string): FillControl => ({
    ...command,
    values: [{ kind: 'text', text, ...(day !== undefined && { day }) }],
  })
  if (checkBox) {
    throw invalid('This content control is a check box. Tick or clear it with checkBox.update.', { path: 'values' })
  }
  // Lists and dates may be emptied, but a check box was refused above even for that.
  if (first.kind === 'empty') return command
  if (first.kind !== 'text') {
    if (!choices && !date) return command
    throw invalid('This content control takes text.', { path: 'values[0].kind' })
  }
  if (choices && !isTypedIn(control)) {
    // What people see wins over the stored value: with the choices "2" (value "1") and "1" (value
    // "2"), writing "1" picks the second.
    const chosen = choices.find(({ text }) => text === first.text) ?? choices.find(({ value }) => value === first.text)
    if (chosen) return say(chosen.text)
    const offered = choices.map(({ text }) => JSON.stringify(text)).join(', ')
    throw invalid(`This content control takes one of its choices: ${offered}.`, { path: 'values[0].text' })
  }
  // "2024-05-31" and "2024-05-31T10:00" both give the day 2024-05-31; other text is kept as it was
  // typed.
  const day = date && /^(\d{4}-\d\d-\d\d)(?:T|$)/.exec(first.text)?.[1]
  const time = day ? new Date(`${day}T00:00:00Z`) : undefined
  // A day such as 2024-13-01 fits the pattern but is no date, so the text stays as written.
  if (!day || Number.isNaN(time!.getTime())) return command
  return say(formatControlDate(time!, date, metadata?.language ?? 'en-US'), day)
}
