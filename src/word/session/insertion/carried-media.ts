import {
  type EmbeddedObject,
  type InlineNode,
  mapInlineNodes,
  type WordDocument,
  type WordDrawingElement,
} from '@/word/model'
import type { CompactWordSession } from '../kernel/compact-session'
import { embeddedObjectMimeType, embeddedPackageKind, isOoxmlPackage } from '../media/embedded-package'
import { sniffImageSize } from '../media/image-size'
import type { WordMediaAsset } from '../media/media-asset'
import { imageMimeType } from '../media/picture-sources'

interface Pictured {
  readonly relationshipId?: string
  readonly partPath?: string
  readonly assetId?: string
}

/** The nodes of a diagram, whose pictures belong to its own part. */
interface DiagramFacts {
  readonly partPath?: string
  readonly data?: { readonly nodes?: readonly { readonly pictureRelationshipId?: string }[] }
}

/** Takes a document's pictures and embedded files out of its package, so that it can stand in another one. */
export class CarriedMedia {
  private readonly assets = new Map<string, WordMediaAsset>()
  private readonly warnings: string[] = []
  /** Targets of relationships by the part that has them; that of the document itself is "". */
  private readonly parts = new Map<string, ReadonlyMap<string, string | undefined>>()

  constructor(
    private readonly session: CompactWordSession,
    private readonly newId: () => string,
  ) {}

  private targetOf(relationshipId: string, partPath?: string): string | undefined {
    const key = partPath ?? ''
    let targets = this.parts.get(key)
    if (!targets) {
      const request = { op: 'packageRelationships' as const, ...(partPath !== undefined && { partPath }) }
      const relationships = this.session.request<'packageRelationships'>(request)
      targets = new Map(relationships.map(({ id, resolvedPath }) => [id, resolvedPath]))
      this.parts.set(key, targets)
    }
    return targets.get(relationshipId)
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
    const { advancedObject } = node
    const diagram = advancedObject?.kind === 'smartArt' ? (advancedObject as DiagramFacts) : undefined
    if (!advancedObject || !diagram?.data?.nodes?.some((one) => one.pictureRelationshipId)) return { ...node, elements }
    const nodes = diagram.data.nodes.map((one) => {
      const { pictureRelationshipId: relationshipId, ...rest } = one
      const { partPath } = diagram
      const carried =
        relationshipId && this.picture<Pictured>({ relationshipId, ...(partPath !== undefined && { partPath }) })
      return carried ? { ...rest, ...(carried.assetId !== undefined && { pictureSource: carried.assetId }) } : one
    })
    return { ...node, elements, advancedObject: { ...advancedObject, data: { ...diagram.data, nodes } } }
  }

  private picture<Picture extends Pictured>(picture: Picture): Picture {
    const { relationshipId, partPath, ...rest } = picture
    if (relationshipId === undefined) return picture
    const asset = this.asset(this.targetOf(relationshipId, partPath), relationshipId, 'picture', (data, path) => {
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
    const asset = this.asset(this.targetOf(relationshipId), relationshipId, 'embedded object', (data, path) => {
      const named = object.packageType ?? embeddedPackageKind(path, object.progId) ?? 'package'
      const kind = isOoxmlPackage(data) ? (named as NonNullable<ReturnType<typeof embeddedPackageKind>>) : 'package'
      return { mimeType: embeddedObjectMimeType(kind, path) }
    })
    return asset ? { ...rest, assetId: asset.id, fileName: object.fileName ?? asset.fileName! } : rest
  }

  /** One for each part, however many nodes show it. */
  private asset(
    path: string | undefined,
    relationshipId: string,
    what: string,
    describe: (data: Uint8Array, path: string) => Omit<WordMediaAsset, 'id' | 'data'>,
  ): WordMediaAsset | undefined {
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
