import { type ContentControl, contentControlText, typedControlDay, type WordDocument } from '@/word/model'
import { stepsOf, storeOf, withValue } from '../package/bound-place'
import type { SaveContext } from './part-writer'

/** Other programs show the bound value in a control, whatever its text says: both must say the same. */

const TEXTUAL: ReadonlySet<string | undefined> = new Set([
  undefined,
  'text',
  'richText',
  'date',
  'dropDownList',
  'comboBox',
  'checkBox',
])

const placeOf = ({ binding }: ContentControl) => binding?.xpath && `${binding.storeItemId} ${binding.xpath}`

/** Controls of the opened file whose text has changed, and their copies that say something else, with that text. */
function changedControls(now: WordDocument, before: WordDocument): ReadonlyMap<string, string> {
  const known = new Map(before.contentControls.map((control) => [control.id, control]))
  const places = new Map(before.contentControls.map((control) => [placeOf(control), control]))
  const isSame = now.blocks === before.blocks
  return new Map(
    now.contentControls.flatMap((control) => {
      const place = placeOf(control)
      const old = known.get(control.id) ?? (place && places.get(place))
      if (!old || control.rowIds || (isSame && old === control)) return []
      const text = contentControlText(now, control)
      return text === contentControlText(before, old) ? [] : [[control.id, text] as const]
    }),
  )
}

/** A placeholder that was typed over is text, which other programs would select whole and replace; a typed date is no chosen one. */
export function withTypedFacts(now: WordDocument, before: WordDocument): readonly ContentControl[] {
  if (!before.contentControls.some(({ importedShowingPlaceholder, date }) => importedShowingPlaceholder || date?.value))
    return now.contentControls
  const changed = changedControls(now, before)
  const known = new Map(before.contentControls.map((control) => [control.id, control]))
  return now.contentControls.map((control) => {
    const { importedShowingPlaceholder: isAsking, date, ...rest } = control
    const old = known.get(control.id)
    // Commands that fill in a control, or ask for another text, say so themselves.
    const saysSo =
      old?.importedShowingPlaceholder !== isAsking ||
      old?.placeholder !== control.placeholder ||
      old?.date?.value !== date?.value
    if (saysSo || !changed.get(control.id)) return control
    const { value: __, ...looks } = date ?? {}
    return { ...rest, ...(date && { date: looks }) }
  })
}

/** A date as its control keeps it where it is bound, or else in the form that stands there. */
function storedDate(text: string, date: NonNullable<ContentControl['date']>, before: string): string {
  const day = typedControlDay(text, date)
  const isTimed = date.storedAs === undefined ? /^\d{4}-\d\d-\d\dT/.test(before) : date.storedAs === 'dateTime'
  const isDay = date.storedAs === undefined ? /^\d{4}-\d\d-\d\d$/.test(before) : date.storedAs === 'date'
  return day !== undefined && isTimed ? `${day}T00:00:00` : day !== undefined && isDay ? day : text
}

/** Writes what was typed in bound controls to where they are bound. */
export function writeBoundValues(save: SaveContext, document: WordDocument, original: WordDocument): void {
  const controls = withTypedFacts(document, original)
  const bound = controls.filter(({ binding, type }) => binding?.xpath && TEXTUAL.has(type))
  if (bound.length === 0) return
  const changed = changedControls(document, original)
  for (const control of bound) {
    const text = changed.get(control.id)
    const steps = text === undefined ? undefined : stepsOf(control.binding!)
    const path = steps && storeOf(save.file, control.binding!.storeItemId, steps[0]!)
    const xml = path && save.editor.text(path)
    if (text === undefined || !steps || !path || !xml) continue
    const written = withValue(xml, steps, (before) => {
      if (control.checkBox) {
        const isOn = control.checkBox.checked === true
        return /^[01]$/.test(before) ? String(Number(isOn)) : String(isOn)
      }
      // The value behind an entry of a list.
      if (control.choices) return control.choices.find((choice) => choice.text === text)?.value ?? text
      if (control.importedShowingPlaceholder) return ''
      return control.date ? storedDate(text, control.date, before) : text
    })
    if (written !== xml) save.editor.write(path, written)
  }
}
