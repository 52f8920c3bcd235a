import { blockPlainText, type DocxCommand, paragraphsOf, paragraphText, type WordBlock } from '@/word/model'
import type { ExecuteMembers } from '@/word/session/model'
import { createPackage, type NewPackageContent } from './package/new-package'
import { WordKernel } from './word-kernel'

/** Paragraphs as they stand in a body: `<w:p>` elements as given, other texts as plain paragraphs. */
export const body = (...paragraphs: readonly string[]) =>
  paragraphs
    .map((text) => (text.startsWith('<') ? text : `<w:p><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p>`))
    .join('')

export const fileOf = (content: NewPackageContent | string) =>
  createPackage(typeof content === 'string' ? { body: content } : content)

export function openDocument(content: NewPackageContent | string): WordKernel {
  const kernel = new WordKernel()
  kernel.open(fileOf(content))
  return kernel
}

/** Runs commands and fails when they are refused. Times are fixed, so that results are. */
export function run(
  kernel: WordKernel,
  commands: DocxCommand | readonly DocxCommand[],
  members: Partial<ExecuteMembers> = {},
) {
  const answer = kernel.execute({
    commands: [commands].flat() as readonly DocxCommand[],
    actor: 'Ann',
    timestamp: Date.UTC(2026, 0, 2, 3, 4, 5),
    ...members,
  })
  const { error } = answer.receipt
  if (error) throw Object.assign(new Error(error.message), error)
  return answer
}

/** The texts of all paragraphs. */
export const texts = (kernel: WordKernel) => paragraphsOf(kernel.document).map(paragraphText)
export const ids = (kernel: WordKernel) => paragraphsOf(kernel.document).map((paragraph) => paragraph.id)

/** The document in few characters: changes in brackets, tables as rows of cells. */
export const outline = (blocks: readonly WordBlock[]): string => blocks.map(blockPlainText).join('¶')

/** A range by the places of its paragraphs. */
export function range(kernel: WordKernel, from: number, start: number, to: number, end: number) {
  const all = ids(kernel)
  return { anchor: { blockId: all[from]!, offset: start }, focus: { blockId: all[to]!, offset: end } }
}
