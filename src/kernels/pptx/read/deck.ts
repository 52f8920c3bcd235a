/*
 * Assembles a whole presentation from its package. Slides are read first, and each pulls in its
 * layout, which pulls in its master; both are cached by path, so later passes find them ready.
 * What passes down between these levels is an Inheritance: theme, palette, templates and text
 * styles. Once the masters and layouts are loaded, their records are gathered from the caches in
 * the order that the file lists them. Damage is kept local: a slide gets a message, while other
 * parts are left out.
 */
import { finish, type Steps } from '@/kernels/frame'
import type { OpenXmlPackage } from '@/ooxml'
import type {
  PptxDocument,
  PptxLayout,
  PptxMaster,
  PptxSlide,
  PptxSlideSize,
  PptxTextLevel,
} from '@/presentation/model'
import { cascadeOver } from '../text/cascade'
import { shownParagraphStyle } from '../text/paragraph-style'
import { shownStyle } from '../text/run-style'
import { type ColorMap, mappedTheme, NO_THEME, overridingColorMap, readTheme, type Theme } from '../theme/theme'
import { childOf, childrenNamed, defined, parseElement, pixelsOf, type XmlElement } from '../xml/element'
import { readAuthors, readComments } from './comments'
import { readControls } from './controls'
import { createTemplate } from './placeholders'
import { readCustomShows, readProperties, readSections } from './properties'
import {
  createPalette,
  type DeckSource,
  type Inheritance,
  openPart,
  relatedByKind,
  type Scope,
  type Template,
} from './scope'
import type { SourcePart } from './source-part'
import { projected, readLayoutPart, readMasterPart, readNotesPart, readSlidePart, showsMasterShapes } from './slide'

/**
 * With referencedLayoutsOnly, the pass over all listed masters and layouts is skipped, so the
 * document has just those that something else needed. The anchorAttributes are handed on as a set
 * in the deck's source.
 */
export interface ReadOptions {
  readonly anchorAttributes?: readonly string[]
  readonly referencedLayoutsOnly?: boolean
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/**
 * What layouts and slides need of a master besides its record. The map is undefined where the part
 * has no `p:clrMap`.
 */
interface MasterSource {
  readonly template: Template
  readonly theme: Theme
  readonly map: ColorMap | undefined
  readonly record: PptxMaster
}

/**
 * The inheritance here is the one for slides: it has the layout's template before the master's,
 * and the layout's own colour map is already worked into its palette.
 */
interface LayoutSource {
  readonly template: Template
  readonly master: MasterSource
  readonly inheritance: Inheritance
  readonly record: PptxLayout
}

/** Reads a presentation into its records. Parts that are damaged leave a message in the place of their content. */
export class DeckReader {
  readonly presentation: SourcePart
  readonly source: DeckSource
  /**
   * Keyed by the part's path. A part that couldn't be read is stored as undefined so that it isn't
   * tried again, which is why lookups ask `has` before `get`.
   */
  private readonly masters = new Map<string, MasterSource | undefined>()
  private readonly layouts = new Map<string, LayoutSource | undefined>()
  private readonly defaultTextStyle: XmlElement | undefined

  constructor(
    readonly file: OpenXmlPackage,
    private readonly options: ReadOptions = {},
  ) {
    const path = file.mainPart
    const presentation = path === undefined ? undefined : openPart(file, path)
    if (presentation?.root.name !== 'p:presentation') throw new Error('The file holds no presentation.')
    // Set before the source is built, because readTableStyles finds its part by way of this path.
    this.presentation = presentation
    this.defaultTextStyle = childOf(presentation.root, 'p:defaultTextStyle')
    this.source = {
      file,
      tableStyles: this.readTableStyles(),
      anchorAttributes: new Set(options.anchorAttributes),
    }
  }

  read(id: string): PptxDocument {
    return finish(this.readInSteps(id))
  }

