/*
 * Reads, replaces and inserts the files embedded in an open document, and swaps the media of its
 * ordinary pictures. Writes go through one path: a guard is taken, the target or position is
 * found, bytes are read or imported, the guard runs again, the asset enters the media library, and
 * a command is executed. The commands carry only asset ids, so an asset has to be in the library
 * before its command runs. Reading takes the bytes from the library where the object has an asset
 * id, and from a part of the package otherwise.
 */
import type { OpenXmlPackage } from '@/ooxml'
import {
  type DocxCommand,
  type EmbeddedObject,
  findInlineNode,
  forEachDocumentPicture,
  throwIfAborted,
  type WordDocument,
  WordEditorError,
  type WordPosition,
} from '@/word/model'
import type { TransactionOptions, WordTransaction } from '../model'
import type { EditingState } from '../state'
import {
  EMBEDDED_OBJECT_KINDS,
  embeddedObjectFileName,
  embeddedObjectMimeType,
  type EmbeddedPackageKind,
  embeddedPackageKind,
  isEditablePackageKind,
  isOoxmlPackage,
  wrapAsPackageObject,
} from './embedded-package'
import type { WordMediaAsset } from './media-asset'
import { type MediaLibrary, MOST_MEDIA_BYTES } from './media-library'
import { objectIconKind, objectIconPng } from './object-icon'
import { partPictureOf, type PictureReference } from './picture-sources'

type Contents = Blob | Uint8Array | ArrayBuffer

export interface EmbeddedObjectContent {
  readonly nodeId: string
  /** A copy: it belongs to the caller. */
  readonly data: Uint8Array<ArrayBuffer>
  readonly fileName: string
  readonly progId?: string
  readonly partPath?: string
  readonly packageType?: EmbeddedPackageKind
  /** Whether this suite can open it. */
  readonly editable: boolean
}

export interface InsertObjectOptions {
  /** The selection's focus when absent. */
  readonly at?: WordPosition
  readonly fileName?: string
  /** The picture that the document shows; an icon when absent. */
  readonly preview?: Blob
  readonly displayAsIcon?: boolean
  readonly widthPx?: number
  readonly heightPx?: number
  readonly signal?: AbortSignal
}

/** How an embedded file looks in the document. */
export interface ObjectPreview {
  readonly blob: Blob
  readonly widthPx: number
  readonly heightPx: number
}

export interface ObjectPorts {
  /**
   * May be undefined: read() then fails for objects without an asset id, and picturesSharing()
   * finds no picture but the given one.
   */
  package(): OpenXmlPackage | undefined
  execute(command: DocxCommand, options?: TransactionOptions): WordTransaction
  /** Refuses while other participants couldn't get the bytes. */
  assertSharesMedia(operation: string): void
}

/**
 * The longest side, in pixels, of a picture that is inserted without a requested size.
 */
const BOX = 480
/**
 * The side, in pixels, assumed for a picture whose own size is missing or zero.
 */
const ICON_SIZE = 64

/**
 * Each branch copies, so the caller may go on changing its buffer. A view over an ArrayBuffer
 * would share its memory, hence the slice before it is wrapped.
 */
async function bytesOf(contents: Contents): Promise<Uint8Array<ArrayBuffer>> {
  if (contents instanceof Blob) return new Uint8Array(await contents.arrayBuffer())
  return contents instanceof Uint8Array ? new Uint8Array(contents) : new Uint8Array(contents.slice(0))
}

/** Files inside a document: objects of other programs, and the pictures that several places share. */
export class DocumentObjects {
  constructor(
    private readonly state: EditingState,
    private readonly library: MediaLibrary,
    private readonly ports: ObjectPorts,
  ) {}

  /** Refuses now, and again each time it is called: much can happen while bytes are read. */
  private writeGuard(operation: string): () => void {
    // Remembers the document that is open now. A check after an await then throws Aborted if that
    // document was closed or replaced in the meantime.
    const assertCurrent = this.library.guard()
    const check = () => {
      assertCurrent()
      if (this.state.mode === 'readonly') throw new WordEditorError('ReadOnly', 'The document is read-only.')
      this.ports.assertSharesMedia(operation)
    }
    // The first run makes a forbidden write fail before any bytes are read.
    check()
    return check
  }

