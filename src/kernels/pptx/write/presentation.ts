/*
 * Writes what belongs to the deck as a whole: slide list, size, sections and custom shows in the
 * presentation part, show and view settings in parts beside it. The numbers from slideNumbers have
 * to be settled first, because they reach writePresentation in the saved map and are the key by
 * which old list entries are found again. The finished entries then supply the relationship ids
 * for custom shows, while sections use the numbers. Markup that already says what the deck wants
 * is left alone, so an unchanged part isn't written again.
 */
import { declaredPrefixes, tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type { PptxDocument, PptxSlideShow, PptxView } from '@/presentation/model'
import { GUIDE_UNITS, readSections, readSlideShow, readView } from '../read/properties'
import { type EditableElement, EditablePart, fragment, newElement } from '../xml/editable'
import { extensionFor, removeExtension } from './extensions'
import { childrenNamed, extensionOf } from '../xml/element'
import { emu } from './markup'
import type { SaveContext } from './part-writer'

/**
 * The kind of a part completes this: 'presProps' gives a content type that ends in
 * 'presentationml.presProps+xml'.
 */
const TYPES = 'application/vnd.openxmlformats-officedocument.presentationml'
const SECTIONS = '{521415D9-36F7-43E2-AB2F-B90AF26B5E84}'
const GUIDES = '{EFAFB233-063F-42B5-8137-9DF3F51BA10A}'

/** Where a slide stands in the file. */
export interface SavedSlide {
  /**
   * Empty for a slide whose part is missing: writePresentation then keeps the entry it finds for
   * it, or writes none.
   */
  readonly path: string
  /** The number in the list of slides. */
  readonly number: string
}

/** The numbers of all slides: those of the file stay, new ones follow. */
export function slideNumbers(deck: PptxDocument): ReadonlyMap<string, string> {
  const numbers = new Map<string, string>()
  // The format allows slide ids from 256 on, and no two slides may share one.
  const isFree = (id: string | undefined) =>
    id !== undefined && /^\d+$/.test(id) && Number(id) >= 256 && ![...numbers.values()].includes(id)
  // Slides of the file choose first, so that a new slide can't take a number that is in use there.
  // If two of them carry the same sourceId, the first keeps it and the second is numbered below.
  for (const { id, sourceId, path } of deck.slides)
    if (path !== undefined && isFree(sourceId)) numbers.set(id, sourceId!)
  // Starts at 255 so that the first number given out in an empty deck is 256.
  let highest = Math.max(255, ...Array.from(numbers.values(), Number))
  for (const { id } of deck.slides) {
    if (numbers.has(id)) continue
    // A new slide whose own id is a free number keeps it. With 256 and 300 taken, the id 'abc'
    // gets 301; a following '400' stays 400, and the next one without a number gets 401.
    numbers.set(id, isFree(id) ? id : String(++highest))
    highest = Math.max(highest, Number(numbers.get(id)))
  }
  return numbers
}

/** Writes the list of slides and what belongs to the whole deck. */
export function writePresentation(
  { editor }: SaveContext,
  path: string,
  deck: PptxDocument,
  saved: ReadonlyMap<string, SavedSlide>,
): void {
  const part = new EditablePart(editor.text(path)!)
  const { root } = part
  const relationships = editor.relationships(path)
  // Reuses the relationship that leads to a slide already, and adds one only where there is none.
  const idOf = (target: string) =>
    relationships.find(({ kind, partPath }) => kind === 'slide' && partPath === target)?.id ??
    editor.relate(path, 'slide', target)
  const present = root.child('p:sldIdLst')
  const old = new Map(childrenNamed(present, 'p:sldId').map((one) => [one.attributes.id, one as EditableElement]))
  const entries = new Map(
    deck.slides.flatMap(({ id }) => {
      // Relies on an entry in saved for each slide of the deck, including those without a part.
      const { path: target, number } = saved.get(id)!
      const entry = old.get(number)
      // A new slide may have the number of one that was deleted.
      const part = relationships.find((one) => one.id === entry?.attributes['r:id'])?.partPath
      // An entry whose relationship leads to no part is kept too, so a slide that was missing in
      // the file keeps its place in the list.
      if (entry && (part === target || part === undefined)) return [[id, entry] as const]
      return target === '' ? [] : [[id, newElement('p:sldId', { id: number, 'r:id': idOf(target) })] as const]
    }),
  )
  const slides = [...entries.values()]
  const now = present?.children ?? []
  // Compares the elements themselves, not their content. Reused entries are the same objects, so
  // the list is set again only after a slide was added, removed or moved.
  if (slides.length !== now.length || slides.some((one, index) => one !== now[index])) {
    if (slides.length === 0) root.remove('p:sldIdLst')
    else (present ?? root.insert(newElement('p:sldIdLst'))).setChildren(slides)
  }
  // Has to come after the list is settled: relationships to slides that no entry uses any more are
  // dropped here. Ids that idOf has just added are in the set through their new entries.
  const kept = new Set(slides.map(({ attributes }) => attributes['r:id']))
  for (const { id, kind } of relationships) if (kind === 'slide' && !kept.has(id)) editor.unrelate(path, id)

  writeSize(root, deck)
  writeSections(root, deck, saved)
  writeCustomShows(root, deck, (slideId) => entries.get(slideId)?.attributes['r:id'])
  const text = part.write()
  if (text !== editor.text(path)) editor.write(path, text)
}

function writeSize(root: EditableElement, { slideSize }: PptxDocument): void {
  const size = root.ensure('p:sldSz')
  const { width, height, type } = slideSize
  if (size.attributes.cx === emu(width) && size.attributes.cy === emu(height) && size.attributes.type === type) return
  size.set('cx', emu(width)).set('cy', emu(height)).set('type', type)
  // The format asks for a notes size beside the slide size, so one is added where the file has
  // none; an existing one isn't changed.
  if (!root.child('p:notesSz')) root.insert(newElement('p:notesSz', { cx: '6858000', cy: '9144000' }))
}

function writeSections(
  root: EditableElement,
  { sections = [] }: PptxDocument,
  saved: ReadonlyMap<string, SavedSlide>,
): void {
  // Brings the deck into the form that readSections returns, with numbers in place of slide ids.
  // Ids of slides that aren't in the deck drop out, so a section can end up empty but stays.
  const wanted = sections.map(({ id, name, slideIds }) => ({
    id,
    name,
    slideIds: slideIds.flatMap((one) => saved.get(one)?.number ?? []),
  }))
  if (isEqual(readSections(root), wanted)) return
  if (wanted.length === 0) {
    removeExtension(root, SECTIONS)
    return
  }
  const list = wanted.map(({ id, name, slideIds }) =>
    tag(
      'p14:section',
      { name, id },
      `<p14:sldIdLst>${slideIds.map((one) => tag('p14:sldId', { id: one })).join('')}</p14:sldIdLst>`,
    ),
  )
  extensionFor(root, SECTIONS).setChildren([fragment(`<p14:sectionLst>${list.join('')}</p14:sectionLst>`)])
}

function writeCustomShows(
  root: EditableElement,
  { customShows = [] }: PptxDocument,
  relationOf: (slideId: string) => string | undefined,
): void {
  // Custom shows name slides by relationship id, not by number. Slides without an entry in the
  // list are left out.
  const shows = customShows.map(({ id, name, slideIds }) => ({
    id,
    name,
    slides: slideIds.flatMap((one) => relationOf(one) ?? []),
  }))
  const present = childrenNamed(root.child('p:custShowLst'), 'p:custShow').map((show) => ({
    id: show.attributes.id ?? '',
    name: show.attributes.name ?? '',
    slides: childrenNamed(show.children[0], 'p:sld').map(({ attributes }) => attributes['r:id'] ?? ''),
  }))
  if (isEqual(present, shows)) return
  if (shows.length === 0) {
    root.remove('p:custShowLst')
    return
  }
  const list = shows.map(({ id, name, slides }) =>
    tag(
      'p:custShow',
      { name, id },
      `<p:sldLst>${slides.map((one) => tag('p:sld', { 'r:id': one })).join('')}</p:sldLst>`,
    ),
  )
  root.put(fragment(`<p:custShowLst>${list.join('')}</p:custShowLst>`))
}

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const NAMESPACES = declaredPrefixes('a r p')

/** A part beside the presentation that may not be there yet. */
function changeBeside(
  save: SaveContext,
  presentation: string,
  kind: string,
  name: string,
  change: (root: EditableElement) => void,
): void {
  const { editor } = save
  const known = editor.relatedPart(presentation, kind)
  // A part that doesn't exist starts as an empty root in memory. If the change touches nothing, no
  // part is added to the package.
  const part = new EditablePart(known ? editor.text(known)! : `${HEAD}<p:${name}${NAMESPACES}></p:${name}>`)
  change(part.root)
  if (!part.root.isTouched) return
  if (known) {
    editor.write(known, part.write())
    return
  }
  const path = `ppt/${kind}.xml`
  editor.add({ path, contentType: `${TYPES}.${kind}+xml`, content: part.write() })
  editor.relate(presentation, kind, path)
}

/** How the show runs. */
export function writeSlideShow(save: SaveContext, presentation: string, deck: PptxDocument): void {
  changeBeside(save, presentation, 'presProps', 'presentationPr', (root) => {
    const wanted = deck.slideShow
    // A deck without show settings leaves the file's own as they are.
    if (!wanted || isEqual(readSlideShow(root, deck.customShows ?? []), wanted)) return
    const old = root.child('p:showPr')
    // A range that names no end runs to the last slide: in a deck of 12, a start of 3 gives st="3"
    // end="12".
    const next = fragment(showXml({ rangeEnd: deck.slides.length, ...wanted }))
    // Pen colours and the like stay.
    const kept = old?.children.filter(({ name }) => name === 'p:penClr' || name === 'p:extLst') ?? []
    // Attributes that the deck doesn't model are carried over. The two left out here come from the
    // deck alone; copying them would bring back old values.
    for (const [name, value] of Object.entries(old?.attributes ?? {})) {
      if (name !== 'loop' && name !== 'useTimings') next.set(name, value)
    }
    // When a kiosk starts again, or whether a window has a scroll bar.
    const [mode] = next.children
    // showXml puts the mode first, so it is the first child. Its old attributes are taken over
    // only if the mode is still the same; a kiosk's don't pass to another mode.
    for (const [name, value] of Object.entries((mode && old?.child(mode.name))?.attributes ?? {}))
      mode!.set(name, value)
    // The format fixes this order: mode, choice of slides, pen colour, extensions.
    next.setChildren([...next.children, ...kept])
    root.put(next)
  })
}

function showXml({
  mode = 'present',
  loop,
  useTimings = true,
  showSlides = 'all',
  rangeStart = 1,
  rangeEnd,
  customShowId,
}: PptxSlideShow): string {
  const which =
    showSlides === 'range'
      ? tag('p:sldRg', { st: rangeStart, end: rangeEnd })
      : showSlides === 'customShow'
        ? tag('p:custShow', { id: customShowId ?? 0 })
        : '<p:sldAll/>'
  // Looping is off and timings are on by default, so only the opposite is written.
  return tag('p:showPr', { loop: loop ? 1 : undefined, useTimings: useTimings ? undefined : 0 }, `<p:${mode}/>${which}`)
}

/** The last view, guides and grid. */
export function writeView(save: SaveContext, presentation: string, wanted: PptxView | undefined): void {
  if (!wanted) return
  changeBeside(save, presentation, 'viewProps', 'viewPr', (root) => {
    const now = readView(root) ?? {}
    if (isEqual(now, wanted)) return
    if (now.lastView !== wanted.lastView) root.set('lastView', wanted.lastView)
    // Three states: undefined takes the attribute away, while true and false are both spelled out.
    if (now.showComments !== wanted.showComments)
      root.set('showComments', wanted.showComments === undefined ? undefined : wanted.showComments ? '1' : '0')
    if (!isEqual(now.gridSpacing, wanted.gridSpacing) && wanted.gridSpacing) {
      root.put(newElement('p:gridSpacing', { cx: emu(wanted.gridSpacing.x), cy: emu(wanted.gridSpacing.y) }))
    }
    if (isEqual(now.guides, wanted.guides)) return
    const view =
      root.ensure('p:slideViewPr').child('p:cSldViewPr') ?? root.ensure('p:slideViewPr').insert(fragment(VIEW))
    const guides = wanted.guides ?? []
    const position = (one: number) => String(Math.round(one * GUIDE_UNITS))
    view.remove('p:guideLst')
    if (guides.length > 0) {
      // Vertical is the default orientation, so just horizontal guides name theirs.
      const list = guides.map(({ orientation, position: at }) =>
        newElement('p:guide', { ...(orientation === 'horz' && { orient: 'horz' }), pos: position(at) }),
      )
      view.insert(newElement('p:guideLst', {}, list))
    }
    const holder = root.child('p:slideViewPr')!
    // Some files list their guides a second time in an extension, at the slide view or at the
    // root. That list is brought up to date where it exists, also to an empty one, but is never
    // introduced.
    const newer = extensionOf(holder, 'p15:sldGuideLst') ?? extensionOf(root, 'p15:sldGuideLst')
    if (!newer) return
    const list = guides.map(({ orientation, position: at }, index) =>
      tag(
        'p15:guide',
        { id: index + 1, ...(orientation === 'horz' && { orient: 'horz' }), pos: position(at), userDrawn: 1 },
        '<p15:clr><a:srgbClr val="A4A3A4"/></p15:clr>',
      ),
    )
    const owner = extensionOf(holder, 'p15:sldGuideLst') ? holder : root
    extensionFor(owner, GUIDES).setChildren([fragment(`<p15:sldGuideLst>${list.join('')}</p15:sldGuideLst>`)])
  })
}

/**
 * The format requires a scale and an origin in a view, so a new one starts at full size and at
 * zero.
 */
const VIEW =
  '<p:cSldViewPr><p:cViewPr><p:scale><a:sx n="100" d="100"/><a:sy n="100" d="100"/></p:scale><p:origin x="0" y="0"/></p:cViewPr></p:cSldViewPr>'