  /**
   * Yields the share of slides done after each slide, 0.25 after the first of four, and no value
   * after each layout. The work between two yields is one whole slide or layout.
   */
  *readInSteps(id: string): Steps<PptxDocument> {
    const { file, presentation, options } = this
    const { root } = presentation
    const authors = this.optional(() => readAuthors(file, presentation.path))
    const slides: PptxSlide[] = []
    const listed = childrenNamed(childOf(root, 'p:sldIdLst'), 'p:sldId')
    for (const { attributes } of listed) {
      slides.push(this.readSlide(attributes.id ?? '', attributes['r:id'] ?? '', authors))
      yield slides.length / listed.length
    }
    const masterPaths = this.listed('p:sldMasterIdLst', 'p:sldMasterId')
    // Layouts that slides use are cached by now, so this pass only does work for the others. They
    // are read so that the document also has the layouts that no slide uses.
    if (!options.referencedLayoutsOnly) {
      for (const path of masterPaths) {
        const master = this.master(path)
        for (const layout of this.layoutPathsOf(master)) {
          this.layout(layout)
          yield
        }
      }
    }
    // Taken in the order of the presentation's list, not in the order of loading. Masters that are
    // damaged or were never loaded drop out, and their layouts with them.
    const masters = masterPaths.flatMap((path) => this.masters.get(path)?.record ?? [])
    const layouts = masterPaths.flatMap((path) =>
      this.layoutPathsOf(this.masters.get(path)).flatMap((layout) => this.layouts.get(layout)?.record ?? []),
    )
    const notesMasters = this.otherMasters('p:notesMasterIdLst', 'p:notesMasterId')
    const handoutMasters = this.otherMasters('p:handoutMasterIdLst', 'p:handoutMasterId')
    // Custom shows get a function from relationship id to slide id, since the slide id is what the
    // slide records carry.
    const slideOf = (relId: string) =>
      childrenNamed(childOf(root, 'p:sldIdLst'), 'p:sldId').find(({ attributes }) => attributes['r:id'] === relId)
        ?.attributes.id
    const customShows = readCustomShows(presentation, slideOf)
    const properties = readProperties(file, presentation, customShows)
    const sections = readSections(root)
    // The first listed master gives the deck its theme. That master's own record leaves the theme
    // out for this reason.
    const first = this.masters.get(masterPaths[0] ?? '')
    return defined({
      id,
      version: 1 as const,
      slideSize: readSlideSize(root),
      slides,
      layouts,
      masters,
      notesMasters: notesMasters.length > 0 ? notesMasters : undefined,
      handoutMasters: handoutMasters.length > 0 ? handoutMasters : undefined,
      theme: first && mappedTheme(first.theme.record, first.map ?? {}),
      ...this.tableStyleMarkup(),
      sections: sections.length > 0 ? sections : undefined,
      customShows: customShows.length > 0 ? customShows : undefined,
      commentAuthors: authors,
      slideShow: properties.presentation?.slideShow,
      view: properties.view,
      properties,
    })
  }

  /** What the shapes of a slide inherit, by its layout and its own colours; of the first master where a file lost the layout. */
  slideInheritance(layoutPath: string | undefined, root: XmlElement): Inheritance {
    const layout = this.layout(layoutPath)
    const map = overridingColorMap(root)
    const own = layout?.inheritance ?? this.masterInheritance(this.firstMaster)
    // Without colours of its own, a slide shares the layout's inheritance object, cache included,
    // with the other slides of that layout.
    if (!map || !layout) return own
    const { theme, map: ofMaster } = layout.master
    // A new palette needs an empty cache, or values kept under the layout's colours could turn up
    // on this slide.
    return { ...own, palette: createPalette(theme, map, ofMaster ?? {}), cache: new Map() }
  }

  /** What the shapes of a layout, or those of a notes page, inherit from their master. */
  masterInheritance(masterPath: string | undefined): Inheritance {
    const master = this.master(masterPath)
    return master ? this.inheritanceOf(master) : this.emptyInheritance()
  }

