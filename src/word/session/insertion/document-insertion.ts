import {
  type DocxCommand,
  type EmbeddedObject,
  type InlineNode,
  mapInlineNodes,
  throwIfAborted,
  type WordDocument,
  type WordDrawingElement,
  WordEditorError,
  type WordPosition,
} from '@/word/model'
import type { CompactWordSession } from '../kernel/compact-session'
import { embeddedObjectMimeType, embeddedPackageKind, isOoxmlPackage } from '../media/embedded-package'
import { sniffImageSize } from '../media/image-size'
import type { WordMediaAsset } from '../media/media-asset'
import type { MediaLibrary } from '../media/media-library'
import { imageMimeType } from '../media/picture-sources'
import type { TransactionOptions, WordTransaction } from '../model'
import type { EditingState } from '../state'
import { type AuxiliaryOptions, type AuxiliarySource, withAuxiliarySession } from './auxiliary-document'

export interface InsertDocumentOptions extends AuxiliaryOptions {
  /** The selection's focus when absent. */
  readonly at?: WordPosition
  /** A control to put round what is inserted. */
  readonly contentControl?: DocxCommand<'document.insert'>['contentControl']
  readonly transaction?: TransactionOptions
}

export type ExecuteCommand = (command: DocxCommand, options?: TransactionOptions) => WordTransaction

/** Puts another document into this one, as one transaction. The base revision is that of the call. */
export async function insertDocument(
  state: EditingState,
  library: MediaLibrary,
  execute: ExecuteCommand,
  source: AuxiliarySource,
  options: InsertDocumentOptions = {},
): Promise<WordTransaction> {
  const { signal, transaction, contentControl } = options
  const at = options.at ?? state.selection?.focus
  if (!at) {
    const message = 'Insert a document at an explicit position or set a selection first.'
    throw new WordEditorError('InvalidArgument', message)
  }
  const baseRevision = transaction?.baseRevision ?? state.document.revision
  const assertCurrent = library.guard()
  const { document, assets } = await withAuxiliarySession(source, options, (session) =>
    new CarriedMedia(session, () => library.newId()).carry(session.document),
  )
  throwIfAborted(signal, 'DOCX insertion')
  assertCurrent()
  const forget = library.addAll(assets)
  try {
    const command = { type: 'document.insert', at, document, ...(contentControl && { contentControl }) } as const
    const result = execute(command, { ...transaction, baseRevision })
    if (result.dryRun) forget()
    return result
  } catch (error) {
    forget()
    throw error
  }
}

type Pictured = { readonly relationshipId?: string; readonly assetId?: string }

/** Takes a document's pictures and embedded files out of its package, so that it can stand in another one. */
class CarriedMedia {
  private readonly assets = new Map<string, WordMediaAsset>()
  private readonly warnings: string[] = []
  private readonly parts: ReadonlyMap<string, string | undefined>

  constructor(
    private readonly session: CompactWordSession,
    private readonly newId: () => string,
  ) {
    const relationships = session.request<'packageRelationships'>({ op: 'packageRelationships' })
    this.parts = new Map(relationships.map(({ id, resolvedPath }) => [id, resolvedPath]))
  }

  carry(document: WordDocument): { readonly document: WordDocument; readonly assets: readonly WordMediaAsset[] } {
    const blocks = mapInlineNodes(document.blocks, (node) => this.node(node))
    const { metadata } = document
    const importWarnings = [...(metadata.importWarnings ?? []), ...this.warnings]
    const carried = this.warnings.length > 0 ? { ...metadata, importWarnings } : metadata
    return { document: { ...document, blocks, metadata: carried }, assets: [...this.assets.values()] }
  }

  private node(node: InlineNode): InlineNode {
    if (node.type === 'inlinePicture') {
      const picture = this.picture(node)
      return node.embeddedObject ? { ...picture, embeddedObject: this.object(node.embeddedObject) } : picture
    }
    if (node.type !== 'inlineDrawing') return node
    const elements = node.elements.map((element): WordDrawingElement =>
      element.kind === 'image' ? this.picture(element) : element,
    )
    return { ...node, elements }
  }

  private picture<Picture extends Pictured>(picture: Picture): Picture {
    const { relationshipId, ...rest } = picture
    if (relationshipId === undefined) return picture
    const asset = this.asset(relationshipId, 'picture', (data, path) => {
      const size = sniffImageSize(data)
      return {
        mimeType: imageMimeType(path) ?? size?.mimeType ?? 'application/octet-stream',
        ...(size && { intrinsicWidthPx: size.width, intrinsicHeightPx: size.height }),
      }
    })
    return { ...rest, ...(asset && { assetId: asset.id }) } as unknown as Picture
  }

  private object(object: EmbeddedObject): EmbeddedObject {
    const { relationshipId, partPath: _, linkTarget: __, ...rest } = object
    if (relationshipId === undefined || object.targetMode === 'External') return object
    const asset = this.asset(relationshipId, 'embedded object', (data, path) => {
      const named = object.packageType ?? embeddedPackageKind(path, object.progId) ?? 'package'
      const kind = isOoxmlPackage(data) ? (named as NonNullable<ReturnType<typeof embeddedPackageKind>>) : 'package'
      return { mimeType: embeddedObjectMimeType(kind, path) }
    })
    return asset ? { ...rest, assetId: asset.id, fileName: object.fileName ?? asset.fileName! } : rest
  }

  /** One for each part, however many nodes show it. */
  private asset(
    relationshipId: string,
    what: string,
    describe: (data: Uint8Array, path: string) => Omit<WordMediaAsset, 'id' | 'data'>,
  ): WordMediaAsset | undefined {
    const path = this.parts.get(relationshipId)
    const known = path === undefined ? undefined : this.assets.get(path)
    if (known) return known
    try {
      if (path === undefined) throw new Error('its part was not found')
      const data = this.session.readPackagePart(path).slice()
      const asset = { id: this.newId(), data, fileName: path.replace(/^.*\//, ''), ...describe(data, path) }
      this.assets.set(path, asset)
      return asset
    } catch (error) {
      this.warnings.push(`Could not import ${what} ${relationshipId}: ${(error as Error).message}`)
      return undefined
    }
  }
}
