import { isCollaborationAssetId } from '@/core/kernels'
import { type DocxCommand, throwIfAborted, WordEditorError } from '@/word/model'
import { nextIdToken, type EditingState } from '../state'
import { EMBEDDED_MIME_TYPES } from './embedded-package'
import type { WordMediaAsset } from './media-asset'
import { normalizeImportedPicture, type PictureImportOptions } from './picture-import'

export const MOST_MEDIA_BYTES = 50 * 2 ** 20

/** Media whose bytes are shared by their content address. They may still have to be fetched. */
export type WordMediaReference = Omit<WordMediaAsset, 'data' | 'previewData'> & { readonly assetRef: string }

/** A medium as a command brings it: with its bytes, or by reference. */
type InsertedMedia = WordMediaAsset | WordMediaReference

const hasBytes = (entry: InsertedMedia): entry is WordMediaAsset => 'data' in entry

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)

/** Bytes may come as a list of numbers, which is how they travel between participants. */
function readBytes(value: unknown): Uint8Array<ArrayBuffer> {
  const isBounded = (value instanceof Uint8Array || Array.isArray(value)) && value.length <= MOST_MEDIA_BYTES
  if (isBounded && value instanceof Uint8Array) return value as Uint8Array<ArrayBuffer>
  if (isBounded && value.every((byte) => Number.isInteger(byte) && byte >= 0 && byte <= 255))
    return Uint8Array.from(value)
  throw invalid('Inserted image data must be a bounded byte array.')
}

export function normalizeInsertedMedia(entry: Readonly<Record<string, unknown>> | null): InsertedMedia {
  const { id, mimeType, assetRef, previewAssetRef, data, previewData, ...facts } = entry ?? {}
  const isKnown = typeof mimeType === 'string' && (mimeType.startsWith('image/') || EMBEDDED_MIME_TYPES.has(mimeType))
  if (typeof id !== 'string' || id === '' || !isKnown) {
    throw invalid('Inserted images require an id and image MIME type.')
  }
  if (assetRef !== undefined) {
    if (data !== undefined || previewData !== undefined) {
      throw invalid('An inserted media entry carries either bytes or an assetRef, not both.')
    }
    for (const reference of [assetRef, previewAssetRef ?? assetRef]) {
      if (typeof reference !== 'string' || !isCollaborationAssetId(reference)) {
        throw invalid('Inserted media assetRef must be a sha256- asset id.')
      }
    }
    if (previewAssetRef !== undefined && facts.previewMimeType === undefined) {
      throw invalid('Inserted media previewAssetRef requires previewMimeType.')
    }
    const preview = previewAssetRef !== undefined && { previewAssetRef }
    return { ...facts, id, mimeType, assetRef, ...preview } as unknown as WordMediaReference
  }
  return {
    ...facts,
    id,
    mimeType,
    data: readBytes(data),
    ...(previewData !== undefined && { previewData: readBytes(previewData) }),
  } as unknown as WordMediaAsset
}

export const sameBytes = (a: Uint8Array, b: Uint8Array) =>
  a === b || (a.length === b.length && a.every((byte, index) => byte === b[index]))

export function sameMediaAsset(a: InsertedMedia, b: InsertedMedia): boolean {
  if (a.mimeType !== b.mimeType) return false
  if (hasBytes(a) && hasBytes(b)) return sameBytes(a.data, b.data)
  if (!hasBytes(a) && !hasBytes(b)) {
    const { assetRef, previewAssetRef, previewMimeType } = a
    return assetRef === b.assetRef && previewAssetRef === b.previewAssetRef && previewMimeType === b.previewMimeType
  }
  return (
    (hasBytes(a) && a.assetRef === undefined) || (hasBytes(b) && b.assetRef === undefined) || a.assetRef === b.assetRef
  )
}

/** The ids of media that a command names, wherever they stand in it. */
export function referencedAssetIds(value: unknown, ids = new Set<string>()): Set<string> {
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return ids
  for (const [key, inner] of Object.entries(value)) {
    if (key === 'mediaAssets') continue
    if (key === 'assetId' && typeof inner === 'string') ids.add(inner)
    else referencedAssetIds(inner, ids)
  }
  return ids
}

/** Where participants find the bytes that they share, by content address. */
export interface MediaAssetSource {
  resolve(assetRef: string, options?: { readonly maxBytes?: number }): Promise<Blob>
}

export interface MediaLoadOptions extends PictureImportOptions {
  readonly assetId?: string
  readonly signal?: AbortSignal
}

/** The media of an open document that don't come from its package. They stay as long as it is open: undoing needs them. */
export class MediaLibrary {
  private readonly assets = new Map<string, WordMediaAsset>()
  private readonly references = new Map<string, WordMediaReference>()
  /** Counts documents: what was started for an earlier one is dropped. */
  private generation = 0

  private readonly fetching = new Map<string, Promise<void>>()
  /** Set while a document is shared. */
  source: MediaAssetSource | undefined

  constructor(
    private readonly state: EditingState,
    /** Bytes have come that pictures were waiting for. */
    private readonly onArrived: () => void,
  ) {}

  get(id: string): WordMediaAsset | undefined {
    return this.assets.get(id)
  }

  /** Whether its bytes are here, or can be fetched. */
  has(id: string): boolean {
    return this.assets.has(id) || this.references.has(id)
  }

  /** Whether only the content address of some media is known. */
  get isIncomplete(): boolean {
    return this.references.size > 0
  }

  addReferences(references: readonly WordMediaReference[]): void {
    for (const reference of references) if (!this.assets.has(reference.id)) this.references.set(reference.id, reference)
  }

