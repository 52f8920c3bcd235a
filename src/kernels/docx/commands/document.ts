/*
 * Holds the commands that change settings of the document as a whole rather than its text:
 * properties, language, protection, tracking, selection and restoring. Those that change the
 * document first set `edit.isTracked` to false, then replace whole records through `edit.set` and
 * note in `edit.affected` what was touched; restoring hands its plan to another module instead.
 * Property commands first settle on a category, because it is part of the key under which both
 * value and metadata are stored.
 */
import { type DocumentPropertyMetadata, type WordDocument } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { restoreDocument } from '../edit/restore'
import { boundProperty, propertyKey, usualCategory } from '../read/properties'
import { controlCommands } from './controls'
import type { CommandFamily } from './family'

function setProperty(edit: DocumentEdit, name: string, value: unknown, metadata: DocumentPropertyMetadata): void {
  // Value and metadata are stored under the same key and have to be written together, since later
  // commands find the category, type and format of a property through its metadata.
  const key = propertyKey(name, metadata.category)
  edit.set('documentProperties', { ...edit.get('documentProperties'), [key]: value })
  edit.set('documentPropertyMetadata', { ...edit.get('documentPropertyMetadata'), [key]: metadata })
  edit.affected.add(`property:${name}`)
  if (metadata.category !== 'custom' && typeof value === 'string') showProperty(edit, name, value)
}

/** Controls that show a property say the same as it does: they would write their own text back to it. */
function showProperty(edit: DocumentEdit, name: string, text: string): void {
  for (const { id, binding, rowIds } of edit.get('contentControls')) {
    // Controls without a binding, controls with `rowIds`, and those bound to another property are
    // passed over.
    if (!binding || rowIds || boundProperty(binding) !== name) continue
    const values = [text === '' ? ({ kind: 'empty' } as const) : ({ kind: 'text', text } as const)]
    controlCommands['contentControl.data.set'](edit, { type: 'contentControl.data.set', id, values })
  }
}

type Category = DocumentPropertyMetadata['category']

/** Of two properties with one name the built-in one is meant, unless the document has only the other one. */
function categoryOf(edit: DocumentEdit, name: string): Category {
  const known = edit.get('documentPropertyMetadata') ?? {}
  // If only a custom "Client" is known, "Client" means that one. If both kinds are known, or
  // neither, `usualCategory` decides.
  return !known[name] && known[propertyKey(name, 'custom')] ? 'custom' : usualCategory(name)
}

const without = <Value>(record: Readonly<Record<string, Value>> | undefined, name: string) => {
  const { [name]: _, ...rest } = record ?? {}
  return rest
}

/** None of these has a mark for tracked changes. */
export const documentCommands = {
  'document.title.set'(edit, { title }) {
    edit.isTracked = false
    setProperty(edit, 'Title', title, { category: 'core', valueType: 'string' })
  },

  'document.language.set'(edit, { language }) {
    edit.isTracked = false
    edit.set('metadata', { ...edit.get('metadata'), language })
    edit.set(
      'styles',
      edit.get('styles').map((style) => {
        // The language goes only to styles that are based on no other. Styles based on them
        // inherit it, unless they name a language of their own.
        const isRoot = style.type !== 'character' && style.basedOn === undefined
        return isRoot ? { ...style, textFormat: { ...style.textFormat, language } } : style
      }),
    )
    edit.affected.add('word-document')
  },

  'document.property.set'(edit, { name, value, category, valueType, formatId }) {
    edit.isTracked = false
    const kind = category ?? categoryOf(edit, name)
    const known = edit.get('documentPropertyMetadata')?.[propertyKey(name, kind)]
    // The metadata is replaced as a whole, so a command that gives only a new value has to carry
    // the known format and type over. A property that is not known yet becomes a string.
    const format = formatId ?? known?.formatId
    setProperty(edit, name, value, {
      category: kind,
      valueType: valueType ?? known?.valueType ?? 'string',
      ...(format !== undefined && { formatId: format }),
    })
  },

  'document.property.delete'(edit, { name, category }) {
    edit.isTracked = false
    const key = propertyKey(name, category ?? categoryOf(edit, name))
    edit.set('documentProperties', without(edit.get('documentProperties'), key))
    edit.set('documentPropertyMetadata', without(edit.get('documentPropertyMetadata'), key))
    edit.affected.add(`property:${name}`)
  },

  'document.protection.set'(edit, { protection }) {
    edit.isTracked = false
    // A null takes the protection away: it is stored as undefined.
    edit.set('documentProtection', protection ?? undefined)
    edit.affected.add('word-document')
  },

  'tracking.set'(edit, { enabled, trackFormatting, trackMoves }) {
    edit.isTracked = false
    if (enabled !== undefined) edit.set('trackChanges', enabled)
    // The stored flags say the opposite of the command: `trackFormatting: false` becomes
    // `doNotTrackFormatting: true`. A member that the command leaves out keeps its stored flag.
    const settings: WordDocument['settings'] = {
      ...edit.get('settings'),
      ...(trackFormatting !== undefined && { doNotTrackFormatting: !trackFormatting }),
      ...(trackMoves !== undefined && { doNotTrackMoves: !trackMoves }),
    }
    if (trackFormatting !== undefined || trackMoves !== undefined) edit.set('settings', settings)
    edit.affected.add('word-document')
  },

  /** Beside the changes of a gesture: what is selected after them. That needs no mark. */
  'selection.set'(edit, { selection }) {
    // `isTracked` is left as it is, so that a selection sent along with text changes doesn't
    // switch off their tracking.
    edit.selection = selection
  },

  'document.restore'(edit, { plan }) {
    edit.isTracked = false
    restoreDocument(edit, plan)
  },
} satisfies CommandFamily
