/*
 * Gives documents, their stored states and single paragraphs other ids. One way walks a document
 * beside a model of the same shape, takes over the model's ids and notes old and new names in a
 * map; such a map can then rename snapshots. Paragraph identifiers take the second way: a map is
 * built from them, checked for clashes, and run over the edit's own snapshot, whose parts are then
 * written back.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  blockIdOfParaId,
  idRenamer,
  isIdMember,
  normalizeParaId,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import { type BlockChunk, BlockList, Snapshot } from './block-list'
import type { DocumentEdit } from './document-edit'

type Fields = Readonly<Record<string, unknown>>

const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/** New names by the old ones. */
type Names = ReadonlyMap<string, string>

function note(names: Map<string, string>, before: unknown, next: unknown): void {
  if (typeof before === 'string' && typeof next === 'string' && before !== next) names.set(before, next)
}

/** A value with the ids that another of the same shape has. What doesn't change is shared. */
function adopt(value: unknown, like: unknown, path: string, names: Map<string, string>): unknown {
  // Plain values are returned without being compared, so differing text is no failure; only
  // differing structure is.
  if (value === like || !isRecord(value)) return value
  if (!isRecord(like)) throw differs(path)
  if (Array.isArray(value)) {
    if (!Array.isArray(like) || like.length !== value.length) throw differs(path)
    // Copied only once an item has changed, so an array without new ids comes back as the same
    // object.
    let next: unknown[] | undefined
    for (const [index, item] of value.entries()) {
      const adopted = adopt(item, like[index], path, names)
      if (adopted !== item) (next ??= value.slice())[index] = adopted
    }
    return next ?? value
  }
  if (value.type !== like.type) throw differs(path)
  let next: Record<string, unknown> | undefined
  for (const key in value) {
    const inner = value[key]
    // An id that the model lacks stays as it is. If `id` is such a member, { id: 'a', text: 'x' }
    // beside { id: 'b', text: 'y' } gives { id: 'b', text: 'x' } and notes a → b. An object that
    // only one side has is kept without complaint.
    const adopted = isIdMember(key)
      ? (like[key] ?? inner)
      : isRecord(inner) && isRecord(like[key])
        ? adopt(inner, like[key], `${path}/${key}`, names)
        : inner
    if (adopted === inner) continue
    ;(next ??= { ...value })[key] = adopted
    note(names, inner, adopted)
  }
  return next ?? value
}

/**
 * The path names members but no array positions, as items are visited with the path of their list:
 * "blocks/children", for example.
 */
const differs = (path: string) =>
  new KernelFailure('NotSupported', `NotSupported: the documents differ at ${path || 'their root'}.`)

const PARTS = ['blocks', 'sections', 'comments', 'revisions', 'contentControls', 'footnotes', 'endnotes'] as const

/** The document with the ids of another one that has the same shape, and what was renamed. */
export function adoptIds(document: WordDocument, model: WordDocument): { document: WordDocument; names: Names } {
  const next: Record<string, unknown> = { ...document }
  const names = new Map<string, string>()
  for (const key of PARTS) next[key] = adopt(document[key], model[key], key, names)
  return { document: next as unknown as WordDocument, names }
}

/** Gives states of a document other ids. What they share stays shared. */
export function renamer(names: Names): (snapshot: Snapshot) => Snapshot {
  const rename = idRenamer(names)
  // Lives as long as the returned function, so a chunk found in several snapshots is renamed once
  // and shared again. A new renamer for each snapshot would lose that.
  const chunks = new Map<BlockChunk, BlockChunk>()
  return ({ units, blocks }) => {
    for (const chunk of blocks.chunks) {
      if (!chunks.has(chunk)) chunks.set(chunk, { length: chunk.length, blocks: rename(chunk.blocks) })
    }
    return new Snapshot(rename(units), BlockList.ofChunks(blocks.chunks.map((chunk) => chunks.get(chunk)!)))
  }
}

/** Gives paragraphs the identifiers that all participants know them by. */
export function assignParagraphIds(edit: DocumentEdit, blockIds: readonly string[], paraIds: readonly string[]): void {
  const names = new Map<string, string>()
  for (const [index, blockId] of blockIds.entries()) {
    const paraId = normalizeParaId(paraIds[index] ?? '')
    if (paraId === undefined) {
      throw new KernelFailure('InvalidArgument', `Paragraph ${blockId} gets no sound identifier.`)
    }
    edit.paragraph(blockId)
    names.set(blockId, blockIdOfParaId(paraId))
  }
  const next = new Set(names.values())
  // An id in use is free if its present holder is renamed as well, so two paragraphs may swap
  // theirs. The size check finds doubles: three paragraphs with only two different new ids give 2
  // < 3 and fail.
  const isTaken = [...next].some((id) => !names.has(id) && edit.blocks.find(id))
  if (isTaken || next.size < blockIds.length) {
    throw new KernelFailure('InvalidArgument', 'Two paragraphs cannot have the same identifier.')
  }
  const { units, blocks } = renamer(names)(edit.snapshot)
  edit.blocks.replaceAll(blocks.flat)
  for (const key of PARTS) if (key !== 'blocks') edit.set(key, units[key])
  edit.set('zones', units.zones)
  for (const id of next) edit.affected.add(id)
  for (const paraId of paraIds) edit.ids.take(paraId)
  // A position in a paragraph that wasn't renamed keeps its block id.
  const place = (position: WordPosition) => ({ ...position, blockId: names.get(position.blockId) ?? position.blockId })
  const { selection } = edit
  if (selection) edit.selection = { ...selection, anchor: place(selection.anchor), focus: place(selection.focus) }
  edit.rekeyed = names
}
