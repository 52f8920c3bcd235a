import { KernelFailure } from '@/kernels/frame'
import type { WordDocument } from '@/word/model'

/** Members that name records by their ids. */
const NAMES = new Set([
  'id',
  'blockId',
  'blockIds',
  'rootBlockIds',
  'rowIds',
  'cellId',
  'rowId',
  'tableId',
  'inlineNodeId',
  'contentControlId',
  'parentId',
  'commentId',
  'revisionId',
  'footnoteId',
  'endnoteId',
  'noteId',
  'sectionId',
  'generatedList',
  'generatedListEnd',
  'firstBlockId',
  'secondBlockId',
])

type Fields = Readonly<Record<string, unknown>>

const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/** A value with the ids that another of the same shape has. What doesn't change is shared. */
function adopt(value: unknown, like: unknown, path: string): unknown {
  if (value === like || !isRecord(value)) return value
  if (!isRecord(like)) throw differs(path)
  if (Array.isArray(value)) {
    if (!Array.isArray(like) || like.length !== value.length) throw differs(path)
    let next: unknown[] | undefined
    for (const [index, item] of value.entries()) {
      const adopted = adopt(item, like[index], path)
      if (adopted !== item) (next ??= value.slice())[index] = adopted
    }
    return next ?? value
  }
  if (value.type !== like.type) throw differs(path)
  let next: Record<string, unknown> | undefined
  for (const key in value) {
    const inner = value[key]
    const adopted = NAMES.has(key)
      ? (like[key] ?? inner)
      : isRecord(inner) && isRecord(like[key])
        ? adopt(inner, like[key], `${path}/${key}`)
        : inner
    if (adopted !== inner) (next ??= { ...value })[key] = adopted
  }
  return next ?? value
}

const differs = (path: string) =>
  new KernelFailure('NotSupported', `NotSupported: the documents differ at ${path || 'their root'}.`)

const PARTS = ['blocks', 'sections', 'comments', 'revisions', 'contentControls', 'footnotes', 'endnotes'] as const

/** The document with the ids of another one that has the same shape. */
export function adoptIds(document: WordDocument, model: WordDocument): WordDocument {
  const next: Record<string, unknown> = { ...document }
  for (const key of PARTS) next[key] = adopt(document[key], model[key], key)
  return next as unknown as WordDocument
}
