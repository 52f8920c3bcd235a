import { sha256Hex } from '@/ooxml'
import {
  type FontRegistrationHandle,
  type FontRegistry,
  type FontResolution,
  type FontResolveRequest,
  type FontSource,
  throwIfFontResolutionAborted,
  withoutMapLanguages,
} from '@/text/fonts'

interface FaceEntry {
  /** Live handles. */
  users: number
  /** Family, weight, style and range: of the faces of one slot the newest is in the font set. */
  readonly slot: string
  readonly loaded: Promise<FontFace>
  face?: FontFace
  registered: boolean
}

/** The faces of each font set, shared by all registrations over it. The order is that of their last use. */
const tables = new WeakMap<FontFaceSet, Map<string, FaceEntry>>()

/** Font sets of other windows that draw this page's documents. */
const borrowers = new Set<FontFaceSet>()

/**
 * Gives another window the faces of open documents, now and as more come: a window knows only its own. Gives a function
 * that ends this.
 */
export function lendDocumentFonts(to: FontFaceSet): () => void {
  for (const { face, registered } of tables.get(document.fonts)?.values() ?? []) if (face && registered) to.add(face)
  borrowers.add(to)
  return () => void borrowers.delete(to)
}

/** Faces without users that stay in the font set for the next document. */
const IDLE_FACES = 8

/** Puts resolved fonts into the page's font set, equal ones once. */
export class BrowserFontRegistration implements FontRegistry {
  private readonly fontSet: FontFaceSet
  private readonly entries: Map<string, FaceEntry>

  constructor({ fontSet = globalThis.document?.fonts }: { readonly fontSet?: FontFaceSet } = {}) {
    if (!fontSet) throw new Error('Browser font registration requires document.fonts')
    this.fontSet = fontSet
    this.entries = tables.get(fontSet) ?? new Map()
    tables.set(fontSet, this.entries)
  }

  /**
   * A font installed on the device, found by its name. Where only the plain face exists, that one is given and the
   * page draws it bold or slanted.
   */
  async resolveLocal(request: FontResolveRequest): Promise<FontResolution> {
    const { family, weight = 400, style, purpose } = request
    const missing = { requestedFamily: family, missing: true }
    if (purpose === 'export' || typeof FontFace !== 'function' || (weight !== 400 && weight !== 700)) return missing
    const words = [weight === 700 && 'Bold', style === 'italic' && 'Italic'].filter(Boolean)
    const plain = `local(${JSON.stringify(family)})`
    const styled = `local(${JSON.stringify([family, ...words].join(' '))})`
    const hasStyled = await canLoad(styled)
    const hasPlain = hasStyled || (words.length > 0 && (await canLoad(plain)))
    throwIfFontResolutionAborted(request)
    if (!hasPlain) return missing
    return {
      requestedFamily: family,
      resolvedFamily: family,
      source: hasStyled ? styled : plain,
      reason: 'EXACT',
      substituted: false,
      coverage: 'unknown',
      ...(!hasStyled && { weight: 400, style: 'normal' }),
    }
  }

  async register(request: FontResolveRequest, resolution: FontResolution): Promise<FontRegistrationHandle> {
    const { fallbackFonts, ...main } = resolution
    if (!fallbackFonts?.length) return this.registerFace(request, main)
    const faces = [...(main.missing ? [] : [main]), ...fallbackFonts].filter((face) => face.source !== undefined)
    const handles: FontRegistrationHandle[] = []
    const dispose = () => {
      for (const handle of handles) handle.dispose()
    }
    try {
      for (const face of faces) handles.push(await this.register(request, face))
    } catch (error) {
      dispose()
      throw error
    }
    return { family: request.family, dispose }
  }

