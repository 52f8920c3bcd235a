/*
 * Turns records that refer to parts of their own package into records that stand by themselves.
 * portableRecords makes a Carrier, whose carry rebuilds the whole value from the inside out and
 * lets carryMedia replace the fields that depend on the package, chosen by the record's type.
 * Media end up as data URLs through add, which also counts their bytes. A refusal doesn't stop the
 * walk: the first one is kept as the problem and the records are returned all the same, so the
 * problem has to be looked at before they are used.
 */
import { parseAssetDataUrl } from '@/core/kernels'
import { toDataUrl } from '@/ooxml'
import {
  isInheritedProjection,
  type PptxChartElement,
  type PptxDiagramElement,
  type PptxElement,
  type PptxMediaElement,
  type PptxTransition,
} from '../../model'
import type { PptxKernelSession } from '../../session'

/** More doesn't travel to other presentations. */
const MOST_BYTES = 32 * 2 ** 20

type Code = 'unsupported-media-type' | 'missing-media-part' | 'media-too-large' | 'asset-unavailable'

interface Facts {
  /** Of the part, or what else is known of the place. */
  readonly path: string
  readonly contentType?: string
  /** What people call the element. */
  readonly name?: string
  /** In bytes. */
  readonly size?: number
  /**
   * Comes with size, and only when the limit was passed; size is then the running total and not
   * that of one part.
   */
  readonly limit?: number
}

const MESSAGES: Readonly<Record<Code, (path: string, type: string, facts: Facts) => string>> = {
  'unsupported-media-type': (path, type) =>
    `Media ${path} of type ${type || '(unknown)'} cannot be carried into another presentation; supported types: pictures, sounds and films`,
  'missing-media-part': (path) => `Media ${path} is missing from the source presentation`,
  'media-too-large': (path, _, { size = '?', limit = '?' }) =>
    `Media carried into another presentation would take ${size} bytes at ${path}, above the limit of ${limit} bytes`,
  'asset-unavailable': (path) => `Media ${path} is not on this page yet; copy it again once it is shown`,
}

/** Something that can't leave its presentation. */
export class PptxUnsupportedMediaError extends Error {
  /**
   * Without this it would be the inherited 'Error', and nobody could tell the error by its name.
   */
  override readonly name = 'PptxUnsupportedMediaError'
  readonly contentType: string
  readonly path: string
  readonly size: number | undefined
  readonly limit: number | undefined

  constructor(
    readonly code: Code,
    /** What a copy tells of it, as plain data. */
    readonly details: Facts,
  ) {
    // Runs before super, so it may only touch the parameter and not this.details.
    const { path, contentType = '', size, limit } = details
    super(MESSAGES[code](path || '(unnamed)', contentType, details))
    this.contentType = contentType
    this.path = path
    this.size = size
    this.limit = limit
  }
}

/** Slides or elements that another presentation can take over. */
export interface Portable<T> {
  /**
   * Also there when there is a problem; what was refused is then missing or still refers to the
   * source.
   */
  readonly records: T
  /** Why it can't: the first thing that can't come along. */
  readonly problem?: PptxUnsupportedMediaError
  /** Names of embedded objects that only come as pictures. */
  readonly pictured: readonly string[]
}

type Fields = Readonly<Record<string, unknown>>

/**
 * Lets the carry methods remove a field by giving it as undefined. Null, false, 0 and empty
 * strings stay.
 */
const withValues = (record: Fields): Fields =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))

/**
 * Fields that only make sense for an embedded object in its own package. pictureOf clears them, or
 * the picture would keep relations that mean something else elsewhere.
 */
const OBJECT_FIELDS = [
  ...(['relId', 'relType', 'targetMode', 'linkTarget', 'isLink', 'showAsIcon', 'imageWidth', 'imageHeight'] as const),
  ...(['objectPath', 'objectType', 'progId', 'controlPath', 'controlName', 'controlType', 'shapeId'] as const),
  ...(['contentPath', 'contentType', 'iconRelId', 'iconPath', 'iconSourceMode', 'iconRelType', 'sourcePath'] as const),
  'sourceElementId',
]

/**
 * Has no g flag, so test() remembers no position between calls.
 */
const REFERENCE = /\sr:(?:id|embed|link)\s*=/

/**
 * Good for one copy only: the bytes, the problem and the names add up over its whole life.
 */
class Carrier {
  problem: PptxUnsupportedMediaError | undefined
  readonly pictured: string[] = []
  private bytes = 0

  constructor(private readonly session: PptxKernelSession) {}

