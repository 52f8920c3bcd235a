import { namedLinks, type PackageEditor, type PackageRelationship } from '@/ooxml'
import type { PptxPictureSource } from '@/presentation/model'
import type { Inheritance, Scope, DeckSource } from '../read/scope'
import { EditablePart, type EditableElement } from '../xml/editable'
import type { XmlElement } from '../xml/element'
import type { Media } from './media'

/** What a save could not write, or had to leave out. */
export interface SaveDiagnostic {
  readonly code: 'speakerNotesNotWritten' | 'unsupportedContent' | 'signatureRemoved' | 'damagedPartsReplaced'
  readonly message: string
  readonly slideId?: string
  readonly notesPath?: string
  readonly reason?: string
}

/** What all parts of one save share. */
export interface SaveContext {
  readonly editor: PackageEditor
  readonly deck: DeckSource
  readonly media: Media
  readonly diagnostics: SaveDiagnostic[]
  /** The parts of all slides by the slides' ids, also of those that are still to be written. */
  readonly slidePaths: Map<string, string>
  /** Styles that tables of this save name for the first time. */
  readonly tableStyles: Set<string>
  /** Relationships that a part no longer names, where the opened package can't tell. */
  readonly lostLinks: Map<string, Set<string>>
}

/** A part while it is being written: its elements, and its relationships as they stand now. */
export class PartWriter {
  readonly part: EditablePart
  readonly relationships: Map<string, PackageRelationship>
  readonly scope: Scope

  constructor(
    readonly save: SaveContext,
    readonly path: string,
    private readonly source: string,
    inheritance: Inheritance,
  ) {
    this.part = new EditablePart(source)
    this.relationships = new Map()
    this.readRelationships()
    this.scope = {
      part: { path, source: undefined, root: this.part.root, relationships: this.relationships },
      // Nothing that was worked out for the unchanged part may stand for the changed one.
      inheritance: { ...inheritance, cache: new Map() },
      deck: save.deck,
      markup: (element: XmlElement) => ('write' in element ? (element as EditableElement).write() : ''),
    }
  }

  get root(): EditableElement {
    return this.part.root
  }

  private readRelationships(): void {
    for (const one of this.save.editor.relationships(this.path)) this.relationships.set(one.id, one)
  }

  /** The id of a relationship to a part or an outside address; one that is there already is used again. */
  relate(kind: string, target: string, isExternal = false): string {
    const wanted = kind.slice(kind.lastIndexOf('/') + 1)
    for (const one of this.relationships.values()) {
      const isSame = isExternal ? one.isExternal && one.target === target : one.partPath === target
      if (isSame && one.kind === wanted) return one.id
    }
    const id = this.save.editor.relate(this.path, kind, target, isExternal)
    this.relationships.set(id, {
      id,
      type: kind,
      kind: wanted,
      target,
      isExternal,
      ...(!isExternal && { partPath: target }),
    })
    return id
  }

  /** A relationship to a picture or film; "link:" stands before that of a linked one. */
  relateMedia(source: PptxPictureSource, kind = 'image'): string | undefined {
    const { src, relId, sourcePath, mediaPath, sourceMode } = source
    const { editor, media } = this.save
    if (src?.startsWith('data:')) return this.relate(kind, media.partOf(src)!)
    if (src !== undefined && /^https?:/i.test(src)) return `link:${this.relate(kind, src, true)}`
    if (
      relId !== undefined &&
      (sourcePath === undefined || sourcePath === this.path) &&
      this.relationships.has(relId)
    ) {
      return sourceMode === 'link' ? `link:${relId}` : relId
    }
    const known = sourcePath === undefined ? undefined : editor.relationships(sourcePath).find(({ id }) => id === relId)
    if (known?.isExternal) return `link:${this.relate(kind, known.target, true)}`
    const path = known?.partPath ?? (mediaPath !== undefined && editor.has(mediaPath) ? mediaPath : undefined)
    return path === undefined ? undefined : this.relate(kind, path)
  }

  /** Writes the part when anything in it changed. */
  finish(): boolean {
    if (!this.part.root.isTouched) return false
    const text = this.part.write()
    this.noteLostLinks(text)
    this.save.editor.write(this.path, text)
    return true
  }

  /** Slides that are written later may have taken pictures from here: what nobody needs goes at the end. */
  private noteLostLinks(text: string): void {
    const lost = namedLinks(this.source)
    for (const id of namedLinks(text)) lost.delete(id)
    // Embedded objects have a picture for old programs, named by the number of its shape.
    const hasOldPictures = (markup: string) => /\sspid\s*=\s*["'][^"']/.test(markup)
    if (hasOldPictures(this.source) && !hasOldPictures(text)) {
      for (const { id, kind } of this.relationships.values()) if (kind === 'vmlDrawing') lost.add(id)
    }
    this.save.lostLinks.set(this.path, lost)
  }
}