  /**
   * Throws for an unknown id, for a picture without an object behind it and for a linked object,
   * so read() and update() go on only with objects that are embedded.
   */
  private objectOf(nodeId: string): EmbeddedObject {
    const node = findInlineNode(this.state.document, nodeId)?.node
    const object = node?.type === 'inlinePicture' ? node.embeddedObject : undefined
    if (!object) throw new WordEditorError('InvalidArgument', `Embedded object not found: ${nodeId}`)
    if (object.targetMode === 'External') {
      throw new WordEditorError('NotSupported', 'Linked OLE objects cannot be edited.')
    }
    return object
  }

  read(nodeId: string): EmbeddedObjectContent {
    const { assetId, partPath, fileName, progId, packageType } = this.objectOf(nodeId)
    // The library gives undefined while it knows only the content address of an asset; that ends
    // in AssetUnavailable, and the part isn't tried instead.
    const data = assetId === undefined ? this.readPart(partPath) : this.library.get(assetId)?.data
    if (!data) throw new WordEditorError('AssetUnavailable', `The embedded package is not loaded yet: ${assetId}`)
    // The stored type wins, then the ending of the part's path, then the program. A part
    // "oleObject1.bin" with progId "Excel.Sheet.8" counts as xlsx, which is why "editable" also
    // looks at the bytes themselves.
    const kind = (packageType as EmbeddedPackageKind | undefined) ?? embeddedPackageKind(partPath, progId)
    return {
      nodeId,
      data: data.slice(),
      fileName: fileName ?? embeddedObjectFileName(kind),
      ...(progId !== undefined && { progId }),
      ...(partPath !== undefined && { partPath }),
      ...(kind && { packageType: kind }),
      editable: isEditablePackageKind(kind) && isOoxmlPackage(data),
    }
  }

  /**
   * A copy of the part's bytes. A path or package that is absent is reported as a malformed
   * document, just as a path that leads to no entry.
   */
  private readPart(path: string | undefined): Uint8Array<ArrayBuffer> {
    const file = this.ports.package()
    if (path === undefined || !file) {
      throw new WordEditorError('MalformedDocument', 'Embedded package unavailable.')
    }
    const entry = file.get(path)
    if (!entry) throw new WordEditorError('MalformedDocument', `Missing embedded package: ${path}`)
    return new Uint8Array(entry.bytes())
  }

  /** Puts another version of the file into an object, with the picture that shows it from then on. */
  async update(
    nodeId: string,
    contents: Contents,
    options?: TransactionOptions,
    preview?: ObjectPreview,
  ): Promise<WordTransaction> {
    const check = this.writeGuard('updateEmbeddedObject')
    const { assetId, partPath, fileName, progId, packageType } = this.objectOf(nodeId)
    const kind = (packageType as EmbeddedPackageKind | undefined) ?? embeddedPackageKind(partPath, progId)
    // Without a known kind there is no MIME type or name to give the new file, and without a path
    // or an asset id the object has no file to replace.
    if (!kind || (partPath === undefined && assetId === undefined)) {
      throw new WordEditorError('NotSupported', 'Unsupported embedded package.')
    }
    const data = await bytesOf(contents)
    if (data.length > MOST_MEDIA_BYTES) {
      throw new WordEditorError('LimitExceeded', 'Embedded package exceeds 50 MB.')
    }
    // The signature is required of the four OOXML kinds. The bytes of a "package" object are
    // stored as given; wrapping is done on insertion only.
    if (kind !== 'package' && !isOoxmlPackage(data)) {
      throw new WordEditorError('InvalidArgument', 'Embedded package is not OOXML.')
    }
    // The node was looked up before the bytes were awaited, so its id may belong to a document
    // that is gone by now.
    check()
    const name = fileName ?? embeddedObjectFileName(kind)
    // The picture is registered before the package is added: if its import fails, no unused
    // package stays in the library.
    const shown = preview && (await this.library.register(preview.blob, { mimeType: preview.blob.type }))
    check()
    // The path decides first, so a part that ends in ".xlsm" keeps its macro-enabled type though
    // its kind is xlsx.
    const asset = this.addPackage(data, embeddedObjectMimeType(kind, partPath ?? name), name)
    const picture = shown && { assetId: shown.id, widthPx: preview.widthPx, heightPx: preview.heightPx }
    return this.ports.execute(
      { type: 'embeddedObject.update', nodeId, assetId: asset.id, ...(picture && { picture }) },
      options,
    )
  }