  private refuse(code: Code, facts: Facts): undefined {
    // Later failures often follow from the first, as when the limit is passed, so they don't
    // replace it.
    this.problem ??= new PptxUnsupportedMediaError(code, facts)
    return undefined
  }

  private add(bytes: Uint8Array, type: string, path: string): string | undefined {
    // An unknown type arrives as an empty string and is refused here too.
    if (!/^(?:image|audio|video)\//.test(type)) {
      return this.refuse('unsupported-media-type', { path, contentType: type })
    }
    // Counts what the whole copy takes, before base64 makes it longer, and is never taken back.
    // With 20 MiB twice the second is refused at 40 MiB, and so is everything after it; exactly 32
    // MiB still passes.
    this.bytes += bytes.length
    if (this.bytes > MOST_BYTES) {
      return this.refuse('media-too-large', { path, contentType: type, size: this.bytes, limit: MOST_BYTES })
    }
    return toDataUrl(Uint8Array.from(bytes), type)
  }

  /** The address that says everything by itself. An outside one stays. */
  private read(request: { readonly path: string } | { readonly sourcePath: string; readonly relId: string }) {
    const place = 'path' in request ? request.path : `${request.sourcePath}#${request.relId}`
    const { info, bytes } = this.session.readResource(request) ?? {}
    // Has to come before the check for bytes, or an outside address without any would count as
    // missing.
    if (info?.targetMode === 'External') return info.url
    if (!info || !bytes) return this.refuse('missing-media-part', { path: place })
    return this.add(Uint8Array.from(bytes), info.contentType ?? '', info.path ?? place)
  }

