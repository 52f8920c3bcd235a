/*
 * Opens the bytes of a presentation and reads its deck, in steps or all at once. The latest result
 * is held weakly under a key made of the archive's directory and the reading options, so that the
 * same content need not be read twice. Zip errors and errors during reading come out as a
 * KernelFailure.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import { finish, KernelFailure, type Steps } from '@/kernels/frame'
import { OpenXmlPackage, ZipError } from '@/ooxml'
import type { PptxDocument } from '@/presentation/model'
import { DeckReader, type ReadOptions } from './read/deck'

/** A package with the deck that it holds. */
export interface OpenedPackage {
  readonly bytes: Uint8Array
  readonly file: OpenXmlPackage
  readonly reader: DeckReader
  readonly deck: PptxDocument
}

/**
 * The session opens the same bytes right after the preview. Records never change, so that both can have those of one
 * reading.
 */
let last: { readonly key: string; readonly opened: WeakRef<OpenedPackage> } | undefined

/** Names the content of an archive by its directory, which holds the checksums of all entries. */
function contentKey(bytes: Uint8Array): string {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // Without a usable end record the last 64 KiB are hashed instead. The search goes backwards from
  // the last place where the 22 bytes of that record fit.
  let from = Math.max(0, bytes.length - 2 ** 16)
  for (let at = bytes.length - 22; at >= from; at--) {
    if (view.getUint32(at, true) !== 0x06054b50) continue
    const directory = view.getUint32(at + 16, true)
    // An offset at or beyond the record, like the 0xffffffff of a Zip64 archive, leaves the
    // fallback in place.
    if (directory < at) from = directory
    break
  }
  return `${bytes.length} ${bytesToHex(sha256(bytes.subarray(from)))}`
}

/** Opens a directory only; nothing is parsed. */
export function openFile(bytes: Uint8Array): OpenXmlPackage {
  try {
    return new OpenXmlPackage(bytes)
  } catch (cause) {
    if (!(cause instanceof ZipError)) throw cause
    const code = cause.code === 'encrypted' ? 'EncryptedPackage' : 'InvalidPackage'
    throw new KernelFailure(code, `${cause.message}.`.replace(/\.\.$/, '.'), undefined, { cause })
  }
}

export const openPresentation = (bytes: Uint8Array, id: string | undefined, options?: ReadOptions): OpenedPackage =>
  finish(openInSteps(bytes, id, options))

export function* openInSteps(
  bytes: Uint8Array,
  id: string | undefined,
  options: ReadOptions = {},
): Steps<OpenedPackage> {
  const { anchorAttributes = [], referencedLayoutsOnly = false } = options
  const key = [contentKey(bytes), referencedLayoutsOnly, ...anchorAttributes].join(' ')
  const known = last?.key === key ? last.opened.deref() : undefined
  const opened = known ?? (yield* readPresentation(bytes, options))
  // The key stays, but the record can be collected once nobody else holds it. The next opening
  // then reads again.
  if (!known) last = { key, opened: new WeakRef(opened) }
  // The id isn't in the key, so another id gets a shallow copy and the kept record stays as it
  // was.
  return id === undefined || id === opened.deck.id ? opened : { ...opened, deck: { ...opened.deck, id } }
}

function* readPresentation(bytes: Uint8Array, options: ReadOptions): Steps<OpenedPackage> {
  const file = openFile(bytes)
  try {
    const reader = new DeckReader(file, options)
    // Derived from the last 4096 bytes, so that the same file gets the same id each time.
    const id = `pptx-${bytesToHex(sha256(bytes.subarray(-4096))).slice(0, 16)}`
    return { bytes, file, reader, deck: yield* reader.readInSteps(id) }
  } catch (cause) {
    if (cause instanceof KernelFailure) throw cause
    const message = cause instanceof Error ? cause.message : String(cause)
    throw new KernelFailure('InvalidPackage', `The presentation cannot be read: ${message}`, undefined, { cause })
  }
}
