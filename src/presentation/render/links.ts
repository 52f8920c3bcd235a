import type { PptxDocument, PptxSlide } from '../model'
import { setFacts } from './nodes'

export interface SlideTarget {
  /** The place among the shown slides. */
  readonly index: number
  /** The id of the slide's node in the page. */
  readonly id: string
  readonly path: string
}

export interface LinkTarget {
  /** Absent: no link. */
  readonly href?: string
  readonly action?: string
  readonly external?: boolean
  readonly targetIndex?: number
  readonly targetSlideId?: string
  readonly targetPath?: string
}

interface LinkContext {
  readonly slideIndex?: number
  readonly slideTargets?: readonly SlideTarget[]
}

const decoded = (text: string): string => {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Ways to write the path of a slide: from the root, from the presentation, or the file name alone. */
const pathAliases = (path: string): string[] => {
  const plain = decoded(path).replace(/^(?:\.{0,2}\/)+/, '')
  return [plain, plain.replace(/^ppt\//, ''), plain.replace(/^.*\//, '')]
}

/** Where a slide may lead outside. Files beside the deck aren't there, and nothing else becomes a link. */
const OUTSIDE = /^(?:https?|mailto|tel|ftp):/i

function slideLink({ index, id, path }: SlideTarget, action?: string): LinkTarget {
  return { href: `#${id}`, action, external: false, targetIndex: index, targetSlideId: id, targetPath: path }
}

const JUMPS = {
  firstslide: 'first',
  lastslide: 'last',
  nextslide: 'next',
  previousslide: 'previous',
  prevslide: 'previous',
} as const

/** A slide that is named by its place beside the one with the link. */
export type SlideJump = (typeof JUMPS)[keyof typeof JUMPS]

export function slideJumpOf(action: string | undefined): SlideJump | undefined {
  const jump = decoded(/(?:^|[?&])jump=([^&]*)/i.exec(action ?? '')?.[1] ?? '').toLowerCase()
  return Object.hasOwn(JUMPS, jump) ? JUMPS[jump as keyof typeof JUMPS] : undefined
}

/** Where a link leads: to a slide of the show, or outside. */
export function resolveLinkTarget(
  hyperlink: string | undefined,
  action: string | undefined,
  { slideIndex, slideTargets = [] }: LinkContext,
): LinkTarget {
  const jump = slideJumpOf(action)
  if (jump && slideIndex !== undefined && slideTargets.length > 0) {
    const last = slideTargets.length - 1
    const places = { first: 0, last, next: Math.min(slideIndex + 1, last), previous: Math.max(slideIndex - 1, 0) }
    return slideLink(slideTargets[places[jump]]!, action)
  }
  if (!hyperlink) return { action }
  const address = hyperlink.trim()
  if (OUTSIDE.test(address)) return { href: address, action, external: true }
  for (const alias of pathAliases(address)) {
    const target = slideTargets.find(({ path }) => pathAliases(path).includes(alias))
    if (target) return slideLink(target, action)
  }
  return { action }
}

export function applyLinkAttributes(anchor: HTMLAnchorElement, link: LinkTarget): void {
  if (!link.href) return
  anchor.href = link.href
  if (link.external !== false) {
    anchor.target = '_blank'
    anchor.rel = 'noopener noreferrer'
  }
  setFacts(anchor, {
    slideTargetIndex: link.targetIndex,
    slideTargetId: link.targetSlideId,
    slideTargetPath: link.targetPath,
    hyperlinkAction: link.action,
  })
}

export interface ShownSlide {
  readonly slide: PptxSlide
  /** Its place in the deck. */
  readonly sourceIndex: number
}

type Deck = Pick<PptxDocument, 'slides' | 'customShows' | 'slideShow' | 'properties'> & {
  readonly slideRefs?: readonly { readonly relId: string }[]
}

/** The slides of the deck's show, hidden ones left out. */
export function slideShowSlides(deck: Deck): ShownSlide[] {
  const all = deck.slides.map((slide, sourceIndex) => ({ slide, sourceIndex }))
  const settings = deck.slideShow ?? deck.properties?.presentation?.slideShow
  const chosen = () => {
    const { showSlides, rangeStart = 1, rangeEnd = all.length } = settings ?? {}
    // All of its slides may have been deleted since: nobody wants to stand before an empty screen then.
    if (showSlides === 'range' && rangeStart <= all.length) return all.slice(Math.max(1, rangeStart) - 1, rangeEnd)
    return (showSlides === 'customShow' && customShowSlides(deck, all)) || all
  }
  return chosen().filter(({ slide }) => !slide.hidden)
}

/** The names under which a link speaks of a custom show. */
export function customShowTargetIds(target: string | undefined): string[] {
  if (!target) return []
  const fragment = /#(.*)/s.exec(target)?.[1]
  const query = new URLSearchParams(/\?([^#]*)/.exec(target)?.[1] ?? '')
  const named = ['id', 'customShowId', 'name', 'customShowName'].map((key) => query.get(key) ?? undefined)
  return [fragment, ...named].filter((id): id is string => !!id).map(decoded)
}

function customShowSlides(deck: Deck, all: readonly ShownSlide[]): ShownSlide[] | undefined {
  const { customShows = [], slideRefs = [] } = deck
  const settings = deck.slideShow ?? deck.properties?.presentation?.slideShow ?? {}
  const wanted = new Set([
    settings.customShowRelId,
    settings.customShowId,
    settings.customShowName,
    ...customShowTargetIds(settings.customShowTarget),
  ])
  const show =
    customShows.find(({ id, name }) => wanted.has(id) || wanted.has(name)) ??
    (customShows.length === 1 ? customShows[0] : undefined)
  if (!show) return undefined
  const found = [
    ...(show.slideRelIds ?? []).map((relId) => all[slideRefs.findIndex((ref) => ref.relId === relId)]),
    ...show.slideIds.map((id) => all.find(({ slide }) => slide.id === id)),
  ].filter((slide): slide is ShownSlide => slide !== undefined)
  return found.length > 0 ? [...new Set(found)] : undefined
}
