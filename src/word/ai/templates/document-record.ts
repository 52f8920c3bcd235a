import type { DocxCommand, WordDocument } from '@/word/model'

/** Small records of this editor's own, which travel in the document's custom properties. */

export function readDocumentRecord(document: WordDocument, name: string): unknown {
  const text = document.documentProperties?.[name]
  if (typeof text !== 'string') return undefined
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

export const writeDocumentRecord = (name: string, value: unknown): DocxCommand<'document.property.set'> => ({
  type: 'document.property.set',
  category: 'custom',
  name,
  value: JSON.stringify(value),
  valueType: 'string',
})