  /**
   * The offsets of an element count within the source of its own part, so `markup` must only be
   * given elements of the part that this scope was made for.
   */
  private scope(part: SourcePart, inheritance: Inheritance): Scope {
    return { part, inheritance, deck: this.source, markup: ({ start, end }) => part.source?.slice(start, end) ?? '' }
  }

  /**
   * Stands in where no master can be read. The deck's default text style still applies, as it
   * comes from the presentation itself.
   */
  private emptyInheritance(): Inheritance {
    const { defaultTextStyle } = this
    return {
      theme: NO_THEME,
      palette: createPalette(NO_THEME),
      templates: [],
      textStyles: undefined,
      defaultTextStyle,
      cache: new Map(),
    }
  }

  /**
   * Each listed slide gives a record, even when its part is missing or can't be read. Such a
   * record has its id, a message and no elements, so the number and order of slides stay as the
   * file lists them.
   */
  private readSlide(id: string, relId: string, authors: PptxDocument['commentAuthors']): PptxSlide {
    const path = this.presentation.relationships.get(relId)?.partPath
    const base = { id, sourceId: id }
    if (path === undefined) {
      return { ...base, partMissing: true, loadError: 'The slide is missing from the file.', elements: [] }
    }
    try {
      const part = openPart(this.file, path)!
      const layoutPath = relatedByKind(part, 'slideLayout')?.partPath
      // This call loads the layout as well, so the lookup after it is answered from the cache.
      const scope = this.scope(part, this.slideInheritance(layoutPath, part.root))
      const layout = this.layout(layoutPath)
      const { elements, ...own } = readSlidePart(scope, id)
      // The order is from back to front: shapes of the master, those of the layout, then controls.
      // The slide's own elements follow when the record is built.
      const behind = [
        ...(layout && showsMasterShapes(part.root) ? this.projections(layout, id) : []),
        ...readControls(part.root, scope, id),
      ]
      // A slide without a readable layout falls back to the first master here, just as
      // slideInheritance does, so that its background and its styles come from the same place.
      const master = layout?.master ?? this.master(this.firstMaster)
      // A layout counts only if it has a background fill of its own. Otherwise both background
      // fields come from the master, never one from each.
      const inherited = layout?.record.backgroundFill ? layout.record : master?.record
      return defined({
        ...base,
        path,
        ...own,
        layoutId: layout?.record.id,
        layoutPath: layout?.record.path,
        masterPath: layout?.master.record.path,
        inheritedBackground: inherited?.background,
        inheritedBackgroundFill: inherited?.backgroundFill,
        elements: behind.length > 0 ? [...behind, ...elements] : elements,
        ...this.readNotes(part, id),
        comments: this.readComments(part, authors),
      })
    } catch (error) {
      return { ...base, path, loadError: messageOf(error), elements: [] }
    }
  }

  /** What shows through from master and layout. */
  projections({ record, master }: Pick<LayoutSource, 'record' | 'master'>, slideId: string) {
    // A layout that hides its master's shapes still shows its own.
    const behind = record.showMasterShapes === false ? [] : projected(master.record.elements, slideId)
    return [...behind, ...projected(record.elements, slideId)]
  }

  /**
   * Damage in the notes leaves the slide without notes but otherwise whole. The paragraphs of the
   * body placeholder are offered separately as `notes`, and the full page stays in `notesSlide`.
   */
  private readNotes(part: SourcePart, id: string): Pick<PptxSlide, 'notes' | 'notesSlide'> {
    const path = relatedByKind(part, 'notesSlide')?.partPath
    if (path === undefined) return {}
    const notesSlide = this.optional(() => {
      const notes = openPart(this.file, path)!
      const inheritance = this.masterInheritance(relatedByKind(notes, 'notesMaster')?.partPath)
      return readNotesPart(this.scope(notes, inheritance), id)
    })
    if (!notesSlide) return {}
    const body = notesSlide.elements.find(({ placeholder }) => placeholder?.type === 'body')
    return { ...(body?.type === 'text' && { notes: body.paragraphs }), notesSlide }
  }

