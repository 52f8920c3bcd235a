import { normalizePackagePartPath } from '../package/part-paths'
import { decodeXmlBytes, encodeXmlTextLike } from '../xml/encoding'
import { createSourceFingerprint, type SourceFingerprint } from '../xml/fingerprint'
import type { PreparedSourceChange, SourceMutationFootprint } from './footprint'

/** What a transaction uses of the package that it changes. */
export interface SourceWorkspace {
  /** Rises with every change. */
  getMutationRevision(): number
  hasPart(partPath: string): boolean
  listParts(): readonly string[]
  /** Bytes that nobody else changes. */
  readBytes(partPath: string): Uint8Array
  /** Applies all changes, or fails and applies none when the revision is another one. */
  commitPreparedTransaction(
    expectedRevision: number,
    changes: readonly PreparedSourceChange[],
    footprint: SourceMutationFootprint,
  ): void
}

/** A part as the transaction first saw it and as it is now. Its bytes are never changed, only replaced. */
export interface OverlayPart {
  readonly partPath: string
  readonly originalExists: boolean
  readonly originalContent: Uint8Array | null
  readonly exists: boolean
  readonly content: Uint8Array | null
}

export type MutationScopes = Omit<SourceMutationFootprint, 'addedParts' | 'modifiedParts' | 'removedParts'>

/** A transaction's own view of a package: changes stay here until they are committed. */
export class SourceMutationOverlay {
  private readonly parts = new Map<string, OverlayPart>()

  constructor(private readonly source: Pick<SourceWorkspace, 'hasPart' | 'listParts' | 'readBytes'>) {}

  part(partPath: string): OverlayPart {
    const path = normalizePackagePartPath(partPath)
    let part = this.parts.get(path)
    if (!part) {
      const exists = this.source.hasPart(path)
      const content = exists ? this.source.readBytes(path) : null
      part = { partPath: path, originalExists: exists, originalContent: content, exists, content }
      this.parts.set(path, part)
    }
    return part
  }

  hasPart(partPath: string): boolean {
    const path = normalizePackagePartPath(partPath)
    return this.parts.get(path)?.exists ?? this.source.hasPart(path)
  }

  readText(partPath: string): string {
    return decodeXmlBytes(this.contentOf(partPath))
  }

  readBytes(partPath: string): Uint8Array {
    return this.contentOf(partPath).slice()
  }

  private contentOf(partPath: string): Uint8Array {
    const { content, partPath: path } = this.part(partPath)
    if (!content) throw new Error(`OOXML package part does not exist: ${path}`)
    return content
  }

  listParts(): string[] {
    const names = new Set(this.source.listParts())
    for (const part of this.parts.values()) {
      if (part.exists) names.add(part.partPath)
      else names.delete(part.partPath)
    }
    return [...names].sort()
  }

  /** The text is written in the part's encoding; a new part is UTF-8. */
  writeText(partPath: string, text: string): void {
    this.replace(partPath, encodeXmlTextLike(text, this.part(partPath).content))
  }

  writeBytes(partPath: string, bytes: Uint8Array): void {
    this.replace(partPath, bytes.slice())
  }

  remove(partPath: string): void {
    this.replace(partPath, null)
  }

  private replace(partPath: string, content: Uint8Array | null): void {
    const part = this.part(partPath)
    this.parts.set(part.partPath, { ...part, exists: content !== null, content })
  }

  /** The fingerprint of a part's bytes; null when there is no such part. */
  fingerprint(partPath: string): SourceFingerprint | null {
    const { content } = this.part(partPath)
    return content && createSourceFingerprint(content)
  }

  private changed(): OverlayPart[] {
    return [...this.parts.values()]
      .filter(({ originalContent, content }) => !equalContent(originalContent, content))
      .sort((a, b) => (a.partPath < b.partPath ? -1 : 1))
  }

  /** What the package must take over; a part that has its first bytes again is no change. */
  preparedChanges(): PreparedSourceChange[] {
    return this.changed().map(({ partPath, content }) => ({ partPath, content: content && content.slice() }))
  }

  /** The scopes that speak of parts which changed after all. */
  footprint(scopes: MutationScopes): SourceMutationFootprint {
    const changed = this.changed()
    const paths = (list: readonly OverlayPart[]) => list.map((part) => part.partPath)
    const written = new Set(paths(changed.filter((part) => part.exists)))
    const touched = new Set(paths(changed))
    return structuredClone({
      addedParts: paths(changed.filter((part) => !part.originalExists)),
      modifiedParts: paths(changed.filter((part) => part.originalExists && part.exists)),
      removedParts: paths(changed.filter((part) => !part.exists)),
      xmlScopes: scopes.xmlScopes.filter((scope) => written.has(scope.partPath)),
      relationshipScopes: scopes.relationshipScopes.filter((scope) => written.has(scope.partPath)),
      contentTypeScopes: scopes.contentTypeScopes.filter((scope) => written.has(scope.partPath)),
      partScopes: scopes.partScopes.filter((scope) => touched.has(scope.partPath)),
      allocationScopes: scopes.allocationScopes,
      referenceCheckScopes: scopes.referenceCheckScopes,
    })
  }
}

function equalContent(a: Uint8Array | null, b: Uint8Array | null): boolean {
  if (a === b) return true
  if (!a || !b || a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}
