import type { AiCommandInput } from '@/core/ai'
import { type DocxCommand, resolveHeaderFooterVariant, type WordDocument } from '@/word/model'
import { refusal } from '../errors'
import type { RunningPart } from '../reading/find'

interface Replacement {
  readonly part: RunningPart
  readonly start: number
  readonly end: number
  readonly expectedText: string
  readonly replacement: string
}

/** Callers name a paragraph of a header as a search gave it; the document's command counts through its whole part. */
export function expandHeaderFooterReplacement(document: WordDocument, command: AiCommandInput): DocxCommand[] {
  const { part, start, end, expectedText, replacement } = command as unknown as Replacement
  const { sectionId, kind, variant, paragraphIndex } = part
  const index = document.sections.findIndex(({ id }) => id === sectionId)
  if (index < 0) throw refusal('NotFound', 'Document section not found.', { path: 'part.sectionId' })
  const { text = '', content } = resolveHeaderFooterVariant(document.sections, index, kind, variant)
  const lines = text.split('\n')
  const line = lines[paragraphIndex]
  if (line?.slice(start, end) !== expectedText) {
    const message = `The ${kind} no longer says this there. Find the text again and repeat the change.`
    throw refusal('RevisionConflict', message, { expectedText, text: line })
  }
  const before = lines.slice(0, paragraphIndex).reduce((length, one) => length + one.length + 1, 0)
  const partPath = content?.[paragraphIndex]?.partPath ?? content?.find((one) => one.partPath)?.partPath
  if (partPath !== undefined) {
    const place = { start: before + start, end: before + end }
    return [{ type: 'headerFooter.text.replace', part: partPath, ...place, expectedText, replacement }]
  }
  // One that was written since the file was read has no part yet.
  const next = text.slice(0, before + start) + replacement + text.slice(before + end)
  return [{ type: 'headerFooter.set', sectionId, kind, variant, text: next }]
}
