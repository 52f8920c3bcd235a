import { normalizePackagePartPath, relationshipTargetForPart } from '../package/part-paths'
import { assertRelationshipId } from '../package/relationship-source'
import type { SourceAllocationResult } from './footprint'

export type SourceAllocationKind = SourceAllocationResult['kind']

/** Stands for a value that an earlier mutation of the same transaction chooses. */
export interface SourceAllocationReference {
  readonly kind: 'source.allocation'
  /** The `resultKey` of the mutation that chooses. */
  readonly key: string
  readonly valueKind: SourceAllocationKind
}

export function sourceAllocationReference(key: string, valueKind: SourceAllocationKind): SourceAllocationReference {
  return { kind: 'source.allocation', key, valueKind }
}

export function partNameAllocation(key: string): SourceAllocationReference {
  return sourceAllocationReference(key, 'part-name')
}

export function relationshipIdAllocation(key: string): SourceAllocationReference {
  return sourceAllocationReference(key, 'relationship-id')
}

/** What the mutations of one transaction have chosen so far. */
export class SourceAllocationRegistry {
  private readonly results = new Map<string, SourceAllocationResult>()

  assertAvailable(key: string): void {
    assertAllocationKey(key)
    if (this.results.has(key)) throw new Error(`Duplicate OOXML source allocation key: ${key}`)
  }

  register(result: SourceAllocationResult): void {
    this.assertAvailable(result.key)
    this.results.set(result.key, { ...result })
  }

  /** A plain text is its own value. */
  resolve(value: string | SourceAllocationReference, expectedKind?: SourceAllocationKind): string {
    if (typeof value === 'string') return value
    if (value?.kind !== 'source.allocation') throw new Error('OOXML source allocation binding is malformed')
    const { key, valueKind } = value
    assertAllocationKey(key)
    if (expectedKind && expectedKind !== valueKind) {
      throw new Error(
        `OOXML source allocation reference type mismatch for ${key}: expected ${expectedKind}, reference declared ${valueKind}`,
      )
    }
    const result = this.results.get(key)
    if (!result) throw new Error(`Unknown OOXML source allocation key: ${key}`)
    if (result.kind !== valueKind) {
      throw new Error(
        `OOXML source allocation result type mismatch for ${key}: expected ${valueKind}, produced ${result.kind}`,
      )
    }
    return result.value
  }

  /** A relationship's target; a reference to a part becomes the path that leads there from the source. */
  resolveTarget(sourcePartPath: string | null, target: string | SourceAllocationReference): string {
    if (typeof target === 'string') return target
    return relationshipTargetForPart(sourcePartPath, this.resolve(target, 'part-name'))
  }

  stringValues(): Record<string, string> {
    return Object.fromEntries(Array.from(this.results.values(), ({ key, value }) => [key, value]))
  }

  scopes(): SourceAllocationResult[] {
    return Array.from(this.results.values(), (result) => ({ ...result }))
  }

  allocatedPartNames(): string[] {
    return this.scopes()
      .filter((result) => result.kind === 'part-name')
      .map((result) => result.value)
  }
}

function assertAllocationKey(key: unknown): void {
  if (typeof key !== 'string' || !/^\w[\w.:/-]{0,199}$/.test(key)) {
    throw new Error(`Invalid OOXML source allocation key: ${String(key)}`)
  }
}

export interface UniquePartNameOptions {
  /** The first number to try; 1 by default. */
  readonly startAt?: number
  /** Stands between the name and the number. */
  readonly separator?: string
  /** True by default: office programs don't tell names apart by case. */
  readonly caseInsensitive?: boolean
}

/** The requested name if it is free, else the first free one with a number before its extension. */
export function allocateUniquePartName(
  existing: Iterable<string>,
  requestedPartPath: string,
  { startAt = 1, separator = '', caseInsensitive = true }: UniquePartNameOptions = {},
): string {
  const comparable = (name: string) => (caseInsensitive ? name.toLowerCase() : name)
  const taken = new Set(Array.from(existing, (name) => comparable(normalizePackagePartPath(name))))
  const path = normalizePackagePartPath(requestedPartPath)
  if (!taken.has(comparable(path))) return path
  if (!Number.isSafeInteger(startAt) || startAt < 0) throw new Error(`Invalid unique part-name start index: ${startAt}`)
  const fileStart = path.lastIndexOf('/') + 1
  const dot = path.lastIndexOf('.')
  const baseEnd = dot > fileStart ? dot : path.length
  for (let counter = startAt; counter <= Number.MAX_SAFE_INTEGER; counter++) {
    const candidate = path.slice(0, baseEnd) + separator + counter + path.slice(baseEnd)
    if (!taken.has(comparable(candidate))) return candidate
  }
  throw new Error(`Unable to allocate unique OOXML part name for ${path}`)
}

/** The first free id made of the prefix and a number. */
export function allocateScopedRelationshipId(used: ReadonlySet<string>, prefix = 'rId'): string {
  let counter = 1
  while (used.has(prefix + counter)) counter++
  assertRelationshipId(prefix + counter)
  return prefix + counter
}