  private async registerFace(request: FontResolveRequest, resolution: FontResolution): Promise<FontRegistrationHandle> {
    const { source } = resolution
    const family = request.family.trim()
    if (source === undefined) throw new Error(`Resolved font ${request.family} did not provide a source.`)
    const descriptors: FontFaceDescriptors = {
      style: resolution.style ?? request.style ?? 'normal',
      weight: String(resolution.weight ?? request.weight ?? 400),
      ...(resolution.unicodeRange && { unicodeRange: resolution.unicodeRange }),
    }
    const slot = JSON.stringify([family, descriptors])
    if (resolution.sizeAdjust) Object.assign(descriptors, { sizeAdjust: resolution.sizeAdjust })
    const key = JSON.stringify([family, await fontSourceKey(source), descriptors])

    const entry = this.entries.get(key) ?? this.load(key, slot, family, source, descriptors)
    this.entries.delete(key)
    this.entries.set(key, entry)
    const face = await entry.loaded
    throwIfFontResolutionAborted(request, 'Font registration was aborted')

    // While the face loaded, trimming may have dropped the entry.
    this.entries.set(key, entry)
    for (const other of this.entries.values()) {
      if (other !== entry && other.slot === slot && other.users === 0) this.unregister(other)
    }
    if (!entry.registered) {
      this.fontSet.add(face)
      for (const borrower of borrowers) borrower.add(face)
    }
    entry.registered = true
    entry.users += 1
    this.trim()

    let disposed = false
    return {
      family,
      dispose: () => {
        if (disposed) return
        disposed = true
        entry.users -= 1
        const others = [...this.entries.values()]
        const isReplaced = others.some((other) => other !== entry && other.slot === slot && other.registered)
        if (entry.users === 0 && isReplaced) this.unregister(entry)
        this.trim()
      },
    }
  }

  private load(
    key: string,
    slot: string,
    family: string,
    source: FontSource,
    descriptors: FontFaceDescriptors,
  ): FaceEntry {
    const entry: FaceEntry = { users: 0, slot, loaded: loadFace(family, source, descriptors), registered: false }
    entry.loaded.then(
      (face) => {
        entry.face = face
      },
      () => {
        if (this.entries.get(key) === entry) this.entries.delete(key)
      },
    )
    return entry
  }

  private unregister(entry: FaceEntry): void {
    if (entry.face) this.fontSet.delete(entry.face)
    entry.registered = false
  }

  private trim(): void {
    const idle = [...this.entries].filter(([, entry]) => entry.users === 0 && entry.face)
    for (const [key, entry] of idle.slice(0, Math.max(0, idle.length - IDLE_FACES))) {
      this.unregister(entry)
      this.entries.delete(key)
    }
  }
}

async function loadFace(family: string, source: FontSource, descriptors: FontFaceDescriptors): Promise<FontFace> {
  const data = source instanceof Blob ? await source.arrayBuffer() : source
  if (typeof data === 'string') return new FontFace(family, data, descriptors).load()
  const bytes = withoutMapLanguages(data instanceof Uint8Array ? data : new Uint8Array(data))
  return new FontFace(family, bytes as BufferSource, descriptors).load()
}

async function canLoad(source: string): Promise<boolean> {
  try {
    await new FontFace('vornhall-local-font', source).load()
    return true
  } catch {
    return false
  }
}

const sourceKeys = new WeakMap<object, Promise<string>>()

/** Equal for equal bytes, whatever object holds them. The text of a CSS source is its own key. */
export async function fontSourceKey(source: FontSource): Promise<string> {
  if (typeof source === 'string') return source
  let key = sourceKeys.get(source)
  if (!key) {
    key = digestOf(source)
    sourceKeys.set(source, key)
  }
  return key
}

async function digestOf(source: Blob | ArrayBuffer | Uint8Array): Promise<string> {
  const bytes = source instanceof Blob ? await source.arrayBuffer() : source
  return `sha256:${await sha256Hex(bytes instanceof Uint8Array ? (bytes as Uint8Array<ArrayBuffer>) : new Uint8Array(bytes))}`
}
