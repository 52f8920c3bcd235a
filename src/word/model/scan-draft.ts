/*
 * Checks the draft that a caller supplies for one scanned page and reports how far it can be used.
 * A malformed draft throws at its first bad field, while a well-formed one that still needs a
 * person gets entries in unresolved. checkScanDraft looks at the source, then at each region by
 * itself, and last at the links between regions, which need the full set of keys.
 */
import { WordEditorError } from './error'

const TEXT_ROLES = ['printedText', 'value'] as const
const IMAGE_ROLES = ['signature', 'signingDate', 'chart', 'stamp'] as const

export type ScanTextRole = (typeof TEXT_ROLES)[number]
export type ScanImageRole = (typeof IMAGE_ROLES)[number]

/** Something recognised on a scanned page. */
export interface ScanRegion {
  /**
   * Unique within a draft, since correctsKey points to it and unresolved names regions by it.
   */
  readonly key: string
  /** What is noise is masked. */
  readonly role: ScanTextRole | ScanImageRole | 'noise'
  /** CSS pixels from the page's top left corner. */
  readonly box: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  readonly confidence: number
  /** A person has looked at it. */
  readonly approved?: boolean
  readonly text?: string
  /** The piece cut out of the page's picture. */
  readonly image?: { readonly kind: 'image'; readonly assetId?: string; readonly relationshipId?: string }
  /** The region that this one corrects. */
  readonly correctsKey?: string
  readonly crossedOut?: boolean
}

export interface ScanDraft {
  readonly version: 1
  readonly source: {
    readonly documentId: string
    readonly page: number
    readonly widthPx: number
    readonly heightPx: number
  }
  readonly regions: readonly ScanRegion[]
}

export interface ScanDraftReport {
  readonly coverage: {
    readonly scope: 'suppliedRegions'
    readonly textRegions: number
    readonly editableTextRegions: number
    /**
     * Share of text regions that have text; null where there are none, as 0 / 0 would give NaN.
     */
    readonly ratio: number | null
  }
  readonly retainedImageRoles: readonly ScanImageRole[]
  readonly noiseMasks: number
  readonly draft: ScanDraft
  readonly readyToApply: boolean
  /** What a person still has to look at. */
  readonly unresolved: readonly { readonly key: string; readonly reason: string }[]
  readonly recognition: 'callerSupplied'
  readonly coordinateUnit: 'css-px'
  readonly origin: 'topLeft'
}

const includes = <Item extends string>(list: readonly Item[], value: unknown): value is Item =>
  (list as readonly unknown[]).includes(value)

/**
 * Throws, so a refused draft gives no partial report. The never type lets the compiler narrow
 * values after a failed test.
 */