  carry<T>(value: T): T {
    // Text that is no held asset, or whose asset was refused, stays as it is.
    if (typeof value === 'string') return (this.carryAsset(value) ?? value) as T
    if (Array.isArray(value)) return value.map((one) => this.carry(one) as unknown) as T
    if (typeof value !== 'object' || value === null) return value
    // Members come first, so carryMedia sees a src that is already resolved. The given records
    // aren't changed.
    const next = Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, this.carry(member) as unknown]),
    )
    const changed = this.carryMedia(next)
    return (changed ? withValues({ ...next, ...changed }) : next) as T
  }

  private carryAsset(text: string): string | undefined {
    const asset = text.startsWith('data:') ? parseAssetDataUrl(text) : undefined
    if (!asset) return undefined
    const bytes = this.session.heldAsset(asset.assetId)
    // The reference names bytes that the session doesn't hold now, which is why the message asks
    // to copy again later.
    if (!bytes) return this.refuse('asset-unavailable', { path: asset.assetId, contentType: asset.mediaType })
    return this.add(bytes, asset.mediaType, asset.assetId)
  }

  /** The fields that need another value elsewhere. */
  private carryMedia(record: Fields): Fields | undefined {
    const { type, relId, sourcePath, src, soundRelId } = record
    switch (type) {
      case 'object':
      case 'control':
      case 'contentPart':
        return this.pictureOf(record)
      case 'chart':
        return this.carryChart(record as unknown as PptxChartElement)
      case 'diagram':
        return this.carryDiagram(record as unknown as PptxDiagramElement)
      case 'media':
        return { ...this.carrySource(record), ...this.carryPoster(record as unknown as PptxMediaElement) }
    }
    // Only reached by records of other types; the relation of a sound is what tells a transition.
    if (soundRelId !== undefined) return this.carrySound(record as PptxTransition)
    return typeof relId === 'string' && typeof sourcePath === 'string' && typeof src !== 'string'
      ? this.carrySource(record)
      : undefined
  }

  /** Embedded objects belong to their package; what people see of them is the picture that it has. */
  private pictureOf(record: Fields): Fields | undefined {
    // What shows through from a layout isn't copied.
    if (isInheritedProjection(record as unknown as PptxElement)) return undefined
    const { progId, controlType, contentType, iconRelId: relId, sourcePath, name, type } = record
    // The first that is known: an object without a name but with progId 'Package' is called
    // Package.
    const label = String(name ?? progId ?? controlType ?? contentType ?? type)
    this.pictured.push(label)
    // Asks the session itself and not read, because a missing picture is no problem here: the
    // label takes its place as text. A picture that add refuses still is one.
    const found =
      typeof relId === 'string' && typeof sourcePath === 'string' && this.session.readResource({ sourcePath, relId })
    const { info, bytes } = found || {}
    const src = bytes && this.add(Uint8Array.from(bytes), info?.contentType ?? '', info?.path ?? label)
    const content = src
      ? { type: 'image', src, sourceMode: 'embed' }
      : { type: 'text', paragraphs: [{ runs: [{ text: label }] }] }
    return { ...Object.fromEntries(OBJECT_FIELDS.map((field) => [field, undefined])), ...content }
  }

  private carrySource({ relId, sourcePath, src }: Fields): Fields | undefined {
    if (typeof relId !== 'string' || typeof sourcePath !== 'string' || typeof src === 'string') return undefined
    const carried = this.read({ sourcePath, relId })
    // Without a result the record stays unchanged, and the problem tells why.
    return carried === undefined ? undefined : { src: carried }
  }

  private carryPoster({ posterSrc, posterRelId, sourcePath }: PptxMediaElement): Fields | undefined {
    if (posterSrc !== undefined || !posterRelId || !sourcePath) return undefined
    const carried = this.read({ sourcePath, relId: posterRelId })
    // The relation goes even if the poster couldn't be read, since its id would mean something
    // else in another package.
    return { posterRelId: undefined, posterSourcePath: undefined, ...(carried !== undefined && { posterSrc: carried }) }
  }

  private carrySound({ soundTarget, soundTargetMode }: PptxTransition): Fields | undefined {
    if (!soundTarget || soundTarget.startsWith('data:') || soundTargetMode === 'External') return undefined
    const carried = this.read({ path: soundTarget })
    // A refused sound leaves soundTarget undefined, so that carry drops it with its relation.
    return { soundTarget: carried, soundRelId: undefined, soundSourcePath: undefined }
  }

  private carryDiagram({ diagram, diagramPath, diagramXml }: PptxDiagramElement): Fields | undefined {
    if (!diagram || !diagramPath) return undefined
    if (!diagram.nodes?.some((node) => node.pictureRelationshipId)) {
      // Links go first because their r:id would make markupOf give up the whole markup.
      return { diagramXml: diagramXml ?? this.markupOf(diagramPath, /<a:hlink\w+\b[^>]*\/>/g) }
    }
    const nodes = diagram.nodes.map((node) => {
      const { pictureRelationshipId: relId, ...others } = node
      // Relations of these pictures belong to the diagram's part, not to the slide.
      return relId ? { ...others, pictureSource: this.read({ sourcePath: diagramPath, relId }) } : node
    })
    return { diagram: { ...diagram, nodes } }
  }

  /** A part of the presentation without what another one would miss, unless it still refers to other parts. */
  private markupOf(path: string, left: RegExp): string | undefined {
    const { bytes } = this.session.readResource({ path }) ?? {}
    const markup = bytes && new TextDecoder().decode(Uint8Array.from(bytes)).replace(left, '')
    return markup && !REFERENCE.test(markup) ? markup : undefined
  }

  /** With its markup, unless that refers to more than the numbers, which are written anew. */
  private carryChart(element: PptxChartElement): Fields {
    const { chart, chartPath, chartXml, posterRelId: relId, posterSrc, sourcePath } = element
    // Markup that the element brings itself wins, and the part isn't read then.
    const part = chartXml === undefined && chartPath ? this.session.readResource({ path: chartPath }) : undefined
    // Removes the pointer to a drawing in another part, which would otherwise count as a reference
    // below.
    const markup = (chartXml ?? (part?.bytes && new TextDecoder().decode(Uint8Array.from(part.bytes))) ?? '').replace(
      /<(?:\w+:)?userShapes\b[^>]*\/>/,
      '',
    )
    const poster = relId && sourcePath ? this.session.readResource({ sourcePath, relId }) : undefined
    const { info, bytes } = poster ?? {}
    // One reference is allowed, for the numbers. With two, others holds one and the markup is left
    // behind, so the chart travels with its data alone. The g flag makes match give whole matches
    // and not groups.
    const [, ...others] = markup.match(/\sr:(?:id|embed|link)\s*=/g) ?? []
    return {
      chart: chart && withValues({ ...chart, externalData: undefined }),
      chartPath: undefined,
      relId: undefined,
      chartXml: markup && others.length === 0 ? markup : undefined,
      posterRelId: undefined,
      posterSrc: bytes ? this.add(Uint8Array.from(bytes), info?.contentType ?? '', info?.path ?? '') : posterSrc,
    }
  }
}

/** Slides or elements with the pictures, films, sounds and charts that they refer to in their package. */
export function portableRecords<T>(records: T, session: PptxKernelSession): Portable<T> {
  const carrier = new Carrier(session)
  const carried = carrier.carry(records)
  // Read only after the walk, for problem is unset until something is refused.
  const { problem, pictured } = carrier
  return { records: carried, pictured, ...(problem && { problem }) }
}
