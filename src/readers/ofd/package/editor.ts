/*
 * Reads, changes and writes the parts of an OFD package through the kernel that its `OfdArchive`
 * holds. The kernel keeps the state, so lists and parts are asked for afresh and show earlier
 * changes. Content comes in two steps: a request chooses what is wanted, then `save` returns its
 * bytes. `media` and `attachment` look up embedded files by ID and give them a MIME type. Whoever
 * opens an editor must close it, which closes the kernel.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { OfdArchive, type OfdOpenOptions } from './archive'
import { OfdFailure } from './failure'
import { descendants, firstText, readOfdAttribute, resolveArchivePath, type XmlElementRecord } from './markup'
import { resourceFile } from './pictures'
import type { OfdSource } from './source'

export interface OfdAttachment {
  readonly id: string
  readonly name: string
  readonly path: string
  /** Such as "pdf". */
  readonly mediaType?: string
}

export interface OfdDocumentDescription {
  readonly path: string
  readonly pages: readonly { readonly id: string; readonly path: string }[]
  readonly attachments: readonly OfdAttachment[]
}

/**
 * The type for endings and formats that the tables below don't have.
 */
const binary = 'application/octet-stream'
const mediaTypes: Readonly<Record<string, string>> = {
  mp4: 'video/mp4',
  webm: 'video/webm',
  avs: 'video/avs',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  aac: 'audio/aac',
  png: 'image/png',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  bmp: 'image/bmp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
}
const attachmentTypes: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  ofd: 'application/ofd',
  xml: 'application/xml',
  txt: 'text/plain',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
}
/**
 * "Clip.MP4" gives "mp4"; a name without an ending gives an empty string, which lets the callers
 * fall back with `||`.
 */
const endingOf = (name: string) => /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? ''

/** Reads and changes the parts of a package. */
export class OfdPackageEditor {
  constructor(private readonly archive: OfdArchive) {
    // Editing begins with the constructor, so an editor exists only if the kernel accepted this
    // request.
    archive.kernel.request({ op: 'beginEdit' })
  }

  /**
   * Each access is a new kernel request, so keep the result in a variable when using it
   * repeatedly.
   */
  get documents(): readonly OfdDocumentDescription[] {
    return this.archive.kernel.request({ op: 'describe' })
  }

  /**
   * An `OfdArchive` remembers its paths and the parts it has read, so after `set` or `remove` an
   * older one can be out of date. This one starts with an empty cache but shares the kernel:
   * closing it would close the editor's as well.
   */
  currentArchive(): OfdArchive {
    return OfdArchive.fromKernel(this.archive.kernel)
  }

  get paths(): readonly string[] {
    return this.archive.kernel.request<{ paths: string[] }>({ op: 'state' }).paths
  }

  get dirty(): boolean {
    return this.archive.kernel.request<{ dirty: boolean }>({ op: 'state' }).dirty
  }

  /**
   * The request and `save` belong together. Another request in between, such as the one in
   * `write`, could change what `save` returns.
   */
  read(path: string): Uint8Array<ArrayBuffer> {
    this.archive.kernel.request({ op: 'part', path })
    return this.archive.kernel.save()
  }

  readXml(path: string): XmlElementRecord {
    return this.archive.kernel.request({ op: 'xml', path })
  }

  /**
   * Text is stored as UTF-8, so an XML declaration in it must not name another encoding.
   */
  set(path: string, content: string | Uint8Array): void {
    this.archive.kernel.setPart(path, typeof content === 'string' ? new TextEncoder().encode(content) : content)
  }

  remove(path: string): void {
    this.archive.kernel.request({ op: 'remove', path })
  }

  /** Fails where the changes would break a signature, unless that is allowed. */
  write({ allowInvalidSignatures }: { readonly allowInvalidSignatures?: boolean } = {}): Blob {
    this.archive.kernel.request({ op: 'write', allowInvalidSignatures: allowInvalidSignatures === true })
    return new Blob([this.archive.kernel.save()], { type: 'application/ofd' })
  }

  /** A sound or a film of the document; one that its page brings itself comes first. */
  media(id: string, { documentIndex = 0, pageId }: { documentIndex?: number; pageId?: string } = {}): Blob {
    const document = this.documents[documentIndex]
    if (!document) throw new Error('Unknown OFD document.')
    const archive = this.currentArchive()
    const page = pageId === undefined ? undefined : document.pages.find((entry) => entry.id === pageId)
    let found: Blob | undefined
    // The last match wins, so the page comes after the document. A `pageId` that isn't found is no
    // error; the search then covers the document's resources alone.
    for (const part of [document.path, ...(page ? [page.path] : [])]) {
      if (!archive.has(part)) continue
      const root = archive.xml(part)
      const references = ['PublicRes', 'DocumentRes', 'PageRes'].flatMap((name) => descendants(root, name))
      for (const reference of references) {
        const resource = resolveArchivePath(part, reference.textContent?.trim() ?? '')
        // A resource file without this ID must not wipe out a match from an earlier one, hence `??
        // found`.
        if (archive.has(resource)) found = this.mediaIn(archive, resource, id) ?? found
      }
    }
    if (!found) throw new OfdFailure('UnknownMedia', `Unknown OFD media resource ${id}.`)
    return found
  }

  private mediaIn(archive: OfdArchive, resource: string, id: string): Blob | undefined {
    const root = archive.xml(resource)
    // Of several entries with the same ID the last one counts, and entries without a MediaFile are
    // passed over.
    const media = descendants(root, 'MultiMedia').findLast(
      (entry) => readOfdAttribute(entry, 'ID') === id && firstText(entry, 'MediaFile'),
    )
    if (!media) return undefined
    const file = firstText(media, 'MediaFile')
    // The Format attribute goes before the file's ending: "MP3" on a file "a.bin" gives
    // audio/mpeg.
    const format = readOfdAttribute(media, 'Format').toLowerCase() || endingOf(file)
    const bytes = this.read(resourceFile(resource, readOfdAttribute(root, 'BaseLoc'), file))
    return new Blob([bytes], { type: mediaTypes[format] ?? binary })
  }

  attachment(id: string, documentIndex = 0): Blob {
    // An unknown document index ends in the same `UnknownAttachment` failure as an unknown ID.
    const attachment = this.documents[documentIndex]?.attachments.find((entry) => entry.id === id)
    if (!attachment) throw new OfdFailure('UnknownAttachment', `Unknown OFD attachment ${id}.`)
    // The endings are used only if the description has no media type, first that of the display
    // name, then that of the path.
    const { mediaType = endingOf(attachment.name) || endingOf(attachment.path), path } = attachment
    return new Blob([this.read(path)], { type: attachmentTypes[mediaType] ?? binary })
  }

  close(): void {
    this.archive.close()
  }
}

export async function openOfdPackageEditor(source: OfdSource, options: OfdOpenOptions = {}): Promise<OfdPackageEditor> {
  const archive = await OfdArchive.open(source, options)
  try {
    throwIfEditorTaskAborted(options.signal)
    return new OfdPackageEditor(archive)
  } catch (error) {
    // Until the editor is returned nobody else can close the archive, so an abort or a failed
    // `beginEdit` must do it here.
    archive.close()
    throw error
  }
}