function refuse(field: string): never {
  throw new WordEditorError('InvalidArgument', `Invalid scan draft: ${field}`, { field })
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
/**
 * Turns away NaN and Infinity but lets zero and negative numbers through; callers set their own
 * bounds.
 */
const isLength = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

const KEY = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/
const MOST_REGIONS = 5000
const LARGEST_SIDE = 10_000

/** Checks a scanned page's draft. A malformed one is refused; what needs a person's eye is listed. */
export function checkScanDraft(value: unknown): ScanDraftReport {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.source)) return refuse('source')
  const { documentId, page, widthPx, heightPx } = value.source
  if (typeof documentId !== 'string' || documentId.trim() === '') return refuse('source')
  const isSide = (side: unknown): side is number => isLength(side) && side > 0 && side <= LARGEST_SIDE
  if (!Number.isInteger(page) || (page as number) < 1 || !isSide(widthPx) || !isSide(heightPx)) {
    return refuse('source dimensions/page')
  }
  const { regions } = value
  if (!Array.isArray(regions) || regions.length > MOST_REGIONS) return refuse('regions')

  const unresolved: { key: string; reason: string }[] = []
  const keys = new Set<string>()
  for (const region of regions as readonly unknown[]) {
    // The key is tested before the region's other fields because their errors name it, as in
    // sig1.box.
    if (!isRecord(region) || typeof region.key !== 'string' || !KEY.test(region.key) || keys.has(region.key)) {
      return refuse('region.key')
    }
    const { key, role, box, confidence, approved, text, image } = region
    keys.add(key as string)
    const isKnown = includes(TEXT_ROLES, role) || includes(IMAGE_ROLES, role) || role === 'noise'
    if (!isKnown) refuse(`${key}.role`)
    if (!isInside(box, widthPx, heightPx)) refuse(`${key}.box`)
    const isSure = isLength(confidence) && confidence >= 0 && confidence <= 1
    if (!isSure || (approved !== undefined && typeof approved !== 'boolean')) refuse(`${key}.confidence/approved`)
    const note = (reason: string) => unresolved.push({ key: key as string, reason })
    // Noise waits for approval whatever its confidence, other roles just below 0.9: unapproved
    // text at 0.89 is noted, at 0.9 it isn't.
    if (!approved && (role === 'noise' || (confidence as number) < 0.9)) {
      note(role === 'noise' ? 'noiseMaskNeedsReview' : 'lowConfidenceNeedsReview')
    }
    // Approval doesn't help here: an image role without an asset or relationship id, or a text
    // role without text, is noted all the same. One region may thus be listed more than once.
    if (includes(IMAGE_ROLES, role)) {
      const hasImage = isRecord(image) && image.kind === 'image' && Boolean(image.assetId || image.relationshipId)
      if (!hasImage) note('originalImageRequired')
    } else if (role !== 'noise' && !(typeof text === 'string' && text !== '')) note('editableTextRequired')
  }
  const list = regions as readonly ScanRegion[]
  // A second pass, because a region may correct one that stands later in the list, whose key
  // wasn't known during the first.
  for (const { key, correctsKey, crossedOut, approved } of list) {
    if (correctsKey !== undefined && (correctsKey === key || !keys.has(correctsKey))) refuse(`${key}.correctsKey`)
    if (crossedOut !== undefined && typeof crossedOut !== 'boolean') refuse(`${key}.crossedOut`)
    if ((correctsKey !== undefined || crossedOut) && !approved)
      unresolved.push({ key, reason: 'correctionNeedsReview' })
  }
  for (const key of correctionCycles(list)) unresolved.push({ key, reason: 'correctionCycle' })

  const texts = list.filter(({ role }) => includes(TEXT_ROLES, role))
  const editable = texts.filter(({ text }) => Boolean(text)).length
  // The draft in the report is the value passed in, not a copy.
  return {
    coverage: {
      scope: 'suppliedRegions',
      textRegions: texts.length,
      editableTextRegions: editable,
      ratio: texts.length > 0 ? editable / texts.length : null,
    },
    retainedImageRoles: [...new Set(list.map(({ role }) => role).filter((role) => includes(IMAGE_ROLES, role)))],
    noiseMasks: list.filter(({ role }) => role === 'noise').length,
    draft: value as unknown as ScanDraft,
    readyToApply: unresolved.length === 0,
    unresolved,
    recognition: 'callerSupplied',
    coordinateUnit: 'css-px',
    origin: 'topLeft',
  }
}

function isInside(box: unknown, pageWidth: number, pageHeight: number): boolean {
  if (!isRecord(box)) return false
  const { x, y, width, height } = box
  if (!isLength(x) || !isLength(y) || !isLength(width) || !isLength(height)) return false
  // Touching the edge is allowed: on a page 800 wide, x 700 with width 100 fits and with 101
  // doesn't.
  return x >= 0 && y >= 0 && width > 0 && height > 0 && x + width <= pageWidth && y + height <= pageHeight
}

/** Regions that correct each other in a circle. */
function correctionCycles(regions: readonly ScanRegion[]): string[] {
  const corrects = new Map(regions.map(({ key, correctsKey }) => [key, correctsKey]))
  const handled = new Set<string>()
  const found: string[] = []
  for (const { key } of regions) {
    const chain: string[] = []
    let at: string | undefined = key
    // Stops where the links end, at a region from an earlier walk, or on coming back to this
    // chain. Skipping handled regions keeps a circle from being reported again from its other
    // members.
    while (at !== undefined && !handled.has(at) && !chain.includes(at)) {
      chain.push(at)
      at = corrects.get(at)
    }
    // With a to b, b to c and c to b, the walk from a gives the chain a, b, c and stops at b,
    // index 1. So b and c are reported, but not a, which merely leads into the circle.
    const start = at === undefined ? -1 : chain.indexOf(at)
    if (start >= 0) found.push(...chain.slice(start))
    for (const one of chain) handled.add(one)
  }
  return found
}
