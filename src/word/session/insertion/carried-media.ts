/*
 * Replaces the relationship ids by which a document names its pictures and embedded files with ids
 * of media assets, because a relationship id means something only within its own part and package.
 * Linked pictures are downloaded first; then a walk over body, notes, headers and footers looks
 * ids up in the relationships of the part that has them and takes out what they point to. What
 * cannot be brought along costs a warning, not the whole import. Assets and warnings gather in the
 * instance, which belongs to one session.
 */
import { mayLoadPicture } from '@/core/host'
import {
  type EmbeddedObject,
  type HeaderFooter,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  type InlineNode,
  mapInlineNodes,
  mapNoteObjects,
  type RichTextObject,
  walkInlineNodes,
  type WordDocument,
  type WordDrawingElement,
  type WordSection,
} from '@/word/model'
import type { CompactWordSession } from '../kernel/compact-session'
import { embeddedObjectMimeType, embeddedPackageKind, isOoxmlPackage } from '../media/embedded-package'
import { sniffImageSize } from '../media/image-size'
import type { WordMediaAsset } from '../media/media-asset'
import { imageMimeType } from '../media/picture-sources'

interface Pictured {
  /**
   * Counts only together with `partPath`: two parts may use the same id for different targets.
   */
  readonly relationshipId?: string
  readonly partPath?: string
  readonly assetId?: string
}

/** The nodes of a diagram, whose pictures belong to its own part. */
interface DiagramFacts {
  readonly partPath?: string
  readonly data?: { readonly nodes?: readonly { readonly pictureRelationshipId?: string }[] }
}

async function fetchPicture(address: string, signal?: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
  // Relative addresses and other schemes are refused, as is whatever the host's rule turns down.
  // The throw becomes a rejection, which `fetchLinked` keeps as the reason.
  if (!/^https?:/i.test(address) || !mayLoadPicture(address)) {
    throw new Error('The external image relationship did not resolve to a safe URL.')
  }
  const response = await fetch(address, signal ? { signal } : {})
  if (!response.ok) throw new Error(`Image download failed with HTTP ${response.status}.`)
  return new Uint8Array(await response.arrayBuffer())
}

/** Takes a document's pictures and embedded files out of its package, so that it can stand in another one. */
export class CarriedMedia {
  /**
   * By package path, or by address for a linked picture.
   */
  private readonly assets = new Map<string, WordMediaAsset>()
  private readonly warnings: string[] = []
  /** Targets of relationships by the part that has them; that of the document itself is "". */
  private readonly parts = new Map<string, ReadonlyMap<string, string | undefined>>()

  /** By address what came from there, or why nothing did. */
  private readonly linked = new Map<string, Uint8Array<ArrayBuffer> | Error>()

  constructor(
    private readonly session: CompactWordSession,
    private readonly newId: () => string,
  ) {}

  private relationshipsOf(partPath?: string) {
    const request = { op: 'packageRelationships' as const, ...(partPath !== undefined && { partPath }) }
    return this.session.request<'packageRelationships'>(request)
  }

  /**
   * Reads the relationships of a part once and remembers them, so `fetchLinked` must be done
   * before the first lookup: a target remembered earlier would not lead to the download.
   */
  private targetOf(relationshipId: string, partPath?: string): string | undefined {
    const key = partPath ?? ''
    let targets = this.parts.get(key)
    if (!targets) {
      // A linked address stands for its own path even when the download failed, so that `asset`
      // can report why.
      targets = new Map(
        this.relationshipsOf(partPath).map(({ id, target, resolvedPath }) => [
          id,
          this.linked.has(target) ? target : resolvedPath,
        ]),
      )
      this.parts.set(key, targets)
    }
    return targets.get(relationshipId)
  }

  /** Fetches the pictures that the document only links to, from where the host lets documents load them. */
  async fetchLinked({ blocks }: WordDocument, signal?: AbortSignal): Promise<void> {
    const shown = new Set<string | undefined>()
    walkInlineNodes(blocks, (node) => {
      if (node.type === 'inlinePicture') shown.add(node.relationshipId)
      else if (node.type === 'inlineDrawing') for (const { relationshipId } of node.elements) shown.add(relationshipId)
    })
    // Drawing elements without a picture have put undefined in, which would keep the set from
    // being empty.
    shown.delete(undefined)
    if (shown.size === 0) return
    for (const { id, target, targetMode } of this.relationshipsOf()) {
      // Two ids with the same address cost one download.
      if (targetMode !== 'External' || !shown.has(id) || this.linked.has(target)) continue
      // A failure is stored instead of thrown, an abort too, so the caller has to test the signal
      // itself before it uses the result.
      this.linked.set(target, await fetchPicture(target, signal).catch((error: Error) => error))
    }
  }

