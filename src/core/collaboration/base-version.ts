import type { BaseVersionMessage, CollaborationAdapter } from './adapter'

/** A stored version that contains every change up to a revision. */
export interface BaseVersion {
  readonly versionId: string
  readonly throughRevision: number
  readonly historyBoundary?: true
}

export interface BaseVersionCursor {
  /** The last revision that the document contains; its owner moves it. */
  revision: number
  readonly base: BaseVersion | undefined
  /** Tells whether the version is newer than the one known. */
  advance(version: BaseVersionMessage): boolean
}

export function createBaseVersionCursor(
  { baseRevision = 0, baseVersionId }: Pick<CollaborationAdapter, 'baseRevision' | 'baseVersionId'>,
  { seedFromAdapter = false }: { readonly seedFromAdapter?: boolean } = {},
): BaseVersionCursor {
  let base: BaseVersion | undefined =
    seedFromAdapter && baseVersionId !== undefined
      ? { versionId: baseVersionId, throughRevision: baseRevision }
      : undefined
  return {
    revision: baseRevision,
    get base() {
      return base
    },
    advance({ versionId, throughRevision, historyBoundary }) {
      if (base && throughRevision <= base.throughRevision) return false
      base = { versionId, throughRevision, ...(historyBoundary === true && { historyBoundary }) }
      return true
    },
  }
}