  /** Fetches what isn't there yet: the media of these ids, or all. Each is fetched once, however many wait for it. */
  async resolve(signal?: AbortSignal, ids: Iterable<string> = [...this.references.keys()]): Promise<void> {
    const wanted = [...ids].flatMap((id) => this.references.get(id) ?? [])
    await Promise.all(
      wanted.map((reference) => {
        let fetched = this.fetching.get(reference.id)
        if (!fetched) {
          fetched = this.fetch(reference).finally(() => this.fetching.delete(reference.id))
          this.fetching.set(reference.id, fetched)
        }
        return fetched
      }),
    )
    throwIfAborted(signal, 'Picture loading')
  }

  private async fetch(reference: WordMediaReference): Promise<void> {
    const { id, assetRef, previewAssetRef } = reference
    const { source } = this
    if (!source) throw new WordEditorError('AssetUnavailable', `A referenced picture is not available: ${assetRef}`)
    const read = async (address: string) => new Uint8Array(await (await source.resolve(address)).arrayBuffer())
    try {
      const data = await read(assetRef)
      const previewData = previewAssetRef === undefined ? undefined : await read(previewAssetRef)
      // Another document may have come, or the bytes by another way.
      if (this.references.get(id) !== reference) return
      const asset = { ...reference, data, ...(previewData && { previewData }) }
      this.add(asset)
      this.state.kernel?.registerMedia([asset])
      this.onArrived()
    } catch (error) {
      const message = `A referenced picture could not be loaded: ${(error as Error).message}`
      throw new WordEditorError('AssetUnavailable', message, { assetRef }, { cause: error })
    }
  }

  newId(): string {
    return `word-media-${nextIdToken(this.state)}-${Date.now()}`
  }

  add(asset: WordMediaAsset): void {
    this.assets.set(asset.id, asset)
    this.references.delete(asset.id)
  }

  /** Gives the function that takes them out again. */
  addAll(assets: readonly WordMediaAsset[]): () => void {
    for (const asset of assets) this.add(asset)
    return () => {
      for (const { id } of assets) this.assets.delete(id)
    }
  }

  /** Gives a function that fails once the document of this moment was closed or replaced. */
  guard(): () => void {
    const { generation } = this
    return () => {
      if (generation === this.generation && !this.state.isDisposed) return
      throw new WordEditorError('Aborted', 'Picture loading belongs to a retired document.')
    }
  }

  /** Takes in a picture, so that commands can name it. */
  async register(picture: Blob, options: MediaLoadOptions = {}): Promise<WordMediaAsset> {
    const assertCurrent = this.guard()
    assertCurrent()
    if (picture.size > MOST_MEDIA_BYTES) throw new WordEditorError('LimitExceeded', 'Pictures are limited to 50 MB.')
    throwIfAborted(options.signal, 'Picture loading')
    const id = options.assetId ?? this.newId()
    const asset = { id, ...(await normalizeImportedPicture(picture, id, options)) }
    throwIfAborted(options.signal, 'Picture loading')
    assertCurrent()
    this.add(asset)
    return asset
  }

  /** Takes over what commands bring, after all of it was checked. Gives the function that takes it back. */
  registerInserted(commands: readonly DocxCommand[]): () => void {
    const added = new Map<string, InsertedMedia>()
    for (const command of commands) {
      const entries = (command as { readonly mediaAssets?: unknown }).mediaAssets
      if (entries === undefined || entries === null) continue
      if (!Array.isArray(entries)) throw invalid('mediaAssets must be an array.')
      for (const given of entries) {
        const entry = normalizeInsertedMedia(given)
        const known = added.get(entry.id) ?? this.assets.get(entry.id) ?? this.references.get(entry.id)
        if (known && known !== entry && !sameMediaAsset(known, entry)) {
          throw invalid(`Inserted media id conflicts with an existing asset: ${entry.id}`)
        }
        if (!known || (hasBytes(entry) && !hasBytes(known))) added.set(entry.id, entry)
      }
    }
    const replaced = new Map([...added.keys()].map((id) => [id, this.references.get(id)]))
    for (const [id, entry] of added) {
      if (hasBytes(entry)) this.add({ ...this.references.get(id), ...entry })
      else this.references.set(id, entry)
    }
    return () => {
      for (const [id, reference] of replaced) {
        this.assets.delete(id)
        if (reference) this.references.set(id, reference)
        else this.references.delete(id)
      }
    }
  }

  /** What the commands name and is there. */
  *named(commands: readonly DocxCommand[]): Generator<WordMediaAsset> {
    if (this.assets.size === 0) return
    for (const id of referencedAssetIds(commands)) {
      const asset = this.assets.get(id)
      if (asset) yield asset
    }
  }

  /** The command with all media that it names, so that others can carry it out. */
  attachTo(command: DocxCommand): DocxCommand {
    if (this.assets.size + this.references.size === 0) return command
    const { mediaAssets } = command as { readonly mediaAssets?: readonly { readonly id: string }[] | null }
    const given = mediaAssets ?? []
    const known = new Set(given.map(({ id }) => id))
    const more = [...referencedAssetIds(command)].flatMap((id) => {
      if (known.has(id)) return []
      const asset = this.assets.get(id)
      if (!asset) return this.references.get(id) ?? []
      // An entry has either bytes or an address.
      const { assetRef: _, previewAssetRef: __, ...bytes } = asset
      return bytes
    })
    return more.length > 0 ? ({ ...command, mediaAssets: [...given, ...more] } as DocxCommand) : command
  }

  /** Forgets everything, as another document comes. */
  clear(): void {
    this.generation++
    this.assets.clear()
    this.references.clear()
  }
}
