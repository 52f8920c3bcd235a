/*
 * Turns the state of an instance into one byte array and back. After a magic number and a version
 * come sections, each led by its length: a JSON header, the pages of blocks, the source package,
 * then the media. `SectionReader` hands them out strictly in that order, so `writeLiveBase` and
 * `readLiveBase` must change together. `liveBaseResources` packs source and media once more, in a
 * simpler layout.
 */
import { bytesToHex } from '@noble/hashes/utils.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { KernelFailure } from '@/kernels/frame'
import type { WordBlock, WordSelection } from '@/word/model'
import { type BlockChunk, BlockList, Snapshot, type Units } from './edit/block-list'
import { BlockPlaces } from './edit/block-store'
import type { MediaRecord } from './media'

/**
 * An instance's state as bytes for another thread or participant. The blocks stand in pages that are parsed only when
 * somebody looks at them, and an index tells where each block is, so that taking over a long document costs little.
 */

const MAGIC = 0x424c5751
/**
 * The reader takes only exactly this number, so a change of the layout needs another one.
 */
const VERSION = 1
/**
 * Blocks per page: 600 blocks make pages of 256, 256 and 88. The header states each page's count,
 * so the reader doesn't depend on this value.
 */
const PAGE = 256

export interface LiveState {
  readonly snapshot: Snapshot
  readonly sequence: number
  readonly siteId?: string
  readonly selection: WordSelection | null
  /** The package that the document was read from. */
  readonly source: Uint8Array
  /** Whether that package was made for a document which it knows nothing of. */
  readonly isNewPackage: boolean
  readonly media: ReadonlyMap<string, MediaRecord>
}

interface MediaHeader {
  readonly id: string
  readonly mimeType: string
  readonly fileName?: string
  readonly previewMimeType?: string
  readonly intrinsicWidthPx?: number
  readonly intrinsicHeightPx?: number
  readonly dataLength: number
  readonly previewLength?: number
}

interface MediaReference {
  readonly id: string
  readonly assetRef: string
  readonly mimeType: string
  readonly fileName?: string
}

interface Header {
  readonly units: Units
  readonly sequence: number
  readonly siteId?: string
  readonly selection: WordSelection | null
  readonly isNewPackage: boolean
  /** How many blocks each page has, all blocks of the body in order, and the blocks inside tables with theirs. */
  readonly pages: readonly number[]
  readonly ids: readonly string[]
  readonly inner: readonly (readonly [id: string, owner: string])[]
  readonly assets: readonly MediaHeader[]
  readonly references?: readonly MediaReference[]
}

const encoder = new TextEncoder()
/**
 * With `fatal`, bytes that aren't UTF-8 throw instead of turning quietly into replacement
 * characters.
 */
const decoder = new TextDecoder('utf-8', { fatal: true })

function join(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    bytes.set(part, at)
    at += part.length
  }
  return bytes
}

/**
 * Four bytes, lowest first: 258 becomes 2, 1, 0, 0. Values from 2^32 on would wrap, which limits
 * the length of a section.
 */
function number(value: number): Uint8Array {
  const bytes = new Uint8Array(4)
  new DataView(bytes.buffer).setUint32(0, value, true)
  return bytes
}

const mediaHeader = (id: string, { bytes, mimeType, fileName, size, preview }: MediaRecord): MediaHeader => ({
  id,
  mimeType,
  ...(fileName !== undefined && { fileName }),
  ...(size && { intrinsicWidthPx: size.width, intrinsicHeightPx: size.height }),
  dataLength: bytes.length,
  ...(preview && { previewMimeType: preview.mimeType, previewLength: preview.bytes.length }),
})

/** `leavesMediaOut` names media by their digest instead of carrying them. */
export function writeLiveBase(state: LiveState, leavesMediaOut = false): Uint8Array<ArrayBuffer> {
  const { snapshot, sequence, siteId, selection, source, isNewPackage, media } = state
  const places = new BlockPlaces()
  const blocks = snapshot.blocks.flat
  // Only the owners are written from here; the positions follow from the order of `ids`.
  places.fill(blocks)
  const pages: Uint8Array[] = []
  const counts: number[] = []
  // The last page may be shorter, and a document without blocks has no pages at all.
  for (let start = 0; start < blocks.length; start += PAGE) {
    const page = blocks.slice(start, start + PAGE)
    counts.push(page.length)
    pages.push(encoder.encode(JSON.stringify(page)))
  }
  // The digest is worked out only when media stay out, because only then do the references go into
  // the header.
  const references = Array.from(media, ([id, { bytes, mimeType, fileName }]): MediaReference => ({
    id,
    assetRef: `sha256-${leavesMediaOut ? bytesToHex(sha256(bytes)) : ''}`,
    mimeType,
    ...(fileName !== undefined && { fileName }),
  }))
  const header: Header = {
    units: snapshot.units,
    sequence,
    ...(siteId !== undefined && { siteId }),
    selection,
    isNewPackage,
    pages: counts,
    ids: blocks.map((block) => block.id),
    inner: [...places.owners],
    assets: leavesMediaOut ? [] : Array.from(media, ([id, record]) => mediaHeader(id, record)),
    ...(leavesMediaOut && { references }),
  }
  // A preview comes right after its own data, in the order of `assets`; the reader has nothing
  // else to tell these sections apart by.
  const mediaBytes = leavesMediaOut
    ? []
    : Array.from(media.values()).flatMap(({ bytes, preview }) => (preview ? [bytes, preview.bytes] : [bytes]))
  const sections = [encoder.encode(JSON.stringify(header)), ...pages, source, ...mediaBytes]
  return join([number(MAGIC), number(VERSION), ...sections.flatMap((section) => [number(section.length), section])])
}