  /**
   * Bypasses register(), which would run the bytes through the picture import. Being synchronous,
   * it lets nothing come between the last check and the command.
   */
  private addPackage(data: Uint8Array<ArrayBuffer>, mimeType: string, fileName: string): WordMediaAsset {
    const asset = { id: this.library.newId(), data, mimeType, fileName }
    this.library.add(asset)
    return asset
  }

  /** Puts any file into the document, shown by a picture or an icon. */
  async insert(
    file: Blob,
    { fileName, at, preview, widthPx, heightPx, displayAsIcon, signal }: InsertObjectOptions = {},
    options?: TransactionOptions,
  ): Promise<WordTransaction> {
    const check = this.writeGuard('insertEmbeddedObject')
    // Taken before the first await, so a selection that moves while the file is read doesn't
    // change where the object goes.
    const position = at ?? this.state.selection?.focus
    if (!position) throw new WordEditorError('InvalidArgument', 'An embedded object needs a position.')
    const given = fileName ?? (file instanceof File ? file.name : undefined) ?? ''
    // Keeps what follows the last slash of either kind: "C:\docs\Plan.pdf" becomes "Plan.pdf",
    // while "docs/" leaves nothing and becomes "Object".
    const name = given.trim().replace(/^.*[/\\]/, '') || 'Object'
    const content = packageOf(await bytesOf(file), name)
    // Reading the bytes doesn't heed the signal, so a cancellation during it takes effect here.
    throwIfAborted(signal, 'Embedded object loading')
    check()
    const icon = objectIconKind(content.kind, name)
    const shown = preview ?? new Blob([objectIconPng(icon)], { type: 'image/png' })
    // A preview that is a plain Blob has no name, and then none is passed on.
    const shownName = preview ? (preview instanceof File ? preview.name : undefined) : `${icon}-icon.png`
    const picture = await this.library.register(shown, {
      ...(shownName !== undefined && { fileName: shownName }),
      ...(shown.type && { mimeType: shown.type }),
      ...(signal && { signal }),
    })
    check()
    const object = this.addPackage(content.data, content.mimeType, name)
    // The outer assetId is the picture on the page, the inner one the file behind it. Unless the
    // caller says otherwise, the object counts as an icon exactly when no preview was given.
    return this.ports.execute(
      {
        type: 'embeddedObject.insert',
        at: position,
        assetId: picture.id,
        ...objectSize(picture, { widthPx, heightPx }),
        object: {
          assetId: object.id,
          progId: EMBEDDED_OBJECT_KINDS[content.kind].progId,
          packageType: content.kind,
          fileName: name,
          displayAsIcon: displayAsIcon ?? !preview,
        },
      },
      options,
    )
  }