  carry(document: WordDocument): { readonly document: WordDocument; readonly assets: readonly WordMediaAsset[] } {
    const blocks = mapInlineNodes(document.blocks, (node) => this.node(node)).map((block) =>
      block.type === 'sectionBreak' ? { ...block, section: this.sections([block.section])[0]! } : block,
    )
    // A note's object carries the path of its own part, whose relationships apply rather than the
    // document's.
    const inNote = (node: RichTextObject['node']) => this.node(node, node.partPath) as typeof node
    const notes = {
      footnotes: mapNoteObjects(document.footnotes, inNote),
      endnotes: mapNoteObjects(document.endnotes, inNote),
    }
    const { metadata } = document
    // Complete only now, because the mapping above is what adds the warnings and the assets.
    const importWarnings = [...(metadata.importWarnings ?? []), ...this.warnings]
    const carried = this.warnings.length > 0 ? { ...metadata, importWarnings } : metadata
    return { document: { ...document, ...notes, blocks, metadata: carried }, assets: [...this.assets.values()] }
  }

  /** Sections whose headers and footers can stand in another document, too. */
  sections(all: readonly WordSection[]): readonly WordSection[] {
    const lines = (content: readonly HeaderFooterMarkup[]) =>
      content.map((line): HeaderFooterMarkup => {
        const { runs, markup, partPath, table } = line
        const carried = (run: HeaderFooterRun): HeaderFooterRun =>
          run.type === 'object' ? { ...run, node: this.node(run.node, partPath) as typeof run.node } : run
        // A table in a header gets the same walk as the body, but its ids are looked up in the
        // part of that line.
        const [inTable] = table ? mapInlineNodes([table], (node) => this.node(node, partPath)) : []
        return {
          ...line,
          runs: runs.map(carried),
          ...(markup && { markup: markup.map(carried) }),
          ...(inTable && { table: inTable as typeof table }),
        }
      })
    const side = (record: HeaderFooter): HeaderFooter => {
      const { content, firstPageContent, evenPageContent } = record
      return {
        ...record,
        ...(content && { content: lines(content) }),
        ...(firstPageContent && { firstPageContent: lines(firstPageContent) }),
        ...(evenPageContent && { evenPageContent: lines(evenPageContent) }),
      }
    }
    return all.map((section) => ({
      ...section,
      ...(section.header && { header: side(section.header) }),
      ...(section.footer && { footer: side(section.footer) }),
    }))
  }

  /** `partPath` names the part that the node stands in, unless that is the document itself. */
  private node(node: InlineNode, partPath?: string): InlineNode {
    // Spread before the node, so that a `partPath` of the node's own wins.
    const owner = partPath === undefined ? {} : { partPath }
    if (node.type === 'inlinePicture') {
      const picture = this.picture({ ...owner, ...node })
      return node.embeddedObject ? { ...picture, embeddedObject: this.object(node.embeddedObject) } : picture
    }
    if (node.type !== 'inlineDrawing') return node
    const elements = node.elements.map((element): WordDrawingElement =>
      element.kind === 'image' ? this.picture({ ...owner, ...element }) : element,
    )
    const { advancedObject } = node
    const diagram = advancedObject?.kind === 'smartArt' ? (advancedObject as DiagramFacts) : undefined
    // Other drawings, and diagrams without pictures in their nodes, keep their advanced object as
    // it is.
    if (!advancedObject || !diagram?.data?.nodes?.some((one) => one.pictureRelationshipId)) return { ...node, elements }
    const nodes = diagram.data.nodes.map((one) => {
      const { pictureRelationshipId: relationshipId, ...rest } = one
      const { partPath } = diagram
      const carried =
        relationshipId && this.picture<Pictured>({ relationshipId, ...(partPath !== undefined && { partPath }) })
      // When the picture could not be read, its relationship id goes all the same and the node
      // stands without a `pictureSource`.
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
    // The old relationship id and part path go even when there is no asset, as they could point at
    // something else in another package.
    return { ...rest, ...(asset && { assetId: asset.id }) } as unknown as Picture
  }

  private object(object: EmbeddedObject): EmbeddedObject {
    const { relationshipId, partPath: _, linkTarget: __, ...rest } = object
    // A linked object has no part to take out, so it keeps its relationship id and link target.
    if (relationshipId === undefined || object.targetMode === 'External') return object
    const asset = this.asset(this.targetOf(relationshipId), relationshipId, 'embedded object', (data, path) => {
      const named = object.packageType ?? embeddedPackageKind(path, object.progId) ?? 'package'
      // The declared or guessed type counts only when the bytes are an OOXML package; anything
      // else becomes a plain 'package'.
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
    // Only successes are remembered: a part that three pictures show gives one asset, while an
    // unreadable one shown three times gives three warnings.
    const known = path === undefined ? undefined : this.assets.get(path)
    if (known) return known
    try {
      if (path === undefined) throw new Error('its part was not found')
      // `slice` copies just the part, since the session answers with a view into a larger buffer
      // that has a header in front.
      const data = this.linked.get(path) ?? this.session.readPackagePart(path).slice()
      if (data instanceof Error) throw data
      // The query goes first, as it may contain slashes itself: `media/a.png?from=x/y` gives
      // `a.png`.
      const fileName = path.replace(/[?#].*$/, '').replace(/^.*\//, '')
      const asset = { id: this.newId(), data, fileName, ...describe(data, fileName) }
      this.assets.set(path, asset)
      return asset
    } catch (error) {
      this.warnings.push(`Could not import ${what} ${relationshipId}: ${(error as Error).message}`)
      return undefined
    }
  }
}
