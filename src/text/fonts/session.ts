/*
 * Turns the fonts a document needs into diagnostics, and registers the faces found so that text
 * can be drawn with them. Requirements are trimmed and merged by key, and each key leads to one
 * shared promise in a map. Behind it a load asks the resolver, then hands any face to the
 * registry. Failures of either end up in the diagnostic as a missing font, while aborts reject.
 * Disposal closes the session to new requests and releases each registration, including those
 * still on their way.
 */
import { OfficeFontResolver } from './office-resolver'
import type { FontRequirement } from './requirements'
import {
  failureMessage,
  type FontResolution,
  type FontResolver,
  type FontResolveRequest,
  isAbortError,
  isSameFontFamily,
  normalizeFontResolution,
  throwIfFontResolutionAborted,
} from './resolution'

export interface FontRegistrationHandle {
  /** The name under which the page knows the faces. */
  readonly family: string
  /** Releases the faces; a second call does nothing. */
  dispose(): void
}

/** Puts resolved faces where text is drawn. */
export interface FontRegistry {
  register(request: FontResolveRequest, resolution: FontResolution): Promise<FontRegistrationHandle>
  /** A face installed on the device, by its name alone. */
  resolveLocal?(request: FontResolveRequest): Promise<FontResolution | undefined>
}

/** What became of a font that a document needs. */
export interface FontDiagnostic extends FontRequirement {
  readonly resolution: FontResolution
  /** Present when faces were registered. */
  readonly registeredFamily?: string
}

export interface EditorFontSessionOptions {
  readonly format: string
  readonly documentId?: string
  readonly resolver: FontResolver
  readonly registry?: FontRegistry
}

/**
 * Keeps the handle apart from the diagnostic, so callers never receive the means to release a
 * shared registration.
 */
interface LoadedFont {
  readonly diagnostic: FontDiagnostic
  readonly registration?: FontRegistrationHandle
}

/** Resolves and registers each font of an open document once, until it is disposed. */
export class EditorFontSession {
  private readonly options: EditorFontSessionOptions
  private readonly resolver: FontResolver
  /**
   * Holds promises rather than results, so calls that overlap share one load.
   */
  private readonly entries = new Map<string, Promise<LoadedFont>>()
  private disposed = false

  constructor(options: EditorFontSessionOptions) {
    this.options = options
    // An office resolver is used as it is, without the registry's local fonts; any other is
    // wrapped to gain them as well as the office rules.
    this.resolver =
      options.resolver instanceof OfficeFontResolver
        ? options.resolver
        : new OfficeFontResolver({ provider: withLocalFonts(options.resolver, options.registry) })
  }

  /** One diagnostic for each distinct font. Only an abort and use after disposal fail. */
  async resolve(
    requirements: readonly FontRequirement[],
    { signal }: { readonly signal?: AbortSignal } = {},
  ): Promise<FontDiagnostic[]> {
    if (this.disposed) throw new Error('EditorFontSession has been disposed')
    const distinct = new Map<string, FontRequirement>()
    for (const requirement of requirements) {
      const font = normalizeRequirement(requirement)
      // Of two requirements with one key, the later object is kept in the place of the earlier.
      if (font.family !== '') distinct.set(requirementKey(font), font)
    }
    // Each callback runs up to its first await at once, so all entries are in the map before other
    // code can dispose the session.
    return Promise.all(
      Array.from(distinct, async ([key, font]) => {
        throwIfFontResolutionAborted({ signal })
        const { diagnostic } = await this.entry(key, font, signal)
        // The entry may have been started by another call with another signal, so this one is
        // checked again after the wait.
        throwIfFontResolutionAborted({ signal })
        return diagnostic
      }),
    )
  }

  /** Settles when all that was started has ended, well or not. */
  async ready(): Promise<void> {
    await Promise.allSettled(this.entries.values())
  }