  /** Shows another picture in the same frame. */
  async replacePicture(pictureId: string, picture: Blob, options?: TransactionOptions): Promise<WordTransaction> {
    const check = this.writeGuard('replacePictureMedia')
    const node = findInlineNode(this.state.document, pictureId)?.node
    if (node?.type !== 'inlinePicture') throw new WordEditorError('NotFound', `Picture not found: ${pictureId}`)
    // The picture of an embedded object is refused as well; update() changes it together with the
    // file.
    if (node.relationshipId === undefined || node.embeddedObject) {
      const message = 'This picture carries no relationship id, so its media cannot be replaced in place.'
      throw new WordEditorError('NotSupported', message)
    }
    // A Blob of unknown type has an empty type, which is left out instead of being passed as a
    // MIME type.
    const asset = await this.library.register(picture, picture.type ? { mimeType: picture.type } : {})
    check()
    return this.ports.execute({ type: 'picture.replaceMedia', pictureId, assetId: asset.id }, options)
  }

  /** The pictures that show the same file of the package, the given one among them. */
  picturesSharing(pictureId: string): readonly PictureReference[] {
    const { document } = this.state
    const file = this.ports.package()
    const found: { readonly id: string; readonly picture: PictureReference; readonly part?: string }[] = []
    forEachDocumentPicture(document as WordDocument, (picture, partPath) => {
      // Relationship ids count only within their own part, so the path of the part that holds the
      // picture goes along.
      const part = file && partPictureOf(file, picture, partPath)
      found.push({ id: picture.id, picture, ...(part !== undefined && { part }) })
    })
    const own = found.find(({ id }) => id === pictureId)
    // If A and B show one part and C has none, asking for A gives A and B, and asking for C gives
    // C alone: two missing parts don't count as the same file. An unknown id gives an empty list.
    return own
      ? found
          .filter((one) => one === own || (own.part !== undefined && one.part === own.part))
          .map(({ picture }) => picture)
      : []
  }
}

function packageOf(data: Uint8Array<ArrayBuffer>, fileName: string) {
  const assertSize = ({ length }: Uint8Array) => {
    if (length > MOST_MEDIA_BYTES) throw new WordEditorError('LimitExceeded', 'Embedded files are limited to 50 MB.')
  }
  assertSize(data)
  // Without a progId this can only be one of the OOXML kinds or undefined. A "Report.docx" with
  // other contents is therefore refused, while a "scan.pdf" is wrapped.
  const kind = embeddedPackageKind(fileName)
  if (kind) {
    if (!isOoxmlPackage(data)) {
      throw new WordEditorError('InvalidArgument', `${fileName} is not an OOXML package.`, { reason: 'foreign' })
    }
    return { kind, data, mimeType: embeddedObjectMimeType(kind, fileName) }
  }
  const wrapped = wrapAsPackageObject(data, fileName)
  // Checked a second time because wrapping adds bytes: a file just under the limit can end up
  // above it.
  assertSize(wrapped)
  return { kind: 'package' as const, data: wrapped, mimeType: EMBEDDED_OBJECT_KINDS.package.mimeType }
}

/** As asked for; one side follows from the other by proportion. Otherwise the picture's own size, made to fit. */
function objectSize(
  { intrinsicWidthPx: width = 0, intrinsicHeightPx: height = 0 }: WordMediaAsset,
  { widthPx, heightPx }: { readonly widthPx?: number | undefined; readonly heightPx?: number | undefined },
): { readonly widthPx: number; readonly heightPx: number } {
  const own = width > 0 && height > 0 ? { width, height } : { width: ICON_SIZE, height: ICON_SIZE }
  // Keeps the shorter side of a very narrow picture from becoming 0.
  const round = (length: number) => Math.max(1, Math.round(length))
  // For a picture of 800 by 400, a width of 200 gives a height of 200 * 400 / 800 = 100. If both
  // sides are given, they are taken as they are, even out of proportion.
  if (widthPx !== undefined) return { widthPx, heightPx: heightPx ?? round((widthPx * own.height) / own.width) }
  if (heightPx !== undefined) return { widthPx: round((heightPx * own.width) / own.height), heightPx }
  // The 1 keeps small pictures from growing. For 960 by 240 the factor is min(1, 0.5, 2) = 0.5,
  // which gives 480 by 120.
  const factor = Math.min(1, BOX / own.width, BOX / own.height)
  return { widthPx: round(own.width * factor), heightPx: round(own.height * factor) }
}