  /**
   * No part, a damaged part and an empty list all come out as undefined.
   */
  private readComments(part: SourcePart, authors: PptxDocument['commentAuthors']) {
    const path = [...part.relationships.values()].find(({ kind }) => kind === 'comments')?.partPath
    const comments = path === undefined ? undefined : this.optional(() => readComments(this.file.load(path)!, authors))
    return comments?.length ? comments : undefined
  }

  /**
   * A layout whose master can't be read is itself undefined, as there would be nothing for it to
   * inherit. Slides on it are then treated like slides without a layout.
   */
  layout(path: string | undefined): LayoutSource | undefined {
    if (path === undefined) return undefined
    if (this.layouts.has(path)) return this.layouts.get(path)
    const layout = this.optional(() => {
      const part = openPart(this.file, path)!
      const master = this.master(relatedByKind(part, 'slideMaster')?.partPath)
      if (!master) return undefined
      const map = overridingColorMap(part.root)
      const above = this.inheritanceOf(master)
      const palette = map && createPalette(master.theme, map, master.map ?? {})
      // The layout's own colour map changes the palette for its shapes and for the slides on it,
      // and a changed palette starts with an empty cache.
      const seen = palette ? { ...above, palette, cache: new Map() } : above
      const template = createTemplate(part)
      // At this point the templates hold just the master's, so the layout's placeholders inherit
      // from the master and not from themselves. The layout's own template is put in front
      // afterwards, for slides.
      const record = readLayoutPart(this.scope(part, seen))
      return {
        template,
        master,
        inheritance: { ...seen, templates: [template, master.template], cache: new Map() },
        record: { ...record, masterId: master.record.id, masterPath: master.record.id },
      }
    })
    this.layouts.set(path, layout)
    return layout
  }

  /**
   * Takes a master without its record, because it is also called while that record is still being
   * read. The text styles are `p:txStyles` or, failing that, the `p:notesStyle` of a notes master.
   * Each call makes a new cache.
   */
  private inheritanceOf({ template, theme, map }: Omit<MasterSource, 'record'>): Inheritance {
    const { root } = template.part
    return {
      theme,
      palette: createPalette(theme, map),
      templates: [template],
      textStyles: childOf(root, 'p:txStyles') ?? childOf(root, 'p:notesStyle'),
      defaultTextStyle: this.defaultTextStyle,
      cache: new Map(),
    }
  }

  master(path: string | undefined): MasterSource | undefined {
    if (path === undefined) return undefined
    if (this.masters.has(path)) return this.masters.get(path)
    const master = this.optional(() => {
      const part = openPart(this.file, path)!
      const themePath = relatedByKind(part, 'theme')?.partPath
      // Caught separately, so that a missing or damaged theme costs only the theme and the master
      // is still read with NO_THEME.
      const theme = (themePath && this.optional(() => readTheme(openPart(this.file, themePath)!))) || NO_THEME
      const source = { template: createTemplate(part), theme, map: childOf(part.root, 'p:clrMap')?.attributes }
      // The templates are emptied because a master's placeholders have nothing above them; with
      // its own template in the list they would inherit from themselves.
      const inheritance = { ...this.inheritanceOf(source), templates: [] }
      const scope = this.scope(part, inheritance)
      const record = readMasterPart(scope)
      return { ...source, record: { ...record, ...this.themeOf(source), ...readTextStyles(scope) } }
    })
    // Stored even when undefined, so that a damaged master is tried once and not again for each
    // layout that asks.
    this.masters.set(path, master)
    return master
  }

  /** The path of the one whose theme is the deck's. Relationships have an order of their own. */
  get firstMaster(): string | undefined {
    return this.listed('p:sldMasterIdLst', 'p:sldMasterId')[0]
  }