  /**
   * Starts nothing: a font that wasn't requested, or was dropped after an abort or disposal, gives
   * undefined.
   */
  get(requirement: FontRequirement): Promise<FontDiagnostic> | undefined {
    return this.entries.get(requirementKey(normalizeRequirement(requirement)))?.then(({ diagnostic }) => diagnostic)
  }

  dispose(): void {
    if (this.disposed) return
    this.disposed = true
    for (const entry of this.entries.values()) {
      // A load still under way is released once it settles, since its handle doesn't exist yet.
      entry.then(
        ({ registration }) => registration?.dispose(),
        () => {}, // A font that failed has nothing to release.
      )
    }
    this.entries.clear()
  }

  private entry(key: string, font: FontRequirement, signal: AbortSignal | undefined): Promise<LoadedFont> {
    const known = this.entries.get(key)
    if (known) return known
    const load = this.load(font, signal)
    this.entries.set(key, load)
    // Only aborts reject a load, so only they are forgotten and can be tried again; other failures
    // stay as missing fonts. The comparison protects a newer load under the same key.
    load.catch(() => {
      if (this.entries.get(key) === load) this.entries.delete(key)
    })
    return load
  }

  private async load(font: FontRequirement, signal: AbortSignal | undefined): Promise<LoadedFont> {
    throwIfFontResolutionAborted({ signal })
    const { format, documentId, registry } = this.options
    const request: FontResolveRequest = {
      ...font,
      format,
      ...(documentId !== undefined && { documentId }),
      ...(signal && { signal }),
    }
    let resolution: FontResolution
    try {
      resolution = normalizeFontResolution(font.family, await this.resolver.resolve(request))
      throwIfFontResolutionAborted({ signal })
    } catch (error) {
      throwIfFontResolutionAborted({ signal })
      if (isAbortError(error)) throw error
      resolution = { requestedFamily: font.family, missing: true, message: failureMessage(error) }
    }

    // Fallback faces are worth registering even when the font itself is missing. A family name
    // without a source needs no registration.
    const hasFace = (!resolution.missing && resolution.source !== undefined) || resolution.fallbackFonts?.length
    if (!registry || !hasFace) return { diagnostic: { ...font, resolution } }
    try {
      const registration = await registry.register(request, resolution)
      // The abort came while the faces were being registered. They are released here because a
      // rejected entry keeps no handle for disposal to find.
      if (signal?.aborted) {
        registration.dispose()
        throwIfFontResolutionAborted({ signal })
      }
      return { diagnostic: { ...font, resolution, registeredFamily: registration.family }, registration }
    } catch (error) {
      throwIfFontResolutionAborted({ signal })
      if (isAbortError(error)) throw error
      // The rest of the resolution is kept, but the font counts as missing because no registered
      // face can draw it.
      return { diagnostic: { ...font, resolution: { ...resolution, missing: true, message: failureMessage(error) } } }
    }
  }
}

/** A face of the family itself on the device goes before any substitute. */
function withLocalFonts(resolver: FontResolver, registry: FontRegistry | undefined): FontResolver {
  return {
    async resolve(request) {
      const answer = await resolver.resolve(request)
      // Only an answer that names the family itself ends the search; a substitute, or one without
      // a resolved family, lets the device be asked first.
      if (answer && !answer.missing && isSameFontFamily(answer.resolvedFamily, request.family)) return answer
      const local = await registry?.resolveLocal?.(request)
      // Without a local face the resolver's answer stands, be it a substitute or a failure.
      return local && !local.missing ? local : answer
    },
  }
}

function normalizeRequirement(requirement: FontRequirement): FontRequirement {
  return { ...requirement, family: requirement.family.trim() }
}

function requirementKey(font: FontRequirement): string {
  // Defaults are filled in first, so an absent weight and 400 share an entry. The characters count
  // too: the same face with other characters is loaded separately.
  const { family, weight = 400, style = 'normal', language, characters, purpose = 'render' } = font
  return JSON.stringify([family.toLowerCase(), weight, style, language, characters, purpose])
}
