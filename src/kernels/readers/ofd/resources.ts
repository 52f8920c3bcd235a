/*
 * Indexes the entries of resource parts by element name and id and turns them into elements, file
 * paths, fonts and data addresses. An index for a page links to an outer one, and a lookup falls
 * through to it when the page has no such entry. Each entry keeps the function that resolves its
 * file names, because those depend on the part that declared it. Fonts are cached in the index
 * that answers for them, while the picture cache is shared along the whole chain.
 */
import { toDataUrl } from '@/ooxml'
import { webPicture } from '../images/web-picture'
import { type OfdFont, readFont } from './fonts'
import { attribute, child, children, childText, elementsOf, type OfdElement } from './markup'
import { type OfdPackage, resolvePath } from './package'

interface Resource {
  readonly element: OfdElement
  /** Turns a file that the resource names into its path. */
  locate(file: string): string
}

const groups = ['ColorSpaces', 'DrawParams', 'Fonts', 'MultiMedias', 'CompositeGraphicUnits']

/** Fonts, pictures and the like by their ids. Those of a page come before those of its document. */
export class Resources {
  /**
   * Keys join element name and id, as in "Font 12", so a font and a picture may have the same id.
   * Within one index a later part replaces an earlier entry with the same key.
   */
  private readonly entries = new Map<string, Resource>()
  private readonly fonts = new Map<string, OfdFont>()
  /** By path, for the whole document. */
  private readonly pictures: Map<string, string | undefined>

  constructor(
    private readonly files: OfdPackage,
    private readonly uploadedFonts: ReadonlyMap<string, Uint8Array>,
    parts: readonly string[],
    private readonly outer?: Resources,
  ) {
    this.pictures = outer?.pictures ?? new Map()
    for (const part of parts) this.add(part)
  }

  /** The same, with resources of a page of its own. */
  extended(parts: readonly string[]): Resources {
    return parts.length ? new Resources(this.files, this.uploadedFonts, parts, this) : this
  }

  private add(part: string): void {
    const root = this.files.findElement(part)
    const base = attribute(root, 'BaseLoc')?.trim()
    const locate = (file: string) => {
      // With a BaseLoc of "Res", "a.png" becomes "Res/a.png"; a name with a leading slash skips
      // the base.
      const own = file.startsWith('/') || !base ? file : `${base}/${file}`
      const path = resolvePath(part, own)
      if (this.files.has(path)) return path
      // Some producers name another folder than the one in which the file lies.
      const name = file.split('/').at(-1)!.toLowerCase()
      // The slash keeps "a.png" from matching "aa.png". Several matches would be a guess, so the
      // path as resolved is returned then, although no file lies there.
      const found = this.files.paths.filter((candidate) => candidate.toLowerCase().endsWith(`/${name}`))
      return found.length === 1 ? found[0]! : path
    }
    for (const group of elementsOf(root)) {
      if (!groups.includes(group.local)) continue
      for (const element of elementsOf(group)) {
        const id = attribute(element, 'ID')
        if (id) this.entries.set(`${element.local} ${id}`, { element, locate })
      }
    }
  }

  private find(kind: string, id: string | undefined): Resource | undefined {
    return id === undefined ? undefined : (this.entries.get(`${kind} ${id}`) ?? this.outer?.find(kind, id))
  }

  colorSpace(id: string | undefined): OfdElement | undefined {
    return this.find('ColorSpace', id)?.element
  }

  profilePath(id: string): string | undefined {
    const space = this.find('ColorSpace', id)
    const profile = attribute(space?.element, 'Profile')?.trim()
    return profile ? space!.locate(profile) : undefined
  }

  drawParam(id: string | undefined): OfdElement | undefined {
    return this.find('DrawParam', id)?.element
  }

  compositeUnit(id: string | undefined): OfdElement | undefined {
    return this.find('CompositeGraphicUnit', id)?.element
  }

  font(id: string | undefined): OfdFont {
    const key = id ?? ''
    // Unless this index defines the font itself, the outer one reads and caches it, so pages share
    // one OfdFont. An unknown id ends at the outermost index, which caches what readFont gives
    // without an element.
    if (this.outer && !this.entries.has(`Font ${key}`)) return this.outer.font(id)
    const known = this.fonts.get(key)
    if (known) return known
    const entry = this.find('Font', id)
    const findFile = (location: string) => this.files.find(entry!.locate(location))
    const font = readFont(entry?.element, findFile, this.uploadedFonts)
    this.fonts.set(key, font)
    return font
  }

  /** A picture as a data address; nothing where it's missing or can't be read. */
  picture(id: string | undefined): string | undefined {
    const entry = this.find('MultiMedia', id)
    const file = childText(entry?.element, 'MediaFile')
    if (!file) return undefined
    const path = entry!.locate(file)
    // Asks with has rather than get, since undefined is stored for a missing or unreadable picture
    // and must not cause another attempt.
    if (!this.pictures.has(path)) {
      const bytes = this.files.find(path)
      const picture = bytes && webPicture(bytes)
      this.pictures.set(path, picture && toDataUrl(picture.bytes, picture.mediaType))
    }
    return this.pictures.get(path)
  }

  /** A drawing parameter and those that it builds upon. */
  drawParamChain(id: string | undefined): OfdElement[] {
    const chain: OfdElement[] = []
    for (
      let next = this.drawParam(id);
      next && !chain.includes(next);
      next = this.drawParam(attribute(next, 'Relative'))
    ) {
      chain.push(next)
    }
    return chain
  }

  palette(space: OfdElement | undefined): readonly string[] {
    return children(child(space, 'Palette'), 'CV').map((entry) => entry.nodes.join(''))
  }
}
