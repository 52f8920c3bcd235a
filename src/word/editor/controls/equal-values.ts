import { watch } from 'vue'
import {
  type ContentControl,
  controlAt,
  contentControlText,
  type DocxCommand,
  formatControlDate,
  isControlInText,
  publicContentControl,
  typedControlDay,
  type WordDocument,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'

/** Controls that are bound to the same place say the same: one follows another as soon as the caret has left it. */
export interface DocxEqualValues {
  /** Also while the caret stands in the control, since the document is about to be written. */
  alignBoundControls(): void
}

/** Those that share their place, by the place. */
export function sharedPlaces(document: WordDocument): readonly (readonly ContentControl[])[] {
  const places = new Map<string, ContentControl[]>()
  for (const control of document.contentControls) {
    const { xpath, storeItemId = '' } = control.binding ?? {}
    if (!xpath || control.rowIds || control.type === 'picture') continue
    if (!isControlInText(document, control)) continue
    const place = `${storeItemId.toUpperCase()} ${xpath}`
    places.set(place, [...(places.get(place) ?? []), control])
  }
  return [...places.values()].filter(({ length }) => length > 1)
}

function valueOf(document: WordDocument, control: ContentControl): string {
  if (control.checkBox) return String(control.checkBox.checked === true)
  return publicContentControl(document, control).showingPlaceholder ? '' : contentControlText(document, control)
}

/** What another control says when this one says that: each writes a day in its own way. */
function valueFor({ date }: ContentControl, value: string, from: ContentControl): string {
  const day = date?.format && from.date && typedControlDay(value, from.date)
  return day ? formatControlDate(new Date(`${day}T00:00:00Z`), date, date.language ?? 'en-US') : value
}

const setValue = ({ id, checkBox }: ContentControl, value: string): DocxCommand =>
  checkBox
    ? { type: 'checkBox.update', target: { kind: 'contentControl', id }, checked: value === 'true' }
    : {
        type: 'contentControl.data.set',
        id,
        values: [value === '' ? { kind: 'empty' } : { kind: 'text', text: value }],
      }

/** What brings the others into line with the one that has changed since `known`. */
export const aligningCommands = (
  document: WordDocument,
  places: readonly (readonly ContentControl[])[],
  known: ReadonlyMap<string, string>,
): readonly DocxCommand[] =>
  places.flatMap((controls) => {
    const changed = controls.find((one) => known.has(one.id) && known.get(one.id) !== valueOf(document, one))
    if (!changed) return []
    const value = valueOf(document, changed)
    return controls.flatMap((one) => {
      const own = valueFor(one, value, changed)
      return one === changed || valueOf(document, one) === own ? [] : [setValue(one, own)]
    })
  })

export function useDocxEqualValues(
  editor: Pick<DocxEditorController, 'snapshot' | 'readonlySurface' | 'opening' | 'applyChanges'>,
): DocxEqualValues {
  let known = new Map<string, string>()
  let load: AbortSignal | undefined
  let seen: WordDocument | undefined

  function align(openId?: string) {
    const { document } = editor.snapshot.value
    const places = sharedPlaces(document).filter((place) => !place.some(({ id }) => id === openId))
    if (load !== editor.opening.signal()) known = new Map()
    load = editor.opening.signal()
    const commands = editor.readonlySurface.value ? [] : aligningCommands(document, places, known)
    try {
      if (commands.length > 0) editor.applyChanges(commands, { continuesStep: true })
    } catch {
      // The status bar says why; the document can be saved all the same.
    }
    const { document: next } = editor.snapshot.value
    for (const control of sharedPlaces(next).flat()) {
      if (!known.has(control.id) || places.flat().some(({ id }) => id === control.id)) {
        known.set(control.id, valueOf(next, control))
      }
    }
    seen = openId === undefined ? next : undefined
  }
  watch(editor.snapshot, ({ document, selection }) => {
    if (document === seen || document.contentControls.length === 0) return
    align(selection ? controlAt(document, selection)?.id : undefined)
  })
  return { alignBoundControls: () => align() }
}
