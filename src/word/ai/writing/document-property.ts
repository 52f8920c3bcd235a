import type { AiCommandInput } from '@/core/ai'
import { type DocxCommand, propertyDate } from '@/word/model'
import { invalid } from '../errors'

/** A property whose value is what its kind says; other programs refuse files where it isn't. */
export function setProperty(command: AiCommandInput): DocxCommand {
  const { name, value, valueType = typeof value } = command as AiCommandInput & DocxCommand<'document.property.set'>
  // Properties of this kind hold whole parts of the file.
  if (name.startsWith('quarnel.')) {
    throw invalid('This name is reserved; customXml.write writes Custom XML parts.', { path: 'name' })
  }
  const text = String(value)
  const isSound =
    valueType === 'string' ||
    (valueType === 'number' && text.trim() !== '' && Number.isFinite(Number(text))) ||
    (valueType === 'boolean' && /^(?:true|false)$/.test(text)) ||
    (valueType === 'date' && /^\d{4}-\d\d-\d\d/.test(text) && Number.isFinite(Date.parse(text)))
  if (!isSound) throw invalid(`The value is no ${valueType}; dates are written as "2024-05-31".`, { path: 'value' })
  const exact = valueType === 'date' ? propertyDate(text) : value
  return { ...command, valueType, value: exact } as unknown as DocxCommand
}