  /** Only where it isn't the deck's. */
  private themeOf({ template, theme, map }: Omit<MasterSource, 'record'>): Pick<PptxMaster, 'theme'> {
    return template.part.path === this.firstMaster ? {} : { theme: mappedTheme(theme.record, map ?? {}) }
  }

  private otherMasters(list: string, item: string): PptxMaster[] {
    return this.listed(list, item).flatMap((path) => this.master(path)?.record ?? [])
  }

  /**
   * Paths come in the order of the list. An entry whose relationship leads to no part is dropped,
   * so positions here need not match those in the markup.
   */
  private listed(list: string, item: string): string[] {
    return childrenNamed(childOf(this.presentation.root, list), item).flatMap(
      ({ attributes }) => this.presentation.relationships.get(attributes['r:id'] ?? '')?.partPath ?? [],
    )
  }

  /**
   * The order is that of the master's own list, and the ids are looked up in the master's
   * relationships, not the presentation's.
   */
  private layoutPathsOf(master: MasterSource | undefined): string[] {
    if (!master) return []
    const { root, relationships } = master.template.part
    return childrenNamed(childOf(root, 'p:sldLayoutIdLst'), 'p:sldLayoutId').flatMap(
      ({ attributes }) => relationships.get(attributes['r:id'] ?? '')?.partPath ?? [],
    )
  }

  /**
   * A missing or damaged part gives an empty map. The elements keep their start and end, by which
   * tableStyleMarkup cuts them out of the same source later.
   */
  private readTableStyles(): ReadonlyMap<string, XmlElement> {
    const path = this.file.relatedPart(this.presentation.path, 'tableStyles')
    const root = path === undefined ? undefined : this.optional(() => parseElement(this.file.load(path)!))
    return new Map((root?.children ?? []).map((style) => [style.attributes.styleId ?? '', style]))
  }

  private tableStyleMarkup(): Pick<PptxDocument, 'tableStyles'> {
    const path = this.file.relatedPart(this.presentation.path, 'tableStyles')
    const source = (path === undefined ? undefined : this.file.load(path)) ?? ''
    const entries = [...this.source.tableStyles].map(([id, { start, end }]) => [id, source.slice(start, end)])
    return entries.length > 0 ? { tableStyles: Object.fromEntries(entries) } : {}
  }

  /** Damage in one part must not keep the others from being read. */
  private optional<T>(read: () => T): T | undefined {
    try {
      return read()
    } catch {
      return undefined
    }
  }
}

function readSlideSize(root: XmlElement): PptxSlideSize {
  const { cx, cy, type } = childOf(root, 'p:sldSz')?.attributes ?? {}
  // A size of zero falls back just as a missing one does, so width and height don't come out as 0.
  return { width: pixelsOf(cx) || 960, height: pixelsOf(cy) || 720, ...(type && { type }) }
}

/** The styles that a master gives to titles, bodies and other text. */
function readTextStyles(scope: Scope): Pick<PptxMaster, 'textStyles'> {
  const { textStyles, defaultTextStyle } = scope.inheritance
  // Masters of notes pages have `p:notesStyle` here, or nothing, and get no textStyles in their
  // record.
  if (textStyles?.name !== 'p:txStyles') return {}
  // The deck's default text style lies beneath all three lists, so a level that a list leaves open
  // is filled from there.
  const below = cascadeOver(undefined, defaultTextStyle, scope)
  const levels = (name: string): PptxTextLevel[] => {
    const cascade = cascadeOver(below, childOf(textStyles, name), scope)
    // Levels run from 0 to 8, and each is resolved in full, so readers of the record needn't
    // combine levels themselves.
    return Array.from({ length: 9 }, (_, level) => {
      const { paragraph, run } = cascade.level(level)
      return { paragraph: shownParagraphStyle(paragraph), run: shownStyle(run) }
    })
  }
  return { textStyles: { title: levels('p:titleStyle'), body: levels('p:bodyStyle'), other: levels('p:otherStyle') } }
}