class SectionReader {
  /**
   * The first section starts behind the magic number and the version, four bytes each.
   */
  private at = 8
  private readonly view: DataView

  constructor(private readonly bytes: Uint8Array) {
    // The bytes may be a view into a larger buffer, so the offset has to go along.
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
    if (bytes.length < 8 || this.view.getUint32(0, true) !== MAGIC) throw damaged()
    if (this.view.getUint32(4, true) !== VERSION) {
      throw new KernelFailure('NotSupported', 'The live base was written by another version.')
    }
  }

  next(): Uint8Array {
    // Both ends are checked before anything is read, so a base that was cut short fails as damaged
    // and not with a range error.
    if (this.at + 4 > this.bytes.length) throw damaged()
    const start = this.at + 4
    const end = start + this.view.getUint32(this.at, true)
    if (end > this.bytes.length) throw damaged()
    this.at = end
    // This is a view of the same memory, so even a large source or picture isn't copied.
    return this.bytes.subarray(start, end)
  }

  finish(): void {
    // Bytes left over mean that the header announced fewer sections than there are.
    if (this.at !== this.bytes.length) throw damaged()
  }
}

const damaged = () => new KernelFailure('InvalidDocument', 'The live base is damaged.')

/** A page whose blocks are parsed when they are first looked at. */
class Page implements BlockChunk {
  private parsed: readonly WordBlock[] | undefined

  constructor(
    readonly length: number,
    private bytes: Uint8Array | undefined,
  ) {}

  get blocks(): readonly WordBlock[] {
    // Parsing happens once, so later calls return the same block objects, on which comparisons by
    // identity rely. Broken text in a page shows here and not when the base is opened.
    if (!this.parsed) {
      this.parsed = JSON.parse(decoder.decode(this.bytes)) as readonly WordBlock[]
      // The page lets go of its bytes, which it doesn't need once the blocks exist.
      this.bytes = undefined
      if (this.parsed.length !== this.length) throw damaged()
    }
    return this.parsed
  }
}

export interface RestoredBase extends LiveState {
  readonly places: BlockPlaces
  readonly references?: readonly MediaReference[]
}

/** The bytes must not change while the state is in use. */
export function readLiveBase(bytes: Uint8Array): RestoredBase {
  const sections = new SectionReader(bytes)
  const header = JSON.parse(decoder.decode(sections.next())) as Header
  // Building the pages also moves the reader past them, so this must come before the source is
  // taken.
  const pages = header.pages.map((length) => new Page(length, sections.next()))
  const source = sections.next()
  const media = new Map<string, MediaRecord>()
  for (const asset of header.assets) {
    // An asset without `previewLength` has no preview section, so none may be taken for it, or all
    // later ones would shift.
    const { id, mimeType, fileName, dataLength, previewLength = 0, previewMimeType = 'image/png' } = asset
    const { intrinsicWidthPx: width, intrinsicHeightPx: height } = asset
    const data = sections.next()
    // The length stands both before the section and in the header; a difference shows that the two
    // don't belong together.
    if (data.length !== dataLength) throw damaged()
    const preview = previewLength > 0 ? { preview: { bytes: sections.next(), mimeType: previewMimeType } } : {}
    media.set(id, {
      bytes: data,
      mimeType,
      ...(fileName !== undefined && { fileName }),
      ...(width && height && { size: { width, height } }),
      ...preview,
    })
  }
  sections.finish()
  const places = new BlockPlaces()
  // The index is filled from the header alone, so a block can be located without parsing any page.
  for (const [position, id] of header.ids.entries()) places.positions.set(id, position)
  for (const [id, owner] of header.inner) places.owners.set(id, owner)
  const { units, sequence, siteId, selection, isNewPackage, references } = header
  return {
    snapshot: new Snapshot(units, BlockList.ofChunks(pages)),
    sequence,
    ...(siteId !== undefined && { siteId }),
    selection,
    source,
    isNewPackage,
    media,
    places,
    ...(references && { references }),
  }
}

/** What the application takes over from a live base: the source package and all media. */
export function liveBaseResources({ source, media, references }: RestoredBase): Uint8Array<ArrayBuffer> {
  const records = [...media]
  const header = encoder.encode(
    JSON.stringify({
      sourceLength: source.length,
      assets: records.map(([id, record]) => mediaHeader(id, record)),
      ...(references && { references }),
    }),
  )
  const data = records.flatMap(([, { bytes, preview }]) => (preview ? [bytes, preview.bytes] : [bytes]))
  // Only the header is led by its length here. The rest is split by `sourceLength`, `dataLength`
  // and `previewLength`, so the order must match that of `assets`.
  return join([number(header.length), header, source, ...data])
}
